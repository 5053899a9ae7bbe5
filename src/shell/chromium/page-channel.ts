import type { WebSocket } from 'ws';
import {
  encode,
  isLarge,
  OrderedInbox,
  placeOf,
  toFrame,
  type FromPage,
  type Parcel,
  type ToPage,
} from '../../lib/windows/wire.ts';
import type { DevToolsSession } from './devtools-connection.ts';
import type { LoopbackServer } from './loopback-server.ts';

const TAKE_RECEIVER =
  '(() => { const receiver = __bridgeReceiver; delete globalThis.__bridgeReceiver; return receiver; })()';

/** The line to the bridge of one document. A reload ends it and starts another. */
export class PageChannel {
  readonly #session: DevToolsSession;
  readonly #receiver: Promise<string>;
  readonly #inbox: OrderedInbox;
  readonly #sideRoad: SideRoad;

  constructor(
    session: DevToolsSession,
    contextId: number,
    loopback: LoopbackServer,
    deliver: (message: FromPage) => void,
  ) {
    this.#session = session;
    this.#inbox = new OrderedInbox((message) => deliver(message as FromPage), setImmediate);
    this.#sideRoad = new SideRoad(
      loopback,
      (address) => this.post({ kind: 'side-road', address }),
      (frame) => this.#inbox.frame(frame),
    );
    this.#receiver = session
      .send('Runtime.evaluate', { contextId, expression: TAKE_RECEIVER })
      .then(({ result }) => result.objectId ?? '');
    this.#receiver.catch(() => {});
  }

  /** Takes what the page said. */
  take(text: string): void {
    this.#inbox.text(text);
  }

  /** Fails only when the message holds something that cannot be cloned. */
  post(message: ToPage): void {
    const parcel = encode(message);
    const text = isLarge(parcel) ? placeOf(this.#sideRoad.send(parcel)) : parcel.text;
    // A document that has gone takes its messages with it.
    this.#call('function (text) { this.text(text); }', text).catch(() => {});
  }

  openSideRoad(): void {
    this.#sideRoad.open();
  }

  async pathOfFile(id: number): Promise<string> {
    const { result } = await this.#call('function (id) { return this.file(id); }', id);
    if (!result.objectId) return '';
    return (await this.#session.send('DOM.getFileInfo', { objectId: result.objectId })).path;
  }

  async offerFiles(files: readonly string[]): Promise<void> {
    const {
      result: { objectId },
    } = await this.#call('function () { return this.offered(); }');
    if (objectId) await this.#session.send('DOM.setFileInputFiles', { files, objectId });
  }

  close(): void {
    this.#sideRoad.close();
  }

  async #call(
    functionDeclaration: string,
    value?: unknown,
  ): Promise<{ readonly result: { readonly objectId?: string } }> {
    return await this.#session.send('Runtime.callFunctionOn', {
      objectId: await this.#receiver,
      functionDeclaration,
      arguments: [{ value }],
    });
  }
}

/** Large parcels travel over a socket of their own, opened when the first one comes up. */
class SideRoad {
  readonly #loopback: LoopbackServer;
  readonly #announce: (address: string) => void;
  readonly #receive: (frame: Uint8Array) => void;
  #socket: WebSocket | undefined;
  #offer: { withdraw(): void } | undefined;
  #waiting: Uint8Array[] = [];
  #last = 0;

  constructor(loopback: LoopbackServer, announce: (address: string) => void, receive: (frame: Uint8Array) => void) {
    this.#loopback = loopback;
    this.#announce = announce;
    this.#receive = receive;
  }

  /** Answers the parcel's number. */
  send(parcel: Parcel): number {
    const number = ++this.#last;
    const frame = toFrame(number, parcel);
    if (this.#socket) {
      this.#socket.send(frame);
      return number;
    }
    this.#waiting.push(frame);
    this.open();
    return number;
  }

  open(): void {
    if (this.#offer) return;
    const offer = this.#loopback.offerSocket((socket) => {
      this.#socket = socket;
      socket.on('error', () => {});
      socket.on('message', (data: Buffer) =>
        this.#receive(new Uint8Array(data.buffer, data.byteOffset, data.byteLength)),
      );
      for (const frame of this.#waiting.splice(0)) socket.send(frame);
    });
    this.#offer = offer;
    this.#announce(offer.address);
  }

  close(): void {
    this.#offer?.withdraw();
    this.#socket?.terminate();
  }
}
