import { access, constants, realpath, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { resolveExecutablePathAsync } from '../base/executable-path.ts';
import { buildProcessEnvironmentAsync } from '../base/process-environment.ts';
import { runProgram } from '../base/run-program.ts';

/** Agents and terminals look for programs in its `bin`. */
const userPrefix = (): string => join(homedir(), '.local');

/** The user's own folder for npm's programs, where npm's common one belongs to the system; undefined where npm may write. */
export async function ownNpmPrefix(): Promise<string | undefined> {
  if (process.platform === 'win32') return undefined;
  const env = await buildProcessEnvironmentAsync();
  const npm = await resolveExecutablePathAsync('npm', env);
  if (npm === undefined) return undefined;
  const { end, code, stdout } = await runProgram(npm, ['prefix', '-g'], { env, timeoutMs: 10_000, maxBytes: 65_536 });
  const prefix = stdout.toString().trim();
  if (end !== 'exit' || code !== 0 || prefix === '') return undefined;
  const writable = await Promise.all(['lib/node_modules', 'bin'].map((name) => mayWrite(join(prefix, name))));
  return writable.every(Boolean) ? undefined : userPrefix();
}

/** The npm that installed a program, so that a change lands where the running copy is. */
export async function npmPrefixOf(
  path: string | undefined,
): Promise<{ npm: string; path: string; isOwn: boolean } | undefined> {
  const real = path === undefined ? '' : await realpath(path).catch(() => path);
  const prefix = /^(.+)\/lib\/node_modules\//.exec(real)?.[1];
  if (prefix === undefined) return undefined;
  const npm = join(prefix, 'bin/npm');
  return {
    path: prefix,
    npm: await stat(npm).then(
      () => npm,
      () => 'npm',
    ),
    isOwn: prefix === (await realpath(userPrefix()).catch(() => userPrefix())),
  };
}

/** npm makes the folders that are missing. */
async function mayWrite(folder: string): Promise<boolean> {
  try {
    await access(folder, constants.W_OK);
    return true;
  } catch (error) {
    return (
      (error as NodeJS.ErrnoException).code === 'ENOENT' && folder !== dirname(folder) && mayWrite(dirname(folder))
    );
  }
}
