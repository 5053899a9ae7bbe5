/*
 * Ends the sessions that run under an account, takes its threads off it, then drops its driver and
 * its registry entry. Sessions are wound down first, while their driver is still there, and the
 * registry entry goes last. A session or thread that fails is logged with its id and does not hold
 * up the others or the removal.
 */
import type { SessionRecord } from '../../../../lib/types/session.ts';
import type { Thread } from '../../../../lib/types/thread.ts';
import { mapInBatches } from '../../../../lib/async/work-queue.ts';
import { withoutAbsent } from '../../../../lib/without-absent.ts';
import { legacyHarnessAccountId } from '../../../../lib/workspace/thread-account.ts';
import { USES_ACCOUNT } from '../../../database/repositories/thread-repo-queries.ts';
import type { ChatEngine } from '../chat-engine.ts';
import { retireSessionState } from '../sessions/session-end.ts';
import { handleSessionIdleSignal, awaitSessionIdleFinalization } from '../turns/idle-signals.ts';
import { stopSession } from '../turns/stops.ts';
import { refuseScheduledResume } from '../threads/thread-resume.ts';

const THREADS_AT_A_TIME = 25;
const WAIT_IS_OVER =
  'The account of the paused turn was removed, so it cannot go on by itself. Send a message to continue.';

/** Removes an account with the sessions that run under it; its threads go on under another. False when there is none. */
export async function removeHarnessAccount(host: ChatEngine, accountId: string): Promise<boolean> {
  const { accountRegistry, accountDrivers } = host.state;
  const accounts = await accountRegistry.list();
  const account = accounts.find(({ id }) => id === accountId);
  if (!account) return false;

  const sessions = [...host.sessionRegistry.values()].filter((record) => record.accountId === accountId);
  await Promise.all(
    sessions.map((record) =>
      endSession(host, record).catch((error: unknown) => {
        host.log.error('A session of a removed account could not be ended:', { sessionId: record.sessionId }, error);
      }),
    ),
  );

  // Where others are left, the next turn takes the one for new threads.
  const isLast = !accounts.some(({ id, harnessId }) => harnessId === account.harnessId && id !== accountId);
  // With accounts A and B on one harness, removing A leaves `heir` undefined, while removing B
  // after it gives the harness's legacy id.
  const heir = isLast ? legacyHarnessAccountId(account.harnessId) : undefined;
  // A thread can hold on to the account by its settings or by its session, so both are checked on
  // the loaded threads.
  const threads = (await host.threadManager.listAllThreads(USES_ACCOUNT(accountId))).filter(
    ({ settings, sessionAccountId }) => settings?.accountId === accountId || sessionAccountId === accountId,
  );
  await mapInBatches(threads, THREADS_AT_A_TIME, (thread) =>
    moveThread(host, thread, accountId, heir).catch((error: unknown) => {
      host.log.error('A thread could not leave a removed account:', { threadId: thread.id }, error);
    }),
  );

  accountDrivers.get(accountId)?.dispose();
  accountDrivers.delete(accountId);
  return accountRegistry.remove(accountId);
}

async function endSession(host: ChatEngine, record: SessionRecord): Promise<void> {
  const { sessionId, projectId, threadId, projectPath, driverId } = record;
  const { units } = host;
  const driver = units.turns.sessionDriver(sessionId);
  if (driver && host.sessionStatuses.get(sessionId)?.state === 'working') {
    stopSession(host, sessionId);
    await driver
      .abort(projectPath, sessionId)
      .catch((error: unknown) =>
        host.log.error('A session of a removed account could not be stopped:', { sessionId }, error),
      );
    // The abort may have failed, so the turn is brought to its idle end from here. That end has to
    // finish before the thread is read below, or its status could still be that of the running
    // turn.
    handleSessionIdleSignal(host, sessionId);
    await awaitSessionIdleFinalization(host, sessionId);
  }
  // Nobody goes on with a session that is gone.
  const thread = await host.threadManager.getThread(projectId, threadId);
  // A thread that has meanwhile gone on with another session keeps its own pause.
  if (thread?.sessionId === sessionId && thread.status === 'working-paused')
    await refuseScheduledResume(host, projectId, threadId, sessionId, driverId, WAIT_IS_OVER);
  await units.utilities?.cleanupTurnUtilities(sessionId);
  // An ephemeral session leaves the session id stored on the thread alone.
  if (!record.ephemeral) await host.threadManager.clearSessionId(projectId, threadId);
  retireSessionState(host, sessionId);
}

async function moveThread(
  host: ChatEngine,
  { projectId, id, settings, sessionAccountId }: Thread,
  accountId: string,
  heir: string | undefined,
): Promise<void> {
  if (sessionAccountId === accountId) await host.threadManager.clearSessionId(projectId, id);
  // Independent of the step above: a thread whose settings name the account, but whose session ran
  // under another, keeps that session.
  if (settings?.accountId === accountId)
    await host.threadManager.updateSettings(projectId, id, withoutAbsent({ ...settings, accountId: heir }));
}
