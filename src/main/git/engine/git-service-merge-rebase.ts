/*
 * Merges another branch into the current one or rebases onto it, and carries a stopped rebase on,
 * skips a commit or aborts. The central path is `integrate`, which first checks ignored files and
 * then lets `stopOf` run git and compare the index before and after. Conflicts come back as a
 * `Stop` that the callers turn into a result, undefined means that none were left, and other
 * failures are thrown. The pull request service uses `integrate` too, so its contract reaches
 * beyond this class.
 */
import { join } from 'node:path';
import { errorText } from '../../../lib/error-text.ts';
import type { GitMergeResult, GitRebaseAction, GitStatus } from '../../../lib/types/source-control/git.ts';
import { Logger } from '../../base/logger.ts';
import { readPlainText } from '../../base/read-plain-file.ts';
import { pathIsAccessible } from '../../base/stored-files.ts';
import type { GitClient } from './git-client.ts';
import { GitRefusal, rebaseFailureDetail } from './git-failures.ts';
import { mapMergeResult } from './git-parsers.ts';
import { assertTreeIsh, gitDirPath, isBuiltOn, unmergedStages } from './git-reads.ts';
import type { GitServiceCore } from './git-service-core.ts';
import { readStatus } from './git-status.ts';
import { assertIgnoredStays } from './unversioned-files.ts';

/** Bringing another branch into this one. A stop on conflicts is an outcome, not a failure. */
export class GitServiceMergeRebase {
  readonly #core: GitServiceCore;

  constructor(core: GitServiceCore) {
    this.#core = core;
  }

  merge(projectPath: string, target: string): Promise<GitMergeResult> {
    return this.#core.change(projectPath, async (git) => {
      const stop = await integrate(git, 'merge', '--no-edit', assertTreeIsh(target));
      if (!stop) return mapMergeResult('Merge completed.');
      // Takes the kind from git's own report: `CONFLICT (content): Merge conflict in src/a.ts`
      // yields `content`.
      const reports = [...stop.said.matchAll(/^CONFLICT \((.+?)\): .*/gm)];
      const conflicted = stop.conflicted.map((path) => {
        // The spaces around the path keep `a.ts` from matching `src/a.ts`, and the one added to
        // the line lets a path at its very end match. Without a matching report the file is listed
        // with no reason.
        const reason = reports.find(([line]) => `${line} `.includes(` ${path} `))?.[1];
        return { path, ...(reason && { reason }) };
      });
      return mapMergeResult(endOf('Merge', stop), conflicted);
    });
  }

  pushedBeyond(projectPath: string, target: string): Promise<number> {
    return this.#core.read(projectPath, (git) => pushedBeyond(git, assertTreeIsh(target)));
  }

  rebase(projectPath: string, target: string): Promise<GitMergeResult> {
    return this.#core.change(projectPath, async (git) => {
      const stop = await integrate(git, 'rebase', assertTreeIsh(target));
      if (!stop) return mapMergeResult('Rebase completed.');
      return mapMergeResult(
        endOf('Rebase', stop),
        stop.conflicted.map((path) => ({ path })),
      );
    });
  }

  abortMerge(projectPath: string): Promise<GitStatus> {
    return this.#core.mutate(projectPath, (git) => git.run('merge', '--abort'));
  }

  abortRebase(projectPath: string): Promise<GitStatus> {
    return this.#core.mutate(projectPath, (git) => git.run('rebase', '--abort'));
  }

  rebaseAction(projectPath: string, action: GitRebaseAction): Promise<GitStatus> {
    return this.#core.mutate(projectPath, async (git) => {
      const before = await readStatus(git);
      // Git detaches HEAD for the length of a rebase, so a rebase in progress on a named branch
      // means that someone switched away in between.
      if (before.conflictState === 'rebase' && !before.detached)
        throw new GitRefusal(
          `This checkout has left the rebase for ${before.branch}, where git would now put its commits. Abort the rebase`,
        );
      const left = before.conflicted.length;
      // Skipping is allowed with conflicts left, since it discards the stopped commit along with
      // them.
      if (action === 'continue' && left > 0) {
        const files = left === 1 ? 'the remaining conflicted file' : `the ${left} remaining conflicted files`;
        throw new GitRefusal(`Resolve and stage ${files}, then continue the rebase`);
      }
      try {
        // With unstaged changes around, the commit is left to git's own handling.
        if (action === 'continue' && before.stagedChanges > 0 && before.unstagedChanges === 0)
          await commitStoppedPick(git);
        await git.run('rebase', `--${action}`);
      } catch (error) {
        // Continuing often fails just because the next commit conflicts. That is ordinary
        // progress, so the method returns and `mutate` answers the new status.
        const { conflictState, conflicted } = await readStatus(git);
        if (conflictState === 'rebase' && conflicted.length > 0) return;
        Logger.error(`Rebase ${action} for ${projectPath} failed: ${rebaseFailureDetail(error)}`);
        throw new GitRefusal(
          conflictState === 'rebase'
            ? `Git could not ${action} the rebase. Resolve and stage what it is holding, skip this commit, or abort the rebase`
            : `Git could not ${action} the rebase, and no rebase is in progress any more`,
        );
      }
    });
  }
}

