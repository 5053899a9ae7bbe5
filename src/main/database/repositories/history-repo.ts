import type { BoundedStatement, Row, SqlValue, Statement, StatementExecutor } from '../../../lib/types/database.ts';
import type { HistoryEntry } from '../../../lib/types/plan.ts';

export interface HistoryAppend {
  id: string;
  threadId: string;
  role: string;
  content: string;
  metadata?: unknown;
  timestamp: number;
}

const INSERT_SQL =
  'INSERT INTO history_entries (id, thread_id, role, content, metadata, "sequence", timestamp) VALUES (?, ?, ?, ?, ?, ?, ?)';
const TRUNCATE_SQL = 'DELETE FROM history_entries WHERE thread_id = ? AND "sequence" >= ?';
const LOAD_SQL = 'SELECT * FROM history_entries WHERE thread_id = ? ORDER BY "sequence"';

/** The prompt history of each thread, numbered from 1 in the order of its appends. */
export class HistoryRepo {
  readonly #database: Pick<StatementExecutor, 'run' | 'get' | 'all'>;

  constructor(database: Pick<StatementExecutor, 'run' | 'get' | 'all'>) {
    this.#database = database;
  }

  insert(
    id: string,
    threadId: string,
    role: string,
    content: string,
    metadata: unknown,
    sequence: number,
    timestamp: number,
  ): void {
    this.#run(insertHistoryStatement(id, threadId, role, content, metadata, sequence, timestamp));
  }

  /** The oldest `limit` entries; all of them without a limit above 0. */
  load(threadId: string, limit = 0): HistoryEntry[] {
    const { sql, params, maxRows } = buildHistoryLoadSql(threadId, limit);
    return mapHistoryRows(
      limit > 0 ? this.#database.all(`${sql} LIMIT ?`, ...params, maxRows) : this.#database.all(sql, ...params),
    );
  }

  count(threadId: string): number {
    return this.#number('SELECT COUNT(*) AS value FROM history_entries WHERE thread_id = ?', threadId);
  }

  truncateFromSequence(threadId: string, sequence: number): void {
    this.#run(truncateHistoryStatement(threadId, sequence));
  }

  search(query: string, projectId?: string, limit = 20): HistoryEntry[] {
    const { sql, params } = buildHistorySearchSql(query, projectId);
    return mapHistoryRows(this.#database.all(`${sql} LIMIT ?`, ...params, limit));
  }

  #run({ sql, params = [] }: Statement): void {
    this.#database.run(sql, ...params);
  }

  #number(sql: string, threadId: string): number {
    return this.#database.get<{ value: number }>(sql, threadId)?.value ?? 0;
  }
}

export function mapHistoryRows(rows: Row[]): HistoryEntry[] {
  return rows.map((row) => ({
    id: String(row.id),
    role: String(row.role),
    content: String(row.content),
    ...(row.metadata ? { metadata: JSON.parse(String(row.metadata)) } : {}),
    timestamp: Number(row.timestamp),
  }));
}

export function insertHistoryStatement(
  id: string,
  threadId: string,
  role: string,
  content: string,
  metadata: unknown,
  sequence: number,
  timestamp: number,
): Statement {
  return {
    sql: INSERT_SQL,
    params: [id, threadId, role, content, metadata == null ? null : JSON.stringify(metadata), sequence, timestamp],
  };
}

export function truncateHistoryStatement(threadId: string, sequence: number): Statement {
  return { sql: TRUNCATE_SQL, params: [threadId, sequence] };
}

export function buildHistoryLoadSql(threadId: string, limit: number): BoundedStatement {
  return { sql: LOAD_SQL, params: [threadId], maxRows: Math.max(1, Math.trunc(limit)) };
}

/** One page after a sequence; the caller bounds it by the rows it asks the worker for. */
export function buildHistoryLoadPageSql(threadId: string, afterSequence?: number): { sql: string; params: SqlValue[] } {
  const after = afterSequence === undefined ? '' : ' AND "sequence" > ?';
  return {
    sql: `SELECT * FROM history_entries WHERE thread_id = ?${after} ORDER BY "sequence", id`,
    params: afterSequence === undefined ? [threadId] : [threadId, afterSequence],
  };
}

/** Takes the thread's next number and stores the entry in one transaction, so no two appends share a number. */
export function runHistoryAppend(
  executor: Pick<StatementExecutor, 'transaction' | 'all' | 'run'>,
  entry: HistoryAppend,
): number {
  return executor.transaction(() => {
    const [next] = executor.all<{ value: number }>(
      'SELECT COALESCE(MAX("sequence"), 0) + 1 AS value FROM history_entries WHERE thread_id = ?',
      entry.threadId,
    );
    const sequence = next?.value ?? 1;
    const { sql, params = [] } = insertHistoryStatement(
      entry.id,
      entry.threadId,
      entry.role,
      entry.content,
      entry.metadata,
      sequence,
      entry.timestamp,
    );
    executor.run(sql, ...params);
    return sequence;
  });
}

