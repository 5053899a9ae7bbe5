import { open } from 'node:fs/promises';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { onErrorCode } from '../../lib/error-code.ts';
import { parseJson } from '../../lib/formats/parse-json.ts';
import type { TurnStreamEvent, TurnStreamRead } from '../../lib/types/turn-stream.ts';
import { isRecord } from '../../lib/validation.ts';

/** Readers of a thread's turn stream log, which grows to hundreds of megabytes. Workers and remote machines run them too. */

const READ_CHUNK_BYTES = 2_097_152;
const TAIL_CHUNK_BYTES = 524_288;
/** How far behind the newest turn's start a record that was appended late is still looked for, in characters. */
const TAIL_LOOKBACK_BYTES = 65_536;
const LINE_FEED = 10;
const SNAPSHOT_MARK = Buffer.from('"kind":"part.updated"');
const TURN_MARK = Buffer.from('"turnId":"');
const TIME_MARK = Buffer.from('","ts":');

/** Relative to the configuration root. */
export function turnStreamPath(projectId: string, threadId: string): string {
  return `projects/${projectId}/threads/${threadId}/stream.jsonl`;
}

export interface TurnStreamChunk {
  buffer: Uint8Array;
  /** The offset just past the bytes read. */
  nextByte: number;
}

export interface TurnStreamSource {
  /** At most `length` bytes from an offset; nothing when the log does not exist. */
  readChunk(fromByte: number, length: number): Promise<TurnStreamChunk | undefined>;
}

/** Reads a log by its absolute path. */
export function fileTurnStreamSource(path: string): TurnStreamSource {
  return {
    async readChunk(fromByte, length) {
      const file = await open(path, 'r').catch(onErrorCode('ENOENT', undefined));
      if (!file) return undefined;
      try {
        const { size } = await file.stat();
        const buffer = Buffer.allocUnsafe(Math.max(0, Math.min(length, size - fromByte)));
        let filled = 0;
        while (filled < buffer.length) {
          const { bytesRead } = await file.read(buffer, filled, buffer.length - filled, fromByte + filled);
          if (bytesRead === 0) break;
          filled += bytesRead;
        }
        return { buffer: buffer.subarray(0, filled), nextByte: fromByte + filled };
      } finally {
        await file.close();
      }
    },
  };
}

/** The part of the configuration store that reads a log. */
export interface RawChunkStore {
  readRawChunk(relativePath: string, fromByte: number, length: number): Promise<TurnStreamChunk | null | undefined>;
}

export function storageTurnStreamSource(storage: RawChunkStore, relativePath: string): TurnStreamSource {
  return {
    async readChunk(fromByte, length) {
      return (await storage.readRawChunk(relativePath, fromByte, length)) ?? undefined;
    },
  };
}

/**
 * Reads forward. The window runs from `windowStartTs` up to, but not including, `windowEndTs`. From before it comes only
 * the newest snapshot of each part that the window goes on with, and what was added to that.
 */
export async function readTurnStreamLog(
  source: TurnStreamSource,
  fromByte: number,
  size: number,
  windowStartTs?: number,
  windowEndTs?: number,
): Promise<TurnStreamRead> {
  const window = new ForwardWindow(windowStartTs, windowEndTs);
  let offset = Math.min(Math.max(0, fromByte), Math.max(0, size));
  let nextByte = offset;
  /** The start of a line whose end has not been read. */
  let carry: Uint8Array[] = [];
  while (offset < size) {
    const chunk = await source.readChunk(offset, READ_CHUNK_BYTES);
    if (!chunk || chunk.buffer.length === 0) break;
    offset = chunk.nextByte;
    const end = chunk.buffer.lastIndexOf(LINE_FEED) + 1;
    if (end > 0) {
      const lines = Buffer.concat([...carry, chunk.buffer.subarray(0, end)]);
      window.absorb(lines, nextByte);
      nextByte += lines.length;
      carry = [];
    }
    carry.push(chunk.buffer.subarray(end));
    await nextTurn();
  }
  return {
    events: [...(await window.readBaselines(source)), ...window.events],
    latestTurnId: window.latestTurnId,
    nextByte,
  };
}

/**
 * Reads the newest turn from the end of the log, at a cost that follows the turn and not the thread's history. Without a
 * start the whole log is read.
 */
