import { EngineUnit } from './engine-unit.ts';

/** What the user is doing. */
export class ChatEngineMessages extends EngineUnit {
  noteUserActivity(): void {
    this.host.state.lastUserActivityAt = Date.now();
    for (const card of this.host.pendingQuestions.values()) this.host.units.questions.schedulePendingQuestion(card);
  }

  /** Steers that can still be taken back open no turn. */
  heldSteerMessageIds(): Set<string> {
    return new Set([...this.host.state.heldSteers.values()].map(({ userMessageId }) => userMessageId));
  }
}
