/*
 * Runs the database on a real file in a temporary folder, with its workers going, through reads,
 * writes, backup, restore, repair and faults. The test hooks share one folder and one Database
 * that tests use through module variables, so the tests must run one after another. Log output
 * lands in a shared array, where tests look for fallbacks and unreadable messages. Several tests
 * start a second maintenance object on the same path and stop it themselves; others close the
 * database, change the bytes on disk and open it again.
 */
import { fork } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { DatabaseSync } from 'node:sqlite';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import type { AgentMessage } from '../../lib/types/agent-message.ts';
import { DAMAGE_MARK, Database } from './database.ts';
import { DatabaseMaintenance, workerStartData } from './database-maintenance.ts';
import { openDatabaseFile } from './database-connection.ts';
import { DAMAGE_FOUND } from './database-reads.ts';
import { fts } from './maintenance-operations.ts';
import { CURRENT_VERSION } from './migrations/schema-upgrade.ts';
import { WorkerServer } from './worker-server.ts';
import type { WorkerOutcome } from './worker-protocol.ts';

let folder: string;
let database: Database;
const lines: string[] = [];
/**
 * JSON.stringify answers undefined when there are no fields, so the fallback keeps the word
 * "undefined" out of the line.
 */
const note = (message: unknown, fields?: unknown) =>
  void lines.push(`${String(message)} ${JSON.stringify(fields) ?? ''}`);
const logger = { dev: note, info: note, error: note };
const ADD_PROJECT = 'INSERT INTO projects (id, name, created_at, updated_at) VALUES (?, ?, 1, 1)';
/**
 * The thread belongs to project 'p', which the hook before each test inserts.
 */
const addThread = (id: string) =>
  database.run(
    "INSERT INTO threads (id, project_id, created_at, updated_at, last_activity) VALUES (?, 'p', 1, 1, 1)",
    id,
  );
/**
 * Sorted by id, so expectations list 'later' before 'p' whatever the order of insertion.
 */
const projects = () => database.all('SELECT id FROM projects ORDER BY id').map((row) => row.id);

/** Reads on every lane until it is stopped; answers what went wrong with that. */
function keepReading(): { stop(): Promise<unknown[]> } {
  const failures: unknown[] = [];
  let stopped = false;
  // One loop for each lane, with one read at a time in each, so the three lanes are busy side by
  // side.
  const loops = (['interactive', 'background', 'async'] as const).map(async (lane) => {
    while (!stopped) {
      const read = await database.queryViaWorker<{ id: string }>('SELECT id FROM projects ORDER BY id', [], 0, {
        lane,
      });
      // The project 'p' has to sort last for this check: a test that adds an id after 'p' while
      // reading would collect false failures. An empty result counts as a failure too.
      if (!read.ok || read.rows.at(-1)?.id !== 'p') failures.push(read);
    }
  });
  return {
    async stop() {
      // The flag goes first and the loops are awaited after it, so a read still under way is
      // finished and judged before the failures are handed over.
      stopped = true;
      await Promise.all(loops);
      return failures;
    },
  };
}

beforeEach(async () => {
  // Emptied in place, because the logger's closure holds this very array.
  lines.length = 0;
  folder = mkdtempSync(join(tmpdir(), 'reroruv-database-'));
  // The folder 'root' does not exist yet, so opening the database has to create it.
  database = new Database(join(folder, 'root', 'reroruv.db'), { logger });
  await database.init();
  database.run(ADD_PROJECT, 'p', 'Project');
});

afterEach(async () => {
  // Closing comes before the folder goes. Some tests have closed the database already or left it
  // unopened, so close must bear being called again.
  await database.close();
  rmSync(folder, { recursive: true, force: true });
});

