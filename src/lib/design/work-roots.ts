import type { WorkRoots } from '../types/design.ts';
import { isAbsolutePath, toPosixPath } from '../path-text.ts';

export const DEFAULT_WORK_ROOTS: Readonly<WorkRoots> = { design: '.tdl/designs', video: '.tdl/videos' };

const MAX_PATH_LENGTH = 1_024;

/** A folder's path relative to its project in the one form that records compare; nothing for any other path. */
export function normalizeWorkRoot(path: string): string | undefined {
  const plain = toPosixPath(path.trim());
  const segments = plain.split('/').filter((segment) => segment !== '' && segment !== '.');
  const isUsable =
    !isAbsolutePath(plain) &&
    !/^[a-z]:/i.test(plain) &&
    !plain.includes('\0') &&
    plain.length <= MAX_PATH_LENGTH &&
    segments.length > 0 &&
    !segments.some((segment) => segment === '..' || segment.toLowerCase() === '.git');
  return isUsable ? segments.join('/') : undefined;
}

/** The folder that holds it, empty at the project's top. */
export function parentFolder(directory: string): string {
  return directory.slice(0, Math.max(0, directory.lastIndexOf('/')));
}

export function folderName(directory: string): string {
  return directory.slice(directory.lastIndexOf('/') + 1);
}

/** Whether it is the folder or lies below it. */
export function isOrLiesBelow(folder: string, path: string): boolean {
  return path === folder || path.startsWith(`${folder}/`);
}
