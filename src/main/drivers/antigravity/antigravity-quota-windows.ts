/*
 * Maps two kinds of quota answer to the same rate limit windows. A summary gives one window for
 * each usable bucket, with its period; a list of models gives at most one for each pool, without a
 * period. Both read the remaining share through quotaOf and sort names into pools through poolOf,
 * and the labels begin with the pool's name, which isOfPool relies on.
 */
import { epochMs } from '../../../lib/formats/epoch-time.ts';
import type { RateLimitWindow } from '../../../lib/types/providers/account-usage.ts';
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import { listOf, numberOf, recordOf, textOf } from '../../../lib/wire-readers.ts';
import { withoutAbsent } from '../../../lib/without-absent.ts';
import { usedPercentOf } from './antigravity-usage.ts';

/** Every model draws on one of them. */
export const POOL_ORDER = ['Gemini', 'Other models'] as const;
const [GEMINI_POOL, OTHER_POOL] = POOL_ORDER;

/**
 * The patterns are anchored and in lower case, so they expect the trimmed, lowered name that
 * windowCopy passes. A month counts as 31 days: 31 × 1,440 = 44,640 minutes.
 */
const WINDOWS: readonly (readonly [names: RegExp, label: string, minutes: number])[] = [
  [/^(?:5h|5[-_ ]hours?|five[-_ ]hours?)$/, '5-hour limit', 300],
  [/^(?:daily|day|1d|24h)$/, 'daily limit', 1_440],
  [/^(?:weekly|week|7d)$/, 'weekly limit', 10_080],
  [/^(?:monthly|month)$/, 'monthly limit', 44_640],
];

export function isOfPool({ label }: RateLimitWindow, pool: string): boolean {
  // The space after the pool's name keeps out a label that merely starts with the same letters.
  return label === pool || label.startsWith(`${pool} `);
}

/** Nothing for an answer that is no summary. */
export function mapAntigravityQuotaSummary(value: unknown): RateLimitWindow[] | undefined {
  // The groups may lie under `response` or at the top level.
  const groups = isRecord(value) ? listOf(recordOf(value, 'response') ?? value, 'groups') : undefined;
  if (!groups) return undefined;
  const windows = new Map<string, RateLimitWindow>();
  for (const group of groups.filter(isRecord)) {
    const groupName = textOf(group, 'displayName')?.trim();
    for (const bucket of (listOf(group, 'buckets') ?? []).filter(isRecord)) {
      const quota = quotaOf(bucket);
      const id = textOf(bucket, 'bucketId') ?? `${groupName || 'pool'}-${windows.size}`;
      // Of buckets with the same id the first usable one stays, and a bucket without a readable
      // quota is left out.
      if (!quota || windows.has(id)) continue;
      const { label, windowMinutes } = windowCopy(textOf(bucket, 'window'));
      // A bucket `gemini-5h` with the window `5h` gets the label `Gemini 5-hour limit` and 300
      // minutes. Without a window the label is the pool's name alone.
      const names = { id: `antigravity:${id}`, label: [poolOf(`${id} ${groupName}`), label].filter(Boolean).join(' ') };
      windows.set(id, withoutAbsent({ ...names, ...quota, windowMinutes }));
    }
  }
  return [...windows.values()];
}

/** The models of a pool share its limit, so the one with the least left speaks for it. */
export function mapAntigravityModelQuotas(value: unknown): RateLimitWindow[] {
  const worst = new Map<string, Quota>();
  for (const [id, model] of Object.entries((isRecord(value) && recordOf(value, 'models')) || {})) {
    // These complete code in an editor, and nobody can choose them.
    if (!isRecord(model) || model['isInternal'] === true || id.startsWith('tab_')) continue;
    const quota = quotaOf(recordOf(model, 'quotaInfo') ?? {});
    const pool = poolOf(`${textOf(model, 'apiProvider')} ${textOf(model, 'modelProvider')}`);
    // Starting from -1 lets a model with 0 percent used still count. On a tie the earlier model
    // stays.
    if (quota && quota.usedPercent > (worst.get(pool)?.usedPercent ?? -1)) worst.set(pool, quota);
  }
  return POOL_ORDER.flatMap((pool) => {
    const quota = worst.get(pool);
    return quota ? [{ id: `antigravity:${pool}`, label: `${pool} limit`, ...quota }] : [];
  });
}

interface Quota {
  usedPercent: number;
  resetsAt?: number;
}

function quotaOf(record: UnknownRecord): Quota | undefined {
  const resetsAt = epochMs(record['resetTime']);
  // The service leaves a zero out.
  const isSpent = record['remainingFraction'] === undefined && resetsAt !== undefined;
  // A missing fraction means nothing is left only if there is a reset time. With neither, the
  // quota is unknown and undefined is returned, not a full or an empty one.
  const remaining = isSpent ? 0 : numberOf(record, 'remainingFraction');
  return remaining === undefined ? undefined : withoutAbsent({ usedPercent: usedPercentOf(remaining), resetsAt });
}

function poolOf(names: string): string {
  // Whatever does not mention Gemini falls into the other pool, including records that lack these
  // names.
  return /gemini/i.test(names) ? GEMINI_POOL : OTHER_POOL;
}

function windowCopy(window = ''): { label?: string; windowMinutes?: number } {
  const name = window.trim().toLowerCase();
  // An unlisted name keeps its own words: `fortnight` becomes `fortnight window`, without minutes.
  // A blank one gives neither label nor minutes.
  const [, label = `${name} window`, windowMinutes] = WINDOWS.find(([names]) => names.test(name)) ?? [];
  return name ? { label, windowMinutes } : {};
}
