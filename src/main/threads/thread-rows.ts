import { KeyedQueue } from '../../lib/async/keyed-queue.ts';
import { errorText } from '../../lib/error-text.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { withoutAbsent } from '../../lib/without-absent.ts';
import type { ThreadRepo } from '../database/repositories/thread-repo.ts';
import type { Log } from '../base/logger.ts';

export interface AnnounceOptions {
  /** False holds the desktop notice back. */
  notify?: boolean;
}

export type ThreadChangeListener = (thread: Thread, options?: AnnounceOptions) => void;

/** Where every change of a stored thread passes: it must belong to the named project, and changes never overwrite each other. */
export class ThreadRows {
  readonly #repo: ThreadRepo;
  readonly #log: Log;
  readonly #onChange: ThreadChangeListener;
  readonly #writes = new KeyedQueue();

  constructor(repo: ThreadRepo, log: Log, onChange: ThreadChangeListener) {
    this.#repo = repo;
    this.#log = log;
    this.#onChange = onChange;
  }

  requireOwnedThread(projectId: string, threadId: string): Thread {
    const thread = this.#repo.get(threadId);
    if (thread?.projectId !== projectId) throw new Error(`Thread not found in project ${projectId}: ${threadId}`);
    return thread;
  }

  async getOwnedThreadViaWorker(projectId: string, threadId: string): Promise<Thread | undefined> {
    const thread = await this.#repo.getViaWorker(threadId);
    return thread?.projectId === projectId ? thread : undefined;
  }

  /** Runs a write of one thread after every earlier one. The job must not start another write of the same thread. */
  exclusive<T>(threadId: string, job: () => Promise<T>): Promise<T> {
    return this.#writes.run(threadId, job);
  }

  /**
   * Reads the thread, applies the edit and stores what it changed. An edit that answers the thread it was given changes nothing.
   * Undefined fields of the answer are cleared.
   */
  change(projectId: string, threadId: string, edit: (stored: Thread) => Thread | Promise<Thread>): Promise<Thread> {
    return this.exclusive(threadId, async () => {
      const stored = this.requireOwnedThread(projectId, threadId);
      const edited = await edit(stored);
      if (edited === stored) return stored;
      const thread = withoutAbsent<Thread>(edited);
      // New activity returns a dragged thread to its place by recency.
      if (thread.lastActivity > stored.lastActivity) delete thread.sortOrder;
      await this.#repo.updateViaWorker(stored, thread);
      return thread;
    });
  }

  /** The same, and tells the windows when something changed. */
  async changeAndAnnounce(
    projectId: string,
    threadId: string,
    edit: (stored: Thread) => Thread | Promise<Thread>,
    options?: AnnounceOptions,
  ): Promise<Thread> {
    let changed = false;
    const thread = await this.change(projectId, threadId, async (stored) => {
      const edited = await edit(stored);
      changed = edited !== stored;
      return edited;
    });
    if (changed) this.announce(thread, options);
    return thread;
  }

  /**
   * A worker's activity also moves its coordinator's row, in the database itself; windows sort only rows they are told about.
   */
  announce(thread: Thread, options?: AnnounceOptions): void {
    this.#onChange(thread, options);
    void this.announceCoordinator(thread);
  }

  /** Of a thread that it leads, or led until that was deleted. Never rejects. */
  async announceCoordinator({
    id: threadId,
    coordinatorThreadId: coordinatorId,
  }: Pick<Thread, 'id' | 'coordinatorThreadId'>): Promise<void> {
    if (!coordinatorId) return;
    try {
      // Between two of its changes: what was read before one and told after it would be shown for good.
      await this.exclusive(coordinatorId, async () => {
        const coordinator = await this.#repo.getViaWorker(coordinatorId);
        if (coordinator) this.#onChange(coordinator);
      });
    } catch (error) {
      this.#log.dev('Coordinator activity announce failed', {
        threadId,
        coordinatorId,
        error: errorText(error),
      });
    }
  }
}
