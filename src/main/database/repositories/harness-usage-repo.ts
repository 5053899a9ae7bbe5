import type {
  Row,
  SqlValue,
  Statement,
  WorkerQueryResult,
  WorkerReadOptions,
  WorkerWriteResult,
} from '../../../lib/types/database.ts';
import type { MessageTokens, UsageEvent } from '../../../lib/types/usage.ts';
import type { HarnessModelUsage, HarnessUsage, UsageRange } from '../../../lib/types/providers/usage-report.ts';
import type { Log } from '../../base/logger.ts';
import { Logger } from '../../base/logger.ts';
import { readRows } from '../read-rows.ts';
import { RECONCILE_THREAD_CONTEXT_USAGE_SQL } from '../thread-context-usage-sql.ts';
import { purgeRowsViaWorker, type PurgeResult } from './usage-ledger-purge.ts';
import {
  accountedTokenTotal,
  accumulateStatements,
  insertEventStatement,
  TURN_FEATURES,
} from './usage-ledger-statements.ts';

/** What a tool was used for names the tool; all else is what models answered. */
export const MODEL_CALLS = 'utility_id IS NULL';

/** Well beyond any real answer. */
const ANALYTICS_MAX_ROWS = 100_000;

export interface UsageDatabase {
  run(sql: string, ...params: SqlValue[]): void;
  get<T extends object = Row>(sql: string, ...params: SqlValue[]): T | undefined;
  all<T extends object = Row>(sql: string, ...params: SqlValue[]): T[];
  transaction<T>(callback: () => T): T;
  queryViaWorker<T extends object = Row>(
    sql: string,
    params?: SqlValue[],
    maxRows?: number,
    options?: WorkerReadOptions,
  ): Promise<WorkerQueryResult<T>>;
  executeViaWorker(sql: string, params?: SqlValue[]): Promise<WorkerWriteResult>;
  transactionViaWorker(statements: Statement[]): Promise<WorkerWriteResult>;
}

export interface HarnessUsageOptions {
  /** Gives an event the price that it came without. */
  reconcileCost: (event: UsageEvent) => UsageEvent;
  log?: Log;
}

/** The lasting record of what every call of a model used and cost. Writing it is never waited for and never fails the work. */
export class HarnessUsageRepo {
  readonly #database: UsageDatabase;
  readonly #reconcileCost: (event: UsageEvent) => UsageEvent;
  readonly #log: Log;
  readonly #pending = new Set<Promise<void>>();
  /** How many writes of each thread are pending. */
  readonly #writing = new Map<string, number>();

  constructor(database: UsageDatabase, { reconcileCost, log = Logger }: HarnessUsageOptions) {
    this.#database = database;
    this.#reconcileCost = reconcileCost;
    this.#log = log;
  }

  /** An event that is stored already adds nothing. */
  recordEvent(event: UsageEvent): void {
    const { sql, params } = insertEventStatement(this.#reconcileCost(event), 'ignore');
    this.#settle(
      this.#database.executeViaWorker(sql, params),
      event,
      'Failed to record usage event; dropping telemetry',
    );
  }

