/*
 * Checks which run `plannedRuns` names next for a task, around a fixed morning, 5 January 2026.
 * The assistant `kim` runs daily at 08:00 and 16:00, and each case changes one thing about it or
 * its tasks.
 */
import { expect, test } from 'vitest';
import type { Assistant, AssistantSchedule } from '../types/assistant.ts';
import { plannedRuns } from './planned-runs.ts';

/**
 * Months count from zero, so 0 is January; the time is local.
 */
const at = (day: number, hours: number, minutes = 0) => new Date(2026, 0, day, hours, minutes).getTime();
const daily = (...times: string[]): AssistantSchedule => ({ cadence: 'daily', times });
const kim: Assistant = {
  id: 'kim',
  name: 'Kim',
  scheduled: true,
  schedule: daily('08:00', '16:00'),
  knowledge: 'Count.',
  connections: [],
  paused: false,
  pinned: false,
  createdAt: 0,
  updatedAt: 0,
};
const task = { id: 'letters', createdAt: 0 };
/**
 * Asks at 07:00 on the 5th, an hour before the first run of the day.
 */
const plan = (
  assistant: Partial<Assistant>,
  tasks: Parameters<typeof plannedRuns>[1],
  skipped: Parameters<typeof plannedRuns>[2] = [],
) => plannedRuns({ ...kim, ...assistant }, tasks, skipped, at(5, 7));

test('each task has its next run by its own clock or its assistant’s, the earliest first', () => {
  const own = { ...task, id: 'own', scheduleOverride: daily('07:30') };
  expect(plan({}, [task, own])).toEqual([
    { taskId: 'own', at: at(5, 7, 30) },
    { taskId: 'letters', at: at(5, 8) },
  ]);
  const skip = (dueAt: number) => ({ id: '', taskId: 'letters', assistantId: 'kim', dueAt });
  // With both runs of the 5th skipped, the next is 08:00 on the 6th.
  expect(plan({}, [task], [skip(at(5, 8)), skip(at(5, 16))])).toEqual([{ taskId: 'letters', at: at(6, 8) }]);
  // The clock was changed at 12:00, so the search starts there and passes over 08:00.
  expect(plan({ scheduleUpdatedAt: at(5, 12) }, [task])).toEqual([{ taskId: 'letters', at: at(5, 16) }]);
  // The task's own flag wins over the assistant's.
  expect(plan({ scheduled: false }, [{ ...task, scheduled: true }])).toHaveLength(1);
});

test('a run that is due and has not begun is the next one', () => {
  // At 08:01 the run of 08:00 is still within the grace period. A last run at 08:01 moves the
  // start of the search past it, which leaves 16:00.
  const next = (lastRunAt?: number) => plannedRuns(kim, [{ ...task, lastRunAt }], [], at(5, 8, 1))[0]?.at;
  expect([next(), next(at(5, 8, 1))]).toEqual([at(5, 8), at(5, 16)]);
});

test('nothing is planned for what runs only by hand, or for an assistant that rests or knows nothing', () => {
  expect(plan({}, [{ ...task, scheduled: false }])).toEqual([]);
  for (const assistant of [{ paused: true }, { knowledge: ' \n' }, { schedule: null }, { scheduled: false }])
    expect(plan(assistant, [task])).toEqual([]);
});
