/*
 * Runs the MCP client pool against a real HTTP server on a loopback port, and checks which
 * addresses are refused before any connection. The server counts initialize requests, so the test
 * can tell a shared connection from a new one. The steps build on each other: two opens at once, a
 * lost connection, then the end of the turn.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import { json } from 'node:stream/consumers';
import { expect, onTestFinished, test } from 'vitest';
import { isRecord, type UnknownRecord } from '../../../../lib/validation.ts';
import type { VantleMcpServer } from '../../../../lib/vantles/utility-turn.ts';
import { LocalMcpClients, openVantleUtilityMcpServer } from './local-mcp-clients.ts';

const serverAt = (url?: string): VantleMcpServer => ({ utilityId: 'tracker', name: 'Tracker', transport: 'sse', url });

test('a server is opened once for all calls of a turn, and anew when its connection is lost', async () => {
  const openings: unknown[] = [];
  const server = createServer((request, response) => {
    void (async () => {
      const { id, method, params } = (await json(request)) as UnknownRecord;
      if (method === 'initialize') openings.push(isRecord(params) && params.clientInfo);
      // A message without an id is a notification and expects no result, so it gets 202 instead of
      // 200.
      response.writeHead(id === undefined ? 202 : 200).end(JSON.stringify({ jsonrpc: '2.0', id, result: {} }));
    })();
  }).listen(0, '127.0.0.1');
  // An open connection would otherwise keep the server from closing.
  onTestFinished(() => server.close().closeAllConnections());
  await once(server, 'listening');
  const address = server.address();
  const tracker = serverAt(`http://127.0.0.1:${typeof address === 'object' ? address?.port : ''}/`);

  const clients = new LocalMcpClients(openVantleUtilityMcpServer);
  // Both calls start before either has connected, so they must share the pending attempt.
  const [one, other] = await Promise.all([clients.open(tracker), clients.open(tracker)]);
  expect(one).toBe(other);
  expect(openings).toEqual([{ name: 'reroruv-vantle-utility-host', version: '1' }]);

  // Closing makes the pooled client unusable, so the next open must initialize a second time.
  await one.close();
  const next = await clients.open(tracker);
  expect([next.usable, openings.length]).toEqual([true, 2]);
  await clients.closeAll();
  expect(next.usable).toBe(false);
  await expect(clients.open(tracker)).rejects.toThrow('This turn is no longer active');
});

// One case for each check, in order: no url, one that does not parse, and one that parses but is
// neither http nor https.
test.each([
  [undefined, 'has no MCP url to reach from this Vantle.'],
  ['tracker', 'has an MCP url this Vantle cannot parse.'],
  ['file:///etc/passwd', 'has an MCP url this Vantle cannot reach (file:).'],
])('the address %s is refused', async (url, reason) => {
  const opened = openVantleUtilityMcpServer(serverAt(url), new AbortController().signal);
  await expect(opened).rejects.toThrow(`Utility \`tracker\` ${reason}`);
});
