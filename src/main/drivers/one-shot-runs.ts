/*
 * Puts one prompt to a list of models, each in a session that is deleted afterwards, and returns
 * the first answer that passes validation along with a record of every attempt. Failures feed a
 * shared store of verdicts, which later runs read to skip models that would refuse again. How long
 * a verdict holds and whether it covers one model or a whole provider depends on the kind of
 * failure. The cheap-model request and the ping are thin layers over such a run, which they
 * receive as a function.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { textOfParts } from '../../lib/conversation/text-of-parts.ts';
import { untilAborted } from '../../lib/async/timing.ts';
import { errorText } from '../../lib/error-text.ts';
import {
  classifyProviderIssue,
  isUsageResetWaitIssue,
  parseUsageResetAt,
  presentProviderError,
} from '../../lib/providers/provider-issue.ts';
import type { ProviderIssue } from '../../lib/providers/provider-issue.ts';
import { cutText } from '../../lib/text-bounds.ts';
import type { AgentMessage } from '../../lib/types/agent-message.ts';
import type {
  CheapModelRequest,
  CheapModelResult,
  ModelCandidate,
  TitleAttempt,
  TurnSendOptions,
} from '../../lib/types/driver.ts';
import type { ThreadSettings } from '../../lib/types/thread.ts';
import { type Log, Logger } from '../base/logger.ts';
import type { AuxiliaryVerdicts } from './auxiliary-verdict-store.ts';
import type { CliSessionRecord } from './cli-session.ts';
import { sanitizeAuxiliaryText } from './prompt-text.ts';
import {
  TITLE_GENERATION_TIMEOUT_MS,
  TitleTurnProviderIssueError,
  type TitleTurnRegistry,
} from './title-turn-registry.ts';

const MINUTE = 60_000;
/** Withdrawn models do come back under their old name, if rarely. */
const AUXILIARY_DEAD_MODEL_BLOCK_MAX_MS = 7 * 24 * 60 * MINUTE;
/** The user may sign in or pay at any moment. */
const AUXILIARY_AUTH_BLOCK_MAX_MS = 30 * MINUTE;
/** A limit is often lifted before the time a provider names. */
const AUXILIARY_QUOTA_BLOCK_MAX_MS = 6 * 60 * MINUTE;
/**
 * For an error that a model reports without a sign that it will last. Unlike the limits above,
 * this is the exact time and not a cap.
 */
const AUXILIARY_UNAVAILABLE_BLOCK_MS = 10 * MINUTE;
const AUXILIARY_TIMEOUT_MS = 180_000;
const CLEANUP_TIMEOUT_MS = 5_000;
const MAX_SUMMARY_LENGTH = 200;

/**
 * At most 60 characters and no full stop may lie between `model` and the verdict, which keeps the
 * two words in one sentence. `The model x is no longer available` matches.
 */
const WITHDRAWN_MODEL_PATTERN =
  /model[^.]{0,60}\b(?:not found|does not exist|no longer available|deprecated|decommissioned|retired|withdrawn|discontinued|not supported)|unknown model|not_found_error/i;
const REGION_LOCK_PATTERN =
  /(?:not|un)\s?(?:available|supported) in your (?:region|country|location)|unsupported (?:region|country|location)|region[- ]locked/i;

/** The driver in whose disposable sessions the candidates run. */
export interface OneShotHost {
  readonly driverName: string;
  readonly titleTurns: TitleTurnRegistry;
  readonly quotaBlocks: AuxiliaryVerdicts;
  readonly log?: Log;
  createSession(projectPath: string, title: string): Promise<string>;
  sendPrompt(projectPath: string, options: TurnSendOptions): Promise<void>;
  requireSession(projectPath: string, sessionId: string): Promise<Pick<CliSessionRecord, 'messages'>>;
  abort(projectPath: string, sessionId: string): Promise<void>;
  deleteSession(projectPath: string, sessionId: string): Promise<void>;
}

