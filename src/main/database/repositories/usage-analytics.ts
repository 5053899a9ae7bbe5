import type { SqlValue } from '../../../lib/types/database.ts';
import type {
  CostCoverage,
  DesignQuality,
  EfficiencyKpis,
  LocalUsage,
  ModelUsageGroup,
  ProjectUsageGroup,
  UsageDay,
  UsageGroup,
  UsageRange,
} from '../../../lib/types/usage-report.ts';
import type { UsageEventFeature } from '../../../lib/types/usage.ts';
import { PROFILE_MODEL_FEATURES, PROFILE_UTILITY_FEATURES, TURN_FEATURES } from './harness-usage-repo.ts';

export interface UsageRecords {
  aggregate<T extends object>(sql: string, params: SqlValue[]): Promise<T[]>;
}

const CALENDAR_DAYS = 365;

const SUMS = 'COUNT(*) AS events, COALESCE(SUM(tokens_total), 0) AS tokens, COALESCE(SUM(cost_usd), 0) AS costUsd';
const LOCAL_DAY = "strftime('%Y-%m-%d', created_at / 1000, 'unixepoch', 'localtime')";
const IN_RANGE = 'created_at >= ? AND created_at < ?';
const MOST_FIRST = 'ORDER BY tokens DESC, events DESC, id';

const textList = (texts: readonly string[]): string => texts.map((text) => `'${text}'`).join(', ');
/** What a tool brought into the conversation is part of the next request's input, so it is never added to what models used. */
const MODEL_CALLS = `feature IN (${textList(PROFILE_MODEL_FEATURES)})`;
const UTILITY_CALLS = `feature IN (${textList(PROFILE_UTILITY_FEATURES)})`;
const TURNS = `feature IN (${textList(TURN_FEATURES)})`;

/** Everything that the Usage page shows of a range. */
export async function readLocalUsage(records: UsageRecords, range: UsageRange, now = new Date()): Promise<LocalUsage> {
  const within = [range.startAt, range.endAt];
  const activity = rollingActivityRange(range, now);
  const groups = <T extends UsageGroup>(columns: string, by: string, calls = MODEL_CALLS) =>
    records.aggregate<T>(
      `SELECT ${columns}, ${SUMS} FROM usage_events WHERE ${IN_RANGE} AND ${calls} GROUP BY ${by} ${MOST_FIRST}`,
      within,
    );
  const named = (column: string) => `COALESCE(${column}, '') AS id`;

  const [
    totals,
    coverage,
    efficiency,
    days,
    harnesses,
    providers,
    models,
    projects,
    features,
    utilities,
    designQuality,
    calendar,
  ] = await Promise.all([
    records.aggregate<LocalUsage['totals']>(
      `SELECT ${SUMS}, COALESCE(SUM(tokens_uncached_input), 0) AS uncachedInput, COALESCE(SUM(tokens_cached_input), 0) AS cachedInput,
      COALESCE(SUM(tokens_cache_write), 0) AS cacheWrite, COALESCE(SUM(tokens_output), 0) AS output, COALESCE(SUM(tokens_reasoning), 0) AS reasoning,
      COUNT(*) FILTER (WHERE success = 0) AS failures, COALESCE(SUM(duration_ms), 0) AS durationMs FROM usage_events WHERE ${IN_RANGE} AND ${MODEL_CALLS}`,
      within,
    ),
    records.aggregate<CostCoverage>(
      `SELECT COALESCE(SUM(cost_usd) FILTER (WHERE cost_status = 'known'), 0) AS knownUsd,
      COALESCE(SUM(cost_usd) FILTER (WHERE cost_status = 'estimated'), 0) AS estimatedUsd, COUNT(*) FILTER (WHERE cost_status = 'unavailable') AS unavailableEvents,
      COUNT(*) AS totalEvents FROM usage_events WHERE ${IN_RANGE} AND ${MODEL_CALLS}`,
      within,
    ),
    efficiencyKpis(records, range),
    records.aggregate<UsageDay>(
      `SELECT ${LOCAL_DAY} AS day, ${SUMS} FROM usage_events WHERE ${IN_RANGE} AND ${MODEL_CALLS} GROUP BY day ORDER BY day`,
      within,
    ),
    groups(named('harness_id'), 'harness_id'),
    groups(named('provider_id'), 'provider_id'),
    groups<ModelUsageGroup>(
      `${named('model_id')}, COALESCE(harness_id, '') AS harnessId, COALESCE(provider_id, '') AS providerId`,
      'model_id, harness_id, provider_id',
    ),
    groups<ProjectUsageGroup>(`${named('project_id')}, COALESCE(MAX(project_name), '') AS name`, 'project_id'),
    groups<UsageGroup & { id: UsageEventFeature }>('feature AS id', 'feature', `(${MODEL_CALLS} OR ${UTILITY_CALLS})`),
    groups('COALESCE(utility_id, feature) AS id', 'COALESCE(utility_id, feature)', UTILITY_CALLS),
    records.aggregate<DesignQuality>(
      `SELECT harness, provider, model, COUNT(*) AS samples, ROUND(AVG(score), 2) AS score FROM design_reviews
      WHERE ${IN_RANGE} GROUP BY harness, provider, model ORDER BY score DESC, samples DESC`,
      within,
    ),
    records.aggregate<{ day: string; turns: number }>(
      `SELECT ${LOCAL_DAY} AS day, COUNT(*) AS turns FROM usage_events WHERE ${IN_RANGE} AND ${TURNS} GROUP BY day ORDER BY day`,
      [activity.startAt, activity.endAt],
    ),
  ]);
  // A sum over no rows still answers one row.
  return {
    range,
    totals: totals[0]!,
    coverage: coverage[0]!,
    efficiency,
    days,
    harnesses,
    providers,
    models,
    projects,
    features,
    utilities,
    designQuality,
    activity: { range: activity, days: calendar },
  };
}

