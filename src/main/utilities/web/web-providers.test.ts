/*
 * Tests the web tools against a local HTTP server, so that both the requests sent and the text
 * returned can be checked. `call` starts a server for each run and points either kind of back end
 * at it. The cases cover the three built-in providers, a custom endpoint, cutting to length and
 * input refused before sending.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import { text } from 'node:stream/consumers';
import { expect, onTestFinished, test } from 'vitest';
import { parseJson } from '../../../lib/formats/parse-json.ts';
import type { WebUtilityConfig } from '../../../lib/types/utility.ts';
import { webSourceIndex } from './web-output.ts';
import { executeWebTool } from './web-providers.ts';
import type { WebKind } from './web-tool-input.ts';

/**
 * The values differ, so the header that arrives shows whether the right key was picked.
 */
const KEYS = { EXA_API_KEY: 'e', FIRECRAWL_API_KEY: 'f', BRAVE_API_KEY: 'b' };
const URL_A = 'https://a.test/';

/** Runs one call against a provider that gives this answer to everything. */
async function call(kind: WebKind, config: WebUtilityConfig, input: object, answer: unknown, status = 200) {
  const requests: unknown[] = [];
  const server = createServer((request, response) => {
    const { method, url, headers } = request;
    // The body has to be read to its end before it can be recorded; only then is the answer sent.
    void text(request).then((body) => {
      requests.push({ line: `${method} ${url}`, headers, body: parseJson(body) });
      // A string goes out as it is, which lets a test answer with something that is no JSON.
      return response.writeHead(status).end(typeof answer === 'string' ? answer : JSON.stringify(answer));
    });
  }).listen(0, '127.0.0.1');
  // Closing alone would wait for connections that are kept alive, so these are ended too.
  onTestFinished(() => server.close().closeAllConnections());
  await once(server, 'listening');
  // By its type the address may also be a string or null, so the port is read only from an object.
  const bound = server.address();
  const address = `http://127.0.0.1:${typeof bound === 'object' ? bound?.port : ''}`;
  // The server's address is given twice: a custom back end reads `endpoint`, a built-in one
  // `address`. The `provider` in the config decides which of them counts.
  return { result: await executeWebTool(kind, input, { endpoint: address, ...config }, KEYS, { address }), requests };
}

// Each case pairs a provider's answer with the request and the result expected. Exa's list holds a
// 7, which is no entry and must be dropped, and a null title, which must become an empty one. Only
// Exa is sent the start date; the other two owe the note about dates instead.
test.for([
  {
    provider: 'exa',
    answer: { results: [7, { url: URL_A, highlights: ['best'], text: 'all', title: null }] },
    sent: {
      line: 'POST /search',
      headers: { 'x-api-key': 'e' },
      body: { query: 'q', numResults: 5, country: 'de', startPublishedDate: '2025' },
    },
    found: { title: '', url: URL_A, description: 'best', content: 'all' },
    note: undefined,
  },
  {
    provider: 'firecrawl',
    answer: { data: [{ url: URL_A, title: 'A', description: 'd', metadata: { date: '2025' } }] },
    sent: { line: 'POST /v1/search', headers: { authorization: 'Bearer f' }, body: { query: 'q', limit: 5 } },
    found: { title: 'A', url: URL_A, description: 'd', publishedDate: '2025' },
    note: 'Firecrawl searches without regard to dates: these results may be from any time.',
  },
  {
    provider: 'brave',
    answer: { web: { results: [{ url: URL_A, title: 'A', published_date: '2025' }] } },
    sent: { line: 'GET /res/v1/web/search?q=q&count=5&country=de', headers: { 'x-subscription-token': 'b' } },
    found: { title: 'A', url: URL_A, description: '', publishedDate: '2025' },
    note: 'Brave searches without regard to dates: these results may be from any time.',
  },
] as const)(
  'a search through $provider comes back in the one shape',
  async ({ provider, answer, sent, found, note }) => {
    // The blanks around the query must be gone both in the request and in the result. No count is
    // given, so the 5 in the requests is the default.
    const input = { query: ' q ', country: 'de', startDate: '2025' };
    const { result, requests } = await call('web_search', { provider }, input, answer);
    // Matching against a list of one also proves that exactly one request was made.
    expect(requests).toMatchObject([sent]);
    // Compares the text itself, so the order of the fields counts, and absent ones must not
    // appear.
    expect(result).toBe(JSON.stringify({ query: 'q', note, results: [found] }, null, 2));
  },
);

