/*
 * Carries an agent's question from the moment a harness raises it until that harness hears an
 * answer, a refusal or what stands in for an absent user. A question is registered as a pending
 * card, then either settled at once without the user or shown with a countdown. Settlements of
 * shown cards start from the user, from expiry or from words sent in place of an answer, and run
 * through resolvePendingQuestion with a callback that tells whoever waits. If the harness no
 * longer takes the answer, or another instance handed the card over, the result can start a new
 * turn instead. Cards live in host.pendingQuestions and may settle during an await, so several
 * methods check isCurrent and resolving again before they act.
 */
import { InactiveQuestionTurnError, QuestionRequestGoneError } from '../../../../lib/driver-errors.ts';
import { answersForNobody, begunInWords, heardForNobody } from '../../../../lib/conversation/unanswered-questions.ts';
import { isBrainstormDocumentQuestion } from '../../../../lib/planning/brainstorm-question.ts';
import type { QuestionAskedEvent, QuestionRequest, QuestionResolution } from '../../../../lib/types/agent-event.ts';
import type { AgentDriver } from '../../../../lib/types/driver.ts';
import type { PendingQuestion, PendingQuestionRequest, SecretDraft } from '../../../../lib/types/pending-question.ts';
import type { Thread } from '../../../../lib/types/thread.ts';
import { conversationAbove, type ThreadPlace } from '../../../../lib/workspace/dispatch-chain.ts';
import {
  isRecord,
  validateBoundedInteger,
  validateBoundedString,
  validateEntityId,
  validateStringList,
} from '../../../../lib/validation.ts';
import { validateQuestionAnswers } from '../../../ipc/validation/card-answers.ts';
import { autoAnswerEntries } from './card-services.ts';
import { reportAutoAnswer, showAsking, sideChatOf } from './card-thread.ts';
import { EngineUnit } from '../engine-unit.ts';
import { utilitySuggestionResolution } from '../../../../lib/gateway/utility-suggestion.ts';
import { MCP_SIGNED_IN_ANSWER } from './chat-engine-mcp-sign-in.ts';
import { keepForCards } from './moved-cards.ts';
import { answeredText, questionAnswerMessage, unattendedAnswerMessage } from './question-answers.ts';
import { rootRecordOf } from '../sessions/root-record.ts';
import { sessionRuntime } from '../sessions/session-registry.ts';
import { awaitEndedTurn } from '../turns/idle-signals.ts';
import { isStopped } from '../turns/stops.ts';
import { driverForRuntime } from '../turns/chat-engine-turns-dispatch.ts';
import { touchUserActivity } from './card-timer.ts';

/** Until the setting is read. */
const DEFAULT_QUESTION_TIMEOUT_MS = 300_000;
/**
 * Bounds each answer string of a draft in updateQuestion. Submitted answers go through
 * validateQuestionAnswers instead.
 */
const MAX_ANSWER_LENGTH = 10_000;
/**
 * The limit is inclusive and counts UTF-16 units: a text of length 20,000 passes draftText, one of
 * 20,001 throws.
 */
const MAX_DRAFT_LENGTH = 20_000;

