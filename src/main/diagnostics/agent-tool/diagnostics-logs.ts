/*
 * Reads the newest entries of one of the app's logs for a caller that names the file. The name is
 * first resolved to a permitted path, then the tail of that file is split into lines, and each
 * line is parsed as JSON or plain text depending on the file's ending. Entries are filtered by
 * level before the last ones are taken, so the limit counts matches and not lines.
 */
import { parseJson } from '../../../lib/formats/parse-json.ts';
import { redact } from '../../../lib/secrets/redaction.ts';
import { cutText } from '../../../lib/text-bounds.ts';
import { isRecord } from '../../../lib/validation.ts';
import { textOf } from '../../../lib/wire-readers.ts';
import {
  dailyLogRelativePath,
  DEBUG_LOG_FILE,
  ERROR_LOG_FILE,
  flatLogRelativePath,
  logRelativePathInDay,
  LOGS_DIRECTORY,
  MAIN_LOG_FILE,
  parseLogFilePath,
} from '../../base/log-paths.ts';
import { KEPT_LOG_DAYS, listLogDayFolders, logPathKind, readLogFileTail } from '../log-reader.ts';

const READABLE_LOG_FILES = [MAIN_LOG_FILE, ERROR_LOG_FILE, DEBUG_LOG_FILE];
const MAX_LOG_ENTRIES = 500;
const MAX_LOG_ENTRY_LENGTH = 2_000;
const MAX_LOG_READ_BYTES = 1024 * 1024;

interface LogEntry {
  file: string;
  message: string;
  timestamp?: string;
  level?: string;
}

/** The newest entries of one of the app's logs below the configuration root. */
export async function readLog(
  root: string,
  requested: string,
  { level, limit = 100 }: { level?: string; limit?: number },
): Promise<{ file: string; entries: LogEntry[]; truncated: boolean; note?: string }> {
  const file = await resolveReadableLogPath(root, requested);
  // A file that cannot be read this way gives an empty list, not an error.
  const { content, bytes } = (await readLogFileTail(file, MAX_LOG_READ_BYTES, root)) ?? { content: '', bytes: 0 };
  // Brings the limit to a whole number from 1 to 500: 0 becomes 1, 2.9 becomes 2 and 9000 becomes
  // 500.
  const count = Math.min(Math.max(Math.trunc(limit), 1), MAX_LOG_ENTRIES);
  const found = content
    .split('\n')
    .filter((line) => line.trim() !== '')
    .flatMap((line) => (file.endsWith('.jsonl') ? jsonEntry(line) : plainEntry(line)))
    .filter((entry) => !level || entry.level === level.toLowerCase());
  // Redaction comes before the cut, because a secret cut in half might no longer be recognised.
  // Taking from the end keeps the newest entries, still in file order.
  const entries = found
    .slice(-count)
    .map((entry) => ({ file, ...entry, message: cutText(redact(entry.message), MAX_LOG_ENTRY_LENGTH, '...') }));
  const note = found.length > count ? `Only the latest ${count} of ${found.length} entries are listed.` : undefined;
  // `truncated` is about bytes of the file beyond the read limit, `note` about entries beyond the
  // count; either can occur without the other.
  return { file, entries, truncated: bytes > MAX_LOG_READ_BYTES, ...(note && { note }) };
}

async function resolveReadableLogPath(root: string, requested: string): Promise<string> {
  // A path that starts with a slash or backslash is refused before it is parsed, and gets the same
  // error as an unknown file name.
  const parsed = /^[/\\]/.test(requested) ? undefined : parseLogFilePath(requested);
  if (!parsed || !READABLE_LOG_FILES.includes(parsed.fileName)) {
    const allowed = READABLE_LOG_FILES.map((name) => logRelativePathInDay('<YYYY-MM-DD>', name));
    throw new Error(`Log file not readable: ${requested}. Allowed: ${allowed.join(', ')}`);
  }
  const { day, fileName } = parsed;
  if (!day) {
    const [today, flat] = [dailyLogRelativePath(fileName), flatLogRelativePath(fileName)];
    // Without a day, today's file is preferred and the flat one is used only when today's is
    // missing. If neither exists, today's path is returned.
    return (await logPathKind(today, root)) !== 'file' && (await logPathKind(flat, root)) === 'file' ? flat : today;
  }
  // Only the day's folder is checked here, not the file in it. For a missing folder the error
  // lists the days that can be asked for.
  if ((await logPathKind(`${LOGS_DIRECTORY}/${day}`, root)) === 'directory') return logRelativePathInDay(day, fileName);
  const days = await listLogDayFolders(KEPT_LOG_DAYS, root);
  throw new Error(
    days.length === 0
      ? `No logs for ${day}: no day folders exist under logs/ yet.`
      : `No logs for ${day}. Days on disk: ${days.join(', ')}`,
  );
}

/**
 * Returns a list so that `flatMap` drops a line that is no record or has no text message, such as
 * one cut off at the start of the tail.
 */
function jsonEntry(line: string): Omit<LogEntry, 'file'>[] {
  const record = parseJson(line);
  if (!isRecord(record) || typeof record['message'] !== 'string') return [];
  return [{ message: record['message'], timestamp: textOf(record, 'timestamp'), level: textOf(record, 'level') }];
}

/**
 * The level is the first word of letters alone in square brackets: "[12:30] [WARN] slow" gives
 * "warn", since "12:30" does not match. A line without one has no level and drops out when a level
 * is asked for.
 */
function plainEntry(line: string): Omit<LogEntry, 'file'>[] {
  return [{ message: line, level: /\[([a-z]+)\]/i.exec(line)?.[1]?.toLowerCase() }];
}
