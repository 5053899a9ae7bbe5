import type { DatabaseSync } from 'node:sqlite';
import { accumulateStatements, COUNTERS, HELD_COLUMNS } from '../repositories/usage-ledger-statements.ts';

/**
 * Threads once added up their messages, of which some had no price. What their totals held beyond the records, as those of a turn on
 * another machine or from before the ledger was cleared, goes on counting.
 */
export function totalThreadsFromRecords(connection: DatabaseSync): void {
  const addUp = (): void => {
    for (const { sql } of accumulateStatements()) connection.exec(sql);
  };
  const beyond = (name: string) => `MAX(0, former.${name} - COALESCE(SUM(call.${name}), 0))`;
  connection.exec(`CREATE TEMP TABLE former_usage AS SELECT * FROM harness_usage; DELETE FROM harness_usage_messages`);
  addUp();
  connection.exec(`INSERT INTO harness_usage_messages (${HELD_COLUMNS})
    SELECT former.thread_id, 'earlier:' || former.harness_id || ':' || former.provider_id, former.harness_id, former.provider_id,
      COALESCE(former.model_id, ''), COALESCE(former.thinking_level, ''),
      CASE WHEN ${beyond('cost_usd')} > 0 THEN 'known' ELSE 'unavailable' END,
      ${COUNTERS.map(beyond).join(', ')}, former.first_used_at, former.last_used_at
    FROM former_usage AS former JOIN threads ON threads.id = former.thread_id AND threads.project_id = former.project_id
      LEFT JOIN harness_usage_messages AS call USING (thread_id, harness_id, provider_id)
    GROUP BY former.thread_id, former.harness_id, former.provider_id
    HAVING ${beyond('cost_usd')} > 0.000001 OR ${beyond('tokens_total')} > 0;
    DROP TABLE former_usage`);
  addUp();
}
