import type { PrAgentAssignmentKind } from '../../github/github-lists.ts';
import type { ProviderIssue } from '../../providers/provider-issue.ts';
import type { PullRequestBranchComparison } from './git.ts';
import type {
  AuthorAssociation,
  ConversationComment,
  GitHubAuthorFields,
  GitHubItemSummary,
  ReactionsBySubject,
} from './github.ts';

export const MERGE_METHODS = ['merge', 'squash', 'rebase'] as const;
export type MergeMethod = (typeof MERGE_METHODS)[number];
export const REVIEW_EVENTS = ['COMMENT', 'APPROVE', 'REQUEST_CHANGES'] as const;
export type ReviewEvent = (typeof REVIEW_EVENTS)[number];
/** `review` is a comment on the diff. */
export const COMMENT_KINDS = ['conversation', 'review'] as const;
export type CommentKind = (typeof COMMENT_KINDS)[number];
export const MINIMIZE_REASONS = ['RESOLVED', 'OUTDATED', 'OFF_TOPIC', 'DUPLICATE', 'SPAM', 'ABUSE'] as const;
export type MinimizeReason = (typeof MINIMIZE_REASONS)[number];

export interface PrCreateInput {
  title: string;
  head: string;
  base: string;
  body?: string;
  draft?: boolean;
}

export type ChecksState = 'none' | 'pending' | 'success' | 'failure';

export interface PullRequestCheck {
  name: string;
  state: 'pending' | 'success' | 'failure' | 'skipped';
  description: string;
  url: string | null;
  startedAt: string | null;
  completedAt: string | null;
  /** Both only for a check that GitHub Actions runs. */
  runId: number | null;
  jobId: number | null;
}

export interface PullRequestChecks {
  state: ChecksState;
  checks: PullRequestCheck[];
}

export interface PullRequestSummary extends GitHubItemSummary {
  state: 'open' | 'closed' | 'merged';
  draft: boolean;
  headRef: string;
  baseRef: string;
  /** Full names; null for a fork that is deleted. */
  headRepository?: string | null;
  baseRepository?: string | null;
  checks?: { state: ChecksState };
  /** Null while GitHub hasn't worked it out. */
  mergeable: boolean | null;
  mergeableState: string | null;
  /** In a page of the list: 0, or the size of its stack. */
  stackCount?: number;
}

export interface PullRequestDetail extends PullRequestSummary {
  authorAssociation: AuthorAssociation | null;
  body: string;
  nodeId: string | null;
  /** The newest commit, up to which it was read. */
  headSha: string;
  merged: boolean;
  additions: number;
  deletions: number;
  changedFiles: number;
  commitCount: number;
}

export interface PullRequestComparison extends Omit<PullRequestBranchComparison, 'source'> {
  source: 'remote' | 'local';
  /** The open pull request between the same branches. */
  existing?: PullRequestSummary;
}

export interface PullRequestCommit {
  sha: string;
  shortSha: string;
  /** The subject line. */
  message: string;
  authorName: string;
  date: string;
}

export interface PullRequestFile {
  path: string;
  status: string;
  additions: number;
  deletions: number;
  /** GitHub sends none for binary and very large files. */
  patch: string | null;
}

export interface PullRequestReview extends GitHubAuthorFields {
  id: number;
  authorAssociation: AuthorAssociation | null;
  state: string;
  body: string;
  submittedAt: string;
  url: string;
  nodeId: string | null;
}

export interface ReviewComment extends ConversationComment {
  path: string;
  /** Null once the line has left the diff. */
  line: number | null;
  side: 'left' | 'right' | null;
  reviewId: number | null;
  inReplyToId: number | null;
  diffHunk: string | null;
}

export interface ReviewThreadState {
  nodeId: string;
  isResolved: boolean;
  isOutdated: boolean;
  commentIds: number[];
}

export interface PullRequestBundle {
  detail: PullRequestDetail;
  /** The open pull requests chained with this one, the one nearest to the trunk first; empty when it stands alone. */
  stack: PullRequestSummary[];
  stackError?: string;
  commits: PullRequestCommit[];
  comments: ConversationComment[];
  reviews: PullRequestReview[];
  reviewComments: ReviewComment[];
  reviewThreads: ReviewThreadState[];
  reactions: ReactionsBySubject;
  files: PullRequestFile[];
  checks: PullRequestChecks;
  /** Names the parts that stand empty because they couldn't be read. */
  unread?: string[];
  fetchedAt: number;
}

export type BranchDeletionState = 'deletable' | 'protected' | 'missing';
export type BranchDeletionOutcome = 'deleted' | 'missing';

export interface PrAgentAssignmentInput {
  kind: PrAgentAssignmentKind;
  title: string;
  url?: string;
}

export interface PrAgentAssignmentHandle {
  id: string;
  directory: string;
  reportPath: string;
}

export interface PrAgentReport {
  id: string;
  kind: PrAgentAssignmentKind;
  title: string;
  path: string;
  /** Empty until the agent has written it. */
  content: string;
  updatedAt: number | null;
  createdAt: number | null;
  threadId: string | null;
  url: string | null;
}

/** How many assignments a pull request has, and the newest of them. */
export interface PrAgentAssignmentSummary extends Pick<PrAgentReport, 'threadId' | 'title' | 'createdAt'> {
  count: number;
}

export type PrComposeOutcome =
  | { status: 'completed'; report: { title: string; description: string; taskId: string } }
  | { status: 'failed'; issue: ProviderIssue };
