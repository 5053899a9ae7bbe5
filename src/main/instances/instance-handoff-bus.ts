/*
 * Carries handoff requests and answers between processes as JSON files in one shared folder. The
 * asking side writes a request file and keeps its promise in a map of pending ones; the process it
 * names finds the file in a drain, hands it to its listeners, and answers with a second file. The
 * promise settles with that answer, or with a refusal made here on timeout, failed write or stop.
 * A folder watch triggers the drains, and a poll backs it up while peers are present or answers
 * are due. Drains do nothing before start().
 */
import { type FSWatcher, mkdirSync, readdirSync, readFileSync, rmSync, statSync, watch } from 'node:fs';
import { join } from 'node:path';
import { writeJson } from '../base/stored-files.ts';
import {
  type HandoffAnswer,
  type HandoffOperation,
  type HandoffRequest,
  type HandoffStatus,
  parseHandoffAnswer,
  parseHandoffRequest,
} from './handoff-message.ts';
import { type Log, Logger } from '../base/logger.ts';

export const HANDOFF_TIMEOUT_MS = 30_000;
/** Older files are what crashed processes left. */
const HANDOFF_TTL_MS = 300_000;
const HANDOFF_POLL_MS = 2_000;
const REQUEST_SUFFIX = '.req.json';
const ACK_SUFFIX = '.ack.json';
/**
 * Bounds the memory for ids already handed out: the 513th id pushes out the first.
 */
const MAX_SEEN_REQUESTS = 512;

interface InstanceHandoffBusOptions {
  /** The folder that all instances on a configuration root share. */
  directory: string;
  pid?: number;
  log?: Log;
  /** Shorter waits, for tests. */
  timeoutMs?: number;
  pollMs?: number;
}

interface PendingRequest {
  settle(answer: HandoffAnswer): void;
  timer: ReturnType<typeof setTimeout>;
}

/**
 * How one instance asks another to let a thread go: by small files in one folder. They carry names and a verdict; who runs a
 * turn stands in the database.
 */
export class InstanceHandoffBus {
  readonly localPid: number;
  readonly #directory: string;
  readonly #log: Log;
  readonly #timeoutMs: number;
  readonly #pollMs: number;
  /**
   * Keyed by request id. An entry leaves in #settle, which is what keeps a late answer or timer
   * from settling it again.
   */
  readonly #pending = new Map<string, PendingRequest>();
  readonly #listeners = new Set<(request: HandoffRequest) => void>();
  /**
   * A request file stays in the folder until it is answered, so later drains meet it again; these
   * ids keep it from the listeners then.
   */
  readonly #seen = new Set<string>();
  #started = false;
  #peersPresent = false;
  #counter = 0;
  #watcher: FSWatcher | undefined;
  #poll: ReturnType<typeof setInterval> | undefined;

  constructor({
    directory,
    pid = process.pid,
    log = Logger,
    timeoutMs = HANDOFF_TIMEOUT_MS,
    pollMs = HANDOFF_POLL_MS,
  }: InstanceHandoffBusOptions) {
    this.#directory = directory;
    this.localPid = pid;
    this.#log = log;
    this.#timeoutMs = timeoutMs;
    this.#pollMs = pollMs;
  }

