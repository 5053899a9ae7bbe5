import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { VantleInventoryItem, VantleProbe } from '../../../../lib/vantles/service-protocol.ts';
import { StorageEngine } from '../../../storage/storage-engine.ts';
import { HarnessRunGates } from '../../client/harness-run-gates.ts';
import { VantleConnectionError } from '../../ssh/connection-failure.ts';
import { HarnessAutoUpdates } from './harness-auto-updates.ts';
import { methodForPath } from './harness-operations.ts';
import { VantleHarnessService } from './vantle-harness-service.ts';

const CODEX: VantleInventoryItem = {
  harnessId: 'codex',
  command: 'codex',
  executablePath: '/home/ada/.config/hollowmere/reroruv/vantles/harnesses/npm/bin/codex',
  installedVersion: 'codex-cli 1.0.0',
  health: 'healthy',
  updateAvailable: false,
  checkedAt: 1,
};
const PI: VantleInventoryItem = { ...CODEX, harnessId: 'pi', command: 'pi', executablePath: null, health: 'missing' };
const PROBE = {
  platform: 'linux',
  inventory: [CODEX, PI],
  harnesses: [],
  wslDistributions: [],
} as unknown as VantleProbe;

function harnesses(latest = '1.1.0') {
  const storage = new StorageEngine({ root: mkdtempSync(join(tmpdir(), 'harnesses-')) });
  const service = { probe: vi.fn(async () => PROBE), runs: vi.fn(async () => []), gates: new HarnessRunGates() };
  const ssh = { execute: vi.fn(async () => '') };
  const latestVersion = vi.fn(async () => ({ ok: true as const, version: latest }));
  const make = () => new VantleHarnessService({ service, ssh, storage, latestVersion });
  return { storage, service, ssh, latestVersion, make, own: make() };
}

test('The harnesses of a machine are known with their updates, also once it is out of reach', async () => {
  const { service, make, own, latestVersion } = harnesses();
  const [codex, pi] = await own.getInventory('v');
  expect(codex).toMatchObject({ latestVersion: '1.1.0', updateAvailable: true });
  expect(pi).toEqual(PI);
  expect(latestVersion).toHaveBeenCalledTimes(1);
  await own.getInventory('v');
  expect(service.probe).toHaveBeenCalledTimes(1);

  service.probe.mockRejectedValue(VantleConnectionError.timedOut());
  const next = make();
  expect((await next.getInventory('v'))[0]).toMatchObject({ harnessId: 'codex' });
  await expect(next.getInventory('v', true)).rejects.toThrow('connection timeout');
  await expect(next.getInventory('other')).rejects.toThrow('connection timeout');
});

test('A harness is changed by its maker’s own commands, and never under a run', async () => {
  const { service, ssh, own } = harnesses();
  const leaves = (...inventory: VantleInventoryItem[]) =>
    ssh.execute.mockImplementationOnce(async () => {
      service.probe.mockResolvedValue({ ...PROBE, inventory });
      return '';
    });
  const updated = { ...CODEX, installedVersion: 'codex-cli 1.1.0' };
  leaves(updated, PI);
  service.runs.mockResolvedValueOnce([{ command: 'codex', status: 'running' }] as never);
  const updating = own.updateHarness('v', 'codex');
  await expect.poll(() => service.runs.mock.calls.length).toBe(1);
  await expect(service.gates.whileStarting('v', 'codex', async () => 1)).rejects.toMatchObject({
    kind: 'provider_unavailable',
    message: expect.stringContaining('is being updated'),
  });
  expect(ssh.execute).not.toHaveBeenCalled();
  expect(await updating).toMatchObject({ harnessId: 'codex' });
  // A set-up that was cancelled keeps nobody out until that run has ended.
  service.runs.mockResolvedValueOnce([{ command: 'codex', status: 'running' }] as never);
  const isCancelled = vi.fn(() => true).mockReturnValueOnce(false);
  await own.waitForHarnessIdle('v', 'codex', isCancelled);
  expect(isCancelled).toHaveBeenCalledTimes(2);
  const removed = { ...CODEX, executablePath: null, installedVersion: null, health: 'missing' } as const;
  leaves(updated, { ...PI, health: 'healthy' });
  await own.installHarness('v', 'pi');
  leaves(removed, PI);
  await own.uninstallHarness('v', 'codex');
  // Nothing is there to remove.
  expect(await own.uninstallHarness('v', 'codex')).toEqual(removed);
  expect(
    ssh.execute.mock.calls.map((call: unknown[]) => String(call[1]).replace(/^.*vantles\/harnesses\/npm" /s, '')),
  ).toEqual(['codex update', 'npm install -g @earendil-works/pi-coding-agent', 'npm uninstall -g @openai/codex']);
  expect(
    [
      '/home/a/.nvm/versions/node/x',
      '/opt/homebrew/bin/x',
      'C:\\Program Files\\WindowsApps\\x',
      '/usr/local/bin/x',
    ].map(methodForPath),
  ).toEqual(['npm', 'brew', 'winget', 'native']);
});

test('A change that ended well and changed nothing is no success', async () => {
  const { own } = harnesses();
  await expect(own.installHarness('v', 'pi')).rejects.toThrow('is not found on the Vantle');
  await expect(own.uninstallHarness('v', 'codex')).rejects.toThrow(`still on the Vantle, at ${CODEX.executablePath}`);
  await expect(own.updateHarness('v', 'codex')).rejects.toThrow('changed nothing');
  expect((await own.getInventory('v', true))[0]).toMatchObject({ updateFailure: expect.stringContaining('nothing') });
});

test('Only what the user chose is updated by itself, and a machine out of reach holds up no other', async () => {
  const { storage, service, ssh, own } = harnesses();
  const registry = { state: async () => ({ vantles: ['a', 'b'].map((id) => ({ id, kind: 'ssh' })) }) };
  const updates = new HarnessAutoUpdates({ storage, registry: registry as never, harnesses: own, isOwner: () => true });
  await updates.runAutoUpdates();
  expect(service.probe).not.toHaveBeenCalled();
  await storage.write('harness-auto-update.json', { codex: true, pi: true, 'claude-code': false });
  ssh.execute.mockRejectedValueOnce(VantleConnectionError.timedOut()).mockRejectedValueOnce(new Error('EACCES'));
  await updates.runAutoUpdates();
  expect(ssh.execute).toHaveBeenCalledTimes(2);
  expect((await own.getInventory('b', true))[0]).toMatchObject({ updateAvailable: true, updateFailure: 'EACCES' });
  // What couldn't be updated is left alone for a day.
  await updates.runAutoUpdates();
  expect(ssh.execute).toHaveBeenCalledTimes(2);
  const now = vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 25 * 60 * 60_000);
  onTestFinished(() => now.mockRestore());
  // Somebody works with it.
  service.runs.mockResolvedValueOnce([{ command: 'codex', status: 'running' }] as never);
  await updates.runAutoUpdates();
  expect(ssh.execute).toHaveBeenCalledTimes(3);
});
