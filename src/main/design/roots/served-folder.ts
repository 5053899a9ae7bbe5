import { isAbsolute, relative, resolve } from 'node:path';
import { toPosixPath } from '../../../lib/path-text.ts';
import { isInside } from '../../base/contained-path.ts';

/** What the browser shows of a folder that is opened without naming a page. */
export const SERVED_FOLDER_ENTRY_FILE = 'index.html';

export interface ServedFolder {
  absolute: string;
  /** Relative to the project, as records and messages write it. */
  display: string;
}

/** The folder that a caller names; none stands for the default one. Links are not looked at. */
export function resolveServedFolder(projectPath: string, directory: unknown, defaultRoot: string): ServedFolder {
  const named = typeof directory === 'string' ? toPosixPath(directory.trim()) : '';
  if (isAbsolute(named) || /^[a-z]:/i.test(named)) throw new Error('The folder must be named relative to the project');
  const absolute = resolve(projectPath, named || defaultRoot);
  if (named.includes('\0') || !isInside(projectPath, absolute)) throw new Error('The folder is outside the project');
  return { absolute, display: toPosixPath(relative(projectPath, absolute)) };
}

export interface ServedEntry {
  segments: string[];
  requested: string;
}

/** A page of the folder; null, which shows the folder's list, when none is named. */
export function resolveServedEntry(
  folder: string,
  entry: unknown,
  virtualEntries: readonly string[] = [],
): ServedEntry | null {
  const requested = typeof entry === 'string' ? toPosixPath(entry.trim()) : '';
  if (requested === '') return null;
  const plain = requested.replace(/^\.?\/+/, '');
  const segments = plain.split('/').filter((segment) => segment !== '' && segment !== '.');
  if (virtualEntries.includes(plain)) return { segments, requested: plain };
  if (
    segments.length === 0 ||
    segments.includes('..') ||
    plain.includes('\0') ||
    !isInside(folder, resolve(folder, plain))
  )
    throw new Error(`"${requested}" is not a page of this folder`);
  return { segments, requested: segments.join('/') };
}

/** The address ends in `/`. */
export function servedFileUrl(baseUrl: string, entry: ServedEntry | null): string {
  return entry ? baseUrl + entry.segments.map(encodeURIComponent).join('/') : baseUrl;
}
