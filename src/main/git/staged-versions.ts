import { detectOpenWork } from './engine/git-status.ts';
import { GitClient } from './engine/git-client.ts';
import { gitFolderAround } from './git-folder.ts';

/** Those of the files that are staged as they stand there now. */
export async function stagedAsTheyStand(folder: string, paths: readonly string[]): Promise<string[]> {
  const gitFolder = await gitFolderAround(folder);
  // What is staged in the middle of a merge is its result.
  if (!gitFolder || (await detectOpenWork(gitFolder)) !== 'none') return [];
  const git = new GitClient(folder);
  const differing = async (...sides: string[]) =>
    new Set((await git.read('diff', ...sides, '--name-only', '--no-renames', '--relative', '-z')).split('\0'));
  const staged = await differing('--staged');
  const chosen = paths.filter((path) => staged.has(path));
  if (chosen.length === 0) return [];
  const changedSince = await differing();
  return chosen.filter((path) => !changedSince.has(path));
}

export async function unstage(folder: string, paths: readonly string[]): Promise<void> {
  // Nobody asked for the repository's own programs.
  if (paths.length > 0) await new GitClient(folder, {}, { isAllowed: false }).runOn(paths, 'reset', '--quiet');
}