/** Questions of agents and their answers. */
export class ChatEngineQuestionsAsk extends EngineUnit {
  /**
   * The exits are ordered: a stopped session is refused before any card exists, then a document
   * question may be answered by the app, then the achievement hook may decide, and what remains is
   * put before the user. An event without a root record, questions or a request ID is dropped with
   * no reply.
   */
  async handleQuestionAsked(driverId: string, event: QuestionAskedEvent): Promise<void> {
    const { sessionId, requestId, questions } = event;
    const record = rootRecordOf(this.host, sessionId);
    if (!record || questions.length === 0 || !requestId) return;
    const { projectId, threadId, projectPath } = record;
    // Whoever asks after a stop would wait for ever.
    if (isStopped(this.host, record.sessionId))
      return this.#driverFor(driverId, sessionId)?.rejectQuestion(projectPath, sessionId, requestId);
    const { questions: cards } = this.host.units;
    // Registered before the first await, so that the later steps have a card to settle. The
    // default timeout is provisional: raiseCard replaces it with the one from the setting.
    const card = cards.registerPendingQuestion(
      driverId,
      projectId,
      threadId,
      projectPath,
      requestOf(event),
      DEFAULT_QUESTION_TIMEOUT_MS,
    );
    const missing = await this.host.units['brainstorm-review']?.missingForDocument(card.request);
    if (missing) {
      // Every question gets the same text, since the harness expects one list per question: two
      // questions become [[missing], [missing]]. The user sees no card.
      await this.deliverAnswer(
        card,
        'answered',
        questions.map(() => [missing]),
      );
      return;
    }
    if (await this.#decidesForTheUser(card)) {
      // #goOnWithout throws when no driver can be found, so it is called only once there is one.
      // Either way the card is not raised.
      if (this.#driverOf(card)) await this.#goOnWithout(card);
      return;
    }
    // A card that was settled while it was being raised returns false, and then nobody is notified
    // about it.
    if (await this.raiseCard(card)) this.host.state.notifyDelegatedQuestion?.(card);
  }

  /** Puts a registered card before the user; false when it was settled meanwhile. */
  async raiseCard(card: PendingQuestion): Promise<boolean> {
    const { questions: cards } = this.host.units;
    const timeoutMs = await cards.pendingQuestionTimeoutMs();
    // Reading the setting is an await, and the card may have been answered or dismissed meanwhile.
    // Scheduling it then would start a countdown for a settled card.
    if (!cards.isCurrent(card) || card.resolving) return false;
    const { request } = card;
    card.timeoutMs = timeoutMs;
    // The deadline counts from when the question was created, not from when it is shown: created
    // at 1,000,000 with a timeout of 300,000, it expires at 1,300,000. The wait for the turn below
    // uses up part of that time.
    request.expiresAt = request.createdAt + timeoutMs;
    cards.schedulePendingQuestion(card);
    if (!sideChatOf(this.host, request.sessionId)) {
      // The card is already scheduled here, so it can expire or be settled during either wait.
      // That is why isCurrent is checked after each of them, before the thread is marked or the
      // card announced.
      await awaitEndedTurn(this.host, request.sessionId);
      if (!cards.isCurrent(card)) return false;
      await showAsking(this.host, request);
      if (!cards.isCurrent(card)) return false;
    }
    this.#announce(card);
    return true;
  }

  /**
   * Remote threads are served first, because their cards are held elsewhere and would not be found
   * here. Cards with a settle callback of the app come next, and only the rest go to a harness or
   * a new turn.
   */
  async answerQuestion(projectId: string, threadId: string, requestId: string, answers: unknown): Promise<void> {
    touchUserActivity(this.host);
    validateIds(projectId, threadId);
    const remote = await this.#remoteThread(projectId, threadId);
    if (remote) return this.host.state.vantleChat?.answer(remote, requestId, answerLists(answers));
    const card = this.host.units.questions.requirePendingQuestion(projectId, threadId, validateRequestId(requestId));
    // Whatever was typed there must not reach the conversation or a harness.
    if (isSecretCard(card)) throw new Error('A secret is saved with its own form');
    const valid = validateQuestionAnswers(answers, card.request.questions);
    if (card.settleMcpSignIn) {
      // Only the first entry of the first question counts. [[MCP_SIGNED_IN_ANSWER]] gives
      // 'signed_in'; any other text, or an empty list, gives 'declined'.
      const status = valid[0]?.[0] === MCP_SIGNED_IN_ANSWER ? 'signed_in' : 'declined';
      return this.host.units.questions.resolvePendingQuestion(card, 'answered', valid, async () =>
        card.settleMcpSignIn?.({ status }),
      );
    }
    if (card.settleUtilitySuggestion) return this.#settleSuggestion(card, 'answered', valid);
    // Fails before anything is stored or resolved, so the card stays open. A transferred card
    // needs no driver, since its answer becomes a turn of its own.
    if (!card.transferred && !this.#driverOf(card)) throw unavailable(card);
    await this.deliverAnswer(card, 'answered', valid, async () => {
      // Runs as `store` inside deliverAnswer, so the answer is written to the conversation before
      // the harness hears it and may go on. If the harness then fails, #takeBackAnswer removes the
      // message again.
      await this.#persistQuestionAnswer(card, valid);
      await this.host.units['brainstorm-review']?.takeDocumentAnswer(card.request, valid);
    });
  }

  async dismissQuestion(projectId: string, threadId: string, requestId: string): Promise<void> {
    touchUserActivity(this.host);
    validateIds(projectId, threadId);
    const remote = await this.#remoteThread(projectId, threadId);
    if (remote) return this.host.state.vantleChat?.answer(remote, requestId);
    const card = this.host.pendingQuestions.get(validateRequestId(requestId));
    // A dismissal may cross with the settlement of the same card, or name a card of another
    // thread. Both are logged and ignored, so the caller sees no error.
    if (!card || card.resolving || card.request.projectId !== projectId || card.request.threadId !== threadId) {
      this.host.log.dev(`Ignoring dismissal of settled question request: ${requestId}`);
      return;
    }
    const { questions: cards } = this.host.units;
    // Set before settlement starts, so that whatever runs during it can tell a dismissal by the
    // user from the other ways a card closes; giveWay and expire do not set it.
    card.isDropped = true;
    if (card.settleSecret) {
      // Has to be set before resolvePendingQuestion, which runs the callback and the settlement
      // that this flag is meant for.
      card.resumeSecretAfterSettlement = true;
      return cards.resolvePendingQuestion(card, 'dismissed', undefined, async () =>
        card.settleSecret?.({ status: 'dismissed', secrets: [] }),
      );
    }
    if (card.settleMcpSignIn) {
      return cards.resolvePendingQuestion(card, 'dismissed', undefined, async () =>
        card.settleMcpSignIn?.({ status: 'declined' }),
      );
    }
    if (card.settleUtilitySuggestion) return this.#settleSuggestion(card, 'dismissed');
    await this.deliverDismissal(card);
  }

  /**
   * Serves both answer and dismissal. Only the first question's list is passed on; a dismissal has
   * no answers, so utilitySuggestionResolution receives undefined.
   */
  #settleSuggestion(card: PendingQuestion, resolution: QuestionResolution, answers?: string[][]): Promise<void> {
    card.resumeUtilitySuggestionAfterSettlement = true;
    return this.host.units.questions.resolvePendingQuestion(card, resolution, answers, async () =>
      card.settleUtilitySuggestion?.(utilitySuggestionResolution(answers?.[0])),
    );
  }

  /**
   * Lists the cards that free text can stand in for. Cards already being settled are left out, and
   * so are the app's own cards, which carry a settle callback. Transferred cards are included.
   */
  openQuestions(sessionId: string): PendingQuestion[] {
    return [...this.host.pendingQuestions.values()].filter(
      (card) => card.request.sessionId === sessionId && !card.resolving && takesAnyWords(card),
    );
  }

  /** The user has said something in place of an answer. Never rejects: the card waits on when it cannot be closed. */
  async giveWay(card: PendingQuestion): Promise<void> {
    const { units, log } = this.host;
    // The caller may hold a card from an earlier listing, so one that has settled or is being
    // settled since then is left alone.
    if (!units.questions.isCurrent(card) || card.resolving) return;
    try {
      await units['brainstorm-review']?.takeDocumentAnswer(card.request);
      // Goes past #deliver on purpose of its error handling: there, an unanswerable card would end
      // in resumeAfterInactiveQuestion, whereas here the user's words have already reached the
      // agent and closing the card is enough.
      await units.questions.resolvePendingQuestion(card, 'dismissed', undefined, () => this.#reject(card));
    } catch (error) {
      // Nobody waits for it any more, and the agent has the user's words already.
      if (isUnanswerable(error)) units.questions.finalizePendingQuestion(card.request.requestId, 'dismissed');
      else log.error('A question could not give way to what the user said:', error);
    }
  }

  /** Nobody has answered in time. */
  async expire(card: PendingQuestion): Promise<void> {
    const { requestId, questions, projectId, threadId } = card.request;
    // Undefined for a question about a document, which is reported as 'expired' and later
    // dismissed. Other questions are reported as 'auto-answered'.
    const answers = unattendedAnswers(card);
    await reportAutoAnswer(this.host, {
      id: requestId,
      kind: 'question',
      outcome: answers ? 'auto-answered' : 'expired',
      projectId,
      threadId,
      entries: autoAnswerEntries(questions, answers),
      at: Date.now(),
    });
    // The user may have answered while the report was being written. Their answer wins, and the
    // automatic one is not delivered.
    if (!this.host.units.questions.isCurrent(card) || card.resolving) return;
    await this.#goOnWithout(card);
  }

  /** What was begun on a card that closes without an answer joins what stands in the composer. Never rejects. */
  async keepBegun(card: PendingQuestion): Promise<void> {
    const { request } = card;
    const { projectId, threadId, sessionId, questions, answers } = request;
    // Built from the drafts that updateQuestion saved in request.answers. An empty text means
    // there is nothing to keep, and the composer is not touched.
    const text = begunInWords(questions, answers);
    // A side chat leaves no trace in its thread.
    if (!text || !takesAnyWords(card) || sideChatOf(this.host, sessionId)) return;
    // As the words of another window do.
    await this.host.threadManager
      .setDraftState(projectId, threadId, true, JSON.stringify({ text, files: [] }), { known: '' })
      .catch((error: unknown) => this.host.log.error('What was begun on a card is lost:', { threadId }, error));
  }

  /** The agent goes on without the user. */
  async #goOnWithout(card: PendingQuestion): Promise<void> {
    const answers = unattendedAnswers(card);
    // Both branches carry 'timed_out', so the settlement is recorded as nobody's decision even
    // where the harness simply receives a refusal.
    await (answers ? this.deliverAnswer(card, 'timed_out', answers) : this.deliverDismissal(card, 'timed_out'));
  }

  /** To the harness that asked, or as a new turn. */
  async deliverDismissal(
    card: PendingQuestion,
    resolution: Exclude<QuestionResolution, 'answered'> = 'dismissed',
  ): Promise<void> {
    await this.host.units['brainstorm-review']?.takeDocumentAnswer(card.request);
    // Checked before #requireDriver, because a transferred card may have no driver here and would
    // otherwise throw instead of being resumed.
    if (card.transferred) return this.host.units.questions.resumeAfterInactiveQuestion(card, resolution);
    await this.#deliver(card, this.#requireDriver(card), resolution, undefined, () => this.#reject(card));
  }

  /** The agents hear that nobody answers. Their cards stay. */
  refuseAll(sessionId: string): void {
    for (const card of this.openQuestions(sessionId)) {
      // Not awaited, so one slow or failing harness does not hold up the rest. #reject is async,
      // so even a missing driver arrives as a rejection and is caught here. The cards are not
      // resolved.
      this.#reject(card).catch((error: unknown) =>
        this.host.log.dev('An agent that failed takes no answer any more:', error),
      );
    }
  }

