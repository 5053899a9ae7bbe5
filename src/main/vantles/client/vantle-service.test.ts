/*
 * Tests the client of the Vantle service against a second machine over real SSH, from the first
 * installation to the replacement by a newer bundle. Each test opens its own client with a fresh
 * record folder, which makes it an app of its own, while the machine, its SSH connection and the
 * installed service are shared. Runs left behind by one test would therefore show up in the next,
 * so the tests end and remove theirs. Spies on the SSH layer show whether a request used the
 * lasting connection or a command of its own.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { appendFile, mkdir } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { SecondMachine } from '../../../../test/support/second-machine.ts';
import { VANTLE_NPM_PREFIX, vantleDataRoot } from '../../../lib/vantles/layout.ts';
import { replaceFile } from '../../base/replace-file.ts';
import { type ServiceBundle, serviceBundle, serviceBundleRevision } from '../service-bundle.ts';
import { inspectVantleConnection } from '../setup/machine/connection.ts';
import { TestVantles } from '../ssh/test-vantle.ts';
import { VantleSsh } from '../ssh/vantle-ssh.ts';
import { VantleService } from './vantle-service.ts';

const VANTLE = 'far';
let machine: SecondMachine;
let vantles: TestVantles;
let ssh: VantleSsh;
let bundle: ServiceBundle;
/**
 * Each client that open() makes is kept here, so that the cleanup also reaches those of a failed
 * test.
 */
const opened: VantleService[] = [];

beforeAll(async () => {
  machine = await SecondMachine.start(mkdtempSync(join(tmpdir(), 'machine-')));
  await machine.trustHost();
  vantles = new TestVantles(machine);
  vantles.add(VANTLE);
  ssh = new VantleSsh(vantles, { trust: { verifyVantleHost: async () => undefined } });
  bundle = await serviceBundle();
  await ssh.execute(
    VANTLE,
    `mkdir -p ${VANTLE_NPM_PREFIX}/bin; cat > ${VANTLE_NPM_PREFIX}/bin/codex; chmod +x ${VANTLE_NPM_PREFIX}/bin/codex`,
    '#!/bin/sh\n[ "$1" = --version ] && { echo 1.2.3; exit; }\ncat\nsleep "${1:-0}"\n',
  );
}, 60_000);

afterAll(async () => {
  // The clients go first, as they use the connection that is closed next, and the machine stops
  // last.
  await Promise.all(opened.map((service) => service.disposeAll()));
  await ssh.closeShared(VANTLE);
  await machine.stop();
});

/** An app of its own, with the client's records in the given folder. */
function open(
  folder = mkdtempSync(join(tmpdir(), 'client-')),
  shipped = bundle,
  transport = ssh,
  appVersion = '9.0.0',
): VantleService {
  const resolve = (path: string): string => join(folder, path);
  const service = new VantleService({
    ssh: transport,
    // Lets a test ship another program than the installed one; the default is the real bundle.
    bundle: async () => shipped,
    appVersion,
    // Answers that no idle run was released, so a replacement can't count on this hook to clear
    // the way.
    releaseIdleRuns: async () => false,
    lendGitIdentity: async () => undefined,
    storage: {
      root: folder,
      resolve,
      // Records may lie in subfolders that a fresh client folder lacks, so the parent is made
      // first.
      write: async (path, value) => {
        await mkdir(dirname(resolve(path)), { recursive: true });
        await replaceFile(resolve(path), JSON.stringify(value));
      },
      appendRaw: async (path, text) => {
        await mkdir(dirname(resolve(path)), { recursive: true });
        await appendFile(resolve(path), text);
      },
    },
  });
  opened.push(service);
  return service;
}

/**
 * With '600' the run outlasts its test unless something ends it; with the default '0' it ends as
 * soon as its input does.
 */
const run = (id: string, seconds = '0') => ({ id, command: 'codex', args: [seconds], cwd: machine.home, input: 'hi' });

