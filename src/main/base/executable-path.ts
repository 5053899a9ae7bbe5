/*
 * Finds the files that command names stand for and builds the calls that run or add a JavaScript
 * package. `executableCandidates` works on text alone and fixes the order; the lookups then ask
 * the disk which candidates are usable, and take the first or all of them. The platform is handed
 * through every step, so path rules and permission checks always match. Callers that give no
 * environment get one built for the lookup.
 */
import { accessSync, constants, statSync } from 'node:fs';
import { access, readdir, stat } from 'node:fs/promises';
import { posix, win32 } from 'node:path';
import { isMissing } from '../../lib/error-code.ts';
import { buildProcessEnvironment, buildProcessEnvironmentAsync, distinctPaths } from './process-environment.ts';
import type { Environment } from './process-environment.ts';

/**
 * Ready to be started: `command` is the path that was found, and `args` already holds the package
 * name.
 */
export interface PackageCommand {
  manager: 'bun' | 'npm' | 'pnpm' | 'yarn';
  command: string;
  args: string[];
  env: Record<string, string>;
  /** The executable is a Windows batch file. */
  shell: boolean;
}

/**
 * Used only where the environment has no `PATHEXT`.
 */
const WINDOWS_EXTENSIONS = '.COM;.EXE;.BAT;.CMD';

/** Every file that a command name may mean, in the order of the search path. */
export function executableCandidates(
  command: string,
  environment: Environment,
  platform: NodeJS.Platform = process.platform,
): string[] {
  const windows = platform === 'win32';
  const { isAbsolute, join } = windows ? win32 : posix;
  if (isAbsolute(command)) return [command];
  // On Windows a name without an extension is tried with each one: `npm` with `.EXE;.CMD` gives
  // `npm.exe`, then `npm.cmd`. A name such as `npm.cmd` is taken as it is.
  const extensions =
    windows && !/\.[^.\\/]+$/.test(command)
      ? (environment.PATHEXT ?? WINDOWS_EXTENSIONS)
          .split(';')
          .filter(Boolean)
          .map((extension) => extension.toLowerCase())
      : [''];
  const folders = (environment.PATH ?? '').split(windows ? ';' : ':').filter(Boolean);
  // The folder counts before the extension: every form of the name in the first folder comes
  // before any in the second.
  return distinctPaths(
    folders.flatMap((folder) => extensions.map((extension) => join(folder, command + extension))),
    platform,
  );
}

export async function resolveExecutablePathAsync(
  command: string,
  environment?: Environment,
  platform: NodeJS.Platform = process.platform,
): Promise<string | undefined> {
  // One after another, so that nothing behind the first match is asked for.
  for (const candidate of executableCandidates(
    command,
    environment ?? (await buildProcessEnvironmentAsync({ platform })),
    platform,
  )) {
    if (await isExecutableFile(candidate, platform)) return candidate;
  }
  return undefined;
}

/** Finds many programs at one time: each folder of the search path is read once, and not asked for every name. */
export function executableFinder(
  environment: Environment,
  platform: NodeJS.Platform = process.platform,
): (command: string) => Promise<string | undefined> {
  const { basename, dirname } = platform === 'win32' ? win32 : posix;
  // Holds promises and not results, so lookups running at the same time share one reading. It
  // lasts as long as the finder: a program added to a folder after its reading needs a new finder.
  const folders = new Map<string, Promise<ReadonlySet<string> | undefined>>();
  return async (command) => {
    for (const candidate of executableCandidates(command, environment, platform)) {
      const names = await folders.getOrInsertComputed(dirname(candidate), namesIn);
      // Only a definite `false` skips the candidate. Where the folder could not be read, `names`
      // is undefined and the file itself is asked.
      if (names?.has(basename(candidate).toLowerCase()) === false) continue;
      if (await isExecutableFile(candidate, platform)) return candidate;
    }
    return undefined;
  };
}

