import { findAgent } from '../agents.ts';
import { explainConnection, FIND_SIGN_IN, isForSystemSettings } from '../connection-failure.ts';
import { errorText } from '../error-text.ts';
import { parseJson } from '../formats/parse-json.ts';
import { cutText } from '../text-bounds.ts';
import { historyMirrorFailureMessage } from '../conversation/transcript.ts';
import { isRecord } from '../validation.ts';
import { isReroruvCustomProviderId } from './custom-provider-id.ts';

export const PROVIDER_ISSUE_KINDS = [
  'provider_unavailable',
  'quota',
  'rate_limit',
  'authentication',
  'billing',
  'network',
  'unknown',
] as const;
export type AgentProviderIssueKind = (typeof PROVIDER_ISSUE_KINDS)[number];

/** A failure of a harness or its provider, in one form for all of them. */
export interface ProviderIssue {
  kind: AgentProviderIssueKind;
  /** Fit to show the user. */
  message: string;
  /** The provider's own text, when it differs from `message`. */
  rawError?: string;
  harnessId: string;
  /** Whether the same request can succeed later. */
  retryable: boolean;
  /** The agent could not be reached or started, so nothing was asked of a model. */
  isUnsent?: true;
  /** The agent itself went silent or gave up. It is tried again like a lost connection, which is not to blame. */
  isOwnEnd?: true;
  statusCode?: number;
  /** The harness's own retry attempt, for a wait it reports. */
  attempt?: number;
  /** When a retry can succeed, in epoch milliseconds. */
  retryAt?: number;
  /** When the app resumes the turn by itself. */
  autoResumeAt?: number;
}

/** How long a provider that is overloaded for a moment is left alone. */
export const TRANSIENT_PROVIDER_RETRY_MS = 60_000;

export interface ProviderErrorEnvelope {
  message: string;
  type?: string;
  code?: string;
}

/** Reads the JSON that many providers wrap their errors in; any other text is the message itself. */
export function extractProviderErrorEnvelope(raw: string): ProviderErrorEnvelope {
  const start = raw.indexOf('{');
  const payload = start === -1 ? undefined : parseJson(raw.slice(start));
  if (!isRecord(payload)) return { message: raw };
  // Many put the reason one level deeper.
  const { message, type, code } = isRecord(payload['error']) ? payload['error'] : payload;
  return {
    message: typeof message === 'string' ? message : raw,
    ...(typeof type === 'string' && { type }),
    ...(typeof code === 'string' && { code }),
  };
}

/** The model's provider was signed out or removed. */
export const UNAVAILABLE_MODEL = 'Pi model is unavailable: ';
/** The app’s own words for what no provider and no wait brings back. */
const OWN_FAILURES = ['managed scope root unavailable (', UNAVAILABLE_MODEL.toLowerCase()];
/** Of this machine's disk. A provider tells of its own with a status. */
const DISK_REFUSAL =
  /no space left on device|disk quota exceeded|database or disk is full|disk I\/O error|read-only file system/i;
const isOwnFailure = (text: string, statusCode?: number): boolean =>
  OWN_FAILURES.some((own) => text.trimStart().toLowerCase().startsWith(own)) ||
  (statusCode === undefined && DISK_REFUSAL.test(text));
const QUOTA_WORDS = ['quota', 'usage limit', 'session limit', 'exhausted', 'window exceeded'];
/** Some tell it with the status of a limit that a wait cures, or of a right that is missing. */
const EMPTY_ACCOUNT = ['insufficient balance', 'insufficient funds', 'have any credits', 'check your billing'];
const SIGN_IN_WORDS = [
  'unauthorized',
  'authentication',
  'authenticate',
  'oauth',
  'sign in',
  'login required',
  'session expired',
  'provider is not configured',
];
const SERVER_WORDS = ['internal server error', 'server had an error', 'bad gateway'];
const NETWORK_WORDS = [
  'network',
  'connection',
  'disconnected',
  'timeout',
  'timed out',
  'econnreset',
  'econnrefused',
  'enotfound',
  'etimedout',
  'socket hang up',
  'other side closed',
  'fetch failed',
  'dns',
  'offline',
];

/** The provider answered, and will give the same answer again. */
const LASTING_REFUSALS: readonly (number | undefined)[] = [400, 402, 404, 413, 422];
/** Names of tools, fields and files say nothing of what failed. What stands behind a quoted key is no name. */
const QUOTED_NAMES = /(?<!\w|["']\s*:\s*)(["'`])(?:[^\s"'`]+|[/~][^"'`]*)\1(?!\w)/g;