test('A Vantle without the service gets it with the first request, and then answers over one connection', async () => {
  const service = open();
  // The spy still calls through; it only counts the commands that go over SSH.
  const execute = vi.spyOn(ssh, 'execute');
  // As a window asks for much at once.
  const [probe] = await Promise.all([service.probe(VANTLE), service.runs(VANTLE), service.activeRuns(VANTLE)]);
  expect(probe).toMatchObject({ home: machine.home, serviceRevision: bundle.revision, activeRuns: 0 });
  // The program's text is sent as the input of a command, so finding it once proves that three
  // simultaneous first requests shared one installation.
  expect(execute.mock.calls.filter(([, , input]) => input === bundle.text)).toHaveLength(1);

  // Forgets the commands of the installation, so that the check at the end covers just the
  // requests from here on.
  execute.mockClear();
  const root = join(machine.home, 'work');
  await service.workspace(VANTLE, { operation: 'ensure', root });
  // The filling is three bytes long, since 'ä' takes two in UTF-8, which makes 100,000 lines. A
  // piece boundary inside a character would damage the content if it were handled as text.
  const data = Buffer.alloc(300_000, 'ä\n');
  await service.putFile(VANTLE, root, 'large', data);
  await service.putFile(VANTLE, root, 'empty', Buffer.alloc(0), 0o644);
  expect(readFileSync(join(machine.homeFolder, 'work/large')).equals(data)).toBe(true);
  // Three requests share the connection at once, and the middle one fails. Its error must reach
  // its own caller and leave the other two answers intact.
  const answers = await Promise.all([
    service.workspace(VANTLE, { operation: 'list', root, path: '' }),
    service.workspace(VANTLE, { operation: 'stat', root, path: 'missing' }).catch((error: Error) => error.message),
    service.rootOperation(VANTLE, { root, projectId: 'p', channel: 'projectFiles:read', args: ['empty'] }),
  ]);
  expect(answers).toMatchObject([
    { files: [{ path: 'empty', size: 0, mode: 0o644 }, { path: 'large' }] },
    expect.stringContaining('ENOENT'),
    { content: '' },
  ]);
  await service.workspace(VANTLE, { operation: 'mkdir', root, path: 'folder' });
  await expect(service.putFile(VANTLE, root, 'folder', data)).rejects.toThrow('EISDIR');
  // The refused upload onto a directory must leave nothing behind, so the listing holds the three
  // known names and no partial file.
  const { files } = await service.workspace(VANTLE, { operation: 'list', root, path: '' });
  expect(files.map(({ path }) => path)).toEqual(['empty', 'folder', 'large']);
  expect(execute).not.toHaveBeenCalled();
  execute.mockRestore();
}, 60_000);

test('A login shell that greets is no part of any answer', async () => {
  const rc = join(machine.homeFolder, '.bashrc');
  const warning = 'bash: warning: setlocale: LC_ALL: cannot change locale (de_DE.UTF-8)';
  // Speaks on both outputs, and the last greeting has no line break, so the answer of a command
  // begins in the middle of a line.
  writeFileSync(rc, `echo "Welcome home"; echo "${warning}" >&2; printf "2 mails: "\n`);
  try {
    // A separate transport, so that its connections are made while the greeting is in place.
    const fresh = new VantleSsh(vantles, { trust: { verifyVantleHost: async () => undefined } });
    expect(await inspectVantleConnection(fresh, VANTLE)).toMatchObject({
      state: 'connected',
      specs: { platform: 'Linux' },
    });
    const service = open(undefined, undefined, fresh);
    expect(await service.probe(VANTLE)).toMatchObject({ home: machine.home });
    const root = join(machine.home, 'greeted');
    expect(await service.workspace(VANTLE, { operation: 'ensure', root })).toEqual({ root });
    expect(await service.utilityHost(VANTLE)).toBeGreaterThan(0);
    // The reason given must be the command's own words; the locale warning came over the same
    // error output and must not stand in between.
    await expect(fresh.execute(VANTLE, 'echo Finish active runs first. >&2; exit 1')).rejects.toThrow(
      'The Vantle reported: Finish active runs first.',
    );
    // Its two outputs come each in their own time.
    await appendFile(rc, 'exec 2> >(sleep 0.3; exec cat >&2)\n');
    const heard: string[] = [];
    // The error output is held back for 0.3 seconds while the command runs for at least 0.6, so
    // the greeting has to be cut from each output separately, and the rest still arrives in order.
    await fresh.execute(VANTLE, 'echo begun; sleep 0.6; echo over >&2', '', { onOutput: (text) => heard.push(text) });
    expect(heard.join('')).toBe('begun\nover\n');
  } finally {
    // The home folder is shared with the tests that follow, so the greeting has to go even if a
    // check fails.
    rmSync(rc);
  }
}, 60_000);

