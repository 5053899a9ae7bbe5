import { rename, rm } from 'node:fs/promises';
import { resolve } from 'node:path';
import { errorText } from '../../../lib/error-text.ts';
import { Logger } from '../../base/logger.ts';
import { pathIsAccessible } from '../../base/stored-files.ts';
import { CHECKOUT_OF_ITS_OWN, readIgnoredWork } from '../../git/ignored-work.ts';
import { readUnpushedSubmodules } from '../../git/unpushed-submodules.ts';
import { keepScratch, SCRATCH_FOLDER } from './kept-scratch.ts';
import { temporaryPathBeside } from '../../base/temporary-paths.ts';
import { listWorktrees, LONG_GIT_TIMEOUT_MS, runGit } from './worktree-git.ts';
import type { WorktreeHost } from './worktree-host.ts';

/**
 * Removes a checkout with its registration; unforced, only one that holds nothing anybody would miss. What agents made there
 * for the user moves to the project. The folder is set aside first, so that it is never found half erased: it is there, or it
 * is gone.
 */
export async function removeWorktreeCheckout(
  { endProcessesIn, scratchMoved }: Pick<WorktreeHost, 'endProcessesIn' | 'scratchMoved'>,
  projectId: string,
  repoPath: string,
  worktreePath: string,
  force: boolean,
): Promise<void> {
  if (resolve(repoPath) === resolve(worktreePath))
    throw new Error('Refusing to remove the project root as a managed worktree checkout');
  if (await pathIsAccessible(worktreePath)) {
    if (!force && !(await isDisposable(repoPath, worktreePath))) {
      throw new Error(
        `The checkout at ${worktreePath} could not be removed because it still holds uncommitted or untracked work`,
      );
    }
    await endProcessesIn(worktreePath);
    await scratchMoved.run(projectId, await keepScratch(worktreePath, repoPath));
    await erase(worktreePath);
  }
  await dropRegistration(repoPath, worktreePath);
}

/** What can't be read is never disposable. */
async function isDisposable(repoPath: string, worktreePath: string): Promise<boolean> {
  try {
    const shown = ['--porcelain', '-z', '--ignore-submodules=none', '--untracked-files=normal'];
    const status = await runGit([...CHECKOUT_OF_ITS_OWN, 'status', ...shown], { cwd: worktreePath });
    const registration = (await listWorktrees(repoPath)).find(({ path }) => path === worktreePath);
    return (
      status === '' &&
      (await readIgnoredWork(worktreePath, repoPath, SCRATCH_FOLDER)).length === 0 &&
      registration?.locked !== true &&
      (await readUnpushedSubmodules(worktreePath)).length === 0
    );
  } catch (error) {
    Logger.info('A checkout could not be read before its removal:', error);
    return false;
  }
}

async function erase(path: string): Promise<void> {
  const failures: string[] = [];
  const note = (error: unknown): void => void failures.push(errorText(error));
  const aside = temporaryPathBeside(path);
  const isAside = await rename(path, aside).then(
    () => true,
    (error: unknown) => {
      note(error);
      return false;
    },
  );
  const place = isAside ? aside : path;
  await rm(place, { recursive: true, force: true, maxRetries: 3 }).catch(note);
  if (!(await pathIsAccessible(place))) return;
  if (isAside) await rename(aside, path).catch(note);
  throw new Error(
    `The checkout at ${path} could not be removed, so the scope was left attached to it. Close anything using that directory, ` +
      `delete it by hand, then retry.${failures.length > 0 ? ` (${failures.join('; ')})` : ''}`,
  );
}

/** Makes git forget a checkout whose folder is gone, and no other: the user's own may lie on a disk that is not there now. */
export async function dropRegistration(repoPath: string, worktreePath: string): Promise<void> {
  const options = { cwd: repoPath, timeoutMs: LONG_GIT_TIMEOUT_MS };
  try {
    if (!(await listWorktrees(repoPath)).some(({ path }) => path === worktreePath)) return;
    // Twice for a locked one.
    await runGit(['worktree', 'remove', '--force', '--force', worktreePath], options);
  } catch (error) {
    Logger.error('The registration of a removed checkout could not be dropped:', error);
  }
}
