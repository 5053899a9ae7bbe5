/*
 * Runs the message encoder, its SQL statements and the row decoder against a test database, with a
 * few tests that need no database at all. A typical test builds a message with `message`, encodes
 * it, runs the resulting statements through `write` and reads the raw row back with `stored`. Each
 * database test opens its own database and releases it through `using`, so no rows carry over. The
 * last test also writes real files and links to a temporary folder, because grants depend on what
 * the file system resolves.
 */
import { mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { expect, test } from 'vitest';
import { PERSISTED_TEXT_BOUND, SECRET_ANSWER_NOTE } from '../../lib/conversation/agent-part-bounds.ts';
import type { AgentMessage, AgentPart } from '../../lib/types/agent-message.ts';
import type { Row, Statement } from '../../lib/types/database.ts';
import type { Database } from './database.ts';
import {
  attachmentGrantStatements,
  encodeAgentMessage,
  encodeWriteStatement,
  mapMessageRows,
  parseMessageAuthor,
  previewText,
  rowToMessage,
} from './agent-message-row.ts';
import { moveProjectRows } from './moved-project.ts';
import { testDatabase } from './test-database.ts';

const base = { id: 'part', messageID: 'm1' };
const text = (value: string): AgentPart => ({ ...base, type: 'text', text: value });
/**
 * Leaves `origin` and `visibility` out, so the encoder has to choose them by session unless
 * `change` names them.
 */
const message = (change: Partial<AgentMessage> = {}): AgentMessage => ({
  id: 'm1',
  role: 'assistant',
  parts: [text('Hello')],
  createdAt: 5,
  ...change,
});

/**
 * Two threads of one project let a test offer the same message id to a second owner.
 */
async function databaseWithThreads() {
  const database = await testDatabase();
  database.run('INSERT INTO projects (id, name, path, created_at, updated_at) VALUES (?, ?, ?, 0, 0)', 'p', 'P', '/p');
  for (const id of ['t1', 't2']) {
    database.run(
      'INSERT INTO threads (id, project_id, created_at, updated_at, last_activity) VALUES (?, ?, 0, 0, 0)',
      id,
      'p',
    );
  }
  return database;
}

/**
 * Keeps the given order, which matters for grants: their insert selects from the message row, so
 * the row has to be written first.
 */
function write(database: Database, ...statements: Statement[]): void {
  for (const { sql, params = [] } of statements) database.run(sql, ...params);
}

const stored = (database: Database, id: string) => database.get<Row>('SELECT * FROM agent_messages WHERE id = ?', id)!;

test('a message survives its row', async () => {
  using database = await databaseWithThreads();
  // Picks values that careless conversion would lose: `hidden`, because `conversation` reads back
  // as absent, a `contextUsed` of 0, and a `structuredOutput` of null, which differs from having
  // none.
  const full = message({
    origin: 'user',
    role: 'user',
    visibility: 'hidden',
    transportParts: [text('sent')],
    transportOrigin: 'orchestrator',
    modelId: 'model',
    vantleAppearance: { icon: 'x' },
    references: [{ label: 'a', text: 'b' }],
    author: { assistantId: 'a', name: 'Ada', color: 'red' },
    completedAt: 9,
    cost: 0.25,
    tokens: { input: 1, output: 2, reasoning: 0, cacheRead: 0, cacheWrite: 0, total: 3 },
    contextEstimated: true,
    contextUsed: 0,
    error: 'broke',
    structuredOutput: null,
  });
  write(database, encodeWriteStatement(encodeAgentMessage(full, 't1')));
  // Without the second argument the transport parts and their origin would be missing from the
  // result.
  expect(rowToMessage(stored(database, 'm1'), true)).toEqual(full);
  expect(stored(database, 'm1')).toMatchObject({ tokens_total: 3, structured_output: 'null', search_text: 'Hello' });

  write(
    database,
    encodeWriteStatement(encodeAgentMessage(message({ id: 'm2', contextEstimated: false }), 't1')),
    encodeWriteStatement(encodeAgentMessage(message({ id: 'm3' }), 't1', 'child')),
  );
  // The encoder fills in `provider` and `conversation`, but only the origin comes back, since the
  // default visibility is read as absent. A false `contextEstimated` is stored as 0 and is absent
  // too.
  expect(rowToMessage(stored(database, 'm2'))).toEqual({ ...message({ id: 'm2' }), origin: 'provider' });
  expect(rowToMessage(stored(database, 'm3'))).toMatchObject({ origin: 'subagent', visibility: 'subagent_trace' });
});

test('a write never takes over the row of another thread or session', async () => {
  using database = await databaseWithThreads();
  write(database, encodeWriteStatement(encodeAgentMessage(message(), 't1')));
  // Each pair differs from the stored owner in one respect, first the thread and then the session,
  // so both halves of the condition are tested.
  for (const [thread, session] of [
    ['t2', undefined],
    ['t1', 'child'],
  ] as const) {
    write(database, encodeWriteStatement(encodeAgentMessage(message({ parts: [text('stolen')] }), thread, session)));
  }
  expect(stored(database, 'm1')).toMatchObject({ thread_id: 't1', session_id: null, search_text: 'Hello' });
});

test('the hash changes with the content and with nothing else', () => {
  // Origin and visibility are fixed here because their defaults depend on the session: `child`
  // would otherwise turn `provider` into `subagent` and change the hash.
  const hash = (change: Partial<AgentMessage>, ...place: [string, string?]) =>
    encodeAgentMessage(message({ origin: 'user', visibility: 'hidden', ...change }), ...place).contentHash;
  const original = hash({}, 't1');
  expect(original).toMatch(/^[0-9a-f]{64}$/);
  expect([hash({}, 't2'), hash({}, 't1', 'child'), hash({ id: 'other' }, 't1')]).toEqual([
    original,
    original,
    original,
  ]);
  // Four entries remain only if all four hashes differ from one another.
  expect(
    new Set([
      original,
      hash({ completedAt: 1 }, 't1'),
      hash({ contextEstimated: true }, 't1'),
      hash({ parts: [text('Bye')] }, 't1'),
    ]).size,
  ).toBe(4);
});

test('what a store keeps is bounded, searchable and free of secrets', () => {
  // One character over the bound is enough to make the stored part shorter than the original.
  const output = 'o'.repeat(PERSISTED_TEXT_BOUND + 1);
  const encoded = encodeAgentMessage(
    message({
      parts: [
        { ...base, type: 'subagent', activity: { status: 'completed', agent: 'a', description: 'Look', output } },
        { ...base, type: 'question', question: { prompt: 'Key?', secretRequest: true, answer: 'hunter2' } },
        { ...base, type: 'question', question: { prompt: 'Sure?', answer: '  ' } },
      ],
    }),
    't1',
  );
  // Search text comes from the uncapped parts, so it holds the whole output while `partsJson` does
  // not. The answer of two spaces trims to nothing and gets no answer line.
  expect(encoded.searchText).toBe(`Look\n${output}\nQuestion: Key?\nAnswer: ${SECRET_ANSWER_NOTE}\nQuestion: Sure?`);
  expect(encoded.partsJson.length).toBeLessThan(PERSISTED_TEXT_BOUND + 1_000);
  expect(encoded.partsJson).not.toContain('hunter2');
});

test('a damaged row is reported and leaves the others readable', () => {
  const row = (id: string, parts: string): Row => ({ id, role: 'assistant', parts, created_at: 1 });
  const damaged: string[] = [];
  const rows = [row('a', '[]'), row('b', '[{'), row('c', JSON.stringify([text('<think>hm</think>Yes')]))];
  // The unclosed JSON of `b` is skipped while `a` and `c` keep their order, and `c` loses its
  // thinking text because its role is assistant.
  expect(mapMessageRows(rows, false, (id) => damaged.push(id))).toMatchObject([
    { id: 'a' },
    { id: 'c', parts: [{ text: 'Yes' }] },
  ]);
  expect(damaged).toEqual(['b']);
});

// Forty words of five characters exceed the bound of 160. The cut ends in the space after word 32,
// so exactly 32 words remain, whereas 200 letters without a space are cut at 160.
test.each([
  ['user', [text('  Hello\n there ')], 'Hello there'],
  ['assistant', [text('note <assistant_result>Short.</assistant_result>')], 'Short.'],
  ['assistant', [text('only </assistant_result>')], ''],
  ['assistant', [text(`${'word '.repeat(40)}`)], `${'word '.repeat(32).trim()}…`],
  ['assistant', [text('x'.repeat(200))], `${'x'.repeat(160)}…`],
])('the preview of a message by the %s', (role, parts, preview) => {
  expect(previewText(JSON.stringify(parts), role)).toBe(preview);
});

// A missing name voids the whole author, but a colour of the wrong type or an unknown key is
// merely dropped.
test.each([
  ['{"assistantId":"a"}', undefined],
  ['{"assistantId":"a","name":"Ada","color":3,"icon":"i","extra":1}', { assistantId: 'a', name: 'Ada', icon: 'i' }],
  ['[', undefined],
])('an author is read from %s', (value, author) => {
  expect(parseMessageAuthor(value)).toEqual(author);
});

test('only what the user attached to the thread itself is granted, and follows a project that is moved', async () => {
  using database = await databaseWithThreads();
  // The emoji and the space make the file URLs percent-encoded, so a plain comparison of path and
  // URL text would not match.
  const folder = mkdtempSync(join(tmpdir(), '📁 grants-'));
  try {
    const file = join(folder, 'file.txt');
    writeFileSync(file, '');
    symlinkSync(file, join(folder, 'link.txt'));
    const attached = ['file.txt', 'link.txt', 'gone.txt'].map((name): AgentPart => ({
      ...base,
      type: 'file',
      mime: 'text/plain',
      url: pathToFileURL(join(folder, name)).href,
    }));
    const grants = () => database.all('SELECT message_id, canonical_path FROM attachment_grants');
    const save = (thread: string, session?: string) => {
      const encoded = encodeAgentMessage(message({ role: 'user', parts: attached }), thread, session);
      write(database, encodeWriteStatement(encoded), ...attachmentGrantStatements(encoded));
    };
    save('t1');
    // The file and its link resolve to one path and the missing file to none, which leaves one
    // grant out of three attachments.
    expect(grants()).toEqual([{ message_id: 'm1', canonical_path: file }]);
    // The id belongs to `t1`, so the write changes nothing, the delete matches no grant of `t2`
    // and the insert finds no message to select.
    save('t2');
    expect(grants()).toHaveLength(1);

    // The draft's text names the folder as well and has to stay as typed; only the file's path may
    // move.
    const draft = (place: string) => JSON.stringify({ text: folder, files: [{ path: join(place, 'shot.png') }] });
    database.run("UPDATE threads SET draft_json = ? WHERE id = 't1'", draft(folder));
    await moveProjectRows(database, 'p', folder, '/moved here');
    expect(database.get("SELECT draft_json FROM threads WHERE id = 't1'")).toEqual({
      draft_json: draft('/moved here'),
    });
    expect(database.get('SELECT path FROM projects')).toEqual({ path: '/moved here' });
    expect(grants()).toMatchObject([{ canonical_path: '/moved here/file.txt' }]);
    expect(rowToMessage(stored(database, 'm1')).parts[0]).toMatchObject({ url: 'file:///moved%20here/file.txt' });

    // The sidebar names files by where they really lie, also in a project that was opened through a link.
    save('t1');
    symlinkSync(folder, `${folder}-link`);
    // The stored URLs name the real folder while the move is given the link, so matching by the
    // given name alone would miss them.
    await moveProjectRows(database, 'p', `${folder}-link`, '/moved again');
    expect(rowToMessage(stored(database, 'm1')).parts[0]).toMatchObject({ url: 'file:///moved%20again/file.txt' });
  } finally {
    rmSync(folder, { recursive: true });
    // The link lies beside the folder, so the recursive removal does not reach it; `force` covers
    // a test that failed before creating it.
    rmSync(`${folder}-link`, { force: true });
  }
});
