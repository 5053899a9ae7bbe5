import { formatDateTime, formatTimeOfDay } from '../formats/date-format.ts';
import { type AssistantSchedule, SCHEDULE_CADENCES } from '../types/assistant-schedule.ts';
import { isRecord } from '../validation.ts';
import { textsIn } from '../wire-readers.ts';

const HOUR_MS = 3_600_000;
/** A slot found later than this is missed: the machine slept, or the app was closed. A restart takes less. */
export const MISS_GRACE_MS = 120_000;
/** Further than any weekday is away, so that days that never come end the search. */
const LOOKAHEAD_DAYS = 14;
const WEEKDAY_SHORT = ['Sun', 'Mon', 'Tue', 'Wed', 'Thu', 'Fri', 'Sat'];

interface TimeOfDay {
  hours: number;
  minutes: number;
}

/** Undefined for a text that is no time on the 24-hour clock. */
function parseTimeOfDay(text: unknown): TimeOfDay | undefined {
  const [, hours, minutes] = typeof text === 'string' ? (/^(\d{1,2}):(\d{2})$/.exec(text.trim()) ?? []) : [];
  if (hours === undefined || Number(hours) > 23 || Number(minutes) > 59) return undefined;
  return { hours: Number(hours), minutes: Number(minutes) };
}

/** As schedules store it: "8:05" becomes "08:05". */
function canonicalTime(text: unknown): string | undefined {
  const time = parseTimeOfDay(text);
  return time && [time.hours, time.minutes].map((part) => String(part).padStart(2, '0')).join(':');
}

/** Ascending and each once; what is no time is left out. */
export function canonicalTimes(times: unknown): string[] {
  const known = Array.isArray(times) ? times.map(canonicalTime).filter((time) => time !== undefined) : [];
  return [...new Set(known)].toSorted();
}

/** A schedule read from storage; undefined when the value is none. */
export function storedSchedule(value: unknown): AssistantSchedule | undefined {
  if (!isRecord(value)) return undefined;
  const cadence = SCHEDULE_CADENCES.find((known) => known === value['cadence']);
  if (!cadence) return undefined;
  const { times, weekdays, onceAt } = value;
  return {
    cadence,
    times: textsIn(times),
    ...(Array.isArray(weekdays) && { weekdays: weekdays.filter((day) => typeof day === 'number') }),
    ...(typeof onceAt === 'number' && { onceAt }),
  };
}

export function normalizedTimes({ times }: AssistantSchedule): string[] {
  return canonicalTimes(times);
}

/** The first slot after the moment; undefined when none comes. */
export function nextRunAt(schedule: AssistantSchedule | null | undefined, from: number): number | undefined {
  if (!schedule) return undefined;
  const { cadence, onceAt } = schedule;
  if (cadence === 'once') return onceAt !== undefined && onceAt > from ? onceAt : undefined;
  if (cadence === 'hourly') {
    let hour = startOfHour(from);
    while (hour <= from) hour += HOUR_MS;
    return hour;
  }
  const times = normalizedTimes(schedule);
  return findSlot(schedule, times, from, 1, (slot) => slot > from);
}

/** The latest slot at or before the moment; undefined when none has come yet. */
export function previousDueAt(schedule: AssistantSchedule | null | undefined, now: number): number | undefined {
  if (!schedule) return undefined;
  const { cadence, onceAt } = schedule;
  if (cadence === 'once') return onceAt !== undefined && onceAt <= now ? onceAt : undefined;
  if (cadence === 'hourly') return startOfHour(now);
  const times = normalizedTimes(schedule).toReversed();
  return findSlot(schedule, times, now, -1, (slot) => slot <= now);
}

export function nextRunAtExcluding(
  schedule: AssistantSchedule | null | undefined,
  from: number,
  skipped: ReadonlySet<number>,
): number | undefined {
  let slot = nextRunAt(schedule, from);
  while (slot !== undefined && skipped.has(slot)) slot = nextRunAt(schedule, slot);
  return slot;
}

/** Whether the schedule can produce a slot at all. */
export function scheduleIsActive(schedule: AssistantSchedule | null | undefined): schedule is AssistantSchedule {
  if (!schedule) return false;
  if (schedule.cadence === 'hourly') return true;
  return schedule.cadence === 'once' ? schedule.onceAt !== undefined : normalizedTimes(schedule).length > 0;
}

// Stored records are found by these texts: they stay as they are for good.

export function missedRunId(threadId: string, dueAt: number): string {
  return `${threadId}:${dueAt}`;
}

export function skippedAssistantRunId(taskId: string, dueAt: number): string {
  return `${taskId}:${dueAt}`;
}

/** "Weekdays at 8:05 AM" */
export function describeSchedule(schedule: AssistantSchedule | null | undefined): string {
  if (!scheduleIsActive(schedule)) return 'Not scheduled';
  const times = normalizedTimes(schedule).map(formatTimeOfDay).join(', ');
  switch (schedule.cadence) {
    case 'once':
      return `Once on ${formatDateTime(schedule.onceAt ?? 0)}`;
    case 'hourly':
      return 'Every hour';
    case 'daily':
      return `Daily at ${times}`;
    case 'weekdays':
      return `Weekdays at ${times}`;
    case 'weekly': {
      const days = (schedule.weekdays ?? []).map((day) => WEEKDAY_SHORT[day] ?? '?').join(', ');
      // Without days it runs on each.
      return days === '' ? `Daily at ${times}` : `Weekly on ${days} at ${times}`;
    }
  }
}

function startOfHour(moment: number): number {
  return new Date(moment).setMinutes(0, 0, 0);
}

/** Day by day from the moment's own; a day's times are tried in the given order. */
function findSlot(
  schedule: AssistantSchedule,
  times: readonly string[],
  moment: number,
  direction: 1 | -1,
  fits: (slot: number) => boolean,
): number | undefined {
  if (times.length === 0) return undefined;
  const start = new Date(moment);
  for (let distance = 0; distance <= LOOKAHEAD_DAYS; distance += 1) {
    const day = new Date(start.getFullYear(), start.getMonth(), start.getDate() + direction * distance);
    if (!dayMatches(schedule, day)) continue;
    for (const time of times) {
      const slot = momentOf(day, time);
      if (fits(slot)) return slot;
    }
  }
  return undefined;
}

function dayMatches({ cadence, weekdays }: AssistantSchedule, day: Date): boolean {
  const weekday = day.getDay();
  if (cadence === 'weekdays') return weekday >= 1 && weekday <= 5;
  return cadence !== 'weekly' || !weekdays || weekdays.length === 0 || weekdays.includes(weekday);
}

/** A time that the clock skips that day comes as much later; one that it repeats comes the first time. */
function momentOf(day: Date, time: string): number {
  const [hours, minutes] = time.split(':').map(Number);
  return new Date(day.getFullYear(), day.getMonth(), day.getDate(), hours, minutes).getTime();
}
