import { lstat, open, readdir } from 'node:fs/promises';
import { errorCode, isMissing, whenMissing } from '../../lib/error-code.ts';
import { getConfigRoot, resolveWithinRoot } from '../base/config-root.ts';
import { readRange } from '../base/raw-files.ts';
import { isLogDayName, LOGS_DIRECTORY } from '../base/log-paths.ts';

/** Readers call a longer file truncated. */
const MAX_LOG_READ_BYTES = 1024 * 1024;
const NEWLINE = 10;

/** The absolute path of one relative to the configuration root. */
function resolveLogPath(relativePath: string, root = getConfigRoot()): string {
  return resolveWithinRoot(root, relativePath);
}

export async function logPathKind(
  relativePath: string,
  root = getConfigRoot(),
): Promise<'file' | 'directory' | undefined> {
  try {
    const entry = await lstat(resolveLogPath(relativePath, root));
    if (entry.isFile()) return 'file';
    return entry.isDirectory() ? 'directory' : undefined;
  } catch (error) {
    if (isMissing(error)) return undefined;
    throw error;
  }
}

/** The names of the day folders, newest first. */
export async function listLogDayFolders(limit = 30, root = getConfigRoot()): Promise<string[]> {
  try {
    const entries = await readdir(resolveLogPath(LOGS_DIRECTORY, root), { withFileTypes: true });
    const days = entries.filter((entry) => entry.isDirectory() && isLogDayName(entry.name)).map((entry) => entry.name);
    return days.toSorted().toReversed().slice(0, Math.max(0, limit));
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return [];
    throw error;
  }
}

interface LogTail {
  /** Begins with a whole line. */
  content: string;
  /** The size of the whole file. */
  bytes: number;
}

/** The newest part of a log file; undefined when it does not exist. */
export async function readLogFileTail(
  relativePath: string,
  maxBytes = MAX_LOG_READ_BYTES,
  root = getConfigRoot(),
): Promise<LogTail | undefined> {
  const file = await open(resolveLogPath(relativePath, root), 'r').catch(whenMissing(undefined));
  if (file === undefined) return undefined;
  try {
    const { size } = await file.stat();
    const start = Math.max(0, size - Math.max(0, maxBytes));
    const bytes = await readRange(file, start, size - start);
    const firstNewline = bytes.indexOf(NEWLINE);
    const whole = start === 0 ? bytes : firstNewline === -1 ? bytes.subarray(0, 0) : bytes.subarray(firstNewline + 1);
    return { content: whole.toString('utf8'), bytes: size };
  } finally {
    await file.close();
  }
}
