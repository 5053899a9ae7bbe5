/*
 * Rewrites the current branch so that one commit no longer changes the given paths. All refusals
 * come before HEAD or the user's index is touched. The state of the paths in the target's parent
 * becomes a block of index entries, which is laid over the tree of the target and of each later
 * commit, and each result is committed on top of the one before. HEAD then moves to the last new
 * commit and the same entries go into the real index, so the dropped changes remain on disk as
 * edits outside the index.
 */
import { APP_NAME } from '../../../lib/brand.ts';
import { type GitClient, literalPath } from './git-client.ts';
import { GitRefusal } from './git-failures.ts';
import { parseNameStatus } from './git-ranges.ts';
import { commitOf, gitDirPath, isAncestor } from './git-reads.ts';
import { detectConflictState } from './git-status.ts';
import { withIndexApart } from './index-apart.ts';

/**
 * Variables that `commit-tree` reads, each with the `log` placeholder that yields its value.
 * `rewriteCommit` pairs the two by position.
 */
const STAMPS = {
  GIT_AUTHOR_NAME: '%an',
  GIT_AUTHOR_EMAIL: '%ae',
  GIT_AUTHOR_DATE: '%aI',
  GIT_COMMITTER_NAME: '%cn',
  GIT_COMMITTER_EMAIL: '%ce',
  GIT_COMMITTER_DATE: '%cI',
};

/**
 * Takes the changes of some paths out of one commit of the current branch. The new commits are built in an index of
 * their own, the working tree is never written, and whatever would not come out exact is refused.
 */
export async function removeCommitPathChanges(
  git: GitClient,
  revision: string,
  paths: readonly string[],
): Promise<void> {
  // Without paths, the git calls below would have no path filter and look at everything.
  if (paths.length === 0) return;
  const [target, head] = await Promise.all([commitOf(git, revision), commitOf(git, 'HEAD')]);
  if (!target || !head) throw new GitRefusal(`${revision} is not a commit of this repository`);
  await assertRewritable(git, target, head);
  await assertCommitChangesPaths(git, target, paths);
  await assertReplayIsExact(git, `${target}..${head}`, paths);
  await assertNothingStaged(git, paths);

  // Undefined where the target is a first commit: the paths then have no earlier state and are
  // simply removed.
  const parent = await commitOf(git, `${target}^`);
  // The null id must be as long as the repository's own ids, 40 digits for SHA-1 or 64 for
  // SHA-256, so `head` gives the length.
  const entries = await indexEntriesAt(git, parent, paths, '0'.repeat(head.length));
  // Oldest first, since each new commit needs its rewritten predecessor as parent.
  const later = lines(await git.read('rev-list', '--reverse', `${target}..${head}`));
  const tip = await replayCommits(git, [target, ...later], parent, entries);
  // If the target replaced a file `a` by `a/b` and only `a` is given, restoring `a` pushes `a/b`
  // out of the index. The comparison finds this while HEAD still stands at the old commit.
  const moved = (await git.read('diff-tree', '-r', '--name-only', '-z', head, tip)).split('\0');
  // A file that comes back displaces a folder of its name.
  const displaced = moved.find((path) => path !== '' && !paths.includes(path));
  if (displaced) throw new GitRefusal(`That would remove ${displaced} too; take it out of the commit along with them`);

  const reason = `${APP_NAME}: drop ${describePaths(paths)} from ${target.slice(0, 7)}`;
  // Only if no other program has committed meanwhile.
  await git.run('update-ref', '-m', reason, 'HEAD', tip, head);
  // HEAD has moved already. With the index left as it was, the dropped changes would look staged,
  // so a failure here takes HEAD back.
  try {
    await setIndexEntries(git, entries);
  } catch (error) {
    // `tip` is the expected old value, so a commit added by another program since then is not
    // thrown away.
    await git.run('update-ref', '-m', `${reason} (undone)`, 'HEAD', head, tip);
    throw error;
  }
}

async function assertRewritable(git: GitClient, target: string, head: string): Promise<void> {
  if (!(await isAncestor(git, target, head)))
    throw new GitRefusal('Only a commit on the current branch can be rewritten');
  const open = await detectConflictState(await gitDirPath(git));
  if (open !== 'none') throw new GitRefusal(`Finish or abort the ${open} in progress before rewriting a commit`);
  // `^2` names a second parent, which only a merge has.
  if (await commitOf(git, `${target}^2`)) throw new GitRefusal('Files cannot be taken out of a merge commit');
}

