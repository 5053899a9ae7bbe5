import fs from 'node:fs';
import { createRequire } from 'node:module';
import { tmpdir } from 'node:os';

// Time that passes only when it is told to. Timers fire in their order, and between two of them all real work comes to rest, so
// that the same steps lead to the same day however busy the machine is.

const RealDate = Date;
const { setImmediate: nextRound, setTimeout: soon } = globalThis;
const { statSync, utimesSync } = fs;
const BEGIN = RealDate.UTC(2027, 0, 4, 9);

/** Each moment with the time of the disk's clock at which it began. */
let moments: { at: number; real: number }[] = [];
let time = BEGIN;
let drawn = 1;

export function beginDay(): void {
  timers.clear();
  [moments, drawn] = [[], 1];
  begin(BEGIN);
}

function begin(at: number): void {
  time = at;
  // What was written in this millisecond is older, and stays so.
  moments.push({ at, real: RealDate.now() + 1 });
}

/** Nothing happens meanwhile. What was due is late. */
export const leap = (ms: number): void => begin(time + ms);

/** The moment at which a file was written, by the time that the disk has noted. Two writes of one moment still differ. */
export function playedTimeOf(written: number): number {
  let [from, to] = [0, moments.length];
  while (from < to) {
    const middle = (from + to) >> 1;
    if ((moments[middle]?.real ?? 0) <= written) from = middle + 1;
    else to = middle;
  }
  return (moments[from - 1]?.at ?? 0) + ((written * 1_000) % 1_000) / 1_000;
}

/** Until the disk gives what is written the time of this moment: its clock goes in steps, and a busy machine is late with them. */
export function awaitDisk(): void {
  const folder = tmpdir();
  const { real = 0 } = moments.at(-1) ?? {};
  do utimesSync(folder, 0, 0);
  while (statSync(folder).ctimeMs < real);
}

/** Whose timers these are: they end with it. */
export interface Owner {
  readonly hasEnded: boolean;
}

/** Those of one moment stand in the order in which they were set. */
const timers = new Set<PlayedTimer>();

class PlayedTimer {
  readonly #owner: Owner;
  readonly #run: () => void;
  readonly #ms: number;
  readonly #repeats: boolean;
  at = 0;

  constructor(owner: Owner, run: () => void, ms: unknown, repeats = false) {
    this.#owner = owner;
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
    if (this.#owner.hasEnded) return;
    if (this.#repeats) this.refresh();
    try {
      this.#run();
    } catch (error) {
      if (!this.#owner.hasEnded) throw error;
    }
  }

  close(): void {
    timers.delete(this);
  }

  ref = (): this => this;
  unref = (): this => this;
  hasRef = (): boolean => true;
  [Symbol.dispose] = (): void => this.close();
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
const isWorking = (): boolean => process.getActiveResourcesInfo().some((name) => !AT_REST.has(name));
const ROUNDS_OF_REST = 3;
const LONGEST_MS = 60_000;

let settling: Promise<void> | undefined;

/** Everything that needs no time has been done. Whoever asks beside another would take them for work. */
export function settle(): Promise<void> {
  return (settling ??= comeToRest().finally(() => (settling = undefined)));
}

async function comeToRest(): Promise<void> {
  const began = RealDate.now();
  for (let calm = 0, rounds = 0; calm < ROUNDS_OF_REST; calm += 1, rounds += 1) {
    // Whoever works needs the processor more than this.
    await new Promise((resolve) => (rounds % 100 < 99 ? nextRound(resolve) : soon(resolve, 1)));
    if (isWorking()) calm = -1;
    if (RealDate.now() - began > LONGEST_MS)
      throw new Error(`${process.getActiveResourcesInfo().join(', ')} never come to rest.`);
  }
}

/** Lets time pass, for whoever lives to see the end of it. */
export async function play(ms: number, owner: Owner): Promise<void> {
  const end = time + ms;
  for (;;) {
    await settle();
    if (owner.hasEnded) return new Promise(() => {});
    const next = [...timers].reduce<PlayedTimer | undefined>((a, b) => (a && a.at <= b.at ? a : b), undefined);
    if (!next || next.at > end) return begin(end);
    if (next.at > time) begin(next.at);
    next.fire();
  }
}

/** In the place of those that Node.js has. */
export function timersOf(owner: Owner) {
  const setTimeout = (run: (...args: unknown[]) => void, ms?: number, ...args: unknown[]) =>
    new PlayedTimer(owner, () => run(...args), ms);
  const setInterval = (run: (...args: unknown[]) => void, ms?: number, ...args: unknown[]) =>
    new PlayedTimer(owner, () => run(...args), ms, true);
  const clearTimeout = (timer: unknown): void => {
    if (timer instanceof PlayedTimer) timer.close();
  };
  const pause = (ms?: number, value?: unknown, { signal }: { signal?: AbortSignal } = {}) =>
    new Promise((resolve, reject) => {
      const timer = setTimeout(() => resolve(value), ms);
      const stop = () => {
        timer.close();
        reject(new DOMException('The operation was aborted', 'AbortError'));
      };
      if (signal?.aborted) stop();
      signal?.addEventListener('abort', stop, { once: true });
    });
  return { setTimeout, setInterval, clearTimeout, clearInterval: clearTimeout, pause };
}

const now = () => time;
globalThis.Date = class extends RealDate {
  constructor(...args: unknown[]) {
    // Whatever a date is made of, it is made as before.
    super(...((args.length > 0 ? args : [now()]) as [number]));
  }
  static override now = now;
} as DateConstructor;
performance.now = () => time - BEGIN;
AbortSignal.timeout = (ms) => {
  const ended = new AbortController();
  const end = () => ended.abort(new DOMException('The operation was aborted due to timeout', 'TimeoutError'));
  timersOf({ hasEnded: false }).setTimeout(end, ms);
  return ended.signal;
};

/** The same numbers when the day is played again. */
function random(): number {
  drawn = (drawn * 48_271) % 0x7fffffff;
  return drawn / 0x7fffffff;
}
/** In the place of `Math`, from which Node.js draws, too. */
export const mathematics: typeof Math = Object.create(Math, { random: { value: random } });
const draw = (size: number): Buffer => Buffer.from(Array.from({ length: size }, () => random() * 256));
const fill = <T extends ArrayBufferView>(view: T): T => {
  new Uint8Array(view.buffer, view.byteOffset, view.byteLength).set(draw(view.byteLength));
  return view;
};
const randomUUID = () =>
  draw(16)
    .toString('hex')
    .replace(/(.{8})(.{4}).(.{3}).(.{3})(.{12})/, '$1-$2-4$3-8$4-$5');
Object.assign(createRequire(import.meta.url)('node:crypto'), { randomUUID, randomBytes: draw, randomFillSync: fill });
Object.assign(crypto, { randomUUID, getRandomValues: fill });
