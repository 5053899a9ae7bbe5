/*
 * Runs the relays against a real child process instead of a remote machine. The mocked duplex
 * starts MACHINE with Node, so frames travel through real pipes, while the gateway and the host
 * start-up are mocks. The turn's project path chooses what the machine does: fail in one of three
 * ways, or get ready and then ask in the name of the turn which that path spells out. A last table
 * feeds malformed frames straight to the parser.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { beforeEach, expect, test, vi } from 'vitest';
import type { VantleUtilityTurn } from '../../../lib/vantles/utility-turn.ts';
import { parseRelayEvent } from './relay-events.ts';
import { VantleUtilityRelays } from './vantle-utility-relays.ts';

/** Is ready at once, asks what the turn's project path says, and repeats each answer as the next call's input. */
const MACHINE = `
  const say = (event) => process.stdout.write(JSON.stringify(event) + '\\r\\n\\n');
  require('node:readline').createInterface({ input: process.stdin }).on('line', (line) => {
    const frame = JSON.parse(line);
    if (frame.kind === 'answer') return say({ kind: 'ask', id: 'echo', turnId: 'talk', route: '/heard', input: frame });
    if (frame.kind === 'stop') process.exit(0);
    const { turnId, projectPath } = frame.turn;
    if (projectPath === 'failed') return say({ kind: 'failed', error: 'No host here.' });
    if (projectPath === 'gone') { console.error('Connection reset'); process.exit(1); }
    if (projectPath === 'words') return process.stdout.write('Welcome!\\n');
    say({ kind: 'ready', port: 4711, hostProtocolVersion: 1 });
    if (projectPath) say({ kind: 'ask', id: 'first', turnId: projectPath, route: '/manage', input: { a: 1 } });
  });`;

/**
 * Without a project path the machine says that it is ready and asks nothing, which suits tests
 * that are only about the connection.
 */
const turnOf = (turnId: string, projectPath?: string): VantleUtilityTurn => ({
  turnId,
  token: 'token',
  grants: [],
  utilities: [],
  client: 'test',
  ...(projectPath !== undefined && { projectPath }),
});

const callRouteForTurn = vi.fn<(turnId: string, route: string, input: unknown) => Promise<unknown>>();
const disposed = vi.fn<(vantleId: string, exitCode: number | null) => void>();
const duplex = vi.fn(async (vantleId: string) => {
  const child = spawn(process.execPath, ['-e', MACHINE]);
  const said: string[] = [];
  child.stdout.on('data', (chunk: Buffer) => said.push(String(chunk)));
  const dispose = async (): Promise<void> => {
    // Read before the kill below: 0 means that the child had already left by itself after a stop,
    // null that it had not exited, or that a signal ended it.
    disposed(vantleId, child.exitCode);
    child.stdin.end();
    child.kill();
  };
  return { child, said, dispose };
});
const ensureHost = vi.fn(async () => undefined);

let relays: VantleUtilityRelays;
beforeEach(() => {
  // Clears the recorded calls and results but keeps implementations, so duplex still starts
  // children in the next test.
  vi.clearAllMocks();
  relays = new VantleUtilityRelays({ ssh: { duplex }, gateway: { callRouteForTurn }, ensureHost });
  // Vitest runs a function returned from beforeEach after the test and awaits it, so no child
  // outlives its test.
  return () => relays.retireAll();
});

test('a turn has one relay, which answers its calls with the gateway', async () => {
  const heard = Promise.withResolvers<unknown>();
  callRouteForTurn.mockImplementation(async (_turnId, route, input) => {
    if (route === '/heard') heard.resolve(input);
    return { tools: 2 };
  });
  const turn = turnOf('talk', 'talk');
  // Both calls are made before the machine can answer. The relay is in the map before the first
  // call waits for its port, so the second finds it there.
  const [endpoint, again] = await Promise.all([relays.endpoint('desk', turn), relays.endpoint('desk', turn)]);
  expect(endpoint).toMatchObject({ port: 4711, url: 'http://127.0.0.1:4711' });
  expect(again.port).toBe(4711);
  expect(duplex).toHaveBeenCalledExactlyOnceWith('desk', ['utility-relay']);
  // The machine sends the answer to its first call back as the input of a second, which lets the
  // test see the frame as the machine got it. That goes on until the relay retires; later calls of
  // resolve change nothing.
  expect(await heard.promise).toEqual({ kind: 'answer', id: 'first', ok: true, value: { tools: 2 } });
  expect(callRouteForTurn).toHaveBeenCalledWith('talk', '/manage', { a: 1 });

  // The same turn id on another machine retires the relay to the desk. The script exits with 0 on
  // a stop frame, and that code is what tells a stop from a kill.
  await relays.endpoint('attic', turnOf('talk'));
  // It was told of the end, and not just cut off.
  await vi.waitFor(() => expect(disposed).toHaveBeenCalledExactlyOnceWith('desk', 0));
  endpoint.close();
  expect(disposed).toHaveBeenCalledOnce();
});

