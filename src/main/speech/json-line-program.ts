import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { LineReader } from '../../lib/formats/line-reader.ts';
import { parseRecord } from '../../lib/formats/parse-json.ts';
import { lastText } from '../../lib/text-bounds.ts';
import { type UnknownRecord } from '../../lib/validation.ts';
import { buildProcessEnvironmentAsync } from '../base/process-environment.ts';

const KEPT_ERROR_CHARS = 4_000;

interface Waiting {
  child: ChildProcessWithoutNullStreams;
  resolve(reply: UnknownRecord): void;
  reject(error: Error): void;
}

interface JsonLineProgramOptions {
  /** How error messages call it. */
  name: string;
  /** Asked at each start. */
  command(): Promise<readonly [program: string, ...args: string[]]>;
  /** What whoever waits is told of an end that nobody asked for. */
  exitText?(code: number | null, signal: NodeJS.Signals | null, errorOutput: string): string;
  /** A line that answers nobody. */
  onNews?(line: UnknownRecord): void;
  /** Not called for an end that was asked for. */
  onExit?(code: number | null, signal: NodeJS.Signals | null): void;
}

/**
 * A program that is asked with one JSON object a line and answers each with one that repeats its `id`. It starts with
 * the first request, and anew with the next one after its end.
 */
export class JsonLineProgram {
  readonly #options: JsonLineProgramOptions;
  readonly #waiting = new Map<string, Waiting>();
  #child: ChildProcessWithoutNullStreams | undefined;
  #starting: Promise<ChildProcessWithoutNullStreams> | undefined;
  #isDisposed = false;

  constructor(options: JsonLineProgramOptions) {
    this.#options = options;
  }

  /** The last it wrote to its standard error. */
  errorOutput = '';

  get isRunning(): boolean {
    return this.#child !== undefined;
  }

  /** The reply as it came, a refusal included. */
  async request(message: object, timeoutMs: number | undefined, signal?: AbortSignal): Promise<UnknownRecord> {
    signal?.throwIfAborted();
    const child = this.#child ?? (await (this.#starting ??= this.#start()));
    signal?.throwIfAborted();
    const id = randomUUID();
    const { promise, resolve, reject } = Promise.withResolvers<UnknownRecord>();
    this.#waiting.set(id, { child, resolve, reject });
    const timer =
      timeoutMs === undefined
        ? undefined
        : setTimeout(() => reject(new Error(`${this.#options.name} did not respond.`)), timeoutMs);
    const cancel = (): void => reject(signal?.reason);
    signal?.addEventListener('abort', cancel, { once: true });
    child.stdin.write(`${JSON.stringify({ id, ...message })}\n`, (error) => error && reject(error));
    try {
      return await promise;
    } finally {
      clearTimeout(timer);
      signal?.removeEventListener('abort', cancel);
      this.#waiting.delete(id);
    }
  }

  /** Ends it now; whoever waits for an answer gets the reason. */
  stop(reason: string, signal: NodeJS.Signals = 'SIGKILL'): void {
    const child = this.#child;
    this.#child = undefined;
    if (!child) return;
    this.#rejectOf(child, new Error(reason));
    child.kill(signal);
  }

  dispose(reason: string): void {
    this.#isDisposed = true;
    this.stop(reason);
  }

  async #start(): Promise<ChildProcessWithoutNullStreams> {
    try {
      const [program, ...args] = await this.#options.command();
      const env = await buildProcessEnvironmentAsync();
      if (this.#isDisposed) throw new Error('The app is closing.');
      const child = spawn(program, args, { env, stdio: 'pipe', windowsHide: true });
      this.#child = child;
      this.errorOutput = '';
      this.#follow(child);
      return child;
    } finally {
      this.#starting = undefined;
    }
  }

  #follow(child: ChildProcessWithoutNullStreams): void {
    const lines = new LineReader();
    child.stdout.on('data', (chunk: Buffer) => lines.push(chunk).forEach((line) => this.#read(child, line)));
    child.stderr.setEncoding('utf8').on('data', (text: string) => {
      this.errorOutput = lastText(this.errorOutput + text, KEPT_ERROR_CHARS);
    });
    // A write to a program that just ended fails its request, and needs no second report.
    child.stdin.on('error', () => undefined);
    const ended = (error: Error, code: number | null, signal: NodeJS.Signals | null): void => {
      const wasAsked = this.#child !== child;
      if (!wasAsked) this.#child = undefined;
      this.#rejectOf(child, error);
      if (!wasAsked) this.#options.onExit?.(code, signal);
    };
    child.once('error', (error) => ended(error, null, null));
    // Behind its last words.
    child.once('close', (code, signal) => {
      const how = `code ${code ?? 'none'}, signal ${signal ?? 'none'}`;
      const text = this.#options.exitText?.(code, signal, this.errorOutput) ?? `${this.#options.name} exited (${how}).`;
      ended(new Error(text), code, signal);
    });
  }

  /** It may write other lines there, too. */
  #read(child: ChildProcessWithoutNullStreams, line: string): void {
    const reply = parseRecord(line);
    if (typeof reply?.['id'] !== 'string') {
      if (reply && this.#child === child) this.#options.onNews?.(reply);
      return;
    }
    const waiting = this.#waiting.get(reply['id']);
    if (waiting?.child === child) waiting.resolve(reply);
  }

  #rejectOf(child: ChildProcessWithoutNullStreams, error: Error): void {
    for (const waiting of this.#waiting.values()) if (waiting.child === child) waiting.reject(error);
  }
}
