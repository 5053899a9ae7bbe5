/*
 * Runs git's history commands for one project and turns their output into typed commits, diffs or
 * a fresh status. Queries hand a callback to the core's read, changes hand one to its mutate,
 * whose result carries the status that callers get back. Changes that could lose work or hit a
 * half-done merge or rebase are checked inside the same callback, ahead of the git command, and
 * end in a GitRefusal with words for the user. Text from callers is bounded, checked or sent over
 * standard input before git sees it.
 */
import { errorText } from '../../../lib/error-text.ts';
import { anySpellingForGit } from '../../../lib/search/spellings.ts';
import { plainText } from '../../../lib/search/words.ts';
import type {
  GitCommit,
  GitCommitAnswer,
  GitFileChange,
  GitFileDiff,
  GitResetMode,
  GitStatus,
} from '../../../lib/types/source-control/git.ts';
import { Logger } from '../../base/logger.ts';
import { GitCommandError } from '../git-runner.ts';
import { removeCommitPathChanges } from './commit-rewrite.ts';
import type { GitClient } from './git-client.ts';
import { diffVsParent, fileDiffVsParent } from './git-diffs.ts';
import { GitRefusal, rebaseFailureDetail } from './git-failures.ts';
import { COMMIT_FORMAT, parseCommits } from './git-parsers.ts';
import { assertRelativePath, assertTreeIsh, commitOf, gitDirPath, isAncestor } from './git-reads.ts';
import type { GitServiceCore } from './git-service-core.ts';
import { detectConflictState, readStatus } from './git-status.ts';
import { assertFoldersStay, assertIgnoredStays, deletedFiles } from './unversioned-files.ts';

const MAX_PAGE = 200;
const MAX_QUERY_LENGTH = 256;
/**
 * Shared by the page query and the lookup of a single hash, so that parseCommits can read the
 * output of both. With -z, commits end in a NUL, which lets messages hold line breaks.
 */
const LOG = ['log', '-z', '--decorate=short', COMMIT_FORMAT];

/** Of the newest commits, those that the upstream lacks, or all remotes where there is none. Without a remote none is told. */
async function unpushedAmong(git: GitClient, newest: number): Promise<ReadonlySet<string>> {
  // Without this return, --not --remotes would exclude nothing, and the whole history would count
  // as unpushed.
  if ((await git.ask('remote')) === '') return new Set();
  const upstream = await git.ask('rev-parse', '--symbolic-full-name', '@{upstream}');
  // A branch can also track a local one, such as refs/heads/main, which says nothing about what
  // was pushed. That case falls back to all remotes, as does a missing upstream.
  const pushed = upstream.startsWith('refs/remotes/') ? upstream : '--remotes';
  const hashes = await git.ask('rev-list', `--max-count=${newest}`, 'HEAD', '--not', pushed, '--');
  return new Set(hashes.split('\n'));
}

/** Reading and changing the history of the current branch. */
export class GitServiceCommits {
  readonly #core: GitServiceCore;

  constructor(core: GitServiceCore) {
    this.#core = core;
  }

