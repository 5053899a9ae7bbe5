/*
 * Builds and runs GitHub's GraphQL search for lists of pull requests or issues. A caller makes its
 * query text once with a selection, then passes it with qualifiers and a cursor for each page.
 * State and order are qualifiers too, and so travel inside the search text.
 */
import type { GitHubListSort } from '../../../lib/github/github-lists.ts';
import type { GitHubListState } from '../../../lib/types/source-control/github.ts';
import { ProviderGraphqlError, ProviderHttpError } from '../github-failures.ts';
import type { GitHubProviderApiCore } from './api-core.ts';
import { readFlag, readList, readString } from '../../../lib/formats/payload.ts';

export const LIST_SORTS: Record<GitHubListSort, string> = {
  updated: 'sort:updated-desc',
  newest: 'sort:created-desc',
  oldest: 'sort:created-asc',
  comments: 'sort:comments-desc',
};

export const STATE_QUALIFIERS: Record<GitHubListState, string> = { open: 'is:open', closed: 'is:closed', all: '' };

export function clampPageSize(perPage: number): number {
  // Keeps the size within 1 to 50: 0 becomes 1 and 80 becomes 50. The REST lists of workflow runs
  // and deployments use it as well.
  return Math.min(50, Math.max(1, perPage));
}

/** The document of a search among pull requests or issues. */
export function searchQuery(type: 'PullRequest' | 'Issue', selection: string): string {
  // GitHub's search type ISSUE covers pull requests too, so the qualifiers must narrow the kind. A
  // node of the other kind would carry nothing but its `__typename`.
  return `query Search($q: String!, $first: Int!, $after: String) {
    search(query: $q, type: ISSUE, first: $first, after: $after) {
      pageInfo { hasNextPage endCursor }
      nodes { __typename ... on ${type} { ${selection} } }
    }
  }`;
}

/** Empty qualifiers are left out. A refusal fails as one of the REST interface would. */
export async function runSearch(
  api: GitHubProviderApiCore,
  query: string,
  { qualifiers, perPage, cursor }: { qualifiers: string[]; perPage: number; cursor: string | null },
): Promise<{ nodes: unknown[]; hasMore: boolean; nextCursor: string | null }> {
  const q = qualifiers.filter(Boolean).join(' ');
  const { search } = await api
    .runGraphql(query, { q, first: clampPageSize(perPage), after: cursor })
    .catch(asHttpRefusal);
  // GitHub can name an end cursor on the last page too, so the cursor is passed on only when more
  // follows; null then means the end.
  const hasMore = readFlag(search, 'pageInfo', 'hasNextPage');
  return {
    nodes: readList(search, 'nodes'),
    hasMore,
    nextCursor: hasMore ? readString(search, 'pageInfo', 'endCursor') : null,
  };
}

/**
 * Throws in every case, which is why it can stand in a `catch` without changing the type of the
 * result. Errors of other kinds pass through unchanged.
 */
function asHttpRefusal(error: unknown): never {
  if (error instanceof ProviderGraphqlError && error.type === 'FORBIDDEN')
    throw new ProviderHttpError(403, error.message);
  if (error instanceof ProviderGraphqlError && error.type === 'NOT_FOUND')
    throw new ProviderHttpError(404, error.message);
  throw error;
}
