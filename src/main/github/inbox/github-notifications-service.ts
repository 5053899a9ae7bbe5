/*
 * Reads the signed-in account's GitHub notifications page by page, and changes whether a thread is
 * read, watched, saved or done. Inbox rows come from GitHub and are remembered in memory by
 * account, while the saved and done lists come from the snapshot store. Saving a thread or marking
 * it done needs its whole row, which is looked for in that memory, then in the stored lists, and
 * only then asked of GitHub. A missing account and a missing token raise the same error, so
 * callers need to recognise just one class.
 */
import type { NotificationFilter } from '../../../lib/github/github-lists.ts';
import type {
  GitHubNotification,
  NotificationCounts,
  NotificationPage,
  NotificationPageInput,
} from '../../../lib/types/source-control/github-notification.ts';
import { GitHubProviderApiCore, type GitHubRequest } from '../provider/api-core.ts';
import { mapUsable, readBack, readList } from '../../../lib/formats/payload.ts';
import { toNotification } from './notification-mapper.ts';
import type { AccountSnapshots, NotificationSnapshotStore } from './notification-snapshot-store.ts';

/** GitHub can't filter by reason, so these thin out each page after it has come. */
const REASON_FILTERS: Partial<Record<NotificationFilter, readonly string[]>> = {
  assigned: ['assign'],
  mentioned: ['mention', 'team_mention'],
  'review-requested': ['review_requested'],
  authored: ['author'],
  'ci-activity': ['ci_activity'],
};

/**
 * The handlers test for this class to tell a missing sign-in from a refusal by GitHub, and pass
 * its message on to the page as it stands.
 */
export class GitHubNotificationTokenMissingError extends Error {
  constructor() {
    super('Sign in to GitHub to read your notifications here.');
  }
}

interface SignIn {
  activeAccountId(): Promise<string | undefined>;
  resolveToken(): Promise<string | undefined>;
}

/**
 * Encoding keeps an id within one path segment: '12/3' becomes '12%2F3' and can't name another
 * endpoint.
 */
const threadPath = (threadId: string): string => `/notifications/threads/${encodeURIComponent(threadId)}`;

/** The inbox of the signed-in account. A project's token is never used for it. */
export class GitHubNotificationsService {
  readonly #signIn: SignIn;
  readonly #snapshots: NotificationSnapshotStore;
  readonly #baseUrl: string;
  /** The last that was seen of each thread, by account: what Save and Done keep. */
  readonly #seen = new Map<string, Map<string, GitHubNotification>>();

  constructor(signIn: SignIn, snapshots: NotificationSnapshotStore, baseUrl: string) {
    this.#signIn = signIn;
    this.#snapshots = snapshots;
    this.#baseUrl = baseUrl;
  }

  /**
   * The saved and done tabs come whole, so filter, page and perPage have no effect there and
   * hasMore is false. The inbox count covers only the unread rows of this page that passed the
   * filter, and is 0 on the other tabs.
   */
  async listPage(input: NotificationPageInput): Promise<NotificationPage> {
    const accountId = await this.#requireAccount();
    const lists = await this.#snapshots.load(accountId);
    if (input.tab !== 'inbox')
      return { items: Object.values(lists[input.tab]), hasMore: false, counts: countsOf(lists) };
    const { items, hasMore } = await this.#fetchInbox(input);
    // Only rows that passed the filter are remembered. One that was dropped is fetched by its id
    // if it is saved later and no stored list has it.
    for (const item of items) this.#seenBy(accountId).set(item.id, item);
    return { items, hasMore, counts: { ...countsOf(lists), inbox: items.filter(({ unread }) => unread).length } };
  }

  async markRead(threadId: string): Promise<void> {
    const seen = this.#seenBy(await this.#requireAccount());
    await this.#request(threadPath(threadId), { method: 'PATCH' });
    // Looked up after the request, so a row that a listing put in meanwhile is the one changed. If
    // GitHub refuses, this is not reached and the row stays unread.
    const row = seen.get(threadId);
    if (row) seen.set(threadId, { ...row, unread: false });
  }

  /** Without a time also those that nobody has seen here yet. */
  async markAllRead(until?: string): Promise<void> {
    const seen = this.#seenBy(await this.#requireAccount());
    await this.#request('/notifications', { method: 'PUT', ...(until && { body: { last_read_at: until } }) });
    // Setting a key that the map already has adds no entry, so the loop ends. With a time of
    // 10:00, a row updated at 10:00 becomes read and one from 10:01 stays unread; a time that
    // can't be parsed compares as false and leaves the row alone.
    for (const [id, row] of seen)
      if (!until || Date.parse(row.updatedAt) <= Date.parse(until)) seen.set(id, { ...row, unread: false });
  }

