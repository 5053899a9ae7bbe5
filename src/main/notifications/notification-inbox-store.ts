import { NOTIFICATION_KINDS, NOTIFICATION_SOURCES } from '../../lib/types/notification.ts';
import type { InboxNotification, NotificationFamily, NotificationInbox } from '../../lib/types/notification.ts';
import { ASSISTANT_SPACE_ID, INBOX_PROJECT_ID } from '../../lib/types/thread.ts';
import { isRecord } from '../../lib/validation.ts';
import { textsIn } from '../../lib/wire-readers.ts';
import { JsonStore, type JsonStoreStorage } from '../storage/json-store.ts';
import type { Log } from '../base/logger.ts';

const MAX_NOTIFICATIONS = 500;
const MAX_DISMISSED = 2_000;

/** What the panel of notifications still shows, over restarts and in every instance, and what the user has dealt with. */
export class NotificationInboxStore {
  readonly #store: JsonStore<NotificationInbox>;
  /** Threads with an entry of this instance or from before its start; the others look after their own. */
  readonly #threads = new Set<string>();

  constructor(storage: JsonStoreStorage, log?: Log) {
    this.#store = new JsonStore(storage, {
      path: 'notifications/inbox.json',
      parse: readInbox,
      empty: () => ({ notifications: [], dismissed: [] }),
      damaged: 'aside',
      ...(log && { log }),
    });
  }

  async read(): Promise<NotificationInbox> {
    const inbox = await this.#store.read();
    for (const entry of inbox.notifications) this.#threads.add(threadOf(entry));
    return inbox;
  }

  async add(entry: InboxNotification): Promise<void> {
    this.#threads.add(threadOf(entry));
    await this.#store.update(({ notifications, dismissed }) => ({
      notifications: [...notifications.filter(({ id }) => id !== entry.id), entry].slice(-MAX_NOTIFICATIONS),
      dismissed,
    }));
  }

  /** The id is remembered even when no entry has it: the panel also shows what it finds in the threads. */
  dismiss(id: string): Promise<void> {
    return this.#retire((entry) => entry.id === id, [id]);
  }

  /** Asked at every change of a thread that was read, and mostly for nothing. */
  async dismissThread(projectId: string, threadId: string): Promise<void> {
    const thread = threadOf({ projectId, threadId });
    if (this.#threads.delete(thread)) await this.#retire((entry) => threadOf(entry) === thread);
  }

  /** Nothing tells of a deleted thread again, so nothing about it needs to be remembered. */
  async forgetThread(threadId: string): Promise<void> {
    await this.#store.update(({ notifications, dismissed }) => {
      const kept = dismissed.filter((id) => !id.includes(threadId));
      return kept.length < dismissed.length ? { notifications, dismissed: kept } : undefined;
    });
  }

  clear(family?: NotificationFamily): Promise<void> {
    return this.#retire((entry) => family === undefined || familyOf(entry) === family);
  }

  flush(): Promise<void> {
    return this.#store.flush();
  }

  async #retire(isRetired: (entry: InboxNotification) => boolean, ids: readonly string[] = []): Promise<void> {
    await this.#store.update(({ notifications, dismissed }) => {
      const retired = new Set([...notifications.filter(isRetired).map(({ id }) => id), ...ids]);
      if (retired.size === 0) return undefined;
      return {
        notifications: notifications.filter((entry) => !isRetired(entry)),
        dismissed: [...dismissed.filter((id) => !retired.has(id)), ...retired].slice(-MAX_DISMISSED),
      };
    });
  }
}

function threadOf({ projectId, threadId }: Pick<InboxNotification, 'projectId' | 'threadId'>): string {
  return `${projectId}:${threadId}`;
}

export function familyOf({ projectId, source }: InboxNotification): NotificationFamily {
  if (source !== 'temporary-chat') return source;
  if (projectId === INBOX_PROJECT_ID) return 'chat';
  return projectId === ASSISTANT_SPACE_ID ? 'assistant' : 'project';
}

function readInbox(value: unknown): NotificationInbox {
  if (!isRecord(value)) throw new TypeError('The notifications are no record');
  const { notifications, dismissed } = value;
  return {
    notifications: Array.isArray(notifications) ? notifications.filter(isEntry) : [],
    dismissed: textsIn(dismissed),
  };
}

function isEntry(value: unknown): value is InboxNotification {
  return (
    isRecord(value) &&
    typeof value.id === 'string' &&
    value.id !== '' &&
    NOTIFICATION_KINDS.some((kind) => kind === value.kind) &&
    NOTIFICATION_SOURCES.some((source) => source === value.source) &&
    [value.title, value.body, value.projectId, value.threadId].every((text) => typeof text === 'string') &&
    Number.isFinite(value.timestamp)
  );
}
