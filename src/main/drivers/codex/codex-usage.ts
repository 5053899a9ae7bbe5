import type {
  AccountCredits,
  AccountUsageReading,
  BankedResets,
  RateLimitWindow,
} from '../../../lib/types/providers/account-usage.ts';
import type { MessageTokens, NormalizedUsage } from '../../../lib/types/usage.ts';
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import { listOf, numberOf, recordOf, textOf } from '../../../lib/wire-readers.ts';
import { withoutAbsent } from '../../../lib/without-absent.ts';

/** The figures of the account's plan; other limits belong to single models. */
const PLAN_LIMIT = 'codex';
const HOUR = 60;
const DAY = 24 * HOUR;
const LATEST_DATE_MS = 8_640_000_000_000_000;

export interface CodexTokens {
  /** Only when Codex states a total. */
  aggregateTokens?: MessageTokens;
  normalizedUsage?: NormalizedUsage;
}

export interface CodexUsage extends CodexTokens {
  /** What the last request sent. */
  contextUsed?: number;
  contextWindow?: number;
}

/** One flat record of counts, whose input holds what was read from the cache and what was written to it. */
export function mapCodexTokenRecord(value: unknown): CodexTokens {
  if (!isRecord(value)) return {};
  const input = numberOf(value, 'inputTokens', 'input_tokens', 'input');
  const output = numberOf(value, 'outputTokens', 'output_tokens', 'output');
  const reasoning = numberOf(value, 'reasoningOutputTokens', 'reasoning_output_tokens', 'reasoning');
  const cachedInput = numberOf(value, 'cachedInputTokens', 'cached_input_tokens', 'cacheRead');
  const cacheWrite = numberOf(
    value,
    'cacheWriteTokens',
    'cache_write_tokens',
    'cacheWrite',
    'cacheWriteInputTokens',
    'cache_write_input_tokens',
  );
  const total = numberOf(value, 'totalTokens', 'total_tokens');
  if ([input, output, reasoning, cachedInput, cacheWrite, total].every((count) => count === undefined)) return {};
  const normalizedUsage: NormalizedUsage = {
    uncachedInput: input === undefined ? null : Math.max(0, input - (cachedInput ?? 0) - (cacheWrite ?? 0)),
    cachedInput: cachedInput ?? null,
    cacheWrite: cacheWrite ?? null,
    output: output ?? null,
    reasoning: reasoning ?? null,
    rawProviderUsage: { ...value },
    rawTotal: total ?? null,
    totalSemantics: total === undefined ? 'unavailable' : 'includes_cache',
  };
  if (total === undefined) return { normalizedUsage };
  const aggregateTokens = {
    input: Math.max(0, (input ?? 0) - (cacheWrite ?? 0)),
    output: output ?? 0,
    reasoning: reasoning ?? 0,
    cacheRead: cachedInput ?? 0,
    cacheWrite: cacheWrite ?? 0,
    total,
  };
  return { aggregateTokens, normalizedUsage };
}

/** Usage in any of the shapes Codex reports it in; nothing when there are no counts. */
export function mapCodexUsage(value: unknown): CodexUsage | undefined {
  if (!isRecord(value)) return undefined;
  const container = usageContainer(value);
  const last = recordOf(container, 'last', 'lastTokenUsage', 'last_token_usage') ?? container;
  const ofLast = mapCodexTokenRecord(last);
  const selected = ofLast.normalizedUsage ? ofLast : mapCodexTokenRecord(cumulativeRecord(container));
  if (!selected.normalizedUsage) return undefined;
  return withoutAbsent({
    ...selected,
    contextUsed:
      numberOf(last, 'inputTokens', 'input_tokens', 'input') ?? numberOf(container, 'contextUsed', 'context_used'),
    contextWindow: numberOf(container, 'modelContextWindow', 'model_context_window', 'contextWindow', 'context_window'),
  });
}

/** What the whole conversation has used so far. */
export function mapCodexTotalUsage(value: unknown): MessageTokens | undefined {
  if (!isRecord(value)) return undefined;
  const { aggregateTokens, normalizedUsage } = mapCodexTokenRecord(cumulativeRecord(usageContainer(value)));
  const isComplete =
    normalizedUsage &&
    normalizedUsage.uncachedInput !== null &&
    normalizedUsage.cachedInput !== null &&
    normalizedUsage.output !== null;
  return isComplete ? aggregateTokens : undefined;
}

/** The spend of two requests as that of one, with the later one's view of the context. */
export function sumOfUsage(earlier: CodexUsage | undefined, later: CodexUsage): CodexUsage {
  if (!earlier) return later;
  const [tokens, more] = [earlier.aggregateTokens, later.aggregateTokens];
  const [usage, extra] = [earlier.normalizedUsage, later.normalizedUsage];
  return withoutAbsent({
    ...earlier,
    ...later,
    aggregateTokens:
      tokens && more
        ? {
            input: tokens.input + more.input,
            output: tokens.output + more.output,
            reasoning: tokens.reasoning + more.reasoning,
            cacheRead: tokens.cacheRead + more.cacheRead,
            cacheWrite: tokens.cacheWrite + more.cacheWrite,
            total: tokens.total + more.total,
          }
        : (more ?? tokens),
    normalizedUsage:
      usage && extra
        ? {
            ...extra,
            uncachedInput: sumOfStated(usage.uncachedInput, extra.uncachedInput),
            cachedInput: sumOfStated(usage.cachedInput, extra.cachedInput),
            cacheWrite: sumOfStated(usage.cacheWrite, extra.cacheWrite),
            output: sumOfStated(usage.output, extra.output),
            reasoning: sumOfStated(usage.reasoning, extra.reasoning),
            rawTotal: sumOfStated(usage.rawTotal, extra.rawTotal),
          }
        : (extra ?? usage),
  });
}

