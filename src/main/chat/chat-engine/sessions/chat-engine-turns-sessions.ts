/*
 * Offers the engine's session functions as methods of one unit: status, compaction, errors, idle
 * signals, completion and the watchdog. The methods hold no state and catch nothing; they pass the
 * host on, and results and failures come back unchanged. Behaviour therefore belongs in the
 * imported functions. Some code, such as agentWork and discardSession, calls those functions
 * directly, so logic added to a method here would not reach it.
 */
import type { ModelCandidate } from '../../../../lib/types/driver.ts';
import type { ProviderIssue } from '../../../../lib/providers/provider-issue.ts';
import type { PendingQuestion } from '../../../../lib/types/pending-question.ts';
import type { SessionRecord, SessionStatus } from '../../../../lib/types/session.ts';
import type { Thread, ThreadSettings } from '../../../../lib/types/thread.ts';
import { EngineUnit } from '../engine-unit.ts';
import {
  awaitInactiveResumeIdleFinalization,
  awaitSessionIdleFinalization,
  awaitSessionIdleFinalizationWithin,
  handleSessionIdleSignal,
} from '../turns/idle-signals.ts';
import {
  activeSessionCount,
  engineDrivenSessions,
  reconcileUnverifiedWork,
  sessionAwaitsUserInput,
  threadsInTurn,
  workingSessionCount,
} from './session-activity.ts';
import {
  compactSession,
  lastSessionModel,
  maybeAutoCompactOnModelSwitch,
  publishCompactionFallback,
} from './session-compaction.ts';
import { waitForSessionCompletion } from './session-completion.ts';
import { retireSessionState } from './session-end.ts';
import { onSessionError } from './session-errors.ts';
import {
  dismissSessionError,
  getSessionStatus,
  markSessionWorking,
  moveSessionToNewHost,
  publishWorkingNote,
  restoredRetryWaitStatus,
} from './session-status.ts';
import type { SessionMove } from './session-status.ts';
import {
  clearSessionWatchdog,
  failStalledSession,
  failWatchedSession,
  fireSessionWatchdog,
  resetSessionWatchdog,
  silentStallElapsedMs,
} from './session-watchdog.ts';
import type { TurnRuntime } from '../threads/thread-session.ts';

/** What every session is doing, from its first turn to its retirement. */
export class ChatEngineTurnsSessions extends EngineUnit {
  getSessionStatus(projectId: string, threadId: string): Promise<SessionStatus | null> {
    // The bare name is the import, not this method; with "this." in front it would call itself
    // without end.
    return getSessionStatus(this.host, projectId, threadId);
  }

  restoredRetryWaitStatus(thread: Thread, threadId: string): SessionStatus {
    return restoredRetryWaitStatus(this.host, thread, threadId);
  }

  markSessionWorking(sessionId: string): void {
    markSessionWorking(this.host, sessionId);
  }

  /** One line about work done before the harness runs. */
  publishWorkingNote(sessionId: string, note: string): void {
    publishWorkingNote(this.host, sessionId, note);
  }

  /**
   * Without a sessionId the function receives undefined and has only the thread to go by.
   */
  dismissSessionError(projectId: string, threadId: string, sessionId?: string): Promise<void> {
    return dismissSessionError(this.host, projectId, threadId, sessionId);
  }

  /**
   * Returns nothing to wait for. discardSession calls the same function outside its try, so a
   * throw from it would break the promise there never to reject.
   */
  retireSessionState(sessionId: string): void {
    retireSessionState(this.host, sessionId);
  }

  moveSessionToNewHost(projectId: string, threadId: string): Promise<SessionMove> {
    return moveSessionToNewHost(this.host, projectId, threadId);
  }

  /** Has the harness summarise the conversation, to make room. */
  compactSession(projectId: string, threadId: string): Promise<void> {
    return compactSession(this.host, projectId, threadId);
  }

  /** Never rejects. */
  maybeAutoCompactOnModelSwitch(
    projectId: string,
    threadId: string,
    sessionId: string,
    runtime: Pick<TurnRuntime, 'driver' | 'projectPath'>,
    settings: ThreadSettings,
  ): Promise<void> {
    // No catch stands here, so the promise above rests wholly on the imported function. Of the
    // runtime only the driver and the project path are needed, so a caller need not have a whole
    // TurnRuntime.
    return maybeAutoCompactOnModelSwitch(this.host, projectId, threadId, sessionId, runtime, settings);
  }

