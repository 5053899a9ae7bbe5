/*
 * Reads the log of a turn's stream events, folds the events into message parts and cuts out the
 * page a reader asks for. loadTurnStreamParts brings the cached entry of the log up to date, folds
 * it and passes parts and events to pageTurnStreamParts; queries for completed turns branch off to
 * completedTurnFolds before that. Work on one live log goes through turnStreamReads under its
 * path, because the cached entry is shared and changed in place. To-do parts are kept out of the
 * trace, and live answers carry them separately.
 */
import { isTodoToolPart } from '../../../../lib/conversation/tool-names.ts';
import { parseJson } from '../../../../lib/formats/parse-json.ts';
import type { AgentPart, PartTime, SubagentPart } from '../../../../lib/types/agent-message.ts';
import { GLOBAL_BROWSER_PROJECT_ID } from '../../../../lib/types/thread.ts';
import type { TurnStreamEvent } from '../../../../lib/types/turn-stream.ts';
import { isRecord } from '../../../../lib/validation.ts';
import { turnStreamPath } from '../../../threads/turn-stream-log.ts';
import { compactTurnStreamEvents, foldTurnStreamEvents, partIdOf } from '../../../threads/turn-stream.ts';
import type { ChatEngine } from '../chat-engine.ts';
import { TURN_STREAM_COMPACT_BYTES } from '../engine-limits.ts';
import {
  compactTurnStream,
  completedTurnFolds,
  newTurnStreamEntry,
  readTurnStreamOffThread,
  turnStreamEntry,
} from '../messages/turn-stream-cache.ts';
import type { CompletedTurn, TurnStreamEntry } from '../messages/turn-stream-cache.ts';
import { currentTurnStartTs } from '../turns/turn-start.ts';

export const MAX_PAGE_SIZE = 100;
const LIVE_WINDOW_SIZE = 15;
const COMPLETED_WINDOW_SIZE = 40;
const MAX_TODO_PARTS = 60;

export interface TurnStreamQuery {
  limit?: number;
  /** Only what comes before this part. */
  beforeId?: string;
  /** The cursor of an earlier read: everything that moved since. */
  changedSince?: number;
  /** The turns of the run that a later prompt closed. */
  completedTurns?: boolean;
  /** One of them, by its end. */
  turnEndTs?: number;
  /** Of completed turns, their figures without their parts. */
  summaryOnly?: boolean;
}

export interface TraceSpan {
  start: number;
  end: number;
}

interface TraceFigures {
  /** The whole trace's length. */
  total: number;
  /** Everything in it but text. */
  totalSteps: number;
  turnCompacted: boolean;
  turnSpan: TraceSpan | null;
}

interface TraceWindow extends TraceFigures {
  /** Oldest first. */
  parts: AgentPart[];
  /** The place of the first of them in the trace. */
  start: number;
  hasOlder: boolean;
  /** Of the whole trace: a turn starts its sub-agents early, and a window shows its end. */
  subagentParts: SubagentPart[];
}

interface LiveFields {
  /** Given back as `changedSince`. */
  cursor: number;
  todoParts: AgentPart[];
  turnStartTs: number | null;
}

export type LiveTurnWindow = { kind: 'window' } & TraceWindow &
  LiveFields & {
    /** When the first word of each message came. */
    begunAt?: Record<string, number>;
  };
export type TurnStreamChange = { kind: 'change'; parts: AgentPart[] } & TraceFigures & LiveFields;
export type CompletedTurnWindow = TraceWindow & Pick<CompletedTurn, 'startTs' | 'endTs'>;
/**
 * Without a turnEndTs the answer lists all completed turns. With one it has the shape of a live
 * window, and completedTurn tells the two apart.
 */
export type CompletedTurnParts =
  | { kind: 'completedTurns'; turns: CompletedTurnWindow[] }
  | (LiveTurnWindow & { completedTurn: true });
export type TurnStreamParts = LiveTurnWindow | TurnStreamChange | CompletedTurnParts;

