/*
 * Links live instances by local sockets and sends JSON frames over them, one per line. Reconciling
 * drives it all: it reads the live process ids, closes everything when no peer is left, and
 * otherwise listens on its own endpoint and dials the peers with higher ids. Dialled and accepted
 * sockets become the same kind of link, whose lines are parsed, filtered by sequence number and
 * handed to the listeners. Failed and lost dials return to reconciling through one shared timer.
 * Publishing does nothing before `start`, and without a link it can only prompt another look for
 * peers.
 */
import { chmod, rm } from 'node:fs/promises';
import { connect, createServer } from 'node:net';
import type { Server, Socket } from 'node:net';
import { LineReader } from '../../lib/formats/line-reader.ts';
import type { EngineEvent } from '../../lib/types/agent-event.ts';
import { instanceBusEndpoint, securePrivateFolder } from './instance-bus-endpoint.ts';
import { BUS_PROTOCOL_VERSION, isRemoteRenderEvent, parseFrame } from './instance-bus-frame.ts';
import type { RemoteAgentEvent, ThreadChangeBatch } from './instance-bus-frame.ts';
import type { Log } from '../base/logger.ts';

const REDIAL_BASE_DELAY_MS = 250;
const REDIAL_MAX_DELAY_MS = 5_000;
const RECONCILE_PROBE_GATE_MS = 2_000;
/**
 * Holds for both directions: the sender skips a longer frame, and the reader of each link gets the
 * same limit.
 */
const MAX_FRAME_BYTES = 4 * 1024 * 1024;
/** A link that holds this much is not keeping up and misses frames until it does. */
const MAX_BACKLOG_BYTES = 1024 * 1024;

interface InstanceEventBusOptions {
  directory: string;
  log: Log;
  /** The live instances, this one included; nothing when nobody can tell. */
  liveInstancePids: () => readonly number[] | undefined | Promise<readonly number[] | undefined>;
  subscribeToMembership: (listener: () => void) => () => void;
  /** A link has closed, which may be the end of the instance behind it. */
  onLinkLost: () => void;
  pid?: number;
  redial?: { baseDelayMs: number; maxDelayMs: number };
}

interface Redial {
  failures: number;
  nextAttemptAt: number;
}

/**
 * Carries live conversations and changed threads between the instances that share a configuration root. Everything it
 * carries is on disk already: a lost frame delays a picture and changes nothing. Alone, an instance holds no socket.
 */
export class InstanceEventBus {
  /** Whose session an event belongs to. */
  resolveSessionOwner: ((sessionId: string) => { projectId: string; threadId: string } | undefined) | undefined;

  readonly #options: InstanceEventBusOptions;
  readonly #pid: number;
  readonly #redial: { baseDelayMs: number; maxDelayMs: number };
  /**
   * Every open link, dialled or accepted; publishing writes to these.
   */
  readonly #links = new Set<Socket>();
  /**
   * Only the links this side dialled, by process id. An accepted socket doesn't say whose it is
   * until a frame arrives.
   */
  readonly #peers = new Map<number, Socket>();
  /**
   * Process ids with a dial under way, so that overlapping reconciles don't open a second socket
   * to the same peer.
   */
  readonly #dialing = new Set<number>();
  readonly #redials = new Map<number, Redial>();
  readonly #highestSeq = new Map<number, number>();
  readonly #eventListeners = new Set<(event: RemoteAgentEvent) => void>();
  readonly #batchListeners = new Set<(batch: ThreadChangeBatch) => void>();
  #started = false;
  #server: Server | undefined;
  /**
   * Shared by all who need the server while it starts and as long as it runs.
   */
  #listening: Promise<void> | undefined;
  #timer: { handle: NodeJS.Timeout; dueAt: number } | undefined;
  #seq = 0;
  #probedAt = 0;
  #foundPeer = false;
  #endMembership: (() => void) | undefined;