async function assertCommitChangesPaths(git: GitClient, target: string, paths: readonly string[]): Promise<void> {
  // `--root` makes a first commit list its files as added instead of listing nothing, and `-M`
  // pairs a deletion with an addition as a rename.
  const listing = await git.read('diff-tree', '--root', '-r', '-M', '--no-commit-id', '--name-status', '-z', target);
  const changed = new Map(parseNameStatus(listing).map(({ path, status }) => [path, status]));
  for (const path of paths) {
    if (!changed.has(path)) throw new GitRefusal(`That commit does not change ${path}`);
    if (changed.get(path) === 'renamed')
      throw new GitRefusal(`${path} was renamed in that commit, so it cannot be taken out of it`);
  }
}

/**
 * The same entries are laid over each later commit, which is exact only if none of them changes
 * the paths.
 */
async function assertReplayIsExact(git: GitClient, range: string, paths: readonly string[]): Promise<void> {
  if (await git.read('rev-list', '--merges', range)) {
    throw new GitRefusal('A merge commit after it would have to be flattened; rewrite the range first');
  }
  const [newest] = lines(await git.read('rev-list', range, '--', ...paths.map(literalPath)));
  if (newest) {
    throw new GitRefusal(
      `A later commit (${newest.slice(0, 7)}) also changes ${describePaths(paths)}; take it out of that commit first`,
    );
  }
}

async function assertNothingStaged(git: GitClient, paths: readonly string[]): Promise<void> {
  // Empty output splits into one empty string, which counts as nothing staged.
  const [staged] = (await git.read('diff', '--staged', '--name-only', '-z', '--', ...paths.map(literalPath))).split(
    '\0',
  );
  if (staged) throw new GitRefusal(`${staged} has a staged edit. Unstage or commit it, then try again`);
}

/** The paths as a commit holds them, in the form of `update-index --index-info`; mode 0 removes one. */
async function indexEntriesAt(
  git: GitClient,
  commit: string | undefined,
  paths: readonly string[],
  noObject: string,
): Promise<string> {
  const listing = commit ? await git.read('--literal-pathspecs', 'ls-tree', '-z', commit, '--', ...paths) : '';
  // A path that is a folder in the parent is listed as a tree, and the index holds no entries for
  // trees.
  const files = listing.split('\0').filter((entry) => entry !== '' && !entry.startsWith('040000 '));
  // Removals go first, then what the parent had. If it held `a.ts` but not `b.ts`, both are
  // removed and `a.ts` is put back, so `b.ts` stays gone.
  return [...paths.map((path) => `0 ${noObject}\t${path}`), ...files].map((entry) => `${entry}\0`).join('');
}

function setIndexEntries(git: GitClient, entries: string): Promise<string> {
  return git.with({ input: entries }).run('update-index', '-z', '--index-info');
}

function replayCommits(
  git: GitClient,
  commits: readonly string[],
  base: string | undefined,
  entries: string,
): Promise<string> {
  return withIndexApart(git, async (apart) => {
    let tip = base ?? '';
    for (const commit of commits) tip = await rewriteCommit(apart, commit, tip, entries);
    return tip;
  });
}

/** With the people, times and message of its source. */
async function rewriteCommit(git: GitClient, source: string, parent: string, entries: string): Promise<string> {
  // Replaces the whole index, so nothing is carried over from the commit handled before.
  await git.run('read-tree', source);
  await setIndexEntries(git, entries);
  const tree = (await git.run('write-tree')).trim();
  // The empty last item puts a NUL after the final date too, which keeps the newline that `log`
  // adds out of it.
  const format = ['%B', ...Object.values(STAMPS), ''].join('%x00');
  const [message = '', ...stamps] = (await git.read('log', '--max-count=1', `--format=${format}`, source, '--')).split(
    '\0',
  );
  const env = Object.fromEntries(Object.keys(STAMPS).map((name, at) => [name, stamps[at] ?? '']));
  // An empty `parent` makes a commit without parents. A commit that has lost all its changes is
  // still created.
  return (await git.with({ env, input: message }).run('commit-tree', tree, ...(parent ? ['-p', parent] : []))).trim();
}

function describePaths(paths: readonly string[]): string {
  // Four paths give two names "and 2 more files", so the count is at least 2.
  return paths.length <= 3 ? paths.join(', ') : `${paths.slice(0, 2).join(', ')} and ${paths.length - 2} more files`;
}

function lines(text: string): string[] {
  return text.split('\n').filter(Boolean);
}