  /** Nobody here waits for the answer to a card that came from another instance. */
  async #reject(card: PendingQuestion): Promise<void> {
    if (card.transferred) return;
    // The harness is addressed with harnessRequestId. request.requestId is the key under which the
    // card is found in host.pendingQuestions, so the two must not be swapped.
    await this.#requireDriver(card).rejectQuestion(card.projectPath, card.request.sessionId, card.harnessRequestId);
  }

  /**
   * To the harness that asked, or as a new turn when nothing holds the question any more. `store` runs before that, and only for
   * the first of several answers.
   */
  async deliverAnswer(
    card: PendingQuestion,
    resolution: QuestionResolution,
    answers: string[][],
    store = async (): Promise<void> => {},
  ): Promise<void> {
    if (card.transferred)
      return this.host.units.questions.resumeAfterInactiveQuestion(card, resolution, answers, store);
    // Looked up before resolution begins, so a missing driver throws while `store` has not yet
    // written anything.
    const driver = this.#requireDriver(card);
    const { sessionId, questions } = card.request;
    // On a timeout the harness gets the wording of heardForNobody, while the card and the message
    // in the thread keep the plain answers.
    const heard = resolution === 'timed_out' ? heardForNobody(questions, answers) : answers;
    await this.#deliver(card, driver, resolution, answers, async () => {
      await store();
      try {
        await driver.replyToQuestion(card.projectPath, sessionId, card.harnessRequestId, heard);
      } catch (error) {
        // An ordinary failure leaves the question open, so the stored answer is removed. An
        // unanswerable one keeps it, because #deliver catches the error and still counts the
        // decision. The error is thrown on in both cases, or the card would be resolved as if the
        // harness had heard.
        if (!isUnanswerable(error)) await this.#takeBackAnswer(card);
        throw error;
      }
      // Shown only after the harness has accepted the reply, so there is nothing to take back when
      // the delivery fails.
      if (resolution === 'timed_out') await this.#showUnattended(card, answers);
    });
  }

  /** Never rejects: the agent has its answer. */
  async #showUnattended({ request }: PendingQuestion, answers: string[][]): Promise<void> {
    const { projectId, threadId, sessionId } = request;
    if (sideChatOf(this.host, sessionId)) return;
    await this.host.threadManager
      .upsertMessages(projectId, threadId, [unattendedAnswerMessage(request, answers)], sessionId)
      .catch((error: unknown) => this.host.log.error("An answer given in the user's place could not be shown:", error));
  }

  /**
   * Resolves the card through `deliver` and handles the case that the harness no longer takes the
   * reply. Other errors reach the caller, who can then try again.
   */
  async #deliver(
    card: PendingQuestion,
    driver: AgentDriver,
    resolution: QuestionResolution,
    answers: string[][] | undefined,
    deliver: () => Promise<void>,
  ): Promise<void> {
    try {
      await this.host.units.questions.resolvePendingQuestion(card, resolution, answers, deliver);
    } catch (error) {
      if (!(await this.#reconcileUnanswerableQuestion(card, resolution, answers, error, driver))) throw error;
    }
  }

  /** A card that its harness cannot accept is merely old; the decision still counts. */
  async #reconcileUnanswerableQuestion(
    card: PendingQuestion,
    resolution: QuestionResolution,
    answers: string[][] | undefined,
    error: unknown,
    driver: AgentDriver,
  ): Promise<boolean> {
    const { questions: cards } = this.host.units;
    if (!isUnanswerable(error)) return false;
    // When only the request is gone but the turn still runs, the card is just closed, since a
    // further turn would compete with the live one. An InactiveQuestionTurnError, or a driver
    // without an active turn, leads to a new turn that carries the decision. No `store` is passed
    // there: it has already run in the failed delivery.
    if (error instanceof QuestionRequestGoneError && this.questionAnswerCanReachLiveTurn(card, driver))
      cards.finalizePendingQuestion(card.request.requestId, resolution, answers);
    else await cards.resumeAfterInactiveQuestion(card, resolution, answers);
    return true;
  }

  /** A draft; nothing when the card has settled. */
  async updateQuestion(
    projectId: string,
    threadId: string,
    requestId: string,
    questionIndex: unknown,
    answers: unknown,
    nextQuestionIndex?: unknown,
  ): Promise<PendingQuestionRequest | undefined> {
    const card = this.#draftCard(projectId, threadId, requestId);
    if (!card) return undefined;
    const { request } = card;
    // The input is checked even when the card is already being settled, so malformed input throws
    // in either case; only the writing is skipped.
    const index = validateQuestionIndex(questionIndex, request);
    const next = nextIndex(nextQuestionIndex, request);
    if (!Array.isArray(answers)) throw new TypeError('Question answers must be an array');
    const label = `Question answer ${index + 1}`;
    // Empty strings are refused, but an empty list is allowed and clears the draft of this
    // question. Without `multiple`, ['a', 'b'] throws below.
    const valid = answers.map((answer: unknown) => validateBoundedString(answer, label, 1, MAX_ANSWER_LENGTH));
    if (valid.length > 1 && !request.questions[index]?.multiple)
      throw new TypeError(`${label} allows exactly one selection`);
    // A secret card takes its drafts through updateSecretDraft alone. Here it is left unchanged,
    // and the caller just gets its current state back.
    if (!card.resolving && !isSecretCard(card)) {
      request.answers[index] = valid;
      if (takesAnyWords(card) && !sideChatOf(this.host, request.sessionId))
        void this.host.units.questions.begun.note(card);
      this.#moveOn(card, index, next);
    }
    // A copy, so that the caller cannot change the live request that the card's settlement reads.
    return structuredClone(request);
  }

  /** What was typed into a secret card. It never leaves the app's memory and its own pages. */
  async updateSecretDraft(
    projectId: string,
    threadId: string,
    requestId: string,
    questionIndex: unknown,
    value: unknown,
    nextQuestionIndex?: unknown,
  ): Promise<PendingQuestionRequest | undefined> {
    const card = this.#draftCard(projectId, threadId, requestId);
    if (!card) return undefined;
    const { request } = card;
    const index = validateQuestionIndex(questionIndex, request);
    // Without a next index the active question becomes the one just edited. updateQuestion
    // differs: there the active question stays as it was.
    const next = nextIndex(nextQuestionIndex, request) ?? index;
    if (!isSecretCard(card)) throw new TypeError('This request is not a secret request');
    const draft = validateSecretDraft(value, index + 1);
    if (card.resolving) return structuredClone(request);
    // Rebuilt to one entry per question, so that positions match even before the others have a
    // draft. With three questions and a first draft at index 1, the result is [{}, draft, {}].
    request.secretDrafts = request.questions.map((_question, at) =>
      at === index ? draft : (request.secretDrafts?.[at] ?? {}),
    );
    this.#moveOn(card, index, next);
    return structuredClone(request);
  }

  /** The card a page saves a draft for. Saves race with its settlement, which is no failure. */
  #draftCard(projectId: string, threadId: string, requestId: string): PendingQuestion | undefined {
    touchUserActivity(this.host);
    validateIds(projectId, threadId);
    const card = this.host.units.questions.pendingQuestionForThread(projectId, threadId, validateRequestId(requestId));
    if (!card) this.host.log.dev(`Ignoring progress update for settled question request: ${requestId}`);
    return card;
  }

  /** The countdown holds while somebody works on the card, and begins anew once they have left. */
  #moveOn(card: PendingQuestion, index: number, next: number | undefined): void {
    const { request } = card;
    // Each index is entered once, however many drafts are saved for it.
    if (!request.interactedQuestionIndexes.includes(index)) request.interactedQuestionIndexes.push(index);
    if (next !== undefined) request.activeQuestionIndex = next;
    // The old deadline has to go before the card is scheduled again, or the countdown shown and
    // the one in force would both still rest on it.
    delete request.expiresAt;
    this.host.units.questions.schedulePendingQuestion(card);
  }

  /** Oldest first, with those only the harness knows of. */
  async listQuestions(projectId: string, threadId: string): Promise<PendingQuestionRequest[]> {
    validateIds(projectId, threadId);
    const { vantleChat, temporaryChats } = this.host.state;
    // A temporary chat has no stored thread to wait for or to read, so its cards are listed
    // straight from memory.
    if (temporaryChats.has(threadId)) return this.#cardsOf(projectId, threadId);
    await this.host.threadCreation.awaitReady(threadId);
    const thread = await this.host.threadManager.getThread(projectId, threadId);
    if (thread && vantleChat?.remote(thread)) return vantleChat.questions(thread);
    if (!thread?.sessionId) return [];
    // Those that are known can be answered, whatever keeps its harness from being asked, such as a folder that is gone.
    await this.#registerHeldQuestions(thread, thread.sessionId).catch((error: unknown) =>
      this.host.log.error('What a harness still asks could not be read:', { threadId }, error),
    );
    // The conversation that started the thread shows its cards, for as long as it is shown itself.
    const read = (place: ThreadPlace) => this.host.threadManager.getVisibleThread(place.projectId, place.threadId);
    // This comes after the held questions were registered, so the cards exist and can be shown in
    // the conversation above even though this thread lists none.
    if (thread.dispatchOrigin?.initiatorThreadId && (await conversationAbove({ projectId, threadId }, read))) return [];
    return this.#cardsOf(projectId, threadId);
  }

  /** Of a thread or a side chat, whose cards are its own. */
  #cardsOf(projectId: string, threadId: string): PendingQuestionRequest[] {
    // For a card of a side chat the chat's own ID is compared in place of request.threadId. The
    // thread it stands beside therefore does not list that card.
    return [...this.host.pendingQuestions.values()]
      .map(({ request }) => request)
      .filter(
        (request) =>
          request.projectId === projectId &&
          (sideChatOf(this.host, request.sessionId)?.id ?? request.threadId) === threadId,
      )
      .sort((left, right) => left.createdAt - right.createdAt)
      .map((request) => structuredClone(request));
  }

  async #registerHeldQuestions(thread: Thread, sessionId: string): Promise<void> {
    const { units, state, log } = this.host;
    // A harness may still hold what its stopped turn had asked.
    if (isStopped(this.host, sessionId)) return;
    const { driver, driverId, projectPath } = await this.#runtimeOf(thread, sessionId);
    const [held, timeoutMs] = await Promise.all([
      driver.listPendingQuestions(projectPath),
      units.questions.pendingQuestionTimeoutMs(),
    ]);
    // The driver lists by project path, which several sessions may share, so the questions of
    // other sessions are filtered out.
    for (const request of held.filter((question) => question.sessionId === sessionId)) {
      const card = units.questions.registerPendingQuestion(
        driverId,
        thread.projectId,
        thread.id,
        projectPath,
        request,
        timeoutMs,
      );
      // Passing the thread along saves reading it again for each card. A failed automatic answer
      // is logged per card, so the remaining questions are still registered.
      if (!card.resolving && (await this.#decidesForTheUser(card, thread))) {
        await this.#goOnWithout(card).catch((error: unknown) =>
          log.error('Provider question auto-answer failed:', error),
        );
      }
      state.notifyDelegatedQuestion?.(card);
    }
  }

  /**
   * Brings back the cards of a thread that another instance handed over. No harness here waits for them: their answers become
   * turns of their own. True when a card now waits here.
   */
  async adoptTransferredQuestions(
    thread: Thread,
    handed: readonly PendingQuestionRequest[] = [],
    note?: string,
  ): Promise<boolean> {
    const { projectId, id: threadId, sessionId, settings } = thread;
    // Cards whose project, thread or session does not match are ignored. Unless at least one
    // remains, the method returns false before it has changed any state.
    const own = handed.filter(
      (request) => request.projectId === projectId && request.threadId === threadId && request.sessionId === sessionId,
    );
    if (!sessionId || !settings || own.length === 0) return false;
    const { questions: cards } = this.host.units;
    const { driverId, projectPath } = await this.#runtimeOf(thread, sessionId);
    const timeoutMs = await cards.pendingQuestionTimeoutMs();
    await keepForCards(this.host, thread);
    // The next turn begins with the answer.
    const asking = { read: false, waitsFor: undefined };
    await this.host.threadManager.setStatus(projectId, threadId, 'awaiting_approval', asking);
    for (const request of own) {
      const card = cards.registerPendingQuestion(
        driverId,
        projectId,
        threadId,
        projectPath,
        requestOf(request),
        timeoutMs,
      );
      // Must be set before the card is scheduled or announced: deliverAnswer, deliverDismissal and
      // #reject all branch on `transferred`, and without it they would look for a harness that
      // never asked.
      Object.assign(card, {
        transferred: true,
        timeoutMs,
        ...(note !== undefined && { transferNote: note }),
      });
      const {
        createdAt,
        activeQuestionIndex,
        answers,
        interactedQuestionIndexes,
        expiresAt = 0,
      } = structuredClone(request);
      // Puts back the progress that requestOf left out. A deadline still ahead is kept, a past or
      // absent one starts anew: at 1,000,000 with a timeout of 300,000, 1,100,000 stays, while
      // 900,000 or none becomes 1,300,000.
      Object.assign(card.request, {
        createdAt,
        activeQuestionIndex,
        answers,
        interactedQuestionIndexes,
        expiresAt: expiresAt > Date.now() ? expiresAt : Date.now() + timeoutMs,
      });
      cards.schedulePendingQuestion(card);
      this.#announce(card);
      this.host.state.notifyDelegatedQuestion?.(card);
    }
    return true;
  }

  /** A driver that cannot tell is taken to hold the turn. */
  questionAnswerCanReachLiveTurn(card: PendingQuestion, driver: AgentDriver): boolean {
    return driver.hasActiveTurn?.(card.request.sessionId) ?? true;
  }

  #announce({ request: { sessionId, requestId, questions, tool } }: PendingQuestion): void {
    this.host.broadcast({ type: 'question.asked', sessionId, requestId, questions, ...(tool && { tool }) });
  }

  /** A side chat writes nothing into the thread it stands beside. */
  async #persistQuestionAnswer({ request }: PendingQuestion, answers: string[][]): Promise<void> {
    const message = questionAnswerMessage(request, answers);
    const sideChat = sideChatOf(this.host, request.sessionId);
    if (sideChat) {
      return this.host.units['temporary-chats'].recordTemporaryDisplayMessage(
        sideChat.id,
        request.sessionId,
        message.id,
        answeredText(request.questions, answers),
        [],
        [],
      );
    }
    await this.host.threadManager.upsertMessages(request.projectId, request.threadId, [message], request.sessionId);
  }

  /** The agent has not heard it, and the user may yet decide otherwise. Never rejects. */
  async #takeBackAnswer({ request }: PendingQuestion): Promise<void> {
    const { projectId, threadId } = request;
    // The message is rebuilt with no answers just to obtain its ID. This relies on
    // questionAnswerMessage deriving the ID from the request and not from the answers.
    await this.host.threadManager
      .deleteMessages(projectId, threadId, [questionAnswerMessage(request, []).id])
      .catch((error: unknown) => this.host.log.error('An answer that nobody heard stays shown:', { threadId }, error));
  }

  async #decidesForTheUser(card: PendingQuestion, known?: Thread): Promise<boolean> {
    const { achievementOwnsDecisions } = this.host.state;
    // Secrets and document questions are left to the user whatever the hook would say. Without the
    // hook, or when the thread cannot be found below, nothing is decided either.
    if (!achievementOwnsDecisions || isSecretCard(card) || asksForDocument(card.request)) return false;
    const thread = known ?? (await this.host.threadManager.getThread(card.request.projectId, card.request.threadId));
    return thread ? achievementOwnsDecisions(thread) : false;
  }

  async #runtimeOf(
    thread: Thread,
    sessionId: string,
  ): Promise<{ driver: AgentDriver; driverId: string; projectPath: string }> {
    const { harnessId, accountId } = sessionRuntime(this.host, thread, sessionId);
    return {
      driverId: harnessId,
      ...(await this.host.units.turns.resolve(thread.projectId, harnessId, thread.id, accountId)),
    };
  }

  async #remoteThread(projectId: string, threadId: string): Promise<Thread | undefined> {
    const { vantleChat } = this.host.state;
    // When vantleChat is absent the thread is not read at all, and the caller goes on with the
    // local card.
    const thread = vantleChat && (await this.host.threadManager.getThread(projectId, threadId));
    return thread && vantleChat.remote(thread) ? thread : undefined;
  }

  #driverOf({ driverId, request }: PendingQuestion): AgentDriver | undefined {
    return this.#driverFor(driverId, request.sessionId);
  }

  #driverFor(driverId: string, sessionId: string): AgentDriver | undefined {
    const { sessionRegistry, units } = this.host;
    // The driver the turns unit holds for this session comes first. Otherwise one is sought by
    // harness and by the account registered for the session, which may be undefined.
    return (
      units.turns.sessionDriver(sessionId) ??
      driverForRuntime(this.host, driverId, sessionRegistry.get(sessionId)?.accountId)
    );
  }

  #requireDriver(card: PendingQuestion): AgentDriver {
    const driver = this.#driverOf(card);
    if (!driver) throw unavailable(card);
    return driver;
  }
}

