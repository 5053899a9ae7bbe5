import { type Dirent, existsSync, readdirSync } from 'node:fs';
import { join, relative, sep } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { succeeds } from '../../lib/async/succeeds.ts';
import { isMissing } from '../../lib/error-code.ts';
import type { CheckpointGitState, NotKeptReason } from '../../lib/types/checkpoint.ts';
import { isInside } from '../base/contained-path.ts';
import { BuildOutput, hasMakersMark, type FolderFiles } from './build-output.ts';
import { CheckpointSafetyError } from './checkpoint-errors.ts';
import { readEntry, startOf } from './file-capture.ts';
import { hasOddName, isRefusal, nameInText, placeOf } from './file-status.ts';
import { gitFolderAround, submodulesIn } from './git-folder.ts';
import { gitOutput } from './git-runner.ts';
import { newestStash } from './used-stashes.ts';

/** What a project holds, each by its path in it with `/`. */
export interface ProjectListing {
  /** Files and links. A folder ends in `/`: it is empty, or nobody looks into it. */
  paths: readonly string[];
  /** Why nothing of some of them is kept. */
  leftOut: ReadonlyMap<string, NotKeptReason>;
  /** Those that git ignores, and that are kept nevertheless. */
  ignored?: ReadonlySet<string>;
}

const REPOSITORY_ROOT_TTL_MS = 60_000;
const GIT_OUTPUT_BYTES = 1024 * 1024;
const STATUS_BYTES = 64 * GIT_OUTPUT_BYTES;
const MAX_RULES_BYTES = GIT_OUTPUT_BYTES;
/** A record holds no longer status. New files, of which there may be any number, come last in it. */
const MAX_STATUS_LINES = 10_000;
const GIT_TIMEOUT_MS = 600_000;
/** A command takes so many names. */
const MAX_COMMITTED = 500;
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

/** Folders of the app's own, and git's, at any depth. */
export const OWN_FOLDERS: readonly string[] = ['.git', '.tdl', '.reroruv', '.reroruv-temp', 'reroruv-temp'];
const isOwnFolder = new Set(OWN_FOLDERS);
/** While a command of Codex runs, its sandbox keeps these from being made: they stand there, empty, and go with it. */
const SANDBOX_FOLDERS: ReadonlySet<string> = new Set(['.agents/', '.aws/', '.codex/']);

export interface WalkOptions {
  /** Paths that belong to somebody else. */
  foreign?: readonly string[];
  /** Once so many are found, nobody looks into the folders that are left. */
  maxPaths?: number;
  /** Folders that git ignores and that hold too much. */
  ignored?: ReadonlySet<string>;
  /** Now and then, with what was found. */
  onProgress?(found: readonly string[]): void;
  /** Nobody waits for the list any more. */
  signal?: AbortSignal | undefined;
}

/** Lists what lies below the root, the nearest first. Links are not followed. */
export async function walkProject(
  root: string,
  { foreign = [], maxPaths = Infinity, ignored, onProgress, signal }: WalkOptions = {},
): Promise<ProjectListing> {
  const paths: string[] = [];
  const leftOut = new Map<string, NotKeptReason>();
  const leaveOut = (path: string, reason: NotKeptReason) => {
    paths.push(path);
    leftOut.set(path, reason);
  };
  const add = (path: string) => (hasOddName(path) ? leaveOut(path, 'unreadable') : paths.push(path));
  const output = new BuildOutput(root, folderFiles);
  const slices = new WorkSlices();
  const folders = [''];
  for (let at = 0; at < folders.length; at += 1) {
    const folder = folders[at] ?? '';
    if (slices.isOver()) {
      onProgress?.(paths);
      await slices.pause();
      signal?.throwIfAborted();
    }
    const entries = paths.length < maxPaths ? readFolder(root, folder) : 'limit';
    if (!entries) continue;
    const names = typeof entries === 'string' ? [] : entries.map(({ name }) => name);
    const reason = typeof entries === 'string' ? entries : reasonToPass(root, folder, names);
    if (reason) leaveOut(folder, reason);
    if (reason || typeof entries === 'string') continue;
    output.noteNames(folder.slice(0, -1), names);
    if (entries.length === 0 && folder !== '' && !SANDBOX_FOLDERS.has(folder)) add(folder);
    for (const entry of entries) {
      const path = folder + entry.name;
      if (foreign.length > 0 && foreign.includes(path)) continue;
      if (entry.isFile() || entry.isSymbolicLink()) {
        if (entry.name === '.git' || output.isMadeFile(path, entry.name)) continue;
        add(path);
      } else if (entry.isDirectory()) {
        // The sandbox of Codex makes this one, too.
        if (entry.name === '.git' && readFolder(root, `${path}/`)?.length === 0) continue;
        if (entry.name === '.git') leaveOut(`${path}/`, 'repository');
        else if (isOwnFolder.has(entry.name) || output.isCache(entry.name)) continue;
        else if (ignored?.has(`${path}/`)) leaveOut(`${path}/`, 'ignored');
        else if (output.isMadeByName(path)) leaveOut(`${path}/`, 'made');
        else folders.push(`${path}/`);
      }
    }
  }
  return { paths, leftOut };
}

