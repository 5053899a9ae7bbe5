import { spawnSync } from 'node:child_process';
import { EventEmitter } from 'node:events';
import type { runProgram as runInTime } from '../../src/main/base/run-program.ts';
import { awaited } from './played-time.ts';

// What runs beside the app, in the place of `run-program.ts` and `node:worker_threads`. The code of all threads runs in one, so
// that it does the same things in the same order each time.

/** Git runs in no time: nothing else happens until it has ended. This machine has no other programs. */
export const runProgram: typeof runInTime = async (program, args, { cwd, env, input, maxBytes }) => {
  const none = Buffer.alloc(0);
  if (program !== 'git') return { end: 'exit', code: 0, signal: null, stdout: none, stderr: none };
  const ended = spawnSync(program, args, { cwd, env, input, maxBuffer: maxBytes });
  const { status: code, signal, stdout, stderr, error } = ended;
  return { end: error ? 'failed' : 'exit', code, signal, stdout, stderr, ...(error && { error }) };
};

/** What each thread was started with. */
const started: unknown[] = [];

/** The file of a thread is loaded once for each, with the number of the thread behind its name. */
export const threadOf = (url: string): unknown => started[Number(new URL(url).search.slice(1))];

export class Worker extends EventEmitter {
  readonly #port = Object.assign(new EventEmitter(), {
    postMessage: (message: unknown): void => this.#tell(this, message),
    close: () => this.#end(0),
  });
  readonly #loaded: Promise<unknown>;
  #hasEnded = false;

  constructor(script: URL | string, options: { workerData?: unknown; eval?: boolean } = {}) {
    super();
    const number = started.push({ parentPort: this.#port, workerData: structuredClone(options.workerData) }) - 1;
    // What is no file watches over the real time.
    this.#loaded = options.eval ? Promise.resolve() : awaited(import(`${String(script)}?${number}`));
    this.#loaded.catch((error: unknown) => this.emit('error', error));
  }

  postMessage(message: unknown): void {
    void this.#loaded.then(() => this.#tell(this.#port, message));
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
}
