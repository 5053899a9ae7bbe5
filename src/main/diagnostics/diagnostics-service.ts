/*
 * Builds a JSON report of recent logs, permission events, projects and threads, and writes it to a
 * path chosen by the caller. The destination is checked first, then the logs are read and the
 * projects listed. Project paths are collected before log messages are mapped, because they are
 * what gets replaced in the text. Summaries copy named fields only, so a field added to a project
 * or thread stays out until someone lists it. A log that cannot be read becomes a warning and does
 * not stop the report.
 */
import { lstat, realpath } from 'node:fs/promises';
import { homedir } from 'node:os';
import { dirname, isAbsolute, normalize } from 'node:path';
import { whenMissing } from '../../lib/error-code.ts';
import { parseRecord } from '../../lib/formats/parse-json.ts';
import { redact } from '../../lib/secrets/redaction.ts';
import { cutText } from '../../lib/text-bounds.ts';
import type { Project } from '../../lib/types/project.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { type UnknownRecord } from '../../lib/validation.ts';
import { writeJson } from '../base/stored-files.ts';
import { PERMISSION_EVENTS_LOG_FILE } from '../chat/chat-engine/cards/permission-log.ts';
import { ProjectRepo } from '../database/repositories/project-repo.ts';
import { ThreadRepo } from '../database/repositories/thread-repo.ts';
import type { Database } from '../database/database.ts';
import { flatLogRelativePath, logDayName, logRelativePathInDay, MAIN_LOG_FILE } from '../base/log-paths.ts';
import { readLogFileTail } from './log-reader.ts';

const DEFAULT_LOG_ENTRIES = 500;
const DEFAULT_PERMISSION_EVENTS = 200;
const MAX_ENTRIES = 5_000;
const MAX_MESSAGE_LENGTH = 2_000;
const AUXILIARY_FEATURES = ['memory', 'title', 'search_nudge', 'speech_lesson'] as const;
const NO_USAGE = { calls: 0, inputChars: 0, inputTokens: 0, estimatedCost: 0 };

interface DiagnosticsMetadata {
  appName: string;
  appVersion: string;
  appBuild?: string;
  platform: string;
  platformRelease: string;
  architecture: string;
  /** Of what draws the windows. */
  electronVersion?: string;
}

interface DiagnosticsOptions {
  logLimit?: number;
  permissionEventLimit?: number;
  /**
   * Sets both the time in the report and the day whose logs are read.
   */
  now?: () => Date;
}

interface DiagnosticsServiceOptions {
  configRoot: string;
  /** What the app's own small model calls used, by feature. */
  auxiliaryUsage?: (() => Record<string, unknown>) | undefined;
}

/** Writes what helps to find a fault into one file, without anybody's credentials, paths, titles or words. */
export class DiagnosticsService {
  readonly #projects: ProjectRepo;
  readonly #threads: ThreadRepo;
  readonly #options: DiagnosticsServiceOptions;

  constructor(database: Database, options: DiagnosticsServiceOptions) {
    this.#projects = new ProjectRepo(database);
    this.#threads = new ThreadRepo(database);
    this.#options = options;
  }

  async createReport(
    metadata: DiagnosticsMetadata,
    { logLimit, permissionEventLimit, now = () => new Date() }: DiagnosticsOptions = {},
  ): Promise<UnknownRecord> {
    // Taken once, so that the time in the report and the log day cannot fall on different sides of
    // midnight.
    const generatedAt = now();
    const day = logDayName(generatedAt);
    const warnings: string[] = [];
    // Keeps going without the file: the caller gets an empty list and the report gets a warning.
    // Two reads run at once and may finish in either order, which is why the warnings are sorted
    // at the end.
    const read = async (fileName: string, label: string): Promise<UnknownRecord[]> => {
      const lines = await this.#readLines(day, fileName);
      if (!lines) warnings.push(`Unable to read ${label}`);
      return lines ?? [];
    };
    const [logLines, permissionLines] = await Promise.all([
      read(MAIN_LOG_FILE, 'main logs'),
      read(PERMISSION_EVENTS_LOG_FILE, 'permission events'),
    ]);
    const projects = this.#projects.list();
    const anonymous = withoutPaths(projects.map(({ path }) => path));
    // Entries are converted before they are limited, so log lines without a message do not use up
    // the limit. Without a usage source, each auxiliary feature is listed with zeros.
    return {
      schemaVersion: 1,
      generatedAt: generatedAt.toISOString(),
      metadata: Object.fromEntries(Object.entries(metadata).map(([name, value]) => [name, redact(String(value))])),
      logs: newest(
        logLines.flatMap((line) => logEntry(line, anonymous)),
        logLimit,
        DEFAULT_LOG_ENTRIES,
      ),
      permissionEvents: newest(permissionLines.map(permissionEvent), permissionEventLimit, DEFAULT_PERMISSION_EVENTS),
      projects: projects.map((project) => ({
        ...projectSummary(project),
        threads: this.#threads.listByProject(project.id, { includeArchived: true }).map(threadSummary),
      })),
      auxiliaryUsage:
        this.#options.auxiliaryUsage?.() ??
        Object.fromEntries(AUXILIARY_FEATURES.map((feature) => [feature, NO_USAGE])),
      warnings: warnings.toSorted(),
    };
  }

  /** Answers the path that was written. */
  async writeReport(
    destinationPath: string,
    metadata: DiagnosticsMetadata,
    options?: DiagnosticsOptions,
  ): Promise<string> {
    // Checked before the report is built, so a bad path fails without reading any logs.
    const path = await checkedDestination(destinationPath);
    await writeJson(path, await this.createReport(metadata, options));
    return path;
  }

