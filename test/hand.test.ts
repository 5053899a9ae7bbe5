/*
 * Plays fixed runs of an impatient hand against the app, several at a time, and expects `playRun`
 * to answer undefined, which stands for no broken truth.
 */
import { afterAll, expect, test } from 'vitest';
import { planRun, type Step } from './hand/deeds.ts';
import { closeHomes } from './hand/home.ts';
import { playRun } from './hand/run.ts';

/** Runs in which a truth did not hold once. `npm run bench hand` finds such runs. */
const RUNS: Record<string, readonly Step[]> = {
  'writes after it has closed the dock': planRun(1, 30),
  'presses again where a card was': planRun(5578, 30),
  'loads the window again while an answer is written': [
    ['has an agent work elsewhere', 0.6, 9_000],
    ['opens a thread', 0.3, 800],
    ['loads the window again', 0, 800],
    ['loads the window again', 0, 800],
  ],
};

// The homes go after the last run, since runs overlap and one may still be playing.
afterAll(closeHomes);

test.concurrent.each(Object.entries(RUNS))(
  'every truth holds for an impatient hand that %s',
  { timeout: 400_000 },
  async (_name, steps) => {
    expect(await playRun(steps)).toBeUndefined();
  },
);