/** The kind of a failure by its HTTP status, and by its words where that leaves it open. The order decides where a text speaks of several. */
export function classifyProviderIssue(text: string, statusCode?: number): AgentProviderIssueKind {
  // It is the network that wants a sign-in.
  if ((explainConnection(text) ?? text).includes(FIND_SIGN_IN)) return 'unknown';
  const { message, type, code } = extractProviderErrorEnvelope(text);
  const words = plainWords([type, code, message.replace(QUOTED_NAMES, '')].join(' '));
  const says = (...those: string[]) => those.some((each) => words.includes(each));
  const isRefused = LASTING_REFUSALS.includes(statusCode);
  if (isOwnFailure(text, statusCode)) return 'unknown';
  if (says('overloaded') || (says('unavailable') && !says('rate limit') && !isRefused)) return 'provider_unavailable';
  if (says(...EMPTY_ACCOUNT)) return 'billing';
  // The window that was exceeded may be the model's own, which no wait makes larger.
  if (says(...QUOTA_WORDS) && !isOversizedRequestError(text)) return 'quota';
  if (statusCode === 429 || says('rate limit', 'too many requests')) return 'rate_limit';
  // Some refuse a key with a status of their own, but nobody a sign-in. A good one may not be for this model, or this country.
  if (statusCode === 401 || statusCode === 403 || says('api key', 'expired key'))
    return isUnknownModel(text) ||
      says('not have permission', 'insufficient permission') ||
      (statusCode === 403 && says('not supported'))
      ? 'unknown'
      : 'authentication';
  if (statusCode === undefined && says(...SIGN_IN_WORDS)) return 'authentication';
  if (statusCode === 402 || says('billing', 'credit', 'payment')) return 'billing';
  if ((statusCode ?? 0) >= 500 || says(...SERVER_WORDS)) return 'provider_unavailable';
  return !isRefused && says(...NETWORK_WORDS) ? 'network' : 'unknown';
}

const RESET_STAMP = /\bresets?\s+at\s+(\d{4}-\d{2}-\d{2}T[\d:.]+Z)/i;
// Neither "ms" nor "months" are minutes.
const RESET_DELAY =
  /\b(?:resets?|try again|retry)\s+in\s+(?:(\d+)\s*d[a-z]*[\s,]*)?(?:(\d+)\s*h[a-z]*[\s,]*)?(?:(\d+)\s*m(?![os])[a-z]*[\s,]*)?(?:(\d+(?:\.\d+)?)\s*s)?/i;

/** When the text says a limit resets, in epoch milliseconds; nothing when that is not in the future. */
export function parseUsageResetAt(message: string, now = Date.now()): number | undefined {
  const stamp = Date.parse(RESET_STAMP.exec(message)?.[1] ?? '');
  if (stamp > now) return stamp;
  const [, days = 0, hours = 0, minutes = 0, seconds = 0] = RESET_DELAY.exec(message) ?? [];
  const delay = ((Number(days) * 24 + Number(hours)) * 60 + Number(minutes)) * 60 + Number(seconds);
  return delay > 0 ? now + Math.ceil(delay * 1_000) : undefined;
}

const USAGE_LIMIT_NOTICE_MAX_LENGTH = 300;
const USAGE_LIMIT_NOTICE_LEAD_LENGTH = 140;
const USAGE_LIMIT_NOTICE_SENTENCE_SPLIT = /[.!?](?=\s|$)|\n/;
const FORMATTING = /^#{1,6}\s|\*\*|```|^\s*(?:[-*+]|\d+\.)\s|\]\(/m;
const LIMIT_WORDS = [
  'usage limit',
  'rate limit',
  'session limit',
  'quota',
  'too many requests',
  'limit reached',
  'limit exceeded',
];

const REACHED = /\b(?:reached|exceeded|exhausted|hit|used up|too many)\b/i;

/** Whether a whole answer is a harness's notice that a limit was reached, and not an answer about limits. */
export function isUsageLimitNoticeText(text: string): boolean {
  const notice = text.trim();
  if (notice.length > USAGE_LIMIT_NOTICE_MAX_LENGTH || FORMATTING.test(notice) || !REACHED.test(notice)) return false;
  const lead = (notice.split(USAGE_LIMIT_NOTICE_SENTENCE_SPLIT, 1)[0] ?? '').trim().toLowerCase();
  return lead.length <= USAGE_LIMIT_NOTICE_LEAD_LENGTH && LIMIT_WORDS.some((words) => lead.includes(words));
}

/** Signing in again does not help with a key that the user typed. */
export const REFUSED_KEY_MESSAGE =
  'The provider refused the API key. Change it in Settings, under Providers or Harnesses, then retry this message.';
/** Some only say that they don't know who asks. An agent of many providers comes to each by a key or by a sign-in. */
const UNNAMED_REFUSAL = 'The provider needs a valid API key or sign-in. Connect it again, then retry this message.';
const REFUSED_KEY =
  /(?:invalid|incorrect|wrong|expired|revoked)\W+(?:\w+\W+)?api[ _-]?key|expired[ _-]key|api[ _-]?key\b.{0,40}\b(?:invalid|incorrect|not valid|expired|revoked)/i;

