/*
 * Carries a teammate's blocking question to the Orvo conversation that started it, and Orvo's
 * answer back to the waiting request. On the way in, a pending question is filtered, its origin is
 * looked up, a line is written into that conversation and an internal prompt wakes Orvo. On the
 * way back, the answer must pass several checks before it reaches the `questions-ask` unit. Two
 * sets of request ids keep repeated notices of one request from waking Orvo again.
 */
import { isOrvoConversation } from '../../../lib/assistants/orvo.ts';
import { errorText } from '../../../lib/error-text.ts';
import type { PendingQuestion } from '../../../lib/types/pending-question.ts';
import { ASSISTANT_SPACE_ID, type Thread, type ThreadAddress } from '../../../lib/types/thread.ts';
import { hasUsedUpTries } from '../../../lib/workspace/thread-tries.ts';
import type { ChatEngine } from '../../chat/chat-engine/chat-engine.ts';
import { needsTheUser, orvoInstruction, questionLine, refusedInstallAnswer } from './teammate-question-texts.ts';
import { teammateAuthor, writeTeammateLine } from './teammate-lines.ts';

export interface TeammateAnswer {
  threadId: string;
  requestId: string;
  /** One list per question. */
  answers: string[][];
  /** For the user. */
  note?: string;
}

export type TeammateAnswerOutcome = { answered: true; threadId: string } | { answered: false; error: string };

const refused = (error: string): TeammateAnswerOutcome => ({ answered: false, error });

type Host = Pick<ChatEngine, 'threadManager' | 'pendingQuestions' | 'sendInternalPrompt' | 'units' | 'log'>;

/** What blocks a teammate is Orvo's to settle, so that the work goes on without the user. */
export class TeammateQuestions {
  readonly #host: Host;
  /** Requests that Orvo knows of. */
  readonly #routed = new Set<string>();
  /**
   * Requests whose routing is still running. `#routed` is filled only after two awaited lookups,
   * so without this set a second notice arriving in between would be routed as well.
   */
  readonly #onTheWay = new Set<string>();

  constructor(host: Host) {
    this.#host = host;
  }

  /** Wakes Orvo once for each request. Never rejects, and the card stays with the user as well. */
  async routeTeammateQuestion({ request, resolving }: PendingQuestion): Promise<void> {
    const { requestId, projectId } = request;
    // Left alone are questions from outside the assistant space, those already being resolved, and
    // those that ask for a credential or a sign-in.
    if (projectId !== ASSISTANT_SPACE_ID || resolving || needsTheUser(request)) return;
    if (this.#routed.has(requestId) || this.#onTheWay.has(requestId)) return;
    this.#onTheWay.add(requestId);
    try {
      await this.#route(request);
    } catch (error) {
      // Forgetting the request lets a later notice of it try again; otherwise one failed write or
      // prompt would block it for good.
      this.#routed.delete(requestId);
      this.#host.log.dev('Teammate question routing skipped', { requestId, error: errorText(error) });
    } finally {
      this.#onTheWay.delete(requestId);
    }
  }

  async #route(request: PendingQuestion['request']): Promise<void> {
    const { threadManager } = this.#host;
    const thread = await threadManager.getThread(request.projectId, request.threadId);
    const initiator = await this.#orvoInitiator(thread);
    // Returning before the request is marked leaves it open to a later notice, when the thread or
    // its initiator may be found.
    if (!thread || !initiator?.settings) return;
    this.#routed.add(request.requestId);
    const author = teammateAuthor(thread);
    if (!author) return;
    const id = `orvo-question-${request.requestId}`;
    // The line comes before the check on tries, so the user can read the question even when Orvo
    // is not woken. Its id is built from the request id, so another attempt addresses the same
    // line.
    await writeTeammateLine(threadManager, { author, thread, id, text: questionLine(thread, request) });
    if (hasUsedUpTries(initiator)) return;
    const text = orvoInstruction(thread, request);
    await this.#host.sendInternalPrompt(initiator.projectId, initiator.id, initiator.settings, text);
  }

  /** The Orvo conversation that set the thread to work. */
  async #orvoInitiator(thread: Thread | undefined): Promise<Thread | undefined> {
    const { initiatorProjectId, initiatorThreadId = '' } = thread?.dispatchOrigin ?? {};
    if (initiatorProjectId !== ASSISTANT_SPACE_ID) return undefined;
    const initiator = await this.#host.threadManager.getThread(ASSISTANT_SPACE_ID, initiatorThreadId);
    return initiator && isOrvoConversation(initiator) ? initiator : undefined;
  }

  /** Only for threads that the calling conversation set to work. Never rejects. */
  async answerTeammateQuestion(
    { threadId, requestId, answers, note }: TeammateAnswer,
    caller: ThreadAddress,
  ): Promise<TeammateAnswerOutcome> {
    const { threadManager, pendingQuestions } = this.#host;
    try {
      const thread = await threadManager.getThread(ASSISTANT_SPACE_ID, threadId);
      if (!thread) return refused('That teammate thread no longer exists');
      // A thread without a dispatch origin yields undefined here, which equals no caller's thread
      // id, so it is refused too.
      if (thread.dispatchOrigin?.initiatorThreadId !== caller.threadId)
        return refused('That thread was not started from this conversation');
      const request = pendingQuestions.get(requestId)?.request;
      if (request && needsTheUser(request))
        return refused('A credential or a sign-in stays with the user, who has the card for it in this conversation');
      // The refusal text goes back to Orvo as the error and tells it how to answer the same
      // request again.
      const refusal = request && refusedInstallAnswer(request.questions, answers);
      if (refusal) return refused(refusal);
      // The answer goes first, so a note is written only once the answer has been accepted without
      // an error.
      await this.#host.units['questions-ask'].answerQuestion(ASSISTANT_SPACE_ID, threadId, requestId, answers);
      // Stays falsy without a note or without a known author, and then no line is written. A
      // failed write is swallowed below because the teammate already has its answer; reporting an
      // error would invite Orvo to answer twice.
      const author = note && teammateAuthor(thread);
      if (author)
        await writeTeammateLine(threadManager, {
          author,
          thread,
          id: `orvo-question-answer-${requestId}`,
          text: note,
        }).catch(() => undefined);
      return { answered: true, threadId };
    } catch (error) {
      return refused(errorText(error));
    }
  }
}
