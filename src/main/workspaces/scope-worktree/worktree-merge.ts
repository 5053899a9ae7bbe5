/*
 * Merges the branch of one scope into the checkout of another in two calls. A preflight measures
 * what the source holds and mints a token for that record; the merge takes the token, checks the
 * source again and only then runs git. Conflicts are an answer, not an error: the merge stays open
 * in the target folder until it is committed or aborted there, and whether one is open is read
 * from git's MERGE_HEAD each time, not remembered here. In modes other than 'merge-keep', a merge
 * without conflicts is followed by one more check and the removal of the source's checkout, branch
 * and scope.
 */
import { succeeds } from '../../../lib/async/succeeds.ts';
import { errorText } from '../../../lib/error-text.ts';
import { ScopeRootUnavailableError } from '../../../lib/workspace/scope-worktree-health.ts';
import { isManagedScopeRoot } from '../../../lib/types/scope.ts';
import type { ScopeTarget, ScopeWorktreeHealth, WorktreeScopeRoot } from '../../../lib/types/scope.ts';
import {
  type ScopeMergeMode,
  type ScopeMergeOutcome,
  type ScopeMergePreflight,
  STALE_CONFIRMATION,
} from '../../../lib/types/scope-worktree.ts';
import type { Work } from '../../../lib/types/work.ts';
import { placeRefusal } from '../../../lib/workspace/work-words.ts';
import { getScopeRootPath } from '../../base/config-root.ts';
import { GitClient } from '../../git/engine/git-client.ts';
import { shortName } from '../../git/engine/git-reads.ts';
import { checkoutClient } from '../../git/engine/git-service-core.ts';
import { readStatus } from '../../git/engine/git-status.ts';
import { assertIgnoredStays } from '../../git/engine/unversioned-files.ts';
import { withNote } from './interrupted-work.ts';
import { readCommit, refOf, runGit, runGitChecked } from './worktree-git.ts';
import type { GitOptions } from './worktree-git.ts';
import { localProjectPath, requireManaged } from './worktree-host.ts';
import type { WorktreeHost } from './worktree-host.ts';
import { Confirmations, deleteBranchOf, isNewlyBusy, isSameScope } from './worktree-lifecycle.ts';
import { filesAtStake, holdsMoreChanges, measureWork } from './worktree-measure.ts';
import type { WorkMeasurement } from './worktree-measure.ts';
import { settleThreads } from './scope-threads.ts';
import { removeWorktreeCheckout } from './worktree-removal.ts';

/**
 * The health check comes from the caller. It is asked about the source in both calls, and about
 * the merge target just before merging, if that is a managed worktree.
 */
export interface WorktreeMergeOptions {
  health(target: ScopeTarget): Promise<ScopeWorktreeHealth>;
}

/**
 * What the preflight saw, kept under its token. The merge compares fresh readings with `work` and
 * `goingOn`, and the removal uses the descriptor and path recorded here, so it acts on the
 * checkout that was confirmed.
 */
interface MergeRecord {
  target: ScopeTarget;
  mergeTarget: ScopeTarget;
  mode: ScopeMergeMode;
  /** The thread whose agent wants it. */
  askedBy: string | undefined;
  descriptor: WorktreeScopeRoot;
  sourcePath: string;
  work: WorkMeasurement;
  goingOn: readonly Work[];
}

/** Brings the work of one scope into the checkout of another, and may remove the first one then. */
export class WorktreeMerge {
  readonly #host: WorktreeHost;
  readonly #options: WorktreeMergeOptions;
  readonly #preflights = new Confirmations<MergeRecord>();

  constructor(host: WorktreeHost, options: WorktreeMergeOptions) {
    this.#host = host;
    this.#options = options;
  }

