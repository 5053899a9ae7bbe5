import { afterAll, expect, test } from 'vitest';
import { planRun } from './hand/deeds.ts';
import { closeHomes } from './hand/home.ts';
import { playRun } from './hand/run.ts';

const STEPS = 30;

afterAll(closeHomes);

/** `npm run bench hand` finds further runs that break a truth. */
test.concurrent.each([2, 3, 5578])(
  'every truth holds for an impatient hand in run %i',
  { timeout: 400_000 },
  async (seed) => {
    expect(await playRun(planRun(seed, STEPS))).toBeUndefined();
  },
);
