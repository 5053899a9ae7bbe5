/*
 * Shows a tick for the experts of one thread and saves each change as a new decision, then reads
 * the state again so that the tick follows what was stored.
 */
import { useState } from 'react';
import type { Thread } from '../../lib/types/thread.ts';
import { useWorkspace } from '../state/workspace.ts';
import { count } from '../ui/count.ts';
import { Tick } from '../ui/tick.tsx';
import { useAnswer } from '../ui/use-answer.ts';

/** Where the answer of a thread's experts card can be changed later. Nothing while there are no experts. */
export function ExpertsSwitch({ thread }: { thread: Thread }) {
  const { api, notices } = useWorkspace();
  const [version, setVersion] = useState(0);
  const state = useAnswer(thread.id, () => api.invoke('experts:state', thread.projectId, thread.id), version)?.value;
  // Covers the wait for the first answer as well as an empty list.
  if (!state?.experts.length) return null;
  const choose = async (use: boolean) => {
    // Only the choice changes here: unticking after { choice: 'all', silent: true } sends {
    // choice: 'off', silent: true }. Without an earlier decision the tick shows as set, and silent
    // goes out as false.
    const decision = { choice: use ? ('all' as const) : ('off' as const), silent: state.decision?.silent === true };
    await notices.attempt(() => api.invoke('experts:decide', thread.projectId, thread.id, decision));
    setVersion((now) => now + 1);
  };
  return (
    <Tick
      checked={state.decision?.choice !== 'off'}
      onChange={(use) => void choose(use)}
      note={state.experts.map(({ label }) => label).join(', ')}
    >
      {`Use your ${count(state.experts.length, 'expert')} in this thread`}
    </Tick>
  );
}
