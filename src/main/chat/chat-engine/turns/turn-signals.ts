import type { AgentEvent } from '../../../../lib/types/agent-event.ts';
import type { AgentDriver } from '../../../../lib/types/driver.ts';
import type { SessionRecord, SessionStatus } from '../../../../lib/types/session.ts';
import type { ChatEngine } from '../chat-engine.ts';
import type { ChildSession } from '../engine-state.ts';
import type { IdleSignalParking } from './parked-idles.ts';
import type { StreamedDeltas } from '../events/streamed-deltas.ts';
import { updateCompletionWaiter } from './completion-waiters.ts';

/** A turn that failed; its failure is shown once, however often its driver reports it. */
export interface TurnFailure {
  turnId: string;
  /** Settles when the thread shows the failure. */
  settled: Promise<void>;
}

/** What is remembered between the events of a driver. */
export interface TurnSignals {
  parkedIdles: IdleSignalParking;
  /** Idles that come back from parking; these end their turn. */
  settledIdles: WeakSet<AgentEvent>;
  /** By session id. */
  failures: Map<string, TurnFailure>;
  /** The turn during which a session last showed life. */
  seenTurns: Map<string, string>;
  /** Told once when a session's new turn shows itself. */
  turnStarts: Map<string, () => void>;
  /** The driver a session's events come from. It need not be the one its harness and account name. */
  emitters: Map<string, AgentDriver>;
  streamedDeltas: StreamedDeltas;
  /** Waits that a harness reported itself and gets over by itself. */
  reportedWaits: WeakSet<SessionStatus>;
}

/**
 * `root` serves a thread, `disposable` is a run of the app's own, `child` belongs to a sub-agent. An `unknown` session has been
 * retired, or no card has named it yet.
 */

interface SourceBase {
  host: ChatEngine;
  signals: TurnSignals;
  sessionId: string;
  driverId: string;
  /** Absent for signals the engine makes up and for turns on another machine. */
  driver?: AgentDriver;
}

export type EventSource = SourceBase &
  (
    | { kind: 'root'; record: SessionRecord; owner?: undefined }
    | { kind: 'disposable'; record: SessionRecord; owner?: undefined }
    | { kind: 'child'; record?: undefined; owner: ChildSession }
    | { kind: 'unknown'; record?: undefined; owner?: undefined }
  );
export type RootSource = Extract<EventSource, { kind: 'root' }>;

/** A record wins over an owner: opening a card lists a thread's own session among the children too. */
export function eventSource(base: SourceBase): EventSource {
  const record = base.host.sessionRegistry.get(base.sessionId);
  if (record) return { ...base, kind: record.ephemeral ? 'disposable' : 'root', record };
  const owner = base.host.state.childSessions.get(base.sessionId);
  return owner ? { ...base, kind: 'child', owner } : { ...base, kind: 'unknown' };
}

export function isRoot(source: EventSource): source is RootSource {
  return source.kind === 'root';
}

export function turnOf({ activeTurnId, lastTurnId }: SessionRecord): string {
  return activeTurnId ?? lastTurnId ?? '';
}

/** To whoever waits for the session's turn, and to the windows. */
export function announce({ host }: EventSource, event: AgentEvent): void {
  updateCompletionWaiter(host, event);
  host.broadcast(event);
}

/** Drivers wait for nothing, so slow work runs beside their events and never throws back at them. */
export function inBackground(host: ChatEngine, label: string, work: () => Promise<unknown>): void {
  void (async () => work())().catch((error: unknown) => host.log.error(`${label}:`, error));
}
