import { lstat, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { errorText } from '../../../lib/error-text.ts';
import { type GitClient, literalPath } from './git-client.ts';

const IN_THE_WAY = /untracked working tree files would be overwritten by [^\n]*:\n((?:[\t ]+\S[^\n]*(?:\n|$))+)/g;

/**
 * Files that git does not know yet stop no pull that brings the very same ones: a copy of this folder, on another
 * machine or beside it, has them too, and may have committed them.
 */
export async function pullPastFiles(git: GitClient, pull: () => Promise<unknown>): Promise<void> {
  try {
    await pull();
  } catch (error) {
    const paths = [...errorText(error).matchAll(IN_THE_WAY)].flatMap(([, list = '']) => list.trim().split(/\s*\n\s*/));
    if (paths.length === 0) throw error;
    const incoming = await git.ask('rev-parse', 'FETCH_HEAD');
    for (const path of paths) if (!(await isSame(git, incoming, path))) throw error;
    for (const path of paths) await rm(join(git.directory, path));
    try {
      await pull();
    } catch (again) {
      await git.run('restore', `--source=${incoming}`, '--worktree', '--', ...paths.map(literalPath));
      throw again;
    }
  }
}

async function isSame(git: GitClient, commit: string, path: string): Promise<boolean> {
  const entry = await lstat(join(git.directory, path)).catch(() => undefined);
  const [here, there] = [await git.ask('hash-object', '--', path), await git.ask('rev-parse', `${commit}:${path}`)];
  return entry?.isFile() === true && here !== '' && here === there;
}
