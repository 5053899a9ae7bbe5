/*
 * Brings an existing `usage_events` table up to the current schema and corrects the token counts
 * and prices already stored in it. The schema steps read the table through `connection`, have the
 * host run their writes, and turn a result that is not `ok` into a thrown error. When the table
 * must change they share one rebuild: rename, create, copy, drop, index. The two repairs work
 * synchronously on `connection` itself. The price repair takes its rows from a SELECT through
 * validation and the pricing service to an UPDATE, and does nothing without usable price entries.
 */
import type { DatabaseSync } from 'node:sqlite';
import type { Row, Statement, WorkerWriteResult } from '../../lib/types/database.ts';
import { USAGE_EVENT_FEATURES } from '../../lib/types/usage.ts';
import type { CostStatus, PricingProvenance, TokenRates } from '../../lib/types/usage.ts';
import { isRecord } from '../../lib/validation.ts';
import type { Log } from '../base/logger.ts';
import { tableColumns, tableExists, tableSql } from './migrations/migration-helpers.ts';
import { USAGE_EVENTS_COLUMNS_SQL, USAGE_EVENTS_INDEXES_SQL } from './schema/usage.ts';

/**
 * Used both by a rebuild and on its own for a table that already has the right shape, so it has to
 * tolerate an index that exists.
 */
const PROJECT_INDEX_SQL =
  'CREATE INDEX IF NOT EXISTS idx_usage_events_project ON usage_events (project_id, created_at, id)';

/** Writes on the maintenance worker: these steps copy the whole ledger. */
export interface LedgerHost {
  logger: Log;
  execute(sql: string): Promise<WorkerWriteResult>;
  transaction(statements: Statement[]): Promise<WorkerWriteResult>;
}

/** `connection` only reads the schema. */
export type LedgerStep = (host: LedgerHost, connection: DatabaseSync) => Promise<void>;

/** Frees the ledger from the rows it names, whose deletion once took its own rows along, and notes each event's project in it. */
export async function applyIndependentUsageLedger(host: LedgerHost, connection: DatabaseSync): Promise<void> {
  const columns = tableColumns(connection, 'usage_events');
  const hasProject = columns.has('project_id') && columns.has('project_name');
  const hasForeignKey = connection.prepare('PRAGMA foreign_key_list(usage_events)').get() !== undefined;
  // Both conditions must hold to skip the copy. A table with the project columns but a foreign key
  // left is still rebuilt, because the key goes away only with the table that declares it.
  if (hasProject && !hasForeignKey) {
    const indexed = await host.execute(PROJECT_INDEX_SQL);
    if (!indexed.ok) throw new Error(indexed.error || 'Could not index the usage ledger');
    return;
  }
  const names = parseColumnNames(USAGE_EVENTS_COLUMNS_SQL);
  const snapshots: Record<string, string> = { project_id: 'thread.project_id', project_name: 'project.name' };
  // Builds one SELECT expression for each column of the current schema, in the same order as the
  // INSERT list. For `project_id` this gives `thread.project_id` if the old table lacks the column
  // and `COALESCE(event.project_id, thread.project_id)` if it has it, so a project noted earlier
  // wins over the thread's present one. Any other column must exist in the old table, or the copy
  // fails.
  const values = names.map((name) => {
    const stored = `event.${name}`;
    const snapshot = snapshots[name];
    if (!snapshot) return stored;
    return columns.has(name) ? `COALESCE(${stored}, ${snapshot})` : snapshot;
  });
  // The left joins keep events whose thread or project is gone. Their snapshot is then NULL, where
  // an inner join would drop the event from the ledger.
  const rebuilt = await host.transaction(
    rebuildStatements(
      'usage_events_legacy',
      `INSERT INTO usage_events (${names.join(', ')})
    SELECT ${values.join(', ')} FROM usage_events_legacy AS event
      LEFT JOIN threads AS thread ON thread.id = event.thread_id
      LEFT JOIN projects AS project ON project.id = thread.project_id`,
    ),
  );
  if (!rebuilt.ok) throw new Error(rebuilt.error || 'Could not migrate the usage ledger');
}

/** SQLite refuses a feature that the table's stored constraint does not list. */
export async function applyUsageEventFeatures(host: LedgerHost, connection: DatabaseSync): Promise<void> {
  const stored = tableSql(connection, 'usage_events');
  if (stored === undefined) return;
  // The quotes are part of the search, so a feature whose name is only a piece of a longer listed
  // one still counts as missing.
  const missing = USAGE_EVENT_FEATURES.filter((feature) => !stored.includes(`'${feature}'`));
  if (missing.length === 0) return;
  const present = tableColumns(connection, 'usage_events');
  // Copies only columns that both the current schema and the stored table have. A column new to
  // the schema is left out of the INSERT and takes its default, and one that the schema no longer
  // names is dropped with the old table.
  const columns = parseColumnNames(USAGE_EVENTS_COLUMNS_SQL)
    .filter((name) => present.has(name))
    .join(', ');
  const rebuilt = await host.transaction(
    rebuildStatements(
      'usage_events_feature_legacy',
      `INSERT INTO usage_events (${columns}) SELECT ${columns} FROM usage_events_feature_legacy`,
    ),
  );
  if (!rebuilt.ok) throw new Error(rebuilt.error || 'Could not migrate the usage event feature values');
  host.logger.info('Usage ledger rebuilt for new feature values', { features: missing.join(',') });
}

