import { lstat, readdir, readlink, rm, symlink } from 'node:fs/promises';
import { join, relative } from 'node:path';
import { formerPlace, isInside } from '../../base/contained-path.ts';
import { Logger } from '../../base/logger.ts';
import { pathIsAccessible } from '../../base/stored-files.ts';
import { isGitRepository, listWorktrees, runGitChecked } from './worktree-git.ts';
import { localProjectPath, managedWorktrees } from './worktree-host.ts';
import type { WorktreeHost } from './worktree-host.ts';

/** After the project's folder left `from`: its work trees and git find each other again, those too that moved with it. */
export async function reconnectWorktrees(host: WorktreeHost, projectId: string, from: string): Promise<void> {
  const to = await localProjectPath(host.projects, projectId);
  if (to === undefined || !(await isGitRepository(to))) return;
  const moved: string[] = [];
  const former = await formerPlace(from);
  for (const { path } of await listWorktrees(to)) {
    const now = join(to, relative(former, path));
    if (isInside(former, path) && (await pathIsAccessible(now))) moved.push(now);
  }
  // One that can't be found costs no other its repair, and its scope tells.
  await runGitChecked(['worktree', 'repair', ...moved], { cwd: to }).catch((error: unknown) =>
    Logger.error('Not every work tree of a moved project could be repaired:', error),
  );
  for (const { path } of managedWorktrees(host, projectId)) await linkAnew(path, from, to);
}

/** Environment files may be links into the project. */
async function linkAnew(checkout: string, from: string, to: string): Promise<void> {
  for (const name of await readdir(checkout).catch(() => [])) {
    const link = join(checkout, name);
    const target = (await lstat(link)).isSymbolicLink() ? await readlink(link) : '';
    if (!isInside(from, target)) continue;
    await rm(link);
    await symlink(join(to, relative(from, target)), link);
  }
}
