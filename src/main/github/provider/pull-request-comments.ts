import { pullPermalink } from '../../../lib/github/github-remote.ts';
import type { ConversationComment, PullRequestTarget } from '../../../lib/types/source-control/github.ts';
import type {
  CommentKind,
  MinimizeReason,
  PullRequestFile,
  PullRequestReview,
  ReviewComment,
  ReviewEvent,
  ReviewThreadState,
} from '../../../lib/types/source-control/pull-request.ts';
import { type GitHubProviderApiCore, issuePath, pullPath, repoPath } from './api-core.ts';
import { toAuthor, toAuthorAssociation, toComment, toFiles } from './mappers.ts';
import {
  mapUsable,
  oneOf,
  readBack,
  readFlag,
  readId,
  readList,
  readRecord,
  readString,
  readText,
} from '../../../lib/formats/payload.ts';

const MINIMIZE_MUTATION = `mutation MinimizeComment($subjectId: ID!, $classifier: ReportedContentClassifiers!) {
  minimizeComment(input: { subjectId: $subjectId, classifier: $classifier }) { minimizedComment { isMinimized } }
}`;
const REVIEW_THREADS_QUERY = `query ReviewThreads($owner: String!, $name: String!, $number: Int!, $after: String) {
  repository(owner: $owner, name: $name) { pullRequest(number: $number) { reviewThreads(first: 100, after: $after) {
    pageInfo { hasNextPage endCursor }
    nodes { id isResolved isOutdated comments(first: 100) { nodes { fullDatabaseId } } }
  } } }
}`;
const RESOLVE_MUTATION = `mutation ResolveReviewThread($threadId: ID!) {
  resolveReviewThread(input: { threadId: $threadId }) { thread { id isResolved } }
}`;
const UNRESOLVE_MUTATION = `mutation UnresolveReviewThread($threadId: ID!) {
  unresolveReviewThread(input: { threadId: $threadId }) { thread { id isResolved } }
}`;
const REVIEW_STATES: Record<ReviewEvent, string> = {
  APPROVE: 'APPROVED',
  REQUEST_CHANGES: 'CHANGES_REQUESTED',
  COMMENT: 'COMMENTED',
};

function commentPath(target: PullRequestTarget, kind: CommentKind, commentId: number): string {
  return `${repoPath(target)}/${kind === 'review' ? 'pulls' : 'issues'}/comments/${commentId}`;
}

/** A pull request's conversation, its reviews with their comments on the diff, and its files. */
export class GitHubProviderPullRequestComments {
  readonly #api: GitHubProviderApiCore;

  constructor(api: GitHubProviderApiCore) {
    this.#api = api;
  }

