import { apiStyleOf, parseRemovedModels, parseUsageFormat } from '../../../../lib/providers/base-url-provider-rules.ts';
import { readRecord, readString } from '../../../../lib/formats/payload.ts';
import type { BaseUrlProvider } from '../../../../lib/types/providers/base-url-provider.ts';
import type { UnknownRecord } from '../../../../lib/validation.ts';
import { withoutAbsent } from '../../../../lib/without-absent.ts';
import { PI_AGENT_ID } from '../../../../lib/agents.ts';

// What a provider's entry has in common in the files of OpenCode and Pi.

/** Stands for the key of a server that needs none. */
export const NO_KEY = 'none';
export const DEFAULT_LEVEL_KEY = 'tdlDefaultThinkingLevel';

export function realKey(value: unknown): string | undefined {
  return typeof value === 'string' && value.trim() !== '' && value !== NO_KEY ? value : undefined;
}

export function positiveCount(value: unknown): number | undefined {
  return typeof value === 'number' && Number.isSafeInteger(value) && value > 0 ? value : undefined;
}

export function readAccess(holder: UnknownRecord) {
  const headers = Object.entries(readRecord(holder, 'headers') ?? {}).filter(
    (header): header is [string, string] => typeof header[1] === 'string',
  );
  return withoutAbsent({
    apiKeyConfigured: realKey(holder['apiKey']) !== undefined,
    headers: headers.length > 0 ? Object.fromEntries(headers) : undefined,
    usagePath: readString(holder, 'usagePath') || undefined,
    usageFormat: parseUsageFormat(holder['usageFormat']),
    removedModels: parseRemovedModels(holder),
  });
}

/** To be laid over an entry: what is undefined leaves it. */
export function accessFields({ headers, usagePath, usageFormat, removedModels }: BaseUrlProvider): UnknownRecord {
  return { headers, usagePath, usageFormat: usagePath && usageFormat, removedModels };
}

/** For Anthropic's API, Pi adds the version to the address and OpenCode does not. */
export function harnessBaseUrl({ harnessId, baseURL, npm }: BaseUrlProvider): string {
  const url = baseURL.replace(/\/+$/, '');
  // A placeholder that the harness fills in may stand for any form.
  if (apiStyleOf(npm) !== 'anthropic' || /[{$]/.test(url)) return url;
  const root = url.replace(/(?:\/v1)+$/, '');
  return harnessId === PI_AGENT_ID ? root : `${root}/v1`;
}
