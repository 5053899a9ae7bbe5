/*
 * Speaks HTTP with the Verdane service: sends state and questions as JSON, and turns whatever
 * comes back into either checked answers or a failure with a status. `callVerdane` shares one time
 * limit between at most two attempts, and `attemptCall` makes each of them. Nothing from the reply
 * is taken on its word: answers must fit the questions asked, and usage and retry times must be
 * plausible numbers. The key is cut out of error texts, since these reach the log and the status.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { errorText } from '../../../lib/error-text.ts';
import { parseJson } from '../../../lib/formats/parse-json.ts';
import { cutText } from '../../../lib/text-bounds.ts';
import type { VerdaneFailure, VerdaneUsage } from '../../../lib/types/verdane.ts';
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import { explainFetchFailure } from '../../base/fetch-bounded.ts';

const DEFAULT_MODEL = 'ostrel-latest';
export const DEFAULT_TIMEOUT_MS = 8_000;
const RETRY_DELAY_MS = 400;
const DETAIL_LIMIT = 300;
const USD_PER_INPUT_TOKEN = 0.1 / 1_000_000;
const USD_PER_OUTPUT_TOKEN = 0.4 / 1_000_000;

/** A yes or no, answered with the probability of yes. */
interface NoulQuestion {
  type: 'noul';
  instructions: string;
  criteria: { true: string; false: string };
}

/** One option out of several. */
interface ChoiceQuestion {
  type: 'choice';
  instructions: string;
  /** By option id. */
  criteria: Record<string, string>;
}

/** A level; its place in the list is the score. */
interface ScoreQuestion {
  type: 'score';
  instructions: string;
  criteria: string[];
}

export type VerdaneQuestion = NoulQuestion | ChoiceQuestion | ScoreQuestion;
/** By question id, as are the answers. */
export type VerdaneQuestions = Record<string, VerdaneQuestion>;

export type VerdaneAnswer =
  | { type: 'noul'; noul: number }
  | { type: 'choice'; choice: string; probabilities: Record<string, number>; confidence: number }
  | {
      type: 'score';
      score: number;
      legend: Record<string, string>;
      probabilities: Record<string, number>;
      confidence: number;
    };
export type VerdaneAnswers = Record<string, VerdaneAnswer>;

export interface VerdaneCall {
  address: string;
  key: string;
  state: UnknownRecord;
  questions: VerdaneQuestions;
  /** For both attempts together. */
  timeoutMs?: number | undefined;
  signal?: AbortSignal | undefined;
}

export interface VerdaneAnswered {
  status: 'answered';
  answers: VerdaneAnswers;
  model: string;
  requestId?: string;
  usage?: VerdaneUsage;
  latencyMs: number;
}

export interface VerdaneFailed {
  status: VerdaneFailure;
  detail: string;
  requestId?: string;
  latencyMs: number;
  retryAfterMs?: number;
  /** It used up its time, so there is none for another attempt. */
  timedOut?: true;
}

/**
 * One call. A service that could not be reached, or failed by itself, is asked once more in the time that is left. Rejects only
 * when it is aborted.
 */
export async function callVerdane(call: VerdaneCall): Promise<VerdaneAnswered | VerdaneFailed> {
  const { timeoutMs = DEFAULT_TIMEOUT_MS } = call;
  const startedAt = performance.now();
  const elapsed = (): number => Math.round(performance.now() - startedAt);
  const first = await attemptCall(call, timeoutMs);
  // Only an outage is worth asking again. A refusal or a rate limit would be met a second time,
  // and after a timeout no time is left.
  if (first.status !== 'unavailable' || first.timedOut) return first;
  // Rejects when the caller aborts during the pause, so no second request is sent.
  await sleep(RETRY_DELAY_MS, undefined, { signal: call.signal });
  // Of 8,000 ms, a first attempt that failed after 1,000 and the pause of 400 leave 6,600. With a
  // limit of 400 ms or less nothing is left, and the first failure stands.
  const timeLeft = timeoutMs - elapsed();
  if (timeLeft <= 0) return first;
  const second = await attemptCall(call, timeLeft);
  // A second outage reports the time of both attempts and the pause, any other outcome only that
  // of its own attempt.
  return second.status === 'unavailable' ? { ...second, latencyMs: elapsed() } : second;
}

