import { readdirSync, rmSync, statSync } from 'node:fs';
import { basename, join } from 'node:path';
import type { DatabaseSync } from 'node:sqlite';
import { APP_NAME } from '../../lib/brand.ts';
import { errorText } from '../../lib/error-text.ts';
import type { StatementExecutor } from '../../lib/types/database.ts';
import type { MissingBackup } from '../../lib/types/storage-area.ts';
import { assertDiskSpace } from '../base/disk-space.ts';
import { openDatabaseFile } from './database-connection.ts';
import { backupTo, checkFile } from './maintenance-operations.ts';
import { noteBackup } from './periodic-maintenance.ts';
import type { WorkerStartData } from './worker-protocol.ts';

const WEEK_MS = 7 * 86_400_000;
const KEPT_BACKUPS = 2;
const BACKUP_NAME = /^reroruv-(\d+)\.db$/;

const numberOf = (path: string): number => Number(BACKUP_NAME.exec(basename(path))?.[1]);

/** The newest first. */
export function listBackups(backupDir: string): string[] {
  return namesIn(backupDir)
    .filter((name) => BACKUP_NAME.test(name))
    .sort((a, b) => numberOf(b) - numberOf(a))
    .map((name) => join(backupDir, name));
}

/** A copy of the file is younger than what it holds, and the number of one that was made under a wrong clock is later. */
export const backupMadeAt = (path: string): number => Math.min(numberOf(path), statSync(path).mtimeMs);

/** Makes one, and removes what it replaces. What prevents it stays noted until the next one is made. */
export async function makeBackup(
  { dbPath, backupDir }: Pick<WorkerStartData, 'dbPath' | 'backupDir'>,
  free?: () => Promise<number>,
): Promise<void> {
  using connection = openDatabaseFile(dbPath);
  try {
    // Whoever ends the app now hears no error.
    noteMissing(connection, `${APP_NAME} was closed before one was complete.`);
    // Left by an app that ended in the middle of one.
    for (const name of namesIn(backupDir)) if (name.includes('.db.tmp')) rmSync(join(backupDir, name), { force: true });
    const earlier = listBackups(backupDir);
    await makeRoom(dbPath, earlier, free);
    // Also behind one that was made while the clock ran ahead.
    const number = Math.max(Date.now(), ...earlier.map((path) => numberOf(path) + 1));
    const made = await backupTo(connection, join(backupDir, `reroruv-${number}.db`));
    if (!made.ok) throw new Error(made.error);
    const others = listBackups(backupDir).filter((path) => path !== made.path);
    for (const path of others.slice(KEPT_BACKUPS - 1)) rmSync(path, { force: true });
    noteBackup(connection);
    connection.exec("DELETE FROM maintenance_meta WHERE key = 'missing_backup'");
  } catch (error) {
    noteMissing(connection, errorText(error));
    throw error;
  }
}

/** Old backups go first only where that is enough, and another good one stays. */
async function makeRoom(
  dbPath: string,
  [newest, ...older]: string[],
  free: (() => Promise<number>) | undefined,
): Promise<void> {
  const size = (path: string) => statSync(path).size;
  const check = (given: number) => assertDiskSpace(dbPath, size(dbPath) - given, 'back up the database', free);
  try {
    await check(0);
  } catch (error) {
    if (newest === undefined || older.length === 0 || checkFile(newest) !== 'ok') throw error;
    await check(older.reduce((sum, path) => sum + size(path), 0));
    for (const path of older) rmSync(path, { force: true });
  }
}

function noteMissing(connection: DatabaseSync, reason: string): void {
  connection
    .prepare(`INSERT INTO maintenance_meta (key, value) VALUES ('missing_backup', json_object('since', ?, 'reason', ?))
      ON CONFLICT(key) DO UPDATE SET value = json_set(value, '$.reason', excluded.value ->> 'reason')`)
    .run(Date.now(), reason);
}

/** Since when none could be made, once that is a week. */
export function findMissingBackup(database: Pick<StatementExecutor, 'get'>): MissingBackup | undefined {
  return database.get<MissingBackup>(
    `SELECT value ->> 'since' AS since, value ->> 'reason' AS reason FROM maintenance_meta
      WHERE key = 'missing_backup' AND value ->> 'since' < ?`,
    Date.now() - WEEK_MS,
  );
}

function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    return [];
  }
}
