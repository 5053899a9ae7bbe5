import type { ProviderIssue } from '../../../../lib/providers/provider-issue.ts';
import { withTimeout } from '../../../../lib/async/timing.ts';
import type { SessionRecord } from '../../../../lib/types/session.ts';
import { isRemoteVantleId } from '../../../../lib/vantles/vantle.ts';
import type { ChatEngine } from '../chat-engine.ts';
import { SESSION_ACTIVITY_TIMEOUT_MS, SILENT_STALL_CEILING_MS, SILENT_WORK_GRACE_MS } from '../engine-limits.ts';
import { surfaceThreadFailure } from '../waits/provider-waits.ts';
import { hasInFlightWork, sessionAwaitsUserInput } from './session-activity.ts';
import { HARNESS_ANSWER_MS, probeSessionLiveness } from './session-liveness.ts';
import { onSessionError } from './session-errors.ts';

/** Replaces the session's timer, if it has one. */
export function startSessionWatchdog(
  host: ChatEngine,
  sessionId: string,
  windowMs = SESSION_ACTIVITY_TIMEOUT_MS,
): void {
  const dueAt = Date.now() + windowMs;
  host.state.sessionWatchdogs.set(
    sessionId,
    setTimeout(() => {
      leaveOutSleep(host.sessionRegistry.get(sessionId), Date.now() - dueAt);
      fireSessionWatchdog(host, sessionId).catch((error: unknown) =>
        host.log.error('Session watchdog failed:', { sessionId }, error),
      );
    }, windowMs),
  );
}

/** Timers stand still while the machine sleeps, and so does the agent: that time is no silence of its own. */
function leaveOutSleep(record: SessionRecord | undefined, lateMs: number): void {
  if (record?.lastWorkEventAt === undefined || lateMs <= 0) return;
  record.lastWorkEventAt = Math.min(Date.now(), record.lastWorkEventAt + lateMs);
}

/** Pushes an armed timer out by the whole default window; a session without one stays without. */
export function resetSessionWatchdog(host: ChatEngine, sessionId: string): void {
  if (host.state.sessionWatchdogs.has(sessionId)) startSessionWatchdog(host, sessionId);
}

/** Finds out whether a silent session works, waits, has ended unnoticed or has failed. */
async function fireSessionWatchdog(host: ChatEngine, sessionId: string): Promise<void> {
  host.state.sessionWatchdogs.delete(sessionId);
  const record = host.sessionRegistry.get(sessionId);
  if (!record) return;
  const { projectId, threadId, driverId, projectPath } = record;
  const silentMs = silentStallElapsedMs(record);
  const stalled = silentMs >= SILENT_STALL_CEILING_MS;
  const movedOn = watchMovement(host, sessionId);
  const extend = (reason: string): void => {
    host.log.info(reason, { sessionId, projectId, threadId });
    startSessionWatchdog(host, sessionId, SILENT_WORK_GRACE_MS);
  };
  if (!stalled && hasInFlightWork(host, sessionId))
    return extend('Session silent but demonstrably working; extending watchdog');

  const issue = await recoverWatchdogIssue(host, sessionId, record);
  if (movedOn()) return;
  if (!issue) {
    if (sessionAwaitsUserInput(host, sessionId)) return extend('Session is waiting on the user; extending watchdog');
    const isWorking = stalled && (await runsCommand(host, record));
    if (movedOn()) return;
    if (stalled && !isWorking) return failStalledSession(host, record, sessionId, silentMs);
    return extend('Session remains silent without an explicit provider failure; preserving turn');
  }

  const driver = host.units.turns.sessionDriver(sessionId);
  if (driver?.hasActiveTurn && driver.isSessionBusy) {
    // A driver may forget to let go of a turn that its harness has reported as over.
    const holdsTurn = driver.hasActiveTurn(sessionId) && !host.units.turns.hasParkedIdle(sessionId);
    const liveness = await probeSessionLiveness(driver, record, sessionId);
    if (movedOn()) return;
    if (holdsTurn && liveness === 'busy' && !stalled)
      return extend('Session silent while its driver still owns the turn; extending watchdog');
    if (!holdsTurn && liveness === 'idle' && !hasInFlightWork(host, sessionId)) {
      host.log.info('Session settled without driver finalization (compaction/retry gap); reconciling to idle', {
        sessionId,
        projectId,
        threadId,
      });
      await Promise.resolve(driver.reconcileSession?.(projectPath, sessionId)).catch((error: unknown) =>
        host.log.dev('Watchdog compaction reconciliation failed:', error),
      );
      return host.units.turns.handleDriverEvent(driverId, { type: 'session.idle', sessionId });
    }
  }
  await failWatchedSession(host, record, sessionId, issue);
}

