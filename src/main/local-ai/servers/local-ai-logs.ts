import { createHash } from 'node:crypto';
import { type FSWatcher, watch } from 'node:fs';
import { mkdir, open, stat } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { StringDecoder } from 'node:string_decoder';
import { stripVTControlCharacters } from 'node:util';
import { KeyedQueue } from '../../../lib/async/keyed-queue.ts';

const TAIL_BYTES = 128 * 1024;
const MAX_LINES = 400;

/** The log files of the user's model servers, one for each row. */
export class LocalAiLogs {
  readonly #folder: string;
  /** One for each row: the page's last question decides. */
  readonly #followers = new Map<string, LogFollower>();

  constructor(folder: string) {
    this.#folder = folder;
  }

  pathOf(entryId: string): string {
    // A row's id is any text.
    return join(this.#folder, `${createHash('sha256').update(entryId).digest('hex').slice(0, 32)}.log`);
  }

  /** The last lines, as a terminal would show them. */
  async tail(entryId: string): Promise<string[]> {
    // A server can't make the folder that it is to write into.
    await mkdir(this.#folder, { recursive: true, mode: 0o700 });
    const path = this.pathOf(entryId);
    const size = await sizeOf(path);
    if (size === undefined) return [];
    const start = Math.max(0, size - TAIL_BYTES);
    const lines = terminalLines((await readRange(path, start, size)).toString('utf8'));
    return (start > 0 ? lines.slice(1) : lines).slice(-MAX_LINES);
  }

  /** `deliver` gets what is appended from now on, and answers false once nobody listens. */
  async follow(entryId: string, deliver: (text: string) => boolean): Promise<void> {
    const path = this.pathOf(entryId);
    const offset = (await sizeOf(path)) ?? 0;
    this.unfollow(entryId);
    const follower = new LogFollower(path, offset, (text) => {
      if (!deliver(text) && this.#followers.get(entryId) === follower) this.unfollow(entryId);
    });
    this.#followers.set(entryId, follower);
    follower.start(this.#folder);
  }

  unfollow(entryId: string): void {
    this.#followers.get(entryId)?.stop();
    this.#followers.delete(entryId);
  }

  dispose(): void {
    for (const entryId of this.#followers.keys()) this.unfollow(entryId);
  }
}

class LogFollower {
  readonly #path: string;
  readonly #deliver: (text: string) => void;
  readonly #reads = new KeyedQueue();
  #offset: number;
  #decoder = new StringDecoder('utf8');
  #watcher: FSWatcher | undefined;
  #isStopped = false;

  constructor(path: string, offset: number, deliver: (text: string) => void) {
    this.#path = path;
    this.#offset = offset;
    this.#deliver = deliver;
  }

  start(folder: string): void {
    try {
      this.#watcher = watch(folder, { persistent: false }, (_event, name) => {
        if (name === null || name === basename(this.#path)) this.#read();
      });
      this.#watcher.on('error', () => undefined);
    } catch {
      // The log can be read again at any time.
    }
  }

  stop(): void {
    this.#isStopped = true;
    this.#watcher?.close();
  }

  #read(): void {
    void this.#reads.run(this.#path, () => this.#readNews()).catch(() => undefined);
  }

  async #readNews(): Promise<void> {
    const size = await sizeOf(this.#path);
    if (this.#isStopped || size === undefined || size === this.#offset) return;
    if (size < this.#offset) {
      // Another start of the server has begun the file anew.
      this.#offset = 0;
      this.#decoder = new StringDecoder('utf8');
    }
    const news = await readRange(this.#path, this.#offset, size);
    this.#offset += news.length;
    const text = this.#decoder.write(news);
    if (!this.#isStopped && text !== '') this.#deliver(text);
  }
}

/** Without colours, and with each line as its last rewriting left it. */
export function terminalLines(text: string): string[] {
  const lines = stripVTControlCharacters(text)
    .split('\n')
    .map((line) => line.replace(/\r+$/, '').replace(/^.*\r/, ''));
  return lines.at(-1) === '' ? lines.slice(0, -1) : lines;
}

async function sizeOf(path: string): Promise<number | undefined> {
  return stat(path).then(
    ({ size }) => size,
    () => undefined,
  );
}

async function readRange(path: string, start: number, end: number): Promise<Buffer> {
  await using file = await open(path);
  const buffer = Buffer.alloc(end - start);
  const { bytesRead } = await file.read(buffer, 0, buffer.length, start);
  return buffer.subarray(0, bytesRead);
}
