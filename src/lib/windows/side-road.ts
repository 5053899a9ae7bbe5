import { toFrame, type Parcel } from './wire.ts';

interface RoadSocket {
  send(data: Uint8Array<ArrayBuffer>): void;
  close(): void;
}

/** It holds nothing but the number of the parcel that has come. */
const CONFIRMATION_BYTES = 4;

/**
 * One end of the road for large parcels. Its socket may close at any time: the browser closes all of them when the computer falls
 * asleep. What the other end has not confirmed by then goes over the next one.
 */
export class SideRoad {
  readonly #open: () => void;
  readonly #receive: (frame: Uint8Array) => void;
  /** By number, in their order. */
  readonly #unconfirmed = new Map<number, Uint8Array<ArrayBuffer>>();
  #socket: RoadSocket | undefined;
  #isOpening = false;
  #lastSent = 0;
  #lastReceived = 0;

  /** `open` sees to it that a socket comes. */
  constructor(open: () => void, receive: (frame: Uint8Array) => void) {
    this.#open = open;
    this.#receive = receive;
  }

  /** Answers the parcel's number. */
  send(parcel: Parcel): number {
    const number = ++this.#lastSent;
    const frame = toFrame(number, parcel);
    this.#unconfirmed.set(number, frame);
    if (this.#socket) this.#socket.send(frame);
    else this.#requireSocket();
    return number;
  }

  opened(socket: RoadSocket): void {
    this.#socket?.close();
    this.#socket = socket;
    this.#isOpening = false;
    for (const frame of this.#unconfirmed.values()) socket.send(frame);
  }

  closed(socket: RoadSocket): void {
    if (socket !== this.#socket) return;
    this.#socket = undefined;
    if (this.#unconfirmed.size > 0) this.#requireSocket();
  }

  take(socket: RoadSocket, frame: Uint8Array): void {
    const number = new DataView(frame.buffer, frame.byteOffset).getUint32(0);
    if (frame.byteLength === CONFIRMATION_BYTES) {
      this.#unconfirmed.delete(number);
      return;
    }
    socket.send(frame.slice(0, CONFIRMATION_BYTES));
    // One that was confirmed too late comes twice.
    if (number <= this.#lastReceived) return;
    this.#lastReceived = number;
    this.#receive(frame);
  }

  #requireSocket(): void {
    if (this.#isOpening) return;
    this.#isOpening = true;
    this.#open();
  }
}
