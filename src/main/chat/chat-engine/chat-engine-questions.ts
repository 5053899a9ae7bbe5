import type { QuestionRequest, QuestionResolution } from '../../../lib/types/agent-event.ts';
import type { PendingQuestion } from '../../../lib/types/pending-question.ts';
import { EngineUnit } from './engine-unit.ts';
import { notAvailable } from './not-available.ts';

/** The cards on which conversations wait for a person. */
export class ChatEngineQuestions extends EngineUnit {
  /** A second card for one request id is the first. */
  registerPendingQuestion(
    _driverId: string, _projectId: string, _threadId: string, _projectPath: string, _request: QuestionRequest, _timeoutMs: number,
  ): PendingQuestion {
    throw notAvailable('Asking the user');
  }

  pendingQuestionForThread(projectId: string, threadId: string, requestId: string): PendingQuestion | undefined {
    const card = this.host.pendingQuestions.get(requestId);
    return card?.request.projectId === projectId && card.request.threadId === threadId ? card : undefined;
  }

  requirePendingQuestion(_projectId: string, _threadId: string, _requestId: string): PendingQuestion {
    throw notAvailable('Answering a question');
  }

  async pendingQuestionTimeoutMs(): Promise<number> {
    throw notAvailable('Asking the user');
  }

  /** Starts the countdown anew. */
  schedulePendingQuestion(_card: PendingQuestion): void {
    throw notAvailable('Asking the user');
  }

  async resolvePendingQuestion(
    _card: PendingQuestion, _resolution: QuestionResolution, _answers: string[][] | undefined, _deliver: () => Promise<void>,
  ): Promise<void> {
    throw notAvailable('Answering a question');
  }

  /** Closes the card and tells the pages; false when there was none. */
  finalizePendingQuestion(requestId: string, _resolution: QuestionResolution, _answers?: string[][]): boolean {
    if (this.host.pendingQuestions.has(requestId)) throw notAvailable('Answering a question');
    return false;
  }

  /** Without a word to the pages. */
  clearPendingQuestion(requestId: string): void {
    if (this.host.pendingQuestions.has(requestId)) throw notAvailable('Clearing a question');
  }

  clearPendingQuestionsForSession(sessionId: string): void {
    for (const [requestId, { request }] of this.host.pendingQuestions) {
      if (request.sessionId === sessionId) this.clearPendingQuestion(requestId);
    }
  }

  /** Sends a decision as a turn of its own. */
  async resumeAfterInactiveQuestion(_card: PendingQuestion, _resolution: QuestionResolution, _answers?: string[][]): Promise<void> {
    throw notAvailable('Answering a question');
  }

  /** Closes the checkpoint of a turn that an answer can no longer reach. */
  async settleUnresumableQuestionTurn(_sessionId: string): Promise<void> {
    throw notAvailable('Closing a turn that asked');
  }
}
