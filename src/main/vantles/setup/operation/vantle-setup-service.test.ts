import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import type { VantleSetupConfiguration } from '../../../../lib/types/vantle.ts';
import { StorageEngine } from '../../../storage/storage-engine.ts';
import { buildPreflightReport } from '../machine/preflight.ts';
import { VantleInstallProgress } from './install-progress.ts';
import type { SetupPorts } from './setup-ports.ts';
import { VantleSetupService } from './vantle-setup-service.ts';

const CONFIGURATION: VantleSetupConfiguration = {
  selectedHarnesses: [{ harnessId: 'codex' }],
  synchronizeAccounts: true,
  synchronizeConfiguration: true,
  git: { enabled: false, host: 'github' },
  packageUpgrades: false,
};
const MACHINE =
  'os.uname\tLinux\nos.arch\tx86_64\nprivilege\tsudo\npackageManager\tapt-get\ngit\tpresent\ncurl\tpresent\nnode\tpresent\nnode.version\tv22.1.0\nnpm\tpresent\ntimezone.method\tzoneinfo';

/** A machine on which all works, except what a test takes over. */
function machine(output = MACHINE) {
  const commands: string[] = [];
  const ports = {
    ssh: {
      execute: vi.fn(
        async (_id: string, line: string, _input = '', options: { onOutput?: (text: string) => void } = {}) => {
          commands.push(line);
          options.onOutput?.('downloading 42%\n');
          return '';
        },
      ),
      executeElevated: vi.fn(async () => ''),
    },
    recentReport: () => null,
    preflight: vi.fn(async (id: string) => buildPreflightReport(id, 'posix', output, 1)),
    changed: () => undefined,
    installService: vi.fn(async () => undefined),
    withIdleHarness: (_id: string, _command: string, work: () => Promise<void>) => work(),
    syncTimezone: vi.fn(async () => ({ status: 'current' as const, message: 'Right' })),
    syncAccounts: vi.fn(async (): Promise<string[]> => []),
    configureGit: async () => [],
  } satisfies SetupPorts;
  return { ports, commands };
}

const newStorage = () => new StorageEngine({ root: mkdtempSync(join(tmpdir(), 'setup-')) });
const statuses = async (service: VantleSetupService) => {
  const operation = await service.getOperationForVantle('v');
  return Object.fromEntries((operation?.steps ?? []).map(({ id, status }) => [id, status]));
};
const ended = (service: VantleSetupService, status: string) =>
  expect.poll(async () => (await service.getOperationForVantle('v'))?.status).toBe(status);

test('A set-up runs its steps, tells how far it is, and is tried again from where it failed', async () => {
  const { ports, commands } = machine();
  const service = new VantleSetupService(newStorage(), ports);
  const copied = Promise.withResolvers<string[]>();
  ports.syncAccounts.mockReturnValueOnce(copied.promise);
  const begun = await service.startSetup('v', CONFIGURATION);
  expect((await service.startSetup('v', CONFIGURATION)).id).toBe(begun.id);
  copied.resolve(['Could not copy the codex account into the Vantle: no room']);
  await ended(service, 'failed');
  expect(await statuses(service)).toMatchObject({
    'harness:codex': 'succeeded',
    accounts: 'failed',
    verify: 'pending',
  });
  // Into the user's own folder, and read back from there.
  expect(commands).toEqual([
    expect.stringMatching(/npm_config_prefix=.* npm install -g @openai\/codex '--loglevel=http'$/),
    expect.stringMatching(/ codex --version$/),
  ]);
  const { events } = await service.progress('v');
  expect(events.flatMap(({ steps }) => steps.flatMap(({ installProgress }) => installProgress ?? []))).toContainEqual({
    stage: 'downloading',
    percent: 42,
  });
  expect(await service.progress('v', events.at(-1)?.sequence)).toEqual({ events: [], hasMore: true });

  await service.retrySetup('v');
  await ended(service, 'succeeded');
  expect(commands).toHaveLength(2);
  expect((await service.getOperationForVantle('v'))?.setupComplete).toBe(true);
});

test('An agent that cannot be updated keeps its version, and the set-up goes on', async () => {
  const { ports } = machine(`${MACHINE}\nharness\tcodex|/usr/bin/codex|1.0.0`);
  const service = new VantleSetupService(newStorage(), ports);
  ports.ssh.execute.mockImplementationOnce(async (_id, _line, _input, { onOutput } = {}) => {
    onOutput?.('10%\r90%\r\nnpm error network\nGITHUB_TOKEN=ghp_0123456789abcdefghijABCDEFGHIJ012345\n');
    throw new Error('The remote command could not reach its package source.');
  });
  await service.startSetup('v', CONFIGURATION);
  await ended(service, 'succeeded');
  const { steps } = (await service.getOperationForVantle('v'))!;
  expect(steps.find(({ id }) => id === 'harness:codex')).toMatchObject({
    status: 'skipped',
    skippedReason: expect.stringContaining('The remote command could not reach its package source.'),
    output: '90%\nnpm error network',
  });
  expect(ports.syncAccounts).toHaveBeenCalledOnce();
  expect(steps.find(({ id }) => id === 'verify')?.detail).toBeUndefined();

  // A login that may install nothing.
  const bare = MACHINE.replace('privilege\tsudo', 'privilege\tnone').replace('git\tpresent', 'git\tabsent');
  const poor = new VantleSetupService(newStorage(), machine(`${bare}\nharness\tcodex|/usr/bin/codex|1.0.0`).ports);
  await poor.startSetup('v', CONFIGURATION);
  await ended(poor, 'succeeded');
  expect((await poor.getOperationForVantle('v'))?.steps.at(-1)?.detail).toContain('Git is required on the Vantle');
});