export function efficiencyKpis(records: UsageRecords, { startAt, endAt }: UsageRange): Promise<EfficiencyKpis> {
  return readKpis(records, IN_RANGE, [startAt, endAt]);
}

export function efficiencyKpisForThread(records: UsageRecords, threadId: string): Promise<EfficiencyKpis> {
  return readKpis(records, 'thread_id = ?', [threadId]);
}

/** A turn that failed says nothing about how much work costs, so it only counts as one that failed. */
async function readKpis(records: UsageRecords, where: string, params: SqlValue[]): Promise<EfficiencyKpis> {
  const ended = (expression: string) => `${expression} FILTER (WHERE success = 1)`;
  const [kpis] = await records.aggregate<EfficiencyKpis>(
    `SELECT ${ended('COUNT(*)')} AS turns, ${ended('AVG(cost_usd)')} AS costPerTurnUsd,
    ${ended('AVG(tokens_total)')} AS tokensPerTurn, ${ended('AVG(tokens_output)')} AS outputTokensPerTurn, ${ended('AVG(duration_ms)')} AS durationPerTurnMs,
    ${ended('SUM(tokens_cached_input)')} * 1.0 / NULLIF(${ended('SUM(COALESCE(tokens_cached_input, 0) + COALESCE(tokens_uncached_input, 0))')}, 0) AS cachedInputShare,
    AVG(success) AS successShare FROM usage_events WHERE ${where} AND ${TURNS}`,
    params,
  );
  return kpis!;
}

/** The year that ends with the selected range, or with today where that shows the range as well. */
export function rollingActivityRange({ endAt }: UsageRange, now = new Date()): UsageRange {
  const midnight = (at: Date, days: number): number =>
    new Date(at.getFullYear(), at.getMonth(), at.getDate() + days).getTime();
  const tomorrow = midnight(now, 1);
  const end = endAt <= midnight(new Date(tomorrow), -CALENDAR_DAYS) ? endAt : tomorrow;
  return { startAt: midnight(new Date(end), -CALENDAR_DAYS), endAt: end };
}
