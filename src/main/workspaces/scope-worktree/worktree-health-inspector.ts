import { copyFile, lstat, mkdir, rm, rmdir } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { errorCode } from '../../../lib/error-code.ts';
import { errorText } from '../../../lib/error-text.ts';
import { isManagedScopeRoot } from '../../../lib/types/scope.ts';
import type { ScopeTarget, ScopeWorktreeHealth } from '../../../lib/types/scope.ts';
import { pathIsAccessible } from '../../base/stored-files.ts';
import { ScopeRootResolver } from '../scope-root-resolver.ts';
import { GitClient } from '../../git/engine/git-client.ts';
import { assertIgnoredStays } from '../../git/engine/unversioned-files.ts';
import { temporaryPathBeside } from '../../base/temporary-paths.ts';
import { listWorktrees, readCommit, readCurrentCheckout, refOf, runGitChecked } from './worktree-git.ts';
import { requireLocalProject, requireManaged } from './worktree-host.ts';
import type { WorktreeHost } from './worktree-host.ts';
import { dropRegistration } from './worktree-removal.ts';
import { propagateEnvironment } from './worktree-setup.ts';

/** Tells what is wrong with a scope's checkout, and mends it without losing a file in it. */
export class ScopeWorktreeHealthInspector {
  readonly #host: WorktreeHost;
  readonly #resolver: ScopeRootResolver;

  constructor(host: WorktreeHost) {
    this.#host = host;
    this.#resolver = new ScopeRootResolver(
      host.projects,
      { getBoardSnapshot: (projectId) => host.scopes.getBoardSnapshot(projectId) },
      { listWorktrees },
    );
  }

  async health(target: ScopeTarget): Promise<ScopeWorktreeHealth> {
    const resolution = await this.#resolver.resolve(target);
    if (resolution.ok)
      return isManagedScopeRoot(resolution.rootDescriptor)
        ? { category: 'healthy', expectedPath: resolution.root }
        : { category: 'not-managed' };
    // Without an expected folder there is no checkout to speak of.
    return resolution.health.expectedPath === undefined ? { category: 'not-managed' } : resolution.health;
  }

  /** `runsPrograms` is whether a checkout may run the repository's hooks and filters. */
  async repair(target: ScopeTarget, runsPrograms: boolean): Promise<ScopeWorktreeHealth> {
    const { category, actualPath } = await this.health(target);
    if (category === 'healthy' || category === 'not-managed' || category === 'repository-unavailable')
      return this.health(target);
    const { descriptor, path } = requireManaged(this.#host, target);
    const { path: repoPath } = await requireLocalProject(this.#host, target.projectId);
    const { branch } = descriptor;
    if (category === 'missing') await restoreOrReturn(repoPath, path, branch, runsPrograms);
    else if (category === 'locked') await runGitChecked(['worktree', 'unlock', path], { cwd: repoPath });
    else if (category === 'branch-mismatch' && (await readCommit(repoPath, refOf(branch))) === undefined)
      // It was renamed, or gave way to the branch that is checked out.
      this.#host.scopes.attachManagedRoot(target.projectId, target.scopeBucketId, {
        ...descriptor,
        branch: (await readCurrentCheckout(path)).branch,
      });
    else if (category === 'branch-mismatch') {
      await assertIgnoredStays(new GitClient(path), 'switch', branch);
      await runGitChecked(['switch', '--no-guess', branch], { cwd: path, runsPrograms });
    } else if (category === 'path-mismatch' && actualPath !== undefined) await moveBack(repoPath, actualPath, path);
    else await relink(repoPath, path, branch, runsPrograms);
    await propagateEnvironment(this.#host.projects, target.projectId, path, descriptor.environmentMode);
    return this.health(target);
  }
}

/** The user may have moved the checkout instead of deleting it. */
async function restoreOrReturn(
  repoPath: string,
  expectedPath: string,
  branch: string,
  runsPrograms: boolean,
): Promise<void> {
  const moved = (await listWorktrees(repoPath)).find(
    ({ head, path }) => head === refOf(branch) && path !== expectedPath,
  );
  if (moved && (await pathIsAccessible(moved.path))) await moveBack(repoPath, moved.path, expectedPath);
  else await restoreCheckout(repoPath, expectedPath, branch, runsPrograms);
}

export async function restoreCheckout(
  repoPath: string,
  expectedPath: string,
  branch: string,
  runsPrograms: boolean,
): Promise<void> {
  if ((await readCommit(repoPath, refOf(branch))) === undefined) {
    throw new Error(
      `The managed branch ${branch} no longer exists, so its checkout cannot be restored. Delete the scope to clear its record, ` +
        'or restore the branch from the remote and then run "Repair worktree" again.',
    );
  }
  await dropRegistration(repoPath, expectedPath);
  await mkdir(dirname(expectedPath), { recursive: true, mode: 0o700 });
  const options = { cwd: repoPath, runsPrograms };
  // It gets its place when it is complete: a checkout that lacks files would look like one whose files were deleted.
  await inTemporaryPlace(repoPath, expectedPath, async (place) => {
    await runGitChecked(['worktree', 'add', place, branch], options);
    await runGitChecked(['worktree', 'move', place, expectedPath], options);
  }).catch((cause: unknown) => {
    throw new Error(`The checkout could not be restored from ${branch}: ${errorText(cause)}`, { cause });
  });
}

async function inTemporaryPlace(repoPath: string, path: string, work: (place: string) => Promise<void>): Promise<void> {
  const place = temporaryPathBeside(path);
  try {
    await work(place);
  } finally {
    await rm(place, { recursive: true, force: true });
    await dropRegistration(repoPath, place);
  }
}

async function moveBack(repoPath: string, actualPath: string, expectedPath: string): Promise<void> {
  const options = { cwd: repoPath };
  // Moved without git: only the registration is behind.
  if (!(await pathIsAccessible(actualPath))) {
    await runGitChecked(['worktree', 'repair', expectedPath], options);
    return;
  }
  // Git would move the checkout into a folder that is there. An empty one makes room, anything else may be work.
  await rmdir(expectedPath).catch((cause: unknown) => {
    if (errorCode(cause) === 'ENOENT') return;
    throw new Error(
      `The checkout is at ${actualPath}, but ${expectedPath} holds other files. Move them away, then run "Repair worktree" again.`,
      { cause },
    );
  });
  await mkdir(dirname(expectedPath), { recursive: true, mode: 0o700 });
  await runGitChecked(['worktree', 'move', actualPath, expectedPath], options);
}

/**
 * Git has forgotten the folder, or the folder its repository. A new registration is made beside it and handed over, so
 * that not one of its files is touched; what was changed in them shows as changed again.
 */
async function relink(repoPath: string, path: string, branch: string, runsPrograms: boolean): Promise<void> {
  const options = { cwd: repoPath, runsPrograms };
  const link = join(path, '.git');
  if ((await lstat(link).catch(() => undefined))?.isDirectory())
    throw new Error(`${path} holds a repository of its own, so it cannot be linked to the project's`);
  await runGitChecked(['worktree', 'repair'], options);
  if ((await listWorktrees(repoPath)).some((entry) => entry.path === path)) return;
  await inTemporaryPlace(repoPath, path, async (place) => {
    await runGitChecked(['worktree', 'add', '--no-checkout', place, branch], options);
    await copyFile(join(place, '.git'), link);
    await runGitChecked(['worktree', 'repair', path], options);
    await runGitChecked(['reset', '--mixed', '--quiet'], { ...options, cwd: path });
  });
}
