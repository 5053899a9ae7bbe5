import type { HistoryAppendResult, PreparedStatement, Row, SqlValue, Statement, StatementExecutor, WorkerQueryResult, WorkerReadOptions, WorkerWriteOptions, WorkerWriteResult } from '../../lib/types/database.ts';
import { readBounded } from './bounded-query.ts';
import { DatabaseConnection, errorText } from './database-connection.ts';
import type { DatabaseLogger } from './database-connection.ts';
import { runHistoryAppend } from './repositories/history-repo.ts';
import { DATABASE_SCHEMA_SNAPSHOT_INDEXES_SQL, DATABASE_SCHEMA_SQL } from './schema/index.ts';

export interface DatabaseOptions {
  logger?: DatabaseLogger;
}

const SILENT: DatabaseLogger = { dev: () => {}, info: () => {}, error: () => {} };

/**
 * The app's database. `run`, `get`, `all`, `prepare` and `transaction` block the main thread and are for small statements;
 * whatever may be large, or a person waits on, goes through the operations that end in `ViaWorker`.
 */
export class Database implements StatementExecutor {
  readonly #connection: DatabaseConnection;

  constructor(path: string, { logger = SILENT }: DatabaseOptions = {}) {
    this.#connection = new DatabaseConnection(path, logger);
  }

  async init(): Promise<void> {
    if (this.isOpen()) return;
    this.#connection.open();
    this.#connection.transaction(() => this.#connection.raw().exec(DATABASE_SCHEMA_SQL + DATABASE_SCHEMA_SNAPSHOT_INDEXES_SQL));
  }

  async close(): Promise<void> {
    this.#connection.close();
  }

  isOpen(): boolean {
    return this.#connection.isOpen();
  }

  run(sql: string, ...params: SqlValue[]): void {
    this.#connection.run(sql, ...params);
  }

  get<T extends object = Row>(sql: string, ...params: SqlValue[]): T | undefined {
    return this.#connection.get<T>(sql, ...params);
  }

  all<T extends object = Row>(sql: string, ...params: SqlValue[]): T[] {
    return this.#connection.all<T>(sql, ...params);
  }

  /** For a statement that runs often, or whose number of changed rows matters. */
  prepare(sql: string): PreparedStatement {
    return this.#connection.prepare(sql);
  }

  /** All or nothing. The callback is synchronous; a transaction inside it joins this one. */
  transaction<T>(callback: () => T): T {
    return this.#connection.transaction(callback);
  }

  /** At most `maxRows` rows, 0 for no bound. Never throws: a failure is `ok: false`. */
  async queryViaWorker<T extends object = Row>(sql: string, params: SqlValue[] = [], maxRows = 0, _options: WorkerReadOptions = {}): Promise<WorkerQueryResult<T>> {
    try {
      return { ok: true, ...readBounded<T>(this.#connection, sql, params, maxRows) };
    } catch (error) {
      return { ok: false, rows: [], truncated: false, error: errorText(error) };
    }
  }

  async executeViaWorker(sql: string, params: SqlValue[] = [], options: WorkerWriteOptions = {}): Promise<WorkerWriteResult> {
    return this.transactionViaWorker([{ sql, params }], options);
  }

  /** Runs the statements in order, all or nothing. */
  async transactionViaWorker(statements: Statement[], _options: Pick<WorkerWriteOptions, 'lane'> = {}): Promise<WorkerWriteResult> {
    try {
      this.transaction(() => {
        for (const { sql, params = [] } of statements) this.run(sql, ...params);
      });
      return { ok: true };
    } catch (error) {
      return { ok: false, error: errorText(error) };
    }
  }

  async appendHistoryViaWorker(id: string, threadId: string, role: string, content: string, metadata: unknown, timestamp: number): Promise<HistoryAppendResult> {
    try {
      return { ok: true, sequence: runHistoryAppend(this, { id, threadId, role, content, metadata, timestamp }) };
    } catch (error) {
      return { ok: false, error: errorText(error) };
    }
  }

  /** Whether thread search may use the narrow copy of the messages table. */
  isSearchMetaReady(): boolean {
    return false;
  }

  metaFlag(key: string): string | undefined {
    return this.get<{ value: string }>('SELECT value FROM db_meta WHERE key = ?', key)?.value;
  }

  setMetaFlag(key: string, value: string): void {
    this.run('INSERT INTO db_meta (key, value) VALUES (?, ?) ON CONFLICT(key) DO UPDATE SET value = excluded.value', key, value);
  }
}