/** Claude Code calls a missing sign-in an invalid key, too, and then names its command for that. */
export function isRefusedKey(error: string): boolean {
  return REFUSED_KEY.test(error) && !error.includes('/login');
}

/** An agent that speaks another style than the provider asks for a route that is not there. */
const NO_SUCH_ROUTE =
  'This provider offers nothing at its address in its API style. Check both in Settings, under Providers. Many addresses end in /v1.';
const ROUTE_REFUSALS: readonly (number | undefined)[] = [404, 405];
/** Codex names the status before whatever the provider said, and the address behind it. */
const AROUND_REASON = /^unexpected status \d+ [^:]*: |, url: .*$/g;
/** Other reasons are the provider's own, such as a model that calls no tools. */
const NAMES_ROUTE =
  /^unknown error$|^(?:404 )?(?:(?:page|file|path|endpoint|method|resource) )?not (?:found|allowed)\b|no body|^<|\b(?:url|route)\b|^cannot \w+ \/|endpoint or method/i;

/** Some name a command of the agent's own, which nobody can give here. */
const GIVES_NO_REASON = /^(?:forbidden)?$|no body|^<|\/login/i;

/** Azure speaks of deployments, which people who only got a key have never heard of. */
const NOT_DEPLOYED =
  'A deployment named like this model does not exist in your Azure resource. Choose a model that is deployed there under its own name.';

const MAX_PRESENTED_LENGTH = 300;

/** A failure in one readable line, with the raw text when that says more. */
export function presentProviderError(raw: string): { message: string; rawError?: string } {
  const text = raw.trim();
  const line = statedReason(text)
    .replace(/^(?:Uncaught )?Error:\s*/i, '')
    .replace(/\s+/g, ' ')
    .trim();
  const [, model] = /^model: (\S+)$/.exec(line) ?? [];
  const reason = model
    ? `The model ${model} does not exist, or this key may not use it.`
    : line.replace(/.*\bdeployment for this resource does not exist\b.*/, NOT_DEPLOYED);
  const message = cutText(reason, MAX_PRESENTED_LENGTH, '…') || 'The provider failed without saying why.';
  return { message, ...(text !== '' && text !== message && { rawError: text }) };
}

/** Some services put their reason one level deeper, and harnesses words around it all. */
function statedReason(text: string): string {
  const payload = parseJson(text.slice(Math.max(0, text.indexOf('{')), text.lastIndexOf('}') + 1));
  if (!isRecord(payload)) return text;
  const { message, error, detail } = payload;
  return (
    [message, isRecord(error) ? error['message'] : error, detail].find(
      (reason): reason is string => typeof reason === 'string' && reason.trim() !== '',
    ) ?? text
  );
}

/** Many harnesses put it before the provider's words, some behind its name and in brackets. */
const STATED_STATUS = /^(?:[\w -]*error:?\s+)?\(?([45]\d\d)\b\)?:?/i;

export interface KnownFailure extends Partial<Pick<ProviderIssue, 'kind' | 'statusCode' | 'retryAt' | 'retryable'>> {
  /** Who was asked. */
  providerId?: string | undefined;
}

/** In the words of a driver that looked before it started. */
const NOBODY_SIGNED_IN = 'sign-in required';

/** A quota that has to be paid for opens no window again. */
const isLasting = (kind: AgentProviderIssueKind, raw: string, statusCode?: number): boolean =>
  kind === 'billing' ||
  isOwnFailure(raw, statusCode) ||
  LASTING_REFUSALS.includes(statusCode) ||
  (kind === 'quota' && /\bbilling\b/i.test(raw));

