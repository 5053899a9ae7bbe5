import { execFileSync } from 'node:child_process';
import { mkdir, readdir, readFile, rename, symlink, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { VANTLE_GIT_IDENTITY } from '../../../lib/vantles/layout.ts';
import { encodeArguments, type VantleRunPage } from '../../../lib/vantles/service-protocol.ts';
import { processExists } from '../../base/process-exists.ts';
import { HarnessRun } from './runs/harness-run.ts';
import { RunJournal } from './runs/run-journal.ts';
import { TestService } from './test-service.ts';

let service: TestService;
let work: string;

beforeAll(async () => {
  service = await TestService.create();
  work = join(service.home, 'a project');
  await mkdir(work);
  await service.addProgram(
    'claude',
    `case "$1" in
  --version) echo "2.1.0 (test)" ;;
  lines) i=0; while [ $i -lt 300 ]; do echo "line $i"; i=$((i + 1)); sleep 0.001; done ;;
  wait) exec sleep 60 ;;
  deaf) sleep 60 ;;
  serves) sleep 60 >/dev/null 2>&1 & echo $!; wait ;;
  *) printf '%s|' "$@"; cat ;;
esac`,
  );
  await service.run('ensure');
}, 60_000);
afterAll(() => service.remove());

const start = (id: string, args: string[], input: object = {}) =>
  service.call({ method: 'start', input: { id, command: 'claude', args, cwd: work, ...input } });

async function events(runId: string, after = 0): Promise<VantleRunPage> {
  return (await service.call({ method: 'events', runId, after })) as VantleRunPage;
}

async function ended(runId: string): Promise<VantleRunPage['run']> {
  for (;;) {
    const { run } = await events(runId);
    if (run.finishedAt !== undefined) return run;
  }
}

/** It is written down right after the start was answered. */
async function pidOf(runId: string): Promise<number> {
  for (;;) {
    const { pid } = JSON.parse(await readFile(join(service.dataRoot, 'runs', `${runId}.json`), 'utf8'));
    if (typeof pid === 'number') return pid;
  }
}

test('a run keeps its words, in pages, until it is removed', async () => {
  await start('talk', ['two words', '$(id) "x"'], { input: 'é ' });
  await service.call({ method: 'write', runId: 'talk', input: 'more', closeInput: true });
  expect(await ended('talk')).toMatchObject({ status: 'completed', exitCode: 0 });
  const page = await events('talk');
  expect(
    page.events
      .filter(({ stream }) => stream === 'stdout')
      .map(({ text }) => text)
      .join(''),
  ).toBe('two words|$(id) "x"|é more');
  expect(page.events.at(-1)).toMatchObject({ stream: 'exit', text: '{"code":0,"status":"completed"}' });
  await expect(start('talk', ['again'])).resolves.toMatchObject({ status: 'completed' });
  await expect(service.call({ method: 'write', runId: 'talk', input: '' })).rejects.toThrow(
    'The remote run is no longer working.',
  );

  await start('lines', ['lines'], { closeInput: true });
  await ended('lines');
  const texts: string[] = [];
  for (let after = 0; ;) {
    const { events: found } = await events('lines', after);
    if (found.length === 0) break;
    expect(found.length).toBeLessThanOrEqual(128);
    texts.push(...found.filter(({ stream }) => stream === 'stdout').map(({ text }) => text));
    after = found.at(-1)?.sequence ?? 0;
  }
  expect(texts.join('').trim().split('\n')).toEqual(Array.from({ length: 300 }, (_, index) => `line ${index}`));

  await service.call({ method: 'remove', runId: 'lines' });
  await expect(events('lines')).rejects.toThrow('The remote run does not exist.');
  expect(await readdir(join(service.dataRoot, 'runs'))).toEqual(['talk.json', 'talk.jsonl']);
});

test('requests are refused by name', async () => {
  const ask = (request: object) => service.run('request', `${JSON.stringify(request)}\n`);
  expect(await ask({ method: 'probe', protocolVersion: 2 })).toBe(
    '{"ok":false,"error":"Vantle protocol version mismatch."}\n',
  );
  expect(await ask({ method: 'fly', protocolVersion: 1 })).toContain(
    'Unknown Vantle request method: fly. Install the current Vantle service.',
  );
  await expect(service.run('request', 'x'.repeat(1024 * 1024 + 1))).rejects.toThrow(
    'The Vantle request exceeds its size limit.',
  );
  await expect(service.run('fly')).rejects.toThrow('Use ensure, attach, request, workspace, or daemon.');
  await expect(events('talk', -1)).rejects.toThrow('Invalid event cursor.');
});

test.each([
  [{ command: 'sh' }, 'Unknown harness command.'],
  [{ command: 'codex' }, 'This harness is not installed on the Vantle.'],
  [{ cwd: 'project' }, 'Choose an absolute remote workspace path.'],
  [{ environment: { NODE_OPTIONS: '--require /tmp/x' } }, 'Invalid remote environment override.'],
  [{ id: '../talk' }, 'Invalid remote run id.'],
])('a run with %j is refused', async (input, message) => {
  await expect(start('refused', [], input)).rejects.toThrow(message);
});

test('what a harness asked is answered once, and not by words that come too late', async () => {
  await start('asks', ['']);
  const { now } = await events('asks');
  const answer = (input: string, holdsUntil: number) =>
    service.call({ method: 'write', runId: 'asks', input, answer: { requestId: 'deletion', holdsUntil } });
  await expect(answer('allow', now! - 1)).rejects.toThrow('The answer came too late.');
  await answer('reject', now! + 60_000);
  await expect(answer('allow', now! + 60_000)).rejects.toThrow('The harness has its answer already.');
  expect(await events('asks')).toMatchObject({ answered: ['deletion'] });
  await service.call({ method: 'write', runId: 'asks', input: '', closeInput: true });
  await ended('asks');
  const said = (await events('asks')).events.filter(({ stream }) => stream === 'stdout');
  expect(said.map(({ text }) => text).join('')).toBe('|reject');
});

test('a harness that reads nothing holds up no other request', async () => {
  await start('deaf', ['deaf']);
  const stuck = service.call({ method: 'write', runId: 'deaf', input: 'x'.repeat(500_000) }).catch(String);
  await new Promise((resolve) => setTimeout(resolve, 300));
  await service.call({ method: 'stop', runId: 'deaf' });
  expect(await stuck).toContain('The remote run is no longer working.');
  expect(await ended('deaf')).toMatchObject({ status: 'stopped', exitCode: null });
});

test('a harness that only waits for what it left in the background is done without it', async () => {
  await start('serves', ['serves']);
  await expect.poll(async () => (await events('serves')).events.length).toBe(1);
  const server = Number((await events('serves')).events[0]?.text);
  await service.call({ method: 'write', runId: 'serves', input: '', closeInput: true, leavesCommands: true });
  expect(await ended('serves')).toMatchObject({ status: 'completed' });
  expect(processExists(server)).toBe(true);
  process.kill(server);
});

test('a run that was cut short says why', async () => {
  await start('killed', ['wait']);
  const pid = await pidOf('killed');
  process.kill(pid);
  expect(await ended('killed')).toMatchObject({ status: 'failed', failure: 'its process was killed there' });
  const reasons: string[] = [];
  const journal = new RunJournal('/dev/full', (reason) => reasons.push(reason));
  journal.append('stdout', 'too much');
  await journal.settled();
  expect(reasons).toEqual(['the disk there is full']);
  // Its answer is the first that is lost. The disk may tell so before the program ends, or after.
  for (let count = 0; count < 5; count += 1) {
    const run = new HarnessRun({ id: 'a', command: 'echo', cwd: work, status: 'running', createdAt: 0 }, '/dev/full');
    const echo = { command: 'echo', args: ['answer'], verbatimArguments: false };
    await new Promise<void>((resolve) => run.launch(echo, process.env, resolve));
    expect(run.record).toMatchObject({ status: 'failed', failure: 'the disk there is full' });
  }
});

test('a newer service waits for running turns, and a killed one comes back and tells how they ended', async () => {
  await start('long', ['wait']);
  const pid = await pidOf('long');
  service.revision = 'second';
  const busy = 'Finish active runs before updating the Vantle service.';
  await expect(service.run('ensure')).rejects.toThrow(busy);
  // Two apps bring their own to a machine without one, and the other is faster.
  const socket = join(service.dataRoot, 'service.sock');
  await rename(socket, `${socket}.later`);
  const second = expect(service.run('ensure')).rejects.toThrow(busy);
  await sleep(1_000);
  await rename(`${socket}.later`, socket);
  await second;
  expect((await events('long')).run.status).toBe('running');
  await service.kill();
  // The number in the lock may mean any other program by now.
  await writeFile(join(service.dataRoot, 'service.pid'), String(process.pid));
  expect(JSON.parse(await service.run('ensure'))).toMatchObject({
    ok: true,
    value: { serviceRevision: 'second', activeRuns: 0 },
  });
  expect((await events('long')).run).toMatchObject({
    status: 'failed',
    finishedAt: expect.any(Number),
    failure: expect.stringContaining('was restarted'),
  });
  await expect.poll(() => processExists(pid)).toBe(false);

  service.revision = 'third';
  expect(JSON.parse(await service.run('ensure'))).toMatchObject({ value: { serviceRevision: 'third' } });
});

test('files travel in pieces, and no path or link leads out of the folder', async () => {
  const root = join(service.home, 'files');
  await service.workspace({ operation: 'reserve', root });
  await expect(service.workspace({ operation: 'reserve', root })).rejects.toThrow('EEXIST');
  const data = Buffer.from('whole text').toString('base64');
  await service.workspace({ operation: 'write', root, path: 'x.next', offset: 0, data, exclusive: true });
  await service.workspace({ operation: 'publishFile', root, path: 'x', staged: 'x.next' });
  await symlink(service.home, join(root, 'out'));
  const answers = await service.attach(
    [
      { operation: 'read' as const, root, path: 'x', offset: 6 },
      { operation: 'read' as const, root, path: 'out/.gitconfig', offset: 0 },
      { operation: 'write' as const, root, path: 'out/new', offset: 0, data, exclusive: true },
      { operation: 'stat' as const, root, path: '../data' },
      { operation: 'stat' as const, root, path: 'missing' },
      { operation: 'list' as const, root, path: '' },
      { operation: 'remove' as const, root, path: '' },
      { operation: 'remove' as const, root, path: 'out' },
    ].map((input) => ({ method: 'workspace', input })),
  );
  expect(answers).toMatchObject([
    { value: { data: Buffer.from('text').toString('base64'), size: 10 } },
    { error: 'A symbolic link leaves the workspace.' },
    { error: 'A symbolic link leaves the workspace.' },
    { error: 'Path leaves the workspace.' },
    { error: expect.stringContaining('ENOENT') },
    {
      value: {
        files: [
          { path: 'out', kind: 'symlink', target: service.home },
          { path: 'x', mode: 0o600 },
        ],
      },
    },
    { error: 'Choose a relative workspace path.' },
    { ok: true },
  ]);
  expect(await readdir(service.home)).toContain('files');

  for (let index = 0; index < 130; index += 1) await writeFile(join(root, `n${index}`), '');
  const first = await service.workspace({ operation: 'list', root, path: '' });
  const rest = await service.workspace({ operation: 'list', root, path: '', after: String(first['after']) });
  expect([first['files'], rest['files']]).toMatchObject([{ length: 128 }, { length: 3 }]);
});

test('a project is cloned with the identity of the machine, and its files and history are worked on there', async () => {
  const remote = join(service.home, 'remote.git');
  const git = (cwd: string, ...args: string[]) => execFileSync('git', ['-C', cwd, ...args], { encoding: 'utf8' });
  git(work, 'init', '-q', '-b', 'main');
  await writeFile(join(work, 'a.txt'), 'one\n');
  git(work, 'add', '.');
  git(work, '-c', 'user.name=A', '-c', 'user.email=a@example.com', 'commit', '-q', '-m', 'First');
  git(work, 'clone', '-q', '--bare', work, remote);
  await mkdir(join(service.home, '.ssh'));
  await writeFile(join(service.home, VANTLE_GIT_IDENTITY), 'key');
  await service.addProgram('ssh', `echo "$*" >> "$HOME/ssh.log"; exec git-upload-pack "$HOME/remote.git"`);

  const root = join(service.home, 'scopes/p/default');
  const clone = { operation: 'clone', root, url: 'https://github.com/acme/tool.git' } as const;
  // Two at once end with one checkout.
  expect(await Promise.all([service.workspace(clone), service.workspace(clone)])).toEqual([{ root }, { root }]);
  await expect(service.workspace({ ...clone, url: 'https://github.com/acme/other' })).rejects.toThrow(
    'The existing scope checkout belongs to a different repository. It was left untouched.',
  );
  await expect(service.workspace({ ...clone, url: 'https://example.com/acme/tool' })).rejects.toThrow('Only GitHub');
  expect(await readdir(join(root, '..'))).toEqual(['default']);
  expect(await readFile(join(service.home, 'ssh.log'), 'utf8')).toContain(
    `-i ${join(service.home, VANTLE_GIT_IDENTITY)} -o IdentitiesOnly=yes -o StrictHostKeyChecking=yes`,
  );

  const call = (channel: string, ...args: unknown[]) =>
    ({ method: 'root-operation', input: { root, projectId: 'p', channel, arguments: encodeArguments(args) } }) as const;
  const answers = await service.attach([
    call('git:log'),
    call('git:log', 201),
    call('projectFiles:read', 'a.txt', undefined, 'thread'),
    call('projectFiles:ide', { owner: 'editor', action: 'grep', path: '', query: 'ONE' }),
    call('projectFiles:ide', { owner: 'editor', action: 'hover', path: 'a.txt' }),
    call('projectFiles:citationsExist', [join(root, 'a.txt'), root, join(work, 'a.txt')]),
    call('projectFiles:delete', 'a.txt'),
    call('projectFiles:read', 'a.txt'),
    call('git:status'),
    call('git:setCredential', 'secret'),
    { method: 'workspace', input: { operation: 'git', root, action: 'branch' } },
  ]);
  expect(answers).toMatchObject([
    { ok: true },
    { error: 'Log limit must be an integer between 1 and 200' },
    { value: { content: 'one\n' } },
    { value: { locations: [{ path: 'a.txt', line: 1 }] } },
    { error: 'Unsupported workspace operation.' },
    { value: { [join(root, 'a.txt')]: true, [root]: false, [join(work, 'a.txt')]: false } },
    { value: true },
    { value: null },
    { value: { branch: 'main' } },
    { error: 'Unsupported workspace operation.' },
    { value: { text: 'main\n' } },
  ]);
  expect(JSON.stringify(answers[0])).toContain('First');
  // The connection may have been lost since.
  expect(await service.attach([call('projectFiles:bringBack', 'a.txt')])).toMatchObject([{ ok: true }]);
  expect(await readFile(join(root, 'a.txt'), 'utf8')).toBe('one\n');

  // Another scope is a clone of its own. It goes on when the connection is lost.
  const other = join(service.home, 'scopes/p/other');
  await service.workspace({ ...clone, root: other }, { isHeard: false });
  await writeFile(join(other, 'b.txt'), 'two\n');
  git(other, 'add', '.');
  git(other, '-c', 'user.name=A', '-c', 'user.email=a@example.com', 'commit', '-q', '-m', 'Second');
  git(root, 'checkout', '-q', '.');
  const peers = { currentScope: 'default', checkouts: [{ id: 'other', name: 'Other', root: other }] };
  const sync = call('git:syncWith', {
    direction: 'from',
    peer: { kind: 'worktree', scopeBucketId: 'other' },
    strategy: 'merge',
  });
  const synced = await service.attach([{ ...sync, input: { ...sync.input, peers } }]);
  expect(synced).toMatchObject([{ value: { ok: true, value: { incoming: 1, peerLabel: 'Other' } } }]);
  expect(await readFile(join(root, 'b.txt'), 'utf8')).toBe('two\n');
});