  /** Of the day's file, or the one that older versions wrote all days into. */
  async #readLines(day: string, fileName: string): Promise<UnknownRecord[] | undefined> {
    const { configRoot } = this.#options;
    // The flat file is tried only if the day's file gives no tail at all, so the two are never
    // mixed.
    const tail =
      (await readLogFileTail(logRelativePathInDay(day, fileName), undefined, configRoot)) ??
      (await readLogFileTail(flatLogRelativePath(fileName), undefined, configRoot));
    // Without a tail the whole chain gives undefined, which the caller tells apart from a file
    // with no usable lines. Lines that do not parse as a record are dropped.
    return tail?.content
      .split('\n')
      .map(parseRecord)
      .filter((record) => record !== undefined);
  }
}

function newest<T>(entries: readonly T[], limit: number | undefined, normal: number): T[] {
  // A negative limit becomes 0 and 9000 becomes 5000.
  const count = Math.min(MAX_ENTRIES, Math.max(0, Math.trunc(limit ?? normal)));
  // Zero needs its own case, because slice(-0) would return the whole list.
  return count === 0 ? [] : entries.slice(-count);
}

/** A path tells what somebody works on, and often who it is. */
function withoutPaths(projectPaths: readonly string[]): (text: string) => string {
  // Longest first, so that with /srv/app and /srv/app/web the inner path is replaced as a whole
  // and does not leave [PROJECT]/web behind.
  const projects = projectPaths.toSorted((a, b) => b.length - a.length).map((path) => [path, '[PROJECT]'] as const);
  // The home folder comes last, since replacing it first would alter the project paths below it
  // and they would no longer match. A path of one character, such as /, is skipped because it
  // would replace each slash in the text.
  const known = [...projects, [homedir(), '~'] as const].filter(([path]) => path.length > 1);
  return (text) => known.reduce((result, [path, name]) => result.replaceAll(path, name), text);
}

/**
 * Answers a list of one entry or none, so that flatMap can drop lines without a text message.
 * Paths and secrets are replaced before the text is cut; the other way round, a secret split at
 * the cut might no longer be recognised.
 */
function logEntry({ timestamp, level, message }: UnknownRecord, anonymous: (text: string) => string): UnknownRecord[] {
  if (typeof message !== 'string') return [];
  return [
    {
      ...(typeof timestamp === 'string' && { timestamp }),
      level: level === 'dev' || level === 'info' || level === 'error' ? level : 'unknown',
      message: cutText(redact(anonymous(message)), MAX_MESSAGE_LENGTH),
    },
  ];
}

/**
 * Copies just the named fields, and only if they have the expected type. Others, such as patterns
 * and reason, can hold commands or words of the user and do not get through.
 */
function permissionEvent(line: UnknownRecord): UnknownRecord {
  const texts = ['projectId', 'threadId', 'driverId', 'permission', 'risk', 'reply', 'decidedBy'].flatMap((name) => {
    const value = line[name];
    return typeof value === 'string' && value !== '' ? [[name, redact(value)] as const] : [];
  });
  const times = ['timestamp', 'expiresAt'].flatMap((name) =>
    typeof line[name] === 'number' ? [[name, line[name]] as const] : [],
  );
  return Object.fromEntries([...texts, ...times]);
}

/**
 * The project path is left out on purpose of the report's promise, and hidden is always a boolean
 * even when the project does not set it.
 */
function projectSummary({
  id,
  name,
  source,
  providerId,
  workflowId,
  threadLimit,
  hidden,
  changeTrackingMode,
  createdAt,
  updatedAt,
}: Project): UnknownRecord {
  return {
    id: redact(id),
    name: redact(name),
    source,
    providerId: redact(providerId),
    workflowId: redact(workflowId),
    threadLimit,
    hidden: hidden === true,
    ...(changeTrackingMode && { changeTrackingMode }),
    createdAt,
    updatedAt,
  };
}

/**
 * Leaves out the title and tells of the session only whether there is one, not its id. Optional
 * settings appear just when they are set, and a loopMode of false would still be shown.
 */
function threadSummary(thread: Thread): UnknownRecord {
  const {
    id,
    providerId,
    status,
    pinned,
    archived,
    read,
    settings: { permissionLevel, loopMode, fileSystemMode } = {},
    loopIteration,
    sessionId,
  } = thread;
  return {
    id: redact(id),
    providerId: redact(providerId),
    status,
    pinned,
    archived,
    read,
    ...(permissionLevel && { permissionLevel }),
    ...(loopMode !== undefined && { loopMode }),
    ...(fileSystemMode !== undefined && { fileSystemMode }),
    ...(loopIteration !== undefined && { loopIteration }),
    hasSession: Boolean(sessionId),
    createdAt: thread.createdAt,
    updatedAt: thread.updatedAt,
    lastActivity: thread.lastActivity,
  };
}

async function checkedDestination(destination: string): Promise<string> {
  if (!isAbsolute(destination)) throw new Error('Diagnostics destination must be an absolute path on this platform');
  // Has to look at the path as given, because normalize would resolve the two dots and hide them.
  // Both kinds of slash count as separators on each platform.
  if (destination.split(/[/\\]/).includes('..'))
    throw new Error('Diagnostics destination cannot contain parent traversal');
  const path = normalize(destination);
  const parent = dirname(path);
  // A missing parent makes lstat throw ENOENT, so no folders are created here. A parent that is
  // itself a symbolic link is refused, since lstat does not follow it.
  if (!(await lstat(parent)).isDirectory()) throw new Error('Diagnostics destination parent must be a directory');
  await realpath(parent);
  const existing = await lstat(path).catch(whenMissing(undefined));
  // An existing regular file may be replaced. Folders and symbolic links are refused, so the
  // report does not end up where a link leads.
  if (existing && !existing.isFile()) throw new Error('Diagnostics destination must be a regular file');
  return path;
}
