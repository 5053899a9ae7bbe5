/*
 * Turns a provider's answer about usage into rate limit windows and credits. parseProviderUsage
 * tries the parser of the named format first and otherwise searches the whole answer for objects
 * that look like quotas or credits. Both ways gather QuotaCandidates and end in usageOf, where
 * assemble makes them into windows. A parser that returns undefined is not reporting an error: it
 * leaves the answer to the general search.
 */
import type { AccountCredits, AccountUsageReading } from '../../../lib/types/providers/account-usage.ts';
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import { listOf, recordOf, textOf } from '../../../lib/wire-readers.ts';
import { withoutAbsent } from '../../../lib/without-absent.ts';
import {
  amountOf,
  assemble,
  creditsFromObject,
  pickEpoch,
  type QuotaCandidate,
  quotaFromObject,
  windowMinutesFrom,
} from './quota-candidates.ts';

export type ProviderUsage = Pick<AccountUsageReading, 'rateLimits' | 'credits'>;
type Parser = (answer: UnknownRecord) => ProviderUsage | undefined;

/**
 * The walk looks at values up to six keys below the root, where an array index counts as a key.
 * This bounds the work on a deeply nested answer.
 */
const MAX_WALK_DEPTH = 6;
const MAX_CANDIDATES = 12;
const MAX_SEARCH_DEPTH = 4;
const WEEK_MINUTES = 10_080;
/** Keys that wrap an answer and name nothing. */
const ENVELOPE_KEY = /^(\d+|data|result|detail|usage|limits)$/;

/**
 * Keyed by the number in an entry's `unit`. A month is reckoned as 30 days: 30 × 1,440 = 43,200
 * minutes.
 */
const ZAI_UNITS: Readonly<Record<number, { name: string; minutes: number }>> = {
  1: { name: 'day', minutes: 1_440 },
  3: { name: 'hour', minutes: 60 },
  5: { name: 'month', minutes: 43_200 },
  6: { name: 'week', minutes: WEEK_MINUTES },
};

const PARSERS: ReadonlyMap<string, Parser> = new Map([
  ['command-code', parseCommandCode],
  ['new-api', parseNewApi],
  ['zai', parseZai],
  ['kimi', parseKimi],
]);

/** An answer that its format's parser does not know any more still shows whatever looks like a quota. */
export function parseProviderUsage(format: string | undefined, body: unknown): ProviderUsage | null {
  // An answer that is a bare array skips the parsers, and a format without one, such as 'auto',
  // finds none here.
  const named = isRecord(body) ? PARSERS.get(format ?? '')?.(body) : undefined;
  // The generator is lazy, so the walk stops at the twelfth candidate. The cut comes before
  // assemble, so candidates that assemble drops count towards the twelve.
  return named ?? usageOf(collectQuotas(body, []).take(MAX_CANDIDATES).toArray(), collectCredits(body, 0)) ?? null;
}

/**
 * Credits alone are enough for a result, which then carries an empty list of windows.
 */
function usageOf(candidates: (QuotaCandidate | undefined)[], credits?: AccountCredits): ProviderUsage | undefined {
  const rateLimits = assemble(candidates);
  return rateLimits.length > 0 || credits ? withoutAbsent({ rateLimits, credits }) : undefined;
}

function parseCommandCode(answer: UnknownRecord): ProviderUsage | undefined {
  const limits = findObject(answer, 'windowLimits', 'window_limits') ?? {};
  // The first spelling that is present decides, even if its value is no object. The fixed length
  // is set after the spread and so replaces any length the quota told itself.
  const windowFromPair = (keys: string[], label: string, windowMinutes: number) => {
    const pair = limits[keys.find((key) => key in limits) ?? ''];
    const quota = isRecord(pair) ? quotaFromObject(pair, label) : undefined;
    return quota && { ...quota, windowMinutes };
  };
  const session = windowFromPair(['fiveHour', 'five_hour', 'fiveHours', '5h'], '5-hour session', 300);
  const weekly = windowFromPair(['weekly', 'week', 'sevenDay', 'seven_day'], 'Weekly', WEEK_MINUTES);
  // Without either window the answer is left to the general search, even if it has credits.
  if (!session && !weekly) return undefined;
  const credits = findObject(answer, 'credits', 'credit') ?? {};
  // Amounts that are missing are skipped, not counted as 0. If none is there, no balance is
  // reported at all; 2 monthly and 1 free give 3.
  const amounts = ['monthlyCredits', 'purchasedCredits', 'freeCredits'].flatMap((key) => amountOf(credits, key) ?? []);
  const balance = amounts.reduce((sum, amount) => sum + amount, 0);
  return usageOf([session, weekly], amounts.length > 0 ? { hasCredits: true, balance } : undefined);
}

function parseNewApi(answer: UnknownRecord): ProviderUsage | undefined {
  // Also reads an answer that comes without the `data` wrapper.
  const data = recordOf(answer, 'data') ?? answer;
  const [used, limit] = [amountOf(data, 'usedQuota'), amountOf(data, 'quota')];
  if (used === undefined && limit === undefined) return undefined;
  return usageOf([{ label: 'Quota', used, limit, resetsAt: pickEpoch(data, 'expiresAt') }], creditsFromObject(answer));
}

