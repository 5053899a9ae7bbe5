import { join } from 'node:path';
import type { AgentPart } from '../../../../lib/types/agent-message.ts';
import type { TurnStreamEvent, TurnStreamRead } from '../../../../lib/types/turn-stream.ts';
import { readTurnStreamLog, storageTurnStreamSource, turnStreamPath } from '../../../threads/turn-stream-log.ts';
import { foldTurnStreamDetailed } from '../../../threads/turn-stream.ts';
import type { FoldedTurnStream } from '../../../threads/turn-stream.ts';
import type { ChatEngine } from '../chat-engine.ts';
import { isAgentsWork, opensTurn } from '../turns/turn-boundaries.ts';
import { currentTurnStartTs } from '../turns/turn-start.ts';

const COMPLETED_TURN_ROWS = 120;

/** A turn that a later prompt closed before its transcript was stored. */
export interface CompletedTurn {
  startTs: number;
  endTs: number;
  parts: AgentPart[];
}

/** What is known of one log without reading it again. */
export interface TurnStreamEntry {
  /** Bytes of the log that `events` came from. */
  consumedBytes: number;
  events: TurnStreamEvent[];
  latestTurnId: string;
  fold?: { key: string; parts: AgentPart[] };
  completed?: { key: string; turns: CompletedTurn[] };
  /** The start of the oldest completed turn: events since then are still needed. */
  retainFromTs: number | null;
  /** The log's length after its last compaction. */
  compactedBytes: number;
}

export function newTurnStreamEntry(): TurnStreamEntry {
  return { consumedBytes: 0, events: [], latestTurnId: '', retainFromTs: null, compactedBytes: 0 };
}

export function turnStreamEntry({ state }: ChatEngine, path: string): TurnStreamEntry {
  let entry = state.turnStreamCache.get(path);
  if (!entry) state.turnStreamCache.set(path, (entry = newTurnStreamEntry()));
  return entry;
}

/**
 * Reads a log where the walk holds nobody up. With a start and no end, only the newest turn is read. A worker that fails
 * costs time and nothing else.
 */
export async function readTurnStreamOffThread(
  host: ChatEngine,
  path: string,
  fromByte: number,
  size: number,
  windowStartTs?: number,
  windowEndTs?: number,
): Promise<TurnStreamRead> {
  const { backgroundIo } = host.state;
  const absolutePath = join(host.storage.root, path);
  try {
    if (windowStartTs !== undefined && windowEndTs === undefined) {
      return await backgroundIo({ kind: 'turn-stream-tail', path: absolutePath, size, windowStartTs });
    }
    return await backgroundIo({
      kind: 'turn-stream-range',
      path: absolutePath,
      fromByte,
      size,
      windowStartTs,
      windowEndTs,
    });
  } catch (error) {
    host.log.dev('The turn stream worker failed:', error);
  }
  return readTurnStreamLog(storageTurnStreamSource(host.storage, path), fromByte, size, windowStartTs, windowEndTs);
}

/** The current turn as its log tells it, without the cache. */
export async function readWholeTurnStream(
  host: ChatEngine,
  projectId: string,
  threadId: string,
  turnStartTs?: number,
): Promise<FoldedTurnStream> {
  const path = turnStreamPath(projectId, threadId);
  const size = await host.storage.rawSize(path);
  if (!size) return { parts: [], startedTs: new Map(), lastActivityTs: new Map() };
  const { events } = await readTurnStreamOffThread(host, path, 0, size, turnStartTs);
  return foldTurnStreamDetailed(events, undefined, turnStartTs);
}

/** Rewrites a log to the work that no stored answer covers. Lines that were appended meanwhile follow. */
export async function compactTurnStream(
  host: ChatEngine,
  projectId: string,
  threadId: string,
  entry: TurnStreamEntry,
): Promise<void> {
  const { storage } = host;
  const path = turnStreamPath(projectId, threadId);
  const [oldest] = await completedTurnBoundaries(host, projectId, threadId);
  entry.retainFromTs = oldest?.startTs ?? null;
  if (oldest) {
    // The entry may know the newest turn only.
    const size = (await storage.rawSize(path)) ?? 0;
    const { events, latestTurnId, nextByte } = await readTurnStreamOffThread(host, path, 0, size, oldest.startTs);
    Object.assign(entry, { events, latestTurnId, consumedBytes: nextByte, fold: undefined });
  }
  const kept = entry.events.map((event) => `${JSON.stringify(event)}\n`).join('');
  await storage.rewriteRawFrom(path, entry.consumedBytes, (tail) => kept + tail);
  entry.consumedBytes = Buffer.byteLength(kept);
  entry.compactedBytes = entry.consumedBytes;
}

