import { isDeepStrictEqual } from 'node:util';
import type { QuestionRequest, QuestionResolution } from '../../../../lib/types/agent-event.ts';
import type { AgentQuestion } from '../../../../lib/types/agent-message.ts';
import type { PendingQuestion } from '../../../../lib/types/pending-question.ts';
import { settingsOfTurn } from '../../../../lib/workspace/turn-model.ts';
import { inactiveQuestionDecision } from '../../../ipc/validation/card-answers.ts';
import { BegunAnswers } from './begun-answers.ts';
import { autoAnswerEntries } from './card-services.ts';
import { reportAutoAnswer, resumeThread, sideChatOf } from './card-thread.ts';
import { startCountdown, stopCountdown } from './card-timer.ts';
import { isSecretCard } from './chat-engine-questions-ask.ts';
import { leaveWithoutCards } from './moved-cards.ts';
import { EngineUnit } from '../engine-unit.ts';
import { deliverHeldSteer } from '../events/driver-event-parts.ts';
import { rootRecordOf } from '../sessions/root-record.ts';
import type { PromptOptions } from '../turns/turn-preparation.ts';
import { turnTranscriptMessages } from '../turns/turn-rereads.ts';
import { awaitInactiveResumeIdleFinalization } from '../turns/idle-signals.ts';
import { reassertTurnToolEvidence } from '../changes/tool-write-evidence.ts';
import { expireMcpSignInQuestion } from './chat-engine-mcp-sign-in.ts';
import { expireSecretQuestion } from './chat-engine-questions-secrets.ts';

/** How much time a card has at least once its answer could not be delivered. */
const RETRY_WINDOW_MS = 10_000;

/** The cards on which conversations wait for a person. */
export class ChatEngineQuestions extends EngineUnit {
  readonly begun = new BegunAnswers(this.host);

  /** A second card for one request is the first. */
  registerPendingQuestion(
    driverId: string,
    projectId: string,
    threadId: string,
    projectPath: string,
    request: QuestionRequest,
    timeoutMs: number,
  ): PendingQuestion {
    const known = this.cardOf(request);
    if (known && asksTheSame(known.request, request)) return known;
    // A harness uses an id again once it has given up the question before.
    if (known) this.finalizePendingQuestion(known.request.requestId, 'dismissed');
    const { state, pendingQuestions, handledIdleSessions } = this.host;
    const createdAt = Date.now();
    const turnId = rootRecordOf(this.host, request.sessionId)?.activeTurnId;
    // A sub-agent that tries again works beside a thread at rest.
    const rests = handledIdleSessions.has(request.sessionId) || (!turnId && state.childSessions.has(request.sessionId));
    const card: PendingQuestion = {
      request: {
        ...request,
        requestId: state.cardIds.take(request.requestId),
        projectId,
        threadId,
        createdAt,
        activeQuestionIndex: 0,
        answers: request.questions.map(() => []),
        interactedQuestionIndexes: [],
        expiresAt: createdAt + timeoutMs,
      },
      harnessRequestId: request.requestId,
      driverId,
      projectPath,
      timeoutMs,
      resolving: false,
      turnId,
      resumeStatus: rests ? 'completed' : turnId ? 'executing' : 'planning',
    };
    pendingQuestions.set(card.request.requestId, card);
    this.schedulePendingQuestion(card);
    state.harnessIdle.markActive(projectId, driverId);
    return card;
  }

  /** Nothing when the card has settled. */
  pendingQuestionForThread(projectId: string, threadId: string, requestId: string): PendingQuestion | undefined {
    const card = this.host.pendingQuestions.get(requestId);
    if (card && (card.request.projectId !== projectId || card.request.threadId !== threadId)) {
      throw new Error(`Question request does not belong to this thread: ${requestId}`);
    }
    return card;
  }

  requirePendingQuestion(projectId: string, threadId: string, requestId: string): PendingQuestion {
    const card = this.pendingQuestionForThread(projectId, threadId, requestId);
    if (!card) throw new Error(`Question request is no longer pending: ${requestId}`);
    if (card.resolving) throw new Error(`Question request is already being resolved: ${requestId}`);
    return card;
  }

