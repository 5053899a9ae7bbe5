/*
 * Builds the status of a checkout from git's output and from files in its git directory, and tells
 * which operation git has left unfinished there. readStatus parses the porcelain output into
 * changes, then sends that one array through two passes that set flags on its objects in place.
 * What is under way is found in two steps: merge or rebase first, and with that answer the work
 * that only a terminal begins. detectOpenWork joins both steps into one word, which
 * assertNothingOpen turns into a refusal.
 */
import { join } from 'node:path';
import type {
  ConflictSide,
  GitChangeStatus,
  GitConflictState,
  GitFileChange,
  GitStatus,
  GitTerminalWork,
} from '../../../lib/types/source-control/git.ts';
import { readPlainText } from '../../base/read-plain-file.ts';
import { pathIsAccessible } from '../../base/stored-files.ts';
import { GitClient, literalPath } from './git-client.ts';
import { GitRefusal } from './git-failures.ts';
import { parseDrift } from './git-parsers.ts';
import { commitOf, gitDirPath, isAncestor, readPullConfiguration, refExists, settledStages } from './git-reads.ts';
import { readPrResolveSession } from './pr-resolve-session.ts';

/** One command looks into so many files. */
const MOST_LOOKED_INTO = 100;
/**
 * The letter pairs of unmerged paths. They must be tested before a pair is split into its sides,
 * or `AA` would read as one staged and one unstaged addition.
 */
const UNMERGED = new Set(['DD', 'AU', 'UD', 'UA', 'DU', 'AA', 'UU']);
/**
 * The first letter is the current side, the second the incoming one. `DD` is absent because both
 * sides deleted the file.
 */
const DELETED_BY: Readonly<Record<string, ConflictSide>> = { DU: 'current', UD: 'incoming' };
/**
 * Letters missing here, such as `M` and `T`, fall back to 'modified' in parseChanges.
 */
const STATUS_OF_LETTER: Readonly<Record<string, GitChangeStatus>> = {
  A: 'added',
  C: 'added',
  D: 'deleted',
  R: 'renamed',
};

export async function readStatus(git: GitClient): Promise<GitStatus> {
  // With `-z` paths come unquoted and end in NUL, so spaces and other odd characters survive.
  // `--untracked-files=all` names each file instead of its folder.
  const [output, gitDirectory, configured] = await Promise.all([
    git.read('status', '--porcelain=v1', '--branch', '--untracked-files=all', '-z'),
    gitDirPath(git),
    readPullConfiguration(git),
  ]);
  // `## main\0 M a.txt\0` splits into the branch line, one entry and a last empty string, which
  // parseChanges skips.
  const [head = '', ...entries] = output.split('\0');
  const { branch, upstream, ahead, behind } = parseBranchLine(head);
  const { submodules = [], emptySubmodules = [] } = await readSubmodules(git.directory);
  const changes = await markUnsettled(git, await markLeftBehind(git, parseChanges(entries), submodules));
  // Counts changes, not files: an `MM` file adds one to the staged and one to the unstaged.
  // Conflicted entries carry `staged: true` and would swell the staged count if they weren't left
  // out.
  const count = (isCounted: (change: GitFileChange) => boolean): number =>
    changes.filter((change) => change.status !== 'conflicted' && isCounted(change)).length;
  const conflictState = await detectConflictState(gitDirectory);
  const underWay = await detectTerminalWork(gitDirectory, conflictState);
  const pullsBy = upstream && configured(branch);
  return {
    repositoryRoot: git.directory,
    branch,
    detached: branch === 'HEAD',
    upstream,
    conflictState,
    ...(underWay && { underWay }),
    clean: changes.length === 0,
    changes,
    stagedChanges: count(({ staged }) => staged),
    unstagedChanges: count(({ staged, status }) => !staged && status !== 'untracked'),
    untrackedChanges: count(({ status }) => status === 'untracked'),
    conflicted: changes.filter(({ status }) => status === 'conflicted').map(({ path }) => path),
    ahead,
    behind,
    ...(pullsBy && { pullsBy }),
    prResolveSession: await readPrResolveSession(gitDirectory, branch),
    ...((conflictState === 'merge' || underWay) && { mergeMessage: await readMergeMessage(git, gitDirectory) }),
    ...(submodules.length > 0 && { submodules }),
    ...(emptySubmodules.length > 0 && { emptySubmodules }),
  };
}

/**
 * A missing `.gitmodules` reads as empty text and gives no paths. A submodule counts as empty when
 * its folder holds no `.git`. `groupBy` makes no key for a group without members, hence the
 * defaults in readStatus.
 */
async function readSubmodules(directory: string): Promise<Pick<GitStatus, 'submodules' | 'emptySubmodules'>> {
  const text = await readPlainText(join(directory, '.gitmodules')).catch(() => '');
  const paths = [...text.matchAll(/^\s*path\s*=\s*"?(.+?)"?\s*$/gm)].map(([, path = '']) => path);
  const found = await Promise.all(paths.map((path) => pathIsAccessible(join(directory, path, '.git'))));
  return Object.groupBy(paths, (_path, index) => (found[index] ? 'submodules' : 'emptySubmodules'));
}