test('Runs start, tell what they print and are stopped', async () => {
  const service = open();
  await service.start(VANTLE, { ...run('first', '60'), closeInput: true });
  expect(await service.runs(VANTLE)).toMatchObject([{ id: 'first', status: 'running' }]);
  await vi.waitFor(async () =>
    expect(await service.events(VANTLE, 'first', 0)).toMatchObject({ events: [{ sequence: 1, text: 'hi' }] }),
  );
  // Its words come over a connection that lasts, also while the machine is set up again.
  const prepare = vi.spyOn(ssh, 'prepare');
  // Sets the machine up again while a client is attached, which must not cut the connection.
  await service.install(VANTLE);
  await service.events(VANTLE, 'first', 0);
  // The spy was placed after the connection existed, so an 'attach' among its calls would mean
  // that a new one was opened.
  expect(prepare.mock.calls.filter(([, options]) => options?.command?.includes('attach'))).toEqual([]);
  prepare.mockRestore();
  await expect(service.remove(VANTLE, 'first')).rejects.toThrow('Stop the remote run before removing it.');
  await service.stop(VANTLE, 'first');
  // The stop is not expected to show at once, so the status is polled until it does.
  await vi.waitFor(async () => expect(await service.runs(VANTLE)).toMatchObject([{ id: 'first', status: 'stopped' }]));
  // Tried repeatedly, because a removal is refused as long as the run does not count as ended.
  await vi.waitFor(() => service.remove(VANTLE, 'first'));

  // Deliberately not awaited here: the start on the next line has to fall into the time when the
  // harness is locked.
  const update = service.gates.withMutation(VANTLE, 'codex', () => service.runs(VANTLE));
  await expect(service.start(VANTLE, run('second'))).rejects.toThrow('This harness is being updated');
  expect(await update).toEqual([]);
});

test('A run that was given up while it could not be ended goes later', async () => {
  const service = open();
  await service.start(VANTLE, run('left', '600'));
  // The refusal still reaches the caller, but the wish to remove the run is kept, and later
  // requests carry it out.
  await expect(service.remove(VANTLE, 'left')).rejects.toThrow('Stop the remote run before removing it.');
  await vi.waitFor(
    async () => {
      // Each try sends requests, as it is these that get the abandoned run ended. It would sleep
      // for 600 seconds on its own, far longer than the 20 allowed here.
      await service.probe(VANTLE);
      expect(await service.runs(VANTLE)).toEqual([]);
    },
    { timeout: 20_000, interval: 200 },
  );
});

test('A run tells its end though its service was killed, and nothing there starts it again', async () => {
  const service = open();
  // The second round starts its run on the service that came up after the first was killed, so
  // recovery has to work more than once.
  for (const id of ['orphan', 'soon-after']) {
    await service.start(VANTLE, run(id, '600'));
    // Signal 9 can't be handled, so the service has no chance to record how its runs ended.
    await ssh.execute(VANTLE, `kill -9 $(cat ${vantleDataRoot(machine.home)}/service.pid)`);
    // Whoever follows a run asks again; the first request may still reach the service that dies.
    await vi.waitFor(
      async () => expect(await service.events(VANTLE, id, 0)).toMatchObject({ run: { status: 'failed' } }),
      { timeout: 20_000, interval: 200 },
    );
    await service.remove(VANTLE, id);
  }
}, 60_000);

test('A commit that waits for its hooks holds up no other work on files, and takes along nothing that is staged meanwhile', async () => {
  const service = open();
  const root = join(machine.home, 'hooked');
  // The commit hangs in this hook until a file named 'tested' exists, which the test creates
  // through the very service that is committing.
  const hook = '#!/bin/sh\nuntil [ -e tested ]; do sleep 0.1; done\n';
  await machine.run('git init -q hooked && cd hooked && git config user.name A && git config user.email a@localhost');
  // Git runs a hook only if it is executable, hence the mode.
  await service.putFile(VANTLE, root, '.git/hooks/pre-commit', Buffer.from(hook), 0o755);
  for (const name of ['new', 'later']) await service.putFile(VANTLE, root, name, Buffer.from(name));
  const ask = (channel: string, ...args: unknown[]) =>
    service.rootOperation(VANTLE, { root, projectId: 'p', channel, args });
  await ask('git:stage', ['new']);
  // Neither this commit nor the staging after it is awaited yet, so both are under way when the
  // file that ends the hook is created.
  const committed = ask('git:commit', 'Tested');
  const staged = ask('git:stage', ['later']);
  // Without a file that this writes, the commit never ends.
  await ask('projectFiles:createFile', '', 'tested');
  // The commit contained 'new' alone: 'later' was staged while the hook waited and is still listed
  // as a change, next to the file that released it.
  expect(await committed).toMatchObject({ changes: [{ path: 'later' }, { path: 'tested' }] });
  expect(await staged).toMatchObject({ stagedChanges: 1 });
  // The log has the last word: under the commit's subject stands one file.
  expect(await machine.run('git -C hooked log -1 --format=%s --name-only')).toContain('Tested\n\nnew\n');
}, 30_000);

