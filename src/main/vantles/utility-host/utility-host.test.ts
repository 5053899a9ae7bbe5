/*
 * Exercises a real utility host from outside, over HTTP and through relay child processes that
 * exchange JSON lines with the test. One service and one host are started before the tests and
 * shared by them, so each test uses turn ids of its own. The test plays the app: it reads the
 * frames a relay prints and sends the answers back. The last test kills the shared host, after
 * which the port and host token kept here are stale, so tests that use them must come before it.
 */
import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdirSync, readFileSync, utimesSync } from 'node:fs';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { fileURLToPath } from 'node:url';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import type { RelayCommand, VantleUtilityTurn } from '../../../lib/vantles/utility-turn.ts';
import { processExists } from '../../base/process-exists.ts';
import { callGateway } from '../../drivers/gateway-call.ts';
import { TestService } from '../service/test-service.ts';
import { callVantleUtility, type CallOptions } from './host-http.ts';
import { readVantleUtilityHostState } from './host-state.ts';

/**
 * The entry script of a ready-made MCP server, which the turns start over stdio with the Node
 * binary that runs the tests.
 */
const EVERYTHING = fileURLToPath(import.meta.resolve('@modelcontextprotocol/server-everything/dist/index.js'));

let service: TestService;
let port: number;
let hostToken: string;

beforeAll(async () => {
  service = await TestService.create();
  await service.run('ensure');
  // This call makes the daemon start the host, so the state file read next exists and holds the
  // port and token.
  expect(await service.call({ method: 'utility-host' })).toEqual({ port: expect.any(Number) });
  const state = await readVantleUtilityHostState(service.home);
  ({ port, hostToken } = state!);
});

afterAll(async () => {
  // Read before the shutdown, because a host that closes removes its state file and the process id
  // with it.
  const pid = (await readVantleUtilityHostState(service.home))?.pid;
  await service.call({ method: 'shutdown' });
  // Waits for the host process to be gone, so the state file check sees the end result and nothing
  // still uses the home when it is removed.
  while (pid !== undefined && processExists(pid)) await new Promise((resolve) => setTimeout(resolve, 50));
  expect(await readVantleUtilityHostState(service.home)).toBeUndefined();
  await service.remove();
});

/**
 * The token follows from the turn id, so a test can call as any turn by name. The utilities cover
 * three cases: a skill answered from its text, a server that starts, and one whose command does
 * not exist. /manage is left out of the grants, which the 403 case relies on.
 */
const turnOf = (turnId: string, fields: Partial<VantleUtilityTurn> = {}): VantleUtilityTurn => ({
  turnId,
  token: `token-of-${turnId}`,
  grants: ['/search', '/activate', '/docs-lookup', '/invoke', '/process/list'],
  utilities: [
    { id: 'release', kind: 'skill', name: 'Release notes', description: 'How to write them.', docs: 'Be brief.' },
    {
      id: 'everything',
      kind: 'mcp',
      name: 'Everything',
      description: 'A server to try.',
      server: {
        utilityId: 'everything',
        name: 'Everything',
        transport: 'stdio',
        command: process.execPath,
        args: [EVERYTHING],
        env: { SHOWN: 'to the server' },
      },
    },
    {
      id: 'broken',
      kind: 'mcp',
      name: 'Broken',
      description: 'Not on this machine.',
      server: { utilityId: 'broken', name: 'Broken', transport: 'stdio', command: 'no-such-program' },
    },
  ],
  client: 'test',
  ...fields,
});

/**
 * Returns the HTTP status next to the answer's fields, so a refusal can be compared like any other
 * result.
 */
async function ask(path: string, body: unknown, token: string, method: CallOptions['method'] = 'POST') {
  const result = await callVantleUtility(`http://127.0.0.1:${port}${path}`, body, { method, token, timeoutMs: 20_000 });
  return { status: result.status, ...result.answer };
}

/** The relay of one turn, and the app at its other end. */
class TestRelay {
  readonly child: ChildProcessWithoutNullStreams;
  readonly #frames: AsyncIterator<string>;

  constructor() {
    // The relay gets a bare environment with the test's home, where it has to find the host.
    this.child = spawn(process.execPath, [join(service.dataRoot, 'service.mjs'), 'utility-relay'], {
      env: { PATH: '/usr/bin:/bin', HOME: service.home },
    });
    // One iterator serves the relay for its whole life, so frames are taken in the order they were
    // printed and none is read twice.
    this.#frames = createInterface({ input: this.child.stdout })[Symbol.asyncIterator]();
  }

