import { errorText } from '../../../lib/error-text.ts';
import { cutText } from '../../../lib/text-bounds.ts';
import type { GitInvocation, RemoteIssueKind } from '../../../lib/types/source-control/git.ts';

export const GIT_UNAVAILABLE_MESSAGE = 'Git is not available on this machine. Install git, then try again';
/** Stands before git's own words when a push is refused for commits that this branch had and gave up. */
export const REWRITTEN_MESSAGE = 'The remote still has commits that were rewritten or taken back here';
/** Stands before the commits that a rebase would leave out. */
export const GIVEN_UP_MESSAGE = 'The remote gave up commits that are still here';
/** Stands before how many commits a rebase would make anew although a remote has them. */
export const PUSHED_MESSAGE = 'A rebase would rewrite commits that are pushed';
/** Stands before the submodules that others could not check out after a push. */
export const STRANDED_MESSAGE = 'Submodules are on commits that no branch of their remotes has';
const DETAIL_LIMIT = 202;
const MOST_NAMED = 5;

/** An operation declines, or stops where the user takes over; the message names the next step. */
export class GitRefusal extends Error {}

export function someOf(names: readonly string[]): string {
  const more = names.length - MOST_NAMED;
  return `${names.slice(0, MOST_NAMED).join(', ')}${more > 0 ? ` and ${more} more` : ''}`;
}

const REMOTE_ISSUES: readonly (readonly [RemoteIssueKind, RegExp])[] = [
  [
    'authentication',
    /authentication failed|could not read (username|password)|permission denied \(publickey|invalid username|returned error: 401|host key verification failed/,
  ],
  [
    'permission',
    /permission to \S+ denied|returned error: 403|write access to repository not granted|\[remote rejected\]/,
  ],
  ['not-found', /repository .*not found|does not appear to be a git repository|couldn't find remote ref/],
  [
    'offline',
    /could not resolve host|failed to connect|couldn't connect|connection (refused|timed out|reset)|network is unreachable|operation timed out/,
  ],
  ['rewritten', new RegExp(`^${REWRITTEN_MESSAGE.toLowerCase()}`)],
  ['given-up', new RegExp(`^${GIVEN_UP_MESSAGE.toLowerCase()}`)],
  ['pushed', new RegExp(`^${PUSHED_MESSAGE.toLowerCase()}`)],
  ['stranded', new RegExp(`^${STRANDED_MESSAGE.toLowerCase()}`)],
  ['rejected', /\[rejected\].*\((fetch first|non-fast-forward)\)/],
  ['diverged', /not possible to fast-forward|need to specify how to reconcile/],
  ['no-upstream', /no upstream branch|no tracking information|no configured push destination/],
];

export function remoteIssueKind(text: string): RemoteIssueKind {
  const lowered = text.toLowerCase();
  return REMOTE_ISSUES.find(([, pattern]) => pattern.test(lowered))?.[0] ?? 'unknown';
}

/** Git ends its text with a general sentence; the specific line is the useful one. */
export function failureDetail(text: string): string {
  const lines = text
    .split('\n')
    .map((line) => line.trim())
    .filter(Boolean);
  const line = lines.find((candidate) => remoteIssueKind(candidate) !== 'unknown') ?? lines[0] ?? '';
  return cutText(line.replaceAll(/\s+/g, ' '), DETAIL_LIMIT, '...');
}

/** A rebase reports every commit it replays before it says what stopped it. */
export function rebaseFailureDetail(error: unknown): string {
  const text = errorText(error);
  return failureDetail(/(error|fatal|CONFLICT)\b.*/.exec(text)?.[0] ?? text);
}

/** Answers a failure as a value, for operations that fail in the ordinary course of things. */
export async function gitInvocation<Value>(operation: () => Promise<Value>): Promise<GitInvocation<Value>> {
  try {
    return { ok: true, value: await operation() };
  } catch (failure) {
    const error = errorText(failure);
    return { ok: false, error, detail: failureDetail(error), kind: remoteIssueKind(error) };
  }
}