/** Where most of a project's files lie: its largest folder, and in that one as long as a single one has most of them. */
export function largestFolder(paths: readonly string[]): { folder: string; files: number } | undefined {
  let folder = '';
  for (let inside = paths; ;) {
    const counts = new Map<string, number>();
    for (const path of inside) {
      const end = path.indexOf('/', folder.length) + 1;
      if (end > 0) counts.set(path.slice(0, end), (counts.get(path.slice(0, end)) ?? 0) + 1);
    }
    const [largest, files] = [...counts].reduce((one, other) => (other[1] > one[1] ? other : one), ['', 0]);
    if (files === 0 || (folder !== '' && files <= inside.length / 2))
      return folder === '' ? undefined : { folder: folder.slice(0, -1), files: inside.length };
    folder = largest;
    inside = inside.filter((path) => path.startsWith(largest));
  }
}

/** Why nobody looks into a folder that could be read. */
function reasonToPass(root: string, folder: string, names: readonly string[]): NotKeptReason | undefined {
  if (folder === '') return undefined;
  if (hasMakersMark(names)) return 'made';
  // Another work tree has threads of its own.
  const isWorkTree =
    names.includes('.git') &&
    /^gitdir:.*[\\/]worktrees[\\/][^\\/]+$/.test(folderFiles.read(`${root}/${folder}.git`) ?? '');
  return isWorkTree ? 'repository' : undefined;
}

export const folderFiles: FolderFiles = {
  list(folder) {
    try {
      return readdirSync(folder);
    } catch {
      return [];
    }
  },
  read(path) {
    const found = readEntry(path, MAX_RULES_BYTES);
    return typeof found === 'string' || found.link ? undefined : found.content.toString();
  },
  start: (path) => startOf(path).toString('latin1'),
};

function readFolder(root: string, folder: string): Dirent[] | 'unreadable' | undefined {
  try {
    const place = placeOf(root, folder);
    const entries = readdirSync(place, { withFileTypes: true });
    if (!entries.some(({ name }) => hasOddName(name))) return entries;
    return readdirSync(place, { withFileTypes: true, encoding: 'buffer' }).map((entry) =>
      Object.create(entry, { name: { value: nameInText(entry.name) } }),
    );
  } catch (error) {
    // A folder below the root may vanish while the project is read, or belong to somebody else.
    if (folder === '' || !(isMissing(error) || isRefusal(error))) throw error;
    return isRefusal(error) ? 'unreadable' : undefined;
  }
}

/** What git knows about the folders of projects. */
export class ProjectRepositories {
  readonly #roots = new Map<string, FoundRoot>();

