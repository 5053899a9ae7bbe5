import type { Unsubscribe } from './event.ts';
import type { PageContents } from './page-contents.ts';

export interface SenderFrame {
  /** The app's own documents appear under their `file:` address. */
  readonly url: string;
  readonly parent: SenderFrame | null;
}

export interface IpcEvent {
  readonly sender: PageContents;
  readonly senderFrame: SenderFrame | null;
}

export type IpcHandler = (event: IpcEvent, ...args: unknown[]) => unknown;

/**
 * Messages from pages. Values are cloned: undefined, NaN, infinities, Date, Map, Set and byte arrays survive.
 * Replies and `PageContents.send` share one ordered stream for each page.
 */
export interface Ipc {
  /** One handler for each channel; what it returns, or throws, settles the page's invoke. */
  handle(channel: string, handler: IpcHandler): void;
  removeHandler(channel: string): void;
  /** Messages that a page sends without waiting for an answer. */
  on(channel: string, listener: (event: IpcEvent, ...args: unknown[]) => void): Unsubscribe;
  /**
   * A message for a channel that nobody serves waits until somebody does, or until `prepare` has settled.
   * What that rejects with is the failure of the page's invoke.
   */
  whenUnserved(prepare: (channel: string) => Promise<void>): void;
}
