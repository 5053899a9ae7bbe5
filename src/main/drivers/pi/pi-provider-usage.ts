/*
 * Reads what is left of an account's credits or limits from the provider's own web address. A
 * table of probes pairs each provider id with an address and a reader that turns the JSON answer
 * into a usage reading. The class looks up the probe, serves a recent reading if it has one, and
 * otherwise takes the credential from the account's `auth.json` and asks. Whatever goes wrong on
 * the way ends as undefined.
 */
import { parseJson } from '../../../lib/formats/parse-json.ts';
import type { AccountUsageReading } from '../../../lib/types/providers/account-usage.ts';
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import { numberOf, recordOf, textOf } from '../../../lib/wire-readers.ts';
import { fetchBounded } from '../../base/fetch-bounded.ts';
import type { Log } from '../../base/logger.ts';
import {
  mapOpenCodeAccountUsage,
  OPENCODE_ACCOUNT_IDS,
  OPENCODE_USAGE_URL,
} from '../opencode/account/account-usage.ts';
import { keyFromPiFile, readAgentFile } from './pi-agent-files.ts';
import { percentOf } from './pi-usage.ts';

const CACHE_MS = 60_000;
const CREDITS_TIMEOUT_MS = 8_000;
const MAX_ANSWER_BYTES = 256 * 1024;

export interface ProviderProbe {
  url: string;
  /**
   * Undefined means that the answer holds no usable numbers; such an answer is not cached.
   */
  read(answer: UnknownRecord): AccountUsageReading | undefined;
}

/** The providers that tell what is left of an account, by Pi's ids. */
export const PROVIDER_PROBES: Readonly<Record<string, ProviderProbe>> = {
  ...Object.fromEntries(
    OPENCODE_ACCOUNT_IDS.map((id) => [id, { url: OPENCODE_USAGE_URL, read: mapOpenCodeAccountUsage }]),
  ),
  'vercel-ai-gateway': {
    url: 'https://ai-gateway.vercel.sh/v1/credits',
    read(answer) {
      // The service itself sends its balance as a text.
      const balance = numberOf(answer, 'credits') ?? Number.parseFloat(textOf(answer, 'balance') ?? '');
      // Without either field `parseFloat` yields NaN, which ends here as no reading, while a
      // balance of 0 is finite and is reported.
      return Number.isFinite(balance) ? { rateLimits: [], credits: { hasCredits: true, balance } } : undefined;
    },
  },
  openrouter: {
    url: 'https://openrouter.ai/api/v1/key',
    read(answer) {
      const data = recordOf(answer, 'data') ?? {};
      const [limit, used] = [numberOf(data, 'limit'), numberOf(data, 'usage')];
      if (limit === undefined || used === undefined) return undefined;
      // With a limit of 20 and a usage of 25 the difference is -5, so 0 remains; a
      // `limit_remaining` in the answer is taken as it is.
      const remaining = numberOf(data, 'limit_remaining') ?? Math.max(0, limit - used);
      const window = { id: 'pi-provider:openrouter:credits', label: 'Credit limit', remaining, limit };
      return {
        rateLimits: [{ ...window, usedPercent: percentOf(used, limit) }],
        credits: { hasCredits: true, balance: remaining },
      };
    },
  },
};

/** Asks a provider itself, with the credential that one account holds for it. */
export class PiProviderUsage {
  readonly #agentDirectory: string;
  readonly #log: Log;
  readonly #probes: Readonly<Record<string, ProviderProbe>>;
  /**
   * Keyed by provider id alone, which suffices because an instance reads the files of one agent
   * directory.
   */
  readonly #answers = new Map<string, { reading: AccountUsageReading; at: number }>();

  constructor(agentDirectory: string, log: Log, probes = PROVIDER_PROBES) {
    this.#agentDirectory = agentDirectory;
    this.#log = log;
    this.#probes = probes;
  }

  /** Never fails, and keeps no failure. */
  async fetchPiProviderUsage(providerId: string): Promise<AccountUsageReading | undefined> {
    // An id such as `constructor` would otherwise find a member that the table inherits.
    const probe = Object.hasOwn(this.#probes, providerId) ? this.#probes[providerId] : undefined;
    const cached = this.#answers.get(providerId);
    if (!probe) return undefined;
    // A reading 59,999 ms old is still served, even if the credential has changed since; at 60,000
    // ms the provider is asked again.
    if (cached && Date.now() - cached.at < CACHE_MS) return cached.reading;
    try {
      const entry = recordOf(await readAgentFile(this.#agentDirectory, 'auth.json'), providerId);
      // The `key` of an entry goes before its `access` token. Both are read anew for each request,
      // so a renewed token is used at the next one.
      const credential = entry && (keyFromPiFile(textOf(entry, 'key') ?? '') ?? textOf(entry, 'access'));
      if (!credential) return undefined;
      const { status, body } = await fetchBounded(probe.url, {
        headers: { authorization: `Bearer ${credential}` },
        maxBytes: MAX_ANSWER_BYTES,
        timeoutMs: CREDITS_TIMEOUT_MS,
      });
      const answer = status === 200 ? parseJson(body.toString()) : undefined;
      const reading = isRecord(answer) ? probe.read(answer) : undefined;
      // Stored only on success, so the call after a failure asks again at once.
      if (reading) this.#answers.set(providerId, { reading, at: Date.now() });
      return reading;
    } catch (error) {
      this.#log.dev('Pi provider credits fetch failed:', error);
      return undefined;
    }
  }
}