  /**
   * Null is a possible answer, so a caller needs a case for a model that is not known.
   */
  lastSessionModel(projectId: string, threadId: string, sessionId: string): Promise<ModelCandidate | null> {
    return lastSessionModel(this.host, projectId, threadId, sessionId);
  }

  /** Never rejects. */
  publishCompactionFallback(
    threadId: string,
    sessionId: string,
    runtime: Pick<TurnRuntime, 'driver' | 'projectPath'>,
  ): Promise<void> {
    // As with the automatic compaction, it is the imported function that has to keep the promise
    // not to reject.
    return publishCompactionFallback(this.host, threadId, sessionId, runtime);
  }

  /**
   * The order of the arguments counts: to give an errorDetail, a caller must also fill the place
   * of retryScheduled. Left out, no retry is assumed and a live driver is deferred to.
   */
  onSessionError(
    sessionId: string,
    error?: string,
    retryScheduled = false,
    errorDetail?: string,
    deferToLiveDriver = true,
  ): Promise<void> {
    // Named fields from here on, so the two flags cannot be swapped on the way.
    return onSessionError(this.host, sessionId, { error, retryScheduled, errorDetail, deferToLiveDriver });
  }

  /**
   * Gives the caller no promise. Whoever needs the end of the work that follows an idle signal
   * waits with awaitSessionIdleFinalization.
   */
  handleSessionIdleSignal(sessionId: string): void {
    handleSessionIdleSignal(this.host, sessionId);
  }

  /**
   * Takes no time limit; a caller that must go on after a while uses the variant below, which
   * answers false instead.
   */
  awaitSessionIdleFinalization(sessionId: string): Promise<void> {
    return awaitSessionIdleFinalization(this.host, sessionId);
  }

  /** False when it took longer; rethrows its failure. */
  awaitSessionIdleFinalizationWithin(sessionId: string, timeoutMs: number): Promise<boolean> {
    return awaitSessionIdleFinalizationWithin(this.host, sessionId, timeoutMs);
  }

  /**
   * Takes the question card rather than a session id, unlike the two waits above.
   */
  awaitInactiveResumeIdleFinalization(card: PendingQuestion): Promise<void> {
    return awaitInactiveResumeIdleFinalization(this.host, card);
  }

  waitForSessionCompletion(
    sessionId: string,
    timeoutMs?: number | null,
    label?: string,
    errorFactory?: () => Error,
  ): Promise<unknown> {
    // A timeoutMs of null and one left out are passed on as they are, so the function can tell
    // them apart.
    return waitForSessionCompletion(this.host, sessionId, { timeoutMs, label, errorFactory });
  }

  engineDrivenSessions(): Set<string> {
    return engineDrivenSessions(this.host);
  }

  activeSessionCount(): number {
    return activeSessionCount(this.host);
  }

  /**
   * agentWork counts a thread in this set as run by this instance, whatever owner the database
   * names. A wrong entry would make it say that the turn ends with this app.
   */
  threadsInTurn(): Set<string> {
    return threadsInTurn(this.host);
  }

  workingSessionCount(): number {
    return workingSessionCount(this.host);
  }

  sessionAwaitsUserInput(sessionId: string): boolean {
    return sessionAwaitsUserInput(this.host, sessionId);
  }

  /** The number of sessions whose turn had ended unnoticed. */
  reconcileUnverifiedWork(): Promise<number> {
    return reconcileUnverifiedWork(this.host);
  }

  resetSessionWatchdog(sessionId: string): void {
    resetSessionWatchdog(this.host, sessionId);
  }

  /**
   * Does no harm for a session without a timer: clearing undefined and deleting an absent key both
   * do nothing.
   */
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

  /**
   * Needs no host, as it reads only the record and the clock. Work last seen 20 seconds ago gives
   * about 20000; a record that has seen none yet gives about zero, so it does not look stalled.
   */
  silentStallElapsedMs(record: SessionRecord): number {
    return silentStallElapsedMs(record);
  }
}
