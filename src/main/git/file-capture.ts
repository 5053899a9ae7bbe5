import { hash } from 'node:crypto';
import { closeSync, constants, fstatSync, openSync, readFileSync, readSync } from 'node:fs';
import { errorCode } from '../../lib/error-code.ts';
import { isRefusal } from './file-status.ts';

const BINARY_PROBE_BYTES = 8192;

export interface CapturedFile {
  hash: string;
  size: number;
  binary: boolean;
  /** False when its content could not be kept. */
  stored: boolean;
}

/** `absent`: gone by now, or a link; `skipped`: too large or somebody else's. */
export type Capture = CapturedFile | 'absent' | 'skipped';

export type KeepContent = (hash: string, content: Uint8Array) => void;

export function captureFiles(root: string, paths: readonly string[], maxBytes: number, keep: KeepContent): Capture[] {
  return paths.map((path) => captureFile(`${root}/${path}`, maxBytes, keep));
}

function captureFile(path: string, maxBytes: number, keep: KeepContent): Capture {
  const content = readRegularFile(path, maxBytes);
  if (typeof content === 'string') return content;
  const file = describeContent(content);
  try {
    keep(file.hash, content);
    return { ...file, stored: true };
  } catch {
    return { ...file, stored: false };
  }
}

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

/** Never follows a link, and never waits for a pipe that took the file's place. */
export function readRegularFile(path: string, maxBytes: number): Buffer | 'absent' | 'skipped' {
  let file: number | undefined;
  try {
    file = openSync(path, constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK);
    const status = fstatSync(file);
    if (!status.isFile()) return 'absent';
    if (status.size > maxBytes) return 'skipped';
    // Most often one step is enough.
    const content = Buffer.allocUnsafe(status.size);
    return status.size > 0 && readSync(file, content, 0, status.size, 0) === status.size ? content : readFileSync(file);
  } catch (error) {
    const code = errorCode(error);
    if (code === 'ENOENT' || code === 'ENOTDIR' || code === 'ELOOP' || code === 'ENXIO') return 'absent';
    if (isRefusal(error)) return 'skipped';
    throw error;
  } finally {
    if (file !== undefined) closeSync(file);
  }
}
