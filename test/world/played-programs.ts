import { spawnSync } from 'node:child_process';
import { EventEmitter } from 'node:events';
import { closeSync, existsSync, mkdtempSync, openSync, readFileSync, readSync, writeSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { runProgram as runInTime } from '../../src/main/base/run-program.ts';

// What runs beside the app, in the place of `run-program.ts` and `node:worker_threads`. The code of all threads runs in one, so
// that it does the same things in the same order each time.

/** It runs what it is told. A command that starts from here takes longer, since all of this large process is copied for it. */
const shell = mkdtempSync(join(tmpdir(), 'shell-'));
spawnSync('sh', ['-c', 'mkfifo told done; sh <told 3>done &'], { cwd: shell, stdio: 'ignore' });
const [told, done] = [openSync(join(shell, 'told'), 'w'), openSync(join(shell, 'done'), 'r')];
const [input, output, errors] = [join(shell, 'input'), join(shell, 'output'), join(shell, 'errors')];

const quoted = (text: unknown): string => `'${String(text).replaceAll("'", `'\\''`)}'`;

/** Git runs in no time: nothing else happens until it has ended. This machine has no other programs. */
export const runProgram: typeof runInTime = async (program, args, options) => {
  const none = { signal: null, stdout: Buffer.alloc(0), stderr: Buffer.alloc(0) };
  if (program !== 'git') return { ...none, end: 'exit', code: 0 };
  const { cwd = '.', env = process.env } = options;
  if (!existsSync(cwd)) return { ...none, end: 'failed', code: null, error: new Error(`There is no ${cwd}`) };
  const file = openSync(input, 'w');
  writeSync(file, Buffer.from(options.input ?? ''));
  closeSync(file);
  const variables = Object.entries(env).flatMap(([name, value]) =>
    value === undefined ? [] : `${name}=${quoted(value)}`,
  );
  const command = `cd ${quoted(cwd)} && export ${variables.join(' ')} && exec git ${args.map(quoted).join(' ')}`;
  writeSync(told, `(${command}) <${input} >${output} 2>${errors}; echo $? >&3\n`);
  const code = Buffer.alloc(8);
  readSync(done, code);
  const [stdout, stderr] = [readFileSync(output), readFileSync(errors)];
  return { ...none, end: 'exit', code: Number.parseInt(code.toString(), 10), stdout, stderr };
};

/** What the code of a thread has of its own. */
export interface ThreadData {
  parentPort?: unknown;
  workerData?: unknown;
}

/** In the place of `Worker`, for threads whose code is started like that. */
export const threadsOf = (start: (script: URL, data: ThreadData) => void) =>
  class extends EventEmitter {
    readonly #port = Object.assign(new EventEmitter(), {
      postMessage: (message: unknown): void => this.#tell(this, message),
      close: () => this.#end(0),
    });
    #hasEnded = false;

    constructor(script: URL, options: { workerData?: unknown; eval?: boolean } = {}) {
      super();
      // What is no file watches over the real time.
      if (!options.eval) start(script, { parentPort: this.#port, workerData: structuredClone(options.workerData) });
    }

    postMessage(message: unknown): void {
      this.#tell(this.#port, message);
    }

    #tell(listener: EventEmitter, message: unknown): void {
      const copy = structuredClone(message);
      setImmediate(() => this.#hasEnded || listener.emit('message', copy));
    }

    async terminate(): Promise<number> {
      this.#end(1);
      return 1;
    }

    #end(code: number): void {
      if (this.#hasEnded) return;
      this.#hasEnded = true;
      setImmediate(() => this.emit('exit', code));
    }

    ref(): void {}
    unref(): void {}
  };
