import type { BrainstormInput } from '../../../../lib/types/planning/brainstorm.ts';
import type { EngineeringSpec } from '../../../../lib/types/planning/spec.ts';
import type { SessionStatus } from '../../../../lib/types/session.ts';
import type { Thread, ThreadSettings } from '../../../../lib/types/thread.ts';

/** What is asked for when a thread is to get a specification. */
export interface SpecRequest {
  projectId: string;
  threadId: string;
  /** The thread's own session; empty when it has none. */
  sessionId: string;
  source: string;
  settings: ThreadSettings;
  /** The finalized documents that it is made from. */
  prd?: { id: string; version: number };
  brainstorm?: BrainstormInput;
  /** The thread's own session has submitted nothing that could be taken. */
  skipSubmittedRead?: boolean;
}

/** The units of specifications. */
export interface SpecUnits {
  spec?: {
    getActiveSpec(projectId: string, threadId: string): Promise<EngineeringSpec | null>;
    /** Names what an agent is to build from. Empty when nothing was agreed on. */
    implementationPrompt(thread: Thread): Promise<string>;
    /** Writes it first when there is none, which takes minutes. */
    ensureInitialSpec(projectId: string, threadId: string): Promise<EngineeringSpec>;
    /** Goes on with those that the end of the app cut short. Never rejects. */
    recoverReadyInitialSpecs(): Promise<void>;
  };
  'spec-lifecycle'?: {
    queuePendingInitialSpec(request: SpecRequest): Promise<void>;
    /** It is not wanted any more. */
    clearPendingInitialSpec(projectId: string, threadId: string): Promise<void>;
    /** Undefined when nothing was asked for, or it failed; the thread says why. */
    runPendingInitialSpec(projectId: string, threadId: string): Promise<EngineeringSpec | undefined>;
    /** What the thread shows while its specification is written. */
    initialSpecStatus(projectId: string, threadId: string): Promise<SessionStatus | undefined>;
  };
  'spec-authoring'?: {
    /** The thread's next turn revises nothing that an earlier one began. */
    clearPendingSpecRevision(projectId: string, threadId: string): Promise<void>;
  };
}