  /** Watching again takes the thread's own setting away, so that it follows the repository's. */
  async setSubscribed(threadId: string, subscribed: boolean): Promise<void> {
    await this.#request(
      `${threadPath(threadId)}/subscription`,
      subscribed
        ? { method: 'DELETE' }
        : { method: 'PUT', body: { ignored: true }, headers: { 'Content-Type': 'application/json' } },
    );
  }

  async setSaved(threadId: string, saved: boolean): Promise<NotificationCounts> {
    const accountId = await this.#requireAccount();
    // The row is resolved before the store is called, so a thread that GitHub can't return leaves
    // the list unchanged.
    await this.#snapshots.set(
      accountId,
      'saved',
      threadId,
      saved ? await this.#requireThread(accountId, threadId) : null,
    );
    // Loaded again so that the counts include this change, even if writing it to disk failed. The
    // inbox count in this answer is always 0.
    return countsOf(await this.#snapshots.load(accountId));
  }

  /** GitHub can't undo it: a thread taken off the list returns to the inbox only with new activity. */
  async setDone(threadId: string, done: boolean): Promise<NotificationCounts> {
    const accountId = await this.#requireAccount();
    const row = done ? { ...(await this.#requireThread(accountId, threadId)), unread: false } : null;
    // The row is fetched before the thread is deleted, and GitHub is asked before the list
    // changes, so a refused request never leaves a thread listed as done. Taking a thread off the
    // list sends GitHub nothing.
    if (row) {
      await this.#request(threadPath(threadId), { method: 'DELETE' });
      this.#seenBy(accountId).set(threadId, row);
    }
    await this.#snapshots.set(accountId, 'done', threadId, row);
    return countsOf(await this.#snapshots.load(accountId));
  }

  async #fetchInbox({ filter, page, perPage }: NotificationPageInput): Promise<Omit<NotificationPage, 'counts'>> {
    const narrowing = filter === 'all' || filter === 'participating' ? `&${filter}=true` : '';
    const api = await this.#connect();
    const { payload, hasMore } = await api.requestPage(`/notifications?per_page=${perPage}&page=${page}${narrowing}`);
    const rows = mapUsable(readList(payload), toNotification);
    // A filter without reasons, such as 'default', keeps every row. As the rows are dropped after
    // paging, a page can hold fewer than perPage rows, or none, while hasMore is still true.
    return { items: rows.filter(({ reason }) => REASON_FILTERS[filter]?.includes(reason) ?? true), hasMore };
  }

  async #requireThread(accountId: string, threadId: string): Promise<GitHubNotification> {
    const seen = this.#seenBy(accountId);
    const { saved, done } = await this.#snapshots.load(accountId);
    // Memory goes first because it holds what was last listed or marked as read; a stored copy
    // dates from when it was saved or done.
    const known = seen.get(threadId) ?? saved[threadId] ?? done[threadId];
    if (known) return known;
    const row = readBack(
      toNotification(await this.#request(threadPath(threadId))),
      'GitHub did not return that notification thread',
    );
    seen.set(threadId, row);
    return row;
  }

  /**
   * A new map is stored at once, so callers that hold it across a request see rows added by others
   * meanwhile.
   */
  #seenBy(accountId: string): Map<string, GitHubNotification> {
    const seen = this.#seen.get(accountId) ?? new Map<string, GitHubNotification>();
    this.#seen.set(accountId, seen);
    return seen;
  }

  async #requireAccount(): Promise<string> {
    const accountId = await this.#signIn.activeAccountId();
    if (!accountId) throw new GitHubNotificationTokenMissingError();
    return accountId;
  }

  /**
   * Runs for each request, so a token that has changed since the last one is picked up.
   */
  async #connect(): Promise<GitHubProviderApiCore> {
    const token = await this.#signIn.resolveToken();
    if (!token) throw new GitHubNotificationTokenMissingError();
    return new GitHubProviderApiCore({ token, baseUrl: this.#baseUrl, personal: true });
  }

  async #request(path: string, request?: GitHubRequest): Promise<unknown> {
    return (await this.#connect()).request(path, request);
  }
}

function countsOf({ saved, done }: AccountSnapshots): NotificationCounts {
  return { inbox: 0, saved: Object.keys(saved).length, done: Object.keys(done).length };
}
