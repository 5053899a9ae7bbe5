import { afterAll, expect, test } from 'vitest';
import { planRun } from './hand/deeds.ts';
import { closeHomes } from './hand/home.ts';
import { playRun } from './hand/run.ts';

const STEPS = 30;

afterAll(closeHomes);

/** Runs in which a truth did not hold once: letters went nowhere, and a press answered two cards. `npm run bench hand` finds others. */
test.concurrent.each([1, 5578, 15716])(
  'every truth holds for an impatient hand in run %i',
  { timeout: 400_000 },
  async (seed) => {
    expect(await playRun(planRun(seed, STEPS))).toBeUndefined();
  },
);
