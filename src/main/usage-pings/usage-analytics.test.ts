/*
 * Runs the pings against a stubbed `fetch` and a state kept in memory, over several simulated
 * starts and days. The requests collected in `sent` are what the assertions look at.
 */
import { afterEach, expect, test, vi } from 'vitest';
import type { AppConfig } from '../../lib/types/app-config.ts';
import { UsageAnalytics, type UsageEvent } from './usage-analytics.ts';

afterEach(() => vi.unstubAllGlobals());

test('the first opening is told once, use once a day, and nothing without consent or twice after a restart', async () => {
  const sent: UsageEvent[] = [];
  vi.stubGlobal('fetch', async (_url: string, { body }: { body: string }) => {
    sent.push(JSON.parse(body));
    return new Response('');
  });
  // Null is what a first opening looks like. It lives outside `start`, so a later instance reads
  // what an earlier one wrote.
  let stored: unknown = null;
  const start = async (shareAnonymousUsage: boolean) => {
    const storage = {
      getConfig: async () => ({ shareAnonymousUsage }) as AppConfig,
      read: async () => stored,
      write: async (_path: string, value: unknown) => void (stored = value),
    };
    const pings = new UsageAnalytics({ address: 'http://127.0.0.1/pings', version: '1.2.3', storage });
    await pings.start();
    return pings;
  };
  const inDays = (days: number) => new Date(Date.now() + days * 86_400_000);

  await (await start(false)).activity();
  expect(sent).toEqual([]);
  await (await start(true)).activity();
  // Same day, same stored state: this start adds nothing to `sent`.
  const restarted = await start(true);
  await restarted.activity(inDays(2));
  restarted.setConsent(false);
  // A new day that would ping, were the consent still there.
  await restarted.activity(inDays(4));
  expect(sent.map(({ event }) => event)).toEqual(['first_open', 'app_active', 'app_active']);
  expect(new Set(sent.map(({ uuid }) => uuid)).size).toBe(3);
});
