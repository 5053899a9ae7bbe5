import type { SessionRecord } from '../../../../lib/types/session.ts';
import type { ChatEngine } from '../chat-engine.ts';

/** The turn that further words can join. */
export function runningTurn(host: ChatEngine, sessionId = ''): SessionRecord | undefined {
  const record = host.sessionRegistry.get(sessionId);
  if (!record?.activeTurnId || host.state.userAbortedSessions.has(sessionId)) return undefined;
  return host.sessionStatuses.get(sessionId)?.state === 'working' ||
    host.units.turns.driverHoldsTurn(sessionId, record.driverId)
    ? record
    : undefined;
}

/** Nobody waits any more for what was asked in the session's turn. */
export function isCutShort({ state, sessionRegistry }: ChatEngine, sessionId: string): boolean {
  return state.userAbortedSessions.has(sessionId) || !sessionRegistry.has(sessionId);
}
