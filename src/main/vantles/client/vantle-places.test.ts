/*
 * Exercises thread roots, account copies and terminals against a second machine, and the lending
 * of Git keys against small scripts. The machine, its connection and its service are started once
 * and shared through the module's variables, so folders made by one test are still there for the
 * next. The key test leaves that service alone: it collects what would be sent in a Map and puts
 * its own ssh and ssh-add first on PATH.
 */
import { execFile, execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { promisify } from 'node:util';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { SecondMachine } from '../../../../test/support/second-machine.ts';
import type { ThreadSettings } from '../../../lib/types/thread.ts';
import { VANTLE_VARIABLES_FOLDER, vantleDataRoot, vantleScopeRoot } from '../../../lib/vantles/layout.ts';
import { StorageEngine } from '../../storage/storage-engine.ts';
import { VantleSsh } from '../ssh/vantle-ssh.ts';
import { LocalGitIdentity } from './local-git-identity.ts';
import { startTestVantleService, VANTLE } from './test-vantle-service.ts';
import { VantleAccounts } from './vantle-accounts.ts';
import { VantleService } from './vantle-service.ts';
import { VantleTerminals } from './vantle-terminal-launch.ts';
import { type PlacedThread, hasFolder, resolveVantleThreadRoot } from './vantle-thread-root.ts';

let started: Awaited<ReturnType<typeof startTestVantleService>>;
let machine: SecondMachine;
let ssh: VantleSsh;
let service: VantleService;
let storage: StorageEngine;

beforeAll(async () => {
  started = await startTestVantleService();
  ({ machine, ssh, service, storage } = started);
  await service.install(VANTLE);
}, 60_000);

afterAll(async () => {
  await started.stop();
});

const projects = { getProject: async () => undefined };

/**
 * The given settings are spread last, so a test can replace the Vantle itself, as 'local' does.
 */
function threadWith(settings: Partial<ThreadSettings>): PlacedThread {
  return {
    id: 't',
    projectId: 'p',
    settings: { vantleId: VANTLE, ...settings },
  };
}

test('Threads of one scope share a checkout, and one with a folder of its own keeps it', async () => {
  const steps: string[] = [];
  const shared = await resolveVantleThreadRoot(service, threadWith({}), projects, (step) => steps.push(step));
  expect(shared).toEqual({
    vantleId: VANTLE,
    root: vantleScopeRoot(machine.home, 'p', 'default'),
    dataRoot: vantleDataRoot(machine.home),
    sessionsRoot: `${vantleDataRoot(machine.home)}/sessions`,
  });
  // The step is reported while the shared checkout is resolved for the first time.
  expect(steps).toEqual(['checkout']);
  const bound = await resolveVantleThreadRoot(service, threadWith({ vantlePath: '/srv/none' }), projects);
  expect(bound.root).toBe('/srv/none');
  // The thread's own project is 'assistant', but its bound scope decides, so it lands in the
  // checkout of 'p'.
  const task = { ...threadWith({}), projectId: 'assistant', boundScope: { projectId: 'p', scopeBucketId: 'default' } };
  expect((await resolveVantleThreadRoot(service, task, projects)).root).toBe(shared.root);
  const below = await resolveVantleThreadRoot(service, threadWith({ vantlePath: '~/my work' }), projects);
  expect(below.root).toBe(`${machine.home}/my work`);
  // Resolving a thread's own path only names the folder and does not create it, whereas the shared
  // checkout exists by now.
  expect(await Promise.all([below.root, shared.root].map((root) => hasFolder(service, VANTLE, root)))).toEqual([
    false,
    true,
  ]);
  const local = threadWith({ vantleId: 'local' });
  await expect(resolveVantleThreadRoot(service, local, projects)).rejects.toThrow('This thread has no remote Vantle.');
});

test('An account goes along with its credentials, and is sent again only when it changed', async () => {
  const home = mkdtempSync(join(tmpdir(), 'codex-'));
  writeFileSync(join(home, 'auth.json'), '{"key":1}');
  writeFileSync(join(home, 'config.toml'), 'model = "x"');
  const accounts = new VantleAccounts(service, { environment: () => ({ CODEX_HOME: home }) });
  const account = { id: 'a1', harnessId: 'codex', containerKind: 'managed' } as const;
  const root = `${vantleDataRoot(machine.home)}/accounts/a1`;
  const put = vi.spyOn(service, 'putFile');
  // Splicing empties the recorded calls, so each use tells only what was sent since the last one.
  const sent = () => put.mock.calls.splice(0).map(([, , path]) => path);

  // Without settings config.toml is passed over, and the variable names the folder there instead
  // of the local one.
  expect(await accounts.sync(VANTLE, account, { withSettings: false })).toEqual({ CODEX_HOME: root });
  expect(sent()).toEqual(['auth.json', 'source-fingerprints.json']);
  // The same folder by its path on this computer's disk, so that the copy can be read directly.
  const copy = root.replace(machine.home, machine.homeFolder);
  expect(readFileSync(join(copy, 'auth.json'), 'utf8')).toBe('{"key":1}');
  // Both calls have the same key and share one copy. The digest of auth.json still matches, so
  // only config.toml goes, followed by the fingerprints, which are written at the end of the copy
  // even when no file changed.
  await Promise.all([accounts.sync(VANTLE, account), accounts.sync(VANTLE, account)]);
  expect(sent()).toEqual(['config.toml', 'source-fingerprints.json']);

  rmSync(join(home, 'auth.json'));
  // A folder under the credential's name exists but is no regular file, so the sync fails instead
  // of treating it as missing.
  mkdirSync(join(home, 'auth.json'));
  await expect(accounts.sync(VANTLE, account)).rejects.toThrow('is not portable or exceeds 1 MiB.');
  const empty = new VantleAccounts(service, { environment: () => ({ CODEX_HOME: join(home, 'none') }) });
  // Nothing was copied, so the fingerprints hold only the owner's entry, which does not look like
  // a credential. A 'legacy-default' account then gets no variables.
  expect(await empty.sync(VANTLE, { ...account, id: 'a2', containerKind: 'legacy-default' })).toEqual({});
});

test('Terminals open on the Vantle, in the checkout and with the variables of their action', async () => {
  const folder = join(machine.homeFolder, 'repo/docs');
  const settings = { vantlePath: join(machine.home, 'repo') };
  await service.workspace(VANTLE, { operation: 'ensure', root: settings.vantlePath });
  await service.workspace(VANTLE, { operation: 'mkdir', root: settings.vantlePath, path: 'docs' });
  expect(readdirSync(folder)).toEqual([]);
  // getThread reads this variable when it is called, so assigning it later changes the thread that
  // the same terminals see.
  let thread = threadWith(settings);
  const terminals = new VantleTerminals({
    ssh,
    storage,
    service,
    projects,
    accounts: { sync: async () => ({ CODEX_HOME: '/account' }) },
    accountRegistry: {
      resolveForProvider: async (harnessId) => ({
        id: 'a1',
        harnessId,
        providerId: '',
        providerName: '',
        label: '',
        containerKind: 'managed',
        createdAt: 0,
        updatedAt: 0,
      }),
    },
    nameOf: async () => 'Attic',
    threadCreation: { awaitReady: async () => undefined },
    threads: { getThread: async () => thread },
  });
  const place = { projectId: 'p', threadId: 't' };
  // Prints the folder, the account's variable and the action's own, which shows in one run that
  // all three arrived.
  const script = 'pwd\necho "$CODEX_HOME $word"';
  const launch = await terminals.threadLaunch({
    ...place,
    directory: 'docs',
    script,
    variables: { word: "it's hidden" },
  });
  if (!launch) throw new Error('No terminal');
  const { executable, args, environment, localCwd, remoteCwd } = launch;
  expect(remoteCwd).toBe(`${settings.vantlePath}/docs`);
  // Runs the launch as a real process. The apostrophe and the space in the value must survive
  // every shell on the way.
  const { stdout } = await promisify(execFile)(executable, args, { env: environment, cwd: localCwd });
  expect(stdout).toBe(`${remoteCwd}\n/account it's hidden\n`);
  // Arguments can be seen in process lists, so the value must not be among them.
  expect(args.join(' ')).not.toContain('hidden');
  // Nothing may remain in the variables folder once the script has run, even before the launch is
  // disposed.
  expect(readdirSync(join(machine.homeFolder, VANTLE_VARIABLES_FOLDER))).toEqual([]);
  await launch.dispose();

  const shell = await terminals.shellLaunch(VANTLE);
  // With -tt ssh allocates a terminal even when its own input is none.
  expect(shell).toMatchObject({ remoteCwd: '~', args: expect.arrayContaining(['-tt']) });
  await shell.dispose();
  // Each case changes one field of a request that is otherwise valid, so the message belongs to
  // that field.
  for (const [request, message] of [
    [{ script: ' ' }, 'Action script is invalid.'],
    [{ variables: { 'a-b': '' } }, 'An action variable is invalid.'],
    [{ directory: 'none' }, 'ENOENT'],
    [{ projectId: 'other' }, 'This terminal thread is unavailable.'],
  ] as const)
    await expect(terminals.threadLaunch({ ...place, ...request })).rejects.toThrow(message);
  // A thread on this computer gets no remote launch, which is an undefined answer and not an
  // error.
  thread = threadWith({ vantleId: 'local' });
  expect(await terminals.threadLaunch(place)).toBeUndefined();
});

test('A Vantle gets the key that GitHub accepts from here, unless a passphrase keeps it', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'git identity-'));
  const repository = join(folder, 'repo');
  execFileSync('git', ['init', '-q', repository]);
  const origin = (url: string) => execFileSync('git', ['-C', repository, 'config', 'remote.origin.url', url]);
  const key = join(folder, 'key');
  // Replaces the key pair and answers its fingerprint, the second field of what ssh-keygen -l
  // prints. The old file goes first because ssh-keygen would ask before overwriting it.
  const makeKey = (passphrase: string): string => {
    rmSync(key, { force: true });
    execFileSync('ssh-keygen', ['-q', '-t', 'ed25519', '-N', passphrase, '-f', key]);
    return (
      execFileSync('ssh-keygen', ['-lf', `${key}.pub`])
        .toString()
        .split(' ')[1] ?? ''
    );
  };
  const program = (name: string, text: string) =>
    writeFileSync(join(folder, name), `#!/bin/sh\n${text}\n`, { mode: 0o755 });
  // Writes to stderr the line by which a verbose ssh reports an accepted key. The fingerprint in
  // it decides which key counts as accepted.
  const accepts = (fingerprint: string) =>
    program('ssh', `echo "debug1: Server accepts key: ${key} ED25519 ${fingerprint} agent" >&2; exit 1`);
  // The file is read at each call, so the agent offers whatever key was made last.
  program('ssh-add', `cat "${key}.pub"`);
  // The folder comes first so that its scripts win, and the rest of PATH stays because git and
  // ssh-keygen are still the real ones.
  vi.stubEnv('PATH', `${folder}${delimiter}${process.env['PATH']}`);

  const written = new Map<string, string>();
  const putHomeSecretFile = async (_id: string, path: string, text: string) => void written.set(path, text);
  const identity = new LocalGitIdentity({ putHomeSecretFile });
  accepts(makeKey(''));
  // The key is accepted already, so only the origin's host can be why nothing is lent.
  origin('https://gitlab.com/ada/engine');
  expect(await identity.lend(VANTLE, repository)).toBeUndefined();
  origin('https://github.com/ada/engine');
  expect(await identity.lend(VANTLE, repository)).toBe('.ssh/reroruv-local-github');
  expect(written.get('.ssh/reroruv-local-github')).toBe(readFileSync(key, 'utf8'));
  written.clear();
  // The same key was sent to this Vantle before, so nothing is written until forget drops that
  // memory.
  await identity.lend(VANTLE, repository);
  expect(written.size).toBe(0);
  identity.forget(VANTLE);
  await identity.lend(VANTLE, repository);
  expect(written.has('.ssh/reroruv-local-github')).toBe(true);
  // No key at hand has this fingerprint, so none is lent, although one was before.
  accepts('SHA256:another');
  expect(await identity.lend(VANTLE, repository)).toBeUndefined();
  accepts(makeKey('secret'));
  // A key with a passphrase stays here: only its public half is written, and the answered path
  // ends in .pub.
  expect(await identity.lend(VANTLE, repository)).toBe('.ssh/reroruv-local-github.pub');
  expect(written.get('.ssh/reroruv-local-github.pub')).toBe(readFileSync(`${key}.pub`, 'utf8'));
  vi.unstubAllEnvs();
});
