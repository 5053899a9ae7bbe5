/*
 * Runs a program once and gives its output or an error that can be shown. `runProgram` reports how
 * the run ended, and `run` turns each end except a clean exit into a rejection. Cancelling goes
 * through an abort signal, so the promise then rejects too.
 */
import { runProgram } from '../base/run-program.ts';

/** The picture of a large screen. */
const MAX_CAPTURE_BYTES = 64 * 1024 * 1024;

export interface RunningCommand {
  /** What the program wrote. */
  promise: Promise<Buffer>;
  cancel(): void;
}

/** One short run of a program that stands between this computer and a device. */
export function captureCommand(program: string, args: readonly string[], timeoutMs: number): RunningCommand {
  const cancelled = new AbortController();
  return { promise: run(program, args, timeoutMs, cancelled.signal), cancel: () => cancelled.abort() };
}

export async function captureText(program: string, args: readonly string[], timeoutMs: number): Promise<string> {
  return (await captureCommand(program, args, timeoutMs).promise).toString('utf8');
}

async function run(program: string, args: readonly string[], timeoutMs: number, signal: AbortSignal): Promise<Buffer> {
  const { end, code, stdout, stderr, error } = await runProgram(program, args, {
    timeoutMs,
    maxBytes: MAX_CAPTURE_BYTES,
    signal,
  });
  switch (end) {
    case 'timeout':
      throw new Error(`${program} did not answer within ${timeoutMs} ms`);
    case 'limit':
      throw new Error(`${program} produced more than a frame's worth of bytes`);
    case 'cancelled':
      throw new Error(`${program} was cancelled`);
    case 'failed':
      throw error ?? new Error(`${program} could not be started`);
    case 'exit':
      if (code === 0) return stdout;
      // The last line of the error output is taken as the reason. Blank output trims to an empty
      // string, which is why `||` is used here: `??` would keep it and give an error without text.
      throw new Error(
        stderr.toString('utf8').trim().split('\n').at(-1) || `${program} exited with code ${code ?? 'unknown'}`,
      );
  }
}
