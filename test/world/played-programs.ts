import { spawnSync } from 'node:child_process';
import type { runProgram as runInTime } from '../../src/main/base/run-program.ts';

/** Stands in for `run-program.ts`. Git runs in no time: nothing else happens until it has ended. This machine has no other programs. */
export const runProgram: typeof runInTime = async (program, args, { cwd, env, input, maxBytes }) => {
  const none = Buffer.alloc(0);
  if (program !== 'git') return { end: 'exit', code: 0, signal: null, stdout: none, stderr: none };
  const ended = spawnSync(program, args, { cwd, env, input, maxBuffer: maxBytes });
  const { status: code, signal, stdout, stderr, error } = ended;
  return { end: error ? 'failed' : 'exit', code, signal, stdout, stderr, ...(error && { error }) };
};
