/*
 * Runs a small HTTP server on the loopback address that maps preview slugs to prototype folders.
 * Folders are registered in memory, and each request looks up its slug there, resolves the rest of
 * the path inside that folder and sends the file with the current content policy. start and stop
 * share the server and the promise of its start, so that repeated starts give one server and a
 * stop can wait for a start under way. While it listens, the service is listed in the app's
 * service registry.
 */
import { realpath, stat } from 'node:fs/promises';
import type { IncomingMessage, Server, ServerResponse } from 'node:http';
import { join } from 'node:path';
import {
  prototypePreviewCsp,
  STRICT_PROTOTYPE_CDN_POLICY,
  type PrototypeCdnPolicy,
} from '../../../lib/planning/prototype-origins.ts';
import { isOwnConnection } from '../../base/connection-owner.ts';
import { isInside } from '../../base/contained-path.ts';
import { Logger } from '../../base/logger.ts';
import { decodeSegments, sendFile, sendText } from '../../base/serve-files.ts';
import type { AppServiceRegistry } from '../../system/app-service-registry.ts';

const HOST = '127.0.0.1';
const SERVICE_ID = 'prototype-previews';
const INDEX = 'index.html';
/** 16 by 16 pixels of one amber. */
const DEFAULT_FAVICON_PNG = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAABAAAAAQCAYAAAAf8/9hAAAAGUlEQVR42mN41WXznxLMMGrAqAGjBgwXAwDVTa8finKx3QAAAABJRU5ErkJggg==',
  'base64',
);

/** Serves the prototypes of Brainstorms to browsers on this computer: one at `/tdl/<slug>/`, as its record names it. */
export class PrototypePreviewService {
  readonly #services: Pick<AppServiceRegistry, 'register' | 'unregister'>;
  readonly #folders = new Map<string, string>();
  /**
   * Read anew for each file served, so a changed policy applies from the next request on, without
   * a restart.
   */
  #policy: PrototypeCdnPolicy = STRICT_PROTOTYPE_CDN_POLICY;
  #server: Server | undefined;
  /**
   * Kept after success as well, so that later calls get the same port.
   */
  #starting: Promise<number> | undefined;

  constructor(services: Pick<AppServiceRegistry, 'register' | 'unregister'>) {
    this.#services = services;
  }

  setCdnPolicy(policy: PrototypeCdnPolicy): void {
    this.#policy = policy;
  }

  /** Two projects may have features of one name: the one whose Brainstorm was opened last is shown. */
  register(previewSlug: string, canonicalRoot: string): void {
    this.#folders.set(previewSlug, canonicalRoot);
  }

