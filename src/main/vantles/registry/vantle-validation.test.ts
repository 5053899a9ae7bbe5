import { chmodSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import {
  validateStartVantleSetup,
  validateVantleAgentRegistration,
  validateVantleAgentScriptRequest,
  validateVantleSetupConfiguration,
} from './vantle-setup-validation.ts';
import { validateIdentityPath, validateSaveVantle } from './vantle-validation.ts';

const KEY = '-----BEGIN OPENSSH PRIVATE KEY-----\nabc\n-----END OPENSSH PRIVATE KEY-----';
const connection = { host: 'example.com', port: 22, authentication: 'agent' };
const settings = { name: ' Big box ', icon: 'server', color: '#AAbb01', connection };

test('Settings of a Vantle are taken as they should be', () => {
  expect(
    validateSaveVantle({
      ...settings,
      connection: { ...connection, user: '', identityFile: 'dropped' },
      privateKey: ` ${KEY}\n\n`,
      password: ' kept ',
      passphrase: '',
      publicKey: 'sk-ssh-ed25519@openssh.com AAAA== me',
      unknown: 1,
    }),
  ).toEqual({
    name: 'Big box',
    icon: 'server',
    color: '#AAbb01',
    connection,
    privateKey: `${KEY}\n`,
    password: ' kept ',
    passphrase: '',
    publicKey: 'sk-ssh-ed25519@openssh.com AAAA== me',
  });
  for (const host of ['fe80::1', '10.0.0.1', 'my_alias'])
    expect(validateSaveVantle({ ...settings, connection: { ...connection, host } }).connection.host).toBe(host);
});

test.each<[object, string]>([
  [{ connection: null }, 'An SSH connection is required.'],
  ...['-oProxyCommand=x', '[::1]', 'fe80::1%eth0', 'a b', ''].map((host): [object, string] => [
    { connection: { ...connection, host } },
    'SSH host must be',
  ]),
  [{ connection: { ...connection, user: '-x' } }, 'Invalid SSH user.'],
  ...['22', 0, 65_536, 22.5].map((port): [object, string] => [
    { connection: { ...connection, port } },
    'SSH port must be',
  ]),
  [{ connection: { ...connection, authentication: 'none' } }, 'Choose password, SSH agent'],
  [{ connection: { ...connection, authentication: 'identity', identityFile: 'id' } }, 'Identity file must be'],
  [{ icon: 'Server' }, 'Choose a Vantle icon.'],
  [{ color: '#abc' }, 'Choose a six-digit hex colour.'],
  [{ privateKey: 'ssh-ed25519 AAAA' }, 'Paste a PEM or OpenSSH private key'],
  [{ password: 'x'.repeat(4097) }, 'Invalid SSH account password.'],
  [{ passphrase: '\0' }, 'Invalid key passphrase.'],
  [{ publicKey: KEY }, 'Paste an OpenSSH public key.'],
])('%j is refused', (change, sentence) => {
  expect(() => validateSaveVantle({ ...settings, ...change })).toThrow(sentence);
});

test('Only a key file that the client accepts is taken', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'keys-'));
  const file = (name: string, text: string, mode = 0o600): string => {
    writeFileSync(join(folder, name), text);
    chmodSync(join(folder, name), mode);
    return join(folder, name);
  };
  const key = file('id', KEY);
  expect(await validateIdentityPath(key)).toBe(key);
  for (const [path, sentence] of [
    ['id', 'Choose or paste an absolute private-key path.'],
    [join(folder, 'none'), 'does not exist'],
    [folder, 'Choose an SSH private-key file.'],
    [file('large', KEY + 'x'.repeat(200_000)), 'Choose an SSH private-key file.'],
    [file('id.pub', 'ssh-ed25519 AAAA'), 'not its .pub'],
    [file('open', KEY, 0o644), 'readable only by its owner'],
  ] as const)
    await expect(validateIdentityPath(path)).rejects.toThrow(sentence);
});

test('A set-up keeps a pasted key in the vault alone', async () => {
  const save = vi.fn(async (_key: string, ref = 'secret_new') => ref);
  const configuration = { selectedHarnesses: [{ harnessId: 'codex', install: true }], git: { enabled: true } };
  const started = await validateStartVantleSetup({ configuration, gitIdentity: { privateKey: KEY } }, { save });
  expect(started).toEqual({
    selectedHarnesses: [{ harnessId: 'codex', install: true }],
    synchronizeAccounts: true,
    synchronizeConfiguration: true,
    git: { enabled: true, host: 'github', privateKeyRef: 'secret_new' },
    packageUpgrades: false,
  });
  await validateStartVantleSetup({ ...started, git: { ...started.git, privateKey: KEY } }, { save });
  expect(save.mock.calls.map(([, ref]) => ref)).toEqual([undefined, 'secret_new']);

  for (const [request, sentence] of [
    [{ configuration, other: 1 }, 'unsupported fields'],
    [{ configuration, gitIdentity: { passphrase: 'x' } }, 'does not accept key passphrases'],
    [{ configuration }, 'Paste a dedicated SSH private key'],
    [{ configuration, gitIdentity: { privateKey: 'x' } }, 'Paste an OpenSSH private key.'],
  ] as const)
    await expect(validateStartVantleSetup(request, { save })).rejects.toThrow(sentence);
});

test.each([
  [{}, 'Choose at most one entry per available harness.'],
  [{ selectedHarnesses: [{ harnessId: 'pi' }, { harnessId: 'pi' }] }, 'only be selected once'],
  [{ selectedHarnesses: [{ harnessId: 'nobody' }] }, 'Unknown harness: nobody'],
  [{ selectedHarnesses: [], git: { host: 'gitlab' } }, 'Only GitHub SSH identities'],
  [{ selectedHarnesses: [], git: { passphrase: 'x' } }, 'Secret values cannot be part'],
  [{ selectedHarnesses: [], more: 'x'.repeat(65_536) }, 'too large'],
])('A set-up with %o is refused', (configuration, sentence) => {
  expect(() => validateVantleSetupConfiguration(configuration)).toThrow(sentence);
});

test('An agent is described and registered within limits', () => {
  const script = { platform: 'linux', identity: true, bootstrapNode: false };
  expect(validateVantleAgentScriptRequest(script)).toEqual(script);
  expect(() => validateVantleAgentScriptRequest({ ...script, platform: 'freebsd' })).toThrow('Choose Linux');
  expect(() => validateVantleAgentScriptRequest({ ...script, identity: 'yes' })).toThrow('must be true or false');
  expect(validateVantleAgentRegistration({ code: 'x', port: 22 })).toEqual({ code: 'x', port: 22 });
  expect(() => validateVantleAgentRegistration({ code: 'x'.repeat(262_145) })).toThrow('Registration code');
  expect(() => validateVantleAgentRegistration({ code: 'x', port: '22' })).toThrow('SSH port');
});
