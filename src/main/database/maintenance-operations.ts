import { createHash } from 'node:crypto';
import { closeSync, existsSync, mkdirSync, openSync, renameSync, rmSync, statSync } from 'node:fs';
import { dirname } from 'node:path';
import { backup, DatabaseSync } from 'node:sqlite';
import { pathToFileURL } from 'node:url';
import { APP_NAME } from '../../lib/brand.ts';
import { errorText } from '../../lib/error-text.ts';
import { executorOver, openDatabaseFile } from './database-connection.ts';
import { isDamage, isDatabaseBusy, isDiskFull } from './sqlite-errors.ts';
import type { FtsAction, SizeFigures, WorkerKind, WorkerOutcome } from './worker-protocol.ts';

const FTS_TABLES = ['agent_messages_fts', 'history_fts', 'project_fts'];

/** Tables that only ever grow, with the time that ages their rows. A finished tool call is never asked for again after months. */
const RETENTION_SOURCES = [{ table: 'assignment_operations', column: 'created_at' }];

/** In one step, for which others wait. */
const MERGED_PAGES = 100;

const DAY_MS = 86_400_000;

/** Copied in some 50 ms. */
const PAGES_AT_ONCE = 5_000;

export interface MaintainedFile {
  path: string;
  retentionDays: number;
  /** The worker's connection, opened when it is needed. */
  connection(): DatabaseSync;
  closeConnection(): void;
}

type Outcome<K extends WorkerKind> = WorkerOutcome<K>;

export function checkpoint(connection: DatabaseSync, mode: string): Outcome<'checkpoint'> {
  const row = connection.prepare(`PRAGMA wal_checkpoint(${mode === 'truncate' ? 'TRUNCATE' : 'PASSIVE'})`).get();
  return {
    ok: true,
    busy: Number(row?.busy),
    walLogPages: Number(row?.log),
    checkpointedPages: Number(row?.checkpointed),
  };
}

export function integrity(connection: DatabaseSync, quick: boolean): Outcome<'integrity'> {
  const text = checkAfresh(connection, quick ? 'quick_check' : 'integrity_check');
  return text === 'ok' ? { ok: true, text } : { ok: false, text, error: text };
}

export function sizeFigures(file: MaintainedFile): SizeFigures {
  const database = file.connection();
  const pragma = (name: string) => database.prepare(`PRAGMA ${name}`).get()?.[name];
  const version = database.prepare("SELECT value FROM db_meta WHERE key = 'schema_version'").get();
  return {
    dbBytes: fileSize(file.path),
    walBytes: fileSize(`${file.path}-wal`),
    shmBytes: fileSize(`${file.path}-shm`),
    pageSize: Number(pragma('page_size')),
    pageCount: Number(pragma('page_count')),
    freelistPages: Number(pragma('freelist_count')),
    journalMode: String(pragma('journal_mode')),
    schemaVersion: String(version?.value ?? ''),
  };
}

export async function backupTo(connection: DatabaseSync, targetPath: string): Promise<Outcome<'backup'>> {
  const temporary = `${targetPath}.tmp`;
  try {
    mkdirSync(dirname(targetPath), { recursive: true, mode: 0o700 });
    await copyInto(connection, temporary);
    const text = checkFile(temporary);
    if (text !== 'ok') {
      removeDatabaseFile(temporary);
      return { ok: false, error: `backup failed quick_check: ${text}` };
    }
    renameSync(temporary, targetPath);
    return { ok: true, path: targetPath, sizeBytes: fileSize(targetPath) };
  } catch (error) {
    removeDatabaseFile(temporary);
    return { ok: false, error: errorText(error) };
  }
}

/** Replaces the live file. Every other connection of this process must be closed. */
export async function restoreFrom(file: MaintainedFile, sourcePath: string): Promise<Outcome<'restore'>> {
  const temporary = `${file.path}.restore-tmp`;
  try {
    if (fileSize(sourcePath) === 0)
      return { ok: false, reason: 'source_invalid', error: 'backup source does not exist' };
    const sourceText = checkFile(sourcePath);
    if (sourceText !== 'ok') return { ok: false, reason: 'source_invalid', error: `source quick_check: ${sourceText}` };

    const source = openForReading(sourcePath);
    try {
      await copyInto(source, temporary);
    } finally {
      source.close();
    }
    const integrityText = checkFile(temporary);
    if (integrityText !== 'ok') {
      removeDatabaseFile(temporary);
      return { ok: false, reason: 'verify_failed', error: `restored quick_check: ${integrityText}` };
    }

    if (!foldLogIntoFile(file)) {
      removeDatabaseFile(temporary);
      return {
        ok: false,
        reason: 'io',
        error: `Another running ${APP_NAME} uses this database. Quit it, then restore the backup again.`,
      };
    }
    removeLogFiles(file.path);
    renameSync(temporary, file.path);
    return { ok: true, integrityText };
  } catch (error) {
    removeDatabaseFile(temporary);
    return { ok: false, reason: 'io', error: errorText(error) };
  }
}

