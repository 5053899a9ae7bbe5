import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import type { AddressInfo } from 'node:net';
import { type WebSocket, WebSocketServer } from 'ws';

const MAX_MESSAGE_BYTES = 64 * 1024;
/** A page that leaves so much untaken hangs. */
const MAX_WAITING_BYTES = 32 * 1024 * 1024;
const CONNECT_LIMIT_MS = 10_000;

interface PageEvents {
  message(text: string): void;
  /** The page has gone, or never came. */
  closed(): void;
}

/** A connection to one page of the app, which alone learns its address. */
export class PageLine {
  readonly address: string;
  #page: WebSocket | undefined;
  #waiting: (Uint8Array | string)[] = [];

  private constructor(server: WebSocketServer, path: string, { message, closed }: PageEvents) {
    this.address = `ws://127.0.0.1:${(server.address() as AddressInfo).port}${path}`;
    const limit = setTimeout(closed, CONNECT_LIMIT_MS);
    server.once('connection', (page) => {
      clearTimeout(limit);
      this.#page = page;
      page.on('message', (data: Buffer) => message(data.toString()));
      page.on('error', () => undefined);
      page.on('close', closed);
      for (const each of this.#waiting.splice(0)) page.send(each);
      // Nobody else is let in; the open connection goes on.
      server.close();
    });
  }

  static async open(events: PageEvents): Promise<PageLine> {
    const path = `/${randomBytes(24).toString('base64url')}`;
    const server = new WebSocketServer({
      host: '127.0.0.1',
      port: 0,
      path,
      perMessageDeflate: false,
      maxPayload: MAX_MESSAGE_BYTES,
    });
    await once(server, 'listening');
    return new PageLine(server, path, events);
  }

  send(message: Uint8Array | string): void {
    if (!this.#page) this.#waiting.push(message);
    else if (this.#page.bufferedAmount > MAX_WAITING_BYTES) this.#page.terminate();
    else this.#page.send(message);
  }
}
