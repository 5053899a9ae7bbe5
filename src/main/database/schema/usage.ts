/*
 * Composes the SQL text that creates the usage tables, their indexes and the `usage_events`
 * ledger. The names in `COUNTERS` become column lines that three tables share, and the list of
 * features becomes a CHECK, so a feature name must hold no single quote. In the ledger an
 * unreported token count stays NULL, which its CHECK lets through, so unknown differs from 0. A
 * cost and its pricing stand or fall with `cost_status`, and a second row for the same turn,
 * feature, call and attempt is refused. Each statement has IF NOT EXISTS, so a changed column here
 * does not reach a table that already exists.
 */
import { USAGE_EVENT_FEATURES } from '../../../lib/types/usage.ts';

/** What the tables of a thread's usage count. */
export const COUNTERS = [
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
 * Turns each counter into one column line: `message_count` gives `message_count INTEGER NOT NULL
 * DEFAULT 0,` and `cost_usd` alone gives REAL, since it holds fractions. Every line ends in a
 * comma, the last one too, so the text must be followed by another column; in the three tables
 * that is `first_used_at`. NOT NULL with the default 0 lets an insert leave a counter out, and
 * lets a sum add to it without a NULL swallowing the result. A name added to `COUNTERS` enters all
 * three CREATE TABLE texts at once.
 */
const COUNTERS_SQL = COUNTERS.map(
  (name) => `  ${name} ${name === 'cost_usd' ? 'REAL' : 'INTEGER'} NOT NULL DEFAULT 0,`,
).join('\n');

/** One column a line and the table constraints last: a rebuild of the ledger reads the column names from this text. */
export const USAGE_EVENTS_COLUMNS_SQL = `  id TEXT PRIMARY KEY NOT NULL,
  thread_id TEXT NOT NULL,
  parent_turn_id TEXT NOT NULL,
  project_id TEXT,
  project_name TEXT,
  feature_call_id TEXT NOT NULL,
  attempt INTEGER NOT NULL CHECK (attempt >= 1),
  feature TEXT NOT NULL CHECK (feature IN (${USAGE_EVENT_FEATURES.map((feature) => `'${feature}'`).join(',')})),
  harness_id TEXT,
  account_id TEXT,
  provider_id TEXT,
  model_id TEXT,
  thinking_level TEXT,
  utility_id TEXT,
  raw_provider_usage_json TEXT NOT NULL DEFAULT '{}',
  tokens_uncached_input INTEGER CHECK (tokens_uncached_input >= 0),
  tokens_cached_input INTEGER CHECK (tokens_cached_input >= 0),
  tokens_cache_write INTEGER CHECK (tokens_cache_write >= 0),
  tokens_output INTEGER CHECK (tokens_output >= 0),
  tokens_reasoning INTEGER CHECK (tokens_reasoning >= 0),
  tokens_total INTEGER CHECK (tokens_total >= 0),
  raw_total INTEGER CHECK (raw_total >= 0),
  total_semantics TEXT NOT NULL CHECK (total_semantics IN ('includes_cache','excludes_cache','categories_may_overlap','provider_defined','unavailable')),
  cost_usd REAL,
  cost_status TEXT NOT NULL CHECK (cost_status IN ('known','estimated','unavailable')),
  pricing_provenance_json TEXT,
  tool_fee_usd REAL CHECK (tool_fee_usd >= 0),
  success INTEGER NOT NULL CHECK (success IN (0, 1)),
  retry_cause TEXT,
  duration_ms INTEGER NOT NULL DEFAULT 0 CHECK (duration_ms >= 0),
  created_at INTEGER NOT NULL,
  CHECK ((cost_status = 'unavailable' AND cost_usd IS NULL AND pricing_provenance_json IS NULL)
    OR (cost_status IN ('known','estimated') AND cost_usd IS NOT NULL AND cost_usd >= 0 AND pricing_provenance_json IS NOT NULL)),
  UNIQUE (parent_turn_id, feature, feature_call_id, attempt)`;

/** Split at its semicolons by the rebuild of the ledger, so no comment may stand in it. */
export const USAGE_EVENTS_INDEXES_SQL = `
CREATE INDEX IF NOT EXISTS idx_usage_events_thread ON usage_events (thread_id, created_at, id);
CREATE INDEX IF NOT EXISTS idx_usage_events_parent_turn ON usage_events (parent_turn_id, feature, created_at);
CREATE INDEX IF NOT EXISTS idx_usage_events_feature_timestamp ON usage_events (feature, created_at);
CREATE INDEX IF NOT EXISTS idx_usage_events_analytics_range ON usage_events (created_at, feature, harness_id, account_id, provider_id, model_id, thinking_level);`;

/**
 * A thread's totals (`harness_usage` by provider, `harness_usage_models` by model) are the sums of its `harness_usage_messages`:
 * what each of its recorded calls used. These stay when the ledger is cleared, and go with the thread.
 */
export const USAGE_SQL = `
CREATE TABLE IF NOT EXISTS harness_usage (
  project_id TEXT NOT NULL,
  thread_id TEXT NOT NULL,
  harness_id TEXT NOT NULL,
  provider_id TEXT NOT NULL,
  model_id TEXT,
  thinking_level TEXT,
${COUNTERS_SQL}
  first_used_at INTEGER NOT NULL,
  last_used_at INTEGER NOT NULL,
  PRIMARY KEY (project_id, thread_id, harness_id, provider_id)
);
CREATE INDEX IF NOT EXISTS idx_harness_usage_thread ON harness_usage (thread_id, last_used_at DESC, harness_id);
CREATE INDEX IF NOT EXISTS idx_harness_usage_harness ON harness_usage (harness_id);
CREATE TABLE IF NOT EXISTS harness_usage_messages (
  thread_id TEXT NOT NULL REFERENCES threads(id) ON DELETE CASCADE,
  message_id TEXT NOT NULL,
  harness_id TEXT NOT NULL DEFAULT '',
  provider_id TEXT NOT NULL DEFAULT '',
  model_id TEXT NOT NULL DEFAULT '',
  thinking_level TEXT NOT NULL DEFAULT '',
  cost_status TEXT NOT NULL DEFAULT 'unavailable',
${COUNTERS_SQL}
  first_used_at INTEGER NOT NULL DEFAULT 0,
  last_used_at INTEGER NOT NULL DEFAULT 0,
  PRIMARY KEY (thread_id, message_id)
);
CREATE INDEX IF NOT EXISTS idx_harness_usage_messages_thread ON harness_usage_messages (thread_id);
CREATE TABLE IF NOT EXISTS harness_usage_models (
  thread_id TEXT NOT NULL REFERENCES threads(id) ON DELETE CASCADE,
  harness_id TEXT NOT NULL,
  provider_id TEXT NOT NULL,
  model_id TEXT NOT NULL DEFAULT '',
  thinking_level TEXT NOT NULL DEFAULT '',
${COUNTERS_SQL}
  first_used_at INTEGER NOT NULL,
  last_used_at INTEGER NOT NULL,
  PRIMARY KEY (thread_id, harness_id, provider_id, model_id, thinking_level)
);
CREATE INDEX IF NOT EXISTS idx_harness_usage_models_thread ON harness_usage_models (thread_id);
CREATE INDEX IF NOT EXISTS idx_harness_usage_models_harness ON harness_usage_models (harness_id);
CREATE TABLE IF NOT EXISTS usage_events (
${USAGE_EVENTS_COLUMNS_SQL}
);
${USAGE_EVENTS_INDEXES_SQL}
`;
