/*
 * Turns a failed harness session into a report on the Assignment task it was working on. A
 * worker's task is reported as failed and the coordinator is prompted to audit it. A coordinator's
 * own task is reported as blocked, provided that exactly one task can be meant. Threads outside an
 * Assignment are left alone.
 */
import { isGivenUp } from '../../../../lib/assignment/assignment-status.ts';
import { workerReportsToCoordinator } from '../../../../lib/workspace/thread-roles.ts';
import type { SessionRecord } from '../../../../lib/types/session.ts';
import type { ChatEngine } from '../chat-engine.ts';

/** The coordination of an Assignment must not wait for a turn that has failed. A report that is repeated changes nothing. */
export async function reportFailedSession(
  host: ChatEngine,
  { projectId, threadId, sessionId }: Pick<SessionRecord, 'projectId' | 'threadId' | 'sessionId'>,
  turnId = 'unbound-turn',
  error?: string,
): Promise<void> {
  const { assignment, audit } = host.units;
  const thread = await host.threadManager.getThread(projectId, threadId);
  if (!assignment || !thread?.assignmentId) return;
  const { assignmentId, assignmentRole, assignmentTaskId, settings } = thread;
  const reportedAt = Date.now();

  if (assignmentRole === 'worker' && assignmentTaskId) {
    if (!workerReportsToCoordinator(settings)) return;
    const evidence = [`Worker thread ${threadId} ended with a harness error.`];
    // An empty error text also falls back to the general summary, because of the || operator.
    const report = {
      status: 'failed',
      summary: error || 'The worker harness session failed.',
      evidence,
      reportedAt,
    } as const;
    // The same session and turn give the same id, which is how a repeat is recognised: session s1
    // and turn t1 give worker-session-failed-s1-t1. Failures without a turn share unbound-turn, so
    // a second one in that session counts as a repeat.
    const operationId = `worker-session-failed-${sessionId}-${turnId}`;
    const {
      assignment: updated,
      task,
      idempotent,
    } = await assignment.reportTask(assignmentId, assignmentTaskId, threadId, report, operationId);
    // A repeated report must not prompt the coordinator a second time.
    if (!idempotent) await audit?.promptCoordinatorForAudit(updated, task.id);
  } else if (assignmentRole === 'coordinator') {
    // The thread may still name an Assignment that is no longer the active one; nothing is
    // reported then.
    const active = assignment.getActive(projectId, threadId);
    if (active?.id !== assignmentId) return;
    // A task without a thread counts as this thread's own, while one bound to another thread does
    // not.
    const [open, ...others] = active.content.tasks.filter(
      (task) =>
        task.owner === 'senior' &&
        (task.threadId ?? threadId) === threadId &&
        ['ready', 'running', 'rework'].includes(task.status) &&
        !isGivenUp(task),
    );
    // Nobody can tell which of several tasks it was.
    if (!open || others.length > 0) return;
    // A task that is ready or in rework is assigned first, so that the report meets one that has
    // been taken up. Both steps have operation ids of their own, built from the same session and
    // turn.
    const task =
      open.status === 'running'
        ? open
        : (await assignment.assignTask(assignmentId, open.id, `senior-session-failed-assign-${sessionId}-${turnId}`))
            .task;
    const evidence = [`Sr. Engineer thread ${threadId} ended with a harness or provider error.`];
    const report = {
      status: 'blocked',
      summary: error || 'The Sr. Engineer harness session failed.',
      evidence,
      reportedAt,
    } as const;
    await assignment.reportTask(
      assignmentId,
      task.id,
      threadId,
      report,
      `senior-session-failed-report-${sessionId}-${turnId}`,
    );
  }
}
