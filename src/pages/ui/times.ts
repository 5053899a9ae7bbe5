import { localMidnight } from '../../lib/formats/local-day.ts';

const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
const DAY = 24 * HOUR;
const HALF_A_YEAR = 182 * DAY;

/** A running clock: `2:41`, `1:04:09`. */
export function clock(ms: number): string {
  const seconds = Math.max(0, Math.floor(ms / 1000));
  const parts = [Math.floor(seconds / 3600), Math.floor(seconds / 60) % 60, seconds % 60];
  const shown = parts[0] ? parts : parts.slice(1);
  return shown.map((part, index) => (index ? String(part).padStart(2, '0') : String(part))).join(':');
}

/** How long something took: `6.2 s`, `38 s`, then a clock. */
export function duration(ms: number): string {
  if (ms < 100) return '';
  if (ms < 13_000) return `${(ms / 1000).toFixed(1)} s`;
  return ms < MINUTE ? `${Math.round(ms / 1000)} s` : clock(ms);
}

/** How long something has lasted, where times of day stand around it: `4 s`, `1 min`, `3 h`, `2 d`. */
export function wait(ms: number): string {
  if (ms < MINUTE) return `${Math.max(0, Math.floor(ms / 1000))} s`;
  if (ms < HOUR) return `${Math.floor(ms / MINUTE)} min`;
  return ms < DAY ? `${Math.floor(ms / HOUR)} h` : `${Math.floor(ms / DAY)} d`;
}

const DAYS = ['Sun', 'Mon', 'Tue', 'Wed', 'Thu', 'Fri', 'Sat'];
const MONTHS = ['Jan', 'Feb', 'Mar', 'Apr', 'May', 'Jun', 'Jul', 'Aug', 'Sep', 'Oct', 'Nov', 'Dec'];

/** `2:06 PM`, as `date-format.ts` has it. Its formatter takes longer to come up than all that the first picture shows. */
export function atTime(time: number): string {
  const date = new Date(time);
  const hours = date.getHours();
  return `${hours % 12 || 12}:${String(date.getMinutes()).padStart(2, '0')} ${hours < 12 ? 'AM' : 'PM'}`;
}

/** For a sentence: `today at 4:00 PM`, `tomorrow at 8:00 AM`, `on Tue at 8:00 AM`. */
export function inWords(time: number, now: number): string {
  const day = new Date(time).toDateString();
  const isOn = (distance: number) => new Date(localMidnight(new Date(now), distance)).toDateString() === day;
  const name = isOn(0) ? 'today' : isOn(1) ? 'tomorrow' : isOn(-1) ? 'yesterday' : `on ${moment(time, now)}`;
  return `${name} at ${atTime(time)}`;
}

/** A moment to the minute: `2:06 PM` today, `Tue 2:06 PM` less than a week away, `Nov 9, 2:06 PM` beyond. */
export function dayAndTime(time: number, now: number): string {
  const day = moment(time, now);
  return day === atTime(time) ? day : `${day}${/\d$/.test(day) ? ',' : ''} ${atTime(time)}`;
}

/** For what happened again and again: `3 times, last 2:06 PM`. */
export const timesInWords = (times: number, last: string): string => `${times} times, last ${last}`;

/**
 * The shortest word for a moment: `2:06 PM` today and in the nights around it, `Tue` less than a week away, `Nov 9` beyond, and
 * `Nov 9, 2024` where another year could be meant.
 */
export function moment(time: number, now: number): string {
  const date = new Date(time);
  const distance = Math.abs(now - time);
  if (date.toDateString() === new Date(now).toDateString() || distance < DAY / 4) return atTime(time);
  if (distance < 6 * DAY) return DAYS[date.getDay()] ?? '';
  const day = `${MONTHS[date.getMonth()]} ${date.getDate()}`;
  const year = date.getFullYear();
  return distance < HALF_A_YEAR || year === new Date(now).getFullYear() ? day : `${day}, ${year}`;
}
