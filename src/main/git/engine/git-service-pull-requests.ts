/*
 * Compares branches, gathers the texts from which a pull request is composed, and resolves a pull
 * request's conflicts in a temporary local branch. Comparing and composing only read. Resolving
 * takes two calls: `preparePrResolve` fetches, checks out `pr-<number>`, records a session and
 * merges; once the user has committed, `finishPrResolve` pushes and cleans up. The session in the
 * git directory links the two and also tells a resolution branch from a user's branch of the same
 * name. Network steps enter the remote lane from within the local one.
 */
import type {
  GitStatus,
  PrResolveOptions,
  PullRequestBranchComparison,
  PullRequestComposeContext,
  PullRequestComposeInput,
} from '../../../lib/types/source-control/git.ts';
import { Logger } from '../../base/logger.ts';
import type { GitClient } from './git-client.ts';
import { untrackedComposeContext } from './git-diffs.ts';
import { GitRefusal, someOf } from './git-failures.ts';
import { assertRemote, assertTreeIsh, firstExistingRef, gitDirPath, isAncestor, refExists } from './git-reads.ts';
import { type GitServiceCore, withAuthHeader } from './git-service-core.ts';
import { integrate } from './git-service-merge-rebase.ts';
import type { WithToken } from './git-service-sync.ts';
import { assertNothingOpen, readStatus } from './git-status.ts';
import { assertIgnoredStays } from './unversioned-files.ts';
import { clearPrResolveSession, readPrResolveSession, writePrResolveSession } from './pr-resolve-session.ts';

/**
 * Holds the fetched pull request head for the length of one preparation. A private ref stays clear
 * of the user's branches and of `FETCH_HEAD`, which the next fetch overwrites.
 */
const PULL_HEAD = 'refs/tdl/pull-head';
const PATCH = ['diff', '--no-color', '--unified=2'];
const WHOLE_BOUNDS = { commits: 16_384, patch: 57_344 };
const PENDING_BOUNDS = { commits: 12_288, patch: 20_480 };
const WORKTREE_PATCH_BYTES = 20_480;
/**
 * Stands in for a part that wasn't asked for, so that the result is put together the same way in
 * each case.
 */
const NO_TEXT = { text: '', truncated: false };

/** What pull requests need of the local repository. */
export class GitServicePullRequests {
  readonly #core: GitServiceCore;

  constructor(core: GitServiceCore) {
    this.#core = core;
  }

