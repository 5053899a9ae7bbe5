import type { Thread } from '../../../../lib/types/thread.ts';
import { isWorkDone } from '../../../../lib/workspace/thread-needs.ts';
import { validateEntityId } from '../../../../lib/validation.ts';
import { drivesPiOnVantle, runsOnVantle } from '../../../../lib/vantles/vantle.ts';
import { settingsOfTurn } from '../../../../lib/workspace/turn-model.ts';
import type { ChatEngine } from '../chat-engine.ts';
import { closeCards, endRequest } from '../sessions/session-end.ts';
import { ForeignTurnError, joinWorkflows, refuseForeignTurn } from './foreign-turns.ts';
import { awaitSessionIdleFinalizationWithin } from './idle-signals.ts';
import { isStopped, stopSession, stopThread } from './stops.ts';
import { releaseParkedThreadGates } from '../threads/thread-paths.ts';
import { touchUserActivity } from '../cards/card-timer.ts';
import { takeInVantlePiTurn } from './vantle-turn-routing.ts';
import { tellOfRest } from './work-end.ts';

/** A harness that was told to stop has this long to say that it did. */
const STOP_SETTLE_MS = 5_000;

export interface StopOptions {
  /** The turn goes on in another instance, so the user has not stopped it. */
  reason?: 'transfer';
  /** When the user asked for it: a busy app may hear of it later than they write on. */
  askedAt?: number | undefined;
  /** The user knows that the machine it runs on cannot be told. */
  untold?: boolean;
}

/** Stops the thread's running turn, its sub-agents and whatever it waits for. */
export async function stopTurn(
  host: ChatEngine,
  projectId: string,
  threadId: string,
  options: StopOptions = {},
): Promise<void> {
  const askedAt = Math.min(options.askedAt ?? Infinity, Date.now());
  validateEntityId(projectId, 'Project ID');
  validateEntityId(threadId, 'Thread ID');
  const { units, state, threadManager } = host;
  const thread = await threadManager.getThread(projectId, threadId);
  if (!thread) return;
  await refuseForeignTurn(host, projectId, threadId);
  const { sessionId } = thread;
  const byUser = options.reason !== 'transfer';
  const tellOfStop = async (): Promise<void> => {
    await joinWorkflows(host);
    await host.threadStopped.run(projectId, threadId);
  };
  if (state.vantleChat?.remote(thread)) {
    // Out of reach it goes on, and the user must hear that it does.
    await state.vantleChat.stop(thread, options);
    stopThread(host, threadId, askedAt);
    if (byUser) {
      await threadManager.markStoppedByUser(projectId, threadId, askedAt);
      if (threadManager.findThread(threadId)?.status === 'working-paused') await endWait(host, thread);
    }
    return tellOfStop();
  }
  const isPiThere = drivesPiOnVantle(settingsOfTurn(thread));
  // Others have nobody to ask, and end it here alone.
  if (isPiThere && options.untold === false) await state.vantlePiRuntime?.assertHears(sessionId ?? '');
  // No end of a turn tells of its stop.
  const onlyWaits = thread.status === 'working-paused' && !host.sessionRegistry.get(sessionId ?? '')?.activeTurnId;
  stopThread(host, threadId, askedAt);
  host.checkpointManager
    .stopBeginning(threadId)
    .catch((error: unknown) => host.log.error('A turn reads its files to the end:', { threadId }, error));
  // Before the harness hears of it: its idle, and often an error, come while it stops.
  if (sessionId) stopSession(host, sessionId);
  // A card gives its thread back the status from before it, so the stop has the last word.
  else releaseParkedThreadGates(host, projectId, threadId);
  // The agent stops also where a full disk takes no word of it.
  const note = (write: () => unknown): Promise<unknown> =>
    Promise.try(write).catch((error: unknown) => host.log.error('A stop could not be noted:', { threadId }, error));
  if (byUser) {
    touchUserActivity(host);
    await note(() => threadManager.markStoppedByUser(projectId, threadId, askedAt));
    // The work of an instance that is gone is written down, and does not go on.
    await units['turns-send-prompt'].takenOver(threadId);
    const isAtRest = thread.status !== 'awaiting_approval' && isWorkDone(thread);
    if (!isAtRest && !units['turns-send-prompt'].isKeptBack(threadId))
      await note(() => threadManager.setStatus(projectId, threadId, 'interrupted', { read: true }));
    // It may have called for the user, who has now seen to it.
    else announce(host, threadId);
    await tellOfStop();
  }
  if (!sessionId) return;

  units['turns-steer'].clearHeldSteers(sessionId);
  endRequest(host, sessionId);
  closeCards(host, sessionId, !byUser);
  await units['media-visual'].abortImageDescriptorWork(sessionId, threadId);
  await Promise.all([
    // Those of a thread that moves go along.
    byUser && units.subagents.stopThreadChildSessions(projectId, threadId),
    abortHarness(host, sessionId, options),
  ]);
  await settle(host, sessionId);
  if (isPiThere && options.untold) void takeInVantlePiTurn(host, thread);
  const stopped = byUser && onlyWaits && threadManager.findThread(threadId);
  if (stopped && isWorkDone(stopped)) tellOfRest(host, stopped);
}

