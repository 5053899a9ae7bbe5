/*
 * Runs the transcript store against a test database and checks replacing, paging, fallback and
 * caching. Each test opens its own store through one helper, which puts a thin worker object in
 * front of the database. A test can override methods of that object to count calls, shorten pages
 * or make them fail, while the repository still talks to the database directly. The helper also
 * records each change the store announces, and its result is disposed when the test's scope ends.
 */
import { expect, test } from 'vitest';
import type { AgentMessage, MessageRole } from '../../lib/types/agent-message.ts';
import type { Database } from '../database/database.ts';
import { AgentMessageRepo } from '../database/repositories/agent-message-repo.ts';
import { testDatabase } from '../database/test-database.ts';
import { ThreadTranscriptStore } from './thread-transcript-store.ts';
import type { TranscriptDatabase } from './thread-transcript-store.ts';

/**
 * The padded id and createdAt both grow with the index, so sorting by either gives the same order.
 */
function message(index: number, role: MessageRole = 'assistant', change: Partial<AgentMessage> = {}): AgentMessage {
  const id = `m${String(index).padStart(4, '0')}`;
  return { id, role, parts: [{ id: 'p', messageID: id, type: 'text', text: id }], createdAt: index, ...change };
}

/**
 * Every tenth message is the user's, starting with the first: three messages hold one, m0000.
 */
const conversation = (length: number) =>
  Array.from({ length }, (_, index) => message(index, index % 10 === 0 ? 'user' : 'assistant'));
const ids = (messages: readonly { id: string }[]) => messages.map(({ id }) => id);

async function open(change: (database: Database) => Partial<TranscriptDatabase> = () => ({})) {
  const database = await testDatabase();
  database.run('INSERT INTO projects (id, name, created_at, updated_at) VALUES (?, ?, 0, 0)', 'p', 'P');
  database.run(
    'INSERT INTO threads (id, project_id, created_at, updated_at, last_activity) VALUES (?, ?, 0, 0, 0)',
    't',
    'p',
  );
  const worker: TranscriptDatabase = {
    run: (sql, ...params) => database.run(sql, ...params),
    transaction: (callback) => database.transaction(callback),
    queryViaWorker: (sql, params, maxRows) => database.queryViaWorker(sql, params, maxRows),
    queryMessagesViaWorker: (sql, params, maxRows, transport) =>
      database.queryMessagesViaWorker(sql, params, maxRows, transport),
    queryUserMessagesViaWorker: (sql, params, maxRows) => database.queryUserMessagesViaWorker(sql, params, maxRows),
    syncProviderDeltasViaWorker: (threadId, sessionId, messages) =>
      database.syncProviderDeltasViaWorker(threadId, sessionId, messages),
    transactionViaWorker: (statements) => database.transactionViaWorker(statements),
    ...change(database),
  };
  // The repository gets the database itself, so fallback reads work even where a test breaks the
  // worker's.
  const store = new ThreadTranscriptStore(worker, new AgentMessageRepo(database));
  const changes: string[] = [];
  store.setTranscriptChangeListener((projectId, threadId) => changes.push(`${projectId}/${threadId}`));
  return { database, store, changes, [Symbol.dispose]: () => database[Symbol.dispose]() };
}

test('a conversation is replaced in batches, and one that is cut short loses nothing', async () => {
  let batches = 0;
  let broken = false;
  using opened = await open((database) => ({
    transactionViaWorker: async (statements) => {
      batches += 1;
      // A throw is passed on by the store; only a result with ok false would make it write on the
      // main thread instead.
      if (broken && batches === 2) throw new Error('stopped');
      return database.transactionViaWorker(statements);
    },
  }));
  const { store, changes } = opened;
  const whole = conversation(33);
  await store.saveMessages('p', 't', whole);
  // Batches of 16 split 33 messages into 16, 16 and 1, yet the listener hears of the replace once.
  expect([batches, changes]).toEqual([3, ['p/t']]);
  expect(ids(await store.loadMessages('t'))).toEqual(ids(whole));

  batches = 0;
  broken = true;
  await expect(store.saveMessages('p', 't', whole.slice(1))).rejects.toThrow('stopped');
  // The first batch already deleted m0000 and wrote m0001 to m0016. The second never ran, but
  // m0017 to m0032 were to be kept and so still stand from the earlier save.
  expect(ids(await store.loadMessages('t'))).toEqual(ids(whole.slice(1)));
  broken = false;
  await store.saveMessages('p', 't', []);
  expect(await store.loadMessages('t')).toEqual([]);
});

