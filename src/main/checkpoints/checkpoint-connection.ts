/*
 * Offers the checkpoint database on top of an executor that answers synchronously. Plain reads
 * pass straight through and throw when they fail. The methods named after a worker return
 * promises, but do their work on the calling thread and block it meanwhile; they report a failure
 * of the executor as a result with ok set to false. Callers therefore have to look at ok, as a
 * catch would not see it.
 */
import { errorText } from '../../lib/error-text.ts';
import type {
  Row,
  SqlValue,
  Statement,
  StatementExecutor,
  WorkerQueryResult,
  WorkerWriteResult,
} from '../../lib/types/database.ts';
import { readBounded } from '../database/bounded-query.ts';
import type { CheckpointSummariesResult } from '../database/database-reads.ts';
import type { CheckpointDatabase } from './checkpoint-store.ts';
import { summarizeCheckpointRows } from '../database/checkpoint-summary.ts';

/** A connection on the thread of its user: nothing has to cross to another one. */
export class CheckpointConnection implements CheckpointDatabase {
  readonly #executor: StatementExecutor;

  constructor(executor: StatementExecutor) {
    this.#executor = executor;
  }

  get<T extends object = Row>(sql: string, ...params: SqlValue[]): T | undefined {
    return this.#executor.get<T>(sql, ...params);
  }

  all<T extends object = Row>(sql: string, ...params: SqlValue[]): T[] {
    return this.#executor.all<T>(sql, ...params);
  }

  async queryViaWorker<T extends object = Row>(
    sql: string,
    params: SqlValue[] = [],
    maxRows = 0,
  ): Promise<WorkerQueryResult<T>> {
    try {
      return { ok: true, ...readBounded<T>(this.#executor, sql, params, maxRows) };
    } catch (error) {
      return { ok: false, rows: [], truncated: false, error: errorText(error) };
    }
  }

  async queryCheckpointSummariesViaWorker(
    sql: string,
    params: SqlValue[],
    maxRows: number,
  ): Promise<CheckpointSummariesResult> {
    // A failed read gives an error and no summaries. Damaged rows in a read that worked are
    // reported by the summary itself.
    const { ok, rows, error } = await this.queryViaWorker(sql, params, maxRows);
    return ok ? { ok, ...summarizeCheckpointRows(rows) } : { ok, error: error ?? 'checkpoint read failed' };
  }

  async executeViaWorker(sql: string, params: SqlValue[] = []): Promise<WorkerWriteResult> {
    return this.transactionViaWorker([{ sql, params }]);
  }

  async transactionViaWorker(statements: Statement[]): Promise<WorkerWriteResult> {
    try {
      this.#executor.transaction(() => {
        // An error leaves the callback, so the remaining statements are not run and the executor
        // learns of the failure.
        for (const { sql, params = [] } of statements) this.#executor.run(sql, ...params);
      });
      return { ok: true };
    } catch (error) {
      // The text is for messages; `cause` keeps the error itself for callers that must tell
      // failures apart.
      return { ok: false, error: errorText(error), cause: error };
    }
  }
}
