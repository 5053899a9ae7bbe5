/*
 * Runs MCP connections end to end: stdio servers as real child processes, remote ones as HTTP
 * servers on the loopback address. `connect` goes through `connectMcpServer` and has the client
 * closed when its test finishes. `script` and `answering` turn source text into small Node
 * servers, `listen` builds HTTP ones, and the reference server is used over both transports. The
 * tests share the app service registry and several read its first row, so a connection left open
 * by one would mislead the next. The tests of startup budgets and headers call plain functions and
 * start nothing.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { createServer, type IncomingHttpHeaders, type IncomingMessage, type ServerResponse } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { json } from 'node:stream/consumers';
import { afterAll, expect, onTestFinished, test, vi } from 'vitest';
import type { McpUtilityConfig, UtilityCredential } from '../../../lib/types/utility.ts';
import { isRecord } from '../../../lib/validation.ts';
import { processExists } from '../../base/process-exists.ts';
import { appServiceRegistry } from '../../system/app-service-registry.ts';
import { MCP_TIMEOUT_MS } from './mcp-client.ts';
import { connectMcpServer, type McpConnectionRequest, resolveMcpHeaders } from './mcp-connection.ts';
import { explainRemoteFailure, mcpOAuthChallengeHeader } from './mcp-failures.ts';
import { mcpServersGone, startupBudgetFor } from './stdio-mcp-client.ts';

const EVERYTHING = join(import.meta.dirname, '../../../../node_modules/.bin/mcp-server-everything');
/**
 * It has to lie in the system's temporary folder: the broken installs below are made in it, and
 * the repair considers nothing outside that folder.
 */
const scratch = mkdtempSync(join(tmpdir(), 'mcp-'));
vi.stubEnv('XDG_CONFIG_HOME', scratch).stubEnv('HOME', scratch);
afterAll(() => rmSync(scratch, { recursive: true, force: true }));

const credential = (environmentVariable: string): UtilityCredential => ({
  id: environmentVariable,
  label: '',
  secretRef: '',
  required: false,
  environmentVariable,
});

/**
 * `more` is spread last and so overrides the defaults. The owner gets the same credentials as the
 * request, because the startup advice is worked out from the owner's list.
 */
async function connect(config: McpUtilityConfig, more: Partial<McpConnectionRequest> = {}) {
  const owner = { name: 'Tracker', credentials: more.credentials ?? [] };
  const client = await connectMcpServer({
    config,
    environment: {},
    credentials: [],
    authorization: null,
    owner,
    ...more,
  });
  // A connection that fails has already rejected above, so this is registered for established
  // clients only.
  onTestFinished(() => client.close());
  return client;
}

const script = (code: string): McpUtilityConfig => ({
  transport: 'stdio',
  command: process.execPath,
  args: ['-e', code],
});

/** A server that completes the handshake and then runs `onCall` with the `id` of each request. */
const answering = (onCall: string, before = '') =>
  script(`${before};
    const line = (message) => JSON.stringify({ jsonrpc: '2.0', ...message }) + '\\n';
    require('readline').createInterface({ input: process.stdin }).on('line', (text) => {
      const { id, method } = JSON.parse(text);
      if (method === 'initialize') process.stdout.write('starting…\\n' + line({ id, result: {} }));
      else if (method && id) { ${onCall} }
    });`);

async function listen(handler: (request: IncomingMessage, response: ServerResponse) => unknown): Promise<string> {
  // Port 0 lets the system pick a free port, which is known only once the server listens; hence
  // the wait before `address()` is read.
  const server = createServer((request, response) => void handler(request, response)).listen(0, '127.0.0.1');
  // `close` by itself stops new connections but leaves active ones open, such as a response still
  // being streamed.
  onTestFinished(() => server.close().closeAllConnections());
  await once(server, 'listening');
  const address = server.address();
  return `http://127.0.0.1:${typeof address === 'object' ? address?.port : ''}/mcp`;
}