export async function readTurnStreamTail(
  source: TurnStreamSource,
  size: number,
  windowStartTs?: number,
): Promise<TurnStreamRead> {
  if (size <= 0) return { events: [], latestTurnId: '', nextByte: 0 };
  if (windowStartTs === undefined) return readTurnStreamLog(source, 0, size);
  const window = new BackwardWindow(windowStartTs);
  let cursor = size;
  let nextByte: number | undefined;
  /** The end of a line whose start lies further back. */
  let carry: Uint8Array[] = [];
  while (cursor > 0 && !window.isComplete()) {
    const start = Math.max(0, cursor - TAIL_CHUNK_BYTES);
    const chunk = await source.readChunk(start, cursor - start);
    cursor = start;
    let bytes = chunk?.buffer ?? new Uint8Array();
    if (nextByte === undefined) {
      // A write may still be landing: what follows the last line feed is no line yet.
      const end = bytes.lastIndexOf(LINE_FEED) + 1;
      if (end > 0) nextByte = start + end;
      bytes = bytes.subarray(0, end);
    }
    const lineStart = start === 0 ? 0 : bytes.indexOf(LINE_FEED) + 1;
    if (start > 0 && lineStart === 0) {
      carry.unshift(bytes);
      continue;
    }
    window.absorb(Buffer.concat([bytes.subarray(lineStart), ...carry]));
    carry = [bytes.subarray(0, lineStart)];
  }
  return window.answer(nextByte ?? 0);
}

interface LinePlace {
  fromByte: number;
  length: number;
}

/** Collects a window from lines that come oldest first. */
class ForwardWindow {
  readonly events: TurnStreamEvent[] = [];
  latestTurnId = '';
  readonly #start: number;
  readonly #end: number;
  /**
   * Where the newest snapshot of each part from before the window stands; a part keeps the place of its first. The
   * history of a long thread has far more of them than the window will need, so none is held in memory.
   */
  readonly #baselines = new Map<string, LinePlace>();
  /** The end of the last line from before the window. */
  #endOfEarlier = 0;

  constructor(start = -Infinity, end = Infinity) {
    this.#start = start;
    this.#end = end;
  }

  /** Whole lines, the first of which begins at the given offset of the log. */
  absorb(lines: Buffer, fromByte: number): void {
    for (const line of splitLines(lines)) {
      this.#absorbLine(line, fromByte + line.byteOffset - lines.byteOffset);
    }
  }

