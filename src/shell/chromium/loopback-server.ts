import { createHmac, randomBytes } from 'node:crypto';
import type { IncomingMessage, Server, ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { pipeline } from 'node:stream/promises';
import type { WebSocket, WebSocketServer } from 'ws';
import type { ProtocolHandler } from '../protocol.ts';

/**
 * The road for everything that would hold up the browser's pipe: sockets for large messages, and files as streams.
 * It listens on loopback only, and every address holds a secret.
 */
export class LoopbackServer {
  readonly port: number;
  readonly #origin: string;
  #sockets: Promise<WebSocketServer> | undefined;
  readonly #offers = new Map<string, (socket: WebSocket) => void>();
  readonly #fileKey = randomBytes(32);
  readonly #handler: ProtocolHandler;

  private constructor(server: Server, origin: string, handler: ProtocolHandler) {
    this.port = (server.address() as AddressInfo).port;
    this.#origin = origin;
    this.#handler = handler;
    server.on('upgrade', (request, socket, head) => {
      const accept = request.headers.origin === this.#origin ? this.#offers.get(request.url ?? '') : undefined;
      this.#offers.delete(request.url ?? '');
      if (!accept) socket.destroy();
      else void this.#socketServer().then((sockets) => sockets.handleUpgrade(request, socket, head, accept));
    });
    server.on('request', (request, response) => void this.#answer(request, response));
  }

  /** `handler` answers `appfile:` addresses; `origin` is where the app's pages come from. */
  static async listen(origin: string, handler: ProtocolHandler): Promise<LoopbackServer> {
    // An import would also load everything behind `fetch`, before the browser is started.
    const server = process.getBuiltinModule('node:http').createServer();
    await new Promise<void>((resolve, reject) => server.once('error', reject).listen(0, '127.0.0.1', resolve));
    server.unref();
    return new LoopbackServer(server, origin, handler);
  }

  /** An address where one page can connect once. */
  offerSocket(accept: (socket: WebSocket) => void): { readonly address: string; withdraw(): void } {
    const path = `/${newSecret()}`;
    this.#offers.set(path, accept);
    return {
      address: `ws://127.0.0.1:${this.port}${path}`,
      withdraw: () => {
        this.#offers.delete(path);
      },
    };
  }

  /** Where the browser finds the bytes behind an `appfile:` address; a page that learns it learns of no other file. */
  fileAddress(url: string): string {
    // As the browser will write it: an HTTP address escapes more characters.
    const path = new URL(url.slice(FILE_SCHEME.length), 'http://127.0.0.1/').href.slice('http://127.0.0.1/'.length);
    return `http://127.0.0.1:${this.port}/${this.#seal(path)}/${path}`;
  }

  /**
   * Where the handler sends a player on to. The browser has to hear it at once: a second redirect it would follow only to an
   * encrypted address.
   */
  async playerAddress(url: string): Promise<string> {
    const answer = await this.#handler(new Request(url, { method: 'HEAD' }));
    return answer.headers.get('location') ?? this.fileAddress(url);
  }

  /** Loaded for the first large message only: the program starts faster without it. */
  #socketServer(): Promise<WebSocketServer> {
    this.#sockets ??= import('ws').then(
      (ws) => new ws.WebSocketServer({ noServer: true, perMessageDeflate: false, maxPayload: MAX_MESSAGE }),
    );
    return this.#sockets;
  }

  #seal(path: string): string {
    return createHmac('sha256', this.#fileKey).update(path).digest('base64url');
  }

  async #answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const [, seal, path] = /^\/([^/]+)\/(.*)$/s.exec(request.url ?? '') ?? [];
    if (path === undefined || seal !== this.#seal(path)) {
      response.writeHead(404).end();
      return;
    }
    const gone = new AbortController();
    response.on('close', () => gone.abort());
    try {
      const answer = await this.#handler(
        new Request(FILE_SCHEME + path, {
          method: request.method,
          headers: headersOf(request),
          signal: gone.signal,
        }),
      );
      // Who knows the address was sent there by one of the app's own pages.
      response.writeHead(answer.status, { ...Object.fromEntries(answer.headers), 'access-control-allow-origin': '*' });
      // As it is: wrapped, it would stay open for a page that has gone already.
      if (answer.body) await pipeline(answer.body, response);
      else response.end();
    } catch {
      // The page gave up, or the file ended early: a cut connection tells the page as much as can be told.
      if (response.headersSent) response.destroy();
      else response.writeHead(500).end();
    }
  }
}

const MAX_MESSAGE = 512 * 1024 * 1024;
const FILE_SCHEME = 'appfile://';
const newSecret = (): string => randomBytes(24).toString('base64url');

function headersOf(request: IncomingMessage): Headers {
  const headers = new Headers();
  for (const [name, values] of Object.entries(request.headersDistinct))
    for (const value of values ?? []) headers.append(name, value);
  return headers;
}
