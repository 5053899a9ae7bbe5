/*
 * Runs a generation model at Replicate and returns the address of the resulting file, which the
 * caller has to fetch. A run is created, or an earlier one is taken up, and its status is then
 * asked for until it has ended or the time is used up. A failure to create the run ends the call,
 * while outages during polling are waited out, because the run continues without this app. Calls
 * share nothing but the options fixed in the constructor.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { MEDIA_PROVIDERS, type MediaModelRef } from '../../../lib/providers/media-models.ts';
import { cutText } from '../../../lib/text-bounds.ts';
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import { explainFetchFailure } from '../../base/fetch-bounded.ts';
import { Logger } from '../../base/logger.ts';
import { isWebPage } from '../../base/network-error.ts';
import type { MediaRun } from './media-runs.ts';

export const MEDIA_GENERATION_POLL_MS = 2_000;
const MEDIA_GENERATION_REQUEST_TIMEOUT_MS = 30_000;
const MAX_ERROR_LENGTH = 400;
const TOO_MANY_REQUESTS = 429;
const SERVER_FAULT = 500;
/**
 * With any other status, an unknown one included, polling goes on until the time is used up.
 */
const TERMINAL_STATUSES = new Set(['succeeded', 'failed', 'canceled']);

export interface MediaGenerationCall {
  ref: MediaModelRef;
  input: UnknownRecord;
  /** For the whole run, once it was accepted. */
  timeoutMs: number;
  /** To be followed in place of a new one. */
  earlier?: MediaRun | undefined;
  /** A new one was accepted. */
  onBegun?(run: MediaRun): Promise<void>;
}

/** One hosted service that runs generation models. */
export interface MediaProviderClient {
  generate(call: MediaGenerationCall): Promise<{ url: string; jobId: string | null }>;
}

interface Prediction extends MediaRun {
  status: string;
  /**
   * Its shape depends on the model; outputUrl finds the address in it.
   */
  output: unknown;
  error: string | null;
}

export interface ReplicateProviderOptions {
  token: string;
  endpoint?: string | undefined;
  fetch?: typeof fetch | undefined;
  pollMs?: number;
}

/** Starts each run and asks for it until it ends, also for a still: no film is done within one request. */
export class ReplicateProvider implements MediaProviderClient {
  readonly #token: string;
  readonly #endpoint: string;
  readonly #fetch: typeof fetch;
  readonly #pollMs: number;

  constructor({
    token,
    endpoint = MEDIA_PROVIDERS.replicate.endpoint,
    fetch: send = fetch,
    pollMs = MEDIA_GENERATION_POLL_MS,
  }: ReplicateProviderOptions) {
    this.#token = token;
    // The paths added later begin with a slash, so one at the end here would be doubled.
    this.#endpoint = endpoint.replace(/\/+$/, '');
    this.#fetch = send;
    this.#pollMs = pollMs;
  }

  async generate(call: MediaGenerationCall): Promise<{ url: string; jobId: string | null }> {
    const { earlier, onBegun, timeoutMs } = call;
    // Nothing but the address of an earlier run is known. `processing` is not a final status, so
    // #poll asks for the real one.
    const begun = earlier ? { ...earlier, status: 'processing', output: null, error: null } : await this.#create(call);
    // Awaited before polling, so the run is noted before the long wait begins. A rejection would
    // end this call although the run goes on, so the callback should handle its own errors.
    if (!earlier) await onBegun?.(begun);
    const { id, status, output, error } = await this.#poll(begun, timeoutMs);
    if (status !== 'succeeded') throw new Error(`Replicate could not run the model: ${error ?? status}${runMark(id)}`);
    const url = outputUrl(output);
    if (url === undefined)
      throw new Error(`Replicate finished the run but answered with no file this app could fetch${runMark(id)}`);
    Logger.dev(`Replicate run ${id} finished`);
    return { url, jobId: id };
  }

