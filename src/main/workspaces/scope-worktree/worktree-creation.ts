/*
 * Makes a new branch and checkout for a scope, starting from a pull request's head, a named branch
 * or the project's current checkout. The base is settled first, since the submodule check needs
 * its commit; names and setup commands follow, and `placeWorktree` then runs `git worktree add`
 * inside a note that describes the step. A pull request is fetched under a temporary ref with a
 * note of its own, so that only its commit id is carried on.
 */
import { randomBytes } from 'node:crypto';
import { REVIEW_BRANCH, type ScopeTarget, type WorktreeScopeRoot } from '../../../lib/types/scope.ts';
import type { ScopeWorktreeCreateInput, WorktreeProgress } from '../../../lib/types/scope-worktree.ts';
import { withNote } from './interrupted-work.ts';
import {
  asCommit,
  hasTrackedSubmodules,
  readBranchCommit,
  readCurrentCheckout,
  runGitChecked,
} from './worktree-git.ts';
import { requireFreeScope, requireGitProject } from './worktree-host.ts';
import type { WorktreeHost } from './worktree-host.ts';
import { deriveNames } from './worktree-names.ts';
import { placeWorktree } from './worktree-placement.ts';

/**
 * The commit is what the checkout starts from; the branch is only recorded beside it and may be a
 * short name or a full ref such as `refs/pull/7/head`.
 */
interface WorktreeBase {
  branch: string;
  commit: string;
}

/** Answers the descriptor as it was attached; the board holds what came of the setup. */
export async function createManagedWorktree(
  host: WorktreeHost,
  target: ScopeTarget,
  input: ScopeWorktreeCreateInput,
  progress?: WorktreeProgress,
): Promise<WorktreeScopeRoot> {
  const { projectId } = target;
  progress?.({ stage: 'discovering-repository' });
  const project = await requireGitProject(host, projectId);
  requireFreeScope(host, target);
  const { pullRequest, environmentMode, runsPrograms = false } = input;
  const base = await chooseBase(host, project, input);
  // Asked of the base commit, because the files in the project's folder may be at another one.
  if (await hasTrackedSubmodules(project.path, base.commit)) {
    progress?.({ stage: 'failed', detail: 'submodules' });
    throw new Error('Repositories with tracked submodules are not supported for managed worktrees in this release');
  }
  const { directoryName, branch } = pullRequest
    ? await deriveNames(host, projectId, project.path, `${REVIEW_BRANCH}${pullRequest.number}`, progress, '')
    : await deriveNames(host, projectId, project.path, input.title, progress);

  // An empty list in the input still wins over the board's defaults, as only an absent one falls
  // back to them.
  const setupCommands = input.runSetup
    ? (input.setupCommands ?? host.scopes.getBoard(projectId).worktreeDefaults.setupCommands)
    : undefined;
  const step = {
    kind: 'create',
    directoryName,
    branch,
    commit: base.commit,
    ...(setupCommands && { setupCommands }),
  } as const;
  return withNote(host, project, step, () =>
    placeWorktree(
      host,
      {
        target,
        projectPath: project.path,
        directoryName,
        branch,
        baseBranch: base.branch,
        baseCommit: base.commit,
        environmentMode,
        setupCommands,
        // Starting from the commit id keeps the checkout at the commit that was checked above,
        // even if the base branch moves meanwhile. Git refuses `-b` for a branch that exists.
        command: (path) => ['worktree', 'add', '-b', branch, path, base.commit],
        runsPrograms,
      },
      progress,
    ),
  );
}

/**
 * A pull request takes precedence over a named branch. A blank name such as `"  "` trims to
 * nothing and means the current checkout.
 */
async function chooseBase(
  host: WorktreeHost,
  project: { id: string; path: string },
  { pullRequest, baseBranch, runsPrograms = false }: ScopeWorktreeCreateInput,
): Promise<WorktreeBase> {
  if (pullRequest) return fetchReviewHead(host, project, pullRequest, runsPrograms);
  const branch = baseBranch?.trim();
  return branch ? { branch, commit: await readBranchCommit(project.path, branch) } : readCurrentCheckout(project.path);
}

/** The head of a pull request, without a change to any branch or checkout. */
async function fetchReviewHead(
  host: WorktreeHost,
  project: { id: string; path: string },
  { number, remote }: NonNullable<ScopeWorktreeCreateInput['pullRequest']>,
  runsPrograms: boolean,
): Promise<WorktreeBase> {
  const options = { cwd: project.path, runsPrograms };
  const remotes = (await runGitChecked(['remote'], options)).trim().split(/\r?\n/);
  if (!remotes.includes(remote)) throw new Error('The selected PR remote no longer exists');
  // A random name keeps two fetches of the same pull request from sharing a ref.
  const name = randomBytes(16).toString('hex');
  const ref = `refs/tdl/pr-review/${name}`;
  const branch = `refs/pull/${number}/head`;
  // The note is given the ref's name before the fetch creates it.
  return withNote(host, project, { kind: 'fetch', directoryName: name, ref }, async () => {
    // The flags leave the user's tags and `FETCH_HEAD` as they were, and `--` keeps the remote's
    // name from being read as an option.
    await runGitChecked(['fetch', '--no-tags', '--no-write-fetch-head', '--', remote, `${branch}:${ref}`], options);
    const commit = asCommit(await runGitChecked(['rev-parse', '--verify', `${ref}^{commit}`], options));
    if (commit === undefined) throw new Error(`Pull request ${number} has no commit`);
    // Only the name goes: the fetched objects stay in the repository for now, so `git worktree
    // add` can still start from the commit id.
    await runGitChecked(['update-ref', '-d', ref], options);
    return { branch, commit };
  });
}
