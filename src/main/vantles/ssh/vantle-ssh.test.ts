/*
 * Drives VantleSsh against one real SSH server that the tests share, with entries and secrets held
 * in memory. Order matters, because shared connections stay open from one test to the next, and
 * the test that swaps the remembered host key has to restore it for 'far'. Where a new login is
 * needed, a test closes the shared connection first or uses another id or a VantleSsh of its own.
 * The sudo test runs its commands on this computer, and the last test works on a local folder
 * alone.
 */
import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  statSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { createServer, connect } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { SecondMachine } from '../../../../test/support/second-machine.ts';
import { HOST_KEY_CHANGED } from '../../../lib/vantles/connection-refusals.ts';
import { CONNECTION_LOST } from '../../../lib/vantles/lost-answer.ts';
import { cleanStaleCredentials } from './credential-folder.ts';
import { TestVantles } from './test-vantle.ts';
import { type HostTrust, VantleServiceMissingError, VantleSsh } from './vantle-ssh.ts';

const trust = { verifyVantleHost: async () => undefined };
let machine: SecondMachine;
let vantles: TestVantles;
let ssh: VantleSsh;

beforeAll(async () => {
  machine = await SecondMachine.start(mkdtempSync(join(tmpdir(), 'machine-')));
  await machine.trustHost();
  vantles = new TestVantles(machine);
  vantles.add('far');
  ssh = new VantleSsh(vantles, { trust });
}, 60_000);

// The shared connection outlives the last command, so it is closed before the server goes.
afterAll(async () => {
  await ssh.closeShared('far');
  await machine.stop();
});

const credentials = () => {
  const folder = vantles.storage.resolve('vantles/credentials');
  return existsSync(folder) ? readdirSync(folder) : [];
};

test('Commands of a machine run one after the other, over one connection', async () => {
  const order: string[] = [];
  const output: string[] = [];
  const first = ssh.execute('far', 'sleep 0.5; ls /missing').catch((error: Error) => order.push(error.message));
  const second = ssh
    .execute('far', 'cat; echo $$ >&2', 'ä\n', { onOutput: (text) => output.push(text) })
    .then((answer) => order.push(answer));
  await Promise.all([first, second]);
  // The failing first command must not hold up the second. The second answer holds stdout alone,
  // without the process number that went to stderr.
  expect(order).toEqual(['A command or file required by this step is missing on the Vantle.', 'ä\n']);
  expect(output.join('')).toMatch(/ä\n/);
  // Nobody waits behind an installation, which would end with the app.
  const task = ssh.execute('far', 'sleep 2; echo there', '', { task: 'Install git' });
  expect(await ssh.execute('far', 'echo meanwhile')).toBe('meanwhile\n');
  // The two-second task is still listed, so the command above did not wait for it.
  expect(ssh.tasks()).toEqual(['Install git on far']);
  expect(await task).toBe('there\n');
  expect(ssh.tasks()).toEqual([]);
  const [socket = ''] = readdirSync(vantles.storage.resolve('vantles/control'));
  expect(socket).toMatch(/^[0-9a-f]{16}\.sock$/);

  await ssh.closeShared('far');
  // The socket file may outlast the call for a moment, so this polls.
  await vi.waitFor(() => expect(readdirSync(vantles.storage.resolve('vantles/control'))).toEqual([]));
  await ssh.closeShared('far');
});

test('A connection that breaks under a command is called lost, also where it is shared', async () => {
  // Opens the shared connection, so that the next command rides on it when it breaks.
  await ssh.execute('far', 'true');
  // The break is set off by the command's first output, so it falls in the middle of the run and
  // not into the login.
  const cutOff = ssh.execute('far', 'echo begun; sleep 9', '', { onOutput: () => machine.breakConnections() });
  await expect(cutOff).rejects.toThrow(CONNECTION_LOST);
});

test('Limits hold', async () => {
  // Zero, a fraction, and one byte above 8 MiB (8 × 1,048,576 = 8,388,608).
  for (const maxBytes of [0, 1.5, 8_388_609])
    await expect(ssh.execute('far', 'true', '', { maxBytes })).rejects.toThrow('Invalid Vantle response limit.');
  await expect(ssh.execute('far', 'yes', '', { maxBytes: 1000 })).rejects.toThrow('more than the app takes');
  await expect(ssh.execute('far', 'sleep 9', '', { timeoutMs: 700 })).rejects.toThrow(
    'The Vantle did not respond before the connection timeout.',
  );
  await expect(ssh.duplex('far', [])).rejects.toThrow('A duplex channel needs a service mode.');
});

