/*
 * Checks the reading of reset times, rate limit headers and message usage with plain values, and
 * the provider probe against a local HTTP server.
 */
import { once } from 'node:events';
import { mkdtempDisposableSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { Logger } from '../../base/logger.ts';
import { PiProviderUsage, PROVIDER_PROBES } from './pi-provider-usage.ts';
import { headerResetAt, mapPiRateLimitHeaders, usageOfMessage } from './pi-usage.ts';

// The clock is passed as 0, so a span comes out as its own length: 3,600,000 + 0 + 30,000 for the
// first row. A bare "60" has no unit and so gives nothing.
test.each([
  ['1h0m30s', 3_630_000],
  ['20ms', 20],
  ['1970-01-01T00:00:05Z', 5_000],
  ['0s', undefined],
  ['60', undefined],
])('a limit that resets at %s', (value, at) => {
  expect(headerResetAt(value, 0)).toBe(at);
});

// A status alone makes no 5-hour window, and "many" is not a number. Zero is a count, so the 7-day
// window appears, but without a used percentage because its limit is 0.
test('only headers with a count make a window', () => {
  const headers = {
    'anthropic-ratelimit-unified-5h-status': 'allowed',
    'anthropic-ratelimit-unified-7d-limit': '0',
    'anthropic-ratelimit-unified-7d-remaining': '0',
    'x-ratelimit-remaining-tokens': 'many',
  };
  expect(mapPiRateLimitHeaders({ headers })).toEqual([
    { id: 'pi-unified-7d', label: '7-day limit', windowMinutes: 10_080, limit: 0, remaining: 0 },
  ]);
});

// 10 fresh and 90 cached tokens make an input of 100, and 5 of output bring the total to 105.
test('the cache counts as input, and a price of nothing is no price', () => {
  const usage = usageOfMessage({ input: 10, cacheRead: 90, output: 5, cost: { total: 0 } }, 'm', 0);
  expect(usage).toMatchObject({ tokens: { input: 100, total: 105 }, normalizedUsage: { uncachedInput: 10 } });
  expect(usage).not.toHaveProperty('cost');
});

test("a provider is asked with the account's key; an answer is kept for a while, a failure is not", async () => {
  using folder = mkdtempDisposableSync(join(tmpdir(), 'reroruv-pi-usage-'));
  writeFileSync(join(folder.path, 'auth.json'), '{"openrouter":{"type":"api_key","key":"mine"}}');
  const asked: unknown[] = [];
  await using server = createServer(({ headers }, response) => {
    // `push` returns the new length, so the first request gets a 500 and later ones a 200.
    response.writeHead(asked.push(headers.authorization) === 1 ? 500 : 200).end('{"data":{"limit":10,"usage":2.5}}');
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const usage = new PiProviderUsage(folder.path, Logger, { openrouter: { ...PROVIDER_PROBES['openrouter']!, url } });
  expect(await usage.fetchPiProviderUsage('openrouter')).toBeUndefined();
  await usage.fetchPiProviderUsage('openrouter');
  // The third call is answered from the kept result of the second, so the server sees two
  // requests. A usage of 2.5 out of 10 is 25 percent, with 7.5 left.
  expect(await usage.fetchPiProviderUsage('openrouter')).toMatchObject({
    rateLimits: [{ usedPercent: 25, remaining: 7.5 }],
    credits: { balance: 7.5 },
  });
  expect(asked).toEqual(['Bearer mine', 'Bearer mine']);
});