/**
 * Tells a question that can no longer be answered from a delivery that merely failed. The first
 * still counts as decided, the second leaves the card open.
 */
function isUnanswerable(error: unknown): boolean {
  return error instanceof QuestionRequestGoneError || error instanceof InactiveQuestionTurnError;
}

/** Nothing where the question is dismissed instead. Nobody agreed to the document that is recommended. */
const unattendedAnswers = ({ request }: PendingQuestion): string[][] | undefined =>
  asksForDocument(request) ? undefined : answersForNobody(request.questions, request.answers);

/** Only the user's own word makes a Brainstorm's document. */
function asksForDocument({ questions }: PendingQuestion['request']): boolean {
  return questions.some(({ prompt }) => isBrainstormDocumentQuestion(prompt));
}

/** Whatever the user says answers it. The app's own questions have their own answers. */
const takesAnyWords = ({ settleSecret, settleMcpSignIn, settleUtilitySuggestion }: PendingQuestion): boolean =>
  !(settleSecret ?? settleMcpSignIn ?? settleUtilitySuggestion);

export function isSecretCard({ request }: PendingQuestion): boolean {
  // One secret question makes the whole card secret, so its ordinary questions cannot be answered
  // or drafted through the plain methods either.
  return request.questions.some(({ secretRequest }) => secretRequest === true);
}