export interface OneShotOutcome<T> {
  value: T | null;
  /** Nobody answered, and a provider rejected the account. */
  authFailed: boolean;
  /**
   * One entry for each candidate that was reached, skipped ones included, in the order of the
   * list.
   */
  attempts: TitleAttempt[];
}

export interface OneShotOptions {
  settings: ThreadSettings;
  /** Think and run as the settings say; otherwise as little as possible. */
  keepsEffort?: boolean;
  /** Ends what runs, and begins nothing more. */
  signal?: AbortSignal;
}

/** What a failure says about later attempts. */
export interface HardFailureBlock {
  /**
   * A `provider` block takes in the provider's other candidates of the run as well, a `model`
   * block only the one that failed.
   */
  scope: 'model' | 'provider';
  until: number;
  reason: string;
}

/**
 * Asks one model after the other until an answer passes. The thread's own model comes last and is always tried; models
 * known to refuse are passed over without starting anything.
 */
export async function runOneShotWithCandidates<T>(
  host: OneShotHost,
  projectPath: string,
  { settings, keepsEffort = false, signal }: OneShotOptions,
  candidates: readonly Partial<ModelCandidate>[],
  promptText: string,
  validate: (text: string) => T | null,
  timeoutMs = TITLE_GENERATION_TIMEOUT_MS,
  preparePrompt?: (candidate: ModelCandidate) => string,
): Promise<OneShotOutcome<T>> {
  // Minimal effort is the base, and the thread's own values replace it only where they are set.
  const effort = { thinkingLevel: 'minimal', inferenceMode: 'normal', ...(keepsEffort && effortOf(settings)) } as const;
  const log = host.log ?? Logger;
  // The settings go last, but the first mention of a model counts: if the candidates already name
  // the thread's own model, it keeps that earlier place.
  const list = distinctCandidates([...candidates, settings]);
  const fallbackKey = candidateKey(settings);
  const attempts: TitleAttempt[] = [];
  let authFailed = false;
  // Verdicts from disk have to be loaded before the first lookup, or retired models would be asked
  // again.
  await host.quotaBlocks.ready?.();

  for (const [index, candidate] of list.entries()) {
    signal?.throwIfAborted();
    const key = candidateKey(candidate);
    const record = (reason: string | null, response?: AgentMessage) =>
      attempts.push(buildTitleAttempt(index + 1, candidate, reason === null, reason, response));
    const label = `${host.driverName} one-shot model ${candidate.providerId}/${candidate.modelId}`;

    const verdict = host.quotaBlocks.get(key);
    if (verdict && key !== fallbackKey && verdict.resetAt > Date.now()) {
      record(`Skipped: ${verdict.reason}`);
      continue;
    }
    // What is left here has expired or concerns the thread's own model. It is cleared before the
    // try, so that only a new failure can set it again.
    if (verdict) host.quotaBlocks.delete(key);

    let prompt = promptText;
    try {
      // A prompt that cannot be built costs only this candidate its turn; no session has been made
      // yet.
      prompt = preparePrompt?.(candidate) ?? promptText;
    } catch (error) {
      record(errorText(error));
      continue;
    }

    // Tells whether the failure called for a lasting block, so that the caller knows if the short
    // one is still needed.
    const retire = (message: string, issue?: ProviderIssue): boolean => {
      const block = hardFailureBlock(message, Date.now(), issue);
      if (!block) return false;
      rememberHardFailure(host, list, candidate, block, fallbackKey);
      authFailed ||= block.scope === 'provider';
      return true;
    };

    try {
      // Later spreads win: the candidate replaces the thread's model, and the effort replaces the
      // thread's thinking level and mode.
      const own = { ...settings, ...candidate, ...effort };
      const response = await askOnce(host, projectPath, own, prompt, timeoutMs, signal);
      if (response?.error !== undefined) {
        log.dev(`${label} failed: ${response.error}`);
        // The short block is only for failures that `retire` did not take, since it would
        // overwrite the longer one under the same key. The thread's own model gets none.
        if (!retire(response.error) && key !== fallbackKey) {
          host.quotaBlocks.set(key, {
            resetAt: Date.now() + AUXILIARY_UNAVAILABLE_BLOCK_MS,
            reason: `model was unavailable (${summaryOf(response.error)})`,
          });
        }
        record(response.error, response);
        continue;
      }
      const text = textOfParts(response?.parts ?? []);
      // Empty text is turned down here, so `validate` is not called with it.
      const value = text === '' ? null : validate(text);
      if (value !== null) {
        record(null, response);
        // An earlier rejection no longer matters once a model has answered, hence the fixed
        // `false`.
        return { value, authFailed: false, attempts };
      }
      // What it says comes from a conversation.
      log.dev(`${label} produced no usable response`, { characters: text.length });
      record('No usable response produced', response);
    } catch (error) {
      // A cancelled run has to leave the loop here; otherwise the abort would be recorded as a
      // failure of this model and the next one tried.
      signal?.throwIfAborted();
      const issue = error instanceof TitleTurnProviderIssueError ? error.issue : undefined;
      retire(issue?.message ?? errorText(error), issue);
      // A thrown failure that is neither a hard rejection nor a usage limit, such as a plain
      // timeout, leaves no verdict behind, so the model is asked again next time.
      rememberQuotaBlock(host, key, issue);
      log.dev(`${label} unavailable:`, error);
      record(errorText(error));
    }
  }
  return { value: null, authFailed, attempts };
}