/** Spans between prompts that no stored answer separates, oldest first. */
async function completedTurnBoundaries(
  host: ChatEngine,
  projectId: string,
  threadId: string,
): Promise<Omit<CompletedTurn, 'parts'>[]> {
  const { messages } = await host.threadManager.loadMessagePage(projectId, threadId, undefined, COMPLETED_TURN_ROWS);
  const prompts = messages.flatMap((message, index) =>
    opensTurn(message) && message.createdAt > 0 ? [{ at: message.createdAt, index }] : [],
  );
  const spans: Omit<CompletedTurn, 'parts'>[] = [];
  for (let newer = prompts.length - 1; newer > 0; newer -= 1) {
    const [start, end] = [prompts[newer - 1], prompts[newer]];
    if (!start || !end) break;
    const between = messages.slice(start.index + 1, end.index);
    if (between.some((message) => isAgentsWork(message) && (message.visibility ?? 'conversation') === 'conversation'))
      break;
    spans.unshift({ startTs: start.at, endTs: end.at });
  }
  return spans;
}

/** When the newest work began that no stored answer covers. Steers within it opened turns of their own. */
export async function unansweredSinceTs(
  host: ChatEngine,
  projectId: string,
  threadId: string,
): Promise<number | undefined> {
  const [oldest] = await completedTurnBoundaries(host, projectId, threadId);
  return oldest?.startTs ?? currentTurnStartTs(host, projectId, threadId);
}

/** The turns of the run in flight whose work only the log holds, oldest first. */
export async function completedTurnFolds(
  host: ChatEngine,
  projectId: string,
  threadId: string,
): Promise<CompletedTurn[]> {
  const path = turnStreamPath(projectId, threadId);
  const spans = await completedTurnBoundaries(host, projectId, threadId);
  const [oldest, newest] = [spans[0], spans.at(-1)];
  const entry = turnStreamEntry(host, path);
  const retainFromTs = oldest?.startTs ?? null;
  if (entry.retainFromTs !== retainFromTs) {
    entry.retainFromTs = retainFromTs;
    delete entry.fold;
  }
  if (!oldest || !newest) return [];

  const key = `${oldest.startTs}:${newest.endTs}:${spans.length}`;
  if (entry.completed?.key === key) return entry.completed.turns;
  const size = await host.storage.rawSize(path);
  if (!size) return [];
  const { events } = await readTurnStreamOffThread(host, path, 0, size, oldest.startTs, newest.endTs);
  const { parts, lastActivityTs } = foldTurnStreamDetailed(events, undefined, oldest.startTs);
  if (parts.length === 0) return [];
  const turns = spans.map((span): CompletedTurn => ({ ...span, parts: [] }));
  for (const part of parts) {
    // What went on after a steer belongs to the turn the steer opened.
    const activity = lastActivityTs.get(part.id) ?? 0;
    turns.findLast(({ startTs }) => startTs <= activity)?.parts.push(part);
  }
  entry.completed = { key, turns: turns.filter((turn) => turn.parts.length > 0) };
  return entry.completed.turns;
}

/**
 * Before messages of a thread at rest are deleted: once they are gone, what the log still tells of them would be taken for
 * work that is yet to be stored.
 */
export async function emptyThreadStream(host: ChatEngine, projectId: string, threadId: string): Promise<void> {
  const path = turnStreamPath(projectId, threadId);
  host.state.turnStreamCache.delete(path);
  await host.storage.rewriteRawFrom(path, 0, (tail) => (tail ? '' : null));
}

/** Before a deleted thread's folder is removed: a late write must not bring it back. */
export async function forgetThreadStream(host: ChatEngine, projectId: string, threadId: string): Promise<void> {
  const path = turnStreamPath(projectId, threadId);
  host.state.turnStreamCache.delete(path);
  host.state.deletedTurnStreams.add(path);
  await host.storage.drainRaw(path).catch((error: unknown) => host.log.dev('Turn stream drain failed:', error));
}