test('the reference server gets its credentials, stands among the services, and ends when it is stopped there', async () => {
  // `UNFILLED` refers to a variable without a value and must be left out altogether. `KEY` is set
  // here and among the credentials below, where the credential has to win.
  const environment = { PLAIN: 'a', FILLED: 'key {env:KEY}', UNFILLED: '{env:ABSENT}', KEY: 'overruled' };
  const client = await connect(
    { transport: 'stdio', command: EVERYTHING, environment },
    { environment: { KEY: 's3cret' }, context: { projectId: 'p', threadId: 't' } },
  );
  expect(await client.listTools()).toContainEqual(expect.objectContaining({ name: 'get-env' }));
  // The tool's text is itself JSON, so its quotes arrive escaped. With them removed, `\"FILLED\":
  // \"key s3cret\"` reads `FILLED: key s3cret`.
  const seen = JSON.stringify(await client.callTool('get-env', {})).replaceAll('\\"', '');
  expect(seen).toMatch(/FILLED: key s3cret/);
  expect(seen).not.toMatch(/UNFILLED|overruled/);

  const [row] = appServiceRegistry.list();
  expect(row).toMatchObject({ name: 'MCP server: Tracker', scope: 'thread', threadId: 't' });
  // The registry's stop calls the client's own `close`, which retires the connection and takes the
  // row away; the process may take a little longer to end, so that is polled.
  await appServiceRegistry.stop(row?.id ?? '');
  expect([client.usable, appServiceRegistry.list()]).toEqual([false, []]);
  await expect.poll(() => processExists(row?.pid ?? 0), { timeout: 10_000 }).toBe(false);
});

// Before the answer come a line that is no object, a message with the right id but no result, a
// ping that reuses the id of our call, and an answer to a request nobody made. The answer ends in
// the two bytes of `é` and then `"}` and a newline, so holding back four bytes cuts the character
// in half. The delay makes the halves likely to arrive as separate chunks.
test("stray lines, the server's own requests and a character cut in two disturb no call", async () => {
  const client = await connect(
    answering(`
      const answer = Buffer.from(line({ id, result: 'é' }));
      process.stdout.write('null\\n{"id":' + id + '}\\n' + line({ id, method: 'ping' }) + line({ id: 99, result: 0 }));
      process.stdout.write(answer.subarray(0, -4));
      setTimeout(() => process.stdout.write(answer.subarray(-4)), 30);`),
  );
  expect(await client.callTool('x', {})).toBe('é');
});

// The server names `first` as the next cursor on both pages. The first request has no cursor, the
// second sends `first`, and when `first` comes back again `listTools` has seen it and stops.
// Without that check it would ask on up to its page limit.
test('every page of the tools is read, once', async () => {
  const client = await connect(
    answering(`
      const { cursor } = JSON.parse(text).params;
      process.stdout.write(line({ id, result: { tools: [{ name: 'after ' + cursor }], nextCursor: 'first' } }));`),
  );
  expect(await client.listTools()).toEqual([{ name: 'after undefined' }, { name: 'after first' }]);
});

test('a call past its budget retires the connection and ends a server that ignores every request to go', async () => {
  // Calls get no answer, SIGTERM is ignored, and the interval keeps the process alive after its
  // input closes, so a polite ending cannot succeed.
  const client = await connect(answering('', "process.on('SIGTERM', () => {}); setInterval(() => {}, 1000)"));
  // Read while connected, because closing takes the row out of the registry.
  const pid = appServiceRegistry.list()[0]?.pid ?? 0;
  // Only the second request has a short budget. Its timeout retires the whole connection, so the
  // waiting `tools/list` fails with it, and with the same message naming `tools/call`.
  const outcomes = await Promise.allSettled([client.listTools(), client.request('tools/call', {}, 50)]);
  expect(outcomes.map((outcome) => outcome.status === 'rejected' && String(outcome.reason))).toEqual(
    Array(2).fill('Error: MCP request timed out: tools/call'),
  );
  await expect(client.listTools()).rejects.toThrow('MCP request refused on a retired connection: tools/list');
  await expect.poll(() => processExists(pid), { timeout: 10_000 }).toBe(false);
});

test('no server outlives the app, whatever it ignores', async () => {
  const client = await connect(answering('', "process.on('SIGTERM', () => {}); setInterval(() => {}, 1000)"));
  const pid = appServiceRegistry.list()[0]?.pid ?? 0;
  await client.close();
  // There is no polling afterwards: once this resolves, the process must already be gone.
  await mcpServersGone();
  expect(processExists(pid)).toBe(false);
});

