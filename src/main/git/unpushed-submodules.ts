import { readdir } from 'node:fs/promises';
import { join, relative, sep } from 'node:path';
import { onErrorCode } from '../../lib/error-code.ts';
import { isFolder } from '../base/stored-files.ts';
import { gitFolderAround, gitFolderOf, sharedFolderOf, submodulesIn } from './git-folder.ts';
import { gitText } from './git-runner.ts';

const MAX_INDEX_BYTES = 512 * 1024 * 1024;

/** The folders of a checkout that git tracks as repositories: submodules, there or not, and what was added with a `.git` of its own. */
export async function listSubmodules(checkout: string): Promise<string[]> {
  return submodulesIn(await gitText(checkout, ['ls-files', '--stage', '-z'], { maxBytes: MAX_INDEX_BYTES }));
}

/**
 * The submodules of a linked worktree that hold commits which no remote has. Git keeps those with the worktree's registration, or
 * among its files.
 */
export async function readUnpushedSubmodules(worktreePath: string): Promise<{ name: string; commits: number }[]> {
  const gitFolder = await gitFolderOf(worktreePath);
  if (gitFolder === undefined) return [];
  const modules = join(gitFolder, 'modules');
  const repositories = new Map(
    (await repositoriesBelow(modules)).map((path) => [path, relative(modules, path).split(sep).join('/')]),
  );
  for (const name of await listSubmodules(worktreePath)) {
    const own = join(worktreePath, name, '.git');
    if (await isFolder(own)) repositories.set(own, name);
  }
  const found = await Promise.all(
    Array.from(repositories, async ([repository, name]) => {
      const unpushed = ['rev-list', '--count', '--all', '--not', '--remotes', '--tags'];
      return { name, commits: Number(await gitText(worktreePath, [`--git-dir=${repository}`, ...unpushed])) };
    }),
  );
  return found.filter(({ commits }) => commits > 0);
}

/**
 * The submodules that commits which are on no remote move, to one that their own remote lacks as far as the checkouts here know.
 * Each checkout keeps its own repositories of them.
 */
export async function readStrandedSubmodules(checkout: string, tip: string): Promise<string[]> {
  const names = await listSubmodules(checkout);
  const own = names.length > 0 ? await gitFolderAround(checkout) : undefined;
  if (own === undefined) return [];
  const unpushed = ['log', '--raw', '-z', '--no-renames', '--format=', tip, '--not', '--remotes', '--'];
  const changes = await gitText(checkout, unpushed, { maxBytes: MAX_INDEX_BYTES });
  const moved = new Set([...changes.matchAll(/:\d+ 160000 [^\0]+\0([^\0]+)/g)].map(([, path = '']) => path));
  if (moved.size === 0) return [];
  const shared = await sharedFolderOf(own);
  const kept = await Promise.all(['modules', 'worktrees'].map((folder) => repositoriesBelow(join(shared, folder))));
  const repositories = [...kept.flat(), ...names.map((name) => join(checkout, name, '.git'))];
  const stranded: string[] = [];
  for (const path of moved) {
    const commit = await gitText(checkout, ['rev-parse', '-q', '--verify', `${tip}:${path}`]).catch(() => '');
    const beyond = ['rev-list', '--max-count=1', commit.trim(), '--not', '--remotes', '--'];
    // Fails in those that lack the commit.
    const found = await Promise.all(
      repositories.map((repository) =>
        gitText(checkout, [`--git-dir=${repository}`, ...beyond]).catch(() => undefined),
      ),
    );
    if (found.some(Boolean) && !found.includes('')) stranded.push(path);
  }
  return stranded;
}

/** Submodules are kept by their names, which may hold slashes, and have their own below them. */
async function repositoriesBelow(folder: string): Promise<string[]> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(onErrorCode('ENOENT', []));
  if (entries.some(({ name }) => name === 'HEAD'))
    return [folder, ...(await repositoriesBelow(join(folder, 'modules')))];
  const folders = entries.filter((entry) => entry.isDirectory()).map(({ name }) => join(folder, name));
  return (await Promise.all(folders.map(repositoriesBelow))).flat();
}
