import { join, relative } from 'node:path';
import { errorText } from '../../../lib/error-text.ts';
import type { GitStatus } from '../../../lib/types/source-control/git.ts';
import { canonicalPath, isInside } from '../../base/contained-path.ts';
import { Logger } from '../../base/logger.ts';
import type { GitClient } from './git-client.ts';
import { commitOf } from './git-reads.ts';
import { readStatus } from './git-status.ts';

/** Asked before each command that changes a checkout. Whoever wants to know which files it moves there answers a listener. */
export type FollowMoves = (projectPath: string) => Promise<((paths: string[]) => Promise<void>) | undefined>;

/** Runs a command, and tells which files of the project it brought, replaced or took away. */
export async function tellingMoves<T>(
  git: GitClient,
  projectPath: string,
  tell: (paths: string[]) => Promise<void>,
  command: () => Promise<T>,
): Promise<T> {
  const [head, status] = await Promise.all([commitOf(git, 'HEAD'), readStatus(git)]).catch(() => []);
  try {
    return await command();
  } finally {
    try {
      const paths = head && status ? await movedFiles(git, head, status) : [];
      const [root, top] = await Promise.all([canonicalPath(projectPath), canonicalPath(git.directory)]);
      const own = paths.map((path) => join(top, path)).filter((path) => isInside(root, path));
      if (own.length > 0) await tell(own.map((path) => relative(root, path)));
    } catch (error) {
      Logger.error(`What git moved in ${projectPath} is not known: ${errorText(error)}`);
    }
  }
}

/** Git writes over no work that is in no commit: what was changed before, the command has only committed or left. */
async function movedFiles(git: GitClient, from: string, before: GitStatus): Promise<string[]> {
  const [merged, after] = await Promise.all([commitOf(git, 'MERGE_HEAD'), readStatus(git)]);
  // A rebase that stands still lacks the branch's own commits, which come back later.
  if (before.conflictState === 'rebase' || after.conflictState === 'rebase') return [];
  const range = merged ? `${from}...${merged}` : `${from}..HEAD`;
  const names = await git.read('diff', '--name-only', '--no-renames', '-z', range, '--');
  const others = new Set([...before.changes.flatMap(({ path, oldPath }) => [path, oldPath]), ...after.conflicted]);
  return names.split('\0').filter((path) => path !== '' && !others.has(path));
}
