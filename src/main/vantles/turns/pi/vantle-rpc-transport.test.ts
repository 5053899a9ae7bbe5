/*
 * Tests the transport against services that fail on demand, as if the Vantle went out of reach and
 * came back. One test closes a run that cannot be reached and waits until it is ended after all.
 * The other puts a PiRpcClient on top and follows output and answers through a gap, until an error
 * says that the run is gone. Real timers run, hence the long limits on some polls.
 */
import { expect, test, vi } from 'vitest';
import type { VantleRun } from '../../../../lib/vantles/service-protocol.ts';
import { PiRpcClient } from '../../../drivers/pi/pi-rpc-client.ts';
import { vantleRpcTransport } from './vantle-rpc-transport.ts';

test('Pi that is stopped while its Vantle is out of reach ends once that is back', async () => {
  let isReached = false;
  let tries = 0;
  const ended: string[] = [];
  // Counts the try before it can fail, so `tries` shows attempts and `ended` successes.
  const end = (what: string) => async () => {
    tries += 1;
    if (!isReached) throw new Error('Connection lost.');
    ended.push(what);
  };
  const service = { events: vi.fn(), write: vi.fn(), disown: vi.fn(), stop: end('stopped'), remove: end('removed') };
  // close() returns although both requests failed; the trying goes on behind it.
  await vantleRpcTransport(service, 'attic', 'run').close();
  // Each may take long, or bring a refused user closer to being locked out.
  expect([tries, ended]).toEqual([2, []]);
  isReached = true;
  await expect.poll(() => ended, { timeout: 10_000 }).toEqual(['stopped', 'removed']);
});

test('Pi goes on through a lost connection, and gets what it was answered meanwhile', async () => {
  const run: VantleRun = { id: 'run', command: 'pi', cwd: '/srv/roof', status: 'running', createdAt: 1 };
  const line = (text: string) => `${JSON.stringify({ type: text })}\n`;
  const journal = [{ sequence: 1, stream: 'stdout' as const, text: line('before') }];
  let isReached = true;
  // An error that the transport takes for an interruption. It is later swapped for one that ends
  // the run.
  let refusal = 'The Vantle channel closed (255).';
  const reach = <T>(answer: T): T => {
    if (!isReached) throw new Error(refusal);
    return answer;
  };
  const service = {
    events: async (_vantle: string, _run: string, after: number) =>
      reach({ run, events: journal.filter(({ sequence }) => sequence > after) }),
    write: vi.fn(async (..._input: unknown[]) => reach(undefined)),
    disown: async () => {},
    stop: async () => reach(undefined),
    remove: async () => reach(undefined),
  };
  const heard: unknown[] = [];
  const ends: string[] = [];
  // The short pollMs holds only while the service answers. After a failure RECONNECT_MS applies,
  // as no reach is given.
  const client = new PiRpcClient(vantleRpcTransport(service, 'attic', 'run', { pollMs: 1 }), {
    onEvent: ({ type }) => heard.push(type),
    onExit: (reason) => ends.push(reason),
  });
  await expect.poll(() => heard).toEqual(['before']);

  isReached = false;
  client.respondToExtensionUiRequest('may-delete', { confirmed: true });
  // The user has stopped the run.
  client.recallAnswers();
  // Given after the recall, so it is not covered by it and has to arrive once the connection is
  // back.
  client.respondToExtensionUiRequest('may-edit', { confirmed: true });
  // A request fails at once, while an answer is tried again.
  await expect(client.send({ type: 'get_state' })).rejects.toThrow(refusal);
  journal.push({ sequence: 2, stream: 'stdout', text: line('after') });
  isReached = true;
  await expect.poll(() => heard, { timeout: 10_000 }).toEqual(['before', 'after']);
  await expect.poll(() => service.write.mock.calls.at(-1)?.[2]).toContain('"id":"may-edit","confirmed":true');
  // One attempt may precede the recall; a second would mean that the recalled answer was still
  // being retried.
  expect(service.write.mock.calls.filter(([, , line]) => String(line).includes('may-delete')).length).toBeLessThan(2);
  expect([client.running, ends]).toEqual([true, []]);

  refusal = 'The remote run does not exist.';
  isReached = false;
  await expect.poll(() => ends).toEqual(['it can no longer be found on its Vantle']);
});
