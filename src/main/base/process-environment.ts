import { homedir } from 'node:os';
import { posix, win32 } from 'node:path';
import { INSTANCE_OWNER_ID, OWNED_PROCESS_MARKER } from './process-ownership.ts';
import { discoverNodePaths, installedVersionNames, nvmRoot, preferredNodeBin, versionBin } from './node-versions.ts';
import type { Environment, NodePaths } from './node-versions.ts';
import { commonWindowsGitRoots, selectedWindowsGitRuntime, windowsGitBins, windowsPathValue } from './windows-git.ts';

export type { Environment } from './node-versions.ts';

export interface EnvironmentOptions {
  /** The variables to start from; the app's own when absent. Never changed and never kept. */
  base?: Environment;
  platform?: NodeJS.Platform;
  /** Whether the process and its children belong to this instance; true when absent. */
  markOwned?: boolean;
}

const CACHE_LIFETIME_MS = 30_000;
const MAX_CACHED = 32;

/** Where people's installers put programs, below the home folder. */
const HOME_FOLDERS = [
  '.local/bin',
  '.opencode/bin',
  '.bun/bin',
  '.cargo/bin',
  '.npm-global/bin',
  '.local/share/pnpm',
  '.yarn/bin',
  '.volta/bin',
  '.asdf/shims',
  '.local/share/mise/shims',
  '.local/share/rtx/shims',
  '.nodenv/shims',
];

/** Holds findings about the disk alone, shared by everyone who asks while they are being made. */
const nodePaths = new Map<string, { expiresAt: number; paths: Promise<NodePaths> }>();

/**
 * The environment for every program the app starts: a desktop app does not inherit the search path of the user's login shell,
 * so it is put together here.
 */
export async function buildProcessEnvironmentAsync({
  base = process.env,
  platform = process.platform,
  markOwned = true,
  force = false,
}: EnvironmentOptions & { force?: boolean } = {}): Promise<Record<string, string>> {
  const root = nvmRoot(base, platform);
  const key = JSON.stringify([root, platform, base.NVM_SYMLINK]);
  let entry = nodePaths.get(key);
  if (!entry || force || entry.expiresAt <= Date.now()) {
    const [oldest] = nodePaths.keys();
    if (nodePaths.size >= MAX_CACHED && oldest !== undefined) nodePaths.delete(oldest);
    entry = { expiresAt: Date.now() + CACHE_LIFETIME_MS, paths: discoverNodePaths(root, base, platform) };
    nodePaths.set(key, entry);
  }
  return composeProcessEnvironment({ base, platform, markOwned }, await entry.paths);
}

/** The same from a look at the disk on the calling thread; interactive paths use the asynchronous form. */
export function buildProcessEnvironment({
  base = process.env,
  platform = process.platform,
  markOwned = true,
}: EnvironmentOptions = {}): Record<string, string> {
  const preferred = preferredNodeBin(base, platform);
  const installed = installedVersionNames(nvmRoot(base, platform), platform);
  return composeProcessEnvironment({ base, platform, markOwned }, { installed, ...(preferred && { preferred }) });
}

export function composeProcessEnvironment(
  { base, platform, markOwned }: Required<EnvironmentOptions>,
  node: NodePaths,
): Record<string, string> {
  const windows = platform === 'win32';
  const git = windows ? selectedWindowsGitRuntime() : undefined;
  const result: Record<string, string> = {};
  for (const [name, value] of Object.entries(base)) {
    // A second spelling of the search path would leave it to chance which one a Windows program sees.
    if (value !== undefined && !(windows && name.toLowerCase() === 'path')) result[name] = value;
  }
  result.PATH = searchPath(base, platform, node, git?.root).join(windows ? ';' : ':');
  if (git) result.CLAUDE_CODE_GIT_BASH_PATH ??= git.bash;
  result.GIT_OPTIONAL_LOCKS ??= '0';
  if (markOwned) result[OWNED_PROCESS_MARKER] = INSTANCE_OWNER_ID;
  else delete result[OWNED_PROCESS_MARKER];
  return result;
}

function searchPath(
  base: Environment,
  platform: NodeJS.Platform,
  node: NodePaths,
  gitRoot: string | undefined,
): string[] {
  const windows = platform === 'win32';
  const folders = [
    node.preferred,
    ...(windows ? windowsManagers(base) : unixManagers(base)),
    ...(gitRoot === undefined ? [] : windowsGitBins(gitRoot)),
    ...(windows ? windowsPathValue(base).split(';') : unixPathValue(base).split(':')),
    ...(windows ? windowsFolders(base) : unixFolders(base)),
    ...node.installed.map((version) => versionBin(nvmRoot(base, platform), version, platform)),
  ];
  const { isAbsolute } = windows ? win32 : posix;
  // Others would mean a folder of whichever project a program works in, whose author could give anything the name of `git`.
  return distinctPaths(
    folders.filter((folder): folder is string => folder !== undefined && isAbsolute(folder)),
    platform,
  );
}

/** The first of each; Windows takes letter case for one. */
export function distinctPaths(paths: readonly string[], platform: NodeJS.Platform): string[] {
  const seen = new Set<string>();
  return paths.filter((path) => {
    const name = platform === 'win32' ? path.toLowerCase() : path;
    return !seen.has(name) && seen.add(name);
  });
}

function unixManagers({
  PNPM_HOME,
  VOLTA_HOME,
  FNM_MULTISHELL_PATH,
  NPM_CONFIG_PREFIX,
}: Environment): (string | undefined)[] {
  return [
    PNPM_HOME,
    ...[VOLTA_HOME, FNM_MULTISHELL_PATH, NPM_CONFIG_PREFIX].map((folder) => folder && posix.join(folder, 'bin')),
  ];
}

/** A shell also takes the sign for the home folder. */
const unixPathValue = ({ PATH = '', HOME = homedir() }: Environment): string =>
  PATH.replace(/(?<=^|:)~(?=\/)/g, () => HOME);

function unixFolders(base: Environment): string[] {
  const home = base.HOME || homedir();
  return [
    '/opt/homebrew/bin',
    '/usr/local/bin',
    '/usr/bin',
    '/bin',
    ...HOME_FOLDERS.map((folder) => posix.join(home, folder)),
  ];
}

function windowsManagers({
  NVM_SYMLINK,
  PNPM_HOME,
  VOLTA_HOME,
  NPM_CONFIG_PREFIX,
}: Environment): (string | undefined)[] {
  return [NVM_SYMLINK, PNPM_HOME, VOLTA_HOME && win32.join(VOLTA_HOME, 'bin'), NPM_CONFIG_PREFIX];
}

function windowsFolders(base: Environment): string[] {
  const programs = [base.ProgramFiles, base['ProgramFiles(x86)']].flatMap((folder) =>
    folder ? [win32.join(folder, 'nodejs')] : [],
  );
  return [
    ...programs,
    win32.join(base.APPDATA || homedir(), 'npm'),
    win32.join(base.LOCALAPPDATA || homedir(), 'Microsoft\\WinGet\\Links'),
    ...commonWindowsGitRoots(base).flatMap(windowsGitBins),
  ];
}