  async #create({ ref, input }: MediaGenerationCall): Promise<Prediction> {
    // A model is addressed by owner and name in the path, anything else by its version in the
    // body.
    const [path, body] =
      ref.kind === 'model'
        ? [`/models/${ref.owner}/${ref.name}/predictions`, { input }]
        : ['/predictions', { version: ref.version, input }];
    // Sent only once: if just the answer was lost, a second request could start and charge a
    // second run.
    const response = await this.#send(this.#endpoint + path, { method: 'POST', body: JSON.stringify(body) });
    if (!response.ok)
      throw new Error(`Replicate refused the run with HTTP ${response.status}${await errorDetail(response)}`);
    return readPrediction(await response.json());
  }

  /**
   * Returns at once, without a request, if the run had already ended when it was created.
   */
  async #poll(start: Prediction, timeoutMs: number): Promise<Prediction> {
    const statusUrl = start.statusUrl ?? `${this.#endpoint}/predictions/${start.id}`;
    let prediction = start;
    // Adds up the rounds instead of comparing clock times. A round counts for at most the pause
    // and one request timeout, by default 2 + 30 = 32 seconds, even if an hour went by because the
    // computer slept.
    let waitedMs = 0;
    while (!TERMINAL_STATUSES.has(prediction.status)) {
      const { id } = prediction;
      // Tested before each round, so an answer that arrives in the last one still counts, and the
      // limit may be passed by that one round.
      if (waitedMs >= timeoutMs)
        throw new Error(`Replicate did not finish within ${Math.round(timeoutMs / 60_000)} minutes${runMark(id)}`);
      const began = performance.now();
      // Without `ref` the timer does not keep the process alive.
      await sleep(this.#pollMs, undefined, { ref: false });
      // A failed request becomes undefined and is treated like a busy provider.
      const response = await this.#send(statusUrl, { method: 'GET' }).catch(() => undefined);
      // The computer may have slept meanwhile, and the run have ended.
      waitedMs += Math.min(performance.now() - began, this.#pollMs + MEDIA_GENERATION_REQUEST_TIMEOUT_MS);
      // The run goes on, and is paid for, while the provider has too much to do or is out of reach, maybe behind a network's page.
      const isAnswer = response && !isWebPage(response);
      // These cases pass, so the loop tries again, and since the waited time was already raised it
      // still ends. Other errors, such as 401 or 404, would not change by waiting and are thrown
      // below.
      if (!isAnswer || response.status === TOO_MANY_REQUESTS || response.status >= SERVER_FAULT) {
        await response?.body?.cancel().catch(() => undefined);
        continue;
      }
      if (!response.ok)
        throw new Error(
          `Replicate could not report the run: HTTP ${response.status}${await errorDetail(response)}${runMark(id)}`,
        );
      // The line may break in the middle of the answer.
      const answer = await response.text().catch(() => undefined);
      if (answer === undefined) continue;
      // An answer that arrived whole but is not JSON or has no status ends the call.
      const next = readPrediction(JSON.parse(answer));
      // Keeps the known id if an answer leaves it out, so that errors and the result can still
      // name the run.
      prediction = { ...next, id: next.id ?? id };
    }
    return prediction;
  }

  /**
   * Each request gets a new time limit, which covers reading the body too.
   */
  async #send(url: string, request: { method: string; body?: string }): Promise<Response> {
    try {
      return await this.#fetch(url, {
        ...request,
        headers: { authorization: `Bearer ${this.#token}`, 'content-type': 'application/json' },
        signal: AbortSignal.timeout(MEDIA_GENERATION_REQUEST_TIMEOUT_MS),
      });
    } catch (error) {
      throw explainFetchFailure(error);
    }
  }
}

/** With it a failure can be found again at the provider. */
const runMark = (id: string | null): string => (id === null ? '' : ` (run ${id})`);

/**
 * Only the status is required. Other fields of the wrong type, and empty texts, become null, while
 * the output is passed on unchecked.
 */
function readPrediction(body: unknown): Prediction {
  const record = isRecord(body) ? body : {};
  const text = (value: unknown): string | null => (typeof value === 'string' && value !== '' ? value : null);
  const status = text(record['status']);
  if (status === null) throw new Error('Replicate answered with a body this app could not read');
  return {
    id: text(record['id']),
    status,
    output: record['output'],
    error: text(record['error']),
    statusUrl: isRecord(record['urls']) ? text(record['urls']['get']) : null,
  };
}

/** A design uses one asset for each call, so the first one. */
function outputUrl(output: unknown): string | undefined {
  // An empty text counts as no address, so the search through a list goes on: `['', { url: 'a' }]`
  // gives `a`.
  if (typeof output === 'string') return output || undefined;
  if (Array.isArray(output)) {
    for (const entry of output) {
      const url = outputUrl(entry);
      if (url !== undefined) return url;
    }
    return undefined;
  }
  return isRecord(output) && typeof output['url'] === 'string' ? output['url'] || undefined : undefined;
}

/**
 * Never rejects, because it only adds to an error that is thrown anyway. The result brings its own
 * colon, or is empty, so callers append it directly.
 */
async function errorDetail(response: Response): Promise<string> {
  const text = (await response.text().catch(() => '')).replaceAll(/\s+/g, ' ').trim();
  return text === '' ? '' : `: ${text.length > MAX_ERROR_LENGTH ? `${cutText(text, MAX_ERROR_LENGTH)}...` : text}`;
}