  async pendingQuestionTimeoutMs(): Promise<number> {
    return (await this.host.storage.getConfig()).questionTimeoutMs;
  }

  /** Starts the countdown anew. */
  schedulePendingQuestion(card: PendingQuestion): void {
    const { sessionId, requestId } = card.request;
    startCountdown(this.host, {
      card,
      sessionId,
      requestId,
      timeoutMs: card.timeoutMs,
      isCurrent: () => this.isCurrent(card) && !card.resolving,
      deadline: () => card.request.expiresAt,
      setDeadline: (deadline) => {
        if (deadline === undefined) delete card.request.expiresAt;
        else card.request.expiresAt = deadline;
      },
      expire: () => {
        this.#expire(card).catch((error: unknown) => this.host.log.error('Could not expire a question card:', error));
      },
    });
  }

  /** The one way to resolve a card. When its answer cannot be delivered, it waits on. */
  async resolvePendingQuestion(
    card: PendingQuestion,
    resolution: QuestionResolution,
    answers: string[][] | undefined,
    deliver: () => Promise<void>,
  ): Promise<void> {
    const { requestId } = card.request;
    if (card.resolving || !this.isCurrent(card)) throw new Error(`Question request is no longer pending: ${requestId}`);
    Object.assign(card, { resolving: true, resolution, answers });
    stopCountdown(card);
    try {
      await deliver();
    } catch (error) {
      Object.assign(card, { resolving: false, resolution: undefined, answers: undefined });
      card.request.expiresAt = Math.max(card.request.expiresAt ?? 0, Date.now() + RETRY_WINDOW_MS);
      this.schedulePendingQuestion(card);
      throw error;
    }
    if (this.isCurrent(card)) this.finalizePendingQuestion(requestId, resolution, answers);
  }

  /** Closes the card and tells the pages; false when there was none. An answer on its way counts more than what is said here. */
  finalizePendingQuestion(requestId: string, resolution: QuestionResolution, answers?: string[][]): boolean {
    const card = this.host.pendingQuestions.get(requestId);
    if (!card) return false;
    const settled =
      card.resolving && card.resolution
        ? { resolution: card.resolution, answers: card.answers }
        : { resolution, answers };
    const { sessionId, projectId, threadId } = card.request;
    this.#clearPendingQuestion(requestId);
    if (settled.resolution !== 'answered' && !card.isDropped) void this.host.units['questions-ask'].keepBegun(card);
    void resumeThread(this.host, { sessionId, projectId, threadId }, card);
    this.host.broadcast({
      type: 'question.resolved',
      sessionId,
      requestId,
      resolution: settled.resolution,
      ...(settled.answers && { answers: settled.answers }),
    });
    deliverHeldSteer(this.host, sessionId);
    return true;
  }

