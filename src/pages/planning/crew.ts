import { isGivenUp } from '../../lib/assignment/assignment-status.ts';
import type { AgentModelSelection } from '../../lib/types/app-config.ts';
import type { AssignmentPlan } from '../../lib/types/planning/assignment.ts';
import type { Thread } from '../../lib/types/thread.ts';
import type { ThreadStatus } from '../../lib/workspace/thread-status.ts';
import { useSelected } from '../state/store.ts';
import type { ThreadMap, Threads } from '../state/threads.ts';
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

export type CrewState = 'none' | 'working' | 'stopped' | 'broke-off' | 'taken-up';

/** The app has started, and goes on with what its end had cut short. */
function isTakenUp(plan: AssignmentPlan, { all, known }: Threads): boolean {
  const threads = all.get();
  return [plan.coordinatorThreadId, ...workersOf(plan, threads).map(({ id }) => id)].some(
    (id) => threads.has(id) && !known.get().has(id),
  );
}

/** Once all were stopped or broke off, nobody is left to report to the Sr. Engineer. */
export function useCrewState(plan: AssignmentPlan | null | undefined): CrewState {
  const { threads } = useWorkspace();
  return useSelected(threads.known, () => {
    const workers = plan ? workersOf(plan, threads.all.get()) : [];
    if (plan && isTakenUp(plan, threads)) return 'taken-up';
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
  const { threads } = useWorkspace();
  return useSelected(threads.known, () => {
    if (isTakenUp(plan, threads)) return 'Goes on after the start';
    const statuses = workersOf(plan, threads.all.get()).map(({ status }) => status);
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
    const lead = threads.all.get().get(plan.coordinatorThreadId)?.status;
    if (lead === 'awaiting_approval') return ['The Sr. Engineer needs you', ...workers].join(', ');
    if (workers.length > 0) return workers.join(', ');
    if (lead === 'working-paused') return 'The Sr. Engineer is paused';
    const isReported = plan.content.tasks.some(({ status }) => status === 'reported');
    return `The Sr. Engineer ${isReported ? 'looks through what was reported' : 'hands out the tasks'}`;
  });
}
