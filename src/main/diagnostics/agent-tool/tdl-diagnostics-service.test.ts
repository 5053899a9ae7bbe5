/*
 * Runs the diagnostics service against a real database file and log folder in a temporary
 * directory. The tests share one seeded database, and each call through ask builds a fresh service
 * whose search finds nothing, so thread searches fall back to titles. The log test creates its
 * files as it goes, so its steps depend on their order. The query tests cover both the checks on
 * the text and the refusals that come from the database itself.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { UnknownRecord } from '../../../lib/validation.ts';
import { Database } from '../../database/database.ts';
import { AgentMessageRepo } from '../../database/repositories/agent-message-repo.ts';
import { TdlDiagnosticsService } from './tdl-diagnostics-service.ts';

const configRoot = mkdtempSync(join(tmpdir(), 'diagnostics-'));
const database = new Database(join(configRoot, 'app.db'));
const ask = (action: string, input: UnknownRecord = {}, queryDeadlineMs?: number) =>
  new TdlDiagnosticsService({ database, configRoot, search: async () => [], queryDeadlineMs }).runDiagnostics({
    action,
    ...input,
  });
/**
 * Counts without end, so each statement built on it needs a LIMIT, a row cap or the deadline to
 * finish.
 */
const COUNTING = 'WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n)';

beforeAll(async () => {
  await database.init();
  // Both projects share a name and both threads a title, so a lookup by title has two candidates
  // and a scope filter has something to remove.
  for (const id of ['p', 'inbox']) {
    database.run(
      "INSERT INTO projects(id, name, path, created_at, updated_at) VALUES(?, 'ledger', ?, 1, 1)",
      id,
      `/${id}`,
    );
    database.run(
      "INSERT INTO threads(id, project_id, provider_id, title, status, created_at, updated_at, last_activity) VALUES(?, ?, 'x', 'Fix Retries', 'completed', 1, 1, 1)",
      `t-${id}`,
      id,
    );
  }
  // The second message is blank. It should vanish from what is read, yet it still counts as a
  // message when a page is cut.
  for (const [index, text] of ['Use password=hunter2', ' '].entries()) {
    const id = `m${index}`;
    const parts = [{ type: 'text' as const, id, messageID: id, text }];
    new AgentMessageRepo(database).upsert({ id, role: 'user', createdAt: index, parts }, 't-p');
  }
  // With foreign keys off, the capability row below needs no matching parent rows.
  database.run('PRAGMA foreign_keys = OFF');
  database.run("INSERT INTO assignment_api_capabilities VALUES('live-token', 'worker', 'a', 't-p', NULL, 1)");
});

afterAll(async () => {
  // The database is closed first, since some platforms refuse to delete a file that is open.
  await database.close();
  rmSync(configRoot, { recursive: true, force: true });
});

test('threads are found and read, without the secrets in them', async () => {
  expect(await ask('lookup_thread', { query: 't-p' })).toMatchObject({
    matchedThread: { projectName: 'ledger' },
    candidates: [],
  });
  expect(await ask('lookup_thread', { query: 'fix retries' })).toMatchObject({ candidates: [{}, {}] });
  // Both titles contain "retr", and the chats family leaves just the inbox thread.
  expect(await ask('search_threads', { query: 'retr', family: 'chats' })).toMatchObject({
    threads: [{ id: 't-inbox', matchedIn: 'title' }],
  });
  await expect(ask('search_threads', { query: 'a', family: 'all' })).rejects.toThrow('family must be');
  // A limit of 0 means the default of 40 here. The array has to match in length too, which proves
  // that the blank message was dropped.
  expect(await ask('read_messages', { thread_id: 't-p', limit: 0 })).toMatchObject({
    messages: [{ text: 'Use password=[REDACTED]' }],
  });
  await expect(ask('read_messages', { thread_id: 'nobody' })).rejects.toThrow('There is no thread with the id nobody');
  expect(await ask('list_groups', { project_id: 'p' })).toEqual({
    projects: [
      {
        id: 'p',
        name: 'ledger',
        kind: 'projects',
        threadCount: 1,
        scopes: [{ id: 'default', name: 'Default', threadCount: 1 }],
      },
    ],
    assistants: [],
  });
  expect(await ask('list_schema', { table: 'DB_META' })).toMatchObject({
    tables: [
      {
        name: 'db_meta',
        columns: [
          { name: 'key', primaryKey: true },
          { name: 'value', notNull: true, primaryKey: false },
        ],
      },
    ],
  });
});

test('an agent hears of what it was not told', async () => {
  // A failing search must not fail the call: titles are tried instead, and the reason ends up in
  // the note.
  const search = () => Promise.reject(new Error('disk I/O error'));
  const service = new TdlDiagnosticsService({ database, configRoot, search });
  expect(await service.runDiagnostics({ action: 'search_threads', query: 'invoice' })).toEqual({
    threads: [],
    note: 'What was said in threads could not be searched: disk I/O error',
  });
  // The thread has two messages, so a page of one leaves an older one behind.
  expect(await ask('read_messages', { thread_id: 't-p', limit: 1 })).toMatchObject({
    note: 'Older messages of this thread are left out.',
  });
});