describe('the database with its workers', () => {
  it('keeps the file private, reads and writes on the workers and hands the log back at the end', async () => {
    const file = join(folder, 'root', 'reroruv.db');
    // The mask drops the file type bits; 0o600 leaves reading and writing to the owner alone. The
    // log beside the file holds rows as well and needs the same mode.
    expect([statSync(file).mode & 0o777, statSync(`${file}-wal`).mode & 0o777]).toEqual([0o600, 0o600]);
    // Mode 2 is SQLite's incremental auto-vacuum, without which an incremental vacuum would free
    // no pages.
    expect(database.get('PRAGMA auto_vacuum')).toEqual({ auto_vacuum: 2 });

    expect(await database.executeViaWorker(ADD_PROJECT, ['q', 'Second'])).toEqual({ ok: true });
    for (const lane of ['interactive', 'background', 'async'] as const) {
      // Two projects exist and one row is allowed, so the answer is 'p' with truncated set. The
      // trailing semicolon must do no harm, and with the fallback forbidden the row can only come
      // from a worker.
      expect(
        await database.queryViaWorker('SELECT id FROM projects ORDER BY id;', [], 1, {
          lane,
          allowPrimaryFallback: false,
        }),
      ).toEqual({ ok: true, rows: [{ id: 'p' }], truncated: true });
    }
    // The second statement repeats the id 'p'. The worker's batch fails, the same batch is tried
    // on the main connection and fails there too, and 'r' must not survive either attempt.
    const batch = await database.transactionViaWorker([
      { sql: ADD_PROJECT, params: ['r', 'Third'] },
      { sql: ADD_PROJECT, params: ['p', 'Taken'] },
    ]);
    expect(batch).toMatchObject({ ok: false, error: expect.stringContaining('UNIQUE') });
    expect(projects()).toEqual(['p', 'q']);
    // Exactly one fallback is logged, which shows that the single write before the batch was done
    // by the worker.
    expect(lines.filter((line) => line.includes('falling back'))).toEqual([
      expect.stringContaining('transaction failed'),
    ]);

    await database.close();
    // SQLite folds the log into the file and deletes its side files when the last connection
    // closes cleanly, so a leftover here would mean that a connection stayed open.
    expect(readdirSync(join(folder, 'root'))).toEqual(['reroruv.db']);
  });

  it('answers a late read with its deadline and nothing else', async () => {
    // Counting to three million takes far longer than the one millisecond allowed below.
    const slow =
      'WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 3000000) SELECT max(i) AS top FROM n';
    const late = await database.queryViaWorker(slow, [], 1, { lane: 'async', deadlineMs: 1 });
    // Had the late read been repeated on the main thread, a row would be here and that thread
    // would have been blocked for the whole count.
    expect(late).toEqual({
      ok: false,
      rows: [],
      truncated: false,
      timedOut: true,
      error: 'Database worker query exceeded 1 ms',
    });
  });

  it('answers every row, however large, unless its caller goes on by itself', async () => {
    // Three rows with three million characters each. The row limit below is 0, which means none,
    // so a cut can only come from the size.
    const large = `SELECT value, printf('%.*c', 3000000, 'x') AS text FROM json_each('[1, 2, 3]')`;
    const countOf = async (inParts: boolean) => {
      const { rows, truncated } = await database.queryViaWorker(large, [], 0, { inParts, allowPrimaryFallback: false });
      return [rows.length, truncated];
    };
    // Without inParts the caller gets the three rows together; with it the answer stops after the
    // first and sets truncated, and the caller must fetch the rest.
    expect([await countOf(false), await countOf(true)]).toEqual([
      [3, false],
      [1, true],
    ]);
  });

  it('tells of every turn, however many files one of them changed', async () => {
    // An entry takes roughly 200 characters as JSON, so one record comes to more than two
    // megabytes.
    const changes = Array.from({ length: 12_000 }, (_, file) => ({
      path: `venv/lib/python3.12/site-packages/package/module_${file}.py`,
      kind: 'deleted',
      before: { path: 'any', hash: 'a'.repeat(64), size: 1, binary: false },
    }));
    const record = { id: 'turn', before: { files: {} }, changes };
    // The same record is bound once and returned for three turns, so a limit on size that dropped
    // turns or changes would show in the counts.
    const rows = `SELECT value AS turn_id, ? AS data FROM json_each('[1, 2, 3]')`;
    const answer = await database.queryCheckpointSummariesViaWorker(rows, [JSON.stringify(record)], 200);
    // A failed answer makes this expression false, which does not equal the list.
    expect(answer.ok && answer.summaries.map((turn) => turn.changes.length)).toEqual([12_000, 12_000, 12_000]);
  });

  it('numbers history entries one by one, however many arrive together', async () => {
    // The three requests start before any is answered. Each sequence builds on the entries already
    // stored, so two appends reading the same state would get the same number.
    const appended = await Promise.all(
      ['a', 'b', 'c'].map((id) => database.appendHistoryViaWorker(id, 't', 'user', id, undefined, 1)),
    );
    expect(appended).toEqual([1, 2, 3].map((sequence) => ({ ok: true, sequence })));
  });

  it('copies a transcript into a thread and decodes its messages on the worker, leaving out what is damaged', async () => {
    addThread('t');
    const message = (id: string, role: 'user' | 'assistant', text: string, createdAt: number): AgentMessage => ({
      id,
      role,
      origin: 'provider',
      visibility: 'conversation',
      parts: [{ type: 'text', id: `${id}-0`, messageID: id, text }],
      createdAt,
    });
    const outcome = await database.syncProviderDeltasViaWorker('t', 's', [
      message('a', 'user', 'Hello', 1),
      message('b', 'assistant', 'Hi', 2),
      message('c', 'user', 'x', 3),
    ]);
    expect(outcome).toMatchObject({ applied: 3, noop: false });
    // A lone brace is not valid JSON, so message 'c' stays in the table but can't be decoded.
    database.run("UPDATE agent_messages SET parts = '{' WHERE id = 'c'");
    const read = await database.queryMessagesViaWorker('SELECT * FROM agent_messages ORDER BY created_at', [], 10);
    // Arrays are compared by length as well, so this also proves that 'c' is absent. Leaving it
    // out does not set truncated.
    expect(read).toMatchObject({
      ok: true,
      truncated: false,
      messages: [{ id: 'a' }, { id: 'b', parts: [{ text: 'Hi' }] }],
    });
    const prompts = await database.queryUserMessagesViaWorker(
      "SELECT id, parts, created_at FROM agent_messages WHERE role = 'user'",
      [],
      10,
    );
    expect(prompts).toMatchObject({ ok: true, messages: [{ id: 'a', content: 'Hello' }] });
    // A damaged message is skipped on the worker and is no failure of the request, so nothing was
    // repeated on the main thread.
    expect(lines.filter((line) => line.includes('falling back'))).toEqual([]);
    // The folder 'exports' does not exist, so the export has to create it.
    const destination = join(folder, 'exports', 'talk.md');
    expect(await database.exportTranscriptViaWorker('t', false, destination)).toEqual({ ok: true, path: destination });
    // The class [^] matches line breaks too, so the pattern checks the order of the two texts
    // wherever they stand.
    expect(readFileSync(destination, 'utf8')).toMatch(/Hello[^]*Hi/);
    expect(await database.exportTranscriptViaWorker('nobody', false, destination)).toEqual({
      ok: false,
      error: 'no conversation to export',
    });
    // One line each from reading the messages, reading the prompts and exporting the thread.
    expect(lines.filter((line) => line.includes('message c cannot be read'))).toHaveLength(3);
  });

  it('fills the search mirror of a file that has none, and triggers keep it in step', async () => {
    addThread('t');
    const addMessage = (id: string) =>
      database.run(
        "INSERT INTO agent_messages (id, thread_id, role, search_text, created_at) VALUES (?, 't', 'user', 'hello', 1)",
        id,
      );
    for (const id of ['a', 'b', 'c']) addMessage(id);
    // Emptying the mirror and removing its keys from db_meta puts the file in the state of one
    // that never had a mirror, so the next start must fill it.
    database.run('DELETE FROM agent_message_search_meta');
    database.run("DELETE FROM db_meta WHERE key LIKE 'agent_message_search%'");
    await database.close();
    await database.init();
    // The mirror may be filled after init has returned, hence the polling.
    await expect.poll(() => database.isSearchMetaReady(), { timeout: 10_000 }).toBe(true);
    addMessage('d');
    // Three rows come from the filling and the fourth from the trigger on 'd', which was added
    // after the mirror was ready.
    expect(database.get('SELECT COUNT(*) AS rows FROM agent_message_search_meta')).toEqual({ rows: 4 });
  });

  it('restores a backup, and refuses while another connection uses the file', async () => {
    const path = join(folder, 'root', 'reroruv.db');
    const maintenance = new DatabaseMaintenance(path, logger);
    maintenance.start();
    // Reads go on during the backup, which must neither block them into failure nor show them a
    // state without 'p'.
    const readers = keepReading();
    const backup = await maintenance.backupDatabaseToDefaultDir(42);
    expect(await readers.stop()).toEqual([]);
    // This second worker has its own connection to the file and must be gone before the restore,
    // which refuses while others use it.
    await maintenance.stop();
    expect(backup).toMatchObject({ ok: true, path: join(folder, 'root', 'backups', 'reroruv-42.db') });
    // The exact listing also shows that the backup left no temporary file behind.
    expect(readdirSync(join(folder, 'root', 'backups'))).toEqual(['reroruv-42.db']);
    // Written after the backup, so its presence or absence tells below whether a restore has
    // replaced the data.
    database.run(ADD_PROJECT, 'later', 'Later');

    const source = join(folder, 'root', 'backups', 'reroruv-42.db');
    const sibling = new DatabaseSync(path);
    // SQLite puts off most of its work on a file until the first statement, so this read is what
    // makes the sibling a user of it.
    sibling.prepare('SELECT 1 FROM projects').get();
    expect(await database.restoreFromBackup(source)).toMatchObject({
      ok: false,
      reason: 'io',
      error: expect.stringContaining('Quit it'),
    });
    sibling.close();
    expect(projects()).toEqual(['later', 'p']);

    // Sixteen kilobits of the same byte carry no SQLite header, so the source must be turned down
    // before the live file is touched.
    writeFileSync(join(folder, 'broken.db'), Buffer.alloc(8192, 7));
    expect(await database.restoreFromBackup(join(folder, 'broken.db'))).toMatchObject({
      ok: false,
      reason: 'source_invalid',
    });
    expect(await database.restoreFromBackup(join(folder, 'missing.db'))).toMatchObject({
      ok: false,
      reason: 'source_invalid',
    });
    expect(projects()).toEqual(['later', 'p']);

    const others = keepReading();
    // Readers run across the exchange of the file. Both the old and the restored state end with
    // 'p', so a read must succeed on either side of it.
    expect(await database.restoreFromBackup(source)).toEqual({ ok: true, integrityText: 'ok' });
    expect(await others.stop()).toEqual([]);
    expect(projects()).toEqual(['p']);
    expect(await database.queryViaWorker('SELECT id FROM projects', [], 5, { lane: 'async' })).toMatchObject({
      rows: [{ id: 'p' }],
    });
    expect(await database.executeViaWorker(ADD_PROJECT, ['again', 'Again'])).toEqual({ ok: true });
  });

  it('checks, compacts, recovers and reports its size', async () => {
    addThread('t');
    // A row of 8000 bytes does not fit into one page of 4096, so deleting 299 of the 300 frees far
    // more than the 100 pages asked for next.
    for (let i = 0; i < 300; i++)
      database.run(
        "INSERT INTO agent_messages (id, thread_id, role, parts, search_text, created_at) VALUES (?, 't', 'user', ?, 'word', 1)",
        `m${i}`,
        'x'.repeat(8000),
      );
    database.run("DELETE FROM agent_messages WHERE id <> 'm7'");
    const freed = await database.incrementalVacuum(100);
    expect(freed).toMatchObject({ ok: true, freedPages: 100 });
    const maintenance = new DatabaseMaintenance(join(folder, 'root', 'reroruv.db'), logger);
    maintenance.start();
    expect(await maintenance.fullVacuum()).toMatchObject({ ok: true });
    expect(await maintenance.ftsIntegrityCheck()).toMatchObject({
      ok: true,
      details: 'agent_messages_fts: ok\nhistory_fts: ok\nproject_fts: ok',
    });
    expect(await maintenance.healthCheck()).toMatchObject({
      ok: true,
      status: 'ok',
      message: 'SQLite database healthy',
    });
    expect(await maintenance.integrityCheck(false)).toMatchObject({ ok: true, text: 'ok' });
    // The apostrophe would end an SQL string early if the path were put into a statement without
    // quoting.
    expect(await maintenance.recoverTo(join(folder, "it's clean.db"))).toMatchObject({ ok: true, integrityText: 'ok' });
    // Adds an index entry that no history row stands behind. The check must name this table and
    // still report the other two as ok.
    database.run("INSERT INTO history_fts (rowid, content) VALUES (99, 'stray')");
    const damaged: WorkerOutcome<'fts'> = await maintenance.ftsIntegrityCheck();
    expect(damaged.details?.split('\n').filter((line) => line.endsWith(': ok'))).toHaveLength(2);
    expect(damaged.ok).toBe(false);
    // The array's awaits run in order: the rebuild makes the index from the stored rows, which
    // drops the stray entry, and the optimizing follows.
    expect([await maintenance.rebuildFts(), await maintenance.optimizeFts()]).toMatchObject([
      { ok: true },
      { ok: true },
    ]);
    expect(await maintenance.ftsIntegrityCheck()).toMatchObject({ ok: true });
    await maintenance.stop();
    // A stopped maintenance object answers with an error instead of throwing or waiting.
    expect(await maintenance.integrityCheck()).toEqual({ ok: false, text: '', error: 'no maintenance worker' });
    expect(await database.sizeTelemetry()).toMatchObject({
      ok: true,
      journalMode: 'wal',
      schemaVersion: String(CURRENT_VERSION),
      freelistPages: 0,
    });
  });
});