test('a server that dies says why, and which credentials it lacked', async () => {
  // The error output is 3,006 characters long. The first 800 and the last 800 are kept, the latter
  // being 794 times `a` and the six of `no key`.
  const dying = script("console.error('a'.repeat(3000) + 'no key'); process.exit(3)");
  await expect(connect(dying, { credentials: [credential('A'), credential('B')] })).rejects.toThrow(
    /^Utility `Tracker` could not start: MCP server `.*` exited with exit code 3: a{800}\n…\na{794}no key\. Set its credential variables `A`, `B` in Utilities$/,
  );
  // The server prints a value from its configured environment, which must not reach the error
  // message.
  const telling = script("console.error('bad key ' + process.env.API_KEY); process.exit(3)");
  await expect(connect({ ...telling, environment: { API_KEY: 'sesame-4711' } })).rejects.toThrow(
    /: bad key \[REDACTED\]$/,
  );
  await expect(connect({ transport: 'stdio', command: 'no-such-server' })).rejects.toThrow(
    'could not start: The program `no-such-server` was not found',
  );
  // This server dies at its first call, after the handshake, so the failure comes from the request
  // and carries no startup advice.
  const killed = await connect(answering("process.kill(process.pid, 'SIGKILL')"));
  await expect(killed.listTools()).rejects.toThrow(/exited with signal SIGKILL$/);
});

// Both folders lie in the temporary folder and draw the same complaint; only the name `bunx-501-`
// marks one as a package runner's own scratch install. That one is deleted, so the second start no
// longer throws. `project` must survive, and its first error is passed on.
test.for([
  ['bunx-501-some-server', true],
  ['project', false],
] as const)('a broken install in %s is cleared and the start tried again: %s', async ([folder, repaired]) => {
  const install = join(scratch, folder);
  mkdirSync(join(install, 'node_modules'), { recursive: true });
  const complain = `if (fs.existsSync('${install}')) throw "Cannot find module 'zod' from '${install}/node_modules/s/i.js'"`;
  const [outcome] = await Promise.allSettled([connect(answering('', complain))]);
  expect([outcome.status === 'fulfilled', !existsSync(install)]).toEqual([repaired, repaired]);
});

test('only a package runner gets the time to download its server', () => {
  // The first word is the program and the rest its arguments, so `npm exec` can be told from `npm
  // run`.
  const isLong = (line: string) =>
    startupBudgetFor(line.split(' ')[0] ?? '', line.split(' ').slice(1)) > MCP_TIMEOUT_MS;
  const runners = ['C:\\node\\NPX.cmd s', '/bin/bunx', 'bun X s', 'pnpm dlx s', 'npm exec s', 'uvx s', 'docker run s'];
  expect([...runners, 'uvicorn s', 'npm run s', 'bunx.exe s', 'serve x'].filter(isLong)).toEqual(runners);
});

test('over HTTP, the answer of the reference server is found behind its progress', async () => {
  // Derived from the process id so that test processes running side by side seldom meet: id 12345
  // gives 20,000 + 4,345 = 24345.
  const port = String(20_000 + (process.pid % 8_000));
  // It would listen on every interface.
  const onLoopback = `data:text/javascript,import net from 'node:net'; const { listen } = net.Server.prototype;
    net.Server.prototype.listen = function (port, done) { return listen.call(this, port, '127.0.0.1', done) }`;
  const server = spawn(process.execPath, ['--import', onLoopback, EVERYTHING, 'streamableHttp'], {
    env: { PORT: port },
  });
  onTestFinished(() => void server.kill());
  // The first output on stderr is taken as the sign that the server is up.
  await once(server.stderr, 'data');
  const client = await connect({ transport: 'http', url: `http://127.0.0.1:${port}/mcp` });
  // The progress token asks for progress notifications, which precede the answer in the event
  // stream and must be passed over.
  const call = { name: 'trigger-long-running-operation', _meta: { progressToken: 1 } };
  expect(await client.request('tools/call', { ...call, arguments: { duration: 0.1, steps: 2 } })).toMatchObject({
    content: [{ text: expect.stringContaining('completed') }],
  });
  // The operation takes five seconds against a budget of 50 ms, so the timeout strikes while the
  // server is still at work.
  await expect(client.request('tools/call', { ...call, arguments: { duration: 5 } }, 50)).rejects.toThrow('timed out');
  expect(client.usable).toBe(false);
  await expect(client.listTools()).rejects.toThrow('MCP request refused on a retired connection: tools/list');
});

