/*
 * Checks the slot search of schedule.ts, above all on days when the clock changes. Those cases run
 * in a child process for each zone, which prints the slots before and after a moment for
 * comparison with the expected texts. The other tests run in the zone of the test process itself,
 * so they build their moments from local time or expect no slot at all.
 */
import { execFileSync } from 'node:child_process';
import { fileURLToPath } from 'node:url';
import { expect, test } from 'vitest';
import type { AssistantSchedule } from '../types/assistant.ts';
import { describeSchedule, nextRunAt, nextRunAtExcluding, normalizedTimes, previousDueAt } from './schedule.ts';

const daily = (...times: string[]): AssistantSchedule => ({ cadence: 'daily', times });
const hourly: AssistantSchedule = { cadence: 'hourly', times: [] };
const workdays = (...times: string[]): AssistantSchedule => ({ cadence: 'weekdays', times });
/**
 * The weekday counts as `Date.getDay` does, from 0 for Sunday to 6 for Saturday.
 */
const weekly = (weekday: number, ...times: string[]): AssistantSchedule => ({
  cadence: 'weekly',
  times,
  weekdays: [weekday],
});
const once = (onceAt: number): AssistantSchedule => ({ cadence: 'once', times: [], onceAt });

/** What a machine in the zone answers; its clock can only be set for a whole process. */
function slotsIn(zone: string, cases: readonly { schedule: AssistantSchedule; at: string }[]): string[] {
  // Each case becomes "previous < next" in UTC, and the slice cuts the year and the seconds off:
  // 2026-03-08T07:30:00.000Z reads "03-08T07:30". The cases are embedded as JSON, so they can hold
  // plain data only.
  const script = `
    import { nextRunAt, previousDueAt } from ${JSON.stringify(fileURLToPath(new URL('schedule.ts', import.meta.url)))};
    const text = (slot) => slot === undefined ? 'none' : new Date(slot).toISOString().slice(5, 16);
    console.log(JSON.stringify(${JSON.stringify(cases)}.map(({ schedule, at }) =>
      text(previousDueAt(schedule, Date.parse(at))) + ' < ' + text(nextRunAt(schedule, Date.parse(at))))));`;
  const answer: unknown = JSON.parse(
    execFileSync(process.execPath, ['--input-type=module', '-e', script], {
      env: { ...process.env, TZ: zone },
      encoding: 'utf8',
    }),
  );
  // An answer that is no array becomes an empty list, which then fails the comparison with the
  // expected slots.
  return Array.isArray(answer) ? answer.map(String) : [];
}

// `at` and `slots` are in UTC, the times of a schedule in the zone's own clock. In New York 02:30
// doesn't exist on March 8, so it comes at 03:30, which is 07:30 UTC. In Berlin the two Sunday
// midnights around October 25 lie seven days and one hour apart, because the clock goes back
// between them.
test.each([
  {
    zone: 'America/New_York',
    cases: [
      // The clock jumps from 02:00 to 03:00 at 07:00 UTC.
      { schedule: daily('02:30'), at: '2026-03-08T06:59Z', slots: '03-07T07:30 < 03-08T07:30' },
      { schedule: daily('02:30', '03:00'), at: '2026-03-08T06:00Z', slots: '03-07T08:00 < 03-08T07:30' },
      { schedule: daily('02:30', '03:00'), at: '2026-03-08T12:00Z', slots: '03-08T07:00 < 03-09T06:30' },
      // It is 01:30 at 05:30 and once more at 06:30 UTC.
      { schedule: daily('01:30'), at: '2026-11-01T05:30Z', slots: '11-01T05:30 < 11-02T06:30' },
      { schedule: daily('01:30'), at: '2026-11-01T06:45Z', slots: '11-01T05:30 < 11-02T06:30' },
      { schedule: hourly, at: '2026-11-01T05:20Z', slots: '11-01T05:00 < 11-01T06:00' },
      { schedule: hourly, at: '2026-11-01T06:20Z', slots: '11-01T05:00 < 11-01T07:00' },
    ],
  },
  {
    zone: 'Europe/Berlin',
    cases: [
      { schedule: daily('08:30'), at: '2026-03-28T08:00Z', slots: '03-28T07:30 < 03-29T06:30' },
      { schedule: daily('08:30'), at: '2026-10-24T08:00Z', slots: '10-24T06:30 < 10-25T07:30' },
      // Friday evening
      { schedule: workdays('09:00', '17:00'), at: '2026-03-27T18:00Z', slots: '03-27T16:00 < 03-30T07:00' },
      { schedule: weekly(0, '00:00'), at: '2026-10-25T12:00Z', slots: '10-24T22:00 < 10-31T23:00' },
    ],
  },
  {
    // Its clock changes by half an hour.
    zone: 'Australia/Lord_Howe',
    cases: [
      { schedule: daily('02:15'), at: '2026-10-03T15:00Z', slots: '10-02T15:45 < 10-03T15:45' },
      { schedule: daily('01:45'), at: '2026-04-04T15:10Z', slots: '04-04T14:45 < 04-05T15:15' },
    ],
  },
])('slots follow the clock of $zone through its changes', ({ zone, cases }) => {
  expect(slotsIn(zone, cases)).toEqual(cases.map(({ slots }) => slots));
});

// `previousDueAt` includes the moment it is given and `nextRunAt` doesn't, so asking again from a
// slot moves on instead of returning the same one.
test('a slot is due at its own moment, and the next is another', () => {
  // Month 5 is June, and the hour is local, so nine o'clock matches "09:00" in whatever zone the
  // tests run.
  const nine = new Date(2026, 5, 10, 9).getTime();
  const hour = 3_600_000;
  for (const schedule of [daily('09:00', '17:00'), hourly, once(nine)]) {
    expect(previousDueAt(schedule, nine)).toBe(nine);
    expect(nextRunAt(schedule, nine - 1)).toBe(nine);
    expect(nextRunAt(schedule, nine)).not.toBe(nine);
  }
  // With 10, 11 and 12 o'clock skipped, the search steps on from each of them and ends at 13:00.
  expect(nextRunAtExcluding(hourly, nine, new Set([1, 2, 3].map((n) => nine + n * hour)))).toBe(nine + 4 * hour);
});

test('times that are none are left out, and without any nothing is scheduled', () => {
  expect(normalizedTimes(daily('09:00', '09:00', '25:00', '07:60', 'noon'))).toEqual(['09:00']);
  // No day has the number 7, so the search gives up after its lookahead instead of running
  // forever.
  const never = weekly(7, '09:00');
  expect([nextRunAt(never, 0), previousDueAt(never, 0), nextRunAt(daily('noon'), 0)]).toEqual([
    undefined,
    undefined,
    undefined,
  ]);
  // A schedule counts as active once it has a valid time, so the one for day 7 is still described,
  // with "?" for the day. An empty list of weekdays means each day. The replacement is for the
  // narrow no-break space that time formatting may put before AM and PM.
  expect(
    [never, { ...never, weekdays: [] }, daily('18:00', '08:05'), daily('noon'), null].map((schedule) =>
      describeSchedule(schedule).replaceAll('\u202f', ' '),
    ),
  ).toEqual([
    'Weekly on ? at 9:00 AM',
    'Daily at 9:00 AM',
    'Daily at 8:05 AM, 6:00 PM',
    'Not scheduled',
    'Not scheduled',
  ]);
});
