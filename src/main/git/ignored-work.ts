import { lstat, readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { pathIsAccessible } from '../base/stored-files.ts';
import { BuildOutput } from './build-output.ts';
import { gitText } from './git-runner.ts';
import { folderFiles } from './project-listing.ts';
import { listSubmodules } from './unpushed-submodules.ts';

/** What programs build or fetch. */
export const BUILT_FOLDERS: ReadonlySet<string> = new Set([
  '.git',
  '.cache',
  '.gradle',
  '.next',
  '.nuxt',
  '.parcel-cache',
  '.svelte-kit',
  '.svelte-check',
  '.turbo',
  '.venv',
  '.vite',
  '__pycache__',
  'bower_components',
  'build',
  'coverage',
  'DerivedData',
  'dist',
  'node_modules',
  'out',
  'Pods',
  'target',
  'venv',
  'vendor',
]);

export const SCRATCH = '.tdl/tmp';
/** Larger files of one size are taken for different. */
const MAX_COMPARED_BYTES = 16 * 1024 * 1024;

/** Keeps git from taking a repository around a broken checkout for its own. */
export const CHECKOUT_OF_ITS_OWN = ['--git-dir=.git', '--work-tree=.'] as const;

/**
 * What git ignores in a checkout, nothing can make again, and its project does not have as well: an `.env`, a database. One
 * folder needs no mention. Fails when git does. Without a path the project itself is looked at.
 */
export async function readIgnoredWork(
  checkout: string,
  projectPath: string | undefined,
  leftOut: string,
): Promise<string[]> {
  const output = new BuildOutput(checkout, folderFiles);
  const holdsWork = async (path: string): Promise<boolean> => {
    const segments = path.split('/').filter(Boolean);
    if (output.isMade(path) || segments.at(-1) === '.gitignore' || segments.join('/') === leftOut) return false;
    const file = await lstat(join(checkout, path)).catch(() => undefined);
    // What a link names stays.
    if (!file?.isDirectory())
      return (
        file?.isFile() === true &&
        (projectPath === undefined || !(await isSameFile(join(checkout, path), join(projectPath, path))))
      );
    for (const name of await readdir(join(checkout, path)))
      if (await holdsWork(`${segments.join('/')}/${name}`)) return true;
    return false;
  };
  // A project may be a folder of a larger checkout, for which git gives all names.
  const ask = (...args: string[]) =>
    gitText(checkout, projectPath === undefined ? args : [...CHECKOUT_OF_ITS_OWN, ...args]);
  const above = (await ask('rev-parse', '--show-prefix')).trimEnd();
  const entries = await ask('status', '--porcelain', '-z', '--ignored', '--untracked-files=normal', '--', '.');
  const found: string[] = [];
  for (const entry of entries.split('\0')) {
    const path = entry.slice(3 + above.length);
    if (entry.startsWith('!! ') && (await holdsWork(path))) found.push(path || './');
  }
  // Git says nothing of what those ignore.
  for (const inner of await listSubmodules(checkout)) {
    const [place, there] = [checkout, projectPath].map((folder) => folder && join(folder, inner));
    if (place && (await pathIsAccessible(join(place, '.git'))))
      found.push(...(await readIgnoredWork(place, there, leftOut)).map((path) => `${inner}/${path}`));
  }
  return found;
}

export async function isSameFile(one: string, other: string): Promise<boolean> {
  const [first, second] = await Promise.all([one, other].map((path) => lstat(path).catch(() => undefined)));
  if (!first || !second?.isFile() || first.size !== second.size || first.size > MAX_COMPARED_BYTES) return false;
  const [text, copy] = await Promise.all([readFile(one), readFile(other)]);
  return text.equals(copy);
}
