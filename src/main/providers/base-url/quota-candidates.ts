/*
 * Reads quotas and credits out of loosely shaped objects and turns them into the app's rate limit
 * windows. The key lists name the spellings that are understood, and amountOf and pickEpoch look
 * them up. quotaFromObject collects what one object tells into a QuotaCandidate, and assemble
 * later drops those that show no window and has toWindow work out the percentage.
 */
import { epochMs } from '../../../lib/formats/epoch-time.ts';
import type { AccountCredits, RateLimitWindow } from '../../../lib/types/providers/account-usage.ts';
import type { UnknownRecord } from '../../../lib/validation.ts';
import { recordOf, textOf } from '../../../lib/wire-readers.ts';
import { withoutAbsent } from '../../../lib/without-absent.ts';

/** A quota as an answer tells it, in the provider's own unit. */
export interface QuotaCandidate {
  label: string;
  used?: number;
  limit?: number;
  remaining?: number;
  /**
   * On a scale of 0 to 100, but not yet held to that range; toWindow does so.
   */
  usedPercent?: number;
  resetsAt?: number;
  windowMinutes?: number;
  status?: string;
}

// Each name also stands for its snake-case form.
const USED_KEYS = ['used', 'usedQuota', 'usedAmount', 'totalUsed', 'currentValue', 'consumed', 'spent', 'usage'];
/**
 * The order is a ranking: if an object has numbers under both `limit` and `quota`, `limit` is
 * taken. The same holds for the other lists.
 */
const LIMIT_KEYS = ['limit', 'quota', 'cap', 'totalQuota', 'totalGranted', 'allowance'];
const REMAINING_KEYS = ['remaining', 'limitRemaining', 'remainingQuota', 'remainQuota', 'totalAvailable', 'left'];
const PERCENT_KEYS = ['usedPercent', 'percentUsed', 'usagePercent', 'percentage', 'percent'];
const RESET_KEYS = ['resetsAt', 'resetAt', 'resetTime', 'nextResetTime', 'reset', 'expiresAt'];
const BALANCE_KEYS = ['balance', 'balanceUsd', 'creditBalance', 'totalBalance', 'availableBalance'];
/**
 * These are read with textOf, not through valuesOf, so the snake-case forms are written out.
 */
const PLAN_KEYS = ['planType', 'plan_type', 'planName', 'plan_name', 'plan', 'tier'];

const UNIT_MINUTES: Readonly<Record<string, number>> = {
  second: 1 / 60,
  minute: 1,
  hour: 60,
  day: 1_440,
  week: 10_080,
};

/**
 * Looks up usedQuota and, if that is null or missing, used_quota. The values keep the order of the
 * keys.
 */
