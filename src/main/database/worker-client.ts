/*
 * Queues database requests and passes them to one worker thread, one at a time. A request is put
 * in the interactive or the background queue, `#pump` posts the next one when nothing is in
 * flight, and the matching response resolves the caller's promise and pumps again. If the thread
 * fails or exits, everything outstanding is answered with a failure, and after an exit a new
 * thread is started following a growing delay. `start()` has to come first: without a thread,
 * requests are answered as unavailable and not kept for later.
 */
import { Worker } from 'node:worker_threads';
import { setTimeout as sleep } from 'node:timers/promises';
import { errorText } from '../../lib/error-text.ts';
import type { AgentMessage } from '../../lib/types/agent-message.ts';
import type { SqlValue, Statement } from '../../lib/types/database.ts';
import { entryUrl } from '../entry-url.ts';
import type { Log } from '../base/logger.ts';
import type { HistoryAppend } from './repositories/history-repo.ts';
import { shortSql } from './slow-statements.ts';
import type {
  FtsAction,
  RequestMessage,
  WorkerAnswer,
  WorkerKind,
  WorkerLane,
  WorkerMessage,
  WorkerRequest,
  WorkerStartData,
} from './worker-protocol.ts';

/**
 * A job that takes exactly this long is already reported.
 */
const SLOW_JOB_MS = 250;
/**
 * One limit for the whole shutdown, shared by the wait for the answer and the wait for the exit.
 */
const SHUTDOWN_TIMEOUT_MS = 5_000;
/** Twice as long after each further death: whatever it died of may be there still. */
const RESTART_DELAY_MS = 1_000;
/**
 * The delay runs 1 s, 2 s, 4 s and so on to 512 s; the next doubling would give 1,024 s and is cut
 * to 600 s.
 */
const MAX_RESTART_DELAY_MS = 600_000;
const UNAVAILABLE = 'Database maintenance worker unavailable';

/** Nobody waits on these, and several of them read the whole file. */
const BACKGROUND_KINDS = new Set<WorkerKind>([
  'integrity',
  'backup',
  'vacuum',
  'fts',
  'forget-words',
  'retention',
  'recover-to',
  'health',
]);

/** The part of a worker thread that the client uses. */
export interface WorkerThread {
  postMessage(message: unknown): void;
  on(event: 'message', listener: (message: WorkerMessage) => void): unknown;
  on(event: 'error', listener: (error: unknown) => void): unknown;
  on(event: 'exit', listener: (code: number) => void): unknown;
  /** Whether the thread keeps the process alive. */
  ref(): void;
  unref(): void;
  terminate(): Promise<unknown>;
}

/**
 * Passed to the constructor, so that a test can supply a thread of its own.
 */
export type CreateWorker = (startData: WorkerStartData) => WorkerThread;

export const createDatabaseWorkerThread: CreateWorker = (workerData) =>
  new Worker(entryUrl('./database/database-worker.ts'), { workerData, name: 'database' });

/**
 * A request on its way from a queue to the thread. It leaves its queue before it is sent or
 * answered, so it is completed once.
 */
interface Entry {
  id: number;
  request: WorkerRequest;
  lane: WorkerLane;
  /**
   * Zero until the request is posted, so time spent in the queue does not count as slowness.
   */
  began: number;
  complete(answer: WorkerAnswer): void;
}

/**
 * A lane given with the request wins over its kind: an `execute` marked as background waits, while
 * one without a lane is interactive.
 */
export function laneFor(request: WorkerRequest): WorkerLane {
  if ('lane' in request && request.lane) return request.lane;
  return BACKGROUND_KINDS.has(request.kind) ? 'background' : 'interactive';
}

/** Drives one worker thread: one request at a time, background ones only while no interactive one waits. */
export class DatabaseWorker {
  readonly #startData: WorkerStartData;
  readonly #logger: Log;
  readonly #createWorker: CreateWorker;
  readonly #interactive: Entry[] = [];
  readonly #background: Entry[] = [];
  #thread: WorkerThread | undefined;
  /**
   * Settles when the thread started last has exited; resolved from the beginning, so there is
   * nothing to wait for before the first start.
   */
  #exited: Promise<void> = Promise.resolve();
  #inFlight: Entry | undefined;
  /**
   * Goes on counting across restarts, so a late response of an earlier thread cannot match a newer
   * request.
   */
  #nextId = 1;
  /**
   * Grows with each unexpected exit and is not set back by a restart that succeeds.
   */
  #restartDelay = RESTART_DELAY_MS;
  #restart: NodeJS.Timeout | undefined;
  /**
   * Set by `shutdown`, so that the exit it causes does not lead to a restart.
   */
  #isEnding = false;

  constructor(startData: WorkerStartData, logger: Log, createWorker: CreateWorker = createDatabaseWorkerThread) {
    this.#startData = startData;
    this.#logger = logger;
    this.#createWorker = createWorker;
  }

