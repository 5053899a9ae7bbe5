/*
 * Turns the failures that Codex reports into provider issues, and reads from their words when a
 * usage limit ends. A structured error code is first mapped to an HTTP status. Code, status and
 * text then settle the kind, and the retry and failure paths build their issue from that.
 * Exhausted limits are looked for before other failures, since they alone carry a time to go on.
 * Nothing here keeps state between calls.
 */
import { parseRecord } from '../../../lib/formats/parse-json.ts';
import {
  type AgentProviderIssueKind,
  classifyProviderIssue,
  harnessFailureIssue,
  type KnownFailure,
  type ProviderIssue,
} from '../../../lib/providers/provider-issue.ts';
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import { numberOf, recordOf, textOf } from '../../../lib/wire-readers.ts';
import { withoutAbsent } from '../../../lib/without-absent.ts';
import { clockAt, monthOf, nextTimeOfDay, timeOf, type Written } from '../stated-times.ts';

export const CODEX_HARNESS_ID = 'codex';

/**
 * These come as the key of an object, with the details below it, whereas the names in the next
 * table are matched as plain strings.
 */
const CONNECTION_FAILURES = [
  'httpConnectionFailed',
  'responseStreamConnectionFailed',
  'responseStreamDisconnected',
  'responseTooManyFailedAttempts',
];
/** What Codex calls its failures, as the status that a provider answers with. */
const NAMED_STATUSES: Readonly<Record<string, number>> = {
  badRequest: 400,
  contextWindowExceeded: 413,
  internalServerError: 500,
  serverOverloaded: 503,
  unauthorized: 401,
};
/**
 * Only signs of real output or steps count. A started turn or a usage reading is not among them,
 * so neither ends the waiting.
 */
const RECOVERY_ACTIVITY: ReadonlySet<string> = new Set([
  'item/agentMessage/delta',
  'item/reasoning/textDelta',
  'item/reasoning/summaryTextDelta',
  'item/reasoning/summaryPartAdded',
  'item/started',
  'item/completed',
  'turn/plan/updated',
]);
/**
 * Kinds without an entry, such as billing, get the general sentence in codexRetryIssue.
 */
const RETRY_MESSAGES: Partial<Record<AgentProviderIssueKind, string>> = {
  network: 'The Codex connection was interrupted. Codex is retrying automatically.',
  provider_unavailable: 'Codex is temporarily unavailable and is retrying automatically.',
  rate_limit: 'Codex is waiting before retrying the provider request.',
  quota: 'Codex is waiting before retrying the provider request.',
};

/**
 * Captures hour, minute and the letter a or p, in the order that timeOf is given them. It takes
 * "3:15 PM" as well as "12.05 a.m."
 */
const TIME = String.raw`(\d{1,2})[:.](\d{2})\s*([ap])\.?m\b`;
/**
 * The time must follow "try again at" directly, so a text with a date in between falls through to
 * the next pattern.
 */
const TIME_OF_DAY = new RegExp(String.raw`\btry again at\s+${TIME}`, 'i');
/**
 * "Friday, Sep 4th, 2026 5:52 PM" yields Sep, 4, 2026, 5, 52 and P; the weekday is skipped.
 */
const DATE_AND_TIME = new RegExp(
  String.raw`\btry again at\s+(?:[a-z]+,\s+)?([a-z]+)\s+(\d{1,2})(?:st|nd|rd|th)?,\s*(\d{4})\s+${TIME}`,
  'i',
);

/** The words of a failure, whichever record they come in. */
export function codexFailureText(record: UnknownRecord): string {
  // The error may be nested or be the record itself, and its words may also stand directly under
  // "error".
  const error = recordOf(record, 'error') ?? record;
  const message = textOf(error, 'message') ?? textOf(record, 'message', 'error') ?? '';
  return envelopeMessage(message) || 'Codex failed without saying why';
}

/** A request that Codex tries again by itself. */
export function codexRetryIssue(
  error: UnknownRecord | undefined,
  rawError: string,
  providerId?: string,
): ProviderIssue {
  const info = error?.['codexErrorInfo'];
  const statusCode = codexStatusCode(info);
  // The additional details win over the raw text, unless they are missing or empty.
  const detail = (error && textOf(error, 'additionalDetails')) || rawError;
  const kind = codexIssueKind(info, detail, statusCode);
  const issue = codexIssue(detail, withoutAbsent({ kind, statusCode, providerId }));
  // Here the classifier's own message stays, because a text that promises another try would
  // mislead.
  if (kind === 'authentication') return { ...issue, retryable: false };
  return { ...issue, message: RETRY_MESSAGES[kind] ?? 'Codex is retrying the provider request.', rawError: detail };
}

