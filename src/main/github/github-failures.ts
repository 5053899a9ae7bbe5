/*
 * Sorts the failures of GitHub calls into those with a useful answer and those that have to be
 * thrown. The sorting rests on what the two error classes carry: an HTTP status, or the type of a
 * GraphQL error. Rate limits are kept apart from refusals, since GitHub may answer both with 403.
 * Writes turn a refusal into an answer, listings turn refusals and passing failures into an empty
 * page, and explainGitHubFailure words the rest for a person.
 */
import { isRateLimit, rateLimitSentence } from '../../lib/github/rate-limit.ts';
import type {
  GitHubPage,
  GitHubWrite,
  PermissionRequiredAnswer,
  RepositoryTarget,
} from '../../lib/types/source-control/github.ts';
import { explainSilence, isNetworkError } from '../base/network-error.ts';

export const GITHUB_REPOSITORY_ACCESS_MESSAGE =
  'GitHub does not show this repository to your account. Sign in with another account, or give the token access to it.';
export const GITHUB_TRANSIENT_MESSAGE = 'GitHub could not be reached. Check your connection and try again.';
const TOKEN_REFUSED_MESSAGE =
  'GitHub no longer accepts the token: it has expired or was revoked. Sign in again (Git panel → GitHub account) or store a new one (Git panel → Credentials).';

/** The message is GitHub's own sentence, which may be empty. */
export class ProviderHttpError extends Error {
  override readonly name = 'ProviderHttpError';
  readonly status: number;
  /** When a rate limit ends, if GitHub told. */
  readonly retryAt: number | undefined;

  constructor(status: number, message: string, retryAt?: number) {
    super(message);
    this.status = status;
    this.retryAt = retryAt;
  }
}

export class ProviderGraphqlError extends Error {
  override readonly name = 'ProviderGraphqlError';
  readonly type: string | null;

  constructor(message: string, type: string | null) {
    super(message);
    this.type = type;
  }
}

export function hasStatus(error: unknown, ...statuses: number[]): error is ProviderHttpError {
  return error instanceof ProviderHttpError && statuses.includes(error.status);
}

function isRateLimited(error: unknown): boolean {
  // A GraphQL error has no status here, so its type decides. The prefix covers both RATE_LIMIT and
  // RATE_LIMITED, and a null type counts as not limited.
  if (error instanceof ProviderGraphqlError) return error.type?.startsWith('RATE_LIMIT') ?? false;
  return error instanceof ProviderHttpError && isRateLimit(error.status, error.message);
}

/**
 * A 404 counts because GitHub answers so for private repositories that an account may not see.
 * GraphQL errors never count here, whatever their type.
 */
export function isAccessRefusal(error: unknown): boolean {
  return hasStatus(error, 403, 404) && !isRateLimited(error);
}

/** The sentence for a failure that passes by itself. */
function transientMessage(error: unknown): string | undefined {
  if (isNetworkError(error)) return explainSilence(error, GITHUB_TRANSIENT_MESSAGE);
  if (!isRateLimited(error)) return undefined;
  // Only an HTTP error can carry the time at which the limit ends.
  return rateLimitSentence(error instanceof ProviderHttpError ? error.retryAt : undefined);
}

/** A page gets only the words of a failure, so those that tell a person nothing are replaced. */
export function explainGitHubFailure(error: unknown): unknown {
  // The first that applies wins: a 401 with an empty message gets the sentence about the token,
  // while a 500 with an empty message becomes "GitHub returned HTTP 500".
  const message =
    transientMessage(error) ??
    (hasStatus(error, 401) ? TOKEN_REFUSED_MESSAGE : undefined) ??
    (error instanceof ProviderHttpError && error.message === '' ? `GitHub returned HTTP ${error.status}` : undefined);
  // The replacement is a plain Error that hasStatus no longer recognises, so rewording has to come
  // after all sorting. An error with words of its own comes back as the same object.
  return message === undefined ? error : new Error(message, { cause: error });
}

export function githubPermissionRequired(
  error: unknown,
  { owner, repo }: RepositoryTarget,
  accessLabel = 'Pull requests read and write access',
): PermissionRequiredAnswer | null {
  // Unlike in isAccessRefusal, a 404 is no refusal here, so a write that meets one throws.
  const refused =
    error instanceof ProviderGraphqlError
      ? error.type === 'FORBIDDEN' || error.type === 'INSUFFICIENT_SCOPES'
      : hasStatus(error, 403) && !isRateLimited(error);
  if (!refused) return null;
  return {
    status: 'permission_required',
    message: `Reroruv needs ${accessLabel} for ${owner}/${repo}, and GitHub refused it.`,
  };
}

/**
 * Answers a refused write as permission_required and a finished one as completed; other failures
 * are thrown on. A caller has to look at the status before it reads a value.
 */
export async function runGitHubMutation<Value>(
  repository: RepositoryTarget,
  write: () => Promise<Value>,
  accessLabel?: string,
): Promise<GitHubWrite<Value>> {
  try {
    return { status: 'completed', value: await write() };
  } catch (error) {
    const refusal = githubPermissionRequired(error, repository, accessLabel);
    if (refusal) return refusal;
    throw error;
  }
}

/** Answers the failures that a list expects as an empty page, beside which the view keeps its rows. */
export async function readListing<Item>(
  page: number,
  read: () => Promise<GitHubPage<Item>>,
): Promise<GitHubPage<Item>> {
  try {
    // The await keeps a rejection inside this try; a bare return would pass it to the caller
    // unsorted.
    return await read();
  } catch (error) {
    // Repeats the page that was asked for. That hasMore is false says nothing about whether
    // further rows exist, so the error beside it has to be read first.
    const empty = { items: [], page, hasMore: false };
    if (isAccessRefusal(error)) return { ...empty, accessError: GITHUB_REPOSITORY_ACCESS_MESSAGE };
    const transientError = transientMessage(error);
    if (transientError) return { ...empty, transientError };
    throw error;
  }
}