test('the first session id goes with every message and is given back at the end', async () => {
  const seen: [string | undefined, IncomingHttpHeaders[string]][] = [];
  const url = await listen(async (request, response) => {
    seen.push([request.method, request.headers['mcp-session-id']]);
    // The closing DELETE has no body, so parsing it fails and the message stays undefined.
    const message = await json(request).catch(() => undefined);
    // Each response offers a new session id, `s1`, `s2` and so on, yet the client has to keep the
    // first. The event below also lacks its closing empty line, which the client supplies at the
    // end of the stream.
    response.writeHead(200, { 'mcp-session-id': `s${seen.length}`, 'content-type': 'text/event-stream' });
    response.end(
      `data: ${JSON.stringify({ id: isRecord(message) && message.id, result: { tools: [{}, { name: 'a' }] } })}`,
    );
  });
  const client = await connect({ transport: 'sse', url });
  expect(await client.listTools()).toEqual([{ name: 'a' }]);
  await client.close();
  // In order: `initialize`, before any session exists, the `initialized` notification,
  // `tools/list`, and the goodbye from `close`.
  expect(seen).toEqual([
    ['POST', undefined],
    ['POST', 's1'],
    ['POST', 's1'],
    ['DELETE', 's1'],
  ]);
});

test('a server that was started again, and so knows the session no more, is connected anew', async () => {
  let status = 200;
  const url = await listen(async (request, response) => {
    const message = await json(request).catch(() => undefined);
    response.writeHead(status, { 'mcp-session-id': 's' });
    response.end(JSON.stringify({ id: isRecord(message) && message.id, result: {} }));
  });
  const client = await connect({ transport: 'http', url });
  // A 500 says nothing about the session, so the client stays usable. A 404 to a request that
  // carried a session id retires it, and the holder has to connect anew.
  status = 500;
  await expect(client.callTool('x', {})).rejects.toThrow('(500)');
  expect(client.usable).toBe(true);
  status = 404;
  await expect(client.callTool('x', {})).rejects.toThrow('(404)');
  expect(client.usable).toBe(false);
});

// Only a challenge with `resource_metadata` brings the OAuth advice; the plain one leaves the
// message ending at the status.
test.for([
  ['Bearer resource_metadata="https://a.test/m"', /\(401\)\. This server requires OAuth authorization; turn/, true],
  ['Bearer realm="api"', /could not be reached: Remote MCP request failed \(401\)$/, false],
] as const)('the refusal %s is explained', async ([challenge, sentence, isOAuth]) => {
  const url = await listen((_, response) => response.writeHead(401, { 'www-authenticate': challenge }).end());
  const config = { transport: 'http', url } as const;
  const refusal = await connect(config).catch((error: unknown) => error);
  expect(String(refusal)).toMatch(sentence);
  expect(mcpOAuthChallengeHeader(refusal)).toBe(isOAuth ? challenge : null);
  expect(explainRemoteFailure(refusal, config, [credential('KEY')], { KEY: 'k' })).toContain('`KEY` was sent');
});

// `EMPTY` has no value and is passed over, so `A` becomes the bearer token. Once a header refers
// to `A`, the turn falls to `B`. A configured authorization in any letter case keeps the
// credentials out, and a grant replaces it.
test.for([
  [{}, null, { Authorization: 'Bearer a' }],
  [{ 'X-Key': '{env:A}' }, null, { 'X-Key': 'a', Authorization: 'Bearer b' }],
  [{ authorization: 'Key {env:B}' }, null, { authorization: 'Key b' }],
  [{ authorization: 'Key {env:B}' }, 'grant', { Authorization: 'Bearer grant' }],
] as const)('with the headers %j and the grant %s, one authorization is sent', ([headers, grant, sent]) => {
  const credentials = ['EMPTY', 'A', 'B'].map(credential);
  expect(resolveMcpHeaders({ transport: 'http', headers }, { A: 'a', B: 'b' }, credentials, grant)).toEqual(sent);
});