  async listPullRequestComments(target: PullRequestTarget): Promise<ConversationComment[]> {
    return mapUsable(await this.#api.readCollection(`${issuePath(target)}/comments?per_page=100`), toComment);
  }

  async createPullRequestComment(target: PullRequestTarget, body: string): Promise<ConversationComment> {
    const comments = `${issuePath(target)}/comments`;
    const answer = await this.#api.post(comments, { body }, (since) => `${comments}?since=${since}&per_page=100`);
    return readBack(toComment(answer), 'The comment was posted but could not be read back');
  }

  async updatePullRequestComment(
    target: PullRequestTarget,
    kind: CommentKind,
    commentId: number,
    body: string,
  ): Promise<ConversationComment> {
    const answer = await this.#api.request(commentPath(target, kind, commentId), { method: 'PATCH', body: { body } });
    return readBack(toComment(answer), 'The comment was saved but could not be read back');
  }

  async deletePullRequestComment(target: PullRequestTarget, kind: CommentKind, commentId: number): Promise<void> {
    await this.#api.request(commentPath(target, kind, commentId), { method: 'DELETE' });
  }

  async replyToPullRequestReviewComment(
    target: PullRequestTarget,
    commentId: number,
    body: string,
  ): Promise<ReviewComment> {
    const comments = `${pullPath(target)}/comments`;
    const fields = { body, in_reply_to_id: commentId };
    const list = (since: string) => `${comments}?since=${since}&per_page=100`;
    const answer = await this.#api.post(`${comments}/${commentId}/replies`, { body }, list, fields);
    return readBack(toReviewComment(answer, target), 'The reply was posted but could not be read back');
  }

  async minimizePullRequestComment(nodeId: string, reason: MinimizeReason): Promise<void> {
    const data = await this.#api.runGraphql(MINIMIZE_MUTATION, { subjectId: nodeId, classifier: reason });
    if (!readFlag(data, 'minimizeComment', 'minimizedComment', 'isMinimized'))
      throw new Error('The provider did not hide the comment');
  }

  async createPullRequestReview(target: PullRequestTarget, event: ReviewEvent, body: string): Promise<void> {
    const reviews = `${pullPath(target)}/reviews`;
    const list = () => `${reviews}?per_page=100`;
    const fields = { body, state: REVIEW_STATES[event] };
    await this.#api.post(reviews, { event, body: body || undefined }, list, fields);
  }

  async listPullRequestFiles(target: PullRequestTarget): Promise<PullRequestFile[]> {
    return toFiles(await this.#api.readCollection(`${pullPath(target)}/files?per_page=100`));
  }

  async listPullRequestReviews(target: PullRequestTarget): Promise<PullRequestReview[]> {
    const reviews = await this.#api.readCollection(`${pullPath(target)}/reviews?per_page=100`);
    return mapUsable(reviews, (entry) => toSubmittedReview(entry, target));
  }

  async listPullRequestReviewComments(target: PullRequestTarget): Promise<ReviewComment[]> {
    const comments = await this.#api.readCollection(`${pullPath(target)}/comments?per_page=100`);
    return mapUsable(comments, (entry) => toReviewComment(entry, target));
  }

  async listPullRequestReviewThreads({ owner, repo, pullNumber }: PullRequestTarget): Promise<ReviewThreadState[]> {
    const found: ReviewThreadState[] = [];
    for (let after: string | null = null; ;) {
      const data = await this.#api.runGraphql(REVIEW_THREADS_QUERY, { owner, name: repo, number: pullNumber, after });
      const threads = readRecord(data, 'repository', 'pullRequest', 'reviewThreads');
      found.push(...mapUsable(readList(threads, 'nodes'), toReviewThread));
      after = readFlag(threads, 'pageInfo', 'hasNextPage') ? readString(threads, 'pageInfo', 'endCursor') : null;
      if (after === null) return found;
    }
  }

  async setPullRequestReviewThreadResolved(nodeId: string, resolved: boolean): Promise<void> {
    await this.#api.runGraphql(resolved ? RESOLVE_MUTATION : UNRESOLVE_MUTATION, { threadId: nodeId });
  }
}

function toSubmittedReview(payload: unknown, target: PullRequestTarget): PullRequestReview | null {
  const id = readId(payload, 'id');
  const state = readText(payload, 'state');
  if (!id || state === 'PENDING') return null;
  return {
    id,
    ...toAuthor(readRecord(payload, 'user')),
    authorAssociation: toAuthorAssociation(payload),
    state,
    body: readText(payload, 'body'),
    submittedAt: readText(payload, 'submitted_at'),
    url: `${pullPermalink(target, target.pullNumber)}#pullrequestreview-${id}`,
    nodeId: readString(payload, 'node_id'),
  };
}

function toReviewComment(payload: unknown, target: PullRequestTarget): ReviewComment | null {
  const comment = toComment(payload);
  if (!comment) return null;
  return {
    ...comment,
    url: `${pullPermalink(target, target.pullNumber)}#discussion_r${comment.id}`,
    path: readText(payload, 'path'),
    line: readId(payload, 'line'),
    side: oneOf(['left', 'right'], readText(payload, 'side').toLowerCase()),
    reviewId: readId(payload, 'pull_request_review_id'),
    inReplyToId: readId(payload, 'in_reply_to_id'),
    diffHunk: readString(payload, 'diff_hunk'),
  };
}

/** The ids of comments have outgrown GraphQL's integers, so they come as texts. */
function toReviewThread(node: unknown): ReviewThreadState | null {
  const nodeId = readString(node, 'id');
  if (nodeId === null) return null;
  return {
    nodeId,
    isResolved: readFlag(node, 'isResolved'),
    isOutdated: readFlag(node, 'isOutdated'),
    commentIds: mapUsable(readList(node, 'comments', 'nodes'), (comment) =>
      readId(Number(readString(comment, 'fullDatabaseId'))),
    ),
  };
}
