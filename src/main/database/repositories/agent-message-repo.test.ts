/*
 * Runs the message repository against a test database and checks what can be read back: how pages
 * are cut, who owns a message, what a replace or a transcript sync leaves in place and which line
 * previews an assistant. Each test opens its own database with `using`, stores messages through
 * the repository and reads them back through it or through the statement builders. The times are
 * tiny numbers, so that order and ties can be seen in the test itself.
 */
import { describe, expect, test } from 'vitest';
import type { AgentMessage, MessageRole, MessageVisibility } from '../../../lib/types/agent-message.ts';
import type { Statement } from '../../../lib/types/database.ts';
import type { Database } from '../database.ts';
import { readProviderCursor } from '../provider-delta-sync.ts';
import { testDatabase } from '../test-database.ts';
import { AgentMessageRepo } from './agent-message-repo.ts';
import { buildLoadByThreadPageSql, buildLoadPageSql, buildSaveMessagesStatements } from './agent-message-statements.ts';

/**
 * The text follows from the id, so `m` says "text of m". `change` is spread last and can replace
 * any default, the parts included.
 */
function message(
  id: string,
  createdAt: number,
  role: MessageRole = 'assistant',
  change: Partial<AgentMessage> = {},
): AgentMessage {
  return {
    id,
    role,
    parts: [{ id: `${id}:text`, messageID: id, type: 'text', text: `text of ${id}` }],
    createdAt,
    ...change,
  };
}

/**
 * Threads `t` and `other` are there in each test and have no assistant. Only the threads named by
 * the caller get one, `assistant-one` for `one`, so only they can show up in the previews. The
 * rows of the project and the threads go in before any message.
 */
async function open(...threads: string[]) {
  const database = await testDatabase();
  database.run('INSERT INTO projects (id, name, path, created_at, updated_at) VALUES (?, ?, ?, 0, 0)', 'p', 'P', '/p');
  for (const id of ['t', 'other', ...threads]) {
    database.run(
      'INSERT INTO threads (id, project_id, assistant_id, created_at, updated_at, last_activity) VALUES (?, ?, ?, 0, 0, 0)',
      id,
      'p',
      threads.includes(id) ? `assistant-${id}` : null,
    );
  }
  // Passes disposal on to the database, so `using` in a test disposes of it even when an
  // expectation fails.
  return { database, repo: new AgentMessageRepo(database), [Symbol.dispose]: () => database[Symbol.dispose]() };
}

function run(database: Database, statements: Statement[]): void {
  for (const { sql, params = [] } of statements) database.run(sql, ...params);
}

const ids = (messages: readonly { id: string }[]) => messages.map(({ id }) => id);

