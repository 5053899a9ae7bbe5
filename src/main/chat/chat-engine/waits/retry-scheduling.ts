import { PAUSED_RUN_SQL } from '../../../database/repositories/assistant-task-repo.ts';
import { unarchivedThreadSql } from '../../../database/repositories/history-repo.ts';
import type { ChatEngine } from '../chat-engine.ts';
import type { RetryRecord, RetryScheduler } from '../../../system/retry-scheduler.ts';
import { continueScheduledThread } from '../threads/thread-resume.ts';
import { hasModelNearby, isAutomaticRetryWaitActive } from './provider-waits.ts';

/** Gives the scheduler what it needs of the conversations. */
export function attachRetryScheduler(host: ChatEngine, scheduler: RetryScheduler): void {
  const { state, threadManager } = host;
  state.retryScheduler = scheduler;
  state.stopRemoteRetryReconciliation?.();
  state.stopRemoteRetryReconciliation = state.eventBus.onRemoteEvent(({ event }) => {
    if (event.type === 'session.status') endRemoteWait(host, event.sessionId, event.status.state);
  });
  scheduler.attachNetworkTest(
    ({ threadId, harnessId }) =>
      (state.connectivity?.isOnline() ?? true) || hasModelNearby(host, threadManager.findThread(threadId), harnessId),
  );
  scheduler.attachStoppedThreadTest((record) => isGoneOrStopped(host, record));
  scheduler.attachContinue((record) => continueScheduledThread(host, record));
}

/** Another instance has the session at work again, or its harness went on by itself. */
function endRemoteWait(host: ChatEngine, sessionId: string, remote: string): void {
  const { sessionStatuses, state } = host;
  if (remote !== 'working' && (remote !== 'idle' || isAutomaticRetryWaitActive(host, sessionId))) return;
  const local = sessionStatuses.get(sessionId)?.state;
  if (local === 'waiting' || local === 'error') sessionStatuses.delete(sessionId);
  if (state.retryScheduler?.getPendingRetry(sessionId)) state.retryScheduler.clear(sessionId);
  state.retryScheduler?.resumed(sessionId);
}

/**
 * Nothing for the run of an assistant that is paused: it goes on once that works again. Throws when the database does not answer:
 * a thread that could not be looked up is not gone.
 */
async function isGoneOrStopped(
  { database, threadManager }: ChatEngine,
  { projectId, threadId }: RetryRecord,
): Promise<boolean | undefined> {
  const { ok, rows } = await database.queryViaWorker<{ isPaused: number }>(
    `SELECT ${PAUSED_RUN_SQL} AS isPaused FROM threads
      WHERE id = ? AND project_id = ? AND ${unarchivedThreadSql()}`,
    [threadId, projectId],
    1,
  );
  if (!ok) throw new Error('The thread could not be looked up.');
  const [thread] = rows;
  if (!thread || (await threadManager.wasStoppedByUser(projectId, threadId))) return true;
  return thread.isPaused ? undefined : false;
}
