import type { ChatEngine } from '../chat-engine.ts';
import { forget, type SessionWaits } from '../engine-state.ts';
import { rejectCompletionWaiter } from '../turns/completion-waiters.ts';
import { releaseIdleWaiters } from '../turns/idle-signals.ts';

type End = (host: ChatEngine, sessionId: string) => void;

/** Cards that nobody can answer any more, since nobody hears the answer. */
const CARD_ENDS = {
  pendingQuestions: ({ units }, sessionId) => units.questions.clearPendingQuestionsForSession(sessionId),
  pendingPermissions: ({ units }, sessionId) => units.permissions.clearPendingPermissionsForSession(sessionId),
  pendingImageDescriptorDecisions: ({ units }, sessionId) =>
    units['media-visual'].clearPendingImageDescriptorDecisionsForSession(sessionId),
} satisfies Partial<Record<keyof SessionWaits, End>>;

const WAIT_ENDS: Record<keyof SessionWaits, End> = {
  ...CARD_ENDS,
  completionWaiters: (host, sessionId) => rejectCompletionWaiter(host, sessionId, 'The session was closed.'),
  pendingToolCreations: ({ units }, sessionId) => units.permissions.dropSessionCreations(sessionId),
  sessionIdleFinalizationWaiters: releaseIdleWaiters,
  stepEndWaiters: ({ units }, sessionId) => units['turns-steer'].endStep(sessionId),
};

/** The session's turn is over, or stands still. Its user keeps what they had begun to answer, unless the cards move to another instance. */
export function closeCards(host: ChatEngine, sessionId: string, areMoving = false): void {
  const questions = host.units['questions-ask'];
  if (!areMoving) for (const card of questions.openQuestions(sessionId)) void questions.keepBegun(card);
  for (const end of Object.values(CARD_ENDS)) end(host, sessionId);
}

/** An agent that nobody stops is told that its cards are gone; it would wait for their answers for ever. */
export function refuseCards(host: ChatEngine, sessionId: string): void {
  host.units.permissions.refuseAll(sessionId);
  host.units['questions-ask'].refuseAll(sessionId);
  closeCards(host, sessionId);
}

/** Nothing goes on by itself any more for what the user said last: no retry and no correction. */
export function endRequest(host: ChatEngine, sessionId: string): void {
  forget(host.state, sessionId, 'request', 'corrections');
  forgetRetry(host, sessionId);
}

export function forgetRetry({ state }: ChatEngine, sessionId: string): void {
  state.retryScheduler?.clear(sessionId);
  state.updateRetryWakeWindow(sessionId, null);
}

/** Forgets everything kept for the session and for its sub-agents; their later events are no longer anybody's. */
export function retireSessionState(host: ChatEngine, sessionId: string): void {
  const { state, units } = host;
  const record = state.sessionRegistry.get(sessionId);
  if (record && !record.ephemeral) state.displayDeviceAttention?.forget(record.threadId);
  const children = [...state.childSessions].filter(([, { parentSessionId }]) => parentSessionId === sessionId);
  endRequest(host, sessionId);
  forget(state, sessionId, 'turn', 'messages', 'session');
  for (const end of Object.values(WAIT_ENDS)) end(host, sessionId);
  units.turns.forgetSession(sessionId);
  void host.sessionRetired.run(sessionId);
  for (const [child] of children) if (child !== sessionId) retireSessionState(host, child);
}