/** The trace of the turn in flight as its log tells it; each read parses only what was appended since the one before. */
export async function loadTurnStreamParts(
  host: ChatEngine,
  projectId: string,
  threadId: string,
  query: TurnStreamQuery = {},
): Promise<TurnStreamParts> {
  // Its conversation is repaired from the log when it is read.
  if (projectId === GLOBAL_BROWSER_PROJECT_ID)
    await host.threadManager.loadMessagePage(projectId, threadId, undefined, 1);
  // Either field alone leads away from the live log, and changedSince then has no effect.
  if (query.completedTurns || query.turnEndTs !== undefined)
    return loadCompletedTurnStreamParts(host, projectId, threadId, query);
  const path = turnStreamPath(projectId, threadId);
  const turnStartTs = await currentTurnStartTs(host, projectId, threadId);
  // Reads of one path take turns. refreshEntry changes the shared entry across awaits, and two at
  // once could append the same tail twice. The size is measured inside the turn as well, so it
  // reflects a compaction that ran just before.
  return host.state.turnStreamReads.run(path, async () => {
    const entry = turnStreamEntry(host, path);
    const size = await host.storage.rawSize(path);
    // A missing log and one that vanished during the read both drop the cached entry and give an
    // empty page. Only the second keeps the start time of the turn.
    if (size === null || !(await refreshEntry(host, path, entry, size, turnStartTs))) {
      host.state.turnStreamCache.delete(path);
      return pageTurnStreamParts([], [], query, size === null ? null : (turnStartTs ?? null));
    }
    // The second bound keeps a log that stays large from being compacted at every read: with
    // compactedBytes at 3,000,000, nothing happens before 6,000,000, or later if the fixed limit
    // is higher.
    if (size >= Math.max(TURN_STREAM_COMPACT_BYTES, entry.compactedBytes * 2))
      compactInTurn(host, projectId, threadId, entry);
    return pageTurnStreamParts(foldEntry(entry, turnStartTs), entry.events, query, turnStartTs ?? null);
  });
}

/** False when the log is gone. */
async function refreshEntry(
  host: ChatEngine,
  path: string,
  entry: TurnStreamEntry,
  size: number,
  turnStartTs: number | undefined,
): Promise<boolean> {
  // Somebody rewrote the log.
  if (size < entry.consumedBytes) Object.assign(entry, newTurnStreamEntry(), { fold: undefined, completed: undefined });
  // Zero consumed bytes mean a new entry or one just reset, for which the log is read from its
  // start. Otherwise only the bytes after consumedBytes are fetched.
  if (entry.consumedBytes === 0) {
    const { events, latestTurnId, nextByte } = await readTurnStreamOffThread(
      host,
      path,
      0,
      size,
      entry.retainFromTs ?? turnStartTs,
    );
    // The fold has to go too: a rewritten log can have the same number of events and the same
    // latest turn, and the old fold's key would still match.
    Object.assign(entry, { events, latestTurnId, consumedBytes: nextByte, fold: undefined });
  } else {
    const tail = await host.storage.readRawTail(path, entry.consumedBytes);
    if (!tail) return false;
    // A line that is no known event becomes an empty list, which flatMap drops, so one bad line
    // does not stop the read.
    const appended = tail.content.split('\n').flatMap((line) => parseEvent(line) ?? []);
    entry.events = [...entry.events, ...appended];
    // Events with an empty turn id do not count. If none of the new ones names a turn, the earlier
    // id stays.
    entry.latestTurnId = appended.findLast(({ turnId }) => turnId !== '')?.turnId ?? entry.latestTurnId;
    // The next read starts where this one ended, not at the size measured earlier, as the log may
    // have grown in between.
    entry.consumedBytes = tail.nextByte;
  }
  // Getting the same array back means that nothing was dropped. After a real cut the fold must go:
  // 12 events cut to 10 and grown by two would produce the old key over different events.
  const kept = compactTurnStreamEvents(entry.events, entry.retainFromTs ?? turnStartTs);
  if (kept !== entry.events) {
    entry.events = kept;
    delete entry.fold;
  }
  return true;
}

