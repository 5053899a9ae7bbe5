import { createRequire, syncBuiltinESMExports } from 'node:module';

// A disk that can be full, and a process that can end in the middle of a write. It must be loaded before the app.

const builtin = createRequire(import.meta.url);
let isFull = false;
let writesLeft = 0;

export const fillDisk = (filled: boolean): void => void (isFull = filled);

export const isDiskFull = (): boolean => isFull;

/** The app ends half through this one of the next writes. */
export const endInWrite = (count: number): void => void (writesLeft = count);

/** How a write ends once half of it is done, or undefined where nothing happens to it. */
function fateOf(path: unknown): (() => never) | undefined {
  // What the day itself notes lies on no disk of the app's.
  if (String(path).endsWith('journal.json')) return undefined;
  if (writesLeft > 0 && (writesLeft -= 1) === 0) return () => process.kill(process.pid, 'SIGKILL') as never;
  if (!isFull) return undefined;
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
