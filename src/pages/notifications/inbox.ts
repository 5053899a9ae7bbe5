import type { PageApi } from '../../lib/ipc/page-api.ts';
import type { InboxNotification } from '../../lib/types/notification.ts';
import type { Notices } from '../state/notices.ts';
import { Store } from '../state/store.ts';
import { perWorkspace } from '../state/per-workspace.ts';

export const inboxOf = perWorkspace(({ api, notices }) => new Inbox(api, notices));

/** News of agents that nobody has dealt with, kept by the app across its starts. */
export class Inbox {
  /** The latest of each thread and of each side chat, newest first. */
  readonly news = new Store<readonly InboxNotification[]>([]);
  readonly #api: PageApi;
  readonly #notices: Notices;
  #entries: readonly InboxNotification[] = [];

  constructor(api: PageApi, notices: Notices) {
    this.#api = api;
    this.#notices = notices;
  }

  /** The news of a thread that was deleted. */
  forget({ projectId, id }: { projectId: string; id: string }): void {
    this.#keep(this.#entries.filter(({ threadId }) => threadId !== id));
    this.#api.invoke('notification:dismissInboxForThread', projectId, id).catch(() => undefined);
  }

  /** Without an answer the lists still show which threads are unread. */
  async load(): Promise<void> {
    const inbox = await this.#api.invoke('notification:listInbox').catch(() => undefined);
    if (inbox) this.#keep(inbox.notifications);
  }

  /** Earlier news of the same subject goes with it. */
  async dismiss(news: InboxNotification): Promise<void> {
    const gone = this.#entries.filter((entry) => subjectOf(entry) === subjectOf(news));
    this.#keep(this.#entries.filter((entry) => !gone.includes(entry)));
    await this.#notices.attempt(() =>
      Promise.all(gone.map(({ id }) => this.#api.invoke('notification:dismissInbox', id))),
    );
  }

  async dismissSideChat(temporaryChatId: string): Promise<void> {
    await this.load();
    const news = this.#entries.find((entry) => entry.temporaryChatId === temporaryChatId);
    if (news) await this.dismiss(news);
  }

  async clear(): Promise<void> {
    await this.#notices.attempt(() => this.#api.invoke('notification:clearInbox'));
    await this.load();
  }

  #keep(entries: readonly InboxNotification[]): void {
    this.#entries = entries;
    const latest = new Map(entries.map((entry) => [subjectOf(entry), entry]));
    this.news.set([...latest.values()].sort((a, b) => b.timestamp - a.timestamp));
  }
}

const subjectOf = ({ temporaryChatId, threadId }: InboxNotification): string => temporaryChatId ?? threadId;
