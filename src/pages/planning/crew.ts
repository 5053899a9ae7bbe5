import { isGivenUp } from '../../lib/assignment/assignment-status.ts';
import type { AgentModelSelection } from '../../lib/types/app-config.ts';
import type { AssignmentPlan } from '../../lib/types/planning/assignment.ts';
import type { Thread } from '../../lib/types/thread.ts';
import type { ThreadStatus } from '../../lib/workspace/thread-status.ts';
import { useSelected } from '../state/store.ts';
import type { ThreadMap } from '../state/threads.ts';
import { useWorkspace } from '../state/workspace.ts';
import { count } from '../ui/count.ts';

/** The workers of the open tasks. The tasks can't tell what they do: one counts as running also while its worker is stopped. */
function workersOf({ content: { tasks } }: AssignmentPlan, threads: ThreadMap): Thread[] {
  return tasks.flatMap(({ owner, status, threadId = '' }) =>
    owner === 'worker' && status === 'running' ? (threads.get(threadId) ?? []) : [],
  );
}

/** Of those tasks, the ones that somebody is at. */
export const tasksUnderWay = (plan: AssignmentPlan, threads: ThreadMap): number =>
  workersOf(plan, threads).filter(({ status }) => status !== 'interrupted').length;

export type CrewState = 'none' | 'working' | 'stopped' | 'broke-off';

/** Once all were stopped or broke off, nobody is left to report to the Sr. Engineer. */
export function useCrewState(plan: AssignmentPlan | null | undefined): CrewState {
  return useSelected(useWorkspace().threads.all, (threads) => {
    const workers = plan ? workersOf(plan, threads) : [];
    if (!workers.length) return 'none';
    if (workers.some(({ status }) => status !== 'interrupted')) return 'working';
    return workers.some(({ settings }) => settings?.stoppedByUserAt !== undefined) ? 'stopped' : 'broke-off';
  });
}

/** The model in the settings for workers whose plan names none. */
export const useWorkersModel = (): AgentModelSelection | undefined =>
  useSelected(useWorkspace().settings.config, (config) => config?.agentDefaults.worker);

/** Who is at it now, for the bar of its page and the line in its conversation. */
export function useWhoWorks(plan: AssignmentPlan): string {
  return useSelected(useWorkspace().threads.all, (threads) => {
    const statuses = workersOf(plan, threads).map(({ status }) => status);
    const those = (status: ThreadStatus): number => statuses.filter((each) => each === status).length;
    const [waiting, paused, stopped] = [those('awaiting_approval'), those('working-paused'), those('interrupted')];
    const working = statuses.length - waiting - paused - stopped;
    const givenUp = plan.content.tasks.filter(isGivenUp).length;
    const workers = [
      working > 0 && `${count(working, 'worker')} at work`,
      waiting > 0 && `${waiting} ${waiting === 1 ? 'needs' : 'need'} you`,
      paused > 0 && `${paused} paused`,
      stopped > 0 && `${stopped} stopped`,
      statuses.length > 0 && givenUp > 0 && `${count(givenUp, 'task')} given up`,
    ].filter(Boolean);
    if (workers.length > 0) return workers.join(', ');
    const isReported = plan.content.tasks.some(({ status }) => status === 'reported');
    return `The Sr. Engineer ${isReported ? 'looks through what was reported' : 'hands out the tasks'}`;
  });
}
