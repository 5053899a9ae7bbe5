import { isGivenUp } from '../../../lib/assignment/assignment-status.ts';
import type { AssignmentPlan, AssignmentTask, AssignmentTaskStatus } from '../../../lib/types/planning/assignment.ts';
import type { Thread } from '../../../lib/types/thread.ts';
import { isUnderWay } from '../../../lib/workspace/thread-status.ts';

/** States in which a worker's task waits for the coordinator. */
const AWAITS_REVIEW: readonly AssignmentTaskStatus[] = ['reported', 'attention', 'failed', 'rework'];

const awaitsCoordinator = (task: AssignmentTask): boolean =>
  (AWAITS_REVIEW.includes(task.status) && !isGivenUp(task)) || (task.owner === 'senior' && task.status === 'running');

/** Whether the coordinator has something to do now. Workers at work are nothing to do. */
export function assignmentHasActionableTask({ content }: AssignmentPlan): boolean {
  return content.tasks.some((task) => task.status === 'ready' || awaitsCoordinator(task));
}

/** Whether all that is left waits for workers. A turn that ends then has not failed to act. */
export function assignmentQueuedBehindRunningWorkers({ content: { tasks } }: AssignmentPlan): boolean {
  return (
    tasks.some(({ owner, status }) => owner === 'worker' && status === 'running') && !tasks.some(awaitsCoordinator)
  );
}

/** Whether to wake the coordinator: for a task, or for a worker that stopped and never reported. */
export async function assignmentNeedsCoordinatorTurn(
  assignment: AssignmentPlan,
  readThread: (threadId: string) => Promise<Thread | undefined>,
): Promise<boolean> {
  if (assignmentHasActionableTask(assignment)) return true;
  const running = assignment.content.tasks.filter(({ owner, status }) => owner === 'worker' && status === 'running');
  const workers = await Promise.all(running.map(async ({ threadId }) => threadId && readThread(threadId)));
  return workers.some((worker) => !worker || !(worker.status === 'created' || isUnderWay(worker.status)));
}

/** When the task came to rest, in its worker's thread; undefined while it runs. Zero for a worker that was stopped. */
export function taskRestedAt({ status, report, review }: AssignmentTask): number | undefined {
  if (status === 'running' && !report && !review) return undefined;
  return report?.reportedAtInThread ?? report?.reportedAt ?? 0;
}