export function buildHistorySearchSql(query: string, projectId?: string, limit = 20): BoundedStatement {
  return {
    sql: `SELECT entry.* FROM history_entries AS entry
      JOIN threads AS thread ON thread.id = entry.thread_id
      JOIN history_fts ON history_fts.rowid = entry.rowid
      WHERE history_fts MATCH ? AND ${unarchivedThreadSql('thread')}${projectId === undefined ? '' : ' AND thread.project_id = ?'}
      ORDER BY entry."sequence" DESC`,
    params: projectId === undefined ? [query] : [query, projectId],
    maxRows: Math.min(200, Math.max(1, Math.trunc(limit))),
  };
}

export type ArchiveKind = 'project' | 'thread' | 'assistant';

/** Puts something away or takes it out again. A thread that comes back counts as used: it is not the first to make room. */
export function archiveStatements(kind: ArchiveKind, id: string, archived: boolean): Statement[] {
  const now = Date.now();
  const entry: Statement = archived
    ? {
        sql: 'INSERT INTO archives (kind, entity_id, archived_at) VALUES (?, ?, ?) ON CONFLICT (kind, entity_id) DO NOTHING',
        params: [kind, id, now],
      }
    : { sql: 'DELETE FROM archives WHERE kind = ? AND entity_id = ?', params: [kind, id] };
  const away: Statement = { sql: 'UPDATE threads SET archived = 1 WHERE id = ?', params: [id] };
  const back: Statement = { sql: 'UPDATE threads SET archived = 0, last_activity = ? WHERE id = ?', params: [now, id] };
  const thread = kind === 'thread' ? [archived ? away : back] : [];
  if (archived || kind === 'project') return [entry, ...thread];
  // What fell due in the archive was not missed.
  const clock = `UPDATE threads SET last_run_at = max(coalesce(last_run_at, 0), ?)
    WHERE ${kind === 'thread' ? 'id' : 'assistant_id'} = ? AND assistant_id IS NOT NULL AND assistant_task_id IS NULL`;
  return [entry, ...thread, { sql: clock, params: [now, id] }];
}

/**
 * A thread that is being deleted is shown nowhere, not even in the archive, and takes no messages. Its row still knows whether it
 * was archived, should it stay after all.
 */
export function leavingStatement(threadId: string, isLeaving: boolean): Statement {
  return {
    sql: `UPDATE threads SET archived = archived ${isLeaving ? '| 2' : '& 1'} WHERE id = ?`,
    params: [threadId],
  };
}

/** For a WHERE clause: neither the thread nor its direct parent is being deleted. */
export const STAYING_THREAD_SQL = `NOT EXISTS (SELECT 1 FROM threads AS leaving WHERE leaving.archived & 2
  AND leaving.id IN (threads.id, threads.assistant_task_id, threads.coordinator_thread_id))`;

/** For a WHERE clause: the row has no archive entry of its own. */
export function unarchivedEntitySql(kind: ArchiveKind, alias: string): string {
  return `NOT EXISTS (SELECT 1 FROM archives WHERE archives.kind = '${kind}' AND archives.entity_id = ${alias}.id)`;
}

/** For a WHERE clause: neither the thread nor its project, its assistant or its direct parent is archived. */
export function unarchivedThreadSql(alias = 'threads'): string {
  return `(${alias}.archived = 0
    AND NOT EXISTS (SELECT 1 FROM archives WHERE (archives.kind = 'thread' AND archives.entity_id = ${alias}.id)
      OR (archives.kind = 'project' AND archives.entity_id = ${alias}.project_id)
      OR (archives.kind = 'assistant' AND archives.entity_id = ${alias}.assistant_id))
    AND NOT EXISTS (SELECT 1 FROM threads AS archive_parent
      WHERE archive_parent.id IN (${alias}.assistant_task_id, ${alias}.coordinator_thread_id)
        AND COALESCE(archive_parent.assistant_getting_started, 0) <> 1
        AND ${archivedSql('archive_parent')}))`;
}

/** For a WHERE clause: no direct child of the thread is archived, which removing the thread would take along. */
export function unarchivedSubtreeSql(alias = 'threads'): string {
  return `NOT EXISTS (SELECT 1 FROM threads AS archive_child
    WHERE (archive_child.assistant_task_id = ${alias}.id OR archive_child.coordinator_thread_id = ${alias}.id)
      AND ${archivedSql('archive_child')})`;
}

function archivedSql(alias: string): string {
  return `(${alias}.archived <> 0 OR NOT ${unarchivedEntitySql('thread', alias)})`;
}
