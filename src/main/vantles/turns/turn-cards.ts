import { errorText } from '../../../lib/error-text.ts';
import type { AgentEvent, QuestionAskedEvent } from '../../../lib/types/agent-event.ts';
import type { PendingQuestionRequest } from '../../../lib/types/pending-question.ts';
import type { PermissionRequest } from '../../../lib/types/agent-event.ts';
import type { PermissionDecision, PermissionReply } from '../../../lib/types/permission.ts';
import { Logger } from '../../base/logger.ts';
import { policySummary } from '../../chat/chat-engine/cards/lasting-approvals.ts';
import { ClaudeInteractions } from '../../drivers/claude-code/claude-interactions.ts';
import type { VantleTurnBinding } from './turn-binding.ts';

export interface TurnCardsParts {
  /** Onto the standard input of the harness. */
  write(line: string): Promise<void>;
  /** A card that was answered is never raised again, also not by a later start of the app. */
  save(): Promise<void>;
  publish(event: AgentEvent): void;
  /** What the thread's permission level says of a request. */
  judge(request: PermissionRequest): Promise<PermissionDecision>;
  /** What the request names is not asked for again in this conversation. */
  allowForGood(request: PermissionRequest): Promise<void>;
  /** A card waits as long as those of agents on this computer. */
  startCountdown(
    place: Pick<VantleTurnBinding, 'projectId' | 'threadId'>,
    request: PermissionRequest,
    isCurrent: () => boolean,
    expire: (timeoutMs: number) => void,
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
  /** Their answer is on its way. */
  readonly #settling = new Set<string>();

  constructor(binding: VantleTurnBinding, parts: TurnCardsParts) {
    this.#binding = binding;
    this.#parts = parts;
    const process = { isActive: () => true, write: (_sessionId: string, line: string) => parts.write(line) };
    this.#claude = new ClaudeInteractions(process, 'Claude Code');
  }

  permissions(): PermissionRequest[] {
    return [...this.#permissions.values()];
  }

  questions(): PendingQuestionRequest[] {
    return [...this.#questions.values()];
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
        await this.#settle(id, () => this.#claude.replyPermission(id, 'once', undefined, sessionId));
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
    const expire = (timeoutMs: number): void => {
      this.settlePermission(permission.id, 'reject', expiryMessage(timeoutMs)).catch((error: unknown) =>
        Logger.error('An expired card of a Vantle could not be rejected:', error),
      );
    };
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
  async settlePermission(requestId: string, reply: PermissionReply, message?: string): Promise<void> {
    const request = this.#permissions.get(requestId);
    if (!request || this.#settling.has(requestId)) return;
    const { id: sessionId } = this.#binding.session;
    if (reply === 'always') await this.#parts.allowForGood(request);
    const answer = reply === 'reject' ? reply : 'once';
    await this.#settle(requestId, () =>
      this.#deliver(this.#claude.replyPermission(requestId, answer, message, sessionId)),
    );
    this.#parts.publish({ type: 'permission.replied', sessionId, requestId, reply });
  }

  /** Within the run, which goes on with the answers, or without them. */
  async settleQuestion(requestId: string, answers: string[][] | undefined): Promise<void> {
    const { id: sessionId } = this.#binding.session;
    await this.resolveQuestion(requestId, answers, () =>
      this.#deliver(
        answers
          ? this.#claude.replyToQuestion(sessionId, requestId, answers)
          : this.#claude.rejectQuestion(sessionId, requestId),
      ),
    );
  }

  /** Whoever answered learns that it did not arrive. */
  async #deliver(answer: Promise<unknown>): Promise<void> {
    try {
      await answer;
    } catch (error) {
      const name = await this.#parts.vantleName();
      throw new Error(`The answer did not reach the agent on ${name}. ${errorText(error)}`, { cause: error });
    }
  }

  async resolveQuestion(
    requestId: string,
    answers: string[][] | undefined,
    deliver: () => Promise<void>,
  ): Promise<void> {
    if (this.#settling.has(requestId)) return;
    await this.#settle(requestId, deliver);
    this.#parts.publish({
      type: 'question.resolved',
      sessionId: this.#binding.session.id,
      requestId,
      ...(answers ? { resolution: 'answered', answers } : { resolution: 'dismissed' }),
    });
  }

  /** Nobody waits any longer. */
  close(): void {
    this.#unjudged.clear();
    this.#permissions.clear();
    this.#questions.clear();
  }

  /** A card whose answer did not arrive stays open. */
  async #settle(requestId: string, deliver: () => Promise<void>): Promise<void> {
    this.#settling.add(requestId);
    try {
      await deliver();
      this.#forget(requestId);
      this.#binding.resolved.push(requestId);
      await this.#parts.save();
    } finally {
      this.#settling.delete(requestId);
    }
  }

  #forget(requestId: string): void {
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
