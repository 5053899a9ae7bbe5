/*
 * Turns the raw usage that Pi reports into the app's own shapes, without keeping any state. One
 * path maps the usage object of a message to token counts and a cost, which can be summed over a
 * session's messages. The other reads rate limit headers through a table of known windows and
 * works out percentages and reset times from them.
 */
import { messageTokens } from '../../../lib/conversation/message-tokens.ts';
import type { RateLimitWindow } from '../../../lib/types/providers/account-usage.ts';
import type { AgentMessage } from '../../../lib/types/agent-message.ts';
import type { NormalizedUsage } from '../../../lib/types/usage.ts';
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import { numberOf, recordOf } from '../../../lib/wire-readers.ts';
import { withoutAbsent } from '../../../lib/without-absent.ts';

type MessageUsage = Pick<AgentMessage, 'tokens' | 'normalizedUsage' | 'cost' | 'costProvenance'>;

/** Of one request; whoever wants a turn's adds its messages up. Nothing for a request that failed before it was counted. */
export function usageOfMessage(usage: unknown, pricedModel: string | undefined, at: number): MessageUsage {
  const normalizedUsage = mapPiNormalizedUsage(usage);
  if (!isRecord(usage) || !normalizedUsage) return {};
  const tokens = messageTokens(normalizedUsage);
  // A count of zero in all is treated like no usage, so such a message carries neither tokens nor
  // cost.
  if (tokens.total === 0) return {};
  const cost = numberOf(recordOf(usage, 'cost') ?? {}, 'total');
  // Zero is what Pi says of a model whose price it does not know.
  if (!cost) return { tokens, normalizedUsage };
  const sourceId = `pi:${pricedModel ?? 'catalog'}`;
  return {
    tokens,
    normalizedUsage,
    cost,
    costProvenance: { source: 'model_catalog', sourceId, currency: 'USD', capturedAt: at },
  };
}

/**
 * A count that was not reported becomes null, which keeps it apart from a reported 0. So `{ input:
 * 0 }` gives a result, while `{}` gives undefined.
 */
export function mapPiNormalizedUsage(usage: unknown): NormalizedUsage | undefined {
  if (!isRecord(usage)) return undefined;
  const count = (...fields: string[]) => numberOf(usage, ...fields) ?? null;
  const counts = {
    uncachedInput: count('input'),
    cachedInput: count('cacheRead'),
    cacheWrite: count('cacheWrite'),
    output: count('output'),
    reasoning: count('reasoning'),
    rawTotal: count('totalTokens', 'total'),
  };
  if (Object.values(counts).every((value) => value === null)) return undefined;
  const totalSemantics = counts.rawTotal === null ? 'unavailable' : 'provider_defined';
  // The raw object is copied one level deep, so later changes to its top-level fields do not reach
  // the result.
  return { ...counts, rawProviderUsage: { ...usage }, totalSemantics };
}

/** For a session whose Pi cannot tell. */
export function mirroredSessionCost(messages: readonly AgentMessage[]): number | undefined {
  // Messages without a cost drop out here. If none has one, the result is undefined and not 0, so
  // an unknown cost is not shown as free.
  const costs = messages.flatMap(({ cost }) => cost ?? []);
  return costs.length === 0 ? undefined : costs.reduce((sum, cost) => sum + cost, 0);
}

/**
 * Both build a header name in two steps, bucket first and field second, because the two schemes
 * order them differently: `anthropic-ratelimit-requests-limit` against
 * `x-ratelimit-limit-requests`.
 */
const anthropic = (bucket: string) => (field: string) => `anthropic-ratelimit-${bucket}-${field}`;
const openAi = (bucket: string) => (field: string) => `x-ratelimit-${field}-${bucket}`;

/**
 * Names built here must be lower case, since the headers are looked up in that form. Entries
 * without `windowMinutes` have no known length.
 */
const WINDOWS = [
  { id: 'pi-unified-5h', label: '5-hour limit', header: anthropic('unified-5h'), windowMinutes: 300 },
  { id: 'pi-unified-7d', label: '7-day limit', header: anthropic('unified-7d'), windowMinutes: 10_080 },
  { id: 'pi-requests', label: 'Requests', header: anthropic('requests') },
  { id: 'pi-input-tokens', label: 'Input tokens', header: anthropic('input-tokens') },
  { id: 'pi-openai-requests', label: 'Requests', header: openAi('requests') },
  { id: 'pi-openai-tokens', label: 'Tokens', header: openAi('tokens') },
];

/** The quota windows that the headers of a provider's response tell of. */
export function mapPiRateLimitHeaders(payload: UnknownRecord, now = Date.now()): RateLimitWindow[] {
  // Blank values are left out because `Number('')` is 0, which would read as a quota that is used
  // up.
  const headers = new Map(
    Object.entries(recordOf(payload, 'headers') ?? {}).flatMap(([name, value]) =>
      typeof value === 'string' && value.trim() !== '' ? [[name.toLowerCase(), value]] : [],
    ),
  );
  // A missing header becomes NaN and is not found, so the result is undefined, while a real 0 is
  // kept.
  const numberAt = (name: string) => [Number(headers.get(name))].find(Number.isFinite);
  return WINDOWS.flatMap(({ header, ...window }) => {
    const [remaining, limit] = [numberAt(header('remaining')), numberAt(header('limit'))];
    if (remaining === undefined && limit === undefined) return [];
    const overage = anthropic('unified-overage');
    // The percentage needs both counts and a limit above 0: 25 remaining of 100 gives 75. Status
    // and overage are attached to the 5-hour window alone, so they are lost when that window has
    // no count.
    return withoutAbsent({
      ...window,
      remaining,
      limit,
      usedPercent: remaining !== undefined && limit && limit > 0 ? percentOf(limit - remaining, limit) : undefined,
      resetsAt: headerResetAt(headers.get(header('reset')), now),
      ...(window.id === 'pi-unified-5h' && {
        status: headers.get(header('status')),
        overageStatus: headers.get(overage('status')),
        overageDisabledReason: headers.get(overage('disabled-reason')),
      }),
    });
  });
}

/**
 * Clamped to 0 to 100, so a remaining count above the limit gives 0 and not a negative share. A
 * total of 0 gives 0 instead of a division by zero.
 */
export function percentOf(used: number, total: number): number {
  return total > 0 ? Math.min(100, Math.max(0, (used / total) * 100)) : 0;
}

const UNIT_MS: Readonly<Record<string, number>> = { h: 3_600_000, m: 60_000, s: 1_000, ms: 1 };

/** Providers send a moment, or a span such as "6m0s" or "20ms". */
export function headerResetAt(value: string | undefined, now = Date.now()): number | undefined {
  if (value === undefined) return undefined;
  // A span starts with a digit, as an ISO date does, so the date pattern has to be tested before
  // the span is read. Text that is no date parses to NaN and becomes undefined.
  if (!/^\d/.test(value) || /^\d{4}-\d\d-\d\dT/.test(value)) return Date.parse(value) || undefined;
  // `ms` must stand before `m` in the pattern, or "20ms" would be read as 20 minutes. "6m0s" adds
  // up to 360,000.
  const span = [...value.matchAll(/(\d+(?:\.\d+)?)(ms|h|m|s)/g)].reduce(
    (sum, [, amount, unit = '']) => sum + Number(amount) * (UNIT_MS[unit] ?? 0),
    0,
  );
  return span > 0 ? now + span : undefined;
}
