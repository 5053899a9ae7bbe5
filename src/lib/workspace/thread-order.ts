import type { Thread } from '../types/thread.ts';

type Listed = Pick<Thread, 'id' | 'pinned' | 'pinnedAt' | 'sortOrder' | 'lastActivity'>;
type Scoped = Listed & Pick<Thread, 'scopeSortOrder'>;

/** Where a thread stands on the scale of activity times: where it was dragged to, else when it was last active. */
export function listAnchor(thread: Pick<Thread, 'sortOrder' | 'lastActivity'>): number {
  return thread.sortOrder ?? thread.lastActivity;
}

/** Pinned threads first, newest pin first; the others by their anchor. The order in which the main process lists them. */
export function compareListedThreads(a: Listed, b: Listed): number {
  return (
    Number(b.pinned) - Number(a.pinned) ||
    (b.pinnedAt ?? 0) - (a.pinnedAt ?? 0) ||
    listAnchor(b) - listAnchor(a) ||
    compareText(a.id, b.id)
  );
}

/** Inside one scope: threads that were never sorted by hand lead, as newcomers; then the hand-sorted order. */
export function compareScopeThreads(a: Scoped, b: Scoped): number {
  return (a.scopeSortOrder ?? -1) - (b.scopeSortOrder ?? -1) || compareListedThreads(a, b);
}

function compareText(a: string, b: string): number {
  return a < b ? -1 : Number(a > b);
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
