/*
 * Runs several buses in one process, each with an invented process id, over real sockets in a
 * temporary folder. `live` stands for the membership that all of them read, and a test changes it
 * and then calls the collected `memberships` listeners to announce it. Buses must stop before
 * their folder goes, as stopping takes their socket files away. The last two tests check the frame
 * parser and the endpoint without a bus.
 */
import { lstat, mkdtemp, rm } from 'node:fs/promises';
import { connect } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { EngineEvent } from '../../lib/types/agent-event.ts';
import { instanceBusEndpoint } from './instance-bus-endpoint.ts';
import { parseFrame } from './instance-bus-frame.ts';
import type { RemoteAgentEvent, ThreadChangeBatch } from './instance-bus-frame.ts';
import { InstanceEventBus } from './instance-event-bus.ts';

const log = { dev: () => {}, info: () => {}, error: () => {} };
const idle = { type: 'session.idle', sessionId: 's' } as EngineEvent;

let directory: string;
let live: number[];
let buses: InstanceEventBus[];
const memberships = new Set<() => void>();

beforeEach(async () => {
  directory = await mkdtemp(join(tmpdir(), 'bus-'));
  live = [];
  buses = [];
});
afterEach(async () => {
  await Promise.all(buses.map((bus) => bus.stop()));
  await rm(directory, { recursive: true });
});

/** An instance with a process id of its own, and what it heard. */
async function launch(pid: number, liveInstancePids = vi.fn(() => live)) {
  const bus = new InstanceEventBus({
    directory,
    log,
    pid,
    liveInstancePids,
    redial: { baseDelayMs: 5, maxDelayMs: 20 },
    // Keeps the listener, so that a test decides when the membership changes. Stopping the bus
    // takes it out again.
    subscribeToMembership: (listener) => {
      memberships.add(listener);
      return () => memberships.delete(listener);
    },
    onLinkLost: () => undefined,
  });
  buses.push(bus);
  const events: RemoteAgentEvent[] = [];
  const batches: ThreadChangeBatch[] = [];
  bus.onRemoteEvent((event) => events.push(event));
  bus.onRemoteThreadChange((batch) => batches.push(batch));
  await bus.start();
  return { bus, events, batches, liveInstancePids };
}

test('two instances share one link, found again and again until the other listens', async () => {
  live = [100, 200];
  const first = await launch(100);
  // Time for several failed dials: 100 is the lower id and dials 200, which doesn't listen yet,
  // with waits of 5, 10 and then 20 ms.
  await new Promise((resolve) => setTimeout(resolve, 30));
  const second = await launch(200);
  second.bus.resolveSessionOwner = () => ({ projectId: 'p', threadId: 't' });
  // Publishes on each try, because an event published before the link exists is dropped and not
  // queued.
  await vi.waitFor(() => {
    second.bus.publishAgentEvent(idle);
    expect(first.events.at(-1)).toMatchObject({ projectId: 'p', threadId: 't', event: idle, from: 200 });
  });
  const batch = {
    id: '100:1:1',
    emittedAt: 1,
    rows: [{ projectId: 'p', threadId: 'ü' }],
    drafts: [],
    messages: [],
    deleted: [],
  };
  // Neither this empty batch nor the permission event may cross. The link keeps its order, so once
  // the real batch has arrived, an empty `second.events` proves that nothing went ahead of it.
  first.bus.publishThreadChange({ ...batch, rows: [] });
  first.bus.publishAgentEvent({ type: 'permission.asked' } as EngineEvent);
  first.bus.publishThreadChange(batch);
  await vi.waitFor(() => expect(second.batches).toEqual([batch]));
  expect(second.events).toEqual([]);
  expect((await lstat(instanceBusEndpoint(directory, 200))).mode & 0o777).toBe(0o600);

  // Now 100 finds no peer in the list, closes its links and removes its socket file.
  live = [100];
  for (const changed of memberships) changed();
  await vi.waitFor(() => expect(lstat(instanceBusEndpoint(directory, 100))).rejects.toThrow());
});

test('an instance that is alone opens nothing and rarely asks', async () => {
  live = [100];
  const { bus, liveInstancePids } = await launch(100);
  for (let count = 0; count < 50; count += 1) bus.publishAgentEvent(idle);
  // One call comes from `start` and one from the first publish; the other 49 fall within the two
  // seconds in which no new probe is made.
  expect(liveInstancePids).toHaveBeenCalledTimes(2);
  await expect(lstat(instanceBusEndpoint(directory, 100))).rejects.toThrow();
});

test('a link delivers split characters, drops what is old and survives nonsense', async () => {
  // 50 is the lower id, so the bus waits to be dialled and the test can play the peer with a plain
  // socket.
  live = [100, 50];
  const { events } = await launch(100);
  const socket = connect(instanceBusEndpoint(directory, 100));
  const frame = (seq: number, fields: object = {}) =>
    `${JSON.stringify({ v: 1, from: 50, seq, event: { ...idle, note: 'é' }, ...fields })}\n`;
  const bytes = Buffer.from(frame(7));
  // `é` takes two bytes in UTF-8, and the cut falls between them.
  const cut = bytes.indexOf('é') + 1;
  socket.write(bytes.subarray(0, cut));
  await new Promise((resolve) => setTimeout(resolve, 10));
  socket.write(bytes.subarray(cut));
  // Only 9 gets through: the first line is no JSON, 5 is below the 7 already delivered, and 8
  // carries another version.
  socket.write(`nonsense\n${frame(5)}${frame(8, { v: 2 })}${frame(9)}`);
  await vi.waitFor(() => expect(events.map(({ seq }) => seq)).toEqual([7, 9]));
  expect(events[0]?.event).toHaveProperty('note', 'é');
  socket.destroy();
});

test('frames of this process, of unknown kinds and with incomplete batches are dropped', () => {
  // The local process id is 1, so `from: 1` below is a frame of its own.
  const parse = (fields: object) => parseFrame(JSON.stringify({ v: 1, from: 2, ...fields }), 1);
  expect(parse({ event: idle })).toMatchObject({ kind: 'agent', remote: { seq: 0, projectId: '' } });
  expect(parse({ from: 1, event: idle })).toBeUndefined();
  expect(parse({ kind: 'other', event: idle })).toBeUndefined();
  expect(parse({ event: { type: 'question.asked' } })).toBeUndefined();
  const batch = { id: 'b', emittedAt: 1, rows: [], messages: [], deleted: [] };
  expect(parse({ kind: 'threads', batch })).toMatchObject({ batch: { drafts: [] } });
  // `JSON.stringify` leaves out an undefined field, so this batch arrives without `messages`. Only
  // `drafts` may be missing.
  expect(parse({ kind: 'threads', batch: { ...batch, messages: undefined } })).toBeUndefined();
});

test('an endpoint fits a socket address, in a folder of the user alone', () => {
  expect(instanceBusEndpoint('/root/instances/bus', 7)).toBe('/root/instances/bus/7.sock');
  // This path would take 157 bytes, over the limit of 100, so the endpoint moves to the temporary
  // folder under a digest.
  const long = instanceBusEndpoint(`/${'long/'.repeat(30)}`, 7);
  expect(Buffer.byteLength(long)).toBeLessThan(100);
  expect(long).toContain(`reroruv-bus-${process.getuid?.()}/`);
  expect(instanceBusEndpoint('C:\\bus', 7, 'win32')).toMatch(/^\\\\\.\\pipe\\/);
});
