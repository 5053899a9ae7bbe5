import { setImmediate as nextTurn } from 'node:timers/promises';
import { errorText } from '../../lib/error-text.ts';
import type { Log } from '../base/logger.ts';

interface Reservation {
  gate: Promise<void>;
  release: () => void;
}

type ErrorListener = (error: unknown) => void;

/**
 * A page gets its new thread before the row is stored. Whoever reads a thread waits here until its row is there;
 * all rows are written one after the other in one lane, which must hold only small work.
 */
export class ThreadCreationCoordinator {
  readonly #log: Log;
  readonly #finalizing = new Map<string, Promise<void>>();
  readonly #reservations = new Map<string, Reservation>();
  readonly #failed = new Set<string>();
  /** Never rejects. */
  #tail: Promise<void> = Promise.resolve();

  constructor(log: Log) {
    this.#log = log;
  }

  /** Opens the gate before the create awaits anything. */
  reserve(threadId: string): void {
    if (this.#finalizing.has(threadId)) return;
    const { promise, resolve } = Promise.withResolvers<void>();
    this.#reservations.set(threadId, { gate: promise, release: resolve });
    this.#finalizing.set(threadId, promise);
  }

  /** For a create that was refused before it began. */
  abandon(threadId: string): void {
    const reservation = this.#reservations.get(threadId);
    if (!reservation) return;
    this.#reservations.delete(threadId);
    this.#closeGate(threadId, reservation.gate);
    this.#failed.add(threadId);
    reservation.release();
  }

  /** Readers of the thread wait for this work. */
  begin(threadId: string, work: () => Promise<void>, onError?: ErrorListener): void {
    const step = this.#tail.then(async () => {
      // The create answers its page first.
      await nextTurn();
      await work();
    });
    this.#failed.delete(threadId);
    const reservation = this.#reservations.get(threadId);
    this.#reservations.delete(threadId);
    this.#finalizing.set(threadId, step);
    this.#tail = step
      .catch((error: unknown) => {
        this.#failed.add(threadId);
        this.#report('Thread finalization failed', threadId, error, onError);
      })
      .then(() => {
        this.#closeGate(threadId, step);
        reservation?.release();
      });
  }

  /** Optional work that follows the gated one; nobody waits for it. It hears whether the thread's row was never stored. */
  beginDetached(threadId: string, work: (aborted: boolean) => Promise<void>, onError?: ErrorListener): void {
    const gate = this.#finalizing.get(threadId);
    this.#tail = this.#tail
      .then(async () => {
        const aborted =
          gate !== undefined &&
          (await gate.then(
            () => false,
            () => true,
          ));
        await work(aborted);
      })
      .catch((error: unknown) => this.#report('Detached thread finalization failed', threadId, error, onError));
  }

  /** Settles with the thread's gate and never rejects; at once when the thread has none. */
  async awaitReady(threadId: string): Promise<void> {
    await this.#finalizing.get(threadId)?.catch(() => undefined);
  }

  isPending(threadId: string): boolean {
    return this.#finalizing.has(threadId);
  }

  /** The same, but fails for a thread whose row never reached the database. */
  async requireReady(threadId: string): Promise<void> {
    await this.awaitReady(threadId);
    if (this.#failed.has(threadId)) throw new Error(`Thread not found: ${threadId} (its creation did not complete)`);
  }

  /** Once every row that was promised to a page is stored. Never rejects. */
  async settled(): Promise<void> {
    for (let tail; tail !== this.#tail;) await (tail = this.#tail);
  }

  #closeGate(threadId: string, gate: Promise<void>): void {
    if (this.#finalizing.get(threadId) === gate) this.#finalizing.delete(threadId);
  }

  #report(message: string, threadId: string, error: unknown, onError?: ErrorListener): void {
    this.#log.error(message, { threadId, error: errorText(error) });
    try {
      onError?.(error);
    } catch (listenerError) {
      this.#log.error('Thread finalization listener failed', { threadId, error: String(listenerError) });
    }
  }
}
