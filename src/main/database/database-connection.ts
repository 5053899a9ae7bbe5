import { closeSync, mkdirSync, openSync } from 'node:fs';
import { dirname } from 'node:path';
import { DatabaseSync, type StatementSync } from 'node:sqlite';
import { errorCode } from '../../lib/error-code.ts';
import { errorText } from '../../lib/error-text.ts';
import { indexedText, plainText } from '../../lib/search/words.ts';
import type { PreparedStatement, Row, SqlValue, StatementExecutor } from '../../lib/types/database.ts';
import { hasRoom } from '../base/disk-space.ts';
import type { Log } from '../base/logger.ts';
import { reportSlowMainThreadOperation } from './slow-statements.ts';
import { isDiskFailure, NoRoomError } from './sqlite-errors.ts';

// The runtime has it, its published types don't yet.
declare module 'node:sqlite' {
  interface StatementSync extends Disposable {}
}

export const MEMORY_PATH = ':memory:';

/** A file keeps the vacuum mode it has when its first page is written. Set again, it would write to a file that is only looked at. */
const NEW_FILE_PRAGMAS = 'PRAGMA auto_vacuum = INCREMENTAL;';

const WRITER_PRAGMAS = `
PRAGMA journal_mode = WAL;
PRAGMA wal_autocheckpoint = 1000;
PRAGMA journal_size_limit = 67108864;
PRAGMA secure_delete = ON;
`;

const PRAGMAS = `
PRAGMA synchronous = NORMAL;
PRAGMA foreign_keys = ON;
PRAGMA busy_timeout = 5000;
PRAGMA temp_store = MEMORY;
PRAGMA cache_size = -32768;
PRAGMA mmap_size = 268435456;
`;

/** Known to the statements of every connection. */
const TEXT_FUNCTIONS = { plain_text: plainText, indexed_text: indexedText };

/** Opens a file the way every connection of the app does. */
export function openDatabaseFile(path: string, { readOnly = false } = {}): DatabaseSync {
  const handle = new DatabaseSync(path, { readOnly, timeout: 5000 });
  try {
    if (!readOnly) {
      const isNew = handle.prepare('PRAGMA page_count').get()?.page_count === 0;
      handle.exec((isNew ? NEW_FILE_PRAGMAS : '') + WRITER_PRAGMAS);
    }
    handle.exec(PRAGMAS);
    for (const [name, change] of Object.entries(TEXT_FUNCTIONS))
      handle.function(name, { deterministic: true }, (text) => change(String(text)));
  } catch (error) {
    handle.close();
    throw nameLackOfRoom(error, path);
  }
  return handle;
}

function nameLackOfRoom(error: unknown, path: string | null): unknown {
  return path && isDiskFailure(error) && !hasRoom(dirname(path)) ? new NoRoomError(error) : error;
}

/** By connection: what ran last. Understanding a statement takes longer than most answers and writes do. */
const lastStatements = new WeakMap<DatabaseSync, Map<string, StatementSync>>();
const KEPT_STATEMENTS = 128;
/** A statement holds the values of its last run. */
const LONGEST_KEPT_VALUE = 4_096;

function keptStatement(handle: DatabaseSync, sql: string): StatementSync {
  const kept = lastStatements.getOrInsertComputed(handle, () => new Map<string, StatementSync>());
  const statement = kept.get(sql) ?? handle.prepare(sql);
  kept.delete(sql);
  kept.set(sql, statement);
  const [oldest] = kept.keys();
  if (kept.size > KEPT_STATEMENTS && oldest !== undefined) dropStatement(handle, oldest);
  return statement;
}

/** Left to the garbage collector, which doesn't know their size, statements and their values would pile up by the megabyte. */
function dropStatement(handle: DatabaseSync, sql: string): void {
  const kept = lastStatements.get(handle);
  kept?.get(sql)?.[Symbol.dispose]();
  kept?.delete(sql);
}

const isLong = (value: SqlValue): boolean =>
  (typeof value === 'string' || value instanceof Uint8Array) && value.length > LONGEST_KEPT_VALUE;

/** Runs statements on an open handle. A transaction inside a transaction becomes a savepoint. */
export function executorOver(handle: DatabaseSync): StatementExecutor {
  return {
    run(sql, ...params) {
      try {
        keptStatement(handle, sql).run(...params);
      } catch (error) {
        throw nameLackOfRoom(error, handle.location());
      } finally {
        if (params.some(isLong)) dropStatement(handle, sql);
      }
    },
    // A row has the shape its statement gives it, which only the caller knows.
    get: <T extends object>(sql: string, ...params: SqlValue[]) =>
      keptStatement(handle, sql).get(...params) as T | undefined,
    all: <T extends object>(sql: string, ...params: SqlValue[]) => keptStatement(handle, sql).all(...params) as T[],
    transaction(callback) {
      try {
        return runTransaction(handle, callback);
      } catch (error) {
        throw nameLackOfRoom(error, handle.location());
      }
    },
  };
}

