import { setImmediate as nextTurn } from 'node:timers/promises';
import { errorText } from '../../lib/error-text.ts';
import type { Log } from '../base/logger.ts';

/** Keeps one deletion per thread in flight; those of different threads run side by side. */
export class ThreadDeletionCoordinator {
  readonly #log: Log;
  readonly #deleting = new Map<string, Promise<void>>();

  constructor(log: Log) {
    this.#log = log;
  }

  /** Returns at once; the work starts with the next turn of the event loop. */
  begin(
    projectId: string,
    threadId: string,
    work: () => Promise<void>,
    onError?: (error: unknown) => void | Promise<void>,
  ): void {
    const key = `${projectId}:${threadId}`;
    if (this.#deleting.has(key)) return;
    this.#deleting.set(
      key,
      this.#run(projectId, threadId, work, onError).finally(() => this.#deleting.delete(key)),
    );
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
  ): Promise<void> {
    try {
      await nextTurn();
      await work();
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
    }
  }
}
