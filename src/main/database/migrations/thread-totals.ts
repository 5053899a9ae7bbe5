import type { DatabaseSync } from 'node:sqlite';
import { accumulateStatements, HELD_COLUMNS } from '../repositories/usage-ledger-statements.ts';
import { COUNTERS } from '../schema/usage.ts';

/**
 * Threads once added up their messages, of which some had no price. What their totals held beyond the records, as those of a turn on
 * another machine or from before the ledger was cleared, goes on counting.
 */
export function totalThreadsFromRecords(connection: DatabaseSync): void {
  const addUp = (): void => {
    for (const { sql } of accumulateStatements()) connection.exec(sql);
  };
  const beyond = (name: string) => `MAX(0, former.${name} - COALESCE(SUM(call.${name}), 0))`;
  /** A provider's models share it as they shared all. */
  const shared = (name: string) =>
    `ROUND(rest.${name} * COALESCE(1.0 * model.${name} / NULLIF(SUM(model.${name}) OVER provider, 0), 1.0 / COUNT(*) OVER provider), ${name === 'cost_usd' ? 9 : 0})`;
  connection.exec(`CREATE TEMP TABLE former_usage AS SELECT * FROM harness_usage;
    CREATE TEMP TABLE former_models AS SELECT * FROM harness_usage_models;
    DELETE FROM harness_usage_messages`);
  addUp();
  connection.exec(`WITH rest AS (
      SELECT former.thread_id, former.harness_id, former.provider_id, former.model_id, former.thinking_level,
        former.first_used_at, former.last_used_at, ${COUNTERS.map((name) => `${beyond(name)} AS ${name}`).join(', ')}
      FROM former_usage AS former JOIN threads ON threads.id = former.thread_id AND threads.project_id = former.project_id
        LEFT JOIN harness_usage_messages AS call USING (thread_id, harness_id, provider_id)
      GROUP BY former.thread_id, former.harness_id, former.provider_id
      HAVING ${beyond('cost_usd')} > 0.000001 OR ${beyond('tokens_total')} > 0)
    INSERT INTO harness_usage_messages (${HELD_COLUMNS})
    SELECT rest.thread_id, 'earlier:' || ROW_NUMBER() OVER (PARTITION BY rest.thread_id), rest.harness_id, rest.provider_id,
      COALESCE(model.model_id, rest.model_id, ''), COALESCE(model.thinking_level, rest.thinking_level, ''),
      CASE WHEN rest.cost_usd > 0.000001 THEN 'known' ELSE 'unavailable' END, ${COUNTERS.map(shared).join(', ')},
      COALESCE(model.first_used_at, rest.first_used_at), COALESCE(model.last_used_at, rest.last_used_at)
    FROM rest LEFT JOIN former_models AS model USING (thread_id, harness_id, provider_id)
    WINDOW provider AS (PARTITION BY rest.thread_id, rest.harness_id, rest.provider_id);
    DROP TABLE former_usage;
    DROP TABLE former_models`);
  addUp();
}
