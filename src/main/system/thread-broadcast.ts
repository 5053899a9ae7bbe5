import type { AppEvents, EventChannel } from '../../lib/ipc/events.ts';
import type { Thread } from '../../lib/types/thread.ts';
import type { ThreadRepo } from '../database/repositories/thread-repo.ts';
import { sendToRenderer } from '../ipc/renderer-delivery.ts';
import type { EventTarget } from '../ipc/renderer-delivery.ts';

type ThreadId = Pick<Thread, 'projectId' | 'id'>;
export type ThreadChangeKind = 'row' | 'draft' | 'messages' | 'deleted';

/** Work inside this process that follows every thread. */
export interface ThreadCorpusListener {
  updated(thread: Thread): void;
  deleted(thread: ThreadId): void;
  draftUpdated?(projectId: string, threadId: string): void;
}

export interface ThreadNotifications {
  /** Decides itself whether the change is news, unless it is known to be none. */
  notify(thread: Thread, mayBeNews: boolean): void;
  dismissForThread(projectId: string, threadId: string): void;
}

interface ThreadWakeHolder {
  onThreadUpdate(thread: Thread): void;
  updateRetryWakeWindow(sessionId: string, retryAt: number | null): void;
}

interface BackgroundTray {
  requestTrayRefresh(): void;
}

interface ThreadBroadcastDependencies {
  windows: { all(): readonly { contents: EventTarget }[] };
  threads: Pick<ThreadRepo, 'isPutAway'>;
  /** Tells the other instances on the same configuration root. */
  publishThreadChanged: (projectId: string, threadId: string, kind: ThreadChangeKind) => void;
}

/** The one path by which a changed thread reaches the windows and everything else that shows it. */
export class ThreadBroadcast {
  readonly #deps: ThreadBroadcastDependencies;
  readonly #listeners = new Set<ThreadCorpusListener>();
  #notifications: ThreadNotifications | undefined;
  #power: ThreadWakeHolder | undefined;
  #tray: BackgroundTray | undefined;

  constructor(deps: ThreadBroadcastDependencies) {
    this.#deps = deps;
  }

  setNotificationService(service: ThreadNotifications | undefined): void {
    this.#notifications = service;
  }

  setPowerWakeService(service: ThreadWakeHolder | undefined): void {
    this.#power = service;
  }

  setBackgroundTray(tray: BackgroundTray | undefined): void {
    this.#tray = tray;
  }

  subscribeThreadCorpus(listener: ThreadCorpusListener): () => void {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  }

  broadcastThreadUpdate(thread: Thread, { notify = true }: { notify?: boolean } = {}): void {
    this.#deliver(thread, notify);
    this.#deps.publishThreadChanged(thread.projectId, thread.id, 'row');
  }

  broadcastThreadDeleted({ projectId, id }: ThreadId): void {
    this.broadcastCrossInstanceThreadDeleted({ projectId, id });
    this.#deps.publishThreadChanged(projectId, id, 'deleted');
  }

  /** The project had no room for them, so they are in the archive now. */
  broadcastThreadsPutAway(threads: readonly Thread[]): void {
    for (const thread of threads) {
      this.broadcastThreadUpdate(thread, { notify: false });
      this.#send('archive:changed', 'thread', thread.id, true);
    }
    this.#send(
      'thread:putAway',
      threads.map(({ title }) => title),
    );
  }

  broadcastThreadMessagesChanged(projectId: string, threadId: string): void {
    this.deliverThreadMessagesChanged(projectId, threadId);
    this.#deps.publishThreadChanged(projectId, threadId, 'messages');
  }

  /** Much lighter than a whole thread: drafts are stored while the user types. */
  sendThreadDraftUpdated(projectId: string, threadId: string, drafting: boolean, draftJson: string | null): void {
    this.deliverThreadDraft(projectId, threadId, drafting, draftJson);
    this.#deps.publishThreadChanged(projectId, threadId, 'draft');
  }

  broadcastOperationError(message: string, { projectId, id }: ThreadId): void {
    this.#send('thread:operationError', { message, projectId, threadId: id });
  }

  // What another instance changed: it has told every other instance itself, and its user was notified there.

  broadcastCrossInstanceThreadUpdate(thread: Thread): void {
    this.#deliver(thread, false);
  }

  broadcastCrossInstanceThreadDeleted({ projectId, id }: ThreadId): void {
    for (const listener of this.#listeners) listener.deleted({ projectId, id });
    this.#send('thread:deleted', { projectId, id });
    this.#notifications?.dismissForThread(projectId, id);
    this.#tray?.requestTrayRefresh();
  }

  deliverThreadMessagesChanged(projectId: string, threadId: string): void {
    this.#send('thread:messagesChanged', projectId, threadId);
  }

  deliverThreadDraft(
    projectId: string,
    threadId: string,
    drafting: boolean,
    draftJson: string | null,
    isAlone = false,
  ): void {
    for (const listener of this.#listeners) listener.draftUpdated?.(projectId, threadId);
    this.#send('thread:draftUpdated', projectId, threadId, drafting, draftJson ?? undefined, isAlone);
  }

  /** Keeps the device awake for a session's automatic retry; null forgets it. */
  updateRetryWakeWindow(sessionId: string, retryAt: number | null): void {
    this.#power?.updateRetryWakeWindow(sessionId, retryAt);
  }

  #deliver(thread: Thread, mayBeNews: boolean): void {
    for (const listener of this.#listeners) listener.updated(thread);
    // Windows list what they hear of, and drop what they hear is archived. Who works for that went with it.
    if (thread.archived || !this.#deps.threads.isPutAway(thread.id)) this.#send('thread:updated', thread);
    if (thread.read) this.#notifications?.dismissForThread(thread.projectId, thread.id);
    this.#notifications?.notify(thread, mayBeNews);
    this.#power?.onThreadUpdate(thread);
    this.#tray?.requestTrayRefresh();
  }

  #send<Name extends EventChannel>(channel: Name, ...args: AppEvents[Name]): void {
    for (const window of this.#deps.windows.all()) sendToRenderer(window.contents, channel, ...args);
  }
}
