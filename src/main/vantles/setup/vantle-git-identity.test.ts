import { expect, test, vi } from 'vitest';
import { VantleGitIdentityService } from './vantle-git-identity.ts';

const REPORT = { platform: 'linux', git: { installed: true } };
const KEY = '-----BEGIN OPENSSH PRIVATE KEY-----\r\nabc\r\n-----END OPENSSH PRIVATE KEY-----';

function identityOf(answer: string, stored = KEY) {
  const execute = vi.fn(async (_id: string, command: string) => {
    if (command.startsWith('test -f')) return 'present';
    return command.startsWith('ssh-keygen') ? 'ssh-ed25519 AAAA agent\n' : answer;
  });
  const putHomeSecretFile = vi.fn(async () => undefined);
  const identity = new VantleGitIdentityService({ execute, putHomeSecretFile }, { resolve: async () => stored });
  return { identity, execute, putHomeSecretFile };
}

test('What GitHub answers is told as the one thing to do about it', async () => {
  const cases: [string, string][] = [
    ['Host key verification failed.\nREMOTE HOST IDENTIFICATION HAS CHANGED', 'host-key-changed'],
    ['ssh: Could not resolve hostname github.com', 'unreachable'],
    ['git@github.com: Permission denied (publickey).', 'key-rejected'],
    ["Hi ada! You've successfully authenticated\nexit=1", 'verified'],
    ['exit=255', 'unreachable'],
  ];
  for (const [answer, status] of cases) {
    const result = await identityOf(answer).identity.verify('v', REPORT);
    expect([result.status, result.expectedHostKeyFingerprints.length]).toEqual([status, 3]);
    expect(result.publicKey).toBe(status === 'key-rejected' ? 'ssh-ed25519 AAAA agent' : undefined);
  }
  const { identity, execute } = identityOf('');
  expect((await identity.verify('v', { ...REPORT, git: { installed: false } })).status).toBe('git-missing');
  expect(execute).not.toHaveBeenCalled();
  // Of a Vantle out of reach nobody knows whether it has a key.
  execute.mockRejectedValue(new Error('The connection is lost.'));
  expect(await identity.verify('v', REPORT)).toMatchObject({
    status: 'unreachable',
    message: 'The connection is lost.',
  });
});

test('The key is written as OpenSSH reads it, and nothing else is', async () => {
  const git = { enabled: true, host: 'github', privateKeyRef: 'key' } as const;
  const good = identityOf('successfully authenticated');
  expect(await good.identity.configure('v', git, REPORT)).toEqual([]);
  const written = `${KEY.replaceAll('\r', '')}\n`;
  expect(good.putHomeSecretFile).toHaveBeenCalledWith('v', '.ssh/reroruv-github', written, { windows: false });
  await good.identity.remove('v', REPORT);
  expect(good.execute).toHaveBeenLastCalledWith('v', 'rm -f ~/.ssh/reroruv-github', '', expect.anything());
  const bad = identityOf('', 'ssh-ed25519 AAAA public');
  await expect(bad.identity.configure('v', git, REPORT)).rejects.toThrow('is not a readable private key');
  expect(bad.putHomeSecretFile).not.toHaveBeenCalled();
});
