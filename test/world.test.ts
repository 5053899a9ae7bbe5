import { expect, test } from 'vitest';
import { playDay } from './world/day.ts';
import type { Step } from './world/people.ts';

/** Short days on which a truth did not hold once. `npm run bench world` finds such days, and prints them like this. */
const DAYS: Record<string, readonly Step[]> = {
  'a message, a stop and a start': [
    ['sends a message', 0.5, 400],
    ['stops', 0.5, 100],
    ['loses the app', 0.5, 0],
    ['sends a message', 0.5, 900],
  ],
  'a card, answered after the window was loaded again': [
    ['sends a message', 0.1, 3_000],
    ['sends a message', 0.1, 3_000],
    ['loads the window again', 0.5, 50],
    ['answers a card', 0.5, 1_000],
    ['comes to rest', 0.5, 0],
    ['undoes a turn', 0.5, 0],
  ],
};

test.concurrent.each(Object.entries(DAYS))('every truth holds on a day of %s', async (_name, day) => {
  expect(await playDay(day)).toBeUndefined();
});
