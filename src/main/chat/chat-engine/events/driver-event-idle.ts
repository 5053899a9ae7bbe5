import type { SessionIdleEvent } from '../../../../lib/types/agent-event.ts';
import { isSummarising } from '../sessions/session-activity.ts';
import { surfaceFailure } from './driver-event-failures.ts';
import { inBackground, isRoot, turnOf } from '../turns/turn-signals.ts';
import type { EventSource } from '../turns/turn-signals.ts';
import { handleSessionIdleSignal, awaitSessionIdleFinalization } from '../turns/idle-signals.ts';
import { isStopped } from '../turns/stops.ts';
import { updateCompletionWaiter } from '../turns/completion-waiters.ts';

/** Whether the idle is no end of a turn yet. Then nobody hears of it before it proves to be one. */
export function parksIdle(source: EventSource, event: SessionIdleEvent): boolean {
  const { host, signals, sessionId, driverId, driver } = source;
  if (!driver || signals.settledIdles.has(event)) return false;
  const held = host.units.turns.driverHoldsTurn(sessionId, driverId, driver);
  if (!held && !belongsToEarlierTurn(source)) return false;
  signals.parkedIdles.park(sessionId, { event, driverId, sourceDriver: driver });
  return true;
}

/** Events name no turn. An idle before anything else of a new turn was meant for the one before it. */
function belongsToEarlierTurn(source: EventSource): boolean {
  if (!isRoot(source) || isStopped(source.host, source.sessionId)) return false;
  const { activeTurnId } = source.record;
  return activeTurnId !== undefined && source.signals.seenTurns.get(source.sessionId) !== activeTurnId;
}

export function endTurnOnIdle(source: EventSource, event: SessionIdleEvent): void {
  const { host, signals, sessionId } = source;
  signals.parkedIdles.cancel(sessionId);
  signals.streamedDeltas.flush(sessionId);
  const before = host.sessionStatuses.get(sessionId);
  // An idle follows nearly every failure, and must not take its card away.
  if (isStopped(source.host, source.sessionId) || source.kind === 'disposable' || !before?.issue)
    host.sessionStatuses.set(sessionId, { state: 'idle' });
  updateCompletionWaiter(host, event);
  host.broadcast(event);

  if (isRoot(source)) {
    if (isSummarising(host, source.record)) return;
    host.state.sessionWatchdogs.delete(sessionId);
    const issue = before && signals.reportedWaits.has(before) ? before.issue : undefined;
    // The harness meant to go on by itself, and then ended: from now on the engine waits.
    if (
      issue &&
      !isStopped(source.host, source.sessionId) &&
      signals.failures.get(sessionId)?.turnId !== turnOf(source.record)
    ) {
      surfaceFailure(source, { error: issue.message, rawError: issue.rawError, issue });
    }
  }
  handleSessionIdleSignal(host, sessionId);
  if (!host.state.openCodeHarnessSwapPending) return;
  inBackground(host, 'Change of the OpenCode protocol failed', async () => {
    await awaitSessionIdleFinalization(host, sessionId);
    host.units['providers-catalog'].refreshOpenCodeHarness();
  });
}