/** Whoever stages all ends each conflict, whatever its file holds. */
async function markUnsettled(git: GitClient, changes: GitFileChange[]): Promise<GitFileChange[]> {
  // Conflicted entries are marked staged too, so they are dropped by status; a deleted file has no
  // content in the index to search.
  const staged = changes.filter((change) => change.staged && !['conflicted', 'deleted'].includes(change.status));
  if (staged.length === 0) return changes;
  const settled = await settledStages(git);
  const looked = staged.filter(({ path }) => settled.has(path));
  // Searches the index, not the working files, for seven `<` or `>` at the start of a line. A row
  // of `=` alone doesn't count, as plain text uses it for underlining. `--full-name` gives paths
  // from the top, to match `change.path`.
  const search = ['grep', '--no-color', '--cached', '-lIz', '--full-name', '-E', '-e', '^(<{7}|>{7})( |$)', '--'];
  // Keeps the command line bounded: 250 files make three searches, of 100, 100 and 50.
  for (let at = 0; at < looked.length; at += MOST_LOOKED_INTO) {
    const part = looked.slice(at, at + MOST_LOOKED_INTO);
    const paths = part.map(({ path }) => literalPath(path));
    // Git fails where it finds nothing.
    const found = (await git.read(...search, ...paths).catch(() => '')).split('\0').filter(Boolean);
    if (found.length === 0) continue;
    const tree = await git.ask('ls-tree', '--full-tree', '-z', 'HEAD', '--', ...found);
    const committed = new Map(
      Array.from(tree.matchAll(/(\d+) \w+ (\w+)\t([^\0]+)\0/g), ([, mode, hash, path]) => [path, `${mode} ${hash}`]),
    );
    for (const change of part) {
      // Stage 2 is the current side of the conflict. While HEAD still has that very mode and hash,
      // nothing has been committed over it; a file HEAD lacks can't have been committed either.
      const current = committed.get(change.path);
      // A commit since then has ended the conflict.
      const isOver = current !== undefined && current !== settled.get(change.path)?.['2'];
      if (found.includes(change.path) && !isOver) change.hasMarkers = true;
    }
  }
  return changes;
}

async function markLeftBehind(
  git: GitClient,
  changes: GitFileChange[],
  submodules: readonly string[],
): Promise<GitFileChange[]> {
  // Takes only submodules that are present, since a client is opened inside each one.
  const moved = changes.filter(
    ({ path, status, staged }) => !staged && status === 'modified' && submodules.includes(path),
  );
  for (const change of moved) {
    const inside = new GitClient(join(git.directory, change.path));
    // The line looks like `160000 <hash> 0` with the path after a tab, so the second field is the
    // commit the index records. A submodule that doesn't contain that commit is behind or aside;
    // one that does needs the second question.
    const [, recorded = ''] = (await git.ask('ls-files', '--stage', '--', literalPath(change.path))).split(' ');
    if (!(await isAncestor(inside, recorded, 'HEAD')) || (await isOfLastBranch(git, inside, change.path)))
      change.isLeftBehind = true;
  }
  return changes;
}

/**
 * Whether the submodule is where one of the branches has it that were checked out before: a switch doesn't move it. Whoever has
 * done so since means it.
 */
async function isOfLastBranch(git: GitClient, inside: GitClient, path: string): Promise<boolean> {
  // Any move counts inside the submodule, but only checkouts in the outer repository. Moved at 300
  // after a switch at 200 means somebody chose the place; moved at 100, it may be left over.
  const [movedAt, switchedAt] = await Promise.all([lastMove(inside), lastMove(git, '--grep-reflog=^checkout:')]);
  if (movedAt > switchedAt) return false;
  // `@{-1}:libs/a` is the commit that the previously checked out branch records for `libs/a`.
  // Three such branches are looked at.
  const [commit, ...before] = await Promise.all([
    commitOf(inside, 'HEAD'),
    ...[1, 2, 3].map((count) => git.ask('rev-parse', '--verify', '--quiet', `@{-${count}}:${path}`)),
  ]);
  return commit !== undefined && before.includes(commit);
}

