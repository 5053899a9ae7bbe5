/*
 * Sorts the tagged tasks into those that the coordinator is asked to do itself and those whose
 * worker gets the text, then steers the workers and answers with a receipt of both groups.
 * Steering waits until the sorting loop is through, because a bad tag throws there.
 */
import type { AssignmentTaskReference } from '../../../lib/types/prompt-reference.ts';
import type { Thread } from '../../../lib/types/thread.ts';
import {
  assignmentWorkerRoutingReceipt,
  coordinatorDirectWorkRequested,
} from '../../chat/chat-engine/pure/assignment-api-bodies.ts';
import type { ChatEngine } from '../../chat/chat-engine/chat-engine.ts';
import { requireAssignmentWorker } from '../assignments/api/assignment-api-routes.ts';
import type { WorkerContext } from '../assignments/assignment-partners.ts';
import type { AssignmentWorkers, WorkerServices } from './assignment-workers.ts';

/**
 * Passes what the user wrote to a coordinator on to the workers of the tasks it tags. Answers what the coordinator is told of that.
 * Nobody is steered unless every tag is good.
 */
export async function routeTaggedTasks(
  { threadManager }: Pick<ChatEngine, 'threadManager'>,
  { assignments }: Pick<WorkerServices, 'assignments'>,
  workers: Pick<AssignmentWorkers, 'steer'>,
  { id, projectId, assignmentRole, assignmentId }: Thread,
  text: string,
  references: readonly AssignmentTaskReference[],
): Promise<string> {
  if (assignmentRole !== 'coordinator' || !assignmentId || references.length === 0) return '';
  const plan = assignments.getActive(projectId, id);
  // A missing plan fails the comparison too, so the plan is known to exist from here on.
  if (plan?.id !== assignmentId || plan.status === 'completed')
    throw new Error('The active Assignment is unavailable for task routing');

  const directCoordinatorTasks = [];
  const routed = new Map<string, WorkerContext>();
  for (const reference of references) {
    if (reference.assignmentId !== plan.id) throw new Error('Tagged task does not belong to the active Assignment');
    const task = plan.content.tasks.find((each) => each.id === reference.taskId);
    if (!task) throw new Error(`Tagged Assignment task was not found: ${reference.taskId}`);
    const { owner, threadId } = task;
    // Direct work goes before the task's worker. A task with neither joins no group, and tags that
    // share a thread count once: three tags on two worker threads steer two workers.
    if (coordinatorDirectWorkRequested(text, task.id)) directCoordinatorTasks.push(task);
    else if (owner === 'worker' && threadId && !routed.has(threadId))
      routed.set(threadId, requireAssignmentWorker({ engine: assignments, threads: threadManager }, plan.id, threadId));
  }
  // One after the other; a rejection ends the loop, and the caller gets the error instead of the
  // receipt.
  for (const context of routed.values()) await workers.steer(context, text);
  return assignmentWorkerRoutingReceipt({
    directCoordinatorTasks,
    routed: [...routed.values()].map(({ task, worker }) => ({ task, thread: worker })),
  });
}
