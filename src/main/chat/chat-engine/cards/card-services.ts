import type { AgentQuestion } from '../../../../lib/types/agent-message.ts';
import type { PermissionRequest } from '../../../../lib/types/agent-event.ts';
import type { PendingQuestion, PendingQuestionRequest } from '../../../../lib/types/pending-question.ts';
import type { PermissionReply } from '../../../../lib/types/permission.ts';
import type { Thread } from '../../../../lib/types/thread.ts';
import type { AgentSecretService } from '../../../utilities/agent-secret-service.ts';
import type { AutoAnswerEntry, AutoAnswerReport } from '../../../../lib/types/auto-answer.ts';

/** Cards of threads whose turns run on another machine. */
export interface RemoteCards {
  /** Whether the agent of the thread stands still for an answer. */
  areOpen(threadId: string): boolean;
  questions(thread: Thread): Promise<PendingQuestionRequest[]>;
  /** Without answers the card is dismissed. */
  answer(thread: Thread, requestId: string, answers?: string[][]): Promise<void>;
  permissions(thread: Thread): Promise<PermissionRequest[]>;
  /** False when the request is not one of theirs. */
  permission(projectId: string, requestId: string, reply: PermissionReply, instruction?: string): Promise<boolean>;
}

/** What cards ask of other parts of the app. One that is absent leaves its feature out. */
export interface CardServices {
  /** Keeps what was settled in the user's place for them to see. */
  autoAnswerRecorder?: (report: AutoAnswerReport) => void | Promise<void>;
  /** Lets the conversation that started a thread learn that a card waits there. */
  notifyDelegatedQuestion?: (card: PendingQuestion) => void;
  /** Whether a run that works towards a goal by itself decides for the user. */
  achievementOwnsDecisions?: (thread: Thread) => boolean | Promise<boolean>;
  /** The app's own tools, which ask for what they need themselves. */
  gatewayToolNames?: ReadonlySet<string>;
  /** Keeps the secrets that cards collect. */
  agentSecrets?: Pick<AgentSecretService, 'store' | 'reuse' | 'loadSecretMasks' | 'deleteThreadSecrets'>;
  /** Signs the user in to servers of tools. */
  mcpOAuth?: { cancel(utilityId: string): Promise<unknown> };
}

export function autoAnswerEntries(
  questions: readonly AgentQuestion[],
  answers: readonly (readonly string[])[] = [],
): AutoAnswerEntry[] {
  return questions.map(({ prompt, header, options, richOptions }, index) => {
    return {
      prompt,
      ...(header !== undefined && { header }),
      options: options?.length ? [...options] : (richOptions?.map(({ label }) => label) ?? []),
      picked: answers[index]?.find((answer) => answer !== '') ?? null,
    };
  });
}
