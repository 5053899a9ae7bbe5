import type { SessionStatus } from '../../../../lib/types/session.ts';
import type { ChatEngine } from '../chat-engine.ts';

/** One line about work done before the harness runs. */
export function publishWorkingNote(host: ChatEngine, sessionId: string, note: string): void {
  setSessionStatus(host, sessionId, { state: 'working', note, ...workingSince(host, sessionId) });
}

/** Keeps the clock of a working trace running through changes of its text. */
export function workingSince(host: ChatEngine, sessionId: string): Pick<SessionStatus, 'startedAt'> {
  const status = host.sessionStatuses.get(sessionId);
  return status?.state === 'working' && status.startedAt !== undefined ? { startedAt: status.startedAt } : {};
}

export function setSessionStatus(host: ChatEngine, sessionId: string, status: SessionStatus): void {
  host.sessionStatuses.set(sessionId, status);
  host.broadcast({ type: 'session.status', sessionId, status });
}
