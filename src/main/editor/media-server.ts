/*
 * Hands out loopback addresses for media files and lets a worker thread serve them. The first
 * urlFor starts the worker; each call waits for the port, has the file confirmed under an id, and
 * joins port, id and token into the address. Messages from the worker pass through #take, which
 * settles the port, wakes the waiter of an id or puts off the idle stop. Failures and long silence
 * end in #stop, after which the next urlFor starts a new worker with a new token.
 */
import { randomBytes } from 'node:crypto';
import { Worker } from 'node:worker_threads';
import { withTimeout } from '../../lib/async/timing.ts';
import { entryUrl } from '../entry-url.ts';
import { Logger } from '../base/logger.ts';

export interface MediaFile {
  path: string;
  extension: string;
  mime: string;
}

export interface MediaGrant extends MediaFile {
  id: string;
}

export type MediaServerRequest = { type: 'grant'; grant: MediaGrant } | { type: 'stop' };

export type MediaServerMessage =
  | { type: 'ready'; port: number }
  | { type: 'granted'; id: string }
  | { type: 'served' }
  | { type: 'busy'; active: number }
  | { type: 'failed'; message: string };

interface RunningServer {
  worker: Worker;
  token: string;
  port: Promise<number>;
  reject(error: Error): void;
  resolve(port: number): void;
  /** By path and media type, the first granted first. */
  ids: Map<string, string>;
  /**
   * By grant id. An entry lives only while #grant waits for that id.
   */
  waiters: Map<string, () => void>;
  activeStreams: number;
  idle?: NodeJS.Timeout;
}

const HEAP_MB = 64;
const MAX_IDS = 256;
const GRANT_MS = 5_000;
const START_MS = 10_000;
/** A film that is paused asks for its next part under the same address. */
const IDLE_MS = 15 * 60_000;
const TERMINATE_MS = 1_000;

/** Streams sound and film to pages from a thread of its own, which serves only the files it was given. */
export class MediaServer {
  readonly #idleMs: number;
  #server: RunningServer | undefined;

  constructor({ idleMs = IDLE_MS }: { idleMs?: number } = {}) {
    this.#idleMs = idleMs;
  }

  /** Null when the thread does not serve; the caller then serves the file itself. */
  async urlFor(file: MediaFile): Promise<string | null> {
    // Assigned before the first await, so calls made at the same time share one worker.
    const server = (this.#server ??= this.#start());
    try {
      this.#stayAwake(server);
      const port = await server.port;
      const id = await this.#grant(server, file);
      return `http://127.0.0.1:${port}/media/${id}?token=${server.token}`;
    } catch {
      // One failed grant ends the worker for all files, and addresses given out earlier end with
      // it.
      this.#stop(server);
      return null;
    }
  }

  stop(): void {
    if (this.#server) this.#stop(this.#server);
  }

  async #grant(server: RunningServer, { path, extension, mime }: MediaFile): Promise<string> {
    // A path can't hold a NUL, so path and media type can't run into each other. The extension is
    // not part of the key.
    const key = `${path}\0${mime}`;
    const known = server.ids.get(key);
    if (known) return known;
    const id = randomBytes(16).toString('hex');
    const granted = new Promise<void>((resolve) => server.waiters.set(id, resolve));
    server.worker.postMessage({ type: 'grant', grant: { id, path, extension, mime } } satisfies MediaServerRequest);
    try {
      // The page asks as soon as it has the address.
      await withTimeout(granted, GRANT_MS, 'The media server did not confirm the file in time.');
    } finally {
      // Runs after a timeout too, so a late confirmation finds no waiter and does nothing.
      server.waiters.delete(id);
    }
    server.ids.set(key, id);
    // A Map keeps the order of insertion and reuse doesn't move a key: the 257th file pushes out
    // the first granted, even if that was just asked for. The worker isn't told; the file gets a
    // new id next time.
    const [oldest] = server.ids.keys();
    if (server.ids.size > MAX_IDS && oldest !== undefined && oldest !== key) server.ids.delete(oldest);
    return id;
  }

  #start(): RunningServer {
    const token = randomBytes(24).toString('hex');
    const worker = new Worker(entryUrl('./editor/media-server-worker.ts'), {
      workerData: { token },
      resourceLimits: { maxOldGenerationSizeMb: HEAP_MB },
    });
    const { promise, resolve, reject } = Promise.withResolvers<number>();
    const port = withTimeout(promise, START_MS, 'The media server did not start in time.');
    const server: RunningServer = {
      worker,
      token,
      port,
      resolve,
      reject,
      ids: new Map(),
      waiters: new Map(),
      activeStreams: 0,
    };
    // Also keeps a failed start from becoming an unhandled rejection when nobody awaits the port.
    port.catch(() => this.#stop(server));
    // Once the port is known the rejection has no effect, and only the stop counts.
    const fail = (error: Error): void => {
      reject(error);
      this.#stop(server);
    };
    worker.on('message', (message: MediaServerMessage) => {
      if (server === this.#server) this.#take(server, message, fail);
    });
    worker.on('error', (error) => fail(error instanceof Error ? error : new Error(String(error))));
    // Comes after a wanted stop as well, and then releases callers who still wait for the port.
    worker.on('exit', () => fail(new Error('The media server worker exited')));
    worker.unref();
    return server;
  }

  #take(server: RunningServer, message: MediaServerMessage, fail: (error: Error) => void): void {
    switch (message.type) {
      case 'ready':
        server.resolve(message.port);
        break;
      case 'granted':
        server.waiters.get(message.id)?.();
        break;
      case 'served':
        this.#stayAwake(server);
        break;
      case 'busy':
        server.activeStreams = message.active;
        this.#stayAwake(server);
        break;
      case 'failed':
        Logger.error('Media server worker reported a problem:', message.message);
        fail(new Error(message.message));
    }
  }

  /**
   * Starts the wait over. If it runs out while a stream is open, it is set again: with one active
   * stream after 15 minutes, the next look is 15 minutes later.
   */
  #stayAwake(server: RunningServer): void {
    clearTimeout(server.idle);
    server.idle = setTimeout(
      () => (server.activeStreams > 0 ? this.#stayAwake(server) : this.#stop(server)),
      this.#idleMs,
    ).unref();
  }

  #stop(server: RunningServer): void {
    clearTimeout(server.idle);
    // A worker that was already replaced may still report its end, which must not stop its
    // successor.
    if (this.#server !== server) return;
    this.#server = undefined;
    server.worker.postMessage({ type: 'stop' } satisfies MediaServerRequest);
    // Leaves the worker a second to act on the request before it is ended by force.
    setTimeout(() => void server.worker.terminate().catch(() => {}), TERMINATE_MS).unref();
  }
}
