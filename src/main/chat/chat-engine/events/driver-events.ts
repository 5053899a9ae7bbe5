/*
 * Turns the events that drivers report into session state, log entries and broadcasts. An event
 * first passes the shared bookkeeping: the log, the watchdog, parked idles and the release of a
 * turn start. Then it takes a short path if its session is of unknown kind, or a switch to the
 * handler of its type, several of which live in sibling modules. Handlers share the signals object
 * and the host's status maps, so bookkeeping comes before dispatch, and slow work runs in the
 * background so that it cannot hold up the next event.
 */
import { noteGeneration } from '../../../../lib/conversation/generation-clock.ts';
import type { AgentEvent, MessageCompletedEvent, SessionStatusEvent } from '../../../../lib/types/agent-event.ts';
import type { AgentDriver } from '../../../../lib/types/driver.ts';
import type { ChatEngine } from '../chat-engine.ts';
import {
  handlePermissionAsked,
  handlePermissionReplied,
  handleQuestionAsked,
  handleQuestionResolved,
  refuseCard,
} from './driver-event-cards.ts';
import { claimFailure, failSummary, failTurn, surfaceFailure } from './driver-event-failures.ts';
import { endTurnOnIdle, parksIdle } from './driver-event-idle.ts';
import { handlePartDelta, handlePartUpdated, signalWork } from './driver-event-parts.ts';
import { SESSION_ACTIVITY_TIMEOUT_MS } from '../engine-limits.ts';
import { announce, eventSource, inBackground, isRoot } from '../turns/turn-signals.ts';
import type { EventSource, TurnSignals } from '../turns/turn-signals.ts';
import { isSummarising } from '../sessions/session-activity.ts';
import { startSessionWatchdog, resetSessionWatchdog } from '../sessions/session-watchdog.ts';
import { setSessionStatus, workingSince } from '../sessions/shown-status.ts';
import { recordDriverEvent } from './driver-event-log.ts';
import { isStopped } from '../turns/stops.ts';
import { updateCompletionWaiter } from '../turns/completion-waiters.ts';
import { noteWork } from '../waits/provider-waits.ts';
import { asExplained, explainWait } from '../waits/silent-waits.ts';

/**
 * Takes what drivers report. Everything up to the broadcast happens before this returns: drivers call in the order of their
 * harness, and pages may only see what the engine knows and has handed to the disk.
 */
export function handleDriverEvent(
  host: ChatEngine,
  signals: TurnSignals,
  driverId: string,
  event: AgentEvent,
  driver?: AgentDriver,
): void {
  try {
    // Belongs to no session, so it has to leave before a source is looked up by session id.
    if (event.type === 'catalog.updated') {
      logEvent(host, driverId, event);
      inBackground(host, 'Provider catalog refresh failed', () =>
        host.units['providers-catalog'].invalidateProviderCatalogs(),
      );
      return host.broadcast(event);
    }
    const source = eventSource({ host, signals, sessionId: event.sessionId, driverId, driver });
    if (driver && source.record) signals.emitters.set(event.sessionId, driver);
    // Words come by the thousand and are never logged; a parked idle was logged when it came.
    if (event.type !== 'message.part.delta' && !signals.settledIdles.has(event)) logEvent(host, driverId, event);
    // Runs before an idle may be parked, so even an idle that goes no further resets the watchdog.
    noteLife(source);
    if (event.type === 'session.idle') {
      if (parksIdle(source, event)) return;
    } else if (provesLife(event)) {
      // An idle followed by a text delta was not the end, so the parked one is dropped. An idle
      // followed by usage figures stays parked.
      signals.parkedIdles.cancel(event.sessionId);
      if (source.record?.activeTurnId) signals.seenTurns.set(event.sessionId, source.record.activeTurnId);
      // A status may come before the harness has accepted anything.
      if (event.type !== 'session.status') host.units.turns.releaseTurnStart(event.sessionId);
    }
    // Stands before the split, so that sessions of unknown kind are observed too.
    host.units.subagents.observeChildSession(event);
    if (source.kind === 'unknown') handleUnknown(source, event);
    else handleEvent(source, event);
  } catch (error) {
    // An error thrown by one event is logged and goes no further, so the driver's call returns
    // normally and its next event is handled as usual.
    host.log.error('Driver event handling failed:', { driverId, type: event.type }, error);
  }
}

function handleEvent(source: EventSource, event: Exclude<AgentEvent, { type: 'catalog.updated' }>): void {
  // Echoes leave before the two notes below, so they count neither as generation nor as work.
  if (isOwnPrompt(source, event)) return;
  noteGeneration(source.host.state.generationClock, event);
  noteWork(source.host, event);
  // Not awaited, and not instead of the switch: the event of a disposable session takes both ways.
  if (source.kind === 'disposable') void source.host.disposableSessionEvent.run(source.record, event);
  switch (event.type) {
    case 'message.part.delta':
      return handlePartDelta(source, event);
    case 'message.part.updated':
      // What the agent was told beside its rules may be gone.
      if (event.part.type === 'compaction') source.host.state.toldPrompts.delete(source.sessionId);
      return handlePartUpdated(source, event);
    case 'message.completed':
      return handleMessageCompleted(source, event);
    case 'usage.updated':
      return announce(source, event);
    case 'session.status':
      return handleStatus(source, event);
    case 'session.idle':
      return endTurnOnIdle(source, event);
    case 'session.error':
      return failTurn(source, event);
    case 'permission.asked':
      return handlePermissionAsked(source, event);
    case 'permission.replied':
      return handlePermissionReplied(source, event);
    case 'question.asked':
      return handleQuestionAsked(source, event);
    case 'question.resolved':
      return handleQuestionResolved(source, event);
  }
}