/**
 * Between resets events are only appended, so the same count, latest turn and start time mean the
 * same fold; 12 events of turn t1 started at 500 give the key 12:t1:500. An unchanged log returns
 * the same array again, so callers must not alter it.
 */
function foldEntry(entry: TurnStreamEntry, turnStartTs: number | undefined): AgentPart[] {
  const key = `${entry.events.length}:${entry.latestTurnId}:${turnStartTs ?? ''}`;
  if (entry.fold?.key !== key)
    entry.fold = { key, parts: foldTurnStreamEvents(entry.events, entry.latestTurnId || undefined, turnStartTs) };
  return entry.fold.parts;
}

/** Nobody waits for it, but the next read of the log does. */
function compactInTurn(host: ChatEngine, projectId: string, threadId: string, entry: TurnStreamEntry): void {
  // This queues on the path that the calling read still occupies, so awaiting it there would make
  // the read wait for itself. The catch keeps a failure from becoming an unhandled rejection.
  host.state.turnStreamReads
    .run(turnStreamPath(projectId, threadId), () => compactTurnStream(host, projectId, threadId, entry))
    .catch((error: unknown) => {
      host.log.error('Turn stream compaction failed:', error);
    });
}

function parseEvent(line: string): TurnStreamEvent | undefined {
  const event = parseJson(line);
  return isTurnStreamEvent(event) ? event : undefined;
}

/**
 * A part.updated event must carry a part record, while a part.delta is accepted by its kind alone.
 */
function isTurnStreamEvent(value: unknown): value is TurnStreamEvent {
  return (
    isRecord(value) && (value['kind'] === 'part.delta' || (value['kind'] === 'part.updated' && isRecord(value['part'])))
  );
}

async function loadCompletedTurnStreamParts(
  host: ChatEngine,
  projectId: string,
  threadId: string,
  query: TurnStreamQuery,
): Promise<CompletedTurnParts> {
  const turns = await completedTurnFolds(host, projectId, threadId);
  if (query.turnEndTs === undefined)
    return { kind: 'completedTurns', turns: turns.map((turn) => completedTurnWindow(turn, query)) };
  // The end time must match exactly. An unknown one gives an empty window instead of an error, and
  // its null turnStartTs sets it apart from a known turn without parts.
  const turn = turns.find(({ endTs }) => endTs === query.turnEndTs);
  const { startTs, endTs: _end, ...window } = completedTurnWindow(turn ?? { startTs: 0, endTs: 0, parts: [] }, query);
  return {
    kind: 'window',
    ...window,
    cursor: 0,
    todoParts: [],
    turnStartTs: turn ? startTs : null,
    completedTurn: true,
  };
}

/**
 * A change answer holds each touched part of the trace without a page limit, while a window holds
 * one page. The figures cover the whole trace in both.
 */
export function pageTurnStreamParts(
  folded: readonly AgentPart[],
  events: readonly TurnStreamEvent[],
  query: TurnStreamQuery = {},
  turnStartTs: number | null = null,
): LiveTurnWindow | TurnStreamChange {
  const trace = traceOf(folded);
  // The cursor is the number of events seen so far, and touchedTraceParts later uses it as a
  // position in the same list.
  const live: LiveFields = {
    cursor: events.length,
    todoParts: folded.filter(isTodoToolPart).slice(-MAX_TODO_PARTS),
    turnStartTs,
  };
  if (query.changedSince !== undefined) {
    return {
      kind: 'change',
      parts: touchedTraceParts(trace, events, query.changedSince),
      ...figuresOf(trace),
      ...live,
    };
  }
  const window = windowOf(trace, query, LIVE_WINDOW_SIZE);
  return { kind: 'window', ...window, ...live, begunAt: beginnings([...live.todoParts, ...window.parts], events) };
}

function beginnings(parts: readonly AgentPart[], events: readonly TurnStreamEvent[]): Record<string, number> {
  const messages = new Map(parts.map(({ id, messageID }) => [id, messageID]));
  const begunAt: Record<string, number> = {};
  for (const event of events) {
    const message = messages.get(partIdOf(event));
    // The first event in log order wins, because ??= leaves a time already set alone. Events of
    // parts outside the given list were skipped by the lookup.
    if (message !== undefined) begunAt[message] ??= event.ts;
  }
  return begunAt;
}

