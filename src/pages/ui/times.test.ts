/*
 * Checks that `inWords` counts calendar days, not spans of 24 hours.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { inWords } from './times.ts';

test('in the night before a day of 23 hours, tomorrow is still the next day', () => {
  vi.stubEnv('TZ', 'Europe/Berlin');
  onTestFinished(() => void vi.unstubAllEnvs());
  // Month 2 is March. 24 hours after 23:30 on the 28th it is already 00:30 on the 30th.
  const at = (day: number, hours: number) => new Date(2026, 2, day, hours, 30).getTime();
  expect([28, 29, 30].map((day) => inWords(at(day, 8), at(28, 23)))).toEqual([
    'today at 8:30 AM',
    'tomorrow at 8:30 AM',
    'on Mon at 8:30 AM',
  ]);
});
