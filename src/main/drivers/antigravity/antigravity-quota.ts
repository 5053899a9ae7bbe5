import { join } from 'node:path';
import { epochMs } from '../../../lib/formats/epoch-time.ts';
import { parseJson } from '../../../lib/formats/parse-json.ts';
import type { AccountUsageReading } from '../../../lib/types/providers/account-usage.ts';
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import { numberOf, recordOf, textOf } from '../../../lib/wire-readers.ts';
import { fetchBounded } from '../../base/fetch-bounded.ts';
import type { Log } from '../../base/logger.ts';
import { readJson } from '../../base/stored-files.ts';
import { isOfPool, mapAntigravityModelQuotas, mapAntigravityQuotaSummary } from './antigravity-quota-windows.ts';
import { POOL_ORDER } from './antigravity-quota-windows.ts';
import { ANTIGRAVITY_TOKEN_FILES, readAntigravityKeychainToken } from './antigravity-token.ts';
import { antigravityHome } from './antigravity-update-hold.ts';

const CLOUD_CODE_BASES = 'https://daily-cloudcode-pa.googleapis.com,https://cloudcode-pa.googleapis.com';
const TOKEN_ENDPOINT = 'https://oauth2.googleapis.com/token';
const ANTIGRAVITY_USER_AGENT = 'antigravity';
const REQUEST_TIMEOUT_MS = 8_000;
const EXPIRY_MARGIN_MS = 60_000;
const MAX_ANSWER_BYTES = 2 * 1024 * 1024;

type Environment = Readonly<Record<string, string>>;
type Answer = { state: 'ok'; body: unknown } | { state: 'auth' | 'unavailable'; body?: never };

interface AccessToken {
  value: string | undefined;
  expiresAt: number | undefined;
}

/** Asks Google what is left of an account's quota, with the sign-in that Antigravity has stored. That is only ever read. */
export class AntigravityQuota {
  readonly #log: Log;
  readonly #platform: NodeJS.Platform;
  /** By refresh token. */
  readonly #refreshed = new Map<string, AccessToken>();

  constructor(log: Log, platform: NodeJS.Platform = process.platform) {
    this.#log = log;
    this.#platform = platform;
  }

  /** Null when no quota can be had. Never rejects. */
  async read(environment: Environment): Promise<AccountUsageReading | null> {
    const stored = await this.#readTokenSet(environment);
    if (!stored) return null;
    const refreshToken = textOf(stored, 'refresh_token');
    const own = { value: textOf(stored, 'access_token'), expiresAt: epochMs(stored['expiry']) };
    const ask = async (method: string, token: string | undefined): Promise<Answer> =>
      token ? this.#cloudCodeRequest(environment, method, token) : { state: 'auth' };

    let token = [this.#refreshed.get(refreshToken ?? ''), own].find(isUsable)?.value;
    let answer = await ask('retrieveUserQuotaSummary', token);
    if (answer.state === 'auth' && refreshToken) {
      token = await this.#refreshAccessToken(environment, refreshToken);
      answer = await ask('retrieveUserQuotaSummary', token);
    }
    if (answer.state === 'auth') return null;
    const summary = mapAntigravityQuotaSummary(answer.body);
    const missing = POOL_ORDER.filter((pool) => !summary?.some((window) => isOfPool(window, pool)));
    const models = missing.length > 0 ? mapAntigravityModelQuotas((await ask('fetchAvailableModels', token)).body) : [];
    const added = models.filter((window) => missing.some((pool) => isOfPool(window, pool)));
    return summary || added.length > 0 ? { rateLimits: [...added, ...(summary ?? [])] } : null;
  }

  async #readTokenSet(environment: Environment): Promise<UnknownRecord | undefined> {
    const home = antigravityHome(environment);
    for (const file of ANTIGRAVITY_TOKEN_FILES) {
      const found = tokenSetOf(await readJson(join(home, file)).catch(() => undefined));
      if (found) return found;
    }
    const options = { env: environment, platform: this.#platform, log: this.#log };
    return tokenSetOf(parseJson((await readAntigravityKeychainToken(home, options)) ?? ''));
  }

  async #refreshAccessToken(environment: Environment, refreshToken: string): Promise<string | undefined> {
    const { RERORUV_ANTIGRAVITY_CLIENT_ID: id, RERORUV_ANTIGRAVITY_CLIENT_SECRET: secret } = environment;
    if (!id || !secret) return undefined;
    const form = { client_id: id, client_secret: secret, refresh_token: refreshToken, grant_type: 'refresh_token' };
    try {
      const { body } = await post(
        environment['RERORUV_GOOGLE_TOKEN_URL'] || TOKEN_ENDPOINT,
        { 'Content-Type': 'application/x-www-form-urlencoded' },
        new URLSearchParams(form).toString(),
      );
      if (!isRecord(body)) return undefined;
      const value = textOf(body, 'access_token');
      this.#refreshed.set(refreshToken, {
        value,
        expiresAt: Date.now() + (numberOf(body, 'expires_in') ?? 3_600) * 1_000,
      });
      return value;
    } catch (error) {
      this.#log.dev('Antigravity token refresh failed:', error);
      return undefined;
    }
  }

  async #cloudCodeRequest(environment: Environment, method: string, token: string): Promise<Answer> {
    const headers = {
      Accept: 'application/json',
      'Content-Type': 'application/json',
      Authorization: `Bearer ${token}`,
      'User-Agent': ANTIGRAVITY_USER_AGENT,
    };
    for (const base of (environment['RERORUV_CLOUD_CODE_URLS'] || CLOUD_CODE_BASES).split(',')) {
      try {
        const answer = await post(`${base.trim()}/v1internal:${method}`, headers, '{}');
        if (answer.state !== 'unavailable') return answer;
      } catch (error) {
        this.#log.dev('Antigravity quota request failed:', error);
      }
    }
    return { state: 'unavailable' };
  }
}

function tokenSetOf(store: unknown): UnknownRecord | undefined {
  return isRecord(store) ? recordOf(store, 'token') : undefined;
}

function isUsable(token: AccessToken | undefined): boolean {
  return Boolean(token?.value) && (token?.expiresAt ?? Infinity) - EXPIRY_MARGIN_MS > Date.now();
}

async function post(url: string, headers: Record<string, string>, body: string): Promise<Answer> {
  const response = await fetchBounded(url, {
    headers,
    body,
    timeoutMs: REQUEST_TIMEOUT_MS,
    maxBytes: MAX_ANSWER_BYTES,
  });
  if (response.status >= 300)
    return { state: response.status === 401 || response.status === 403 ? 'auth' : 'unavailable' };
  const parsed = parseJson(response.body.toString());
  // The parser's own complaint would quote the answer, which may hold a token.
  if (parsed === undefined) throw new Error('The answer is not JSON');
  return { state: 'ok', body: parsed };
}
