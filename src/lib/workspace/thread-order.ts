import type { Thread } from '../types/thread.ts';

/** Where a thread stands on the scale of activity times: where it was dragged to, else when it was last active. */
export function listAnchor(thread: Pick<Thread, 'sortOrder' | 'lastActivity'>): number {
  return thread.sortOrder ?? thread.lastActivity;
}

/** Places between two threads of the same moment. */
const SMALLEST_STEP = 0.001;

/** The places that some threads hold, from the top, for them to share out anew. No two are the same. */
export function descendingPlaces(values: readonly number[], step = SMALLEST_STEP): number[] {
  let previous = Number.POSITIVE_INFINITY;
  return values
    .toSorted((a, b) => b - a)
    .map((value) => {
      previous = Math.min(value, previous - step);
      return previous;
    });
}