/** A driver's run over the models that it chose for a job. */
type OneShotRun = (
  promptText: string,
  validate: (text: string) => string | null,
  timeoutMs?: number,
  preparePrompt?: (candidate: ModelCandidate) => string,
) => Promise<OneShotOutcome<string>>;

export async function askCheapModel(request: CheapModelRequest, run: OneShotRun): Promise<CheapModelResult> {
  const { prompt, timeoutMs = AUXILIARY_TIMEOUT_MS } = request;
  const validate = (text: string): string | null => {
    if (!request.validateResponse) return sanitizeAuxiliaryText(text);
    const value = request.validateResponse(text);
    // A string from the request's own check replaces the answer and null rejects it; any other
    // result lets the raw text stand.
    return typeof value === 'string' ? value : value === null ? null : text;
  };
  // `bind` keeps `this` for a request whose `preparePrompt` is a method.
  const { value, attempts } = await run(prompt, validate, timeoutMs, request.preparePrompt?.bind(request));
  return {
    text: value,
    attempts: attempts.map(({ providerId, modelId, success, fallbackReason }) => ({
      providerId,
      modelId,
      ok: success,
      ...(fallbackReason !== null && { failure: fallbackReason }),
    })),
  };
}

/** Fails with the reason when the model does not answer. */
export async function pingModel(driverName: string, run: OneShotRun): Promise<OneShotOutcome<string>> {
  const outcome = await run('Answer with the single word: pong', sanitizeAuxiliaryText);
  // The last attempt gives the reason. With no attempt at all, as when the settings name no
  // complete model, the general words stand in.
  if (outcome.value === null)
    throw new Error(outcome.attempts.at(-1)?.fallbackReason ?? `${driverName} did not answer`);
  return outcome;
}

export function buildTitleAttempt(
  attempt: number,
  { providerId, modelId }: ModelCandidate,
  success: boolean,
  fallbackReason: string | null,
  response?: AgentMessage,
): TitleAttempt {
  const { tokens, cost, costProvenance, completedAt, createdAt = 0 } = response ?? {};
  // Without tokens, cost or its provenance, `usage` is null, even where the duration is known.
  const hasUsage = tokens !== undefined || cost !== undefined || costProvenance !== undefined;
  return {
    attempt,
    providerId,
    modelId,
    success,
    fallbackReason,
    usage: hasUsage
      ? {
          ...(tokens && { tokens }),
          ...(cost !== undefined && { cost }),
          ...(costProvenance && { costProvenance }),
          durationMs: completedAt === undefined ? 0 : Math.max(0, Math.floor(completedAt - createdAt)),
        }
      : null,
  };
}