/** In small letters, as not every system tells them from capitals; undefined for a folder that may be used but not read. */
async function namesIn(folder: string): Promise<ReadonlySet<string> | undefined> {
  try {
    return new Set((await readdir(folder)).map((name) => name.toLowerCase()));
  } catch (error) {
    // A missing folder counts as empty, which spares asking for each name in it.
    return isMissing(error) ? new Set() : undefined;
  }
}

export async function resolveExecutablePathsAsync(
  command: string,
  environment?: Environment,
  platform: NodeJS.Platform = process.platform,
): Promise<string[]> {
  const candidates = executableCandidates(
    command,
    environment ?? (await buildProcessEnvironmentAsync({ platform })),
    platform,
  );
  // The checks run together, but their results keep the order of the candidates, so the list still
  // follows the search path.
  const usable = await Promise.all(candidates.map((candidate) => isExecutableFile(candidate, platform)));
  return candidates.filter((_, index) => usable[index]);
}

export function resolveExecutablePath(
  command: string,
  environment?: Environment,
  platform: NodeJS.Platform = process.platform,
): string | undefined {
  // Blocks while it asks the disk, with the same two conditions as `isExecutableFile`; change both
  // together.
  return executableCandidates(command, environment ?? buildProcessEnvironment({ platform }), platform).find(
    (candidate) => {
      try {
        accessSync(candidate, accessMode(platform));
        return statSync(candidate).isFile();
      } catch {
        return false;
      }
    },
  );
}

/**
 * Node.js can't start a batch file directly, only through a shell.
 */
export function commandRequiresShell(path: string, platform: NodeJS.Platform = process.platform): boolean {
  return platform === 'win32' && /\.(cmd|bat)$/i.test(path);
}

/** Runs (`execute`) or adds a JavaScript package with whichever package manager the machine has. */
export function resolvePackageCommand(
  operation: string,
  packageName: string,
  extra: readonly string[] = [],
  base: Environment = process.env,
  platform: NodeJS.Platform = process.platform,
): PackageCommand {
  // The program is sought in the same environment that is returned for running it, so both use one
  // search path.
  const env = buildProcessEnvironment({ base, platform });
  // The order of the table is the order of preference. If `npx` is the first program found,
  // package `x` with the extra `--help` becomes `npx --yes x --help`.
  for (const [manager, program, ...args] of operation === 'execute' ? EXECUTE : ADD) {
    const command = resolveExecutablePath(program, env, platform);
    if (command)
      return {
        manager,
        command,
        args: [...args, packageName, ...extra],
        env,
        shell: commandRequiresShell(command, platform),
      };
  }
  throw new Error(
    'No supported JavaScript package manager was found. Install Bun, Node.js/npm, pnpm, or Yarn and restart Reroruv.',
  );
}

type ManagerCall = [manager: PackageCommand['manager'], program: string, ...args: string[]];

/**
 * `npx` has a row of its own under `npm`, with `npm exec` as the fallback. The `--` there ends
 * npm's own options, so that the extra arguments reach the package.
 */
const EXECUTE: ManagerCall[] = [
  ['bun', 'bun', 'x', '--bun'],
  ['npm', 'npx', '--yes'],
  ['npm', 'npm', 'exec', '--yes', '--'],
  ['pnpm', 'pnpm', 'dlx'],
  ['yarn', 'yarn', 'dlx'],
];

const ADD: ManagerCall[] = [
  ['bun', 'bun', 'add'],
  ['npm', 'npm', 'install', '--no-audit', '--no-fund'],
  ['pnpm', 'pnpm', 'add'],
  ['yarn', 'yarn', 'add'],
];

/** Whether the path is a program. Windows knows no such permission, and a folder may be entered, which looks like one. */
export async function isExecutableFile(path: string, platform: NodeJS.Platform = process.platform): Promise<boolean> {
  try {
    await access(path, accessMode(platform));
    return (await stat(path)).isFile();
  } catch {
    return false;
  }
}

/**
 * `F_OK` asks only whether the file exists, `X_OK` whether this process may execute it.
 */
function accessMode(platform: NodeJS.Platform): number {
  return platform === 'win32' ? constants.F_OK : constants.X_OK;
}