  /**
   * Runs no merge and removes nothing. The source must be a managed worktree, healthy and in the
   * same project as the target; otherwise this throws before a token is minted.
   */
  async preflight(
    target: ScopeTarget,
    mergeTarget: ScopeTarget,
    mode: ScopeMergeMode,
    askedBy?: string,
  ): Promise<ScopeMergePreflight> {
    const { descriptor, path: sourcePath } = requireManaged(this.#host, target);
    assertDistinctMergeTarget(target, mergeTarget);
    await this.#requireHealthy(target);
    const repoPath = await localProjectPath(this.#host.projects, target.projectId);
    const { branch: targetBranch, path: targetPath } = await resolveMergeTargetRoot(this.#host, mergeTarget, repoPath);
    const work = await measureWork(sourcePath, descriptor.branch, repoPath);
    const goingOn = [...(await this.#host.workIn(target.projectId, target.scopeBucketId, askedBy))];
    // With 'merge-keep' the folder stays, so ignored files and submodule commits are not at risk
    // and are left out of `dirtyFiles`. The other modes list them too, because they go with the
    // checkout.
    return {
      sourceProjectId: target.projectId,
      sourceScopeBucketId: target.scopeBucketId,
      mergeTargetScopeBucketId: mergeTarget.scopeBucketId,
      sourceBranch: descriptor.branch,
      targetBranch,
      mode,
      newCommits: await countNewCommits(targetPath, descriptor.branch),
      dirtyFiles: mode === 'merge-keep' ? work.dirtyFiles : filesAtStake(work),
      unpushedCommits: work.unpushedCommits,
      hasActiveProcesses: goingOn.length > 0,
      work: goingOn,
      threadCount: (await this.#threadsGoingWith(target)).size,
      ...this.#preflights.mint({
        target,
        mergeTarget,
        mode,
        askedBy,
        descriptor,
        sourcePath,
        work,
        goingOn,
      }),
    };
  }

  /**
   * Throws if the merge can't start or the confirmation no longer holds, but returns normally with
   * the file names if there are conflicts. A branch with nothing new still goes through the merge
   * and, depending on the mode, the removal; the outcome then says `upToDate`.
   */
  async merge(
    target: ScopeTarget,
    mergeTarget: ScopeTarget,
    mode: ScopeMergeMode,
    token: string,
    runsPrograms?: boolean,
  ): Promise<ScopeMergeOutcome> {
    const confirmed = this.#take(token, target, mergeTarget, mode);
    const {
      descriptor: { branch },
      sourcePath,
      askedBy,
    } = confirmed;
    const repoPath = (await localProjectPath(this.#host.projects, target.projectId)) ?? sourcePath;
    const into = await resolveMergeTargetRoot(this.#host, mergeTarget, repoPath);
    await this.#requireHealthy(target);
    if (into.isManaged) {
      const { category } = await this.#options.health(mergeTarget);
      if (category !== 'healthy')
        throw new Error(`The merge target worktree is not healthy (${category}); fix it before merging`);
    }
    // Uncommitted work is not merged, and is lost with the checkout.
    if (mode !== 'merge-keep') {
      // Compared are file stamps, not commit counts: new commits on the branch are merged anyway,
      // while a changed file would be lost. A file confirmed at 120 bytes that has 125 now gets
      // another stamp, so the confirmation is stale. A file that is no longer changed does not
      // count.
      const work = await this.#host.workIn(target.projectId, target.scopeBucketId, askedBy);
      if (
        isNewlyBusy(work, confirmed.goingOn) ||
        holdsMoreChanges(await measureWork(sourcePath, branch, repoPath), confirmed.work)
      )
        throw new Error(STALE_CONFIRMATION);
      // A thread that has a turn would refuse to leave, and an assistant that works there would lose its folder.
      const going = mode === 'merge-delete' ? await this.#threadsGoingWith(target) : new Set();
      // Threads that are deleted with the scope do not stand in the way. In the mode that moves
      // them `going` is empty, so the work of every thread is weighed.
      const refusal = placeRefusal(
        work.filter(({ threadId }) => !going.has(threadId)),
        'this scope',
      );
      if (refusal) throw new Error(refusal);
    }

    // Has to be counted before the merge. A branch 3 commits ahead gives 3 here, but would give 0
    // once the target's HEAD contains it, and every successful merge would look up to date.
    const isUpToDate = (await countNewCommits(into.path, branch)) === 0;
    const conflicted = await mergeBranch(
      { cwd: into.path, ...(runsPrograms !== undefined && { runsPrograms }) },
      branch,
    );
    // Files can be in conflict although no merge is open: git has finished it, and changes it had
    // put aside clashed when they came back. That counts as merged. Either way the source is kept.
    if (conflicted.length > 0) return { merged: !(await isMerging(into.path)), conflicted };
    if (mode !== 'merge-keep') await this.#removeSource(confirmed, repoPath, into.path);
    return { merged: true, conflicted: [], ...(isUpToDate && { upToDate: true }) };
  }

  /**
   * Runs only after a merge without conflicts. An error from here on does not undo that merge,
   * which is why the messages say that it is done.
   */
  async #removeSource(
    { target, mode, askedBy, descriptor: { branch, directoryName }, sourcePath, work }: MergeRecord,
    repoPath: string,
    mergedInto: string,
  ): Promise<void> {
    const { projectId, scopeBucketId } = target;
    const commit = await readCommit(repoPath, refOf(branch));
    // Somebody may have gone on working while the merge ran.
    const isMerged = await succeeds(
      runGit(['merge-base', '--is-ancestor', refOf(branch), 'HEAD'], { cwd: mergedInto }),
    );
    // A commit made on the branch during the merge is not an ancestor of the target's HEAD, so
    // `isMerged` is false and the scope stays. It is also false if git can't answer, which errs
    // towards keeping. Files are compared with the preflight's measurement.
    if (!isMerged || holdsMoreChanges(await measureWork(sourcePath, branch, repoPath), work)) {
      throw new Error(`The merge is done, but there is newer work on ${branch}, so its scope was kept`);
    }
    const threads = mode === 'merge-delete' ? 'delete' : 'move';
    const settle = () => settleThreads(this.#host.scopeThreads, target, threads, askedBy);
    const step = { kind: 'remove', directoryName, deletesScope: true, threads, askedBy, branch, commit } as const;
    await withNote(this.#host, { id: projectId, path: repoPath }, step, async () => {
      // A thread that has begun to work meanwhile refuses to move, and must then still have its folder.
      if (threads === 'move')
        await settle().catch((cause: unknown) => {
          throw new Error(`The merge is done, but its scope was kept: ${errorText(cause)}`, { cause });
        });
      // The checkout goes before the branch, since git refuses to delete a branch that a worktree
      // has checked out.
      await removeWorktreeCheckout(this.#host, projectId, repoPath, sourcePath, true);
      if (threads === 'delete') await settle();
      await deleteBranchOf(repoPath, branch).catch((cause: unknown) => {
        throw new Error(`${branch} could not be deleted after the merge: ${errorText(cause)}`, { cause });
      });
      // Comes last, so that a failure in an earlier step does not get as far as deleting the
      // scope's entry.
      this.#host.scopes.deleteBucket(projectId, scopeBucketId);
    });
  }

  #threadsGoingWith({ projectId, scopeBucketId }: ScopeTarget): Promise<ReadonlySet<unknown>> {
    return this.#host.scopeThreads.threadsGoingWithScope(projectId, scopeBucketId);
  }

  /**
   * A token is good for the very source, target and mode it was minted for: one confirmed for
   * 'merge-keep' can't be used to delete the scope.
   */
  #take(token: string, target: ScopeTarget, mergeTarget: ScopeTarget, mode: ScopeMergeMode): MergeRecord {
    const record = this.#preflights.take(token);
    if (!record) throw new Error(STALE_CONFIRMATION);
    if (!isSameScope(record.target, target) || !isSameScope(record.mergeTarget, mergeTarget) || record.mode !== mode) {
      throw new Error('Confirmation token does not match the requested merge');
    }
    return record;
  }

  async #requireHealthy(target: ScopeTarget): Promise<void> {
    const health = await this.#options.health(target);
    if (health.category !== 'healthy') throw new ScopeRootUnavailableError(health);
  }
}

/**
 * Only the preflight calls this. The merge needs no second check, because its token must match the
 * pair that passed here.
 */
function assertDistinctMergeTarget(target: ScopeTarget, mergeTarget: ScopeTarget): void {
  if (target.projectId !== mergeTarget.projectId)
    throw new Error('A scope can only be merged into a scope of its own project');
  if (target.scopeBucketId === mergeTarget.scopeBucketId) throw new Error('A scope cannot be merged into itself');
}

/**
 * A managed scope has its own folder, found by project and directory name; any other scope works
 * in the project's repository, so there `repoPath` must be known.
 */
async function resolveMergeTargetRoot(
  { scopes }: WorktreeHost,
  { projectId, scopeBucketId }: ScopeTarget,
  repoPath: string | undefined,
): Promise<{ path: string; branch: string; isManaged: boolean }> {
  const bucket = scopes.getBoard(projectId).buckets.find(({ id }) => id === scopeBucketId);
  if (!bucket) throw new Error(`Merge target scope not found: ${scopeBucketId}`);
  const { root, name } = bucket;
  const isManaged = isManagedScopeRoot(root);
  const path = isManaged ? getScopeRootPath(projectId, root.directoryName) : repoPath;
  if (path === undefined) throw new Error('The merge target requires a local project repository');
  // Git prints "HEAD" when the checkout is detached, which is refused below. A failing command, as
  // on a branch without commits, gives an empty string instead and falls back to the recorded
  // branch.
  const current = (await runGit(['rev-parse', '--abbrev-ref', 'HEAD'], { cwd: path }).catch(() => '')).trim();
  // No branch would hold the commits once the scope's own is gone.
  if (current === 'HEAD')
    throw new Error(`${name} is not on a branch. Switch to one there, or finish the rebase, before merging.`);
  return { path, isManaged, branch: current || (isManaged ? root.branch : 'HEAD') };
}

/**
 * Counts what the branch has and the folder's HEAD lacks: with HEAD at A and the branch at A-B-C,
 * that is 2. Because of `--ignore-missing`, a branch that is gone counts as 0 instead of failing.
 */
async function countNewCommits(folder: string, branch: string): Promise<number> {
  return Number(
    await runGit(['rev-list', '--count', '--ignore-missing', refOf(branch), '^HEAD', '--'], { cwd: folder }),
  );
}

/** Answers the files in conflict; the merge then waits in the folder for somebody to resolve them. */
async function mergeBranch({ cwd: folder, runsPrograms }: GitOptions, branch: string): Promise<string[]> {
  // Since no merge is open at this point, a MERGE_HEAD found after a failure below belongs to the
  // merge started here.
  if (await isMerging(folder))
    throw new Error(
      'The merge into the target scope could not start: another merge is in progress there. Finish or abort it first.',
    );
  // Git overwrites ignored files in a merge without asking, so this has to run first.
  await assertIgnoredStays(await checkoutClient(folder), 'merge', refOf(branch));
  try {
    const git = new GitClient(folder, {}, runsPrograms === undefined ? {} : { isAllowed: runsPrograms });
    // A tag may have the same name.
    await git.run('merge', '--no-edit', await shortName(git, refOf(branch)));
  } catch (cause) {
    // Otherwise it has not begun, and files in conflict are those of something else, such as a stash that came back.
    if (await isMerging(folder)) {
      // Git exits with an error on conflicts, so the ordinary conflict case is answered from
      // within this catch.
      const conflicted = await unmergedFiles(folder);
      if (conflicted.length > 0) return conflicted;
      // A hook, say, that wants more of the message than git writes into it.
      throw new Error(`The merge waits in the target scope until it is committed there: ${errorText(cause)}`, {
        cause,
      });
    }
    const inTheWay = filesInTheWay(errorText(cause));
    throw new Error(
      `The merge into the target scope could not start: ${
        inTheWay.length > 0
          ? `it would overwrite local changes there. Commit or stash them first: ${inTheWay.join(', ')}`
          : errorText(cause)
      }`,
      { cause },
    );
  }
  // Git may be set up to put aside what is not committed there, and has brought it back by now.
  return unmergedFiles(folder);
}

/** Git lists each on a line of its own, behind a tab. */
function filesInTheWay(failure: string): string[] {
  // The line "\tsrc/a.ts" yields `src/a.ts`. If git words its failure differently the list is
  // empty, and the caller shows the raw error text.
  return /would be overwritten by merge/.test(failure)
    ? [...failure.matchAll(/^\t(.+)$/gm)].map(([, path = '']) => path)
    : [];
}

/** A merge that somebody has resolved is committed. Answers the files that still have to be. */
export async function finishMerge(folder: string, runsPrograms: boolean): Promise<string[]> {
  // An empty answer means that nothing is left to resolve, whether the merge was committed just
  // now or none was open.
  if (!(await isMerging(folder))) return [];
  const { changes } = await readStatus(await checkoutClient(folder));
  // Whoever stages all stages conflicts that nobody has looked at, too.
  const conflicted = changes.flatMap(({ path, status, hasMarkers }) =>
    status === 'conflicted' || hasMarkers ? [path] : [],
  );
  if (conflicted.length === 0) await runGitChecked(['commit', '--no-edit', '--quiet'], { cwd: folder, runsPrograms });
  return conflicted;
}

/** Takes a merge of the branch back that waits in the folder for somebody to resolve it. */
export async function abandonMerge(folder: string, branch: string, runsPrograms: boolean): Promise<void> {
  // Aborts only if the commit being merged is on the given branch, so a merge of work the branch
  // lacks is left alone. Testing for an ancestor, not for equality, still matches when the branch
  // has moved on since.
  if (await succeeds(runGit(['merge-base', '--is-ancestor', 'MERGE_HEAD', refOf(branch)], { cwd: folder })))
    await runGitChecked(['merge', '--abort'], { cwd: folder, runsPrograms });
}

/**
 * Git keeps MERGE_HEAD from the start of a merge that stops until it is committed or aborted. Any
 * failure of the command reads as no merge.
 */
function isMerging(folder: string): Promise<boolean> {
  return succeeds(runGit(['rev-parse', '--verify', '--quiet', 'MERGE_HEAD'], { cwd: folder }));
}

/**
 * With `-z` git does not quote unusual paths and ends each with a NUL: "a.ts\0b.ts\0" splits into
 * three parts, and the filter drops the empty last one.
 */
async function unmergedFiles(folder: string): Promise<string[]> {
  return (await runGit(['diff', '--name-only', '--diff-filter=U', '-z'], { cwd: folder })).split('\0').filter(Boolean);
}
