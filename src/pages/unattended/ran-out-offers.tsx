import type { Thread } from '../../lib/types/thread.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { Mark } from '../ui/mark.tsx';
import { dayAndTime } from '../ui/times.ts';
import { useNow } from '../ui/use-now.ts';
import { decisionOf } from './run-words.ts';
import { unattendedOf } from './unattended.ts';

/** What was decided here while nobody was there, until somebody has looked at it. */
export function RanOutOffers({ thread }: { thread: Thread }) {
  const workspace = useWorkspace();
  const ranOut = useStore(workspace.waiting.ranOut).filter(({ threadId }) => threadId === thread.id);
  const now = useNow(ranOut.length > 0 ? 60_000 : null);
  return ranOut.map((answer) => {
    const text = `${answer.entries[0]?.prompt ?? 'A question'} ${decisionOf(answer)}`;
    return (
      <div key={answer.id} className="offer" role="group" aria-label="Ran out">
        <Mark name="stop" />
        <span className="verb">Ran out</span>
        <span className="cut" title={text}>
          {text}
        </span>
        <span className="fact">{dayAndTime(answer.at, now)}</span>
        <button type="button" className="quiet" onClick={() => void unattendedOf(workspace).dismissAnswer(answer)}>
          Dismiss
        </button>
      </div>
    );
  });
}
