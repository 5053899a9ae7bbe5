import { messageTokens } from '../../../lib/conversation/message-tokens.ts';
import { CRASHED_TURN_MESSAGE } from '../../../lib/types/checkpoint.ts';
import type { SqlValue, Statement } from '../../../lib/types/database.ts';
import type { UsageEvent, UsageEventFeature } from '../../../lib/types/usage.ts';
import { COUNTERS } from '../schema/usage.ts';

const THREAD_PROJECT_NAME =
  'SELECT projects.name FROM threads JOIN projects ON projects.id = threads.project_id WHERE threads.id = ?';

/** What a provider calls its total may mean anything; the comparable one falls back on the categories it reported. */
export function accountedTokenTotal({
  tokensTotal,
  rawTotal,
  tokens,
}: Pick<UsageEvent, 'tokensTotal' | 'rawTotal' | 'tokens'>): number | null {
  const own = tokensTotal ?? rawTotal;
  const isReported = own !== null || Object.values(tokens).some((count) => count !== null);
  return isReported ? messageTokens(tokens, own).total : null;
}

/** With `ignore`, an event that is stored already, or breaks a rule of the table, is skipped without an error. */
export function insertEventStatement(event: UsageEvent, conflict: 'ignore' | 'fail'): Statement {
  const { tokens, projectId = null, pricingProvenance } = event;
  const columns: [name: string, value: SqlValue][] = [
    ['id', event.id],
    ['thread_id', event.threadId],
    ['parent_turn_id', event.parentTurnId],
    ['feature_call_id', event.featureCallId],
    ['attempt', event.attempt],
    ['feature', event.feature],
    ['harness_id', event.harnessId],
    ['account_id', event.accountId ?? null],
    ['provider_id', event.providerId],
    ['model_id', event.modelId],
    ['thinking_level', event.thinkingLevel],
    ['utility_id', event.utilityId],
    ['raw_provider_usage_json', JSON.stringify(event.rawProviderUsage)],
    ['tokens_uncached_input', tokens.uncachedInput],
    ['tokens_cached_input', tokens.cachedInput],
    ['tokens_cache_write', tokens.cacheWrite],
    ['tokens_output', tokens.output],
    ['tokens_reasoning', tokens.reasoning],
    ['tokens_total', accountedTokenTotal(event)],
    ['raw_total', event.rawTotal],
    ['total_semantics', event.totalSemantics],
    ['cost_usd', event.costUsd],
    ['cost_status', event.costStatus],
    ['pricing_provenance_json', pricingProvenance && JSON.stringify(pricingProvenance)],
    ['tool_fee_usd', event.toolFeeUsd],
    ['success', Number(event.success)],
    ['retry_cause', event.retryCause],
    ['duration_ms', Math.max(0, Math.floor(event.durationMs || 0))],
    ['created_at', event.createdAt],
  ];
  return {
    sql: `INSERT ${conflict === 'ignore' ? 'OR IGNORE ' : ''}INTO usage_events (${columns.map(([name]) => name).join(', ')}, project_id, project_name)
      VALUES (${columns.map(() => '?').join(', ')}, COALESCE(?, (SELECT project_id FROM threads WHERE id = ?)),
        COALESCE((SELECT name FROM projects WHERE id = ?), (${THREAD_PROJECT_NAME})))`,
    params: [...columns.map(([, value]) => value), projectId, event.threadId, projectId, event.threadId],
  };
}

const COUNTER_COLUMNS = [...COUNTERS, 'first_used_at', 'last_used_at'].join(', ');
const SUMS = [...COUNTERS.map((name) => `SUM(${name})`), 'MIN(first_used_at)', 'MAX(last_used_at)'].join(', ');
const ADD_UP = [
  ...COUNTERS.map((name) => `${name} = ${name} + excluded.${name}`),
  'first_used_at = MIN(first_used_at, excluded.first_used_at)',
  'last_used_at = MAX(last_used_at, excluded.last_used_at)',
].join(', ');

/** The columns of what a thread's totals hold of a call. */
export const HELD_COLUMNS = `thread_id, message_id, harness_id, provider_id, model_id, thinking_level, cost_status, ${COUNTER_COLUMNS}`;

/** The turns of the user, which the thread's own meter shows. */
export const TURN_FEATURES: readonly UsageEventFeature[] = ['main', 'assignment', 'audit'];
/** All that models do for a thread's work, its plans and side chats too, without what the app asks them for itself. */
const THREAD_FEATURES: readonly UsageEventFeature[] = [...TURN_FEATURES, 'subagent', 'ephemeral', 'image_descriptor'];

/**
 * Brings the totals of a thread, or of all, up to date with the records of their calls. One that used nothing as far as is known
 * is left out, unless the app broke off before it could know.
 */
export function accumulateStatements(threadId?: string): Statement[] {
  const [ofThread, params] = threadId === undefined ? ['true', []] : ['thread_id = ?', [threadId]];
  const statements = [
    `INSERT OR IGNORE INTO harness_usage_messages (${HELD_COLUMNS})
      SELECT thread_id, id, harness_id, COALESCE(provider_id, ''), COALESCE(model_id, ''), COALESCE(thinking_level, ''), cost_status,
        1, COALESCE(cost_usd, 0), COALESCE(tokens_uncached_input, 0) + COALESCE(tokens_cached_input, 0), COALESCE(tokens_output, 0),
        COALESCE(tokens_reasoning, 0), COALESCE(tokens_cached_input, 0), COALESCE(tokens_cache_write, 0), COALESCE(tokens_total, 0),
        duration_ms, created_at - duration_ms, created_at
      FROM usage_events
      WHERE ${ofThread} AND thread_id IN (SELECT id FROM threads) AND harness_id IS NOT NULL AND utility_id IS NULL
        AND feature IN (${THREAD_FEATURES.map((feature) => `'${feature}'`).join(', ')})
        AND (tokens_total IS NOT NULL OR cost_usd IS NOT NULL OR retry_cause = '${CRASHED_TURN_MESSAGE}')`,
    `DELETE FROM harness_usage_models WHERE ${ofThread}`,
    `INSERT INTO harness_usage_models (thread_id, harness_id, provider_id, model_id, thinking_level, ${COUNTER_COLUMNS})
      SELECT thread_id, harness_id, provider_id, model_id, thinking_level, ${SUMS}
      FROM harness_usage_messages WHERE ${ofThread} GROUP BY thread_id, harness_id, provider_id, model_id, thinking_level`,
    `DELETE FROM harness_usage WHERE ${ofThread}`,
    // In this order, so that the model used last remains.
    `INSERT INTO harness_usage (project_id, thread_id, harness_id, provider_id, model_id, thinking_level, ${COUNTER_COLUMNS})
      SELECT (SELECT project_id FROM threads WHERE id = thread_id), thread_id, harness_id, provider_id, model_id, thinking_level,
        ${COUNTER_COLUMNS}
      FROM harness_usage_models WHERE ${ofThread} ORDER BY last_used_at
      ON CONFLICT (project_id, thread_id, harness_id, provider_id) DO UPDATE
        SET model_id = excluded.model_id, thinking_level = excluded.thinking_level, ${ADD_UP}`,
  ];
  return statements.map((sql) => ({ sql, params }));
}