/** A build may take hours without a word. Where its process can't be seen, a command that is open counts as alive. */
async function runsCommand({ state }: ChatEngine, record: SessionRecord): Promise<boolean> {
  if (!record.openUnboundedTools?.size) return false;
  return (
    isRemoteVantleId(record.activeTurnVantleId) || (await state.agentProcesses.hasChildren(record.sessionId)) !== false
  );
}

/** Harnesses take time to answer, and meanwhile the turn may have ended or gone on by itself. */
function watchMovement(host: ChatEngine, sessionId: string): () => boolean {
  const { sessionRegistry, sessionStatuses } = host;
  const before = { ...sessionRegistry.get(sessionId) };
  const status = sessionStatuses.get(sessionId);
  return () => {
    const record = sessionRegistry.get(sessionId);
    const now = sessionStatuses.get(sessionId);
    if (!record || record.activeTurnId !== before.activeTurnId) return true;
    if (now !== status && now?.state !== 'working') return true;
    if (record.lastWorkEventAt === before.lastWorkEventAt) return false;
    startSessionWatchdog(host, sessionId);
    return true;
  };
}

/** Why a silent session may be silent: its last message says so, or its harness does not know of the turn any more. */
async function recoverWatchdogIssue(
  host: ChatEngine,
  sessionId: string,
  record: SessionRecord,
): Promise<ProviderIssue | undefined> {
  const { driverId: harnessId, projectPath } = record;
  const driver = host.units.turns.sessionDriver(sessionId);
  if (!driver) return undefined;
  const messages = await withTimeout(
    driver.loadMessages(projectPath, sessionId),
    HARNESS_ANSWER_MS,
    'The harness did not answer.',
  ).catch(() => []);
  const last = messages.at(-1);
  const error = last?.role === 'assistant' ? last.error?.trim() : undefined;
  if (error) return host.units['providers-accounts'].fallbackProviderIssue(harnessId, error);

  if (!driver.isSessionBusy) return undefined;
  const liveness = await probeSessionLiveness(driver, record, sessionId);
  if (liveness === 'busy' || (liveness === 'idle' && sessionAwaitsUserInput(host, sessionId))) return undefined;
  const message =
    liveness === 'wedged'
      ? `${driver.name} stopped answering in the middle of the turn.`
      : `${driver.name} stopped before the turn was finished.`;
  return { kind: 'network', isOwnEnd: true, message, harnessId, retryable: true };
}

/** The failure becomes a card that can be retried, and the harness stops what it may still be doing. */
async function failWatchedSession(
  host: ChatEngine,
  record: SessionRecord,
  sessionId: string,
  issue: ProviderIssue,
): Promise<void> {
  const { projectId, threadId, projectPath } = record;
  const retried = await surfaceThreadFailure(host, projectId, threadId, sessionId, issue);
  await onSessionError(host, sessionId, {
    error: issue.message,
    errorDetail: issue.rawError,
    retryScheduled: retried,
    deferToLiveDriver: false,
  });
  await host.units.turns
    .sessionDriver(sessionId)
    ?.abort(projectPath, sessionId)
    .catch((error: unknown) => host.log.dev('Stopping a silent session failed:', { sessionId }, error));
}

function failStalledSession(
  host: ChatEngine,
  record: SessionRecord,
  sessionId: string,
  silentMs: number,
): Promise<void> {
  const { projectId, threadId, driverId: harnessId } = record;
  const silentMinutes = Math.max(1, Math.round(silentMs / 60_000));
  host.log.info('Session silent past the stall ceiling; surfacing the parked turn', {
    sessionId,
    projectId,
    threadId,
    silentMinutes,
  });
  return failWatchedSession(host, record, sessionId, {
    kind: 'network',
    isOwnEnd: true,
    harnessId,
    retryable: true,
    message: `${host.units.turns.sessionDriver(sessionId)?.name ?? 'The agent'} said nothing for ${silentMinutes} minutes, so the turn was stopped.`,
  });
}

/** Measured from the first look at the latest, never from a moment before the session was watched. */
function silentStallElapsedMs(record: SessionRecord): number {
  record.lastWorkEventAt ??= Date.now();
  return Math.max(0, Date.now() - record.lastWorkEventAt);
}
