import { readdir } from 'node:fs/promises';
import { join, relative, sep } from 'node:path';
import { onErrorCode } from '../../lib/error-code.ts';
import { gitFolderOf } from './git-folder.ts';
import { gitText } from './git-runner.ts';

/** The submodules of a linked worktree that hold commits which no remote has. Git keeps those with the worktree's registration. */
export async function readUnpushedSubmodules(worktreePath: string): Promise<{ name: string; commits: number }[]> {
  const gitFolder = await gitFolderOf(worktreePath);
  if (gitFolder === undefined) return [];
  const modules = join(gitFolder, 'modules');
  const found = await Promise.all(
    (await repositoriesBelow(modules)).map(async (repository) => {
      const unpushed = ['rev-list', '--count', '--all', '--not', '--remotes', '--tags'];
      const commits = Number(await gitText(worktreePath, [`--git-dir=${repository}`, ...unpushed]));
      return { name: relative(modules, repository).split(sep).join('/'), commits };
    }),
  );
  return found.filter(({ commits }) => commits > 0);
}

/** Submodules are kept by their names, which may hold slashes, and have their own below them. */
async function repositoriesBelow(folder: string): Promise<string[]> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(onErrorCode('ENOENT', []));
  if (entries.some(({ name }) => name === 'HEAD'))
    return [folder, ...(await repositoriesBelow(join(folder, 'modules')))];
  const folders = entries.filter((entry) => entry.isDirectory()).map(({ name }) => join(folder, name));
  return (await Promise.all(folders.map(repositoriesBelow))).flat();
}
