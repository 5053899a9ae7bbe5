import type { bridgeInvokes, bridgeSends } from '../../lib/ipc/bridge-channels.ts';
import type { CallOf } from '../../lib/ipc/channel.ts';
import type { InvokeContracts } from '../../lib/ipc/contracts.ts';
import type { pageSends } from '../../lib/ipc/events.ts';
import type { Ipc, IpcEvent } from '../../shell/index.ts';
import type { PrivilegedIpcValidator } from './privileged-ipc-validator.ts';

type ServedInvokes = InvokeContracts & typeof bridgeInvokes;
type ServedSends = typeof pageSends & typeof bridgeSends;

/** As many arguments as the channel declares; what a page really sent is for the handler to check. */
type Untrusted<Arguments extends unknown[]> = { [Index in keyof Arguments]: unknown };

type Answer<Call extends (...args: never[]) => unknown> = ReturnType<Call> | Promise<Awaited<ReturnType<Call>>>;

/** Looked up by name, so that the compiler knows the answer while it reads a handler's body. */
type InvokeHandlers = {
  [Name in keyof ServedInvokes]: (
    event: IpcEvent,
    ...args: Untrusted<Parameters<CallOf<ServedInvokes, Name>>>
  ) => Answer<CallOf<ServedInvokes, Name>>;
};
type SendListeners = {
  [Name in keyof ServedSends]: (event: IpcEvent, ...args: Untrusted<Parameters<CallOf<ServedSends, Name>>>) => void;
};

type InvokeHandler<Name extends keyof ServedInvokes> = InvokeHandlers[Name];
type SendListener<Name extends keyof ServedSends> = SendListeners[Name];

/** Where every channel of the app's pages is registered. Only the app's own documents are answered. */
export class TrustedIpcMain {
  readonly #ipc: Pick<Ipc, 'handle' | 'on' | 'removeHandler'>;
  readonly #validator: Pick<PrivilegedIpcValidator, 'assertTrustedSender'>;

  constructor(
    ipc: Pick<Ipc, 'handle' | 'on' | 'removeHandler'>,
    validator: Pick<PrivilegedIpcValidator, 'assertTrustedSender'>,
  ) {
    this.#ipc = ipc;
    this.#validator = validator;
  }

  /** What the handler throws reaches the page as the failure of its invoke. */
  handle<Name extends keyof ServedInvokes>(channel: Name, handler: InvokeHandler<Name>): void {
    this.#ipc.handle(channel, (event, ...args) => {
      this.#validator.assertTrustedSender(event);
      return Reflect.apply(handler, undefined, [event, ...args]);
    });
  }

  /** One-way messages; those of other senders are dropped. */
  on<Name extends keyof ServedSends>(channel: Name, listener: SendListener<Name>): void {
    this.#ipc.on(channel, (event, ...args) => {
      try {
        this.#validator.assertTrustedSender(event);
      } catch {
        return;
      }
      Reflect.apply(listener, undefined, [event, ...args]);
    });
  }

  /** Lets a service that starts again register anew. */
  removeHandler(channel: keyof ServedInvokes): void {
    this.#ipc.removeHandler(channel);
  }
}
