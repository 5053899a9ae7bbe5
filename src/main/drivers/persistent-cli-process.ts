import { setTimeout as sleep } from 'node:timers/promises';
import { LineReader } from '../../lib/formats/line-reader.ts';
import type { CliTurnCommand } from '../../lib/types/driver.ts';
import { stopProcessGroup } from '../base/process-group-stop.ts';
import type { HarnessProcess } from './harness-process.ts';

/** After its end a harness's last output may still wait in the pipes; this long without a byte means that it is all here. */
const DRAIN_QUIET_MS = 25;
/** A helper that never falls silent must not hold the turn. */
const DRAIN_MAX_ROUNDS = 80;
const MAX_ERROR_TEXT = 4_000;

export interface TurnProcessExit {
  code: number | null;
  signal: NodeJS.Signals | null;
}

export interface TurnProcessLines {
  onLine(line: string): void;
  onErrorLine?(line: string): void;
}

/** The process of one turn, with its open input. */
export class CliTurnProcess {
  readonly child: HarnessProcess;
  readonly command: CliTurnCommand;
  /** Settles once the process has ended and all its output was handed on. */
  readonly exited: Promise<TurnProcessExit>;
  /** Resolves once the driver has closed the turn. */
  readonly settled: Promise<void>;
  readonly settle: () => void;
  /** The driver ended the process itself, so its end is no failure. */
  stopRequested = false;
  producedOutput = false;
  /** Something it printed had a meaning. */
  isUnderstood = false;
  /** It has reported a failure or a wait by itself. */
  hasReportedIssue = false;
  #errorText = '';
  #bytes = 0;
  #isOver = false;

  constructor(child: HarnessProcess, command: CliTurnCommand, lines: TurnProcessLines) {
    this.child = child;
    this.command = command;
    const { promise, resolve } = Promise.withResolvers<void>();
    this.settled = promise;
    this.settle = resolve;
    const output = this.#read(child.stdout, lines.onLine);
    const errors = this.#read(child.stderr, (line) => {
      this.#errorText = `${this.#errorText}${line}\n`.slice(-MAX_ERROR_TEXT);
      lines.onErrorLine?.(line);
    });
    this.exited = new Promise((resolveExit) => {
      const end = (code: number | null, signal: NodeJS.Signals | null): void => {
        if (this.#isOver) return;
        output();
        errors();
        this.#isOver = true;
        resolveExit({ code, signal });
      };
      child.once('close', end);
      // A helper left running may hold the pipes open for good, so their end is not waited for.
      child.once('exit', (code, signal) => void this.#quiet().then(() => end(code, signal)));
    });
    if (command.input !== undefined) child.stdin.write(command.input);
    if (!command.keepInputOpen) child.stdin.end();
  }

  get running(): boolean {
    return this.child.exitCode === null && this.child.signalCode === null;
  }

  get inputOpen(): boolean {
    return this.running && this.child.stdin.writable;
  }

  /** The last thing the process complained about. */
  get lastErrorLine(): string | undefined {
    return this.#errorText
      .split('\n')
      .findLast((line) => line.trim() !== '')
      ?.trim();
  }

  closeInput(): void {
    if (this.child.stdin.writable) this.child.stdin.end();
  }

  /** Asks the harness to end, which stops its tools too. */
  stop(): void {
    this.stopRequested = true;
    if (this.running) this.child.kill('SIGTERM');
  }

  /** Ends the harness and everything it started in its group. */
  killGroup(signal: NodeJS.Signals): void {
    this.stopRequested = true;
    if (this.child.pid !== undefined) stopProcessGroup(this.child.pid, signal);
  }

  /** Whether the driver has closed the turn within the time. */
  async settlesWithin(timeoutMs: number): Promise<boolean> {
    const limit = new AbortController();
    const isSettled = await Promise.race([
      this.settled.then(() => true),
      sleep(timeoutMs, false, { signal: limit.signal }).catch(() => false),
    ]);
    limit.abort();
    return isSettled;
  }

  /** Answers how to hand on the text after the last line end. */
  #read(stream: NodeJS.ReadableStream, onLine: (line: string) => void): () => void {
    const reader = new LineReader();
    stream.on('data', (chunk: Buffer) => {
      // What a helper prints later is read, or it would block, and belongs to no turn.
      if (this.#isOver) return;
      this.producedOutput = true;
      this.#bytes += chunk.length;
      for (const line of reader.push(chunk)) onLine(line);
    });
    stream.on('error', () => undefined);
    return () => {
      const rest = reader.end();
      if (rest !== undefined) onLine(rest);
    };
  }

  async #quiet(): Promise<void> {
    for (let before = -1, round = 0; before !== this.#bytes && round < DRAIN_MAX_ROUNDS; round += 1) {
      before = this.#bytes;
      await sleep(DRAIN_QUIET_MS);
    }
  }
}

/** Whether the process ended within the time. */
export async function waitForProcessExit(
  child: Pick<HarnessProcess, 'exitCode' | 'signalCode' | 'once' | 'off'>,
  timeoutMs: number,
): Promise<boolean> {
  if (child.exitCode !== null || child.signalCode !== null) return true;
  return new Promise((resolve) => {
    const done = (ended: boolean) => () => {
      clearTimeout(timer);
      child.off('exit', exited);
      resolve(ended);
    };
    const exited = done(true);
    const timer = setTimeout(done(false), timeoutMs);
    child.once('exit', exited);
  });
}

/** Lets so many in at once, first come first served. */
export class OneShotSpawnGate {
  readonly #limit: number;
  readonly #waiting: (() => void)[] = [];
  #holders = 0;

  constructor(limit: number) {
    this.#limit = limit;
  }

  /** Answers how to leave; leaving twice does nothing more. */
  async acquire(): Promise<() => void> {
    while (this.#holders >= this.#limit)
      await new Promise<void>((resolve) => {
        this.#waiting.push(resolve);
      });
    this.#holders += 1;
    let inside = true;
    return () => {
      if (!inside) return;
      inside = false;
      this.#holders -= 1;
      this.#waiting.shift()?.();
    };
  }
}