export function rateLimitLabel(window: UnknownRecord, fallback: string): string {
  const minutes = numberOf(window, 'windowDurationMins');
  if (minutes === undefined) return fallback;
  if (minutes === 5 * HOUR) return '5-hour limit';
  if (minutes === 7 * DAY) return 'Weekly limit';
  if (minutes % DAY === 0) return `${minutes / DAY}-day limit`;
  return minutes % HOUR === 0 ? `${minutes / HOUR}-hour limit` : `${minutes}-minute limit`;
}

/** One limit; the suffix names the model it is for. */
export function mapCodexRateLimitSnapshot(
  limitId: string,
  snapshot: UnknownRecord,
  modelSuffix?: string,
): { windows: RateLimitWindow[]; credits?: AccountCredits } {
  const windows = (
    [
      ['primary', 'Primary limit'],
      ['secondary', 'Secondary limit'],
    ] as const
  ).flatMap(([key, fallback]): RateLimitWindow[] => {
    const window = recordOf(snapshot, key);
    const usedPercent = window && numberOf(window, 'usedPercent');
    const resetsAt = window && numberOf(window, 'resetsAt');
    if (!window || (usedPercent === undefined && resetsAt === undefined)) return [];
    const label = rateLimitLabel(window, fallback);
    return [
      withoutAbsent({
        id: `codex:${limitId}:${key}`,
        label: modelSuffix === undefined ? label : `${modelSuffix} · ${label}`,
        usedPercent: usedPercent === undefined ? undefined : Math.min(100, Math.max(0, usedPercent)),
        resetsAt: resetsAt === undefined ? undefined : resetsAt * 1000,
        windowMinutes: numberOf(window, 'windowDurationMins'),
        model: modelSuffix,
      }),
    ];
  });
  const credits = creditsOf(recordOf(snapshot, 'credits'));
  return { windows, ...(credits && { credits }) };
}

/** The answer to a question for the account's quota. */
export function mapCodexRateLimits(value: unknown): AccountUsageReading {
  if (!isRecord(value)) return { rateLimits: [] };
  const byLimit = recordOf(value, 'rateLimitsByLimitId');
  const plan = recordOf(value, 'rateLimits');
  const limits =
    byLimit && Object.keys(byLimit).length > 0 ? Object.entries(byLimit) : plan ? [[PLAN_LIMIT, plan] as const] : [];
  const snapshots = limits.flatMap(([id, snapshot]) =>
    isRecord(snapshot)
      ? [mapCodexRateLimitSnapshot(id, snapshot, id === PLAN_LIMIT ? undefined : (textOf(snapshot, 'limitName') ?? id))]
      : [],
  );
  const credits = snapshots.findLast((snapshot) => snapshot.credits)?.credits;
  const planType = (plan && textOf(plan, 'planType')) ?? textOf(value, 'planType');
  const bankedResets = bankedResetsOf(recordOf(value, 'rateLimitResetCredits'));
  return {
    rateLimits: snapshots.flatMap(({ windows }) => windows),
    ...(credits && { credits: { ...credits, ...(planType !== undefined && { planType }) } }),
    ...(bankedResets && { bankedResets }),
  };
}

/** Whether a reading tells nothing. */
export function isEmptyReading({ rateLimits, credits, bankedResets }: AccountUsageReading): boolean {
  return rateLimits.length === 0 && !credits && !bankedResets;
}

function sumOfStated(left: number | null, right: number | null): number | null {
  return left === null ? right : left + (right ?? 0);
}

function usageContainer(value: UnknownRecord): UnknownRecord {
  return recordOf(value, 'tokenUsage', 'token_usage') ?? value;
}

function cumulativeRecord(container: UnknownRecord): UnknownRecord | undefined {
  return recordOf(container, 'total', 'totalUsage', 'total_usage', 'totalTokenUsage', 'total_token_usage');
}

/** The balance comes as a text. */
function creditsOf(value: UnknownRecord | undefined): AccountCredits | undefined {
  if (!value) return undefined;
  const { hasCredits, unlimited } = value;
  const stated = textOf(value, 'balance') ?? numberOf(value, 'balance');
  if (hasCredits !== true && unlimited !== true && stated === undefined) return undefined;
  const balance = typeof stated === 'string' ? Number.parseFloat(stated) : stated;
  return {
    ...(typeof hasCredits === 'boolean' && { hasCredits }),
    ...(typeof unlimited === 'boolean' && { unlimited }),
    ...(balance !== undefined && Number.isFinite(balance) && { balance }),
  };
}

function bankedResetsOf(value: UnknownRecord | undefined): BankedResets | undefined {
  const availableCount = value && numberOf(value, 'availableCount');
  if (!value || availableCount === undefined) return undefined;
  const credits = new Map<string, { id: string; expiresAt?: number | null }>();
  for (const credit of (listOf(value, 'credits') ?? []).filter(isRecord)) {
    const id = textOf(credit, 'id');
    if (id === undefined || credit['status'] !== 'available' || credits.has(id)) continue;
    const expiresAt = credit['expiresAt'] === null ? null : millisecondsOf(numberOf(credit, 'expiresAt'));
    credits.set(id, { id, ...(expiresAt !== undefined && { expiresAt }) });
  }
  return { availableCount, ...(listOf(value, 'credits') && { credits: [...credits.values()] }) };
}

function millisecondsOf(seconds: number | undefined): number | undefined {
  return seconds !== undefined && Math.abs(seconds * 1000) <= LATEST_DATE_MS ? seconds * 1000 : undefined;
}
