import { existsSync, statSync } from 'node:fs';
import { realpath, stat } from 'node:fs/promises';
import type { IncomingMessage, Server, ServerResponse } from 'node:http';
import { join, relative, sep } from 'node:path';
import { globMatcher } from '../../lib/glob-matcher.ts';
import { errorText } from '../../lib/error-text.ts';
import { isInside } from '../base/contained-path.ts';
import { isOwnConnection } from '../base/connection-owner.ts';
import { type Log, Logger } from '../base/logger.ts';
import { decodeSegments, sendFile, sendText } from '../base/serve-files.ts';
import { TreeWatcher } from '../base/tree-watcher.ts';
import { DEFAULT_PROTECTED_PATTERNS } from '../drivers/permissions/protected-paths.ts';
import { renderDirectoryListing } from './directory-listing.ts';

export interface PreviewEndpoint {
  /** Ends in `/`. */
  url: string;
  port: number;
}

interface PreviewServerOptions {
  /** Once for each batch of changes in the folder. */
  onChange?: () => void;
  /** Asked for first; any other when it is not free. */
  port?: number | null | undefined;
  log?: Log;
}

const HOST = '127.0.0.1';
/** A save often touches several files. */
const WATCH_BATCH_MS = 100;
/** What was written while the watch began was not heard. */
const WATCH_SETTLE_MS = 1_000;
/** A write is heard of this soon. */
const EXPECTED_WRITE_MS = 1_500;
/** How often a folder that was moved away is looked for. */
const RETURN_MS = 1_000;
const WATCH_EXCLUDED_DIRECTORIES = new Set(['node_modules', '__pycache__']);
const isSensitiveName = globMatcher(...DEFAULT_PROTECTED_PATTERNS);

/** Any script of a served page could fetch it. */
const isPrivate = (name: string): boolean => name.startsWith('.') || isSensitiveName(name.toLowerCase());

/** Serves one folder to the user's programs on this computer, at an origin of its own, with its scripts and styles at work. */
export class DirectoryPreviewServer {
  #root: string;
  readonly #onChange: () => void;
  readonly #log: Log;
  #preferredPort: number | null;
  #server: Server | undefined;
  #starting: Promise<PreviewEndpoint> | undefined;
  #port = 0;
  #disposed = false;
  #watcher: TreeWatcher | undefined;
  /** The folder that is watched: a new one may stand under its name. */
  #inode: number | undefined;
  #batch: NodeJS.Timeout | undefined;
  #settle: NodeJS.Timeout | undefined;
  /** Until when a write to the path changes nothing for open pages. */
  readonly #expected = new Map<string, number>();

  constructor(directory: string, { onChange = () => {}, port = null, log = Logger }: PreviewServerOptions = {}) {
    this.#root = directory;
    this.#onChange = onChange;
    this.#preferredPort = port;
    this.#log = log;
  }

  /** Canonical once the server has started. */
  get canonicalRoot(): string {
    return this.#root;
  }

