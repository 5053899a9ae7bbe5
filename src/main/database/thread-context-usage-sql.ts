import { TURN_FEATURES } from './repositories/usage-ledger-statements.ts';

/**
 * A context snapshot whose cost agrees with the usage ledger, for a statement over `threads`.
 * `snapshot` is the SQL expression of the snapshot's JSON text. Without priced ledger rows the snapshot keeps its own cost.
 */
export function ledgerContextUsageSql(snapshot: string): string {
  return `json_set(${snapshot}, '$.costUsd', coalesce((
    SELECT sum(cost_usd) FROM usage_events
    WHERE usage_events.thread_id = threads.id
      AND usage_events.harness_id = json_extract(${snapshot}, '$.harnessId')
      AND usage_events.provider_id = json_extract(${snapshot}, '$.providerId')
      AND usage_events.feature IN (${TURN_FEATURES.map((feature) => `'${feature}'`).join(', ')})
  ), json_extract(${snapshot}, '$.costUsd')))`;
}

/** One parameter: the thread's id. */
export const RECONCILE_THREAD_CONTEXT_USAGE_SQL = `UPDATE threads
  SET context_usage = ${ledgerContextUsageSql('context_usage')}
  WHERE id = ? AND context_usage IS NOT NULL AND json_valid(context_usage)`;
