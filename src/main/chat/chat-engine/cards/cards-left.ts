import type { Thread } from '../../../../lib/types/thread.ts';
import type { ChatEngine } from '../chat-engine.ts';
import { refuseCards } from '../sessions/session-end.ts';
import { isStopped } from '../turns/stops.ts';
import { returnToCards, waitingCards } from './card-thread.ts';

/** A turn of another instance has ended, and this one has cards that an earlier turn left. They fare as if it had run here. */
export function settleCardsLeft(host: ChatEngine, { projectId, id: threadId, sessionId = '' }: Thread): void {
  // The end of a turn that runs here sees to them itself, and one that is stopped here must not go on with a refusal.
  if (host.state.sessionIdleFinalizations.has(sessionId) || isStopped(host, sessionId)) return;
  const thread = { projectId, threadId };
  // What another instance tells may be older than a card that was taken over from it.
  const { status } = host.threadManager.findThread(threadId) ?? {};
  if (status === 'completed') void giveWayToWords(host, threadId, sessionId).then(() => returnToCards(host, thread));
  else if (status === 'failed' || status === 'interrupted' || status === 'working-paused')
    for (const card of waitingCards(host, thread)) refuseCards(host, card.sessionId);
}

/** What the user has said elsewhere since a question was asked takes the place of its answer. Never rejects. */
async function giveWayToWords(host: ChatEngine, threadId: string, sessionId: string): Promise<void> {
  const questions = host.units['questions-ask'];
  for (const question of questions.openQuestions(sessionId)) {
    const hasSpoken = host.database.get(
      "SELECT 1 FROM agent_messages WHERE thread_id = ? AND role = 'user' AND origin = 'user' AND unread IS NULL AND created_at > ? LIMIT 1",
      threadId,
      question.request.createdAt,
    );
    if (!hasSpoken) continue;
    // Whoever takes a question over from another instance runs no turn that goes on with it.
    question.resumeStatus = 'completed';
    await questions.giveWay(question);
  }
}