  /** Null when the head is no local branch, or the base is unknown here. */
  comparePullRequestBranches(
    projectPath: string,
    base: string,
    head: string,
  ): Promise<PullRequestBranchComparison | null> {
    return this.#core.read(projectPath, async (git) => {
      const [baseRef, headRef] = await Promise.all([baseRefOf(git, base), firstExistingRef(git, `refs/heads/${head}`)]);
      if (!baseRef || !headRef) return null;
      // With three dots `rev-list` counts both sides since they parted, while `diff` compares the
      // merge base with the head. Newer work on the base thus counts as behind but not as changed
      // files.
      const range = `${baseRef}...${headRef}`;
      const [counts, files] = await Promise.all([
        git.read('rev-list', '--left-right', '--count', range, '--'),
        git.read('diff', '--name-only', '-z', range, '--'),
      ]);
      // The left side is the base: `2 5` means 2 behind and 5 ahead.
      const [behindBy = 0, aheadBy = 0] = counts.trim().split(/\s+/).map(Number);
      // With `-z` a NUL ends each name, so two files split into three parts, and no output into
      // one, which gives 0.
      const filesChanged = files.split('\0').length - 1;
      return {
        source: 'local',
        status: comparisonStatus(aheadBy, behindBy),
        aheadBy,
        behindBy,
        totalCommits: aheadBy,
        filesChanged,
        hasChanges: aheadBy > 0,
      };
    });
  }

  pullRequestComposeContext(projectPath: string, input: PullRequestComposeInput): Promise<PullRequestComposeContext> {
    return this.#core.read(projectPath, (git) => buildPullRequestComposeContext(git, input));
  }

  /**
   * Checks the pull request out as `pr-<number>` and merges its base into it, which usually stops on its conflicts. What
   * was resolved before and not pushed yet first takes in the newer commits of the pull request.
   */
  preparePrResolve(projectPath: string, options: PrResolveOptions): Promise<GitStatus> {
    const { remote, pullNumber, baseBranch, headBranch, returnBranch } = options;
    const branch = `pr-${pullNumber}`;
    return this.#core.mutate(projectPath, async (git) => {
      await assertNothingOpen(git, 'before resolving a pull request');
      await assertRemote(git, remote);
      const base = `refs/remotes/${remote}/${baseBranch}`;
      // The leading "+" lets both refs move even if the pull request or its base was rewritten.
      await this.#core.enqueueRemote(projectPath, () =>
        git.run('fetch', remote, `+refs/pull/${pullNumber}/head:${PULL_HEAD}`, `+refs/heads/${baseBranch}:${base}`),
      );
      try {
        await checkOutPullHead(git, branch, base);
        // Recorded before the merges, because the first of them may already stop on conflicts. If
        // it can't be written, `finishPrResolve` works from its options instead.
        const session = { remote, pullNumber, baseBranch, headBranch, returnBranch, branch, createdAt: Date.now() };
        await writePrResolveSession(await gitDirPath(git), session).catch(() =>
          Logger.dev('Could not record the PR conflict-resolution session'),
        );
        // On a fresh checkout this merge has nothing to do; it matters when an earlier resolution
        // is taken up. If it stops, the base isn't merged yet, and preparing again after the
        // commit goes on to that.
        const stop = await integrate(git, 'merge', '-m', `Merge ${remote}/${headBranch}`, PULL_HEAD);
        if (!stop) await integrate(git, 'merge', '-m', `Merge ${remote}/${baseBranch} into ${headBranch}`, base);
      } finally {
        // Runs after a stop on conflicts too. A merge in progress keeps the commit in `MERGE_HEAD`
        // and doesn't need the ref.
        await git.run('update-ref', '-d', PULL_HEAD);
      }
    });
  }

  /** Pushes the result, returns to the user's branch and removes the temporary one. */
  finishPrResolve(projectPath: string, options: PrResolveOptions & WithToken): Promise<GitStatus> {
    const branch = `pr-${options.pullNumber}`;
    return this.#core.mutate(projectPath, async (git) => {
      await assertNothingOpen(git, 'before pushing the resolution');
      const { changes, submodules = [] } = await readStatus(git);
      // They belong to the resolution, and would end up on the other branch.
      const left = changes.filter(({ path, status }) => status !== 'untracked' && !submodules.includes(path));
      if (left.length > 0)
        throw new GitRefusal(
          `Commit the changes of ${someOf([...new Set(left.map(({ path }) => path))])} first, or discard them: the pull request would lack them`,
        );
      const gitDirectory = await gitDirPath(git);
      // The recorded session wins over the options, so the push goes to the remote and head branch
      // that the resolution was prepared for.
      const { remote, headBranch, returnBranch } = (await readPrResolveSession(gitDirectory, branch)) ?? options;
      await assertRemote(git, remote);
      // The token belongs to this client alone, which does nothing but push; the local commands
      // below go through `git`.
      const client = await withAuthHeader(git, options.token);
      // Pushed without force: if the pull request has moved on, the remote rejects it, and the
      // error leaves the temporary branch and the session in place for another preparation.
      await this.#core.enqueueRemote(projectPath, () =>
        client.run('push', remote, `refs/heads/${branch}:refs/heads/${headBranch}`),
      );
      // Git won't delete the branch that is checked out, so the return comes first. `-D` is needed
      // because the resolution usually isn't merged into the branch returned to.
      await git.run('checkout', assertTreeIsh(returnBranch), '--');
      await git.run('branch', '-D', branch);
      await clearPrResolveSession(gitDirectory, options.pullNumber);
    });
  }
}

/** A resolution that was committed and not pushed is taken up again; no other commit of the branch is dropped either. */
async function checkOutPullHead(git: GitClient, branch: string, base: string): Promise<string> {
  const local = `refs/heads/${branch}`;
  // One commit that neither the pull request, its base nor a remote-tracking branch contains is
  // enough. A branch that doesn't exist has none.
  const hasOwnCommits =
    (await refExists(git, local)) &&
    (await git.read('rev-list', '-1', local, '--not', PULL_HEAD, base, '--remotes', '--')) !== '';
  await assertIgnoredStays(git, 'switch', hasOwnCommits ? local : PULL_HEAD);
  // `-B` creates the branch or moves it to the pull request's head. Nothing is lost by moving it,
  // as its commits are known elsewhere.
  if (!hasOwnCommits) return git.run('checkout', '--no-track', '-B', branch, PULL_HEAD, '--');
  const isResolution = (await readPrResolveSession(await gitDirPath(git), branch)) !== null;
  // Taken up again only if a session was recorded for the branch, and either the pull request has
  // nothing new or what it has comes on top of what was merged before.
  if (!isResolution || !((await isAncestor(git, PULL_HEAD, local)) || (await hasOnlyNewerCommits(git, local, base))))
    throw new GitRefusal(
      `The branch ${branch} has commits that the pull request lacks. Delete or rename it, then try again`,
    );
  return git.run('checkout', branch, '--');
}

