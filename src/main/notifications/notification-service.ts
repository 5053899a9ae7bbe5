/*
 * Turns changes in thread status into news for the user and decides where each piece goes. A
 * change enters through `notify`, is weighed in `#consider` against the status last remembered for
 * that thread, gets its wording from notification-texts.ts, and then goes to the inbox, the
 * windows, the badge and a desktop card, or to some of these. News of side chats, independent
 * audits and browser extensions skip that weighing and come in through methods of their own.
 * `#cards` holds the desktop cards that can still be withdrawn, keyed so that reading a thread can
 * find them. `start` has to be called first, because until then most entry points do nothing.
 */
import type { AppEvents, EventChannel } from '../../lib/ipc/events.ts';
import {
  isAssistantRunThread,
  isAssistantSetupThread,
  isOrchestrationChildThread,
  threadAwaitsIndependentAuditReview,
} from '../../lib/workspace/thread-roles.ts';
import { dispatcherOf } from '../../lib/workspace/dispatch-chain.ts';
import { isStalled, isUnseen, needOf, worksOn } from '../../lib/workspace/thread-needs.ts';
import { NOTIFIABLE_STATUSES, threadStatusPolicy } from '../../lib/workspace/thread-status.ts';
import type {
  InboxNotification,
  NotificationClick,
  NotificationFamily,
  NotificationInbox,
  NotificationKind,
  NotificationPayload,
  NotificationSound,
} from '../../lib/types/notification.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { requireString } from '../../lib/validation.ts';
import type { Windows } from '../../shell/index.ts';
import type { Notifications } from '../../shell/notifications.ts';
import type { Database } from '../database/database.ts';
import { unarchivedThreadSql } from '../database/repositories/history-repo.ts';
import { ProjectRepo } from '../database/repositories/project-repo.ts';
import { HAS_STATUS, IS_UNREAD_NEWS } from '../database/repositories/thread-repo-queries.ts';
import { ThreadRepo } from '../database/repositories/thread-repo.ts';
import { sendToRenderer } from '../ipc/renderer-delivery.ts';
import type { TrustedIpcMain } from '../ipc/trusted-ipc-main.ts';
import type { StorageEngine } from '../storage/storage-engine.ts';
import { type Log, Logger } from '../base/logger.ts';
import type { ThreadNotifications } from '../system/thread-broadcast.ts';
import { NotificationAttention } from './notification-attention.ts';
import { familyOf, NotificationInboxStore } from './notification-inbox-store.ts';
import { NotificationPermission, UNSUPPORTED } from './notification-permission.ts';
import {
  independentAuditPayload,
  notificationPayload,
  type OutcomeKind,
  type ProjectFace,
  sourceOf,
  temporaryChatPayload,
} from './notification-texts.ts';

/**
 * Both limits drop the oldest entry first, in the insertion order that a Map keeps.
 */
const MAX_EPHEMERAL_NOTIFICATIONS = 200;
const MAX_RETAINED_NOTIFICATIONS = 200;
/**
 * Thread ids per query when the inbox is filtered: 300 ids go out as 128, 128 and 44.
 */
const VISIBILITY_BATCH = 128;
/**
 * Typed as unknown so that `includes` accepts an unchecked value from the renderer.
 */
const FAMILIES: readonly unknown[] = ['project', 'chat', 'assistant'];
/**
 * Keyed by every kind, so a new kind does not compile until a sound is chosen for it.
 */
const SOUNDS: Record<NotificationKind, NotificationSound> = {
  completed: 'success',
  'chat-completed': 'success',
  spec: 'success',
  attention: 'issue',
  error: 'issue',
};

export interface NotificationServiceOptions {
  storage: StorageEngine;
  database: Database;
  windows: Pick<Windows, 'all' | 'focused'>;
  native: Notifications;
  /** The number on the app's icon. */
  setBadge(count: number): unknown;
  openLink(url: string): Promise<unknown>;
  /** Somebody clicked a notice. */
  onClick(click: NotificationClick): void;
  platform?: NodeJS.Platform;
  log?: Log;
}

/**
 * `id` is the key of the card, and `dismissExternal` needs the same one. After such a dismissal
 * neither callback runs.
 */
export interface ExternalNotification {
  id: string;
  title: string;
  message: string;
  silent?: boolean;
  onClick?(): void;
  onClose?(): void;
}