  send(command: RelayCommand): void {
    this.child.stdin.write(`${JSON.stringify(command)}\n`);
  }

  async next(): Promise<UnknownRecord> {
    const { value } = await this.#frames.next();
    // If the relay has ended there is no line to parse, and the test fails here instead of waiting
    // on.
    const frame: unknown = JSON.parse(value);
    return isRecord(frame) ? frame : {};
  }
}

/**
 * Status 401 means the host does not know the token yet; any other status ends the polling. A turn
 * that is never registered runs into the test's timeout.
 */
async function registered(turnId: string): Promise<void> {
  // The relay says nothing of a turn that it could register.
  while ((await ask('/search', {}, `token-of-${turnId}`)).status === 401)
    await new Promise((resolve) => setTimeout(resolve, 20));
}

test('a machine answers for the skills and servers that it has, and the app for the rest', async () => {
  const relay = new TestRelay();
  expect(await relay.next()).toEqual({ kind: 'ready', port, hostProtocolVersion: 1 });
  // A line that is not JSON must not end the relay, as the start sent right after it still has to
  // work.
  relay.child.stdin.write('a word\n');
  relay.send({ kind: 'start', turn: turnOf('talk') });
  await registered('talk');
  const endpoint = { url: `http://127.0.0.1:${port}`, token: 'token-of-talk' };
  const call = (path: string, body: UnknownRecord) => callGateway(endpoint, path, body);

  expect(await call('/search', { query: 'release' })).toMatchObject({
    structuredContent: { matchType: 'direct', utilities: [{ id: 'release', active: false }] },
  });
  expect(await call('/activate', { utility_id: 'release' })).toMatchObject({
    utility: { id: 'release', kind: 'skill' },
    capability: { instructions: 'Be brief.' },
  });
  await expect(call('/invoke', { utility_id: 'everything', operation: 'echo' })).rejects.toThrow(
    'Activate this utility before invoking it: `everything` has not been activated in this turn.',
  );
  // The batch has one good and one empty input. The empty one fails in its own result and leaves
  // the other untouched.
  const described = await call('/activate', { inputs: [{ utility_id: 'everything' }, {}] });
  expect(described).toMatchObject({
    results: [
      {
        ok: true,
        result: { capability: { tools: expect.arrayContaining([expect.objectContaining({ name: 'echo' })]) } },
      },
      { ok: false, error: 'utility_id is invalid' },
    ],
  });
  expect(await call('/activate', { utility_id: 'everything' })).toMatchObject({
    capability: { note: expect.stringContaining('already active') },
  });
  const inputs = [{ message: 'one' }, { message: 'two' }];
  // With both fields present, inputs decides: two entries give two echoes, in order, and the empty
  // input adds none.
  expect(await call('/invoke', { utility_id: 'everything', operation: 'echo', input: {}, inputs })).toMatchObject({
    structuredContent: {
      results: [{ result: { content: [{ text: 'Echo: one' }] } }, { result: { content: [{ text: 'Echo: two' }] } }],
    },
  });
  // The variable is set in the turn's server definition, so finding it in the output proves it
  // reached the child process.
  expect(JSON.stringify(await call('/invoke', { utility_id: 'everything', operation: 'get-env' }))).toContain(
    'to the server',
  );

  // Neither call can be answered on the machine: it has no process list, and the broken server's
  // command is missing. Both therefore reach the relay, and allSettled keeps the rejection beside
  // the success.
  const answers = Promise.allSettled([
    call('/process/list', { first: 1 }),
    call('/activate', { utility_id: 'broken' }),
  ]);
  const asked = [await relay.next(), await relay.next()];
  // Answers go back in reverse order, so the calls can only settle correctly if they are matched
  // by id and not by arrival.
  for (const { id, turnId, route } of asked.toReversed()) {
    expect(turnId).toBe('talk');
    relay.send(
      route === '/activate'
        ? { kind: 'answer', id: String(id), ok: false, error: 'It is not here either.' }
        : { kind: 'answer', id: String(id), ok: true, value: ['app'] },
    );
  }
  expect(await answers).toEqual([
    { status: 'fulfilled', value: ['app'] },
    { status: 'rejected', reason: new Error('It is not here either.') },
  ]);

  // The expectation is attached before the relay is ended, so the rejection already has a handler
  // when it comes.
  const waiting = expect(call('/process/list', {})).rejects.toThrow('The connection to the app ended');
  // Taking the frame proves that the call is with the app; ending the input earlier would test a
  // call that had not left yet.
  await relay.next();
  relay.child.stdin.end();
  await waiting;
  await once(relay.child, 'exit');
  // The turn goes on there without the app, and so does what it started.
  const echo = { utility_id: 'everything', operation: 'echo', input: { message: 'three' } };
  // The server was activated before the relay ended and still answers without a new activation.
  expect(JSON.stringify(await call('/invoke', echo))).toContain('Echo: three');
  await expect(call('/process/list', {})).rejects.toThrow('needs the app, which is not connected');
  const back = new TestRelay();
  await back.next();
  back.send({ kind: 'start', turn: turnOf('talk') });
  // Unlike the closed input above, an explicit stop retires the turn, so its token is unknown
  // afterwards.
  back.send({ kind: 'stop' });
  await once(back.child, 'exit');
  await expect(call('/search', {})).rejects.toThrow('not registered');
});

