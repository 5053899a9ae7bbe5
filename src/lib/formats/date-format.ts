import { lazy } from '../async/lazy.ts';
import { plainDigits } from './typed-number.ts';

/** Every absolute time is written the same way on every machine, in the time zone of its user. */
const APP_LOCALE = 'en-US';

/** In no zone of their own: a formatter keeps the one that it was made in, also when its user has gone to another. */
const makeFormatter = (options: Intl.DateTimeFormatOptions) =>
  lazy(() => new Intl.DateTimeFormat(APP_LOCALE, { ...options, timeZone: 'UTC' }));
const dateTime = makeFormatter({ dateStyle: 'medium', timeStyle: 'short' });
const day = makeFormatter({ dateStyle: 'medium' });
const dateTimeWithWeekday = makeFormatter({
  weekday: 'short',
  month: 'short',
  day: 'numeric',
  hour: 'numeric',
  minute: '2-digit',
});
const timeOfDay = makeFormatter({ hour: 'numeric', minute: '2-digit' });

/** What the clock of this place shows then, as if that were the time in no zone. */
function onClock(value: number | Date): number {
  const date = new Date(value);
  return date.getTime() - date.getTimezoneOffset() * 60_000;
}

/** "Sep 23, 2026, 8:05 AM" */
export function formatDateTime(value: number | Date): string {
  return dateTime().format(onClock(value));
}

/** "Wed, Sep 23, 8:05 AM" */
export function formatDateTimeWithWeekday(value: number | Date): string {
  return dateTimeWithWeekday().format(onClock(value));
}

/** "Sep 23, 2026" for a stored `YYYY-MM-DD`. */
export function formatDay(text: string): string {
  return day().format(Date.parse(text));
}

/** A stored `HH:mm`, which belongs to no day and no time zone. Other text comes back as it is. */
export function formatTimeOfDay(text: string): string {
  const [, hours, minutes] = /^(\d{1,2}):(\d{2})$/.exec(text.trim()) ?? [];
  if (hours === undefined || Number(hours) > 23 || Number(minutes) > 59) return text;
  return timeOfDay().format(Date.UTC(2000, 0, 1, Number(hours), Number(minutes)));
}

/** The `HH:mm` that somebody wrote as they do at home: "22:15", "10:15 PM", "10 pm", "22 h 15", "22.15". */
export function readTimeOfDay(text: string): string | undefined {
  const plain = plainDigits(text);
  const [, hours, minutes = '00', half] =
    /^(\d{1,2})(?:\s*h|\s*[:.h]\s*(\d{2}))?\s*(?:([ap])\.?m\.?)?$/.exec(plain) ?? [];
  const isWhole = hours !== undefined && /\D/.test(plain);
  if (!isWhole || Number(minutes) > 59) return undefined;
  if (half === undefined ? Number(hours) > 23 : Number(hours) < 1 || Number(hours) > 12) return undefined;
  const hour = half === undefined ? Number(hours) : (Number(hours) % 12) + (half === 'p' ? 12 : 0);
  return `${String(hour).padStart(2, '0')}:${minutes}`;
}
