import { takesOwnKeyHeader } from '../../../lib/providers/api-key.ts';
import { type BoundedResponse, fetchBounded } from '../../base/fetch-bounded.ts';

export interface EndpointAccess {
  apiKey?: string | null | undefined;
  /** They win over the key's header. */
  headers?: Record<string, string> | undefined;
}

interface EndpointRequest extends EndpointAccess {
  accept?: string;
  maxBytes: number;
  timeoutMs: number;
}

export class EndpointTimeoutError extends Error {}

/** One GET of a provider's route. The key and the headers never follow a redirect to another host. */
export async function getEndpoint(url: string, request: EndpointRequest): Promise<BoundedResponse> {
  const { maxBytes, timeoutMs } = request;
  const signal = AbortSignal.timeout(timeoutMs);
  try {
    return await fetchBounded(url, { maxBytes, timeoutMs, signal, headers: headersOf(url, request), wholeOnly: true });
  } catch (error) {
    if (signal.aborted) throw new EndpointTimeoutError(`Timed out contacting ${url}`, { cause: error });
    throw error;
  }
}

export const isSuccess = ({ status }: BoundedResponse): boolean => status >= 200 && status < 300;
export const statusLine = ({ status, statusText }: BoundedResponse): string => `${status} ${statusText}`.trim();

/** An absolute route stands as it is; a path replaces that of the base URL. */
export function resolveRoute(baseURL: string, route: string): string {
  // Two slashes would name another host.
  const url = URL.parse(route.replace(/^[/\\]+/, '/'), baseURL);
  if (!url || !/^https?:$/.test(url.protocol)) throw new Error(`"${baseURL}" is not an http(s) address.`);
  return url.href;
}

function headersOf(url: string, { accept, apiKey, headers = {} }: EndpointRequest): Record<string, string> {
  const all = new Headers();
  try {
    if (accept) all.set('accept', accept);
    if (apiKey && takesOwnKeyHeader(url)) {
      all.set('x-api-key', apiKey);
      all.set('anthropic-version', '2023-06-01');
    } else if (apiKey) all.set('authorization', `Bearer ${apiKey}`);
    for (const [name, value] of Object.entries(headers)) all.set(name, value);
  } catch {
    // The platform's own error quotes the value.
    throw new Error('The key or a header holds characters that a request cannot carry.');
  }
  return Object.fromEntries(all);
}
