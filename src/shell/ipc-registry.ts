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

  handle(channel: string, handler: IpcHandler): void {
    if (this.#handlers.has(channel)) throw new Error(`The channel "${channel}" already has a handler`);
    this.#handlers.set(channel, handler);
  }

  removeHandler(channel: string): void {
    this.#handlers.delete(channel);
  }

  on(channel: string, listener: (event: IpcEvent, ...args: unknown[]) => void): Unsubscribe {
    return this.#listeners
      .getOrInsertComputed(channel, () => new Signal())
      .subscribe(({ event, args }) => listener(event, ...args));
  }

  async invoke(channel: string, event: IpcEvent, args: readonly unknown[]): Promise<unknown> {
    const handler = this.#handlers.get(channel);
    if (!handler) throw new Error(`The channel "${channel}" has no handler`);
    return await handler(event, ...args);
  }

  deliver(channel: string, event: IpcEvent, args: readonly unknown[]): void {
    this.#listeners.get(channel)?.emit({ event, args });
  }
}