test('A key with a passphrase and a password open the machine, and nothing of them stays', async () => {
  const key = join(vantles.root, 'key');
  // The blank and the dollar sign in the passphrase would be lost if a shell expanded it on its
  // way to the client.
  execFileSync('ssh-keygen', ['-q', '-t', 'ed25519', '-N', 'open $me', '-f', key]);
  await machine.allowKey(readFileSync(`${key}.pub`, 'utf8'));

  // Stored with CRLF and no final newline; the login below shows that such a key still works.
  vantles.secrets.set('key', readFileSync(key, 'utf8').trim().replaceAll('\n', '\r\n'));
  vantles.secrets.set('passphrase', 'open $me');
  vantles.secrets.set('wrong', 'no');
  vantles.add('vaulted', { authentication: 'vault' }, { privateKeyRef: 'key', passphraseRef: 'passphrase' });
  vantles.add('closed', { authentication: 'vault' }, { privateKeyRef: 'key', passphraseRef: 'wrong' });
  expect(await ssh.execute('vaulted', 'whoami')).toBe(`${machine.user}\n`);
  await expect(ssh.execute('closed', 'true')).rejects.toThrow('The Vantle refused the login.');

  if (machine.password !== undefined) {
    vantles.secrets.set('password', machine.password);
    vantles.add('by password', { authentication: 'password' }, { passwordRef: 'password' });
    vantles.add('by wrong password', { authentication: 'password' }, { passwordRef: 'wrong' });
    expect(await ssh.execute('by password', 'whoami')).toBe(`${machine.user}\n`);
    await expect(ssh.execute('by wrong password', 'true')).rejects.toThrow('The Vantle refused the login.');

    // Tried settings never ride on the connection that the right password opened.
    vantles.add('by password', { authentication: 'password' }, { passwordRef: 'wrong' });
    // The entry now names a wrong password, yet this works because the connection opened under the
    // same id is still there.
    expect(await ssh.execute('by password', 'whoami')).toBe(`${machine.user}\n`);
    // Without sharing it has to log in itself, so the wrong password shows.
    const tried = new VantleSsh(vantles, { trust, sharesConnections: false });
    await expect(tried.execute('by password', 'true')).rejects.toThrow('The Vantle refused the login.');
  }
  // Shared connections are still open here, so they must not need the files any more.
  expect(credentials()).toEqual([]);
  for (const id of ['vaulted', 'by password']) await ssh.closeShared(id).catch(() => undefined);
});

test('sudo gets the password, and the program it runs does not', async () => {
  mkdirSync(join(machine.homeFolder, 'bin'), { recursive: true });
  // Stands in for sudo: reads its password as the real one does, and speaks the machine's language.
  writeFileSync(
    join(machine.homeFolder, 'bin/sudo'),
    '#!/bin/sh\n[ "$LC_ALL" = C ] || { echo パスワードが必要です; exit 1; }\n[ "$1" = -n ] && { shift; exec "$@"; }\nread -r word; [ "$word" = "open sesame" ] || exit 1\nshift 4; exec "$@"\n',
    { mode: 0o755 },
  );
  vantles.secrets.set('login', 'open sesame');
  vantles.secrets.set('lines', 'open\nsesame');
  const sent: [string, string][] = [];
  // Runs the command on this computer with the script above first in PATH, and records what would
  // have been sent.
  const execute = vi.spyOn(ssh, 'execute').mockImplementation(async (_id, command, input = '') => {
    sent.push([command, input]);
    return execFileSync('sh', ['-c', `PATH="${machine.homeFolder}/bin:$PATH"; ${command}`], { input }).toString();
  });
  vantles.add('sudo', { authentication: 'password' }, { passwordRef: 'login' });
  vantles.add('lines', { authentication: 'password' }, { passwordRef: 'lines' });
  // cat prints whatever is left on standard input, so a password that reached the program would
  // show in the answer. The quote and $(id) must arrive unexpanded.
  const show = ['sh', '-c', 'echo "$1"; cat', 'sh', "it's $(id)"];
  expect(await ssh.executeElevated('sudo', show, { authenticate: true })).toBe("it's $(id)\n");
  expect(await ssh.executeElevated('far', show, { authenticate: true })).toBe("it's $(id)\n");
  // With a stored password, sudo reads it from the first input line. 'far' has none, so sudo runs
  // with -n, which forbids it to ask, and the input is empty.
  expect(sent.map(([command, input]) => [/sudo -./.exec(command)?.[0], input])).toEqual([
    ['sudo -S', 'open sesame\n'],
    ['sudo -n', ''],
  ]);
  // sudo reads its password as one line, so one with a line break cannot be passed.
  await expect(ssh.executeElevated('lines', show, { authenticate: true })).rejects.toThrow(
    'The Vantle login credential cannot authenticate sudo.',
  );
  execute.mockRestore();
});