describe('pages', () => {
  /** u0 a1 … with prompts at the given indexes. */
  async function conversation(length: number, prompts: number[]) {
    const opened = await open();
    for (let index = 0; index < length; index += 1) {
      // The padded ids sort as the indexes do, and the index is also the time.
      opened.repo.upsert(
        message(`m${String(index).padStart(2, '0')}`, index, prompts.includes(index) ? 'user' : 'assistant'),
        't',
      );
    }
    return opened;
  }

  // The limit is 10 throughout. With prompts at 3 and 16 of 20, m16 has three messages after it,
  // so the page is that turn, 4 messages. A prompt at 9 has ten after it, which still fits and
  // gives 11. At 8 it has eleven, so the page falls back to the newest 10. A prompt at 19 has no
  // answer yet and would make a page of one, so it falls back too.
  test.each([
    ['the newest turn', 20, [3, 16], ['m16', 'm19'], 4, true],
    ['the newest messages after a fresh prompt', 20, [3, 19], ['m10', 'm19'], 10, true],
    ['the newest messages of a turn that is too long', 20, [8], ['m10', 'm19'], 10, true],
    ['a turn of one more than the limit', 20, [9], ['m09', 'm19'], 11, true],
    ['all there is', 3, [0], ['m00', 'm02'], 3, false],
    ['nothing', 0, [], [undefined, undefined], 0, false],
  ])('the first page is %s', async (_, length, prompts, [first, last], count, hasOlder) => {
    using opened = await conversation(length, prompts);
    const page = opened.repo.loadPageByThread('t', undefined, 10);
    expect([page.messages[0]?.id, page.messages.at(-1)?.id, page.messages.length, page.hasOlder]).toEqual([
      first,
      last,
      count,
      hasOlder,
    ]);
  });

  test('a window stands around its message', async () => {
    using opened = await conversation(7, [0]);
    const { repo } = opened;
    // Shares its time with m03 and sorts before it by id. Its visibility keeps it out of the
    // neighbours of others, yet it can be the anchor itself.
    repo.upsert(message('hidden', 3, 'user', { visibility: 'hidden' }), 't');
    const around = (id: string, limit: number) => {
      const { messages, hasOlder, hasNewer } = repo.loadPageAroundByThread('t', id, limit);
      return [ids(messages), hasOlder, hasNewer];
    };
    // Half of the limit goes to each side, at least one: limit 1 still gives m02 and m04 around
    // m03. Limit 6 allows three on each side, but m01 has only m00 before it, and the unused
    // places are not given to the newer side.
    expect(around('m03', 1)).toEqual([['m02', 'm03', 'm04'], true, true]);
    expect(around('m01', 6)).toEqual([['m00', 'm01', 'm02', 'm03', 'm04'], false, true]);
    expect(around('hidden', 2)).toEqual([['m02', 'hidden', 'm03'], true, true]);
    // An unknown id gives an empty window and no error.
    expect(around('gone', 2)).toEqual([[], false, false]);
  });

  test('messages of one moment page in the order of their ids', async () => {
    using opened = await open();
    // Stored out of order, so that neither the order of writing nor the time, which is equal, can
    // produce the expected result.
    for (const id of ['b', 'a', 'c']) opened.repo.upsert(message(id, 5), 't');
    const read = ({ sql, params }: { sql: string; params: (string | number | null | bigint | Uint8Array)[] }) =>
      ids(opened.database.all<{ id: string }>(sql, ...params));
    // The position itself is left out: after `a` come b and c. The other direction reads newest
    // first, so before `c` come b and a.
    expect(read(buildLoadByThreadPageSql('t', { createdAt: 5, id: 'a' }))).toEqual(['b', 'c']);
    expect(read(buildLoadPageSql('t', { createdAt: 5, id: 'c' }))).toEqual(['b', 'a']);
  });
});

test('a message keeps its thread and session for life', async () => {
  using opened = await open();
  const { repo } = opened;
  repo.upsert(message('m', 1), 't');
  const refused = 'Message m already belongs to another thread or session';
  expect(() => repo.upsert(message('m', 1), 'other')).toThrow(refused);
  // The thread is right here, but the stored message has no session, so naming one is refused as
  // well.
  expect(() => repo.upsert(message('m', 1), 't', 'child')).toThrow(refused);
  expect([repo.loadAllByThread('t').length, repo.loadAllByThread('other').length]).toEqual([1, 0]);
});

test('what an agent was sent is kept by whoever writes the message again without it', async () => {
  using opened = await open();
  const sent = message('m', 1, 'user', { transportParts: message('sent', 1).parts, transportOrigin: 'user' });
  opened.repo.upsert(sent, 't');
  // This read does not ask for the transport, so what is written back lacks it. The last read does
  // ask, and must still find it beside the new completedAt.
  const [read] = opened.repo.loadByThread('t');
  if (read) opened.repo.upsert({ ...read, completedAt: 2 }, 't');
  expect(opened.repo.loadAllByThread('t')).toMatchObject([{ ...sent, completedAt: 2 }]);
});

test('a replace deletes only what is missing from the new conversation', async () => {
  using opened = await open();
  const { database, repo } = opened;
  // Five rows that a replace of `t` must tell apart: two of the conversation, a hidden one, one of
  // a child session and one of another thread.
  for (const id of ['a', 'b']) repo.upsert(message(id, 1), 't');
  repo.upsert(message('hidden', 1, 'user', { visibility: 'hidden' }), 't');
  repo.upsert(message('child', 1), 't', 'child');
  repo.upsert(message('foreign', 1), 'other');
  repo.saveProviderCursor('t', 's', 2, 'b');
  // As if the app stopped after the first batch: what stays was never deleted.
  run(database, buildSaveMessagesStatements('t', [message('b', 2), message('foreign', 2)], ['b', 'foreign', 'a']));
  // `a` is not among the written messages but is named in the kept ids, so it stays. The hidden
  // prompt is named nowhere and goes. `foreign` is written for `t`, yet stays with `other`.
  expect(ids(repo.loadAllByThread('t'))).toEqual(['a', 'b']);
  expect(ids(repo.loadByThread('other'))).toEqual(['foreign']);
  // The cursor goes with the replace, as it described the transcript from before.
  expect(readProviderCursor(database, 't', 's')).toBeUndefined();
  // Without messages the kept ids are empty too, so the whole conversation is deleted. The child
  // session is not part of it and keeps its message.
  run(database, buildSaveMessagesStatements('t', []));
  expect([repo.countConversationByThread('t'), repo.loadBySession('t', 'child').length]).toEqual([0, 1]);
});