  start(): void {
    if (this.#thread) return;
    this.#isEnding = false;
    try {
      // Stored in `#thread` only once all handlers are attached. The handlers compare against that
      // field, so events of a thread that was replaced leave the current one alone.
      const thread = this.#createWorker(this.#startData);
      thread.unref();
      const exited = Promise.withResolvers<void>();
      thread.on('message', (message) => this.#handleMessage(message));
      thread.on('error', (error) => {
        this.#logger.error('Database maintenance worker failed', { error: errorText(error) });
        // Answers the callers at once but keeps `#thread`, which is cleared by the exit that
        // follows an error.
        if (thread === this.#thread) this.#rejectAll();
      });
      thread.on('exit', (code) => {
        // Comes before the check below, since a shutdown may be waiting for this exit even if the
        // thread is no longer the current one.
        exited.resolve();
        if (thread !== this.#thread) return;
        if (code !== 0) this.#logger.error('Database maintenance worker exited unexpectedly', { code });
        // Cleared before the callers are answered, so one that asks again finds no thread and gets
        // its failure at once.
        this.#thread = undefined;
        this.#rejectAll();
        if (this.#isEnding) return;
        // Much can't be done without it, backups for one.
        this.#restart = setTimeout(() => this.start(), this.#restartDelay).unref();
        this.#restartDelay = Math.min(2 * this.#restartDelay, MAX_RESTART_DELAY_MS);
      });
      this.#thread = thread;
      this.#exited = exited.promise;
      this.#logger.dev('Database maintenance worker started', { path: this.#startData.dbPath });
    } catch (error) {
      this.#logger.error('Failed to start database maintenance worker', { error: errorText(error) });
    }
  }

  isRunning(): boolean {
    return this.#thread !== undefined;
  }

  /** Never rejects: a worker that is gone answers `ok: false`. */
  request<R extends WorkerRequest>(request: R): Promise<WorkerAnswer<R['kind']>> {
    const { promise, resolve } = Promise.withResolvers<WorkerAnswer>();
    // Nothing is queued while the thread is down, so callers do not hang through a restart delay
    // that can reach ten minutes.
    if (this.#thread) {
      const entry: Entry = { id: this.#nextId++, request, lane: laneFor(request), began: 0, complete: resolve };
      (entry.lane === 'interactive' ? this.#interactive : this.#background).push(entry);
      this.#pump();
    } else {
      resolve(unavailable(request));
    }
    // The worker answers with the kind it was asked for.
    return promise as Promise<WorkerAnswer<R['kind']>>;
  }

  passiveCheckpoint() {
    return this.request({ kind: 'checkpoint', mode: 'passive' });
  }

  truncateCheckpoint() {
    return this.request({ kind: 'checkpoint', mode: 'truncate' });
  }

  integrityCheck(quick: boolean) {
    return this.request({ kind: 'integrity', quick });
  }

  sizeTelemetry() {
    return this.request({ kind: 'size-telemetry' });
  }

  backup(targetPath: string) {
    return this.request({ kind: 'backup', targetPath });
  }

  restore(sourcePath: string) {
    return this.request({ kind: 'restore', sourcePath });
  }

  fullVacuum() {
    // The request type demands a page count for either mode; a full vacuum passes zero.
    return this.request({ kind: 'vacuum', mode: 'full', pages: 0 });
  }

  incrementalVacuum(pages: number) {
    return this.request({ kind: 'vacuum', mode: 'incremental', pages });
  }

  fts(action: FtsAction) {
    return this.request({ kind: 'fts', action });
  }

  forgetWords(forMs: number) {
    return this.request({ kind: 'forget-words', forMs });
  }

  runRetention() {
    return this.request({ kind: 'retention' });
  }

  recoverTo(targetPath: string) {
    return this.request({ kind: 'recover-to', targetPath });
  }

  healthCheck() {
    return this.request({ kind: 'health' });
  }

  query(sql: string, params: SqlValue[], maxRows: number, lane?: WorkerLane, inParts = false) {
    return this.request({ kind: 'query', sql, params, maxRows, lane, inParts });
  }

  queryMessages(sql: string, params: SqlValue[], maxRows: number, includeTransport: boolean) {
    return this.request({ kind: 'query-messages', sql, params, maxRows, includeTransport });
  }

  queryUserMessages(sql: string, params: SqlValue[], maxRows: number) {
    return this.request({ kind: 'query-user-messages', sql, params, maxRows });
  }

  queryCheckpointSummaries(sql: string, params: SqlValue[], maxRows: number) {
    return this.request({ kind: 'checkpoint-summaries', sql, params, maxRows });
  }

  syncProviderDeltas(threadId: string, sessionId: string, messages: AgentMessage[]) {
    return this.request({ kind: 'sync-provider-deltas', threadId, sessionId, messages });
  }

  exportTranscript(threadId: string, includeTrace: boolean, destinationPath: string) {
    return this.request({ kind: 'export-transcript', threadId, includeTrace, destinationPath });
  }

  execute(sql: string, params: SqlValue[], lane?: WorkerLane) {
    return this.request({ kind: 'execute', sql, params, lane });
  }

  transaction(statements: Statement[], lane?: WorkerLane) {
    return this.request({ kind: 'transaction', statements, lane });
  }

  appendHistory(entry: HistoryAppend) {
    return this.request({ kind: 'history-append', ...entry });
  }

  async shutdown(): Promise<void> {
    // Set before the request is sent, because the thread may exit while its answer is still being
    // awaited.
    this.#isEnding = true;
    // A restart that is already planned would otherwise bring up a new thread after the shutdown.
    clearTimeout(this.#restart);
    const thread = this.#thread;
    if (!thread) return;
    const timeout = new AbortController();
    // Unreferenced, so the limit alone does not hold the process open. Aborting it rejects the
    // sleep, and the catch turns that into a value so that no rejection goes unhandled.
    const timedOut = sleep(SHUTDOWN_TIMEOUT_MS, 'timeout', { ref: false, signal: timeout.signal }).catch(
      () => 'timeout',
    );
    // The shutdown request is interactive: it waits for the job in flight and for interactive ones
    // queued earlier, but overtakes all background work.
    await Promise.race([this.request({ kind: 'shutdown' }), timedOut]);
    const ended = await Promise.race([this.#exited, timedOut]);
    timeout.abort();
    if (ended === 'timeout') {
      this.#logger.dev('Database maintenance worker did not exit cleanly; force-terminating');
      await thread.terminate().catch(() => undefined);
    }
    if (this.#thread === thread) this.#thread = undefined;
    // Background requests that the shutdown overtook are still queued here and get their failure
    // now.
    this.#rejectAll();
  }

  /**
   * Loops because an entry that cannot be sent is answered on the spot and leaves the slot free
   * for the next.
   */
  #pump(): void {
    while (!this.#inFlight) {
      // The background queue is touched only when the interactive one is empty, so steady
      // interactive work can hold it back for any length of time.
      const entry = this.#interactive.shift() ?? this.#background.shift();
      if (!entry) return;
      if (!this.#thread) {
        entry.complete(unavailable(entry.request));
        continue;
      }
      entry.began = performance.now();
      this.#inFlight = entry;
      try {
        // An idle thread lets the process end, one that owes an answer does not.
        this.#thread.ref();
        this.#thread.postMessage({ type: 'request', id: entry.id, request: entry.request } satisfies RequestMessage);
      } catch (error) {
        // Posting throws for a value that cannot be cloned. Only this request fails then; the slot
        // is freed and the loop goes on.
        this.#inFlight = undefined;
        entry.complete(failed(entry.request, errorText(error)));
      }
    }
  }

  #handleMessage(message: WorkerMessage): void {
    if (message.type === 'log') {
      this.#logger[message.level === 'error' ? 'error' : 'info'](`Database maintenance: ${message.message}`);
      return;
    }
    const entry = this.#inFlight;
    // Drops a response whose request was already answered as unavailable. Completing whatever is
    // in flight instead would hand one caller the result of another.
    if (entry?.id !== message.id) return;
    this.#reportSlowJob(entry);
    this.#inFlight = undefined;
    // After the shutdown answer the thread stays referenced, so the process waits for it to exit.
    if (entry.request.kind !== 'shutdown') this.#thread?.unref();
    entry.complete(message.result);
    // Runs before the caller's code continues, as a promise resumes its waiters later. A queued
    // background job can therefore start ahead of the request that caller makes next.
    this.#pump();
  }

  #reportSlowJob({ request, lane, began }: Entry): void {
    const elapsed = performance.now() - began;
    if (elapsed < SLOW_JOB_MS) return;
    this.#logger.info('Slow database worker job', {
      kind: request.kind,
      lane,
      durationMs: Math.round(elapsed),
      queued: this.#interactive.length + this.#background.length,
      ...('sql' in request ? { sql: shortSql(request.sql) } : {}),
    });
  }

  #rejectAll(): void {
    // The slot and both queues are emptied before anyone is answered, so no entry can be completed
    // again by a later exit or response.
    const inFlight = this.#inFlight;
    this.#inFlight = undefined;
    const waiting = [...this.#interactive.splice(0), ...this.#background.splice(0)];
    // Only the request in flight is marked as `unanswered`. Those still queued never reached the
    // thread, so they can be repeated elsewhere without taking effect twice.
    inFlight?.complete({ ...unavailable(inFlight.request), unanswered: true });
    for (const entry of waiting) entry.complete(unavailable(entry.request));
  }
}

function unavailable(request: WorkerRequest): WorkerAnswer {
  return failed(request, UNAVAILABLE);
}

function failed({ kind }: WorkerRequest, error: string): WorkerAnswer {
  return { kind, ok: false, error };
}