/** Nothing runs on the other machine yet, or any more, whose end would tell of the stop. */
async function endWait(host: ChatEngine, { projectId, id, sessionId }: Thread): Promise<void> {
  if (sessionId) {
    endRequest(host, sessionId);
    await settle(host, sessionId);
  }
  const stopped = await host.threadManager.setStatus(projectId, id, 'interrupted', { read: true });
  if (isWorkDone(stopped)) tellOfRest(host, stopped);
}

/** Also where another instance runs it, which stops it once it reads the note. */
export async function stopAnywhere(host: ChatEngine, projectId: string, threadId: string): Promise<void> {
  try {
    await host.abort(projectId, threadId);
  } catch (error) {
    if (!(error instanceof ForeignTurnError)) throw error;
    await host.threadManager.markStoppedByUser(projectId, threadId);
    announce(host, threadId);
  }
}

function announce({ threadManager, state }: ChatEngine, threadId: string): void {
  const thread = threadManager.findThread(threadId);
  if (thread) state.announceThread(thread);
}

/** Another instance has stopped a thread that works here, and could only note it. Every turn begins without such a note. */
export async function stopAsNoted(host: ChatEngine, projectId: string, threadId: string): Promise<void> {
  const { sessionId = '', settings } = host.threadManager.findThread(threadId) ?? {};
  if (settings?.stoppedByUserAt === undefined || runsOnVantle(settings)) return;
  const isAtWork =
    host.units['turns-send-prompt'].isStarting(threadId) ||
    host.sessionRegistry.get(sessionId)?.activeTurnId !== undefined;
  if (!isAtWork || isStopped(host, sessionId)) return;
  await stopTurn(host, projectId, threadId).catch((error: unknown) => {
    host.log.error('A thread that was stopped elsewhere goes on here:', { threadId }, error);
  });
}

async function abortHarness(host: ChatEngine, sessionId: string, options: StopOptions): Promise<void> {
  const record = host.sessionRegistry.get(sessionId);
  const driver = host.units.turns.sessionDriver(sessionId);
  if (!record || !driver) return;
  try {
    await driver.abort(record.projectPath, sessionId, undefined, {
      reason: options.reason ?? 'user',
      untold: options.untold === true,
    });
  } catch (error) {
    host.log.error('Stopping a harness session failed:', { sessionId }, error);
  }
}

/** A harness that stops without a word must not keep the thread's turn open. */
async function settle(host: ChatEngine, sessionId: string): Promise<void> {
  const record = host.sessionRegistry.get(sessionId);
  if (!record?.activeTurnId && host.sessionStatuses.get(sessionId)?.state !== 'working') {
    host.sessionStatuses.delete(sessionId);
    host.broadcast({ type: 'session.status', sessionId, status: { state: 'idle' } });
    return;
  }
  if (await awaitSessionIdleFinalizationWithin(host, sessionId, STOP_SETTLE_MS)) return;
  if (record) host.units.turns.handleDriverEvent(record.driverId, { type: 'session.idle', sessionId });
}
