import { useSelected } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { draftOf } from './draft-of.ts';
import type { Ask } from './turns.ts';
import { useCurrentThread } from './use-current-thread.ts';

/** Stands below words that the agent has not heard yet: it is in the middle of a step. */
export function HeldSteer({ ask }: { ask: Ask }) {
  const { heldSteers, waiting } = useWorkspace();
  const thread = useCurrentThread();
  const isHeld = useSelected(heldSteers.ids, (ids) => ids.has(ask.message.id));
  const isAsked = useSelected(waiting.cards, (cards) => Boolean(thread && cards.get(thread.id)?.length));
  if (!isHeld || !thread) return null;
  return (
    <div className="held-steer" role="status">
      <span className="fact cut">
        {isAsked
          ? 'The agent reads this once you have answered its card.'
          : 'The agent reads this after its current step.'}
      </span>
      <button
        type="button"
        className="quiet"
        onClick={() => void heldSteers.takeBack(thread, ask.message.id, draftOf(ask, thread))}
      >
        Take it back
      </button>
    </div>
  );
}
