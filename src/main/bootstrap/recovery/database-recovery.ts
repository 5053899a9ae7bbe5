import { constants, statSync } from 'node:fs';
import { copyFile, link, mkdir, rename } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { onErrorCode } from '../../../lib/error-code.ts';
import { backupMadeAt, listBackups } from '../../database/backups.ts';
import { DAMAGE_MARK } from '../../database/database.ts';
import { DatabaseMaintenance } from '../../database/database-maintenance.ts';
import { checkFile } from '../../database/maintenance-operations.ts';
import { isDamage } from '../../database/sqlite-errors.ts';
import { Logger } from '../../base/logger.ts';

/** Where a copy is made before it takes the database's place. */
const copyOf = (databasePath: string): string => `${databasePath}.restore-tmp`;

export interface DatabaseBackup {
  path: string;
  createdAt: number;
}

/** Whether the database did not open because its content is damaged, and not for want of rights or space. */
export function isDamagedDatabase(error: unknown): boolean {
  return isDamage(error instanceof Error && error.cause ? error.cause : error);
}

export function findNewestWholeBackup(databasePath: string): DatabaseBackup | undefined {
  const path = listBackups(join(dirname(databasePath), 'backups')).find((backup) => checkFile(backup) === 'ok');
  return path === undefined ? undefined : { path, createdAt: backupMadeAt(path) };
}

interface RescuedDatabase {
  path: string;
  /** Some of its rows are lost. */
  incomplete: boolean;
}

/** Copies all that can still be read of the damaged file. */
export async function rescueDatabase(databasePath: string): Promise<RescuedDatabase | undefined> {
  if (!statSync(databasePath, { throwIfNoEntry: false })?.size) return undefined;
  const copy = copyOf(databasePath);
  const maintenance = new DatabaseMaintenance(databasePath, Logger);
  maintenance.start();
  try {
    const outcome = await maintenance.recoverTo(copy);
    if (outcome.ok) return outcome;
    Logger.info('Nothing could be read of the damaged database', { error: outcome.error });
    // With more room it may succeed, which is better than any backup.
    if (outcome.error.endsWith('is full')) throw Object.assign(new Error(outcome.error), { code: 'ENOSPC' });
    return undefined;
  } finally {
    await maintenance.stop();
  }
}

/** Puts a copy of the source in the database's place, or leaves that to a new one. The damaged files are kept, where there are any. */
export async function replaceDatabase(databasePath: string, source: string | undefined): Promise<void> {
  const copy = copyOf(databasePath);
  if (source !== undefined && source !== copy) await copyFile(source, copy);
  const aside = join(dirname(databasePath), 'damaged', String(Date.now()));
  await mkdir(aside, { recursive: true, mode: 0o700 });
  const asideOf = (path: string) => join(aside, basename(path));
  for (const ending of ['-wal', '-shm', DAMAGE_MARK]) {
    await rename(databasePath + ending, asideOf(databasePath + ending)).catch(onErrorCode('ENOENT', undefined));
  }
  if (source === undefined) {
    // Beside backups, the next start would miss the database.
    for (const path of [databasePath, join(dirname(databasePath), 'backups')])
      await rename(path, asideOf(path)).catch(onErrorCode('ENOENT', undefined));
    return;
  }
  // The place is never empty: a start in that moment would begin with a new database.
  await link(databasePath, asideOf(databasePath))
    .catch(() => copyFile(databasePath, asideOf(databasePath), constants.COPYFILE_EXCL))
    .catch(onErrorCode('ENOENT', undefined));
  await rename(copy, databasePath);
}
