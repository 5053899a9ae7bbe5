import { lstat } from 'node:fs/promises';
import { join } from 'node:path';
import { count } from '../../../lib/count.ts';
import { errorText } from '../../../lib/error-text.ts';
import { pathIsAccessible } from '../../base/stored-files.ts';
import { CHECKOUT_OF_ITS_OWN, readIgnoredWork } from '../../git/ignored-work.ts';
import { readUnpushedSubmodules } from '../../git/unpushed-submodules.ts';
import { SCRATCH_FOLDER } from './kept-scratch.ts';
import { readCommit, refOf, runGit } from './worktree-git.ts';

interface StatusEntry {
  code: string;
  path: string;
}

/** What is nowhere but in a checkout. */
export interface WorkMeasurement {
  /** Commits on no branch and what could not be checked come first: a long list is told by its beginning. */
  dirtyFiles: string[];
  /** The same of what no commit of the branch would hold: files that git ignores, and commits in submodules. */
  uncommittable: string[];
  unpushedCommits: number;
  /** Those that no other branch has either. */
  soleCommits: number;
  /** The state of every changed file, to tell whether more has changed since. */
  stamps: ReadonlyMap<string, string>;
}

export async function readDirtyFiles(folder: string): Promise<string[]> {
  try {
    return dirtyFilesOf(await readStatus(folder, []));
  } catch (error) {
    return [unreadable(error)];
  }
}

export async function measureWork(
  worktreePath: string,
  branch: string,
  repoPath: string | undefined,
): Promise<WorkMeasurement> {
  const isThere = repoPath !== undefined && (await pathIsAccessible(worktreePath));
  const [{ dirtyFiles, uncommittable, stamps }, unpushed] = await Promise.all([
    isThere
      ? measureCheckout(worktreePath, repoPath)
      : { dirtyFiles: [], uncommittable: [], stamps: new Map<string, string>() },
    countCommits(repoPath ?? worktreePath, branch).catch((error: unknown) => errorText(error)),
  ]);
  if (typeof unpushed !== 'string') return { dirtyFiles, uncommittable, ...unpushed, stamps };
  const problem = isThere ? [`commits that are not pushed could not be counted (${unpushed})`] : [];
  return { dirtyFiles: [...problem, ...dirtyFiles], uncommittable, unpushedCommits: 0, soleCommits: 0, stamps };
}

/** Everything that goes with a checkout. */
export function filesAtStake({ dirtyFiles, uncommittable }: WorkMeasurement): string[] {
  return [...dirtyFiles, ...uncommittable];
}

/** Whether something is there now that the earlier measurement did not show. */
export function holdsMore(now: WorkMeasurement, earlier: WorkMeasurement): boolean {
  return (
    now.unpushedCommits > earlier.unpushedCommits ||
    now.soleCommits > earlier.soleCommits ||
    holdsMoreChanges(now, earlier)
  );
}

export function holdsMoreChanges(now: WorkMeasurement, earlier: WorkMeasurement): boolean {
  return [...now.stamps].some(([path, stamp]) => earlier.stamps.get(path) !== stamp);
}

async function measureCheckout(
  worktreePath: string,
  repoPath: string,
): Promise<Omit<WorkMeasurement, 'unpushedCommits' | 'soleCommits'>> {
  try {
    // The short form names a new folder once, whatever is added to it.
    const [shown, every, ignored, submodules, loose] = await Promise.all([
      readStatus(worktreePath, CHECKOUT_OF_ITS_OWN, '--ignore-submodules=none', '--untracked-files=normal'),
      readStatus(worktreePath, CHECKOUT_OF_ITS_OWN, '--ignore-submodules=none', '--untracked-files=all'),
      readIgnoredWork(worktreePath, repoPath, SCRATCH_FOLDER),
      readUnpushedSubmodules(worktreePath),
      runGit(
        [...CHECKOUT_OF_ITS_OWN, 'rev-list', '--count', 'HEAD', '--not', '--branches', '--remotes', '--tags', '--'],
        {
          cwd: worktreePath,
        },
      ),
    ]);
    const dirtyFiles = dirtyFilesOf(shown);
    const stamps = new Map<string, string>(
      await Promise.all(
        [...every, ...ignored.map((path) => ({ code: '!!', path }))].map(async ({ code, path }) => {
          const file = await lstat(join(worktreePath, path)).catch(() => undefined);
          return [path, `${code} ${file?.size} ${file?.mtimeMs}`] as const;
        }),
      ),
    );
    if (loose.trim() !== '0') {
      dirtyFiles.unshift(`commits on no branch: ${loose.trim()}`);
      stamps.set('HEAD', loose.trim());
    }
    for (const { name, commits } of submodules) stamps.set(`commits in ${name}`, String(commits));
    const uncommittable = [
      ...submodules.map(
        ({ name, commits }) => `${name} (${count(commits, 'commit that is', 'commits that are')} not pushed)`,
      ),
      ...ignored.map((path) => `${path} (ignored by git)`),
    ];
    return { dirtyFiles, uncommittable, stamps };
  } catch (error) {
    return { dirtyFiles: [unreadable(error)], uncommittable: [], stamps: new Map([['', 'unreadable']]) };
  }
}

async function countCommits(
  repoPath: string,
  branch: string,
): Promise<Pick<WorkMeasurement, 'unpushedCommits' | 'soleCommits'>> {
  const options = { cwd: repoPath };
  // A branch that is gone has nothing to lose; one that can't be counted may have.
  if (
    (await readCommit(repoPath, refOf(branch))) === undefined &&
    (await runGit(['for-each-ref', refOf(branch)], options)) === ''
  )
    return { unpushedCommits: 0, soleCommits: 0 };
  const [unpushedCommits = 0, soleCommits = 0] = await Promise.all(
    [[], [`--exclude=${branch}`, '--branches']].map(async (others) =>
      Number(await runGit(['rev-list', '--count', refOf(branch), '--not', '--remotes', ...others], options)),
    ),
  );
  return { unpushedCommits, soleCommits };
}

function dirtyFilesOf(entries: readonly StatusEntry[]): string[] {
  return entries.map(({ code, path }) => (code === '??' ? `untracked: ${path}` : path));
}

function unreadable(error: unknown): string {
  return `uncommitted work could not be checked (${errorText(error)})`;
}

async function readStatus(folder: string, repository: readonly string[], ...options: string[]): Promise<StatusEntry[]> {
  const fields = (await runGit([...repository, 'status', '--porcelain', '-z', ...options], { cwd: folder })).split(
    '\0',
  );
  const entries: StatusEntry[] = [];
  for (let at = 0; at < fields.length; at += 1) {
    const field = fields[at];
    if (!field) continue;
    const code = field.slice(0, 2);
    entries.push({ code, path: field.slice(3) });
    // The path it had before follows.
    if (/[RC]/.test(code)) at += 1;
  }
  return entries;
}
