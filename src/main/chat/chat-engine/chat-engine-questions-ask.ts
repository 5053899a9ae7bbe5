/*
 * Lists the open questions of a thread from the host's shared map of pending cards, which the
 * questions unit also reads. Listing leaves that map as it is. Asking, answering, dismissing and
 * taking over a question reject with an error that names the operation.
 */
import type { QuestionAskedEvent } from '../../../lib/types/agent-event.ts';
import type { AgentDriver } from '../../../lib/types/driver.ts';
import type { PendingQuestion, PendingQuestionRequest } from '../../../lib/types/pending-question.ts';
import type { Thread } from '../../../lib/types/thread.ts';
import { EngineUnit } from './engine-unit.ts';
import { notAvailable } from './not-available.ts';

/** Questions of agents and their answers. */
export class ChatEngineQuestionsAsk extends EngineUnit {
  async handleQuestionAsked(_driverId: string, _event: QuestionAskedEvent): Promise<void> {
    throw notAvailable('Asking the user');
  }

  async answerQuestion(_projectId: string, _threadId: string, _requestId: string, _answers: string[][]): Promise<void> {
    throw notAvailable('Answering a question');
  }

  async dismissQuestion(_projectId: string, _threadId: string, _requestId: string): Promise<void> {
    throw notAvailable('Dismissing a question');
  }

  /** Keeps a draft; nothing when the card has settled. */
  async updateQuestion(
    _projectId: string, _threadId: string, _requestId: string, _questionIndex: number, _answers: string[], _nextQuestionIndex?: number,
  ): Promise<PendingQuestionRequest | undefined> {
    throw notAvailable('Answering a question');
  }

  /** Oldest first. */
  async listQuestions(projectId: string, threadId: string): Promise<PendingQuestionRequest[]> {
    // The map holds the cards of all threads, hence the filter on both ids. Sorting works on a new
    // array, so the map keeps its order: createdAt 20 before 10 gives 20 - 10 = 10, which is
    // positive, and 10 moves to the front. Equal times stay in map order. The requests are the
    // cards' own objects, not copies.
    return [...this.host.pendingQuestions.values()]
      .map(({ request }) => request)
      .filter((request) => request.projectId === projectId && request.threadId === threadId)
      .sort((left, right) => left.createdAt - right.createdAt);
  }

  /** True when a card now waits here. */
  async adoptTransferredQuestions(_thread: Thread, _cards?: readonly PendingQuestionRequest[], _note?: string): Promise<boolean> {
    throw notAvailable('Taking over a question');
  }

  /**
   * Throws at the call itself, being synchronous, so neither true nor false reaches the caller.
   */
  questionAnswerCanReachLiveTurn(_card: PendingQuestion, _driver: AgentDriver): boolean {
    throw notAvailable('Answering a question');
  }
}
