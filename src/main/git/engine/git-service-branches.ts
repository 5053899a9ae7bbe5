import { realpath, rename } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { errorText } from '../../../lib/error-text.ts';
import type { GitBranch, GitRemoteUpdate, GitStatus } from '../../../lib/types/source-control/git.ts';
import { placeRefusal } from '../../../lib/workspace/work-words.ts';
import { pathIsAccessible } from '../../base/stored-files.ts';
import { temporaryPathBeside } from '../../base/temporary-paths.ts';
import { gitText } from '../git-runner.ts';
import { CHECKOUT_OF_ITS_OWN, readIgnoredWork, SCRATCH } from '../ignored-work.ts';
import { readUnpushedSubmodules } from '../unpushed-submodules.ts';
import type { GitClient } from './git-client.ts';
import { GitRefusal } from './git-failures.ts';
import { BRANCH_FORMAT, parseBranchRefs, parseRemoteUpdates, REMOTE_UPDATE_FORMAT } from './git-parsers.ts';
import { assertRemote, assertTreeIsh, commitOf, isAncestor, refExists } from './git-reads.ts';
import type { GitServiceCore } from './git-service-core.ts';
import { assertNothingOpen } from './git-status.ts';
import { assertIgnoredStays } from './unversioned-files.ts';
import { readWorktrees } from './worktree-porcelain.ts';

export class GitServiceBranches {
  readonly #core: GitServiceCore;

  constructor(core: GitServiceCore) {
    this.#core = core;
  }

  listBranches(projectPath: string): Promise<GitBranch[]> {
    return this.#core.read(projectPath, async (git) => {
      const [refs, remotes, worktrees] = await Promise.all([
        git.read('for-each-ref', BRANCH_FORMAT, 'refs/heads', 'refs/remotes'),
        git.read('remote'),
        worktreeBranchPaths(git),
      ]);
      return parseBranchRefs(refs, remotes.split('\n').filter(Boolean), new Map(worktrees));
    });
  }

  /** What origin names as its default; nothing is guessed. */
  getDefaultBranch(projectPath: string): Promise<string | null> {
    return this.#core.read(
      projectPath,
      async (git) =>
        (await git.ask('symbolic-ref', 'refs/remotes/origin/HEAD')).replace('refs/remotes/origin/', '') || null,
    );
  }

  checkout(projectPath: string, branch: string): Promise<GitStatus> {
    // Without the dashes, a name that is no branch would discard the changes of a file so named.
    return this.#switch(projectPath, [assertTreeIsh(branch), '--'], branch);
  }

  /** A name that was copied from a file of a Mac has its accents as letters of their own, and nobody who types it would find it. */
  createBranch(projectPath: string, name: string): Promise<GitStatus> {
    return this.#switch(projectPath, ['-b', name.normalize()]);
  }

  createTrackingBranch(projectPath: string, remote: string, branch: string, localName: string): Promise<GitStatus> {
    const target = `refs/remotes/${remote}/${branch}`;
    return this.#switch(projectPath, ['--track', '-b', localName, target, '--'], target);
  }

  /** An open merge would be forgotten, and a rebase go on with its commits on the other branch. */
  #switch(projectPath: string, to: string[], target = 'HEAD'): Promise<GitStatus> {
    return this.#core.mutate(projectPath, async (git) => {
      await assertNothingOpen(git, 'before switching branches');
      await assertIgnoredStays(git, 'switch', target);
      await git.run('checkout', ...to);
    });
  }

  /** Worktrees that hold the branch go with it, unless they hold work, or the branch itself can't go. */
  deleteBranch(projectPath: string, name: string, force = false): Promise<GitStatus> {
    return this.#core.mutate(projectPath, async (git) => {
      // Git shortens a branch that shares its name with a tag to `heads/<name>`.
      const branch = (await refExists(git, `refs/heads/${name}`)) ? name : name.replace(/^heads\//, '');
      await removeWorktreesForBranch(git, branch, force, this.#core.workIn);
      await git.run('branch', force ? '-D' : '-d', '--', branch);
    });
  }

  /** How many commits neither a tag nor a branch but this one of a remote holds. */
  soleCommits(projectPath: string, remote: string, name: string): Promise<number> {
    const others = [`${remote}/${name}`, `${remote}/HEAD`].map((ref) => `--exclude=${ref}`);
    return this.#core.read(projectPath, async (git) =>
      Number(
        await git.read(
          'rev-list',
          '--count',
          `refs/remotes/${remote}/${name}`,
          '--not',
          ...others,
          '--remotes',
          '--branches',
          '--tags',
        ),
      ),
    );
  }

  /**
   * It stays where it has changed since the last fetch: somebody's new commits would go with it. One that is gone there, as after a
   * merged pull request, leaves the list.
   */
  deleteRemoteBranch(projectPath: string, remote: string, name: string): Promise<GitStatus> {
    return this.#core.mutate(projectPath, (git) =>
      this.#core.enqueueRemote(projectPath, async () => {
        const [from, ref] = [await assertRemote(git, remote), `refs/heads/${name}`];
        const known = await commitOf(git, `refs/remotes/${remote}/${name}`);
        const isThere = known && (await git.run('ls-remote', from, ref)) !== '';
        const lease = known ? [`--force-with-lease=${ref}:${isThere ? known : ''}`] : [];
        await git.run('push', ...lease, from, '--delete', ref);
      }),
    );
  }

  /** When the upstream moved, newest first: the only record of when commits were published. */
  remoteUpdates(projectPath: string): Promise<GitRemoteUpdate[]> {
    return this.#core.read(projectPath, async (git) => {
      const upstream = await git.ask('rev-parse', '--symbolic-full-name', '@{upstream}');
      if (!upstream.startsWith('refs/remotes/')) return [];
      const log = await git.ask(
        'reflog',
        'show',
        '-n',
        '100',
        '--date=iso-strict',
        REMOTE_UPDATE_FORMAT,
        upstream,
        '--',
      );
      return parseRemoteUpdates(upstream.slice('refs/remotes/'.length), log);
    });
  }
}

