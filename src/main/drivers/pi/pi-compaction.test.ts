/*
 * Checks that a jump of the clock makes neither a compact command nor the wait for a compaction
 * fail. Fake timers stand in for the sleep, and a stub connection lets the test answer as Pi
 * would.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { Logger } from '../../base/logger.ts';
import type { PiClient } from './pi-client.ts';
import { settleCompaction } from './pi-continuations.ts';
import { PiRpcClient } from './pi-rpc-client.ts';
import type { PiTurn } from './pi-turn.ts';
import type { PiUnitHost } from './pi-units.ts';

test('a compaction is not given up because the computer slept', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  let answer = (_line: string): void => undefined;
  const client = new PiRpcClient({
    onLine: (listener) => void (answer = listener),
    onStderr: () => undefined,
    onExit: () => undefined,
    write: async () => undefined,
    deliver: async () => undefined,
    close: async () => undefined,
  });
  const compacted = client.send({ type: 'compact' });
  // What fell due meanwhile rings before Pi can say anything.
  vi.advanceTimersToNextTimer();
  answer(JSON.stringify({ type: 'response', id: '1', success: true, data: 'A summary' }));
  expect(await compacted).toBe('A summary');

  // Each probe moves the clock on by an hour, far past the budget of 600,000 ms, which counts time
  // slept and not time passed. Probes one and two report compacting, the third ends the wait.
  const getState = vi.fn(async () => {
    vi.setSystemTime(Date.now() + 3_600_000);
    return { isCompacting: getState.mock.calls.length < 3 };
  });
  const [host, turn] = [{ log: Logger }, { isWanted: true, session: { id: 's' } }] as unknown as [PiUnitHost, PiTurn];
  await settleCompaction(host, turn, { getState } as unknown as PiClient);
  expect(getState).toHaveBeenCalledTimes(3);
});
