/*
 * Finds the Node versions that nvm has installed and chooses the bin folder of one of them. The
 * choice goes from the link that Windows names, over a `current` entry in nvm's root, to the
 * `default` alias, which is matched against the installed versions. `discoverNodePaths` does this
 * with awaited reads and also returns the list, while `preferredNodeBin` blocks and returns just
 * the folder. Nothing is remembered between calls, and a folder or alias file that can't be read
 * counts as empty. The matching relies on the list being sorted with the newest first.
 */
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { readdir, readFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { posix, win32 } from 'node:path';
import { pathIsAccessible } from './stored-files.ts';

export type Environment = Record<string, string | undefined>;

export interface NodePaths {
  /** Version folder names, the newest first. */
  installed: string[];
  /** The bin folder of the version the user selected. */
  preferred?: string;
}

const VERSION_NAME = /^v?(\d+)\.(\d+)\.(\d+)$/;
const MAX_ALIAS_DEPTH = 3;

/** The folder of the Node version manager nvm, whether it exists or not. */
export function nvmRoot(environment: Environment, platform: NodeJS.Platform): string {
  // `||` rather than `??`, so that a variable set to empty text counts as unset here and below.
  if (platform === 'win32') return environment.NVM_HOME || win32.join(environment.APPDATA || homedir(), 'nvm');
  return environment.NVM_DIR || posix.join(environment.HOME || homedir(), '.nvm');
}

export function versionsFolder(root: string, platform: NodeJS.Platform): string {
  return platform === 'win32' ? root : posix.join(root, 'versions', 'node');
}

/** Where a version keeps its programs. */
export function versionBin(root: string, version: string, platform: NodeJS.Platform): string {
  return platform === 'win32' ? win32.join(root, version) : posix.join(versionsFolder(root, platform), version, 'bin');
}

export async function discoverNodePaths(
  root: string,
  environment: Environment,
  platform: NodeJS.Platform,
): Promise<NodePaths> {
  // Without a readable versions folder the list is empty, yet a link or a `current` entry can
  // still give a preferred folder.
  const installed = sortVersions(await readdir(versionsFolder(root, platform)).catch(() => []));
  const linked = linkedBin(environment, platform);
  if (linked) return { installed, preferred: linked };
  const current = posix.join(root, 'current');
  if (await pathIsAccessible(current)) return { installed, preferred: posix.join(current, 'bin') };

  let alias = await readAlias(root, 'default');
  for (let step = 0; step < 4 && alias.startsWith('lts/'); step++) alias = await readAlias(root, alias);
  const version =
    alias === '' || alias.startsWith('lts/') ? installed[0] : resolveAliasToVersion(root, alias, installed);
  // An alias that matches no installed version leaves `preferred` out.
  return { installed, ...(version && { preferred: versionBin(root, version, platform) }) };
}

export function installedVersionNames(root: string, platform: NodeJS.Platform): string[] {
  try {
    return sortVersions(readdirSync(versionsFolder(root, platform)));
  } catch {
    return [];
  }
}

export function preferredNodeBin(environment: Environment, platform: NodeJS.Platform): string | undefined {
  const root = nvmRoot(environment, platform);
  const linked = linkedBin(environment, platform);
  if (linked) return linked;
  const current = posix.join(root, 'current');
  if (existsSync(current)) return posix.join(current, 'bin');
  const installed = installedVersionNames(root, platform);
  const alias = readAliasSync(root, 'default');
  // Unlike in `discoverNodePaths`, an alias that matches nothing falls back to the newest
  // installed version.
  const version = (alias && resolveAliasToVersion(root, alias, installed)) || installed[0];
  return version && versionBin(root, version, platform);
}

/** Follows the names people give to versions: a version, a major version, or a long-term line. */
export function resolveAliasToVersion(
  root: string,
  alias: string,
  installed: readonly string[],
  depth = 0,
): string | undefined {
  const name = alias.trim();
  // Each alias file followed adds one to `depth`, so aliases that point at each other end here
  // after four reads.
  if (depth > MAX_ALIAS_DEPTH || name === '' || installed.length === 0) return undefined;
  const bare = (version: string) => version.replace(/^v/, '');
  // The name as written wins; after that a leading `v` makes no difference, so `20.11.0` finds
  // `v20.11.0`.
  const exact =
    installed.find((version) => version === name) ?? installed.find((version) => bare(version) === bare(name));
  if (exact) return exact;
  // The dot keeps `2` from matching `20.11.0`. The first hit is the newest of that major version,
  // provided that `installed` is sorted.
  if (/^\d+$/.test(name)) return installed.find((version) => bare(version).startsWith(`${name}.`));
  if (!name.startsWith('lts/')) return undefined;
  const target = readAliasSync(root, name);
  if (target) return resolveAliasToVersion(root, target, installed, depth + 1);
  return name === 'lts/*' ? installed[0] : undefined;
}

/** On Windows the manager says itself where the active version is. */
function linkedBin({ NVM_SYMLINK }: Environment, platform: NodeJS.Platform): string | undefined {
  return platform === 'win32' ? NVM_SYMLINK || undefined : undefined;
}

function sortVersions(names: readonly string[]): string[] {
  // Compared as numbers, since as text `v9` would come out above `v10`.
  const parts = (name: string) => VERSION_NAME.exec(name)?.slice(1).map(Number) ?? [];
  return names
    .filter((name) => VERSION_NAME.test(name))
    .sort((left, right) => {
      const [older, newer] = [parts(left), parts(right)];
      // The first part that differs decides: for `v18.20.4` and `v20.1.0` that is 20 - 18 = 2,
      // which puts `v20.1.0` first. With no difference the index is -1, both lookups fall back to
      // 0 and the order stays.
      const index = newer.findIndex((part, at) => part !== older[at]);
      return (newer[index] ?? 0) - (older[index] ?? 0);
    });
}

async function readAlias(root: string, name: string): Promise<string> {
  return (await readFile(aliasFile(root, name), 'utf8').catch(() => '')).trim();
}

function readAliasSync(root: string, name: string): string {
  try {
    return readFileSync(aliasFile(root, name), 'utf8').trim();
  } catch {
    return '';
  }
}

function aliasFile(root: string, name: string): string {
  return posix.join(root, 'alias', name);
}