test('a page tells whether older messages exist, and a window stands around its message', async () => {
  using opened = await open();
  const { store } = opened;
  await store.saveMessages('p', 't', conversation(11));
  const page = await store.loadMessagePage('t', undefined, 10);
  // The store asks for 11 rows to fill a page of 10. The extra row, m0000, is cut off and only
  // proves that something older exists.
  expect([page.messages[0]?.id, page.messages.length, page.hasOlder]).toEqual(['m0001', 10, true]);
  expect(await store.loadMessagePage('t', page.messages[0], 10)).toMatchObject({
    messages: [{ id: 'm0000' }],
    hasOlder: false,
  });
  expect((await store.loadMessagePage('t', undefined, 11)).hasOlder).toBe(false);

  // Half of 1 rounds down to 0 and is raised to 1, so one neighbour stands on each side; a second
  // row is read per side to set the flags.
  const around = await store.loadMessagePageAround('t', 'm0005', 1);
  expect([ids(around.messages), around.hasOlder, around.hasNewer]).toEqual([['m0004', 'm0005', 'm0006'], true, true]);
  // For a missing anchor the worker path gives up, and this empty window is the repository's
  // answer.
  expect(await store.loadMessagePageAround('t', 'gone', 1)).toEqual({ messages: [], hasOlder: false, hasNewer: false });
});

test('a long conversation is read to its end however short the pages are', async () => {
  using opened = await open((database) => ({
    // A limit of 40 spreads the conversation over four pages, each starting after the last message
    // of the one before.
    queryMessagesViaWorker: (sql, params, _, transport) => database.queryMessagesViaWorker(sql, params, 40, transport),
  }));
  const whole = conversation(130);
  whole[5] = message(5, 'user', {
    visibility: 'hidden',
    transportParts: [{ id: 'p', messageID: 'm0005', type: 'text', text: 'sent' }],
  });
  await opened.store.saveMessages('p', 't', whole);
  // The hidden m0005 is left out here, while the records below include it with its transport
  // parts.
  expect(await opened.store.loadMessages('t')).toHaveLength(129);
  expect((await opened.store.loadMessageRecords('t'))[5]?.transportParts).toEqual(whole[5].transportParts);
});

test('reads work without the worker, except a single record, whose absence must be certain', async () => {
  const failed = async () => ({ ok: false, messages: [], truncated: false });
  using opened = await open(() => ({ queryMessagesViaWorker: failed, queryUserMessagesViaWorker: failed }));
  const { store } = opened;
  await store.saveMessages('p', 't', conversation(3));
  // Saved under a child session, so m0009 must not show up in the thread's own conversation.
  await store.saveSubagentMessages('p', 't', 'child', [message(9)]);
  expect(ids(await store.loadMessages('t'))).toEqual(['m0000', 'm0001', 'm0002']);
  expect(ids(await store.loadSubagentMessages('t', 'child'))).toEqual(['m0009']);
  expect(ids(await store.loadUserMessages('p', 't'))).toEqual(['m0000']);
  expect((await store.loadMessagePageAround('t', 'm0001', 2)).messages).toHaveLength(3);
  // Undefined from this method means that the record does not exist, so a failed read has to
  // reject instead.
  await expect(store.loadMessageRecord('t', 'm0000')).rejects.toThrow(
    'The transcript worker is unavailable during recovery.',
  );
});

test('the jump list is read once and again after the user spoke', async () => {
  let reads = 0;
  using opened = await open((database) => ({
    queryUserMessagesViaWorker: (sql, params, maxRows) => {
      reads += 1;
      return database.queryUserMessagesViaWorker(sql, params, maxRows);
    },
  }));
  const { store, changes } = opened;
  const list = async () => ids(await store.loadUserMessages('p', 't'));
  await store.saveMessages('p', 't', conversation(3));
  // The elements are evaluated from left to right, so the counter is read after both lists; the
  // second came from memory.
  expect([await list(), await list(), reads]).toEqual([['m0000'], ['m0000'], 1]);
  await store.upsertMessages('p', 't', 's', conversation(3));
  await store.upsertMessages('p', 't', 's', [message(4)]);
  // The first upsert repeats stored messages and applies nothing, so it announces no change. The
  // second adds an assistant message, which is announced but leaves the cached list alone: two
  // changes with the save, and still one read.
  expect([await list(), reads, changes.length]).toEqual([['m0000'], 1, 2]);
  await store.upsertMessages('p', 't', 's', [message(5, 'user')]);
  expect(await list()).toEqual(['m0000', 'm0005']);
  // An empty replace must clear the cache as well, or the old list would be served again.
  await store.saveMessages('p', 't', []);
  expect(await list()).toEqual([]);
});