test("a server's tool runs only once the app has agreed, where the turn wants that", async () => {
  const relay = new TestRelay();
  await relay.next();
  relay.send({ kind: 'start', turn: turnOf('careful', { reviewsTools: true }) });
  await registered('careful');
  const endpoint = { url: `http://127.0.0.1:${port}`, token: 'token-of-careful' };
  await callGateway(endpoint, '/activate', { utility_id: 'everything' });
  const call = { utility_id: 'everything', operation: 'toggle-simulated-logging', input: {} };
  const reading = { ...call, operation: 'echo', input: { message: 'one' } };
  // Nobody answers a review at this point, so the echo can only succeed if this tool runs without
  // being asked about.
  expect(JSON.stringify(await callGateway(endpoint, '/invoke', reading))).toContain('Echo: one');
  // The call is left pending while the test answers its review; awaiting it first would deadlock.
  // A rejection is turned into text, so refusal and success can be checked the same way.
  const decided = async (answer: { ok: true; value: unknown } | { ok: false; error: string }) => {
    const outcome = callGateway(endpoint, '/invoke', call).catch(String);
    const { id, route, input } = await relay.next();
    expect([route, input]).toMatchObject(['/review', call]);
    relay.send({ kind: 'answer', id: String(id), ...answer });
    return JSON.stringify(await outcome);
  };
  expect(await decided({ ok: false, error: 'The user said no.' })).toContain('The user said no.');
  expect(await decided({ ok: true, value: null })).toContain('Started simulated');
  relay.child.stdin.end();
});

test('a relay carries the calls of its own turn alone', async () => {
  const relay = new TestRelay();
  await relay.next();
  relay.send({ kind: 'start', turn: turnOf('first') });
  await registered('first');
  relay.send({ kind: 'start', turn: turnOf('second') });
  await registered('second');
  // Starting the second turn on the same relay retired the first one.
  expect(await ask('/search', {}, 'token-of-first')).toMatchObject({ status: 401 });
  // The client text is one character over the limit of 200. The refused start ends the relay, and
  // the turn it still carried goes with it.
  relay.send({ kind: 'start', turn: turnOf('third', { client: 'x'.repeat(201) }) });
  expect(await relay.next()).toMatchObject({ kind: 'failed', error: expect.stringContaining('client') });
  await once(relay.child, 'exit');
  expect(await ask('/search', {}, 'token-of-second')).toMatchObject({ status: 401 });
});

test('a relay that ends late leaves the turn to the one that came after it', async () => {
  const [before, after] = [new TestRelay(), new TestRelay()];
  await Promise.all([before.next(), after.next()]);
  before.send({ kind: 'start', turn: turnOf('kept') });
  await registered('kept');
  after.send({ kind: 'start', turn: turnOf('kept') });
  // A fixed pause, because nothing observable marks the takeover: the token already worked, and
  // the relay does not report a registration.
  await new Promise((resolve) => setTimeout(resolve, 500));
  before.send({ kind: 'stop' });
  await once(before.child, 'exit');
  // The turn now belongs to the later relay, so the stop of the earlier one must not retire it.
  expect(await ask('/search', {}, 'token-of-kept')).toMatchObject({ status: 200 });
  after.send({ kind: 'stop' });
  await once(after.child, 'exit');
  expect(await ask('/search', {}, 'token-of-kept')).toMatchObject({ status: 401 });
});

