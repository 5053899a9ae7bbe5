import { spawn } from 'node:child_process';
import type { Readable } from 'node:stream';
import { AwakeTimer } from './awake-timer.ts';
import { stopProcessGroup } from './process-group-stop.ts';

/** Time a program gets to clean up (git removes its lock files) before it is killed. */
const TERMINATE_GRACE_MS = 1_500;
/** After its end a program's last output may still wait in the pipes; this long without a byte means that it is all here. */
const DRAIN_QUIET_MS = 25;

interface RunProgramOptions {
  cwd?: string;
  /** The whole environment; this process's own when absent. */
  env?: NodeJS.ProcessEnv;
  /** Sent to standard input, which is closed otherwise. */
  input?: string | Uint8Array;
  timeoutMs: number;
  /** The time counts from the program's last output, and not from its start. */
  renewsTime?: boolean;
  /** The most that is kept of each output; a program that writes more is stopped. */
  maxBytes: number;
  signal?: AbortSignal;
  /** Hears the id of the process as soon as it has one. */
  onStart?: (pid: number) => void;
  /** Hears both outputs as they arrive. */
  onOutput?: (chunk: Buffer, output: 'stdout' | 'stderr') => void;
}

interface ProgramResult {
  /** Why it is over; `failed` when it could not be started. */
  end: 'exit' | 'timeout' | 'limit' | 'cancelled' | 'failed';
  /** Absent when a signal ended the program. */
  code: number | null;
  signal: NodeJS.Signals | null;
  stdout: Buffer;
  stderr: Buffer;
  error?: Error;
}

/**
 * Runs a program to its end, without a shell, under a time and an output limit that also reach every helper it
 * starts. Never rejects. A helper left running in the background doesn't hold up the answer.
 */
export function runProgram(
  program: string,
  args: readonly string[],
  options: RunProgramOptions,
): Promise<ProgramResult> {
  return options.signal?.aborted === true
    ? Promise.resolve({ end: 'cancelled', code: null, signal: null, stdout: Buffer.alloc(0), stderr: Buffer.alloc(0) })
    : new Promise((resolve) => start(program, args, options, resolve));
}

function start(
  program: string,
  args: readonly string[],
  options: RunProgramOptions,
  resolve: (result: ProgramResult) => void,
): void {
  let end: ProgramResult['end'] = 'exit';
  let killTimer: NodeJS.Timeout | undefined;
  let settled = false;

  const settle = (code: number | null, signal: NodeJS.Signals | null, error?: Error): void => {
    if (settled) return;
    settled = true;
    timeout.stop();
    options.signal?.removeEventListener('abort', cancel);
    resolve({
      end,
      code,
      signal,
      stdout: stdout.bytes(),
      stderr: stderr.bytes(),
      ...(error === undefined ? {} : { error }),
    });
  };
  const stop = (reason: ProgramResult['end']): void => {
    if (end !== 'exit' || settled) return;
    end = reason;
    if (child?.pid === undefined) return;
    const { pid } = child;
    stopProcessGroup(pid, 'SIGTERM');
    killTimer = setTimeout(() => stopProcessGroup(pid, 'SIGKILL'), TERMINATE_GRACE_MS);
  };
  const cancel = (): void => stop('cancelled');
  const timeout = new AwakeTimer(() => stop('timeout'), options.timeoutMs);
  const stdout = new BoundedOutput(options.maxBytes, () => stop('limit'));
  const stderr = new BoundedOutput(options.maxBytes, () => stop('limit'));

  let child: ReturnType<typeof spawnProgram> | undefined;
  try {
    child = spawnProgram(program, args, options);
  } catch (error) {
    // A text with a NUL character, for one, is refused at once.
    end = 'failed';
    settle(null, null, error instanceof Error ? error : new Error(String(error)));
    return;
  }
  if (child.pid !== undefined) options.onStart?.(child.pid);
  options.signal?.addEventListener('abort', cancel, { once: true });
  child.on('error', (error) => {
    if (child?.pid !== undefined) return;
    end = 'failed';
    settle(null, null, error);
  });
  child.on('exit', (code, signal) => {
    // What ignored the polite request is killed now: the leader no longer needs its grace.
    if (killTimer !== undefined) {
      clearTimeout(killTimer);
      if (child?.pid !== undefined) stopProcessGroup(child.pid, 'SIGKILL');
    }
    void silence([stdout, stderr]).then(() => settle(code, signal));
  });
  child.on('close', settle);
  stdout.read(child.stdout);
  stderr.read(child.stderr);
  for (const output of ['stdout', 'stderr'] as const) {
    child[output].on('data', (chunk: Buffer) => {
      options.onOutput?.(chunk, output);
      if (options.renewsTime) timeout.refresh();
    });
  }
  // A program may end without reading its input.
  child.stdin.on('error', () => undefined);
  child.stdin.end(options.input);
}

function spawnProgram(program: string, args: readonly string[], { cwd, env }: RunProgramOptions) {
  return spawn(program, args, {
    cwd,
    env,
    stdio: ['pipe', 'pipe', 'pipe'],
    detached: process.platform !== 'win32',
    windowsHide: true,
  });
}

class BoundedOutput {
  received = 0;
  private kept = 0;
  private readonly chunks: Buffer[] = [];
  private readonly maxBytes: number;
  private readonly onOverflow: () => void;

  constructor(maxBytes: number, onOverflow: () => void) {
    this.maxBytes = maxBytes;
    this.onOverflow = onOverflow;
  }

  read(stream: Readable): void {
    stream.on('data', (chunk: Buffer) => this.add(chunk));
    stream.on('error', () => undefined);
  }

  bytes(): Buffer {
    return Buffer.concat(this.chunks);
  }

  private add(chunk: Buffer): void {
    this.received += chunk.length;
    const part = chunk.subarray(0, this.maxBytes - this.kept);
    if (part.length > 0) this.chunks.push(part);
    this.kept += part.length;
    if (part.length < chunk.length) this.onOverflow();
  }
}

/** Waits until no more output comes: a helper in the background may hold the pipes open for good. */
async function silence(outputs: readonly BoundedOutput[]): Promise<void> {
  const received = (): number => outputs.reduce((sum, output) => sum + output.received, 0);
  for (let before = -1; before !== received();) {
    before = received();
    // After the timer comes a turn that reads what had piled up while this thread was busy.
    await new Promise((resolve) => setTimeout(() => setImmediate(resolve), DRAIN_QUIET_MS));
  }
}
