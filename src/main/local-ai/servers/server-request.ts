/*
 * Fetches JSON and turns each outcome into a tagged answer, so that callers branch on `kind`
 * instead of catching errors.
 */
import { fetchBounded } from '../../base/fetch-bounded.ts';

const MAX_BODY_BYTES = 4 * 1024 * 1024;

export type ServerAnswer =
  | { kind: 'silent' }
  | { kind: 'refused'; status: number }
  | { kind: 'garbled' }
  | { kind: 'json'; body: unknown };

/** Asks a server for JSON; never fails. */
export async function getJson(url: string, timeoutMs: number): Promise<ServerAnswer> {
  // A fetch that fails for whatever reason ends up as `silent`, a timeout just like a closed port.
  const response = await fetchBounded(url, { timeoutMs, maxBytes: MAX_BODY_BYTES }).catch(() => undefined);
  if (!response) return { kind: 'silent' };
  if (response.status < 200 || response.status > 299) return { kind: 'refused', status: response.status };
  try {
    return { kind: 'json', body: JSON.parse(response.body.toString('utf8')) };
  } catch {
    return { kind: 'garbled' };
  }
}
