import { lstat, readdir } from 'node:fs/promises';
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
  let found = root;
  for (const [index, segment] of segments.entries()) {
    found = join(found, await nameIn(found, segment));
    const info = await existing(found);
    const isLast = index === segments.length - 1;
    if (!info || !(info.isDirectory() || (isLast && info.isFile()))) return null;
  }
  return relative(root, found).split(sep).join('/');
}

/** Macs keep a letter and its accent apart in a file's name, and agents write them as one. */
async function nameIn(folder: string, name: string): Promise<string> {
  if (!/[^\0-\x7F]/.test(name)) return name;
  const names = await readdir(folder).catch((): string[] => []);
  const composed = name.normalize('NFC');
  return names.includes(name) ? name : (names.find((each) => each.normalize('NFC') === composed) ?? name);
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
