import type { Thread } from '../../lib/types/thread.ts';
import { workerReportsToCoordinator } from '../../lib/workspace/thread-roles.ts';
import { useWorkspace } from '../state/workspace.ts';
import { Tick } from '../ui/tick.tsx';
import type { PlanWork } from './plan-work.ts';

/** A worker that was taken off the Sr. Engineer's hands answers to the person alone, until it is handed back. */
export function Reporting({ worker, work }: { worker: Thread; work: PlanWork }) {
  const { threads } = useWorkspace();
  const reports = workerReportsToCoordinator(worker.settings);
  return (
    <div className="side-choice">
      <Tick
        checked={reports}
        note={reports ? undefined : 'It answers to you alone.'}
        onChange={(isOn) =>
          isOn
            ? void work.handBack(worker)
            : void threads.changeSettings(worker, { ...worker.settings, reportToCoordinator: false })
        }
      >
        Reports to the Sr. Engineer
      </Tick>
    </div>
  );
}
