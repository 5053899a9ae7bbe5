/*
 * Reads loosely shaped usage records into token counts, costs and rate limit windows. Token
 * records pass through usageFields, which accepts snake case and camel case names, and then
 * through totals; a turn with several models is summed on the way. Limits pass through
 * rateLimitWindows, which accepts a list, a single window or a map of windows, and hands each
 * entry to rateLimitWindow. Nothing here keeps state, and values of the wrong type count as absent
 * instead of throwing.
 */
import { messageTokens } from '../../../lib/conversation/message-tokens.ts';
import type { AccountUsageReading, RateLimitWindow } from '../../../lib/types/providers/account-usage.ts';
import type { MessageTokens, NormalizedUsage } from '../../../lib/types/usage.ts';
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import { withoutAbsent } from '../../../lib/without-absent.ts';

const CATEGORIES = ['input', 'output', 'cacheRead', 'cacheWrite', 'reasoning'] as const;
type Category = (typeof CATEGORIES)[number];

/** Token categories of one usage record; reasoning is part of the output. */
export type UsageFields = Partial<Record<Category | 'rawTotal', number>> & { raw: UnknownRecord };

export interface TurnUsage {
  tokens?: MessageTokens;
  normalizedUsage?: NormalizedUsage;
  /** In US dollars. */
  cost?: number;
  contextWindow?: number;
}

/**
 * Reasoning is taken from the record's own fields first, then from the output details. The raw
 * field holds the record itself, not a copy.
 */
export function usageFields(record: unknown): UsageFields | undefined {
  if (!isRecord(record)) return undefined;
  const details = record['output_tokens_details'] ?? record['outputTokensDetails'];
  const thinking = ['thinking_tokens', 'thinkingTokens'];
  return withoutAbsent({
    input: numberIn(record, 'input_tokens', 'inputTokens'),
    output: numberIn(record, 'output_tokens', 'outputTokens'),
    cacheRead: numberIn(record, 'cache_read_input_tokens', 'cacheReadInputTokens'),
    cacheWrite: numberIn(record, 'cache_creation_input_tokens', 'cacheCreationInputTokens'),
    reasoning:
      numberIn(record, 'reasoning_tokens', 'reasoningTokens', ...thinking) ??
      (isRecord(details) ? numberIn(details, ...thinking) : undefined),
    rawTotal: numberIn(record, 'total_tokens', 'totalTokens'),
    raw: record,
  });
}

/** The tokens of one message; nothing when it used none. */
export function tokenUsage(usage: unknown): MessageTokens | undefined {
  const fields = usageFields(usage);
  return fields && totals(fields);
}

/** How much of its context a conversation fills after a request with this usage. */
export function contextTokens(usage: unknown): number | undefined {
  return tokenUsage(usage)?.total;
}

/** Sums the usage of a turn's models. */
export function aggregateModelUsage(modelUsage: unknown): TurnUsage {
  const entries = modelUsageRecords(modelUsage);
  // A category stays undefined until some entry gives it a number, so one that was never reported
  // can be told from one reported as 0.
  const sums: Partial<Record<Category, number>> = {};
  let cost = 0;
  let contextWindow = 0;
  for (const entry of entries) {
    const fields = usageFields(entry);
    for (const category of CATEGORIES) {
      const value = fields?.[category];
      if (value !== undefined) sums[category] = (sums[category] ?? 0) + value;
    }
    cost += numberIn(entry, 'costUSD', 'costUsd', 'cost_usd') ?? 0;
    // Windows are not added up: models with 200,000 and 1,000,000 give 1,000,000.
    contextWindow = Math.max(contextWindow, numberIn(entry, 'contextWindow', 'context_window') ?? 0);
  }
  // Counts that are all 0 still count as reported, so normalizedUsage is then present; only
  // categories that no entry gave become null in it.
  const isReported = CATEGORIES.some((category) => sums[category] !== undefined);
  return withoutAbsent({
    tokens: totals(sums),
    normalizedUsage: isReported
      ? {
          uncachedInput: sums.input ?? null,
          cachedInput: sums.cacheRead ?? null,
          cacheWrite: sums.cacheWrite ?? null,
          output: sums.output ?? null,
          reasoning: sums.reasoning ?? null,
          rawProviderUsage: isRecord(modelUsage) ? { ...modelUsage } : { modelUsage },
          rawTotal: null,
          totalSemantics: 'unavailable',
        }
      : undefined,
    cost: cost > 0 ? cost : undefined,
    contextWindow: contextWindow > 0 ? contextWindow : undefined,
  });
}