  async readBaselines(source: TurnStreamSource): Promise<TurnStreamEvent[]> {
    const live = new Set(this.events.map(partIdOf));
    const baselines: TurnStreamEvent[] = [];
    for (const [partId, { fromByte, length }] of this.#baselines) {
      if (!live.has(partId)) continue;
      const chunk = await source.readChunk(fromByte, length);
      const event = chunk && parseEvent(Buffer.from(chunk.buffer));
      // A log that is rewritten while it is read has other lines there.
      if (event?.kind !== 'part.updated' || event.part.id !== partId) continue;
      baselines.push(event);
      if ('text' in event.part) baselines.push(...(await this.#readAdded(source, partId, fromByte + length)));
    }
    return baselines;
  }

  async #readAdded(source: TurnStreamSource, partId: string, fromByte: number): Promise<TurnStreamEvent[]> {
    const length = this.#endOfEarlier - fromByte;
    const chunk = length > 0 ? await source.readChunk(fromByte, length) : undefined;
    const name = JSON.stringify(partId);
    return splitLines(Buffer.from(chunk?.buffer ?? [])).flatMap((line) => {
      const event = line.includes(name) ? parseEvent(line) : undefined;
      return event?.kind === 'part.delta' && event.partId === partId && event.ts < this.#start ? [event] : [];
    });
  }

  #absorbLine(line: Buffer, fromByte: number): void {
    const time = cheapTs(line);
    if (time !== undefined && time < this.#start) this.#endOfEarlier = fromByte + line.length;
    if (time !== undefined && (time >= this.#end || (time < this.#start && !line.includes(SNAPSHOT_MARK)))) return;
    const event = parseEvent(line);
    if (!event || event.ts >= this.#end) return;
    if (event.ts >= this.#start) this.events.push(event);
    else if (event.kind === 'part.updated') this.#baselines.set(event.part.id, { fromByte, length: line.length });
    else return;
    this.latestTurnId = event.turnId || this.latestTurnId;
  }
}

/** Collects a window from lines that come newest first. */
class BackwardWindow {
  readonly #start: number;
  readonly #events: TurnStreamEvent[] = [];
  /** Its newest snapshot from before the window, behind what was added to that. */
  readonly #seeds = new Map<string, TurnStreamEvent[]>();
  readonly #snapshotted = new Set<string>();
  /** Parts that the window only appends to, as far as it has been read. */
  readonly #needsSeed = new Set<string>();
  /** Those of them whose baseline has not been met. */
  readonly #unseeded = new Set<string>();
  #latestTurnId = '';
  #pastBoundary = 0;

  constructor(start: number) {
    this.#start = start;
  }

  absorb(lines: Buffer): void {
    for (const line of splitLines(lines).toReversed()) this.#absorbLine(line);
  }

  /**
   * A part that still needs its baseline keeps the walk going even once one was found: such a turn was under way at its
   * start, and records of it may lie anywhere before.
   */
  isComplete(): boolean {
    if (this.#events.length === 0) return this.#pastBoundary > 0;
    return this.#pastBoundary >= TAIL_LOOKBACK_BYTES && this.#needsSeed.size === 0;
  }

  answer(nextByte: number): TurnStreamRead {
    // A snapshot is a part's whole state, so with one inside the window no baseline is needed.
    const seeds = [...this.#seeds].filter(([id]) => !this.#snapshotted.has(id) && !this.#unseeded.has(id));
    return {
      events: [...this.#events, ...seeds.flatMap(([, seed]) => seed)].toReversed(),
      latestTurnId: this.#latestTurnId,
      nextByte,
    };
  }

  #absorbLine(line: Buffer): void {
    const time = cheapTs(line);
    const early = time !== undefined && time < this.#start;
    const event =
      early && !this.#unseeded.keys().some((id) => line.includes(JSON.stringify(id))) ? undefined : parseEvent(line);
    if (early || (event && event.ts < this.#start)) {
      if (this.#pastBoundary < TAIL_LOOKBACK_BYTES) this.#pastBoundary += line.toString().length + 1;
      if (event) this.#offerSeed(event);
    } else if (event) {
      this.#keep(event);
    }
  }

  #keep(event: TurnStreamEvent): void {
    const partId = partIdOf(event);
    if (event.kind === 'part.updated') {
      this.#snapshotted.add(partId);
      this.#needsSeed.delete(partId);
      this.#unseeded.delete(partId);
    } else if (!this.#snapshotted.has(partId)) {
      this.#needsSeed.add(partId);
      if (!this.#seeds.has(partId)) {
        this.#seeds.set(partId, []);
        this.#unseeded.add(partId);
      }
    }
    this.#events.push(event);
    this.#latestTurnId ||= event.turnId;
  }

  #offerSeed(event: TurnStreamEvent): void {
    const id = partIdOf(event);
    if (!this.#unseeded.has(id)) return;
    this.#seeds.get(id)?.push(event);
    if (event.kind === 'part.updated') this.#unseeded.delete(id);
  }
}

function partIdOf(event: TurnStreamEvent): string {
  return event.kind === 'part.updated' ? event.part.id : event.partId;
}

/** Lines without their line feeds, as views of the bytes: most are judged without being decoded. */
function splitLines(bytes: Buffer): Buffer[] {
  const lines: Buffer[] = [];
  for (let start = 0; start < bytes.length;) {
    const end = bytes.indexOf(LINE_FEED, start);
    const next = end === -1 ? bytes.length : end;
    if (next > start) lines.push(bytes.subarray(start, next));
    start = next + 1;
  }
  return lines;
}

/**
 * The time of a line without parsing it. The format puts `ts` right behind `turnId`, and no free text ahead of them can
 * hold the marks, since its quotes are escaped.
 */
function cheapTs(line: Buffer): number | undefined {
  const turn = line.indexOf(TURN_MARK);
  const time = turn === -1 ? -1 : line.indexOf(TIME_MARK, turn);
  if (time === -1) return undefined;
  const start = time + TIME_MARK.length;
  let end = start;
  while (isDigit(line[end])) end += 1;
  return end === start ? undefined : Number(line.toString('latin1', start, end));
}

function isDigit(byte: number | undefined): boolean {
  return byte !== undefined && byte >= 48 && byte <= 57;
}

/** A line that is damaged or of another kind is no event. */
function parseEvent(line: Buffer): TurnStreamEvent | undefined {
  const event = parseJson(line.toString());
  return isTurnStreamEvent(event) ? event : undefined;
}

function isTurnStreamEvent(value: unknown): value is TurnStreamEvent {
  if (!isRecord(value) || typeof value['ts'] !== 'number') return false;
  return value['kind'] === 'part.delta' || (value['kind'] === 'part.updated' && isRecord(value['part']));
}