function codexIssueKind(errorInfo: unknown, message: string, statusCode?: number): AgentProviderIssueKind {
  if (errorInfo === 'usageLimitExceeded') return 'quota';
  // The empty text keeps stray words from swaying a kind that the code's status already decides.
  if (typeof errorInfo === 'string' && errorInfo in NAMED_STATUSES) return classifyProviderIssue('', statusCode);
  const kind = classifyProviderIssue(message, statusCode);
  // A definite kind goes before the name of the connection failure: a broken stream with status
  // 429 is a rate limit, not a network failure.
  if (kind !== 'unknown' && kind !== 'network') return kind;
  return isRecord(errorInfo) && CONNECTION_FAILURES.some((name) => name in errorInfo) ? 'network' : kind;
}

/** The issue of an exhausted limit; its time lets the thread go on by itself. */
export function codexUsageLimitIssue(
  error: UnknownRecord | undefined,
  message: string,
  written?: Written,
): ProviderIssue | undefined {
  // Either sign is enough, since the code can be absent while the words still tell.
  if (error?.['codexErrorInfo'] !== 'usageLimitExceeded' && !/usage limit/i.test(message)) return undefined;
  const retryAt = codexUsageLimitResetAt(message, written);
  return codexIssue(message, { kind: 'quota', ...(retryAt !== undefined && { retryAt }) });
}

/** The issue of a turn that failed; nothing for a failure that tells no kind. */
export function codexFailureIssue(
  error: UnknownRecord | undefined,
  message: string,
  providerId?: string,
): ProviderIssue | undefined {
  const limit = codexUsageLimitIssue(error, message);
  if (limit) return limit;
  const info = error?.['codexErrorInfo'];
  const statusCode = codexStatusCode(info);
  const kind = codexIssueKind(info, message, statusCode);
  // With a status the issue is kept even if its kind is unknown, as for a bad request with 400.
  if (kind === 'unknown' && statusCode === undefined) return undefined;
  return codexIssue(message, withoutAbsent({ kind, statusCode, providerId }));
}

function codexIssue(message: string, known: KnownFailure): ProviderIssue {
  return harnessFailureIssue(message, CODEX_HARNESS_ID, 'Codex', known);
}

/** When a limit ends; nothing for a text that names no time to come. */
export function codexUsageLimitResetAt(
  message: string,
  { at: now, zone }: Written = { at: Date.now() },
): number | undefined {
  const today = TIME_OF_DAY.exec(message);
  if (today) {
    const time = timeOf(today.slice(1));
    // A clock time that cannot be, such as 13:00 pm, ends here with nothing. A valid one that has
    // passed moves on: 9:00 AM read at 14:00 means tomorrow.
    return time && nextTimeOfDay(time, now, zone);
  }
  // Without a match, day and year become NaN, which slips through every range comparison below.
  // The checks of time and month must therefore turn such a text away.
  const [, monthWord = '', dayText, yearText, ...timeTexts] = DATE_AND_TIME.exec(message) ?? [];
  const time = timeOf(timeTexts);
  const month = monthOf(monthWord);
  const [day, year] = [Number(dayText), Number(yearText)];
  if (!time || month === -1 || day < 1 || day > 31 || year < 2000 || year > 2100) return undefined;
  // The month is counted from zero here and from one by Temporal, which also pulls a day that the
  // month lacks back to its last one.
  const reset = clockAt(now, zone)
    .with({ year, month: month + 1, day })
    .withPlainTime(time).epochMilliseconds;
  // A full date cannot roll over to the next day, so one that has passed gives nothing.
  return reset > now ? reset : undefined;
}

/** Whether a notification shows that a waiting turn moves on. */
export function isCodexRetryRecoveryActivity(method: string): boolean {
  return RECOVERY_ACTIVITY.has(method);
}

function codexStatusCode(errorInfo: unknown): number | undefined {
  if (typeof errorInfo === 'string') return NAMED_STATUSES[errorInfo];
  if (!isRecord(errorInfo)) return undefined;
  // The details sit under the failure's name, so each nested record is searched and the first
  // status found counts.
  return Object.values(errorInfo)
    .filter(isRecord)
    .map((details) => numberOf(details, 'httpStatusCode'))
    .find((status) => status !== undefined);
}

/** Providers answer with JSON, which Codex hands on as it came. */
function envelopeMessage(text: string): string {
  // Plain words skip the parser, and JSON without a message is handed back whole.
  if (!text.trimStart().startsWith('{')) return text;
  const value = parseRecord(text) ?? {};
  return textOf(recordOf(value, 'error') ?? value, 'message') || text;
}
