/** Relative to the configuration root. */
export const LOGS_DIRECTORY = 'logs';
export const MAIN_LOG_FILE = 'main.jsonl';
export const DEBUG_LOG_FILE = 'debug.log';
export const ERROR_LOG_FILE = 'error.log';

interface LogFilePath {
  /** Absent for a file of the flat layout of old installations. */
  day?: string;
  fileName: string;
}

/** The folder name of a local calendar day. */
export function logDayName(at: Date = new Date()): string {
  const pad = (value: number, width: number): string => String(value).padStart(width, '0');
  return `${pad(at.getFullYear(), 4)}-${pad(at.getMonth() + 1, 2)}-${pad(at.getDate(), 2)}`;
}

export function isLogDayName(name: string): boolean {
  if (!/^\d{4}-\d{2}-\d{2}$/.test(name)) return false;
  const day = new Date(`${name}T00:00:00Z`);
  return !Number.isNaN(day.getTime()) && day.toISOString().startsWith(name);
}

export function logRelativePathInDay(day: string, fileName: string): string {
  return `${LOGS_DIRECTORY}/${day}/${fileName}`;
}

export function dailyLogRelativePath(fileName: string): string {
  return logRelativePathInDay(logDayName(), fileName);
}

/** Where installations from before the day folders kept the file. */
export function flatLogRelativePath(fileName: string): string {
  return `${LOGS_DIRECTORY}/${fileName}`;
}

function normalizeLogFileName(segment: string): string | undefined {
  return /^[A-Za-z0-9_][A-Za-z0-9._-]{0,127}$/.test(segment) ? segment : undefined;
}

/** What a caller's path names: a log file, if need be in the folder of one day, and nothing else. */
export function parseLogFilePath(raw: string): LogFilePath | undefined {
  const segments = raw
    .trim()
    .split(/[/\\]+/)
    .filter(Boolean);
  if (segments[0] === LOGS_DIRECTORY) segments.shift();
  if (segments.length === 0 || segments.length > 2) return undefined;
  const fileName = normalizeLogFileName(segments.at(-1)!);
  if (fileName === undefined) return undefined;
  if (segments.length === 1) return { fileName };
  const day = segments[0]!;
  return isLogDayName(day) ? { day, fileName } : undefined;
}