async function attemptCall(
  { address, key, state, questions, signal }: VerdaneCall,
  timeoutMs: number,
): Promise<VerdaneAnswered | VerdaneFailed> {
  const startedAt = performance.now();
  const elapsed = (): number => Math.round(performance.now() - startedAt);
  // Started before the request and also in force while the body is read, so a reply that stalls
  // halfway ends as well.
  const timeout = AbortSignal.timeout(timeoutMs);
  try {
    const response = await fetch(address, {
      method: 'POST',
      headers: { authorization: `Bearer ${key}`, 'content-type': 'application/json' },
      body: JSON.stringify({ state, model: DEFAULT_MODEL, questions }),
      // The key is for this address alone.
      redirect: 'manual',
      signal: signal ? AbortSignal.any([timeout, signal]) : timeout,
    });
    // Measured when the headers have arrived, before the body is read.
    const latencyMs = elapsed();
    const id = response.headers.get('x-verdane-request-id');
    const requestId = id ? { requestId: id } : {};
    const body = await response.text();
    // A redirect lands here too, as it is not followed, and becomes `invalid-response`.
    if (!response.ok) {
      const retryAfterMs = readRetryAfter(response.headers.get('retry-after'));
      return {
        status: statusOf(response.status),
        // A refusal may repeat what it refuses.
        detail: readErrorDetail(body.replaceAll(key, '…')),
        ...requestId,
        latencyMs,
        ...(retryAfterMs !== undefined && { retryAfterMs }),
      };
    }
    const invalid = (detail: string): VerdaneFailed => ({
      status: 'invalid-response',
      detail,
      ...requestId,
      latencyMs,
    });
    const payload = parseJson(body);
    if (payload === undefined) return invalid('Verdane returned a body that is not JSON');
    const answers = readAnswers(payload, questions);
    if (!answers || !isRecord(payload))
      return invalid('Verdane returned an answer that does not match the questions asked');
    const usage = readUsage(payload['usage']);
    const { model } = payload;
    return {
      status: 'answered',
      answers,
      model: typeof model === 'string' && model !== '' ? model : DEFAULT_MODEL,
      ...requestId,
      ...(usage && { usage }),
      latencyMs,
    };
  } catch (error) {
    // Has to come first: an abort by the caller is thrown on and must not pass for an outage,
    // which would count against the service.
    signal?.throwIfAborted();
    if (timeout.aborted)
      return {
        status: 'unavailable',
        detail: `Verdane did not answer within ${timeoutMs} ms`,
        latencyMs: elapsed(),
        timedOut: true,
      };
    const reason = errorText(explainFetchFailure(error)).replaceAll(key, '…');
    return { status: 'unavailable', detail: `Verdane could not be reached: ${reason}`, latencyMs: elapsed() };
  }
}

/**
 * The status decides what follows: `unavailable` is asked again, `rejected` closes the service off
 * for longer each time, and `invalid-response` leaves the breaker as it was.
 */
function statusOf(httpStatus: number): VerdaneFailure {
  if (httpStatus >= 500) return 'unavailable';
  if (httpStatus === 429) return 'rate-limited';
  // Switched off for this account, which is no fault of the key.
  if (httpStatus === 410) return 'disabled';
  return httpStatus >= 400 ? 'rejected' : 'invalid-response';
}

/** Nothing when one of the questions has no readable answer. */
export function readAnswers(payload: unknown, questions: VerdaneQuestions): VerdaneAnswers | undefined {
  const given = isRecord(payload) ? payload['answers'] : undefined;
  if (!isRecord(given)) return undefined;
  const answers: VerdaneAnswers = {};
  // Goes by the questions, not by the reply, so an answer nobody asked for is left out.
  for (const [id, question] of Object.entries(questions)) {
    const answer = readAnswer(question, given[id]);
    if (!answer) return undefined;
    answers[id] = answer;
  }
  return answers;
}

