import { readdirSync } from 'node:fs';
import { join, relative, sep } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import type { CheckpointGitState } from '../../lib/types/checkpoint.ts';
import { buildProcessEnvironmentAsync } from '../drivers/process-environment.ts';
import { isMissing } from '../storage/config-files.ts';
import { runProgram } from '../system/run-program.ts';
import { CheckpointSafetyError } from './checkpoint-errors.ts';
import { isRefusal } from './file-status.ts';

/** The files that belong to a project, by their path in it with `/`. */
export interface ProjectListing {
  paths: readonly string[];
  /** What exists without being listed; a folder ends in `/`. */
  uncovered: string[];
}

const REPOSITORY_ROOT_TTL_MS = 60_000;
export const GIT_OUTPUT_BYTES = 1024 * 1024;
const GIT_TIMEOUT_MS = 600_000;
/** No caller's thread is held longer than this at a time. */
const SLICE_MS = 8;

/** Lets others run whenever a slice of work is over. */
export class WorkSlices {
  #began = performance.now();

  isOver(): boolean {
    return performance.now() - this.#began > SLICE_MS;
  }

  async pause(): Promise<void> {
    await nextTurn();
    this.#began = performance.now();
  }
}

/** Lists every regular file below the root. Links are neither followed nor listed. */
export async function walkProject(root: string, excludedNames: ReadonlySet<string>): Promise<ProjectListing> {
  const paths: string[] = [];
  const uncovered: string[] = [];
  const slices = new WorkSlices();
  const folders = [''];
  for (let folder = folders.pop(); folder !== undefined; folder = folders.pop()) {
    if (slices.isOver()) await slices.pause();
    for (const entry of readFolder(root, folder, uncovered)) {
      if (entry.isFile()) paths.push(folder + entry.name);
      else if (entry.isDirectory() && !excludedNames.has(entry.name)) folders.push(`${folder}${entry.name}/`);
    }
  }
  return { paths, uncovered };
}

function readFolder(root: string, folder: string, uncovered: string[]) {
  try {
    return readdirSync(join(root, folder), { withFileTypes: true });
  } catch (error) {
    // A folder below the root may vanish while the project is read, or belong to somebody else.
    if (folder === '' || !(isMissing(error) || isRefusal(error))) throw error;
    if (isRefusal(error)) uncovered.push(folder);
    return [];
  }
}

/** What git knows about the folders of projects. */
export class ProjectRepositories {
  readonly #roots = new Map<string, { root: string; foundAt: number }>();
  /** The last list of each project, which most often is the next one too. */
  readonly #lists = new Map<string, ParsedList>();

  /** The working tree a folder belongs to. Only a found one is remembered: a folder may become a repository at any moment. */
  async rootOf(projectRoot: string): Promise<string | undefined> {
    const known = this.#roots.get(projectRoot);
    if (known && Date.now() - known.foundAt <= REPOSITORY_ROOT_TTL_MS) return known.root;
    this.#roots.delete(projectRoot);
    const root = (await runGit(['-C', projectRoot, 'rev-parse', '--show-toplevel']).catch(() => '')).trim();
    if (root === '' || await isIgnoredWhole(projectRoot)) return undefined;
    this.#roots.set(projectRoot, { root, foundAt: Date.now() });
    return root;
  }

  async metadataOf(projectRoot: string): Promise<CheckpointGitState | undefined> {
    const repositoryRoot = await this.rootOf(projectRoot);
    if (repositoryRoot === undefined) return undefined;
    const [head, porcelainStatus] = await Promise.all([
      runGit(['-C', projectRoot, 'rev-parse', 'HEAD']).catch(() => ''),
      runGit(['-C', projectRoot, 'status', '--porcelain=v1']).catch(() => ''),
    ]);
    return { repositoryRoot, head: head.trim() || null, porcelainStatus };
  }

  /** The tracked files and the new ones that no ignore rule leaves out; nothing outside a repository. */
  async listFiles(projectRoot: string, { excludedNames, maxBytes, withUncovered = false }: GitListingOptions): Promise<ProjectListing | undefined> {
    const repositoryRoot = await this.rootOf(projectRoot);
    if (repositoryRoot === undefined) return undefined;
    const place = relative(repositoryRoot, projectRoot).split(sep).join('/');
    if (place === '..' || place.startsWith('../') || place.startsWith('/') || /^[A-Za-z]:/.test(place)) {
      throw new CheckpointSafetyError('Git repository root does not contain the project root');
    }
    const prefix = place === '' ? '' : `${place}/`;
    // The project's folder may hold pattern characters.
    const git = (...args: string[]) => runGit(['--literal-pathspecs', '-C', repositoryRoot, ...args, '--', place || '.'], maxBytes);
    const [text, status] = await Promise.all([
      git('ls-files', '--cached', '--others', '--exclude-standard', '-z'),
      withUncovered ? git('status', '--porcelain=v1', '-z', '--no-renames', '--untracked-files=all', '--ignored=matching') : '',
    ]);
    const known = this.#lists.get(projectRoot);
    const paths = known?.text === text ? known.paths : pathsOf(text, prefix, excludedNames);
    this.#lists.set(projectRoot, { text, paths });
    const ignored = status.split('\0').filter(item => item.startsWith('!! ')).map(item => item.slice(3));
    return { paths, uncovered: pathsOf(ignored.join('\0'), prefix, excludedNames) };
  }
}

/** A repository around a project, such as one of the user's settings in the home folder, may ignore it: git can't list it then. */
async function isIgnoredWhole(projectRoot: string): Promise<boolean> {
  return runGit(['-C', projectRoot, 'check-ignore', '-q', '.']).then(() => true, () => false);
}

export interface GitListingOptions {
  excludedNames: ReadonlySet<string>;
  maxBytes: number;
  /** Also tells what the ignore rules leave out. */
  withUncovered?: boolean;
}

interface ParsedList {
  text: string;
  paths: readonly string[];
}

function pathsOf(text: string, prefix: string, excludedNames: ReadonlySet<string>): string[] {
  const isExcluded = excludedTest(excludedNames);
  const paths: string[] = [];
  for (const item of text.split('\0')) {
    if (item === '') continue;
    if (!item.startsWith(prefix)) throw new CheckpointSafetyError(`Git returned a path outside the project root: ${item}`);
    const path = item.slice(prefix.length);
    // A file in a merge conflict is listed once for each side, one after the other.
    if (path !== '' && path !== paths.at(-1) && !isExcluded(path)) paths.push(path);
  }
  return paths;
}

/** Tells whether any part of a path has one of the names. */
export function excludedTest(names: Iterable<string>): (path: string) => boolean {
  const pattern = new RegExp(`(?:^|/)(?:${[...names].map(name => RegExp.escape(name)).join('|')})(?:/|$)`);
  return path => pattern.test(path);
}

/** Git's standard output. Fails with what git says. */
export async function runGit(args: readonly string[], maxBytes = GIT_OUTPUT_BYTES): Promise<string> {
  // The user's own git commands must not wait for ours.
  const env = { ...await buildProcessEnvironmentAsync(), GIT_OPTIONAL_LOCKS: '0' };
  const { end, code, stdout, stderr, error } = await runProgram('git', args, { env, timeoutMs: GIT_TIMEOUT_MS, maxBytes });
  if (end === 'exit' && code === 0) return stdout.toString('utf8');
  throw new Error(stderr.toString('utf8').trim() || (error?.message ?? `git ended with ${code ?? end}`));
}
