/** One time at which a thread goes on by itself, because its agent asked for it. */
export interface FollowUp {
  id: string;
  projectId: string;
  threadId: string;
  dueAt: number;
  createdAt: number;
  /** What it is for, in one line that the user reads. */
  note: string;
  /** All that the agent is told then. */
  prompt: string;
  /** How often it was put off because the thread was at work. */
  deferred: number;
  /** Set while it is held back. */
  pausedAt?: number;
  /** Why, where that was not the user's wish. */
  heldFor?: string;
  /** When the user last had it go on. */
  resumedAt?: number;
}

/** A follow-up as pages see it: the agent's instruction is not for them. */
export type FollowUpNotice = Pick<FollowUp, 'id' | 'projectId' | 'threadId' | 'dueAt' | 'note' | 'heldFor'> & {
  paused: boolean;
};

export const FOLLOW_UP_ACTIONS = ['pause', 'resume', 'cancel'] as const;
export type FollowUpAction = (typeof FOLLOW_UP_ACTIONS)[number];
