import { readdirSync } from 'node:fs';
import { join, relative, sep } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { succeeds } from '../../lib/async/succeeds.ts';
import { isMissing } from '../../lib/error-code.ts';
import type { CheckpointGitState } from '../../lib/types/checkpoint.ts';
import { CheckpointSafetyError } from './checkpoint-errors.ts';
import { isRefusal } from './file-status.ts';
import { gitFolderAround, stampOfIndex } from './git-folder.ts';
import { gitOutput } from './git-runner.ts';

/** The files that belong to a project, by their path in it with `/`. */
export interface ProjectListing {
  paths: readonly string[];
  /** What exists without being listed; a folder ends in `/`. */
  uncovered: string[];
}

const REPOSITORY_ROOT_TTL_MS = 60_000;
export const GIT_OUTPUT_BYTES = 1024 * 1024;
const STATUS_BYTES = 64 * GIT_OUTPUT_BYTES;
/** A record holds no longer status. */
const MAX_STATUS_LINES = 10_000;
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

/** Lists every regular file below the root. Links are neither followed nor listed. Tells now and then how many it has found. */
export async function walkProject(
  root: string,
  excludedNames: ReadonlySet<string>,
  onProgress?: (found: number) => void,
): Promise<ProjectListing> {
  const paths: string[] = [];
  const uncovered: string[] = [];
  const slices = new WorkSlices();
  const folders = [''];
  for (let folder = folders.pop(); folder !== undefined; folder = folders.pop()) {
    if (slices.isOver()) {
      onProgress?.(paths.length);
      await slices.pause();
    }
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
  readonly #roots = new Map<string, FoundRoot>();
  /** The last list of each project, which most often is the next one too. */
  readonly #lists = new Map<string, ParsedList>();
  /** By project: those that its index names. */
  readonly #tracked = new Map<string, { repositoryRoot: string; index: string; paths: readonly string[] }>();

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
    if (root === '' || (await isIgnoredWhole(projectRoot))) return undefined;
    this.#roots.set(projectRoot, { root, gitFolder, foundAt: Date.now() });
    return root;
  }

  /** The commit, what differs from it, what the ignore rules leave out, and all other files, each by its path in the project. */
  async metadataOf(projectRoot: string, options: GitListingOptions): Promise<RepositoryState | undefined> {
    const repositoryRoot = await this.#rootOf(projectRoot);
    if (repositoryRoot === undefined) return undefined;
    const prefix = prefixOf(repositoryRoot, projectRoot);
    const index = await stampOfIndex(projectRoot);
    const [status, tracked] = await Promise.all([
      runGit(
        projectRoot,
        ['status', '--porcelain=v2', '--branch', '-z', '--no-renames', '--untracked-files=all', '--ignored=matching'],
        STATUS_BYTES,
      ).catch(() => undefined),
      this.#trackedFiles({ projectRoot, repositoryRoot, index }, options).catch(() => undefined),
    ]);
    if (status === undefined) return { state: { repositoryRoot, head: null, porcelainStatus: '' } };
    const items = status.split('\0');
    const marked = (sign: string) =>
      items.filter((item) => item.startsWith(`${sign} ${prefix}`)).map((item) => item.slice(2 + prefix.length));
    const commit = items.find((item) => item.startsWith('# branch.oid '))?.slice('# branch.oid '.length);
    const lines = items.flatMap(porcelainLine);
    return {
      state: {
        repositoryRoot,
        head: commit === undefined || commit === '(initial)' ? null : commit,
        porcelainStatus: lines.length > MAX_STATUS_LINES ? '' : lines.join(''),
      },
      ignored: marked('!'),
      // A file that left the index meanwhile may be in neither list.
      ...(tracked &&
        index === (await stampOfIndex(projectRoot)) && {
          paths: [...marked('?').filter((path) => !options.isExcluded(path)), ...tracked],
        }),
    };
  }

  /** Git is asked again only once its index is another. */
  async #trackedFiles(
    { projectRoot, repositoryRoot, index }: { projectRoot: string; repositoryRoot: string; index: string | undefined },
    { isExcluded, maxBytes }: GitListingOptions,
  ): Promise<readonly string[]> {
    const known = this.#tracked.get(projectRoot);
    // A new repository has no index yet, and shows that of the one around it.
    if (known && known.index === index && known.repositoryRoot === repositoryRoot) return known.paths;
    const prefix = prefixOf(repositoryRoot, projectRoot);
    const output = await listWithGit(repositoryRoot, prefix, ['--cached'], maxBytes);
    const paths = pathsOf(output.toString('utf8'), prefix, isExcluded);
    if (index === undefined) this.#tracked.delete(projectRoot);
    else this.#tracked.set(projectRoot, { repositoryRoot, index, paths });
    return paths;
  }

  /** The tracked files and the new ones that no ignore rule leaves out; nothing outside a repository. */
  async listFiles(
    projectRoot: string,
    { isExcluded, maxBytes }: GitListingOptions,
  ): Promise<ProjectListing | undefined> {
    const repositoryRoot = await this.#rootOf(projectRoot);
    if (repositoryRoot === undefined) return undefined;
    const prefix = prefixOf(repositoryRoot, projectRoot);
    const output = await listWithGit(repositoryRoot, prefix, ['--cached', '--others', '--exclude-standard'], maxBytes);
    const known = this.#lists.get(projectRoot);
    const paths = known?.output.equals(output) ? known.paths : pathsOf(output.toString('utf8'), prefix, isExcluded);
    this.#lists.set(projectRoot, { output, paths });
    return { paths, uncovered: [] };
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
    head === null
      ? ''
      : await runGit(projectRoot, ['ls-tree', '-r', '-z', '--name-only', head], STATUS_BYTES).catch(() => '');
  const files = new Set(committed.split('\0'));
  for (const line of porcelainStatus.split('\n')) {
    const path = line.slice(3);
    if (!path.startsWith(prefix)) continue;
    if (/^(?:.D|D )/.test(line)) files.delete(path.slice(prefix.length));
    else files.add(path.slice(prefix.length));
  }
  return files;
}

