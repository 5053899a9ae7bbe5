import { inOrder } from '../turns/chat-engine-turns-steer.ts';
import { EngineUnit } from '../engine-unit.ts';

/** What the user is doing. */
export class ChatEngineMessages extends EngineUnit {
  /** The countdowns of open cards start anew. */
  touchUserActivity(): void {
    this.host.state.lastUserActivityAt = Date.now();
    for (const card of this.host.pendingQuestions.values()) this.host.units.questions.schedulePendingQuestion(card);
  }

  /** Messages that may still be taken back, and so open no turn. */
  heldSteerMessageIds(threadId: string): Set<string> {
    const held = [...this.host.state.heldSteers.values()]
      .flatMap(inOrder)
      .filter(({ conversationId }) => conversationId === threadId);
    return new Set(held.map(({ userMessageId }) => userMessageId));
  }
}
