/*
 * Answers a session's record only while it has an active turn that was not stopped, and either its
 * status says working or its driver still holds the turn.
 */
import type { SessionRecord } from '../../../../lib/types/session.ts';
import type { ChatEngine } from '../chat-engine.ts';
import { isStopped } from './stops.ts';

/** The turn that further words can join. */
export function runningTurn(host: ChatEngine, sessionId = ''): SessionRecord | undefined {
  const record = host.sessionRegistry.get(sessionId);
  if (!record?.activeTurnId || isStopped(host, sessionId)) return undefined;
  return host.sessionStatuses.get(sessionId)?.state === 'working' ||
    host.units.turns.driverHoldsTurn(sessionId, record.driverId)
    ? record
    : undefined;
}
