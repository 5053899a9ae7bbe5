import { appendFile, open, rm } from 'node:fs/promises';
import { errorCode, onErrorCode } from '../../../../lib/error-code.ts';
import type { VantleRunEvent } from '../../../../lib/vantles/service-protocol.ts';

const MAX_JOURNAL_BYTES = 512 * 1024 * 1024;
const MAX_WAITING_BYTES = 512 * 1024;
const PAGE_EVENTS = 128;
const PAGE_BYTES = 262_144;
const READ_BYTES = 256 * 1024;
const MAX_OFFSETS = 1_024;
const NEWLINE = 10;

/** What one run printed, on disk: the app reads it page by page whenever it is there. */
export class RunJournal {
  readonly #path: string;
  readonly #onFailure: (reason: string) => void;
  readonly #maxBytes: number;
  #sequence = 0;
  #bytes = 0;
  #waiting: string[] = [];
  #waitingBytes = 0;
  #written: Promise<void> = Promise.resolve();
  #drained: (() => void)[] = [];
  /** Where the line after an event begins, for readers that come back with its number. */
  readonly #offsets = new Map([[0, 0]]);

  /** `onFailure` hears why something is lost. */
  constructor(path: string, onFailure: (reason: string) => void, maxBytes = MAX_JOURNAL_BYTES) {
    this.#path = path;
    this.#onFailure = onFailure;
    this.#maxBytes = maxBytes;
  }

  /** So much waits for the disk that whoever writes should pause until `drained`. */
  get isBehind(): boolean {
    return this.#waitingBytes > MAX_WAITING_BYTES;
  }

  drained(): Promise<void> {
    return this.isBehind ? new Promise((resolve) => this.#drained.push(resolve)) : Promise.resolve();
  }

  append(stream: VantleRunEvent['stream'], text: string): void {
    this.#sequence += 1;
    const event: VantleRunEvent = { sequence: this.#sequence, stream, text };
    const line = `${JSON.stringify(event)}\n`;
    const bytes = Buffer.byteLength(line);
    // The end of a run is always told.
    if (this.#bytes + bytes > this.#maxBytes && stream !== 'exit') {
      this.#onFailure('it printed more than is kept there');
      return;
    }
    this.#bytes += bytes;
    this.#waitingBytes += bytes;
    this.#waiting.push(line);
    if (this.#waiting.length === 1) this.#written = this.#written.then(() => this.#writeWaiting());
  }

  /** Settles once everything appended so far is on disk, or lost. */
  settled(): Promise<void> {
    return this.#written;
  }

  /** Runs a job once everything appended so far is on disk; whoever waits for the journal waits for it, too. */
  afterWrites(job: () => Promise<void>): void {
    this.#written = this.#written.then(job);
  }

  async read(after: number): Promise<VantleRunEvent[]> {
    await this.settled();
    const file = await open(this.#path).catch(onErrorCode('ENOENT', undefined));
    if (file === undefined) return [];
    const events: VantleRunEvent[] = [];
    let pageBytes = 0;
    try {
      for await (const { line, end } of linesFrom(file, this.#offsets.get(after) ?? 0)) {
        const event = readEvent(line);
        if (event === undefined || event.sequence <= after) continue;
        events.push(event);
        this.#remember(event.sequence, end);
        pageBytes += line.length;
        if (events.length === PAGE_EVENTS || pageBytes >= PAGE_BYTES) break;
      }
    } finally {
      await file.close();
    }
    return events;
  }

  async remove(): Promise<void> {
    await this.settled();
    await rm(this.#path, { force: true }).catch(() => undefined);
  }

  /** All that came since the last write goes out at once. */
  async #writeWaiting(): Promise<void> {
    const lines = this.#waiting.join('');
    this.#waiting = [];
    try {
      await appendFile(this.#path, lines, { mode: 0o600 });
    } catch (error) {
      this.#onFailure(
        errorCode(error) === 'ENOSPC' ? 'the disk there is full' : 'what it printed could not be stored there',
      );
    }
    this.#waitingBytes -= Buffer.byteLength(lines);
    if (!this.isBehind) for (const resolve of this.#drained.splice(0)) resolve();
  }

  #remember(sequence: number, end: number): void {
    this.#offsets.delete(sequence);
    this.#offsets.set(sequence, end);
    const [oldest] = this.#offsets.keys();
    if (this.#offsets.size > MAX_OFFSETS && oldest !== undefined) this.#offsets.delete(oldest);
  }
}

/** Whole lines alone: a full disk may have cut one. */
async function* linesFrom(
  file: Awaited<ReturnType<typeof open>>,
  start: number,
): AsyncGenerator<{ line: Buffer; end: number }> {
  let position = start;
  // Each further one would lie in memory until it is collected.
  let buffer = Buffer.allocUnsafe(READ_BYTES);
  let filled = 0;
  for (;;) {
    if (filled === buffer.length) buffer = Buffer.concat([buffer], 2 * buffer.length);
    const { bytesRead } = await file.read(buffer, filled, buffer.length - filled, position + filled);
    if (bytesRead === 0) return;
    const read = buffer.subarray(0, (filled += bytesRead));
    let begin = 0;
    for (let end = read.indexOf(NEWLINE); end !== -1; end = read.indexOf(NEWLINE, begin)) {
      yield { line: read.subarray(begin, end), end: position + end + 1 };
      begin = end + 1;
    }
    position += begin;
    filled = read.copy(buffer, 0, begin);
  }
}

function readEvent(line: Buffer): VantleRunEvent | undefined {
  try {
    const event: VantleRunEvent = JSON.parse(line.toString('utf8'));
    return event;
  } catch {
    return undefined;
  }
}
