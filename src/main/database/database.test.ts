/*
 * Checks the database where it has no worker, and the helpers that bound rows, order history, hide
 * archives, report slow statements, probe health and schedule upkeep. A fresh database is made
 * before each test and disposed of after it. The last two tests leave it alone and open a bare
 * connection in memory with just the tables they need, so they can fill it up or pass in times of
 * their own.
 */
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import type { SqlValue } from '../../lib/types/database.ts';
import { boundedRows } from './bounded-query.ts';
import { Database } from './database.ts';
import { probeHealth } from './maintenance-operations.ts';
import { openDatabaseFile } from './database-connection.ts';
import { noteBackup, takeDueBackup, takeDueTask } from './periodic-maintenance.ts';
import {
  HistoryRepo,
  buildHistoryLoadPageSql,
  buildHistorySearchSql,
  runHistoryAppend,
  unarchivedSubtreeSql,
  unarchivedThreadSql,
} from './repositories/history-repo.ts';
import { reportSlowMainThreadOperation } from './slow-statements.ts';
import { testDatabase } from './test-database.ts';

const ADD_PROJECT = 'INSERT INTO projects (id, name, created_at, updated_at) VALUES (?, ?, 1, 1)';
let database: Database & Disposable;

beforeEach(async () => {
  database = await testDatabase();
});

afterEach(() => database[Symbol.dispose]());

describe('a database in memory', () => {
  it('nests transactions and rolls back what failed', () => {
    database.transaction(() => {
      database.run(ADD_PROJECT, 'a', 'One');
      // The inner transaction fails at its second insert and takes 'b' with it. The error is
      // caught inside the outer one, which goes on and commits 'a'.
      expect(() =>
        database.transaction(() => {
          database.run(ADD_PROJECT, 'b', 'Two');
          database.run(ADD_PROJECT, 'a', 'Again');
        }),
      ).toThrow('UNIQUE');
    });
    expect(database.all('SELECT id FROM projects')).toEqual([{ id: 'a' }]);
    expect(database.get('SELECT name FROM projects WHERE id = ?', 'b')).toBeUndefined();
  });

  it('has no worker: the main thread answers where that is allowed', async () => {
    expect(database.hasMaintenanceWorker()).toBe(false);
    expect(await database.executeViaWorker(ADD_PROJECT, ['a', 'One'])).toEqual({ ok: true });
    expect(await database.queryViaWorker('SELECT id FROM projects', [], 3)).toEqual({
      ok: true,
      rows: [{ id: 'a' }],
      truncated: false,
    });
    expect(await database.executeViaWorker(ADD_PROJECT, ['b', 'Two'], { allowPrimaryFallback: false })).toEqual({
      ok: false,
      error: 'Database worker is unavailable',
    });
    expect(await database.queryViaWorker('SELECT 1', [], 1, { allowPrimaryFallback: false })).toMatchObject({
      ok: false,
      error: 'Database worker is unavailable',
    });
    expect(await database.sizeTelemetry()).toMatchObject({ ok: false, dbBytes: 0, error: 'no maintenance worker' });
    // The missing worker is reported before the path matters: a file that isn't there would
    // otherwise be an invalid source.
    expect(await database.restoreFromBackup('/nowhere')).toEqual({
      ok: false,
      reason: 'io',
      error: 'no maintenance worker',
    });
  });

  it('says that it is closed', async () => {
    await database.close();
    expect(() => database.all('SELECT 1')).toThrow('Database not initialised. Call init() first.');
  });
});