test('long pages are cut to one length and say so, and none is lost', async () => {
  const urls = [URL_A, 'https://b.test/'];
  // Each quotation mark takes two characters in JSON, so the two pages would need about 600,000.
  // To fit into 100,000, each keeps somewhat fewer than 25,000.
  const answer = { data: { markdown: '"'.repeat(150_000), metadata: { title: 'Long' } } };
  const { result } = await call('web_fetch', { provider: 'firecrawl' }, { urls }, answer);
  // One more character for each page adds four to the text, so the best limit ends within a few
  // characters of the bound. A lower length would mean that the search stopped too early.
  expect(result.length).toBeGreaterThan(99_990);
  expect(result.length).toBeLessThanOrEqual(100_000);
  // The mark stands right before the closing quotation mark, so the JSON is still whole; the line
  // ends there because `content` is the last field when there is no status code.
  expect(result.match(/\[cut short\]"\n/g)).toHaveLength(2);
  // The answer names no address of its own, so the ones asked for have to appear.
  expect(webSourceIndex(result)).toBe(`Sources:\n1. Long   ${urls[0]}\n2. Long   ${urls[1]}`);
});

test('what a provider did not give is not taken for nothing found', async () => {
  // The status is 200, so only the look at the body can tell this sign-in page from an answer.
  const page = call('web_search', { provider: 'exa' }, { query: 'q' }, '<h1>Sign in to the train’s Wi-Fi</h1>');
  await expect(page).rejects.toThrow('Exa did not answer');
  // One page comes back for two addresses, and the note has to count the difference.
  const answer = { results: [{ url: URL_A, text: 'a' }] };
  const { result } = await call('web_fetch', { provider: 'exa' }, { urls: [URL_A, 'https://gone.test/'] }, answer);
  expect(parseJson(result)).toMatchObject({ note: 'Exa could not read 1 of the 2 pages.', pages: [{ url: URL_A }] });
});

test("an endpoint of the user's gets the checked input with its secret, and answers as it likes", async () => {
  // The user's header differs from the default `Content-Type` only in case, and its value must be
  // the one that arrives.
  const config = { headers: { 'content-type': 'text/x-own', 'X-Key': '{env:EXA_API_KEY}' } };
  const { result, requests } = await call('web_fetch', config, { urls: [URL_A] }, 'no JSON');
  expect(result).toBe('no JSON');
  // The input gains `format`, which the call left out: a custom endpoint gets the checked input,
  // not the raw one.
  expect(requests).toMatchObject([
    { headers: { 'content-type': 'text/x-own', 'x-key': 'e' }, body: { urls: [URL_A], format: 'markdown' } },
  ]);
  await expect(call('web_search', {}, { query: 'q' }, 'who?', 401)).rejects.toThrow('Web utility failed (401): who?');
});

// All run with Brave and without a key. Wrong addresses are reported although Brave cannot fetch
// at all, so the input is checked first. The last case names the missing support and not the
// missing key, because that check comes before any request is made.
test.for<[WebKind, object, string]>([
  ['web_search', { query: 'q', page: 2 }, '"page" is not supported'],
  ['web_search', { query: 'q', country: 'deu' }, '"country" must be a 2-character code'],
  ['web_search', { query: 'q', startDate: ' ' }, '"startDate" must be an ISO 8601 date string'],
  ['web_search', { query: 'q' }, 'Brave web tool provider needs the credential BRAVE_API_KEY'],
  ['web_fetch', { urls: Array(6).fill(URL_A) }, '"urls" must contain between 1 and 5 URLs'],
  ['web_fetch', { urls: [URL_A, 'file:///etc/passwd'] }, '"urls[1]" must be an absolute http(s) URL'],
  ['web_fetch', { urls: [URL_A] }, 'The Brave web tool provider only supports search'],
])('%s with %j is refused before anything is sent', async ([kind, input, sentence]) => {
  // No address is passed, so a call that was not refused would go out to the real provider.
  await expect(executeWebTool(kind, input, { provider: 'brave' }, {})).rejects.toThrow(sentence);
});