  /** The working tree a folder belongs to. Only a found one is remembered: a folder may become a repository at any moment. */
  async #rootOf(projectRoot: string): Promise<string | undefined> {
    const known = this.#roots.get(projectRoot);
    const gitFolder = await gitFolderAround(projectRoot);
    // A repository around the project may begin to ignore it.
    const isLasting = known?.root === projectRoot || Date.now() - (known?.foundAt ?? 0) <= REPOSITORY_ROOT_TTL_MS;
    if (known && known.gitFolder === gitFolder && isLasting) return known.root;
    this.#roots.delete(projectRoot);
    if (gitFolder === undefined) return undefined;
    const root = (await runGit(projectRoot, ['rev-parse', '--show-toplevel']).catch(() => '')).trim();
    // A repository can be set to keep its files elsewhere.
    if (root === '' || !isInside(root, projectRoot) || (await isIgnoredWhole(projectRoot))) return undefined;
    this.#roots.set(projectRoot, { root, gitFolder, foundAt: Date.now() });
    return root;
  }

  /** The commit, what differs from it, and what the ignore rules leave out, each by its path in the project. */
  async metadataOf(projectRoot: string, signal?: AbortSignal): Promise<RepositoryState | undefined> {
    const repositoryRoot = await this.#rootOf(projectRoot);
    if (repositoryRoot === undefined) return undefined;
    const prefix = prefixOf(repositoryRoot, projectRoot);
    const status = await listGit(
      projectRoot,
      ['status', '--porcelain=v2', '--branch', '-z', '--no-renames', '--untracked-files=all', '--ignored=matching'],
      signal,
    ).catch(() => undefined);
    if (status === undefined) return { state: { repositoryRoot, head: null, porcelainStatus: '' }, ignored: [] };
    const items = status.split('\0');
    const headed = (name: string) => items.find((item) => item.startsWith(name))?.slice(name.length);
    const commit = headed('# branch.oid ');
    const branch = headed('# branch.head ');
    const lines = items.flatMap(porcelainLine);
    const stash = await newestStash(projectRoot);
    return {
      state: {
        repositoryRoot,
        head: commit === undefined || commit === '(initial)' ? null : commit,
        ...(branch !== undefined && branch !== '(detached)' && { branch }),
        porcelainStatus: lines.slice(0, MAX_STATUS_LINES).join(''),
        ...(stash && { stash }),
      },
      ignored: items.filter((item) => item.startsWith(`! ${prefix}`)).map((item) => item.slice(2 + prefix.length)),
    };
  }
}

/** The files that a project had, by what git told of it then. Those that were ignored are not among them. */
export async function filesAt(
  projectRoot: string,
  { repositoryRoot, head, porcelainStatus }: CheckpointGitState,
): Promise<ReadonlySet<string>> {
  const prefix = prefixOf(repositoryRoot, projectRoot);
  // The commit may be gone, and the repository too.
  const committed =
    head === null ? '' : await listGit(projectRoot, ['ls-tree', '-r', '-z', '--name-only', head]).catch(() => '');
  const files = new Set(committed.split('\0'));
  for (const line of porcelainStatus.split('\n')) {
    const path = line.slice(3);
    if (!path.startsWith(prefix)) continue;
    if (/^(?:.D|D )/.test(line)) files.delete(path.slice(prefix.length));
    else files.add(path.slice(prefix.length));
  }
  return files;
}

/** Those of its files that were in conflict then. */
export function conflictsAt(
  projectRoot: string,
  { repositoryRoot, porcelainStatus }: CheckpointGitState,
): ReadonlySet<string> {
  const lines = porcelainStatus.split('\n').filter((line) => /^(?:U.|.U|AA|DD) /.test(line));
  const prefix = lines.length > 0 ? prefixOf(repositoryRoot, projectRoot) : '';
  return new Set(
    lines.map((line) => line.slice(3)).flatMap((path) => (path.startsWith(prefix) ? path.slice(prefix.length) : [])),
  );
}

/** The branches that hold the last commit of any of these files, if there was one since the given commit. */
export async function branchesWithCommit(
  projectRoot: string,
  since: string | null,
  paths: readonly string[],
): Promise<string[]> {
  const range = since === null ? 'HEAD' : `${since}..HEAD`;
  const files = paths.slice(0, MAX_COMMITTED);
  const commit = await runGit(projectRoot, ['--literal-pathspecs', 'log', '-1', '--format=%H', range, '--', ...files]);
  if (commit === '') return [];
  const branches = ['for-each-ref', '--format=%(refname:short)', '--contains', commit.trim(), 'refs/heads'];
  return (await runGit(projectRoot, branches)).split('\n').filter(Boolean);
}

/** The short name of a commit that nothing leads to any more, as after a reset; nothing for one that is in place. */
export function commitLeftBehind(projectRoot: string, commit: string): Promise<string> {
  const others = ['HEAD', '--branches', '--remotes', '--tags'];
  return runGit(projectRoot, ['log', '-1', '--format=%h', commit, '--not', ...others]).then((name) => name.trim());
}

