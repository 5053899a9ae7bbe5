/*
 * Walks the threads that have a stored context usage and runs one reconciling statement for each,
 * all through the host's worker. A row in `db_meta` marks the whole walk as finished and is
 * written only when no thread is left. A walk cut short by closing or by an error leaves no
 * marker, so a later call begins again with the first thread.
 */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { errorText } from '../../lib/error-text.ts';
import type { SqlValue, WorkerQueryResult, WorkerWriteResult } from '../../lib/types/database.ts';
import type { Log } from '../base/logger.ts';
import { RECONCILE_THREAD_CONTEXT_USAGE_SQL } from './thread-context-usage-sql.ts';

const CONTEXT_COST_REPAIR_BATCH = 100;
const MARKER = 'context_usage_cost_v1';

export interface ContextCostHost {
  isClosing(): boolean;
  queryViaWorker(sql: string, params: SqlValue[], maxRows: number): Promise<WorkerQueryResult>;
  executeViaWorker(sql: string, params: SqlValue[]): Promise<WorkerWriteResult>;
}

/** Once per file, sets the cost that each thread shows to what the usage ledger has for it. Stops between two threads when the database closes. */
export async function reconcileLegacyContextUsageCosts(host: ContextCostHost, logger: Log): Promise<void> {
  try {
    const marker = await host.queryViaWorker('SELECT value FROM db_meta WHERE key = ?', [MARKER], 1);
    if (!marker.ok || marker.rows.length > 0 || !(await reconcileAllThreads(host))) return;
    await host.executeViaWorker('INSERT OR REPLACE INTO db_meta (key, value) VALUES (?, ?)', [MARKER, 'complete']);
  } catch (error) {
    logger.error('Legacy context cost reconciliation failed:', { error: errorText(error) });
  }
}

async function reconcileAllThreads(host: ContextCostHost): Promise<boolean> {
  let cursor = '';
  while (!host.isClosing()) {
    const batch = await host.queryViaWorker(
      'SELECT id FROM threads WHERE id > ? AND context_usage IS NOT NULL ORDER BY id',
      [cursor],
      CONTEXT_COST_REPAIR_BATCH,
    );
    if (!batch.ok) throw new Error(batch.error || 'Context cost repair read failed');
    // A short batch does not end the walk, an empty one does: 250 threads are read as 100, 100, 50
    // and 0 rows.
    if (batch.rows.length === 0) return true;
    for (const { id } of batch.rows) {
      if (host.isClosing()) return false;
      const result = await host.executeViaWorker(RECONCILE_THREAD_CONTEXT_USAGE_SQL, [id ?? null]);
      if (!result.ok) throw new Error(result.error || 'Context cost repair failed');
      cursor = String(id);
    }
    // Gives other work on this thread a turn between batches.
    await nextTurn();
  }
  return false;
}