  /** Answers the port. */
  start(): Promise<number> {
    // A failed start is forgotten, so the next call tries again instead of getting the old error.
    return (this.#starting ??= this.#listen().catch((error: unknown) => {
      this.#starting = undefined;
      throw error;
    }));
  }

  async stop(): Promise<void> {
    // A stop during a start has to wait for it, or the server would come up after the stop and
    // stay. Whether that start failed does not matter here.
    await this.#starting?.catch(() => undefined);
    const server = this.#server;
    this.#server = undefined;
    this.#starting = undefined;
    this.#services.unregister(SERVICE_ID);
    // close() alone would wait for connections that are still in use.
    server?.closeAllConnections();
    server?.close();
  }

  async #listen(): Promise<number> {
    const { createServer } = await import('node:http');
    const server = createServer((request, response) => void this.#respond(request, response));
    await new Promise<void>((resolve, reject) => {
      server.once('error', reject);
      // Port 0 lets the system choose a free one, which is read from address() afterwards.
      server.listen(0, HOST, resolve);
    });
    const address = server.address();
    if (!address || typeof address === 'string') throw new Error('Prototype preview port unavailable');
    this.#server = server;
    const { port } = address;
    this.#services.register({
      id: SERVICE_ID,
      kind: 'server',
      name: 'Prototype previews',
      port,
      url: `http://${HOST}:${port}/`,
      stop: () => this.stop(),
    });
    return port;
  }

  /**
   * The caller does not wait for this promise, so every failure has to end in the catch below.
   * Refusals come in the order of host, connection, method and path; the disk is not touched
   * before all four have passed.
   */
  async #respond(request: IncomingMessage, response: ServerResponse): Promise<void> {
    // Set before any check, so that refusals and errors carry these two headers as well.
    response.setHeader('X-Content-Type-Options', 'nosniff');
    response.setHeader('Cache-Control', 'no-store');
    try {
      // A site could give its own name this computer's address, and would then read the prototypes as its own.
      if (request.headers.host !== `${HOST}:${request.socket.localPort}`)
        return sendText(request, response, 403, 'Forbidden');
      if (!(await isOwnConnection(request.socket))) return sendText(request, response, 403, 'Forbidden');
      if (request.method !== 'GET' && request.method !== 'HEAD') {
        response.setHeader('Allow', 'GET, HEAD');
        return sendText(request, response, 405, 'Method not allowed');
      }
      // URL.parse gives null for what it cannot read, where the constructor would throw. That null
      // and undecodable segments both end as 400.
      const url = URL.parse(request.url ?? '', `http://${HOST}`);
      const segments = url && decodeSegments(url.pathname);
      if (!segments) return sendText(request, response, 400, 'Malformed request path');
      if (url.pathname === '/favicon.ico') return sendFavicon(request, response);
      const path = await this.#resolve(segments);
      const info = path === undefined ? undefined : await stat(path);
      // The page's own addresses are relative to its folder.
      if (info?.isDirectory() && !url.pathname.endsWith('/')) {
        // The segments are encoded again and the query is kept: /tdl/checkout-l1?x=1 goes to
        // /tdl/checkout-l1/?x=1.
        const location = `/${segments.map(encodeURIComponent).join('/')}/${url.search}`;
        response.writeHead(302, { Location: location, 'Content-Length': 0 }).end();
        return;
      }
      // The index goes through #resolve again, so a link by that name is held to the same folder.
      // A folder without one gives 404, not a listing.
      const file = info?.isDirectory() ? await this.#resolve([...segments, INDEX]) : path;
      if (file === undefined || !(await stat(file)).isFile()) return sendText(request, response, 404, 'Not found');
      response.setHeader('Content-Security-Policy', prototypePreviewCsp(this.#policy));
      await sendFile(request, response, file);
    } catch (error) {
      // Whoever asked may have left in the middle.
      if (response.destroyed) return;
      Logger.error('A prototype could not be served:', error);
      // Once the headers are out, the status can no longer change; cutting the connection is the
      // one way left to show the failure.
      if (response.headersSent) response.destroy();
      else sendText(request, response, 500, 'Prototype preview failed');
    }
  }

  /** Undefined for what is missing, and for what a link leads to outside the prototype's folder. */
  async #resolve([tree, slug = '', ...way]: readonly string[]): Promise<string | undefined> {
    // The segments tdl, checkout-l1, assets, a.css give the folder registered for checkout-l1 and
    // the rest as the way within it.
    const folder = tree === 'tdl' ? this.#folders.get(slug) : undefined;
    if (folder === undefined) return undefined;
    const path = join(folder, ...way);
    if (!isInside(folder, path)) return undefined;
    // Both sides are resolved, because the registered folder may itself lie below a link; a real
    // path compared with an unresolved root would then seem to be outside.
    const [root, real] = await Promise.all([folder, path].map((each) => realpath(each).catch(() => undefined)));
    return root !== undefined && real !== undefined && isInside(root, real) ? real : undefined;
  }
}

/**
 * HEAD gets the same headers as GET, including the length, but no body.
 */
function sendFavicon({ method }: IncomingMessage, response: ServerResponse): void {
  response
    .writeHead(200, { 'Content-Type': 'image/png', 'Content-Length': DEFAULT_FAVICON_PNG.length })
    .end(method === 'HEAD' ? undefined : DEFAULT_FAVICON_PNG);
}
