import { appendFile, mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { errorText } from '../../lib/error-text.ts';
import { formatLogArguments } from './log-format.ts';
import { DEBUG_LOG_FILE, ERROR_LOG_FILE, logDayName, MAIN_LOG_FILE } from './log-paths.ts';
import { maskFailure } from './secret-masks.ts';

const MAX_PENDING_LINES = 1_024;
const MAX_PENDING_BYTES = 4 * 1024 * 1024;
const MAX_CONSOLE_BACKLOG_BYTES = 1024 * 1024;
const BATCH_LINES = 32;

type LogLevel = 'dev' | 'info' | 'error';

/** What most services need of the logger. */
export interface Log {
  /** Development detail. */
  dev(...args: unknown[]): void;
  info(...args: unknown[]): void;
  error(...args: unknown[]): void;
}

/** One line of `main.jsonl`. */
interface LogRecord {
  timestamp: string;
  level: LogLevel;
  message: string;
}

interface DaySinks {
  directory: string;
  jsonl: string;
  debug: string;
  error: string;
}

interface PendingLine {
  sinks: DaySinks;
  path: string;
  line: string;
  bytes: number;
}

/** The process's one log: to the console at once, and through a bounded queue to the files of the current day. */
export class Logger {
  private static logsDirectory: string | undefined;
  private static activeDay: string | undefined;
  private static daySinks: DaySinks | undefined;
  private static readonly createdDirectories = new Set<string>();
  private static pending: PendingLine[] = [];
  private static pendingBytes = 0;
  private static dropped = 0;
  private static writing = false;
  private static writeQueue: Promise<void> = Promise.resolve();
  private static remoteOutput = false;
  private static printsDev = true;
  private static readonly guardedStreams = new Set<NodeJS.WriteStream>();

  /** Starts the log files below an absolute folder; until then lines only reach the console. */
  static initialize(logsDirectory: string): void {
    Logger.logsDirectory = logsDirectory;
    Logger.activeDay = undefined;
    Logger.daySinks = undefined;
  }

  static dev(...args: unknown[]): void {
    Logger.write('dev', args);
  }

  static info(...args: unknown[]): void {
    Logger.write('info', args);
  }

  static error(...args: unknown[]): void {
    Logger.write('error', args);
  }

  /** Settles once everything queued is written. */
  static flush(): Promise<void> {
    return Logger.writeQueue;
  }

  /** For programs whose standard output carries a protocol. */
  static useStandardError(): void {
    Logger.remoteOutput = true;
  }

  /** Development detail then goes to `main.jsonl` alone. */
  static keepDevOffConsole(): void {
    Logger.printsDev = false;
  }

  static format(level: LogLevel, args: readonly unknown[]): string {
    return `[${level}] ${Logger.message(args)}`;
  }

  static redact(text: string): string {
    return maskFailure(undefined, text);
  }

  private static message(args: readonly unknown[]): string {
    return Logger.redact(formatLogArguments(args));
  }

  private static write(level: LogLevel, args: readonly unknown[]): void {
    const message = Logger.message(args);
    if (level !== 'dev' || Logger.printsDev)
      Logger.print(
        level === 'error' || Logger.remoteOutput ? process.stderr : process.stdout,
        `[${level}] ${message}\n`,
      );

    const sinks = Logger.resolveDaySinks();
    if (sinks === undefined) return;
    const record: LogRecord = { timestamp: new Date().toISOString(), level, message };
    Logger.enqueue(sinks, sinks.jsonl, `${JSON.stringify(record)}\n`);
    if (level === 'dev') return;
    const line = `[${record.timestamp}] [${level}] ${message}\n`;
    Logger.enqueue(sinks, sinks.debug, line);
    if (level === 'error') Logger.enqueue(sinks, sinks.error, line);
  }

  /** A terminal that is slow loses lines; one that is gone must not end the process. */
  private static print(stream: NodeJS.WriteStream, line: string): void {
    if (!Logger.guardedStreams.has(stream)) {
      Logger.guardedStreams.add(stream);
      stream.on('error', () => undefined);
    }
    if (stream.writableLength < MAX_CONSOLE_BACKLOG_BYTES) stream.write(line);
  }

  private static resolveDaySinks(): DaySinks | undefined {
    if (Logger.logsDirectory === undefined) return undefined;
    const day = logDayName();
    if (day === Logger.activeDay && Logger.daySinks !== undefined) return Logger.daySinks;
    const directory = join(Logger.logsDirectory, day);
    Logger.activeDay = day;
    Logger.daySinks = {
      directory,
      jsonl: join(directory, MAIN_LOG_FILE),
      debug: join(directory, DEBUG_LOG_FILE),
      error: join(directory, ERROR_LOG_FILE),
    };
    return Logger.daySinks;
  }

  private static enqueue(sinks: DaySinks, path: string, line: string): void {
    const bytes = Buffer.byteLength(line);
    if (Logger.pending.length >= MAX_PENDING_LINES || Logger.pendingBytes + bytes > MAX_PENDING_BYTES) {
      Logger.dropped += 1;
      return;
    }
    Logger.pending.push({ sinks, path, line, bytes });
    Logger.pendingBytes += bytes;
    if (Logger.writing) return;
    Logger.writing = true;
    Logger.writeQueue = Logger.writePending();
  }

  private static async writePending(): Promise<void> {
    // The lines of one call, and of calls that follow at once, go out together.
    await nextTurn();
    while (Logger.pending.length > 0) {
      const batch = Logger.pending.splice(0, BATCH_LINES);
      for (const { bytes } of batch) Logger.pendingBytes -= bytes;
      for (const lines of Map.groupBy(batch, ({ path }) => path).values()) await Logger.append(lines);
      Logger.reportDropped();
      await nextTurn();
    }
    Logger.writing = false;
  }

  private static async append(lines: readonly PendingLine[]): Promise<void> {
    const { sinks, path } = lines[0]!;
    try {
      if (!Logger.createdDirectories.has(sinks.directory)) {
        await mkdir(sinks.directory, { recursive: true, mode: 0o700 });
        Logger.createdDirectories.add(sinks.directory);
      }
      await appendFile(path, lines.map(({ line }) => line).join(''), { mode: 0o600 });
    } catch (error) {
      // The folder may have been deleted: the next append creates it again.
      Logger.createdDirectories.delete(sinks.directory);
      Logger.print(process.stderr, `[error] durable log write failed: ${errorText(error)}\n`);
    }
  }

  private static reportDropped(): void {
    if (Logger.dropped === 0) return;
    const omitted = Logger.dropped;
    Logger.dropped = 0;
    Logger.error(`Log writer saturated; omitted ${omitted} sink lines`);
  }
}
