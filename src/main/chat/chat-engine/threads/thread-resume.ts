import { errorText } from '../../../../lib/error-text.ts';
import { messageId } from '../../../../lib/ids.ts';
import {
  isOrchestrationChildThread,
  isPawnThread,
  isWorkflowCoordinatorThread,
} from '../../../../lib/workspace/thread-roles.ts';
import { hasEndedWell, isUnderWay } from '../../../../lib/workspace/thread-status.ts';
import { settingsOfTurn } from '../../../../lib/workspace/turn-model.ts';
import type { Thread, ThreadSettings } from '../../../../lib/types/thread.ts';
import { HAS_WAITING_MESSAGES } from '../../../database/repositories/thread-repo-queries.ts';
import type { ChatEngine } from '../chat-engine.ts';
import { lostRequests } from '../prompts/continuation-request.ts';
import { askAgain, sendContinuation } from '../turns/continuation-turn.ts';
import { dueTurnId, releaseHeldTurn } from '../turns/foreign-turns.ts';
import { lastStop } from '../turns/stops.ts';
import { TurnUnderWayError } from '../turns/turn-preparation.ts';
import { restOptions, tellOfRest } from '../turns/work-end.ts';
import { atMostAStart } from '../../../system/at-most-a-start.ts';
import type { RetryRecord } from '../../../system/retry-scheduler.ts';
import { surfaceThreadFailure } from '../waits/provider-waits.ts';
import { takeTryOrFail } from '../waits/tries.ts';
import { endRequest, forgetRetry } from '../sessions/session-end.ts';
import { failWithoutTurn } from '../sessions/session-errors.ts';
import { ensureSession } from './thread-session.ts';
import { settleInterruptedSubagents } from '../messages/interrupted-subagents.ts';
import { persistStreamedTurnWork } from '../events/streamed-work.ts';

const SPEC_CONTRACT_CONTINUATION =
  'Continue to implement the approved specification. It is the contract: go on with what is still open, and check what is done against it.';

export interface ResumeOptions {
  /** The run was stopped on purpose to go on here, so an old stop mark or a busy session does not count. */
  force?: boolean;
  /** Admits a thread that another thread's agent owns. */
  allowAgentOwnedThread?: boolean;
  /** Added to the prompt that continues the work. */
  note?: string;
  /** In place of those that the turn had. */
  settings?: ThreadSettings;
}

export interface FallbackResume {
  projectId: string;
  threadId: string;
  /** The session on which the failed turn ran. */
  sessionId: string;
}

/** Threads whose turn ended with the process that ran it, one after another. What was said before is kept in any case. */
export async function resumeRecoveredThreads(host: ChatEngine, threads: readonly Thread[]): Promise<void> {
  const resumes = await resumesWork(host);
  for (const thread of threads) await atMostAStart(resumeRecovered(host, thread, resumes));
}

/**
 * A turn may have ended well, and the app with it, before the messages that waited for that began the next one. In other threads
 * at rest nothing would ever read them: those are the user's to send.
 */
export async function sendWaitingMessages(host: ChatEngine): Promise<void> {
  await host.units.questions.begun.returnLeft();
  const steers = host.units['turns-steer'];
  const resumes = await resumesWork(host);
  const threads = await host.threadManager.listAllThreads(HAS_WAITING_MESSAGES);
  for (const thread of threads.filter(({ status }) => !isUnderWay(status)))
    await atMostAStart(
      resumes && hasEndedWell(thread.status) ? steers.settleWaiting(thread) : steers.releaseWaiting(thread),
    );
}

const resumesWork = async ({ storage }: ChatEngine): Promise<boolean> =>
  (await storage.getConfig().catch(() => undefined))?.resumeWorkOnRestart !== false;

/** Never rejects. */
async function resumeRecovered(host: ChatEngine, thread: Thread, resumes: boolean): Promise<void> {
  const { state, log } = host;
  const { projectId, id } = thread;
  try {
    // One that was settled had yet to begin there.
    if (isUnderWay(thread.status) && state.vantleChat?.remote(thread, settingsOfTurn(thread))) {
      await ensureSession(host, projectId, id);
      await state.vantleChat.restore(thread);
      return;
    }
    await persistStreamedTurnWork(host, projectId, id, thread.sessionId ?? null);
    const options = { allowAgentOwnedThread: isPawnThread(thread) };
    const isOthers = isDriven(thread, options);
    // Others were taken up first, and the user may have said what to do instead.
    const isLeft = isOthers || host.threadManager.findThread(id)?.statusAt === thread.statusAt;
    // Without a session, no agent knows of what it could go on with.
    const goOn = isOthers || !thread.sessionId ? askAgainUnlessStopped : resumeThreadFromPersistedSession;
    const resumed = resumes && isLeft && (await goOn(host, thread, options));
    if (resumed) return;
    await settleInterruptedSubagents(host, thread);
    if (await host.threadManager.wasStoppedByUser(thread.projectId, id)) await leaveUnread(host, thread);
  } catch (error) {
    log.error('Recovered thread resume failed (non-fatal):', {
      projectId,
      threadId: id,
      error: errorText(error),
    });
  } finally {
    await leaveStopped(host, thread);
  }
}

