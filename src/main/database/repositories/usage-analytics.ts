/*
 * Turns the rows of `usage_events`, and for the report also `design_reviews`, into the figures of
 * a usage report. `readLocalUsage` reads the range as cells, one for each combination of the
 * grouping columns, and then sums those cells in memory by harness, provider, model and so on.
 * Days, turn efficiency and design scores come from statements of their own. Nothing is kept
 * between calls: SQL goes out through the `UsageRecords` handed in, and ranges include their start
 * but not their end. Unknown tokens and costs travel as null, apart from zero.
 */
import type { SqlValue } from '../../../lib/types/database.ts';
import { localDay, localMidnight } from '../../../lib/formats/local-day.ts';
import type {
  DesignQuality,
  EfficiencyKpis,
  LocalUsage,
  UsageDay,
  UsageRange,
  UsageSum,
  UsageTotals,
} from '../../../lib/types/providers/usage-report.ts';
import type { UsageEventFeature } from '../../../lib/types/usage.ts';
import { MODEL_CALLS } from './harness-usage-repo.ts';
import { TURN_FEATURES } from './usage-ledger-statements.ts';

/**
 * Rows are typed by the caller's word alone, so the column aliases in the SQL must match the
 * fields of `T`.
 */
export interface UsageRecords {
  aggregate<T extends object>(sql: string, params: SqlValue[]): Promise<T[]>;
}

const CALENDAR_DAYS = 365;

/** SQL's sum of nothing but NULLs is NULL: unknown stays unknown. */
const SUMS = `COUNT(*) AS events, SUM(tokens_total) AS tokens, SUM(cost_usd) AS costUsd,
  TOTAL(cost_usd) FILTER (WHERE cost_status = 'estimated') AS estimatedUsd`;
/**
 * Takes two parameters, start before end. An event at exactly `endAt` belongs to the following
 * range, so adjoining ranges count nothing twice.
 */
const IN_RANGE = 'created_at >= ? AND created_at < ?';

/** The plus keeps the planner on the index of time, in whose order the rows also lie in the file. */
const TURNS = `+feature IN (${TURN_FEATURES.map((feature) => `'${feature}'`).join(', ')})`;

/** The calls that are alike in all that the page groups by. */
interface UsageCell extends UsageTotals {
  feature: UsageEventFeature;
  harnessId: string;
  providerId: string;
  modelId: string;
  projectId: string;
  projectName: string;
  /**
   * Empty for a model's own call, otherwise the tool that the row is booked on; `readLocalUsage`
   * splits the cells by it.
   */
  utilityId: string;
  /**
   * Rows without a cost: of 10 rows with 7 priced ones, `COUNT(*) - COUNT(cost_usd)` gives 3, as
   * counting a column skips NULL.
   */
  unpriced: number;
}

/**
 * Grouping goes by the raw columns, while the output turns NULL into ''. Two cells may therefore
 * look alike, and a renamed project has one cell per name; `groupsOf` joins them later.
 */
const CELLS = `SELECT feature, COALESCE(harness_id, '') AS harnessId, COALESCE(provider_id, '') AS providerId,
  COALESCE(model_id, '') AS modelId, COALESCE(project_id, '') AS projectId, COALESCE(project_name, '') AS projectName,
  COALESCE(utility_id, '') AS utilityId, ${SUMS}, SUM(tokens_uncached_input) AS uncachedInput,
  SUM(tokens_cached_input) AS cachedInput, SUM(tokens_cache_write) AS cacheWrite, SUM(tokens_output) AS output,
  SUM(tokens_reasoning) AS reasoning, COUNT(*) - SUM(success) AS failures, SUM(duration_ms) AS durationMs,
  COUNT(*) - COUNT(cost_usd) AS unpriced, COUNT(*) - COUNT(tokens_total) AS uncounted
  FROM usage_events WHERE ${IN_RANGE}
  GROUP BY model_id, project_id, +feature, harness_id, provider_id, utility_id, project_name`;

