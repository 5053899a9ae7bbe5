/*
 * Routes messages from pages to handlers and listeners by channel, and holds those whose channel
 * nobody serves yet. Both invoke and deliver wait in #served, which ends when handle or on
 * resolves the channel's promise or when the prepare function settles, and they look the channel
 * up again afterwards.
 */
import type { Unsubscribe } from './event.ts';
import type { Ipc, IpcEvent, IpcHandler } from './ipc.ts';
import { Signal } from './signal.ts';

interface Message {
  readonly event: IpcEvent;
  readonly args: readonly unknown[];
}

export class IpcRegistry implements Ipc {
  readonly #handlers = new Map<string, IpcHandler>();
  readonly #listeners = new Map<string, Signal<Message>>();
  /** By channel: settles when it is served, which lets held messages go on before any later one. */
  readonly #awaited = new Map<string, PromiseWithResolvers<void>>();
  #prepare: ((channel: string) => Promise<void>) | undefined;

  handle(channel: string, handler: IpcHandler): void {
    if (this.#handlers.has(channel)) throw new Error(`The channel "${channel}" already has a handler`);
    this.#handlers.set(channel, handler);
    this.#awaited.get(channel)?.resolve();
  }

  removeHandler(channel: string): void {
    this.#handlers.delete(channel);
  }

  on(channel: string, listener: (event: IpcEvent, ...args: unknown[]) => void): Unsubscribe {
    // Held messages go on in a later microtask, when the subscription below is already in place.
    this.#awaited.get(channel)?.resolve();
    return this.#listeners
      .getOrInsertComputed(channel, () => new Signal())
      .subscribe(({ event, args }) => listener(event, ...args));
  }

  whenUnserved(prepare: (channel: string) => Promise<void>): void {
    this.#prepare = prepare;
  }

  async invoke(channel: string, event: IpcEvent, args: readonly unknown[]): Promise<unknown> {
    if (!this.#handlers.has(channel)) await this.#served(channel);
    // The wait may end without a handler, because prepare settled first or because only a listener
    // was added.
    const handler = this.#handlers.get(channel);
    if (!handler) throw new Error(`The channel "${channel}" has no handler`);
    return await handler(event, ...args);
  }

  deliver(channel: string, event: IpcEvent, args: readonly unknown[]): void {
    const emit = (): void => this.#listeners.get(channel)?.emit({ event, args });
    if (this.#listeners.has(channel)) emit();
    else void this.#served(channel).then(emit, () => undefined);
  }

  async #served(channel: string): Promise<void> {
    if (!this.#prepare) return;
    const { promise } = this.#awaited.getOrInsertComputed(channel, () => Promise.withResolvers());
    try {
      await Promise.race([promise, this.#prepare(channel)]);
    } finally {
      // Messages held together share one promise; after this, a message for a channel that is
      // still unserved starts a new wait.
      this.#awaited.delete(channel);
    }
  }
}
