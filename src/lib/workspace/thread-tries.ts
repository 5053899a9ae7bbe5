import type { Thread } from '../types/thread.ts';

/** How many turns one message of the user's may cost before one of them ends well. */
export const MOST_TRIES = 8;
/** Each is free, and together they last longer than a day. */
const MOST_FREE_WAITS = 150;

export type ThreadTries = Pick<Thread, 'lostTurns' | 'freeWaits'>;

/** What is noted with the next turn that the app begins by itself after one that failed. Nothing when it may begin none. */
export function nextTry({ lostTurns = 0, freeWaits = 0 }: ThreadTries, wasFree = false): ThreadTries | undefined {
  if (wasFree) return freeWaits < MOST_FREE_WAITS ? { lostTurns, freeWaits: freeWaits + 1 } : undefined;
  return lostTurns + 1 < MOST_TRIES ? { lostTurns: lostTurns + 1, freeWaits: 0 } : undefined;
}
