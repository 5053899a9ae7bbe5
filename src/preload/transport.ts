import { SideRoad } from '../lib/windows/side-road.ts';
import {
  ASK_FOR_SIDE_ROAD,
  encode,
  isLarge,
  OrderedInbox,
  placeOf,
  type BridgeReceiver,
  type BridgeSeed,
  type FromPage,
  type ToPage,
} from '../lib/windows/wire.ts';
import { guardPage } from './page-guard.ts';
import { FilePaths } from './file-paths.ts';
import { OfferedFiles } from './offered-files.ts';

/** The page's line to the main process. */
export interface PageTransport {
  /** `--name=value` switches that the main process gave this window. */
  readonly arguments: readonly string[];
  /** As Node.js names it: `linux`, `darwin`, `win32`. */
  readonly platform: string;
  invoke(channel: string, ...args: readonly unknown[]): Promise<unknown>;
  send(channel: string, ...args: readonly unknown[]): void;
  /** Calls the listener with each event's arguments until the returned function is called. */
  on(channel: string, listener: (...args: unknown[]) => void): () => void;
  /** Where a dropped, pasted or picked file lies; empty for one that exists in memory only. */
  pathOf(file: File): string;
}

declare global {
  var __bridgeSeed: BridgeSeed | undefined;
  var __bridgeReceiver: BridgeReceiver | undefined;
}

/** Call once, before any code of the page. Null in frames and foreign documents, which get no line. */
export function connect(): PageTransport | null {
  const seed = globalThis.__bridgeSeed;
  Reflect.deleteProperty(globalThis, '__bridgeSeed');
  return seed ? new Connection(seed) : null;
}

/** A computer that falls asleep, or wakes, opens no connection for a while. */
const REOPEN_MS = 500;

interface PendingCall {
  resolve(value: unknown): void;
  reject(error: Error): void;
}

class Connection implements PageTransport {
  readonly arguments: readonly string[];
  readonly platform: string;
  readonly #seed: BridgeSeed;
  readonly #calls = new Map<number, PendingCall>();
  readonly #listeners = new Map<string, Set<(...args: unknown[]) => void>>();
  readonly #inbox = new OrderedInbox((message) => this.#take(message as ToPage), inNextTask);
  readonly #sideRoad = new SideRoad(
    () => this.#seed.post(ASK_FOR_SIDE_ROAD),
    (frame) => this.#inbox.frame(frame),
  );
  readonly #paths = new FilePaths((id) => this.#post({ kind: 'path', id }));
  readonly #offered = new OfferedFiles();
  /** What the page says before it can hear waits here: what it read then would be out of date without its knowing. */
  #early: string[] | undefined = [];
  readonly #guard = guardPage(
    (input) => this.#post({ kind: 'key', input }),
    (url) => this.#post({ kind: 'open', url }),
  );
  #lastCall = 0;

  constructor(seed: BridgeSeed) {
    this.#seed = seed;
    this.arguments = seed.arguments;
    this.platform = seed.platform;
    const receiver: BridgeReceiver = {
      text: (text) => this.#inbox.text(text),
      file: (id) => this.#paths.file(id),
      offered: () => this.#offered.field,
      openSideRoad: (address) => this.#openSideRoad(address),
    };
    Object.defineProperty(globalThis, '__bridgeReceiver', { value: receiver, configurable: true });
    this.#post({ kind: 'ready' });
    // The main process is told of this event right after it, and sends news from then on.
    addEventListener('load', () => inNextTask(() => this.#sayEarly()), { once: true });
  }

  invoke(channel: string, ...args: readonly unknown[]): Promise<unknown> {
    return new Promise((resolve, reject) => {
      const id = ++this.#lastCall;
      this.#say({ kind: 'invoke', id, channel, args });
      this.#calls.set(id, { resolve, reject });
    });
  }

  send(channel: string, ...args: readonly unknown[]): void {
    this.#say({ kind: 'send', channel, args });
  }

  on(channel: string, listener: (...args: unknown[]) => void): () => void {
    const listeners = this.#listeners.getOrInsertComputed(channel, () => new Set());
    // A function of its own for each subscription: the same listener may subscribe twice.
    const entry = (...args: unknown[]): void => listener(...args);
    listeners.add(entry);
    return () => {
      listeners.delete(entry);
    };
  }

  pathOf(file: File): string {
    return this.#paths.of(file);
  }

  #say(message: FromPage): void {
    const text = this.#pack(message);
    if (this.#early) this.#early.push(text);
    else this.#seed.post(text);
  }

  #sayEarly(): void {
    for (const text of this.#early ?? []) this.#seed.post(text);
    this.#early = undefined;
  }

  #post(message: FromPage): void {
    this.#seed.post(this.#pack(message));
  }

  #pack(message: FromPage): string {
    const parcel = encode(message);
    return isLarge(parcel) ? placeOf(this.#sideRoad.send(parcel)) : parcel.text;
  }

  #take(message: ToPage): void {
    switch (message.kind) {
      case 'event':
        for (const listener of this.#listeners.get(message.channel) ?? []) callSafely(listener, message.args);
        return;
      case 'result':
        this.#settle(message.id)?.resolve(message.value);
        return;
      case 'failure':
        this.#settle(message.id)?.reject(new Error(message.message));
        return;
      case 'withhold':
        this.#guard.withhold(message.chords);
        return;
      case 'path':
        this.#paths.learn(message.id, message.path);
    }
  }

  #openSideRoad(address: string): void {
    const socket = new WebSocket(address);
    socket.binaryType = 'arraybuffer';
    let isOpen = false;
    socket.addEventListener('open', () => {
      isOpen = true;
      this.#sideRoad.opened(socket);
    });
    socket.addEventListener('message', ({ data }: MessageEvent<ArrayBuffer>) =>
      this.#sideRoad.take(socket, new Uint8Array(data)),
    );
    socket.addEventListener('close', () => {
      if (isOpen) this.#sideRoad.closed(socket);
      // The address is spent, and the main process may be waiting at it.
      else setTimeout(() => this.#seed.post(ASK_FOR_SIDE_ROAD), REOPEN_MS);
    });
  }

  #settle(id: number): PendingCall | undefined {
    const call = this.#calls.get(id);
    this.#calls.delete(id);
    return call;
  }
}

const tasks = new MessageChannel();

/** Sooner than a timer, which the browser holds back for some milliseconds. */
function inNextTask(run: () => void): void {
  tasks.port1.addEventListener('message', run, { once: true });
  tasks.port1.start();
  tasks.port2.postMessage(null);
}

/** A listener that fails must not keep the event from the others. */
function callSafely(listener: (...args: unknown[]) => void, args: readonly unknown[]): void {
  try {
    listener(...args);
  } catch (error) {
    reportError(error);
  }
}