// The table holds five rows. Exactly five allowed is not a cut, 0 means no limit, and a LIMIT
// inside the statement, in a subquery or at its end, must not upset the bound. A byte budget of 1
// still lets one row through, so a caller that reads on makes progress.
it.each([
  { sql: 'SELECT i FROM n ORDER BY i;', maxRows: 3, rows: 3, truncated: true },
  { sql: 'SELECT i FROM n ORDER BY i', maxRows: 5, rows: 5, truncated: false },
  { sql: 'SELECT i FROM n ORDER BY i', maxRows: 0, rows: 5, truncated: false },
  { sql: 'SELECT i FROM (SELECT i FROM n LIMIT 4)', maxRows: 3, rows: 3, truncated: true },
  { sql: 'SELECT i FROM n limit 2', maxRows: 3, rows: 2, truncated: false },
  { sql: 'SELECT i FROM n', maxRows: 0, byteBudget: 100, rows: 2, truncated: true },
  { sql: 'SELECT i FROM n', maxRows: 0, byteBudget: 1, rows: 1, truncated: true },
])('bounds $sql to $maxRows rows and $byteBudget bytes', ({ sql, maxRows, byteBudget, rows, truncated }) => {
  database.run('CREATE TABLE n (i)');
  for (let i = 0; i < 5; i++) database.run('INSERT INTO n VALUES (?)', i);
  const answer = boundedRows(database, sql, [], maxRows, byteBudget);
  expect([answer.rows.length, answer.truncated]).toEqual([rows, truncated]);
});

it('keeps the prompt history of a thread in order', () => {
  const history = new HistoryRepo(database);
  const append = (id: string) =>
    runHistoryAppend(database, {
      id,
      threadId: 't',
      role: 'user',
      content: `word ${id}`,
      metadata: id === '2' ? { a: 1 } : undefined,
      timestamp: 1,
    });
  // The entries are appended in the order of the array, and each gets the next number of its
  // thread.
  expect(['1', '2', '3', '4', '5'].map(append)).toEqual([1, 2, 3, 4, 5]);
  expect(history.load('t', 2)).toEqual([
    { id: '1', role: 'user', content: 'word 1', timestamp: 1 },
    { id: '2', role: 'user', content: 'word 2', metadata: { a: 1 }, timestamp: 1 },
  ]);
  // Removes the sequences 3, 4 and 5. The next append takes 3 again, one above the highest left,
  // and the thread then holds the entries 1, 2 and 6.
  history.truncateFromSequence('t', 3);
  expect([append('6'), history.count('t')]).toEqual([3, 3]);
  const page = buildHistoryLoadPageSql('t', 1);
  expect(database.all(page.sql, ...page.params).map((row) => row.id)).toEqual(['2', '6']);
});

it('hides what is archived, or lies under an archive, from lists and from the history search', () => {
  for (const id of ['p', 'gone']) database.run(ADD_PROJECT, id, id);
  // The given values override the defaults, and the column list follows from the keys, so each
  // call names just what sets its thread apart.
  const add = (id: string, values: Record<string, SqlValue> = {}) => {
    const row = { id, project_id: 'p', created_at: 1, updated_at: 1, last_activity: 1, ...values };
    database.run(
      `INSERT INTO threads (${Object.keys(row).join()}) VALUES (${Object.keys(row)
        .map(() => '?')
        .join()})`,
      ...Object.values(row),
    );
    // The history entries share one word, so the search below can differ only by what is archived.
    runHistoryAppend(database, { id: `h-${id}`, threadId: id, role: 'user', content: 'needle', timestamp: 1 });
  };
  add('plain');
  add('flagged', { archived: 1 });
  add('named');
  add('in-project', { project_id: 'gone' });
  add('of-assistant', { assistant_id: 'a' });
  add('worker', { coordinator_thread_id: 'flagged' });
  add('grandchild', { coordinator_thread_id: 'worker' });
  add('host', { archived: 1, assistant_getting_started: 1 });
  add('run', { assistant_task_id: 'host' });
  add('parent');
  add('archived-child', { coordinator_thread_id: 'parent', archived: 1 });
  for (const [kind, id] of [
    ['thread', 'named'],
    ['project', 'gone'],
    ['assistant', 'a'],
  ]) {
    // Each pair has both values; the null satisfies the type of the destructured elements.
    database.run('INSERT INTO archives VALUES (?, ?, 1)', kind ?? null, id ?? null);
  }
  // 'worker' is hidden by its archived coordinator, but 'grandchild' shows, because 'worker'
  // itself is not archived. 'parent' shows despite its archived child, and 'run' although its
  // 'host' is archived.
  const visible = ['grandchild', 'parent', 'plain', 'run'];
  expect(
    database.all(`SELECT id FROM threads WHERE ${unarchivedThreadSql()} ORDER BY id`).map((row) => row.id),
  ).toEqual(visible);
  // The subtree condition looks downwards as well and drops 'parent' for its archived child.
  expect(
    database
      .all(
        `SELECT t.id FROM threads AS t WHERE ${unarchivedThreadSql('t')} AND ${unarchivedSubtreeSql('t')} ORDER BY id`,
      )
      .map((row) => row.id),
  ).toEqual(['grandchild', 'plain', 'run']);
  expect(
    new HistoryRepo(database)
      .search('needle', 'p')
      .map((entry) => entry.id)
      .sort(),
  ).toEqual(visible.map((id) => `h-${id}`));
  // The limit is held between 1 and 200.
  expect([500, 0].map((limit) => buildHistorySearchSql('needle', undefined, limit).maxRows)).toEqual([200, 1]);
});

