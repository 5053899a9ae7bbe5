/*
 * Exercises the work queue, the two concurrent maps and the reading and writing of times of day.
 * The queue and map tests run jobs on short real timers and record starts and overlaps in local
 * arrays and counters, which are compared once the jobs have settled. The time tests are tables
 * that set each input beside the reading expected for it.
 */
import { expect, test } from 'vitest';
import { formatDateTime, formatTimeOfDay, readTimeOfDay } from '../formats/date-format.ts';
import { createWorkQueue, mapConcurrent, mapInBatches } from './work-queue.ts';

/**
 * The count goes to setTimeout as milliseconds.
 */
const turns = (count: number): Promise<void> =>
  new Promise((resolve) => {
    setTimeout(resolve, count);
  });

test('a full line refuses work and keeps the order of what waits', async () => {
  // One place and a line of two: a runs, b and c wait, and d finds the line full, so its job is
  // never started and its name never reaches the order.
  const run = createWorkQueue(1, 2);
  const order: string[] = [];
  const job = (name: string) => async (): Promise<void> => {
    order.push(name);
    await turns(1);
    // The failure comes after a has held the place, so b and c can only run if a failed job passes
    // its place on too.
    if (name === 'a') throw new Error('a failed');
  };
  const all = await Promise.allSettled([run(job('a')), run(job('b')), run(job('c')), run(job('d'))]);
  expect(all.map(({ status }) => status)).toEqual(['rejected', 'fulfilled', 'fulfilled', 'rejected']);
  await expect(Promise.reject(all[3]!.status === 'rejected' ? all[3]!.reason : null)).rejects.toThrow(
    'Background work queue is full',
  );
  // A job taken after the line has emptied shows that the place was given back at the end.
  await run(job('e'));
  expect(order).toEqual(['a', 'b', 'c', 'e']);
});

test('both maps bound what runs at once and answer in order', async () => {
  let running = 0;
  let most = 0;
  const work = async (item: number, index: number): Promise<number> => {
    running += 1;
    most = Math.max(most, running);
    // Earlier items take longer, 9 ms for item 1 and 8 ms for item 2, so jobs finish out of order
    // and the results must be put back by index.
    await turns(10 - item);
    running -= 1;
    // Item 3 at index 2 gives 32, so a wrong index shows in the result.
    return item * 10 + index;
  };
  expect(await mapInBatches([1, 2, 3, 4, 5], 2, work)).toEqual([10, 21, 32, 43, 54]);
  expect(await mapConcurrent([1, 2, 3, 4, 5], 2, work)).toEqual([10, 21, 32, 43, 54]);
  // The maximum spans both calls: 2 means that neither went over the limit.
  expect(most).toBe(2);

  const started: number[] = [];
  await expect(
    mapConcurrent([1, 2, 3, 4], 1, async (item) => {
      started.push(item);
      if (item === 2) throw new Error('second');
    }),
  ).rejects.toThrow('second');
  // The single worker stops at the failure of item 2, so items 3 and 4 are never started.
  expect(started).toEqual([1, 2]);
});

test.each([
  ['08:05', '8:05\u202fAM'],
  [' 9:30 ', '9:30\u202fAM'],
  ['23:59', '11:59\u202fPM'],
  ['24:00', '24:00'],
  ['8.05 ', '8.05 '],
])('the stored time "%s" reads "%s"', (stored, shown) => {
  // The space before AM or PM may be plain or U+202F, so both sides are brought to the same one
  // before they are compared.
  expect(formatTimeOfDay(stored).replace(' ', '\u202f')).toBe(shown.replace(' ', '\u202f'));
});

test('a time of the day is read on the clock on which it was written', () => {
  const written = ['22:15', '10:15\u202fPM', '10:15 pm', '10 p.m.', '12:00 AM', '12:05 PM', '8:05', '２２：１５'];
  const meant = ['22:15', '22:15', '22:15', '22:00', '00:00', '12:05', '08:05', '22:15'];
  const elsewhere = ['22h15', '22 h 15', '9 h', '22.15', '٢٢:١٥'];
  expect(written.map(readTimeOfDay)).toEqual(meant);
  expect(elsewhere.map(readTimeOfDay)).toEqual(['22:15', '22:15', '09:00', '22:15', '22:15']);
  // The filter keeps whatever has a truthy reading, so an empty list means that none of these was
  // read as a time.
  expect(['', '22', '22:1', '22h1', '24:00', '10:60', '13:00 PM', '0:30 AM', 'noon'].filter(readTimeOfDay)).toEqual([]);
});

test("times are written in the app's own way", () => {
  // Months count from zero, so 8 is September.
  expect(formatDateTime(new Date(2026, 8, 23, 8, 5)).replace('\u202f', ' ')).toBe('Sep 23, 2026, 8:05 AM');
});
