/*
 * Sends database work to worker threads and decides what happens when a worker cannot answer. One
 * class keeps a read-only worker and has it check the file from time to time; the other owns no
 * worker and asks its host for one at each call. If none is running or the answer is an error,
 * queries and the delta sync can do the same work on the primary connection. A missed deadline,
 * checkpoint summaries and transcript exports report failure instead, and leave the next step to
 * the caller.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { errorText } from '../../lib/error-text.ts';
import type { AgentMessage, ProviderDeltaOutcome, UserMessageSummary } from '../../lib/types/agent-message.ts';
import type {
  Row,
  SqlValue,
  StatementExecutor,
  WorkerQueryResult,
  WorkerReadOptions,
} from '../../lib/types/database.ts';
import type { CheckpointSummaries } from './checkpoint-summary.ts';
import type { Log } from '../base/logger.ts';
import { mapMessageRows, mapUserMessageRows } from './agent-message-row.ts';
import type { DamagedRowReport } from './agent-message-row.ts';
import { readBounded } from './bounded-query.ts';
import type { BoundedRows } from './bounded-query.ts';
import { MEMORY_PATH } from './database-connection.ts';
import { workerStartData } from './database-maintenance.ts';
import { runProviderDeltaSync } from './provider-delta-sync.ts';
import { DamagedDatabaseError } from './sqlite-errors.ts';
import { DatabaseWorker } from './worker-client.ts';
import type { CreateWorker } from './worker-client.ts';

const FIRST_QUICK_CHECK_MS = 10 * 60_000;
/**
 * Counted from the end of the last check, so a long check delays the next one rather than
 * overlapping it.
 */
const QUICK_CHECK_INTERVAL_MS = 86_400_000;
/** The check also fails where it could not run, or where a value breaks a rule of its table. */
export const DAMAGE_FOUND = /malformed|^\*\*\* in database|^Tree \d| in index \S+$/m;

/** Owns the worker with the read-only connection, whose reads never wait behind maintenance or writes. */
export class DatabaseAsyncReads {
  readonly #path: string;
  readonly #logger: Log;
  readonly #onDamage: (error: unknown) => void;
  readonly #createWorker: CreateWorker | undefined;
  #worker: DatabaseWorker | undefined;
  #quickCheckTimer: NodeJS.Timeout | undefined;

  constructor(path: string, logger: Log, onDamage: (error: unknown) => void, createWorker?: CreateWorker) {
    this.#path = path;
    this.#logger = logger;
    this.#onDamage = onDamage;
    this.#createWorker = createWorker;
  }

  start(): void {
    // A database in memory has no file that a second connection could open, so it gets no worker
    // here.
    if (this.#worker || this.#path === MEMORY_PATH) return;
    this.#worker = new DatabaseWorker(workerStartData(this.#path, true), this.#logger, this.#createWorker);
    this.#worker.start();
    this.#scheduleQuickCheck(this.#worker, FIRST_QUICK_CHECK_MS);
  }

  isRunning(): boolean {
    return this.#worker?.isRunning() ?? false;
  }

  getWorker(): DatabaseWorker | undefined {
    return this.#worker;
  }

  async stop(): Promise<void> {
    clearTimeout(this.#quickCheckTimer);
    const worker = this.#worker;
    // Cleared before the wait: a quick check still under way compares this field when it ends, and
    // must not set a new timer for a worker that is shutting down.
    this.#worker = undefined;
    await worker?.shutdown();
  }

  /** Reads every page of the file, so it runs here, where only reads with a deadline can queue behind it. */
  #scheduleQuickCheck(worker: DatabaseWorker, delayMs: number): void {
    // `unref` keeps a pending check from holding the process open.
    this.#quickCheckTimer = setTimeout(() => void this.#quickCheck(worker), delayMs).unref();
  }

  async #quickCheck(worker: DatabaseWorker): Promise<void> {
    const answer = await worker.integrityCheck(true);
    if (answer.ok) this.#logger.info(`Database maintenance: quick_check: ${answer.text}`);
    else this.#logger.error('Database maintenance: quick_check failed', { error: answer.error });
    // An error such as "database disk image is malformed" is passed on as damage, while "database
    // is locked" is only logged.
    if (!answer.ok && DAMAGE_FOUND.test(answer.error)) this.#onDamage(new DamagedDatabaseError(answer.error));
    if (this.#worker === worker) this.#scheduleQuickCheck(worker, QUICK_CHECK_INTERVAL_MS);
  }
}

/**
 * Workers are looked up anew at each call, so one that was started, stopped or replaced in the
 * meantime is noticed without building the queries again.
 */
export interface QueryHost {
  maintenanceWorker(): DatabaseWorker | undefined;
  asyncWorker(): DatabaseWorker | undefined;
  /** The main thread's connection. */
  primary: StatementExecutor;
}

/**
 * With `ok` false the list is empty as well, so check `ok` before taking an empty list for a
 * thread without messages.
 */
export interface MessagesResult<Message> {
  ok: boolean;
  messages: Message[];
  truncated: boolean;
  error?: string;
}

export type CheckpointSummariesResult = ({ ok: true } & CheckpointSummaries) | { ok: false; error: string };

export type TranscriptExport = { ok: true; path: string } | { ok: false; error: string };

/** Bounded reads on the workers, with the main thread's connection to fall back on. */
export class DatabaseQueries {
  readonly #host: QueryHost;
  readonly #logger: Log;
  /**
   * An arrow function in a field, since it is handed over as a bare callback and still needs
   * `this`. It serves the decoding on the main thread only.
   */
  readonly #reportDamagedRow: DamagedRowReport = (messageId, error) => {
    this.#logger.error('A stored message cannot be read and is left out', { messageId, error: errorText(error) });
  };

