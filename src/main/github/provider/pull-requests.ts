/*
 * Reads and changes the pull requests of a repository, through REST except for the searches and
 * the step out of draft, which use GraphQL. The list page and the free-text search share one
 * private method, which fixes the repository, runs the query and maps the nodes to summaries. List
 * pages and the view of a single stack draw their chains from the same StackReadings object, so a
 * chain read for one can serve the other while it is fresh. Writes answer a short reference, so a
 * caller that needs the changed detail has to read it again.
 */
import type { GitHubListSort, PrListFilter } from '../../../lib/github/github-lists.ts';
import { pullPermalink } from '../../../lib/github/github-remote.ts';
import type {
  GitHubListState,
  GitHubPage,
  PullRequestReference,
  PullRequestTarget,
  RepositoryTarget,
} from '../../../lib/types/source-control/github.ts';
import type {
  MergeMethod,
  PrCreateInput,
  PullRequestCommit,
  PullRequestComparison,
  PullRequestDetail,
  PullRequestSummary,
} from '../../../lib/types/source-control/pull-request.ts';
import { type GitHubProviderApiCore, pullPath, repoPath } from './api-core.ts';
import { ROLLUP_SELECTION } from './checks.ts';
import { ITEM_SELECTION, toAuthorAssociation, toGraphqlSummary, toReference, toSummary } from './mappers.ts';
import {
  mapUsable,
  oneOf,
  readBack,
  readFlag,
  readId,
  readList,
  readNumber,
  readRecord,
  readString,
  readText,
} from '../../../lib/formats/payload.ts';
import { findStacks, type StackReadings, type Stacks } from './pull-request-stacks.ts';
import { LIST_SORTS, runSearch, searchQuery, STATE_QUALIFIERS } from './search.ts';

const PULL_REQUEST_LIST_QUERY = searchQuery(
  'PullRequest',
  `${ITEM_SELECTION} state isDraft headRefName baseRefName totalCommentsCount mergeable mergeStateStatus ${ROLLUP_SELECTION}
  headRepository { nameWithOwner } baseRepository { nameWithOwner }`,
);
/**
 * The mutation takes GitHub's global node ID and not the number, so the pull request has to be
 * read over REST before this can be sent.
 */
const MARK_READY_MUTATION = `mutation MarkPullRequestReadyForReview($pullRequestId: ID!) {
  markPullRequestReadyForReview(input: { pullRequestId: $pullRequestId }) { pullRequest { number title url } }
}`;
const FILTER_QUALIFIERS: Record<PrListFilter, string> = {
  all: '',
  authored: 'author:@me',
  assigned: 'assignee:@me',
  'review-requested': 'review-requested:@me',
  involves: 'involves:@me',
};
/**
 * Lies below the 50 at which runSearch caps a page, so it reaches GitHub unchanged.
 */
const FOUND_AT_MOST = 20;

interface PageRequest {
  state: GitHubListState;
  filter: PrListFilter;
  sort: GitHubListSort;
  page: number;
  perPage: number;
  cursor: string | null;
  /** Words to be found. */
  text?: string;
  /** Stacks that were read earlier are read anew. */
  since?: number | undefined;
}

interface MergeInput {
  method: MergeMethod;
  commitTitle?: string | undefined;
  commitMessage?: string | undefined;
  /** The newest commit that may come with it; any when absent. */
  headSha?: string | undefined;
}

export class GitHubProviderPullRequests {
  readonly #api: GitHubProviderApiCore;
  /**
   * Handed in and not created here, so whoever builds this object decides which others share its
   * readings.
   */
  readonly #stacks: StackReadings;

  constructor(api: GitHubProviderApiCore, stacks: StackReadings) {
    this.#api = api;
    this.#stacks = stacks;
  }

