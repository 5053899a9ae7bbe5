import { classifyProviderIssue, harnessFailureIssue } from '../../../lib/providers/provider-issue.ts';
import type { AgentProviderIssueKind, ProviderIssue } from '../../../lib/providers/provider-issue.ts';
import type { RateLimitWindow } from '../../../lib/types/providers/account-usage.ts';
import { withoutAbsent } from '../../../lib/without-absent.ts';
import { clockAt, monthOf, nextTimeOfDay, timeOf } from '../stated-times.ts';
import { CLAUDE_HARNESS_ID } from './claude-messages.ts';

/** Versions name the limit in many ways: "your session limit", "your 5-hour limit". One on spending does not reset by itself. */
const SESSION_LIMIT = /you(?:['’]ve| have) hit your (?:(?!spend\b)[\w-]+ ){0,3}limit\b|session limit reached/i;
/** A full hour comes without its minutes. The day stands before it unless that is within 24 hours. */
const RESET_TIME =
  /\bresets\s+(?:([a-z]{3,})\s+(\d{1,2}),\s+)?(\d{1,2})(?::(\d{2}))?\s*([ap])m\b(?:\s+\(([\w/+-]+)\))?/i;
/** No limit lasts longer: a day that has just passed is none of the next year. */
const LONGEST_LIMIT_MS = 40 * 86_400_000;

/** The time that a notice such as "resets 3:05 pm" or "resets Jan 5, 10am" names, by the clock of the place that follows. */
export function claudeSessionLimitResetAt(message: string, now: number): number | undefined {
  const [, monthWord, day, hour, minute = '0', half, zone] = RESET_TIME.exec(message) ?? [];
  const time = timeOf([hour, minute, half]);
  if (!time) return undefined;
  if (monthWord === undefined) return nextTimeOfDay(time, now, zone);
  const date = { month: monthOf(monthWord) + 1, day: Number(day) };
  if (date.month === 0 || date.day === 0) return undefined;
  const today = clockAt(now, zone);
  return [today, today.add({ years: 1 })]
    .map((each) => each.with(date).withPlainTime(time).epochMilliseconds)
    .find((reset) => reset > now && reset < now + LONGEST_LIMIT_MS);
}

export function claudeSessionLimitIssue(
  error: string | undefined,
  rateLimits: readonly RateLimitWindow[] = [],
  writtenAt = Date.now(),
): ProviderIssue | undefined {
  if (error === undefined || !SESSION_LIMIT.test(error)) return undefined;
  const retryAt =
    rateLimits.find(({ resetsAt }) => resetsAt !== undefined)?.resetsAt ?? claudeSessionLimitResetAt(error, writtenAt);
  return issueOf('quota', error, retryAt);
}

/** The issue of a failed turn; nothing for a text that tells no kind. */
export function claudeResultIssue(error: string | undefined, statusCode?: number): ProviderIssue | undefined {
  if (!error) return undefined;
  const issue = harnessFailureIssue(error, CLAUDE_HARNESS_ID, 'Claude Code', withoutAbsent({ statusCode }));
  return issue.kind === 'unknown' && issue.statusCode === undefined ? undefined : issue;
}

/** The kind behind a request that the program tries again: most are passing faults and no exhausted limit. */
export function claudeApiRetryKind(error: string | undefined, statusCode: number | undefined): AgentProviderIssueKind {
  switch (error) {
    case 'rate_limit':
      return 'rate_limit';
    case 'overloaded':
    case 'server_error':
      return 'provider_unavailable';
    case 'billing_error':
      return 'billing';
    case 'authentication_failed':
    case 'oauth_org_not_allowed':
      return 'authentication';
    default:
  }
  if (statusCode === undefined) return 'network';
  if (statusCode === 429) return 'rate_limit';
  return statusCode >= 500 ? 'provider_unavailable' : classifyProviderIssue('', statusCode);
}

export function issueOf(kind: AgentProviderIssueKind, error: string, retryAt?: number): ProviderIssue {
  return harnessFailureIssue(error, CLAUDE_HARNESS_ID, 'Claude Code', { kind, ...(retryAt && { retryAt }) });
}

const RETRY_MESSAGES: Partial<Record<AgentProviderIssueKind, string>> = {
  provider_unavailable: "Claude's service is overloaded or unavailable",
  rate_limit: "Claude's service limits the requests of this account at the moment",
  authentication: "Claude's service refuses the sign-in",
  billing: "Claude's service refuses requests until a payment is settled",
  network: "Claude's service cannot be reached",
};

/** What the user reads while the program waits to try a request again by itself. */
export function claudeApiRetryIssue(retry: {
  error?: string;
  status?: number;
  attempt?: number;
  delayMs: number;
}): ProviderIssue {
  const { error: rawError, status: statusCode, attempt } = retry;
  const kind = claudeApiRetryKind(rawError, statusCode);
  const message = `${RETRY_MESSAGES[kind] ?? "Claude's service refused a request"}. Trying again.`;
  const issue = harnessFailureIssue(message, CLAUDE_HARNESS_ID, 'Claude Code', withoutAbsent({ kind, statusCode }));
  return withoutAbsent({ ...issue, message, rawError, attempt, retryAt: Date.now() + retry.delayMs });
}
