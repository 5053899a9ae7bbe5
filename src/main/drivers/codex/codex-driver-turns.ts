import { setTimeout as pause } from 'node:timers/promises';
import { textOfParts } from '../../../lib/conversation/text-of-parts.ts';
import type { UnknownRecord } from '../../../lib/validation.ts';
import { recordOf, textOf } from '../../../lib/wire-readers.ts';
import { cutOffNote } from '../prompt-text.ts';
import { normalizeAppServerItem } from './codex-prompts.ts';
import { parseItem } from './codex-stream-fold.ts';
import { type ActiveAppServerTurn, type AppServerHost, isOver } from './codex-app-server.ts';
import type { CodexBaseHost } from './codex-base-host.ts';
import type { CodexDriver } from './codex-driver.ts';
import { type CodexInputItem, textInput } from './codex-driver-driver.ts';
import { messageOf } from './codex-driver-runtime.ts';
import { removeSandboxFolders } from './codex-sandbox-folders.ts';
import { openPartEvents, turnMessages } from './codex-turn-messages.ts';

/** A message that joins a turn of before has no beginning of its own. */
const TURN_BEGIN_TIMEOUT_MS = 5_000;
const INTERRUPT_TIMEOUT_MS = 10_000;
const TURN_IS_OVER = /no active turn to steer/i;

/** Which turns run on app servers, and how words join them and they are stopped. */
export class CodexDriverTurns {
  readonly #driver: CodexDriver;
  readonly #base: CodexBaseHost;

  constructor(driver: CodexDriver, base: CodexBaseHost) {
    this.#driver = driver;
    this.#base = base;
  }

  hasActiveTurn(sessionId: string): boolean {
    const active = this.#driver.activeTurns.get(sessionId);
    return active !== undefined && !isOver(active);
  }

