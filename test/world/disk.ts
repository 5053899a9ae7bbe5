import { createRequire, syncBuiltinESMExports } from 'node:module';
import { getEnvironmentData, isMainThread, setEnvironmentData } from 'node:worker_threads';

// A disk that can be full, and a process that can end in the middle of a write. Like the played time it is loaded first, in
// every thread.

const NAME = 'played disk';
const builtin = createRequire(import.meta.url);
const state = new Int32Array(
  isMainThread ? new SharedArrayBuffer(8) : (getEnvironmentData(NAME) as unknown as SharedArrayBuffer),
);
const FULL = 0;
const WRITES_LEFT = 1;
if (isMainThread) setEnvironmentData(NAME, state.buffer as never);

export const fillDisk = (isFull: boolean): void => void Atomics.store(state, FULL, Number(isFull));

export const isDiskFull = (): boolean => Atomics.load(state, FULL) > 0;

/** The app ends half through this one of the next writes. */
export const endInWrite = (count: number): void => void Atomics.store(state, WRITES_LEFT, count);

/** How a write ends once half of it is done, or undefined where nothing happens to it. */
function fateOf(path: unknown): (() => never) | undefined {
  // What the day itself notes lies on no disk of the app's.
  if (String(path).endsWith('journal.json')) return undefined;
  if (Atomics.load(state, WRITES_LEFT) > 0 && Atomics.sub(state, WRITES_LEFT, 1) === 1)
    return () => process.kill(process.pid, 'SIGKILL') as never;
  if (!isDiskFull()) return undefined;
  return () => {
    throw Object.assign(new Error('ENOSPC: no space left on device, write'), { code: 'ENOSPC', errno: -28 });
  };
}

type Write = (...args: unknown[]) => unknown;

/** Only whole texts and buffers are written by halves. */
const halfOf = (data: unknown): unknown =>
  typeof data === 'string' || data instanceof Uint8Array ? data.slice(0, data.length / 2) : data;

function spoil(owner: Record<string, Write>, name: string, dataAt: number): void {
  const write = owner[name];
  if (!write) return;
  owner[name] = function (...args) {
    const end = fateOf(args[0]);
    if (!end) return write.apply(this, args);
    const half = write.apply(this, args.with(dataAt, halfOf(args[dataAt])));
    return half instanceof Promise ? half.then(end) : end();
  };
}

const files = builtin('node:fs');
for (const name of ['writeFileSync', 'appendFileSync']) spoil(files, name, 1);
for (const name of ['writeFile', 'appendFile']) spoil(files.promises, name, 1);
const { open } = files.promises;
files.promises.open = async (...args: unknown[]) => {
  const file = await open(...args);
  spoil(file, 'writeFile', 0);
  return file;
};

const { StatementSync } = builtin('node:sqlite');
const { run } = StatementSync.prototype;
StatementSync.prototype.run = function (this: { sourceSQL: string }, ...values: unknown[]) {
  if (isDiskFull() && /^\s*(insert|update|replace)/i.test(this.sourceSQL))
    throw Object.assign(new Error('database or disk is full'), { code: 'ERR_SQLITE_ERROR', errcode: 13 });
  return run.apply(this, values);
};
syncBuiltinESMExports();