/** Stream records give a share between 0 and 1, answers to a request a percentage. */
export type UtilisationScale = 'fraction' | 'percent';

export function rateLimitWindows(value: unknown, scale: UtilisationScale = 'fraction'): RateLimitWindow[] {
  if (Array.isArray(value))
    return value.flatMap((entry, index) => rateLimitWindow(entry, `claude-rate-limit-${index}`, scale) ?? []);
  if (!isRecord(value)) return [];
  // One of these fields marks the value as a single window, so its keys must not be taken for
  // window names. In the map form below, the key serves as the fallback id instead.
  if ('status' in value || 'utilization' in value) return [rateLimitWindow(value, undefined, scale) ?? []].flat();
  return Object.entries(value).flatMap(([key, entry]) => rateLimitWindow(entry, key, scale) ?? []);
}

/** What the program tells during a turn: the window that counts now comes first, and recent versions add the figures of all. */
export function reportedRateLimits(info: unknown): RateLimitWindow[] {
  const current = rateLimitWindows(info);
  const all = isRecord(info) ? rateLimitWindows(info['unifiedWindows']) : [];
  // Where both sources have the same id, the fields of the current window win and the other only
  // fills in what it lacks. Windows known only from the second source follow after.
  return [
    ...current.map((window) => ({ ...all.find(({ id }) => id === window.id), ...window })),
    ...all.filter(({ id }) => !current.some((window) => window.id === id)),
  ];
}

export function rateLimitWindow(
  record: unknown,
  fallbackId = 'claude-rate-limit',
  scale: UtilisationScale = 'fraction',
): RateLimitWindow | null {
  if (!isRecord(record)) return null;
  const limitType = textIn(record, 'rateLimitType', 'rate_limit_type');
  const utilisation = numberIn(record, 'utilization', 'used_percentage', 'usedPercent');
  const resetsAt = epochMilliseconds(record['resetsAt'] ?? record['resets_at']);
  const ownMinutes = numberIn(record, 'window_duration_mins', 'windowDurationMins');
  // A status alone makes no window: at least a share, a reset time or a length is needed.
  if (utilisation === undefined && resetsAt === undefined && ownMinutes === undefined) return null;
  const id = textIn(record, 'id') ?? limitType ?? fallbackId;
  // This tests the id, so a window named only by its map key is recognised as well. "seven_day"
  // gives a week without a model, "seven_day_opus" a week with the model "opus".
  const weekly = /^seven_day(?:_(.+))?$/.exec(id);
  const usingOverage = record['isUsingOverage'] ?? record['is_using_overage'];
  // On the fraction scale 0.42 becomes 42 and 1 becomes 100, while 37 is taken as a percentage
  // already. On the percent scale 0.5 stays half a percent. The result is capped at 100 below.
  const percent =
    utilisation !== undefined && scale === 'fraction' && utilisation <= 1 ? utilisation * 100 : utilisation;
  return withoutAbsent({
    id,
    label: windowLabel(limitType, ownMinutes, fallbackId),
    status: textIn(record, 'status'),
    usedPercent: percent === undefined ? undefined : Math.min(100, percent),
    resetsAt,
    windowMinutes: ownMinutes ?? (id === 'five_hour' ? 300 : weekly ? 10_080 : undefined),
    model: weekly?.[1],
    overageStatus: textIn(record, 'overageStatus', 'overage_status'),
    overageDisabledReason: textIn(record, 'overageDisabledReason', 'overage_disabled_reason'),
    isUsingOverage: typeof usingOverage === 'boolean' ? usingOverage : undefined,
  });
}

