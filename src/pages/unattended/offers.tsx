/*
 * Stacks what concerns one thread in a fixed order: answers that ran out, then follow-ups, then
 * cards of delegated threads.
 */
import type { Thread } from '../../lib/types/thread.ts';
import { DelegatedCards } from './delegated-cards.tsx';
import { RanOutOffers } from './ran-out-offers.tsx';
import { FollowUpOffers } from './follow-up-offers.tsx';

export function UnattendedOffers({ thread }: { thread: Thread }) {
  return (
    <>
      <RanOutOffers thread={thread} />
      <FollowUpOffers thread={thread} />
      <DelegatedCards thread={thread} />
    </>
  );
}