/** Otherwise the pull request was rewritten, and a merge would bring back what it gave up. */
async function hasOnlyNewerCommits(git: GitClient, local: string, base: string): Promise<boolean> {
  // The last line is the oldest commit of its own along the first parents, printed as its hash
  // followed by its parents. A resolution begins with a merge, so two parents mean that the pull
  // request's earlier commits are still part of it. After a rewrite the old ones show up here as
  // well, and the oldest then usually has a single parent.
  const own = await git.read('rev-list', '--first-parent', '--parents', local, '--not', PULL_HEAD, base, '--');
  const [, ...parentsOfFirst] = own.trimEnd().split('\n').at(-1)?.split(' ') ?? [];
  return parentsOfFirst.length > 1;
}

function baseRefOf(git: GitClient, base: string): Promise<string | undefined> {
  // The remote's branch comes first, since the local one of that name may lag behind it.
  return firstExistingRef(git, `refs/remotes/origin/${base}`, `refs/heads/${base}`);
}

function comparisonStatus(ahead: number, behind: number): PullRequestBranchComparison['status'] {
  if (ahead > 0) return behind > 0 ? 'diverged' : 'ahead';
  return behind > 0 ? 'behind' : 'identical';
}

async function buildPullRequestComposeContext(
  git: GitClient,
  { base, head, source, includeWorkingTree }: PullRequestComposeInput,
): Promise<PullRequestComposeContext> {
  const isLocal = source === 'local';
  const baseRef = await baseRefOf(git, base);
  if (!baseRef) throw new Error(`The selected base branch ${base} is not available locally`);
  // Serves twice: as the head itself when the source isn't local, and as the mark from which
  // unpushed work is counted when it is.
  const published = await firstExistingRef(git, `refs/remotes/origin/${head}`);
  const headRef = isLocal ? await firstExistingRef(git, `refs/heads/${head}`) : published;
  if (!headRef)
    throw new Error(`The selected head branch ${isLocal ? head : `origin/${head}`} is not available locally`);
  const withWorkingTree = isLocal && includeWorkingTree;
  // For a branch that was never pushed, the pending part starts at the base and so covers the same
  // range as the whole, under tighter limits.
  const [whole, pending, worktree, untracked] = await Promise.all([
    readSpan(git, baseRef, headRef, WHOLE_BOUNDS),
    isLocal ? readSpan(git, published ?? baseRef, headRef, PENDING_BOUNDS) : undefined,
    withWorkingTree ? git.readStart(WORKTREE_PATCH_BYTES, ...PATCH, 'HEAD', '--') : NO_TEXT,
    withWorkingTree ? untrackedComposeContext(git) : NO_TEXT,
  ]);
  return {
    source,
    baseRef,
    headRef,
    commits: whole.commits,
    diffSummary: whole.summary,
    patch: whole.patch,
    pendingPushBaseRef: (isLocal && published) || null,
    pendingCommits: pending?.commits ?? '',
    pendingDiffSummary: pending?.summary ?? '',
    pendingPatch: pending?.patch ?? '',
    worktreePatch: worktree.text.trim(),
    untrackedFiles: untracked.text.trim(),
    truncated: [whole, pending, worktree, untracked].some((part) => part?.truncated),
  };
}

/** What the head has done since it left the base. */
async function readSpan(git: GitClient, base: string, head: string, bounds: typeof WHOLE_BOUNDS) {
  // Two dots list the commits that the base lacks; three dots make the diff start at the merge
  // base. A two-dot diff would show newer work on the base as if the head had removed it.
  const [commits, summary, patch] = await Promise.all([
    git.readStart(bounds.commits, 'log', '--max-count=100', '--format=%h%x09%s', `${base}..${head}`, '--'),
    git.read('diff', '--no-color', '--stat', `${base}...${head}`, '--'),
    git.readStart(bounds.patch, ...PATCH, `${base}...${head}`, '--'),
  ]);
  return {
    commits: commits.text.trim(),
    summary: summary.trim(),
    patch: patch.text.trim(),
    truncated: commits.truncated || patch.truncated,
  };
}
