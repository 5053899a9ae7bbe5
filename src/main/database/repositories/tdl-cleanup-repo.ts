/*
 * Keeps the list of paths excluded from a clean-up, identified by project, scope bucket, thread
 * and path together. Writes run directly on the database, reads go through the worker. There are
 * two ways to read: one turns a failure into an empty list, the other passes it on, and the choice
 * depends on whether something is removed on the strength of the answer.
 */
import type { Row, SqlValue, WorkerQueryResult } from '../../../lib/types/database.ts';
import type { TdlCleanupExclusion } from '../../../lib/types/tdl-cleanup.ts';

export interface TdlCleanupDatabase {
  run(sql: string, ...params: SqlValue[]): void;
  queryViaWorker<T extends object = Row>(sql: string): Promise<WorkerQueryResult<T>>;
}

/**
 * The time is not part of what identifies an exclusion, so removing one doesn't need it.
 */
type ExclusionKey = Omit<TdlCleanupExclusion, 'createdAt'>;

/** The paths that the user keeps out of the clean-up. */
export class TdlCleanupRepo {
  readonly #database: TdlCleanupDatabase;

  constructor(database: TdlCleanupDatabase) {
    this.#database = database;
  }

  /** None when they can't be read: for showing them. */
  async listViaWorker(): Promise<TdlCleanupExclusion[]> {
    return this.readViaWorker().catch(() => []);
  }

  /** Fails when they can't be read: nothing may be removed without knowing them. */
  async readViaWorker(): Promise<TdlCleanupExclusion[]> {
    const read = await this.#database.queryViaWorker<{
      project_id: string;
      scope_bucket_id: string;
      thread_id: string;
      path: string;
      created_at: number;
    }>('SELECT * FROM tdl_cleanup_exclusions ORDER BY project_id, scope_bucket_id, thread_id, path');
    // A truncated answer counts as a failure too: an exclusion missing from it would look like a
    // path that may be removed.
    if (!read.ok || read.truncated) throw new Error('Could not read TDL Cleanup exclusions');
    return read.rows.map((row) => ({
      projectId: row.project_id,
      scopeBucketId: row.scope_bucket_id,
      ...(row.thread_id !== '' && { threadId: row.thread_id }),
      path: row.path,
      createdAt: row.created_at,
    }));
  }

  /**
   * An exclusion without a thread is stored with a fixed text in place of NULL, because SQLite
   * treats NULLs in a unique key as different and would not see the conflict. Adding the same one
   * again just renews its createdAt.
   */
  add({ projectId, scopeBucketId, threadId = '', path, createdAt }: TdlCleanupExclusion): void {
    this.#database.run(
      `INSERT INTO tdl_cleanup_exclusions (project_id, scope_bucket_id, thread_id, path, created_at) VALUES (?, ?, ?, ?, ?)
      ON CONFLICT (project_id, scope_bucket_id, thread_id, path) DO UPDATE SET created_at = excluded.created_at`,
      projectId,
      scopeBucketId,
      threadId,
      path,
      createdAt,
    );
  }

  /**
   * Needs the same default for threadId as add, or the row would not be found. Without a threadId
   * it removes the exclusion that has no thread; those of single threads for the same path stay.
   */
  remove({ projectId, scopeBucketId, threadId = '', path }: ExclusionKey): void {
    this.#database.run(
      'DELETE FROM tdl_cleanup_exclusions WHERE project_id = ? AND scope_bucket_id = ? AND thread_id = ? AND path = ?',
      projectId,
      scopeBucketId,
      threadId,
      path,
    );
  }

  removeForProject(projectId: string): void {
    this.#database.run('DELETE FROM tdl_cleanup_exclusions WHERE project_id = ?', projectId);
  }
}
