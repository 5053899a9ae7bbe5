import { createRequire, syncBuiltinESMExports } from 'node:module';
import { performance as realPerformance } from 'node:perf_hooks';
import { getEnvironmentData, isMainThread, setEnvironmentData } from 'node:worker_threads';

// Time that passes only when it is told to. Timers fire in their order, and between two of them all real work (files,
// programs, threads) comes to rest, so that the same steps lead to the same day however busy the machine is.
// It must be loaded before anything else, with PLAYED_TIME in the environment: `node --import ./test/world/played-time.ts`.

const NAME = 'played time';
const builtin = createRequire(import.meta.url);
const RealDate = Date;
const { setImmediate: nextRound, setTimeout: realTimeout } = globalThis;
const isPlayed = Boolean(process.env['PLAYED_TIME']);
/** Threads read the same one. */
const clock = new Float64Array(
  isPlayed && !isMainThread ? (getEnvironmentData(NAME) as unknown as SharedArrayBuffer) : new SharedArrayBuffer(8),
);
const now = (): number => Math.floor(clock[0] ?? 0);

let timers: PlayedTimer[] = [];
let lastTimer = 0;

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

/** Real work that goes on: requests to threads that have no answer yet, files and programs. */
let asked = 0;
const AT_REST = new Set([
  'MessagePort',
  'TTYWrap',
  'PipeWrap',
  'PipeServerWrap',
  'FSEventWrap',
  'StatWatcher',
  'Immediate',
]);
const isWorking = (): boolean => asked > 0 || process.getActiveResourcesInfo().some((name) => !AT_REST.has(name));

/** The time at which a day goes on. */
export function begin(at: number): void {
  clock[0] = Math.max(clock[0] ?? 0, at);
}

/** Everything that needs no time has been done. */
export async function settle(): Promise<void> {
  for (let calm = 0, rounds = 0; calm < 4; rounds += 1) {
    const isBusy = isWorking();
    calm = isBusy ? 0 : calm + 1;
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
    clock[0] = Math.max(clock[0] ?? 0, next.at);
    next.fire();
  }
  clock[0] = end;
}

if (isPlayed) {
  globalThis.Date = class extends RealDate {
    constructor(...args: unknown[]) {
      // Whatever a date is made of, it is made as before.
      super(...((args.length > 0 ? args : [now()]) as [number]));
    }
    static override now = now;
  } as DateConstructor;
}

if (isPlayed && isMainThread) {
  clock[0] = RealDate.now();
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
    #asked = 0;
    #isEnding = false;
    constructor(...args: unknown[]) {
      super(...args);
      this.on('message', (message: object) => {
        if ('log' in message || ('type' in message && message.type === 'log')) return;
        if (this.#asked > (this.#isEnding ? 1 : 0)) this.#count(-1);
      });
      this.on('exit', () => this.#count(-this.#asked));
    }
    #count(by: number): void {
      this.#asked += by;
      asked += by;
    }
    #end(): void {
      if (!this.#isEnding) this.#count(1);
      this.#isEnding = true;
    }
    postMessage(message: { request?: { kind?: string } }, ...more: unknown[]): void {
      if (message.request?.kind === 'shutdown') this.#end();
      this.#count(1);
      super.postMessage(message, ...more);
    }
    terminate(): unknown {
      this.#end();
      return super.terminate();
    }
  };
  syncBuiltinESMExports();
}
