/*
 * Renders one line that opens another conversation and tells its state. The thread comes from the
 * workspace's threads; when it is not there, the effect fetches it and puts it there, which
 * renders the line again with its state. Until then the line has a plain mark and a general title,
 * and can be clicked already.
 */
import { useEffect } from 'react';
import { ASSISTANT_SPACE_ID } from '../../lib/types/thread.ts';
import { useSelected } from '../state/store.ts';
import { isAtWork } from '../state/threads.ts';
import { useWorkspace } from '../state/workspace.ts';
import { faceOf } from '../threads/thread-face.ts';
import { usePause } from '../threads/use-pause.ts';
import { Mark } from '../ui/mark.tsx';
import { useNow } from '../ui/use-now.ts';

/**
 * One shared array, so that the selector gives the same reference each time for a thread without
 * cards. A new one on each call would look like a change.
 */
const NO_CARDS = [] as const;

/** A line that leads to another conversation and shows how that one stands. */
export function ThreadRow({
  threadId,
  projectId = ASSISTANT_SPACE_ID,
  title,
  verb,
}: {
  threadId: string;
  projectId?: string;
  /** What it is about; else its own title. */
  title?: string | undefined;
  verb: string;
}) {
  const workspace = useWorkspace();
  const { api, threads, waiting } = workspace;
  const known = useSelected(threads.all, (all) => all.get(threadId));
  const thread = known && threads.shown(known);
  const cards = useSelected(waiting.cards, (all) => all.get(threadId) ?? NO_CARDS);
  // A thread at work needs a fact that moves by the second; for others a minute is enough.
  const now = useNow(thread && isAtWork(thread) ? 1_000 : 60_000);
  const isKnown = thread !== undefined;
  useEffect(() => {
    if (isKnown) return;
    // One that is gone stays a line without a state.
    api.invoke('thread:get', projectId, threadId).then(
      (found) => found && threads.put([found]),
      () => undefined,
    );
  }, [api, threads, isKnown, projectId, threadId]);
  const pause = usePause(thread);
  const face = thread && faceOf(thread, cards, now, pause);
  const name = thread?.dispatchOrigin?.author?.name ?? thread?.dispatchOrigin?.assistantName;
  return (
    <button type="button" className="thread-row" onClick={() => void workspace.openFrom(projectId, threadId)}>
      <Mark name={face?.mark ?? 'done'} />
      <span className="verb">{verb}</span>
      {name && <b>{name}</b>}
      <span className="cut">{title ?? thread?.title ?? 'Its conversation'}</span>
      <span className="fact">{face?.fact}</span>
    </button>
  );
}
