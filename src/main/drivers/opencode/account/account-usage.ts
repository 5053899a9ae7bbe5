import { readFile } from 'node:fs/promises';
import { parseJson } from '../../../../lib/formats/parse-json.ts';
import { readRecord, readString } from '../../../../lib/formats/payload.ts';
import type { AccountUsageReading, RateLimitWindow } from '../../../../lib/types/providers/account-usage.ts';
import { withoutAbsent } from '../../../../lib/without-absent.ts';
import { fetchBounded } from '../../../base/fetch-bounded.ts';
import { Logger } from '../../../base/logger.ts';
import { isIsolatedAccount, openCodeAuthPaths, readOpenCodeV2StoredCredentials } from './credential-stores.ts';

type Environment = Readonly<Record<string, string | undefined>>;

export const OPENCODE_USAGE_URL = 'https://opencode.ai/zen/go/v1/usage';
/** The names of an OpenCode account, in OpenCode and in Pi; the one with the subscription first. */
export const OPENCODE_ACCOUNT_IDS = ['opencode-go', 'opencode'];
const LIMITS = { timeoutMs: 8_000, maxBytes: 256 * 1024 };
const WINDOWS = [
  { id: 'rolling', label: '5-hour limit', windowMinutes: 5 * 60 },
  { id: 'weekly', label: 'Weekly limit', windowMinutes: 7 * 24 * 60 },
  { id: 'monthly', label: 'Monthly limit', windowMinutes: 30 * 24 * 60 },
];

/** Null without a key or a subscription, so that another source may answer. Never fails. */
export async function readOpenCodeAccountUsage(
  environment: Environment,
  line: 'v1' | 'v2',
  url = OPENCODE_USAGE_URL,
): Promise<AccountUsageReading | null> {
  try {
    const key =
      variable(environment, 'OPENCODE_API_KEY') ||
      (await (line === 'v2' ? openCodeV2ApiKey(environment) : openCodeV1ApiKey(environment)));
    if (!key) return null;
    const { status, body } = await fetchBounded(url, { headers: { authorization: `Bearer ${key}` }, ...LIMITS });
    if (status === 401 || status === 403) return null;
    if (status < 200 || status > 299) throw new Error(`OpenCode usage request failed (${status})`);
    return mapOpenCodeAccountUsage(JSON.parse(body.toString())) ?? null;
  } catch (error) {
    Logger.dev('OpenCode account usage refresh unavailable:', error);
    return null;
  }
}

export function mapOpenCodeAccountUsage(value: unknown): AccountUsageReading | undefined {
  const rateLimits = WINDOWS.flatMap(({ id, ...window }): RateLimitWindow[] => {
    const { percent, resetsAt: time, status } = readRecord(value, 'usage', id) ?? {};
    const usedPercent = typeof percent === 'number' ? Math.min(100, Math.max(0, percent)) : undefined;
    const resetsAt = (typeof time === 'string' && Date.parse(time)) || undefined;
    if (usedPercent === undefined && resetsAt === undefined) return [];
    const said = typeof status === 'string' && status !== '' ? status : undefined;
    return [withoutAbsent({ id: `opencode-go:${id}`, ...window, status: said, usedPercent, resetsAt })];
  });
  return rateLimits.length > 0 ? { rateLimits } : undefined;
}

/** The user's own variables speak for OpenCode's own home alone. */
function variable(environment: Environment, name: string): string | undefined {
  return environment[name] ?? (isIsolatedAccount(environment) ? undefined : process.env[name]);
}

async function openCodeV1ApiKey(environment: Environment): Promise<string | undefined> {
  const files = await Promise.all(openCodeAuthPaths(environment).map((path) => readFile(path, 'utf8').catch(() => '')));
  return [variable(environment, 'OPENCODE_AUTH_CONTENT') ?? '', ...files]
    .flatMap((text) => OPENCODE_ACCOUNT_IDS.map((id) => readString(parseJson(text), id, 'key') ?? ''))
    .find(Boolean);
}

async function openCodeV2ApiKey(environment: Environment): Promise<string | undefined> {
  const rows = (await readOpenCodeV2StoredCredentials(environment, { values: true })).toSorted(
    (one, other) => Number(other.active) - Number(one.active) || Number(other.updatedAt) - Number(one.updatedAt),
  );
  return OPENCODE_ACCOUNT_IDS.flatMap((id) => rows.filter(({ integrationId }) => integrationId === id))
    .map(({ value }) => (typeof value === 'string' ? parseJson(value) : undefined))
    .map((credential) => (readString(credential, 'type') === 'key' && readString(credential, 'key')) || '')
    .find(Boolean);
}