test('Secret files arrive whole or not at all, below the home folder alone', async () => {
  const secret = 'line one\n"two" $three\n';
  // Taken before the writes, since a file put directly into the home folder must leave that
  // folder's mode alone.
  const mode = statSync(machine.homeFolder).mode;
  await ssh.putHomeSecretFile('far', 'reroruv-test/a/key', secret);
  await ssh.putSecretFile('far', 'reroruv-bare', secret);
  expect(await ssh.readFile('far', 'reroruv-bare')).toBe(secret);
  expect(await ssh.readFile('far', `${machine.home}/reroruv-test/a/key`)).toBe(secret);
  const folder = join(machine.homeFolder, 'reroruv-test/a');
  // No staged file with its .next ending may remain beside the key.
  expect(readdirSync(folder)).toEqual(['key']);
  expect([folder, join(folder, 'key')].map((path) => statSync(path).mode & 0o777)).toEqual([0o700, 0o600]);
  expect(statSync(machine.homeFolder).mode).toBe(mode);
  // A climb in the middle, an absolute path, an empty segment, the parent itself, a blank, and
  // nothing at all are each refused.
  for (const path of ['.ssh/../x', '/etc/x', '.ssh//x', '..', 'a b', ''])
    await expect(ssh.putHomeSecretFile('far', path, '')).rejects.toThrow('Invalid remote home-relative path.');
  for (const name of ['a/b', 'x'.repeat(121)])
    await expect(ssh.putSecretFile('far', name, '')).rejects.toThrow('Invalid remote secret path.');
  await expect(ssh.putHomeSecretFile('far', 'x', '\0')).rejects.toThrow('Secret values cannot contain null bytes.');
  for (const path of ['a b', 'x'.repeat(257), '$HOME'])
    await expect(ssh.readFile('far', path)).rejects.toThrow('Invalid remote path.');
});

test('A missing service is told apart, and a running one talks both ways', async () => {
  const { child, dispose } = await ssh.duplex('far', ['attach']);
  let stderr = '';
  child.stderr.on('data', (chunk: Buffer) => (stderr += chunk.toString()));
  await once(child, 'close');
  await dispose();
  expect(stderr).toContain('Cannot find module');
  await expect(ssh.execute('far', `node "$HOME/none/service.mjs"`)).rejects.toBeInstanceOf(VantleServiceMissingError);
});

test('The protection of a connection is seen, and an old key exchange needs leave', async () => {
  expect(await ssh.inspectProtection('far')).toEqual({
    state: 'post-quantum',
    keyExchange: expect.stringContaining('x25519'),
    serverVersion: expect.stringContaining('OpenSSH'),
  });
  vantles.add('classical', { allowClassicalKeyExchange: true });
  expect((await ssh.prepare('far')).args.join(' ')).toContain('KexAlgorithms=');
  // With leave for the classical exchange the option is left out, and the client's own choice
  // applies.
  expect((await ssh.prepare('classical')).args.join(' ')).not.toContain('KexAlgorithms');
});

test('A tunnel carries four connections to the machine', async () => {
  // An echo server for the far side: it picks a free port, prints it, and exits when its input
  // ends. It uses double quotes alone because the command below wraps it in single ones.
  const serve =
    'require("net").createServer((s) => s.pipe(s)).listen(0, "127.0.0.1", function () { process.stdout.write(String(this.address().port)) }); process.stdin.resume().on("end", () => process.exit())';
  const launch = await ssh.prepare('far', { command: `node -e '${serve}'` });
  const server = spawn(launch.executable, launch.args, { env: launch.env, stdio: ['pipe', 'pipe', 'ignore'] });
  const [port] = await once(server.stdout, 'data');
  const tunnel = await ssh.tunnel('far', Number(port));
  const sockets = await Promise.all(
    Array.from({ length: 4 }, async (_, index) => {
      const socket = connect(tunnel.port, '127.0.0.1');
      socket.write(`hello ${index}`);
      const [echo] = await once(socket, 'data');
      expect(String(echo)).toBe(`hello ${index}`);
      return socket;
    }),
  );
  const fifth = connect(tunnel.port, '127.0.0.1');
  // The tunnel destroys its end of this connection, and a socket error without a listener would be
  // thrown as uncaught.
  fifth.on('error', () => undefined);
  await once(fifth, 'close');
  expect(sockets.every((socket) => !socket.destroyed)).toBe(true);
  await tunnel.close();
  server.stdin.end();
  for (const wrong of [0, 65_536, 80.5])
    await expect(ssh.tunnel('far', wrong)).rejects.toThrow('Choose a valid development-server port.');
});