describe('copying a harness transcript', () => {
  test('writes what is new or changed and deletes nothing', async () => {
    using opened = await open();
    const { repo } = opened;
    repo.upsert(message('newer-prompt', 9, 'user', { origin: 'user' }), 't');
    repo.upsert(message('foreign', 1), 'other');
    // `foreign` belongs to another thread and counts as a collision. The cursor therefore counts 2
    // messages, while the total is the 3 handed in.
    const first = repo.syncProviderDeltas('t', 's', [message('a', 1), message('foreign', 2), message('b', 2)]);
    expect(first).toMatchObject({
      applied: 2,
      skipped: 0,
      collisions: 1,
      total: 3,
      noop: false,
      cursor: { sessionId: 's', messageCount: 2, lastMessageId: 'b' },
    });
    expect(repo.syncProviderDeltas('t', 's', [message('a', 1), message('b', 2)])).toMatchObject({
      applied: 0,
      skipped: 2,
      noop: true,
    });
    // The changed `b` is applied, but its row was there before, so the cursor's count stays at 2.
    expect(repo.syncProviderDeltas('t', 's', [message('b', 2, 'assistant', { completedAt: 3 })])).toMatchObject({
      applied: 1,
      cursor: { messageCount: 2 },
    });
    expect(ids(repo.loadByThread('t'))).toEqual(['a', 'b', 'newer-prompt']);
  });

  test('knows a prompt the app stored under an id of its own', async () => {
    using opened = await open();
    const { repo } = opened;
    const prompt = (id: string, createdAt: number, text: string): AgentMessage => ({
      id,
      role: 'user',
      createdAt,
      parts: [{ id: 'x', messageID: id, type: 'text', text }],
    });
    // The app's prompt accounts for h1, whose trailing space is trimmed before comparing. It is
    // then used up, so h2 with the same words is stored as a prompt of its own, and h3 differs in
    // text.
    repo.upsert({ ...prompt('own', 1_000, 'continue'), origin: 'user' }, 't');
    const outcome = repo.syncProviderDeltas('t', 's', [
      prompt('h1', 2_000, 'continue '),
      prompt('h2', 3_000, 'continue'),
      prompt('h3', 4_000, 'stop'),
    ]);
    expect(outcome).toMatchObject({ duplicatedPrompts: 1, applied: 2 });
    expect(ids(repo.loadByThread('t'))).toEqual(['own', 'h2', 'h3']);
  });
});

test('assistants are previewed by their newest line', async () => {
  using opened = await open('one', 'two', 'silent');
  const { repo } = opened;
  // A part without text. Message `b` holds nothing else and cannot be a preview, though it is
  // newer than `a`.
  const tool = { id: 'x', messageID: 'x', type: 'step-start' } as const;
  repo.upsert(message('a', 1), 'one');
  repo.upsert(message('b', 2, 'assistant', { parts: [tool] }), 'one');
  repo.upsert(message('c', 3, 'assistant', { visibility: 'working_trace' satisfies MessageVisibility }), 'one');
  repo.upsert(message('d', 5, 'user'), 'two');
  // `c` is a working trace and is passed over like `b`, so `one` falls back to `a`. `silent` has
  // no messages and gives no entry. The order is by time, 5 before 1, not by thread.
  expect(await repo.latestAssistantPreviewsViaWorker('p')).toEqual([
    { assistantId: 'assistant-two', role: 'user', text: 'text of d', at: 5 },
    { assistantId: 'assistant-one', role: 'assistant', text: 'text of a', at: 1 },
  ]);
});
