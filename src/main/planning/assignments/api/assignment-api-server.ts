/*
 * Listens on the loopback address for the agents' POST requests and hands each accepted one on
 * with its key, path and body. A start first tries the port saved last time and falls back to one
 * the system picks; the address is made known only once the port is bound. Callers share one start
 * through ensure, and close waits for it, so a listener that is still starting is shut down as
 * well.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { IncomingMessage, Server, ServerResponse } from 'node:http';
import { errorText } from '../../../../lib/error-text.ts';
import type { UnknownRecord } from '../../../../lib/validation.ts';
import type { Log } from '../../../base/logger.ts';
import { appServiceRegistry } from '../../../system/app-service-registry.ts';
import {
  AssignmentApiRequestError,
  assignmentApiErrorStatus,
  discardBody,
  readAssignmentApiBody,
} from './assignment-api-request.ts';

const SERVICE_ID = 'assignment-api';
const HOST = '127.0.0.1';
const BEARER = /^Bearer ([0-9a-f]+)$/i;
/** Longer than a client keeps an idle connection, so that none is closed under a request. */
const KEEP_ALIVE_MS = 120_000;

interface ApiServerOptions {
  ports: { loadApiPort(): number | undefined; saveApiPort(port: number): void };
  /** Before the first request is taken. */
  onStart: () => void;
  isKnownToken: (token: string) => boolean;
  call: (token: string, path: string, body: UnknownRecord) => Promise<unknown>;
  log: Log;
}

/** The listener by which the agents of an Assignment reach it. It keeps its port, so that they find it after a restart. */
export class AssignmentApiServer {
  readonly #options: ApiServerOptions;
  #starting: Promise<void> | undefined;
  #server: Server | undefined;
  #baseUrl = '';

  constructor(options: ApiServerOptions) {
    this.#options = options;
  }

  /** Empty while nothing listens. */
  get baseUrl(): string {
    return this.#baseUrl;
  }

  /** A start that failed is tried again by the next call. */
  ensure(): Promise<void> {
    return (this.#starting ??= this.#start().catch((error: unknown) => {
      this.#starting = undefined;
      throw error;
    }));
  }

  async close(): Promise<void> {
    await this.#starting?.catch(() => {});
    const server = this.#server;
    // The fields are emptied before the waiting below, so an ensure in the meantime starts a new
    // listener and does not get the one that is closing.
    this.#starting = undefined;
    this.#server = undefined;
    this.#baseUrl = '';
    if (!server) return;
    appServiceRegistry.unregister(SERVICE_ID);
    const closed = once(server.close(), 'close');
    // New connections are refused first, then the open ones are cut, even with a request under
    // way. Kept alive, an idle one could otherwise last up to two minutes.
    server.closeAllConnections();
    await closed;
  }

  async #start(): Promise<void> {
    const { ports, onStart, log } = this.#options;
    onStart();
    const server = createServer(
      { keepAliveTimeout: KEEP_ALIVE_MS },
      (request, response) => void this.#answer(request, response),
    );
    const port = await this.#listen(server, ports.loadApiPort());
    this.#server = server;
    this.#baseUrl = `http://${HOST}:${port}`;
    // After a fallback this replaces the port that could not be had, so the next start tries the
    // fresh one.
    ports.saveApiPort(port);
    appServiceRegistry.register({
      id: SERVICE_ID,
      kind: 'server',
      name: 'Assignment API',
      detail: 'Loopback endpoint by which the agents of an Assignment assign, report and review its tasks',
      port,
      url: this.#baseUrl,
    });
    log.info('Assignment API listening', { baseUrl: this.#baseUrl });
  }

  async #listen(server: Server, persistedPort: number | undefined): Promise<number> {
    if (persistedPort !== undefined) {
      try {
        // The await matters: a bare return would let the rejection pass by the catch, and no fresh
        // port would be tried.
        return await listenAssignmentApi(server, persistedPort);
      } catch (error) {
        const details = { persistedPort, error: errorText(error) };
        this.#options.log.info('Assignment API port is unavailable; binding a fresh port', details);
      }
    }
    return listenAssignmentApi(server, 0);
  }

  async #answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { isKnownToken, call, log } = this.#options;
    const path = (request.url ?? '').split('?', 1)[0] ?? '';
    try {
      if (request.method !== 'POST') throw new AssignmentApiRequestError(405, 'The Assignment API takes POST requests');
      const token = BEARER.exec(request.headers.authorization ?? '')?.[1] ?? '';
      if (!isKnownToken(token)) throw new AssignmentApiRequestError(401, 'Unauthorized');
      // The body is read only after method and key have passed. The call is awaited here so that
      // its failure lands in the catch and gets a status.
      send(response, 200, await call(token, path, await readAssignmentApiBody(request)));
    } catch (error) {
      const status = assignmentApiErrorStatus(error);
      // Refusals and malformed JSON have statuses of their own and are the caller's affair, so
      // they stay out of the log.
      if (status === 500) log.error('An Assignment API call failed', { path }, error);
      discardBody(request);
      send(response, status, { error: errorText(error) });
    }
  }
}

/** Answers the bound port. */
export async function listenAssignmentApi(server: Server, port: number): Promise<number> {
  // A failed listen emits 'error', on which once rejects, so a taken port comes out as an
  // exception here.
  await once(server.listen(port, HOST), 'listening');
  const address = server.address();
  // When port 0 was asked for, this is the one the system chose.
  if (typeof address === 'object' && address) return address.port;
  server.close();
  throw new Error('Assignment API could not bind a local port');
}

function send(response: ServerResponse, status: number, body: unknown): void {
  response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(body));
}