/** Nothing follows by itself any more, unless it does already. Never rejects. */
export const leaveStopped = (host: ChatEngine, { projectId, id: threadId }: Thread): Promise<void> =>
  releaseHeldTurn(host, { projectId, threadId }, dueTurnId(threadId));

/** The user has stopped what the app was about to say again. */
async function leaveUnread({ threadManager }: ChatEngine, thread: Thread): Promise<void> {
  const messages = await threadManager.loadMessageRecords(thread.projectId, thread.id);
  threadManager.transcripts.setUnread(thread, lostRequests(messages), 'stopped');
}

/** A coordinator goes on with its whole workflow, and a worker with its coordinator. */
const isDriven = (thread: Thread, { allowAgentOwnedThread = false }: ResumeOptions): boolean =>
  isWorkflowCoordinatorThread(thread) || (!allowAgentOwnedThread && isOrchestrationChildThread(thread));

const askAgainUnlessStopped = async (host: ChatEngine, thread: Thread): Promise<boolean> =>
  !thread.archived &&
  !(await host.threadManager.wasStoppedByUser(thread.projectId, thread.id)) &&
  (await takeTryOrFail(host, thread)) &&
  askAgain(host, thread);

/** True when the thread's session was asked to go on. */
export async function resumeThreadFromPersistedSession(
  host: ChatEngine,
  thread: Thread,
  options: ResumeOptions = {},
): Promise<boolean> {
  const { force = false, note, settings = settingsOfTurn(thread) } = options;
  const { projectId, id, sessionId, archived } = thread;
  const since = lastStop(host, id);
  if (archived || isDriven(thread, options) || !settings || !sessionId) return false;
  if (!force && (await host.threadManager.wasStoppedByUser(projectId, id))) {
    host.log.info('Recovered-thread resume suppressed: the user stopped this thread', { projectId, threadId: id });
    return false;
  }
  if (host.units['turns-send-prompt'].isStarting(id)) return false;
  // The app ended before the first words were stored, which their writer has back. No agent knows what it could go on with.
  const { messages } = await host.threadManager.loadMessagePage(projectId, id, undefined, 1);
  if (messages.length === 0) return false;
  const live = host.sessionStatuses.get(sessionId)?.state;
  if (live === 'working' || live === 'waiting' || (!force && (await isHarnessBusy(host, thread, sessionId))))
    return false;
  if (!force && !(await takeTryOrFail(host, thread))) return false;
  const interruption = force ? '' : await settleInterruptedSubagents(host, thread);
  try {
    await continueTurn(host, { ...thread, settings }, since, [interruption, note]);
  } catch (error) {
    // The agent follows what the user has written since.
    if (!(error instanceof TurnUnderWayError)) throw error;
  }
  return true;
}

/** A harness server may have outlived the app and still be at work. */
async function isHarnessBusy(
  host: ChatEngine,
  { projectId, id, sessionHarnessId }: Thread,
  sessionId: string,
): Promise<boolean> {
  if (!sessionHarnessId) return false;
  try {
    const { driver, projectPath } = await host.units.turns.resolve(projectId, sessionHarnessId, id);
    return (await driver.isSessionBusy?.(projectPath, sessionId)) ?? false;
  } catch (error) {
    host.log.dev('Recovered-thread busy probe skipped:', { threadId: id }, error);
    return false;
  }
}

/** The notes count as part of the nudge, so a long request is cut for them. */
async function continueTurn(
  host: ChatEngine,
  thread: Thread,
  since: number,
  notes: readonly (string | undefined)[] = [],
): Promise<void> {
  const implementsSpec =
    !thread.auditState && (await host.units.spec?.getActiveSpec(thread.projectId, thread.id))?.status === 'approved';
  const nudge = [implementsSpec ? SPEC_CONTRACT_CONTINUATION : 'Continue', ...notes].filter(Boolean).join('\n\n');
  await sendContinuation(host, thread, nudge, {
    specAction: implementsSpec ? 'implement' : undefined,
    onlyAtRest: true,
    since,
  });
}

/** Runs an assistant's task again on the model that its settings name by now. */
export async function resumeAssistantFallback(
  host: ChatEngine,
  { projectId, threadId, sessionId }: FallbackResume,
): Promise<'dispatched' | 'busy' | 'refused'> {
  const thread = await host.threadManager.getThread(projectId, threadId);
  if (!thread || thread.archived || !thread.settings || thread.sessionId !== sessionId) return 'refused';
  const live = host.sessionStatuses.get(sessionId)?.state;
  if (live === 'working') return 'busy';
  if (await host.threadManager.wasStoppedByUser(projectId, threadId)) {
    host.log.info('Assistant model fallback suppressed: the user stopped this thread', { projectId, threadId });
    return 'refused';
  }
  forgetRetry(host, sessionId);
  host.state.sessionWatchdogs.delete(sessionId);
  if (live === 'error' || live === 'waiting') host.sessionStatuses.delete(sessionId);
  const { harnessId, providerId, modelId } = thread.settings;
  host.log.info('Assistant task resuming on its fallback model', {
    projectId,
    threadId,
    harnessId,
    providerId,
    modelId,
    previousHarnessId: thread.sessionHarnessId ?? null,
  });
  return (await resumeThreadFromPersistedSession(host, thread, { settings: thread.settings }))
    ? 'dispatched'
    : 'refused';
}

