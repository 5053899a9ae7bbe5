import { QuestionRequestGoneError } from '../../../lib/driver-errors.ts';
import { errorText } from '../../../lib/error-text.ts';
import { cutText, lastText } from '../../../lib/text-bounds.ts';
import type { AgentEvent, PermissionAskedEvent, QuestionAskedEvent } from '../../../lib/types/agent-event.ts';
import type { QuestionRequest } from '../../../lib/types/agent-event.ts';
import type { AgentPart } from '../../../lib/types/agent-message.ts';
import type { TurnSendOptions } from '../../../lib/types/driver.ts';
import { APP_NAME } from '../../../lib/brand.ts';
import { type CliSessionRecord, hashProjectPath } from '../cli-session.ts';
import { PersistentCliDriver, type TurnStart } from '../persistent-cli.ts';

const MAX_PROGRESS_LENGTH = 40_000;
const FIRST_STEPS_GONE = '[Your first steps are left out here.]\n';
const MAX_DETAIL_LENGTH = 2_000;

/** What the user asked for, through all the runs it takes. */
interface Task {
  options: TurnSendOptions;
  /** Where it begins in the transcript. */
  firstMessage: number;
  /** What the user has said on its cards. */
  results: string[];
  /** The request for which the last run was stopped. */
  card?: PermissionAskedEvent | QuestionAskedEvent;
  /** Why its next run starts. */
  restart?: 'card' | 'steer';
}

/**
 * A harness that remembers nothing and takes no input while it runs. A run that asks something is stopped; the answer, like
 * a steer, starts another that is told the task and how far it has come.
 */
export abstract class StatelessCliDriver extends PersistentCliDriver {
  /** What prompts call the harness and its tool for questions. */
  protected abstract readonly words: { harness: string; questionTool: string };
  readonly #tasks = new Map<string, Task>();

  protected override async startTurn(projectPath: string, options: TurnSendOptions, start: TurnStart): Promise<void> {
    const { sessionId } = options;
    const { messages } = await this.requireSession(projectPath, sessionId);
    const task = this.#tasks.get(sessionId);
    this.#withdrawCard(sessionId);
    if (task?.restart === 'steer') task.options = options;
    if (!task?.restart) this.#tasks.set(sessionId, { options, firstMessage: messages.length, results: [] });
    await super.startTurn(projectPath, options, start);
  }

  /** Nobody typed the prompt of a continuation. */
  protected override appendUserMessage(session: CliSessionRecord, options: TurnSendOptions): void {
    if (this.#tasks.get(session.id)?.restart !== 'card') super.appendUserMessage(session, options);
  }

  protected override async steer(projectPath: string, options: TurnSendOptions): Promise<void> {
    const task = this.#tasks.get(options.sessionId);
    if (!task) throw new Error(`No active ${this.name} turn is available to steer for session ${options.sessionId}`);
    task.restart = 'steer';
    try {
      await super.steer(projectPath, options);
    } finally {
      delete task.restart;
    }
  }

  override async abort(projectPath: string, sessionId: string): Promise<void> {
    this.#withdrawCard(sessionId);
    const task = this.#tasks.get(sessionId);
    this.#tasks.delete(sessionId);
    const isBetweenRuns = task !== undefined && !(await super.isSessionBusy(projectPath, sessionId));
    await super.abort(projectPath, sessionId);
    if (isBetweenRuns) this.emit({ type: 'session.idle', sessionId });
  }

  override async isSessionBusy(projectPath: string, sessionId: string): Promise<boolean> {
    return this.#tasks.has(sessionId) || super.isSessionBusy(projectPath, sessionId);
  }

  override async listPendingQuestions(projectPath: string): Promise<QuestionRequest[]> {
    const projectPathHash = hashProjectPath(projectPath);
    return [...this.#tasks].flatMap(([sessionId, { card }]) =>
      card?.type === 'question.asked' && this.sessionCache.get(sessionId)?.projectPathHash === projectPathHash
        ? [card]
        : [],
    );
  }

  override replyToQuestion(
    projectPath: string,
    sessionId: string,
    requestId: string,
    answers: string[][],
  ): Promise<void> {
    const { harness, questionTool } = this.words;
    return this.#closeQuestion(
      projectPath,
      sessionId,
      requestId,
      [
        `The user answered ${harness}'s earlier ${questionTool} prompt through ${APP_NAME}:`,
        ...answers.map((chosen, index) => `${index + 1}. ${chosen.join(', ')}`),
        'Continue from these answers without asking the same question again.',
      ].join('\n'),
    );
  }

