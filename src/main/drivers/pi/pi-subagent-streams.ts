import type { AgentMessage, SubagentPart } from '../../../lib/types/agent-message.ts';
import type { CliParseResult } from '../../../lib/types/driver.ts';
import type { SessionStatus } from '../../../lib/types/session.ts';
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import { listOf, textOf } from '../../../lib/wire-readers.ts';
import { mergeSessionMessages } from '../cli-session.ts';
import { piIssue, PiStreamFold } from './pi-stream-fold.ts';
import { findSubagentPartByChildSession, isTerminal, withActivity } from './pi-subagent-cards.ts';
import { PI_ID, type PiUnitHost } from './pi-units.ts';

/** The transcript of one that falls out is read from Pi's file. */
const MAX_SETTLED_STREAMS = 32;
/** A view that is open asks again within this time. */
const WATCH_WINDOW_MS = 15_000;

type Ending = 'completed' | 'error' | 'aborted';

interface ChildStream {
  parentSessionId: string;
  messages: AgentMessage[];
  fold: PiStreamFold;
  isSettled: boolean;
  /** Until then its words come one by one. */
  watchedUntil: number;
}

/** Makes each of Pi's workers a session that streams like a thread, and keeps its card in step. */
export class PiSubagentStreams {
  readonly #host: PiUnitHost;
  readonly #children = new Map<string, ChildStream>();
  /** By parent: the list that its extension was last told. */
  readonly #published = new Map<string, string>();
  /** By child: the cards of a thread that was taken over, which this session's record lacks. */
  readonly #cards = new Map<string, SubagentPart>();

  constructor(host: PiUnitHost) {
    this.#host = host;
  }

  handleSubagentStreamStatus(payload: UnknownRecord, parentSessionId: string): void {
    const childId = textOf(payload, 'childSessionId');
    if (!childId) return;
    const records = listOf(payload, 'records')?.filter(isRecord) ?? [];
    const known = this.#children.get(childId);
    // One that was handed over may come back.
    const isReopened = known?.isSettled && records.some(({ type }) => type === 'agent_start');
    const child = known && !isReopened ? known : this.#open(childId, parentSessionId, known?.messages);
    for (const record of records) this.#apply(child, child.fold.mapPiRecord(record));
    if (payload['settled'] !== true) return;
    const error = textOf(payload, 'error');
    if (payload['status'] === 'aborted') this.#settle(childId, child, 'aborted');
    else this.#settle(childId, child, error ? 'error' : 'completed', error);
  }

  /** So that nothing spins for work that is gone. */
  settleChildStreams(parentSessionId: string, status: 'aborted' | 'error', onlyChildId?: string): void {
    const error = status === 'error' ? 'The session ended while this sub-agent was still running.' : undefined;
    for (const [childId, child] of this.#children) {
      if (child.parentSessionId === parentSessionId && (onlyChildId ?? childId) === childId)
        this.#settle(childId, child, status, error);
    }
  }

  /** They still work, only in another instance, so their cards stay open. */
  handOver(parentSessionId: string): void {
    for (const child of this.#children.values()) child.isSettled ||= child.parentSessionId === parentSessionId;
  }

  hasLiveChildSession(parentSessionId: string): boolean {
    return this.#children.values().some((child) => child.parentSessionId === parentSessionId && !child.isSettled);
  }

  registerCardParts(cards: readonly SubagentPart[]): void {
    for (const card of cards) {
      const { childSessionId, status } = card.activity;
      if (childSessionId && !isTerminal(status)) this.#cards.set(childSessionId, card);
    }
  }

  /** A copy of the live transcript. Whoever asks for it looks at it, so its words stream for a while. */
  watchSubagentSession(childId: string): AgentMessage[] | undefined {
    const child = this.#children.get(childId);
    if (!child) return undefined;
    child.watchedUntil = Date.now() + WATCH_WINDOW_MS;
    this.#publishWatched(child.parentSessionId);
    return child.messages.length > 0 ? structuredClone(child.messages) : undefined;
  }

  publishWatchLists(): void {
    for (const parentSessionId of this.#published.keys()) this.#publishWatched(parentSessionId);
  }

  #open(childId: string, parentSessionId: string, messages: AgentMessage[] = []): ChildStream {
    const fold = new PiStreamFold(childId, () => messages, { showsPrompts: true });
    const child = { parentSessionId, messages, fold, isSettled: false, watchedUntil: 0 };
    const settled = [...this.#children].filter(([, { isSettled }]) => isSettled);
    for (const [oldId] of settled.slice(0, -MAX_SETTLED_STREAMS)) this.#children.delete(oldId);
    this.#children.set(childId, child);
    this.#host.emitEvent({ type: 'session.status', sessionId: childId, status: { state: 'working' } });
    return child;
  }

  #apply(child: ChildStream, result: CliParseResult | undefined): void {
    mergeSessionMessages(child, result?.messages ?? [], undefined, PI_ID);
    for (const event of result?.events ?? []) this.#host.publish(child.messages, event);
  }

  #settle(childId: string, child: ChildStream, ending: Ending, error?: string): void {
    this.#apply(child, ending === 'error' ? child.fold.reportFailure() : child.fold.dismissFailure());
    this.#apply(child, child.fold.closeOpenWork());
    if (child.isSettled) return;
    child.isSettled = true;
    this.#closeCard(child.parentSessionId, childId, ending, error);
    const status: SessionStatus = error ? { state: 'error', issue: piIssue(error) } : { state: 'idle' };
    this.#host.emitEvent({ type: 'session.status', sessionId: childId, status });
  }

  /** The report itself reaches the parent only with its next step, which may be far. */
  #closeCard(sessionId: string, childId: string, status: Ending, error: string | undefined): void {
    const messages = this.#host.cachedSession(sessionId)?.messages ?? [];
    const card = findSubagentPartByChildSession(messages, childId) ?? this.#cards.get(childId);
    this.#cards.delete(childId);
    if (!card) return this.#host.log.dev('Sub-agent settle found no live card', { sessionId, childId });
    if (isTerminal(card.activity.status)) return;
    this.#host.publish(messages, {
      type: 'message.part.updated',
      sessionId,
      part: withActivity(card, { status, error }),
    });
  }

  #publishWatched(parentSessionId: string): void {
    const watched = [...this.#children]
      .filter(([, child]) => child.parentSessionId === parentSessionId)
      .flatMap(([childId, { isSettled, watchedUntil }]) => (!isSettled && watchedUntil > Date.now() ? [childId] : []))
      .sort();
    if (watched.join() === (this.#published.get(parentSessionId) ?? '')) return;
    if (watched.length > 0) this.#published.set(parentSessionId, watched.join());
    else this.#published.delete(parentSessionId);
    void this.#host.units.tdlFiles.publishWatchedChildren(parentSessionId, watched);
  }
}
