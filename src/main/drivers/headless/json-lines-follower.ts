import { closeSync, fstatSync, openSync, readSync, statSync } from 'node:fs';
import { LineReader } from '../../../lib/formats/line-reader.ts';
import { parseJson } from '../../../lib/formats/parse-json.ts';

const POLL_MS = 800;
const FIND_LIMIT_MS = 60_000;
const CHUNK_BYTES = 64 * 1024;

export interface FollowOptions {
  /** The file's path; nothing while it does not exist. */
  find(): string | undefined;
  /** Leaves out what the file holds already. */
  skipExisting?: boolean;
  onRecord(value: unknown): void;
  onFailure?(error: unknown): void;
}

/**
 * Follows a file to which a harness appends one JSON record a line. It reads only what is new, and synchronously: a driver
 * asks it in the middle of a record that it must judge at once, and when the process has ended, before the turn does.
 */
export class JsonLinesFollower {
  readonly #options: FollowOptions;
  readonly #lines = new LineReader();
  readonly #giveUpAfter = Date.now() + FIND_LIMIT_MS;
  readonly #timer = setInterval(() => this.poll(), POLL_MS).unref();
  #path: string | undefined;
  #offset = 0;
  #state: 'waiting' | 'reading' | 'stopped' = 'waiting';

  constructor(options: FollowOptions) {
    this.#options = options;
    if (options.skipExisting) this.#path = options.find();
    if (this.#path) this.#offset = statSync(this.#path, { throwIfNoEntry: false })?.size ?? 0;
  }

  poll(): void {
    if (this.#state !== 'waiting') return;
    this.#state = 'reading';
    try {
      this.#path ??= this.#options.find();
      if (this.#path) this.#read(this.#path);
    } catch (error) {
      this.#options.onFailure?.(error);
    }
    if (this.#state === 'reading') this.#state = 'waiting';
    if (!this.#path && Date.now() > this.#giveUpAfter) this.stop();
  }

  stop(): void {
    this.#state = 'stopped';
    clearInterval(this.#timer);
  }

  #read(path: string): void {
    const file = openSync(path, 'r');
    try {
      for (const { size } = fstatSync(file); this.#offset < size;) {
        const chunk = new Uint8Array(Math.min(CHUNK_BYTES, size - this.#offset));
        const length = readSync(file, chunk, 0, chunk.length, this.#offset);
        if (length === 0) return;
        this.#offset += length;
        for (const line of this.#lines.push(chunk.subarray(0, length))) this.#options.onRecord(parseJson(line));
      }
    } finally {
      closeSync(file);
    }
  }
}
