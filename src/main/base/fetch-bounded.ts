import { explainConnection } from '../../lib/connection-failure.ts';
import { namingProxy } from './proxy-settings.ts';

const MAX_REDIRECTS = 10;
const REDIRECTS = new Set([301, 302, 303, 307, 308]);

export interface FetchBoundedOptions {
  maxBytes: number;
  timeoutMs: number;
  /** Asked about the address and about every one it redirects to. */
  admit?: (url: string) => boolean | Promise<boolean>;
  headers?: Readonly<Record<string, string>>;
  /** Makes the request a POST. */
  body?: string;
  signal?: AbortSignal;
  /** The start of a longer body is of no use, so one that is announced as longer isn't read at all. */
  wholeOnly?: boolean;
}

export interface BoundedResponse {
  /** Where the redirects ended. */
  url: string;
  status: number;
  statusText: string;
  headers: Headers;
  body: Buffer;
  /** The body goes on. */
  truncated: boolean;
}

/** Gets a web address, but never more than so many bytes. Fails with a sentence when there is no answer in time. */
export async function fetchBounded(url: string, options: FetchBoundedOptions): Promise<BoundedResponse> {
  const timeout = AbortSignal.timeout(options.timeoutMs);
  const signal = options.signal === undefined ? timeout : AbortSignal.any([timeout, options.signal]);
  try {
    return await follow(new URL(url), options, signal);
  } catch (error) {
    if (timeout.aborted && options.signal?.aborted !== true)
      throw new Error(`There was no answer within ${options.timeoutMs / 1_000} seconds`, { cause: error });
    throw explainFetchFailure(error);
  }
}

/** What went wrong stands only in the cause of a failed fetch. */
export function explainFetchFailure(error: unknown): unknown {
  if (!(error instanceof TypeError && error.cause instanceof Error) || error.cause.message === '') return error;
  let { cause } = error;
  while (cause.cause instanceof Error && cause.cause.message !== '') cause = cause.cause;
  return new Error(explainConnection(namingProxy(cause.message)) ?? cause.message, { cause: error });
}

/** Of two names that differ only in case, the later stands. */
export function sendableHeaders(values: Readonly<Record<string, string>>): Headers {
  const headers = new Headers();
  for (const [name, value] of Object.entries(values)) {
    try {
      headers.set(name, value);
    } catch {
      // The refusal of `Headers` repeats the value, which may be a secret.
      throw new Error(`The header ${name} holds characters that cannot be sent`);
    }
  }
  return headers;
}

async function follow(start: URL, options: FetchBoundedOptions, signal: AbortSignal): Promise<BoundedResponse> {
  let address = start;
  let { body } = options;
  for (let hop = 0; hop <= MAX_REDIRECTS; hop += 1) {
    if (address.protocol !== 'http:' && address.protocol !== 'https:')
      throw new Error(`Only web addresses can be fetched, not ${address.protocol}`);
    if ((await options.admit?.(address.href)) === false)
      throw new Error(`The address ${address.origin} is not allowed`);
    // Credentials are for the first host alone.
    const headers = address.origin === start.origin ? { ...options.headers } : {};
    const response = await fetch(address, {
      headers: sendableHeaders(headers),
      ...(body !== undefined && { method: 'POST', body }),
      redirect: 'manual',
      signal,
    });
    const location = REDIRECTS.has(response.status) ? response.headers.get('location') : null;
    if (location === null)
      return {
        url: address.href,
        status: response.status,
        statusText: response.statusText,
        headers: response.headers,
        ...(await readBody(response, options)),
      };
    await response.body?.cancel();
    address = new URL(location, address);
    if (response.status < 307) body = undefined;
  }
  throw new Error('The address redirects too often');
}

async function readBody(
  response: Response,
  { maxBytes, wholeOnly = false }: FetchBoundedOptions,
): Promise<Pick<BoundedResponse, 'body' | 'truncated'>> {
  if (wholeOnly && Number(response.headers.get('content-length')) > maxBytes) {
    await response.body?.cancel();
    return { body: Buffer.alloc(0), truncated: true };
  }
  const chunks: Uint8Array[] = [];
  let room = maxBytes;
  // Leaving the loop ends the download.
  for await (const chunk of response.body ?? []) {
    chunks.push(chunk.subarray(0, room));
    if (chunk.length > room) return { body: Buffer.concat(chunks), truncated: true };
    room -= chunk.length;
  }
  return { body: Buffer.concat(chunks), truncated: false };
}
