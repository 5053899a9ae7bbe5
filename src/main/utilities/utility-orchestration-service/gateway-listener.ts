/*
 * Runs the HTTP server on loopback through which a turn reaches its utilities. The first call for
 * the address starts it, and later calls share the same pending or finished start until it is
 * closed. A request is matched to a turn by its bearer token, then its JSON body goes to the
 * router, whose result is returned as JSON. Refusals answer 404 and failures 400, which the stdio
 * bridge turns into different messages.
 */
import { once } from 'node:events';
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import type { UnknownRecord } from '../../../lib/validation.ts';
import { maskText } from '../../base/secret-masks.ts';
import { appServiceRegistry } from '../../system/app-service-registry.ts';
import { readJsonBody } from '../gateway-input.ts';

const SERVICE_ID = 'utility-gateway';
const BEARER = 'Bearer ';
const NOT_FOUND = { error: 'Not found' };
/** Longer than a client keeps an idle connection, so that none is closed under a request. */
const KEEP_ALIVE_MS = 120_000;

export interface GatewayRouter {
  turnIdForToken(token: string): string | undefined;
  hasRoute(route: string): boolean;
  callRouteForTurn(turnId: string, route: string, input: UnknownRecord): Promise<unknown>;
}

/** The one loopback listener that all turns share. */
export class GatewayListener {
  readonly #router: GatewayRouter;
  /**
   * Undefined while nothing runs or is starting. It holds the promise rather than the server, so
   * callers that arrive during a start wait for that one instead of opening a second port.
   */
  #starting: Promise<{ server: Server; url: string }> | undefined;

  constructor(router: GatewayRouter) {
    this.#router = router;
  }

  /** Its base address. A start that failed is tried again by the next call. */
  async ensureGatewayServer(): Promise<string> {
    this.#starting ??= this.#start().catch((error: unknown) => {
      this.#starting = undefined;
      throw error;
    });
    return (await this.#starting).url;
  }

  async closeGatewayServer(): Promise<void> {
    // Cleared before the first await, so that a call for the address during the shutdown starts a
    // new server and is not handed the closing one.
    const starting = this.#starting;
    this.#starting = undefined;
    // A start that failed left nothing to close, so its error is swallowed here.
    const started = await starting?.catch(() => undefined);
    if (!started) return;
    appServiceRegistry.unregister(SERVICE_ID);
    const closed = once(started.server.close(), 'close');
    // A call that waits on a card would keep it open.
    started.server.closeAllConnections();
    await closed;
  }

  async #start(): Promise<{ server: Server; url: string }> {
    const server = createServer(
      { keepAliveTimeout: KEEP_ALIVE_MS },
      (request, response) => void this.#handleRequest(request, response),
    );
    // Port 0 lets the system pick a free port. `once` rejects when the server emits an error
    // first, so a failed bind fails the start.
    await once(server.listen(0, '127.0.0.1'), 'listening');
    const address = server.address();
    if (typeof address !== 'object' || !address) {
      server.close();
      throw new Error('Utility gateway could not bind to loopback');
    }
    const url = `http://127.0.0.1:${address.port}`;
    appServiceRegistry.register({
      id: SERVICE_ID,
      kind: 'server',
      name: 'Utility gateway',
      detail: 'Loopback endpoint that serves activated utilities to a turn',
      port: address.port,
      url,
    });
    return { server, url };
  }

  async #handleRequest(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { method, url: route, headers } = request;
    const token = headers.authorization?.startsWith(BEARER) ? headers.authorization.slice(BEARER.length) : '';
    const turnId = this.#router.turnIdForToken(token);
    // A wrong method, an unknown token and a missing route get the same answer, before any of the
    // body is read.
    if (method !== 'POST' || turnId === undefined || !route) return answer(response, 404, NOT_FOUND);
    try {
      const input = await readJsonBody(request);
      if (!this.#router.hasRoute(route)) return answer(response, 404, NOT_FOUND);
      // The await stays inside the try, so that a rejected call becomes a 400 answer and not an
      // unhandled rejection.
      answer(response, 200, await this.#router.callRouteForTurn(turnId, route, input));
    } catch (error) {
      // The rest of an oversized body is let through unkept: its sender reads no answer while it still writes.
      request
        .on('data', () => {})
        .removeAllListeners('readable')
        .resume();
      const reason = (error instanceof Error && error.message) || 'Utility gateway request failed';
      answer(response, 400, { error: maskText(undefined, reason) });
    }
  }
}

function answer(response: ServerResponse, status: number, body: unknown): void {
  // Serialised before the head is written: if this throws, the caller's catch can still send a
  // 400. An undefined body becomes `null`, which is valid JSON.
  const text = JSON.stringify(body ?? null);
  response.writeHead(status, { 'content-type': 'application/json' }).end(text);
}