/**
 * Writes the log back into the live file and closes the worker's connection. False when another process has the file open:
 * SQLite gives up the log only to the last connection. A damaged file has nothing to write back and may be replaced.
 */
function foldLogIntoFile(file: MaintainedFile): boolean {
  try {
    file.connection().exec('PRAGMA journal_mode = DELETE');
    return true;
  } catch (error) {
    return !isDatabaseBusy(error);
  } finally {
    file.closeConnection();
  }
}

export function vacuum(connection: DatabaseSync, mode: 'full' | 'incremental', pages: number): Outcome<'vacuum'> {
  const freePages = () => Number(connection.prepare('PRAGMA freelist_count').get()?.freelist_count);
  const before = freePages();
  if (mode === 'full') {
    const rowIds = rowIdsOf(connection);
    connection.exec('VACUUM');
    if (rowIdsOf(connection) !== rowIds) rebuildSearchTables(connection);
  } else {
    // Each step of this statement frees one page, and `exec` runs it to its end.
    connection.exec(`PRAGMA incremental_vacuum(${Math.max(0, Math.trunc(pages))})`);
  }
  return { ok: true, freedPages: Math.max(0, before - freePages()) };
}

/** The search tables name their rows by row id, which a rewrite of the file may change, though it hardly ever does. */
function rowIdsOf(connection: DatabaseSync): string {
  const hash = createHash('sha1');
  for (const table of ['agent_messages', 'history_entries', 'projects'])
    for (const { id, at } of connection.prepare(`SELECT id, rowid AS at FROM ${table} ORDER BY id`).iterate())
      hash.update(`${String(id)} ${String(at)}\n`);
  return hash.digest('hex');
}

function rebuildSearchTables(connection: DatabaseSync): void {
  executorOver(connection).transaction(() => {
    for (const table of FTS_TABLES) connection.exec(`INSERT INTO ${table} (${table}) VALUES ('rebuild')`);
    connection.exec(`DELETE FROM agent_message_search_meta;
      INSERT INTO agent_message_search_meta (rowid, thread_id, role, visibility, session_id, created_at)
        SELECT rowid, thread_id, role, visibility, session_id, created_at FROM agent_messages`);
  });
}

export function fts(connection: DatabaseSync, action: FtsAction): Outcome<'fts'> {
  if (action === 'integrity-check') return checkSearchTables(connection);
  try {
    for (const table of FTS_TABLES) connection.prepare(`INSERT INTO ${table} (${table}) VALUES (?)`).run(action);
    return { ok: true, action, details: `applied ${action} to ${FTS_TABLES.join(', ')}` };
  } catch (error) {
    return { ok: false, action, details: '', error: errorText(error) };
  }
}

/**
 * A deleted text leaves its words in the search tables, beside a note that they no longer count, until the parts of the table are
 * merged. SQLite can also take them out at once, but then a message takes twenty times as long to change.
 */
export function forgetWords(connection: DatabaseSync, forMs: number): Outcome<'forget-words'> {
  const until = performance.now() + forMs;
  const state = connection.prepare("SELECT value FROM maintenance_meta WHERE key = 'deleted_words'");
  const note = connection.prepare("UPDATE maintenance_meta SET value = 'merging' WHERE key = 'deleted_words'");
  const changes = connection.prepare('SELECT total_changes() AS count');
  while (state.get() !== undefined) {
    executorOver(connection).transaction(() => {
      // Read under the write lock: what is deleted until then counts, too.
      const value = state.get()?.value;
      note.run();
      const merged = FTS_TABLES.map((table) => {
        const before = Number(changes.get()?.count);
        // Below zero, all parts there are now are to become one; the steps after the first go on with that.
        connection.exec(
          `INSERT INTO ${table} (${table}, rank) VALUES ('merge', ${value === 'merging' ? MERGED_PAGES : -MERGED_PAGES})`,
        );
        return Number(changes.get()?.count) - before > 1;
      });
      if (!merged.includes(true)) connection.exec("DELETE FROM maintenance_meta WHERE key = 'deleted_words'");
    });
    if (performance.now() >= until) break;
  }
  return { ok: true, left: state.get() !== undefined };
}