test('A refused sudo blocks, a lost connection leaves the outcome open, and a bad machine is not begun with', async () => {
  const { ports } = machine(MACHINE.replace('curl\tpresent', 'curl\tabsent'));
  const service = new VantleSetupService(newStorage(), ports);
  ports.ssh.executeElevated.mockRejectedValueOnce(new Error('sudo: a password is required. Setup needs more.'));
  await service.startSetup('v', CONFIGURATION);
  await ended(service, 'blocked');
  ports.ssh.executeElevated.mockRejectedValueOnce(
    new Error('The Vantle did not respond before the connection timeout.'),
  );
  await service.retrySetup('v');
  await ended(service, 'failed');
  expect((await statuses(service))['packages']).toBe('interrupted');

  const arm = new VantleSetupService(newStorage(), machine(MACHINE.replace('x86_64', 'armv7l')).ports);
  await expect(arm.startSetup('v', CONFIGURATION)).rejects.toThrow('Fix this on the Vantle, then run setup again.');
  expect(await arm.getOperationForVantle('v')).toBeNull();
});

test('What runs when it is cancelled ends by itself, and nothing else begins', async () => {
  const { ports } = machine();
  const service = new VantleSetupService(newStorage(), ports);
  const installing = Promise.withResolvers<undefined>();
  ports.installService.mockReturnValueOnce(installing.promise);
  await service.startSetup('v', CONFIGURATION);
  await expect.poll(() => ports.installService.mock.calls.length).toBe(1);
  await service.cancelSetup('v');
  await expect(service.startSetup('v', CONFIGURATION)).rejects.toThrow('has not ended on the Vantle yet');
  installing.resolve(undefined);
  await expect.poll(() => statuses(service)).toMatchObject({ service: 'succeeded', 'harness:codex': 'cancelled' });
  await ended(service, 'cancelled');
  const begins = () => service.startSetup('v', CONFIGURATION).then(({ status }) => status);
  await expect.poll(() => begins().catch(String)).toBe('running');
  await ended(service, 'succeeded');
});

test('A set-up that the app left is interrupted at the next start, and begun anew with its choices', async () => {
  const storage = newStorage();
  const { ports } = machine();
  ports.installService.mockReturnValueOnce(new Promise(() => undefined));
  await new VantleSetupService(storage, ports).startSetup('v', CONFIGURATION);
  await expect.poll(() => ports.installService.mock.calls.length).toBe(1);
  const stored = await storage.read('vantles/setup/v.json');
  // The same process as of another, ended app.
  await storage.write('vantles/setup/v.json', { ...(stored as object), owner: 'i-999999999-0123abcd' });
  const next = new VantleSetupService(storage, ports);
  expect(await next.recover()).toBe(1);
  expect(await statuses(next)).toMatchObject({ service: 'interrupted', verify: 'pending' });
  expect((await next.retrySetup('v')).configuration).toEqual(CONFIGURATION);
  await ended(next, 'succeeded');

  // Nothing of it outlives its Vantle.
  const git = { enabled: true, host: 'github', privateKeyRef: 'key' } as const;
  await next.startSetup('v', { ...CONFIGURATION, git });
  expect(await next.forget('v')).toBe('key');
  await expect.poll(() => next.getOperationForVantle('v')).toBeNull();
  expect(await storage.list('vantles/setup')).toEqual([]);
});

test('Installers tell their progress in many ways', () => {
  const read = (...pieces: string[]) => {
    const progress = new VantleInstallProgress();
    return pieces.map((piece) => progress.consume(piece)).at(-1);
  };
  expect(read('got 12.5 MB / 50 MB\n')).toEqual({ stage: 'downloading', percent: 25 });
  expect(read('60 MB/50 MB\n')).toBeUndefined();
  expect(read('1.5 KiB/3 K', 'iB\r')).toEqual({ stage: 'downloading', percent: 50 });
  expect(read('\u001B[32m######## 42.7%\u001B[0m\n')).toEqual({ stage: 'starting', percent: 43 });
  expect(read('tests 42%\n')).toBeUndefined();
  expect(read('npm info run x\n', 'fetching 120%\n')).toEqual({ stage: 'downloading' });
});
