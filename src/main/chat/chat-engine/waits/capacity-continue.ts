import { isContinuableFinishReasonError } from '../../../../lib/providers/provider-issue.ts';
import type { AgentMessage } from '../../../../lib/types/agent-message.ts';
import type { ChatEngine } from '../chat-engine.ts';
import { isStopped } from '../turns/stops.ts';

/** Of the tries that a message has. From then on a refusal is a failure like any other. */
const MOST_AT_ONCE = 3;
const CAPACITY_REFUSAL =
  /\b(?:at|over|insufficient|no) capacity\b|capacity (?:constraints?|exceeded|reached)|\bmodel is (?:currently )?busy\b/i;

/**
 * A model without room for a request is no problem of the user's: the turn is continued at once instead of failed. Answers
 * whether it will be, so that the failure stays unseen.
 */
export function claimCapacityRefusal(host: ChatEngine, sessionId: string, error: string): boolean {
  const { sessionRegistry, state, threadManager, log } = host;
  const record = sessionRegistry.get(sessionId);
  if (!isCapacityError(error) || !record || record.ephemeral || state.childSessions.has(sessionId)) return false;
  if (isStopped(host, sessionId)) return false;
  if (state.capacityContinues.has(sessionId)) return true;
  const { projectId, threadId, driverId: harnessId } = record;
  const { lostTurns = 0 } = threadManager.findThread(threadId) ?? {};
  const isClaimed = lostTurns < MOST_AT_ONCE;
  log.info(
    isClaimed
      ? 'Capacity failure claimed; a continuation is owed'
      : 'Capacity continue budget exhausted; surfacing the provider failure',
    { projectId, threadId, harnessId, lostTurns },
  );
  if (isClaimed) state.capacityContinues.set(sessionId, error.trim() || 'The model was at capacity.');
  return isClaimed;
}

/** Changes the list: a message that held nothing but the refusal goes, any other loses its error. */
export function stripCapacityErrors(messages: AgentMessage[]): void {
  for (let index = messages.length - 1; index >= 0; index -= 1) {
    const message = messages[index];
    if (message?.role !== 'assistant' || !message.error || !isCapacityError(message.error)) continue;
    delete message.error;
    if (!hasContent(message)) messages.splice(index, 1);
  }
}

export function isCapacityError(error: string): boolean {
  return CAPACITY_REFUSAL.test(error) || isContinuableFinishReasonError(error);
}

function hasContent({ parts }: AgentMessage): boolean {
  return parts.some(
    (part) => part.type === 'tool' || ((part.type === 'text' || part.type === 'reasoning') && part.text.trim() !== ''),
  );
}
