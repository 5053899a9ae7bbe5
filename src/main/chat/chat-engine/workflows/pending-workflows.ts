import { isAssignmentOver, isAssignmentUnderWay, isGivenUp } from '../../../../lib/assignment/assignment-status.ts';
import type { Thread } from '../../../../lib/types/thread.ts';
import { isWorkflowCoordinatorThread } from '../../../../lib/workspace/thread-roles.ts';
import { hasUsedUpTries } from '../../../../lib/workspace/thread-tries.ts';
import { isUnderWay } from '../../../../lib/workspace/thread-status.ts';
import { DRIVES_WORKFLOW } from '../../../database/repositories/thread-repo-queries.ts';
import { atMostAStart } from '../../../system/at-most-a-start.ts';
import type { ChatEngine } from '../chat-engine.ts';
import { sendContinuation } from '../turns/continuation-turn.ts';
import { claimWorkflowForDrive } from './workflow-drive.ts';

const REASON = 'pending workflows';

/** Workflows that the end of the app cut short: specifications, Assignments, their audits and loops. Never fails. */
export async function resumePendingWork(host: ChatEngine): Promise<void> {
  try {
    const resumes = (await host.storage.getConfig()).resumeWorkOnRestart !== false;
    const { assignment, spec, prd } = host.units;
    await assignment?.recoverAssignmentDrafts(resumes);
    if (!resumes) return await leaveWorkflowsToUser(host);
    await spec?.recoverReadyInitialSpecs();
    prd?.resumeInterruptedPrds();
    for (const thread of await host.threadManager.listAllThreads(DRIVES_WORKFLOW))
      await atMostAStart(resumeOrLog(host, thread));
    await assignment?.restoreCoordinatorHandoffQueues();
  } catch (error) {
    host.log.error('Achievement recovery failed:', error);
  }
}

/**
 * The app does not go on by itself with what a process that is gone drove. A coordinator that rests although something waits
 * for it counts as interrupted, so that the user is offered to have it go on. Never fails.
 */
export async function leaveWorkflowsToUser(host: ChatEngine): Promise<void> {
  const { threadManager, units, state, log } = host;
  try {
    for (const thread of await threadManager.listAllThreads(DRIVES_WORKFLOW)) {
      const { projectId, id, status } = thread;
      const active = status === 'completed' && units.assignment?.getActive(projectId, id);
      if (!active || !isAssignmentUnderWay(active)) continue;
      if (!units.assignment?.assignmentHasActionableTask(active) && !active.content.tasks.some(isGivenUp)) continue;
      // A worker that waits for its time, or for an answer, wakes it when it has gone on.
      const workers = active.content.tasks.flatMap(({ threadId = '' }) => threadManager.findThread(threadId) ?? []);
      if (workers.some((worker) => isUnderWay(worker.status))) continue;
      // One that this process drives is about to be woken.
      if (state.workflowOwnership.ownerPid(projectId, id) === process.pid) continue;
      if (await claimWorkflowForDrive(host, thread, REASON))
        await threadManager.setStatus(projectId, id, 'interrupted', {
          read: false,
          notify: false,
          touchActivity: false,
        });
    }
  } catch (error) {
    log.error('Workflows that stand still could not be told of:', error);
  }
}

/** One that cannot go on holds up none of the others. */
async function resumeOrLog(host: ChatEngine, thread: Thread): Promise<void> {
  // Its turns brought the app down again and again.
  if (hasUsedUpTries(thread)) return;
  try {
    await resumePendingWorkflow(host, thread);
  } catch (error) {
    const details = { projectId: thread.projectId, threadId: thread.id };
    host.log.error('A workflow could not go on after the start:', details, error);
  }
}

/** True when the workflow that the thread drives goes on. */
export async function resumePendingWorkflow(
  host: ChatEngine,
  thread: Thread,
  threads?: readonly Thread[],
): Promise<boolean> {
  const { assignment, audit, 'assignment-workers': workers } = host.units;
  // Without a record of who drives what, only an instance that is alone begins.
  const mayDrive = () => claimWorkflowForDrive(host, thread, REASON, threads);
  const active = assignment?.getActive(thread.projectId, thread.id);
  if (assignment && active && !isAssignmentOver(active, host.engineeringLifecycle.get(thread.projectId, thread.id))) {
    switch (active.status) {
      case 'draft':
        return false;
      case 'approved':
      case 'running':
      case 'attention':
        if (!(await mayDrive())) return false;
        // The app ended while a word to a worker set the audit aside.
        if (thread.auditState === 'running') await host.threadManager.setAuditState(thread.projectId, thread.id, null);
        await workers?.reconcileUnavailableAssignmentWorkers(active);
        await assignment.resumeAssignmentAttentionInternal(thread.projectId, thread.id);
        return true;
      case 'completed':
        if (active.auditCycle?.status !== 'running' || !audit) break;
        if (!(await mayDrive())) return false;
        void audit.resumeInterruptedAssignmentAudit(active, thread.settings);
        return true;
    }
  }
  if (isMending(thread)) {
    if ((await host.threadManager.wasStoppedByUser(thread.projectId, thread.id)) || !(await mayDrive())) return false;
    await sendContinuation(host, thread, undefined, { onlyAtRest: true });
    return true;
  }
  if (await resumeLoop(host, thread, mayDrive)) return true;
  if (thread.auditState !== 'running' || !audit || !(await mayDrive())) return false;
  void audit.resumeInterruptedAudit(thread);
  return true;
}

/** It was cut short at what an audit had found. The next audit comes after that. */
const isMending = (thread: Thread): boolean =>
  isWorkflowCoordinatorThread(thread) && thread.auditState === 'reworking' && thread.status === 'interrupted';

async function resumeLoop(host: ChatEngine, thread: Thread, mayDrive: () => Promise<boolean>): Promise<boolean> {
  const { misc, spec } = host.units;
  const { projectId, id, settings, achievementGoal, auditState, loopIteration = 0, status } = thread;
  if (!misc || settings?.loopMode !== true) return false;
  const followsGoal = Boolean(achievementGoal?.trim());
  // A loop that implements a specification goes on with the lifecycle that wrote it.
  if (!followsGoal) {
    const stage = host.engineeringLifecycle.get(projectId, id)?.activeStage;
    if (stage !== 'achievement' && host.engineeringLifecycle.isActive(projectId, id)) return false;
    if ((await spec?.getActiveSpec(projectId, id))?.status !== 'approved') return false;
  }
  if (!auditState && loopIteration === 0 && status !== 'completed') return false;
  // It goes on with the user's next message. An audit that runs was begun after the stop.
  if (auditState !== 'running' && (await host.threadManager.wasStoppedByUser(projectId, id))) return false;
  if (!(await mayDrive())) return false;
  // The audit ended with the process that ran it.
  if (auditState === 'running') await host.threadManager.setAuditState(projectId, id, 'offered');
  void misc.continueLoop(projectId, id);
  return true;
}