/** Left to the rebase, the commit would lose every line of its message that begins with "#", as "#12 Fix it" does. */
async function commitStoppedPick(git: GitClient): Promise<void> {
  const folder = join(await gitDirPath(git), 'rebase-merge');
  const done = await readPlainText(join(folder, 'done')).catch(() => '');
  const picked = /^pick ([0-9a-f]+)/.exec(done.trimEnd().split('\n').at(-1) ?? '')?.[1];
  // Without that file the rebase stopped before it applied the commit.
  if (!picked || !(await pathIsAccessible(join(folder, 'message')))) return;
  if (!/^#/m.test(await git.read('log', '--max-count=1', '--format=%B', picked, '--'))) return;
  // The `whitespace` cleanup trims blank space but keeps lines that begin with "#"; git's default
  // for an edited message strips them.
  await git.run('commit', '--no-verify', '--cleanup=whitespace', `--reuse-message=${picked}`);
}

interface Stop {
  conflicted: string[];
  /** Nothing where it ended well. */
  said: string;
}

/**
 * An empty `said` means that git succeeded and the conflicts came from changes it had stashed and
 * put back.
 */
const endOf = (name: string, { said }: Stop): string =>
  said ? `${name} stopped due to conflicts.` : `${name} completed. What was not committed conflicts with it.`;

/** Merges what the last argument names, or rebases onto it. */
export async function integrate(
  git: GitClient,
  command: 'merge' | 'rebase',
  ...args: [...options: string[], target: string]
): Promise<Stop | undefined> {
  // The target has to be the last argument, because the check takes it from there.
  await assertIgnoredStays(git, command, args.at(-1));
  return stopOf(git, command, ...args);
}

/**
 * Runs a merge, rebase or pull. Answers the conflicts it stopped on, or left: one that ends well brings back what it had put
 * aside, where git is set up to do so. Any other failure is git's own.
 */
export async function stopOf(git: GitClient, ...args: string[]): Promise<Stop | undefined> {
  // Conflicts that were there before can't be told from new ones. In that case none are reported,
  // and a failure is thrown as git gave it.
  const wasConflicted = (await unmergedStages(git)).size > 0;
  const failure = await git.run(...args).then(
    () => undefined,
    (error: unknown) => ({ error }),
  );
  // If the index can't be read afterwards, the list stays empty so that the first failure is the
  // one thrown.
  const conflicted = wasConflicted
    ? []
    : await unmergedStages(git).then(
        (stages) => [...stages.keys()],
        () => [],
      );
  if (conflicted.length > 0) return { conflicted, said: failure ? errorText(failure.error) : '' };
  if (failure) throw failure.error;
  return undefined;
}

/** Counts the commits that a rebase would make anew although a remote has them. */
export async function pushedBeyond(git: GitClient, onto: string): Promise<number> {
  if (await isBuiltOn(git, onto)) return 0;
  const count = async (...known: string[]): Promise<number> =>
    Number(await git.read('rev-list', '--count', '--no-merges', 'HEAD', '--not', onto, ...known, '--'));
  // Commits beyond `onto`, less those that no remote has. With 5 such commits, 2 of them unpushed,
  // the answer is 3. Merges are left out because a plain rebase drops them.
  return (await count()) - (await count('--remotes'));
}
