/*
 * Shows a single line in a thread for the questions there that ran out, taken from the shared
 * `waiting.ranOut` store. The first of them is put in words by `questionOf` and `decisionOf`, and
 * more than one adds how many times it happened. Dismissing goes through `unattendedOf`, which
 * asks the app to dismiss each of this thread's cards.
 */
import { useEffect } from 'react';
import type { Thread } from '../../lib/types/thread.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { Mark } from '../ui/mark.tsx';
import { timesInWords } from '../ui/times.ts';
import { useWhen } from '../ui/use-now.ts';
import { decisionOf, questionOf } from './run-words.ts';
import { unattendedOf } from './unattended.ts';

/** What was decided here while nobody was there, until somebody has looked at it. */
export function RanOutOffers({ thread }: { thread: Thread }) {
  const workspace = useWorkspace();
  const ranOut = useStore(workspace.waiting.ranOut).filter(({ threadId }) => threadId === thread.id);
  const when = useWhen();
  const [last] = ranOut;
  const text = last && `${questionOf(last)} ${decisionOf(last)}`;
  const id = last?.id;
  // Hooks must run in the same order on every render, so this stands before the early return and
  // checks for itself that there is something to tell.
  useEffect(() => {
    if (id && text) unattendedOf(workspace).tellRanOut(id, text);
  }, [workspace, id, text]);
  if (!last) return null;
  return (
    <div className="offer" role="group" aria-label="Ran out">
      <Mark name="stop" />
      <span className="verb">Ran out</span>
      <span className="cut" title={text}>
        {text}
      </span>
      <span className="fact">{ranOut.length > 1 ? timesInWords(ranOut.length, when(last.at)) : when(last.at)}</span>
      <button type="button" className="quiet" onClick={() => unattendedOf(workspace).dismissAnswersIn(thread.id)}>
        Dismiss
      </button>
    </div>
  );
}