  constructor(host: QueryHost, logger: Log) {
    this.#host = host;
    this.#logger = logger;
  }

  /**
   * Tries the worker of the lane, then the primary connection, whose errors come back as `ok:
   * false` instead of being thrown. Take a deadline of 200 ms: an answer after 150 ms is returned,
   * an error after 150 ms leads to the primary connection unless `allowPrimaryFallback` is false,
   * and at 200 ms the caller gets `timedOut`.
   */
  async query<T extends object = Row>(
    sql: string,
    params: SqlValue[],
    maxRows: number,
    { lane, deadlineMs, allowPrimaryFallback = true, inParts }: WorkerReadOptions,
  ): Promise<WorkerQueryResult<T>> {
    const worker = this.#workerFor(lane);
    // With no worker but the fallback allowed, the read goes straight to the primary connection,
    // where neither `deadlineMs` nor `inParts` applies.
    if (!worker && !allowPrimaryFallback) return failedRead('Database worker is unavailable');
    if (worker) {
      const answer = await withDeadline(
        worker.query(sql, params, maxRows, lane === 'background' ? 'background' : 'interactive', inParts),
        deadlineMs,
      );
      // The deadline exists so that no slow answer is computed on the main thread: no fallback here.
      if (!answer) return { ...failedRead(`Database worker query exceeded ${deadlineMs} ms`), timedOut: true };
      // A row has the shape its statement gives it, which only the caller knows.
      if (answer.ok) return { ok: true, rows: answer.rows as T[], truncated: answer.truncated };
      if (!allowPrimaryFallback) return failedRead(answer.error);
      this.#logFallback('query', answer);
    }
    try {
      return { ok: true, ...this.#readOnPrimary<T>(sql, params, maxRows) };
    } catch (error) {
      return failedRead(errorText(error));
    }
  }

  /** Decoded on the worker, so that large parts never cross into the main process. */
  async queryMessages(
    sql: string,
    params: SqlValue[],
    maxRows: number,
    includeTransport: boolean,
  ): Promise<MessagesResult<AgentMessage>> {
    // Without a running worker this is undefined, which leads to the fallback just as a failed
    // answer does.
    const answer = await this.#maintenanceWorker()?.queryMessages(sql, params, maxRows, includeTransport);
    if (answer?.ok) return { ok: true, messages: answer.messages, truncated: answer.truncated };
    this.#logFallback('query-messages', answer);
    return this.#decodeOnPrimary(sql, params, maxRows, (rows) =>
      mapMessageRows(rows, includeTransport, this.#reportDamagedRow),
    );
  }

  async queryUserMessages(
    sql: string,
    params: SqlValue[],
    maxRows: number,
  ): Promise<MessagesResult<UserMessageSummary>> {
    const answer = await this.#maintenanceWorker()?.queryUserMessages(sql, params, maxRows);
    if (answer?.ok) return { ok: true, messages: answer.messages, truncated: answer.truncated };
    this.#logFallback('query-user-messages', answer);
    return this.#decodeOnPrimary(sql, params, maxRows, (rows) => mapUserMessageRows(rows, this.#reportDamagedRow));
  }

  /** Only the summaries cross into the main process. The caller decides what to do without a worker. */
  async queryCheckpointSummaries(sql: string, params: SqlValue[], maxRows: number): Promise<CheckpointSummariesResult> {
    const answer = await this.#maintenanceWorker()?.queryCheckpointSummaries(sql, params, maxRows);
    return answer?.ok
      ? { ok: true, summaries: answer.summaries, failed: answer.failed }
      : { ok: false, error: answer?.error ?? 'no maintenance worker' };
  }

  /** May run twice when a worker dies: messages that are stored already are skipped. */
  async syncProviderDeltas(
    threadId: string,
    sessionId: string,
    messages: AgentMessage[],
  ): Promise<ProviderDeltaOutcome> {
    const answer = await this.#maintenanceWorker()?.syncProviderDeltas(threadId, sessionId, messages);
    if (answer?.ok) return answer.result;
    this.#logFallback('delta sync', answer);
    // This writes through the main thread's connection. Its errors are not caught here and reject
    // the promise, unlike those of the message queries.
    return runProviderDeltaSync(this.#host.primary, threadId, sessionId, messages);
  }

  async exportTranscript(threadId: string, includeTrace: boolean, destinationPath: string): Promise<TranscriptExport> {
    const worker = this.#maintenanceWorker();
    // There is no fallback to the primary connection: the worker does the export or nobody does.
    if (!worker) return { ok: false, error: 'no maintenance worker' };
    const answer = await worker.exportTranscript(threadId, includeTrace, destinationPath);
    return answer.ok ? { ok: true, path: answer.path } : { ok: false, error: answer.error };
  }

  #decodeOnPrimary<Message>(
    sql: string,
    params: SqlValue[],
    maxRows: number,
    decode: (rows: Row[]) => Message[],
  ): MessagesResult<Message> {
    try {
      const { rows, truncated } = this.#readOnPrimary(sql, params, maxRows);
      // Decoding is inside the `try` too: if it throws, the whole read fails and no partial list
      // is returned.
      return { ok: true, messages: decode(rows), truncated };
    } catch (error) {
      return { ok: false, messages: [], truncated: false, error: errorText(error) };
    }
  }

  #logFallback(operation: string, answer: { error?: string } | undefined): void {
    // No answer means that no worker was running, which is the normal state for a database in
    // memory, so nothing is logged.
    if (answer)
      this.#logger.error(`Database worker ${operation} failed; falling back to primary connection`, {
        error: answer.error,
      });
  }

  #readOnPrimary<T extends object = Row>(sql: string, params: SqlValue[], maxRows: number): BoundedRows<T> {
    return readBounded<T>(this.#host.primary, sql, params, maxRows);
  }

  #workerFor(lane: WorkerReadOptions['lane']): DatabaseWorker | undefined {
    // Only the 'async' lane asks for the read-only worker. If that one is not running, the
    // maintenance worker takes the read, as it does for the other lanes.
    const reader = lane === 'async' ? this.#host.asyncWorker() : undefined;
    return reader?.isRunning() ? reader : this.#maintenanceWorker();
  }

  #maintenanceWorker(): DatabaseWorker | undefined {
    const worker = this.#host.maintenanceWorker();
    // A worker that exists but is not running counts as none, so callers need no check of their
    // own before they use the result.
    return worker?.isRunning() ? worker : undefined;
  }
}

function failedRead(error: string): { ok: false; rows: never[]; truncated: false; error: string } {
  return { ok: false, rows: [], truncated: false, error };
}

/** Nothing when the time is up; the work goes on and its answer is dropped. */
async function withDeadline<T>(work: Promise<T>, deadlineMs: number | undefined): Promise<T | undefined> {
  // Without a limit the caller waits for as long as the work takes.
  if (deadlineMs === undefined) return work;
  const timer = new AbortController();
  try {
    // Whichever settles first decides. If the work rejects before the deadline, the caller gets
    // that rejection. A limit that is already used up, such as -50, counts as 0.
    return await Promise.race([
      work,
      sleep(Math.max(0, deadlineMs), undefined, { signal: timer.signal }).catch(() => undefined),
    ]);
  } finally {
    // Clears the timer when the work was faster. Left running, it would keep the process alive for
    // the rest of the deadline.
    timer.abort();
  }
}
