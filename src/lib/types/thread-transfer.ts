import type { PendingQuestionRequest } from './pending-question.ts';

/** A running worker of a thread that moves to another instance. */
export interface HandedOffWorker {
  agentId: string;
  label: string;
  /** `nested` runs inside the thread's harness process, a `pawn` on a thread of its own. */
  kind: 'nested' | 'pawn';
  sessionFile?: string;
  childSessionId?: string;
  modelId?: string;
  thinkingLevel?: string;
  prompt?: string;
}

/** A worker whose harness session the thread's harness can open again. */
export interface ResumableWorker {
  agentId: string;
  purpose: string;
  sessionFile: string;
  childSessionId?: string;
  modelId?: string;
  thinkingLevel?: string;
  prompt?: string;
}

/** A card that still waits for the user when its thread moves. */
export interface HandedOffQuestion {
  request: PendingQuestionRequest;
  /** What an earlier move has cut off, which the agent hears with the answer. */
  note?: string;
}

/** What travels with a thread that one instance lets go and another goes on with. Plain JSON; a list that would be empty is absent. */
export interface HandedOffWork {
  workers?: HandedOffWorker[];
  /** Threads of its own workers that were stopped with it. */
  pawnThreadIds?: string[];
  questions?: HandedOffQuestion[];
}

/** Whether an instance has let a thread go; the reason is for the user who asked. */
export interface ThreadTransferRelease extends HandedOffWork {
  released: boolean;
  reason?: string;
}

export interface IdleCodexRelease {
  /** This process held the thread's session. */
  owner: boolean;
  released: boolean;
  reason?: string;
}

export interface TransferTarget {
  /** The thread itself, or the coordinator of the workflow it belongs to. */
  rootThreadId: string;
  /** The process that runs it now. */
  ownerPid: number | null;
}

export interface TransferAdoption {
  ok: boolean;
  reason?: string;
}

/** Asked before a prompt that another instance may stand in the way of. */
export type TransferPreflight = (projectId: string, threadId: string) => Promise<TransferAdoption>;

export interface ThreadTransferResult extends TransferAdoption {
  /** There was nothing to move: nobody else runs the thread any more. */
  noLongerForeign?: boolean;
}

/** A thread whose turn another live instance runs. */
export interface ForeignRun {
  projectId: string;
  threadId: string;
  ownerPid: number;
  /** It moves only together with the whole workflow. */
  workflow: boolean;
}
