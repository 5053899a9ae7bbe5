import type { GatewayGrants } from '../../../../lib/gateway/gateway-tools.ts';
import type { ProviderIssue } from '../../../../lib/providers/provider-issue.ts';
import type { SessionRecord } from '../../../../lib/types/session.ts';
import type { Thread } from '../../../../lib/types/thread.ts';
import type { ThreadStatus } from '../../../../lib/workspace/thread-status.ts';
import type { TurnUtility } from '../../../utilities/utility-orchestration-service/turn-state.ts';

/** What the agent of a turn on an assistant's thread is told. */
export interface AssistantTurnPrompt {
  /** In the system prompt. */
  assistantInstruction: string;
  /** With the message, where the user does not see it. */
  hiddenContext?: string;
}

/** What the agent of a turn on an assistant's thread can do. */
export interface AssistantTurnTools {
  grants: Partial<GatewayGrants>;
  /** Capabilities for this turn alone. */
  utilities: readonly TurnUtility[];
}

/** A document that a run left behind. */
export interface FiledReport {
  title: string;
  /** Absolute. */
  file: string;
  /** In the assistant's workspace. */
  path: string;
}

/** The unit of the assistants. It is asked only about threads that belong to one. */
export interface AssistantUnits {
  'assistant-authoring'?: {
    /** Undefined when the assistant is gone. */
    assistantTurnPrompt(thread: Thread): Promise<AssistantTurnPrompt | undefined>;
    /** Undefined when the assistant is gone. */
    assistantTurnTools(thread: Thread, harnessId: string): Promise<AssistantTurnTools | undefined>;
    /** Files the report that the ended turn declared, if it did. Never rejects. */
    captureAssistantReport(thread: Thread, answer: string, status: ThreadStatus): Promise<FiledReport | null>;
    /** What a run that ended well has left undone, in a sentence. Never rejects. */
    undoneByRun(thread: Thread): Promise<string | undefined>;
    /** Whether the assistant's task goes on with its next model. */
    tryAssistantModelFallback(record: SessionRecord, sessionId: string, issue: ProviderIssue): Promise<boolean>;
  };
}
