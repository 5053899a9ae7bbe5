/** A count of seconds reaches this in the year 5138, one of milliseconds passed it in 1973. */
const FIRST_MILLISECONDS = 100_000_000_000;

/** Epoch milliseconds from a date's text, or from a number of seconds or milliseconds. */
export function epochMs(value: unknown): number | undefined {
  if (typeof value === 'string' && !/^\d+(\.\d+)?$/.test(value)) return Date.parse(value) || undefined;
  const time = typeof value === 'string' ? Number(value) : value;
  // Zero and less mean "never".
  if (typeof time !== 'number' || !Number.isFinite(time) || time <= 0) return undefined;
  return time < FIRST_MILLISECONDS ? time * 1_000 : time;
}