/** The block that a failure every later attempt would meet again calls for; null for one that may pass. */
export function hardFailureBlock(message: string, nowMs: number, issue?: ProviderIssue): HardFailureBlock | null {
  const summary = summaryOf(message);
  if (summary === '') return null;
  // The wording is tested before the issue's kind, so a withdrawn or region-locked model retires
  // alone even if the issue was classed as a rejected account.
  if (WITHDRAWN_MODEL_PATTERN.test(summary)) {
    return {
      scope: 'model',
      until: nowMs + AUXILIARY_DEAD_MODEL_BLOCK_MAX_MS,
      reason: `provider withdrew this model (${summary})`,
    };
  }
  if (REGION_LOCK_PATTERN.test(summary)) {
    return {
      scope: 'model',
      until: nowMs + AUXILIARY_DEAD_MODEL_BLOCK_MAX_MS,
      reason: `model is region-locked (${summary})`,
    };
  }
  // The kind found by the driver wins; without one, it is worked out from the message and any HTTP
  // status in it.
  const kind = issue?.kind ?? classifyProviderIssue(message, statusIn(message));
  if (kind !== 'authentication' && kind !== 'billing') return null;
  return {
    scope: 'provider',
    until: nowMs + AUXILIARY_AUTH_BLOCK_MAX_MS,
    reason: `provider rejected the account (${kind}: ${summary})`,
  };
}

export function rememberHardFailure(
  host: Pick<OneShotHost, 'driverName' | 'quotaBlocks' | 'log'>,
  candidates: readonly ModelCandidate[],
  failed: ModelCandidate,
  block: HardFailureBlock,
  alwaysProbeKey: string,
): void {
  // If `p/cheap` fails with scope `provider`, `p/cheap` and `p/cheaper` are retired, while
  // `q/foreign` and the key in `alwaysProbeKey` are left alone.
  const retired = candidates
    .filter((candidate) =>
      block.scope === 'provider'
        ? candidate.providerId === failed.providerId
        : candidateKey(candidate) === candidateKey(failed),
    )
    .map(candidateKey)
    .filter((key) => key !== alwaysProbeKey);
  for (const key of retired) host.quotaBlocks.set(key, { resetAt: block.until, reason: block.reason });
  if (retired.length === 0) return;
  (host.log ?? Logger).info('Auxiliary candidates retired after a hard rejection', {
    driver: host.driverName,
    candidate: candidateKey(failed),
    scope: block.scope,
    retired,
    until: new Date(block.until).toISOString(),
    reason: block.reason,
  });
}

export function rememberQuotaBlock(
  host: Pick<OneShotHost, 'driverName' | 'quotaBlocks' | 'log'>,
  key: string,
  issue: ProviderIssue | undefined,
): void {
  if (!issue || !isUsageResetWaitIssue(issue)) return;
  const now = Date.now();
  const reported = issue.retryAt ?? parseUsageResetAt(issue.message, now);
  // No verdict is made from a time that is missing, not finite or already past; it would hold
  // nothing back.
  if (reported === undefined || !Number.isFinite(reported) || reported <= now) return;
  // A reset reported 100 hours ahead holds the model back for 6 hours, one reported 2 hours ahead
  // for 2. The reason still names the reported time.
  const resetAt = Math.min(reported, now + AUXILIARY_QUOTA_BLOCK_MAX_MS);
  const reportedAt = new Date(reported).toISOString();
  host.quotaBlocks.set(key, { resetAt, reason: `usage limit reported until ${reportedAt}` });
  (host.log ?? Logger).info('Auxiliary candidate held back until its usage window reopens', {
    driver: host.driverName,
    candidate: key,
    reportedAt,
    until: new Date(resetAt).toISOString(),
  });
}

/** Names a model in the verdicts, on disk too. */
export function candidateKey({ providerId = '', modelId = '' }: Partial<ModelCandidate>): string {
  // A JSON array keeps the two ids apart whatever characters they hold: `a/b` with `c` and `a`
  // with `b/c` give different keys. Stored verdicts are found by this exact string, so a change of
  // form would orphan them.
  return JSON.stringify([providerId, modelId]);
}