export function completedTurnWindow(
  { startTs, endTs, parts }: CompletedTurn,
  query: TurnStreamQuery = {},
): CompletedTurnWindow {
  const trace = traceOf(parts);
  // A summary is an empty window placed behind the last part: a trace of 8 parts gives start 8 and
  // hasOlder true. Sub-agent parts are sent even then.
  const window = query.summaryOnly
    ? {
        ...figuresOf(trace),
        parts: [],
        subagentParts: subagentPartsOf(trace),
        start: trace.length,
        hasOlder: trace.length > 0,
      }
    : windowOf(trace, query, COMPLETED_WINDOW_SIZE);
  return { ...window, startTs, endTs };
}

/** A part that only changed in place counts too, so that no reader keeps an old state of it. */
export function touchedTraceParts(
  trace: readonly AgentPart[],
  events: readonly TurnStreamEvent[],
  changedSince: number,
): AgentPart[] {
  // With changedSince 40 and 43 events, the last three decide which parts are returned; a cursor
  // equal to the count returns none. Negative values are raised to 0, since slice would count them
  // from the end.
  const touched = new Set(events.slice(Math.max(0, changedSince)).map(partIdOf));
  return trace.filter(({ id }) => touched.has(id));
}

/** A span whose steps never closed is a fixed one all the same. */
export function traceSpanOfParts(parts: readonly AgentPart[]): TraceSpan | null {
  const times = parts.flatMap((part) => stepTime(part) ?? []);
  // The minimum of no numbers is Infinity, which here means that no step has a start.
  const start = Math.min(...times.flatMap((time) => time.start ?? []));
  if (start === Infinity) return null;
  // Including the start keeps the end from falling before it. Starts at 100 and 250 with a single
  // end at 180 give 100 to 180, and without any end the span is 100 to 100.
  return { start, end: Math.max(start, ...times.flatMap((time) => time.end ?? [])) };
}

/**
 * To-do parts leave before anything is counted or cut, so totals, start positions and beforeId all
 * refer to the trace without them.
 */
function traceOf(folded: readonly AgentPart[]): AgentPart[] {
  return folded.filter((part) => !isTodoToolPart(part));
}

function windowOf(
  trace: readonly AgentPart[],
  { limit, beforeId }: TurnStreamQuery,
  defaultLimit: number,
): TraceWindow {
  // An absent or unknown beforeId gives -1, and the page then ends with the trace.
  const before = trace.findIndex(({ id }) => id === beforeId);
  const end = before === -1 ? trace.length : before;
  // Of 50 parts with a limit of 15, the first page is 35 to 50, and beforeId at position 35 gives
  // 20 to 35. The limit loses its fraction and is held between 1 and 100, so a 0 still yields one
  // part.
  const start = Math.max(0, end - Math.min(MAX_PAGE_SIZE, Math.max(1, Math.trunc(limit ?? defaultLimit))));
  return {
    ...figuresOf(trace),
    parts: trace.slice(start, end),
    start,
    hasOlder: start > 0,
    subagentParts: subagentPartsOf(trace),
  };
}

function figuresOf(trace: readonly AgentPart[]): TraceFigures {
  return {
    total: trace.length,
    totalSteps: trace.filter(({ type }) => type !== 'text').length,
    turnCompacted: trace.some(({ type }) => type === 'compaction' || type === 'compaction-summary'),
    turnSpan: traceSpanOfParts(trace),
  };
}

function subagentPartsOf(trace: readonly AgentPart[]): SubagentPart[] {
  return trace.filter((part) => part.type === 'subagent');
}

/**
 * The time sits in a different place for each type of step. Text and other parts return undefined
 * and so never stretch the span.
 */
function stepTime(part: AgentPart): PartTime | undefined {
  switch (part.type) {
    case 'tool':
      return part.state.time;
    case 'reasoning':
      return part.time;
    case 'subagent':
      return part.activity.time;
    default:
      return undefined;
  }
}
