import { setImmediate as nextTurn } from 'node:timers/promises';
import { errorText } from '../../lib/error-text.ts';
import type { Log } from '../base/logger.ts';
import type { DeletionNotes } from './deletion-notes.ts';

/** Keeps one deletion per thread in flight; those of different threads run side by side. */
export class ThreadDeletionCoordinator {
  readonly #log: Log;
  readonly #notes: DeletionNotes | undefined;
  readonly #deleting = new Map<string, Promise<void>>();

  constructor(log: Log, notes?: DeletionNotes) {
    this.#log = log;
    this.#notes = notes;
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
    const noted = this.#notes?.write(deletion);
    const run = async (): Promise<void> => {
      await noted;
      const isGone = await this.#run(projectId, threadId, work, onError);
      await this.#notes?.[isGone ? 'remove' : 'giveUp'](deletion);
      this.#deleting.delete(key);
    };
    const running = run();
    this.#deleting.set(key, running);
    // On a full disk only its end makes it certain.
    if ((await noted) === false) await running;
  }

  /** A thread that was deleted just before the app quits is not there again after the next start. Never rejects. */
  async settled(): Promise<void> {
    await Promise.all(this.#deleting.values());
  }

  async #run(
    projectId: string,
    threadId: string,
    work: () => Promise<void>,
    onError?: (error: unknown) => void | Promise<void>,
  ): Promise<boolean> {
    try {
      await nextTurn();
      await work();
      return true;
    } catch (error) {
      this.#log.error('Thread deletion failed', { projectId, threadId, error: errorText(error) });
      try {
        await onError?.(error);
      } catch (listenerError) {
        this.#log.error('Thread deletion could not be reported', {
          projectId,
          threadId,
          error: errorText(listenerError),
        });
      }
      return false;
    }
  }
}
