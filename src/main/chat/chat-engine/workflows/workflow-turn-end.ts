import { isAssignmentUnderWay, isGivenUp, triesInWords } from '../../../../lib/assignment/assignment-status.ts';
import { errorText } from '../../../../lib/error-text.ts';
import type { AssignmentPlan, AssignmentTaskStatus } from '../../../../lib/types/planning/assignment.ts';
import type { Thread, ThreadSettings } from '../../../../lib/types/thread.ts';
import { AppToasts } from '../../../system/app-toasts.ts';
import type { ChatEngine } from '../chat-engine.ts';
import { MAX_ASSIGNMENT_CONTINUATION_STALLS } from '../engine-limits.ts';
import type { AssignmentUnits } from './assignment-units.ts';

/** When a turn has ended on a thread that drives a workflow, the workflow goes on. Never rejects. */
export async function driveWorkflow(host: ChatEngine, { projectId, id: threadId, settings }: Thread): Promise<void> {
  const { assignment, misc } = host.units;
  if (settings?.loopMode) void misc?.continueLoop(projectId, threadId);
  if (!assignment) return;
  const attempt = async (failure: string, work: () => Promise<unknown>): Promise<void> => {
    await work().catch((error: unknown) => host.log.error(failure, { projectId, threadId, error: errorText(error) }));
  };
  await attempt('Assignment continuation failed', async () => {
    const active = assignment.getActive(projectId, threadId);
    if (settings && active && isAssignmentUnderWay(active)) {
      await continueAssignment(host, assignment, active, { projectId, threadId, settings });
    }
  });
  await attempt('Queued coordinator handoff dispatch failed', () =>
    assignment.drainCoordinatorHandoffQueue(projectId, threadId),
  );
}

/** Tasks that are done, or wait for others. */
const BEYOND_IT: readonly AssignmentTaskStatus[] = ['completed', 'planned', 'blocked'];

interface Coordinator {
  projectId: string;
  threadId: string;
  settings: ThreadSettings;
}

/** A coordinator that stops although something waits for it is asked again, and in the end the user is. */
async function continueAssignment(
  host: ChatEngine,
  assignment: NonNullable<AssignmentUnits['assignment']>,
  active: AssignmentPlan,
  { projectId, threadId, settings }: Coordinator,
): Promise<void> {
  const {
    state: { assignmentContinuationStalls: stalls, windows },
    log,
    threadManager,
    units,
  } = host;
  const ids = { assignmentId: active.id, threadId };
  await units['assignment-run']?.ensureAssignmentApi();
  if (await assignment.drainCoordinatorHandoffQueue(projectId, threadId))
    return log.info('Assignment coordinator woken by a queued handoff', ids);

  // A report that came in meanwhile begins the next turn by itself; beside another prompt it would break off what that one began.
  const isWoken = () => units['turns-send-prompt'].goesOn(threadId);
  const wake = async (isForced = false): Promise<boolean> => {
    // Composed from all that the workers were told, which takes a while.
    const prompt = await assignment.coordinatorResumePrompt(active);
    return isWoken() || assignment.sendAssignmentCoordinatorPrompt(active, settings, prompt, undefined, isForced);
  };
  const isSent =
    isWoken() || ((await assignment.assignmentNeedsCoordinatorTurn(active)) && (await wake())) || isWoken();
  const before = stalls.get(active.id);
  if (isSent) {
    // What it has passed over for good it is not asked for anew after each piece of news.
    if (before && before.turns <= MAX_ASSIGNMENT_CONTINUATION_STALLS) stalls.delete(active.id);
    return;
  }
  if (await restIfGivenUp(host, active)) return;
  if (!assignment.assignmentHasActionableTask(active))
    return log.info('Assignment continuation skipped because no task needs the coordinator', ids);
  const toasts = new AppToasts(windows);
  const noticeId = assignment.assignmentStallNoticeId(active.id);
  if (assignment.assignmentQueuedBehindRunningWorkers(active)) {
    toasts.dismissAppToast(noticeId);
    return log.info('Assignment continuation is waiting on running workers', ids);
  }
  const left = leftFor(active);
  const stalled = (before?.left === left ? before.turns : 0) + 1;
  stalls.set(active.id, { left, turns: stalled });
  if (stalled > MAX_ASSIGNMENT_CONTINUATION_STALLS) {
    log.error('Assignment coordinator stalled without making progress', {
      ...ids,
      consecutiveNoOpContinuations: stalled,
    });
    await threadManager.setStatus(projectId, threadId, 'interrupted', { read: false });
    const message =
      'The Sr. Engineer ended its turn without resolving the Assignment tasks. Resume coordination to continue.';
    const action = { label: 'Open', projectId, threadId };
    return toasts.broadcastAppToast({ id: noticeId, type: 'info', message, action });
  }
  await wake(true);
  log.info('Forced Assignment coordinator continuation after a no-op turn', {
    ...ids,
    consecutiveNoOpContinuations: stalled,
  });
}

/** The tasks that wait for the coordinator, as they stand. */
const leftFor = ({ content }: AssignmentPlan): string =>
  content.tasks
    .filter(({ owner, status }) => !BEYOND_IT.includes(status) && (owner === 'senior' || status !== 'running'))
    .map(({ id, status, report }) => `${id} ${status} ${report?.reportedAt}`)
    .join();

/** Nobody is at work, and all that could be done has failed too often: the user has to say how it goes on. Whether that is so. */
export async function restIfGivenUp(host: ChatEngine, active: AssignmentPlan): Promise<boolean> {
  const { threadManager, units, state, log } = host;
  const { id, projectId, coordinatorThreadId: threadId, content } = active;
  const { assignment } = units;
  const givenUp = content.tasks.filter(isGivenUp);
  if (!assignment || givenUp.length === 0) return false;
  // The task of a worker that the user has stopped counts as running.
  const isAtWork = content.tasks.some(
    (task) => task.status === 'running' && threadManager.findThread(task.threadId ?? '')?.status !== 'interrupted',
  );
  if (isAtWork || assignment.assignmentHasActionableTask(active)) return false;
  // An earlier run of the app may have told of it.
  if (threadManager.findThread(threadId)?.status === 'interrupted') return true;
  log.info('Assignment rests with tasks that failed too often', { assignmentId: id, threadId });
  await threadManager.setStatus(projectId, threadId, 'interrupted', { read: false });
  const them = givenUp.length > 1 ? 'them' : 'it';
  const message = `${triesInWords(...givenUp)} Resume coordination to have ${them} tried again, or tell the Sr. Engineer to leave ${them} out.`;
  new AppToasts(state.windows).broadcastAppToast({
    id: assignment.assignmentStallNoticeId(id),
    type: 'error',
    message,
    action: { label: 'Open', projectId, threadId },
  });
  return true;
}
