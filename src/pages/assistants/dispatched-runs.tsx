/*
 * Shows a button with the threads that one thread dispatched, and nothing when none are left to
 * show. The main process names the runs by id, and the workspace's thread store supplies what is
 * displayed, so a run appears only if the store holds it.
 */
import { ChevronDown } from 'lucide-react';
import type { Thread } from '../../lib/types/thread.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { faceOf } from '../threads/thread-face.ts';
import { count } from '../ui/count.ts';
import { Menu } from '../ui/menu.tsx';
import { useAnswer } from '../ui/use-answer.ts';

/** Behind a thread's title: the threads that it set to work, wherever they are. */
export function DispatchedRuns({ thread, number }: { thread: Thread; number: number }) {
  const workspace = useWorkspace();
  const { api, threads, waiting } = workspace;
  const all = useStore(threads.all);
  const cards = useStore(waiting.cards);
  const answer = useAnswer(
    thread.id,
    () => threads.putRead(() => api.invoke('orchestration:dispatches', thread.projectId, thread.id)),
    number,
  );
  // Without those that were deleted or archived meanwhile.
  const runs = (answer?.value ?? []).flatMap(({ id }) => all.get(id) ?? []).map((run) => threads.shown(run));
  // The number passed in can be above zero while this list is empty, because ids that the store
  // doesn't hold were dropped. It stands after the hooks, which have to run on each render.
  if (!runs.length) return null;
  // A function rather than a list, so the facts that depend on the time are worked out when the
  // menu asks for them.
  const entries = () =>
    runs.map((run, key) => {
      const { fact } = faceOf(run, cards.get(run.id) ?? [], Date.now());
      const state = run.status === 'awaiting_approval' ? `waits for you, ${fact}` : fact;
      return { key, label: run.title, keys: state, run: () => void workspace.openFrom(run.projectId, run.id) };
    });
  return (
    <Menu
      align="start"
      entries={entries}
      trigger={
        <button type="button" className="quiet" title="Threads that this one set to work">
          {count(runs.length, 'run')}
          <ChevronDown className="i" />
        </button>
      }
    />
  );
}