/** Where the project lies in its repository: empty, or ending in `/`. */
function prefixOf(repositoryRoot: string, projectRoot: string): string {
  const place = relative(repositoryRoot, projectRoot).split(sep).join('/');
  if (place === '..' || place.startsWith('../') || place.startsWith('/') || /^[A-Za-z]:/.test(place)) {
    throw new CheckpointSafetyError('Git repository root does not contain the project root');
  }
  return place === '' ? '' : `${place}/`;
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

export interface GitListingOptions {
  isExcluded: (path: string) => boolean;
  maxBytes: number;
}

export interface RepositoryState {
  state: CheckpointGitState;
  /** Absent when git could not tell. */
  ignored?: string[];
  /** The tracked files and the new ones. Absent when git could not tell, or its index changed meanwhile. */
  paths?: string[];
}

interface FoundRoot {
  root: string;
  gitFolder: string;
  foundAt: number;
}

interface ParsedList {
  output: Buffer;
  paths: readonly string[];
}

function pathsOf(text: string, prefix: string, isExcluded: (path: string) => boolean): string[] {
  const paths: string[] = [];
  for (const item of text.split('\0')) {
    if (item === '') continue;
    if (!item.startsWith(prefix))
      throw new CheckpointSafetyError(`Git returned a path outside the project root: ${item}`);
    const path = item.slice(prefix.length);
    // A file in a merge conflict is listed once for each side, one after the other.
    if (path !== '' && path !== paths.at(-1) && !isExcluded(path)) paths.push(path);
  }
  return paths;
}

/** Tells whether any part of a path has one of the names. */
export function excludedTest(names: Iterable<string>): (path: string) => boolean {
  const pattern = new RegExp(`(?:^|/)(?:${[...names].map((name) => RegExp.escape(name)).join('|')})(?:/|$)`);
  return (path) => pattern.test(path);
}

function listWithGit(
  repositoryRoot: string,
  prefix: string,
  which: readonly string[],
  maxBytes: number,
): Promise<Buffer> {
  // The project's folder may hold pattern characters.
  return readGit(repositoryRoot, ['--literal-pathspecs', 'ls-files', ...which, '-z', '--', prefix || '.'], maxBytes);
}

/** Git's standard output. Fails with what git says. */
async function runGit(folder: string, args: readonly string[], maxBytes?: number): Promise<string> {
  return (await readGit(folder, args, maxBytes)).toString('utf8');
}

function readGit(folder: string, args: readonly string[], maxBytes = GIT_OUTPUT_BYTES): Promise<Buffer> {
  return gitOutput(folder, args, { timeoutMs: GIT_TIMEOUT_MS, maxBytes });
}
