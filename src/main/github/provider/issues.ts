import type { IssueListFilter } from '../../../lib/github/github-lists.ts';
import type {
  ConversationComment,
  GitHubListState,
  GitHubPage,
  IssueReference,
  IssueStateReason,
  IssueSummary,
  IssueTarget,
  RepositoryTarget,
  TimelineEvent,
} from '../../../lib/types/source-control/github.ts';
import type {
  IssueDetail,
  IssueListRequest,
  IssueState,
  NewIssueInput,
} from '../../../lib/types/source-control/issue.ts';
import { type GitHubProviderApiCore, issuePath, repoPath } from './api-core.ts';
import {
  ITEM_SELECTION,
  toAuthorAssociation,
  toComment,
  toGraphqlIssueSummary,
  toIssueReference,
  toIssueSummary,
} from './mappers.ts';
import { mapUsable, readBack, readRecord, readString, readText } from '../../../lib/formats/payload.ts';
import { LIST_SORTS, runSearch, searchQuery, STATE_QUALIFIERS } from './search.ts';
import { toTimelineEvent } from './timeline-mapper.ts';

const ISSUE_LIST_QUERY = searchQuery('Issue', `id state stateReason comments { totalCount } ${ITEM_SELECTION}`);
const CANDIDATE_COUNT = 20;
const FILTER_QUALIFIERS: Record<IssueListFilter, string> = {
  all: '',
  created: 'author:@me',
  assigned: 'assignee:@me',
  mentioned: 'mentions:@me',
  involves: 'involves:@me',
};

interface IssuePageRequest extends IssueListRequest {
  state: GitHubListState;
  page: number;
  perPage: number;
}

const issueCommentPath = (target: RepositoryTarget, commentId: number): string =>
  `${repoPath(target)}/issues/comments/${commentId}`;

export class GitHubProviderIssues {
  readonly #api: GitHubProviderApiCore;

  constructor(api: GitHubProviderApiCore) {
    this.#api = api;
  }

  async listIssuePage(
    target: RepositoryTarget,
    { state, filter, sort, page, perPage, cursor = null, text = '' }: IssuePageRequest,
  ): Promise<GitHubPage<IssueSummary>> {
    const qualifiers = [STATE_QUALIFIERS[state], FILTER_QUALIFIERS[filter], text, LIST_SORTS[sort]];
    return { ...(await this.#search(target, qualifiers, perPage, cursor)), page };
  }

  /** Open and closed ones alike. */
  async searchIssueCandidates(target: RepositoryTarget, text: string): Promise<IssueSummary[]> {
    return (await this.#search(target, [text.trim(), LIST_SORTS.updated], CANDIDATE_COUNT, null)).items;
  }

  async getIssue(target: IssueTarget): Promise<IssueDetail> {
    const answer = await this.#api.request(issuePath(target));
    if (readRecord(answer, 'pull_request')) throw new Error(`#${target.issueNumber} is a pull request, not an issue`);
    return {
      ...readBack(toIssueSummary(answer, target), `Issue #${target.issueNumber} could not be read`),
      body: readText(answer, 'body'),
      authorAssociation: toAuthorAssociation(answer),
      closedAt: readString(answer, 'closed_at'),
    };
  }

  async createIssue(
    target: RepositoryTarget,
    { title, body, labels, assignees }: NewIssueInput,
  ): Promise<IssueReference> {
    const issues = `${repoPath(target)}/issues`;
    const input = { title, body, ...(labels?.length && { labels }), ...(assignees?.length && { assignees }) };
    const lately = (since: string) => `${issues}?state=all&since=${since}&per_page=100`;
    const answer = await this.#api.post(issues, input, lately, { title, body });
    return readBack(toIssueReference(answer, target), 'The issue was created but could not be read back');
  }

  async updateIssue(target: IssueTarget, title: string | undefined, body: string | undefined): Promise<IssueReference> {
    const answer = await this.#api.request(issuePath(target), { method: 'PATCH', body: { title, body } });
    return readBack(toIssueReference(answer, target), 'The issue was saved but could not be read back');
  }

  async setIssueState(target: IssueTarget, state: IssueState, reason: IssueStateReason): Promise<IssueReference> {
    const answer = await this.#api.request(issuePath(target), {
      method: 'PATCH',
      body: { state, ...(state === 'closed' && reason && { state_reason: reason }) },
    });
    return readBack(toIssueReference(answer, target), 'The issue state change was not confirmed');
  }

  /** All of them: in a long conversation the answer just written would else never show. */
  async listIssueComments(target: IssueTarget): Promise<ConversationComment[]> {
    return mapUsable(await this.#api.readCollection(`${issuePath(target)}/comments?per_page=100`), toComment);
  }

  async createIssueComment(target: IssueTarget, body: string): Promise<ConversationComment> {
    const comments = `${issuePath(target)}/comments`;
    const answer = await this.#api.post(comments, { body }, (since) => `${comments}?since=${since}&per_page=100`);
    return readBack(toComment(answer), 'The comment was posted but could not be read back');
  }

  async updateIssueComment(target: RepositoryTarget, commentId: number, body: string): Promise<ConversationComment> {
    const answer = await this.#api.request(issueCommentPath(target, commentId), { method: 'PATCH', body: { body } });
    return readBack(toComment(answer), 'The comment was saved but could not be read back');
  }

  async deleteIssueComment(target: RepositoryTarget, commentId: number): Promise<null> {
    await this.#api.request(issueCommentPath(target, commentId), { method: 'DELETE' });
    return null;
  }

  async listIssueTimeline(target: IssueTarget): Promise<TimelineEvent[]> {
    const entries = await this.#api.readCollection(`${issuePath(target)}/timeline?per_page=100`);
    return dropClosedBesideMerge(mapUsable(entries, toTimelineEvent));
  }

  async #search(target: RepositoryTarget, qualifiers: string[], perPage: number, cursor: string | null) {
    const { nodes, ...paging } = await runSearch(this.#api, ISSUE_LIST_QUERY, {
      qualifiers: ['is:issue', `repo:${target.owner}/${target.repo}`, ...qualifiers],
      perPage,
      cursor,
    });
    return { items: mapUsable(nodes, (node) => toGraphqlIssueSummary(node, target)), ...paging };
  }
}

/** GitHub records a merge as two events of the same moment. */
function dropClosedBesideMerge(events: TimelineEvent[]): TimelineEvent[] {
  const merges = new Set(events.filter(({ kind }) => kind === 'merged').map(({ createdAt }) => createdAt));
  return events.filter(({ kind, createdAt }) => kind !== 'closed' || !merges.has(createdAt));
}
