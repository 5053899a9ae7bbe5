/*
 * Decides whether a folder is a worktree that a scope can take over, and moves it into the place
 * for managed worktrees. Detection answers with a reason instead of throwing when a checkout is
 * refused; adoption runs that same detection first and turns the reason into an error. Only then
 * does it choose a directory name, look for a base commit and hand `placeWorktree` a `git worktree
 * move` command, inside a note that names both ends of the move.
 */
import { realpath } from 'node:fs/promises';
import { dirname, isAbsolute } from 'node:path';
import { errorText } from '../../../lib/error-text.ts';
import type { ScopeTarget, WorktreeRegistration, WorktreeScopeRoot } from '../../../lib/types/scope.ts';
import type {
  AdoptableWorktreeInfo,
  ScopeWorktreeAdoptInput,
  WorktreeProgress,
} from '../../../lib/types/scope-worktree.ts';
import { getScopeRootPath } from '../../base/config-root.ts';
import { isInside } from '../../base/contained-path.ts';
import { withNote } from './interrupted-work.ts';
import {
  asCommit,
  branchNameOf,
  listWorktrees,
  readCurrentCheckout,
  refOf,
  resolveRepositoryRoot,
  runGit,
} from './worktree-git.ts';
import { managedWorktrees, requireFreeScope, requireGitProject } from './worktree-host.ts';
import type { WorktreeHost } from './worktree-host.ts';
import { deriveDirectoryNameForBranch } from './worktree-names.ts';
import { placeWorktree } from './worktree-placement.ts';

/**
 * Brings a typed path into the form that `detectAdoptable` compares by plain string equality: `
 * /tmp/wt/ ` becomes `/tmp/wt`, then its real path.
 */
export async function normalizeAdoptSourcePath(sourcePath: string): Promise<string> {
  const path = sourcePath.trim();
  if (!isAbsolute(path)) throw new Error('Worktree paths must be absolute');
  if (path.includes('\0')) throw new Error('Worktree path must not contain control characters');
  // For the root `/`, nothing is left after stripping, so the path itself is kept.
  const folder = path.replace(/[/\\]+$/, '') || path;
  // Links are resolved, or a path through one would not equal the registered path. A folder that
  // cannot be resolved, such as a deleted one, keeps its spelling and can still match a
  // registration.
  return realpath(folder).catch(() => folder);
}

/** Whether a folder is a worktree of the user's that a scope can take over. */
export async function detectAdoptable(
  host: WorktreeHost,
  projectId: string,
  sourcePath: string,
): Promise<AdoptableWorktreeInfo> {
  const { path: repoPath } = await requireGitProject(host, projectId);
  const path = await normalizeAdoptSourcePath(sourcePath);
  let worktrees: WorktreeRegistration[];
  try {
    worktrees = await listWorktrees(repoPath);
  } catch (cause) {
    throw new Error(`Git worktree discovery failed: ${errorText(cause)}`, { cause });
  }
  // Only the top folder of a worktree matches; a folder inside one counts as unregistered.
  const found = worktrees.find((entry) => entry.path === path);
  if (!found) {
    return {
      registered: false,
      detached: false,
      adoptable: false,
      reason: 'This path is not a Git worktree registered under the project repository',
    };
  }
  // `refs/heads/topic` becomes `topic`. A registration without a head counts as detached.
  const branch = found.head === undefined ? undefined : branchNameOf(found.head);
  const info = { registered: true, detached: branch === undefined, path, ...(branch !== undefined && { branch }) };
  // The project itself may be a linked worktree, and its folder must stay.
  if (found === worktrees[0] || path === (await resolveRepositoryRoot(repoPath))) {
    return { ...info, adoptable: false, reason: 'The main project checkout cannot be adopted' };
  }
  // This also finds projects whose folder lies somewhere below the checkout.
  const owners = (await host.projectsIn(path)).map(({ name }) => `“${name}”`);
  if (owners.length > 0)
    return { ...info, adoptable: false, reason: `This checkout is in use by other projects: ${owners.join(', ')}` };
  // Only the parent matters, so the directory name is arbitrary. With `projects/p/scope/any`,
  // `own` is `projects/p/scope`, and two levels further up is `projects`, which holds the folders
  // of the other projects too.
  const own = dirname(getScopeRootPath(projectId, 'any'));
  if (!isInside(own, path) && isInside(dirname(dirname(own)), path))
    return { ...info, adoptable: false, reason: 'This checkout belongs to a scope of another project' };
  // Tested last, so a detached checkout that is also in use elsewhere is refused for that reason
  // first.
  if (branch === undefined)
    return { ...info, adoptable: false, reason: 'Detached-HEAD worktrees cannot be adopted; check out a branch first' };
  return { ...info, adoptable: true };
}

