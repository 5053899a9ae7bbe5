/** The most a timeline holds, in seconds. */
export const MAX_TIMELINE_SECONDS = 3_600;
/** Nothing on a timeline is shorter. */
export const SHORTEST_SECONDS = 0.001;

/** What sums of fractions may be off by. */
const ROUNDING = 1e-6;

/**
 * A passing value is returned as it came, not clamped, so a caller may get up to 0.000001 more or
 * less than its limits. NaN fails both comparisons and is refused.
 */
export function numberIn(value: unknown, label: string, minimum: number, maximum: number): number {
  if (typeof value === 'number' && value >= minimum - ROUNDING && value <= maximum + ROUNDING) return value;
  // Limits can be sums or differences themselves, so the message rounds them to four decimals: 1 -
  // 0.9 shows as 0.1 instead of 0.09999999999999998.
  const shown = (limit: number): string => String(Math.round(limit * 10_000) / 10_000);
  throw new TypeError(`${label} must be a number from ${shown(minimum)} to ${shown(maximum)}`);
}

export function timeIn(value: unknown, label: string, minimum = 0): number {
  return numberIn(value, label, minimum, MAX_TIMELINE_SECONDS);
}

/**
 * An empty text passes; nameUpTo adds the check against blank ones.
 */
export function textUpTo(value: unknown, label: string, maximumLength: number): string {
  if (typeof value === 'string' && value.length <= maximumLength) return value;
  throw new TypeError(`${label} must be a text of at most ${maximumLength} characters`);
}

/** A name that something is found by. */
export function nameUpTo(value: unknown, label: string, maximumLength: number): string {
  // The name is trimmed for the check alone and keeps its outer spaces.
  const name = textUpTo(value, label, maximumLength);
  if (name.trim() === '') throw new TypeError(`${label} must not be blank`);
  return name;
}

/**
 * Only undefined becomes an empty list, while null is refused. The entries stay unknown, and the
 * caller has to check each one.
 */
export function listUpTo(value: unknown, field: string, limit: number): unknown[] {
  if (value === undefined) return [];
  if (!Array.isArray(value) || value.length > limit)
    throw new TypeError(`${field} must contain at most ${limit} entries`);
  return value;
}

/**
 * Short forms such as #abc are refused, and the case of the digits is kept.
 */
export function hexColour(value: unknown, label: string): string {
  if (typeof value === 'string' && /^#[0-9a-f]{6}$/i.test(value)) return value;
  throw new TypeError(`${label} must be a #rrggbb colour`);
}

/** Null counts as absent. */
export const isGiven = (value: unknown): boolean => value !== undefined && value !== null;
