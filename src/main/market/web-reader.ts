import { parseJson } from '../../lib/formats/parse-json.ts';
import { isRateLimit, rateLimitSentence, retryTime } from '../../lib/github/rate-limit.ts';
import { isRecord, type UnknownRecord } from '../../lib/validation.ts';
import { listOf } from '../../lib/wire-readers.ts';
import { fetchBounded, type BoundedResponse } from '../base/fetch-bounded.ts';

/** The directory that belongs to the `skills` program. */
export const SKILL_MARKET = 'https://skills.sh';
export const GITHUB_WEB = 'https://github.com';
export const GITHUB_API = 'https://api.github.com';
export const GITHUB_RAW = 'https://raw.githubusercontent.com';

const VARIABLES: Readonly<Record<string, string>> = {
  [SKILL_MARKET]: 'RERORUV_SKILL_MARKET_URL',
  [GITHUB_API]: 'RERORUV_GITHUB_API_URL',
  [GITHUB_RAW]: 'RERORUV_GITHUB_RAW_URL',
};

/** Only this machine gets the user's token without encryption. */
const MAY_SEE_TOKENS = /^(?:https:|http:\/\/(?:localhost|127\.0\.0\.1)(?::\d+)?(?:\/|$))/;

export type WebReader = typeof fetchBounded;

/** Reads the outside services, each at the address that its variable names where one is set. */
export function webReader(environment: NodeJS.ProcessEnv = process.env): WebReader {
  return (url, options) => {
    const { origin } = new URL(url);
    const base = environment[VARIABLES[origin] ?? '']?.replace(/\/+$/, '');
    if (!base) return fetchBounded(url, options);
    const headers = { ...options.headers };
    if (!MAY_SEE_TOKENS.test(base)) delete headers['Authorization'];
    return fetchBounded(base + url.slice(origin.length), { ...options, headers });
  };
}

export function succeeded({ status }: BoundedResponse): boolean {
  return status >= 200 && status < 300;
}

/** Why GitHub did not give what was asked for; its hourly limit is no fault of that. */
export function githubRefusal({ status, headers, body }: BoundedResponse): Error {
  const isLimit = isRateLimit(status, body.toString('utf8'));
  return new Error(isLimit ? rateLimitSentence(retryTime(headers)) : `GitHub request failed (${status})`);
}

/** The object that a successful answer holds. */
export function jsonRecord(response: BoundedResponse): UnknownRecord | undefined {
  const value = succeeded(response) ? parseJson(response.body.toString('utf8')) : undefined;
  return isRecord(value) ? value : undefined;
}

export function encodePath(path: string): string {
  return path.split('/').map(encodeURIComponent).join('/');
}

export interface TreeEntry {
  path: string;
  type: string;
  sha: string;
  mode: string;
}

/** The entries of one of GitHub's answers on a tree. */
export function treeEntries(answer: UnknownRecord | undefined): TreeEntry[] {
  return (listOf(answer ?? {}, 'tree') ?? [])
    .filter(isRecord)
    .flatMap(({ path, type, sha, mode }) =>
      typeof path === 'string' ? { path, type: String(type), sha: String(sha), mode: String(mode) } : [],
    );
}