/** Moves a worktree of the user's under the app's management, with everything in it. */
export async function adoptWorktree(
  host: WorktreeHost,
  target: ScopeTarget,
  input: ScopeWorktreeAdoptInput,
  progress?: WorktreeProgress,
): Promise<WorktreeScopeRoot> {
  const { projectId } = target;
  progress?.({ stage: 'discovering-repository' });
  const project = await requireGitProject(host, projectId);
  requireFreeScope(host, target);
  // From here on the normalized path is used, not the one typed, so git is given the path that
  // matched its registration.
  const { adoptable, branch, path: sourcePath, reason } = await detectAdoptable(host, projectId, input.sourcePath);
  if (!adoptable || branch === undefined || sourcePath === undefined)
    throw new Error(reason ?? 'This checkout cannot be adopted');
  // Compares the branches recorded on the board, so a scope still owns its branch when its
  // checkout is gone from disk.
  const owner = managedWorktrees(host, projectId).find(({ descriptor }) => descriptor.branch === branch);
  if (owner) throw new Error(`Branch ${branch} is already managed by scope "${owner.bucket.name}"`);

  progress?.({ stage: 'naming' });
  const directoryName = await deriveDirectoryNameForBranch(host, projectId, project.path, branch);
  const { setupCommands, environmentMode } = host.scopes.getBoard(projectId).worktreeDefaults;
  // Without a request or without commands the key is absent from both the note and the placement.
  const setup = input.runSetup && setupCommands.length > 0 ? { setupCommands } : {};
  return withNote(host, project, { kind: 'adopt', directoryName, sourcePath, ...setup }, async () => {
    // The base is optional here: when the project's checkout has a detached HEAD, for instance,
    // the lookup throws, and the adoption goes on with both fields empty.
    const base = await readAdoptionBase(project.path, branch).catch(() => ({ baseBranch: '', baseCommit: '' }));
    return placeWorktree(
      host,
      {
        target,
        projectPath: project.path,
        directoryName,
        branch,
        ...base,
        environmentMode,
        ...setup,
        // A move takes uncommitted and untracked files along, which a fresh checkout of the branch
        // would lack.
        command: (path) => ['worktree', 'move', sourcePath, path],
        runsPrograms: false,
      },
      progress,
    );
  });
}

/** Where the branch left the project's own, or its first commit when they have nothing in common. */
async function readAdoptionBase(
  repoPath: string,
  branch: string,
): Promise<Pick<WorktreeScopeRoot, 'baseBranch' | 'baseCommit'>> {
  const { branch: baseBranch } = await readCurrentCheckout(repoPath);
  // Order matters. If main is A-B-C and the branch A-B-X, the first question answers B; the second
  // would answer A and is for unrelated histories.
  const questions = [
    ['merge-base', refOf(branch), 'HEAD'],
    ['rev-list', '--max-parents=0', '-n', '1', refOf(branch)],
  ];
  for (const question of questions) {
    // A failed question becomes an empty answer, which `asCommit` rejects, so the loop goes on to
    // the next.
    const baseCommit = asCommit(await runGit(question, { cwd: repoPath }).catch(() => ''));
    if (baseCommit !== undefined) return { baseBranch, baseCommit };
  }
  throw new Error(`Branch ${branch} has no first commit`);
}
