import { hash } from 'node:crypto';
import { createRequire, syncBuiltinESMExports } from 'node:module';
import { performance as realPerformance } from 'node:perf_hooks';
import { getEnvironmentData, isMainThread, setEnvironmentData, threadId } from 'node:worker_threads';

// Time that passes only when it is told to. Timers fire in their order, and between two of them all real work (files,
// programs, threads) comes to rest, so that the same steps lead to the same day however busy the machine is.
// It must be loaded before anything else, with PLAYED_TIME in the environment: `node --import ./test/world/played-time.ts`.

const NAME = 'played time';
const builtin = createRequire(import.meta.url);
const RealDate = Date;
const { setImmediate: nextRound, setTimeout: realTimeout } = globalThis;
/** The number of this start of the app. */
const isPlayed = Boolean(process.env['PLAYED_TIME']);
const DAY_BEGINS = RealDate.UTC(2027, 0, 4, 9);
const MOST_MOMENTS = 2 ** 17;
/** The time, and behind it each moment with the time of the disk's clock at which it began. All threads read the same. */
const clock = new Float64Array(
  isPlayed && !isMainThread
    ? (getEnvironmentData(NAME) as unknown as SharedArrayBuffer)
    : new SharedArrayBuffer(16 * MOST_MOMENTS),
);
const now = (): number => Math.floor(clock[0] ?? 0);

function setClock(at: number): void {
  const moment = (clock[1] = ((clock[1] ?? 0) + 1) % (MOST_MOMENTS - 1));
  clock.set([at, RealDate.now()], 2 * moment);
  clock[0] = at;
}

/** The moment at which a file was written, by the time that the disk has noted. */
function playedTimeOf(written: number): number {
  let [first, last] = [1, clock[1] ?? 1];
  while (first < last) {
    const middle = Math.ceil((first + last) / 2);
    if ((clock[2 * middle + 1] ?? 0) <= written) first = middle;
    else last = middle - 1;
  }
  // Two writes of one moment still differ.
  return (clock[2 * first] ?? 0) + ((written * 1_000) % 1_000) / 1_000;
}

let timers: PlayedTimer[] = [];
let lastTimer = 0;
let lastThread = 0;

class PlayedTimer {
  readonly id = (lastTimer += 1);
  readonly #run: () => void;
  readonly #ms: number;
  readonly #repeats: boolean;
  at = 0;

  constructor(run: () => void, ms = 0, repeats = false) {
    this.#run = run;
    this.#ms = Math.max(1, Math.min(Number(ms) || 1, 2 ** 31));
    this.#repeats = repeats;
    this.refresh();
  }

  refresh(): this {
    this.close();
    this.at = (clock[0] ?? 0) + this.#ms;
    timers.push(this);
    return this;
  }