it('leaves nothing to read of a deleted thread, neither in its pages nor in the search tables', async () => {
  const path = join(folder, 'root', 'reroruv.db');
  // Each thread gets a word of its own, in the message's parts and in its search text, so a search
  // through the raw bytes can tell the threads apart.
  const say = (threadId: string, word: string) => {
    for (let i = 0; i < 40; i++)
      database.run(
        "INSERT INTO agent_messages (id, thread_id, role, parts, search_text, created_at) VALUES (?, ?, 'user', ?, ?, 1)",
        `${threadId}${i}`,
        threadId,
        `${word} ${i}`,
        `${word} ${i}`,
      );
  };
  addThread('kept');
  addThread('gone');
  say('kept', 'marmalade');
  say('gone', 'zyzzyva');
  // What the start asked the worker for is over, and the words of an earlier thread are just cleared.
  await database.forgetWords(0);
  // Merges the search index into one large segment. A later deletion only adds a note to such an
  // index, and the word itself stays until the segments are merged again.
  database.run("INSERT INTO agent_messages_fts (agent_messages_fts) VALUES ('optimize')");
  // Sets the state of a clearing that is already under way, so that the deletion below falls into
  // the middle of one.
  database.run("INSERT INTO maintenance_meta (key, value) VALUES ('deleted_words', 'merging')");
  // Holds the write lock, so another connection can't write before the commit. The clearing is
  // therefore started without await; awaiting it here could wait for a lock that this test itself
  // holds.
  database.run('BEGIN IMMEDIATE');
  const clearing = database.forgetWords(0);
  // Gives the clearing time to reach the lock before the thread is deleted.
  await pause(300);
  database.run("DELETE FROM threads WHERE id = 'gone'");
  database.run('COMMIT');
  await clearing;
  // Closing brings the log into the main file, whose bytes are read next.
  await database.close();
  const bytes = readFileSync(path, 'latin1');
  // Finding the kept word proves that the search through the bytes works; without it, a missing
  // 'zyzzyva' would say little.
  expect([bytes.includes('marmalade'), bytes.includes('zyzzyva')]).toEqual([true, false]);
});

