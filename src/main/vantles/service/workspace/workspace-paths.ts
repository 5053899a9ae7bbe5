import { lstat, readlink, realpath } from 'node:fs/promises';
import { homedir } from 'node:os';
import { dirname, isAbsolute, join, normalize, relative, sep } from 'node:path';
import type { WorkspaceFileInfo } from '../../../../lib/vantles/service-protocol.ts';
import { canonicalPath, isInside } from '../../../base/contained-path.ts';

const MAX_PATH_LENGTH = 4_096;

/** The folder that a request works in: any of the machine's, as the app chose it. */
export function workspaceRoot(value: unknown): string {
  if (typeof value !== 'string' || value.length > MAX_PATH_LENGTH || /[\0\r\n]/.test(value))
    throw new Error('Invalid workspace path.');
  const path = value.startsWith('~/') ? join(homedir(), value.slice(2)) : value;
  if (!isAbsolute(path)) throw new Error('Choose an absolute workspace directory, or ~/directory.');
  return normalize(path);
}

/**
 * A path below the root, which neither its text nor a link may lead out of. `entry` is followed when it is a link;
 * `parent` is for what works on the entry itself, or creates it.
 */
export async function workspacePath(root: string, value: unknown, probe: 'entry' | 'parent'): Promise<string> {
  if (typeof value !== 'string' || value.length > MAX_PATH_LENGTH || value.includes('\0') || isAbsolute(value))
    throw new Error('Choose a relative workspace path.');
  const path = join(root, value);
  if (!isInside(root, path)) throw new Error('Path leaves the workspace.');
  const canonicalRoot = await realpath(root);
  const isRoot = relative(root, path) === '';
  const canonical = await canonicalPath(probe === 'entry' || isRoot ? path : dirname(path));
  if (!isInside(canonicalRoot, canonical)) throw new Error('A symbolic link leaves the workspace.');
  return path;
}

/** Describes the entry itself, never what it links to. */
export async function fileInfo(root: string, path: string): Promise<WorkspaceFileInfo> {
  const entry = await lstat(path);
  const kind = entry.isSymbolicLink() ? 'symlink' : entry.isDirectory() ? 'directory' : 'file';
  return {
    path: relative(root, path).split(sep).join('/'),
    kind,
    size: entry.size,
    modifiedAt: entry.mtimeMs,
    mode: entry.mode & 0o777,
    ...(kind === 'symlink' && { target: await readlink(path) }),
  };
}
