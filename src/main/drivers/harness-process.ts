import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process';
import { realpath } from 'node:fs/promises';
import { basename, isAbsolute } from 'node:path';
import { errorCode } from '../../lib/error-code.ts';
import { resolveExecutablePathAsync } from '../base/executable-path.ts';
import { addKeyMasks } from '../base/secret-masks.ts';
import { isFolder } from '../base/stored-files.ts';
import { withHeldPrograms } from '../git/held-programs.ts';
import type { HarnessInvocation } from './harness-runtime.ts';

/** What helps where an installed program does not work. */
export const INSTALL_ADVICE = 'Update it under Settings, Harnesses, or pick a different agent and retry.';

export type HarnessProcess = ChildProcessWithoutNullStreams;

/**
 * Starts a prepared harness as the leader of a process group of its own. On Linux it is told to end when this process
 * dies, however that happens: left alone it would finish its turn and go on changing files.
 */
export async function startHarnessProcess(
  { command, args, cwd, env, shell }: HarnessInvocation,
  harnessName = command,
): Promise<HarnessProcess> {
  if (cwd !== undefined && !(await isFolder(cwd)))
    throw new Error(`${harnessName} cannot work in ${cwd}: the folder does not exist.`);
  const [program, binder] =
    process.platform === 'linux' && !shell
      ? await Promise.all([isAbsolute(command) ? command : resolveExecutablePathAsync(command, env), deathBinder(env)])
      : [command];
  if (program === undefined) throw new Error(missingProgram(harnessName, command));
  const [file, ...rest] =
    binder === undefined ? [program, ...args] : [binder, '--pdeathsig', 'TERM', '--', program, ...args];
  addKeyMasks(env);
  const child = spawn(file, rest, {
    cwd,
    env: withHeldPrograms(env),
    shell,
    stdio: 'pipe',
    detached: process.platform !== 'win32',
    windowsHide: true,
  });
  // A harness may end without reading its input.
  child.stdin.on('error', () => undefined);
  await new Promise<void>((resolve, reject) => {
    child.once('spawn', resolve);
    child.once('error', (error) =>
      reject(
        errorCode(error) === 'ENOENT'
          ? new Error(missingProgram(harnessName, command))
          : new Error(`${harnessName} could not be started: ${error.message}`),
      ),
    );
  });
  child.on('error', () => undefined);
  return child;
}

function missingProgram(harnessName: string, command: string): string {
  return `${harnessName} could not be started: the program "${command}" was not found. Install it under Settings, Harnesses, or pick a different agent.`;
}

/** Small systems have a `setpriv` that lacks this ability, as a link to a program with another name. */
async function deathBinder(env: Record<string, string>): Promise<string | undefined> {
  const path = await resolveExecutablePathAsync('setpriv', env);
  return path !== undefined && basename(await realpath(path).catch(() => '')) === 'setpriv' ? path : undefined;
}