/** When another commit was last checked out, in seconds. */
async function lastMove(git: GitClient, ...kind: string[]): Promise<number> {
  // An entry such as `HEAD@{1500}` gives 1500. Without one the answer is 0, earlier than any move.
  const entry = await git.ask('log', '--walk-reflogs', '-1', '--date=unix', '--format=%gd', ...kind);
  return Number(/@\{(\d+)/.exec(entry)?.[1] ?? 0);
}

/** Such as `## main...origin/main [ahead 1]`. Of all spaces a branch can't have the ordinary one alone. */
function parseBranchLine(line: string): Pick<GitStatus, 'branch' | 'upstream' | 'ahead' | 'behind'> {
  // `## No commits yet on main` gives `main`. `## HEAD (no branch)` gives `HEAD`, which readStatus
  // takes for detached. A branch name can't contain `..`, so the three dots always end it. A line
  // that doesn't match gives null for both names.
  const [, branch, upstream, drift = ''] =
    /^## (?:No commits yet on )?([^ ]+?)(?:\.\.\.([^ ]+))?(?: (.*))?$/.exec(line) ?? [];
  return { branch: branch ?? null, upstream: upstream ?? null, ...parseDrift(drift) };
}

/** One change for each side that has one: the index against the last commit, the working file against the index. */
function parseChanges(entries: readonly string[]): GitFileChange[] {
  const changes: GitFileChange[] = [];
  // One iterator serves both the loop and the `next()` below: the old path of a rename follows as
  // its own field and must be consumed there, or it would be parsed as an entry.
  const fields = entries.values();
  for (const entry of fields) {
    if (entry === '') continue;
    const [letters, path] = [entry.slice(0, 2), entry.slice(3)];
    const oldPath = /[RC]/.test(letters) ? fields.next().value : undefined;
    if (letters === '??') changes.push({ path, status: 'untracked', staged: false });
    else if (UNMERGED.has(letters)) {
      const deletedBy = DELETED_BY[letters];
      changes.push({ path, status: 'conflicted', staged: true, ...(deletedBy && { deletedBy }) });
    } else {
      // `RM new.ts` gives a staged rename with its old path, then an unstaged modification without
      // one. A space means that this side has no change.
      for (const side of [0, 1]) {
        const letter = letters.charAt(side);
        const status = STATUS_OF_LETTER[letter] ?? 'modified';
        if (letter !== ' ')
          changes.push({ path, ...(status === 'renamed' && oldPath && { oldPath }), status, staged: side === 0 });
      }
    }
  }
  return changes;
}

/**
 * MERGE_HEAD wins where a rebase's folder exists too.
 */
export async function detectConflictState(gitDirectory: string): Promise<GitConflictState> {
  const [merge, ...rebase] = await Promise.all(
    ['MERGE_HEAD', 'rebase-merge', 'rebase-apply'].map((name) => pathIsAccessible(join(gitDirectory, name))),
  );
  if (merge) return 'merge';
  return rebase.includes(true) ? 'rebase' : 'none';
}

async function detectTerminalWork(
  gitDirectory: string,
  conflictState: GitConflictState,
): Promise<GitTerminalWork | undefined> {
  const has = (name: string) => pathIsAccessible(join(gitDirectory, name));
  // Patches are applied in the folder of a rebase.
  if (conflictState !== 'none') return (await has('rebase-apply/applying')) ? 'am' : undefined;
  // These are refs, and no files where git keeps all of them in one table.
  const isTable = await has('reftable');
  const isSet = (name: string) => (isTable ? refExists(new GitClient(gitDirectory), name) : has(name));
  const [picks, reverts, todo] = await Promise.all([
    isSet('CHERRY_PICK_HEAD'),
    isSet('REVERT_HEAD'),
    readPlainText(join(gitDirectory, 'sequencer/todo')).catch(() => ''),
  ]);
  if (reverts || todo.startsWith('revert')) return 'revert';
  return picks || todo !== '' ? 'cherry-pick' : undefined;
}

/** Whatever git has begun in a checkout. */
export async function detectOpenWork(gitDirectory: string): Promise<GitConflictState | GitTerminalWork> {
  // The more exact answer wins: patches being applied show up as 'rebase' first and come out as
  // 'am'.
  const conflictState = await detectConflictState(gitDirectory);
  return (await detectTerminalWork(gitDirectory, conflictState)) ?? conflictState;
}

/**
 * `occasion` ends the sentence, so it must read on from it, as "before switching" would.
 */
export async function assertNothingOpen(git: GitClient, occasion: string): Promise<void> {
  const open = await detectOpenWork(await gitDirPath(git));
  if (open !== 'none') throw new GitRefusal(`Finish or abort the in-progress ${open} ${occasion}`);
}

async function readMergeMessage(git: GitClient, gitDirectory: string): Promise<string> {
  const text = await readPlainText(join(gitDirectory, 'MERGE_MSG')).catch(() => '');
  // Of several, the last one counts. Whoever begins messages with an issue's number has set another one.
  const set = /\S+$/.exec(await git.ask('config', '--get-regexp', String.raw`^core\.comment(char|string)$`))?.[0];
  // Git chooses the mark itself under `auto`; `#` is assumed then.
  const mark = set === undefined || set === 'auto' ? '#' : set;
  // Git's notes stand below it: the signature of a tag, and the conflicts.
  const isNote = (line: string) => line === '' || (line.startsWith(mark) && /^(?:\s|$)/.test(line.slice(mark.length)));
  // Cuts notes only from the end, so one between lines of text stays. `Merge x`, an empty line and
  // `# Conflicts:` leave `Merge x`, while `#12 done` is kept because no space follows the mark. If
  // all lines are notes, `end` is 0 and the message empty.
  const lines = text.split('\n');
  const end = lines.findLastIndex((line) => !isNote(line)) + 1;
  return lines.slice(0, end).join('\n').trim();
}
