import type { PendingQuestion } from '../../../../lib/types/pending-question.ts';
import { autoAnswerEntries } from './card-services.ts';
import { reportAutoAnswer } from './card-thread.ts';
import { stopCountdown } from './card-timer.ts';
import { EngineUnit } from '../engine-unit.ts';

/** The end of secret cards that nobody came back to. */
export class ChatEngineQuestionsSecrets extends EngineUnit {
  async expireSecretQuestion(card: PendingQuestion): Promise<void> {
    const { questions, secrets } = this.host.units;
    if (!questions.isCurrent(card)) return;
    stopCountdown(card);
    card.resumeSecretAfterSettlement = true;
    try {
      if (!(await secrets.settleExpiredSecretDrafts(card))) await this.#expireUnansweredSecretQuestion(card);
    } catch (error) {
      this.host.log.error('Expired secret draft settlement failed:', error);
    }
  }

  /** Nothing can invent a secret. */
  async #expireUnansweredSecretQuestion(card: PendingQuestion): Promise<void> {
    const { questions, 'questions-ask': asked } = this.host.units;
    if (!questions.isCurrent(card)) return;
    const { requestId, projectId, threadId, questions: secrets } = card.request;
    await reportAutoAnswer(this.host, {
      id: requestId,
      kind: 'secret',
      outcome: 'expired',
      projectId,
      threadId,
      entries: autoAnswerEntries(secrets),
      at: Date.now(),
    });
    if (!questions.isCurrent(card) || card.resolving) return;
    // A harness that asked by itself waits for a word.
    if (card.settleSecret) questions.finalizePendingQuestion(requestId, 'dismissed');
    else await asked.deliverDismissal(card);
  }
}
