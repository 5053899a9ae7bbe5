/*
 * Defines the messages that pass between the client of the database worker and its thread.
 * `WorkerOperations` is the one table of request kinds, and the request, outcome and answer types
 * are derived from it, so a new kind starts there and then needs a branch in the server. A request
 * travels in a `RequestMessage` with an id, and its response returns the same id with the answer.
 * Log messages belong to no request.
 */
import type { AgentMessage, ProviderDeltaOutcome, UserMessageSummary } from '../../lib/types/agent-message.ts';
import type { Row, SqlValue, Statement } from '../../lib/types/database.ts';
import type { CheckpointSummaries } from './checkpoint-summary.ts';
import type { HistoryAppend } from './repositories/history-repo.ts';

export interface WorkerStartData {
  dbPath: string;
  backupDir: string;
  /** Whether the worker runs the periodic maintenance. */
  maintenanceEnabled: boolean;
  /** Log rows older than this many days are deleted by `retention`. */
  retentionDays: number;
  /**
   * Handed on when the worker opens its database connection.
   */
  readOnly: boolean;
}

/**
 * Interactive requests are sent before background ones, whatever the order in which they were
 * asked.
 */
export type WorkerLane = 'interactive' | 'background';

/**
 * The part that all reading requests share: the statement, its parameters in order and a limit on
 * rows.
 */
interface Query {
  sql: string;
  params: SqlValue[];
  maxRows: number;
  /** Read by the client, which orders its queue by it. */
  lane?: WorkerLane;
}

/**
 * Sent on its own as the answer to `size-telemetry` and as the details of a health answer.
 */
export interface SizeFigures {
  dbBytes: number;
  walBytes: number;
  shmBytes: number;
  pageSize: number;
  pageCount: number;
  freelistPages: number;
  journalMode: string;
  schemaVersion: string;
}

export type FtsAction = 'optimize' | 'rebuild' | 'integrity-check';
export type RestoreFailure = 'source_invalid' | 'verify_failed' | 'io';
export type RecoveryFailure = 'verify_failed' | 'unrecoverable';
export type HealthStatus = 'ok' | 'corrupt' | 'full_disk' | 'error';

/** Each kind of request with its fields, and what its answer carries. */
export interface WorkerOperations {
  checkpoint: {
    request: { mode: 'passive' | 'truncate' };
    answer: { busy: number; walLogPages: number; checkpointedPages: number };
  };
  integrity: { request: { quick: boolean }; answer: { text: string } };
  'size-telemetry': { request: object; answer: SizeFigures };
  backup: { request: { targetPath: string }; answer: { path: string; sizeBytes: number } };
  /**
   * The reason is optional because a restore that succeeds has none to give.
   */
  restore: { request: { sourcePath: string }; answer: { integrityText: string; reason?: RestoreFailure } };
  vacuum: { request: { mode: 'full' | 'incremental'; pages: number }; answer: { freedPages: number } };
  fts: { request: { action: FtsAction }; answer: { action: FtsAction; details: string } };
  /** Answers whether any are left. */
  'forget-words': { request: { forMs: number }; answer: { left: boolean } };
  retention: { request: object; answer: { deleted: number } };
  'recover-to': {
    request: { targetPath: string };
    answer: { path: string; integrityText: string; incomplete: boolean; reason?: RecoveryFailure };
  };
  health: {
    request: object;
    answer: { status: HealthStatus; quickCheck: string; details: SizeFigures; message: string };
  };
  /**
   * `inParts` selects which of the server's two bounded readers runs the statement; leaving it out
   * means `readBounded`.
   */
  query: { request: Query & { inParts?: boolean }; answer: { rows: Row[]; truncated: boolean } };
  'query-messages': {
    request: Query & { includeTransport: boolean };
    answer: { messages: AgentMessage[]; truncated: boolean };
  };
  'query-user-messages': { request: Query; answer: { messages: UserMessageSummary[]; truncated: boolean } };
  'checkpoint-summaries': { request: Query; answer: CheckpointSummaries };
  'sync-provider-deltas': {
    request: { threadId: string; sessionId: string; messages: AgentMessage[] };
    answer: { result: ProviderDeltaOutcome };
  };
  'export-transcript': {
    request: { threadId: string; includeTrace: boolean; destinationPath: string };
    answer: { path: string };
  };
  /**
   * The answer has no fields of its own, so the caller learns only whether the statement
   * succeeded, not how many rows it changed.
   */
  execute: { request: { sql: string; params: SqlValue[]; lane?: WorkerLane }; answer: object };
  /**
   * Statements run in the order of the list.
   */
  transaction: { request: { statements: Statement[]; lane?: WorkerLane }; answer: object };
  'history-append': { request: HistoryAppend; answer: { sequence: number } };
  shutdown: { request: object; answer: object };
  /**
   * Answered without opening the database, so it shows only that the thread responds.
   */
  ping: { request: object; answer: object };
}

export type WorkerKind = keyof WorkerOperations;

/**
 * Maps each kind to its own object type and then joins them into a union, so that checking `kind`
 * also narrows the other fields. `WorkerRequest<'backup'>` comes out as `{ kind: 'backup' } & {
 * targetPath: string }`.
 */
export type WorkerRequest<K extends WorkerKind = WorkerKind> = {
  [Kind in K]: { kind: Kind } & WorkerOperations[Kind]['request'];
}[K];

/** What an operation answers: everything on success, what it learnt before it failed otherwise. */
export type WorkerOutcome<K extends WorkerKind> =
  | ({ ok: true; error?: undefined } & WorkerOperations[K]['answer'])
  | ({ ok: false; error: string } & Partial<WorkerOperations[K]['answer']>);

/** `unanswered`: the worker got the request and died. Whether it took effect is unknown, so it must not be repeated. */
export type WorkerAnswer<K extends WorkerKind = WorkerKind> = {
  /**
   * Keeps `kind` and result paired in the same way, so a caller that asked for one kind gets the
   * fields of that kind and must check `ok` before relying on them.
   */
  [Kind in K]: { kind: Kind; unanswered?: boolean } & WorkerOutcome<Kind>;
}[K];

/**
 * The id is chosen by the client and has to come back unchanged in the response, which is matched
 * by nothing else.
 */
export interface RequestMessage {
  type: 'request';
  id: number;
  request: WorkerRequest;
}

export type WorkerMessage =
  | { type: 'response'; id: number; result: WorkerAnswer }
  | { type: 'log'; level: 'error' | 'info'; message: string };
