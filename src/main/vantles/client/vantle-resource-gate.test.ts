/*
 * Checks the admission rule alone with fixed samples, then the gate around it with a counted probe
 * and a name that changes.
 */
import { expect, test, vi } from 'vitest';
import { memoryFloorBytes } from '../../system/resource-pressure.ts';
import { decideVantleAdmission, VantleResourceGate } from './vantle-resource-gate.ts';

const GIB = 1024 ** 3;
const total = 8 * GIB;
const floor = memoryFloorBytes(total);

// Exactly the floor is enough, even with 9 runs. Without a reading runs count: 8 GiB allows 4, so
// 3 proceed and 4 queue. A total of -1 becomes 0, which still allows one run.
test.for([
  ['at the floor', { memoryAvailableBytes: floor, activeRuns: 9 }, 'proceed'],
  ['below the floor', { memoryAvailableBytes: floor - 1, activeRuns: 0 }, 'queue'],
  ['unread, few runs', { activeRuns: 3 }, 'proceed'],
  ['unread, many runs', { memoryAvailableBytes: NaN, activeRuns: 4 }, 'queue'],
  ['a broken total', { totalMemoryBytes: -1, activeRuns: 0 }, 'proceed'],
] as const)('Memory %s', ([, sample, action]) => {
  expect(decideVantleAdmission({ totalMemoryBytes: total, ...sample }).action).toBe(action);
});

test('A short Vantle holds turns by name, is asked once for a while, and holds nothing when it is out of reach', async () => {
  const specs = { memoryBytes: total, memoryAvailableBytes: 1 };
  const probe = vi.fn(async (id: string) => {
    if (id === 'gone') throw new Error('unreachable');
    return { activeRuns: 1, specs: { ...SPECS, ...specs } };
  });
  let name = 'Attic';
  const gate = new VantleResourceGate({ probe }, { listOthers: async () => [{ id: 'far', name }] });
  expect(await gate.holdFor('far')).toMatchObject({ vantleId: 'far', message: expect.stringContaining('on Attic') });
  name = 'Cellar';
  // The decision comes from the cache, but the name is looked up anew.
  expect(await gate.holdFor('far')).toMatchObject({ message: expect.stringContaining('on Cellar') });
  expect([await gate.holdFor('gone'), await gate.holdFor('gone'), await gate.holdFor('local')]).toEqual([
    null,
    null,
    null,
  ]);
  // The failed probe's decision is cached too, and 'local' is never probed.
  expect(probe.mock.calls).toEqual([['far'], ['gone']]);
});

/**
 * Initialised before the probe above runs, since tests start after the module has loaded.
 */
const SPECS = {
  hostname: 'attic',
  platform: 'linux',
  architecture: 'x64',
  cpuCount: 4,
  diskBytes: 0,
  diskAvailableBytes: 0,
  nodeVersion: 'v24.0.0',
  uptimeSeconds: 0,
};