  /**
   * A turn may end several times, and each time its event holds the whole turn. One that the table refuses leaves the earlier
   * one; so does one that tells less, as of a turn that broke off with the app.
   */
  recordReplacingEvent(event: UsageEvent): void {
    this.#settle(
      this.#database.transactionViaWorker([
        {
          sql: `DELETE FROM usage_events
            WHERE ((parent_turn_id = ? AND feature = ?) OR id = ?) AND COALESCE(tokens_total, 0) <= ?`,
          params: [event.parentTurnId, event.feature, event.id, accountedTokenTotal(event) ?? 0],
        },
        {
          sql: 'DELETE FROM harness_usage_messages WHERE thread_id = ? AND message_id = ?',
          params: [event.threadId, event.id],
        },
        insertEventStatement(this.#reconcileCost(event), 'fail'),
      ]),
      event,
      'Failed to replace usage event; dropping telemetry',
    );
  }

  /** Once everything recorded so far is written and added up, or lost. */
  async flushPendingWrites(): Promise<void> {
    await Promise.all(this.#pending);
  }

  /** Brings the thread's totals up to date with what is recorded. Asking again changes nothing. */
  async accumulate(threadId: string): Promise<void> {
    const { ok, error } = await this.#database.transactionViaWorker(accumulateStatements(threadId));
    if (!ok) this.#log.error("A thread's usage could not be added up:", { threadId, error });
  }

  listByThread(projectId: string, threadId: string): HarnessUsage[] {
    const models = Map.groupBy(this.#modelsFor(threadId), keyOf);
    return this.#database
      .all<UsageRow>(
        `SELECT usage.*, SUM(call.cost_status <> 'unavailable') AS priced, SUM(call.cost_status = 'unavailable') AS unavailable,
          SUM(call.cost_status = 'estimated') AS estimated
        FROM harness_usage AS usage JOIN harness_usage_messages AS call USING (thread_id, harness_id, provider_id)
        WHERE usage.project_id = ? AND usage.thread_id = ?
        GROUP BY usage.harness_id, usage.provider_id ORDER BY usage.last_used_at DESC`,
        projectId,
        threadId,
      )
      .map(harnessUsageOf)
      .map((usage) => ({ ...usage, models: models.get(keyOf(usage)) ?? [] }));
  }

  #modelsFor(threadId: string): HarnessModelUsage[] {
    return this.#database
      .all<UsageRow>(
        'SELECT * FROM harness_usage_models WHERE thread_id = ? ORDER BY cost_usd DESC, last_used_at DESC',
        threadId,
      )
      .map((row) => ({ ...cumulativeUsageOf(row), modelId: row.model_id ?? '' }));
  }

  listAll(): HarnessUsage[] {
    return this.#database
      .all<UsageRow>(
        'SELECT *, 0 AS priced, 0 AS unavailable, 0 AS estimated FROM harness_usage ORDER BY last_used_at DESC',
      )
      .map(harnessUsageOf);
  }

  /** The totals of threads stay. */
  async clearLedgerRecords(
    store: 'agentResponses' | 'utilities',
    { startAt, endAt }: UsageRange,
  ): Promise<PurgeResult> {
    // Until then they lack what was recorded last.
    await this.flushPendingWrites();
    return purgeRowsViaWorker(
      this.#database,
      'usage_events',
      `created_at >= ? AND created_at < ? AND ${store === 'utilities' ? 'NOT ' : ''}(${MODEL_CALLS})`,
      [startAt, endAt],
    );
  }

  /** A read that may take long, beside all other work. Fails rather than look like no usage. */
  async aggregate<T extends object = Row>(sql: string, params: SqlValue[]): Promise<T[]> {
    return readRows(
      this.#database.queryViaWorker<T>(sql, params, ANALYTICS_MAX_ROWS, { lane: 'async' }),
      'The usage records',
    );
  }

  #settle(write: Promise<WorkerWriteResult>, event: UsageEvent, failure: string): void {
    const { threadId, feature, parentTurnId } = event;
    this.#writing.set(threadId, (this.#writing.get(threadId) ?? 0) + 1);
    const settled = write
      .catch((error: unknown) => ({ ok: false, error }))
      .then(async ({ ok, error }) => {
        if (!ok) this.#log.dev(failure, { feature, parentTurnId, error });
        // Many calls are often recorded at once, and the last of them adds them up.
        const left = (this.#writing.get(threadId) ?? 1) - 1;
        if (left > 0) this.#writing.set(threadId, left);
        else this.#writing.delete(threadId);
        if (left === 0) await this.accumulate(threadId);
        if (ok) await this.#reconcileContextCost(event);
      })
      .catch((error: unknown) => this.#log.error("A thread's usage could not be added up:", { threadId }, error))
      .finally(() => this.#pending.delete(settled));
    this.#pending.add(settled);
  }

  /** The meter of the thread shows what its turns have cost. */
  async #reconcileContextCost({ feature, threadId }: UsageEvent): Promise<void> {
    if (!TURN_FEATURES.includes(feature)) return;
    const { ok, error } = await this.#database.executeViaWorker(RECONCILE_THREAD_CONTEXT_USAGE_SQL, [threadId]);
    if (!ok) this.#log.error('Thread usage reconciliation failed:', error);
  }
}

interface UsageRow {
  project_id: string;
  thread_id: string;
  harness_id: string;
  provider_id: string;
  model_id: string | null;
  thinking_level: string | null;
  message_count: number;
  cost_usd: number;
  tokens_in: number;
  tokens_out: number;
  tokens_reasoning: number;
  tokens_cache_read: number;
  tokens_cache_write: number;
  tokens_total: number;
  duration_ms: number;
  first_used_at: number;
  last_used_at: number;
  priced: number;
  unavailable: number;
  estimated: number;
}

const keyOf = ({ harnessId, providerId }: Pick<HarnessUsage, 'harnessId' | 'providerId'>): string =>
  `${harnessId}\n${providerId}`;

function harnessUsageOf(row: UsageRow): HarnessUsage {
  return {
    ...cumulativeUsageOf(row),
    projectId: row.project_id,
    ...(row.model_id && { modelId: row.model_id }),
    pricedCostEvents: row.priced,
    unavailableCostEvents: row.unavailable,
    estimatedCostEvents: row.estimated,
  };
}

function cumulativeUsageOf(row: UsageRow): Omit<HarnessModelUsage, 'modelId'> {
  const tokens: MessageTokens = {
    input: row.tokens_in,
    output: row.tokens_out,
    reasoning: row.tokens_reasoning,
    cacheRead: row.tokens_cache_read,
    cacheWrite: row.tokens_cache_write,
    total: row.tokens_total,
  };
  return {
    threadId: row.thread_id,
    harnessId: row.harness_id,
    providerId: row.provider_id,
    ...(row.thinking_level && { thinkingLevel: row.thinking_level }),
    messageCount: row.message_count,
    costUsd: row.cost_usd,
    tokens,
    durationMs: row.duration_ms,
    firstUsedAt: row.first_used_at,
    lastUsedAt: row.last_used_at,
  };
}