function runTransaction<T>(handle: DatabaseSync, callback: () => T): T {
  const nested = handle.isTransaction;
  // Taking the write lock first: a reader that turns writer half-way fails at once instead of waiting for its turn.
  handle.exec(nested ? 'SAVEPOINT nested' : 'BEGIN IMMEDIATE');
  try {
    const result = callback();
    handle.exec(nested ? 'RELEASE nested' : 'COMMIT');
    return result;
  } catch (error) {
    // SQLite has already rolled back by itself after some errors, a full disk among them.
    if (handle.isTransaction) handle.exec(nested ? 'ROLLBACK TO nested; RELEASE nested' : 'ROLLBACK');
    throw error;
  }
}

/** A new file is its owner's alone, and so are the log files that SQLite makes beside it. */
function createPrivateFile(path: string): void {
  mkdirSync(dirname(path), { recursive: true, mode: 0o700 });
  try {
    closeSync(openSync(path, 'wx', 0o600));
  } catch (error) {
    // An existing file is never opened here: closing it would drop the locks that SQLite holds on it in this process.
    if (errorCode(error) !== 'EEXIST') throw error;
  }
}

/** The connection of the main thread. Every call blocks that thread, so slow ones are reported with their caller. */
export class DatabaseConnection implements StatementExecutor {
  readonly #path: string;
  readonly #logger: Log;
  readonly #onFailure: (error: unknown) => void;
  #handle: DatabaseSync | undefined;
  #executor: StatementExecutor | undefined;

  constructor(path: string, logger: Log, onFailure: (error: unknown) => void) {
    this.#path = path;
    this.#logger = logger;
    this.#onFailure = onFailure;
  }

  open(): void {
    if (this.#handle) return;
    if (this.#path !== MEMORY_PATH) createPrivateFile(this.#path);
    this.#handle = openDatabaseFile(this.#path);
    this.#executor = executorOver(this.#handle);
  }

  close(): void {
    const handle = this.#handle;
    this.#handle = undefined;
    this.#executor = undefined;
    handle?.close();
  }

  isOpen(): boolean {
    return this.#handle !== undefined;
  }

  filePath(): string {
    return this.#path;
  }

  raw(): DatabaseSync {
    if (!this.#handle) throw new Error('Database not initialised. Call init() first.');
    return this.#handle;
  }

  run(sql: string, ...params: SqlValue[]): void {
    this.#timed('run', sql, (executor) => executor.run(sql, ...params));
  }

  get<T extends object = Row>(sql: string, ...params: SqlValue[]): T | undefined {
    return this.#timed('get', sql, (executor) => executor.get<T>(sql, ...params));
  }

  all<T extends object = Row>(sql: string, ...params: SqlValue[]): T[] {
    return this.#timed('all', sql, (executor) => executor.all<T>(sql, ...params));
  }

  prepare(sql: string): PreparedStatement {
    return this.#logged('prepare', sql, () => this.raw().prepare(sql));
  }

  transaction<T>(callback: () => T): T {
    return this.#timed('transaction', undefined, (executor) => executor.transaction(callback));
  }

  tableExists(name: string): boolean {
    return this.raw().prepare("SELECT 1 FROM sqlite_master WHERE type = 'table' AND name = ?").get(name) !== undefined;
  }

  #timed<T>(
    operation: 'run' | 'get' | 'all' | 'transaction',
    sql: string | undefined,
    work: (executor: StatementExecutor) => T,
  ): T {
    const began = performance.now();
    try {
      return this.#logged(operation, sql, () => {
        if (!this.#executor) throw new Error('Database not initialised. Call init() first.');
        return work(this.#executor);
      });
    } finally {
      reportSlowMainThreadOperation(this.#logger, operation, performance.now() - began, sql);
    }
  }

  #logged<T>(operation: string, sql: string | undefined, work: () => T): T {
    try {
      return work();
    } catch (error) {
      this.#logger.error(`Database.${operation} failed`, {
        ...(sql === undefined ? {} : { sql }),
        error: errorText(error),
      });
      this.#onFailure(error);
      throw error;
    }
  }
}
