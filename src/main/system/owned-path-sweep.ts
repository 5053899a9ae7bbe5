import { stat } from 'node:fs/promises';
import type { SqlValue, WorkerQueryResult, WorkerReadOptions } from '../../lib/types/database.ts';
import { HIDDEN_CONTAINER_PROJECT_IDS } from '../../lib/types/thread.ts';
import { type Log, Logger } from '../base/logger.ts';

/** A large backlog goes over several launches instead of holding up one. */
const MAX_REMOVALS_PER_RUN = 200;
const DATABASE_FILE = 'reroruv.db';
/** The row of a new thread may come later than its first file. */
const MIN_AGE_MS = 3_600_000;
/** Holds what is attached to a message before its thread exists. */
const DRAFT_THREAD = 'draft';

interface ArtifactStorage {
  resolve(relativePath: string): string;
  listDirectories(relativeFolder: string): Promise<string[]>;
  remove(relativePath: string): Promise<void>;
}

interface ArtifactDatabase {
  queryViaWorker<T extends { id: string }>(
    sql: string,
    params?: SqlValue[],
    maxRows?: number,
    options?: WorkerReadOptions,
  ): Promise<WorkerQueryResult<T>>;
}

interface ArtifactSweepResult {
  removedProjects: number;
  removedThreads: number;
}

/** Removes the folders of projects and threads whose rows are gone, left behind when a deletion was cut short. */
export function sweepOrphanProjectArtifacts(
  storage: ArtifactStorage,
  database: ArtifactDatabase,
  log: Log = Logger,
  minAgeMs = MIN_AGE_MS,
): Promise<ArtifactSweepResult> {
  return new ArtifactSweep(storage, database, log, minAgeMs).run();
}

class ArtifactSweep {
  private readonly storage: ArtifactStorage;
  private readonly database: ArtifactDatabase;
  private readonly log: Log;
  private readonly minAgeMs: number;
  private removals = 0;
  private readonly result: ArtifactSweepResult = { removedProjects: 0, removedThreads: 0 };
  private databaseMadeAt = Number.POSITIVE_INFINITY;

  constructor(storage: ArtifactStorage, database: ArtifactDatabase, log: Log, minAgeMs: number) {
    this.storage = storage;
    this.database = database;
    this.log = log;
    this.minAgeMs = minAgeMs;
  }

  async run(): Promise<ArtifactSweepResult> {
    let folders: string[];
    try {
      this.databaseMadeAt = (await stat(this.storage.resolve(DATABASE_FILE))).birthtimeMs;
      folders = await this.storage.listDirectories('projects');
    } catch (error) {
      this.log.dev('Orphan artifact sweep could not list projects:', error);
      return this.result;
    }
    // Read after the listing: what was created in between has a row by now.
    const projects = await this.readIds('SELECT id FROM projects');
    if (projects === undefined) return this.result;
    for (const folder of folders) {
      if (this.removals >= MAX_REMOVALS_PER_RUN) break;
      if (folder.startsWith('.')) continue;
      if (projects.has(folder) || HIDDEN_CONTAINER_PROJECT_IDS.includes(folder)) await this.sweepThreads(folder);
      else await this.sweepProject(folder);
    }
    if (this.removals > 0) this.log.info('Reclaimed orphaned project artifacts', this.result);
    return this.result;
  }

  private async sweepProject(projectId: string): Promise<void> {
    const path = `projects/${projectId}`;
    // Worktrees may hold work that was never committed.
    const worktrees = await this.storage.listDirectories(`${path}/scope`).catch(() => ['unreadable']);
    if (worktrees.length === 0 && (await this.remove(path))) this.result.removedProjects += 1;
  }

  private async sweepThreads(projectId: string): Promise<void> {
    const folders = await this.storage.listDirectories(`projects/${projectId}/threads`).catch(() => []);
    if (folders.length === 0) return;
    const threads = await this.readIds('SELECT id FROM threads WHERE project_id = ?', projectId);
    if (threads === undefined) return;
    for (const folder of folders) {
      if (this.removals >= MAX_REMOVALS_PER_RUN) return;
      if (
        folder !== DRAFT_THREAD &&
        !threads.has(folder) &&
        (await this.remove(`projects/${projectId}/threads/${folder}`))
      )
        this.result.removedThreads += 1;
    }
  }

  /** Undefined unless the list is complete: a missing row would cost its folder. */
  private async readIds(sql: string, ...params: SqlValue[]): Promise<ReadonlySet<string> | undefined> {
    const { ok, rows, truncated } = await this.database.queryViaWorker(sql, params, 0, { lane: 'background' });
    return ok && !truncated ? new Set(rows.map(({ id }) => id)) : undefined;
  }

  private async remove(path: string): Promise<boolean> {
    try {
      // A folder older than the database belonged to another one: its row was lost with a new start or an old backup.
      const { birthtimeMs } = await stat(this.storage.resolve(path));
      if (birthtimeMs <= this.databaseMadeAt || Date.now() - birthtimeMs < this.minAgeMs) return false;
      this.removals += 1;
      await this.storage.remove(path);
      return true;
    } catch (error) {
      this.log.dev('Orphan artifact removal failed:', path, error);
      return false;
    }
  }
}
