/*
 * Runs `makeBackup` on a real database file in a temporary folder, while a faked clock sets the
 * numbers in the backup names. The tests look at which files remain and at what `missingBackup`
 * reports from the note that each run leaves in the database.
 */
import { mkdtempSync, readdirSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { makeBackup } from './backups.ts';
import { Database } from './database.ts';

const DAY_MS = 86_400_000;
const MARGIN = 64 * 1024 * 1024;
const quiet = { dev: () => {}, info: () => {}, error: () => {} };
let root: string;
let database: Database;

beforeEach(async () => {
  // Timers stay real, since the first test writes from an interval.
  vi.useFakeTimers({ toFake: ['Date'], now: 1_000 });
  root = mkdtempSync(join(tmpdir(), 'reroruv-backups-'));
  database = new Database(join(root, 'reroruv.db'), { logger: quiet });
  await database.init();
});

afterEach(async () => {
  vi.useRealTimers();
  await database.close();
  rmSync(root, { recursive: true });
});

it('is made whole while others write', async () => {
  database.run('CREATE TABLE large AS SELECT zeroblob(22000000) AS bytes');
  const writing = setInterval(() => database.run("INSERT INTO maintenance_meta VALUES ('n' || random(), 1)"));
  await makeBackup({ dbPath: join(root, 'reroruv.db'), backupDir: join(root, 'backups') });
  clearInterval(writing);
  expect(readdirSync(join(root, 'backups'))).toEqual(['reroruv-1000.db']);
});

it('is the newest one and replaces the oldest, also after one that was made while the clock ran ahead', async () => {
  const made = async (now: number) => {
    vi.setSystemTime(now);
    await makeBackup({ dbPath: join(root, 'reroruv.db'), backupDir: join(root, 'backups') });
    return readdirSync(join(root, 'backups')).sort();
  };
  await made(9_000);
  // At 3000 the number is 9000 + 1, as the clock lies behind the newest backup. At 4000 it is
  // 9002, and 9000 goes as the third.
  expect([await made(3_000), await made(4_000)]).toEqual([
    ['reroruv-9000.db', 'reroruv-9001.db'],
    ['reroruv-9001.db', 'reroruv-9002.db'],
  ]);
});

it('needs room for one more alone, gives up an old backup only for a good one, and says when none could be made for a week', async () => {
  const backupDir = join(root, 'backups');
  const kept = () => readdirSync(backupDir).sort();
  const sizeOf = (names: string[]) => names.reduce((sum, name) => sum + statSync(join(backupDir, name)).size, 0);
  await database.truncateCheckpoint();
  const size = statSync(join(root, 'reroruv.db')).size;
  const backUp = async (now: number) => {
    vi.setSystemTime(now);
    // Free space shrinks with what is kept: two backups of about one size each leave half a size
    // beyond the margin, too little for a copy until the older one counts as given up.
    await makeBackup({ dbPath: join(root, 'reroruv.db'), backupDir }, async () => MARGIN + 2.5 * size - sizeOf(kept()));
  };
  await makeBackup({ dbPath: join(root, 'reroruv.db'), backupDir });
  writeFileSync(join(backupDir, 'reroruv-999.db.tmp'), 'cut off');
  for (const now of [2_000, 3_000]) await backUp(now);
  expect(kept()).toEqual(['reroruv-2000.db', 'reroruv-3000.db']);

  // Same size, but no longer a database: with the newest one damaged, the older one must stay and
  // the backup fails.
  writeFileSync(join(backupDir, 'reroruv-3000.db'), Buffer.alloc(size, 7));
  for (const now of [4_000, DAY_MS]) await expect(backUp(now)).rejects.toThrow('Not enough disk space to back up');
  expect([kept(), database.missingBackup()]).toEqual([['reroruv-2000.db', 'reroruv-3000.db'], undefined]);
  // The failure on day 1 changed only the reason. Had it moved `since` as well, day 1 would not
  // lie before 8 - 7 = 1, and nothing would be reported.
  vi.setSystemTime(8 * DAY_MS);
  expect(database.missingBackup()).toEqual({ since: 4_000, reason: expect.stringContaining('Not enough disk space') });
  rmSync(join(backupDir, 'reroruv-3000.db'));
  await backUp(8 * DAY_MS);
  expect(database.missingBackup()).toBeUndefined();

  // As if the app ended in the middle of it.
  void makeBackup({ dbPath: join(root, 'reroruv.db'), backupDir }, () => new Promise(() => {}));
  // The note is written before the first await, so it already stands with day 8, which lies before
  // 16 - 7 = 9.
  vi.setSystemTime(16 * DAY_MS);
  expect(database.missingBackup()?.reason).toBe('Reroruv was closed before one was complete.');
});
