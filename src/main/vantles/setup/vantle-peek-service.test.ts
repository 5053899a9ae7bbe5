import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import type { VantleHarnessInventoryItem } from '../../../lib/types/vantle-setup.ts';
import type { VantleProbe } from '../../../lib/vantles/service-protocol.ts';
import { StorageEngine } from '../../storage/storage-engine.ts';
import { buildPreflightReport } from './machine/preflight.ts';
import { VantlePeekService, type VantlePeekServiceParts } from './vantle-peek-service.ts';

const PROBE = { platform: 'linux' } as unknown as VantleProbe;
const CODEX = { harnessId: 'codex' } as VantleHarnessInventoryItem;

test('One check answers all who ask, five machines at a time, and the next start knows it', async () => {
  const storage = new StorageEngine({ root: mkdtempSync(join(tmpdir(), 'peeks-')) });
  const waiting: (() => void)[] = [];
  const parts = {
    service: {
      probe: vi.fn(
        () =>
          new Promise<VantleProbe>((resolve) => {
            waiting.push(() => resolve(PROBE));
          }),
      ),
    },
    ssh: { inspectProtection: async () => ({ state: 'post-quantum' as const }) },
    harnesses: { cachedInventory: () => [], inventoryFromProbe: async () => [CODEX] },
    storage,
    preflight: async (id: string) => buildPreflightReport(id, 'posix', 'os.uname\tLinux', 1),
    checked: vi.fn(),
  } satisfies VantlePeekServiceParts;
  const peeks = new VantlePeekService(parts);
  const ids = ['a', 'b', 'c', 'd', 'e', 'f', 'g'];
  const all = peeks.peekAll(ids);
  const again = peeks.peek('a');
  await expect.poll(() => waiting.length).toBe(5);
  waiting.shift()?.();
  await expect.poll(() => parts.service.probe.mock.calls.length).toBe(6);
  await vi.waitFor(() => {
    for (const answer of waiting.splice(0)) answer();
    expect(parts.checked).toHaveBeenCalledTimes(7);
  });
  expect((await all).map(({ vantleId }) => vantleId)).toEqual(ids);
  expect((await again).probe).toEqual(PROBE);
  expect(peeks.recentPreflight('a')?.platform).toBe('linux');
  expect(peeks.recentPreflight('a', -1)).toBeNull();

  // Answered from the store, without a way to the machine.
  parts.service.probe.mockRejectedValue(new Error('This host is unreachable from this computer.'));
  await expect.poll(() => storage.read('vantles/checks.json')).toMatchObject({ vantles: { g: {} } });
  const next = new VantlePeekService(parts);
  expect(await next.peek('a')).toMatchObject({ probe: PROBE, stale: false });
  // It is gone now, and what it has is still known.
  next.outdate('a');
  const error = expect.stringContaining('unreachable');
  expect(await next.peek('a', true)).toMatchObject({ probe: null, error, inventory: [CODEX] });
  expect(parts.checked).toHaveBeenLastCalledWith('a', expect.objectContaining({ state: 'disconnected', error }));
  next.invalidate('a');
  expect(await next.peek('a')).toMatchObject({ probe: null, error, inventory: [] });

  // Its packages are read behind the answer, and whoever waits for them hears that they can't be.
  parts.service.probe.mockResolvedValue(PROBE);
  next.invalidate('a');
  vi.spyOn(parts, 'preflight').mockRejectedValueOnce(new Error('The disk there is broken.'));
  await next.peek('a');
  expect(next.cached('a')).toMatchObject({ preflight: null, preflightError: 'The disk there is broken.' });

  // The login is corrected while the wrong one is still tried.
  next.invalidate('a');
  parts.service.probe.mockResolvedValue(PROBE).mockImplementationOnce(async () => {
    next.invalidate('a');
    throw new Error('The Vantle refused the login.');
  });
  expect(await next.peek('a')).toMatchObject({ probe: PROBE });
});
