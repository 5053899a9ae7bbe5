import { createHash } from 'node:crypto';
import { realpath } from 'node:fs/promises';
import { isAbsolute } from 'node:path';
import { errorCode } from '../../../lib/error-code.ts';
import { isInside } from '../../base/contained-path.ts';

export const MAX_TEXT_FILE_BYTES = 2 * 1024 * 1024;
/** The most entries one listing shows. */
export const MAX_DIRECTORY_ENTRIES = 10_000;
export const MAX_RELATIVE_PATH_LENGTH = 4096;
const MAX_ENTRY_NAME_LENGTH = 255;

/** Names a project's folder, or the checkout of one of its scopes. */
export function scopedKey(projectId: string, scopeBucketId?: string): string {
  return scopeBucketId ? `${projectId}::${scopeBucketId}` : projectId;
}

export function threadKey(projectId: string, threadId: string): string {
  return `${projectId}::thread:${threadId}`;
}

/** Whether a link leads to a place inside the root; false for one that leads nowhere. */
export async function isSymlinkedDirectoryInsideRoot(root: string, linkPath: string): Promise<boolean> {
  try {
    const [realRoot, target] = await Promise.all([realpath(root), realpath(linkPath)]);
    return isInside(realRoot, target);
  } catch {
    return false;
  }
}

export function revisionOf(bytes: Uint8Array): string {
  return createHash('sha256').update(bytes).digest('hex');
}

/** A byte-order mark stays in the text, so that saving writes it back. */
export function decodeText(bytes: Uint8Array): string {
  if (bytes.includes(0)) throw new Error('Binary files cannot be edited in the sidebar');
  try {
    return new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes);
  } catch {
    throw new Error('Only valid UTF-8 text files can be edited in the sidebar');
  }
}

export function isMissingPathError(error: unknown): boolean {
  return errorCode(error) === 'ENOENT';
}

/** Missing, running through a file, or longer than any name can be. */
export function isUnresolvablePathError(error: unknown): boolean {
  return isMissingPathError(error) || errorCode(error) === 'ENOTDIR' || errorCode(error) === 'ENAMETOOLONG';
}

/** The segments of a path as pages name entries: relative, with forward slashes, in its shortest form. */
export function validateRelativePath(path: string, allowEmpty = false): string[] {
  if (path.length > MAX_RELATIVE_PATH_LENGTH) throw new Error('Project file path is too long');
  if (/[\0\\]/.test(path)) throw new Error('Project file path contains unsupported characters');
  if (isAbsolute(path) || /^[A-Za-z]:/.test(path)) throw new Error('Project file path must be relative');
  if (path === '' && !allowEmpty) throw new Error('Project file path is required');
  const segments = path.split('/').filter(Boolean);
  if (segments.some((segment) => segment === '.' || segment === '..'))
    throw new Error('Project file path is not available in the sidebar');
  if (segments.join('/') !== path) throw new Error('Project file path must use normalized relative segments');
  return segments;
}

export function validateEntryName(name: string): void {
  if (name === '' || name.length > MAX_ENTRY_NAME_LENGTH || name === '.' || name === '..' || /[/\\\0]/.test(name)) {
    throw new Error('File name must be one valid path segment');
  }
}
