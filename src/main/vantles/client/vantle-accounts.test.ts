import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, delimiter, join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { VANTLE_MIRRORED_GIT_IDENTITY } from '../../../lib/vantles/layout.ts';
import { startTestVantleService, VANTLE } from './test-vantle-service.ts';
import { VantleAccounts } from './vantle-accounts.ts';
import type { VantleService } from './vantle-service.ts';

test('sign-ins that were copied to a machine are deleted there, and come back with the next turn', async () => {
  const { machine, ssh, service, stop } = await startTestVantleService();
  onTestFinished(stop);
  const folder = mkdtempSync(join(tmpdir(), 'codex-'));
  writeFileSync(join(folder, 'auth.json'), '{"tokens":{}}');
  const accounts = new VantleAccounts(service, { environment: () => ({ CODEX_HOME: folder }) });
  const account = { id: 'work', harnessId: 'codex', containerKind: 'managed' } as const;
  const nothing = { accounts: [], hasGitKey: false };
  const own = new VantleAccounts(service, { environment: () => ({ CODEX_HOME: '/nowhere' }) });
  await own.sync(VANTLE, { id: 'codex.default', harnessId: 'codex', containerKind: 'legacy-default' });
  expect(await accounts.copied(VANTLE)).toEqual(nothing);
  for (let turn = 0; turn < 2; turn += 1) {
    await accounts.sync(VANTLE, account);
    expect(await accounts.copied(VANTLE)).toEqual({ accounts: ['work'], hasGitKey: false });
    await ssh.putHomeSecretFile(VANTLE, VANTLE_MIRRORED_GIT_IDENTITY, 'the key');
    expect(await accounts.copied(VANTLE)).toEqual({ accounts: ['work'], hasGitKey: true });
    await accounts.forget(VANTLE);
    expect(await accounts.copied(VANTLE)).toEqual(nothing);
    expect(await machine.run('ls .ssh')).not.toContain('github');
  }
  await accounts.forget(VANTLE);
}, 60_000);

test('two computers that are signed in as different people keep to their own sign-ins there', async () => {
  const { machine, service, stop } = await startTestVantleService();
  onTestFinished(stop);
  const account = { id: 'codex.default', harnessId: 'codex', containerKind: 'legacy-default' } as const;
  const seen: string[] = [];
  for (const name of ['laptop', 'office', 'laptop', 'office']) {
    const folder = mkdtempSync(join(tmpdir(), 'codex-'));
    writeFileSync(join(folder, 'auth.json'), name);
    vi.spyOn(service, 'clientId').mockResolvedValue(`${name}/1`);
    const accounts = new VantleAccounts(service, { environment: () => ({ CODEX_HOME: folder }) });
    const { CODEX_HOME } = await accounts.sync(VANTLE, account);
    seen.push(await machine.run(`cat ${CODEX_HOME}/auth.json`));
  }
  expect(seen).toEqual(['laptop', 'office', 'laptop', 'office']);
  expect(await machine.run('cat .config/*/*/vantles/accounts/codex.default/auth.json')).toBe('laptop');
}, 60_000);

test('Antigravity takes the sign-in along that it uses here, be it in a file or in the keychain of a Mac', async () => {
  const home = mkdtempSync(join(tmpdir(), 'antigravity-'));
  const profile = join(home, '.gemini/antigravity-cli');
  mkdirSync(profile, { recursive: true });
  const security = `#!/bin/sh\necho go-keyring-base64:${btoa('{"token":{}}')}\n`;
  writeFileSync(join(home, 'security'), security, { mode: 0o755 });
  vi.stubEnv('HOME', home).stubEnv('PATH', home + delimiter + process.env['PATH']);
  const platform = vi.spyOn(process, 'platform', 'get').mockReturnValue('darwin');
  onTestFinished(() => {
    platform.mockRestore();
    vi.unstubAllEnvs();
  });

  const put = vi.fn<VantleService['putFile']>();
  let stored: string | undefined;
  const service = {
    probe: async () => ({ home: '/home/far' }),
    clientId: async () => 'laptop/1',
    workspace: async (_vantleId: string, { operation }: { operation: string }) => {
      if (operation !== 'read') return undefined;
      if (stored === undefined) throw new Error('ENOENT');
      return { data: btoa(stored) };
    },
    putFile: put,
  } as unknown as VantleService;
  const sent = () => put.mock.calls.splice(0).map(([, , path, data]) => [basename(path), String(data)]);
  const environment = vi.fn((): Record<string, string> => ({}));
  const accounts = new VantleAccounts(service, { environment });
  const account = { id: 'a', harnessId: 'antigravity', containerKind: 'legacy-default' } as const;

  await accounts.sync('far', account);
  expect(sent()[0]).toEqual(['antigravity-oauth-token', '{"token":{}}']);
  writeFileSync(join(profile, 'oauth-token.json'), '{"token":1}');
  await accounts.sync('far', account);
  expect(sent()[0]).toEqual(['oauth-token.json', '{"token":1}']);
  // The keychain holds the user's own sign-in, and not that of another account.
  environment.mockReturnValue({ HOME: join(home, 'other') });
  expect(await accounts.sync('far', account)).toEqual({});
  expect(sent()).toEqual([]);
  // What an earlier copy brought there is still used.
  stored = '{".gemini/antigravity-cli/oauth-token.json":"0"}';
  expect(await accounts.sync('far', account)).toHaveProperty('HOME');

  // Some keep their sign-ins in another place, which a variable of theirs names.
  sent();
  vi.stubEnv('PI_CODING_AGENT_DIR', home);
  writeFileSync(join(home, 'auth.json'), '{"openrouter":{}}');
  environment.mockReturnValue({});
  await accounts.sync('far', { ...account, harnessId: 'pi' });
  expect(sent()[0]).toEqual(['auth.json', '{"openrouter":{}}']);
});