it('clears what older versions left of deleted texts, once, when the app closes after a compaction', async () => {
  const path = join(folder, 'root', 'reroruv.db');
  const holds = () => readFileSync(path, 'latin1').includes('zyzzyva');
  addThread('kept');
  addThread('gone');
  // With this off, SQLite leaves deleted content in the freed space, which is how the old texts
  // come to remain.
  database.run('PRAGMA secure_delete = OFF');
  // Even numbers go to 'kept' and odd ones to 'gone', so deleted rows lie between rows that stay
  // and not just in pages that become free as a whole.
  for (let i = 0; i < 200; i++)
    database.run(
      "INSERT INTO agent_messages (id, thread_id, role, search_text, created_at) VALUES (?, ?, 'user', ?, 1)",
      `m${i}`,
      i % 2 ? 'gone' : 'kept',
      i % 2 ? 'zyzzyva' : 'marmalade',
    );
  database.run("DELETE FROM threads WHERE id = 'gone'");
  await database.close();
  // The word must still be there at this point, or its absence after the rewrite would prove
  // nothing.
  expect(holds()).toBe(true);
  await database.init();
  await database.rewriteAtQuit();
  await database.close();
  expect(holds()).toBe(false);
  await database.init();
  // The rewrite must leave the search indexes in agreement with their tables.
  expect(fts(openDatabaseFile(path), 'integrity-check')).toMatchObject({ ok: true });
});