  /** Newest first. A query that is the hash of a commit puts that commit first. */
  log(projectPath: string, limit = 50, offset = 0, query = ''): Promise<GitCommit[]> {
    // The limit is clamped to 1 through MAX_PAGE: 0 asks for one commit, 500 for 200.
    return this.#core.read(projectPath, async (git) => {
      const words = query.trim();
      if (words.length > MAX_QUERY_LENGTH)
        throw new Error(`Commit search query must be at most ${MAX_QUERY_LENGTH} characters`);
      const size = Math.min(Math.max(limit, 1), MAX_PAGE);
      // If plainText leaves nothing of the query, the raw words are searched instead, so a query
      // of mere punctuation doesn't turn into an unfiltered log.
      const pattern = anySpellingForGit(plainText(words) || words);
      const search = pattern ? ['--extended-regexp', `--grep=${pattern}`, '--regexp-ignore-case'] : [];
      // Unpushed commits are looked up as deep as the page reaches: offset 50 with size 50 asks
      // for 100. A search skips this, since its hits may lie far deeper than that count.
      const [found, unpushed] = await Promise.all([
        git.read(...LOG, `--max-count=${size}`, `--skip=${offset}`, ...search).then(parseCommits, noneOnUnbornBranch),
        words === '' ? unpushedAmong(git, offset + size) : new Set<string>(),
      ]);
      const page = found.map((commit) => (unpushed.has(commit.hash) ? { ...commit, unpushed: true } : commit));
      // A word such as "cafe" passes as an abbreviated hash too. If no commit answers to it, the
      // page holds the text matches alone.
      const named = /^[0-9a-f]{4,40}$/i.test(words) ? await commitForHash(git, words) : undefined;
      // The named commit is taken out of the page before it goes in front, so it isn't listed
      // twice. The slice keeps the size: 50 matches plus a named commit that isn't among them
      // would make 51.
      return named ? [named, ...page.filter(({ hash }) => hash !== named.hash)].slice(0, size) : page;
    });
  }

  /** With nothing staged, nothing happens but that the answer says so. */
  async commit(projectPath: string, message: string): Promise<GitCommitAnswer> {
    const answer: Pick<GitCommitAnswer, 'hadNothing'> = {};
    // The failure is caught inside the callback, so mutate finishes normally and still yields a
    // status. The flag travels through answer because the callback's own value isn't what mutate
    // resolves to.
    const status = await this.#core.mutate(projectPath, (git) =>
      commitWith(git, message).catch((error: unknown) => {
        const said = error instanceof GitCommandError ? error.run.stdout.toString() : '';
        // Git says this on standard output, below lines such as "On branch main", hence the m
        // flag. Any other failure, such as a hook that objects, is thrown on.
        if (!/^(nothing to commit|nothing added to commit|no changes added to commit)/m.test(said)) throw error;
        answer.hadNothing = true;
      }),
    );
    return { ...status, ...answer };
  }

  /** Rewrites the last commit, if that is still the one that is meant. */
  amend(projectPath: string, message: string, hash: string): Promise<GitStatus> {
    return this.#core.mutate(projectPath, async (git) => {
      if ((await commitOf(git, 'HEAD')) !== hash)
        throw new GitRefusal('The last commit is another one by now, so nothing was amended');
      // It belongs to what the branch is moved onto, often to somebody else.
      if ((await detectConflictState(await gitDirPath(git))) === 'rebase')
        throw new GitRefusal('A rebase is under way, so nothing was amended. Continue or abort it first');
      await commitWith(git, message, '--amend');
    });
  }

  /**
   * Moves the branch to the target, or stays at HEAD if there is none. A hard reset may end a
   * merge, as it discards the merged content as well; the other modes are refused while one is
   * open.
   */
  reset(projectPath: string, mode: GitResetMode, target?: string): Promise<GitStatus> {
    return this.#core.mutate(projectPath, async (git) => {
      if (mode === 'hard') {
        // Both checks have to come first, because a hard reset overwrites the working tree and
        // can't be undone for what was not committed.
        await assertIgnoredStays(git, 'reset', target);
        await assertFoldersStay(git, deletedFiles((await readStatus(git)).changes));
      } else if ((await detectConflictState(await gitDirPath(git))) === 'merge')
        // Git would forget what is merged, and it would stay as changes of one's own.
        throw new GitRefusal('Finish or abort the in-progress merge before resetting the branch');
      // The closing -- makes git read the target as a revision even where a file has the same
      // name.
      await git.run('reset', `--${mode}`, ...(target ? [assertTreeIsh(target), '--'] : []));
    });
  }

  /** Replays the later commits on its parent, which may stop on a conflict. */
  deleteCommit(projectPath: string, target: string): Promise<GitStatus> {
    return this.#core.mutate(projectPath, async (git) => {
      const deleting = `Deleting ${assertTreeIsh(target).slice(0, 7)}`;
      // A function and not a value, because the state is read again after the rebase has failed.
      const conflictState = async () => detectConflictState(await gitDirPath(git));
      const notStarted = new GitRefusal(`${deleting} could not start, so nothing was changed`);
      // From a commit of another branch, the rebase would move this one onto foreign history.
      if ((await conflictState()) !== 'none' || !(await isAncestor(git, target, 'HEAD'))) throw notStarted;
      await assertIgnoredStays(git, 'rebase', `${target}^`, target);
      try {
        // With A-B-C-D and target B, the commits after B, which are C and D, are replayed onto A.
        await git.run('rebase', '--onto', `${target}^`, target);
      } catch (error) {
        Logger.error(`${deleting} for ${projectPath} failed: ${rebaseFailureDetail(error)}`);
        // An open rebase means that it began and stopped midway. It is left open, so that the user
        // can continue or abort it. In the cases below, it never began.
        if ((await conflictState()) === 'rebase') {
          throw new GitRefusal(
            `${deleting} stopped on a conflict in the commits after it. Resolve and continue the rebase to finish the drop, or abort the rebase to keep the commit`,
          );
        }
        if (!/unstaged changes|uncommitted changes/.test(errorText(error))) throw notStarted;
        throw new GitRefusal(
          `${deleting} needs a clean working tree. Commit or stash the uncommitted changes, then try again`,
        );
      }
    });
  }

  /** The commit no longer changes the paths; their changes stay in the working tree. */
  removeCommitChanges(projectPath: string, hash: string, paths: readonly string[]): Promise<GitStatus> {
    return this.#core.mutate(projectPath, (git) =>
      removeCommitPathChanges(
        git,
        assertTreeIsh(hash),
        paths.map((path) => assertRelativePath(git.directory, path)),
      ),
    );
  }

  commitDiff(projectPath: string, hash: string): Promise<GitFileChange[]> {
    return this.#core.read(projectPath, (git) => diffVsParent(git, hash));
  }

  commitFileDiff(projectPath: string, hash: string, path: string): Promise<GitFileDiff> {
    return this.#core.read(projectPath, (git) => fileDiffVsParent(git, hash, assertRelativePath(git.directory, path)));
  }
}

/**
 * The message goes over standard input, so its length, line breaks or a leading dash can't disturb
 * the arguments. Windows line ends become plain ones first.
 */
function commitWith(git: GitClient, message: string, ...options: string[]): Promise<string> {
  return git.with({ input: message.replaceAll('\r\n', '\n') }).run('commit', ...options, '--file=-');
}

/**
 * The suffix ^{commit} follows a tag to its commit and fails for a file or folder object. An
 * unknown or ambiguous hash gives undefined as well, so a search doesn't fail over it.
 */
function commitForHash(git: GitClient, hash: string): Promise<GitCommit | undefined> {
  return git.read(...LOG, '--max-count=1', `${hash}^{commit}`, '--').then(
    (text) => parseCommits(text)[0],
    () => undefined,
  );
}

/**
 * Git fails to log a branch that has no commit yet, which here is an empty history. Other errors
 * go on to the caller.
 */
function noneOnUnbornBranch(error: unknown): GitCommit[] {
  if (errorText(error).includes('does not have any commits yet')) return [];
  throw error;
}
