import { Logger } from '../base/logger.ts';

/** What the readers of a closed gate fail with. */
export class BootUnavailableError extends Error {
  override readonly name = 'BootUnavailableError';
}

/** A value that start-up produces once and later code waits for. */
export class BootGate<T> {
  readonly #label: string;
  #published: { value: T } | null = null;
  #closedReason: string | null = null;
  #waiters: PromiseWithResolvers<T>[] = [];

  constructor(label: string) {
    this.#label = label;
  }

  peek(): T | null {
    return this.#published?.value ?? null;
  }

  publish(value: T): void {
    if (this.#published) return;
    Logger.dev('Boot gate published', { label: this.#label, waiters: this.#waiters.length });
    this.#published = { value };
    for (const waiter of this.#waiters.splice(0)) waiter.resolve(value);
  }

  close(reason: string): void {
    if (this.#published || this.#closedReason !== null) return;
    Logger.dev('Boot gate closed', { label: this.#label, reason, waiters: this.#waiters.length });
    this.#closedReason = reason;
    for (const waiter of this.#waiters.splice(0)) waiter.reject(new BootUnavailableError(reason));
  }

  read(): Promise<T> {
    if (this.#published) return Promise.resolve(this.#published.value);
    Logger.dev('Boot gate wait', { label: this.#label, closed: this.#closedReason !== null });
    if (this.#closedReason !== null) return Promise.reject(new BootUnavailableError(this.#closedReason));
    const waiter = Promise.withResolvers<T>();
    this.#waiters.push(waiter);
    return waiter.promise;
  }
}

/** Opens when the configuration store and the database are ready for use. */
export const bootDataGate = new BootGate<true>('boot-data');
