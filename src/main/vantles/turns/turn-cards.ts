import { setTimeout as sleep } from 'node:timers/promises';
import { errorText } from '../../../lib/error-text.ts';
import type { AgentEvent, QuestionAskedEvent } from '../../../lib/types/agent-event.ts';
import type { AgentMessage } from '../../../lib/types/agent-message.ts';
import type { PendingQuestionRequest } from '../../../lib/types/pending-question.ts';
import type { PermissionRequest } from '../../../lib/types/agent-event.ts';
import type { PermissionDecision, PermissionReply } from '../../../lib/types/permission.ts';
import type { VantleRunAnswer } from '../../../lib/vantles/service-protocol.ts';
import {
  VANTLE_ANSWER_LATE,
  VANTLE_ANSWERED_BEFORE,
  VANTLE_RUN_MISSING,
  VANTLE_RUN_NOT_WORKING,
} from '../../../lib/vantles/service-refusals.ts';
import { Logger } from '../../base/logger.ts';
import { policySummary } from '../../chat/chat-engine/cards/lasting-approvals.ts';
import { questionAnswerMessage } from '../../chat/chat-engine/cards/question-answers.ts';
import { ClaudeInteractions } from '../../drivers/claude-code/claude-interactions.ts';
import type { VantleTurnBinding } from './turn-binding.ts';

/** So long an answer may take to its agent. */
const ANSWER_HOLDS_MS = 10_000;
/** An answer may meet one tunnel after the other. */
const MOST_TRIES = 10;
const ENDED = [VANTLE_RUN_MISSING, VANTLE_RUN_NOT_WORKING];
/** By these an answer is known not to have arrived. */
const REFUSED = [VANTLE_ANSWER_LATE, ...ENDED];

/** Another answer to the same card, of which only the first that arrives counts. */
type EarlierAnswer = 'none' | 'counts' | 'may count';

export interface TurnCardsParts {
  /** Onto the standard input of the harness. */
  write(line: string, answer?: VantleRunAnswer): Promise<void>;
  /** Settles with the next words of the run, or when nobody follows it any more. */
  heard(): Promise<void>;
  /** What the clock of the Vantle shows, at least. */
  timeThere(): number | undefined;
  /** A card that was answered is never raised again, also not by a later start of the app. */
  save(): Promise<void>;
  /** What is known of answers by now, also of those from another window of the app, which follows the turn as well. */
  stored(): Promise<Pick<VantleTurnBinding, 'resolved' | 'unsure'> | undefined>;
  publish(event: AgentEvent): void;
  /** Into the conversation. */
  store(message: AgentMessage): Promise<unknown>;
  /** The conversation shows what the agent was told to do instead. */
  showAlternative(
    request: PermissionRequest,
    alternative: string,
    said: { isUnattended: boolean; saidAt: number },
  ): Promise<void>;
  /** What the thread's permission level says of a request. */
  judge(request: PermissionRequest): Promise<PermissionDecision>;
  /** What the request names is not asked for again in this conversation. */
  allowForGood(request: PermissionRequest): Promise<void>;
  /** A card waits as long as those of agents on this computer. */
  startCountdown(
    place: Pick<VantleTurnBinding, 'projectId' | 'threadId'>,
    request: PermissionRequest,
    isCurrent: () => boolean,
    expire: (timeoutMs: number) => Promise<void>,
  ): Promise<void>;
  vantleName(): Promise<string>;
}

/** What the harness of one run waits for the user to decide. */
export class TurnCards {
  readonly #binding: VantleTurnBinding;
  readonly #parts: TurnCardsParts;
  readonly #claude: ClaudeInteractions;
  readonly #unjudged = new Map<string, PermissionRequest>();
  readonly #permissions = new Map<string, PermissionRequest>();
  readonly #questions = new Map<string, PendingQuestionRequest>();
  /** The answers that are on their way. */
  readonly #settling = new Map<string, { answer: string; arrival: Promise<EarlierAnswer> }>();
  /** What the conversation shows of an answer once that is known to have arrived. */
  readonly #words = new Map<string, () => Promise<void>>();

