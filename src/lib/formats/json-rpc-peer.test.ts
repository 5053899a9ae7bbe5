/*
 * Joins `JsonRpcPeer` objects to each other, to themselves or to an array, so that no real
 * connection is needed. Messages are handed over synchronously while handlers answer through
 * promises, which lets a later request overtake an earlier one.
 */
import { expect, test, vi } from 'vitest';
import { JSON_RPC_METHOD_NOT_FOUND, JsonRpcError, JsonRpcPeer } from './json-rpc-peer.ts';

test('two peers answer each other, whatever the ids and the order', async () => {
  const wire: unknown[] = [];
  const later = Promise.withResolvers<string>();
  const left: JsonRpcPeer = new JsonRpcPeer({
    name: 'Left',
    send: (message) => {
      wire.push(message);
      // `right` is declared further down, which works because nothing is sent before both exist.
      right.receive(message);
    },
    // The right end uses the same ids for its own requests.
    onRequest: (method) => `left ${method}`,
  });
  const noted = vi.fn();
  const right: JsonRpcPeer = new JsonRpcPeer({
    name: 'Right',
    send: (message) => left.receive(message),
    onNotification: noted,
    onRequest: (method) => {
      // Stays open until `later` is resolved, so request 1 is still waiting while 2 and 3 are
      // settled.
      if (method === 'slow') return later.promise;
      // This request has id 1, like the `slow` one that left still waits for. Left takes it for a
      // request because it has a `method`, which an answer lacks.
      if (method === 'quick') return right.request('back');
      throw new JsonRpcError(method, JSON_RPC_METHOD_NOT_FOUND, 'Unknown', { method });
    },
  });
  const slow = left.request('slow', { a: 1 });
  await expect(left.request('quick')).resolves.toBe('left back');
  await expect(left.request('other')).rejects.toMatchObject({
    method: 'other',
    code: -32601,
    message: 'Unknown',
    data: { method: 'other' },
  });
  later.resolve('done');
  await expect(slow).resolves.toBe('done');
  left.notify('note', [1]);
  expect(noted).toHaveBeenCalledWith('note', [1]);
  expect(wire[0]).toEqual({ jsonrpc: '2.0', id: 1, method: 'slow', params: { a: 1 } });
  expect(wire[1]).toEqual({ jsonrpc: '2.0', id: 2, method: 'quick' });
});

test('a request ends with its time limit, or with the connection', async () => {
  const sent: unknown[] = [];
  const peer = new JsonRpcPeer({ name: 'Agent', versioned: false, send: (message) => sent.push(message) });
  await expect(peer.request('late', undefined, 1)).rejects.toThrow('Agent late request timed out');
  // The timeout has removed request 1, so this answer finds nothing waiting and is dropped.
  peer.receive({ id: 1, result: 'too late' });
  peer.receive('no message');
  expect(sent).toEqual([{ id: 1, method: 'late' }]);
  const waiting = peer.request('more');
  expect(peer.pendingCount).toBe(1);
  peer.fail(new Error('gone'));
  await expect(waiting).rejects.toThrow('gone');
  await expect(peer.request('after')).rejects.toThrow('gone');
  // Only `late` and `more` went out; `after` was refused before sending.
  expect(sent).toHaveLength(2);
});

test('an error that is only a text is no success', async () => {
  // The answer arrives while `send` is still running, so the request must be registered as waiting
  // before it is sent.
  const peer: JsonRpcPeer = new JsonRpcPeer({ name: 'Peer', send: ({ id }) => peer.receive({ id, error: 'No room' }) });
  await expect(peer.request('store')).rejects.toThrow('No room');
});