function checkSearchTables(connection: DatabaseSync): Outcome<'fts'> {
  const lines = FTS_TABLES.map((table) => {
    try {
      // Rank 1 also compares the index with the table it was made from.
      connection.exec(`INSERT INTO ${table} (${table}, rank) VALUES ('integrity-check', 1)`);
      return `${table}: ok`;
    } catch (error) {
      return `${table}: ${errorText(error)}`;
    }
  });
  const details = lines.join('\n');
  const passed = lines.every((line, index) => line === `${FTS_TABLES[index]}: ok`);
  return passed
    ? { ok: true, action: 'integrity-check', details }
    : { ok: false, action: 'integrity-check', details, error: details };
}

export function deleteExpiredRows(file: MaintainedFile): Outcome<'retention'> {
  const database = file.connection();
  const cutoff = Date.now() - file.retentionDays * DAY_MS;
  try {
    const deleted = executorOver(database).transaction(() =>
      RETENTION_SOURCES.reduce(
        (total, { table, column }) =>
          total + Number(database.prepare(`DELETE FROM ${table} WHERE ${column} < ?`).run(cutoff).changes),
        0,
      ),
    );
    return { ok: true, deleted };
  } catch (error) {
    return { ok: false, deleted: 0, error: errorText(error) };
  }
}

/** A clean copy of a database that may be damaged; `incomplete` when some rows of it are lost. */
export function recoverTo(connection: DatabaseSync, targetPath: string): Outcome<'recover-to'> {
  const temporary = `${targetPath}.tmp`;
  try {
    const incomplete = !copyWhole(connection, temporary) && !copyRows(connection, temporary);
    const copy = new DatabaseSync(temporary);
    try {
      rebuildSearchTables(copy);
    } finally {
      copy.close();
    }
    const integrityText = checkFile(temporary);
    if (integrityText !== 'ok') {
      removeDatabaseFile(temporary);
      return { ok: false, reason: 'verify_failed', error: `recovered quick_check: ${integrityText}` };
    }
    renameSync(temporary, targetPath);
    return { ok: true, path: targetPath, integrityText, incomplete };
  } catch (error) {
    removeDatabaseFile(temporary);
    return { ok: false, reason: 'unrecoverable', error: errorText(error) };
  }
}

/** False when damage is in the way, be it in an index. */
function copyWhole(connection: DatabaseSync, path: string): boolean {
  createPrivateFile(path);
  try {
    connection.exec(`VACUUM INTO '${path.replaceAll("'", "''")}'`);
    return true;
  } catch (error) {
    if (!isDamage(error)) throw error;
    return false;
  }
}

/** Reads only the tables themselves and builds everything else anew. False when rows were lost. */
function copyRows(source: DatabaseSync, path: string): boolean {
  createPrivateFile(path);
  const copy = openDatabaseFile(path);
  try {
    copy.exec('PRAGMA foreign_keys = OFF; BEGIN');
    const kinds = new Map(
      source
        .prepare("SELECT name, type, wr FROM pragma_table_list WHERE schema = 'main'")
        .all()
        .map(({ name, type, wr }) => [name, { type, byKey: wr === 1 }]),
    );
    const parts = source
      .prepare(
        "SELECT name, type, sql FROM sqlite_schema WHERE sql IS NOT NULL AND name NOT LIKE 'sqlite_%' ORDER BY rowid",
      )
      .all();
    const builtLater: string[] = [];
    let whole = true;
    for (const part of parts) {
      const [name, sql] = [String(part.name), String(part.sql)];
      const table = part.type === 'table' ? kinds.get(name) : undefined;
      if (table?.type === 'table') {
        copy.exec(sql);
        whole = copyTable(source, copy, name, table.byKey) && whole;
      } else if (table?.type !== 'shadow') builtLater.push(sql);
    }
    for (const sql of builtLater) copy.exec(sql);
    copy.exec('COMMIT');
    return whole;
  } finally {
    copy.close();
  }
}

