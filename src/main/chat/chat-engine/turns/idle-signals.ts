import type { PendingQuestion } from '../../../../lib/types/pending-question.ts';
import { returnToCards } from '../cards/card-thread.ts';
import type { ChatEngine } from '../chat-engine.ts';
import { INACTIVE_QUESTION_RESUME_WAIT_MS } from '../engine-limits.ts';
import { reviewWork } from './work-end.ts';

/** Bounded: the end may itself need the harness that asks. */
const ENDED_TURN_WAIT_MS = 5_000;

/** Ends the session's turn, once: further signals wait for the next working mark or dispatch. */
export function handleSessionIdleSignal(host: ChatEngine, sessionId: string): void {
  if (host.handledIdleSessions.has(sessionId)) return;
  host.handledIdleSessions.add(sessionId);
  host.units.turns.releaseTurnStart(sessionId);
  host.units.turns.announceTurnActivityChange();
  const { sessionIdleFinalizations: running } = host.state;
  const record = host.sessionRegistry.get(sessionId);
  const finalization = finalize(host, sessionId).finally(async () => {
    if (running.get(sessionId) === finalization) running.delete(sessionId);
    // The message that was to begin the next turn may have come to nothing.
    if (record && !record.ephemeral) await reviewWork(host, record.threadId);
  });
  running.set(sessionId, finalization);
  finalization.then(
    () => releaseIdleWaiters(host, sessionId),
    (error: unknown) => {
      host.log.error('Delivery of a held steer failed:', { sessionId }, error);
      for (const waiter of takeWaiters(host, sessionId)) waiter.reject(error);
    },
  );
}

/** The turn that they wait for is over, or will never be. */
export function releaseIdleWaiters(host: ChatEngine, sessionId: string): void {
  for (const waiter of takeWaiters(host, sessionId)) waiter.resolve();
}

function takeWaiters({ state }: ChatEngine, sessionId: string): IdleWaiter[] {
  const waiting = state.sessionIdleFinalizationWaiters.get(sessionId) ?? [];
  state.sessionIdleFinalizationWaiters.delete(sessionId);
  return waiting;
}

/** Somebody who waits for a finalisation that has not begun. */
export interface IdleWaiter {
  resolve(): void;
  reject(error: unknown): void;
}

async function finalize(host: ChatEngine, sessionId: string): Promise<void> {
  try {
    await host.units.turns.onSessionIdle(sessionId);
  } catch (error) {
    host.log.error('Session idle finalization failed:', { sessionId }, error);
  }
  await host.units['turns-steer'].flushHeldSteers(sessionId, 'after-turn');
  const record = host.sessionRegistry.get(sessionId);
  if (record && !record.ephemeral) await returnToCards(host, record);
}

/** Also for a session that has not gone idle yet: a harness may exit a moment before anybody hears of it. */
export function awaitSessionIdleFinalization(host: ChatEngine, sessionId: string): Promise<void> {
  const running = host.state.sessionIdleFinalizations.get(sessionId);
  if (running) return running;
  // No turn of it has run here.
  if (host.handledIdleSessions.has(sessionId) || !host.sessionRegistry.has(sessionId)) return Promise.resolve();
  return new Promise((resolve, reject) => {
    const waiters = host.state.sessionIdleFinalizationWaiters;
    waiters.set(sessionId, [...(waiters.get(sessionId) ?? []), { resolve, reject }]);
  });
}

/** False when it took longer; rethrows its failure. */
export async function awaitSessionIdleFinalizationWithin(
  host: ChatEngine,
  sessionId: string,
  timeoutMs: number,
): Promise<boolean> {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const limit = new Promise<false>((resolve) => {
    timer = setTimeout(() => resolve(false), timeoutMs);
  });
  try {
    return await Promise.race([awaitSessionIdleFinalization(host, sessionId).then(() => true), limit]);
  } finally {
    clearTimeout(timer);
  }
}

/** What is asked after the end of a turn does not go on with it, so the turn is settled first. Never rejects. */
export async function awaitEndedTurn(host: ChatEngine, sessionId: string): Promise<void> {
  if (host.handledIdleSessions.has(sessionId))
    await awaitSessionIdleFinalizationWithin(host, sessionId, ENDED_TURN_WAIT_MS).catch(() => false);
}

/** Bounded: a harness that lives on without going idle must not keep the user's answer. */
export async function awaitInactiveResumeIdleFinalization(
  host: ChatEngine,
  { request }: PendingQuestion,
): Promise<void> {
  const { sessionId, requestId } = request;
  if (await awaitSessionIdleFinalizationWithin(host, sessionId, INACTIVE_QUESTION_RESUME_WAIT_MS)) return;
  host.log.error('Session did not finalize while resuming a parked request   resuming anyway', {
    sessionId,
    requestId,
  });
}
