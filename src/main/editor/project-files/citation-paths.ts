import { lstat } from 'node:fs/promises';
import { isAbsolute, join, relative, resolve, sep } from 'node:path';
import { fileURLToPath } from 'node:url';
import { isInside } from '../../base/contained-path.ts';
import { isUnresolvablePathError, MAX_RELATIVE_PATH_LENGTH } from './project-files-paths.ts';

/** The entry of the project that a piece of an agent's text names, or null. Links are never one. */
export async function resolveCitationPath(root: string, candidate: string): Promise<string | null> {
  if (candidate === '' || candidate.length > MAX_RELATIVE_PATH_LENGTH || /[\0\\]/.test(candidate)) return null;
  const named = candidate.startsWith('file://') ? pathOfUrl(candidate) : candidate.replace(/^(?:\.\/)+/, '');
  if (named === null) return null;
  const path = resolve(root, named);
  const way = relative(root, path);
  if (way === '' || !isInside(root, path)) return null;
  const segments = way.split(sep);
  let prefix = root;
  for (const [index, segment] of segments.entries()) {
    prefix = join(prefix, segment);
    const info = await existing(prefix);
    const isLast = index === segments.length - 1;
    if (!info || !(info.isDirectory() || (isLast && info.isFile()))) return null;
  }
  return segments.join('/');
}

/** For absolute paths outside the project; no content is read. */
export async function externalCitationPathExists(candidate: string): Promise<boolean> {
  if (candidate.includes('\0') || !isAbsolute(candidate)) return false;
  const info = await existing(candidate);
  return info !== undefined && (info.isFile() || info.isDirectory());
}

async function existing(path: string) {
  return lstat(path).catch((error: unknown) => {
    if (isUnresolvablePathError(error)) return undefined;
    throw error;
  });
}

function pathOfUrl(url: string): string | null {
  try {
    return fileURLToPath(url);
  } catch {
    return null;
  }
}