export function windowLabel(
  limitType: string | undefined,
  windowMinutes: number | undefined,
  fallbackId: string,
): string {
  // A known length decides before any name. The week must be tested before whole days, or 10,080
  // would read "7-day limit"; 2,880 gives "2-day limit", 180 "3-hour limit" and 90 "90-minute
  // limit".
  if (windowMinutes !== undefined) {
    if (windowMinutes === 300) return '5-hour limit';
    if (windowMinutes === 10_080) return 'Weekly limit';
    if (windowMinutes % 1_440 === 0) return `${windowMinutes / 1_440}-day limit`;
    return windowMinutes % 60 === 0 ? `${windowMinutes / 60}-hour limit` : `${windowMinutes}-minute limit`;
  }
  const name = (limitType ?? fallbackId).toLowerCase();
  if (['five_hour', '5h', '5hour'].includes(name)) return '5-hour limit';
  if (['seven_day', '7day', 'weekly'].includes(name)) return 'Weekly limit';
  // For example, "seven_day_opus" becomes "Weekly opus limit".
  if (name.startsWith('seven_day_')) return `Weekly ${name.slice('seven_day_'.length).replaceAll('_', ' ')} limit`;
  // An unrecognised fallback id is never shown; only a limit type is, with its underscores as
  // spaces.
  return limitType?.replaceAll('_', ' ') ?? 'usage limit';
}

/** What a running program answers about its account and its conversation. */
export interface ClaudeUsageAnswer {
  rateLimits: UnknownRecord | null;
  context: UnknownRecord | null;
}

/** Context figures belong to one conversation: an answer without one keeps its windows alone. */
export function mapAccountUsage(
  telemetry: ClaudeUsageAnswer | null,
  conversation: { sessionId: string } | null,
): AccountUsageReading | null {
  if (!telemetry) return null;
  // The scale has to be given here, since the default would turn 0.5 percent into 50.
  const rateLimits = rateLimitWindows(telemetry.rateLimits?.['rate_limits'], 'percent');
  const context = conversation && telemetry.context;
  // Without context figures an empty list of windows means there is nothing to report. With them
  // the reading is returned even if it has no windows.
  if (!context) return rateLimits.length > 0 ? { rateLimits } : null;
  return withoutAbsent({
    rateLimits,
    contextWindow: numberIn(context, 'maxTokens', 'max_tokens'),
    contextUsed: numberIn(context, 'totalTokens', 'total_tokens'),
  });
}

function totals({
  input = 0,
  output = 0,
  cacheRead = 0,
  cacheWrite = 0,
  reasoning = 0,
}: Partial<Record<Category, number>>): MessageTokens | undefined {
  const tokens = messageTokens({ uncachedInput: input, cachedInput: cacheRead, cacheWrite, output, reasoning });
  return tokens.total > 0 ? tokens : undefined;
}

function modelUsageRecords(modelUsage: unknown): UnknownRecord[] {
  // Accepts a list or an object keyed by model. The keys are dropped, and entries that are not
  // records are skipped.
  const entries = Array.isArray(modelUsage) ? modelUsage : isRecord(modelUsage) ? Object.values(modelUsage) : [];
  return entries.filter(isRecord);
}

function numberIn(record: UnknownRecord, ...keys: string[]): number | undefined {
  // The order of the keys is their priority. NaN, infinities and numbers written as text are
  // passed over for the next key, but 0 is a find.
  return keys
    .map((key) => record[key])
    .find((value): value is number => typeof value === 'number' && Number.isFinite(value));
}

function textIn(record: UnknownRecord, ...keys: string[]): string | undefined {
  // Empty text is passed over too, so an empty id falls back to the limit type.
  return keys.map((key) => record[key]).find((value): value is string => typeof value === 'string' && value !== '');
}

/** The program reports times in seconds, milliseconds or as ISO text. */
function epochMilliseconds(value: unknown): number | undefined {
  if (typeof value === 'string') {
    // Digits in text are read as a number, other text as a date. Either result goes through the
    // number branch once more, so "1700000000" is scaled like the plain number.
    const parsed = Number(value) || Date.parse(value);
    return Number.isNaN(parsed) ? undefined : epochMilliseconds(parsed);
  }
  if (typeof value !== 'number' || !Number.isFinite(value) || value <= 0) return undefined;
  // Smaller values are taken as seconds: 1,700,000,000 becomes 1,700,000,000,000, which itself
  // would pass unchanged.
  return value < 100_000_000_000 ? value * 1_000 : value;
}
