import type { ProviderIssue } from '../../../lib/provider-issue.ts';
import type { AgentDriver } from '../../../lib/types/driver.ts';
import type { PendingQuestion } from '../../../lib/types/pending-question.ts';
import type { SessionRecord, SessionStatus } from '../../../lib/types/session.ts';
import type { Thread } from '../../../lib/types/thread.ts';
import { EngineUnit } from './engine-unit.ts';
import { notAvailable } from './not-available.ts';
import {
  clearSessionWatchdog, failStalledSession, failWatchedSession, fireSessionWatchdog, resetSessionWatchdog, silentStallElapsedMs,
} from './session-watchdog.ts';

/** What every session is doing, from its first turn to its retirement. */
export class ChatEngineTurnsSessions extends EngineUnit {
  async getSessionStatus(_projectId: string, _threadId: string): Promise<SessionStatus | null> {
    throw notAvailable('The status of a session');
  }

  restoredRetryWaitStatus(_thread: Thread, _threadId: string): SessionStatus {
    throw notAvailable('The status of a session');
  }

  markSessionWorking(_sessionId: string): void {
    throw notAvailable('The status of a session');
  }

  /** One line about work done before the harness runs. */
  publishWorkingNote(_sessionId: string, _note: string): void {
    throw notAvailable('The status of a session');
  }

  async dismissSessionError(_projectId: string, _threadId: string, _sessionId?: string): Promise<void> {
    throw notAvailable('Dismissing an error');
  }

  /** Forgets everything kept for the session. */
  retireSessionState(_sessionId: string): void {
    throw notAvailable('Retiring a session');
  }

  /** A turn ended with a failure. Never rejects. */
  async onSessionError(
    _sessionId: string, _error?: string, _retryScheduled = false, _errorDetail?: string, _deferToLiveDriver = true,
  ): Promise<void> {
    throw notAvailable('Ending a failed turn');
  }

  /** Finalises the session's turn, once. */
  handleSessionIdleSignal(_sessionId: string): void {
    throw notAvailable('Ending a turn');
  }

  async awaitSessionIdleFinalization(sessionId: string): Promise<void> {
    await this.host.state.sessionIdleFinalizations.get(sessionId);
  }

  /** False when it took longer; rethrows its failure. */
  async awaitSessionIdleFinalizationWithin(_sessionId: string, _timeoutMs: number): Promise<boolean> {
    throw notAvailable('Ending a turn');
  }

  async awaitInactiveResumeIdleFinalization(_card: PendingQuestion): Promise<void> {
    throw notAvailable('Ending a turn');
  }

  /** The structured output of the session's turn. Without a time-out it waits as long as the turn takes. */
  async waitForSessionCompletion(
    _sessionId: string, _timeoutMs: number | null = 180_000, _label = 'Agent session', _errorFactory?: (message: string) => Error,
  ): Promise<unknown> {
    throw notAvailable('Waiting for a turn');
  }

  /** A card or a retry keeps the session waiting. */
  sessionAwaitsUserInput(_sessionId: string): boolean {
    throw notAvailable('The status of a session');
  }

  resetSessionWatchdog(sessionId: string): void {
    resetSessionWatchdog(this.host, sessionId);
  }

  clearSessionWatchdog(sessionId: string): void {
    clearSessionWatchdog(this.host, sessionId);
  }

  fireSessionWatchdog(sessionId: string): Promise<void> {
    return fireSessionWatchdog(this.host, sessionId);
  }

  failWatchedSession(record: SessionRecord, sessionId: string, issue: ProviderIssue): Promise<void> {
    return failWatchedSession(this.host, record, sessionId, issue);
  }

  failStalledSession(record: SessionRecord, sessionId: string, silentMs: number): Promise<void> {
    return failStalledSession(this.host, record, sessionId, silentMs);
  }

  silentStallElapsedMs(record: SessionRecord): number {
    return silentStallElapsedMs(record);
  }

  /** The driver that a session's events come from, which may be another than its harness's usual one. */
  emittingDriver(_sessionId: string): AgentDriver | undefined {
    return undefined;
  }
}
