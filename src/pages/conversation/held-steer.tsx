import { useEffect, useRef } from 'react';
import { useSelected } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import type { Ask } from './turns.ts';
import { useCurrentThread } from './use-current-thread.ts';

/** Stands below words that the agent has not read: it is in the middle of a step, or was stopped first. */
export function HeldSteer({ ask: { message } }: { ask: Ask }) {
  const { unreadMessages, waiting, notices } = useWorkspace();
  const thread = useCurrentThread();
  const isAsked = useSelected(waiting.cards, (cards) => Boolean(thread && cards.get(thread.id)?.length));
  // Behind a turn that a refusal ended it opens the next one.
  const isComing = message.unread === 'step';
  const words = !message.unread
    ? ''
    : !isComing
      ? 'Not read: stopped before'
      : isAsked
        ? 'The agent reads this once you have answered its card.'
        : 'The agent reads this after its current step.';
  // A line that comes with its words is not heard. What stood there before is no news.
  const known = useRef(words);
  useEffect(() => {
    if (words && words !== known.current)
      notices.say(isComing ? words : 'The agent was stopped before it read your message.', 'unread message');
    known.current = words;
  }, [notices, words, isComing]);
  if (!words || !thread) return null;
  return (
    <div className="held-steer" role="status" aria-live="off">
      <span className="fact cut">{words}</span>
      {!isComing && (
        <button type="button" className="quiet" onClick={() => void unreadMessages.send(thread, message)}>
          Send it now
        </button>
      )}
      <button type="button" className="quiet" onClick={() => void unreadMessages.takeBack(thread, message)}>
        Take it back
      </button>
    </div>
  );
}