function readAnswer(question: VerdaneQuestion, value: unknown): VerdaneAnswer | undefined {
  // An answer of another type than its question is worth nothing, even if it could be read.
  if (!isRecord(value) || value['type'] !== question.type) return undefined;
  if (question.type === 'noul') {
    const { noul } = value;
    return isWithin(noul, 1) ? { type: 'noul', noul } : undefined;
  }
  const probabilities = valuesOfType(value['probabilities'], (each) => typeof each === 'number');
  // Without a stated confidence the highest probability stands in: 0.8 for `{ s0: 0.8, none: 0.2
  // }`. With no probabilities either, `Math.max` gives -Infinity and the answer is turned down.
  const confidence = value['confidence'] ?? Math.max(...Object.values(probabilities));
  if (!isWithin(confidence, 1)) return undefined;
  if (question.type === 'choice') {
    const { choice } = value;
    // `hasOwn` keeps inherited names such as `toString` from passing as an option.
    const isOffered = typeof choice === 'string' && Object.hasOwn(question.criteria, choice);
    return isOffered ? { type: 'choice', choice, probabilities, confidence } : undefined;
  }
  const { score } = value;
  // Three levels allow 0 to 2, and a score between two levels, such as 1.5, is accepted.
  if (!isWithin(score, Math.max(0, question.criteria.length - 1))) return undefined;
  const legend = valuesOfType(value['legend'], (each) => typeof each === 'string');
  return { type: 'score', score, legend, probabilities, confidence };
}

/**
 * Finds the most telling text in an error body: `detail` itself, then its `message` or
 * `error_type`, then the outer `message`. A body that has none of them, such as a plain `busy`, is
 * quoted as it is, up to the limit.
 */
export function readErrorDetail(body: string): string {
  const payload = parseJson(body);
  const { detail, message } = isRecord(payload) ? payload : {};
  const said = [detail, ...(isRecord(detail) ? [detail['message'], detail['error_type']] : []), message].find(
    (text) => typeof text === 'string',
  );
  return cutText(said ?? (body.trim() || 'Verdane returned an empty error body'), DETAIL_LIMIT);
}

/**
 * 50 tokens in and 4 out come to 0.000005 + 0.0000016 = 0.0000066 dollars.
 */
export function estimateVerdaneCost({ inputTokens, outputTokens }: VerdaneUsage): number {
  return inputTokens * USD_PER_INPUT_TOKEN + outputTokens * USD_PER_OUTPUT_TOKEN;
}

function readUsage(value: unknown): VerdaneUsage | undefined {
  if (!isRecord(value)) return undefined;
  // Both spellings are understood. If either count is missing or no sensible number, the usage is
  // left out as a whole, and the answer still counts.
  const inputTokens = value['inputTokens'] ?? value['input_tokens'];
  const outputTokens = value['outputTokens'] ?? value['output_tokens'];
  return isWithin(inputTokens, Number.MAX_SAFE_INTEGER) && isWithin(outputTokens, Number.MAX_SAFE_INTEGER)
    ? { inputTokens, outputTokens }
    : undefined;
}

/** Seconds, or the time of day. */
function readRetryAfter(value: string | null): number | undefined {
  if (value === null) return undefined;
  // `30` becomes 30,000 ms, and a date becomes the time from now until then.
  const ms = /^\s*\d+\s*$/.test(value) ? Number(value) * 1_000 : Date.parse(value) - Date.now();
  // A date in the past or unreadable text counts as no hint, so the breaker falls back to its own
  // pause.
  return Number.isFinite(ms) && ms >= 0 ? ms : undefined;
}

function isWithin(value: unknown, most: number): value is number {
  // NaN fails both comparisons and is turned down with the rest.
  return typeof value === 'number' && value >= 0 && value <= most;
}

/**
 * Keeps the entries of the wanted type and drops the others without a word. Anything but a record
 * gives an empty one.
 */
function valuesOfType<T>(value: unknown, isWanted: (each: unknown) => each is T): Record<string, T> {
  const entries = Object.entries(isRecord(value) ? value : {});
  return Object.fromEntries(entries.filter((entry): entry is [string, T] => isWanted(entry[1])));
}
