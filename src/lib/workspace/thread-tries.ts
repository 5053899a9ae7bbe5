import type { Thread } from '../types/thread.ts';
import { hasEndedWell } from './thread-status.ts';

/** How many turns one message of the user's may lose before one of them ends well. */
export const MOST_TRIES = 8;
/** For a limit that says when it ends, or a service that has done nothing yet. Together they last longer than a day. */
const MOST_MERE_WAITS = 150;

export type ThreadTries = Pick<Thread, 'lostTurns' | 'freeWaits'>;

/** What is noted with the next turn that the app begins by itself after one that failed. Nothing when it may begin none. */
export function nextTry({ lostTurns = 0, freeWaits = 0 }: ThreadTries, isMereWait = false): ThreadTries | undefined {
  if (isMereWait) return freeWaits < MOST_MERE_WAITS ? { lostTurns, freeWaits: freeWaits + 1 } : undefined;
  return lostTurns + 1 < MOST_TRIES ? { lostTurns: lostTurns + 1, freeWaits: 0 } : undefined;
}

/** From then on only the user has it go on, unless its last try ends well after all. */
export const hasUsedUpTries = (thread: Thread): boolean => !hasEndedWell(thread.status) && !nextTry(thread);
