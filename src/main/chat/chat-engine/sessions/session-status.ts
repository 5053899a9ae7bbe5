/*
 * Tells what a thread's session is doing and changes that when work goes on, an error is dismissed
 * or the session moves to another host. The answer is pieced together from the stored thread, the
 * live statuses kept by session id and the retry scheduler. A thread stored as completed or
 * interrupted overrules a live wait or error left behind, while a paused one without either gets
 * its card rebuilt from its retry or its last stored error.
 */
import { isUsageResetWaitIssue } from '../../../../lib/providers/provider-issue.ts';
import type { ProviderIssue } from '../../../../lib/providers/provider-issue.ts';
import type { SessionStatus } from '../../../../lib/types/session.ts';
import type { Thread } from '../../../../lib/types/thread.ts';
import { validateEntityId } from '../../../../lib/validation.ts';
import type { ChatEngine } from '../chat-engine.ts';
import type { RetryRecord } from '../../../system/retry-scheduler.ts';
import { forgetRetry } from './session-end.ts';
import { sessionRuntime } from './session-registry.ts';
import { startSessionWatchdog } from './session-watchdog.ts';
import { reconcileWorkingThreadStatus } from '../threads/thread-status-repair.ts';
import { setSessionStatus } from './shown-status.ts';
import { touchUserActivity } from '../cards/card-timer.ts';
import { unsavedStatus } from '../turns/unsaved-answers.ts';
import { goodEnd } from '../turns/work-end.ts';

const PAUSED_WITHOUT_RETRY = 'This turn is paused. No automatic retry is scheduled.';

/**
 * When `moved` is false, `hostPid` is null and `nativeSessionId` is still the thread's own session
 * id.
 */
export interface SessionMove {
  moved: boolean;
  harnessId: string;
  hostPid: number | null;
  nativeSessionId: string;
  /** Why it was not moved. */
  detail?: string;
}

/**
 * The order of the checks is their precedence. Null means that there is no thread, or nothing to
 * show for it. Reading is not free of effects: for a settled thread it also clears waits, errors
 * and retries left over.
 */
export async function getSessionStatus(
  host: ChatEngine,
  projectId: string,
  threadId: string,
): Promise<SessionStatus | null> {
  validateIds(projectId, threadId);
  await host.threadCreation.awaitReady(threadId);
  const thread = await host.threadManager.getThread(projectId, threadId);
  if (!thread) return null;
  const { sessionId, status } = thread;
  const written =
    status === 'planning' ? await host.units['spec-lifecycle']?.initialSpecStatus(projectId, threadId) : undefined;
  // The session that writes says more than the request.
  if (written) return (sessionId && host.sessionStatuses.get(sessionId)) || written;
  // The status is read only after the restore has finished, so one that it sets is the one
  // returned.
  if (host.state.vantleChat?.remote(thread)) {
    await host.state.vantleChat.restore(thread);
    return sessionId ? (host.sessionStatuses.get(sessionId) ?? { state: 'idle' }) : null;
  }
  if (!sessionId) return thread.status === 'working-paused' ? restoredRetryWaitStatus(host, thread, threadId) : null;

  // This returns before the clearing below, so a leftover wait or retry stays in place as long as
  // this status stands.
  const unsaved = unsavedStatus(host, sessionId);
  if (unsaved) return unsaved;
  const live = host.sessionStatuses.get(sessionId);
  const retry = host.state.retryScheduler;
  // Only `waiting` and `error` are dropped. A live `working` survives and is returned even though
  // the stored thread says `completed`.
  if (thread.status === 'completed' || thread.status === 'interrupted') {
    if (live?.state === 'waiting' || live?.state === 'error') host.sessionStatuses.delete(sessionId);
    if (retry?.getPendingRetry(sessionId)) retry.clear(sessionId);
    retry?.resumed(sessionId);
    return host.sessionStatuses.get(sessionId) ?? { state: 'idle' };
  }
  if (live?.state === 'waiting' || live?.state === 'error') return live;
  // Reached only without a live wait or error. A retry that is found supplies the card with its
  // times; otherwise the card comes from stored messages.
  if (thread.status === 'working-paused') {
    const pending = await retry?.findRetry(sessionId);
    return pending ? { state: 'waiting', issue: retryIssue(pending) } : restoredRetryWaitStatus(host, thread, threadId);
  }
  if (live?.state !== 'working') return live ?? null;
  const heardAt = host.sessionRegistry.get(sessionId)?.lastWorkEventAt;
  // `heardAt` is added to a copy, so the shared status object is left as it was.
  return { ...live, ...(heardAt !== undefined && { heardAt }) };
}