test('A host out of reach and one with another key each say what to do', async () => {
  const free = createServer().listen(0, '127.0.0.1');
  await once(free, 'listening');
  // Read before closing, as a closed server has no address. Nothing listens on the port
  // afterwards, so a connection to it is refused.
  const address = free.address();
  free.close();
  vantles.add('nowhere', { port: typeof address === 'object' ? (address?.port ?? 1) : 1 });
  await expect(ssh.execute('nowhere', 'true')).rejects.toThrow('This host is unreachable from this computer.');

  // An open shared connection would not check the host key again.
  await ssh.closeShared('far');
  await machine.rememberOtherHostKey();
  // ssh-keygen -lf prints the key length and then the fingerprint, so the second word is taken.
  // The first result is the key the server has, the second the one now remembered for it.
  const fingerprints = ['host_key', 'identity'].map((name) => {
    const key = join(dirname(machine.identityFile), name);
    return execFileSync('ssh-keygen', ['-lf', key]).toString().split(' ')[1];
  });
  const told = String(await ssh.execute('far', 'true').catch((error: Error) => error.message));
  expect(told).toContain('The SSH host key changed or was revoked.');
  expect(told).toContain(`Its key is ${fingerprints[0]} now, and was ${fingerprints[1]}.`);
  // Also after the machine was met while it was being installed anew.
  const installing = createServer((socket) => socket.destroy()).listen(0, '127.0.0.1');
  await once(installing, 'listening');
  const place = installing.address();
  vantles.add('renewed', { port: typeof place === 'object' ? (place?.port ?? 1) : 1 });
  const verifyVantleHost = vi.fn<HostTrust['verifyVantleHost']>().mockRejectedValue(new Error(HOST_KEY_CHANGED));
  const other = new VantleSsh(vantles, { trust: { verifyVantleHost } });
  // This port closes each connection at once, so the run fails without having seen a host key.
  await expect(other.execute('renewed', 'true')).rejects.toThrow();
  installing.close();
  vantles.add('renewed');
  // Forgets the calls of the failed run, so the check below proves a new one.
  verifyVantleHost.mockClear();
  await expect(other.execute('renewed', 'true')).rejects.toThrow(told);
  expect(verifyVantleHost).toHaveBeenCalled();
  // What it tells to run helps.
  execFileSync('sh', ['-c', told.slice(told.indexOf('ssh-keygen -R'))], { stdio: 'ignore' });
  expect(await machine.knownHosts()).toBe('');
  await machine.trustHost();
  expect(await ssh.execute('far', 'echo back')).toBe('back\n');
});

test('Credentials of an app that crashed are removed, those of a running one are not', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'credentials-'));
  const make = (name: string, owner?: string, ageMinutes = 0) => {
    mkdirSync(join(folder, name));
    if (owner !== undefined) writeFileSync(join(folder, name, 'owner'), owner);
    // utimesSync counts in seconds. The times are set last because writing the owner file changes
    // the folder's own.
    const time = Date.now() / 1000 - ageMinutes * 60;
    utimesSync(join(folder, name), time, time);
  };
  // A running owner outweighs age, and an owner that is gone outweighs youth. Without an owner
  // file age decides: 10 minutes stay, 120 go.
  make('connection-alive', String(process.pid), 999);
  make('connection-gone', '99999999');
  make('connection-young', undefined, 10);
  make('connection-old', undefined, 120);
  // Stays despite its age and its missing owner, because its name lacks the connection- beginning;
  // the plain file below stays although it has that beginning.
  make('other', '99999999', 999);
  writeFileSync(join(folder, 'connection-file'), '');
  await cleanStaleCredentials(folder);
  expect(readdirSync(folder).toSorted()).toEqual(['connection-alive', 'connection-file', 'connection-young', 'other']);
  await cleanStaleCredentials(join(folder, 'none'));
});
