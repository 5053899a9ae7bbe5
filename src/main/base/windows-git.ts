/*
 * Finds a complete Git for Windows on the disk and remembers it for the whole process.
 * `findWindowsGitRuntime` answers from the cache while that is fresh, joins a search already
 * running for the same key, or starts `discover`, which scans the candidate roots in order within
 * a time budget. The outcome lands in the shared `state`, where `selectedWindowsGitRuntime` reads
 * it without touching the disk. After an installation the cache has to be invalidated before the
 * next search, or a remembered miss may still be the answer.
 */
import { stat } from 'node:fs/promises';
import { win32 } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { getConfigRoot } from './config-root.ts';
import type { Environment } from './node-versions.ts';

/** An installed Git for Windows, which brings the shell and the secure shell that agents use. */
export interface WindowsGitRuntime {
  root: string;
  bash: string;
  ssh: string;
}

const DISCOVERY_BUDGET_MS = 1500;
const FOUND_LIFETIME_MS = 30_000;
/**
 * Shorter than for a find, so that a Git installed meanwhile is noticed soon.
 */
const MISSING_LIFETIME_MS = 5000;
const MAX_PATH_ENTRIES = 80;
const RUNTIME_FILES = [
  'bin\\bash.exe',
  'usr\\bin\\ssh.exe',
  'cmd\\git.exe',
  'usr\\bin\\bash.exe',
  'usr\\bin\\msys-2.0.dll',
];

/** One for the process: whoever composes an environment gets the runtime that was found last. */
const state: {
  /**
   * Outlives the cache entry: expiry leaves it in place, and only a later search that finds
   * nothing clears it.
   */
  selected?: WindowsGitRuntime;
  cached?: { key: string; expiresAt: number };
  readonly running: Map<string, Promise<WindowsGitRuntime | undefined>>;
} = { running: new Map() };

/** The app's own private Git for Windows. */
export function managedWindowsGitDirectory(): string {
  return win32.join(getConfigRoot(), 'portable-git');
}

/** Computed from the environment alone: environments are composed often and must not scan the disk. */
export function commonWindowsGitRoots(environment: Environment): string[] {
  // An unset or empty variable gives no root at all, where joining it would give a path relative
  // to the working folder.
  const below = (folder: string | undefined, ...names: string[]) => (folder ? [win32.join(folder, ...names)] : []);
  return [
    ...below(environment.ProgramFiles, 'Git'),
    ...below(environment['ProgramFiles(x86)'], 'Git'),
    ...below(environment.LOCALAPPDATA, 'Programs', 'Git'),
    ...below(environment.USERPROFILE, 'scoop', 'apps', 'git', 'current'),
    managedWindowsGitDirectory(),
  ];
}

export function windowsGitBins(root: string): string[] {
  return ['cmd', 'bin', 'usr\\bin'].map((folder) => win32.join(root, folder));
}

/** Windows names the search path `Path`, and variables in any letter case. */
export function windowsPathValue(environment: Environment): string {
  const name = Object.keys(environment).find((key) => key.toLowerCase() === 'path' && environment[key] !== undefined);
  return name === undefined ? '' : (environment[name] ?? '');
}

/**
 * Each of the files must be there. Undefined can also mean that the deadline passed, so it does
 * not prove that Git is absent.
 */
export async function windowsGitRuntimeAt(root: string, deadline = Infinity): Promise<WindowsGitRuntime | undefined> {
  for (const file of RUNTIME_FILES) {
    if (Date.now() >= deadline) return undefined;
    const info = await stat(win32.join(root, file)).catch(() => undefined);
    if (!info?.isFile()) return undefined;
  }
  return { root, bash: win32.join(root, 'bin\\bash.exe'), ssh: win32.join(root, 'usr\\bin\\ssh.exe') };
}

export function selectedWindowsGitRuntime(): WindowsGitRuntime | undefined {
  return state.selected;
}

/**
 * Leaves the selected runtime and a running search alone; a call with the same key still joins
 * that search.
 */
export function invalidateWindowsGitDiscovery(): void {
  delete state.cached;
}

export function findWindowsGitRuntime(environment: Environment): Promise<WindowsGitRuntime | undefined> {
  const key = JSON.stringify([
    environment.CLAUDE_CODE_GIT_BASH_PATH,
    windowsPathValue(environment),
    commonWindowsGitRoots(environment),
  ]);
  if (state.cached?.key === key && state.cached.expiresAt > Date.now()) return Promise.resolve(state.selected);
  const running = state.running.get(key) ?? discover(key, environment);
  state.running.set(key, running);
  return running;
}

async function discover(key: string, environment: Environment): Promise<WindowsGitRuntime | undefined> {
  try {
    // The scan checks its deadline only between file lookups, so the timer is what ends the wait
    // when one lookup hangs. A timeout counts as a miss and is cached as one.
    const found = await Promise.race([
      scan(candidateRoots(environment)),
      wait(DISCOVERY_BUDGET_MS, undefined, { ref: false }),
    ]);
    if (found) state.selected = found;
    else delete state.selected;
    state.cached = { key, expiresAt: Date.now() + (found ? FOUND_LIFETIME_MS : MISSING_LIFETIME_MS) };
    return found;
  } finally {
    state.running.delete(key);
  }
}

async function scan(roots: readonly string[]): Promise<WindowsGitRuntime | undefined> {
  const deadline = Date.now() + DISCOVERY_BUDGET_MS;
  for (const root of roots) {
    if (Date.now() >= deadline) return undefined;
    // A share that does not answer would use up the whole budget.
    if (/^[\\/]{2}/.test(root)) continue;
    const runtime = await windowsGitRuntimeAt(root, deadline);
    if (runtime) return runtime;
  }
  return undefined;
}

function candidateRoots(environment: Environment): string[] {
  const above = (path: string, levels: number) => win32.join(path, ...Array<string>(levels).fill('..'));
  const bash = environment.CLAUDE_CODE_GIT_BASH_PATH;
  // Empty entries are dropped before the cut, so they don't use up the limit.
  const entries = windowsPathValue(environment)
    .split(';')
    .filter(Boolean)
    .slice(0, MAX_PATH_ENTRIES)
    .map((entry) => entry.replace(/^"|"$/g, ''));
  // The set keeps the first of equal roots, so a repeated one is looked at once, at its earliest
  // place.
  return [
    ...new Set([
      ...(bash ? [above(bash, 2), above(bash, 3)] : []),
      ...(state.selected ? [state.selected.root] : []),
      ...commonWindowsGitRoots(environment),
      ...entries.flatMap((entry) => [entry, above(entry, 1), above(entry, 2)]),
    ]),
  ];
}
