/** Times as the notices of agents state them. */

/** A limit that is due by the clock may not be lifted on every server yet. */
const PROPAGATION_WINDOW_MS = 10 * 60_000;
const PROPAGATION_COOLDOWN_MS = 60_000;

const MONTHS = [
  'january',
  'february',
  'march',
  'april',
  'may',
  'june',
  'july',
  'august',
  'september',
  'october',
  'november',
  'december',
];

/** Of a notice that names a time by the clock where it was written, and may be read much later. */
export interface Written {
  at: number;
  /** This machine's when absent. */
  zone?: string | undefined;
}

interface TimeOfDay {
  hour: number;
  minute: number;
}

/** By the beginning of its name; -1 for any other word. */
export const monthOf = (word: string): number =>
  word === '' ? -1 : MONTHS.findIndex((name) => name.startsWith(word.toLowerCase()));

/** Of an hour up to 12, its minutes, and an "a" or a "p". */
export function timeOf([hourText, minuteText, half]: readonly (string | undefined)[]): TimeOfDay | undefined {
  const [hour, minute] = [Number(hourText), Number(minuteText)];
  if (!(hour >= 1 && hour <= 12 && minute <= 59)) return undefined;
  return { hour: (hour % 12) + (half?.toLowerCase() === 'p' ? 12 : 0), minute };
}

/** By the clock of the named place: an agent may work on a machine that has another one than this. */
export function clockAt(now: number, zone = Temporal.Now.timeZoneId()): Temporal.ZonedDateTime {
  try {
    return Temporal.Instant.fromEpochMilliseconds(now).toZonedDateTimeISO(zone);
  } catch {
    const own = Temporal.Now.timeZoneId();
    // A computer may have none set.
    return clockAt(now, zone === own ? 'UTC' : own);
  }
}

export function nextTimeOfDay(time: TimeOfDay, now: number, zone?: string): number {
  const reset = clockAt(now, zone).withPlainTime(time);
  const { epochMilliseconds } = reset;
  if (epochMilliseconds > now) return epochMilliseconds;
  if (now - epochMilliseconds <= PROPAGATION_WINDOW_MS) return now + PROPAGATION_COOLDOWN_MS;
  // By the calendar, since a day may have 23 or 25 hours.
  return reset.add({ days: 1 }).epochMilliseconds;
}
