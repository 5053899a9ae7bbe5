/*
 * Checks model discovery and the usage client against real HTTP servers on the loopback address,
 * and their parsers against literal answers. Most network tests start a server with serve, let a
 * client call it, and then compare the result or error text with the requests that the server
 * recorded. The test for Anthropic's headers replaces the global fetch instead, so it needs no
 * server.
 */
import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, onTestFinished, test, vi } from 'vitest';
import { CustomProviderUsageClient } from './custom-provider-usage-client.ts';
import { ModelDiscovery, parseModelsResponse } from './model-discovery.ts';
import { parseProviderUsage } from './provider-usage-formats.ts';

const quiet = { dev() {}, info() {}, error() {} };

/**
 * The request is recorded before `answer` runs, so an answer can look at the one it is serving as
 * the last in `asked`. Port 0 lets the system choose a free port, which keeps servers of the same
 * test apart.
 */
async function serve(
  answer: (response: ServerResponse) => unknown,
): Promise<{ url: string; asked: IncomingMessage[] }> {
  const asked: IncomingMessage[] = [];
  const server = createServer((request, response) => {
    asked.push(request);
    answer(response);
  }).listen(0, '127.0.0.1');
  // The port is known only once the server listens; before that, address() gives null.
  await once(server, 'listening');
  // Some answers leave their response open on purpose. Closing the server alone would wait for
  // those connections, so they are cut as well.
  onTestFinished(() => server.close().closeAllConnections());
  return { url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`, asked };
}

/**
 * The base URL ends in /v1, yet the usage path starts at the root: the tests below expect a
 * request for /status, not /v1/status.
 */
const routeAt = (url: string) => ({ providerId: 'p', harnessId: 'codex', baseURL: `${url}/v1`, usagePath: '/status' });

test('a list of models keeps the first of each id, and only a context that is one', () => {
  // The first entry ends without a contextWindow: the 0 is no context, and the 9 beside it is not
  // taken either. The repeated id and the entry without one vanish. From an id that is a path only
  // the last part stays, with its space turned into a hyphen.
  const data = [
    { id: 'a', name: 'A', context_length: 0, context_window: 9 },
    { id: 'a', name: 'Again' },
    { name: 'No id' },
    { id: '/home/maria/models/Qwen 3.gguf', meta: { n_ctx_train: 4_096 } },
  ];
  expect(parseModelsResponse({ data })).toEqual([
    { id: 'a', name: 'A' },
    { id: 'Qwen-3.gguf', name: 'Qwen-3.gguf', contextWindow: 4_096 },
  ]);
});

test('a list that an endpoint tells page by page is read to its end', async () => {
  const { url, asked } = await serve((response) => {
    // A request carries only a path, so the URL needs some base to parse. No after_id gives page
    // a, after_id=a gives b, and after_id=b gives c, which ends the list with has_more false.
    const after = new URL(asked.at(-1)?.url ?? '', 'http://a').searchParams.get('after_id');
    const [id, has_more] = after === null ? ['a', true] : after === 'a' ? ['b', true] : ['c', false];
    response.end(JSON.stringify({ data: [{ id }], has_more, last_id: id }));
  });
  const models = await new ModelDiscovery().discoverBaseUrlModels(url);
  expect(models.map(({ id }) => id)).toEqual(['a', 'b', 'c']);
});

// The first row has 30 of 120 left, so 90 / 120 is 75 percent, and 18,000 seconds are 300 minutes;
// the outer balance of 5 beats the nested 10. In the second row a bare `used` gives no window, and
// 150 of 100 is cut to 100. The command-code credits add up to 2 + 1 = 3. The zai answer with
// success false is refused by its own parser and read by the general search, which takes `left` as
// the remaining amount.
test.each<[string, unknown, unknown]>([
  [
    'auto',
    { balance: 5, credits: { balance: 10 }, fiveHour: { remaining: 30, limit: 120, window_seconds: 18_000 } },
    { rateLimits: [{ label: 'Five hour', usedPercent: 75, windowMinutes: 300 }], credits: { balance: 5 } },
  ],
  [
    'auto',
    { data: [{ used: 3 }, { used: 150, limit: 100, reset_at: 1_800_000_000 }, { remaining: 4 }] },
    { rateLimits: [{ id: 'custom:0', usedPercent: 100, resetsAt: 1_800_000_000_000 }, { remaining: 4 }] },
  ],
  [
    'command-code',
    {
      a: { window_limits: { '5h': { used: 1, cap: 4 }, week: { used: 1, cap: 10 } } },
      credits: { monthlyCredits: 2, free_credits: 1 },
    },
    {
      rateLimits: [
        { label: '5-hour session', usedPercent: 25, windowMinutes: 300 },
        { label: 'Weekly', usedPercent: 10, windowMinutes: 10_080 },
      ],
      credits: { balance: 3 },
    },
  ],
  ['new-api', { data: { used_quota: 30, quota: 120 } }, { rateLimits: [{ label: 'Quota', usedPercent: 25 }] }],
  [
    'zai',
    {
      data: {
        level: 'pro',
        limits: [
          { type: 'time_limit', percentage: 1 },
          { unit: 3, number: 5, percentage: 40 },
        ],
      },
    },
    { rateLimits: [{ label: '5-hour quota', usedPercent: 40, windowMinutes: 300 }], credits: { planType: 'Pro' } },
  ],
  ['zai', { success: false, left: 2 }, { rateLimits: [{ remaining: 2 }] }],
  [
    'kimi',
    {
      usage: { limit: '100', used: '9' },
      limits: [{ window: { duration: 300, timeUnit: 'TIME_UNIT_MINUTE' }, detail: { limit: '10', remaining: '5' } }],
      user: { membership: { level: 'LEVEL_BASIC' } },
    },
    {
      rateLimits: [
        { label: 'Session', usedPercent: 50, windowMinutes: 300 },
        { label: 'Weekly', usedPercent: 9, windowMinutes: 10_080 },
      ],
      credits: { planType: 'Basic' },
    },
  ],
])('an answer in the format %s is read', (format, answer, usage) => {
  // Keys that a row does not list may be there too, such as the id of a window, but the number of
  // windows has to agree.
  expect(parseProviderUsage(format, answer)).toMatchObject(usage as object);
});

// Each row holds the server's behaviour, a part of the error from discovery, and the whole message
// from the usage client. The 400 row shows that a complaint about a key in the body counts like a
// refusal, and that a key quoted there is blanked out.
test.each<[(response: ServerResponse) => unknown, string, string]>([
  [
    (response) => response.writeHead(401).end(),
    'Model discovery failed: 401 Unauthorized. The provider wants a key.',
    'The endpoint answered 401 Unauthorized.',
  ],
  [
    (response) => response.writeHead(400).end('{"error":{"message":"Expired key sk-corp-4711471147114711"}}'),
    'Model discovery failed: 400 Bad Request. The provider wants a key. It says: Expired key [REDACTED]',
    'The endpoint answered 400 Bad Request.',
  ],
  [
    (response) => response.writeHead(404).end('{"detail":"Not Found"}'),
    'Model discovery failed: 404 Not Found. Check the address; many end in /v1.',
    'The endpoint answered 404 Not Found.',
  ],
  [
    (response) => response.end('<html>'),
    "did not answer with a list of models. What came back is no model's answer. The network may want you to sign in",
    'The endpoint did not return JSON.',
  ],
  [(response) => response.write('{'), 'Timed out contacting http://', 'Timed out contacting the endpoint.'],
  [(response) => response.destroy(), 'could not be reached', 'The endpoint could not be reached.'],
  [
    (response) => response.end('x'.repeat(2_000_000)),
    'a list of models.',
    'The endpoint returned an oversized response.',
  ],
])('a provider that misbehaves gets a sentence: %#', async (answer, ofModels, ofUsage) => {
  const { url } = await serve(answer);
  // Only who never ends is given up soon: the others may be slow.
  const timeoutMs = ofModels.startsWith('Timed out') ? 1_000 : 30_000;
  // The same failure surfaces in two ways: discovery rejects, while the usage client's preview
  // resolves with null usage and a message.
  await expect(new ModelDiscovery(timeoutMs).discoverBaseUrlModels(url)).rejects.toThrow(ofModels);
  const client = new CustomProviderUsageClient({ timeoutMs, log: quiet });
  expect(await client.preview(routeAt(url))).toEqual({ usage: null, message: ofUsage });
});

test('answers are remembered and shared, failures are not', async () => {
  // The server reads `body` at each request, so changing it later changes the next answer.
  let body = '{}';
  const { url, asked } = await serve((response) => response.end(body));
  const client = new CustomProviderUsageClient({ log: quiet });
  expect(await client.preview(routeAt(url))).toMatchObject({ message: 'No recognizable quota in the response.' });
  body = '{"balance":1}';
  // The empty answer before was not kept, so this asks again. Both calls run at once and share one
  // request, and the read after them is served from memory: two requests for /status in all.
  await Promise.all([client.read(routeAt(url)), client.preview(routeAt(url))]);
  expect(await client.read(routeAt(url))).toMatchObject({ credits: { balance: 1 }, source: `${url}/status` });
  const discovery = new ModelDiscovery();
  // The first call asks, the second is answered from memory, and the forced third asks again,
  // which makes two requests. The slash at the end of the address is not doubled in the path.
  for (const force of [false, false, true]) await discovery.discoverBaseUrlModels(`${url}/v1/`, { force });
  expect(asked.map((request) => request.url)).toEqual(['/status', '/status', '/v1/models', '/v1/models']);
});

test('a key follows no redirect to another host, and stands in no error', async () => {
  const other = await serve((response) => response.end('[]'));
  const { url, asked } = await serve((response) => response.writeHead(302, { location: other.url }).end());
  const discovery = new ModelDiscovery();
  // Without its scheme the other address starts with two slashes, which URL resolution would take
  // for a host. The request still goes to the first server with the key, and the other is reached
  // only by the redirect, without it. The two servers differ only in their port, so that is enough
  // to withhold the key.
  await discovery.discoverBaseUrlModels(url, { apiKey: 'secret', modelsPath: other.url.replace('http:', '') });
  expect(asked[0]?.headers.authorization).toBe('Bearer secret');
  expect(other.asked.map(({ headers }) => headers.authorization)).toEqual([undefined]);
  // A header value cannot hold a line break, so the request fails before it is sent. The pattern
  // is anchored at its end, so nothing may follow the explanation.
  await expect(discovery.discoverBaseUrlModels(url, { apiKey: 'sec\nret' })).rejects.toThrow(
    /could not be reached: The key or a header holds characters that a request cannot carry\.$/,
  );
  // This server repeats the key in its own message, so the key has to be cut out of quoted text
  // too, even in a form like corp.4711.
  const strict = await serve((response) => response.writeHead(401).end('{"message":"Nobody knows corp.4711."}'));
  await expect(discovery.discoverBaseUrlModels(strict.url, { apiKey: 'corp.4711' })).rejects.toThrow(
    'The provider refused the key. It says: Nobody knows ….',
  );
});

test('Anthropic gets a key as it takes one', async () => {
  const fetch = vi.spyOn(globalThis, 'fetch').mockResolvedValue(new Response('[]'));
  // The spy sits on a global and would otherwise stay for later tests.
  onTestFinished(() => fetch.mockRestore());
  await new ModelDiscovery().discoverBaseUrlModels('https://api.anthropic.com/v1', { apiKey: 'secret' });
  const headers = Object.fromEntries(new Headers(fetch.mock.calls[0]?.[1]?.headers));
  // The comparison is exact: an authorization header beside x-api-key would fail it.
  expect(headers).toEqual({ 'x-api-key': 'secret', 'anthropic-version': '2023-06-01' });
});

test('who is led on to another address without the key hears of it', async () => {
  const other = await serve((response) => response.writeHead(401).end());
  const { url } = await serve((response) => response.writeHead(301, { location: `${other.url}/v1/models` }).end());
  // The 401 comes from the second server, which never saw the key. The message therefore names
  // that address instead of blaming the key.
  await expect(new ModelDiscovery().discoverBaseUrlModels(url, { apiKey: 'secret' })).rejects.toThrow(
    `401 Unauthorized. The address leads on to ${other.url}, which gets no key. Enter that one.`,
  );
});

test('an address that speaks no https says so', async () => {
  // The server speaks plain HTTP, and the client then starts a TLS handshake on the same port.
  const { url } = await serve((response) => response.end());
  await expect(new ModelDiscovery().discoverBaseUrlModels(url.replace('http:', 'https:'))).rejects.toThrow(
    /\/models could not be reached: What answers there speaks no https/,
  );
});