test('a long answer of the app lies whole in the project of this machine', async () => {
  const projectPath = join(service.home, 'roof');
  mkdirSync(projectPath);
  const relay = new TestRelay();
  await relay.next();
  relay.send({ kind: 'start', turn: turnOf('long', { projectPath }) });
  await registered('long');
  const answer = callGateway({ url: `http://127.0.0.1:${port}`, token: 'token-of-long' }, '/process/list', {});
  const { id } = await relay.next();
  // Five characters times 80,000 make 400,000, well above the 20,000 that the answer may have in
  // the check below.
  const text = 'tile\n'.repeat(80_000);
  relay.send({ kind: 'answer', id: String(id), ok: true, value: { content: [{ type: 'text', text }] } });
  const told = JSON.stringify(await answer);
  expect(told.length).toBeLessThan(20_000);
  // The shortened answer names the file relative to the project, and that file must hold the text
  // unchanged.
  const [, path = ''] = /Complete output: ([^ ]+\.txt)/.exec(told) ?? [];
  expect(readFileSync(join(projectPath, path), 'utf8')).toBe(text);
  // Dates the file back to 1970, so it counts as old when the next turn registers with the same
  // project.
  utimesSync(join(projectPath, path), 0, 0);
  relay.send({ kind: 'start', turn: turnOf('next', { projectPath }) });
  // The clearing runs in the background after the registration is answered, hence the polling.
  await expect.poll(() => existsSync(join(projectPath, path))).toBe(false);
  relay.send({ kind: 'stop' });
  await once(relay.child, 'exit');
});

test('the host refuses what it was not asked properly', async () => {
  const turn = turnOf('alone', { threadId: 'thread' });
  // Registers with the host directly and without a relay, which is why /process/list below gets
  // 503.
  const register = (fields: object) => ask('/host/turn', { ...turn, ...fields }, hostToken);
  expect(await register({})).toMatchObject({ status: 200, value: { turnId: 'alone' } });
  // The two unknown paths show the order of the checks: a wrong token gets 401 before the route is
  // looked at, and the right one gets 404.
  const refusals: [Promise<{ status: number }>, number][] = [
    [ask('/host/status', undefined, 'guess', 'GET'), 401],
    [ask('/host/unknown', undefined, 'guess', 'GET'), 401],
    [ask('/host/unknown', undefined, hostToken, 'GET'), 404],
    [ask('/search', undefined, turn.token, 'GET'), 405],
    [ask('/manage', {}, turn.token), 403],
    [ask('/process/list', {}, turn.token), 503],
    [ask('/search', 'x'.repeat(4_194_304), turn.token), 413],
    [register({ relayUrl: 'http://192.0.2.1/x' }), 400],
    [register({ relayUrl: 'https://127.0.0.1/x' }), 400],
    [ask('/host/secrets/enabled', { enabled: 'true' }, hostToken), 400],
  ];
  expect(await Promise.all(refusals.map(async ([answer]) => (await answer).status))).toEqual(
    refusals.map(([, status]) => status),
  );
  // A thread has one turn.
  expect(await register({ turnId: 'next', token: 'other' })).toMatchObject({ status: 200 });
  // The second registration has the same threadId, so it replaced the first turn and its token.
  expect(await ask('/search', {}, turn.token)).toMatchObject({ status: 401 });
  expect(await ask('/host/turn', { turnId: 'next' }, hostToken, 'DELETE')).toMatchObject({ value: { retired: true } });
  // Retiring twice is no error; the second answer just says that nothing was there.
  expect(await ask('/host/turn', { turnId: 'next' }, hostToken, 'DELETE')).toMatchObject({ value: { retired: false } });
  await expect(service.call({ method: 'utility-secrets' })).resolves.toMatchObject({ available: false, stored: [] });
});

test('a host that died is replaced by the next who needs one', async () => {
  const before = await readVantleUtilityHostState(service.home);
  // SIGKILL gives the host no chance to close, so its state file stays behind and names a dead
  // process.
  process.kill(before!.pid, 'SIGKILL');
  while (processExists(before!.pid)) await new Promise((resolve) => setTimeout(resolve, 20));
  await service.call({ method: 'utility-host' });
  const after = await readVantleUtilityHostState(service.home);
  // Each host draws a random token when it is created, so a different one proves that a new
  // process answers. The call after it finds that host and starts no third.
  expect(after?.hostToken).not.toBe(before?.hostToken);
  expect(await service.call({ method: 'utility-host' })).toEqual({ port: after?.port });
});
