import { constants } from 'node:fs';
import { copyFile, link, mkdir, rename } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { pathToFileURL } from 'node:url';
import { BACKUP_NAME, listBackups } from '../database/periodic-maintenance.ts';
import { sqliteCode } from '../database/sqlite-errors.ts';
import { errorCode } from '../storage/config-files.ts';

const SQLITE_CORRUPT = 11;
const SQLITE_NOTADB = 26;

export interface DatabaseBackup {
  path: string;
  createdAt: number;
}

/** Whether the database did not open because its content is damaged, and not for want of rights or space. */
export function isDamagedDatabase(error: unknown): boolean {
  const code = sqliteCode(error instanceof Error && error.cause ? error.cause : error);
  return code === SQLITE_CORRUPT || code === SQLITE_NOTADB;
}

export function findNewestWholeBackup(databasePath: string): DatabaseBackup | undefined {
  const path = listBackups(join(dirname(databasePath), 'backups')).find(isWhole);
  return path === undefined ? undefined : { path, createdAt: Number(BACKUP_NAME.exec(basename(path))?.[1]) };
}

/** Puts a copy of the backup in the database's place. The damaged files are kept: answers their folder. */
export async function restoreDatabase(databasePath: string, backup: DatabaseBackup): Promise<string> {
  const copy = `${databasePath}.restore-tmp`;
  await copyFile(backup.path, copy);
  const aside = join(dirname(databasePath), 'damaged', String(Date.now()));
  await mkdir(aside, { recursive: true, mode: 0o700 });
  const asideOf = (path: string) => join(aside, basename(path));
  for (const log of [`${databasePath}-wal`, `${databasePath}-shm`]) {
    await rename(log, asideOf(log)).catch(unlessMissing);
  }
  // The place is never empty: a start in that moment would begin with a new database.
  await link(databasePath, asideOf(databasePath)).catch(() => copyFile(databasePath, asideOf(databasePath), constants.COPYFILE_EXCL));
  await rename(copy, databasePath);
  return aside;
}

function isWhole(path: string): boolean {
  let backup: DatabaseSync | undefined;
  try {
    // Opened as unchanging, it gets no log files beside it.
    backup = new DatabaseSync(new URL('?immutable=1', pathToFileURL(path)), { readOnly: true });
    return backup.prepare('PRAGMA quick_check').get()?.['quick_check'] === 'ok';
  } catch {
    return false;
  } finally {
    backup?.close();
  }
}

function unlessMissing(error: unknown): void {
  if (errorCode(error) !== 'ENOENT') throw error;
}
