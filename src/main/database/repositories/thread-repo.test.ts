/*
 * Runs the thread repository, the mapping of its rows and its search statements against a real
 * database with the actual schema, so the SQL itself is tried along with the code around it. A
 * test opens a database of its own through the fixture, adds threads and compares what the
 * repository returns with what went in or with the order expected. Where the repository offers no
 * way to bring about a state, such as damaged JSON or ledger rows, the tests write it with plain
 * SQL. Threads get rising times as they are added, and many of the expected lists rest on that
 * order.
 */
import { copyFileSync, mkdtempDisposableSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { expect, test, vi } from 'vitest';
import type { Thread } from '../../../lib/types/thread.ts';
import { RECONCILE_THREAD_CONTEXT_USAGE_SQL } from '../thread-context-usage-sql.ts';
import { rowToThread } from '../thread-row.ts';
import { testDatabase } from '../test-database.ts';
import { AgentMessageRepo } from './agent-message-repo.ts';
import { buildThreadSearchSql } from './thread-repo-search.ts';
import {
  DRIVES_WORKFLOW,
  HAS_CHOSEN_STAGES,
  HAS_STATUS,
  HAS_WAITING_MESSAGES,
  IS_UNREAD_NEWS,
  USES_ACCOUNT,
} from './thread-repo-queries.ts';
import { ThreadRepo, type DraftOptions } from './thread-repo.ts';

/**
 * Opens a database with five projects, three of them containers that some lists leave out. Each
 * project has a `thread_limit` of 2, which the expectations for recent threads rely on. With a
 * path the database lies in a file, which the power failure test needs.
 */
async function threads(path?: string) {
  const database = await testDatabase(path);
  for (const id of ['p', 'other', 'inbox', 'assistant', 'browser-global']) {
    database.run(
      'INSERT INTO projects (id, name, path, thread_limit, created_at, updated_at) VALUES (?, ?, ?, 2, 0, 0)',
      id,
      id,
      `/${id}`,
    );
  }
  const repo = new ThreadRepo(database);
  // The first thread gets 1001, the next 1002 and so on, so lists by newest activity run against
  // the order of adding. A test that passes `lastActivity: 1` puts its thread behind all those.
  let clock = 1000;
  const add = (id: string, fields: Partial<Thread> = {}): Thread => {
    clock += 1;
    const thread: Thread = {
      id,
      projectId: 'p',
      providerId: 'x',
      title: id,
      titleSource: 'default',
      status: 'completed',
      pinned: false,
      bookmarked: false,
      archived: false,
      read: true,
      userInputLocked: false,
      engineering: false,
      independentAudit: false,
      independentAuditInitialized: false,
      createdAt: clock,
      updatedAt: clock,
      lastActivity: clock,
      statusAt: clock,
      workingDirectory: '',
      ...fields,
    };
    // The caller gets the object that went in, not what was stored, so that comparing it with a
    // later `get` tests the whole way through the row.
    repo.upsert(thread);
    return thread;
  };
  // Lets a test say `using fixture`, which closes the database even when an expectation throws.
  return { database, repo, add, [Symbol.dispose]: () => database[Symbol.dispose]() };
}

/**
 * Keeps the order, so that comparing ids checks the sorting as well as the choice.
 */
const ids = (list: { id: string }[]) => list.map(({ id }) => id);

test('a record comes back from its row as it went in', async () => {
  using fixture = await threads();
  const thread = fixture.add('full', {
    titleSource: 'manual',
    sortOrder: 12.5,
    authoredWorkKind: 'video',
    authoredWorkKinds: ['design', 'video'],
    scopeBucketId: 's',
    boundScope: { projectId: 'other', scopeBucketId: 'b' },
    runBase: { sha: 'abc', projectId: 'p', scopeBucketId: 's', recordedAt: 5 },
    dispatchOrigin: { initiatorProjectId: 'p', initiatorThreadId: 't', at: 3, assistantName: 'Ada' },
    settings: { modelId: 'm', loopMode: true },
    contextUsage: { harnessId: 'h', providerId: 'x', costUsd: 1, rateLimits: [] },
    scheduled: false,
    groupParticipants: ['a', 'b'],
    lastOutcome: 'failed',
  });
  // `toEqual` treats a missing key and an undefined one alike, but `scheduled: false` must come
  // back as false and not be lost as if it were empty.
  expect(fixture.repo.get('full')).toEqual(thread);
});

test('damaged stored values read as absent and never break the row', async () => {
  using fixture = await threads();
  fixture.add('t');
  // The assignments go into the statement as SQL. Each call adds to the damage of the one before,
  // because nothing restores the row: the incomplete `run_base` of the first call is still there
  // when the `get` below looks for it.
  const read = (assignments: string) => {
    fixture.database.run(`UPDATE threads SET ${assignments} WHERE id = 't'`);
    return rowToThread(fixture.database.get("SELECT * FROM threads WHERE id = 't'")!);
  };
  expect(
    read(`settings = '[1]', run_base = '{"sha":"a"}', schedule_override = '{', active_audit_id = 'r'`),
  ).toMatchObject({ settings: {}, auditState: 'report_ready' });
  expect(fixture.repo.get('t')).not.toHaveProperty('runBase');
  // One key is dropped from the settings while its neighbour stays, unlike the list `[1]` above,
  // which costs the settings as a whole.
  expect(read(`settings = '{"engineeringMode":true,"modelId":"m"}'`).settings).toEqual({ modelId: 'm' });
  expect(
    read(`context_usage = '{"harnessId":"h","providerId":"x","costUsd":1,"tokens":{"input":1}}'`),
  ).not.toHaveProperty('contextUsage');
  // The meter before this one is dropped whole. Here the required parts are sound, so the meter
  // stays: `rateLimits`, an object instead of a list, becomes an empty list, and the unusable
  // `credits` are left out.
  expect(
    read(`context_usage = '{"harnessId":"h","providerId":"x","costUsd":1,"rateLimits":{},"credits":{"x":1}}'`)
      .contextUsage,
  ).toEqual({ harnessId: 'h', providerId: 'x', costUsd: 1, rateLimits: [] });
});

test('an upsert leaves the pin time, the draft and the stored meter alone, and activity ends a manual place', async () => {
  using fixture = await threads();
  const meter = { harnessId: 'h', providerId: 'x', costUsd: 1, rateLimits: [] };
  const thread = fixture.add('t', { contextUsage: meter });
  fixture.repo.setPinned('t', true, 77, false);
  await fixture.repo.setDraftStateViaWorker('p', 't', true, '{"text":"half"}');
  // Pin time, draft and meter have their own ways of being written, so an upsert from an older
  // copy of the thread must not undo them: 77 outlives 99, and a cost of 1 outlives 9. The sort
  // order is taken over, since the activity has not moved.
  fixture.repo.upsert({ ...thread, pinned: true, pinnedAt: 99, sortOrder: 5, contextUsage: { ...meter, costUsd: 9 } });
  expect(fixture.repo.get('t')).toMatchObject({
    pinnedAt: 77,
    drafting: true,
    draftJson: '{"text":"half"}',
    contextUsage: meter,
    sortOrder: 5,
  });
  // The same sort order is passed again, but the later activity wins and clears it, which returns
  // the thread to its place by time.
  fixture.repo.upsert({ ...thread, sortOrder: 5, lastActivity: thread.lastActivity + 1 });
  expect(fixture.repo.get('t')).not.toHaveProperty('sortOrder');
  // Unlike `upsert`, an insert refuses an id that exists.
  await expect(fixture.repo.insertViaWorker(thread)).rejects.toThrow();
});

test('a draft outlives a power failure, which takes the newest writes of a database along', async () => {
  // Declared ahead of the fixture because `using` disposes in reverse order: the database is
  // closed before its directory is removed.
  using root = mkdtempDisposableSync(join(tmpdir(), 'reroruv-power-'));
  const [path = '', left = ''] = ['threads.db', 'left.db'].map((name) => join(root.path, name));
  using fixture = await threads(path);
  fixture.add('t');
  // Once this resolves the draft may still stand in the log alone. The polling below allows for
  // the time until the main file holds it too.
  await fixture.repo.setDraftStateViaWorker('p', 't', true, '{"text":"half"}');
  await expect
    .poll(() => {
      // Without its log.
      copyFileSync(path, left);
      // Opens the copy, not the live database, which would read its log along and so prove
      // nothing. `using` closes it before the next round overwrites it.
      using file = new DatabaseSync(left, { readOnly: true });
      return file.prepare('SELECT draft_json FROM threads').get();
    })
    .toEqual({ draft_json: '{"text":"half"}' });
});

test('what one window has on its way stays with the draft while another writes there', async () => {
  using fixture = await threads();
  fixture.add('t');
  const [mine, yours] = ['mine', 'yours'].map((id) => ({ id, draft: { text: id, files: [] } }));
  // Saves as a window does and returns the draft that is then stored, which may hold more than was
  // sent. An empty text with nothing on its way is saved as null, while an empty text with a sent
  // message still needs a record.
  const save = async (text: string, sent?: object, more?: DraftOptions) => {
    const json = text || sent ? JSON.stringify({ text, files: [], ...(sent && { sent: [sent] }) }) : null;
    const thread = await fixture.repo.setDraftStateViaWorker('p', 't', text !== '', json, more);
    return thread?.draftJson && JSON.parse(thread.draftJson);
  };
  await save('', mine);
  // Without `known` the text is taken as it comes, yet the message that the other window has on
  // its way is kept beside the new one.
  expect(await save('Half a', yours)).toEqual({ text: 'Half a', files: [], sent: [mine, yours] });
  // The text a window last knew to be stored; what it changed since then is applied to what is
  // stored now. With `Half a page` stored, a save of `Half a, please` that knew `Half a` adds just
  // `, please` and gives `Half a page, please`. In the same way an empty text that knew `Half a
  // page` takes away those words and leaves `, please`.
  const known = (text: string) => ({ known: JSON.stringify({ text, files: [] }) });
  // Text and known text are both empty, so this window changed nothing and `Half a` stays, while
  // the settled message leaves the list.
  expect(await save('', undefined, { ...known(''), settled: ['mine'] })).toMatchObject({
    text: 'Half a',
    sent: [yours],
  });
  // Each window has written on before it heard of the other, and the first then sends what it has.
  for (const [text, before, left] of [
    ['Half a page', 'Half a', 'Half a page'],
    ['Half a, please', 'Half a', 'Half a page, please'],
    ['', 'Half a page', ', please'],
    // Words in front that begin like those behind them.
    ['Yes', ', please', 'Yes'],
    ['You may. Yes', 'Yes', 'You may. Yes'],
    ['', 'Yes', 'You may. '],
    ['', 'You may. ', ''],
    // Each has begun a text of its own, goes on with it, and the first sends it.
    ['One', '', 'One'],
    ['Two', '', 'One\n\nTwo'],
    ['One more', 'One', 'One more\n\nTwo'],
    ['Two more', 'Two', 'One more\n\nTwo more'],
    ['', 'One more', 'Two more'],
  ] as const)
    expect(await save(text, undefined, known(before))).toMatchObject({ text: left });
  // A window that is loaded again does not know which of its last saves came through.
  for (const text of ['Two more', 'Two more words', 'Two more words'])
    expect(await save(text, undefined, { ...known('Two'), isFound: true })).toMatchObject({ text });
  // Another window puts `Yes. ` in front, so the stored text no longer equals anything the loaded
  // window has saved.
  await save('Yes. Two more words', undefined, known('Two more words'));
  // Measured against `Two`, the first text would add ` more words` a second time, and the second
  // would change nothing. With `isFound` the stored text stays as it is in both cases.
  for (const text of ['Two more words', 'Two'])
    expect(await save(text, undefined, { ...known('Two'), isFound: true })).toMatchObject({
      text: 'Yes. Two more words',
    });
  // With no `known`, the empty text replaces the stored one. The last message on its way is
  // settled too, so nothing is left to keep and the draft is gone.
  expect(await save('', undefined, { settled: ['yours'] })).toBeUndefined();

  // Whoever empties the field still writes an earlier message anew.
  let before: string | undefined;
  for (const text of ['Ask', '', 'Tell']) {
    const json = JSON.stringify({ text, files: [], replaces: 'asked' });
    const more = before === undefined ? {} : { known: before };
    const thread = await fixture.repo.setDraftStateViaWorker('p', 't', text !== '', json, more);
    // Compared as a string: the record must be stored just as sent, with `replaces` surviving the
    // step in which the text is empty.
    expect(thread?.draftJson).toBe(json);
    before = json;
  }

  // Of three saves on their way, two fail: what the window wrote then is in the third.
  await save('You may.');
  // The spy passes calls on to the real method, apart from those that `mockResolvedValueOnce`
  // answers in its place.
  const write = vi.spyOn(fixture.database, 'executeViaWorker');
  for (const [text, before] of [
    ['You may. Yes', 'You may.'],
    ['You may. Yes, do', 'You may. Yes'],
  ] as const) {
    write.mockResolvedValueOnce({ ok: false, error: 'The disk is full', changes: 0 } as never);
    await expect(save(text, undefined, known(before))).rejects.toThrow('full');
  }
  // The database still holds `You may.`, although this save names `You may. Yes, do` as known.
  // Taking that at its word would add just ` it` and lose the words of the two failed saves.
  expect(await save('You may. Yes, do it', undefined, known('You may. Yes, do'))).toMatchObject({
    text: 'You may. Yes, do it',
  });
});

test("the meter's cost follows the ledger's primary work, and a foreign project writes nothing", async () => {
  using fixture = await threads();
  fixture.add('t');
  // Writes one row of the ledger. A null cost stands for a call whose price is unknown, so status
  // and provenance change with it.
  const bill = (id: string, feature: string, cost: number | null) =>
    fixture.database.run(
      `INSERT INTO usage_events (id, thread_id, parent_turn_id, feature_call_id, attempt, feature, harness_id, provider_id, total_semantics,
        cost_usd, cost_status, pricing_provenance_json, success, created_at)
      VALUES (?, 't', 'turn', ?, 1, ?, 'h', 'x', 'unavailable', ?, ?, ?, 1, 1)`,
      id,
      id,
      feature,
      cost,
      cost === null ? 'unavailable' : 'known',
      cost === null ? null : '{}',
    );
  const usage = { harnessId: 'h', providerId: 'x', costUsd: 7, rateLimits: [] };
  bill('0', 'main', null);
  // The answer is true although no row of that project matches, so it does not tell that anything
  // was written.
  expect(await fixture.repo.updateContextUsageViaWorker('other', 't', usage)).toBe(true);
  expect(fixture.repo.get('t')).not.toHaveProperty('contextUsage');
  await fixture.repo.updateContextUsageViaWorker('p', 't', usage);
  // The one ledger row so far has no known cost, so the reported 7 stands.
  expect(fixture.repo.get('t')?.contextUsage?.costUsd).toBe(7);
  bill('1', 'main', 1.5);
  bill('2', 'audit', 0.5);
  bill('3', 'title', 3);
  fixture.database.run(RECONCILE_THREAD_CONTEXT_USAGE_SQL, 't');
  // `main` and `audit` add up to 1.5 + 0.5 = 2. The 3 of `title` is not primary work, and the row
  // without a cost adds nothing.
  expect(fixture.repo.get('t')?.contextUsage?.costUsd).toBe(2);
});

test('lists bound, order and filter', async () => {
  using fixture = await threads();
  const { repo, add } = fixture;
  add('a', { read: false });
  for (const id of ['b', 'c', 'd', 'e']) add(id);
  add('worker', { assignmentRole: 'worker', coordinatorThreadId: 'e' });
  add('asked', { status: 'awaiting_approval', lastActivity: 1 });
  add('chat', { projectId: 'inbox' });
  add('tab', { projectId: 'browser-global' });
  add('gone', { archived: true });
  // The callback sets no bound, yet `p` gives just its two newest, `e` and `d`, in line with its
  // `thread_limit`. `a` is there because it is unread and `asked` because it waits for approval,
  // whatever their age; `b` and `c` have neither reason.
  expect(ids(await repo.listRecentPerProjectViaWorker(() => Number.MAX_SAFE_INTEGER))).toEqual([
    'chat',
    'e',
    'd',
    'a',
    'asked',
  ]);
  repo.setPinned('worker', true, 5, false);
  // A pin brings in even a worker, and pinned threads are numbered first. So `worker` takes the
  // single place of `p`, and `e` drops out.
  expect(ids(await repo.listRecentPerProjectViaWorker(() => 1))).toEqual(['worker', 'chat', 'a', 'asked']);
  // `p` has no places here. `e` comes in as one of the two newest of all, next to `chat`;
  // `worker`, `a` and `asked` are there for their pin, unread mark and status.
  expect(ids(await repo.listRecentPerProjectViaWorker((id) => (id === 'inbox' ? 1 : 0), 2))).toEqual([
    'worker',
    'chat',
    'e',
    'a',
    'asked',
  ]);
  // Being unread is not enough here: `a` is finished and unpinned, so it stays out.
  expect(ids(await repo.listAlwaysVisibleViaWorker([]))).toEqual(['worker', 'asked']);
  // A limit of 2.9 is rounded down to 2. By activity the list starts with `e`, `worker`, `d`, and
  // the offset skips `e`; the pin of `worker` does not count in this order.
  expect(ids(await repo.listProjectThreadsViaWorker({ order: 'activity', limit: 2.9, offset: 1 }))).toEqual([
    'worker',
    'd',
  ]);
  // Zero is a real limit and does not mean that there is none.
  expect(await repo.listAllViaWorker({ limit: 0 })).toEqual([]);
  expect(ids(await repo.listAllViaWorker())).not.toContain('tab');
  expect(await repo.listByProjectViaWorker('browser-global')).toEqual([]);
  // Oldest activity first, the reverse of the other lists. `worker` is missing in spite of its
  // pin, since this query makes no exception for pinned threads.
  expect(ids(await repo.listCapacityCandidatesViaWorker('p'))).toEqual(['asked', 'a', 'b', 'c', 'd', 'e']);
  fixture.database.run("UPDATE threads SET assistant_task_id = 'a' WHERE id = 'e'");
  // The thread has no messages at all, which is below the two from the user that would mark the
  // run as touched.
  expect(await repo.isUntouchedRunViaWorker('e')).toBe(true);
  fixture.database.run("UPDATE threads SET archived = 1 WHERE id = 'worker'");
  // `worker` has `e` as its coordinator, so an archived thread now lies below the run, and
  // deleting `e` would take it along.
  expect(await repo.isUntouchedRunViaWorker('e')).toBe(false);
  // The blank id is dropped, the repeated one asked for once, and an unknown one has no entry
  // rather than an empty title.
  expect(await repo.listTitlesViaWorker(['', 'a', 'a', 'nobody'])).toEqual(new Map([['a', 'a']]));
});

test('whoever looks for a few threads reads only those', async () => {
  using fixture = await threads();
  const { database, repo, add } = fixture;
  add('plain');
  add('loop', { settings: { loopMode: true } });
  add('audited', { auditState: 'running' });
  // With `loopMode` false, this thread can count as driving a workflow just through its row in
  // `assignment_workflow`. Its account stands in the settings, whereas `asked` has it in a column.
  add('coordinator', { settings: { loopMode: false, accountId: 'work' } });
  add('asked', { status: 'awaiting_approval', read: false, sessionAccountId: 'work' });
  // Unread like `asked`, but `interrupted` is no status that calls for a notice, so
  // `IS_UNREAD_NEWS` must pass it over.
  add('broken off', { status: 'interrupted', read: false });
  add('staged');
  // `plain` is the counterexample: its mark `stopped` does not count as waiting, just as its
  // selection `none` further down does not count as a choice.
  for (const [id, mark] of Object.entries({ plain: 'stopped', loop: 'turn', asked: 'step' }))
    database.run(
      `INSERT INTO agent_messages (id, thread_id, role, parts, created_at, unread) VALUES (?, ?, 'user', '[]', 1, ?)`,
      id,
      id,
      mark,
    );
  database.run("INSERT INTO assignment_workflow VALUES ('p', 'coordinator', 'a', 1, 1, 'running', 1)");
  for (const [id, selection] of Object.entries({ plain: 'none', staged: 'spec' }))
    database.run(
      "INSERT INTO engineering_lifecycle (project_id, thread_id, selection, updated_at) VALUES ('p', ?, ?, 1)",
      id,
      selection,
    );
  for (const [among, found] of [
    [HAS_STATUS('interrupted'), ['broken off']],
    [IS_UNREAD_NEWS, ['asked']],
    [HAS_WAITING_MESSAGES, ['asked', 'loop']],
    [HAS_CHOSEN_STAGES, ['staged']],
    [DRIVES_WORKFLOW, ['coordinator', 'audited', 'loop']],
    [USES_ACCOUNT('work'), ['asked', 'coordinator']],
  ] as const)
    expect(ids(await repo.listAllViaWorker({ among }))).toEqual(found);
});

test('the lists that decide what is deleted go on past a cut answer, and what could not be read is never absent', async () => {
  using fixture = await threads();
  for (const id of ['a', 'b', 'c']) fixture.add(id);
  const { database } = fixture;
  // Inherits everything from the real database and replaces one method, so that each answer ends
  // after one row. Three threads then take several queries, and a reader that stopped at the first
  // would return `a` alone.
  const cut = Object.assign(Object.create(database), {
    queryViaWorker: (sql: string, params: string[]) => database.queryViaWorker(sql, params, 1),
  });
  expect(await new ThreadRepo(cut).listIdsViaWorker('p')).toEqual(['a', 'b', 'c']);
  expect(ids(await new ThreadRepo(cut).listForDeletionViaWorker('p'))).toEqual(['a', 'b', 'c']);
  const broken = Object.assign(Object.create(database), {
    queryViaWorker: async () => ({ ok: false, rows: [], truncated: false, error: 'disk gone' }),
  });
  const unread = new ThreadRepo(broken);
  // An empty result would look as if the threads were gone, so a failed read has to reject. These
  // are functions so that each read starts when its rejection is awaited, not all at once with
  // nobody listening.
  for (const read of [
    () => unread.listIdsViaWorker('p'),
    () => unread.getViaWorker('a'),
    () => unread.markReadViaWorker('p', 'a'),
    () => unread.listByIdsViaWorker(['a']),
  ])
    await expect(read()).rejects.toThrow('disk gone');
});

test('read marks flip once, and only a settled thread is marked unread', async () => {
  using fixture = await threads();
  const { repo, add } = fixture;
  add('done', { sortOrder: 4 });
  add('busy', { status: 'executing' });
  expect(await repo.markReadViaWorker('other', 'done')).toBeUndefined();
  // A thread at work is returned unchanged, while a thread asked for under a foreign project gives
  // undefined.
  expect(await repo.markUnreadViaWorker('p', 'busy')).toMatchObject({ changed: false, thread: { read: true } });
  const marked = await repo.markUnreadViaWorker('p', 'done');
  expect(marked?.changed).toBe(true);
  expect(repo.get('done')).toEqual(marked?.thread);
  // Marking as unread also gives up the manual place, which was 4.
  expect(marked?.thread).not.toHaveProperty('sortOrder');
  expect((await repo.markUnreadViaWorker('p', 'done'))?.changed).toBe(false);
  expect(await repo.markReadViaWorker('p', 'done')).toMatchObject({ changed: true, thread: { read: true } });
});

test('a word of tens of thousands of messages finds the threads that have most of them, with questions and answers', async () => {
  using fixture = await threads();
  const { repo, add, database } = fixture;
  add('some');
  add('most');
  // Two of three messages go to `most`, which makes 30000 against 15000, and the roles take turns
  // by number.
  database.run(`WITH RECURSIVE n (i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 45000)
    INSERT INTO agent_messages (id, thread_id, role, search_text, created_at)
    SELECT 'm' || i, iif(i % 3, 'most', 'some'), iif(i % 2, 'user', 'assistant'), 'the', i FROM n`);
  const { fts } = buildThreadSearchSql('the');
  const rows = database.all(fts?.sql ?? '', ...(fts?.params ?? []));
  // 45000 matches divided by 20000 give 2, so the step is 1 + 2 * 2 = 5 and every fifth message is
  // ranked. An odd step meets both roles; an even one would find questions alone or answers alone.
  // The counts still cover all matches. A set is used because a thread returns in many rows.
  expect(new Set(rows.map((row) => [row.id, row.match_count, row.match_role].join(' ')))).toEqual(
    new Set(['most 30000 user', 'most 30000 assistant', 'some 15000 user', 'some 15000 assistant']),
  );
  expect(repo.search('the').map(({ thread }) => thread.id)).toEqual(['most', 'some']);
});

test('a search finds titles first, then the conversations that speak of it most', async () => {
  using fixture = await threads();
  const { repo, add, database } = fixture;
  const messages = new AgentMessageRepo(database);
  let at = 0;
  // A message with a session id belongs to a session within the thread and is not searched, which
  // is why `child` never turns up.
  const say = (threadId: string, text: string, sessionId?: string) => {
    at += 1;
    messages.upsert(
      {
        id: `m${at}`,
        role: 'user',
        origin: 'user',
        createdAt: at,
        parts: [{ type: 'text', id: `p${at}`, messageID: `m${at}`, text }],
      },
      threadId,
      sessionId,
    );
  };
  add('once');
  // The old activity makes sure that the number of matches alone can put `twice` ahead of `once`.
  // `exact` is old for the same reason: its closer title has to beat the newer `named`.
  add('twice', { lastActivity: 1 });
  add('named', { title: '100% sidebar' });
  add('exact', { title: 'Sidebar', lastActivity: 1 });
  add('child');
  add('gone', { archived: true, title: 'sidebar' });
  say('once', 'the sidebar flickers');
  say('twice', 'sidebar here');
  say('twice', 'and a sidebar there');
  say('child', 'sidebar', 'session');
  say('gone', 'sidebar');
  // The narrow copy of the messages must give the same hits as the full table, and the direct
  // search the same as the one through the worker.
  for (const useSearchMeta of [false, true]) {
    const hits = await repo.searchViaWorker(' sidebar ', {}, useSearchMeta);
    expect(hits.map(({ kind, thread }) => [kind, thread.id])).toEqual([
      ['title', 'exact'],
      ['title', 'named'],
      ['message', 'twice'],
      ['message', 'once'],
    ]);
    expect(hits.at(-1)).toMatchObject({ role: 'user', snippet: 'the sidebar flickers', timestamp: 1 });
    expect(repo.search('sidebar', {}, useSearchMeta)).toEqual(hits);
  }
  // Both title and message of `gone` match, yet a thread gives one hit, and the title wins.
  expect(repo.search('sidebar', { archived: true })).toMatchObject([{ kind: 'title', thread: { id: 'gone' } }]);
  // The percent sign is escaped and stands for itself. As a wildcard, `%` would match every title.
  expect(repo.search('0% s').map(({ thread }) => thread.id)).toEqual(['named']);
  expect(repo.search('%').map(({ thread }) => thread.id)).toEqual(['named']);
  expect(repo.search('twice')).toMatchObject([{ kind: 'title' }]);
  expect(repo.search('sidebar', { family: 'chats' })).toEqual([]);
  // A pattern with nothing between its wildcards would match every title, so blank input has to
  // find nothing.
  expect(repo.search('  ')).toEqual([]);
});
