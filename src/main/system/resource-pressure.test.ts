/*
 * Checks the admission decision on fixed figures, the sampler over time, the forced presets and
 * the reading of macOS memory text. In the sampler test `run` moves the processor counters and the
 * fake timers move the clock, independently of each other, so the order of these steps settles
 * what a sample sees.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, vi } from 'vitest';
import { deviceHoldForNewTurn } from '../chat/chat-engine/turns/new-turn-holds.ts';
import { decideAdmission, forcedDecision, ResourcePressureSampler } from './resource-pressure.ts';
import { darwinAvailableBytes } from '../base/system-memory.ts';

const GIB = 1024 ** 3;

// With 32 GiB in total the floor is 2 GiB, so 6 is enough and 0.2 is short. NaN and -1 both count
// as 0, which gives `queue`.
it.each([
  [4.9, 6, 'offload'],
  [5, 6, 'proceed'],
  [4.9, 0.2, 'queue'],
  [50, 0.2, 'proceed'],
  [Number.NaN, -1, 'queue'],
])('with %s percent idle and %s GiB free it decides to %s', (cpuAvailablePercent, free, action) => {
  expect(
    decideAdmission({ cpuAvailablePercent, memoryAvailableBytes: free * GIB, totalMemoryBytes: 32 * GIB }),
  ).toMatchObject({ action });
});

it('answers at once from what it knows, and measures only while somebody asks', async () => {
  vi.useFakeTimers();
  try {
    let [time, idle, free] = [0, 0, 6 * GIB];
    const run = (ms: number, idleShare: number) => {
      time += ms;
      idle += ms * idleShare;
    };
    const sampler = new ResourcePressureSampler({
      cpu: () => ({ idle, total: time }),
      memoryAvailableBytes: async () => free,
      totalMemoryBytes: () => 32 * GIB,
    });
    run(1000, 1);
    // The first reading has nothing to compare with, so it counts as 0 percent idle.
    expect(await sampler.read()).toMatchObject({ action: 'offload', cpuAvailablePercent: 0 });
    free = GIB;
    expect(await deviceHoldForNewTurn(sampler)).toMatchObject({ decision: { reason: 'cpu-and-memory-short' } });
    run(1000, 0.8);
    // The priming timer fires at 250 ms and samples 800 of 1000 idle, hence 80 percent.
    await vi.advanceTimersByTimeAsync(250);
    expect(await sampler.read()).toMatchObject({ action: 'proceed', cpuAvailablePercent: 80 });
    // A minute without a question stops the ticker; its ticks saw unmoved counters and added no
    // sample.
    await vi.advanceTimersByTimeAsync(60_000);
    expect(vi.getTimerCount()).toBe(0);
    run(1000, 0.4);
    // The new sample is 40 percent and the window still holds 80, so the mean is 60.
    expect(await sampler.read()).toMatchObject({ cpuAvailablePercent: 60 });
  } finally {
    vi.useRealTimers();
  }
});

it('can be told how the machine is, but not in an installed app', () => {
  const folder = mkdtempSync(join(tmpdir(), 'reroruv-admission-'));
  const file = join(folder, 'preset');
  writeFileSync(file, ' queue\n');
  const environment = { TDL_FORCE_ADMISSION_FILE: file, TDL_FORCE_ADMISSION: 'offload' };
  expect(forcedDecision(environment, true)?.action).toBe('queue');
  writeFileSync(file, 'junk');
  // `junk` is no preset, so the variable decides. `constructor` is inherited by plain objects and
  // must not pass as a preset name.
  expect([
    forcedDecision(environment, true)?.action,
    forcedDecision({ TDL_FORCE_ADMISSION: 'constructor' }, true),
    forcedDecision(environment, false),
  ]).toEqual(['offload', undefined, undefined]);
  rmSync(folder, { recursive: true });
});

it('counts what macOS takes back on demand as available', () => {
  const text =
    'Mach Virtual Memory Statistics: (page size of 16384 bytes)\nPages free:                   10.\nPages inactive:               20.\nPages speculative:             5.\n';
  // 10 + 20 + 5 pages count; the second text names no page size.
  expect([darwinAvailableBytes(text), darwinAvailableBytes('Pages free: 10.')]).toEqual([35 * 16384, undefined]);
});