  /** Without a word to the pages. Whoever still waits for the card learns that nobody answered. */
  #clearPendingQuestion(requestId: string): void {
    const card = this.host.pendingQuestions.get(requestId);
    if (!card) return;
    stopCountdown(card);
    this.host.pendingQuestions.delete(requestId);
    if (card.request.interactedQuestionIndexes.length > 0) void this.begun.forget(requestId);
    leaveWithoutCards(this.host, { projectId: card.request.projectId, id: card.request.threadId });
    card.settleSecret?.({ status: 'dismissed', isUnanswered: true, secrets: [] });
    card.settleUtilitySuggestion?.({ decision: 'unanswered' });
    card.settleMcpSignIn?.({ status: 'unanswered' });
  }

  clearPendingQuestionsForSession(sessionId: string): void {
    for (const [requestId, { request }] of this.host.pendingQuestions) {
      if (request.sessionId === sessionId) this.#clearPendingQuestion(requestId);
    }
  }

  /** An expired suggestion installs nothing. */
  #expireUtilitySuggestionQuestion(card: PendingQuestion): void {
    if (!this.isCurrent(card)) return;
    card.resumeUtilitySuggestionAfterSettlement = true;
    this.finalizePendingQuestion(card.request.requestId, 'timed_out');
  }

  /** Sends a decision as a turn of its own: the turn that asked is gone. */
  async resumeAfterInactiveQuestion(
    card: PendingQuestion,
    resolution: QuestionResolution,
    answers?: string[][],
    store = async (): Promise<void> => {},
  ): Promise<void> {
    const { sessionId, questions } = card.request;
    await awaitInactiveResumeIdleFinalization(this.host, card);
    await this.resolvePendingQuestion(card, resolution, answers, store);
    // The thread beside a side chat has asked nothing.
    if (sideChatOf(this.host, sessionId)) return;
    const { prompt, presentation } = inactiveQuestionDecision(questions, resolution, answers);
    const text = card.transferNote ? `${prompt}\n\n${card.transferNote}` : prompt;
    // The user's own answer stands in the conversation already.
    const shown = resolution === 'answered' ? undefined : presentation;
    await this.sendDecision(card, text, { presentation: shown });
  }

  /** Begins the turn that carries what the user decided. */
  async sendDecision(
    { request: { projectId, threadId, sessionId } }: PendingQuestion,
    text: string,
    options?: Pick<PromptOptions, 'presentation'>,
  ): Promise<void> {
    await this.settleUnresumableQuestionTurn(sessionId).catch((error: unknown) =>
      this.host.log.error('Question turn settlement failed:', error),
    );
    const thread = await this.host.threadManager.getThread(projectId, threadId);
    // Whoever has asked hears the answer.
    const settings = thread && settingsOfTurn(thread);
    if (!settings) throw new Error(`Thread settings are unavailable: ${threadId}`);
    await this.host.sendInternalPrompt(projectId, threadId, settings, text, options);
  }

  /**
   * Closes the checkpoint of a turn that an answer can no longer reach. It was kept open for the answer, and the turn that
   * carries the answer now opens another.
   */
  async settleUnresumableQuestionTurn(sessionId: string): Promise<void> {
    const { sessionRegistry, units } = this.host;
    const record = sessionRegistry.get(sessionId);
    if (!record?.activeTurnId) return;
    reassertTurnToolEvidence(record, await turnTranscriptMessages(this.host, record));
    await units.transcripts.finishCheckpoint(sessionId, record, 'completed');
  }

  isCurrent(card: PendingQuestion): boolean {
    return this.host.pendingQuestions.get(card.request.requestId) === card;
  }

  async #expire(card: PendingQuestion): Promise<void> {
    if (card.settleUtilitySuggestion || card.settleMcpSignIn) {
      const { requestId: id, projectId, threadId, questions } = card.request;
      const entries = autoAnswerEntries(questions);
      const report = {
        id,
        kind: 'question',
        outcome: 'expired',
        projectId,
        threadId,
        entries,
        at: Date.now(),
      } as const;
      await reportAutoAnswer(this.host, report);
      if (card.resolving) return;
      if (card.settleMcpSignIn) return expireMcpSignInQuestion(this.host, card);
      return this.#expireUtilitySuggestionQuestion(card);
    }
    if (isSecretCard(card)) return expireSecretQuestion(this.host, card);
    await this.host.units['questions-ask'].expire(card);
  }

  /** Harnesses may use the same id for different requests of different sessions. */
  cardOf({ requestId, sessionId }: Pick<QuestionRequest, 'requestId' | 'sessionId'>): PendingQuestion | undefined {
    return [...this.host.pendingQuestions.values()].find(
      (card) => card.harnessRequestId === requestId && card.request.sessionId === sessionId,
    );
  }
}

/** An answer to one set of options must not be taken for one of another. */
function asksTheSame(known: QuestionRequest, { questions }: QuestionRequest): boolean {
  const offered = ({ prompt, options, richOptions }: AgentQuestion) => [
    prompt,
    options ?? richOptions?.map(({ label }) => label),
  ];
  return isDeepStrictEqual(known.questions.map(offered), questions.map(offered));
}
