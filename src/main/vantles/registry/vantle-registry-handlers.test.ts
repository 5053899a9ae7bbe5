import { mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { SecondMachine } from '../../../../test/support/second-machine.ts';
import type { HarnessAccount } from '../../../lib/types/harness.ts';
import { FakeShell } from '../../../shell/fake.ts';
import { TrustedIpcMain } from '../../ipc/trusted-ipc-main.ts';
import { SecretsService } from '../../secrets/secrets-service.ts';
import { TestSafeStorage } from '../../secrets/test-safe-storage.ts';
import { StorageEngine } from '../../storage/storage-engine.ts';
import { VantleSsh } from '../ssh/vantle-ssh.ts';
import { registerVantleRegistryHandlers } from './vantle-registry-handlers.ts';
import { VantleRegistry } from './vantle-registry.ts';

test('A saved machine is reached, and no longer once its key was replaced by a wrong one', async () => {
  const machine = await SecondMachine.start(mkdtempSync(join(tmpdir(), 'machine-')));
  await machine.trustHost();
  vi.stubEnv('PATH', `${machine.clientFolder}:${process.env['PATH']}`);
  const storage = new StorageEngine({ root: mkdtempSync(join(tmpdir(), 'registry-')) });
  const registry = new VantleRegistry(storage, new SecretsService(storage, { safeStorage: new TestSafeStorage() }));
  const ssh = new VantleSsh(registry, { trust: { verifyVantleHost: async () => undefined } });
  const forget = vi.fn(async () => undefined).mockRejectedValueOnce(new Error('Agents are at work there.'));
  const shell = new FakeShell();
  registerVantleRegistryHandlers(
    new TrustedIpcMain(shell.ipc, { assertTrustedSender: () => undefined }),
    registry,
    ssh,
    { disposeChannel: () => undefined, warm: async () => undefined, forgetSetup: async () => undefined },
    {
      copied: async () => ({ accounts: ['a', 'claude-code.default', 'gone'], hasGitKey: true }),
      forget,
      list: async () => [{ id: 'a', harnessId: 'codex' } as HarnessAccount],
    },
  );
  await shell.app.start();
  const { page } = shell.windows.create({ url: 'file:///app/pages/index.html', width: 800, height: 600 }).contents;

  const { host, port, user, identityFile } = machine;
  const connection = { host, port, user, authentication: 'identity', identityFile };
  const settings = { name: 'Far', icon: 'server', color: '#336699', connection };
  await page.invoke('vantle:save', settings);
  const [, far] = (await registry.state()).vantles;
  const id = far?.id ?? '';
  expect(await ssh.execute(id, 'echo hello')).toBe('hello\n');

  const wrong = join(storage.root, 'wrong');
  writeFileSync(wrong, '-----BEGIN OPENSSH PRIVATE KEY-----\nnone\n', { mode: 0o600 });
  await page.invoke('vantle:save', { ...settings, id, connection: { ...connection, identityFile: wrong } });
  await expect(ssh.execute(id, 'echo hello')).rejects.toThrow('The Vantle refused the login.');
  await expect(page.invoke('vantle:save', { ...settings, id: 'a/b' })).rejects.toThrow('Vantle ID is not a valid id');

  expect(await page.invoke('vantle:copiedAccounts', id)).toEqual({
    harnessIds: ['codex', 'claude-code', null],
    hasGitKey: true,
  });
  // It stays as long as the sign-ins that were to go with it.
  await expect(page.invoke('vantle:remove', id, true)).rejects.toThrow('Agents are at work there.');
  expect((await registry.state()).vantles).toHaveLength(2);
  await page.invoke('vantle:remove', id, true);
  await expect(ssh.execute(id, 'true')).rejects.toThrow('This Vantle no longer exists.');
  await machine.stop();
});