  constructor(options: InstanceEventBusOptions) {
    this.#options = options;
    this.#pid = options.pid ?? process.pid;
    this.#redial = options.redial ?? { baseDelayMs: REDIAL_BASE_DELAY_MS, maxDelayMs: REDIAL_MAX_DELAY_MS };
  }

  async start(): Promise<void> {
    if (this.#started) return;
    this.#started = true;
    // Subscribed before the first reading, so that a change during it isn't missed.
    this.#endMembership = this.#options.subscribeToMembership(() => void this.#reconcilePeers());
    await this.#reconcilePeers();
  }

  async stop(): Promise<void> {
    if (!this.#started) return;
    // Must come first: work that is still awaited checks this flag, and so do the close handlers
    // of the sockets destroyed below, which would otherwise dial again.
    this.#started = false;
    this.#endMembership?.();
    clearTimeout(this.#timer?.handle);
    this.#timer = undefined;
    this.#resetProbe();
    await this.#closeEverything();
  }

  onRemoteEvent(listener: (event: RemoteAgentEvent) => void): () => void {
    this.#eventListeners.add(listener);
    return () => this.#eventListeners.delete(listener);
  }

  onRemoteThreadChange(listener: (batch: ThreadChangeBatch) => void): () => void {
    this.#batchListeners.add(listener);
    return () => this.#batchListeners.delete(listener);
  }

  /** An event this process has shown its own windows. */
  publishAgentEvent(event: EngineEvent): void {
    if (!this.#started || !isRemoteRenderEvent(event)) return;
    const owner = 'sessionId' in event && event.sessionId ? this.resolveSessionOwner?.(event.sessionId) : undefined;
    this.#publish({ kind: 'agent', projectId: owner?.projectId ?? '', threadId: owner?.threadId ?? '', event });
  }

  publishThreadChange(batch: ThreadChangeBatch): void {
    if (!this.#started || !batch.id) return;
    if ([batch.rows, batch.drafts, batch.messages, batch.deleted].every((list) => list.length === 0)) return;
    this.#publish({ kind: 'threads', batch });
  }

  /** Another instance gave a sign of life: one that did not answer so far may listen by now. */
  retryPeers(): void {
    if (this.#redials.size === 0) return;
    // Forgets the waits and the failure counts, so the peers are dialled at once and a new failure
    // starts from the shortest wait.
    this.#redials.clear();
    void this.#reconcilePeers();
  }

  /** Brings the links in line with the instances that live now. */
  async #reconcilePeers(): Promise<void> {
    if (!this.#started) return;
    const live = await this.#livePids();
    // An unknown membership leaves the links as they are. The flag is read again because `stop`
    // may have run during the wait.
    if (!live || !this.#started) return;
    const peers = live.filter((pid) => pid !== this.#pid);
    this.#foundPeer = peers.length > 0;
    if (!this.#foundPeer) {
      await this.#closeEverything();
      return;
    }
    // This is where redialling ends for an instance that is gone from the live list.
    for (const pid of this.#redials.keys()) {
      if (!peers.includes(pid) && !this.#peers.has(pid) && !this.#dialing.has(pid)) this.#redials.delete(pid);
    }
    // A failure to listen is logged and doesn't reject, so the dials below still go out.
    await this.#ensureServer();
    // Only the lower process id of a pair dials, so that the two share one link.
    for (const pid of peers) if (pid > this.#pid) void this.#dial(pid);
  }

  async #livePids(): Promise<readonly number[] | undefined> {
    try {
      return await this.#options.liveInstancePids();
    } catch {
      return undefined;
    }
  }

  #publish(content: object): void {
    // Without a link the content is dropped; the probe only helps later ones.
    if (this.#links.size === 0) {
      this.#probe();
      return;
    }
    // Both kinds of frame share this counter. It rises even for a frame that turns out too long,
    // which is harmless, as receivers accept gaps.
    this.#seq += 1;
    const line = Buffer.from(
      `${JSON.stringify({ v: BUS_PROTOCOL_VERSION, from: this.#pid, seq: this.#seq, ...content })}\n`,
    );
    // A longer line would make every receiver drop the link.
    if (line.length > MAX_FRAME_BYTES) return;
    // The backlog is measured before the write, so a link just under 1 MiB can still take a frame
    // of up to 4 MiB.
    for (const link of this.#links) if (link.writableLength <= MAX_BACKLOG_BYTES) link.write(line);
  }

  #probe(): void {
    // Once a peer is known, the redial timer looks after it and publishing need not ask. Otherwise
    // the gate keeps a stream of events from reading the membership each time.
    if (this.#foundPeer || Date.now() - this.#probedAt < RECONCILE_PROBE_GATE_MS) return;
    this.#probedAt = Date.now();
    void this.#reconcilePeers();
  }

  #resetProbe(): void {
    this.#probedAt = 0;
    this.#foundPeer = false;
  }

  #ensureServer(): Promise<void> {
    // Overlapping reconciles wait for the same attempt. A failure clears the field, so the next
    // reconcile tries again.
    this.#listening ??= this.#listen().catch((error: unknown) => {
      this.#options.log.dev('Cross-instance bus listener unavailable:', error);
      this.#listening = undefined;
    });
    return this.#listening;
  }

  async #listen(): Promise<void> {
    const endpoint = instanceBusEndpoint(this.#options.directory, this.#pid);
    if (process.platform !== 'win32') {
      await securePrivateFolder(endpoint);
      // A socket file left by an earlier process with this id would make `listen` fail.
      await rm(endpoint, { force: true });
    }
    const server = createServer((socket) => this.#attachLink(socket));
    const { promise, resolve, reject } = Promise.withResolvers<void>();
    server.once('error', reject);
    server.listen(endpoint, resolve);
    server.unref();
    await promise;
    if (process.platform !== 'win32') await chmod(endpoint, 0o600);
    // Needed for as long as the server lives: an `error` event without a listener would be thrown.
    // The handler above only serves the start.
    server.on('error', (error) => {
      this.#options.log.dev('Cross-instance bus listener error:', error);
      void this.#closeServer();
    });
    this.#server = server;
    // If `stop` ran while the server was starting, it found no server to close, so that is done
    // here.
    if (!this.#started) await this.#closeServer();
  }

  async #closeServer(): Promise<void> {
    const server = this.#server;
    this.#server = undefined;
    this.#listening = undefined;
    if (!server) return;
    // Ends only the accepting of new connections; open links are destroyed in `#closeEverything`.
    server.close();
    if (process.platform !== 'win32')
      await rm(instanceBusEndpoint(this.#options.directory, this.#pid), { force: true }).catch(() => undefined);
  }

  async #closeEverything(): Promise<void> {
    // Emptied along with `#dialing` before the sockets report their close, so that their handlers
    // find no entry and don't plan a redial.
    this.#peers.clear();
    for (const link of this.#links) link.destroy();
    this.#dialing.clear();
    this.#redials.clear();
    this.#highestSeq.clear();
    await this.#closeServer();
  }

  async #dial(pid: number): Promise<void> {
    if (!this.#started || this.#peers.has(pid) || this.#dialing.has(pid)) return;
    // A process id without a record counts as due at once. One still waiting only gets the timer
    // set for the rest of its wait.
    const wait = (this.#redials.get(pid)?.nextAttemptAt ?? 0) - Date.now();
    if (wait > 0) {
      this.#scheduleRedial(wait);
      return;
    }
    // Set before the first `await`, or a second reconcile could pass the check above in the
    // meantime.
    this.#dialing.add(pid);
    const endpoint = instanceBusEndpoint(this.#options.directory, pid);
    try {
      if (process.platform !== 'win32') await securePrivateFolder(endpoint);
    } catch {
      this.#dialing.delete(pid);
      this.#retryLater(pid);
      return;
    }
    const socket = connect(endpoint);
    socket.unref();
    socket.once('connect', () => {
      this.#dialing.delete(pid);
      this.#redials.delete(pid);
      if (!this.#started) {
        socket.destroy();
        return;
      }
      this.#peers.set(pid, socket);
      this.#attachLink(socket);
    });
    // A failed connection reports an error and then closes; a lost one may only close.
    socket.on('error', () => socket.destroy());
    socket.once('close', () => {
      // True when the socket closes before it ever connected, as a successful connect has already
      // removed the id.
      const attempted = this.#dialing.delete(pid);
      // Compares the socket too, so that the late close of an old one doesn't remove its
      // successor.
      const lost = this.#peers.get(pid) === socket && this.#peers.delete(pid);
      if (attempted || lost) this.#retryLater(pid);
    });
  }

  /** Never gives up: a starting instance listens long after its process id is known. */
  #retryLater(pid: number): void {
    if (!this.#started) return;
    const failures = (this.#redials.get(pid)?.failures ?? 0) + 1;
    // Doubles with each failure up to the limit: by default 250, 500, 1000, 2000, 4000 and then
    // 5000 ms.
    const wait = Math.min(this.#redial.baseDelayMs * 2 ** (failures - 1), this.#redial.maxDelayMs);
    this.#redials.set(pid, { failures, nextAttemptAt: Date.now() + wait });
    this.#scheduleRedial(wait);
  }

  #scheduleRedial(delayMs: number): void {
    if (!this.#started) return;
    const dueAt = Date.now() + Math.max(0, delayMs);
    // One timer serves all peers and keeps the earliest time. When it fires, peers not yet due set
    // it again through `#dial`.
    if (this.#timer && this.#timer.dueAt <= dueAt) return;
    clearTimeout(this.#timer?.handle);
    const handle = setTimeout(
      () => {
        this.#timer = undefined;
        void this.#reconcilePeers();
      },
      Math.max(0, delayMs),
    );
    handle.unref();
    this.#timer = { handle, dueAt };
  }

  #attachLink(socket: Socket): void {
    if (this.#links.has(socket)) return;
    socket.unref();
    socket.setNoDelay(true);
    this.#links.add(socket);
    // Lets publishing probe at once should this link be lost, without waiting for the gate.
    this.#resetProbe();
    // One reader for each socket, as it holds the unfinished line between two chunks.
    const reader = new LineReader({ maxBytes: MAX_FRAME_BYTES });
    socket.on('data', (bytes: Buffer) => {
      try {
        for (const line of reader.push(bytes)) if (line !== '') this.#deliver(line);
      } catch {
        // A stream that can't be split into lines any more is given up; the side that dialled will
        // dial again.
        socket.destroy();
      }
    });
    socket.on('error', () => socket.destroy());
    socket.once('close', () => {
      this.#links.delete(socket);
      // An instance that comes back under the same process id counts from 1 again, and its frames
      // would pass for old ones.
      if (this.#links.size === 0) this.#highestSeq.clear();
      if (this.#started) this.#options.onLinkLost();
    });
  }

  #deliver(line: string): void {
    const frame = parseFrame(line, this.#pid);
    if (!frame) return;
    const { from, seq } = frame.kind === 'agent' ? frame.remote : frame;
    // 0 stands for a frame without a number, which is delivered without this check.
    if (seq > 0) {
      // After 7, a 5 or another 7 is dropped and a 9 passes.
      if (seq <= (this.#highestSeq.get(from) ?? 0)) return;
      this.#highestSeq.set(from, seq);
    }
    if (frame.kind === 'agent') this.#tell(this.#eventListeners, frame.remote, 'Cross-instance event listener failed:');
    else this.#tell(this.#batchListeners, frame.batch, 'Cross-instance thread listener failed:');
  }

  #tell<T>(listeners: Set<(value: T) => void>, value: T, failure: string): void {
    for (const listener of listeners) {
      // Caught for each listener, so that one failure neither keeps the value from the others nor
      // reaches the data handler, which would close the link.
      try {
        listener(value);
      } catch (error) {
        this.#options.log.error(failure, error);
      }
    }
  }
}