test('Without a lasting connection each request goes alone', async () => {
  // Bound before the spy replaces the method, so that the mock can pass other commands on without
  // calling itself.
  const prepare = ssh.prepare.bind(ssh);
  const refusing = vi.spyOn(ssh, 'prepare').mockImplementation(async (vantleId, options) => {
    // Refuses just the lasting connection and leaves single commands working, as a server does
    // that limits its sessions.
    if (options?.command?.includes('attach')) throw new Error('No more sessions');
    return prepare(vantleId, options);
  });
  const service = open();
  const root = join(machine.home, 'alone');
  expect(await service.workspace(VANTLE, { operation: 'ensure', root })).toEqual({ root });
  expect(await service.runs(VANTLE)).toEqual([]);
  const list = { root, projectId: 'p', channel: 'projectFiles:list', args: [''] };
  expect(await service.rootOperation(VANTLE, list)).toEqual([]);
  const tries = () => refusing.mock.calls.filter(([, options]) => options?.command?.includes('attach')).length;
  // Three requests make two attempts, so a refused connection is not tried anew for each request.
  expect(tries()).toBe(2);
  refusing.mockRestore();
});

test('A new app works with the older service, replaces it after the last run, and stops only runs that nobody follows', async () => {
  // A changed error message gives the bundle another revision and also shows later which of the
  // two programs answered.
  const text = bundle.text.replaceAll('Choose a relative workspace path.', 'Choose another path.');
  const next = { text, revision: serviceBundleRevision(text) };
  // Both launches of the app use this folder, so the second finds the records of the first.
  const folder = mkdtempSync(join(tmpdir(), 'client-'));
  const before = open(folder);
  for (const id of ['abandoned', 'older', 'turn']) await before.start(VANTLE, run(id, '600'));
  // A client with its own folder, so its run appears in no record of the app that updates.
  const others = open();
  await others.start(VANTLE, run('foreign', '600'));
  // As an earlier launch leaves its record, with a turn that the next one goes on with.
  const record = join(folder, 'vantles/client.json');
  const left = JSON.parse(readFileSync(record, 'utf8'));
  for (const each of left.runs) each.pid = 4_194_304;
  // The computer has started anew since, and another process has that id.
  Object.assign(left.runs[1], { pid: process.ppid, startedAt: 1 });
  writeFileSync(record, JSON.stringify(left));
  mkdirSync(join(folder, 'vantles/threads/p'), { recursive: true });
  const turn = join(folder, 'vantles/threads/p/t.json');
  // An unfinished turn that names its run is what makes the run followed, so the update has to
  // spare it.
  writeFileSync(turn, JSON.stringify({ vantleId: VANTLE, runId: 'turn', finished: false }));

  const after = open(folder, next);
  const running = async () =>
    (await after.runs(VANTLE)).filter(({ status }) => status === 'running').map(({ id }) => id);
  // The old revision still answers, because runs are active and the service is not replaced under
  // them.
  expect(await after.probe(VANTLE)).toMatchObject({ serviceRevision: bundle.revision });
  const root = join(machine.home, 'meanwhile');
  expect(await after.workspace(VANTLE, { operation: 'ensure', root })).toEqual({ root });
  // Files are the new program's work already.
  await expect(after.workspace(VANTLE, { operation: 'remove', root, path: '' })).rejects.toThrow('another path');
  await after.update(VANTLE);
  // Of four runs, the update stops the two that this app started and no longer follows. The other
  // app's run and the one with the open turn go on.
  expect((await running()).toSorted()).toEqual(['foreign', 'turn']);
  const updates = readFileSync(join(folder, 'vantles/service-updates.jsonl'), 'utf8');
  // Parsing the whole file works only if it holds a single line, so this also checks that one
  // update was recorded.
  expect(JSON.parse(updates)).toMatchObject({
    vantleId: VANTLE,
    stopped: [{ id: 'abandoned', command: 'codex' }, { id: 'older' }],
  });

  // Once the last run has ended nothing holds the old service any more, and the next requests
  // bring the new one.
  for (const id of await running()) await after.stop(VANTLE, id);
  await vi.waitFor(async () => expect(await running()).toEqual([]));
  await after.remove(VANTLE, 'turn');
  const revision = async (service: VantleService) => (await service.probe(VANTLE)).serviceRevision;
  // Two requests at the same moment must both see the new revision, with neither caught by the
  // replacement.
  expect(await Promise.all([revision(after), revision(after)])).toEqual([next.revision, next.revision]);
  // An older app on another computer works with it, and leaves it there.
  expect(await revision(open(undefined, bundle, ssh, '0.0.1'))).toBe(next.revision);
  // One that can't be replaced does its work all the same, and a set-up tells why it stays.
  const damaged = open(undefined, { text, revision: '0'.repeat(64) });
  // The claimed revision does not belong to the text, so this bundle can't be installed, yet the
  // probe is answered by the service already there.
  expect(await revision(damaged)).toBe(next.revision);
  // An explicit update has no such way out and fails with the reason.
  await expect(damaged.update(VANTLE)).rejects.toThrow('integrity check');
}, 90_000);
