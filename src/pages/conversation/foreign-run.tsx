import { useEffect, useState } from 'react';
import type { Thread } from '../../lib/types/thread.ts';
import type { ForeignRun } from '../../lib/types/thread-transfer.ts';
import { useWorkspace } from '../state/workspace.ts';
import { Mark } from '../ui/mark.tsx';

/** Whether another window of the app, a process of its own, runs the thread. */
export function useForeignRun(threadId: string): ForeignRun | undefined {
  const { api } = useWorkspace();
  const [runs, setRuns] = useState<readonly ForeignRun[]>([]);
  useEffect(() => {
    let isHeard = false;
    const stop = api.on('thread:foreignRunsChanged', (now) => {
      isHeard = true;
      setRuns(now);
    });
    api.invoke('thread:listForeignRuns').then(
      (now) => {
        if (!isHeard) setRuns(now);
      },
      () => undefined,
    );
    return () => {
      isHeard = true;
      stop();
    };
  }, [api]);
  return runs.find((run) => run.threadId === threadId);
}

/** Stands in the place of the composer: only the window that runs a thread can steer and stop it. */
export function ForeignRunLine({ thread, run }: { thread: Thread; run: ForeignRun }) {
  const { api, notices } = useWorkspace();
  const [moving, setMoving] = useState(false);
  const move = async () => {
    setMoving(true);
    await notices.attempt(async () => {
      const { ok, reason } = await api.invoke('thread:transferRun', thread.projectId, thread.id);
      if (!ok) throw new Error(reason);
    });
    setMoving(false);
  };
  const isAsking = thread.status === 'awaiting_approval';
  return (
    <div className="strip" role="status">
      <div className="col">
        <Mark name={isAsking ? 'question' : 'run'} />
        <span className="now cut">
          {isAsking
            ? 'Another window waits for your answer'
            : run.workflow
              ? 'Another window works on this thread, and on all that belong to it'
              : 'Another window works on this thread'}
        </span>
        <span className="push" />
        <button type="button" className="plain" disabled={moving} onClick={() => void move()}>
          {moving ? 'Moving' : 'Go on here'}
        </button>
      </div>
    </div>
  );
}