test('logs are read from their end, by day or from an old flat file', async () => {
  // Has to run before the first day folder is made, because the message depends on there being
  // none.
  await expect(ask('read_log', { file: '2020-01-01/main.jsonl' })).rejects.toThrow('no day folders exist');
  mkdirSync(join(configRoot, 'logs/2020-01-02'), { recursive: true });
  // The torn line is no JSON and is not counted, which is why the note below speaks of 2 entries
  // and not 3.
  const lines = ['{"level":"error","message":"Bearer abc"}', 'torn', '{"level":"info","message":"fine"}'];
  writeFileSync(join(configRoot, 'logs/main.jsonl'), lines.join('\n'));
  expect(await ask('read_log', { file: 'main.jsonl', level: 'ERROR' })).toMatchObject({
    entries: [{ message: 'Bearer [REDACTED]' }],
  });
  // For logs a limit of 0 is raised to 1 and does not fall back to a default, unlike the one for
  // messages.
  expect(await ask('read_log', { file: 'main.jsonl', limit: 0 })).toMatchObject({
    entries: [{ message: 'fine' }],
    note: 'Only the latest 1 of 2 entries are listed.',
  });
  // A missing file in a day that exists reads as empty, while a missing day is an error that lists
  // the days on disk.
  expect(await ask('read_log', { file: 'logs/2020-01-02/error.log' })).toMatchObject({ entries: [] });
  await expect(ask('read_log', { file: '2020-01-01/error.log' })).rejects.toThrow('Days on disk: 2020-01-02');
  for (const file of ['../config.json', '/main.jsonl', 'app.db'])
    await expect(ask('read_log', { file })).rejects.toThrow('Log file not readable');
});

test('a query answers bounded rows and cells, and no live token', async () => {
  const query = (sql: string, params?: unknown[]) => ask('query_sql', { sql, params });
  // One column for each rule on cells: the token comes back as null, true is bound as 1, a blob
  // shows just its size, 2^53 + 1 becomes a string because a number cannot hold it exactly, and
  // 4000 hex digits are cut to 2000.
  const sql =
    "SELECT token, ? AS flag, x'0102' AS bytes, 9007199254740993 AS big, hex(zeroblob(2000)) AS long FROM assignment_api_capabilities;;";
  expect(await query(sql, [true])).toMatchObject({
    rows: [
      {
        token: null,
        flag: 1,
        bytes: '<blob:2 bytes>',
        big: '9007199254740993',
        long: `${'0'.repeat(2000)}... [truncated]`,
      },
    ],
  });
  expect(await query(`${COUNTING} SELECT i FROM n LIMIT 200`)).toMatchObject({ rowCount: 200, truncated: false });
  // The extra parenthesis and the open comment hide the added LIMIT, so this proves that the 200
  // rows are also capped while they are read.
  expect(await query(`${COUNTING} SELECT i FROM n) /*`)).toMatchObject({ rowCount: 200, truncated: true });
  expect(await query('PRAGMA "main".table_info("db_meta")')).toMatchObject({ rowCount: 2 });
  expect(
    await query("SELECT count(*) AS n FROM agent_messages_fts WHERE agent_messages_fts MATCH 'use'"),
  ).toMatchObject({ rows: [{ n: 1 }] });
  // EXPLAIN lists the steps of the DELETE without running it, so both threads are still there.
  await query('EXPLAIN DELETE FROM threads');
  expect(database.all('SELECT id FROM threads')).toHaveLength(2);
});

test.each([
  ['DELETE FROM threads', 'accepts read-only'],
  ['/* */ SELECT 1', 'accepts read-only'],
  ["SELECT ';'", 'exactly one statement'],
  ['WITH a AS (SELECT 1) DELETE FROM threads', 'syntax error'],
  ['PRAGMA user_version = 9', 'PRAGMA user_version is not allowed'],
  ['EXPLAIN /* */ PRAGMA query_only = OFF', 'not authorized'],
  ["SELECT load_extension('x')", 'That SQL function is not allowed'],
])('%s is refused', async (sql, refusal) => {
  await expect(ask('query_sql', { sql })).rejects.toThrow(refusal);
});

test('an endless query is stopped, while the app goes on writing', async () => {
  // Left unawaited so that the write below happens while the query is still running. The deadline
  // of 1000 ms is what the message gives as 1 seconds.
  const endless = ask('query_sql', { sql: `${COUNTING} SELECT count(*) FROM n, threads` }, 1_000);
  database.setMetaFlag('still', 'writing');
  await expect(endless).rejects.toThrow('The query was stopped after 1 seconds');
});
