/*
 * Runs the launcher of extra instances against a temporary folder, with real child processes that
 * write down their slot and end. The steps build on each other: a slot is used and freed, then all
 * are filled, then one is emptied for a launch that must fail. The set of live process numbers
 * stands for the instances that have made themselves known.
 */
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { ExtraInstances, instanceSlot, slotProfile } from './extra-instances.ts';
import type { Log } from '../base/logger.ts';

const SILENT: Log = { dev: () => {}, info: () => {}, error: () => {} };

test('each new instance gets a slot of its own, and the slots of ended ones serve again', async () => {
  const root = mkdtempSync(join(tmpdir(), 'slots-'));
  const said = join(root, 'said');
  const showMessage = vi.fn().mockResolvedValue(0);
  const live = new Set<number>();
  const script = `require('node:fs').appendFileSync(${JSON.stringify(said)}, process.env.RERORUV_INSTANCE_SLOT)`;
  const instances = new ExtraInstances({
    root,
    command: [process.execPath, '-e', script],
    dialogs: { showMessage },
    instances: { isRunOwnerAlive: (pid) => live.has(pid) },
    log: SILENT,
  });
  try {
    expect(instances.spawnNewInstance()).toEqual({ ok: true, slot: 1 });
    await vi.waitFor(() => expect(readFileSync(said, 'utf8')).toBe('1'));
    const pid = Number(readFileSync(`${slotProfile(root, 1)}.pid`, 'utf8'));
    // Signal 0 only asks whether the process exists. The slot serves again once its process is
    // gone, so the test waits for that before it launches the next one.
    await vi.waitFor(() => expect(() => process.kill(pid, 0)).toThrow());
    expect(instances.spawnNewInstance()).toEqual({ ok: true, slot: 1 });

    live.add(process.pid);
    // This test's own process exists and is in the live set, so its number in all eight files
    // makes each slot count as taken.
    for (let slot = 1; slot <= 8; slot += 1) writeFileSync(`${slotProfile(root, slot)}.pid`, String(process.pid));
    expect(instances.spawnNewInstance()).toEqual({ ok: false, reason: 'limit' });
    await instances.openNewInstance();
    expect(showMessage).toHaveBeenCalledExactlyOnceWith(
      expect.objectContaining({
        message: 'A second Reroruv could not be opened',
        detail: expect.stringContaining('maximum of 8 extra instances'),
      }),
    );
    // Slot 4 is now the only free one, so the launch that follows has to reserve it.
    rmSync(`${slotProfile(root, 4)}.pid`);
    const broken = new ExtraInstances({
      root,
      command: [join(root, 'nothing')],
      dialogs: { showMessage },
      instances: { isRunOwnerAlive: () => true },
      log: SILENT,
    });
    await broken.openNewInstance();
    expect(showMessage).toHaveBeenLastCalledWith(
      expect.objectContaining({ detail: 'The new instance could not be started.' }),
    );
    // The failed launch had written its reservation for slot 4 and must take it back, or the slot
    // would stay blocked.
    expect(existsSync(`${slotProfile(root, 4)}.pid`)).toBe(false);
    // A whole number from 1 to 8 is a slot; text that is no number and a missing variable both
    // give undefined.
    expect([
      instanceSlot({ RERORUV_INSTANCE_SLOT: '3' }),
      instanceSlot({ RERORUV_INSTANCE_SLOT: '../x' }),
      instanceSlot({}),
    ]).toEqual([3, undefined, undefined]);
  } finally {
    rmSync(root, { recursive: true, force: true });
  }
});
