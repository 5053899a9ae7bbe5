/*
 * Puts typed questions about a state to the Verdane service and hands back either answers that are
 * sure enough or a status that says why there are none. A request passes the local checks, then
 * the key lookup, then the breaker, and only then goes out through `#call`, which alone records
 * what the outcome says about the service. Whatever came back is written to the audit log before
 * the caller gets it. `check` takes the same road with a fixed question but skips the breaker. A
 * change of key forgets all that was learned with the former one.
 */
import { estimateTextTokens } from '../../../lib/conversation/prompt-budget.ts';
import { errorText } from '../../../lib/error-text.ts';
import type {
  VerdaneAvailability,
  VerdaneCheck,
  VerdaneFailure,
  VerdaneKeySource,
  VerdaneStatus,
} from '../../../lib/types/verdane.ts';
import type { UnknownRecord } from '../../../lib/validation.ts';
import type { Log } from '../../base/logger.ts';
import type { VerdaneAuditLog, VerdaneThresholds } from './verdane-audit-log.ts';
import { recordVerdaneOutcome, VERDANE_AVAILABILITY_CLOSED } from './verdane-breaker.ts';
import type { ResolvedVerdaneKey, VerdaneKeyResolver } from './verdane-key-resolver.ts';
import {
  callVerdane,
  estimateVerdaneCost,
  type VerdaneAnswer,
  type VerdaneAnswered,
  type VerdaneFailed,
  type VerdaneQuestions,
} from './verdane-protocol.ts';

/**
 * The questions count towards this as well as the state. A request of exactly this size still
 * passes.
 */
const VERDANE_STATE_TOKEN_BUDGET = 30_000;
/**
 * `noul` is the floor for yes or no questions, `confidence` the one for choices and scores.
 */
const DEFAULT_THRESHOLDS: VerdaneThresholds = { noul: 0.6, confidence: 0.5 };
const CHECK_SEAM = 'connection-check';
const CHECK_STATE = { message: 'Good morning!' };
const CHECK_QUESTIONS: VerdaneQuestions = {
  greeting: {
    type: 'noul',
    instructions: 'Is `message` a greeting?',
    criteria: { true: 'It greets somebody.', false: 'It says something else.' },
  },
};

const NO_ADDRESS = 'This build names no address for the Verdane service (RERORUV_VERDANE_URL), so nothing is sent.';

export interface VerdaneDecisionRequest {
  /** Who asks, for the audit log. */
  seam: string;
  state: UnknownRecord;
  questions: VerdaneQuestions;
  thresholds?: VerdaneThresholds;
  threadId?: string;
  timeoutMs?: number;
  /** Ends the call, which then says nothing about the service. */
  signal?: AbortSignal;
}

/**
 * The answers come only with `answered`. An unsure decision gives its reason and not the answers,
 * which are found in the audit log.
 */
export type VerdaneDecisionResult = Omit<VerdaneAnswered, 'retryAfterMs'> | { status: VerdaneFailure; detail?: string };

interface Options {
  /** Undefined when the build names none. */
  address: string | undefined;
  keys: VerdaneKeyResolver;
  audit: VerdaneAuditLog;
  log: Log;
  now?: () => number;
}

/** The app's one client of the outside service that answers typed questions. It fails with a status, never with an error. */
export class VerdaneDecisionService {
  readonly #options: Options;
  readonly #now: () => number;
  /**
   * One state for `check` and `decide`, whichever key a call used. It lives in memory, so a new
   * instance starts without a pause.
   */
  #availability = VERDANE_AVAILABILITY_CLOSED;
  /**
   * Set by an answered call and kept through later failures, until the key changes.
   */
  #verified: { at: number; model: string } | undefined;
  #lastFailure: VerdaneStatus['lastFailure'];
  /** Counts the keys: what became of a call with a former one says nothing about this one. */
  #keyVersion = 0;

  constructor(options: Options) {
    this.#options = options;
    this.#now = options.now ?? Date.now;
  }

  async getStatus(): Promise<VerdaneStatus> {
    const key = await this.#options.keys.resolve();
    return this.#describe(key?.source ?? null, key?.detail);
  }

  async setKey(value: string): Promise<VerdaneStatus> {
    await this.#options.keys.store(value);
    // Comes after the store, so a key that could not be saved leaves the former findings in place.
    this.#resetVerification();
    return this.getStatus();
  }

  /** A key from elsewhere stays in force. */
  async clearKey(): Promise<VerdaneStatus> {
    await this.#options.keys.clear();
    this.#resetVerification();
    return this.getStatus();
  }

