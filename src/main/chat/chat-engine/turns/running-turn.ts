import { timeOfMessageId } from '../../../../lib/ids.ts';
import type { AgentMessage } from '../../../../lib/types/agent-message.ts';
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

/** A stop is meant for everything that was written before it, also for what had yet to arrive. */
export function wasStoppedSince(
  { threadManager }: ChatEngine,
  threadId: string,
  { id, createdAt }: Pick<AgentMessage, 'id' | 'createdAt'>,
): boolean {
  const stoppedAt = threadManager.findThread(threadId)?.settings?.stoppedByUserAt;
  return stoppedAt !== undefined && (timeOfMessageId(id) ?? createdAt) < stoppedAt;
}

/** Nobody waits any more for what was asked in the session's turn. */
export function isCutShort({ state, sessionRegistry }: ChatEngine, sessionId: string): boolean {
  return state.userAbortedSessions.has(sessionId) || !sessionRegistry.has(sessionId);
}