async function askOnce(
  host: OneShotHost,
  projectPath: string,
  settings: ThreadSettings,
  text: string,
  timeoutMs: number,
  signal = new AbortController().signal,
): Promise<AgentMessage | undefined> {
  const sessionId = await host.createSession(projectPath, 'Auxiliary one-shot');
  // Registering and waiting come before sending, because a driver may deliver the session's events
  // while `sendPrompt` is still running.
  host.titleTurns.register(sessionId);
  const completion = host.titleTurns.wait(sessionId, host.driverName, timeoutMs);
  try {
    // The signal may have fired while the session was being made. The check sits inside the `try`
    // so that the session is still deleted.
    signal.throwIfAborted();
    const sent = host.sendPrompt(projectPath, {
      sessionId,
      text,
      attachments: [],
      readOnly: true,
      allowedTools: [],
      minimalContext: true,
      settings: { ...settings, permissionLevel: 'auto_review' },
    });
    // Both the sending and the end of the turn are awaited, so a failed send ends the wait at once
    // instead of running into the timeout.
    await untilAborted(Promise.all([sent, completion.promise]), signal);
    const { messages } = await host.requireSession(projectPath, sessionId);
    return messages.findLast(({ role }) => role === 'assistant');
  } finally {
    // The wait is cancelled first, and the session stays registered until it has been aborted and
    // deleted, so events that come during cleanup still find it registered. The messages were read
    // before this, as deletion may take them away.
    completion.cancel();
    await settledWithin(host.abort(projectPath, sessionId));
    await settledWithin(host.deleteSession(projectPath, sessionId));
    host.titleTurns.unregister(sessionId);
  }
}

function effortOf({
  thinkingLevel,
  inferenceMode,
}: ThreadSettings): Pick<ThreadSettings, 'thinkingLevel' | 'inferenceMode'> {
  return { ...(thinkingLevel && { thinkingLevel }), ...(inferenceMode && { inferenceMode }) };
}

/** A hung harness must not hold up the run. */
async function settledWithin(work: Promise<void>): Promise<void> {
  // Aborting the limit stops the timer once the work is done, so it does not keep the process busy
  // for the remaining seconds. The work's own `catch` also covers a rejection that comes after the
  // race is over.
  const limit = new AbortController();
  await Promise.race([
    work.catch(() => undefined),
    sleep(CLEANUP_TIMEOUT_MS, undefined, { signal: limit.signal }).catch(() => undefined),
  ]);
  limit.abort();
}

function distinctCandidates(candidates: readonly Partial<ModelCandidate>[]): ModelCandidate[] {
  const byKey = new Map<string, ModelCandidate>();
  for (const candidate of candidates.filter(isComplete)) {
    const key = candidateKey(candidate);
    // Copies the two ids alone, so that the other fields of the thread's settings do not travel
    // along as part of a candidate.
    if (!byKey.has(key)) byKey.set(key, { providerId: candidate.providerId, modelId: candidate.modelId });
  }
  return [...byKey.values()];
}

function isComplete(candidate: Partial<ModelCandidate>): candidate is ModelCandidate {
  return Boolean(candidate.providerId && candidate.modelId);
}

function summaryOf(message: string): string {
  return message.trim() === '' ? '' : cutText(presentProviderError(message).message, MAX_SUMMARY_LENGTH, '…');
}

function statusIn(message: string): number | undefined {
  // Takes 4xx and 5xx codes only, after a word such as `HTTP` or alone in brackets: `HTTP 429`
  // gives 429 by the first group, `failed (503)` gives 503 by the second.
  const status = /\b(?:status(?: code)?|http|error|code)\D{0,3}([45]\d\d)\b|\((4\d\d|5\d\d)\)/i.exec(message);
  return status ? Number(status[1] ?? status[2]) : undefined;
}
