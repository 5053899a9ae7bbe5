import type { NotificationFilter, NotificationTab } from '../../github/github-lists.ts';

export interface GitHubNotification {
  id: string;
  unread: boolean;
  /** GitHub's word for why the account hears of it. */
  reason: string;
  updatedAt: string;
  subjectType: string;
  title: string;
  url: string | null;
  repositoryName: string;
  repositoryFullName: string;
  repositoryUrl: string;
  repositoryPrivate: boolean;
  actorLogin: string | null;
  saved: boolean;
  done: boolean;
}

export interface NotificationPageInput {
  tab: NotificationTab;
  filter: NotificationFilter;
  page: number;
  perPage: number;
}

export interface NotificationCounts {
  /** The unread rows of the inbox page that was answered. */
  inbox: number;
  saved: number;
  done: number;
}

export interface NotificationPage {
  items: GitHubNotification[];
  hasMore: boolean;
  counts: NotificationCounts;
}

export interface NotificationAccessAnswer {
  status: 'sign_in_required' | 'access_refused';
  message: string;
}