it('reports a statement that costs the main thread a frame, without its values', () => {
  const reports: unknown[] = [];
  const logger = {
    dev: () => {},
    info: (_message: unknown, fields: unknown) => void reports.push(fields),
    error: () => {},
  };
  // The first duration lies below the threshold and leaves no report. The second is reported,
  // rounded from 16.74 to 16.7, with the line break and spaces in its SQL reduced to one space.
  reportSlowMainThreadOperation(logger, 'get', 16.6, 'SELECT 1');
  reportSlowMainThreadOperation(logger, 'get', 16.74, 'SELECT\n   1');
  expect(reports).toEqual([
    {
      operation: 'get',
      durationMs: 16.7,
      sql: 'SELECT 1',
      caller: expect.arrayContaining([expect.stringContaining('database.test.ts')]),
    },
  ]);
});

it('tells a full disk from other trouble', async () => {
  const connection = openDatabaseFile(':memory:');
  connection.exec('CREATE TABLE db_meta (key, value); CREATE TABLE maintenance_meta (key TEXT PRIMARY KEY, value)');
  const file = { path: ':memory:', retentionDays: 1, connection: () => connection, closeConnection: () => {} };
  expect(probeHealth(file)).toMatchObject({ ok: true, status: 'ok' });
  // The text speaks of the disk but comes from a trigger, so the probe must answer with a plain
  // error and not with a full disk.
  connection.exec(
    "CREATE TRIGGER refuse BEFORE INSERT ON maintenance_meta BEGIN SELECT RAISE(ABORT, 'disk I/O error'); END",
  );
  expect(probeHealth(file)).toMatchObject({
    ok: false,
    status: 'error',
    message: 'SQLite health probe failed: disk I/O error',
  });
  // SQLite does not lower this limit below the file's present size, so the pages in use remain and
  // no new one can be added.
  connection.exec('DROP TRIGGER refuse; DELETE FROM maintenance_meta; PRAGMA max_page_count = 1');
  const fill = connection.prepare('INSERT INTO maintenance_meta VALUES (?, NULL)');
  // Ends by the error alone, once the existing pages have no room left, so the probe's own write
  // meets a full database.
  expect(() => {
    for (let i = 0; ; i++) fill.run(i);
  }).toThrow('full');
  expect(probeHealth(file)).toMatchObject({ ok: false, status: 'full_disk' });
  connection.close();
});

it('does each piece of periodic maintenance once in its time, whoever asks', () => {
  const connection = openDatabaseFile(':memory:');
  connection.exec('CREATE TABLE maintenance_meta (key TEXT PRIMARY KEY, value)');
  // The backup is asked for first and a task only when none is due, so one call takes at most one
  // piece of work.
  const take = (now: number) => (takeDueBackup(connection, now) ? 'backup' : takeDueTask(connection, now)?.kind);
  // The elements are evaluated in order, and each take notes its time in the table. By the fifth
  // call nothing is due.
  expect([take(1), take(2), take(3), take(4), take(5)]).toEqual([
    'backup',
    'checkpoint',
    'retention',
    'execute',
    undefined,
  ]);
  // A backup that was not made, or whose time a clock has noted that has been set back since, is due again.
  expect([take(3_600_002), take(3_600_003), take(3_600_004)]).toEqual(['backup', 'checkpoint', undefined]);
  noteBackup(connection);
  // The retention and the 'execute' task, taken at 3 and 4, are still not due here, so they come
  // round less often than the backup and the checkpoint.
  expect([take(7_200_005), take(7_200_006), take(7_200_007)]).toEqual(['backup', 'checkpoint', undefined]);
  connection.close();
});
