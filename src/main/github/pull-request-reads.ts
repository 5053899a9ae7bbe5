/*
 * Gathers what is shown of one pull request, and compares two branches, both through the provider
 * passed in. For the bundle most reads start together, and a part that fails is replaced by an
 * empty value and named in `unread`. Reactions follow in a second round, because they are asked
 * for by the ids that the first one brings. A comparison asks GitHub first and turns to the local
 * callback when GitHub shows no changes or answers 404.
 */
import type { PullRequestTarget, RepositoryTarget } from '../../lib/types/source-control/github.ts';
import type { PullRequestBundle, PullRequestComparison } from '../../lib/types/source-control/pull-request.ts';
import { hasStatus, type ProviderHttpError } from './github-failures.ts';
import type { GitHubProvider } from './provider/github-provider.ts';

const NO_DIFFERENCE = {
  status: 'identical',
  aheadBy: 0,
  behindBy: 0,
  totalCommits: 0,
  filesChanged: 0,
  hasChanges: false,
} as const;

/** All that the reader of a pull request shows. Only the pull request itself has to arrive. */
export async function readPullRequestBundle(
  provider: GitHubProvider,
  target: PullRequestTarget,
  since?: number,
): Promise<PullRequestBundle> {
  const { pullRequests, pullRequestComments: conversation } = provider;
  // A set, because four reads of reviews share one name and would otherwise list it once for each
  // failure.
  const unread = new Set<string>();
  const part = <Value>(name: string, read: Promise<Value>, empty: NoInfer<Value>): Promise<Value> =>
    read.catch(() => {
      unread.add(name);
      return empty;
    });
  // A failed stack read gives null and not an empty list, so that `stackError` is set for a
  // failure but not for a pull request without a stack.
  const [detail, commits, comments, reviews, reviewComments, reviewThreads, files, checks, stack] = await Promise.all([
    pullRequests.getPullRequest(target),
    part('commits', pullRequests.listPullRequestCommits(target), []),
    part('comments', conversation.listPullRequestComments(target), []),
    part('reviews', conversation.listPullRequestReviews(target), []),
    part('reviews', conversation.listPullRequestReviewComments(target), []),
    part('reviews', conversation.listPullRequestReviewThreads(target), []),
    part('files', conversation.listPullRequestFiles(target), []),
    part('checks', provider.checks.getPullRequestChecks(target), { state: 'none', checks: [] }),
    pullRequests.listPullRequestStack(target, since).catch(() => null),
  ]);
  const subjects = [detail, ...comments, ...reviews, ...reviewComments].map(({ nodeId }) => nodeId);
  return {
    detail,
    stack: stack ?? [],
    ...(!stack && { stackError: 'PR stack could not be loaded. Refresh to retry.' }),
    commits,
    comments,
    reviews,
    reviewComments,
    reviewThreads,
    reactions: await provider.reactions.listReactions(subjects).catch(() => ({})),
    files,
    checks,
    ...(unread.size > 0 && { unread: [...unread] }),
    fetchedAt: Date.now(),
  };
}

/** On GitHub first; a head that isn't pushed yet is compared in the checkout. */
export async function compareBranches(
  { pullRequests }: GitHubProvider,
  target: RepositoryTarget,
  { base, head }: { base: string; head: string },
  compareLocally: () => Promise<PullRequestComparison | null>,
): Promise<PullRequestComparison> {
  if (base === head) return { source: 'local', ...NO_DIFFERENCE };
  // The search only adds `existing` to the result, so its failure counts as finding none.
  const open = await pullRequests.searchPullRequests(target, 'open', `head:${head}`).catch(() => []);
  // A fork's branch may have the same name.
  const existing = open.find(
    ({ headRef, baseRef, headRepository, baseRepository }) =>
      headRef === head && baseRef === base && headRepository === baseRepository,
  );
  let notFound: ProviderHttpError | undefined;
  const remote = await pullRequests.comparePullRequests(target, base, head).catch((error: unknown) => {
    // A 404 may mean a head that GitHub doesn't have yet. Other failures end the comparison here,
    // without a local attempt.
    if (!hasStatus(error, 404)) throw error;
    notFound = error;
    return null;
  });
  const local = remote?.hasChanges ? null : await compareLocally();
  // If GitHub reports no changes and the checkout has two new commits, the local result wins. If
  // neither has changes, GitHub's is returned.
  const comparison = local?.hasChanges ? local : (remote ?? local);
  if (!comparison) throw notFound ?? new Error('Could not compare these branches');
  return { ...comparison, ...(existing && { existing }) };
}