  fire(): void {
    this.close();
    if (this.#repeats) this.refresh();
    this.#run();
  }

  close(): this {
    timers = timers.filter((each) => each !== this);
    return this;
  }

  ref = (): this => this;
  unref = (): this => this;
  hasRef = (): boolean => true;
  [Symbol.toPrimitive] = (): number => this.id;
  [Symbol.dispose] = (): void => void this.close();
}

/** Requests to threads whose answer has not been taken, threads that end, and answers that wait to be taken. */
let asked = 0;
let ending = 0;
const answers: { thread: number; take: () => void }[] = [];
const AT_REST = new Set([
  'MessagePort',
  'TTYWrap',
  'PipeWrap',
  'PipeServerWrap',
  'FSEventWrap',
  'StatWatcher',
  'Immediate',
  // Timers of Node.js itself, such as the limit of a program that runs.
  'Timeout',
]);
/** More than a minute, in which every program has ended. */
const MOST_ROUNDS = 60_000;
let filesAtWork = 0;
const isWorking = (): boolean => filesAtWork > 0 || process.getActiveResourcesInfo().some((name) => !AT_REST.has(name));

/** The time at which a day goes on. */
export function begin(at: number): void {
  setClock(Math.max(clock[0] ?? 0, at));
}

/** Everything that needs no time has been done. */
export async function settle(): Promise<void> {
  for (let calm = 0, rounds = 0; calm < 4; rounds += 1) {
    const isBusy = isWorking() || asked > answers.length || ending > 0;
    calm = isBusy ? 0 : calm + 1;
    if (rounds > MOST_ROUNDS)
      throw new Error(
        `${asked} requests to threads, ${process.getActiveResourcesInfo().join(', ')} never come to rest.`,
      );
    // Threads overtake each other. Once all have answered, the answers are taken in the same order each time.
    if (calm > 1 || (ending > 0 && asked === answers.length)) {
      const first = answers.toSorted((a, b) => a.thread - b.thread)[0];
      if (first) {
        answers.splice(answers.indexOf(first), 1);
        first.take();
        calm = 0;
      }
    }
    await new Promise<void>((resolve) => {
      // Whoever works needs the processor more than this.
      if (isBusy && rounds > 20) realTimeout(resolve, 1);
      else nextRound(resolve);
    });
  }
}

/** Lets time pass. */
export async function play(ms: number): Promise<void> {
  const end = (clock[0] ?? 0) + ms;
  for (;;) {
    await settle();
    const [next] = timers.toSorted((a, b) => a.at - b.at || a.id - b.id);
    if (!next || next.at > end) break;
    if (next.at > (clock[0] ?? 0)) setClock(next.at);
    next.fire();
  }
  setClock(end);
}

if (isPlayed) {
  globalThis.Date = class extends RealDate {
    constructor(...args: unknown[]) {
      // Whatever a date is made of, it is made as before.
      super(...((args.length > 0 ? args : [now()]) as [number]));
    }
    static override now = now;
  } as DateConstructor;

  const withPlayedTimes = <T extends { mtimeMs: unknown; ctimeMs: unknown } | undefined>(stats: T): T => {
    if (typeof stats?.mtimeMs === 'number')
      Object.assign(stats, { mtimeMs: playedTimeOf(stats.mtimeMs), ctimeMs: playedTimeOf(Number(stats.ctimeMs)) });
    return stats;
  };
  const files = builtin('node:fs');
  for (const name of ['statSync', 'lstatSync', 'fstatSync']) {
    const read = files[name];
    files[name] = (...args: unknown[]) => withPlayedTimes(read(...args));
  }
  for (const [name, work] of Object.entries<(...args: unknown[]) => unknown>(files.promises)) {
    if (typeof work !== 'function') continue;
    files.promises[name] = (...args: unknown[]) => {
      const result = work(...args);
      if (!(result instanceof Promise)) return result;
      filesAtWork += 1;
      return result
        .finally(() => (filesAtWork -= 1))
        .then((value) => (name.endsWith('stat') ? withPlayedTimes(value) : value));
    };
  }

  // Each start and each thread of it draws other numbers, and the same ones when the day is played again.
  let drawn = 0;
  const draw = (size: number): Buffer => {
    const seed = `${process.env['PLAYED_TIME']} ${threadId} `;
    const blocks = Array.from({ length: Math.ceil(size / 64) }, () => hash('sha512', seed + (drawn += 1), 'buffer'));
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
  Object.assign(builtin('node:crypto'), {
    randomUUID,
    randomBytes: (size: number, done?: (error: null, bytes: Buffer) => void) =>
      done ? process.nextTick(done, null, draw(size)) : draw(size),
    randomFillSync: fill,
  });
  Object.assign(crypto, { randomUUID, getRandomValues: fill });
  syncBuiltinESMExports();
}

if (isPlayed && isMainThread) {
  setClock(DAY_BEGINS);
  setEnvironmentData(NAME, clock.buffer as never);
  const start = (run: (...args: unknown[]) => void, ms?: number, ...args: unknown[]) =>
    new PlayedTimer(() => run(...args), ms);
  const repeat = (run: (...args: unknown[]) => void, ms?: number, ...args: unknown[]) =>
    new PlayedTimer(() => run(...args), ms, true);
  const end = (timer?: PlayedTimer | number): void => {
    timers.find((each) => each === timer || each.id === Number(timer))?.close();
  };
  const pause = (ms?: number, value?: unknown, { signal }: { signal?: AbortSignal } = {}) =>
    new Promise((resolve, reject) => {
      const refuse = () =>
        reject(
          Object.assign(new Error('The operation was aborted'), {
            name: 'AbortError',
            code: 'ABORT_ERR',
            cause: signal?.reason,
          }),
        );
      if (signal?.aborted) return refuse();
      const timer = start(() => {
        signal?.removeEventListener('abort', stop);
        resolve(value);
      }, ms);
      const stop = () => {
        timer.close();
        refuse();
      };
      signal?.addEventListener('abort', stop, { once: true });
    });
  const played = { setTimeout: start, setInterval: repeat, clearTimeout: end, clearInterval: end };
  Object.defineProperty(start, Symbol.for('nodejs.util.promisify.custom'), { value: pause });
  Object.assign(globalThis, played);
  Object.assign(builtin('node:timers'), played);
  Object.assign(builtin('node:timers/promises'), { setTimeout: pause });
  AbortSignal.timeout = (ms) => {
    const ended = new AbortController();
    start(() => ended.abort(new DOMException('The operation was aborted due to timeout', 'TimeoutError')), ms);
    return ended.signal;
  };
  const began = now();
  realPerformance.now = () => (clock[0] ?? 0) - began;

  const threads = builtin('node:worker_threads');
  threads.Worker = class extends threads.Worker {
    /** Each request has one answer. */
    #asked = 0;
    #isEnding = false;
    constructor(...args: unknown[]) {
      super(...args);
      this.on('exit', () => {
        asked -= this.#asked;
        this.#asked = 0;
        if (this.#isEnding) ending -= 1;
      });
    }
    postMessage(message: { request?: { kind?: string } }, ...more: unknown[]): void {
      this.#asked += 1;
      asked += 1;
      super.postMessage(message, ...more);
      if (message.request?.kind === 'shutdown') this.#end();
    }
    emit(event: string, ...args: { type?: string }[]): boolean {
      const isAnswer = event === 'message' && this.#asked > 0 && args[0]?.type !== 'log' && !('log' in (args[0] ?? {}));
      if (!isAnswer) return super.emit(event, ...args);
      const take = () => {
        if (this.#asked > 0) asked -= 1;
        this.#asked = Math.max(0, this.#asked - 1);
        super.emit(event, ...args);
      };
      return answers.push({ thread: this.#id, take }) > 0;
    }
    terminate(): unknown {
      this.#end();
      return super.terminate();
    }
    readonly #id = (lastThread += 1);
    #end(): void {
      if (!this.#isEnding) ending += 1;
      this.#isEnding = true;
    }
  };
  syncBuiltinESMExports();
}