function parseZai(answer: UnknownRecord): ProviderUsage | undefined {
  const data = recordOf(answer, 'data') ?? answer;
  const limits = listOf(data, 'limits');
  if (answer['success'] === false || !limits) return undefined;
  const candidates = limits
    .filter(isRecord)
    // That one counts calls of tools, not the use of models.
    .filter((entry) => textOf(entry, 'type')?.toUpperCase() !== 'TIME_LIMIT')
    .map((entry) => {
      // Unit 3 with number 5 reads as "5-hour quota" and lasts 60 × 5 = 300 minutes. Without a
      // number the count is 1.
      const [unit, count = 1] = [ZAI_UNITS[amountOf(entry, 'unit') ?? 0], amountOf(entry, 'number')];
      const quota = quotaFromObject(entry, unit ? `${count}-${unit.name} quota` : 'Quota');
      // An unknown unit makes the product 0, which turns into undefined, so no window of zero
      // length appears.
      return quota && { ...quota, windowMinutes: quota.windowMinutes ?? ((unit?.minutes ?? 0) * count || undefined) };
    });
  return usageOf(candidates, planCredits(textOf(data, 'level') ?? textOf(answer, 'level')));
}

function parseKimi(answer: UnknownRecord): ProviderUsage | undefined {
  const sessions = (listOf(answer, 'limits') ?? []).filter(isRecord).map((entry) => {
    // The amounts sit in `detail`, but the length sits beside it in `window`, so windowMinutesFrom
    // has to look at the outer entry.
    const quota = quotaFromObject(recordOf(entry, 'detail') ?? entry, 'Session');
    return quota && { ...quota, windowMinutes: quota.windowMinutes ?? windowMinutesFrom(entry) };
  });
  const weekly = quotaFromObject(recordOf(answer, 'usage') ?? {}, 'Weekly');
  const membership = recordOf(recordOf(answer, 'user') ?? {}, 'membership') ?? {};
  // Here the week comes before the spread, so a length in the answer wins over it. That works
  // because quotaFromObject leaves absent keys out; an undefined one would erase the week.
  return usageOf(
    [...sessions, weekly && { windowMinutes: WEEK_MINUTES, ...weekly }],
    planCredits(textOf(membership, 'level')),
  );
}

/**
 * "LEVEL_BASIC" loses its prefix and reads "Basic".
 */
function planCredits(level: string | undefined): AccountCredits | undefined {
  return level ? { hasCredits: true, planType: humanize(level.replace(/^level_/i, '')) } : undefined;
}

/** An object that is a quota is not looked into any further. */
function* collectQuotas(value: unknown, path: readonly string[]): Generator<QuotaCandidate> {
  if (path.length > MAX_WALK_DEPTH) return;
  const quota = isRecord(value) ? quotaFromObject(value, labelFor(value, path)) : undefined;
  if (quota) yield quota;
  else for (const [key, child] of childrenOf(value)) yield* collectQuotas(child, [...path, key]);
}

function collectCredits(value: unknown, depth: number): AccountCredits | undefined {
  if (depth > MAX_WALK_DEPTH) return undefined;
  let credits = isRecord(value) ? creditsFromObject(value) : undefined;
  // An object's own credits come before those of its children. Once something is found, ??= no
  // longer evaluates its right side, so the remaining children are not searched.
  for (const [, child] of childrenOf(value)) credits ??= collectCredits(child, depth + 1);
  return credits;
}

/** The nearest object under one of the keys. */
function findObject(answer: UnknownRecord, ...keys: string[]): UnknownRecord | undefined {
  let level: unknown[] = [answer];
  // Goes level by level, so a match near the root beats a deeper one in an earlier branch. The
  // answer itself is level 0, and its keys are tried first.
  for (let depth = 0; depth <= MAX_SEARCH_DEPTH; depth++) {
    const found = level.map((node) => (isRecord(node) ? recordOf(node, ...keys) : undefined)).find(isRecord);
    if (found) return found;
    level = level.flatMap((node) => childrenOf(node).map(([, child]) => child));
  }
  return undefined;
}

/**
 * Arrays give their indexes as keys. Text is kept out because Object.entries would split it into
 * characters.
 */
function childrenOf(value: unknown): [string, unknown][] {
  return typeof value === 'object' && value !== null ? Object.entries(value) : [];
}

/** Not by its own `label`: some providers put the start of the key there. */
function labelFor(quota: UnknownRecord, path: readonly string[]): string {
  // Along data, fiveHour, 0 the last key that is no envelope is fiveHour, which gives "Five hour".
  const name = textOf(quota, 'name', 'title', 'type') || path.findLast((key) => !ENVELOPE_KEY.test(key));
  return name ? humanize(name).slice(0, 64) : 'Quota';
}

/** "fiveHour" and "FIVE_HOUR" both read "Five hour". */
function humanize(name: string): string {
  // Words are split at a capital before everything is lowercased, since the boundary would be lost
  // afterwards.
  const words = name
    .replace(/([a-z])([A-Z])/g, '$1 $2')
    .replace(/[_\s]+/g, ' ')
    .trim()
    .toLowerCase();
  return words.charAt(0).toUpperCase() + words.slice(1);
}