function validateSecretDraft(value: unknown, position: number): SecretDraft {
  if (!isRecord(value)) throw new TypeError('Secret draft must be an object');
  // Only an exact true selects the alternative, and a typed value is then dropped: {
  // alternativeMode: true, value: 'a', alternative: '' } becomes { alternativeMode: true }. Empty
  // texts are left out of the draft.
  if (value['alternativeMode'] !== true) {
    const typed = draftText(value['value'], `Secret value ${position}`);
    return typed === '' ? {} : { value: typed };
  }
  const alternative = draftText(value['alternative'], `Alternative instruction ${position}`);
  return { ...(alternative !== '' && { alternative }), alternativeMode: true };
}

function draftText(value: unknown, label: string): string {
  if (value === undefined || value === null) return '';
  if (typeof value !== 'string' || value.length > MAX_DRAFT_LENGTH || value.includes('\0')) {
    throw new TypeError(`${label} must be a string of at most ${MAX_DRAFT_LENGTH} characters`);
  }
  return value;
}

function validateQuestionIndex(value: unknown, { questions }: PendingQuestionRequest): number {
  return validateBoundedInteger(value, 'Question index', 0, questions.length - 1);
}

/** The machine that holds the card knows how many it takes. */
function answerLists(answers: unknown): string[][] {
  // Checks the shape only, without matching the lists to questions, because no local card is at
  // hand for a remote thread.
  if (!Array.isArray(answers)) throw new TypeError('Question answers must be an array');
  return answers.map((answer) => validateStringList(answer, 'Question answer'));
}

/**
 * Copies these fields and no others, so progress and deadlines of a handed-over request do not
 * slip into registration. An absent tool or metadata leaves no key behind.
 */
function requestOf({ sessionId, requestId, questions, tool, metadata }: QuestionRequest): QuestionRequest {
  return { sessionId, requestId, questions, ...(tool && { tool }), ...(metadata && { metadata }) };
}

function validateIds(projectId: string, threadId: string): void {
  validateEntityId(projectId, 'Project ID');
  validateEntityId(threadId, 'Thread ID');
}

function validateRequestId(requestId: string): string {
  return validateBoundedString(requestId, 'Question request ID', 1, 256);
}

function unavailable({ driverId }: PendingQuestion): Error {
  return new Error(`Harness driver is unavailable: ${driverId}`);
}

function nextIndex(value: unknown, request: PendingQuestionRequest): number | undefined {
  // Absent means that no move was asked for. Index 0 is a real position, so the test is for null
  // and undefined rather than for a falsy value.
  return value === undefined || value === null ? undefined : validateQuestionIndex(value, request);
}
