import { glob, lstat, open, readdir, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { errorCode, isMissing, whenMissing } from '../../lib/error-code.ts';
import { getConfigRoot, resolveWithinRoot } from '../base/config-root.ts';
import { readRange } from '../base/raw-files.ts';
import { isLogDayName, LOGS_DIRECTORY } from '../base/log-paths.ts';

/** The newest days that the app reads, and keeps. */
export const KEPT_LOG_DAYS = 30;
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
export async function listLogDayFolders(limit = KEPT_LOG_DAYS, root = getConfigRoot()): Promise<string[]> {
  try {
    const entries = await readdir(resolveLogPath(LOGS_DIRECTORY, root), { withFileTypes: true });
    const days = entries.filter((entry) => entry.isDirectory() && isLogDayName(entry.name)).map((entry) => entry.name);
    return days.toSorted().toReversed().slice(0, Math.max(0, limit));
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return [];
    throw error;
  }
}

/** What was logged before the kept days. It names commands and files of conversations that may be deleted since. */
export async function removeOldLogs(root = getConfigRoot()): Promise<void> {
  const folder = resolveLogPath(LOGS_DIRECTORY, root);
  const days = await listLogDayFolders(Infinity, root);
  const oldest = days[KEPT_LOG_DAYS - 1];
  if (oldest === undefined) return;
  for (const day of days.slice(KEPT_LOG_DAYS)) await rm(join(folder, day), { recursive: true, force: true });
  // Earlier versions kept no days, and what agents' programs print has a file for each.
  for await (const name of glob(['*.*', 'agent-processes/*'], { cwd: folder })) {
    const { mtimeMs } = await stat(join(folder, name));
    if (mtimeMs < new Date(`${oldest}T00:00`).getTime()) await rm(join(folder, name), { force: true });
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
