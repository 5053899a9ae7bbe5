/*
 * Lists the threads that wait for a review or a resumption, the one that has rested longest first,
 * each with its card or its last error. The selection yields only ids, and each entry looks its
 * own thread up in the store.
 */
import { needOf } from '../../lib/workspace/thread-needs.ts';
import { useSelected, useStore } from '../state/store.ts';
import { type ThreadMap, threadsInNeed } from '../state/threads.ts';
import { useWorkspace } from '../state/workspace.ts';
import { hasPlanning } from './planned.ts';
import { ReviewCard } from './review-card.tsx';

/**
 * Returns one string because strings compare by value: the same ids in the same order give an
 * equal result, which a new array would not.
 */
const atRest = (all: ThreadMap): string =>
  threadsInNeed(all)
    .filter((thread) => ['review', 'resume'].includes(needOf(thread) ?? ''))
    .sort((a, b) => a.lastActivity - b.lastActivity)
    .map(({ id }) => id)
    .join(' ');

/** What is written and waits for the person, and work that broke off, answered without leaving the open thread. */
export function RailReviews() {
  const { threads, navigation } = useWorkspace();
  const ids = useSelected(threads.known, atRest);
  const openId = useSelected(navigation.place, (place) => place.threadId);
  // Splitting an empty string gives one empty entry, which the filter removes, so no waiting
  // thread means no entry.
  return ids
    .split(' ')
    .filter(Boolean)
    .map((id) => <Review key={id} threadId={id} open={id === openId} />);
}

function Review({ threadId, open }: { threadId: string; open: boolean }) {
  const { threads, navigation } = useWorkspace();
  // Can be undefined if the thread is no longer in the map; the entry then renders nothing.
  const thread = useStore(threads.all).get(threadId);
  const floats = useStore(navigation.floats);
  return (
    thread && (
      <section aria-label={thread.title}>
        <button type="button" className="from" title={thread.title} onClick={() => navigation.openThread(threadId)}>
          <span className="name">{thread.title}</span>
          <span className="fact">{needOf(thread) === 'review' ? 'Review' : 'Stopped'}</span>
        </button>
        {open && !floats ? (
          <p className="fact">Open at the left</p>
        ) : hasPlanning(thread) ? (
          <ReviewCard thread={thread} focus={open} />
        ) : (
          thread.lastError && <p className="fact">{thread.lastError}</p>
        )}
      </section>
    )
  );
}
