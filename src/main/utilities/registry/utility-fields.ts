/*
 * Checks single config fields and returns them in the form in which they are kept, or throws a
 * `TypeError` that starts with the caller's label or names the field. The text helpers build on
 * one another: URLs go through the optional text check, which goes through the bounded one.
 */
import { assertRecord, isEntityId, isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import { environmentReferences, SENSITIVE_CONFIG_KEY } from '../../../lib/utilities/utility-secrets.ts';

const MAX_URL_LENGTH = 2_000;

export function boundedString(value: unknown, label: string, minimum: number, maximum: number): string {
  if (typeof value !== 'string') throw new TypeError(`${label} must be a string`);
  // Limits apply to the trimmed text, so `"  ab "` counts as 2 characters.
  const text = value.trim();
  if (text.length < minimum || text.length > maximum)
    throw new TypeError(`${label} must be between ${minimum} and ${maximum} characters`);
  return text;
}

/** Undefined for a text that is absent or blank. */
export function optionalText(value: unknown, label: string, maximum: number): string | undefined {
  return value === undefined || value === null ? undefined : boundedString(value, label, 0, maximum) || undefined;
}

/** Entity ids joined by colons, as in `tdl:scope`. None leaves its parent folder, since some become folder names. */
export function identifier(value: unknown, label: string): string {
  // Not trimmed, unlike the other texts: an id is taken exactly as given or refused.
  if (typeof value !== 'string' || value.length > 256 || !value.split(':').every(isEntityId))
    throw new TypeError(`${label} is not a valid id`);
  return value;
}

export function optionalUrl(value: unknown, label: string): string | undefined {
  const text = optionalText(value, label, MAX_URL_LENGTH);
  if (text === undefined) return undefined;
  const url = URL.parse(text);
  if (!url) throw new TypeError(`${label} must be a valid URL`);
  if (url.protocol !== 'http:' && url.protocol !== 'https:') throw new TypeError(`${label} must use HTTP or HTTPS`);
  if (url.username || url.password || url.searchParams.keys().some((name) => SENSITIVE_CONFIG_KEY.test(name)))
    throw new TypeError(`${label} must use an opaque credential reference for secrets`);
  return url.href;
}

export function stringRecord(value: unknown, label: string): Record<string, string> {
  return Object.fromEntries(
    Object.entries(assertRecord(value, label)).map(([key, text]) => {
      if (typeof text !== 'string') throw new TypeError(`${label} values must be strings`);
      // A value may be empty, a key may not. Keys that differ only in outer spaces fall together,
      // and the later one wins.
      return [boundedString(key, `${label} key`, 1, 160), boundedString(text, `${label} value`, 0, 4_000)];
    }),
  );
}

export function rejectInlineSecrets(config: UnknownRecord): void {
  for (const [key, value] of Object.entries(config)) {
    // Keys are stored trimmed.
    if (SENSITIVE_CONFIG_KEY.test(key.trim())) {
      // Only a string that refers to an environment variable may stand under such a key; a number,
      // null or a nested record is refused.
      if (typeof value === 'string' && environmentReferences(value).length > 0) continue;
      throw new TypeError(`Utility config field "${key}" must use an opaque credential reference`);
    }
    for (const nested of Array.isArray(value) ? value : [value]) if (isRecord(nested)) rejectInlineSecrets(nested);
  }
}