/**
 * What a desktop card needs beside its text: the key it is held under, where a click leads, and a
 * label for the log.
 */
interface News {
  retainKey: string;
  click: NotificationClick;
  label: string;
}

interface Delivery extends News {
  /**
   * Left out when the news is not to mark a thread in the badge.
   */
  badgeKey?: string;
  /**
   * True puts the entry into the inbox store; false keeps it in `#ephemeral`, which ends with the
   * process.
   */
  durable: boolean;
}

/**
 * One object for each card shown. Its identity tells a card from a later one under the same key.
 */
interface Card {
  withdrawal: AbortController;
  /**
   * Set once the app itself withdraws the card; from then on its callbacks stay quiet.
   */
  isDetached: boolean;
}

/** Tells the user when an agent is done, waits or has failed: in every window, in an inbox, and on the desktop when the app is not in front. */
export class NotificationService implements ThreadNotifications {
  readonly #with: NotificationServiceOptions;
  readonly #log: Log;
  readonly #projects: ProjectRepo;
  readonly #threads: ThreadRepo;
  readonly #inbox: NotificationInboxStore;
  readonly #attention: NotificationAttention;
  readonly #permission: NotificationPermission;
  /** Of work that only this instance knows. */
  readonly #ephemeral = new Map<string, InboxNotification>();
  /**
   * The status last taken up for each thread key. The same status again is no news, and for a
   * thread with a question an entry also shows that this instance took the question up as news.
   */
  readonly #lastStatuses = new Map<string, Thread['status']>();
  readonly #cards = new Map<string, Card>();
  #started = false;
  #isUnsupportedLogged = false;

