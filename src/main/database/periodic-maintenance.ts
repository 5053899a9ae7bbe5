import { readdirSync, rmSync, statfsSync, statSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { DatabaseSync } from 'node:sqlite';
import type { WorkerRequest, WorkerStartData } from './worker-protocol.ts';

const HOUR_MS = 3_600_000;
const KEPT_BACKUPS = 2;

/** A copy is only made where several more would fit: the disk belongs to the user's projects. */
const FREE_SPACE_PER_BACKUP = 5;

export const BACKUP_NAME = /^reroruv-(\d+)\.db$/;

interface Task {
  name: string;
  everyMs: number;
  request(startData: WorkerStartData): WorkerRequest | undefined;
}

/** The backup comes first: who uses the app for minutes at a time has one, too. */
const TASKS: Task[] = [
  { name: 'backup', everyMs: 24 * HOUR_MS, request: backupRequest },
  { name: 'checkpoint', everyMs: HOUR_MS, request: () => ({ kind: 'checkpoint', mode: 'passive' }) },
  { name: 'retention', everyMs: 24 * HOUR_MS, request: () => ({ kind: 'retention' }) },
  { name: 'fts', everyMs: 7 * 24 * HOUR_MS, request: () => ({ kind: 'fts', action: 'optimize' }) },
];

/** The first task that is due, noted as run at once: all running instances share these notes, and one of them does the work. */
export function takeDueTask(
  connection: DatabaseSync,
  startData: WorkerStartData,
  now = Date.now(),
): WorkerRequest | undefined {
  for (const task of TASKS) {
    const noted = connection
      .prepare(`INSERT INTO maintenance_meta (key, value) VALUES (?, ?)
      ON CONFLICT(key) DO UPDATE SET value = excluded.value WHERE CAST(value AS INTEGER) <= ?`)
      .run(`last_${task.name}`, String(now), now - task.everyMs);
    if (noted.changes === 0) continue;
    const due = task.request(startData);
    if (due) return due;
  }
  return undefined;
}

function backupRequest({ dbPath, backupDir }: WorkerStartData): WorkerRequest | undefined {
  const { bavail, bsize } = statfsSync(dirname(dbPath));
  if (bavail * bsize < FREE_SPACE_PER_BACKUP * statSync(dbPath).size) return undefined;
  return { kind: 'backup', targetPath: join(backupDir, `reroruv-${Date.now()}.db`) };
}

export function listBackups(backupDir: string): string[] {
  let names: string[];
  try {
    names = readdirSync(backupDir);
  } catch {
    return [];
  }
  const time = (name: string) => Number(BACKUP_NAME.exec(name)?.[1]);
  return names
    .filter((name) => BACKUP_NAME.test(name))
    .sort((a, b) => time(b) - time(a))
    .map((name) => join(backupDir, name));
}

export function removeOldBackups(backupDir: string): void {
  for (const path of listBackups(backupDir).slice(KEPT_BACKUPS)) rmSync(path, { force: true });
}
