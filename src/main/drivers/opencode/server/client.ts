import { type IncomingMessage, request } from 'node:http';
import { text } from 'node:stream/consumers';
import { parseJson } from '../../../../lib/formats/parse-json.ts';
import { isRecord } from '../../../../lib/validation.ts';
import { recordOf, textOf } from '../../../../lib/wire-readers.ts';

export const BASIC_AUTH_USER = 'opencode';
const DEFAULT_TIMEOUT_MS = 15_000;
const LIFE_TIMEOUT_MS = 10_000;
const MAX_MESSAGE_LENGTH = 500;
const MAX_CAUSES = 5;

export interface RequestOptions {
  method?: 'GET' | 'POST' | 'PATCH' | 'DELETE';
  body?: unknown;
  headers?: Record<string, string>;
  /** 0 for none. */
  timeoutMs?: number;
  signal?: AbortSignal | undefined;
}

/** An answer with a status outside 200 to 299. */
export class OpenCodeRequestError extends Error {
  override readonly name = 'OpenCodeRequestError';
  readonly status: number;
  /** The kind of error that the answer names. */
  readonly tag: string | undefined;

  constructor(status: number, tag: string | undefined, message: string) {
    super(message);
    this.status = status;
    this.tag = tag;
  }
}

/**
 * Speaks to one server. Not through `fetch`, which gives up on an answer that takes five minutes and would use a
 * connection again for a later server on the same port.
 */
export class OpenCodeClient {
  readonly baseUrl: string;
  /** Hears of each request that was not answered in time. */
  onTimeout: (() => void) | undefined;
  readonly #authorization: string;

  constructor(baseUrl: string, password: string) {
    this.baseUrl = baseUrl;
    this.#authorization = `Basic ${Buffer.from(`${BASIC_AUTH_USER}:${password}`).toString('base64')}`;
  }

  /** The answer with its body unread. */
  request(path: string, { method = 'GET', body, headers, signal }: RequestOptions = {}): Promise<IncomingMessage> {
    return new Promise((resolve, reject) => {
      const all = {
        authorization: this.#authorization,
        accept: 'application/json',
        ...(body !== undefined && { 'content-type': 'application/json' }),
        ...headers,
      };
      request(this.baseUrl + path, { method, headers: all, agent: false, ...(signal && { signal }) }, resolve)
        .on('error', reject)
        .end(body === undefined ? undefined : JSON.stringify(body));
    });
  }

  /** Whether it still answers at all. However long its work takes, it sends strangers away at once. */
  async isAlive(): Promise<boolean> {
    const signal = AbortSignal.timeout(LIFE_TIMEOUT_MS);
    return this.request('/', { headers: { authorization: 'none' }, signal }).then(
      (answer) => Boolean(answer.destroy()),
      () => false,
    );
  }

  /** Undefined for an answer without a body. */
  async json(path: string, { timeoutMs = DEFAULT_TIMEOUT_MS, ...options }: RequestOptions = {}): Promise<unknown> {
    const limit = timeoutMs > 0 ? AbortSignal.timeout(timeoutMs) : undefined;
    try {
      const signal = AbortSignal.any([limit, options.signal].filter((each) => each !== undefined));
      const answer = await this.request(path, { ...options, signal });
      const body = (await text(answer)).trim();
      if (!isSuccess(answer)) throw errorFromAnswer(answer.statusCode ?? 0, body, path);
      return body === '' ? undefined : JSON.parse(body);
    } catch (error) {
      if (limit?.aborted) {
        this.onTimeout?.();
        throw new Error(`OpenCode did not answer within ${timeoutMs / 1000} s`, { cause: error });
      }
      // The parser quotes the text, and some answers hold the user's keys.
      throw error instanceof SyntaxError
        ? new Error(`OpenCode answered ${path} with something that is no JSON`)
        : error;
    }
  }
}

export function isSuccess({ statusCode = 0 }: IncomingMessage): boolean {
  return statusCode >= 200 && statusCode < 300;
}

export function hasStatus(error: unknown, ...statuses: number[]): boolean {
  return error instanceof OpenCodeRequestError && statuses.includes(error.status);
}

export function isConnectionRefused(failure: unknown): boolean {
  for (let link = failure, seen = 0; seen < MAX_CAUSES && isRecord(link); link = link['cause'], seen++)
    if (link['code'] === 'ECONNREFUSED') return true;
  return false;
}

/** A path whose values are each one segment, whatever they hold. */
export function route(pieces: TemplateStringsArray, ...values: string[]): string {
  return String.raw(pieces, ...values.map(encodeURIComponent));
}

function errorFromAnswer(status: number, body: string, path: string): OpenCodeRequestError {
  const parsed = parseJson(body);
  const error = isRecord(parsed) ? parsed : {};
  const stated = textOf(error, 'message') ?? textOf(recordOf(error, 'data') ?? {}, 'message');
  const message = (stated ?? body).slice(0, MAX_MESSAGE_LENGTH) || `${path} failed`;
  return new OpenCodeRequestError(status, textOf(error, '_tag', 'name'), message);
}
