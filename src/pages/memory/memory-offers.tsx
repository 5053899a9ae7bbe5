/*
 * Shows the proposals learned in one thread, with buttons to remember or discard them. They are
 * fetched through offersOf, and again when the counter of Remembered goes up. Both answers raise
 * that counter, so an answered offer goes away without being taken out here.
 */
import type { Thread } from '../../lib/types/thread.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { Mark } from '../ui/mark.tsx';
import { dropSecondClick } from '../ui/second-click.ts';
import { useAnswer } from '../ui/use-answer.ts';
import { placeName } from './memory-words.ts';
import { rememberedOf } from './remembered.ts';

/** What was learned in the conversation, and is remembered only if the reader says so. */
export function MemoryOffers({ thread }: { thread: Thread }) {
  const workspace = useWorkspace();
  const remembered = rememberedOf(workspace);
  const version = useStore(remembered.version);
  // Until there is an answer the list is empty, and nothing is drawn.
  const offers = useAnswer(thread.id, () => remembered.offersOf(thread), version)?.value ?? [];
  // The click handler sits in the capture phase, so it sees a click before Remember or Discard
  // does.
  return offers.map((offer) => (
    // The next one takes its place once it is answered.
    <div key={offer.id} className="offer" role="group" aria-label="Learned" onClickCapture={dropSecondClick}>
      <Mark name="review" label="Waits for your word" />
      <span className="verb">Learned</span>
      <span className="cut" title={offer.content}>
        {offer.content}
      </span>
      <span className="fact">for {placeName(workspace, offer)}</span>
      <button type="button" className="quiet" onClick={() => void remembered.keep(offer)}>
        Remember
      </button>
      <button type="button" className="quiet" onClick={() => void remembered.discard(offer)}>
        Discard
      </button>
    </div>
  ));
}
