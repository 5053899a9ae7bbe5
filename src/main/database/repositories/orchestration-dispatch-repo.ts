/*
 * Keeps one row for each started thread, saying which thread started it and with which settings.
 * Writes and reads go through the worker. Listing the started threads takes two steps: the
 * dispatch rows give the ids and their order, then ThreadRepo loads the threads and the result is
 * put back into that order. The counts come from the dispatch rows alone.
 */
import type { SqlValue } from '../../../lib/types/database.ts';
import type { Thread } from '../../../lib/types/thread.ts';
import type { Database } from '../database.ts';
import { readRows } from '../read-rows.ts';
import { ThreadRepo } from './thread-repo.ts';

/** A run that one thread started in another. */
export interface OrchestrationDispatch {
  childProjectId: string;
  childThreadId: string;
  initiatorProjectId: string;
  initiatorThreadId: string;
  title: string;
  vantleId: string;
  vantleName: string;
  harnessId: string;
  providerId: string;
  modelId: string;
  /**
   * Stored as NULL when absent, which also clears the level of an earlier dispatch of the same
   * thread.
   */
  thinkingLevel?: string;
}

/** Which thread started which, kept beyond a quit. How a run fares stands in its own thread. */
export class OrchestrationDispatchRepo {
  readonly #database: Database;
  readonly #threads: ThreadRepo;

  constructor(database: Database) {
    this.#database = database;
    this.#threads = new ThreadRepo(database);
  }

  /** The latest dispatch of a thread is the one that counts. */
  async record(dispatch: OrchestrationDispatch): Promise<void> {
    // The started thread and its project are the key, so a new dispatch overwrites the old row,
    // initiator and created_at included. If A starts C and later B starts C, the single row names
    // B: C leaves the list of A and stands first in that of B.
    await this.#database.executeViaWorker(
      `INSERT INTO orchestration_dispatches (child_project_id, child_thread_id, initiator_project_id, initiator_thread_id, title, vantle_id,
          vantle_name, harness_id, provider_id, model_id, thinking_level, created_at) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)
        ON CONFLICT (child_project_id, child_thread_id) DO UPDATE SET initiator_project_id = excluded.initiator_project_id,
          initiator_thread_id = excluded.initiator_thread_id, title = excluded.title, vantle_id = excluded.vantle_id,
          vantle_name = excluded.vantle_name, harness_id = excluded.harness_id, provider_id = excluded.provider_id,
          model_id = excluded.model_id, thinking_level = excluded.thinking_level, created_at = excluded.created_at`,
      [
        dispatch.childProjectId,
        dispatch.childThreadId,
        dispatch.initiatorProjectId,
        dispatch.initiatorThreadId,
        dispatch.title,
        dispatch.vantleId,
        dispatch.vantleName,
        dispatch.harnessId,
        dispatch.providerId,
        dispatch.modelId,
        dispatch.thinkingLevel ?? null,
        Date.now(),
      ],
    );
  }

  /**
   * A thread that has started nothing is absent here rather than listed with a count of 0.
   */
  listInitiators(): Promise<{ threadId: string; count: number }[]> {
    return this.#read(
      'SELECT initiator_thread_id AS threadId, COUNT(*) AS count FROM orchestration_dispatches GROUP BY initiator_thread_id',
    );
  }

  /**
   * Counts rows without looking the threads up, so it can be higher than the number
   * listByInitiator returns, which drops threads it can't load. It also matches by thread id
   * alone, without the project.
   */
  async countForInitiator(initiatorThreadId: string): Promise<number> {
    const [row] = await this.#read<{ count: number }>(
      'SELECT COUNT(*) AS count FROM orchestration_dispatches WHERE initiator_thread_id = ?',
      initiatorThreadId,
    );
    return row?.count ?? 0;
  }

  /** The threads themselves, the latest dispatch first, without those that were archived or deleted. */
  async listByInitiator(initiatorProjectId: string, initiatorThreadId: string): Promise<Thread[]> {
    // Dispatches within the same millisecond share a created_at; the rowid then settles their
    // order, so that it doesn't change between reads.
    const rows = await this.#read<{ id: string }>(
      `SELECT child_thread_id AS id FROM orchestration_dispatches WHERE initiator_project_id = ? AND initiator_thread_id = ?
        ORDER BY created_at DESC, rowid DESC`,
      initiatorProjectId,
      initiatorThreadId,
    );
    // Spares the second query when there is nothing to look up.
    if (rows.length === 0) return [];
    // Keyed by id, so the order in which the threads come back does not matter.
    const threads = new Map(
      (await this.#threads.listByIdsViaWorker(rows.map(({ id }) => id))).map((thread) => [thread.id, thread]),
    );
    // Follows the dispatch rows and drops ids without a thread, as flatMap adds nothing for an
    // empty array. Rows c3, c1, c2 with just c1 and c3 loaded give c3, c1.
    return rows.flatMap(({ id }) => threads.get(id) ?? []);
  }

  #read<T extends object>(sql: string, ...params: SqlValue[]): Promise<T[]> {
    return readRows(this.#database.queryViaWorker<T>(sql, params), 'The runs that threads started');
  }
}
