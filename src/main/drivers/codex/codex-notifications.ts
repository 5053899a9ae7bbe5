import type { AgentEvent } from '../../../lib/types/agent-event.ts';
import type { UnknownRecord } from '../../../lib/validation.ts';
import { listOf, recordOf, textOf } from '../../../lib/wire-readers.ts';
import { codexFailureText, codexRetryIssue, isCodexRetryRecoveryActivity } from './codex-errors.ts';
import { normalizeAppServerItem } from './codex-prompts.ts';
import { finalAnswerEvents, parseItem, startsAgent, usageFigures } from './codex-stream-fold.ts';
import { type CodexUsage, mapCodexTotalUsage, mapCodexUsage, sumOfUsage } from './codex-usage.ts';
import type { ActiveAppServerTurn, AppServerHost } from './codex-app-server.ts';
import type { CodexBaseHost } from './codex-base-host.ts';
import type { CodexDriver } from './codex-driver.ts';
import { openPartEvents, turnMessages } from './codex-turn-messages.ts';

/** The part of an item that a piece of text belongs to, and its field. */
const DELTAS: Readonly<Record<string, readonly [kind: string, field: string]>> = {
  'item/agentMessage/delta': ['text', 'text'],
  'item/reasoning/textDelta': ['reasoning', 'text'],
  'item/reasoning/summaryTextDelta': ['reasoning', 'summary'],
};

/** What an app server reports, turned into the events of the turn it belongs to. */
export class CodexNotifications {
  readonly #driver: CodexDriver;
  readonly #base: CodexBaseHost;
  /** What each conversation has used in all, by its native id. */
  readonly #totals = new Map<string, number>();

  constructor(driver: CodexDriver, base: CodexBaseHost) {
    this.#driver = driver;
    this.#base = base;
  }

  handle(host: AppServerHost, method: string, params: UnknownRecord): void {
    const { units } = this.#driver;
    if (method === 'serverRequest/resolved') {
      units.questions.noteResolved(host, params['requestId']);
      return;
    }
    units.questions.noteFileChange(host, method, params);
    const isRepeated = method === 'thread/tokenUsage/updated' && this.#isRepeated(params);
    if (this.#settleWaiters(host, method, params)) return;
    units.turns.noteChildTurn(host, method, params);
    const active = units.turns.activeTurnForNotification(params, host);
    if (!active) {
      units.turns.reportBetweenTurnCompaction(method, params);
      const owner = units.turns.activeTurnForRequest(params, host);
      if (owner && !isRepeated) this.#followAgent(owner, method, params);
      return;
    }
    if (active.isWaiting && isCodexRetryRecoveryActivity(method)) {
      active.isWaiting = false;
      this.#reportWork(active);
    }
    if (!isRepeated) this.#handleTurn(active, method, params);
  }

  /** The steps of an agent that a turn started are no part of the conversation. Still the turn is at work, and pays for them. */
  #followAgent(owner: ActiveAppServerTurn, method: string, params: UnknownRecord): void {
    if (/^item\/(?:started|completed)$|\/tokenUsage\/updated$/.test(method) && !owner.isWaiting)
      this.#reportWork(owner);
    const usage = method === 'thread/tokenUsage/updated' && mapCodexUsage(params);
    if (!usage) return;
    // How full its memory is says nothing of the conversation's.
    const { contextUsed: _, contextWindow: __, ...spent } = usage;
    this.#addUsage(owner, spent);
  }

