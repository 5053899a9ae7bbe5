/*
 * Finds a Metal library file that MLX can load. Places are tried from the most explicit to the
 * least: an environment variable, the managed copy, the worker's folder, and last the mlx packages
 * of Python installations. A candidate counts only if isMetalLibrary accepts its contents, so a
 * wrong path or a broken file leads on to the next place instead of ending the search.
 */
import { open, readdir } from 'node:fs/promises';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';

/** MLX looks for it under this name, beside the program that loads it. */
export const METALLIB_FILE_NAME = 'mlx.metallib';
const METALLIB_MAGIC = 'MTLB';
const MINIMUM_METALLIB_BYTES = 1024;
const PYTHON_VERSIONS = ['3.14', '3.13', '3.12', '3.11', '3.10', '3.9'];
/** Beyond these it would take long to look. */
const VENV_SCAN_CEILING = 64;
/**
 * Counts the mlx folder itself: mlx/a/b/c is still read, mlx/a/b/c/d is not.
 */
const PYTHON_SEARCH_DEPTH = 4;

export type MetalLibrarySource = 'environment' | 'managed' | 'development' | 'python';

export interface MetalLibrary {
  path: string;
  source: MetalLibrarySource;
}

interface Places {
  /** The app's own copy, and where it came from. */
  managed: { path: string; source: MetalLibrarySource };
  /** A development build has the library beside it. */
  worker: string;
  env: Readonly<Record<string, string | undefined>>;
  home?: string;
}

/** The best library of the machine. */
export async function resolveCandidate({ managed, worker, env, home }: Places): Promise<MetalLibrary | undefined> {
  // A blank first variable gives way to the second. A filled one hides the second even if its file
  // turns out to be unusable; the search then goes on with the managed copy.
  const override = env['RERORUV_MLX_METALLIB_PATH']?.trim() || env['MLX_METALLIB_PATH']?.trim();
  if (override && (await isMetalLibrary(override))) return { path: override, source: 'environment' };
  if (await isMetalLibrary(managed.path)) return managed;
  const development = join(dirname(worker), METALLIB_FILE_NAME);
  // If both paths are the same, the file has just been refused as the managed copy and need not be
  // opened again.
  if (development !== managed.path && (await isMetalLibrary(development)))
    return { path: development, source: 'development' };
  for (const folder of await pythonSitePackageDirectories(home)) {
    const path = await findMetallibUnder(join(folder, 'mlx'), PYTHON_SEARCH_DEPTH);
    if (path !== undefined) return { path, source: 'python' };
  }
  return undefined;
}

export async function isMetalLibrary(path: string): Promise<boolean> {
  try {
    // The handle is closed on leaving the block, on the early return as well as on an error.
    await using file = await open(path);
    const found = await file.stat();
    if (!found.isFile() || found.size < MINIMUM_METALLIB_BYTES) return false;
    const { buffer } = await file.read(Buffer.alloc(METALLIB_MAGIC.length), 0, METALLIB_MAGIC.length, 0);
    // Latin-1 maps each byte to one character, so the comparison is byte for byte. A missing or
    // unreadable file ends in the catch and counts as no library.
    return buffer.toString('latin1') === METALLIB_MAGIC;
  } catch {
    return false;
  }
}

/** Its own files come before its folders; a depth of 1 is the folder alone. */
export async function findMetallibUnder(folder: string, depth: number): Promise<string | undefined> {
  if (depth <= 0) return undefined;
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  for (const { name } of entries) {
    const path = join(folder, name);
    if (name.endsWith('.metallib') && (await isMetalLibrary(path))) return path;
  }
  // Symbolic links do not count as directories here, so the search cannot run in circles. One
  // subfolder is searched to its full depth before the next begins.
  for (const entry of entries.filter((each) => each.isDirectory())) {
    const path = await findMetallibUnder(join(folder, entry.name), depth - 1);
    if (path !== undefined) return path;
  }
  return undefined;
}

/** Where Python keeps packages in the usual installations. */
export async function pythonSitePackageDirectories(home = homedir()): Promise<string[]> {
  // Newest version first, and that order decides which package wins when several hold a library.
  const sitePackages = (lib: string): string[] =>
    PYTHON_VERSIONS.map((version) => join(lib, `python${version}`, 'site-packages'));
  const libraries = [
    ...['.local/lib', 'miniconda3/lib', 'anaconda3/lib', 'miniforge3/lib'].map((lib) => join(home, lib)),
    '/opt/homebrew/lib',
    '/usr/local/lib',
  ];
  const roots = ['.pyenv/versions', '.local/pipx/venvs', 'miniconda3/envs', 'anaconda3/envs', 'miniforge3/envs'];
  const environments = await Promise.all(
    roots.map(async (root) => {
      const entries = await readdir(join(home, root), { withFileTypes: true }).catch(() => []);
      // The ceiling is applied before the filter, so plain files among the first 64 entries use up
      // places too.
      return entries
        .slice(0, VENV_SCAN_CEILING)
        .filter((entry) => entry.isDirectory())
        .map(({ name }) => join(home, root, name, 'lib'));
    }),
  );
  // The set drops repeated paths and keeps the first position of each. Whether a folder exists is
  // not checked: findMetallibUnder treats one it cannot read as empty.
  return [
    ...new Set([
      ...libraries.flatMap(sitePackages),
      ...PYTHON_VERSIONS.map((version) => join(home, 'Library/Python', version, 'lib/python/site-packages')),
      ...environments.flat().flatMap(sitePackages),
    ]),
  ];
}