test('a turn has its tools back after a lost connection, until it ends', async () => {
  const endpoint = await relays.endpoint('desk', turnOf('talk'));
  callRouteForTurn.mockResolvedValue({});
  const { child } = await duplex.mock.results[0]!.value;
  // Fails the second opening alone. The first pause is one second and the next two, so the third
  // opening comes about three seconds after the loss, well within the ten allowed.
  duplex.mockImplementationOnce(async () => {
    throw new Error('Still out of reach');
  });
  // Ends the child without a stop frame, so the relay takes it for a lost connection and not for
  // the end of the turn.
  child.kill('SIGKILL');
  await vi.waitFor(() => expect(duplex).toHaveBeenCalledTimes(3), { timeout: 10_000 });
  const { child: next, said } = await duplex.mock.results[2]!.value;
  // The endpoint's port promise was settled by the first connection, so the output of the new
  // child is the place to see that it is ready.
  await vi.waitFor(() => expect(said.join('')).toContain('"ready"'), { timeout: 5_000 });
  endpoint.close();
  await once(next, 'exit');
  expect(await relays.endpoint('desk', turnOf('talk'))).not.toBe(endpoint);
  // Closing took the relay out of the map, so the same turn id opens a fourth channel.
  expect(duplex).toHaveBeenCalledTimes(4);
}, 20_000);

test('a call for another turn never reaches the gateway', async () => {
  const heard = Promise.withResolvers<unknown>();
  callRouteForTurn.mockImplementation(async (_turnId, _route, input) => heard.resolve(input));
  // The path becomes the turn id of the machine's call, which differs from the relay's own. The
  // echo that follows carries the right id and does reach the gateway, hence the check for
  // '/manage' alone.
  await relays.endpoint('desk', turnOf('talk', 'somebody else'));
  expect(await heard.promise).toMatchObject({ id: 'first', ok: false });
  expect(callRouteForTurn).not.toHaveBeenCalledWith(expect.anything(), '/manage', expect.anything());
});

test.each([
  ['failed', 'No host here.'],
  ['gone', 'Connection reset'],
  ['words', 'sent a frame that is not JSON'],
])('a relay that is not ready says why: %s', async (projectPath, reason) => {
  await expect(relays.endpoint('desk', turnOf('talk', projectPath))).rejects.toThrow(reason);
  // Before its first ready a relay is retired on failure and not opened again. The caller hears of
  // it before the child is disposed of, so this has to wait.
  await vi.waitFor(() => expect(disposed).toHaveBeenCalledOnce());
});

test('a machine has eight relays at most, and the oldest makes room', async () => {
  const ids = Array.from({ length: 9 }, (_, index) => `turn-${index}`);
  const endpoints = await Promise.allSettled(ids.map((id) => relays.endpoint('desk', turnOf(id))));
  // The ninth start leaves nine relays in the map, and the one beyond the last eight is turn-0. It
  // is retired before it was ready, so its caller gets a rejection.
  expect(endpoints.map(({ status }) => status)).toEqual(['rejected', ...Array(8).fill('fulfilled')]);
});

test.each([
  '{"kind":"ready","port":80.5,"hostProtocolVersion":1}',
  '{"kind":"ready","port":65536,"hostProtocolVersion":1}',
  '{"kind":"ask","id":"1","turnId":"","route":"/x"}',
  '{"kind":"later"}',
  '[]',
])('%s is refused', (line) => {
  expect(() => parseRelayEvent(line)).toThrow('The Vantle utility relay');
});
