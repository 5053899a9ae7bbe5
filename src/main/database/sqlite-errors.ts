import { errorCode } from '../../lib/error-code.ts';

const SQLITE_BUSY = 5;
const SQLITE_IOERR = 10;
const SQLITE_CORRUPT = 11;
const SQLITE_FULL = 13;
const SQLITE_NOTADB = 26;

/** Damage that a check has found. */
export class DamagedDatabaseError extends Error {
  readonly errcode = SQLITE_CORRUPT;
}

/** SQLite knows a full disk, but not a quota that is used up: there it says no more than that a write has failed. */
export class NoRoomError extends Error {
  readonly errcode = SQLITE_FULL;

  constructor(cause: unknown) {
    super('database or disk is full', { cause });
  }
}

/** SQLite's result code, without the detail that its extended codes carry in the upper bytes. A full disk has one, whichever file it refused. */
export function sqliteCode(error: unknown): number | undefined {
  if (!(error instanceof Error)) return undefined;
  if (errorCode(error) === 'ENOSPC') return SQLITE_FULL;
  return 'errcode' in error && typeof error.errcode === 'number' ? error.errcode & 0xff : sqliteCode(error.cause);
}

export function isDatabaseBusy(error: unknown): boolean {
  return sqliteCode(error) === SQLITE_BUSY;
}

export function isDiskFull(error: unknown): boolean {
  return sqliteCode(error) === SQLITE_FULL;
}

export function isDiskFailure(error: unknown): boolean {
  return sqliteCode(error) === SQLITE_IOERR;
}

/** The same write may succeed later. A full disk also shows as a failure to read or write. */
export function mayPass(error: unknown): boolean {
  return isDatabaseBusy(error) || isDiskFull(error) || isDiskFailure(error);
}

export function isDamage(error: unknown): boolean {
  const code = sqliteCode(error);
  return code === SQLITE_CORRUPT || code === SQLITE_NOTADB;
}