  constructor(binding: VantleTurnBinding, parts: TurnCardsParts) {
    this.#binding = binding;
    this.#parts = parts;
    const write = (_sessionId: string, line: string, requestId: string): Promise<void> => {
      const now = parts.timeThere();
      return parts.write(line, now === undefined ? undefined : { requestId, holdsUntil: now + ANSWER_HOLDS_MS });
    };
    this.#claude = new ClaudeInteractions({ isActive: () => true, write }, 'Claude Code');
  }

  permissions(): PermissionRequest[] {
    return [...this.#permissions.values()];
  }

  questions(): PendingQuestionRequest[] {
    return [...this.#questions.values()];
  }

  /** Closes what was answered elsewhere, as the Vantle tells nobody. An answer from here closes its card itself. */
  async noteAnswered(): Promise<readonly string[]> {
    const { resolved: answered = [], unsure } = (await this.#parts.stored()) ?? {};
    const { resolved } = this.#binding;
    this.#binding.unsure = { ...unsure, ...this.#binding.unsure };
    for (const id of answered) {
      if (resolved.includes(id) || this.#settling.has(id)) continue;
      resolved.push(id);
      this.#forget(id);
    }
    return answered;
  }

  /** Closes a card whose answer reached the agent though the line was lost before anybody here heard so. */
  noteArrived(answered: readonly string[]): void {
    const { resolved, session } = this.#binding;
    for (const requestId of answered) {
      if (resolved.includes(requestId) || this.#settling.has(requestId)) continue;
      const [isPermission, isQuestion] = [this.#permissions.has(requestId), this.#questions.has(requestId)];
      // Another window tells of its own answer, and which of two different ones arrived shows with the next.
      if ((isPermission || isQuestion) && this.#binding.unsure?.[requestId]?.length !== 1) continue;
      resolved.push(requestId);
      const showWords = this.#words.get(requestId);
      this.#forget(requestId);
      const closed = { sessionId: session.id, requestId };
      if (isPermission) this.#parts.publish({ type: 'permission.replied', ...closed, reply: 'once' });
      if (isQuestion) this.#parts.publish({ type: 'question.resolved', ...closed, resolution: 'answered' });
      showWords?.().catch((error: unknown) => Logger.error('What was said on a card could not be shown:', error));
      if (isPermission || isQuestion) void this.#tellWindows();
    }
  }

  /** They close their cards by what is stored. */
  async #tellWindows(): Promise<void> {
    try {
      await this.noteAnswered();
      await this.#parts.save();
    } catch (error) {
      Logger.error('Other windows may still show a card of a Vantle that is answered:', error);
    }
  }

  get areOpen(): boolean {
    return this.#permissions.size + this.#questions.size > 0;
  }

  hasPermission(requestId: string): boolean {
    return this.#permissions.has(requestId);
  }

  /** What Claude Code's records say of its requests. */
  read(events: readonly AgentEvent[], withdrawnId?: string): AgentEvent[] {
    const { id } = this.#binding.session;
    const withdrawn = withdrawnId === undefined ? [] : this.#claude.withdraw(id, withdrawnId);
    for (const event of withdrawn) if ('requestId' in event) this.#forget(event.requestId);
    return [...this.#claude.record(id, events), ...withdrawn];
  }

  /** Waits for `judgePermissions`, unless it was answered before the app was started again. */
  takePermission(permission: PermissionRequest): void {
    if (!this.#binding.resolved.includes(permission.id)) this.#unjudged.set(permission.id, permission);
  }

  /** Allows what needs no decision of the user, and raises a card for the rest. What fails is tried again at the next call. */
  async judgePermissions(): Promise<void> {
    const { id: sessionId } = this.#binding.session;
    for (const [id, request] of this.#unjudged) {
      const policy = await this.#parts.judge(request).catch((error: unknown) => {
        Logger.error('A request of a harness on a Vantle could not be judged:', error);
        return undefined;
      });
      // The turn may be let go of meanwhile.
      if (!this.#unjudged.has(id)) continue;
      if (policy?.approved) {
        await this.#settle(id, 'once', () => this.#claude.replyPermission(id, 'once', undefined, sessionId));
        continue;
      }
      this.#unjudged.delete(id);
      this.#raisePermission({
        ...request,
        ...(policy && { policy: policySummary(request, policy) }),
      });
    }
  }

  #raisePermission(permission: PermissionRequest): void {
    this.#permissions.set(permission.id, permission);
    const isCurrent = (): boolean => this.#permissions.get(permission.id) === permission;
    const expire = (timeoutMs: number): Promise<void> =>
      permission.policy?.goesOn
        ? this.settlePermission(permission.id, 'once')
        : this.settlePermission(permission.id, 'reject', expiryMessage(timeoutMs), true);
    this.#parts
      .startCountdown(this.#binding, permission, isCurrent, expire)
      .catch((error: unknown) => Logger.error('A card of a Vantle has no deadline:', error));
    this.#parts.publish({ type: 'permission.asked', sessionId: this.#binding.session.id, permission });
  }

  /** False for a question that was answered before the app was started again. */
  raiseQuestion({ type: _type, ...request }: QuestionAskedEvent): boolean {
    if (this.#binding.resolved.includes(request.requestId)) return false;
    const { projectId, threadId } = this.#binding;
    this.#questions.set(request.requestId, {
      ...request,
      projectId,
      threadId,
      createdAt: Date.now(),
      activeQuestionIndex: 0,
      answers: [],
      interactedQuestionIndexes: [],
    });
    return true;
  }

  /** Nothing happens for a request that is settled already. */
  async settlePermission(
    requestId: string,
    reply: PermissionReply,
    message?: string,
    isUnattended = false,
  ): Promise<void> {
    const request = this.#permissions.get(requestId);
    if (!request) return;
    const saidAt = Date.now();
    const answer = reply === 'reject' ? reply : 'once';
    const consequence = reply === 'reject' ? ' What it asked for may have been done.' : '';
    if (this.#settling.has(requestId)) return this.#joinEarlier(requestId, answer, consequence);
    const { id: sessionId } = this.#binding.session;
    if (reply === 'always') await this.#parts.allowForGood(request);
    const showWords = async (): Promise<void> => {
      if (message !== undefined) await this.#parts.showAlternative(request, message, { isUnattended, saidAt });
    };
    this.#words.set(requestId, showWords);
    // The harness may be gone before its answer is confirmed.
    this.#binding.wasRejected = answer === 'reject' && message === undefined;
    const earlier = await this.#settle(requestId, answer, () =>
      this.#deliver(this.#claude.replyPermission(requestId, answer, message, sessionId)),
    );
    this.#parts.publish({ type: 'permission.replied', sessionId, requestId, reply });
    if (earlier === 'counts') {
      this.#binding.wasRejected = false;
      await this.#parts.save();
    }
    await this.#tellOfEarlier(earlier, consequence);
    await showWords();
  }

  /** Within the run, which goes on with the answers, or without them. */
  async settleQuestion(requestId: string, answers: string[][] | undefined): Promise<void> {
    const { id: sessionId } = this.#binding.session;
    const send = (): Promise<unknown> =>
      answers
        ? this.#claude.replyToQuestion(sessionId, requestId, answers)
        : this.#claude.rejectQuestion(sessionId, requestId);
    await this.resolveQuestion(requestId, answers, () => this.#deliver(this.#sendOnceHeard(send)));
  }

  /** What a question is answered with is as good later, so it waits for a Vantle that is out of reach. */
  async #sendOnceHeard(send: () => Promise<unknown>): Promise<void> {
    for (let tries = 1; ; tries += 1) {
      try {
        await send();
        return;
      } catch (error) {
        const reason = errorText(error);
        // The answer to the try before was lost.
        if (reason === VANTLE_ANSWERED_BEFORE && tries > 1) return;
        if (ENDED.includes(reason) || reason === VANTLE_ANSWERED_BEFORE || tries === MOST_TRIES) throw error;
        await this.#parts.heard();
      }
    }
  }

  /** Whoever answered learns that it did not arrive, and not before it no longer can: the next answer may be another one. */
  async #deliver(answer: Promise<unknown>): Promise<void> {
    const lapsesAt = Date.now() + ANSWER_HOLDS_MS;
    const canLapse = this.#parts.timeThere() !== undefined;
    try {
      await answer;
    } catch (error) {
      const reason = errorText(error);
      if (reason === VANTLE_ANSWERED_BEFORE) throw error;
      const name = await this.#parts.vantleName();
      if (REFUSED.includes(reason))
        throw new Error(`The answer did not reach the agent on ${name}. ${reason}`, { cause: error });
      if (canLapse) await sleep(Math.max(0, lapsesAt - Date.now()), undefined, { ref: false });
      throw new Error(`Nobody knows whether the answer reached the agent on ${name}. ${reason}`, { cause: error });
    }
  }

  /** Whoever answers as well, as in a window that was loaded again, learns what becomes of the answer that is on its way. */
  async #joinEarlier(requestId: string, answer: string, consequence?: string): Promise<void> {
    const first = this.#settling.get(requestId);
    const earlier = await first?.arrival;
    await this.#tellOfEarlier(earlier && first?.answer === answer ? earlier : 'counts', consequence);
  }

  async #tellOfEarlier(earlier: EarlierAnswer, consequence = ''): Promise<void> {
    if (earlier === 'none') return;
    const name = await this.#parts.vantleName();
    const told =
      earlier === 'counts'
        ? `An earlier answer had reached the agent on ${name} after all.`
        : `An earlier answer may have reached the agent on ${name} first.`;
    throw new Error(`${told}${consequence}`);
  }

  async resolveQuestion(
    requestId: string,
    answers: string[][] | undefined,
    deliver: () => Promise<void>,
  ): Promise<void> {
    const answer = JSON.stringify(answers ?? null);
    if (this.#settling.has(requestId)) return this.#joinEarlier(requestId, answer);
    const request = this.#questions.get(requestId);
    const said = request && answers && questionAnswerMessage(request, answers);
    const earlier = await this.#settle(requestId, answer, deliver);
    this.#parts.publish({
      type: 'question.resolved',
      sessionId: this.#binding.session.id,
      requestId,
      ...(answers ? { resolution: 'answered', answers } : { resolution: 'dismissed' }),
    });
    await this.#tellOfEarlier(earlier);
    if (said) await this.#parts.store(said);
  }

