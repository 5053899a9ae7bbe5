import { hash } from 'node:crypto';
import { constants, openSync, readSync, writeSync } from 'node:fs';
import { createRequire, syncBuiltinESMExports } from 'node:module';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { Readable } from 'node:stream';

// Time that passes only when it is told to. Timers fire in their order, and between two of them all real work comes to rest, so
// that the same steps lead to the same day however busy the machine is. It must be loaded before the app.

/** The number of this start of the app; nothing in the process that only starts it. */
const START = process.env['PLAYED_TIME'];
const builtin = createRequire(import.meta.url);
const RealDate = Date;
const { setImmediate: nextRound, setTimeout: soon } = globalThis;

/** Each moment with the time of the disk's clock at which it began. */
const moments: { at: number; real: number }[] = [];
let time = 0;

/** Where the day stands, also when an app ends in the middle of it. */
const clock = START ? openSync(join(homedir(), 'clock'), constants.O_RDWR | constants.O_CREAT) : 0;

/** The day goes on where other apps have left it. */
export function catchUp(): void {
  const at = new Float64Array(1);
  readSync(clock, at, 0, 8, 0);
  begin(Math.max(time, at[0] ?? 0));
}

function begin(at: number): void {
  time = at;
  writeSync(clock, new Float64Array([at]), 0, 8, 0);
  moments.push({ at, real: RealDate.now() });
}

/** The moment at which a file was written, by the time that the disk has noted. Two writes of one moment still differ. */
function playedTimeOf(written: number): number {
  let [from, to] = [0, moments.length];
  while (from < to) {
    const middle = (from + to) >> 1;
    if ((moments[middle]?.real ?? 0) <= written) from = middle + 1;
    else to = middle;
  }
  return (moments[from - 1]?.at ?? 0) + ((written * 1_000) % 1_000) / 1_000;
}

/** Those of one moment stand in the order in which they were set. */
const timers = new Set<PlayedTimer>();

class PlayedTimer {
  readonly #run: () => void;
  readonly #ms: number;
  readonly #repeats: boolean;
  at = 0;

  constructor(run: () => void, ms: unknown, repeats = false) {
    this.#run = run;
    this.#ms = Math.max(1, Math.min(Math.round(Number(ms)) || 1, 2 ** 31));
    this.#repeats = repeats;
    this.refresh();
  }

  refresh(): this {
    this.close();
    this.at = time + this.#ms;
    timers.add(this);
    return this;
  }

