import type { DatabaseSync } from 'node:sqlite';
import type { WorkerRequest } from './worker-protocol.ts';

/** Has the parts of the search tables merged step by step, between what others write. */
const MERGE_SEARCH_TABLES_SQL =
  "INSERT OR REPLACE INTO maintenance_meta (key, value) VALUES ('deleted_words', 'indexed')";

const HOUR_MS = 3_600_000;
const BACKUP_EVERY_MS = 24 * HOUR_MS;

interface Task {
  name: string;
  everyMs: number;
  request: WorkerRequest;
}

const TASKS: Task[] = [
  { name: 'checkpoint', everyMs: HOUR_MS, request: { kind: 'checkpoint', mode: 'passive' } },
  { name: 'retention', everyMs: 24 * HOUR_MS, request: { kind: 'retention' } },
  // In one go it would keep everybody from writing, for many seconds where the file is large.
  { name: 'fts', everyMs: 7 * 24 * HOUR_MS, request: { kind: 'execute', sql: MERGE_SEARCH_TABLES_SQL, params: [] } },
];

/** The first task that is due, noted as run at once: all running instances share these notes, and one of them does the work. */
export function takeDueTask(connection: DatabaseSync, now = Date.now()): WorkerRequest | undefined {
  return TASKS.find(({ name, everyMs }) => takeIfDue(connection, name, everyMs, now))?.request;
}

/** Until it is made, it is due again in an hour. */
export function takeDueBackup(connection: DatabaseSync, now = Date.now()): boolean {
  return takeIfDue(connection, 'backup', BACKUP_EVERY_MS, now, now - BACKUP_EVERY_MS + HOUR_MS);
}

export function noteBackup(connection: DatabaseSync): void {
  connection.prepare("UPDATE maintenance_meta SET value = ? WHERE key = 'last_backup'").run(String(Date.now()));
}

/** What is noted later than now was noted by a clock that has been set back since. */
function takeIfDue(connection: DatabaseSync, name: string, everyMs: number, now: number, noted = now): boolean {
  const { changes } = connection
    .prepare(`INSERT INTO maintenance_meta (key, value) VALUES (?, ?)
      ON CONFLICT(key) DO UPDATE SET value = excluded.value WHERE CAST(value AS INTEGER) NOT BETWEEN ? AND ?`)
    .run(`last_${name}`, String(noted), now - everyMs + 1, now);
  return changes > 0;
}
