import { buildProcessEnvironmentAsync } from '../../base/process-environment.ts';
import { Logger } from '../../base/logger.ts';
import { runProgram } from '../../base/run-program.ts';
import { pathIsAccessible } from '../../base/stored-files.ts';

/** Room for the longest listing of git; a program that writes twice as much is stopped. */
const MAX_SETUP_OUTPUT_CHARS = 8 * 1024 * 1024;

export interface ProcessRunResult {
  stdout: string;
  stderr: string;
  /** 1 when the program was stopped. */
  exitCode: number;
  timedOut: boolean;
}

/** Runs a program to its end; rejects only when it can't be started. */
export async function runExecutable(
  command: string,
  args: readonly string[],
  cwd: string,
  timeoutMs: number,
  onStart?: (pid: number) => void,
): Promise<ProcessRunResult> {
  const env = await buildProcessEnvironmentAsync();
  const { end, code, stdout, stderr, error } = await runProgram(command, args, {
    cwd,
    env,
    timeoutMs,
    maxBytes: 2 * MAX_SETUP_OUTPUT_CHARS,
    ...(onStart && { onStart }),
  });
  if (end === 'failed') {
    // The system reports a missing folder as a missing program.
    if (!(await pathIsAccessible(cwd))) throw new Error(`The folder ${cwd} does not exist`, { cause: error });
    throw error ?? new Error(`${command} could not be started`);
  }
  const timedOut = end === 'timeout';
  if (timedOut) Logger.error(`Setup command timed out after ${timeoutMs}ms: ${command}`);
  return { stdout: stdout.toString(), stderr: stderr.toString(), exitCode: end === 'exit' ? (code ?? 1) : 1, timedOut };
}
