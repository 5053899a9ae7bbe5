/** What the lists of pull requests, issues and notifications can be narrowed to and ordered by. */
export const PR_LIST_FILTERS = ['all', 'authored', 'assigned', 'review-requested', 'involves'] as const;
export const ISSUE_LIST_FILTERS = ['all', 'created', 'assigned', 'mentioned', 'involves'] as const;
export const PR_LIST_SORTS = ['updated', 'newest', 'oldest', 'comments'] as const;
export const ISSUE_LIST_SORTS = PR_LIST_SORTS;

export const NOTIFICATION_TABS = ['inbox', 'saved', 'done'] as const;
/** Each beyond the first three keeps notifications of its own reasons only. */
export const NOTIFICATION_FILTERS = [
  'default',
  'all',
  'participating',
  'assigned',
  'mentioned',
  'review-requested',
  'authored',
  'ci-activity',
] as const;

/** What an agent is asked to work on: a whole pull request, one comment or one check. */
export const PR_AGENT_ASSIGNMENT_KINDS = ['triage', 'comment', 'check'] as const;

export type PrListFilter = (typeof PR_LIST_FILTERS)[number];
export type IssueListFilter = (typeof ISSUE_LIST_FILTERS)[number];
export type GitHubListSort = (typeof PR_LIST_SORTS)[number];
export type NotificationTab = (typeof NOTIFICATION_TABS)[number];
export type NotificationFilter = (typeof NOTIFICATION_FILTERS)[number];
export type PrAgentAssignmentKind = (typeof PR_AGENT_ASSIGNMENT_KINDS)[number];
