import type { GitHubListSort, IssueListFilter } from '../../github/github-lists.ts';
import type {
  AuthorAssociation,
  ConversationComment,
  IssueReference,
  IssueStateReason,
  IssueSummary,
  ReactionsBySubject,
} from './github.ts';

export const ISSUE_STATES = ['open', 'closed'] as const;
export type IssueState = (typeof ISSUE_STATES)[number];

export interface IssueListRequest {
  filter: IssueListFilter;
  sort: GitHubListSort;
  /** Good only with the filter and sort of the page that answered it. */
  cursor?: string | null;
  /** Words to be found. */
  text?: string;
}

export interface NewIssueInput {
  title: string;
  body?: string;
  labels?: string[];
  assignees?: string[];
}

export interface IssueDetail extends IssueSummary {
  body: string;
  authorAssociation: AuthorAssociation | null;
  closedAt: string | null;
}

export interface IssueBundle {
  detail: IssueDetail;
  comments: ConversationComment[];
  reactions: ReactionsBySubject;
  fetchedAt: number;
}

export interface IssueRelationshipItem extends IssueReference {
  state: IssueState;
  stateReason: IssueStateReason;
  /** `owner/repo`; a related issue may lie in another repository. */
  repository: string;
  nodeId: string | null;
}

export interface IssueRelationships {
  parent: IssueRelationshipItem | null;
  subIssues: IssueRelationshipItem[];
  blockedBy: IssueRelationshipItem[];
  blocking: IssueRelationshipItem[];
}