  override rejectQuestion(projectPath: string, sessionId: string, requestId: string): Promise<void> {
    const { harness, questionTool } = this.words;
    return this.#closeQuestion(
      projectPath,
      sessionId,
      requestId,
      `The user dismissed ${harness}'s earlier ${questionTool} prompt. Continue without that answer, or explain why the task cannot continue.`,
    );
  }

  override dispose(): void {
    this.#tasks.clear();
    super.dispose();
  }

  /** The records of these harnesses raise their requests themselves. The first of a run stops it and is the only one. */
  protected override normalizeInteractionEvents(sessionId: string, events: readonly AgentEvent[]): AgentEvent[] {
    return events.filter((event) => {
      if (event.type !== 'permission.asked' && event.type !== 'question.asked') return true;
      const task = this.#tasks.get(sessionId);
      // Nobody sees the cards of a disposable session.
      if (!task || task.card || this.isTitleSession(sessionId)) return false;
      task.card = event;
      return true;
    });
  }

  protected override emit(event: AgentEvent): void {
    if (event.type === 'session.idle') this.#tasks.delete(event.sessionId);
    super.emit(event);
  }

  /** Whether the end of the session's run leaves its turn open. */
  protected awaitsContinuation(sessionId: string): boolean {
    const task = this.#tasks.get(sessionId);
    return task?.card !== undefined || task?.restart === 'card';
  }

  /** Closes the session's card, if it is this one, so that of two answers only the first counts. */
  protected takeCard(sessionId: string, requestId: string): Task['card'] {
    const task = this.#tasks.get(sessionId);
    const card = task?.card;
    if (!card || (card.type === 'question.asked' ? card.requestId : card.permission.id) !== requestId) return undefined;
    delete task.card;
    return card;
  }

  protected async continueInteraction(projectPath: string, sessionId: string, result: string): Promise<void> {
    const task = this.#tasks.get(sessionId);
    if (!task) throw new Error(`${this.words.harness} interaction session is unavailable: ${sessionId}`);
    const { userMessageId: _, ...options } = task.options;
    const text = [
      `Continue this ${APP_NAME}-managed task without relying on ${this.words.harness} session memory.`,
      `Active task context:\n${options.text}`,
      `New interaction result:\n${result}`,
    ].join('\n\n');
    task.restart = 'card';
    try {
      await this.settleActiveProcess(sessionId);
      // The user may have stopped the turn meanwhile.
      if (this.#tasks.get(sessionId) === task) await this.sendPrompt(projectPath, { ...options, text });
      task.results.push(result);
    } catch (error) {
      // No run is left whose end would end the turn.
      this.emit({ type: 'session.error', sessionId, error: errorText(error) });
      this.emit({ type: 'session.idle', sessionId });
      throw error;
    } finally {
      delete task.restart;
    }
  }

  /** What the earlier runs of the session's task did; without it the next would begin all over. */
  protected progressOf(session: CliSessionRecord): string | undefined {
    const task = this.#tasks.get(session.id);
    const answers = session.messages.slice(task?.firstMessage ?? Infinity).filter(({ role }) => role === 'assistant');
    const steps = answers.flatMap(({ parts }) => parts.flatMap(stepOf));
    if (!task || steps.length === 0) return undefined;
    return [
      `Your work on this task so far:\n${lastText(steps.join('\n'), MAX_PROGRESS_LENGTH, FIRST_STEPS_GONE)}`,
      ...task.results.map((result) => `Earlier interaction result, already dealt with:\n${result}`),
    ].join('\n\n');
  }

  async #closeQuestion(projectPath: string, sessionId: string, requestId: string, result: string): Promise<void> {
    if (!this.takeCard(sessionId, requestId)) throw new QuestionRequestGoneError(sessionId, requestId, this.name);
    await this.continueInteraction(projectPath, sessionId, result);
  }

  #withdrawCard(sessionId: string): void {
    const task = this.#tasks.get(sessionId);
    const card = task?.card;
    if (!card) return;
    delete task.card;
    this.emit(
      card.type === 'question.asked'
        ? { type: 'question.resolved', sessionId, requestId: card.requestId, resolution: 'dismissed' }
        : { type: 'permission.replied', sessionId, requestId: card.permission.id, reply: 'reject' },
    );
  }
}

function stepOf(part: AgentPart): string[] {
  if (part.type === 'text') return part.text.trim() ? [`You said: ${part.text}`] : [];
  if (part.type !== 'tool') return [];
  const { input, status, output, error } = part.state;
  const brief = (text: string) => cutText(text, MAX_DETAIL_LENGTH, '…');
  const outcome = error ?? output;
  return [`You called ${part.tool} ${brief(JSON.stringify(input))} (${status})${outcome ? `: ${brief(outcome)}` : ''}`];
}