  start(): Promise<PreviewEndpoint> {
    if (this.#disposed) return Promise.reject(new Error('Directory preview server is closed'));
    return (this.#starting ??= this.#listen().catch((error: unknown) => {
      this.#starting = undefined;
      throw error;
    }));
  }

  /** Goes on with another folder at the same address, where open pages load anew. */
  async relocate(directory: string): Promise<void> {
    const root = await realpath(directory);
    this.#stopWatching();
    this.#root = root;
    this.#startWatching();
    this.#queueChange();
  }

  expectWrites(paths: readonly string[]): void {
    const until = Date.now() + EXPECTED_WRITE_MS;
    for (const path of paths) this.#expected.set(path, until);
  }

  async dispose(): Promise<void> {
    this.#disposed = true;
    this.#stopWatching();
    await this.#starting?.catch(() => undefined);
    const server = this.#server;
    this.#server = undefined;
    if (!server) return;
    server.closeAllConnections();
    await new Promise<void>((resolve) => {
      server.close(() => resolve());
    });
  }

  async #listen(): Promise<PreviewEndpoint> {
    this.#root = await realpath(this.#root);
    const { createServer } = await import('node:http');
    const server = createServer((request, response) => void this.#respond(request, response));
    await this.#bind(server);
    const address = server.address();
    if (!address || typeof address === 'string') throw new Error('Directory preview port unavailable');
    this.#server = server;
    this.#port = address.port;
    this.#startWatching();
    return { url: `http://${HOST}:${address.port}/`, port: address.port };
  }

  async #bind(server: Server): Promise<void> {
    const bindTo = (port: number): Promise<void> =>
      new Promise((resolve, reject) => {
        server.once('error', reject);
        server.listen(port, HOST, () => {
          server.off('error', reject);
          resolve();
        });
      });
    const port = this.#preferredPort;
    if (port !== null) {
      try {
        return await bindTo(port);
      } catch (error) {
        this.#preferredPort = null;
        this.#log.dev('The remembered preview port could not be reused', port, error);
      }
    }
    await bindTo(0);
  }

  #startWatching(): void {
    const root = this.#root;
    const inode = statSync(root, { throwIfNoEntry: false })?.ino;
    if (this.#disposed || (this.#watcher && inode === this.#inode)) return;
    this.#stopWatching();
    this.#inode = inode;
    if (inode === undefined) return this.#awaitReturn();
    const fail = (error: unknown): void => this.#log.info('Directory preview watcher error', root, errorText(error));
    const changed = (path?: string): void => {
      if (path !== undefined && (this.#expected.get(path) ?? 0) > Date.now()) return;
      clearTimeout(this.#settle);
      this.#queueChange();
    };
    try {
      this.#watcher = new TreeWatcher(root, {
        skip: (path) => path.split('/').some((name) => name.startsWith('.') || WATCH_EXCLUDED_DIRECTORIES.has(name)),
        onChange: changed,
        onContent: changed,
        onLost: () => changed(),
        onError: fail,
      });
      this.#settle = setTimeout(() => this.#notify(), WATCH_SETTLE_MS).unref();
    } catch (error) {
      this.#log.info('Directory preview watcher could not be started', root, errorText(error));
    }
  }

  /** Nothing tells of a folder that comes back, and its pages say that they are gone. */
  #awaitReturn(): void {
    this.#settle = setTimeout(() => {
      if (existsSync(this.#root)) this.#notify();
      else this.#awaitReturn();
    }, RETURN_MS).unref();
  }

  #stopWatching(): void {
    this.#watcher?.close();
    this.#watcher = undefined;
    clearTimeout(this.#batch);
    clearTimeout(this.#settle);
  }

  #queueChange(): void {
    clearTimeout(this.#batch);
    this.#batch = setTimeout(() => this.#notify(), WATCH_BATCH_MS).unref();
  }

  #notify(): void {
    if (this.#disposed || !this.#server) return;
    this.#startWatching();
    this.#onChange();
  }

  async #respond(request: IncomingMessage, response: ServerResponse): Promise<void> {
    response.setHeader('X-Content-Type-Options', 'nosniff');
    response.setHeader('Referrer-Policy', 'same-origin');
    response.setHeader('Cache-Control', 'no-store');
    try {
      // A site could give its own name this computer's address, and would then read the folder as its own.
      if (request.headers.host !== `${HOST}:${this.#port}`) return sendText(request, response, 403, 'Forbidden');
      if (!(await isOwnConnection(request.socket))) return sendText(request, response, 403, 'Forbidden');
      if (request.method !== 'GET' && request.method !== 'HEAD') {
        response.setHeader('Allow', 'GET, HEAD');
        return sendText(request, response, 405, 'Method not allowed');
      }
      this.#startWatching();
      const url = URL.parse(request.url ?? '', `http://${HOST}`);
      const segments = url && decodeSegments(url.pathname);
      if (!segments) return sendText(request, response, 400, 'Malformed request path');
      if (url.pathname.startsWith('/__tdl/')) {
        const { reservedPreviewFile } = await import('./canvas/reserved-files.ts');
        const reserved = await reservedPreviewFile(url.pathname, this.#root);
        if (reserved) return sendText(request, response, 200, reserved.body, reserved.type);
      }
      const target = await this.#resolve(segments);
      const info = target === undefined ? undefined : await stat(target).catch(() => undefined);
      if (target !== undefined && info?.isDirectory()) {
        if (!url.pathname.endsWith('/')) {
          response
            .writeHead(302, {
              Location: `/${segments.map(encodeURIComponent).join('/')}/${url.search}`,
              'Content-Length': 0,
            })
            .end();
          return;
        }
        const listing = await renderDirectoryListing(target, segments.join('/'), isPrivate);
        return sendText(request, response, 200, listing, 'text/html; charset=utf-8');
      }
      if (target === undefined || !info?.isFile()) return sendText(request, response, 404, 'Not found');
      await sendFile(request, response, target);
    } catch (error) {
      // Whoever asked may have left in the middle.
      if (response.destroyed) return;
      this.#log.error('Directory preview request failed:', error);
      if (response.headersSent) response.destroy();
      else sendText(request, response, 500, 'Directory preview failed');
    }
  }

  /** Nothing for what is missing or private, and for what a link leads to outside the folder. */
  async #resolve(segments: readonly string[]): Promise<string | undefined> {
    const path = join(this.#root, ...segments);
    const real = isInside(this.#root, path) ? await realpath(path).catch(() => undefined) : undefined;
    if (real === undefined || !isInside(this.#root, real)) return undefined;
    return [...segments, ...relative(this.#root, real).split(sep)].some(isPrivate) ? undefined : real;
  }
}