/** A wait is over. The same prompt as a retry by hand goes out, or the thread tells why it cannot go on. */
export async function continueScheduledThread(
  host: ChatEngine,
  { sessionId, projectId, threadId, harnessId }: RetryRecord,
): Promise<void> {
  const { units, state, threadManager } = host;
  await state.sessionIdleFinalizations.get(sessionId)?.catch(() => undefined);
  const since = lastStop(host, threadId);
  const thread = await threadManager.getThread(projectId, threadId);
  const { retryScheduler } = state;
  if (!thread || thread.archived || thread.status !== 'working-paused' || !retryScheduler?.getPendingRetry(sessionId))
    return;
  const isCurrent = thread.sessionId === sessionId;
  // Another instance has gone on in a new session, which waits in its turn.
  if (!isCurrent && thread.sessionId && (await retryScheduler.findRetry(thread.sessionId))) return;
  const refuse = (message: string) => refuseScheduledResume(host, projectId, threadId, sessionId, harnessId, message);
  if ((thread.settings?.harnessId ?? harnessId) !== harnessId) {
    return refuse(
      'The thread uses another agent now, so the paused turn cannot go on by itself. Send a message to continue.',
    );
  }
  if (!isCurrent)
    return refuse('The session of the paused turn is gone, so it cannot go on by itself. Send a message to continue.');
  if (units.turns.driverHoldsTurn(sessionId, harnessId))
    throw new Error('The agent has not let go of the paused turn yet.');

  // To go on would open its task again, which may have passed its review by now.
  if (thread.assignmentRole === 'worker' && (await units['assignment-workers']?.hasReportedThisTurn(thread)))
    return endWait(host, thread, sessionId);

  state.updateRetryWakeWindow(sessionId, null);
  const waiting = host.sessionStatuses.get(sessionId);
  host.sessionStatuses.delete(sessionId);
  try {
    await continueTurn(host, thread, since);
  } catch (error) {
    // The wait goes on as it was shown.
    if (
      waiting &&
      !host.sessionStatuses.has(sessionId) &&
      (await threadManager.getThread(projectId, threadId))?.status === 'working-paused'
    ) {
      host.sessionStatuses.set(sessionId, waiting);
    }
    throw error;
  }
}

/** The turn had done its work before it was paused. */
async function endWait(host: ChatEngine, thread: Thread, sessionId: string): Promise<void> {
  endRequest(host, sessionId);
  host.sessionStatuses.delete(sessionId);
  host.broadcast({ type: 'session.status', sessionId, status: { state: 'idle' } });
  const rest = await restOptions(host, thread, 'completed');
  tellOfRest(host, await host.threadManager.setStatus(thread.projectId, thread.id, 'completed', rest));
  // What was to follow the turn has waited with it.
  await host.units['turns-steer'].settleWaiting(thread);
}

/** Ends a wait that nothing can follow. */
export async function refuseScheduledResume(
  host: ChatEngine,
  projectId: string,
  threadId: string,
  sessionId: string,
  harnessId: string,
  message: string,
): Promise<void> {
  forgetRetry(host, sessionId);
  host.state.sessionWatchdogs.delete(sessionId);
  host.log.info('Scheduled resume stopped: it can no longer continue its own session', {
    projectId,
    threadId,
    sessionId,
    harnessId,
  });
  await surfaceThreadFailure(host, projectId, threadId, sessionId, {
    kind: 'unknown',
    message,
    harnessId,
    retryable: false,
  });
  const thread = await host.threadManager.getThread(projectId, threadId);
  if (!thread) return;
  const { waitsFor } = await restOptions(host, thread, 'failed');
  await failWithoutTurn(host, thread, messageId(), { error: message, waitsFor });
}

/** The run was stopped to hand it over, and then its harness would not let go of the session. */
export async function resumeRunAfterRefusedHandOff(
  host: ChatEngine,
  thread: Thread,
  reason: string,
): Promise<{ released: false; reason: string }> {
  try {
    if (await resumeThreadFromPersistedSession(host, thread, { force: true })) {
      host.state.instances.publishTurnActivity();
      return { released: false, reason: `${reason} The run continued on this instance.` };
    }
  } catch (error) {
    host.log.error('A refused cross-instance hand-off could not resume its run:', {
      projectId: thread.projectId,
      threadId: thread.id,
      error: errorText(error),
    });
  }
  return { released: false, reason: `${reason} The run was stopped and could not be handed over.` };
}
