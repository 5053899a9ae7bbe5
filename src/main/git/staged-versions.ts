import { detectOpenWork } from './engine/git-status.ts';
import { GitClient } from './engine/git-client.ts';
import { gitFolderAround } from './git-folder.ts';

/**
 * Those of the files that are staged as they stand there now, and of those that will be gone each that is staged at all: an
 * earlier version of them, such as that of a renamed file, is no choice of the user's.
 */
export async function stagedVersionsOf(
  folder: string,
  paths: readonly string[],
  isLeaving: (path: string) => boolean,
): Promise<string[]> {
  if (!(await gitFolderAround(folder))) return [];
  const git = new GitClient(folder);
  const differing = async (...sides: string[]) =>
    new Set((await git.read('diff', ...sides, '--name-only', '--no-renames', '--relative', '-z')).split('\0'));
  const staged = await differing('--staged');
  // One may have been settled with what the branch had.
  const settled = await settledConflicts(git);
  const chosen = paths.filter((path) => staged.has(path) || settled?.has(path));
  if (chosen.length === 0) return [];
  const changedSince = await differing();
  return chosen.filter((path) => isLeaving(path) || !changedSince.has(path));
}

/** Takes what was undone out of the next commit. In the middle of a merge, that holds its result, and conflicts are open again. */
export async function unstage(folder: string, paths: readonly string[]): Promise<void> {
  if (paths.length === 0) return;
  // Nobody asked for the repository's own programs.
  const git = new GitClient(folder, {}, { isAllowed: false });
  const settled = await settledConflicts(git);
  if (!settled) {
    await git.runOn(paths, 'reset', '--quiet');
    return;
  }
  const merged = paths.filter((path) => !settled.has(path));
  if (merged.length > 0) await git.runOn(merged, 'add', '--all');
  const above = (await git.read('rev-parse', '--show-prefix')).trimEnd();
  const entries = paths.flatMap((path) => {
    const versions = settled.get(path) ?? [];
    // The version that settled it goes first.
    const none = versions.slice(0, 1).map((version) => version.replace(/^\S+ (\S+) \d/, noVersion));
    return [...none, ...versions].map((version) => version.replace('\t', () => `\t${above}`));
  });
  if (entries.length > 0) await git.with({ input: entries.join('\0') }).run('update-index', '-z', '--index-info');
}

const noVersion = (_: string, hash: string): string => `0 ${'0'.repeat(hash.length)}`;

/** In the middle of a merge, the versions between which somebody has decided, by their file. Git keeps them for longer. */
async function settledConflicts(git: GitClient): Promise<Map<string, string[]> | undefined> {
  const gitFolder = await gitFolderAround(git.directory);
  if (!gitFolder || (await detectOpenWork(gitFolder)) === 'none') return undefined;
  const versions = (await git.read('ls-files', '--resolve-undo', '-z')).split('\0').filter(Boolean);
  return Map.groupBy(versions, (version) => version.slice(version.indexOf('\t') + 1));
}
