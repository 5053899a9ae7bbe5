/*
 * Settles a secret card whose time ran out. Values or alternatives the user had already entered
 * are submitted for them; without any, the outcome is reported and the card closes as timed out.
 * Waits lie between these steps, so the card is checked again before it is closed.
 */
import type { PendingQuestion } from '../../../../lib/types/pending-question.ts';
import { autoAnswerEntries } from './card-services.ts';
import { reportAutoAnswer } from './card-thread.ts';
import { stopCountdown } from './card-timer.ts';
import type { ChatEngine } from '../chat-engine.ts';

/** The end of a secret card that nobody came back to. */
export async function expireSecretQuestion(host: ChatEngine, card: PendingQuestion): Promise<void> {
  const { questions, secrets } = host.units;
  if (!questions.isCurrent(card)) return;
  stopCountdown(card);
  // Set before anything settles the card: requestUtilitySecrets reads it once its promise
  // resolves, to decide whether a new turn must carry the outcome.
  card.resumeSecretAfterSettlement = true;
  try {
    if (!(await secrets.settleExpiredSecretDrafts(card))) await expireUnansweredSecretQuestion(host, card);
  } catch (error) {
    host.log.error('Expired secret draft settlement failed:', error);
  }
}

/** Nothing can invent a secret. */
async function expireUnansweredSecretQuestion(host: ChatEngine, card: PendingQuestion): Promise<void> {
  const { questions, 'questions-ask': asked } = host.units;
  if (!questions.isCurrent(card)) return;
  const { requestId, projectId, threadId, questions: secrets } = card.request;
  await reportAutoAnswer(host, {
    id: requestId,
    kind: 'secret',
    outcome: 'expired',
    projectId,
    threadId,
    entries: autoAnswerEntries(secrets),
    at: Date.now(),
  });
  // While the report was awaited, an answer may have closed the card or be on its way.
  if (!questions.isCurrent(card) || card.resolving) return;
  // A harness that asked by itself waits for a word.
  if (!card.settleSecret) return asked.deliverDismissal(card, 'timed_out');
  // Closing also resolves settleSecret as dismissed and unanswered, which frees the waiting
  // caller.
  questions.finalizePendingQuestion(requestId, 'timed_out');
}
