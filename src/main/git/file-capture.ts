import { hash } from 'node:crypto';
import { closeSync, constants, fstatSync, openSync, readFileSync, readlinkSync, readSync } from 'node:fs';
import { errorCode } from '../../lib/error-code.ts';
import type { CheckpointFile, NotKeptReason } from '../../lib/types/checkpoint.ts';
import { isRefusal, readStatuses, rightsAt, STATUS_FIELDS } from './file-status.ts';

const BINARY_PROBE_BYTES = 8192;

export interface CapturedFile {
  hash: string;
  size: number;
  binary: boolean;
  link?: true;
  /** False when its content could not be kept. */
  stored: boolean;
}

/** `absent`: gone by now, or something that has no content; `skipped`: too large or somebody else's. */
export type Capture = CapturedFile | 'absent' | 'skipped';

export type KeepContent = (hash: string, content: Uint8Array) => void;

export function captureFiles(root: string, paths: readonly string[], maxBytes: number, keep: KeepContent): Capture[] {
  return paths.map((path) => captureFile(`${root}/${path}`, maxBytes, keep));
}

function captureFile(path: string, maxBytes: number, keep: KeepContent): Capture {
  const read = readEntry(path, maxBytes);
  if (typeof read === 'string') return read;
  const { content, ...kind } = read;
  const file = { ...describeContent(content), ...kind };
  try {
    keep(file.hash, content);
    return { ...file, stored: true };
  } catch {
    return { ...file, stored: false };
  }
}

/** What is known of something that nobody reads: a sign that changes when it does, and of a folder hardly more than that it is there. */
export function signOf(
  path: string,
  statuses: Float64Array,
  index: number,
  unkept: NotKeptReason | undefined,
): CheckpointFile {
  const isFolder = path.endsWith('/');
  const [inode, size, changedAt] = statuses.subarray(index * STATUS_FIELDS + 2);
  const isFollowed = !isFolder || unkept === 'ignored' || unkept === 'limit';
  return {
    path,
    hash: hash('sha256', isFollowed ? `${inode}:${isFolder ? '' : size}:${changedAt}` : 'folder'),
    size: isFolder ? 0 : (size ?? 0),
    binary: true,
    mode: rightsAt(statuses, index),
    ...(unkept && { unkept }),
  };
}

/** Whether a file that lies under its own sign is as it was then. */
export const isAsNamed = (folder: string, sign: string): boolean =>
  signOf(sign, readStatuses(folder, [sign]), 0, 'large').hash === sign;

export function describeContent(content: Uint8Array): Omit<CapturedFile, 'stored'> {
  return { hash: hash('sha256', content), size: content.length, binary: isBinary(content) };
}

/** After a power failure a file of the app may lack what was written into it. */
export function isWhole(name: string, content: Uint8Array): boolean {
  return hash('sha256', content) === name;
}

export function isBinary(content: Uint8Array): boolean {
  return content.subarray(0, BINARY_PROBE_BYTES).includes(0);
}

/** What stands at a path. Of a link, that is where it leads. Never waits for a pipe that took the file's place. */
export function readEntry(path: string, maxBytes: number): { content: Buffer; link?: true } | 'absent' | 'skipped' {
  let file: number | undefined;
  try {
    file = openSync(path, constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK);
    const status = fstatSync(file);
    if (!status.isFile()) return 'absent';
    if (status.size > maxBytes) return 'skipped';
    // Most often one step is enough.
    const content = Buffer.allocUnsafe(status.size);
    const isWhole = status.size > 0 && readSync(file, content, 0, status.size, 0) === status.size;
    return { content: isWhole ? content : readFileSync(file) };
  } catch (error) {
    const code = errorCode(error);
    if (code === 'ELOOP') return readLink(path);
    if (code === 'ENOENT' || code === 'ENOTDIR' || code === 'ENXIO') return 'absent';
    if (isRefusal(error)) return 'skipped';
    throw error;
  } finally {
    if (file !== undefined) closeSync(file);
  }
}

/** Its first bytes, as far as there are any. */
export function startOf(path: string): Buffer {
  let file: number | undefined;
  try {
    file = openSync(path, constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK);
    const start = Buffer.alloc(8);
    return start.subarray(0, readSync(file, start, 0, start.length, 0));
  } catch {
    return Buffer.alloc(0);
  } finally {
    if (file !== undefined) closeSync(file);
  }
}

function readLink(path: string): { content: Buffer; link: true } | 'absent' {
  try {
    return { content: readlinkSync(path, { encoding: 'buffer' }), link: true };
  } catch {
    return 'absent';
  }
}
