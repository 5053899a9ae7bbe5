import { EngineUnit } from '../engine-unit.ts';

/** What the user is doing. */
export class ChatEngineMessages extends EngineUnit {
  /** The countdowns of open cards start anew. */
  touchUserActivity(): void {
    this.host.state.lastUserActivityAt = Date.now();
    for (const card of this.host.pendingQuestions.values()) this.host.units.questions.schedulePendingQuestion(card);
  }
}