  fire(): void {
    this.close();
    if (this.#repeats) this.refresh();
    this.#run();
  }

  close(): void {
    timers.delete(this);
  }

  ref = (): this => this;
  unref = (): this => this;
  hasRef = (): boolean => true;
  [Symbol.dispose] = (): void => this.close();
}

let atWork = 0;

/** Time waits for it. */
export function awaited<T>(work: Promise<T>): Promise<T> {
  atWork += 1;
  return work.finally(() => (atWork -= 1));
}

/** What only listens. A timer that is left is one of Node.js itself. */
const AT_REST = new Set([
  'TTYWrap',
  'PipeWrap',
  'PipeServerWrap',
  'TCPServerWrap',
  'FSEventWrap',
  'StatWatcher',
  'MessagePort',
  'Timeout',
]);
const isWorking = (): boolean => atWork > 0 || process.getActiveResourcesInfo().some((name) => !AT_REST.has(name));
const ROUNDS_OF_REST = 3;
const LONGEST_MS = 60_000;

/** Everything that needs no time has been done. */
export async function settle(): Promise<void> {
  const began = RealDate.now();
  for (let calm = 0, rounds = 0; calm < ROUNDS_OF_REST; calm += 1, rounds += 1) {
    // Whoever works needs the processor more than this.
    await new Promise((resolve) => (rounds % 100 < 99 ? nextRound(resolve) : soon(resolve, 1)));
    if (isWorking()) calm = -1;
    if (RealDate.now() - began > LONGEST_MS)
      throw new Error(`${process.getActiveResourcesInfo().join(', ')} never come to rest.`);
  }
}

/** Has other apps live as far as this one, so that their timers fire in one order. Answers when the next one of theirs does. */
let share: ((until: number) => Promise<number>) | undefined;
let othersDue = 0;
export const shareTime = (letLive?: typeof share): void => void ([share, othersDue] = [letLive, 0]);
/** What others have written to the disk is seen as soon. */
const SEEN_WITHIN_MS = 500;

export const nextDue = (): number => Math.min(...[...timers].map(({ at }) => at), Number.MAX_SAFE_INTEGER);

/** Lets time pass. */
export async function play(ms: number): Promise<void> {
  const end = time + ms;
  for (;;) {
    await settle();
    const next = [...timers].toSorted((a, b) => a.at - b.at)[0];
    const until = Math.min(next?.at ?? end, end);
    if (share && until >= othersDue) {
      othersDue = Math.min(await share(until), until + SEEN_WITHIN_MS);
      continue;
    }
    if (!next || next.at > end) return begin(end);
    if (next.at > time) begin(next.at);
    next.fire();
  }
}

if (START) {
  time = RealDate.UTC(2027, 0, 4, 9);
  const now = () => time;
  globalThis.Date = class extends RealDate {
    constructor(...args: unknown[]) {
      // Whatever a date is made of, it is made as before.
      super(...((args.length > 0 ? args : [now()]) as [number]));
    }
    static override now = now;
  } as DateConstructor;
  const began = time;
  performance.now = () => time - began;

  const start = (run: (...args: unknown[]) => void, ms?: number, ...args: unknown[]) =>
    new PlayedTimer(() => run(...args), ms);
  // Whoever looks every other second looks for news that got lost. Here none does, and two apps would take turns for each look.
  const repeat = (run: (...args: unknown[]) => void, ms?: number, ...args: unknown[]) =>
    new PlayedTimer(() => run(...args), ms === 2_000 ? 20_000 : ms, true);
  const end = (timer: unknown): void => {
    if (timer instanceof PlayedTimer) timer.close();
  };
  const pause = (ms?: number, value?: unknown, { signal }: { signal?: AbortSignal } = {}) =>
    new Promise((resolve, reject) => {
      const timer = start(() => resolve(value), ms);
      const stop = () => {
        timer.close();
        reject(new DOMException('The operation was aborted', 'AbortError'));
      };
      if (signal?.aborted) stop();
      signal?.addEventListener('abort', stop, { once: true });
    });
  const played = { setTimeout: start, setInterval: repeat, clearTimeout: end, clearInterval: end };
  Object.assign(globalThis, played);
  Object.assign(builtin('node:timers'), played);
  Object.assign(builtin('node:timers/promises'), { setTimeout: pause });
  AbortSignal.timeout = (ms) => {
    const ended = new AbortController();
    start(() => ended.abort(new DOMException('The operation was aborted due to timeout', 'TimeoutError')), ms);
    return ended.signal;
  };

  const withPlayedTimes = <T>(stats: T & { mtimeMs?: unknown; ctimeMs?: unknown }): T => {
    if (typeof stats?.mtimeMs === 'number')
      Object.assign(stats, { mtimeMs: playedTimeOf(stats.mtimeMs), ctimeMs: playedTimeOf(Number(stats.ctimeMs)) });
    return stats;
  };
  const files = builtin('node:fs');
  for (const name of ['statSync', 'lstatSync', 'fstatSync']) {
    const read = files[name];
    files[name] = (...args: unknown[]) => withPlayedTimes(read(...args));
  }
  // All work on files is done at once, so that nothing overtakes it.
  const { promises } = files;
  for (const name of Object.keys(promises))
    if (files[`${name}Sync`]) promises[name] = async (...args: unknown[]) => files[`${name}Sync`](...args);
  promises.glob = async function* (...args: unknown[]) {
    yield* files.globSync(...args);
  };
  promises.opendir = async (path: string) => files.readdirSync(path, { withFileTypes: true });
  const atOnce = { ...files };
  promises.open = async (...args: unknown[]) => {
    const fd = atOnce['openSync'](...args);
    const does =
      (work: string) =>
      async (...more: unknown[]) =>
        atOnce[work](fd, ...more);
    return {
      fd,
      ...Object.fromEntries(
        ['readFile', 'writeFile', 'appendFile', 'close'].map((name) => [name, does(`${name}Sync`)]),
      ),
      ...Object.fromEntries(
        ['stat', 'sync', 'truncate', 'chmod', 'utimes'].map((name) => [name, does(`f${name}Sync`)]),
      ),
      read: async (buffer: Buffer, ...place: unknown[]) => ({
        buffer,
        bytesRead: atOnce['readSync'](fd, buffer, ...place),
      }),
      createReadStream: () => Readable.from([atOnce['readFileSync'](fd)]),
      [Symbol.asyncDispose]: does('closeSync'),
    };
  };

  // Each start draws other numbers, and the same ones when the day is played again.
  let drawn = 0;
  const draw = (size: number): Buffer => {
    const blocks = Array.from({ length: Math.ceil(size / 64) }, () =>
      hash('sha512', `${START} ${(drawn += 1)}`, 'buffer'),
    );
    return Buffer.concat(blocks, size);
  };
  const fill = <T extends ArrayBufferView>(view: T): T => {
    new Uint8Array(view.buffer, view.byteOffset, view.byteLength).set(draw(view.byteLength));
    return view;
  };
  const randomUUID = () =>
    draw(16)
      .toString('hex')
      .replace(/(.{8})(.{4}).(.{3}).(.{3})(.{12})/, '$1-$2-4$3-8$4-$5');
  Math.random = () => draw(4).readUInt32LE() / 2 ** 32;
  Object.assign(builtin('node:crypto'), { randomUUID, randomBytes: draw, randomFillSync: fill });
  Object.assign(crypto, { randomUUID, getRandomValues: fill });
  syncBuiltinESMExports();
}
