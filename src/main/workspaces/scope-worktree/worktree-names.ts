/*
 * Picks a folder name, and for a new scope also a branch name, that nothing uses yet. A title or
 * an existing branch is turned into a slug, and numbered candidates are tried against scopes,
 * remembered folders, git's worktrees and branches, and the disk. The names are chosen but not
 * reserved, so they should be used soon.
 */
import { lstat } from 'node:fs/promises';
import { onErrorCode } from '../../../lib/error-code.ts';
import { branchNameOf, freeSlug, slugOf } from '../../../lib/slug.ts';
import type { WorktreeProgress } from '../../../lib/types/scope-worktree.ts';
import { getScopeRootPath } from '../../base/config-root.ts';
import { isNamePending } from './interrupted-work.ts';
import { listWorktrees, refOf, runGit } from './worktree-git.ts';
import { managedWorktrees } from './worktree-host.ts';
import type { WorktreeHost } from './worktree-host.ts';

export const WORKTREE_BRANCH_PREFIX = 'tdl/';
/** As long as the folder's name may be. */
const MAX_NAME_LENGTH = 128;

/**
 * `branch` carries the prefix, `directoryName` does not, and the two may differ beyond that.
 * `path` follows from `directoryName`.
 */
export interface WorktreeNames {
  directoryName: string;
  branch: string;
  path: string;
}

export async function deriveNames(
  host: WorktreeHost,
  projectId: string,
  repoPath: string,
  title: string,
  progress?: WorktreeProgress,
  prefix: string = WORKTREE_BRANCH_PREFIX,
): Promise<WorktreeNames> {
  progress?.({ stage: 'naming' });
  const folder = slugOf(title) || 'scope';
  const directoryName = await freeDirectoryName(host, projectId, repoPath, folder, prefix);
  // Tools may stumble over other letters in a path. The branch is what colleagues see, who would all push the same "scope".
  const ownName = branchNameOf(title) || folder;
  const branches = await branchesOf(repoPath);
  // If both spellings agree, the folder's name serves for the branch too, as it was already
  // checked against the prefixed branches: with `fix-login` taken, both become `fix-login-2`.
  // Otherwise the branch gets a number of its own.
  const branch = ownName === folder ? directoryName : freeSlug(ownName, (name) => branches.has(refOf(prefix + name)));
  return { directoryName, branch: prefix + branch, path: getScopeRootPath(projectId, directoryName) };
}

export function deriveDirectoryNameForBranch(
  host: WorktreeHost,
  projectId: string,
  repoPath: string,
  branch: string,
): Promise<string> {
  // The branch exists already, so only a folder is sought and no prefix is passed on; with one,
  // the branch itself would make its name count as taken.
  const own = branch.startsWith(WORKTREE_BRANCH_PREFIX) ? branch.slice(WORKTREE_BRANCH_PREFIX.length) : branch;
  return freeDirectoryName(host, projectId, repoPath, slugOf(own) || 'adopted');
}

/** The name itself, or with -2, -3 and so on. A folder or a branch that exists is never free: it may be somebody's work. */
async function freeDirectoryName(
  host: WorktreeHost,
  projectId: string,
  repoPath: string,
  base: string,
  branchPrefix?: string,
): Promise<string> {
  const owned = new Set(managedWorktrees(host, projectId).map(({ descriptor }) => descriptor.directoryName));
  const remembered = await host.scopeThreads.rememberedFolders(projectId);
  const worktrees = await listWorktrees(repoPath);
  const branches = await branchesOf(repoPath);
  const isTaken = (name: string, path: string): boolean =>
    remembered.has(path) ||
    worktrees.some((entry) => entry.path === path) ||
    (branchPrefix !== undefined && branches.has(refOf(branchPrefix + name)));
  // The base is cut to make room for the suffix: 130 letters at count 2 become the first 126 and
  // "-2", which is 128 again.
  for (let count = 1; ; count += 1) {
    const suffix = count === 1 ? '' : `-${count}`;
    const name = base.slice(0, MAX_NAME_LENGTH - suffix.length) + suffix;
    const path = getScopeRootPath(projectId, name);
    if (owned.has(name) || isTaken(name, path)) continue;
    if (!(await exists(path)) && !(await isNamePending(projectId, name))) return name;
  }
}

/**
 * Holds full ref names, so look names up through `refOf`.
 */
async function branchesOf(repoPath: string): Promise<Set<string>> {
  return new Set((await runGit(['for-each-ref', '--format=%(refname)', refOf('')], { cwd: repoPath })).split('\n'));
}

/**
 * Uses `lstat` so that a symlink counts as existing even if its target is gone.
 */
function exists(path: string): Promise<boolean> {
  return lstat(path).then(() => true, onErrorCode('ENOENT', false));
}