  start(): void {
    if (this.#started) return;
    this.#started = true;
    try {
      mkdirSync(this.#directory, { recursive: true, mode: 0o700 });
      // The folder has to exist before it can be watched. A watch that is not persistent does not
      // keep the process alive.
      this.#watcher = watch(this.#directory, { persistent: false }, () => this.#drain());
      // An error event without a listener would be thrown. With the watch closed, the poll still
      // finds the files.
      this.#watcher.on('error', () => this.#watcher?.close());
    } catch (error) {
      this.#log.dev('Cross-instance handoff watcher unavailable:', error);
    }
    // Files that were written before the watch began raise no event.
    this.#drain();
  }

  stop(): void {
    // Cleared first, so that #updatePoll stops the timer and the settling below cannot start it
    // again while other requests are still pending.
    this.#started = false;
    this.#updatePoll();
    this.#watcher?.close();
    this.#watcher = undefined;
    for (const requestId of this.#pending.keys()) {
      this.#remove(requestId + REQUEST_SUFFIX);
      // The pending entry does not hold its target, hence the 0.
      this.#settle(this.#refusal(requestId, 0, 'This instance is shutting down.'));
    }
  }

  /** Never rejects: what goes wrong on the way is a refusal too. */
  request(
    targetPid: number,
    projectId: string,
    threadId: string,
    operation: HandoffOperation = 'release-run',
    lockToken?: string,
  ): Promise<HandoffAnswer> {
    const createdAt = Date.now();
    // Also the stem of both file names. The first request of process 410 at time 5000 is
    // 410-5000-1, and the counter tells apart two made in the same millisecond.
    const requestId = `${this.localPid}-${createdAt}-${(this.#counter += 1)}`;
    const request: HandoffRequest = {
      requestId,
      requesterPid: this.localPid,
      targetPid,
      projectId,
      threadId,
      createdAt,
      ...(operation !== 'release-run' && { operation }),
      ...(lockToken !== undefined && { lockToken }),
    };
    return new Promise((resolve) => {
      const timer = setTimeout(() => {
        // Nobody must act on it any more.
        this.#remove(requestId + REQUEST_SUFFIX);
        this.#settle(this.#refusal(requestId, targetPid, 'The instance running this thread did not respond in time.'));
      }, this.#timeoutMs).unref();
      // Registered before the write, because a drain may meet the answer before the write reports
      // back, and #takeAnswer passes over ids that are not pending.
      this.#pending.set(requestId, { settle: resolve, timer });
      this.#updatePoll();
      // Once the request is written, one direct look for the answer covers a lost event.
      writeJson(this.#pathOf(requestId + REQUEST_SUFFIX), request).then(
        () => this.#takeAnswer(requestId + ACK_SUFFIX),
        (error: unknown) => {
          this.#log.dev('Cross-instance handoff request could not be written:', error);
          this.#settle(this.#refusal(requestId, targetPid, 'The transfer request could not be delivered.'));
        },
      );
    });
  }

  /** Answers a request that a listener was handed. */
  async respond(
    { requestId, requesterPid, targetPid }: HandoffRequest,
    status: HandoffStatus,
    reason?: string,
    details?: object,
  ): Promise<void> {
    const answer: HandoffAnswer = {
      requestId,
      requesterPid,
      targetPid,
      status,
      createdAt: Date.now(),
      ...(reason !== undefined && { reason }),
      ...(details && { details }),
    };
    try {
      await writeJson(this.#pathOf(requestId + ACK_SUFFIX), answer);
    } catch (error) {
      this.#log.dev('Cross-instance handoff ack could not be written:', error);
    }
    // Comes after the answer is written. It also runs when that write failed, and then the asking
    // side waits until its timeout.
    this.#remove(requestId + REQUEST_SUFFIX);
  }

  /** Each request to this process comes once; those that came before any listener wait. */
  onRequest(listener: (request: HandoffRequest) => void): () => void {
    // Adding a listener does not look into the folder; waiting requests reach it with the next
    // drain.
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  }

  /** Without others nobody looks into the folder. */
  setPeerInstancesPresent(present: boolean): void {
    this.#peersPresent = present;
    this.#updatePoll();
  }

  hasPendingHandoff(): boolean {
    return this.#pending.size > 0;
  }

  /** News of a change in the folder can get lost; this only makes it late. */
  #updatePoll(): void {
    if (this.#started && (this.#peersPresent || this.#pending.size > 0)) {
      this.#poll ??= setInterval(() => {
        this.#drain();
        this.#sweep();
      }, this.#pollMs).unref();
    } else {
      clearInterval(this.#poll);
      this.#poll = undefined;
    }
  }

  #drain(): void {
    if (!this.#started) return;
    for (const name of this.#fileNames()) {
      if (name.endsWith(REQUEST_SUFFIX)) this.#takeRequest(name);
      if (name.endsWith(ACK_SUFFIX)) this.#takeAnswer(name);
    }
  }

  #takeRequest(name: string): void {
    // Leaves before the id is noted, so the request is still new to a later drain.
    if (this.#listeners.size === 0) return;
    const request = parseHandoffRequest(this.#read(name));
    // An unusable file yields no pid and fails the comparison too. Requests to other processes
    // stay where they are.
    if (request?.targetPid !== this.localPid || this.#seen.has(request.requestId)) return;
    this.#seen.add(request.requestId);
    // A set iterates in the order of insertion, so its first element is the oldest.
    const [oldest] = this.#seen;
    if (this.#seen.size > MAX_SEEN_REQUESTS && oldest !== undefined) this.#seen.delete(oldest);
    for (const listener of this.#listeners) {
      try {
        listener(request);
      } catch (error) {
        this.#log.error('Cross-instance handoff listener failed:', error);
      }
    }
  }

  #takeAnswer(name: string): void {
    if (this.#pending.size === 0) return;
    const answer = parseHandoffAnswer(this.#read(name));
    // An answer that comes after its request has timed out is left for the sweep.
    if (answer?.requesterPid !== this.localPid || !this.#pending.has(answer.requestId)) return;
    this.#remove(name);
    this.#settle(answer);
  }

  /**
   * Shared end of answers, timeouts, failed writes and shutdown. The entry goes before the poll is
   * reconsidered, so the last one to settle can stop it; an unknown id changes nothing.
   */
  #settle(answer: HandoffAnswer): void {
    const pending = this.#pending.get(answer.requestId);
    this.#pending.delete(answer.requestId);
    clearTimeout(pending?.timer);
    this.#updatePoll();
    pending?.settle(answer);
  }

  #refusal(requestId: string, targetPid: number, reason: string): HandoffAnswer {
    return { requestId, requesterPid: this.localPid, targetPid, status: 'refused', reason, createdAt: Date.now() };
  }

  #sweep(): void {
    for (const name of this.#fileNames()) {
      // A file that vanished since the listing counts as infinitely new and is passed over; one
      // last modified 301 seconds ago is removed.
      const modified = statSync(this.#pathOf(name), { throwIfNoEntry: false })?.mtimeMs ?? Infinity;
      if (Date.now() - modified > HANDOFF_TTL_MS) this.#remove(name);
    }
  }

  #fileNames(): string[] {
    try {
      return readdirSync(this.#directory);
    } catch {
      return [];
    }
  }

  /** Empty when it is gone: several processes clear the folder. */
  #read(name: string): string {
    try {
      return readFileSync(this.#pathOf(name), 'utf8');
    } catch {
      return '';
    }
  }

  #remove(name: string): void {
    try {
      rmSync(this.#pathOf(name), { force: true });
    } catch {
      // The sweep tries again.
    }
  }

  #pathOf(name: string): string {
    return join(this.#directory, name);
  }
}
