/*
 * Works out how much of a rate limit is used, then words and draws it. `usedShare` is the base of
 * the rest: the choice of the tightest window, the test against `TIGHT`, the sentence and the bar
 * all ask it. The caller passes `now`, so figures drawn together can agree on which windows have
 * run out.
 */
import type { RateLimitWindow } from '../../lib/types/providers/account-usage.ts';
import type { Quota } from '../state/quotas.ts';
import { percent } from './amounts.ts';
import { Scale } from './scale.tsx';
import { moment } from './times.ts';

const DAY_MINUTES = 24 * 60;
/** From here on somebody may want another account. */
const TIGHT = 0.8;

/** Used part of a limit, from 0 to 1; nothing when nobody said. */
export function usedShare(
  { usedPercent, remaining, limit, resetsAt }: RateLimitWindow,
  now: number,
): number | undefined {
  // This comes first because figures from before the reset no longer count: 95 percent used
  // becomes 0 once `now` reaches `resetsAt`.
  if (resetsAt !== undefined && resetsAt <= now) return 0;
  if (usedPercent !== undefined) return usedPercent / 100;
  // With 30 remaining of 120 this gives 0.75. A limit of 0 is treated as unknown, so nothing is
  // divided by it.
  return limit && remaining !== undefined ? 1 - remaining / limit : undefined;
}

/** The limit that stops the model first. */
export function tightest(quota: Quota | undefined, now: number, modelId = ''): RateLimitWindow | undefined {
  // `filter` makes a new array, so sorting leaves the quota's own list as it was. With no
  // `modelId`, a window for a named model drops out.
  return quota?.rateLimits
    .filter(
      (window) =>
        usedShare(window, now) !== undefined && (!window.model || plain(modelId).includes(plain(window.model))),
    )
    .sort((a, b) => (usedShare(b, now) ?? 0) - (usedShare(a, now) ?? 0))[0];
}

const plain = (name: string): string => name.toLowerCase().replace(/[^a-z0-9]/g, '');
/**
 * Unknown use counts as 0 here, so it is not tight.
 */
export const isTight = (window: RateLimitWindow, now: number): boolean => (usedShare(window, now) ?? 0) >= TIGHT;
export const isLong = ({ windowMinutes, label }: RateLimitWindow): boolean =>
  windowMinutes === undefined ? /week|month/i.test(label) : windowMinutes > DAY_MINUTES;

/** `5 hours`, `week`, `week, opus`. */
export function spanOf({ label, windowMinutes, model }: RateLimitWindow): string {
  const span =
    windowMinutes === 300 ? '5 hours' : windowMinutes === 7 * DAY_MINUTES ? 'week' : label.replace(/ limit$/, '');
  // The model is left out when the span already holds it, spelled the same.
  return model && !span.includes(model) ? `${span}, ${model}` : span;
}

/** `5-hour limit 62% used, until 4:40 PM`. */
export function limitSentence(window: RateLimitWindow, now: number): string {
  return `${window.label} ${percent(usedShare(window, now) ?? 0)} used${untilWhen(window, now, ', ')}`;
}

export function Limit({ window, now, isNamed = false }: { window: RateLimitWindow; now: number; isNamed?: boolean }) {
  const used = usedShare(window, now);
  return (
    <span className="limit" title={used === undefined ? window.label : limitSentence(window, now)}>
      {used !== undefined && (
        <>
          <Scale value={used} ticks={20} label={`${percent(used)} of the ${window.label} used`} />
          <b>{percent(used)}</b>
        </>
      )}
      <span className="fact cut">{isNamed ? (window.model ?? spanOf(window)) : untilWhen(window, now)}</span>
    </span>
  );
}

function untilWhen({ resetsAt }: RateLimitWindow, now: number, before = ''): string {
  return resetsAt !== undefined && resetsAt > now ? `${before}until ${moment(resetsAt, now)}` : '';
}
