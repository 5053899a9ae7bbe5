/*
 * Turns the error of a failed database open into one whose message tells a person what to do, with
 * the first error kept as its cause. The checks run from the file system's own codes, through
 * damage, to SQLite's result codes, and the first that fits chooses the advice. What fits none
 * gets a plain sentence.
 */
import { basename, dirname } from 'node:path';
import { APP_NAME } from '../../lib/brand.ts';
import { errorCode } from '../../lib/error-code.ts';
import { errorText } from '../../lib/error-text.ts';
import { listBackups } from './backups.ts';
import { isDamage, sqliteCode } from './sqlite-errors.ts';
import { NewerDataError } from './migrations/schema-upgrade.ts';

const SQLITE_BUSY = 5;
const SQLITE_READONLY = 8;
const SQLITE_IOERR = 10;
const SQLITE_FULL = 13;
const SQLITE_CANTOPEN = 14;

/** Says what a person can do about a database that does not open. */
export function describeOpenFailure(error: unknown, path: string, backupDir: string): Error {
  // Returned as it is, so its own message reaches the person without advice around it.
  if (error instanceof NewerDataError) return error;
  return new Error(`${advice(error, path, backupDir)} (${errorText(error)})`, { cause: error });
}

function advice(error: unknown, path: string, backupDir: string): string {
  if (errorCode(error) === 'EACCES' || errorCode(error) === 'EROFS') return noAccess(path);
  if (isDamage(error)) return damaged(path, backupDir);
  switch (sqliteCode(error)) {
    case SQLITE_FULL:
      return fullDisk(path);
    case SQLITE_READONLY:
    case SQLITE_CANTOPEN:
      return noAccess(path);
    case SQLITE_BUSY:
      return `Another program keeps the database ${path} locked. Quit every other ${APP_NAME}, then start again.`;
    case SQLITE_IOERR:
      return `The disk could not read or write the database ${path}. Check the disk, then start again.`;
    default:
      return `The database ${path} could not be opened.`;
  }
}

function fullDisk(path: string): string {
  return `The disk that holds ${dirname(path)} is full. Free some space, then start ${APP_NAME} again.`;
}

function noAccess(path: string): string {
  return `${APP_NAME} may not write the database ${path}. Give your user access to this file and its folder, then start again.`;
}

function damaged(path: string, backupDir: string): string {
  const name = basename(path);
  // The two side files must go along: SQLite could otherwise apply a left-over write-ahead log to
  // the backup copied into this place.
  const aside = `The database ${path} is damaged. Quit ${APP_NAME} and move ${name}, ${name}-wal and ${name}-shm to another folder.`;
  // Takes the first entry, so it relies on listBackups putting the newest first. An empty list
  // leaves `newest` undefined and chooses the second text.
  const [newest] = listBackups(backupDir);
  return newest
    ? `${aside} Then copy the newest backup, ${newest}, to ${path} and start again.`
    : `${aside} There is no backup; the next start begins with an empty database.`;
}