  #reportWork(active: ActiveAppServerTurn): void {
    this.#emit(active, { type: 'session.status', sessionId: active.session.id, status: { state: 'working' } });
  }

  /** Codex tells the figures of the last request again when it loads or compacts a conversation; its total stays the same. */
  #isRepeated(params: UnknownRecord): boolean {
    const threadId = textOf(params, 'threadId', 'thread_id') ?? '';
    const total = mapCodexTotalUsage(params)?.total;
    const before = this.#totals.get(threadId);
    if (total !== undefined) this.#totals.set(threadId, total);
    return total !== undefined && total === before;
  }

  #handleTurn(active: ActiveAppServerTurn, method: string, params: UnknownRecord): void {
    const delta = DELTAS[method];
    if (delta) {
      this.#emitDelta(active, params, ...delta);
      return;
    }
    switch (method) {
      case 'turn/started': {
        const turnId = textOf(recordOf(params, 'turn') ?? {}, 'id');
        if (turnId !== undefined && (active.turnId === undefined || active.completionReceived)) {
          active.turnId = turnId;
          active.completionReceived = false;
          active.interrupted = false;
          active.ended = Promise.withResolvers();
        }
        active.begun.resolve();
        return;
      }
      case 'item/started':
      case 'item/completed':
        this.#takeItem(active, params['item'], method === 'item/completed');
        return;
      case 'item/reasoning/summaryPartAdded':
        this.#separateSummary(active, params);
        return;
      case 'turn/plan/updated':
        // The plan is one list that changes, and no item of its own.
        this.#takeItem(
          active,
          { type: 'todoList', id: `${active.turnId ?? 'turn'}-plan`, plan: listOf(params, 'plan') ?? [] },
          true,
        );
        return;
      case 'thread/tokenUsage/updated':
        this.#takeUsage(active, params);
        return;
      case 'error':
        if (params['willRetry'] === true) this.#reportRetry(active, recordOf(params, 'error') ?? {});
        return;
      case 'turn/completed':
        this.#complete(active, recordOf(params, 'turn') ?? {});
        return;
      default:
    }
  }

  /** What somebody waits for outside of a turn. */
  #settleWaiters(host: AppServerHost, method: string, params: UnknownRecord): boolean {
    const { contextUsageByThreadId, compactionsByThreadId, units } = this.#driver;
    const threadId = textOf(params, 'threadId', 'thread_id');
    if (threadId === undefined) return false;
    const usage = contextUsageByThreadId.get(threadId);
    if (method === 'thread/tokenUsage/updated' && usage?.host === host) {
      usage.timer.stop();
      contextUsageByThreadId.delete(threadId);
      usage.resolve(mapCodexUsage(params));
    }
    const compaction = compactionsByThreadId.get(threadId);
    // Codex runs a compaction as a turn: only after its end does it take the next one.
    if (compaction?.host !== host) return false;
    if (method === 'turn/started') compaction.begun.resolve(textOf(recordOf(params, 'turn') ?? {}, 'id') ?? '');
    const item = recordOf(params, 'item');
    if (method === 'item/completed' && item?.['type'] === 'contextCompaction')
      units.sessions.takeCompactionSummary(compaction, item);
    if (method === 'turn/completed') {
      const turn = recordOf(params, 'turn') ?? {};
      const failure =
        failureOf(turn)?.text ?? (turn['status'] === 'interrupted' ? 'The summary was stopped.' : undefined);
      units.sessions.settleCompaction(threadId, compaction, failure);
    }
    return true;
  }

  #takeItem(active: ActiveAppServerTurn, value: unknown, completed: boolean): void {
    const { units } = this.#driver;
    const item = normalizeAppServerItem(value);
    // The app itself put the user's words into the transcript.
    if (!item || item['type'] === 'user_message' || units.questions.captureAsyncQuestion(active, item)) return;
    // An agent works on behind the call that started it, and what it changes is the turn's doing.
    const isAtWork = completed && startsAgent(item);
    const refusal = item['status'] === 'declined' && active.refusals?.get(textOf(item, 'id') ?? '');
    const result = parseItem(
      { ...item, ...(isAtWork && { background: true }), ...(refusal && { error: refusal }) },
      completed && !isAtWork,
      active.session.id,
    );
    if (!result) return;
    units.driver.applyCodexResult(active, result);
    this.#landUsage(active);
  }

  #emitDelta(active: ActiveAppServerTurn, params: UnknownRecord, kind: string, field: string): void {
    const [itemId, delta] = [textOf(params, 'itemId'), textOf(params, 'delta')];
    if (!itemId || !delta) return;
    const messageId = `${active.session.id}:${itemId}`;
    this.#emit(active, {
      type: 'message.part.delta',
      sessionId: active.session.id,
      messageId,
      partId: `${messageId}:${kind}`,
      field,
      delta,
    });
  }

  /** A finished summary has an empty line between its parts. */
  #separateSummary(active: ActiveAppServerTurn, params: UnknownRecord): void {
    if (params['summaryIndex'] !== 0) this.#emitDelta(active, { ...params, delta: '\n\n' }, 'reasoning', 'summary');
  }

  /** Each reading is of one request, and belongs to the last thing that the request brought. */
  #takeUsage(active: ActiveAppServerTurn, params: UnknownRecord): void {
    const usage = mapCodexUsage(params);
    // A conversation that was just loaded tells of the turn before.
    const isOfTurn = (textOf(params, 'turnId') ?? active.turnId) === active.turnId;
    if (usage && isOfTurn) this.#addUsage(active, usage);
  }

  #addUsage(active: ActiveAppServerTurn, usage: CodexUsage): void {
    active.pendingUsage = sumOfUsage(active.pendingUsage, usage);
    this.#landUsage(active);
  }

  #landUsage(active: ActiveAppServerTurn): void {
    const { pendingUsage, session } = active;
    const message = turnMessages(active).findLast(({ role }) => role === 'assistant');
    if (!pendingUsage || !message) return;
    delete active.pendingUsage;
    const { tokens: aggregateTokens, normalizedUsage } = message;
    const earlier = { ...(aggregateTokens && { aggregateTokens }), ...(normalizedUsage && { normalizedUsage }) };
    this.#emit(active, {
      type: 'usage.updated',
      sessionId: session.id,
      messageId: message.id,
      ...usageFigures(sumOfUsage(earlier, pendingUsage)),
    });
  }

  #reportRetry(active: ActiveAppServerTurn, error: UnknownRecord): void {
    active.isWaiting = true;
    const issue = codexRetryIssue(error, codexFailureText(error), active.providerId);
    this.#emit(active, { type: 'session.status', sessionId: active.session.id, status: { state: 'waiting', issue } });
  }

  #complete(active: ActiveAppServerTurn, turn: UnknownRecord): void {
    // The end of an interrupted turn can come when the next one is already under way.
    if (active.completionReceived || textOf(turn, 'id') !== active.turnId) return;
    active.completionReceived = true;
    active.ended.resolve();
    const isInterrupted = turn['status'] === 'interrupted';
    active.failure = active.interrupted && isInterrupted ? undefined : failureOf(turn);
    active.interrupted ||= isInterrupted;
    const { units } = this.#driver;
    const final = finalAnswerEvents(turnMessages(active), active.session.id);
    // Words that come while agents work on needn't wait for commands in the background.
    const open = openPartEvents(
      active,
      active.interrupted || active.failure ? 'aborted' : 'completed',
      (agent = '') => !active.children.has(agent),
    );
    units.driver.applyCodexResult(active, { events: [...open, ...(final?.events ?? [])] });
    units.runtime.endIfOver(active);
  }

  #emit(active: ActiveAppServerTurn, event: AgentEvent): void {
    this.#base.applyEventToSession(active.session, event);
    this.#base.emit(event);
  }
}

/** Codex also breaks a turn off by itself, as after too many refusals, and then says why. */
function failureOf(turn: UnknownRecord): { error: UnknownRecord; text: string } | undefined {
  const error = recordOf(turn, 'error');
  if (turn['status'] !== 'failed' && !(turn['status'] === 'interrupted' && error)) return undefined;
  return { error: error ?? {}, text: codexFailureText(error ?? {}) };
}
