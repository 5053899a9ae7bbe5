/** A value SQLite stores. Flags are 0 or 1, structured values JSON text, absent values null. */
export type SqlValue = null | number | bigint | string | Uint8Array;

/** One row, keyed by column name. */
export type Row = Record<string, SqlValue>;

export interface Statement {
  sql: string;
  params?: SqlValue[];
}

/** A read for a worker, which returns at most `maxRows` rows; 0 sets no row bound. */
export interface BoundedStatement {
  sql: string;
  params: SqlValue[];
  maxRows: number;
}

/** What a routine needs of a connection to run on the main thread and on a worker alike. */
export interface StatementExecutor {
  run(sql: string, ...params: SqlValue[]): void;
  get<T extends object = Row>(sql: string, ...params: SqlValue[]): T | undefined;
  all<T extends object = Row>(sql: string, ...params: SqlValue[]): T[];
  transaction<T>(callback: () => T): T;
}

export interface PreparedStatement {
  run(...params: SqlValue[]): { changes: number | bigint; lastInsertRowid: number | bigint };
  get(...params: SqlValue[]): Row | undefined;
  all(...params: SqlValue[]): Row[];
}

export interface WorkerReadOptions {
  /** `background` waits for every interactive read, `async` has a thread of its own. */
  lane?: 'interactive' | 'background' | 'async';
  /** The longest the caller waits. A read that takes longer answers `timedOut` and no rows. */
  deadlineMs?: number;
  /** False forbids running the read on the main thread when the worker can't. */
  allowPrimaryFallback?: boolean;
  /**
   * For callers that go on behind the last row as long as the answer is `truncated`: it is cut where it grows large. All others
   * get every row.
   */
  inParts?: boolean;
}

export interface WorkerQueryResult<T extends object = Row> {
  ok: boolean;
  rows: T[];
  /** More rows existed than were returned. */
  truncated: boolean;
  error?: string;
  timedOut?: boolean;
}

export interface WorkerWriteOptions {
  lane?: 'interactive' | 'background';
  allowPrimaryFallback?: boolean;
}

export type WorkerWriteResult = { ok: true; error?: undefined } | { ok: false; error: string; cause?: unknown };

export type HistoryAppendResult = { ok: true; sequence: number } | { ok: false; error: string };
