import type { BridgeCommand } from '../../../../lib/extensions/wire.ts';

/** Joins an extension's worker and pages with the bridge page. It reaches whoever is awake, and wakes nobody. */
const CHANNEL = 'reroruv-compatibility';
/** By this name the bridge page connects to the worker, which wakes it. */
export const BRIDGE_PORT = '__tdl:bridge';

/** What the worker and the pages ask of the bridge page, by name. */
export interface BridgeCalls {
  'action.set': (patch: Record<string, unknown>, tabId: number | null) => void;
  'action.openPopup': () => void;
  'window.focus': (windowId: number) => void;
  'menus.create': (item: Record<string, unknown>) => void;
  'menus.update': (id: string, changes: Record<string, unknown>) => void;
  'menus.remove': (id: string | null) => void;
  'notifications.send': (kind: string, id: string, options: Record<string, unknown> | null) => boolean;
  'notifications.all': () => Record<string, true>;
  'panel.options': (options: Record<string, unknown>) => void;
  'panel.getOptions': (tabId: number | null) => Record<string, unknown>;
  'panel.behavior': (behavior: Record<string, unknown> | null) => Record<string, unknown>;
  'panel.request': (kind: 'open' | 'close', tabId: number | null) => void;
  'downloads.items': () => Record<string, unknown>[];
  'downloads.command': (method: string, id: number) => void;
  'downloads.claim': (url: string) => number;
  'frames.list': (tabId: number) => Record<string, unknown>[] | null;
  'cookies.list': (filter: Record<string, unknown>) => Record<string, unknown>[];
  'page.open': (page: string) => void;
  'native.connect': (application: string) => string;
  'native.post': (portId: string, message: unknown) => void;
  'native.disconnect': (portId: string) => void;
}

export type BridgeCallName = keyof BridgeCalls;

interface Call {
  readonly from: string;
  readonly number: number;
  readonly name: BridgeCallName;
  readonly args: unknown[];
}

type Message =
  /** With the first call of its caller that has no answer yet. */
  | { readonly call: Call; readonly first: number }
  | { readonly to: string; readonly number: number; readonly value?: unknown; readonly error?: string }
  | { readonly command: BridgeCommand; readonly to?: string }
  | { readonly isOpen: true };

interface Waiting {
  readonly call: Call;
  readonly settled: PromiseWithResolvers<unknown>;
}

/** The end of a worker or a page. */
export class Line {
  readonly id = crypto.randomUUID();
  readonly #channel = new BroadcastChannel(CHANNEL);
  readonly #waiting = new Map<number, Waiting>();
  #last = 0;

  constructor(hear: (command: BridgeCommand) => void, isWorker: boolean) {
    this.#channel.onmessage = ({ data }: MessageEvent<Message>) => {
      // The bridge page may open later, or anew.
      if ('isOpen' in data) for (const { call } of this.#waiting.values()) this.#send(call);
      else if ('command' in data) {
        if (data.to === this.id || (data.to === undefined && !isWorker)) hear(data.command);
      } else if ('number' in data && data.to === this.id) this.#settle(data);
    };
  }

  call<Name extends BridgeCallName>(
    name: Name,
    ...args: Parameters<BridgeCalls[Name]>
  ): Promise<ReturnType<BridgeCalls[Name]>> {
    const call = { from: this.id, number: (this.#last += 1), name, args };
    const settled = Promise.withResolvers<unknown>();
    // What can't be sent, such as a function, has no answer that later calls could wait for.
    this.#send(call);
    this.#waiting.set(call.number, { call, settled });
    return settled.promise as Promise<ReturnType<BridgeCalls[Name]>>;
  }

  /** For what an extension does not wait for. */
  tell<Name extends BridgeCallName>(name: Name, ...args: Parameters<BridgeCalls[Name]>): void {
    this.call(name, ...args).catch((error: unknown) => console.warn(error));
  }

  #send(call: Call): void {
    const [first = call.number] = this.#waiting.keys();
    this.#channel.postMessage({ call, first });
  }

  #settle({ number, value, error }: { number: number; value?: unknown; error?: string }): void {
    const waiting = this.#waiting.get(number);
    this.#waiting.delete(number);
    if (error === undefined) waiting?.settled.resolve(value);
    else waiting?.settled.reject(new Error(error));
  }
}

/** The bridge page's end. */
export class Exchange {
  readonly #channel = new BroadcastChannel(CHANNEL);
  /** By caller: the last call that was answered or is being answered. */
  readonly #last = new Map<string, number>();

  constructor(answer: (call: Pick<Call, 'from' | 'name' | 'args'>) => unknown) {
    this.#channel.onmessage = async ({ data }: MessageEvent<Message>) => {
      if (!('call' in data)) return;
      const { from, number } = data.call;
      const last = this.#last.get(from) ?? 0;
      // Others came before it while nobody listened. When the page opens, all are sent again in their order.
      const isTooEarly = data.first > last && data.first !== number;
      if (number <= last || isTooEarly) return;
      this.#last.set(from, number);
      try {
        this.#channel.postMessage({ to: from, number, value: await answer(data.call) });
      } catch (error) {
        this.#channel.postMessage({ to: from, number, error: error instanceof Error ? error.message : String(error) });
      }
    };
  }

  open(): void {
    this.#channel.postMessage({ isOpen: true });
  }

  /** To every page of the extension, or to one that is named. */
  tell(command: BridgeCommand, to?: string): void {
    this.#channel.postMessage({ command, ...(to !== undefined && { to }) });
  }
}