async function worktreeBranchPaths(git: GitClient): Promise<[branch: string, path: string][]> {
  const entries = await readWorktrees((...args) => git.read(...args)).catch(() => []);
  return entries.flatMap(({ head, path }) => (head ? [[head.slice('refs/heads/'.length), path]] : []));
}

/** One that git finds work in stays, and the branch with it. */
async function removeWorktreesForBranch(
  git: GitClient,
  name: string,
  force: boolean,
  workIn: GitServiceCore['workIn'],
): Promise<void> {
  const entries = await readWorktrees((...args) => git.read(...args)).catch(() => []);
  const directory = await realpath(git.directory);
  // The first is the main checkout, which always stays.
  for (const { head, path, prunable } of entries.slice(1)) {
    if (head !== `refs/heads/${name}` || resolve(path) === directory) continue;
    const refusal = placeRefusal((await workIn?.(path)) ?? [], `the checkout of ${name}`);
    if (refusal) throw new GitRefusal(refusal);
    if (!force && !(await isMerged(git, head)))
      throw new GitRefusal(`${name} is not fully merged, so nothing was deleted. Its checkout in ${path} stays too`);
    const ignored = await readIgnoredWork(path, directory, SCRATCH).catch(() => undefined);
    if (ignored && ignored.length > 0)
      throw new GitRefusal(
        `The checkout of ${name} in ${path} holds files that git ignores and that are nowhere else, so nothing was deleted: ${ignored.join(', ')}`,
      );
    const isThere = await pathIsAccessible(path);
    // Where git can't tell what would be lost, nothing is erased.
    if (ignored || !isThere) await removeWorktree(git, name, path);
    // The folder is no checkout any more. This forgets others too, whose disk may only be away, so it is the last resort.
    else if (prunable) await git.run('worktree', 'prune').catch(() => undefined);
  }
}

/**
 * Erasing a large checkout takes a while. It is set aside first, so that nobody begins to work in one that is half gone. Git moves
 * none with submodules.
 */
async function removeWorktree(git: GitClient, name: string, path: string): Promise<void> {
  const isClean = await holdsNoChanges(path).catch(() => false);
  const force = isClean && (await holdsOnlySubmodules(path).catch(() => false)) ? ['--force'] : [];
  const aside = temporaryPathBeside(path);
  // One that stays is not moved: programs may be at work in it, and after a crash nobody would look for it there.
  const isAside =
    isClean &&
    (await git.run('worktree', 'move', path, aside).then(
      () => true,
      () => false,
    ));
  try {
    await git
      // Git would erase new files that the user has it leave out of a status.
      .with({ config: [['status.showUntrackedFiles', 'normal']] })
      .run('worktree', 'remove', ...force, isAside ? aside : path);
  } catch (error) {
    // Git knows no more of one that it could erase only in part, such as where files belong to another user.
    if (isAside) await git.run('worktree', 'move', aside, path).catch(() => rename(aside, path));
    if (/contains modified or untracked files|containing submodules/.test(errorText(error)))
      throw new GitRefusal(
        `The checkout of ${name} in ${path} holds work that is in no commit or was never pushed, so nothing was deleted`,
      );
    // Git then explains why the branch can't go.
  }
}

async function holdsNoChanges(checkout: string): Promise<boolean> {
  const status = ['status', '--porcelain', '--ignore-submodules=none', '--untracked-files=normal'];
  return (await gitText(checkout, [...CHECKOUT_OF_ITS_OWN, ...status])) === '';
}

/** Git removes a clean checkout with submodules only by force. */
async function holdsOnlySubmodules(checkout: string): Promise<boolean> {
  return (
    (await pathIsAccessible(join(checkout, '.gitmodules'))) && (await readUnpushedSubmodules(checkout)).length === 0
  );
}

/** As git judges it when it is asked to delete a branch. */
async function isMerged(git: GitClient, ref: string): Promise<boolean> {
  const upstream = await git.ask('for-each-ref', '--format=%(upstream)', ref);
  return isAncestor(git, ref, upstream !== '' && (await refExists(git, upstream)) ? upstream : 'HEAD');
}
