import { messageTokens, outputWithThinking } from '../../../lib/conversation/message-tokens.ts';
import { epochMs } from '../../../lib/formats/epoch-time.ts';
import { harnessFailureIssue, type ProviderIssue } from '../../../lib/providers/provider-issue.ts';
import type { RateLimitWindow } from '../../../lib/types/providers/account-usage.ts';
import type { UsageFigures } from '../../../lib/types/agent-event.ts';
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import { numberOf, recordOf } from '../../../lib/wire-readers.ts';
import { withoutAbsent } from '../../../lib/without-absent.ts';
import { titleOfSlug } from './antigravity-models.ts';

export const ANTIGRAVITY_HARNESS_ID = 'antigravity';

const COUNTS = ['input', 'output', 'thinking', 'cache_read', 'cache_write', 'total'] as const;

function countOf(usage: UnknownRecord, name: (typeof COUNTS)[number]): number | undefined {
  const camelCase = name.replace(/_(.)/, (_, letter: string) => letter.toUpperCase());
  return numberOf(usage, `${name}_tokens`, `${camelCase}Tokens`);
}

/** What several requests used together; a count that none of them told stays untold. */
export function sumOfAccounting(usages: readonly UnknownRecord[]): UnknownRecord {
  return Object.fromEntries(
    COUNTS.flatMap((name) => {
      const told = usages.flatMap((usage) => countOf(usage, name) ?? []);
      return told.length > 0 ? [[`${name}_tokens`, told.reduce((sum, count) => sum + count)]] : [];
    }),
  );
}

export function mapAntigravityUsage(value: unknown): Pick<UsageFigures, 'tokens' | 'normalizedUsage'> {
  if (!isRecord(value)) return {};
  const counts = COUNTS.map((name) => countOf(value, name));
  if (counts.every((count) => count === undefined)) return {};
  const [input, said = null, reasoning = null, cacheRead, cacheWrite, total] = counts;
  // Not every model's output holds its thinking. The total tells.
  const isApart = total !== undefined && total - (input ?? 0) - (said ?? 0) >= (reasoning ?? 0);
  const usage = {
    uncachedInput: input === undefined ? null : Math.max(0, input - (cacheRead ?? 0)),
    cachedInput: cacheRead ?? null,
    cacheWrite: cacheWrite ?? null,
    output: isApart ? outputWithThinking(said, reasoning) : said,
    reasoning,
  };
  return {
    normalizedUsage: {
      ...usage,
      rawProviderUsage: { ...value },
      rawTotal: total ?? null,
      totalSemantics: total === undefined ? 'unavailable' : 'categories_may_overlap',
    },
    ...(total !== undefined && { tokens: messageTokens(usage, total) }),
  };
}

export function usedPercentOf(remainingFraction: number): number {
  return Math.min(100, Math.max(0, (1 - remainingFraction) * 100));
}

/** The quotas that a run tells, by window or by model. */
export function mapAntigravityRateLimits(value: UnknownRecord): RateLimitWindow[] {
  const direct = recordOf(value, 'quota');
  return Object.entries(direct ?? recordOf(value, 'models') ?? {}).flatMap(([id, entry]) => {
    const quota = isRecord(entry) ? (direct ? entry : recordOf(entry, 'quotaInfo', 'quota_info')) : undefined;
    if (!quota) return [];
    const remaining = numberOf(quota, 'remaining_fraction', 'remainingFraction');
    const resetsAt = epochMs(quota['reset_time'] ?? quota['resetTime']);
    if (remaining === undefined && resetsAt === undefined) return [];
    const usedPercent = remaining === undefined ? undefined : usedPercentOf(remaining);
    return [withoutAbsent({ id, label: titleOfSlug(id), usedPercent, resetsAt })];
  });
}

export function antigravityIssue(error: string, now = Date.now()): ProviderIssue {
  // The limits of a model or a file never open again.
  const kind = /quota|limit\b.*\bresets?\b/i.test(error) ? 'quota' : undefined;
  const [, days = 0, hours = 0, minutes = 0, seconds = 0] =
    /resets?\s+in\s+(?:(\d+)d)?(?:(\d+)h)?(?:(\d+)m)?(?:(\d+)s)?/i.exec(error) ?? [];
  const delay = ((Number(days) * 24 + Number(hours)) * 60 + Number(minutes)) * 60 + Number(seconds);
  return harnessFailureIssue(error, ANTIGRAVITY_HARNESS_ID, 'Antigravity', {
    ...(kind && { kind }),
    ...(delay > 0 && { retryAt: now + delay * 1_000 }),
  });
}