  /** Nobody waits any longer. */
  close(): void {
    this.#unjudged.clear();
    this.#permissions.clear();
    this.#questions.clear();
  }

  /** A card whose answer did not arrive stays open. */
  async #settle(requestId: string, answer: string, deliver: () => Promise<void>): Promise<EarlierAnswer> {
    const arrival = this.#bring(requestId, answer, deliver);
    this.#settling.set(requestId, { answer, arrival });
    try {
      return await arrival;
    } finally {
      this.#settling.delete(requestId);
    }
  }

  async #bring(requestId: string, answer: string, deliver: () => Promise<void>): Promise<EarlierAnswer> {
    const isElsewhere = (await this.noteAnswered()).includes(requestId);
    const before = this.#binding.unsure?.[requestId] ?? [];
    const isRepeated = before.length === 1 && before[0] === answer;
    const tried = [...new Set([...before, answer])];
    this.#binding.unsure = { ...this.#binding.unsure, [requestId]: tried };
    // The app may end before it knows whether the answer arrived.
    if (!isElsewhere && tried.length > before.length) await this.#parts.save().catch(() => undefined);
    const isFirst =
      !isElsewhere &&
      (await deliver().then(
        () => true,
        (error: unknown) => {
          if (errorText(error) !== VANTLE_ANSWERED_BEFORE) throw error;
          return false;
        },
      ));
    this.#forget(requestId);
    this.#binding.resolved.push(requestId);
    await this.#parts.save();
    if (!isFirst) return isRepeated && !isElsewhere ? 'none' : 'counts';
    // An older service takes every answer, and the agent the first of them.
    return tried.length > 1 && this.#parts.timeThere() === undefined ? 'may count' : 'none';
  }

  #forget(requestId: string): void {
    const { [requestId]: _known, ...unsure } = this.#binding.unsure ?? {};
    this.#binding.unsure = unsure;
    this.#words.delete(requestId);
    this.#unjudged.delete(requestId);
    this.#permissions.delete(requestId);
    this.#questions.delete(requestId);
  }
}

/** A bare rejection would end the turn. */
function expiryMessage(timeoutMs: number): string {
  const minutes = Math.max(1, Math.round(timeoutMs / 60_000));
  return [
    `The permission card for this action was automatically rejected after ${minutes} minute${minutes === 1 ? '' : 's'} without an answer.`,
    'Do not retry that exact action.',
    'Find another way to finish the task without it, and if nothing works, say plainly what is blocked and why.',
  ].join(' ');
}