/** The indexes come last: the old table keeps theirs under the same names until it is dropped. */
function rebuildStatements(legacyTable: string, copySql: string): Statement[] {
  // The order matters: the rename frees the table name for the new definition, and the copy must
  // come before the drop. The index SQL is cut at each semicolon, so none may occur inside an
  // index definition; the blank piece after the last one is filtered out.
  return [
    `ALTER TABLE usage_events RENAME TO ${legacyTable}`,
    `CREATE TABLE usage_events (${USAGE_EVENTS_COLUMNS_SQL})`,
    copySql,
    `DROP TABLE ${legacyTable}`,
    ...USAGE_EVENTS_INDEXES_SQL.split(';').filter((sql) => sql.trim() !== ''),
    PROJECT_INDEX_SQL,
  ].map((sql) => ({ sql }));
}

/**
 * Relies on the layout of the schema text: one column to a line, with the table's constraints
 * after the columns. A line `created_at INTEGER NOT NULL,` gives `created_at`.
 */
export function parseColumnNames(columnsSql: string): string[] {
  const names: string[] = [];
  for (const text of columnsSql.split('\n')) {
    const line = text.trim().replace(/,$/, '');
    // Stops at the first table constraint, since a continuation line below it could start with a
    // lower-case word and pass for a column.
    if (/^(CHECK|UNIQUE|PRIMARY KEY)/.test(line)) break;
    const name = line.split(/\s/, 1)[0] ?? '';
    // Lines that start with anything but a lower-case identifier, such as blank ones or SQL
    // comments, are passed over.
    if (/^[a-z_][a-z0-9_]*$/.test(name)) names.push(name);
  }
  return names;
}

/** A row of the ledger, as its price is looked up. */
export interface LedgerRow {
  /**
   * Never empty when it comes from `ledgerRow`, and the key by which a new price is written back.
   */
  id: string;
  modelId: string | null;
  providerId: string | null;
  createdAt: number;
  costStatus: CostStatus;
  costUsd: number | null;
  tokens: Record<'uncachedInput' | 'cachedInput' | 'cacheWrite' | 'output' | 'reasoning', number | null>;
}

/**
 * The rates are in dollars per million tokens. An entry read from the cache is accepted only if
 * its `id` contains a slash.
 */
export interface PriceEntry extends TokenRates {
  id: string;
}

/** Prices as the pricing service last stored them, which is not running yet while the database opens. */
export interface UsagePricing {
  /**
   * Typed as unknown because stored data may have any shape; `isPriceEntry` sorts out what can be
   * used.
   */
  cachedPriceEntries(): readonly unknown[];
  /**
   * Has to run before `catalogCostForRun` is asked, so that the lookup can draw on these entries.
   */
  registerModelPricing(entries: PriceEntry[]): void;
  needsCatalogPrice(row: LedgerRow): boolean;
  /**
   * Undefined means that no price was found, and the row then stays as it is.
   */
  catalogCostForRun(row: LedgerRow): { costUsd: number; pricingProvenance: PricingProvenance } | undefined;
}

export interface UsageCostRepair {
  /**
   * Counts the rows the query selected, including those that `ledgerRow` then rejects.
   */
  scanned: number;
  repriced: number;
}

/** Gives an estimated price to the rows that were recorded with tokens and none. */
export function repairUnpricedUsageCosts(
  connection: DatabaseSync,
  logger: Log,
  pricing?: UsagePricing,
): UsageCostRepair {
  if (!tableExists(connection, 'usage_events')) return { scanned: 0, repriced: 0 };
  // A known cost of zero is a candidate too; whether it really lacks a price is left to
  // `needsCatalogPrice`. Rows already marked as estimated are not selected, so a row repaired once
  // does not come up again on the next run.
  const candidates = connection
    .prepare(`SELECT id, model_id, provider_id, tokens_uncached_input, tokens_cached_input, tokens_cache_write,
    tokens_output, tokens_reasoning, created_at, cost_status, cost_usd FROM usage_events
    WHERE cost_status = 'unavailable' OR (cost_status = 'known' AND cost_usd = 0)`)
    .all();
  const scanned = candidates.length;
  if (scanned === 0) return { scanned, repriced: 0 };

  // Without a pricing service the optional chain gives undefined, which becomes an empty list and
  // ends in the same skip as a catalog with no valid entry.
  const entries = pricing?.cachedPriceEntries().filter(isPriceEntry) ?? [];
  if (!pricing || entries.length === 0) {
    logger.info('Usage cost repair skipped: no price catalog on disk', { rowsWithoutPrice: scanned });
    return { scanned, repriced: 0 };
  }
  pricing.registerModelPricing(entries);
  const corrections = usageCostUpdates(candidates.flatMap(ledgerRow), pricing);
  if (corrections.length === 0) return { scanned, repriced: 0 };
  // The provenance is saved with the price, and the status turns to estimated even where it was
  // known with a cost of zero.
  const save = connection.prepare(
    "UPDATE usage_events SET cost_usd = ?, cost_status = 'estimated', pricing_provenance_json = ? WHERE id = ?",
  );
  for (const { id, costUsd, pricingProvenance } of corrections)
    save.run(costUsd, JSON.stringify(pricingProvenance), id);
  logger.info('Usage cost repair completed', { scanned, repriced: corrections.length });
  return { scanned, repriced: corrections.length };
}

