export interface RepositoryTarget {
  owner: string;
  repo: string;
}

export interface PullRequestTarget extends RepositoryTarget {
  pullNumber: number;
}

export interface IssueTarget extends RepositoryTarget {
  issueNumber: number;
}

export interface PermissionRequiredAnswer {
  status: 'permission_required';
  message: string;
}

/** What a write answers. Every failure but a refused right rejects. */
export type GitHubWrite<Value> = { status: 'completed'; value: Value } | PermissionRequiredAnswer;

/** A list that couldn't be read is an empty page with one of the two sentences. */
export interface GitHubPage<Item> {
  items: Item[];
  page: number;
  hasMore: boolean;
  nextCursor?: string | null;
  accessError?: string;
  transientError?: string;
}

export const LIST_STATES = ['open', 'closed', 'all'] as const;
export type GitHubListState = (typeof LIST_STATES)[number];

export interface GitHubAuthorFields {
  authorLogin: string;
  authorAvatarUrl: string | null;
  authorIsBot: boolean;
}

export const AUTHOR_ASSOCIATIONS = [
  'OWNER',
  'MEMBER',
  'COLLABORATOR',
  'CONTRIBUTOR',
  'FIRST_TIMER',
  'FIRST_TIME_CONTRIBUTOR',
  'MANNEQUIN',
  'NONE',
] as const;
export type AuthorAssociation = (typeof AUTHOR_ASSOCIATIONS)[number];

export interface GitHubLabel {
  name: string;
  color: string;
  description?: string | null;
}

export interface GitHubMilestone {
  number: number;
  title: string;
  state: 'open' | 'closed';
  description: string | null;
  dueOn: string | null;
}

export interface GitHubAssignee {
  login: string;
  name: string | null;
  avatarUrl: string | null;
  bot: boolean;
}

/** What a write to a pull request or an issue answers. */
export interface GitHubReference {
  number: number;
  url: string;
  title: string;
}
export type PullRequestReference = GitHubReference;
export type IssueReference = GitHubReference;

/** What the rows of pull requests and of issues have in common. Times are ISO 8601 texts. */
export interface GitHubItemSummary extends GitHubReference, GitHubAuthorFields {
  createdAt: string;
  updatedAt: string;
  comments: number;
  labels: GitHubLabel[];
  assignees: GitHubAssignee[];
  milestone: GitHubMilestone | null;
}

export const ISSUE_STATE_REASONS = ['completed', 'not_planned', 'duplicate', 'reopened'] as const;
export type IssueStateReason = (typeof ISSUE_STATE_REASONS)[number] | null;

export interface IssueSummary extends GitHubItemSummary {
  state: 'open' | 'closed';
  stateReason: IssueStateReason;
  nodeId: string | null;
}

export interface ConversationComment extends GitHubAuthorFields {
  id: number;
  authorAssociation: AuthorAssociation | null;
  body: string;
  createdAt: string;
  updatedAt: string | null;
  nodeId: string | null;
  url: string;
}

export const REACTION_CONTENTS = [
  'THUMBS_UP',
  'THUMBS_DOWN',
  'LAUGH',
  'HOORAY',
  'CONFUSED',
  'HEART',
  'ROCKET',
  'EYES',
] as const;
export type ReactionContent = (typeof REACTION_CONTENTS)[number];

export interface ReactionGroup {
  content: ReactionContent;
  viewerHasReacted: boolean;
  /** All who reacted; `actors` names only the first. */
  count: number;
  actors: { login: string; avatarUrl: string | null }[];
}

/** By node id; a subject without reactions has no entry. */
export type ReactionsBySubject = Record<string, ReactionGroup[]>;

export const TIMELINE_EVENT_KINDS = [
  'labeled',
  'unlabeled',
  'assigned',
  'unassigned',
  'closed',
  'reopened',
  'renamed',
  'milestoned',
  'demilestoned',
  'locked',
  'unlocked',
  'pinned',
  'unpinned',
  'referenced',
  'cross-referenced',
  'marked_as_duplicate',
  'connected',
  'merged',
  'review_requested',
  'review_request_removed',
  'ready_for_review',
  'head_ref_deleted',
  'head_ref_force_pushed',
  'base_ref_changed',
  'base_ref_force_pushed',
  'head_ref_restored',
  'review_dismissed',
  'fields',
  'converted_to_draft',
] as const;
export type TimelineEventKind = (typeof TIMELINE_EVENT_KINDS)[number];

export interface TimelineReference extends GitHubReference {
  repository: string;
  isPullRequest: boolean;
}

/** Which of the optional fields an event has depends on its kind. */
export interface TimelineEvent {
  id: string;
  kind: TimelineEventKind;
  actorLogin: string;
  actorAvatarUrl: string | null;
  actorIsBot: boolean;
  createdAt: string;
  label?: GitHubLabel | null;
  assigneeLogin?: string | null;
  closeReason?: IssueStateReason;
  rename?: { from: string; to: string } | null;
  milestoneTitle?: string | null;
  lockReason?: string | null;
  commitId?: string | null;
  reference?: TimelineReference | null;
  reviewerLogin?: string | null;
  reviewerTeamName?: string | null;
}

export interface GitHubProfile {
  login: string;
  name: string | null;
  /** Inlined, or else GitHub's address. */
  avatarUrl: string | null;
}

export interface GitHubAuthStatus {
  connected: boolean;
  /** Whether there is a client id to sign in with. */
  configured: boolean;
  user: GitHubProfile | null;
  accounts: { id: string; login: string; name: string | null; active: boolean }[];
  activeAccountId: string | null;
}

export interface GitHubDeviceCode {
  deviceCode: string;
  userCode: string;
  verificationUri: string;
  /** Both in seconds. */
  expiresIn: number;
  interval: number;
}

export type GitHubPollResult =
  | { status: 'authorized' | 'pending' | 'expired' }
  | { status: 'retrying' | 'error'; message: string };
