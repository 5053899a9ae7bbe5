import type { AgentDriver } from '../../../../lib/types/driver.ts';
import type { SessionRecord } from '../../../../lib/types/session.ts';
import { holdsTurn, type OpenCard, openCards } from '../cards/card-thread.ts';
import type { ChatEngine } from '../chat-engine.ts';
import { probeSessionLiveness } from './session-liveness.ts';

/** Sessions that the engine itself keeps busy, outside a turn of their harness. */
function engineDrivenSessions(host: ChatEngine): Set<string> {
  const { childSessions, completionWaiters, activeCompactions, planningSessions } = host.state;
  return new Set([
    ...openCards(host).map(({ askedBy }) => askedBy),
    ...childSessions.keys(),
    ...completionWaiters.keys(),
    ...activeCompactions.keys(),
    ...planningSessions,
  ]);
}

/** The harness shortens what it knows between two turns, which is no work of the thread's. */
export function isSummarising(host: ChatEngine, { sessionId, activeTurnId }: SessionRecord): boolean {
  return !activeTurnId && host.state.activeCompactions.has(sessionId);
}

/** Also those that wait for the user in the middle of one. */
export function threadsInTurn({ sessionRegistry }: ChatEngine): Set<string> {
  const sessions = [...sessionRegistry.values()].filter(({ activeTurnId }) => activeTurnId !== undefined);
  return new Set(sessions.map(({ threadId }) => threadId));
}

/** A card of the session, or one of its thread, waits for a person. */
export function sessionAwaitsUserInput(host: ChatEngine, sessionId: string): boolean {
  return cardsOf(host, sessionId).length > 0;
}

/** The session's turn goes on with an answer. */
export function turnAwaitsUserInput(host: ChatEngine, sessionId: string): boolean {
  return cardsOf(host, sessionId).some((card) => holdsTurn(host, card));
}

function cardsOf(host: ChatEngine, sessionId: string): OpenCard[] {
  const { sessionRegistry } = host;
  const threadId = sessionRegistry.get(sessionId)?.threadId;
  return openCards(host).filter(
    (card) =>
      card.askedBy === sessionId || (card.threadId === threadId && !sessionRegistry.get(card.sessionId)?.ephemeral),
  );
}

/** A tool that can write anywhere, or a sub-agent, is at work. */
export function hasInFlightWork(host: ChatEngine, sessionId: string): boolean {
  return (
    (host.sessionRegistry.get(sessionId)?.openUnboundedTools?.size ?? 0) > 0 ||
    [...host.state.childSessions].some(
      ([child, { parentSessionId }]) =>
        parentSessionId === sessionId && host.sessionStatuses.get(child)?.state === 'working',
    )
  );
}

/**
 * Ends the turns of sessions that no harness runs any more. One look is not enough: around a compaction or a retry a harness
 * calls a live turn idle.
 */
export async function reconcileUnverifiedWork(host: ChatEngine): Promise<number> {
  const driven = engineDrivenSessions(host);
  const candidates = [...host.sessionStatuses].flatMap(
    ([sessionId, { state }]): { record: SessionRecord; driver: AgentDriver }[] => {
      const record = host.sessionRegistry.get(sessionId);
      const driver = record && host.units.turns.sessionDriver(sessionId);
      if (state !== 'working' || driven.has(sessionId) || !record || !driver?.isSessionBusy) return [];
      return hasInFlightWork(host, sessionId) || sessionAwaitsUserInput(host, sessionId) ? [] : [{ record, driver }];
    },
  );
  const answers = await Promise.all(
    candidates.map(({ record, driver }) => probeSessionLiveness(driver, record, record.sessionId)),
  );
  const idle = candidates.filter((_candidate, index) => answers[index] === 'idle').map(({ record }) => record);
  const ghosts = idle.filter(({ sessionId }) => host.state.ghostWorkingCandidates.has(sessionId));
  host.state.ghostWorkingCandidates = new Set(
    idle.filter((record) => !ghosts.includes(record)).map(({ sessionId }) => sessionId),
  );
  for (const { sessionId, projectId, threadId, driverId } of ghosts) {
    host.log.info('Settling a session no harness is running', { sessionId, projectId, threadId, driverId });
    host.state.incompleteTurnRecoveryAttempts.set(sessionId, 1);
    host.units.turns.handleDriverEvent(driverId, { type: 'session.idle', sessionId });
  }
  return ghosts.length;
}
