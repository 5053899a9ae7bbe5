/*
 * Asks a provider's usage route how much of an account is left and turns the answer into a reading
 * or a message that explains its absence. `read` serves a recent reading if there is one and
 * otherwise goes through `preview`, which asks the endpoint and stores what it gets. Both find
 * their way by the same key, built from the details of the route.
 */
import { SingleFlight } from '../../../lib/async/single-flight.ts';
import { parseJson } from '../../../lib/formats/parse-json.ts';
import type {
  CustomProviderUsage,
  CustomProviderUsageOutcome,
  UsageRoute,
} from '../../../lib/types/providers/base-url-provider.ts';
import { type Log, Logger } from '../../base/logger.ts';
import { EndpointTimeoutError, getEndpoint, isSuccess, resolveRoute, statusLine } from './endpoint.ts';
import { parseProviderUsage } from './provider-usage-formats.ts';

/**
 * Counted from the arrival of the answer: a reading serves for 59,999 ms and is fetched anew at
 * 60,000.
 */
const READING_LIFETIME_MS = 60_000;
const TIMEOUT_MS = 10_000;
const MAX_ANSWER_BYTES = 1_048_576;

/** Reads what is left of an account at a provider's own route. Nothing that the provider does makes it reject. */
export class CustomProviderUsageClient {
  /**
   * Holds successful readings only. A failure is not remembered, so the next `read` asks again.
   */
  readonly #readings = new Map<string, { expiresAt: number; usage: CustomProviderUsage }>();
  /**
   * Calls for the same route that overlap share one request.
   */
  readonly #requests = new SingleFlight<CustomProviderUsageOutcome>();
  readonly #timeoutMs: number;
  readonly #log: Log;

  constructor({ timeoutMs = TIMEOUT_MS, log = Logger }: { timeoutMs?: number; log?: Log } = {}) {
    this.#timeoutMs = timeoutMs;
    this.#log = log;
  }

  async read(route: UsageRoute): Promise<CustomProviderUsage | null> {
    const known = this.#readings.get(keyOf(route));
    // Drops the message of a failed attempt; a caller that needs the reason uses `preview`.
    return known && known.expiresAt > Date.now() ? known.usage : (await this.preview(route)).usage;
  }

  /** What the route answers now, or why that is no reading. */
  preview(route: UsageRoute): Promise<CustomProviderUsageOutcome> {
    const key = keyOf(route);
    return this.#requests.run(key, async () => {
      const outcome = await this.#fetch(route);
      // A failed attempt leaves an earlier reading in place until it expires.
      if (outcome.usage) this.#readings.set(key, { expiresAt: Date.now() + READING_LIFETIME_MS, usage: outcome.usage });
      return outcome;
    });
  }

  async #fetch(route: UsageRoute): Promise<CustomProviderUsageOutcome> {
    const { providerId, harnessId, baseURL, usagePath, usageFormat, apiKey, headers } = route;
    // Starts as the bare path so that `failed` has something to log when resolving the address
    // throws.
    let url = usagePath;
    // The first text goes to the caller; the second and the details go only to the log.
    const failed = (message: string, logged: string, ...details: unknown[]): CustomProviderUsageOutcome => {
      // A query may hold a key.
      this.#log.dev(`Custom provider usage route ${url.replace(/\?.*/, '')} ${logged}`, ...details);
      return { usage: null, message };
    };
    try {
      url = resolveRoute(baseURL, usagePath);
      const limits = { maxBytes: MAX_ANSWER_BYTES, timeoutMs: this.#timeoutMs };
      const response = await getEndpoint(url, { apiKey, headers, accept: 'application/json', ...limits });
      if (!isSuccess(response))
        return failed(`The endpoint answered ${statusLine(response)}.`, `returned ${response.status}`);
      // Checked before parsing, as JSON that was cut off would otherwise be reported as no JSON at
      // all.
      if (response.truncated)
        return failed('The endpoint returned an oversized response.', 'returned an oversized body');
      const body = parseJson(response.body.toString('utf8'));
      if (body === undefined) return failed('The endpoint did not return JSON.', 'returned non-JSON content');
      const usage = parseProviderUsage(usageFormat, body);
      // Valid JSON without a known quota is an answer and not a failure, so nothing is logged.
      if (!usage) return { usage: null, message: 'No recognizable quota in the response.' };
      return { usage: { providerId, harnessId, ...usage, source: url } };
    } catch (error) {
      return error instanceof EndpointTimeoutError
        ? failed('Timed out contacting the endpoint.', 'failed:', error.cause)
        : failed('The endpoint could not be reached.', 'failed:', error);
    }
  }
}

function keyOf({ providerId, harnessId, baseURL, usagePath, apiKey, headers = {}, usageFormat }: UsageRoute): string {
  // A new key or other headers lead to a fresh request instead of another account's reading. A
  // missing format equals 'auto', and a missing key an empty one. Headers in a different order
  // give a different entry, which costs no more than an extra request.
  return JSON.stringify([providerId, harnessId, baseURL, usagePath, apiKey || '', headers, usageFormat || 'auto']);
}