/** Those of a project's folders, each ending in `/`, in which git has a submodule now, or had one at a commit. */
export async function submodulesAmong(
  projectRoot: string,
  folders: readonly string[],
  commit?: string,
): Promise<ReadonlySet<string>> {
  if (folders.length === 0) return new Set();
  const paths = folders.map((folder) => folder.slice(0, -1));
  const list = commit === undefined ? ['ls-files', '--stage', '-z'] : ['ls-tree', '-z', commit];
  const command = ['--literal-pathspecs', ...list, '--', ...paths];
  const entries = await listGit(projectRoot, command).catch(() => '');
  return new Set(submodulesIn(entries).map((path) => `${path}/`));
}

/** The submodules around these files in which git has gone to another commit since that moment. */
export async function submodulesMovedSince(
  projectRoot: string,
  paths: readonly string[],
  since: number,
): Promise<string[]> {
  const folders = new Set(paths.flatMap((path) => [...path.matchAll(/\//g)].map(({ index }) => path.slice(0, index))));
  const repositories = [...folders].filter((folder) => existsSync(join(projectRoot, folder, '.git')));
  const submodules = await submodulesAmong(
    projectRoot,
    repositories.map((folder) => `${folder}/`),
  );
  const moved = [...submodules].map(async (folder) => {
    const commits = ['rev-parse', 'HEAD', `HEAD@{${Math.trunc(since / 1000)}}`];
    const [now, then] = (await runGit(join(projectRoot, folder), commits).catch(() => '\n')).split('\n');
    return now === then ? [] : folder.slice(0, -1);
  });
  return (await Promise.all(moved)).flat();
}

/** Where the project lies in its repository, as lists of files name it: empty, or ending in `/`. */
function prefixOf(repositoryRoot: string, projectRoot: string): string {
  const place = relative(repositoryRoot, projectRoot).split(sep).join('/');
  if (place === '..' || place.startsWith('../') || place.startsWith('/') || /^[A-Za-z]:/.test(place)) {
    throw new CheckpointSafetyError('Git repository root does not contain the project root');
  }
  return place === '' ? '' : `${nameInText(Buffer.from(place))}/`;
}

/** An entry of the second version of the status as a line of the first, which is what records hold. */
function porcelainLine(item: string): string[] {
  const fields = item.split(' ');
  if (fields[0] === '?') return [`?? ${item.slice(2)}\n`];
  const skipped = fields[0] === '1' ? 8 : fields[0] === 'u' ? 10 : 0;
  return skipped === 0 ? [] : [`${fields[1]?.replaceAll('.', ' ')} ${fields.slice(skipped).join(' ')}\n`];
}

/** A repository around a project, such as one of the user's settings in the home folder, may ignore it: git can't list it then. */
async function isIgnoredWhole(projectRoot: string): Promise<boolean> {
  return succeeds(runGit(projectRoot, ['check-ignore', '-q', '.']));
}

export interface RepositoryState {
  state: CheckpointGitState;
  ignored: string[];
}

interface FoundRoot {
  root: string;
  gitFolder: string;
  foundAt: number;
}

/** Tells whether a path lies in a folder with one of the names, or is a file that has it. */
export function excludedTest(names: Iterable<string>): (path: string) => boolean {
  const pattern = new RegExp(`(?:^|/)(?:${[...names].map((name) => RegExp.escape(name)).join('|')})(?:/.|$)`);
  return (path) => pattern.test(path);
}

/** Git's standard output. Fails with what git says. */
async function runGit(folder: string, args: readonly string[]): Promise<string> {
  return (await readGit(folder, args)).toString('utf8');
}

/** The same of a list of files, with names that lead back to them. */
async function listGit(folder: string, args: readonly string[], signal?: AbortSignal): Promise<string> {
  const list = await readGit(folder, args, STATUS_BYTES, signal);
  const text = list.toString('utf8');
  return hasOddName(text) ? nameInText(list) : text;
}

function readGit(
  folder: string,
  args: readonly string[],
  maxBytes = GIT_OUTPUT_BYTES,
  signal?: AbortSignal,
): Promise<Buffer> {
  return gitOutput(folder, args, { timeoutMs: GIT_TIMEOUT_MS, maxBytes, ...(signal && { signal }) });
}
