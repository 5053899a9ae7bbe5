import type { Thread } from '../../../../lib/types/thread.ts';
import type { ChatEngine } from '../chat-engine.ts';
import { refuseCards } from '../sessions/session-end.ts';
import { isStopped } from '../turns/stops.ts';
import { returnToCards, waitingCards } from './card-thread.ts';

/** A turn of another instance has ended, and this one has cards that an earlier turn left. They fare as if it had run here. */
export function settleCardsLeft(host: ChatEngine, { projectId, id: threadId, sessionId, status }: Thread): void {
  // The end of a turn that runs here sees to them itself, and one that is stopped here must not go on with a refusal.
  if (host.state.sessionIdleFinalizations.has(sessionId ?? '') || isStopped(host, sessionId ?? '')) return;
  const thread = { projectId, threadId };
  if (status === 'completed') void returnToCards(host, thread);
  else if (status === 'failed' || status === 'interrupted' || status === 'working-paused')
    for (const card of waitingCards(host, thread)) refuseCards(host, card.sessionId);
}
