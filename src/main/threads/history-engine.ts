import { generateId } from '../../lib/ids.ts';
import type { Row } from '../../lib/types/database.ts';
import type { HistoryEntry } from '../../lib/types/plan.ts';
import type { Database } from '../database/database.ts';
import {
  buildHistoryLoadPageSql,
  buildHistorySearchSql,
  HistoryRepo,
  mapHistoryRows,
  runHistoryAppend,
  truncateHistoryStatement,
} from '../database/repositories/history-repo.ts';

export const HISTORY_PAGE_SIZE = 1_000;
export const MAX_HISTORY_PAGES = 100_000;

/** A log for each thread, to which entries are only added. Reads and writes go to the workers and fall back to the primary connection. */
export class HistoryEngine {
  readonly #database: Database;
  readonly #repo: HistoryRepo;

  constructor(database: Database) {
    this.#database = database;
    this.#repo = new HistoryRepo(database);
  }

  async append(
    _projectId: string,
    threadId: string,
    role: string,
    content: string,
    metadata?: unknown,
  ): Promise<HistoryEntry> {
    const entry = { id: generateId(), role, content, ...(metadata != null && { metadata }), timestamp: Date.now() };
    const { ok } = await this.#database.appendHistoryViaWorker(
      entry.id,
      threadId,
      role,
      content,
      metadata,
      entry.timestamp,
    );
    if (!ok) runHistoryAppend(this.#database, { ...entry, threadId });
    return entry;
  }

  /** The oldest `limit` entries, or all of them. */
  async load(_projectId: string, threadId: string, limit?: number): Promise<HistoryEntry[]> {
    const wanted = typeof limit === 'number' && limit > 0 ? Math.max(1, Math.floor(limit)) : Infinity;
    const rows = await this.#readPages(threadId, wanted);
    return rows ? mapHistoryRows(rows) : this.#repo.load(threadId, wanted === Infinity ? undefined : wanted);
  }

  async count(_projectId: string, threadId: string): Promise<number> {
    const {
      ok,
      rows: [row],
    } = await this.#database.queryViaWorker<{ value: number }>(
      'SELECT COUNT(*) AS value FROM history_entries WHERE thread_id = ?',
      [threadId],
      1,
    );
    return ok ? (row?.value ?? 0) : this.#repo.count(threadId);
  }

  /** Drops the entry of that number and all behind it. */
  async truncate(_projectId: string, threadId: string, sequence: number): Promise<void> {
    const { sql, params } = truncateHistoryStatement(threadId, sequence);
    const { ok } = await this.#database.executeViaWorker(sql, params);
    if (!ok) this.#repo.truncateFromSequence(threadId, sequence);
  }

  async search(query: string, projectId?: string, limit = 20): Promise<HistoryEntry[]> {
    const { sql, params, maxRows } = buildHistorySearchSql(query, projectId, limit);
    const { ok, rows } = await this.#database.queryViaWorker(sql, params, maxRows);
    return ok ? mapHistoryRows(rows) : this.#repo.search(query, projectId, limit);
  }

  /** Nothing when a page could not be read. A worker may cut a page short to keep its answer small. */
  async #readPages(threadId: string, wanted: number): Promise<Row[] | undefined> {
    const read: Row[] = [];
    let after: number | undefined;
    for (let page = 0; page < MAX_HISTORY_PAGES; page += 1) {
      const { sql, params } = buildHistoryLoadPageSql(threadId, after);
      const { ok, rows, truncated } = await this.#database.queryViaWorker(
        sql,
        params,
        Math.min(HISTORY_PAGE_SIZE, wanted - read.length),
        { inParts: true },
      );
      if (!ok) return undefined;
      read.push(...rows);
      const last = rows.at(-1);
      if (!truncated || !last || read.length >= wanted) break;
      after = Number(last.sequence);
    }
    return read;
  }
}