/** Everything that the Usage page shows of a range. One pass over its rows gives all groups. */
export async function readLocalUsage(records: UsageRecords, range: UsageRange, now = new Date()): Promise<LocalUsage> {
  const within = [range.startAt, range.endAt];
  const activity = rollingActivityRange(range, now);
  // The reads don't depend on each other. If one fails, the whole report fails.
  const [cells, efficiency, days, calendar, designQuality] = await Promise.all([
    records.aggregate<UsageCell>(CELLS, within),
    efficiencyKpis(records, range),
    byDay<UsageDay>(records, range, SUMS, MODEL_CALLS),
    byDay<{ day: string; turns: number }>(records, activity, 'COUNT(*) AS turns', TURNS),
    records.aggregate<DesignQuality>(
      `SELECT harness, provider, model, COUNT(*) AS samples, ROUND(AVG(score), 2) AS score FROM design_reviews
      WHERE ${IN_RANGE} GROUP BY harness, provider, model ORDER BY score DESC, samples DESC`,
      within,
    ),
  ]);
  // What a tool brought into the conversation is part of the next request's input, so it is never added to what models used.
  const calls = cells.filter(({ utilityId }) => utilityId === '');
  const tools = cells.filter(({ utilityId }) => utilityId !== '');
  const totals = totalsOf(calls);
  // The last name met wins for a project. The name is part of the key in `groupsOf`, so taking it
  // from the cell would split a renamed project into two entries.
  const projectNames = new Map(calls.map(({ projectId, projectName }) => [projectId, projectName]));
  // `features` is grouped from all cells, tools included, so its sums can exceed `totals`, which
  // covers model calls alone. The known cost is what remains after the estimated part: 5 in all
  // with 2 estimated gives 3, and unknown costs give 0.
  return {
    range,
    totals,
    coverage: {
      knownUsd: Math.max(0, (totals.costUsd ?? 0) - totals.estimatedUsd),
      estimatedUsd: totals.estimatedUsd,
      unavailableEvents: sumOf(calls, 'unpriced') ?? 0,
      totalEvents: totals.events,
    },
    efficiency,
    days,
    harnesses: groupsOf(calls, ({ harnessId }) => ({ id: harnessId })),
    providers: groupsOf(calls, ({ providerId }) => ({ id: providerId })),
    models: groupsOf(calls, ({ modelId, harnessId, providerId }) => ({ id: modelId, harnessId, providerId })),
    projects: groupsOf(calls, ({ projectId }) => ({ id: projectId, name: projectNames.get(projectId) ?? '' })),
    features: groupsOf(cells, ({ feature }) => ({ id: feature })),
    utilities: groupsOf(tools, ({ utilityId }) => ({ id: utilityId })),
    designQuality,
    activity: { range: activity, days: calendar },
  };
}

/** Days are handed in as ranges: turning every row's time into a local date costs several times the read. */
function byDay<T extends object>(records: UsageRecords, range: UsageRange, sums: string, calls: string): Promise<T[]> {
  const days: [day: string, startAt: number, endAt: number][] = [];
  // The first and last slices may be partial: Monday 10:00 to Wednesday 06:00 gives Monday from
  // 10:00, all of Tuesday, and Wednesday until 06:00. Going from midnight to midnight rather than
  // by 24 hours keeps days right when the clocks change.
  for (let at = range.startAt; at < range.endAt;) {
    const next = Math.min(localMidnight(new Date(at), 1), range.endAt);
    days.push([localDay(new Date(at)), at, next]);
    at = next;
  }
  // CROSS JOIN makes SQLite loop over the days outside and look up events inside. A day without
  // matching events yields no row. `sums` and `calls` become part of the SQL text, so they must be
  // constants, never input.
  return records.aggregate<T>(
    `SELECT days.value ->> 0 AS day, ${sums} FROM json_each(?) AS days CROSS JOIN usage_events
    WHERE created_at >= days.value ->> 1 AND created_at < days.value ->> 2 AND ${calls} GROUP BY days.rowid`,
    [JSON.stringify(days)],
  );
}

