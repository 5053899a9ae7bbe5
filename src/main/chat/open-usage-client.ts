/*
 * Reads account quotas from a local server and, where that gives nothing, from a command-line
 * program. `readProviderUsage` tries the providers in turn, and `#readExact` puts a cache and a
 * table of running requests in front of the actual reading.
 */
import type { AccountUsageReading } from '../../lib/types/providers/account-usage.ts';
import { distinctIds, parseOpenUsageAnswer, readOpenUsageCli } from '../agents/open-usage.ts';
import type { AccountUsageReader } from './chat-engine/engine-services.ts';

const CACHE_MS = 60_000;
const REQUEST_TIMEOUT_MS = 1_000;
/** The second is what older versions answer. */
const ROUTES = ['http://127.0.0.1:6736/v1/limits', 'http://127.0.0.1:6736/v1/usage'];

/** Quotas as OpenUsage knows them, for who has it installed. */
export class OpenUsageClient implements AccountUsageReader {
  readonly #cache = new Map<string, { expiresAt: number; value: AccountUsageReading }>();
  /**
   * Calls for the same key that overlap wait for one request.
   */
  readonly #inflight = new Map<string, Promise<AccountUsageReading | undefined>>();

  async readProviderUsage(
    providerIds: readonly string[],
    accountKey = 'default',
    environment: Record<string, string> = {},
  ): Promise<AccountUsageReading | undefined> {
    let credits: AccountUsageReading['credits'];
    for (const providerId of distinctIds(providerIds)) {
      const reading = await this.#readExact(providerId, accountKey, environment);
      // The first credits found are kept while the search for rate limits goes on, so both may
      // come from different providers.
      credits ??= reading?.credits;
      if (reading?.rateLimits?.length) return { rateLimits: reading.rateLimits, ...(credits && { credits }) };
    }
    return credits && { rateLimits: [], credits };
  }

  #readExact(
    providerId: string,
    accountKey: string,
    environment: Record<string, string>,
  ): Promise<AccountUsageReading | undefined> {
    // The environment is not part of the key: calls with the same account key and provider share a
    // reading, whatever environment they pass.
    const key = `${accountKey}\0${providerId}`;
    const cached = this.#cache.get(key);
    if (cached && cached.expiresAt > Date.now()) return Promise.resolve(cached.value);
    let reading = this.#inflight.get(key);
    if (!reading) {
      reading = this.#read(providerId, environment)
        .then((value) => {
          // An empty result is not cached, so the next call asks again.
          if (value) this.#cache.set(key, { expiresAt: Date.now() + CACHE_MS, value });
          return value;
        })
        .finally(() => this.#inflight.delete(key));
      // Stored before any callback of the promise can run, so the removal in `finally` always
      // comes after it.
      this.#inflight.set(key, reading);
    }
    return reading;
  }

  async #read(providerId: string, environment: Record<string, string>): Promise<AccountUsageReading | undefined> {
    // The server knows one account of each provider: another one's credentials are only read by the program.
    if (Object.keys(environment).length === 0) {
      for (const route of ROUTES) {
        const reading = parseOpenUsageAnswer(await fetchJson(`${route}/${encodeURIComponent(providerId)}`), providerId);
        if (reading) return reading;
      }
    }
    return parseOpenUsageAnswer(await readOpenUsageCli(providerId, environment), providerId);
  }
}

async function fetchJson(url: string): Promise<unknown> {
  try {
    // The signal also ends a slow body. Timeouts, redirects, refused connections and broken JSON
    // all become `undefined`, which lets `#read` go on to the next source.
    const response = await fetch(url, { signal: AbortSignal.timeout(REQUEST_TIMEOUT_MS), redirect: 'error' });
    return response.ok ? ((await response.json()) as unknown) : undefined;
  } catch {
    return undefined;
  }
}
