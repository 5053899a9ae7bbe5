/*
 * Asks an endpoint for its list of models and turns the answer into records of id, name and, where
 * told, context window. A call settles the URL, looks for a list kept under that URL, key and
 * headers, and goes to the network when there is none, it is too old or the caller forces it. The
 * pages are fetched one after another, joined and parsed together, so duplicates across pages fall
 * out. A refusal becomes an error whose text tells the user what to do next. The lists live in the
 * instance, so callers must share one to profit from them.
 */
import { PAGE_ANSWERED } from '../../../lib/connection-failure.ts';
import { MAX_PROVIDER_MODELS } from '../../../lib/providers/base-url-provider-rules.ts';
import { errorText } from '../../../lib/error-text.ts';
import { parseJson } from '../../../lib/formats/parse-json.ts';
import { llamaCppAddressableModelId } from '../../../lib/local-ai/llama-cpp.ts';
import { classifyProviderIssue, extractProviderErrorEnvelope } from '../../../lib/providers/provider-issue.ts';
import { redact } from '../../../lib/secrets/redaction.ts';
import { cutText } from '../../../lib/text-bounds.ts';
import type { DiscoveredModel } from '../../../lib/types/providers/base-url-provider.ts';
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import { listOf, recordOf, textOf } from '../../../lib/wire-readers.ts';
import type { BoundedResponse } from '../../base/fetch-bounded.ts';
import {
  type EndpointAccess,
  EndpointTimeoutError,
  getEndpoint,
  isSuccess,
  resolveRoute,
  statusLine,
} from './endpoint.ts';

const LIST_LIFETIME_MS = 24 * 60 * 60_000;
const TIMEOUT_MS = 15_000;
const MAX_REASON_LENGTH = 300;
const MAX_LIST_BYTES = 16 * 1_048_576;
/**
 * Counts the first page too, so at most 49 requests follow it, each with a timeout of its own.
 */
const MOST_PAGES = 50;

export interface DiscoveryOptions extends EndpointAccess {
  modelsPath?: string | undefined;
  /** Asks although the list is known. */
  force?: boolean | undefined;
  /** The agent that keeps the provider's key to itself. */
  keeper?: string | undefined;
}

/** Reads which models an endpoint serves, and remembers that for a day. */
export class ModelDiscovery {
  /**
   * The key and the headers are part of the map's key, since an endpoint may show other models to
   * another account.
   */
  readonly #lists = new Map<string, { fetchedAt: number; models: DiscoveredModel[] }>();
  readonly #timeoutMs: number;

  constructor(timeoutMs = TIMEOUT_MS) {
    this.#timeoutMs = timeoutMs;
  }

  async discoverBaseUrlModels(baseURL: string, options: DiscoveryOptions = {}): Promise<DiscoveredModel[]> {
    const { apiKey, headers, modelsPath, force } = options;
    const url = resolveModelsUrl(baseURL, modelsPath);
    const key = JSON.stringify([url, apiKey, headers]);
    const known = this.#lists.get(key);
    // The kept array itself is returned, not a copy, so a caller that changes it changes what
    // later calls get. Forcing skips this lookup, but the new list is still stored below.
    if (!force && known && Date.now() - known.fetchedAt < LIST_LIFETIME_MS) return known.models;
    const first = await this.#fetch(url, options);
    const pages = [first];
    // Anthropic tells 20 models at a time.
    for (let last = lastOf(first); last !== undefined && pages.length < MOST_PAGES;) {
      const next = new URL(url);
      next.searchParams.set('after_id', last);
      // Some say that there is more, and have no way to it.
      const page = await this.#fetch(next.href, options).catch(() => undefined);
      pages.push(page);
      // An endpoint that ignores after_id gives the same last id again; stopping there avoids
      // fetching one page over and over up to the limit.
      last = lastOf(page) === last ? undefined : lastOf(page);
    }
    const models = parseModelsResponse(pages.flatMap(extractModelList));
    // A later page that failed stands here as undefined: the models found so far are returned but
    // not remembered, so the next call asks anew.
    if (pages.at(-1) !== undefined) this.#lists.set(key, { fetchedAt: Date.now(), models });
    return models;
  }

