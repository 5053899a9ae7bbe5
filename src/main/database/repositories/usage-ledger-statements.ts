import type { SqlValue, Statement } from '../../../lib/types/database.ts';
import type { UsageEvent } from '../../../lib/types/usage.ts';

const THREAD_PROJECT_NAME =
  'SELECT projects.name FROM threads JOIN projects ON projects.id = threads.project_id WHERE threads.id = ?';

/** What a provider calls its total may mean anything; the comparable one falls back on the categories it reported. */
export function accountedTokenTotal({
  tokensTotal,
  rawTotal,
  tokens,
}: Pick<UsageEvent, 'tokensTotal' | 'rawTotal' | 'tokens'>): number | null {
  const reported = [
    tokens.uncachedInput,
    tokens.cachedInput,
    tokens.cacheWrite,
    tokens.output,
    tokens.reasoning,
  ].filter((count) => count !== null);
  return tokensTotal ?? rawTotal ?? (reported.length === 0 ? null : reported.reduce((sum, count) => sum + count, 0));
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

const COUNTERS = [
  'message_count',
  'cost_usd',
  'tokens_in',
  'tokens_out',
  'tokens_reasoning',
  'tokens_cache_read',
  'tokens_cache_write',
  'tokens_total',
  'duration_ms',
];

/**
 * By id, so that of messages which are counted already nothing but the index is read. Tokens without their normalized
 * form are a running figure, which the turn's last message tells again.
 */
const UNCOUNTED = `message.id IN (SELECT id FROM agent_messages WHERE thread_id = ? EXCEPT SELECT message_id FROM harness_usage_messages WHERE thread_id = ?)
    AND message.role = 'assistant' AND message.completed_at IS NOT NULL AND message.harness_id IS NOT NULL
    AND (message.normalized_usage_json IS NOT NULL OR message.cost IS NOT NULL)`;

const token = (name: string) => `COALESCE(json_extract(message.tokens_json, '$.${name}'), 0)`;
const MESSAGE_COUNTERS = `1, COALESCE(message.cost, 0), ${['input', 'output', 'reasoning', 'cacheRead', 'cacheWrite', 'total'].map(token).join(', ')},
      MAX(0, message.completed_at - message.created_at), message.created_at, message.completed_at`;
const ADD_UP = [
  ...COUNTERS.map((name) => `${name} = ${name} + excluded.${name}`),
  'first_used_at = MIN(first_used_at, excluded.first_used_at)',
  'last_used_at = MAX(last_used_at, excluded.last_used_at)',
].join(', ');
const COUNTER_COLUMNS = [...COUNTERS, 'first_used_at', 'last_used_at'].join(', ');

/** Adds a thread's finished messages to its totals, each of them once and for all. */
export function accumulateStatements(threadId: string): Statement[] {
  const params = [threadId, threadId];
  return [
    {
      sql: `INSERT INTO harness_usage (project_id, thread_id, harness_id, provider_id, model_id, thinking_level, ${COUNTER_COLUMNS})
        SELECT thread.project_id, thread.id, message.harness_id, COALESCE(message.provider_id, ''), message.model_id, message.thinking_level, ${MESSAGE_COUNTERS}
        FROM agent_messages AS message JOIN threads AS thread ON thread.id = message.thread_id WHERE ${UNCOUNTED} ORDER BY message.completed_at
        ON CONFLICT (project_id, thread_id, harness_id, provider_id) DO UPDATE
          SET model_id = excluded.model_id, thinking_level = excluded.thinking_level, ${ADD_UP}`,
      params,
    },
    {
      sql: `INSERT INTO harness_usage_models (thread_id, harness_id, provider_id, model_id, thinking_level, ${COUNTER_COLUMNS})
        SELECT message.thread_id, message.harness_id, COALESCE(message.provider_id, ''), COALESCE(message.model_id, ''), COALESCE(message.thinking_level, ''), ${MESSAGE_COUNTERS}
        FROM agent_messages AS message WHERE ${UNCOUNTED}
        ON CONFLICT (thread_id, harness_id, provider_id, model_id, thinking_level) DO UPDATE SET ${ADD_UP}`,
      params,
    },
    {
      sql: `INSERT INTO harness_usage_messages (thread_id, message_id) SELECT message.thread_id, message.id FROM agent_messages AS message WHERE ${UNCOUNTED}`,
      params,
    },
  ];
}