function valuesOf(record: UnknownRecord, keys: readonly string[]): unknown[] {
  return keys.map((key) => record[key] ?? record[key.replace(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`)]);
}

/** The first number under one of the names; providers also send numbers as text. */
export function amountOf(record: UnknownRecord, ...keys: readonly string[]): number | undefined {
  // Text such as "n/a" becomes NaN and is passed over, so the next name gets its turn. Blank text
  // is left as it is, because Number would make it 0.
  return valuesOf(record, keys)
    .map((value) => (typeof value === 'string' && value.trim() !== '' ? Number(value) : value))
    .find((value): value is number => Number.isFinite(value));
}

export function pickEpoch(record: UnknownRecord, ...keys: readonly string[]): number | undefined {
  return valuesOf(record, keys)
    .map(epochMs)
    .find((time) => time !== undefined);
}

export function quotaFromObject(record: UnknownRecord, label: string): QuotaCandidate | undefined {
  const amounts = {
    used: amountOf(record, ...USED_KEYS),
    limit: amountOf(record, ...LIMIT_KEYS),
    remaining: amountOf(record, ...REMAINING_KEYS),
    usedPercent: percentFrom(record),
  };
  // One amount is enough, and 0 is an amount. A reset time or status alone makes no quota, so the
  // walk over an answer goes on into that object's children.
  if (Object.values(amounts).every((amount) => amount === undefined)) return undefined;
  return withoutAbsent({
    label,
    ...amounts,
    resetsAt: pickEpoch(record, ...RESET_KEYS),
    windowMinutes: windowMinutesFrom(record),
    status: textOf(record, 'status', 'state'),
  });
}

/** Utilization comes as a fraction from some, and in percent from others. */
function percentFrom(record: UnknownRecord): number | undefined {
  const share = amountOf(record, 'utilization');
  // An explicit percentage wins and is not scaled. A utilization of 0.4 becomes 40 and 55 stays
  // 55; exactly 1 counts as a fraction and becomes 100.
  return amountOf(record, ...PERCENT_KEYS) ?? (share !== undefined && share <= 1 ? share * 100 : share);
}

export function windowMinutesFrom(record: UnknownRecord): number | undefined {
  const window = recordOf(record, 'window') ?? {};
  // Finds the unit inside a longer name: TIME_UNIT_MINUTE gives minute.
  const unit = /second|minute|hour|day|week/.exec(textOf(window, 'timeUnit', 'time_unit')?.toLowerCase() ?? '')?.[0];
  const times = (amount?: number, factor?: number) => (amount === undefined || !factor ? undefined : amount * factor);
  const over = (amount: number | undefined, divisor: number) => (amount === undefined ? undefined : amount / divisor);
  // The first source that has a number decides: 18,000 seconds / 60 gives 300, and a duration of
  // 300 with the unit minute gives 300 × 1. A duration whose unit is unknown gives no length.
  return (
    amountOf(record, 'windowMinutes') ??
    over(amountOf(record, 'windowSeconds', 'durationSeconds'), 60) ??
    over(amountOf(record, 'periodDurationMs', 'durationMs'), 60_000) ??
    times(amountOf(window, 'duration'), UNIT_MINUTES[unit ?? ''])
  );
}

export function creditsFromObject(record: UnknownRecord): AccountCredits | undefined {
  // Only a literal true counts as unlimited. A false is dropped like a missing value, so it does
  // not make an object count as credits by itself.
  const found = withoutAbsent({
    balance: amountOf(record, ...BALANCE_KEYS),
    unlimited: record['unlimited'] === true || undefined,
    planType: textOf(record, ...PLAN_KEYS),
  });
  return Object.keys(found).length > 0 ? { hasCredits: true, ...found } : undefined;
}

/** An amount used says nothing without what it is measured against, and gives no window. */
export function assemble(candidates: readonly (QuotaCandidate | undefined)[]): RateLimitWindow[] {
  // Ids are numbered after the filter: if the first of three candidates is dropped, the second
  // becomes custom:0.
  return candidates
    .filter((candidate) => candidate !== undefined)
    .filter(({ usedPercent, remaining, limit }) => (usedPercent ?? remaining ?? limit) !== undefined)
    .map((candidate, index) => toWindow(candidate, `custom:${index}`));
}

function toWindow({ used, ...candidate }: QuotaCandidate, id: string): RateLimitWindow {
  const { limit = 0, remaining } = candidate;
  // Without `used` the amount spent follows from the rest: a limit of 120 with 30 remaining gives
  // 90, and 90 / 120 is 75 percent.
  const spent = used ?? (remaining === undefined ? undefined : limit - remaining);
  // A missing limit counts as 0 and gives no percentage, which avoids a division by zero and
  // ignores the negative amount that `remaining` alone would produce.
  const percent = candidate.usedPercent ?? (spent !== undefined && limit > 0 ? (spent / limit) * 100 : undefined);
  // More used than allowed shows as 100, and more remaining than the limit shows as 0.
  return withoutAbsent({
    id,
    ...candidate,
    usedPercent: percent === undefined ? undefined : Math.min(100, Math.max(0, percent)),
  });
}