/** Harnesses echo what the app sent them; the stored message is the truth. */
function isOwnPrompt({ host, sessionId }: EventSource, event: AgentEvent): boolean {
  // Parts carry their message id inside the part, deltas on the event itself. Other types pass,
  // even if they name a message that the app sent.
  const sent = host.state.outboundMessageIdsBySession.get(sessionId);
  if (!sent) return false;
  if (event.type === 'message.part.updated') return sent.has(event.part.messageID);
  return event.type === 'message.part.delta' && sent.has(event.messageId);
}

/** Pages never hear again of a retired session. One that runs on another machine may be known by its id alone. */
function handleUnknown(source: EventSource, event: AgentEvent): void {
  const { host, sessionId, driver } = source;
  updateCompletionWaiter(host, event);
  if (event.type === 'permission.asked' || event.type === 'question.asked') refuseCard(source, event);
  // With a driver the event ends here, after waiters have heard it and a card was refused. Without
  // one its status is kept and pages are told.
  if (driver) return;
  if (event.type === 'session.status') host.sessionStatuses.set(sessionId, event.status);
  host.broadcast(event);
}

function logEvent(host: ChatEngine, driverId: string, event: AgentEvent): void {
  inBackground(host, 'Driver event log failed', () => recordDriverEvent(host, driverId, event));
}

/** A sub-agent that works keeps the silence of its parent from looking like a stall. */
function noteLife({ host, kind, owner, sessionId }: EventSource): void {
  if (kind === 'disposable' || kind === 'unknown') return;
  // Work in child c of parent p resets the watchdog of p, not one of c. A session without an owner
  // counts for itself.
  const root = owner?.parentSessionId ?? sessionId;
  const record = host.sessionRegistry.get(root);
  if (record) record.lastWorkEventAt = Date.now();
  resetSessionWatchdog(host, root);
}

/** Figures and an idle state trail a turn that has ended. */
function provesLife(event: AgentEvent): boolean {
  // Waiting and error states do count as life; only the idle state and usage figures are left out.
  return event.type !== 'usage.updated' && !(event.type === 'session.status' && event.status.state === 'idle');
}

function handleMessageCompleted(source: EventSource, event: MessageCompletedEvent): void {
  if (!event.error || !isRoot(source)) return announce(source, event);
  // In a turn, that goes on.
  if (failSummary(source, event.error) || event.compaction) return announce(source, event);
  // Once the failure is claimed, listeners get a plain completion without the three error fields,
  // and nothing is surfaced here.
  if (claimFailure(source, event.error)) {
    const { error: _error, rawError: _rawError, issue: _issue, ...completed } = event;
    return announce(source, completed);
  }
  announce(source, event);
  surfaceFailure(source, { error: event.error, rawError: event.rawError, issue: event.issue });
}

function handleStatus(source: EventSource, event: SessionStatusEvent): void {
  const { host, sessionId, signals, driver } = source;
  const { status } = event;
  updateCompletionWaiter(host, event);
  // A function, so that workingSince is read only when the status is stored, after signalWork may
  // have changed it. Fields of the reported status win over it.
  const store = () => setSessionStatus(host, sessionId, { ...workingSince(host, sessionId), ...status });
  switch (status.state) {
    case 'working': {
      // A status with a note or steps, or one that comes without a driver, tells of preparation.
      // It is stored even for a stopped session, but does not count as proof that the harness
      // works.
      const preparing = !driver || status.note !== undefined || status.steps !== undefined;
      if (isStopped(source.host, source.sessionId) && !preparing) return;
      // It says by itself what it does.
      if (source.record && isSummarising(host, source.record)) return;
      // Must come before the store: signalWork compares with the previous status, and a stored
      // 'working' would hide the change that starts the watchdog.
      if (isRoot(source) && !preparing) signalWork(source, event);
      return store();
    }
    case 'waiting': {
      // The same object is remembered, shown and handed to explainWait, since a set finds objects
      // by identity and not by content.
      const shown = asExplained(host.sessionStatuses.get(sessionId), status);
      signals.reportedWaits.add(shown);
      setSessionStatus(host, sessionId, shown);
      if (isRoot(source) && driver)
        inBackground(host, 'A wait could not be explained', () => explainWait(source, status, shown));
      // With a retry 90 seconds ahead this is about 90,000, and the watchdog gets that plus its
      // usual timeout. Without retryAt it is far below zero, and the watchdog is not started anew.
      const patience = (status.issue?.retryAt ?? 0) - Date.now();
      // The harness may wait hours for its quota, and goes on by itself.
      if (isRoot(source) && patience > 0) startSessionWatchdog(host, sessionId, patience + SESSION_ACTIVITY_TIMEOUT_MS);
      return;
    }
    case 'error':
      if (!isRoot(source)) return setSessionStatus(host, sessionId, status);
      // A claimed failure stores no status here and surfaces nothing. For sessions that are not a
      // root, the status alone is kept.
      if (!claimFailure(source, status.issue.message))
        surfaceFailure(source, { error: status.issue.message, rawError: status.issue.rawError, issue: status.issue });
      return;
    case 'idle': {
      // An idle state may arrive while the driver still holds the turn; showing it would make a
      // running turn look finished.
      if (isRoot(source) && host.units.turns.driverHoldsTurn(sessionId, source.driverId, driver)) return;
      const current = host.sessionStatuses.get(sessionId)?.state;
      // A wait or an error stays visible when an idle state trails it. From 'working', or with no
      // status yet, idle is stored.
      if (current !== 'waiting' && current !== 'error') setSessionStatus(host, sessionId, status);
    }
  }
}