/** The issue of a failure, alike for all harnesses: what follows from it must not depend on who tells it. */
export function harnessFailureIssue(
  error: unknown,
  harnessId: string,
  harnessName = harnessId,
  known: KnownFailure = {},
): ProviderIssue {
  const raw = errorText(error);
  const connection = explainConnection(raw);
  if (connection && isForSystemSettings(raw))
    return { kind: 'unknown', message: connection, rawError: raw.trim(), harnessId, retryable: false };
  const statusCode = known.statusCode ?? (Number(STATED_STATUS.exec(raw)?.[1]) || undefined);
  const kind = known.kind ?? classifyProviderIssue(raw, statusCode);
  const isOwn = isReroruvCustomProviderId(known.providerId ?? '');
  const presented = presentProviderError(raw);
  const reason = presented.message.replace(STATED_STATUS, '').trim();
  const isRouteMissing =
    isOwn && ROUTE_REFUSALS.includes(statusCode) && NAMES_ROUTE.test(reason.replaceAll(AROUND_REASON, ''));
  const explained = connection ?? (isRouteMissing ? NO_SUCH_ROUTE : undefined);
  const { message, rawError } = explained ? { message: explained, rawError: raw.trim() } : presented;
  const resets = isUsageResetWaitIssue({ kind });
  /** What a new limit or a sign-in cures is worth another try, though its agent alone has none left. */
  const isCurable = resets || kind === 'authentication';
  const retryAt = known.retryAt ?? (resets ? parseUsageResetAt(raw) : undefined);
  // Whoever is known but not let in, as from this country or with a closed account, is told why.
  const isBarred = statusCode === 403 && !GIVES_NO_REASON.test(reason);
  const refusal =
    (isOwn && !isBarred) || isRefusedKey(raw)
      ? REFUSED_KEY_MESSAGE
      : isBarred || raw.includes(NOBODY_SIGNED_IN)
        ? message
        : known.providerId && findAgent(harnessId)?.hasProviderFile
          ? UNNAMED_REFUSAL
          : `${harnessName} sign-in expired. Sign in again, then retry this message.`;
  return {
    kind,
    message: kind === 'authentication' ? refusal : message,
    ...(kind === 'authentication' ? { rawError: raw.trim() } : rawError !== undefined && { rawError }),
    harnessId,
    retryable: retryAt !== undefined || (!isLasting(kind, raw, statusCode) && (isCurable || known.retryable !== false)),
    ...(statusCode !== undefined && { statusCode }),
    ...(retryAt !== undefined && { retryAt }),
  };
}

/** How events carry a failure. */
export function failureOf(issue: ProviderIssue): { error: string; rawError?: string; issue: ProviderIssue } {
  return { error: issue.message, ...(issue.rawError && { rawError: issue.rawError }), issue };
}

/**
 * The issue of a thread that shows its stored messages because the harness's own could not be read. Its turn is over, so
 * it is of no kind that is retried by itself.
 */
export function historyMirrorIssue(error: unknown, harnessId: string): ProviderIssue {
  const raw = errorText(error);
  return { kind: 'unknown', message: historyMirrorFailureMessage(raw), rawError: raw, harnessId, retryable: true };
}

const PASSING_KINDS: readonly AgentProviderIssueKind[] = ['network', 'provider_unavailable', 'quota', 'rate_limit'];

/** Whether the same request can succeed after a while, without anybody's help. */
export function passesByItself({ kind, retryable, retryAt }: ProviderIssue): boolean {
  return retryable && kind !== 'authentication' && (retryAt !== undefined || PASSING_KINDS.includes(kind));
}

/** Whether the app ends such a wait by itself. A lost connection asks no setting. */
export const isWaitedOut = (kind: AgentProviderIssueKind, autoRetryAfterReset: boolean): boolean =>
  autoRetryAfterReset || kind === 'network';

/** Whether waiting for a usage window to reset is all that helps. */
export function isUsageResetWaitIssue({ kind }: Pick<ProviderIssue, 'kind'>): boolean {
  return kind === 'quota' || kind === 'rate_limit';
}

/** The model stopped in the middle of its answer, and may simply go on. */
export function isContinuableFinishReasonError(text: string): boolean {
  const words = plainWords(text);
  return /finish ?reason/.test(words) && !/content filter|safety|refus|prohibited/.test(words);
}

const UNKNOWN_MODEL =
  /model_not_found|\binvalid model\b|\b(?:no|not)\b[^.]{0,30}\baccess (?:to )?(?:the |this )?model\b|issue with the selected model|\bmodels?\b(?:[^.]|\.\d){0,80}\b(?:does not exist|(?:is )?not found)|not_found_error\W+message\W+model: |deployment for this resource does not exist|permission to use the specified resource|\bno endpoints found\b|\bnot a chat model\b|not work with the specified model/i;

/** The provider has no such model, or not for this key or this request. */
export function isUnknownModel(text: string): boolean {
  return UNKNOWN_MODEL.test(text);
}

const TOO_LARGE =
  /context (?:length|window|size)|maximum context|(?:prompt|input|request|payload|body) (?:entity )?(?:is )?too (?:long|large)|too many (?:input )?tokens|exceeds? .*token/;
/** A limit of tokens per minute reads much like it, and a wait cures that. */
const TOO_MUCH_AT_ONCE =
  /\b429\b|rate limit|usage limit|quota|resource exhausted|too many requests|per (?:min|hour|day)|please wait/;

/** The request is larger than the model takes, which a compaction cures. */
export function isOversizedRequestError(text: string): boolean {
  const words = plainWords(text);
  return TOO_LARGE.test(words) && !TOO_MUCH_AT_ONCE.test(words);
}

function plainWords(text: string): string {
  return text.replace(/[_-]+/g, ' ').toLowerCase();
}
