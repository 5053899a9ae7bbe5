/*
 * Hands single statements, batches and history appends to the database worker and decides whether
 * a failed one may be run again on the primary connection. Each path takes the worker's success as
 * it is, returns an unanswered request as an error, and otherwise logs the failure and repeats the
 * write. Only the single statement lets its caller forbid that repeat.
 */
import { errorText } from '../../lib/error-text.ts';
import type {
  HistoryAppendResult,
  SqlValue,
  Statement,
  StatementExecutor,
  WorkerWriteOptions,
  WorkerWriteResult,
} from '../../lib/types/database.ts';
import type { Log } from '../base/logger.ts';
import { runHistoryAppend } from './repositories/history-repo.ts';
import type { HistoryAppend } from './repositories/history-repo.ts';
import type { DatabaseWorker } from './worker-client.ts';

export interface WriteHost {
  /**
   * Asked anew for each write, so a worker that has been replaced or has ended is noticed.
   */
  worker(): DatabaseWorker | undefined;
  /** The main thread's connection. */
  primary: StatementExecutor;
}

interface Answer {
  ok: boolean;
  error?: string;
  unanswered?: boolean;
}

/** Writes on the maintenance worker, with the main thread's connection to fall back on. Nothing here throws. */
export class DatabaseWrites {
  readonly #host: WriteHost;
  readonly #logger: Log;

  constructor(host: WriteHost, logger: Log) {
    this.#host = host;
    this.#logger = logger;
  }

  async execute(
    sql: string,
    params: SqlValue[],
    { lane, allowPrimaryFallback = true }: WorkerWriteOptions,
  ): Promise<WorkerWriteResult> {
    const worker = this.#worker();
    // Needed on its own: without a worker there is no answer, and the check after the request
    // would let the write through to the primary.
    if (!worker && !allowPrimaryFallback) return { ok: false, error: 'Database worker is unavailable' };
    const answer = await worker?.execute(sql, params, lane);
    if (answer?.ok) return { ok: true };
    if (answer && (answer.unanswered || !allowPrimaryFallback)) return { ok: false, error: answer.error };
    this.#logFallback('execute', answer);
    return this.#onPrimary((primary) => primary.run(sql, ...params));
  }

  async transaction(statements: Statement[], { lane }: Pick<WorkerWriteOptions, 'lane'>): Promise<WorkerWriteResult> {
    const answer = await this.#worker()?.transaction(statements, lane);
    if (answer?.ok) return { ok: true };
    if (answer?.unanswered) return { ok: false, error: answer.error };
    this.#logFallback('transaction', answer);
    // The transaction undoes the earlier statements when a later one fails, so the repeat is all
    // or nothing as well.
    return this.#onPrimary((primary) =>
      primary.transaction(() => {
        for (const { sql, params = [] } of statements) primary.run(sql, ...params);
      }),
    );
  }

  async appendHistory(entry: HistoryAppend): Promise<HistoryAppendResult> {
    const answer = await this.#worker()?.appendHistory(entry);
    if (answer?.ok) return { ok: true, sequence: answer.sequence };
    if (answer?.unanswered) return { ok: false, error: answer.error };
    this.#logFallback('history append', answer);
    // The helper reports just success or failure, so the callback leaves the number here; the 0 is
    // never returned, as a failed write returns its error instead.
    let sequence = 0;
    const result = this.#onPrimary((primary) => {
      sequence = runHistoryAppend(primary, entry);
    });
    return result.ok ? { ok: true, sequence } : result;
  }

  #worker(): DatabaseWorker | undefined {
    const worker = this.#host.worker();
    // A worker that exists but does not run counts as none.
    return worker?.isRunning() ? worker : undefined;
  }

  /** Only after an answered failure or a request that was never sent: a write that got lost may have taken effect. */
  #logFallback(operation: string, answer: Answer | undefined): void {
    // No answer means that no worker was asked, which is no failure and is not logged.
    if (answer)
      this.#logger.error(`Database worker ${operation} failed; falling back to primary connection`, {
        error: answer.error,
      });
  }

  #onPrimary(write: (primary: StatementExecutor) => void): WorkerWriteResult {
    try {
      write(this.#host.primary);
      return { ok: true };
    } catch (error) {
      // The original error goes along as cause, beside its text.
      return { ok: false, error: errorText(error), cause: error };
    }
  }
}