/**
 * Only computes the corrections and leaves the writing to the caller. Rows that need no price, or
 * for which none is found, are missing from the result.
 */
export function usageCostUpdates(
  rows: LedgerRow[],
  pricing: UsagePricing,
): { id: string; costUsd: number; pricingProvenance: PricingProvenance }[] {
  return rows.flatMap((row) => {
    const cost = pricing.needsCatalogPrice(row) ? pricing.catalogCostForRun(row) : undefined;
    return cost ? [{ id: row.id, ...cost }] : [];
  });
}

/**
 * OpenCode and agents that were added count thinking apart from output, and were recorded like that; estimates left it out. Where no
 * total was told, thinking counted twice.
 */
export function repairRecordedTokens(connection: DatabaseSync): void {
  // `rate('input')` reads `$.rates.inputUsdPer1M` from the provenance stored with the row, so a
  // cost is worked out again at the rates it was first estimated with.
  const rate = (name: string) => `json_extract(pricing_provenance_json, '$.rates.${name}UsdPer1M')`;
  // Must run only once on a ledger, since another pass would add the reasoning tokens to the
  // output again. SQLite evaluates every SET expression on the old row, so the cost still sees the
  // output without reasoning: 1,000 input at 3, 200 output at 15 and 100 reasoning at 15 give
  // 7,500 / 1,000,000 = 0.0075. A missing rate makes the sum NULL and keeps the old cost. The
  // second UPDATE comes after the first because its total uses the corrected output.
  connection.exec(`
    UPDATE usage_events SET tokens_output = COALESCE(tokens_output, 0) + tokens_reasoning,
      cost_usd = CASE WHEN cost_status = 'estimated' AND json_valid(pricing_provenance_json) THEN COALESCE(ROUND((
        COALESCE(tokens_uncached_input, 0) * ${rate('input')} + COALESCE(tokens_cached_input, 0) * ${rate('cacheRead')}
        + COALESCE(tokens_cache_write, 0) * ${rate('cacheWrite')} + COALESCE(tokens_output, 0) * ${rate('output')}
        + tokens_reasoning * ${rate('reasoning')}) / 1000000.0, 6), cost_usd) ELSE cost_usd END
    WHERE tokens_reasoning > 0 AND CASE WHEN json_valid(raw_provider_usage_json) THEN
      json_type(raw_provider_usage_json, '$.cache') = 'object' OR json_type(raw_provider_usage_json, '$.thoughtTokens') IS NOT NULL END;
    UPDATE usage_events SET tokens_total = COALESCE(tokens_uncached_input, 0) + COALESCE(tokens_cached_input, 0)
      + COALESCE(tokens_cache_write, 0) + COALESCE(tokens_output, 0)
    WHERE tokens_reasoning > 0 AND raw_total IS NULL;`);
}

function isPriceEntry(value: unknown): value is PriceEntry {
  if (!isRecord(value) || typeof value.id !== 'string' || !value.id.includes('/')) return false;
  // All five rates are required, because one that is missing would turn a computed cost into NaN.
  return ['inputUsdPer1M', 'outputUsdPer1M', 'cacheReadUsdPer1M', 'cacheWriteUsdPer1M', 'reasoningUsdPer1M'].every(
    (price) => typeof value[price] === 'number',
  );
}

/**
 * Returns a list of one or none, so that `flatMap` drops rows without a usable id.
 */
function ledgerRow(row: Row): LedgerRow[] {
  if (typeof row.id !== 'string' || row.id === '') return [];
  const text = (value: unknown) => (typeof value === 'string' ? value : null);
  // Fractions and other types become null instead of being rounded: 12 stays 12, while 12.5 counts
  // as not recorded.
  const whole = (value: unknown) => (typeof value === 'number' && Number.isInteger(value) ? value : null);
  return [
    {
      id: row.id,
      modelId: text(row.model_id),
      providerId: text(row.provider_id),
      createdAt: whole(row.created_at) ?? 0,
      costStatus: row.cost_status === 'known' || row.cost_status === 'estimated' ? row.cost_status : 'unavailable',
      costUsd: typeof row.cost_usd === 'number' && Number.isFinite(row.cost_usd) ? row.cost_usd : null,
      tokens: {
        uncachedInput: whole(row.tokens_uncached_input),
        cachedInput: whole(row.tokens_cached_input),
        cacheWrite: whole(row.tokens_cache_write),
        output: whole(row.tokens_output),
        reasoning: whole(row.tokens_reasoning),
      },
    },
  ];
}