/** Where the way down the table ends at damage, the rows behind it are read from the other end. */
function copyTable(source: DatabaseSync, copy: DatabaseSync, name: string, byKey: boolean): boolean {
  const quote = (text: unknown) => `"${String(text).replaceAll('"', '""')}"`;
  const columns = source
    .prepare('SELECT name FROM pragma_table_info(?)')
    .all(name)
    .map((column) => quote(column.name));
  const insert = copy.prepare(
    `INSERT OR IGNORE INTO ${quote(name)} (${columns.join()}) VALUES (${columns.map(() => '?').join()})`,
  );
  for (const order of byKey ? [''] : ['NOT INDEXED ORDER BY rowid', 'NOT INDEXED ORDER BY rowid DESC']) {
    try {
      const select = source.prepare(`SELECT ${columns.join()} FROM ${quote(name)} ${order}`);
      select.setReadBigInts(true);
      for (const row of select.iterate()) insert.run(...Object.values(row));
      return !order.endsWith('DESC');
    } catch (error) {
      if (!isDamage(error)) throw error;
    }
  }
  return false;
}

export function probeHealth(file: MaintainedFile): Outcome<'health'> {
  const details = sizeFigures(file);
  const connection = file.connection();
  const quickCheck = checkAfresh(connection, 'quick_check');
  if (quickCheck !== 'ok') {
    const message = `SQLite integrity failure: ${quickCheck.slice(0, 240)}`;
    return { ok: false, status: 'corrupt', quickCheck, details, message, error: message };
  }
  try {
    connection
      .prepare(
        "INSERT INTO maintenance_meta (key, value) VALUES ('health_probe', ?) ON CONFLICT(key) DO UPDATE SET value = excluded.value",
      )
      .run(String(Date.now()));
  } catch (error) {
    const full = isDiskFull(error);
    const message = `${full ? 'SQLite reported a full disk while probing' : 'SQLite health probe failed'}: ${errorText(error)}`;
    return { ok: false, status: full ? 'full_disk' : 'error', quickCheck, details, message, error: message };
  }
  return { ok: true, status: 'ok', quickCheck, details, message: 'SQLite database healthy' };
}

function checkText(connection: DatabaseSync, pragma: 'quick_check' | 'integrity_check'): string {
  try {
    return connection
      .prepare(`PRAGMA ${pragma}`)
      .all()
      .map((row) => String(row[pragma]))
      .join('\n');
  } catch (error) {
    return errorText(error);
  }
}

/** A connection that has searched keeps the index as it was then, and takes what others have written since for damage. */
function checkAfresh(used: DatabaseSync, pragma: 'quick_check' | 'integrity_check'): string {
  const path = used.location();
  if (path === null) return checkText(used, pragma);
  using connection = new DatabaseSync(path, { readOnly: true, timeout: 5000 });
  return checkText(connection, pragma);
}

/** "ok" for a sound one. */
export function checkFile(path: string): string {
  let connection: DatabaseSync;
  try {
    connection = openForReading(path);
  } catch (error) {
    return errorText(error);
  }
  try {
    return checkText(connection, 'quick_check');
  } finally {
    connection.close();
  }
}

/** Without a log beside it a file is opened as unchanging, which leaves no log files of its own behind. */
function openForReading(path: string): DatabaseSync {
  const url = pathToFileURL(path);
  if (!existsSync(`${path}-wal`)) url.searchParams.set('immutable', '1');
  return new DatabaseSync(url, { readOnly: true });
}

/** In steps, between which its thread can end. */
async function copyInto(source: DatabaseSync, path: string): Promise<void> {
  createPrivateFile(path);
  // Outside one transaction, the copy starts over whenever somebody writes between two steps.
  source.exec('BEGIN');
  try {
    source.exec('SELECT 1 FROM sqlite_schema');
    // Without somebody who follows it, it goes on to its end in a thread that is ending.
    await backup(source, path, { rate: PAGES_AT_ONCE, progress() {} });
  } finally {
    source.exec('ROLLBACK');
  }
}

function createPrivateFile(path: string): void {
  removeDatabaseFile(path);
  closeSync(openSync(path, 'wx', 0o600));
}

function removeDatabaseFile(path: string): void {
  removeLogFiles(path);
  rmSync(path, { force: true });
}

function removeLogFiles(path: string): void {
  rmSync(`${path}-wal`, { force: true });
  rmSync(`${path}-shm`, { force: true });
}

function fileSize(path: string): number {
  return statSync(path, { throwIfNoEntry: false })?.size ?? 0;
}
