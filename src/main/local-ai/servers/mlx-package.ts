import { readdir, realpath } from 'node:fs/promises';
import { join } from 'node:path';

/** What the Python package behind the MLX server tells of itself; empty without the server. */
export interface MlxPackage {
  version: string;
  /** The model types that it can load, in lower case. */
  architectures: string[];
}

/** Reads the package that is installed beside the program `mlx_lm.server`. */
export async function readMlxPackage(program: string): Promise<MlxPackage> {
  if (program === '') return { version: '', architectures: [] };
  // Installers put a link on the search path.
  const programs = new Set([program, await realpath(program).catch(() => program)]);
  for (const path of programs) {
    for (const library of [join(path, '../../lib'), join(path, '../../../lib')]) {
      const found = await readLibrary(library);
      if (found) return found;
    }
  }
  return { version: '', architectures: [] };
}

async function readLibrary(library: string): Promise<MlxPackage | undefined> {
  for (const python of await namesIn(library)) {
    const packages = join(library, python, 'site-packages');
    const modules = (await namesIn(join(packages, 'mlx_lm/models'))).filter((name) => /^[^_].*\.py$/.test(name));
    if (modules.length === 0) continue;
    const versions = (await namesIn(packages)).map((name) => /^mlx_lm-(.+)\.dist-info$/.exec(name)?.[1]);
    return {
      version: versions.find((version) => version !== undefined) ?? '',
      architectures: modules.map((name) => name.slice(0, -'.py'.length).toLowerCase()),
    };
  }
  return undefined;
}

function namesIn(folder: string): Promise<string[]> {
  return readdir(folder).catch(() => []);
}