  /** Codex begins its next request at once, and of the answer that this cuts off it keeps nothing. */
  async steer(active: ActiveAppServerTurn, input: CodexInputItem[], userMessageId?: string): Promise<void> {
    const words = {
      threadId: active.nativeThreadId,
      ...(userMessageId !== undefined && { clientUserMessageId: userMessageId }),
    };
    if (active.isAddressed) await active.begun.promise;
    if (active.completionReceived) return this.#goOn(active, { ...words, input });
    const last = turnMessages(active).at(-1);
    const isCutOff = last?.role === 'assistant' && last.completedAt === undefined;
    const note = isCutOff && cutOffNote(textOfParts(last.parts));
    try {
      await this.#driver.units.runtime.appServerRequest(active.host, 'turn/steer', {
        ...words,
        input: note ? [textInput(note), ...input] : input,
        expectedTurnId: active.turnId,
      });
    } catch (error) {
      // Codex refuses words a moment before it tells of the end, and until then the turn would seem to run.
      if (error instanceof Error && TURN_IS_OVER.test(error.message)) await active.ended.promise;
      if (!active.completionReceived || isOver(active)) throw error;
      await this.#goOn(active, { ...words, input });
    }
  }

  /** Codex has answered, but agents still work for the turn: the words begin another answer in it. */
  async #goOn(active: ActiveAppServerTurn, words: UnknownRecord): Promise<void> {
    active.isAddressed = true;
    active.begun = Promise.withResolvers();
    try {
      await this.begin(active, words);
    } finally {
      active.isAddressed = false;
      active.begun.resolve();
      this.#driver.units.runtime.endIfOver(active);
    }
  }

  /** Resolves once Codex works on its answer: only then can that be steered and stopped. */
  async begin(active: ActiveAppServerTurn, request: UnknownRecord): Promise<void> {
    const answer = await this.#driver.units.runtime.appServerRequest(active.host, 'turn/start', request);
    await Promise.race([active.begun.promise, pause(TURN_BEGIN_TIMEOUT_MS, undefined, { ref: false })]);
    active.turnId ??= textOf(recordOf(answer, 'turn') ?? {}, 'id');
  }

  async abort(projectPath: string, sessionId: string): Promise<void> {
    const { nativeSessionId } = await this.#base.requireSession(projectPath, sessionId);
    const active = this.#driver.activeTurns.get(sessionId);
    const { runtime, sessions } = this.#driver.units;
    if (active?.isAddressed) await active.begun.promise;
    if (active?.turnId === undefined) return sessions.stopCompaction(sessionId, nativeSessionId);
    if (isOver(active)) return;
    active.interrupted = true;
    try {
      // Otherwise only agents that it started are still at work.
      if (!active.completionReceived)
        await runtime.appServerRequest(
          active.host,
          'turn/interrupt',
          { threadId: active.nativeThreadId, turnId: active.turnId },
          INTERRUPT_TIMEOUT_MS,
        );
    } catch (error) {
      // It may have ended by itself meanwhile, or with its server.
      if (isOver(active)) return active.settled;
      if (!active.completionReceived) {
        await runtime.finishAppServerTurn(active, messageOf(error, 'Codex turn could not be interrupted'));
        throw error;
      }
    }
    await this.#stopChildren(active);
    await this.#stopCommands(active).catch((error: unknown) =>
      this.#base.log.dev('Codex commands of a stopped turn could not be ended:', error),
    );
    if (!(await runtime.hasCommands(active.host))) removeSandboxFolders(projectPath, active);
    await runtime.finishAppServerTurn(active);
  }

  /** The turn that a message of a server belongs to: each server knows its own turns only. */
  activeTurnForNotification(params: UnknownRecord, host: AppServerHost): ActiveAppServerTurn | undefined {
    const turn = recordOf(params, 'turn') ?? {};
    const threadId = textOf(params, 'threadId', 'thread_id') ?? textOf(turn, 'threadId', 'thread_id');
    const turnId = textOf(params, 'turnId', 'turn_id') ?? textOf(turn, 'id');
    const own = [...this.#driver.activeTurns.values()].filter((active) => active.host === host);
    const named = turnId === undefined ? undefined : own.find((active) => active.turnId === turnId);
    if (named) return named;
    if (threadId !== undefined) return own.find(({ nativeThreadId }) => nativeThreadId === threadId);
    return own.length === 1 ? own[0] : undefined;
  }

  /** An agent that a turn started asks on the turn's behalf. */
  activeTurnForRequest(params: UnknownRecord, host: AppServerHost): ActiveAppServerTurn | undefined {
    const threadId = textOf(params, 'threadId') ?? '';
    return (
      this.activeTurnForNotification(params, host) ??
      [...this.#driver.activeTurns.values()].find((active) => active.host === host && active.children.has(threadId))
    );
  }

  /** Keeps account of the agents that turns start: a turn lasts as long as they do. */
  noteChildTurn(host: AppServerHost, method: string, params: UnknownRecord): void {
    const turn = recordOf(params, 'turn') ?? {};
    const [threadId, turnId] = [textOf(params, 'threadId'), textOf(turn, 'id')];
    if (threadId === undefined || turnId === undefined) return;
    const own = [...this.#driver.activeTurns.values()].filter((active) => active.host === host);
    if (method === 'turn/started')
      own
        .find((active) => active.turnId === turn['rootTurnId'] && active.nativeThreadId !== threadId)
        ?.children.set(threadId, turnId);
    if (method === 'turn/completed')
      for (const active of own) if (active.children.delete(threadId)) this.#endAgent(active, threadId, turn['status']);
  }

  #endAgent(active: ActiveAppServerTurn, threadId: string, outcome: unknown): void {
    const { driver, runtime } = this.#driver.units;
    const status = outcome === 'completed' ? 'completed' : outcome === 'interrupted' ? 'aborted' : 'error';
    driver.applyCodexResult(active, { events: openPartEvents(active, status, (agent) => agent === threadId) });
    runtime.endIfOver(active);
  }

  /** Codex also compacts a conversation while no turn of it is known here. */
  reportBetweenTurnCompaction(method: string, params: UnknownRecord): void {
    if (method !== 'item/started' && method !== 'item/completed') return;
    const threadId = textOf(params, 'threadId', 'thread_id');
    const binding = threadId === undefined ? undefined : this.#driver.threadSessionsByNativeId.get(threadId);
    const item = normalizeAppServerItem(params['item']);
    if (!binding || item?.['type'] !== 'contextCompaction') return;
    this.#reportCompaction(binding.projectPath, binding.sessionId, item, method === 'item/completed').catch(
      (error: unknown) => this.#base.log.dev('Codex between-turn compaction report failed:', error),
    );
  }

  /** They would go on without the agent that wanted their work. */
  async #stopChildren({ host, children }: ActiveAppServerTurn): Promise<void> {
    const { runtime } = this.#driver.units;
    await Promise.all(
      [...children].map(([threadId, turnId]) =>
        runtime
          .appServerRequest(host, 'turn/interrupt', { threadId, turnId })
          .catch((error: unknown) => this.#base.log.dev('Codex agent of a stopped turn could not be stopped:', error)),
      ),
    );
  }

  /** A server that the agent started earlier goes on. */
  async #stopCommands(active: ActiveAppServerTurn): Promise<void> {
    const { host, nativeThreadId, session } = active;
    const ofTurn = new Set(turnMessages(active).map(({ id }) => id));
    await this.#driver.units.runtime.stopCommands(host, nativeThreadId, (command) =>
      ofTurn.has(`${session.id}:${textOf(command, 'itemId') ?? ''}`),
    );
  }

  async #reportCompaction(
    projectPath: string,
    sessionId: string,
    item: UnknownRecord,
    completed: boolean,
  ): Promise<void> {
    const session = await this.#base.requireSession(projectPath, sessionId);
    const result = parseItem(item, completed, sessionId);
    if (result) this.#driver.units.driver.applyToSession(session, result);
    await this.#base.persistSession(session);
  }
}