  constructor(options: NotificationServiceOptions) {
    // Without a log of the caller's, the shared `Logger` serves this class and its helpers alike.
    const { storage, database, windows, native, setBadge, openLink, platform, log = Logger } = options;
    this.#with = options;
    this.#log = log;
    this.#projects = new ProjectRepo(database);
    this.#threads = new ThreadRepo(database);
    this.#inbox = new NotificationInboxStore(storage, log);
    this.#attention = new NotificationAttention({
      storage,
      windows,
      log,
      listWaiting: () => this.#listWaiting(),
      setBadge,
    });
    this.#permission = new NotificationPermission({
      storage,
      native,
      openLink,
      log,
      ...(platform && { platform }),
      changed: (answer) => this.#broadcast('notification:permissionChanged', answer),
    });
  }

  register(ipc: Pick<TrustedIpcMain, 'handle'>): void {
    ipc.handle('notification:listInbox', () => this.#listInbox());
    // An id belongs to one of two places. The map is tried first, and the store is asked only if
    // the map did not hold it.
    ipc.handle('notification:dismissInbox', async (_event, value) => {
      const id = requireString(value, 'Notification ID').slice(0, 300);
      if (!this.#ephemeral.delete(id)) await this.#inbox.dismiss(id);
    });
    ipc.handle('notification:dismissInboxForThread', async (_event, project, thread) => {
      const projectId = requireString(project, 'Project ID').slice(0, 200);
      const threadId = requireString(thread, 'Thread ID').slice(0, 200);
      // Both places are cleared, since a thread can have kept entries and passing ones at once.
      this.#forgetEphemeral((entry) => entry.projectId === projectId && entry.threadId === threadId);
      await this.#inbox.dismissThread(projectId, threadId);
    });
    ipc.handle('notification:clearInbox', async (_event, value) => {
      // Null counts as undefined here, and both mean every family.
      const family = value ?? undefined;
      if (!isFamily(family)) throw new TypeError('Notification family is invalid');
      this.#forgetEphemeral((entry) => family === undefined || familyOf(entry) === family);
      await this.#inbox.clear(family);
    });
    ipc.handle('notification:test', () => {
      // The test takes the same path for sound as real news: when the attention helper manages
      // sound, the card is asked to be silent.
      const silent = this.#attention.managesSound;
      this.#attention.dispatchSound();
      return this.#permission.test(silent);
    });
    ipc.handle('notification:getPermissionStatus', () => this.#permission.answer());
    ipc.handle('notification:openSettings', () => this.#permission.openSettings());
  }

  async start(): Promise<void> {
    if (this.#started) return;
    // Set before the first await, so a second call returns at once and news that comes during
    // loading is already taken.
    this.#started = true;
    await Promise.all([this.#inbox.read(), this.#attention.hydrateBadge(), this.#permission.start()]);
  }

  /**
   * Clears the remembered statuses, so a `#consider` still waiting for its payload finds no match
   * and delivers nothing. Cards on the screen are let go, not withdrawn. The inbox is flushed
   * last, and the caller should await it.
   */
  async stop(): Promise<void> {
    if (!this.#started) return;
    this.#started = false;
    this.#lastStatuses.clear();
    this.#cards.clear();
    this.#attention.stop();
    await this.#inbox.flush();
  }

  /**
   * Returns at once. A failure ends in the log and never reaches the caller. With `mayBeNews`
   * false the status is at most remembered, and nobody is told.
   */
  notify(thread: Thread, mayBeNews = true): void {
    this.#consider(thread, mayBeNews).catch((error: unknown) =>
      this.#log.error('A notification could not be delivered:', error),
    );
  }

  /** The window goes, and with it all that showed who waits for an answer. */
  async remindOfQuestions(): Promise<void> {
    // The list comes from the database and so covers more than this instance's threads; the check
    // against `#lastStatuses` below narrows it.
    for (const thread of await this.#threads.listAllViaWorker({ among: HAS_STATUS('awaiting_approval') }, false)) {
      const key = keyOf(thread);
      // The payload is awaited before the check, so an answer given in the meantime still counts.
      const payload = await this.#payloadOf(thread);
      // Others are told of by the instance they run in, or were answered meanwhile.
      if (this.#lastStatuses.get(key) !== thread.status || this.#cards.has(key)) continue;
      const click = { projectId: thread.projectId, threadId: thread.id };
      // Goes straight to the card: no inbox entry, no badge and no sound from the app, since the
      // question was already news once. The card is not asked to be silent.
      this.#showNews(payload, { retainKey: key, click, label: 'Thread' }, false);
    }
  }

  /** News of a side chat reach the user through the thread it belongs to. */
  async notifyTemporaryChat(
    thread: Thread,
    temporaryChatId: string,
    kind: OutcomeKind,
    errorDetail?: string,
  ): Promise<void> {
    // A child thread is skipped because its lead speaks for it.
    if (!this.#started || isOrchestrationChildThread(thread)) return;
    const payload = temporaryChatPayload(
      thread,
      temporaryChatId,
      kind,
      await this.#projectFace(thread.projectId),
      errorDetail,
    );
    // The side chat's id is part of the key, so two side chats of one thread hold separate cards,
    // such as `p1:t1:temp:a` and `p1:t1:temp:b`. No badge key is given.
    this.#deliver(payload, {
      retainKey: `${keyOf(thread)}:temp:${temporaryChatId}`,
      click: { projectId: thread.projectId, threadId: thread.id, temporaryChatId },
      label: 'Temporary chat',
      durable: false,
    });
  }

  /**
   * Kept in the inbox store, unlike news of a side chat, but likewise without marking the thread
   * in the badge. The key has its own ending, so this card does not take the place of the thread's
   * own.
   */
  async notifyIndependentAudit(thread: Thread, kind: OutcomeKind, errorDetail?: string): Promise<void> {
    if (!this.#started || isOrchestrationChildThread(thread)) return;
    const payload = independentAuditPayload(thread, kind, await this.#projectFace(thread.projectId), errorDetail);
    this.#deliver(payload, {
      retainKey: `${keyOf(thread)}:independent-audit`,
      click: { projectId: thread.projectId, threadId: thread.id },
      label: 'Independent audit',
      durable: true,
    });
  }

  /** On behalf of an extension of the built-in browser: always on the desktop, and nowhere else. */
  notifyExternal({ id, title, message, silent = false, onClick, onClose }: ExternalNotification): void {
    // Goes to `#showCard` directly and so passes by the check for a focused window.
    if (this.#started) this.#showCard(id, 'External', { title, body: message, silent }, { onClick, onClose });
  }

  dismissExternal(id: string): void {
    this.#withdraw(id);
  }

  /** The thread was read or deleted. */
  dismissForThread(projectId: string, threadId: string): void {
    // Must have the same shape as `keyOf`, or neither the badge nor the card is found.
    const key = `${projectId}:${threadId}`;
    // Comes before the check for `#started`, so the badge follows even while the service is
    // stopped.
    this.#attention.dismiss(key);
    if (!this.#started) return;
    this.#inbox
      .dismissThread(projectId, threadId)
      .catch((error: unknown) => this.#log.error('The notifications of a thread could not be dismissed:', error));
    // Behind another program the cards stay: they may be what the user still looks at.
    if (!this.#isFocused()) return;
    // Takes the thread's own card and those of its side chats. The colon after `temp` ends the
    // prefix, and a Map allows entries to be deleted while it is walked.
    for (const held of this.#cards.keys()) if (held === key || held.startsWith(`${key}:temp:`)) this.#withdraw(held);
  }

  /** Something went to the archive, where nobody finds who waits, or came back. */
  async archiveChanged(): Promise<void> {
    if (this.#started) await this.#attention.recount();
  }

  /** Behind the news of its deletion, which has dismissed its entries. */
  forgetThread(threadId: string): Promise<void> {
    return this.#inbox.forgetThread(threadId);
  }

  /**
   * Sets aside threads that cannot be news, remembers the status, filters, and only then pays for
   * the lookups of the payload. The order matters: the earlier status has to be read before it is
   * overwritten.
   */
  async #consider(thread: Thread, mayBeNews: boolean): Promise<void> {
    const { projectId, id: threadId, status } = thread;
    const key = keyOf(thread);
    if (!this.#started) return;
    // Returns before the status is remembered. A status held back here can therefore still be news
    // in a later call that gets past this line.
    if (thread.archived || worksOn(thread) || threadAwaitsIndependentAuditReview(thread)) return;
    const before = this.#lastStatuses.get(key);
    // A question that is not news here is left out of the map. Otherwise `remindOfQuestions` would
    // take it for one asked in this instance.
    if (mayBeNews || !mayAskElsewhere(thread)) this.#lastStatuses.set(key, status);
    const stalled = isStalled(thread);
    // A status has to be notifiable, or the thread stalled, and it has to differ from the last one
    // on an unread thread. From `failed` to `completed` is no news, but from `completed` to
    // `failed` is.
    if (
      !mayBeNews ||
      (!NOTIFIABLE_STATUSES.has(status) && !stalled) ||
      status === before ||
      thread.read ||
      (status === 'completed' && before === 'failed')
    )
      return;
    const isQuestion = needOf(thread) === 'answer';
    // Its lead tells what became of it, but cannot answer for the user.
    if (isOrchestrationChildThread(thread) && !isQuestion) return;
    // Other calls for the same thread can run during this await, hence the second look at the map
    // below.
    const payload = await this.#payloadOf(thread);
    // A newer change decides.
    if (this.#lastStatuses.get(key) !== status) return;
    const news = { retainKey: key, click: { projectId, threadId }, label: 'Thread' };
    // In the window its card stands in the conversation above it, and a lead that has stalled is told of by the engine.
    if ((isQuestion && dispatcherOf(thread)) || stalled) this.#callBack(payload, news);
    else this.#deliver(payload, { ...news, badgeKey: key, durable: true });
  }

  async #payloadOf(thread: Thread): Promise<NotificationPayload> {
    const [project, subject] = await Promise.all([this.#projectFace(thread.projectId), this.#assistantSubject(thread)]);
    return notificationPayload(thread, project, subject);
  }

  /**
   * Never rejects: a missing project or a failed read gives an empty name, for which the texts put
   * the app's name. News is not lost over a lookup.
   */
  async #projectFace(projectId: string): Promise<ProjectFace> {
    try {
      const project = await this.#projects.getViaWorker(projectId);
      return { name: project?.name ?? '', ...(project?.color && { color: project.color }) };
    } catch (error) {
      this.#log.dev('Notification project name resolution failed:', error);
      return { name: '' };
    }
  }

  /**
   * Names what an assistant's news is about; empty for threads of other sources. Like
   * `#projectFace` it swallows a failed read, and then falls back to the thread's title.
   */
  async #assistantSubject(thread: Thread): Promise<string> {
    if (sourceOf(thread) !== 'assistant') return '';
    const isSetup = isAssistantSetupThread(thread);
    // With an empty subject, a setup that is done reads "Assistant Done".
    if (isSetup && threadStatusPolicy(thread.status).notificationKind === 'completed') return '';
    try {
      const task =
        isAssistantRunThread(thread) && thread.assistantTaskId
          ? await this.#threads.getViaWorker(thread.assistantTaskId)
          : undefined;
      // A task that is itself a setup thread gives no name for the work.
      const work = task && !isAssistantSetupThread(task) ? task.title.trim() : '';
      const {
        rows: [assistant],
      } = thread.assistantId
        ? await this.#with.database.queryViaWorker<{ name: string }>(
            'SELECT name FROM assistants WHERE id = ?',
            [thread.assistantId],
            1,
          )
        : { rows: [] };
      const name = assistant?.name.trim();
      // Assistant "Scout" with task "Weekly digest" gives "Scout: Weekly digest"; if one is
      // missing, the other stands alone. With neither, the thread's title serves, except for a
      // setup, which stays empty.
      return [name, work].filter(Boolean).join(': ') || (isSetup ? '' : thread.title.trim());
    } catch (error) {
      this.#log.dev('Notification assistant task name resolution failed:', error);
      return thread.title.trim();
    }
  }

  /**
   * Reaches every place at once. Storing is not awaited, so a slow or failing store holds up
   * neither the windows nor the card.
   */
  #deliver(payload: NotificationPayload, { retainKey, badgeKey, click, label, durable }: Delivery): void {
    const entry = { ...payload, timestamp: Date.now() };
    if (durable)
      this.#inbox.add(entry).catch((error: unknown) => this.#log.error('A notification could not be kept:', error));
    else this.#addEphemeral(entry);
    // Sent to every window, with a flag that says whether one of them is in front.
    this.#broadcast('notification:show', payload, this.#isFocused());
    if (badgeKey !== undefined) this.#attention.markThreadNotified(badgeKey);
    this.#callBack(payload, { retainKey, click, label });
  }

  /** For somebody who is not in front of the app. */
  #callBack(payload: NotificationPayload, news: News): void {
    if (this.#isFocused()) return;
    // Either the app or the card makes the sound: when the helper manages sound, the card is asked
    // to be silent.
    const silent = this.#attention.managesSound;
    this.#attention.dispatchSound(SOUNDS[payload.kind]);
    this.#showNews(payload, news, silent);
  }

  #showNews({ title, body, kind }: NotificationPayload, { retainKey, click, label }: News, silent: boolean): void {
    // Only errors are marked urgent.
    const card = { title, body, silent, urgent: kind === 'error' };
    this.#showCard(retainKey, label, card, { onClick: () => this.#with.onClick(click) });
  }

  /**
   * Holds the card under its key, shows it, and lets go of it when it closes, fails or is not
   * supported. Nothing is awaited by the caller; failures go to the log and to the permission
   * record.
   */
  #showCard(
    key: string,
    label: string,
    card: { title: string; body: string; silent: boolean; urgent?: boolean },
    { onClick, onClose }: { onClick?: (() => void) | undefined; onClose?: (() => void) | undefined },
  ): void {
    const held: Card = { withdrawal: new AbortController(), isDetached: false };
    this.#cards.set(key, held);
    // Past 200 keys the oldest is only forgotten. Its card stays on the screen and can still be
    // clicked, but no longer withdrawn.
    for (const oldest of this.#cards.keys()) {
      if (this.#cards.size <= MAX_RETAINED_NOTIFICATIONS) break;
      this.#cards.delete(oldest);
    }
    const release = (): void => {
      // Compares the object, not just the key: a card that closes late must not remove a newer one
      // under the same key.
      if (this.#cards.get(key) === held) this.#cards.delete(key);
    };
    this.#with.native
      .show({
        ...card,
        signal: held.withdrawal.signal,
        onAction: () => {
          if (!held.isDetached) onClick?.();
        },
        onClose: () => {
          release();
          if (!held.isDetached) onClose?.();
        },
      })
      .then(async (shown) => {
        if (shown) {
          this.#log.info(`${label} system notification shown`, { key });
          await this.#permission.recordShown();
          return;
        }
        // The platform showed nothing, so there is nothing to withdraw later. This is logged once
        // per service, not for each piece of news.
        release();
        if (!this.#isUnsupportedLogged) this.#log.error(UNSUPPORTED);
        this.#isUnsupportedLogged = true;
      })
      .catch(async (error: unknown) => {
        release();
        this.#log.error(`${label} system notification failed:`, error);
        await this.#permission.recordFailure(error);
      });
  }

  /**
   * An unknown key is ignored. The card is detached before the abort, so a close that follows from
   * the abort does not run the caller's `onClose`.
   */
  #withdraw(key: string): void {
    const card = this.#cards.get(key);
    if (!card) return;
    this.#cards.delete(key);
    card.isDetached = true;
    card.withdrawal.abort();
  }

  #addEphemeral(entry: InboxNotification): void {
    // Setting an existing key would keep its old place in the Map. Deleting it first makes the
    // entry the newest, so it is dropped last.
    this.#ephemeral.delete(entry.id);
    this.#ephemeral.set(entry.id, entry);
    for (const oldest of this.#ephemeral.keys()) {
      if (this.#ephemeral.size <= MAX_EPHEMERAL_NOTIFICATIONS) break;
      this.#ephemeral.delete(oldest);
    }
  }

  #forgetEphemeral(isGone: (entry: InboxNotification) => boolean): void {
    for (const entry of this.#ephemeral.values()) if (isGone(entry)) this.#ephemeral.delete(entry.id);
  }

  /**
   * Joins kept and passing entries, oldest first, and leaves out those whose thread is archived or
   * gone. Hidden entries are not deleted, so they show again when their thread leaves the archive.
   */
  async #listInbox(): Promise<NotificationInbox> {
    const { notifications, dismissed } = await this.#inbox.read();
    const all = [...notifications, ...this.#ephemeral.values()].toSorted((a, b) => a.timestamp - b.timestamp);
    // Several entries can share a thread, and each id is asked for once.
    const ids = [...new Set(all.map(({ threadId }) => threadId))];
    const visible = new Set<string>();
    for (let start = 0; start < ids.length; start += VISIBILITY_BATCH) {
      const { ok, rows } = await this.#with.database.queryViaWorker<{ id: string }>(
        `SELECT id FROM threads WHERE id IN (SELECT value FROM json_each(?)) AND ${unarchivedThreadSql()}`,
        [JSON.stringify(ids.slice(start, start + VISIBILITY_BATCH))],
        0,
        { allowPrimaryFallback: false },
      );
      // One failed batch fails the whole list. Going on would hide the entries of that batch as if
      // their threads were archived.
      if (!ok) throw new Error('Could not load notification archive visibility');
      for (const { id } of rows) visible.add(id);
    }
    return { notifications: all.filter(({ threadId }) => visible.has(threadId)), dismissed };
  }

  async #listWaiting(): Promise<string[]> {
    // The query narrows the rows, and `isUnseen` decides on each thread that is left.
    const threads = await this.#threads.listAllViaWorker({ among: IS_UNREAD_NEWS }, false);
    const waiting = threads.filter((thread) => isUnseen(thread));
    // An earlier run of the app has told of them.
    for (const thread of waiting)
      if (!mayAskElsewhere(thread)) this.#lastStatuses.getOrInsert(keyOf(thread), thread.status);
    // The same keys that `#deliver` marks as notified, so both name a thread alike.
    return waiting.map(keyOf);
  }

  #isFocused(): boolean {
    // Asked anew each time, as focus can change between two steps of one delivery.
    return this.#with.windows.focused() !== null;
  }

  #broadcast<Name extends EventChannel>(channel: Name, ...args: AppEvents[Name]): void {
    for (const { contents } of this.#with.windows.all()) sendToRenderer(contents, channel, ...args);
  }
}

/**
 * Project and thread together, such as `p1:t1`. Cards, badge and remembered statuses all use this
 * key.
 */
function keyOf({ projectId, id }: Pick<Thread, 'projectId' | 'id'>): string {
  return `${projectId}:${id}`;
}

/** The instance that asks tells of its question, and reminds of it. */
const mayAskElsewhere = (thread: Thread): boolean => needOf(thread) === 'answer';

/**
 * Undefined passes, as it stands for all families; an unknown string does not.
 */
function isFamily(value: unknown): value is NotificationFamily | undefined {
  return value === undefined || FAMILIES.includes(value);
}
