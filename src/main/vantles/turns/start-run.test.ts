/*
 * Checks that `startRun` makes room on a full Vantle and tries again at most once.
 */
import { expect, test, vi } from 'vitest';
import { VANTLE_ACTIVE_LIMIT } from '../../../lib/vantles/service-refusals.ts';
import type { VantleRun } from '../../../lib/vantles/service-protocol.ts';
import { startRun } from './start-run.ts';

test('sessions that wait for their user give way to a run, once', async () => {
  const run: VantleRun = { id: 'run', command: 'codex', cwd: '/srv', status: 'running', createdAt: 1 };
  const full = new Error(VANTLE_ACTIVE_LIMIT);
  const start = vi.fn(async () => run).mockRejectedValueOnce(full);
  expect(await startRun(start, async () => true)).toBe(run);
  // When sessions were freed, the second start is refused too and ends it, after two calls. When
  // none were, the first refusal stands.
  for (const isFreed of [true, false]) {
    const refused = vi.fn(() => Promise.reject(full));
    await expect(startRun(refused, async () => isFreed)).rejects.toMatchObject({
      kind: 'provider_unavailable',
      message: VANTLE_ACTIVE_LIMIT,
    });
    expect(refused).toHaveBeenCalledTimes(isFreed ? 2 : 1);
  }
});