  async #fetch(url: string, { apiKey, headers, keeper }: DiscoveryOptions): Promise<unknown> {
    const request = { apiKey, headers, maxBytes: MAX_LIST_BYTES, timeoutMs: this.#timeoutMs };
    // A timeout passes through unwrapped, as its message already names the URL and its class must
    // stay recognizable.
    const response = await getEndpoint(url, request).catch((cause: unknown) => {
      if (cause instanceof EndpointTimeoutError) throw cause;
      throw new Error(`${url} could not be reached: ${errorText(cause)}`, { cause });
    });
    const text = response.body.toString('utf8');
    const isPage = /^\s*</.test(text);
    if (!isSuccess(response)) {
      const advice =
        isPage && response.status !== 404 ? PAGE_ANSWERED : adviceOn(response, text, url, { apiKey, keeper });
      throw new Error(`Model discovery failed: ${statusLine(response)}. ${advice}`);
    }
    // A body cut off at the byte limit counts as no list, rather than passing for a complete one.
    const body = response.truncated ? undefined : parseJson(text);
    if (body === undefined)
      throw new Error(`${url} did not answer with a list of models.${isPage ? ` ${PAGE_ANSWERED}` : ''}`);
    return body;
  }
}

/** What to do about a refusal, with the provider's own reason where it gives one. */
function adviceOn(
  { status, url }: BoundedResponse,
  text: string,
  asked: string,
  { apiKey, keeper }: DiscoveryOptions,
): string {
  const { origin } = new URL(url);
  if (origin !== new URL(asked).origin) return `The address leads on to ${origin}, which gets no key. Enter that one.`;
  const { message } = extractProviderErrorEnvelope(text);
  // Some repeat the key, which may have any form.
  const said = redact(apiKey ? message.replaceAll(apiKey, '…') : message);
  // A message equal to the whole body is no separate reason and is left out. The key was replaced
  // before this cut, because a cut could leave a piece of it that no longer matches.
  const reason = message === text ? '' : ` It says: ${cutText(said, MAX_REASON_LENGTH, '…')}`;
  if (classifyProviderIssue(text, status) === 'authentication') {
    if (!apiKey && keeper) return `The provider wants its key, which only ${keeper} can read. Add a model by its id.`;
    return `${apiKey ? 'The provider refused the key.' : 'The provider wants a key.'}${reason}`;
  }
  return status === 404 ? `Check the address; many end in /v1.${reason}` : `The provider refused the request.${reason}`;
}

/**
 * Without a path of its own the list lies below the base path: /v1/ becomes /v1/models, and a
 * query in the base URL stays.
 */
function resolveModelsUrl(baseURL: string, modelsPath: string | undefined): string {
  if (modelsPath?.trim()) return resolveRoute(baseURL, modelsPath.trim());
  const url = new URL(resolveRoute(baseURL, ''));
  url.pathname = `${url.pathname.replace(/\/+$/, '')}/models`;
  return url.href;
}

/**
 * Takes a whole answer or an array of entries already joined. Entries without a usable id are
 * skipped, and of two with the same id the first wins.
 */
export function parseModelsResponse(body: unknown): DiscoveredModel[] {
  const models = new Map<string, DiscoveredModel>();
  for (const entry of extractModelList(body).filter(isRecord)) {
    if (models.size === MAX_PROVIDER_MODELS) break;
    const id = llamaCppAddressableModelId(textOf(entry, 'id') ?? '');
    if (id === '' || models.has(id)) continue;
    const name = llamaCppAddressableModelId(textOf(entry, 'name', 'display_name') ?? '') || id;
    // The first field that is present decides and is checked afterwards, so a context_length given
    // as the text "8192" leaves the model without a window.
    const window = entry['context_length'] ?? entry['context_window'] ?? entry['contextWindow'] ?? ctxFromMeta(entry);
    const isWindow = typeof window === 'number' && Number.isSafeInteger(window) && window > 0;
    models.set(id, { id, name, ...(isWindow && { contextWindow: window }) });
  }
  return [...models.values()];
}

/** Of a page behind which there are more. */
const lastOf = (body: unknown): string | undefined =>
  (isRecord(body) && body['has_more'] === true && textOf(body, 'last_id')) || undefined;

function extractModelList(body: unknown): readonly unknown[] {
  if (Array.isArray(body)) return body;
  return (isRecord(body) && listOf(body, 'data', 'models')) || [];
}

/** As llama.cpp and vLLM tell it. */
function ctxFromMeta(entry: UnknownRecord): unknown {
  const meta = recordOf(entry, 'meta', 'metadata') ?? {};
  return meta['n_ctx'] ?? meta['context_length'] ?? meta['n_ctx_train'] ?? entry['max_model_len'];
}
