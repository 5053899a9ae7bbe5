import { runProgram } from './run-program.ts';

const TIMEOUT_MS = 15_000;

/** The address that the user's npm loads packages from: companies keep mirrors. */
export async function npmRegistry(env: NodeJS.ProcessEnv): Promise<string> {
  const { end, code, stdout } = await runProgram('npm', ['config', 'get', 'registry'], {
    env,
    timeoutMs: TIMEOUT_MS,
    maxBytes: 65_536,
  });
  const address = stdout.toString('utf8').trim().replace(/\/+$/, '');
  if (end !== 'exit' || code !== 0 || !/^https?:/.test(address)) throw new Error('npm names no registry');
  return address;
}