it('finds no damage in a search index that has changed since the last search', async () => {
  // The server runs in the test's own thread and is asked directly, which fixes the order of its
  // steps against those of the main connection.
  const reader = new WorkerServer(workerStartData(join(folder, 'root', 'reroruv.db'), true), () => {});
  const sql = "SELECT rowid FROM project_fts WHERE project_fts MATCH 'Project'";
  // This search makes the reader's connection load the structure of the index, which the next two
  // statements then change from another connection.
  await reader.answer({ kind: 'query', sql, params: [], maxRows: 1 });
  database.run(ADD_PROJECT, 'q', 'Second');
  database.run("INSERT INTO project_fts (project_fts) VALUES ('optimize')");
  expect(await reader.answer({ kind: 'integrity', quick: true })).toMatchObject({ ok: true });
  await reader.answer({ kind: 'shutdown' });
});

describe('a database after a fault', () => {
  it('keeps every committed row of a process that was killed while it wrote', async () => {
    // The child process is to be the only writer.
    await database.close();
    const path = join(folder, 'root', 'reroruv.db');
    const script = join(folder, 'writer.mjs');
    // JSON.stringify turns the path and the statement into valid string literals for the script.
    // Each transaction writes a pair, 'a' and 'b' with the same number, so a transaction kept by
    // halves would show as unequal counts.
    writeFileSync(
      script,
      `import { DatabaseSync } from 'node:sqlite';
      const database = new DatabaseSync(${JSON.stringify(path)}, { timeout: 5000 });
      const insert = database.prepare(${JSON.stringify(ADD_PROJECT)});
      for (let i = 0; ; i++) {
        database.exec('BEGIN IMMEDIATE');
        insert.run('a' + i, 'x'.repeat(5000));
        insert.run('b' + i, 'x'.repeat(5000));
        database.exec('COMMIT');
        if (i === 200) process.send(i);
      }`,
    );
    const writer = fork(script);
    // The message is sent after the commit for i = 200, so the transactions 0 to 200 are done: 201
    // pairs, hence the check for more than 200.
    await once(writer, 'message');
    // SIGKILL can't be handled, so the writer gets no chance to close its connection or to tidy up
    // its log.
    writer.kill('SIGKILL');
    await once(writer, 'exit');

    await database.init();
    expect(database.get('PRAGMA quick_check')).toEqual({ quick_check: 'ok' });
    // A LIKE yields 1 or 0, so each sum is a count; the project 'p' matches neither pattern.
    const counts = database.get("SELECT sum(id LIKE 'a%') AS a, sum(id LIKE 'b%') AS b FROM projects");
    expect(counts?.a).toBe(counts?.b);
    expect(Number(counts?.a)).toBeGreaterThan(200);
  });

  it('says what to do about a damaged file and names the backup to use', async () => {
    const path = join(folder, 'root', 'reroruv.db');
    const maintenance = new DatabaseMaintenance(path, logger);
    maintenance.start();
    await maintenance.backupDatabaseToDefaultDir(7);
    await maintenance.stop();
    await database.close();
    // An emptied file would pass for a new database, which has no backups.
    for (const size of [8192, 0]) {
      // The first pass writes 8192 bytes that are no database, the second an empty file. Both must
      // lead to the same advice and leave the database closed.
      writeFileSync(path, Buffer.alloc(size, 7));
      await expect(database.init()).rejects.toThrow(/is damaged\. .* copy the newest backup, .*reroruv-7\.db/);
      expect(database.isOpen()).toBe(false);
    }
    // A refused opening must not remove the damaged file.
    expect(existsSync(path)).toBe(true);
  });

  it("tells of a part that can't be read any more, and refuses to open until that is repaired", async () => {
    const path = join(folder, 'root', 'reroruv.db');
    const { page, size } = database.get<{ page: number; size: number }>(
      "SELECT rootpage AS page, page_size AS size FROM sqlite_schema, pragma_page_size WHERE name = 'projects'",
    )!;
    await database.close();
    const bytes = readFileSync(path);
    // Pages count from 1, so page 5 with 4096 bytes covers the offsets 16384 up to 20480. The fill
    // changes the buffer in place and returns it.
    writeFileSync(path, bytes.fill(7, (page - 1) * size, page * size));
    // Opening still succeeds, since the damage shows itself when the table is read.
    await database.init();
    const told: unknown[] = [];
    database.watch({ damaged: (error) => void told.push(error), diskFull: () => {} });
    // Both reads throw, yet the watcher is told once.
    for (const _again of [1, 2]) expect(() => database.all('SELECT name FROM projects')).toThrow('malformed');
    expect(told).toHaveLength(1);
    await database.close();
    // The same bytes opened before; that damage was met in between is remembered across the close.
    await expect(database.init()).rejects.toThrow('is damaged');
  });

  it('builds an index anew that lacks rows, without a question', async () => {
    const path = join(folder, 'root', 'reroruv.db');
    const index = "name = 'idx_threads_activity'";
    // The root page and the definition are kept, because the index's schema row is deleted and put
    // back below.
    const { at, sql } = database.get<{ at: number; sql: string }>(
      `SELECT rootpage AS at, sql FROM sqlite_schema WHERE ${index}`,
    )!;
    await database.close();
    const file = openDatabaseFile(path);
    // Defensive mode forbids writing to sqlite_schema even with writable_schema on.
    file.enableDefensive(false);
    const change = (schema: string) =>
      file.exec(`PRAGMA writable_schema = ON; ${schema}; PRAGMA writable_schema = RESET`);
    // While the index is missing from the schema, SQLite does not maintain it, so the row 't'
    // reaches the table alone. Restoring the entry with its old root page gives an index that
    // lacks that row.
    change(`DELETE FROM sqlite_schema WHERE ${index}`);
    file.exec("INSERT INTO threads (id, project_id, created_at, updated_at, last_activity) VALUES ('t', 'p', 1, 1, 1)");
    change(`INSERT INTO sqlite_schema VALUES ('index', 'idx_threads_activity', 'threads', ${at}, '${sql}')`);
    file.close();

    const reads = new WorkerServer(workerStartData(path, true), () => {});
    const found = await reads.answer({ kind: 'integrity', quick: true });
    await reads.answer({ kind: 'shutdown' });
    expect(found.error).toMatch(DAMAGE_FOUND);
    // The mark beside the file reports damage to the next opening, which here must repair the
    // index instead of refusing.
    writeFileSync(path + DAMAGE_MARK, '');
    await database.init();
    // INDEXED BY forces the read through this index, so 't' appears only if the index was built
    // anew.
    expect(database.all('SELECT id FROM threads INDEXED BY idx_threads_activity')).toEqual([{ id: 't' }]);
  });

  // A damaged index costs no rows, since they live in the table. A damaged root page of the table
  // can cost all 900, and one damaged page below it at most the rows it holds, taken here as 50.
  it.each([
    { damaged: 'idx_threads_activity', incomplete: false, threads: 900 },
    { damaged: 'threads', incomplete: true, threads: 0 },
    { damaged: 'a page of threads', incomplete: true, threads: 850 },
  ])('copies what can be read when $damaged is damaged', async ({ damaged, incomplete, threads }) => {
    const path = join(folder, 'root', 'reroruv.db');
    database.transaction(() => {
      for (let i = 0; i < 900; i++) addThread(`t${i}`);
    });
    const rootPage = (name: string) =>
      Number(database.get('SELECT rootpage FROM sqlite_schema WHERE name = ?', name)?.rootpage);
    // A table's own pages are those that hold a row's text.
    const needle = Buffer.from('t450');
    const root = damaged.startsWith('a page') ? undefined : rootPage(damaged);
    await database.close();
    const bytes = readFileSync(path);
    // SQLite marks a leaf page of a table with 13 in its first byte, which keeps out index pages
    // that hold the id too. Positions count from 0 and pages from 1: position 20 is page 21, at
    // the offsets 81920 up to 86016.
    const page =
      root ??
      1 +
        Array.from({ length: bytes.length / 4096 }, (_, at) => at).find(
          (at) => bytes[at * 4096] === 13 && bytes.subarray(at * 4096, (at + 1) * 4096).includes(needle),
        )!;
    writeFileSync(path, bytes.fill(7, (page - 1) * 4096, page * 4096));
    const maintenance = new DatabaseMaintenance(path, logger);
    maintenance.start();
    const copy = join(folder, 'copy.db');
    // The copy has to be sound in itself even where rows are missing; incomplete is what tells of
    // the loss.
    expect(await maintenance.recoverTo(copy)).toMatchObject({ ok: true, integrityText: 'ok', incomplete });
    await maintenance.stop();
    using reader = new DatabaseSync(copy);
    const kept = Number(reader.prepare('SELECT COUNT(*) AS kept FROM threads').get()?.kept);
    expect(kept).toBeGreaterThanOrEqual(threads);
    // Ties the flag to the real loss: fewer than 900 rows exactly when incomplete is set.
    expect(kept < 900).toBe(incomplete);
    expect(reader.prepare('SELECT id FROM projects').all()).toEqual([{ id: 'p' }]);
  });

  it('reports a full disk as one, and goes on once there is space', async () => {
    let told = 0;
    database.watch({ damaged: () => {}, diskFull: () => void (told += 1) });
    // Leaves room for two more pages, while a name of 100,000 characters needs about 25 of 4096
    // bytes. The limit belongs to the connection, so it is set through the same database that then
    // writes.
    const limit = Number(database.get('PRAGMA page_count')?.page_count) + 2;
    database.run(`PRAGMA max_page_count = ${limit}`);
    expect(() => database.run(ADD_PROJECT, 'big', 'x'.repeat(100_000))).toThrow('full');
    expect(() => database.transaction(() => database.run(ADD_PROJECT, 'big', 'x'.repeat(100_000)))).toThrow('full');
    expect(told).toBeGreaterThan(0);
    database.run('PRAGMA max_page_count = 1000000');
    // The id is the same as in the failed attempts, so this also proves that neither left a row
    // behind.
    database.run(ADD_PROJECT, 'big', 'x'.repeat(100_000));
    expect(projects()).toEqual(['big', 'p']);
  });
});