  /** The user's own test, which also asks a service that is being left alone. */
  async check(): Promise<VerdaneCheck> {
    const { address, keys, log } = this.#options;
    if (!address) return { ok: false, status: 'not-configured', detail: NO_ADDRESS };
    // No thread is passed, so a key given to one conversation is not what gets tested.
    const key = await keys.resolve();
    if (!key) return { ok: false, status: 'not-configured', detail: 'No Verdane API key is configured.' };
    const request = { seam: CHECK_SEAM, state: CHECK_STATE, questions: CHECK_QUESTIONS };
    // `openUntil` is not looked at here, but the outcome is recorded as for any call: an answer
    // ends the pause, and another refusal doubles it.
    const outcome = await this.#call(address, key, request);
    if (outcome.status === 'answered') {
      // The answer itself is not judged. That it can be read is enough, hence the empty list of
      // failed questions.
      await this.#keepAnswer(request, outcome, DEFAULT_THRESHOLDS, []);
      const { model, latencyMs, usage } = outcome;
      return { ok: true, model, latencyMs, ...(usage && { usage }) };
    }
    const { status, detail, requestId } = outcome;
    log.dev('Verdane connection check failed:', { status, detail });
    await this.#keepFailure(request, outcome, DEFAULT_THRESHOLDS);
    return { ok: false, status, detail, ...(requestId && { requestId }) };
  }

  /**
   * Nothing thrown gets past this method. An aborted call ends here too, as `invalid-response`
   * with the reason of the abort, and is not logged because the caller wanted it.
   */
  async decide(request: VerdaneDecisionRequest): Promise<VerdaneDecisionResult> {
    try {
      return await this.#decide(request);
    } catch (error) {
      if (!request.signal?.aborted) this.#options.log.dev('Verdane decision failed unexpectedly:', error);
      return { status: 'invalid-response', detail: errorText(error) };
    }
  }

  async #decide(request: VerdaneDecisionRequest): Promise<VerdaneDecisionResult> {
    const { address, keys, log } = this.#options;
    const { questions, thresholds = DEFAULT_THRESHOLDS } = request;
    // The local checks come first: they need neither key nor network, and a malformed request gets
    // the same result whatever state the service is in.
    const refusal = refusalOf(questions);
    if (refusal) {
      log.dev('Verdane decision rejected locally:', refusal);
      return { status: 'invalid-response', detail: refusal };
    }
    const tokens = estimateRequestTokens(request);
    if (tokens > VERDANE_STATE_TOKEN_BUDGET)
      return {
        status: 'over-budget',
        detail: `Verdane state is roughly ${tokens} tokens, above the ${VERDANE_STATE_TOKEN_BUDGET} budget`,
      };
    if (!address) return { status: 'not-configured', detail: NO_ADDRESS };
    const key = await keys.resolve(request.threadId);
    if (!key) return { status: 'not-configured' };
    // Asked after the key lookup, so a missing key is reported as such even during a pause. The
    // pause is over at `openUntil` itself.
    if (this.#now() < this.#availability.openUntil) return { status: 'cooling-down' };

    const outcome = await this.#call(address, key, request);
    if (outcome.status !== 'answered') {
      await this.#keepFailure(request, outcome, thresholds);
      return { status: outcome.status, detail: outcome.detail };
    }
    // One unsure answer is enough to withhold them all.
    const failed = Object.entries(outcome.answers)
      .filter(([, answer]) => !isSure(answer, thresholds))
      .map(([id]) => id);
    await this.#keepAnswer(request, outcome, thresholds, failed);
    return failed.length === 0
      ? outcome
      : {
          status: 'below-threshold',
          detail: `Verdane answered below the confidence floor for: ${failed.join(', ')}`,
        };
  }

