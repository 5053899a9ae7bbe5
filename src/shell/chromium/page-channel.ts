/*
 * Carries messages between the shell and the bridge of one document by calling functions on an
 * object taken from that document. Small messages travel as text through the DevTools session,
 * large ones over a socket from `LoopbackServer`, opened when either end asks for it. What arrives
 * by both ways meets in one inbox, which hands it to `deliver`. Each call first awaits the
 * receiver, so posting may begin at once.
 */
import type { WebSocket } from 'ws';
import { SideRoad } from '../../lib/windows/side-road.ts';
import {
  ASK_FOR_SIDE_ROAD,
  encode,
  isLarge,
  OrderedInbox,
  placeOf,
  type FromPage,
  type ToPage,
} from '../../lib/windows/wire.ts';
import type { DevToolsSession } from './devtools-connection.ts';
import type { LoopbackServer } from './loopback-server.ts';

/**
 * Deleting the global leaves this handle as the shell's way to the receiver, so it can be taken
 * once per document: a second run would throw.
 */
const TAKE_RECEIVER =
  '(() => { const receiver = __bridgeReceiver; delete globalThis.__bridgeReceiver; return receiver; })()';

/** The line to the bridge of one document. A reload ends it and starts another. */
export class PageChannel {
  readonly #session: DevToolsSession;
  readonly #receiver: Promise<string>;
  readonly #inbox: OrderedInbox;
  readonly #loopback: LoopbackServer;
  readonly #sideRoad: SideRoad;
  /** Ends what was opened for the side road. */
  readonly #sockets = new Set<() => void>();
  #isClosed = false;

  constructor(
    session: DevToolsSession,
    contextId: number,
    loopback: LoopbackServer,
    deliver: (message: FromPage) => void,
  ) {
    this.#session = session;
    this.#inbox = new OrderedInbox((message) => deliver(message as FromPage), setImmediate);
    this.#loopback = loopback;
    this.#sideRoad = new SideRoad(
      () => this.#openSideRoad(),
      (frame) => this.#inbox.frame(frame),
    );
    this.#receiver = session
      .send('Runtime.evaluate', { contextId, expression: TAKE_RECEIVER })
      .then(({ result }) => result.objectId ?? '');
    // Keeps a document that goes early from raising an unhandled rejection. `#call` awaits the
    // same promise and still fails.
    this.#receiver.catch(() => {});
  }

  /** Takes what the page said. */
  take(text: string): void {
    if (text === ASK_FOR_SIDE_ROAD) this.#openSideRoad();
    else this.#inbox.text(text);
  }

  /** Fails only when the message holds something that cannot be cloned. */
  post(message: ToPage): void {
    // Encoding happens before anything is sent, so its error reaches the caller directly, while a
    // failed delivery is swallowed below.
    const parcel = encode(message);
    const text = isLarge(parcel) ? placeOf(this.#sideRoad.send(parcel)) : parcel.text;
    // A document that has gone takes its messages with it.
    this.#call('function (text) { this.text(text); }', text).catch(() => {});
  }

  async pathOfFile(id: number): Promise<string> {
    const { result } = await this.#call('function (id) { return this.file(id); }', id);
    // No handle means that the page knows no file by this id; the caller gets an empty path.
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
    // Set first, so that a page asking for a side road from now on gets no new offer.
    this.#isClosed = true;
    for (const end of this.#sockets) end();
  }

  #openSideRoad(): void {
    if (this.#isClosed) return;
    const { address, withdraw } = this.#loopback.offerSocket((socket) => this.#connected(socket));
    // Withdrawing after the page has connected does no harm, since the offer is already gone by
    // then.
    this.#sockets.add(withdraw);
    this.#call('function (address) { this.openSideRoad(address); }', address).catch(() => {});
  }

  #connected(socket: WebSocket): void {
    this.#sockets.add(() => socket.terminate());
    socket.on('error', () => {});
    socket.on('close', () => this.#sideRoad.closed(socket));
    // A Buffer may be a window into a larger ArrayBuffer, so offset and length must go along, or
    // the frame would include foreign bytes.
    socket.on('message', (data: Buffer) =>
      this.#sideRoad.take(socket, new Uint8Array(data.buffer, data.byteOffset, data.byteLength)),
    );
    this.#sideRoad.opened(socket);
  }

  /**
   * Runs the function in the page with the receiver as `this`, so it must be a `function` and not
   * an arrow.
   */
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
