import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { vantleDataRoot } from '../../../../lib/vantles/layout.ts';
import { serviceBundle, serviceBundleRevision } from '../../service-bundle.ts';
import { hasOwnUsers, SecondMachine } from '../../../../../test/support/second-machine.ts';
import { TestVantles } from '../../ssh/test-vantle.ts';
import { VantleSsh } from '../../ssh/vantle-ssh.ts';
import { decodeVantleAgentDescriptor, VANTLE_AGENT_CODE_PREFIX } from './agent-descriptor.ts';
import { buildVantleAgentScript } from './agent-script.ts';

const REQUEST = { platform: 'linux', identity: true, bootstrapNode: false, protocolVersion: 1 } as const;

test.runIf(hasOwnUsers)('An installer makes a machine a Vantle, which its code registers', async () => {
  const machine = await SecondMachine.start(mkdtempSync(join(tmpdir(), 'machine-')));
  await machine.trustHost();
  const vantles = new TestVantles(machine);
  vantles.add('far');
  const ssh = new VantleSsh(vantles, { trust: { verifyVantleHost: async () => undefined } });
  const { text, revision } = await serviceBundle();
  const { content } = buildVantleAgentScript({ ...REQUEST, service: text, serviceRevision: revision });
  try {
    mkdirSync(join(machine.homeFolder, '.ssh'));
    const authorized = join(machine.homeFolder, '.ssh/authorized_keys');
    // Written by hand, without an end of its last line.
    writeFileSync(authorized, 'ssh-ed25519 AAAA other');
    execFileSync('chown', ['-R', '4321:4321', join(machine.homeFolder, '.ssh')]);
    const run = () => ssh.execute('far', 'sh', content, { timeoutMs: 60_000 });
    const output = await run();
    const descriptor = decodeVantleAgentDescriptor(output);
    expect(descriptor).toMatchObject({ serviceRevision: revision, user: machine.user, port: 22, platform: 'linux' });
    const saved = join(vantleDataRoot(machine.homeFolder), 'agent-registration.json');
    expect(decodeVantleAgentDescriptor(readFileSync(saved, 'utf8'))).toEqual(descriptor);
    await run();
    const keys = readFileSync(authorized, 'utf8').trim().split('\n');
    expect(keys).toEqual(['ssh-ed25519 AAAA other', descriptor.identity?.publicKey]);

    vantles.secrets.set('key', descriptor.identity?.privateKey ?? '');
    vantles.add('agent', { authentication: 'vault' }, { privateKeyRef: 'key' });
    expect(await ssh.execute('agent', 'id -un')).toBe(`${machine.user}\n`);
  } finally {
    await machine.stop();
  }
});

test('Only a whole code of a known form is taken, and only a sound service is embedded', () => {
  const descriptor = {
    kind: 'reroruv-vantle-agent',
    version: 1,
    protocolVersion: 1,
    serviceRevision: 'abc',
    platform: 'linux',
    architecture: 'x64',
    hostname: 'rack',
    user: 'ada',
    port: 22,
    name: 'rack',
    dataRoot: '/home/ada',
    nodeVersion: '22.1.0',
    createdAt: 1,
    more: true,
  };
  const codeOf = (value: object) => VANTLE_AGENT_CODE_PREFIX + Buffer.from(JSON.stringify(value)).toString('base64url');
  const { more: _more, ...kept } = descriptor;
  expect(decodeVantleAgentDescriptor(`Ready:\n${codeOf(descriptor)}\nBye`)).toEqual(kept);
  const refusals: [unknown, string][] = [
    ['  ', 'Paste the registration code the agent printed.'],
    [`${VANTLE_AGENT_CODE_PREFIX} `, 'The registration code is incomplete. Paste the whole line.'],
    ['hello', 'That is not a Reroruv Vantle agent registration code.'],
    [codeOf({ ...descriptor, version: 2 }), 'a different agent format (v2)'],
    [codeOf({ ...descriptor, version: 1_001 }), 'Descriptor version must be'],
    [codeOf({ ...descriptor, addresses: Array(17).fill('a') }), 'The descriptor address list is invalid.'],
    [codeOf({ ...descriptor, addresses: ['-oProxyCommand=x'] }), 'The descriptor carries an invalid address.'],
  ];
  for (const [code, refusal] of refusals) expect(() => decodeVantleAgentDescriptor(code)).toThrow(refusal);

  const build = (service: string, platform: 'linux' | 'win32' = 'linux', revision = serviceBundleRevision(service)) =>
    buildVantleAgentScript({ ...REQUEST, platform, service, serviceRevision: revision });
  expect(build("'@\n").filename).toBe('reroruv-vantle-agent.sh');
  expect(() => build("'@\n", 'win32')).toThrow('PowerShell here-string');
  expect(() => build('RERORUV_VANTLE_SERVICE_BUNDLE\n')).toThrow('script marker');
  expect(() => build('x\n', 'linux', 'other')).toThrow('does not match the revision');
});