  async createPullRequest(
    target: RepositoryTarget,
    { title, head, base, body, draft }: PrCreateInput,
  ): Promise<PullRequestReference> {
    const request = { method: 'POST', body: { title, head, base, body, draft } } as const;
    return toReference(await this.#api.request(`${repoPath(target)}/pulls`, request), target);
  }

  async mergePullRequest(
    target: PullRequestTarget,
    { method, commitTitle, commitMessage, headSha }: MergeInput,
  ): Promise<PullRequestReference> {
    // For a rebase this is `false`, and spreading `false` into the body below adds nothing: the
    // commits keep their own messages. For the other methods a blank title or message becomes
    // undefined, so it isn't passed on as an empty text.
    const commit = method !== 'rebase' && {
      commit_title: commitTitle || undefined,
      commit_message: commitMessage || undefined,
    };
    // When `headSha` is given, GitHub refuses the merge if the head has moved to another commit,
    // so nothing is merged that the caller hasn't seen. Without it, whatever is newest goes in.
    const answer = await this.#api.request(`${pullPath(target)}/merge`, {
      method: 'PUT',
      body: { merge_method: method, sha: headSha, ...commit },
    });
    // The answer to a merge describes the merge and not the pull request, so the number is taken
    // from the target.
    return toReference({ number: target.pullNumber, title: readString(answer, 'title') }, target);
  }

  async markPullRequestReadyForReview(target: PullRequestTarget): Promise<PullRequestReference> {
    const pull = await this.#api.request(pullPath(target));
    // A pull request that has already left draft is answered as it was read, without a mutation,
    // so calling this twice does no harm.
    if (!readFlag(pull, 'draft')) return toReference(pull, target);
    const name = `Pull request #${target.pullNumber}`;
    const pullRequestId = readBack(readString(pull, 'node_id'), `${name} has no provider node ID`);
    const data = await this.#api.runGraphql(MARK_READY_MUTATION, { pullRequestId });
    const ready = readBack(
      readRecord(data, 'markPullRequestReadyForReview', 'pullRequest'),
      `${name} was not marked ready for review`,
    );
    // Each field falls back from the mutation's answer to something known before it: the number to
    // the target's, the title and address to the earlier REST reading and then to ones built from
    // the number. `||` makes a number of 0 count as absent too.
    return {
      number: readNumber(ready, 'number') || target.pullNumber,
      title: readString(ready, 'title') ?? readString(pull, 'title') ?? name,
      url: readString(ready, 'url') ?? readString(pull, 'html_url') ?? pullPermalink(target, target.pullNumber),
    };
  }

  async comparePullRequests(target: RepositoryTarget, base: string, head: string): Promise<PullRequestComparison> {
    // Both names are encoded apart so that the three dots between them stay a separator: `main`
    // and `feature/a` give `main...feature%2Fa`. With three dots GitHub compares the head with the
    // common ancestor and not with the tip of the base.
    const range = `${encodeURIComponent(base)}...${encodeURIComponent(head)}`;
    const answer = await this.#api.request(`${repoPath(target)}/compare/${range}`);
    // Any status but these three, a missing one included, counts as identical and so leads to
    // `hasChanges` being false.
    const status = oneOf(['ahead', 'behind', 'diverged'], readString(answer, 'status')) ?? 'identical';
    const totalCommits = readNumber(answer, 'total_commits');
    // `hasChanges` asks whether the head has commits the base lacks. A head that is 3 ahead gives
    // true, while one that is merely behind gives false although the two differ. `filesChanged`
    // counts the files listed in this one answer.
    return {
      source: 'remote',
      status,
      aheadBy: readNumber(answer, 'ahead_by'),
      behindBy: readNumber(answer, 'behind_by'),
      totalCommits,
      filesChanged: readList(answer, 'files').length,
      hasChanges: (status === 'ahead' || status === 'diverged') && totalCommits > 0,
    };
  }

  updatePullRequest(
    target: PullRequestTarget,
    edit: { title: string | undefined; body: string | undefined },
  ): Promise<PullRequestReference> {
    return this.#patch(target, edit);
  }

  closePullRequest(target: PullRequestTarget): Promise<PullRequestReference> {
    return this.#patch(target, { state: 'closed' });
  }

  reopenPullRequest(target: PullRequestTarget): Promise<PullRequestReference> {
    return this.#patch(target, { state: 'open' });
  }

  async listPullRequests(target: RepositoryTarget, state?: GitHubListState): Promise<PullRequestReference[]> {
    // Without a state the parameter is left off, and GitHub then lists the open ones. This makes a
    // single request and doesn't go through readCollection as the stacks and commits do.
    const answer = await this.#api.request(`${repoPath(target)}/pulls${state ? `?state=${state}` : ''}`);
    return mapUsable(readList(answer), (entry) => (readId(entry, 'number') ? toReference(entry, target) : null));
  }

  async listPullRequestPage(target: RepositoryTarget, request: PageRequest): Promise<GitHubPage<PullRequestSummary>> {
    // `page` is merely echoed in the result; the cursor decides where GitHub continues. What
    // remains in `paging` is the page size and that cursor.
    const { state, filter, sort, page, since, text = '', ...paging } = request;
    const { items, ...rest } = await this.#search(
      target,
      [STATE_QUALIFIERS[state], FILTER_QUALIFIERS[filter], text, LIST_SORTS[sort]],
      paging,
    );
    // The stacks are an extra: if reading them fails, the page still appears, with counts of 0. A
    // page without items doesn't ask for them.
    const stacks = items.length > 0 ? await this.#readStacks(target, since).catch(() => undefined) : undefined;
    // The count is the length of the whole chain, so each member of a chain of three shows 3. It
    // is 0 for a pull request without a chain, and for closed ones, since chains are built from
    // open ones.
    return {
      items: items.map((item) => ({ ...item, stackCount: stacks?.get(item.number)?.length ?? 0 })),
      page,
      ...rest,
    };
  }

  /** The text may hold qualifiers of its own. */
  async searchPullRequests(
    target: RepositoryTarget,
    state: GitHubListState,
    text: string,
  ): Promise<PullRequestSummary[]> {
    // Takes one page from the start, newest update first, and drops the cursor: a caller can't
    // page on from here and has to narrow the text instead.
    const qualifiers = [STATE_QUALIFIERS[state], text.trim(), LIST_SORTS.updated];
    return (await this.#search(target, qualifiers, { perPage: FOUND_AT_MOST, cursor: null })).items;
  }

  async getPullRequest(target: PullRequestTarget): Promise<PullRequestDetail> {
    // GitHub gives the merged flag and the counts of lines, files and commits when a single pull
    // request is read, not in its REST lists, hence the separate request.
    const pull = await this.#api.request(pullPath(target));
    return {
      ...readBack(toSummary(pull, target), `Pull request #${target.pullNumber} could not be read`),
      authorAssociation: toAuthorAssociation(pull),
      body: readText(pull, 'body'),
      nodeId: readString(pull, 'node_id'),
      headSha: readText(pull, 'head', 'sha'),
      merged: readFlag(pull, 'merged'),
      additions: readNumber(pull, 'additions'),
      deletions: readNumber(pull, 'deletions'),
      changedFiles: readNumber(pull, 'changed_files'),
      commitCount: readNumber(pull, 'commits'),
    };
  }

  async listPullRequestStack(target: PullRequestTarget, since?: number): Promise<PullRequestSummary[]> {
    // Unlike the list page, this lets a failed reading reach the caller. An empty array means that
    // the pull request is closed or has no open neighbour.
    return (await this.#readStacks(target, since)).get(target.pullNumber) ?? [];
  }

  async listPullRequestCommits(target: PullRequestTarget): Promise<PullRequestCommit[]> {
    return mapUsable(await this.#api.readCollection(`${pullPath(target)}/commits?per_page=100`), (entry) => {
      const sha = readString(entry, 'sha');
      if (!sha) return null;
      // The expression cuts the message at its first line break; the `s` flag lets the dot run
      // over the later ones. "Fix a", a blank line and "Details" give "Fix a".
      return {
        sha,
        shortSha: sha.slice(0, 7),
        message: readText(entry, 'commit', 'message').replace(/\r?\n.*/s, ''),
        authorName: readString(entry, 'commit', 'author', 'name') ?? 'unknown',
        date: readText(entry, 'commit', 'author', 'date'),
      };
    });
  }

  /**
   * Sends the fields as they are given, so edits of the text and changes of state share one
   * request and one mapping of the answer.
   */
  async #patch(target: PullRequestTarget, body: object): Promise<PullRequestReference> {
    return toReference(await this.#api.request(pullPath(target), { method: 'PATCH', body }), target);
  }

  async #search(target: RepositoryTarget, narrowing: string[], paging: Pick<PageRequest, 'perPage' | 'cursor'>) {
    const qualifiers = ['is:pr', `repo:${target.owner}/${target.repo}`, ...narrowing];
    const { nodes, ...rest } = await runSearch(this.#api, PULL_REQUEST_LIST_QUERY, { qualifiers, ...paging });
    return { items: mapUsable(nodes, (node) => toGraphqlSummary(node, target)), ...rest };
  }

  /**
   * With the default of 0 age alone decides: a reading 90 seconds old is shared, one 130 seconds
   * old is replaced. The token goes along so that one account isn't shown what was read for
   * another. The callback runs when no reading fits, and an entry that can't be mapped is missing
   * from its chain.
   */
  #readStacks(target: RepositoryTarget, since = 0): Promise<Stacks> {
    return this.#stacks.of(target, this.#api.token, since, async () => {
      const open = await this.#api.readCollection(`${repoPath(target)}/pulls?state=open&per_page=100`);
      return findStacks(mapUsable(open, (entry) => toSummary(entry, target)));
    });
  }
}
