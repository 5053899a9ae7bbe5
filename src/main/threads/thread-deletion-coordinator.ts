import { setImmediate as nextTurn } from 'node:timers/promises';
import { errorText } from '../../lib/error-text.ts';
import type { Log } from '../base/logger.ts';
import type { SweepDatabase } from './thread-sweep-service.ts';
import { leavingStatement } from '../database/repositories/history-repo.ts';
import type { Deletion, DeletionNotes } from './deletion-notes.ts';

type ThreadDeletion = Deletion & { kind: 'thread' };

/** Keeps one deletion per thread in flight; those of different threads run side by side. */
export class ThreadDeletionCoordinator {
  readonly #log: Log;
  readonly #notes: DeletionNotes;
  readonly #database: Pick<SweepDatabase, 'transactionViaWorker'>;
  readonly #deleting = new Map<string, Promise<void>>();

  constructor(log: Log, notes: DeletionNotes, database: Pick<SweepDatabase, 'transactionViaWorker'>) {
    this.#log = log;
    this.#notes = notes;
    this.#database = database;
  }

  /** Settles once it is certain that the thread goes, even if the app ends now. The work follows. */
  async begin(
    projectId: string,
    threadId: string,
    work: () => Promise<void>,
    onError?: (error: unknown) => void | Promise<void>,
  ): Promise<void> {
    const key = `${projectId}:${threadId}`;
    if (this.#deleting.has(key)) return;
    const deletion = { kind: 'thread', id: threadId, projectId } as const;
    const noted = this.#notes.write(deletion);
    // Without its note, the end of the app would leave it hidden for good.
    const hidden = noted.then((isNoted) => isNoted && this.#mark(threadId, true));
    const running = this.#run(deletion, hidden, work, onError).finally(() => this.#deleting.delete(key));
    this.#deleting.set(key, running);
    await hidden;
    // On a full disk only its end makes it certain.
    if (!(await noted)) await running;
  }

  /** A thread that was deleted just before the app quits is not there again after the next start. Never rejects. */
  async settled(): Promise<void> {
    await Promise.all(this.#deleting.values());
  }

  async #run(
    deletion: ThreadDeletion,
    hidden: Promise<boolean>,
    work: () => Promise<void>,
    onError?: (error: unknown) => void | Promise<void>,
  ): Promise<void> {
    const { projectId, id: threadId } = deletion;
    const isHidden = await hidden;
    try {
      await nextTurn();
      await work();
      await this.#notes.remove(deletion);
    } catch (error) {
      this.#log.error('Thread deletion failed', { projectId, threadId, error: errorText(error) });
      // One that can't be shown again goes at the next start.
      if (isHidden && !(await this.#mark(threadId, false))) return;
      try {
        await onError?.(error);
      } catch (listenerError) {
        this.#log.error('Thread deletion could not be reported', {
          projectId,
          threadId,
          error: errorText(listenerError),
        });
      }
      await this.#notes.giveUp(deletion);
    }
  }

  /** Never rejects. */
  async #mark(threadId: string, isLeaving: boolean): Promise<boolean> {
    try {
      const { ok, error } = await this.#database.transactionViaWorker([leavingStatement(threadId, isLeaving)]);
      if (!ok) throw new Error(error);
      return true;
    } catch (error) {
      this.#log.error('Whether a thread is listed could not be changed', { threadId, isLeaving }, error);
      return false;
    }
  }
}