function groupsOf<Name extends { id: string }>(
  cells: UsageCell[],
  nameOf: (cell: UsageCell) => Name,
): (Name & UsageSum)[] {
  // The whole name is the key, so one model id under two harnesses stays two groups. The largest
  // token sum comes first, with unknown counted as 0; ties go by events, then by id.
  return [...Map.groupBy(cells, (cell) => JSON.stringify(nameOf(cell))).values()]
    .flatMap((group) => group.slice(0, 1).map((first) => ({ ...nameOf(first), ...sumsOf(group) })))
    .sort((a, b) => (b.tokens ?? 0) - (a.tokens ?? 0) || b.events - a.events || a.id.localeCompare(b.id));
}

function sumsOf(cells: readonly UsageCell[]): UsageSum {
  return {
    events: sumOf(cells, 'events') ?? 0,
    tokens: sumOf(cells, 'tokens'),
    costUsd: sumOf(cells, 'costUsd'),
    estimatedUsd: sumOf(cells, 'estimatedUsd') ?? 0,
  };
}

function totalsOf(cells: readonly UsageCell[]): UsageTotals {
  return {
    ...sumsOf(cells),
    uncachedInput: sumOf(cells, 'uncachedInput'),
    cachedInput: sumOf(cells, 'cachedInput'),
    cacheWrite: sumOf(cells, 'cacheWrite'),
    output: sumOf(cells, 'output'),
    reasoning: sumOf(cells, 'reasoning'),
    uncounted: sumOf(cells, 'uncounted') ?? 0,
    failures: sumOf(cells, 'failures') ?? 0,
    durationMs: sumOf(cells, 'durationMs') ?? 0,
  };
}

/** Null when no cell has the figure. */
function sumOf(cells: readonly UsageCell[], figure: keyof UsageTotals | 'unpriced'): number | null {
  // Null cells are skipped: null, 2 and 3 give 5, while null and null stay null. Callers that need
  // a number add `?? 0`.
  return cells.reduce<number | null>((sum, cell) => (cell[figure] === null ? sum : (sum ?? 0) + cell[figure]), null);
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
  // AVG passes over NULL, so a turn of unknown cost doesn't pull the average down. The factor 1.0
  // prevents integer division: 300 cached and 100 uncached tokens give 0.75. NULLIF makes the
  // share NULL when there was no input. `successShare` has no filter, as it needs the failed turns
  // too.
  const [kpis] = await records.aggregate<EfficiencyKpis>(
    `SELECT ${ended('COUNT(*)')} AS turns, ${ended('AVG(cost_usd)')} AS costPerTurnUsd,
    ${ended('AVG(tokens_total)')} AS tokensPerTurn, ${ended('AVG(tokens_output)')} AS outputTokensPerTurn, ${ended('AVG(duration_ms)')} AS durationPerTurnMs,
    ${ended('SUM(tokens_cached_input)')} * 1.0 / NULLIF(${ended('SUM(COALESCE(tokens_cached_input, 0) + COALESCE(tokens_uncached_input, 0))')}, 0) AS cachedInputShare,
    AVG(success) AS successShare FROM usage_events WHERE ${where} AND ${TURNS}`,
    params,
  );
  // An aggregate without GROUP BY returns one row even when nothing matches; `turns` is then 0 and
  // the averages are null.
  return kpis!;
}

/** The year that ends with the selected range, or with today where that shows the range as well. */
export function rollingActivityRange({ endAt }: UsageRange, now = new Date()): UsageRange {
  const tomorrow = localMidnight(now, 1);
  // A range that ended 30 days ago keeps the year that runs through today; one that ended 400 days
  // ago lies before that year, so the year ends where the range does.
  const end = endAt <= localMidnight(new Date(tomorrow), -CALENDAR_DAYS) ? endAt : tomorrow;
  return { startAt: localMidnight(new Date(end), -CALENDAR_DAYS), endAt: end };
}