/** The paused card of a thread whose live state went with an earlier process. */
function restoredRetryWaitStatus(host: ChatEngine, thread: Thread, threadId: string): SessionStatus {
  // The newest message with an error that is neither null nor blank. Without such a row the error
  // is an empty string.
  const row = host.database.get<{ error: string }>(
    "SELECT error FROM agent_messages WHERE thread_id = ? AND TRIM(COALESCE(error, '')) <> '' ORDER BY created_at DESC LIMIT 1",
    threadId,
  );
  const error = row?.error.trim() ?? '';
  const { harnessId } = sessionRuntime(host, thread, thread.sessionId ?? '');
  // Both callers come here without a pending retry in hand, so a time derived from the old error
  // text is left out of the card.
  const { retryAt: _retryAt, ...told } = host.units['providers-accounts'].fallbackProviderIssue(harnessId, error);
  // Only a wait for a usage reset keeps its own wording. Any other error, or none, gives the
  // general notice.
  const issue: ProviderIssue = isUsageResetWaitIssue(told)
    ? told
    : { kind: 'unknown', message: PAUSED_WITHOUT_RETRY, harnessId, retryable: true };
  return { state: 'waiting', issue };
}

function retryIssue(record: RetryRecord): ProviderIssue {
  // The time shown and the time of resuming can differ: with `resetAt` 1000 and `retryAt` 1060 the
  // issue gets `retryAt` 1000 and `autoResumeAt` 1060. Without `resetAt` both are 1060.
  return {
    kind: record.issueKind,
    message: record.issueMessage,
    harnessId: record.harnessId,
    retryable: true,
    ...(record.retryAt !== undefined && { retryAt: record.resetAt ?? record.retryAt, autoResumeAt: record.retryAt }),
    ...(record.rawError !== undefined && { rawError: record.rawError }),
    ...(record.attempt !== undefined && { attempt: record.attempt }),
  };
}

/** A new turn, or proof that the current one goes on: its next idle counts again. */
export function markSessionWorking(host: ChatEngine, sessionId: string): void {
  host.handledIdleSessions.delete(sessionId);
  const record = host.sessionRegistry.get(sessionId);
  if (record) record.lastWorkEventAt = Date.now();
  startSessionWatchdog(host, sessionId);
  // Repeated signs of work move `lastWorkEventAt` but do not set the same status again.
  if (host.sessionStatuses.get(sessionId)?.state !== 'working') setSessionStatus(host, sessionId, { state: 'working' });
  restoreWorkingThread(host, sessionId);
}

/** A thread whose harness works shows that it works. */
export function restoreWorkingThread(host: ChatEngine, sessionId: string): void {
  // Callers do not wait for the repair, so its failure has to be caught here or it would be an
  // unhandled rejection.
  reconcileWorkingThreadStatus(host, sessionId).catch((error: unknown) =>
    host.log.dev('Working thread status repair failed:', error),
  );
}

/** The user closed an error card, or wants the thread to wait no more; nothing runs again because of it. */
export async function dismissSessionError(
  host: ChatEngine,
  projectId: string,
  threadId: string,
  sessionId?: string,
): Promise<void> {
  touchUserActivity(host);
  validateIds(projectId, threadId);
  const thread = await host.threadManager.getThread(projectId, threadId);
  // An id from the caller is validated and wins over the one stored with the thread.
  const session = sessionId === undefined ? thread?.sessionId : validateEntityId(sessionId, 'Session ID');
  if (session) {
    const { state } = host.sessionStatuses.get(session) ?? {};
    // A live `working` status is removed only if the thread is stored as paused; the retry is
    // forgotten in every case.
    if (state === 'error' || thread?.status === 'working-paused') host.sessionStatuses.delete(session);
    forgetRetry(host, session);
    host.state.sessionWatchdogs.delete(session);
  }
  if (thread?.status === 'failed')
    await host.threadManager.setStatus(projectId, threadId, goodEnd(host, thread), { read: true });
  // The live entry may be deleted by now, so idle is sent directly, and only when the caller named
  // a session.
  if (sessionId !== undefined) host.broadcast({ type: 'session.status', sessionId, status: { state: 'idle' } });
}

/** Resumes a session in a harness process of its own, with its history. */
export async function moveSessionToNewHost(
  host: ChatEngine,
  projectId: string,
  threadId: string,
): Promise<SessionMove> {
  validateIds(projectId, threadId);
  const thread = await host.threadManager.getThread(projectId, threadId);
  if (!thread?.sessionId) throw new Error('No active session for this thread');
  const { sessionId } = thread;
  // The harness and account that hold the session count here, not those chosen for the next turn,
  // since the session has to be moved by its own driver.
  const { harnessId, accountId } = sessionRuntime(host, thread, sessionId);
  const { driver, projectPath } = await host.units.turns.resolve(projectId, harnessId, threadId, accountId);
  const stays = (detail: string): SessionMove => ({
    moved: false,
    harnessId,
    hostPid: null,
    nativeSessionId: sessionId,
    detail,
  });
  // A session that cannot move now is an ordinary result with a reason; only a thread without a
  // session throws.
  if (!driver.moveSessionToHost) return stays(`${driver.name} runs a session as one process and cannot move it.`);
  if (host.state.activeCompactions.has(sessionId))
    return stays('The session is compacting; move it once the checkpoint finishes.');
  return { moved: true, harnessId, ...(await driver.moveSessionToHost(projectPath, sessionId)) };
}

function validateIds(projectId: string, threadId: string): void {
  validateEntityId(projectId, 'Project ID');
  validateEntityId(threadId, 'Thread ID');
}