  /**
   * Sends the request and learns from it. `callVerdane` rejects when it is aborted, and then
   * nothing below it runs, so an abort changes neither the breaker nor the status.
   */
  async #call(
    address: string,
    { value }: ResolvedVerdaneKey,
    { state, questions, timeoutMs, signal }: VerdaneDecisionRequest,
  ): Promise<VerdaneAnswered | VerdaneFailed> {
    // Has to be read before the wait, as the key may be changed while the call is under way.
    const version = this.#keyVersion;
    const outcome = await callVerdane({ address, key: value, state, questions, timeoutMs, signal });
    // The caller still gets its outcome, but a late refusal of the old key must not close the
    // service off for the new one.
    if (version !== this.#keyVersion) return outcome;
    const now = this.#now();
    if (outcome.status === 'answered') {
      this.#availability = recordVerdaneOutcome(this.#availability, 'answered', now);
      this.#verified = { at: now, model: outcome.model };
      // Without this the status would go on telling of a failure that is over.
      this.#lastFailure = undefined;
    } else {
      const { status, detail, requestId, retryAfterMs } = outcome;
      this.#availability = recordVerdaneOutcome(this.#availability, status, now, retryAfterMs);
      this.#lastFailure = { status, detail, ...(requestId && { requestId }), at: now };
    }
    return outcome;
  }

  /**
   * Logs the types of the questions and the answers, but neither the state nor the wording of the
   * questions. The cost is there only when the service reported its usage.
   */
  #keepAnswer(
    { seam, threadId, questions }: VerdaneDecisionRequest,
    { answers, model, requestId, latencyMs, usage }: VerdaneAnswered,
    thresholds: VerdaneThresholds,
    failed: string[],
  ): Promise<void> {
    return this.#options.audit.append({
      at: this.#now(),
      seam,
      ...(threadId && { threadId }),
      status: failed.length > 0 ? 'below-threshold' : 'answered',
      model,
      ...(requestId && { requestId }),
      latencyMs,
      questions: typesOf(questions),
      answers,
      thresholds,
      ...(failed.length > 0 && { failed }),
      ...(usage && { usage, costUsd: estimateVerdaneCost(usage) }),
    });
  }

  /**
   * Logs a call that went out and failed. Refusals made locally and calls held back by the breaker
   * do not come here.
   */
  #keepFailure(
    { seam, threadId, questions }: VerdaneDecisionRequest,
    { status, detail, requestId, latencyMs }: VerdaneFailed,
    thresholds: VerdaneThresholds,
  ): Promise<void> {
    return this.#options.audit.append({
      at: this.#now(),
      seam,
      ...(threadId && { threadId }),
      status,
      ...(requestId && { requestId }),
      latencyMs,
      questions: typesOf(questions),
      thresholds,
      detail,
    });
  }

  /**
   * Puts the status together from the key just looked up and from what the last calls left behind.
   * The key itself is not part of it, only its source.
   */
  #describe(source: VerdaneKeySource | null, detail: string | undefined): VerdaneStatus {
    return {
      hasAddress: Boolean(this.#options.address),
      hasKey: source !== null,
      keySource: source,
      ...(detail && { keySourceDetail: detail }),
      availability: this.#availabilityFor(source),
      verified: this.#verified !== undefined,
      secureStorageAvailable: this.#options.keys.isStorageAvailable(),
      ...(this.#verified && { model: this.#verified.model, verifiedAt: this.#verified.at }),
      ...(this.#lastFailure && { lastFailure: this.#lastFailure }),
    };
  }

  /** Tells of the last call, not of how long the service is left alone. */
  #availabilityFor(source: VerdaneKeySource | null): VerdaneAvailability {
    if (source === null || !this.#options.address) return 'unconfigured';
    // A failure stays visible after its pause has run out, until a call is answered or the key
    // changes. Others, such as `invalid-response`, show in `lastFailure` alone and leave the word
    // to `#verified`.
    const failure = this.#lastFailure?.status;
    if (failure === 'rejected' || failure === 'rate-limited' || failure === 'unavailable') return failure;
    return this.#verified ? 'ready' : 'unverified';
  }

  #resetVerification(): void {
    // Calls under way see the new number when they return and keep their outcome to themselves.
    this.#keyVersion += 1;
    this.#verified = undefined;
    this.#lastFailure = undefined;
    this.#availability = VERDANE_AVAILABILITY_CLOSED;
  }
}

/** The address of the service, to which the key is only sent where nobody can read it on the way. */
export function verdaneAddress(setting: string | undefined, log: Log): string | undefined {
  if (!setting) return undefined;
  // Gives null for text that is no address, where the constructor would throw. `hostname` keeps
  // the brackets of an IPv6 address, hence `[::1]`.
  const url = URL.parse(setting);
  const isLoopback = url !== null && ['127.0.0.1', '[::1]', 'localhost'].includes(url.hostname);
  if (url?.protocol === 'https:' || (url?.protocol === 'http:' && isLoopback)) return url.href;
  log.error('The address of the Verdane service is not used: it must begin with https.');
  return undefined;
}

/**
 * Measures the JSON text of state and questions together, which is close to the body that is sent.
 */
export function estimateRequestTokens({
  state,
  questions,
}: Pick<VerdaneDecisionRequest, 'state' | 'questions'>): number {
  return estimateTextTokens(JSON.stringify({ state, questions }));
}

/**
 * Names the first thing that makes the questions unanswerable, or gives undefined when they can be
 * sent.
 */
function refusalOf(questions: VerdaneQuestions): string | undefined {
  const entries = Object.entries(questions);
  if (entries.length === 0) return 'A decision needs at least one question';
  for (const [id, { type, instructions, criteria }] of entries) {
    if (instructions.trim() === '') return `The question "${id}" has no instructions`;
    // A yes or no question has its two criteria by type. For a score the keys are the places in
    // the list, so an empty list is caught as well.
    if (type !== 'noul' && Object.keys(criteria).length === 0) return `The question "${id}" offers nothing to choose`;
  }
  return undefined;
}

/** A clear no is as sure as a clear yes. */
function isSure(answer: VerdaneAnswer, { noul, confidence }: VerdaneThresholds): boolean {
  // With a floor of 0.6, a `noul` of 0.1 counts as 0.9 and passes, while all between 0.4 and 0.6
  // is unsure. A floor of 0.5 or less lets each answer through.
  return answer.type === 'noul' ? Math.max(answer.noul, 1 - answer.noul) >= noul : answer.confidence >= confidence;
}

function typesOf(questions: VerdaneQuestions): Record<string, VerdaneQuestions[string]['type']> {
  return Object.fromEntries(Object.entries(questions).map(([id, { type }]) => [id, type]));
}
