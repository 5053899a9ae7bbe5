/*
 * Checks that a refused step ends a run by default, and that stopOnError set to false carries it
 * on to the last step.
 */
import { expect, test } from 'vitest';
import type { UnknownRecord } from '../../../lib/validation.ts';
import { runSteps } from './step-runner.ts';

test.for<[string, UnknownRecord]>([
  ['type', { typed: false, reason: 'not found' }],
  ['wait', { ok: false, timedOut: true }],
])('what follows a "%s" that the page refused is left, unless the run is to go on', async ([op, refusal]) => {
  const run = async (stopOnError?: boolean) =>
    runSteps({ steps: [{ op: 'check' }, { op }, { op: 'click' }], stopOnError }, async (operation) =>
      operation === op ? refusal : { checked: true, state: false },
    );
  // The refusal is the second of three steps, so two are reported. The first passes, because its
  // false "state" is no outcome field.
  expect(await run()).toMatchObject({ result: { steps: 2, failed: true, stopped: true }, steps: [{}, refusal] });
  expect((await run(false))['result']).toEqual({ steps: 3, requested: 3, failed: true });
});
