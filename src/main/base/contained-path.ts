import { lstat, readlink, realpath } from 'node:fs/promises';
import { basename, dirname, isAbsolute, join, relative, resolve, sep } from 'node:path';
import { errorCode } from '../../lib/error-code.ts';

/** Whether a path is the root or lies below it, by its text alone; an entry may begin with two dots. */
export function isInside(root: string, path: string): boolean {
  const way = relative(root, path);
  return way !== '..' && !way.startsWith(`..${sep}`) && !isAbsolute(way);
}

/** The path with every link resolved, as far as it exists. Fails on a broken link, whose target could lie anywhere. */
export async function canonicalPath(path: string): Promise<string> {
  const absolute = resolve(path);
  try {
    return await realpath(absolute);
  } catch (error) {
    const parent = dirname(absolute);
    const missing = errorCode(error) === 'ENOENT';
    const present = missing ? await lstat(absolute).catch(() => undefined) : undefined;
    // Somebody has made it since.
    if (present && !present.isSymbolicLink()) return canonicalPath(absolute);
    if (!missing || present || parent === absolute) throw error;
    return join(await canonicalPath(parent), basename(absolute));
  }
}

/** Where a folder really lay. With it, the disk may be gone that a link on the way leads to. */
export async function formerPlace(folder: string): Promise<string> {
  try {
    return await canonicalPath(folder);
  } catch {
    const above = dirname(folder);
    // A drive of Windows may be gone as a whole.
    if (above === folder) return folder;
    const target = await readlink(folder).catch(() => undefined);
    return resolve(await formerPlace(above), target ?? basename(folder));
  }
}
