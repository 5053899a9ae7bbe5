import { lstat } from 'node:fs/promises';
import { join } from 'node:path';
import type { GitFileChange } from '../../../lib/types/source-control/git.ts';
import { mapConcurrent } from '../../../lib/async/work-queue.ts';
import { BuildOutput } from '../build-output.ts';
import { folderFiles } from '../project-listing.ts';
import { type GitClient, literalPath } from './git-client.ts';
import { GitRefusal, someOf } from './git-failures.ts';
import { parseNameStatus, type RangeStatus } from './git-ranges.ts';
import { commitOf, isBuiltOn } from './git-reads.ts';

const LOOKS = 32;

/** Which files of a commit git writes into the checkout. */
const WRITTEN = {
  merge: (commit: string) => ['--diff-filter=d', `HEAD...${commit}`],
  switch: (commit: string) => ['--diff-filter=d', `HEAD..${commit}`],
  // And those of each commit that it makes anew.
  rebase: (commit: string) => ['--diff-filter=d', `HEAD..${commit}`],
  reset: (commit: string) => ['--diff-filter=D', '--staged', commit],
} as const;

/**
 * Git writes over what it ignores without a word: an `.env` that somebody has committed by accident, or before it was ignored, would
 * replace one's own. What a build makes again may go. A rebase makes anew what comes after `last`.
 */
export async function assertIgnoredStays(
  git: GitClient,
  how: keyof typeof WRITTEN,
  target = 'HEAD',
  last = target,
): Promise<void> {
  const commit = await commitOf(git, target);
  // Where there is none, git says so itself.
  if (!commit || (how === 'rebase' && last === target && (await isBuiltOn(git, commit)))) return;
  // A new repository has nothing to compare with.
  const names = (await commitOf(git, 'HEAD'))
    ? ['diff', '--name-only', '--no-renames', '--ignore-submodules=all', ...WRITTEN[how](commit), '--']
    : ['ls-tree', '-r', '--name-only', commit];
  const steps = how === 'rebase' ? await changesAfter(git, last) : [];
  const written = [
    ...(await listOf(git, ...names).catch(() => [])),
    ...steps.flatMap(({ path, status }) => (status === 'deleted' ? [] : path)),
  ];
  if (written.length === 0) return;
  // On some disks a file that another version names in capitals is the one that is tracked here.
  const hasOneCase = (await git.ask('config', '--type=bool', 'core.ignorecase')) === 'true';
  const nameOf = (path: string): string => (hasOneCase ? path.toLowerCase() : path);
  const tracked = new Set((await listOf(git, 'ls-files')).map(nameOf));
  const output = new BuildOutput(git.directory, folderFiles);
  const isFree = (path: string): boolean => !tracked.has(nameOf(path));
  const brought = new Set(written.filter(isFree));
  // A file may also stand where a folder is to be.
  const places = [...brought, ...new Set([...brought].flatMap(foldersAbove)).difference(brought)].filter(isFree);
  const entries = await mapConcurrent(places, LOOKS, (path) => lstat(join(git.directory, path)).catch(() => undefined));
  const folders = places.filter((path, index) => entries[index]?.isDirectory() && brought.has(path));
  const standing = [
    ...places.filter((_, index) => entries[index]?.isDirectory() === false),
    // Of a folder that gives way to a file, git has all but these.
    ...(folders.length > 0 ? await listOf(git, 'ls-files', '--others', '--', ...folders.map(literalPath)) : []),
  ].filter((path) => !output.isMade(path));
  if (standing.length === 0) return;
  const isFile = new Set(places.filter((_, index) => entries[index]?.isFile()));
  const same = await filesAsIn(
    git,
    commit,
    standing.filter((path) => isFile.has(path)),
  );
  // A commit that is made anew may untrack the same file again, which takes it away.
  const passing = new Set(steps.map(({ path }) => path));
  const lost = standing.filter((path) => !same.has(path) || passing.has(path));
  if (lost.length === 0) return;
  // A reset doesn't ask. The others speak themselves of what git doesn't know yet.
  const told = new Set(how === 'reset' ? [] : await listOf(git, 'ls-files', '--others', '--exclude-standard'));
  const untold = lost.filter((path) => !told.has(path));
  if (untold.length > 0)
    throw new GitRefusal(
      `Another version would replace what git doesn't track here: ${someOf(untold)}. Move it elsewhere first, or delete it`,
    );
}

export const deletedFiles = (changes: readonly GitFileChange[]): string[] =>
  changes.flatMap(({ path, status, staged }) => (status === 'deleted' && !staged ? path : []));

/**
 * Git also puts a file or a link in the place of a whole folder, and what it doesn't track in there is gone. The files are taken
 * from a commit, or from what is staged.
 */
export async function assertFoldersStay(
  git: GitClient,
  files: readonly string[],
  source = '',
  isMeant: (path: string) => boolean = () => false,
): Promise<void> {
  for (const path of files) {
    const entry = await lstat(join(git.directory, path)).catch(() => undefined);
    // A folder of the commit only joins the one that is there.
    if (!entry?.isDirectory() || (await git.ask('cat-file', '-t', `${source}:${path}`)) !== 'blob') continue;
    const lost = (await listOf(git, 'ls-files', '--others', '--', literalPath(path))).filter(
      (other) => !isMeant(other),
    );
    if (lost.length > 0)
      throw new GitRefusal(
        `${path} is a folder by now, and would go with what is in it: ${someOf(lost)}. Move it elsewhere first`,
      );
  }
}

/** What each commit of this branch after that one changed, merges left out. */
async function changesAfter(git: GitClient, last: string): Promise<RangeStatus[]> {
  const shown = ['--format=', '--name-status', '--no-renames', '--ignore-submodules=all'];
  return parseNameStatus(await git.ask('log', '-z', '--no-merges', ...shown, `${last}..HEAD`, '--'));
}

/** Those of the files that are as the commit has them. There may be thousands. */
async function filesAsIn(git: GitClient, commit: string, files: readonly string[]): Promise<ReadonlySet<string>> {
  const named = files.filter((path) => !path.includes('\n'));
  const input = named.map((path) => `${path}\n`).join('');
  const [here, there] = await Promise.all([
    git.with({ input }).ask('hash-object', '--stdin-paths'),
    listOf(git, 'ls-tree', '-r', commit),
  ]);
  const hashes = new Map(there.map((entry) => [entry.slice(entry.indexOf('\t') + 1), entry.split(/[ \t]/)[2]]));
  const own = here.split('\n');
  return new Set(named.filter((path, index) => own[index] === hashes.get(path)));
}

function foldersAbove(path: string): string[] {
  const names = path.split('/');
  return names.slice(1).map((_, index) => names.slice(0, index + 1).join('/'));
}

async function listOf(git: GitClient, ...[command = '', ...args]: string[]): Promise<string[]> {
  return (await git.read(command, '-z', ...args)).split('\0').filter(Boolean);
}
