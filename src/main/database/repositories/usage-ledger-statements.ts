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

const token = (name: string) => `COALESCE(json_extract(message.tokens_json, '$.${name}'), 0)`;
const ADD_UP = [
  ...COUNTERS.map((name) => `${name} = ${name} + excluded.${name}`),
  'first_used_at = MIN(first_used_at, excluded.first_used_at)',
  'last_used_at = MAX(last_used_at, excluded.last_used_at)',
].join(', ');
const COUNTER_COLUMNS = [...COUNTERS, 'first_used_at', 'last_used_at'].join(', ');

/**
 * The thread's answers, and those of models that described its pictures, which leave no message. By id, so that of messages
 * which are counted already nothing but the index is read. Tokens without their normalized form are a running figure, which
 * the turn's last message tells again.
 */
const UNCOUNTED = `WITH spent (id, thread_id, harness_id, provider_id, model_id, thinking_level, ${COUNTER_COLUMNS}) AS (
    SELECT message.id, message.thread_id, message.harness_id, COALESCE(message.provider_id, ''), message.model_id, message.thinking_level,
      1, COALESCE(message.cost, 0), ${['input', 'output', 'reasoning', 'cacheRead', 'cacheWrite', 'total'].map(token).join(', ')},
      MAX(0, message.completed_at - message.created_at), message.created_at, message.completed_at
    FROM agent_messages AS message
    WHERE message.id IN (SELECT id FROM agent_messages WHERE thread_id = ? EXCEPT SELECT message_id FROM harness_usage_messages WHERE thread_id = ?)
      AND message.role = 'assistant' AND message.completed_at IS NOT NULL AND message.harness_id IS NOT NULL
      AND (message.normalized_usage_json IS NOT NULL OR message.cost IS NOT NULL)
    UNION ALL SELECT id, thread_id, harness_id, COALESCE(provider_id, ''), model_id, thinking_level,
      1, COALESCE(cost_usd, 0), COALESCE(tokens_uncached_input, 0) + COALESCE(tokens_cached_input, 0), COALESCE(tokens_output, 0),
      COALESCE(tokens_reasoning, 0), COALESCE(tokens_cached_input, 0), COALESCE(tokens_cache_write, 0), COALESCE(tokens_total, 0),
      duration_ms, created_at - duration_ms, created_at
    FROM usage_events
    WHERE thread_id = ? AND feature = 'image_descriptor' AND utility_id IS NULL AND harness_id IS NOT NULL
      AND id NOT IN (SELECT message_id FROM harness_usage_messages WHERE thread_id = ?)
  )`;

/** Adds what a thread has spent since to its totals, each answer once and for all. */
export function accumulateStatements(threadId: string): Statement[] {
  const params = [threadId, threadId, threadId, threadId];
  return [
    {
      sql: `${UNCOUNTED} INSERT INTO harness_usage (project_id, thread_id, harness_id, provider_id, model_id, thinking_level, ${COUNTER_COLUMNS})
        SELECT thread.project_id, thread.id, spent.harness_id, spent.provider_id, spent.model_id, spent.thinking_level, ${COUNTER_COLUMNS}
        FROM spent JOIN threads AS thread ON thread.id = spent.thread_id WHERE true ORDER BY last_used_at
        ON CONFLICT (project_id, thread_id, harness_id, provider_id) DO UPDATE
          SET model_id = excluded.model_id, thinking_level = excluded.thinking_level, ${ADD_UP}`,
      params,
    },
    {
      sql: `${UNCOUNTED} INSERT INTO harness_usage_models (thread_id, harness_id, provider_id, model_id, thinking_level, ${COUNTER_COLUMNS})
        SELECT thread_id, harness_id, provider_id, COALESCE(model_id, ''), COALESCE(thinking_level, ''), ${COUNTER_COLUMNS}
        FROM spent WHERE true
        ON CONFLICT (thread_id, harness_id, provider_id, model_id, thinking_level) DO UPDATE SET ${ADD_UP}`,
      params,
    },
    {
      sql: `${UNCOUNTED} INSERT INTO harness_usage_messages (thread_id, message_id) SELECT thread_id, id FROM spent`,
      params,
    },
  ];
}
