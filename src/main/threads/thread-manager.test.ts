/*
 * Exercises ThreadManager through its public methods against a real database, and checks what it
 * returns as well as the rows, files and callbacks it leaves behind. Each test calls `start`,
 * which sets up a new config folder, an initialized database and four projects with room for three
 * threads, so that few threads are enough to reach the limit. Some tests go past the manager, with
 * SQL or a repository, to set limits, store messages or change a row in the middle of an
 * operation. Folders and databases register their own removal in one shared stack, which is
 * emptied after each test.
 */
import { existsSync } from 'node:fs';
import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { afterEach, expect, test, vi } from 'vitest';
import type { AgentMessage } from '../../lib/types/agent-message.ts';
import type { CreateThreadInput, Thread } from '../../lib/types/thread.ts';
import { Database } from '../database/database.ts';
import { AgentMessageRepo } from '../database/repositories/agent-message-repo.ts';
import { AssistantTaskRepo } from '../database/repositories/assistant-task-repo.ts';
import { ScopeManager } from './scope-manager.ts';
import { UNFOLLOWED } from './test-threads.ts';
import { ThreadManager } from './thread-manager.ts';
import type { ThreadManagerOptions } from './thread-manager.ts';

/**
 * Works as a stack: the entry pushed last runs first. A folder that holds a database file is made
 * before the database is opened, so the database is closed before that folder is removed.
 */
const cleanups: (() => Promise<unknown>)[] = [];
afterEach(async () => {
  while (cleanups.length > 0) await cleanups.pop()?.();
});

const silent = { dev: () => {}, info: () => {}, error: () => {} };

async function newFolder(): Promise<string> {
  const folder = await mkdtemp(join(tmpdir(), 'threads-'));
  cleanups.push(() => rm(folder, { recursive: true }));
  return folder;
}

/**
 * The options are spread last, so a test can replace a default; one that passes its own `onChange`
 * gets an `announced` list that stays empty. With the default path the data lives in memory and
 * ends with the connection. The test of a restart passes a file path and calls this twice, each
 * time with a new config folder.
 */
async function start(options: Partial<ThreadManagerOptions> = {}, databasePath = ':memory:') {
  const configRoot = await newFolder();
  const database = new Database(databasePath, { logger: silent });
  await database.init();
  cleanups.push(() => database.close());
  // A second start on the same file finds these rows already there, hence ON CONFLICT DO NOTHING.
  // Tests that need another limit than 3 update it afterwards. The paths are made up, so a test
  // that works with files in a project points it at a real folder first.
  for (const id of ['p', 'q', 'assistant', 'browser-global']) {
    database.run(
      'INSERT INTO projects (id, name, path, thread_limit, created_at, updated_at) VALUES (?, ?, ?, 3, 0, 0) ON CONFLICT DO NOTHING',
      id,
      id,
      `/nowhere/${id}`,
    );
  }
  const announced: Thread[] = [];
  const manager = new ThreadManager(database, {
    ...UNFOLLOWED,
    configRoot,
    log: silent,
    onChange: (thread) => announced.push(thread),
    ...options,
  });
  const create = (id: string, input: Partial<CreateThreadInput> = {}) =>
    manager.createThread({ id, projectId: 'p', providerId: 'x', title: id, ...input });
  return { configRoot, database, manager, announced, create };
}

const ids = (threads: { id: string }[]) => threads.map(({ id }) => id);

test('threads come back after a restart in the order and the state they were left in', async () => {
  const path = join(await newFolder(), 'app.db');
  const first = await start({}, path);
  await first.create('a');
  await first.create('b');
  await first.manager.updateThread('p', 'a', { title: 'Renamed', titleSource: 'manual' });
  await first.manager.setPinned('p', 'a', true);
  await first.manager.setDraftState('p', 'b', true, '{"text":"half a th"}');
  const before = await first.manager.listThreads('p');
  // `a` is pinned, so it precedes the newer `b`. After the restart the whole records are compared,
  // not just the fields named here.
  expect(before).toMatchObject([
    { id: 'a', title: 'Renamed', pinned: true },
    { id: 'b', drafting: true, draftJson: '{"text":"half a th"}' },
  ]);
  await first.database.close();

  const second = await start({}, path);
  expect(await second.manager.listThreads('p')).toEqual(before);
});

test('the rest of a thread and its stop that find the disk full are written once there is room', async () => {
  const { manager, database, create } = await start();
  await create('t');
  await manager.setStatus('p', 't', 'executing');
  // Just these two functions are faked, so retries wait for the test's clock while Date and
  // promises go on as usual.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  cleanups.push(async () => vi.useRealTimers());
  const error = 'database or disk is full';
  const full = { ok: false, error, cause: Object.assign(new Error(error), { errcode: 13 }) } as const;
  const write = vi.spyOn(database, 'executeViaWorker').mockResolvedValue(full);
  await expect(manager.markStoppedByUser('p', 't')).rejects.toThrow('disk is full');
  await expect(manager.setStatus('p', 't', 'failed')).rejects.toThrow('disk is full');
  await vi.advanceTimersByTimeAsync(10_000);
  // Both calls have rejected, yet they differ in what is visible while writes fail: the status is
  // still the stored one, but the stop by the user already counts.
  expect([manager.findThread('t')?.status, await manager.wasStoppedByUser('p', 't')]).toEqual(['executing', true]);
  write.mockRestore();
  // The delay until the next attempt is left open, so time moves on by a second at a step until
  // the status changes. Nobody repeats the two calls; both values come from the ones that
  // rejected.
  while (manager.findThread('t')?.status === 'executing') await vi.advanceTimersByTimeAsync(1_000);
  expect(manager.findThread('t')).toMatchObject({
    status: 'failed',
    settings: { stoppedByUserAt: expect.any(Number) },
  });
  // Nothing late comes behind what is so by now.
  await manager.setStatus('p', 't', 'completed');
  // Gives a leftover retry of `failed` the time to fire. It would overwrite the newer `completed`.
  await vi.advanceTimersByTimeAsync(10_000);
  expect(manager.findThread('t')?.status).toBe('completed');
});

test('writes that start together all last, and a late one never brings a deleted thread back', async () => {
  const { manager, create, database } = await start({
    lifecycles: {
      // Runs while setIndependentAudit is between its read and its write, and changes the row
      // behind its back. A write of the whole record as it was read would reset both columns; the
      // expectation further down finds them kept.
      isEngaged: async () => {
        database.run("UPDATE threads SET archived = 1, feature_slug = 'plans' WHERE id = 't'");
        return false;
      },
    },
  });
  await create('t');
  // Five changes start before one has finished. If each stored a full copy of the record it had
  // read, the last would undo the others, so all five are looked for in the row afterwards.
  await Promise.all([
    manager.setStatus('p', 't', 'completed', { read: false }),
    manager.setBranch('p', 't', 'main'),
    manager.setPinned('p', 't', true),
    manager.updateSettings('p', 't', { modelId: 'm' }),
    manager.setSessionId('p', 't', 's', 'h'),
  ]);
  expect(await manager.getThread('p', 't')).toMatchObject({
    status: 'completed',
    read: false,
    branch: 'main',
    pinned: true,
    settings: { modelId: 'm' },
    sessionId: 's',
    sessionHarnessId: 'h',
  });
  // Between the read and the write of a slow change.
  expect(await manager.setIndependentAudit('p', 't', true)).toMatchObject({ independentAudit: true });
  expect(await manager.getThread('p', 't')).toMatchObject({
    independentAudit: true,
    archived: true,
    featureSlug: 'plans',
  });
  // Left without await so that the update and the deletion overlap. Whether the update succeeds or
  // rejects is open, hence the catch below; what counts is that no row is there in the end.
  const late = manager.updateThread('p', 't', { title: 'late' });
  await manager.deleteThread('p', 't');
  await late.catch(() => undefined);
  expect(await manager.getThread('p', 't')).toBeUndefined();
  await expect(manager.setStatus('p', 't', 'failed')).rejects.toThrow('Thread not found in project p: t');
});

test('new settings keep what the app noted, and a running thread keeps its Vantle', async () => {
  const { manager, create } = await start();
  await create('t', { settings: { vantleId: 'v', loopMode: false } });
  await manager.markStoppedByUser('p', 't');
  // These settings do not mention the stop, yet its mark has to survive: updateSettings replaces
  // what was chosen and carries over what the app noted.
  await manager.updateSettings('p', 't', { modelId: 'other', vantleId: 'v' });
  expect(await manager.wasStoppedByUser('p', 't')).toBe(true);
  await manager.setLoopIteration('p', 't', 4);
  // Switching loop mode on starts the count over, so the 4 becomes 0.
  expect((await manager.updateSettings('p', 't', { vantleId: 'v', loopMode: true })).loopIteration).toBe(0);
  await manager.setStatus('p', 't', 'executing');
  await expect(manager.updateSettings('p', 't', { vantleId: 'v', vantlePath: '/x' })).rejects.toThrow(
    'Stop or finish the active turn',
  );
  // Unlike updateSettings, this may set the folder in the middle of a turn as long as the Vantle
  // stays `v`. The next call leaves vantleId out, which would take the thread off `v`, and is
  // refused.
  await manager.bindVantleCheckout('p', 't', { vantleId: 'v', vantlePath: '/x' });
  await expect(manager.bindVantleCheckout('p', 't', { vantlePath: '/x' })).rejects.toThrow(
    'Stop or finish the active turn',
  );
  // Its agent goes on here with the answer.
  await create('asks', { settings: {} });
  await manager.setStatus('p', 'asks', 'awaiting_approval');
  await expect(manager.updateSettings('p', 'asks', { vantleId: 'v' })).rejects.toThrow('Stop or finish');
  await manager.clearStoppedByUser('p', 't');
  // toEqual ignores undefined keys but fails on further ones that hold a value, so stoppedByUserAt
  // has to be gone, while lastStopAt still tells of the stop.
  expect((await manager.getThread('p', 't'))?.settings).toEqual({
    vantleId: 'v',
    vantlePath: '/x',
    lastStopAt: expect.any(Number),
  });
});

test('pins and bookmarks hold together', async () => {
  const { manager, create } = await start();
  for (const id of ['a', 'b', 'c']) {
    await create(id);
    expect(await manager.setBookmarked('p', id, true)).toMatchObject({ pinned: true, bookmarked: true });
  }
  // `a` has its bookmark already, so repeating it at the limit of three is accepted and not
  // counted as a fourth.
  await manager.setBookmarked('p', 'a', true);
  // The pinned `a`, `b` and `c` fill the project, so an ordinary thread would be refused. One with
  // a coordinator is let in all the same, which gives the test a fourth thread to run into the
  // bookmark limit with.
  await create('d', { assistantGettingStarted: true, coordinatorThreadId: 'a' });
  await expect(manager.setBookmarked('p', 'd', true)).rejects.toThrow('at most 3 bookmarked');
  expect(await manager.setPinned('p', 'a', false)).toMatchObject({ pinned: false, bookmarked: false });
  await expect(manager.setPinned('p', 'd', false)).rejects.toThrow(
    'The knowledge thread stays pinned. Hide it instead.',
  );
  expect(ids(await manager.ordering.reorderPinned('p', ['b', 'c']))).toEqual(['b', 'c']);
  expect(ids(await manager.listThreads('p')).slice(0, 2)).toEqual(['b', 'c']);
});

test('dragged threads keep their place until they are active again', async () => {
  const { manager, create } = await start();
  for (const id of ['a', 'b', 'c']) {
    // Without fake timers setSystemTime mocks Date alone, and the date then stands still. Steps of
    // 10 ms give each thread its own creation time, so newest first is c, b, a without ties.
    vi.setSystemTime(Date.now() + 10);
    await create(id);
  }
  expect(ids(await manager.listThreads('p'))).toEqual(['c', 'b', 'a']);
  await manager.ordering.reorder('p', ['a', 'c', 'b']);
  expect(ids(await manager.listThreads('p'))).toEqual(['a', 'c', 'b']);
  vi.setSystemTime(Date.now() + 10);
  // Activity outranks the place a thread was dragged to: `b` goes from last to first, while `a`
  // and `c` keep their dragged order.
  await manager.setStatus('p', 'b', 'completed');
  expect(ids(await manager.listThreads('p'))).toEqual(['b', 'a', 'c']);
  vi.useRealTimers();
});

test('what a worker does moves its lead up in the lists, and not the time since when the lead is at work', async () => {
  const { manager, create } = await start();
  await create('lead');
  await create('worker', { coordinatorThreadId: 'lead' });
  const { statusAt } = await manager.setStatus('p', 'lead', 'executing');
  vi.setSystemTime(Date.now() + 60_000);
  const { lastActivity } = await manager.setStatus('p', 'worker', 'executing');
  // The lead takes over the worker's time of activity, 60 seconds later, but keeps the statusAt of
  // its own start.
  expect(await manager.getThread('p', 'lead')).toMatchObject({ statusAt, lastActivity });
  // An audit may begin long after it came to rest.
  await manager.setStatus('p', 'lead', 'completed', { waitsFor: undefined });
  vi.setSystemTime(Date.now() + 60_000);
  await manager.setWorkLeft('p', 'lead', 'agents');
  // The mocked clock does not move by itself, so the stamp can be compared with Date.now()
  // exactly. Work left for a completed lead stamps statusAt anew, which the worker's activity
  // above did not.
  expect(await manager.getThread('p', 'lead')).toMatchObject({ statusAt: Date.now() });
  vi.useRealTimers();
});

test('an independent audit needs work to look at, and stays once it started', async () => {
  const { manager, create, database } = await start({
    lifecycles: { isEngaged: async (_project, id) => id === 'planned' },
  });
  await create('t');
  await create('planned');
  await create('worker', { coordinatorThreadId: 't' });
  await expect(manager.setIndependentAudit('p', 'worker', true)).rejects.toThrow(
    'not available on orchestration threads',
  );
  await expect(manager.setIndependentAudit('p', 'planned', true)).rejects.toThrow(
    'excludes Engineering modes   turn them off',
  );
  await expect(manager.setIndependentAudit('p', 't', true)).rejects.toThrow('once the thread has work');
  // Until now the thread has nothing to audit, and the call above is refused. One stored message
  // is enough; it is written through the repository, past the manager.
  new AgentMessageRepo(database).upsert(message('m1'), 't');
  await manager.setIndependentAudit('p', 't', true);
  await expect(manager.updateSettings('p', 't', { loopMode: true })).rejects.toThrow(
    'locked while the independent audit',
  );
  await manager.updateThread('p', 't', { independentAuditInitialized: true });
  await expect(manager.setIndependentAudit('p', 't', false)).rejects.toThrow('stays enabled');
});

test('a full project archives its oldest thread at rest, and refuses a new one when there is none', async () => {
  const onPutAway = vi.fn<(threads: readonly Thread[]) => void>();
  const { manager, create, database } = await start({
    onPutAway,
    // Leads the search for room through three outcomes: `a` is awaited and passed over; `b` turns
    // to executing just as it is chosen, so the archiving UPDATE, which checks the status again,
    // leaves it alone; `c` is archived.
    isAwaited(id) {
      // A turn of it begins just then.
      if (id === 'b') database.run("UPDATE threads SET status = 'executing' WHERE id = 'b'");
      return id === 'a';
    },
  });
  for (const id of ['a', 'b', 'c']) await create(id);
  const onEviction = vi.fn();
  // Preparing builds the record with its id, but stores and evicts nothing. Both happen in
  // finalize, which makes room first and inserts the row last.
  const { thread, finalize } = manager.prepareCreateThread(
    { projectId: 'p', providerId: 'x', title: 'd' },
    { onEviction },
  );
  expect(await manager.getThread('p', thread.id)).toBeUndefined();
  await finalize();
  expect(onEviction).toHaveBeenCalledWith({ evictedId: 'c', failedIds: [] });
  expect(onPutAway.mock.calls).toMatchObject([[[{ id: 'c', archived: true }]]]);
  // Three reasons to stay, one for each thread: `a` is not at rest, `b` is pinned, and the new one
  // holds a draft. That makes protectedCount 3, pinnedCount 1 and 3 - 3 = 0 deletable.
  await manager.setStatus('p', 'a', 'working-paused');
  await manager.setPinned('p', 'b', true);
  await manager.setDraftState('p', thread.id, true, '{"text":"half a th"}');
  await expect(create('e')).rejects.toThrow('no room for one more thread');
  expect(await manager.getThread('p', 'e')).toBeUndefined();
  expect(await manager.getThreadCapacity('p')).toEqual({
    limit: 3,
    activeCount: 3,
    pinnedCount: 1,
    protectedCount: 3,
    deletableCount: 0,
    pinnedScopeCount: 0,
  });
  // Nobody would hear who still works for it.
  await manager.setDraftState('p', thread.id, false, null);
  await manager.setStatus('p', thread.id, 'completed', { waitsFor: 'agents' });
  await expect(create('e')).rejects.toThrow('no room for one more thread');
  // A thread with a coordinator is stored although the same project has just refused `e`.
  await create('worker', { coordinatorThreadId: 'b' });

  // Its helper is at work in another window, where the stop of its lead did not reach it.
  await create('helper', { coordinatorThreadId: thread.id });
  await manager.setStatus('p', 'helper', 'executing');
  // With waitsFor cleared the thread looks at rest and can be chosen, but the archiving UPDATE
  // finds its helper executing and changes nothing. `e` is then stored above the limit, and the
  // single onPutAway call is still the one for `c`.
  await manager.setStatus('p', thread.id, 'interrupted', { waitsFor: undefined });
  await create('e');
  expect(onPutAway).toHaveBeenCalledOnce();
});

test('only the runs of an assistant that nobody answered are deleted to make room', async () => {
  const { manager, create, database } = await start();
  const messages = new AgentMessageRepo(database);
  await create('weekly', { assistantId: 'kim' });
  for (const id of ['answered', 'run']) await create(id, { assistantId: 'kim', assistantTaskId: 'weekly' });
  // `answered` gets two messages and `run` gets one. The second makes the difference once both
  // have to leave: `answered` is archived and can still be listed, while the row of `run` is
  // deleted.
  for (const id of ['m1', 'm2']) messages.upsert(message(id), 'answered');
  messages.upsert(message('m3'), 'run');
  // Of threads of the same moment the first by name leaves first.
  for (const id of ['soon', 'then']) await create(id);
  expect(ids(await manager.listThreads('p')).toSorted()).toEqual(['soon', 'then', 'weekly']);
  expect(ids(await manager.listThreads('p', { includeArchived: true }))).toContain('answered');
  expect(await manager.getThread('p', 'run')).toBeUndefined();
});

test('the task with most runs gives up its oldest first', async () => {
  const { manager, create, database } = await start();
  database.run("UPDATE projects SET thread_limit = 5 WHERE id = 'p'");
  database.run("INSERT INTO assistants (id, name, created_at, updated_at) VALUES ('kim', 'Kim', 1, 1)");
  for (const task of ['weekly', 'hourly']) await create(task, { assistantId: 'kim' });
  await create('last-week', { assistantId: 'kim', assistantTaskId: 'weekly' });
  // `at-9` takes the fifth and last place, so `at-10` needs room. `last-week` is the oldest run,
  // but `hourly` has two runs against the one of `weekly`, so its oldest, `at-8`, is deleted
  // instead.
  for (const id of ['at-8', 'at-9', 'at-10']) await create(id, { assistantId: 'kim', assistantTaskId: 'hourly' });
  expect(ids(await manager.listThreads('p')).toSorted()).toEqual(['at-10', 'at-9', 'hourly', 'last-week', 'weekly']);
  expect(database.get('SELECT deleted_runs FROM assistants')).toEqual({ deleted_runs: 1 });
});

test('a run that can not be deleted keeps no other thread from making room', async () => {
  const { manager, create, database } = await start({
    onDelete: async () => {
      throw new Error('Still at work');
    },
  });
  await create('run', { assistantId: 'kim', assistantTaskId: 'weekly' });
  for (const id of ['old', 'new']) await create(id);
  // Lowered after the threads exist, so three stand against a limit of 1. `new` is kept by the
  // caller, `run` can't be deleted and `old` is archived: one thread has left, hence the result 1,
  // and the project stays above its limit.
  database.run("UPDATE projects SET thread_limit = 1 WHERE id = 'p'");
  expect(await manager.scopeThreads.enforceRegularBucketCapacity('p', new Set(['new']))).toBe(1);
  expect(ids(await manager.listThreads('p')).toSorted()).toEqual(['new', 'run']);
});

test("a thread's folder follows its scope, which a running turn holds", async () => {
  // The resolver reads this record when it is called, so the bucket's folder can be added later,
  // once its id is known.
  const roots: Record<string, string> = { default: '/home/p' };
  const { manager, create, database } = await start({
    scopeRoots: { resolveCompatibilityRoot: async (_project, scope) => roots[scope] },
  });
  const scopes = new ScopeManager(database, silent);
  const { bucket } = scopes.createBucket('p', { name: 'Side' });
  scopes.attachManagedRoot('p', bucket.id, {
    kind: 'worktree',
    directoryName: 'one',
    branch: 'b',
    baseBranch: 'main',
    baseCommit: 'c',
    createdAt: 1,
    environmentMode: 'copy',
    setup: { state: 'not_run', commands: [] },
  });
  roots[bucket.id] = '/trees/one';

  // The folder named by the caller gives way to the root of the thread's scope, here the default
  // one.
  expect(await create('t', { workingDirectory: '/made/up' })).toMatchObject({ workingDirectory: '/home/p' });
  await manager.setStatus('p', 't', 'executing');
  await expect(manager.updateThread('p', 't', { scopeBucketId: bucket.id })).rejects.toThrow(
    `Stop this thread before moving it into "Side": that scope's worktree would replace the project root this run is using.`,
  );
  await manager.setStatus('p', 't', 'completed');
  expect(await manager.updateThread('p', 't', { scopeBucketId: bucket.id })).toMatchObject({
    workingDirectory: '/trees/one',
  });
  await create('worker elsewhere', { coordinatorThreadId: 't' });
  // `worker elsewhere` names no scope itself but goes along as a worker of `t`, hence two. The
  // move that follows reports just one thread as moved.
  expect((await manager.scopeThreads.threadsGoingWithScope('p', bucket.id)).size).toBe(2);
  expect(await manager.scopeThreads.moveThreadsOutOfScope('p', bucket.id)).toEqual({ moved: 1, evicted: 0 });
  await expect(
    manager.updateThread('p', 't', { boundScope: { projectId: 'q', scopeBucketId: 'gone' } }),
  ).rejects.toThrow('Scope gone is not on project q');
  // A run of a task is there to tell why it can't work.
  const lost = { projectId: 'assistant', boundScope: { projectId: 'p', scopeBucketId: 'gone' } };
  // The same missing scope is refused for `task` and tolerated for `run`: finalize drops the error
  // when a thread has both a bound scope and an assistantTaskId. The task need not exist for that,
  // as its own creation has just been refused.
  await expect(create('task', lost)).rejects.toThrow('Scope gone is not on project p');
  expect(await create('run', { ...lost, assistantTaskId: 'task' })).toMatchObject({ id: 'run' });
});

test('threads of a project on another machine work there in its folder, and a copy elsewhere does not', async () => {
  const { manager, create, database } = await start();
  database.run("UPDATE projects SET source = 'ssh', host = 'box', vantle_id = 'attic' WHERE id = 'q'");
  const there = { vantleId: 'attic', vantlePath: '/nowhere/q' };
  expect((await create('plain', { projectId: 'q' })).settings).toEqual(there);
  // A vantleId without a vantlePath is not a place of its own, so the project's pair replaces
  // `cellar`, and later `local` as well. `own` below names both and keeps them.
  const placed = await create('placed', { projectId: 'q', settings: { modelId: 'm', vantleId: 'cellar' } });
  expect(placed.settings).toEqual({ modelId: 'm', ...there });
  const moved = await manager.updateSettings('q', 'placed', { modelId: 'm', vantleId: 'local' });
  expect(moved.settings, 'nothing of it is here').toEqual({ modelId: 'm', ...there });
  const own = { vantleId: 'cellar', vantlePath: '/own' };
  expect((await create('own', { projectId: 'q', settings: own })).settings).toEqual(own);

  // The two undefined arguments are the checkpoint and the message to cut behind; the last one is
  // the target project. Leaving `q` drops both Vantle settings, and the fork back gets them from
  // the project again.
  const home = await manager.forkThread('q', 'placed', 'Here', undefined, undefined, 'p');
  expect(home.settings).toMatchObject({ modelId: 'm' });
  expect(home.settings).not.toHaveProperty('vantleId');
  expect(home.settings).not.toHaveProperty('vantlePath');
  const back = await manager.forkThread('p', home.id, 'There', undefined, undefined, 'q');
  expect(back.settings).toMatchObject(there);
});

test('a fork copies the conversation under new ids, knows its parent and is shown', async () => {
  const onChange = vi.fn();
  const { manager, create, database } = await start({ onChange });
  const messages = new AgentMessageRepo(database);
  await create('t', { settings: { modelId: 'm', stoppedByUserAt: 3 } });
  // `m2` is stored after these two but dated between them. The copy goes by date, so a cut behind
  // `m2` takes m1 and m2 and leaves m3, whatever the order of insertion.
  for (const id of ['m1', 'm3']) messages.upsert(message(id), 't');
  const words = { projectId: 'p', threadId: 't', title: 't', repliedMessageId: 'm1', speakerName: 'Pi', excerpt: '' };
  const reply = { type: 'reply', id: 'quote', messageID: 'm2', ...words } as const;
  const error = 'The limit is used up.';
  messages.upsert({ ...message('m2'), parts: [reply, ...message('m2').parts], error }, 't');
  // With `b` and `c` the project is at its limit, so the fork has to make room. `t` is the oldest
  // thread, and forkThread names it in keepIds so that it is not the one to go.
  await create('b');
  await create('c');
  const fork = await manager.forkThread('p', 't', 'Copy', undefined, 'm2');
  expect(fork).toMatchObject({ title: 'Copy', settings: { modelId: 'm' } });
  // Exactly one call is expected: the fork is announced once its messages are in place, and the
  // three creations before it do not show up here.
  expect(onChange.mock.calls).toEqual([[fork, undefined]]);
  expect(fork.settings).not.toHaveProperty('stoppedByUserAt');
  const [first, second, ...more] = messages.loadByThread(fork.id);
  expect(more).toEqual([]);
  expect(first?.id).not.toBe('m1');
  expect(first?.parts).toEqual([{ type: 'text', text: 'said m1', messageID: first?.id, id: `${first?.id}:part-m1` }]);
  expect(second).toMatchObject({ createdAt: 2, error });
  // The quote pointed at `m1` in `t`. It has to name the fork and the new id of that message, or
  // an answer given in the copy would reach the source.
  expect(second?.parts[0]).toMatchObject({ threadId: fork.id, title: 'Copy', repliedMessageId: first?.id });
  expect(await manager.readForkOrigin('p', fork.id)).toMatchObject({ parentThreadId: 't' });
  expect(await manager.readForkOrigin('p', 't')).toBeUndefined();
  expect(await manager.getThread('p', 't')).toBeDefined();
});

test('a fork keeps the files of its conversation when the source is deleted', async () => {
  const { manager, create, database, configRoot } = await start();
  const messages = new AgentMessageRepo(database);
  const folder = await newFolder();
  database.run("UPDATE projects SET path = ? WHERE id = 'p'", folder);
  const own = join(folder, '.tdl/tmp/threads/t/attachments');
  await mkdir(own, { recursive: true });
  // The first file lies in the thread's own folder, which goes with the thread; the second belongs
  // to the project. The space in the first name is encoded in its file URL, so the path must be
  // decoded before the file can be copied.
  const paths = [join(own, 'a note.txt'), join(folder, 'shared.txt')];
  for (const path of paths) await writeFile(path, 'kept');
  await create('t');
  const urls = [paths[0]!, ...paths.map((path) => pathToFileURL(path).href)];
  const parts = urls.map((url, index) => ({
    type: 'file' as const,
    id: `f${index}`,
    messageID: 'm',
    mime: 'text/plain',
    url,
  }));
  messages.upsert({ ...message('m'), parts }, 't');
  // No agent has read this message yet, so it stays behind, and the fork ends up with one message.
  messages.upsert({ ...message('m2'), unread: 'turn' }, 't');
  const fork = await manager.forkThread('p', 't', 'Copy');
  await manager.deleteThread('p', 't');
  expect(existsSync(own)).toBe(false);
  expect(database.all('SELECT DISTINCT thread_id FROM attachment_grants')).toEqual([{ thread_id: fork.id }]);
  const copies = messages.loadByThread(fork.id);
  expect(copies).toHaveLength(1);
  const copied = copies.flatMap(({ parts: each }) => each);
  const kept = copied.map((part) => (part.type === 'file' ? part.url : ''));
  expect(kept[0]).toContain(fork.id);
  // The thread's file was attached twice, as a plain path and as a file URL. Both now lead to the
  // same copy, each in the form it had, while the URL of the shared file is unchanged.
  expect(kept.slice(1)).toEqual([pathToFileURL(kept[0]!).href, urls[2]]);
  expect(await readFile(kept[0]!, 'utf8')).toBe('kept');

  // Without a project the agent writes into the thread's own folder.
  const workspace = (id: string) => join(configRoot, 'assistant-cwd', id);
  await create('chat', { projectId: 'assistant' });
  await mkdir(join(workspace('chat'), 'out'), { recursive: true });
  await writeFile(join(workspace('chat'), 'out/report.md'), 'written');
  const copy = await manager.forkThread('assistant', 'chat', 'Copy');
  expect(await readFile(join(workspace(copy.id), 'out/report.md'), 'utf8')).toBe('written');
});

test('the copy of a run stays with its assistant, whose clock runs only the task', async () => {
  const { manager, create, database } = await start();
  database.run(
    "INSERT INTO assistants (id, name, knowledge, schedule, created_at, updated_at) VALUES ('kim', 'Kim', 'Sort the mail', ?, 1, 1)",
    JSON.stringify({ cadence: 'daily', times: ['08:00'] }),
  );
  await create('daily', { projectId: 'assistant', assistantId: 'kim' });
  await create('run', { projectId: 'assistant', assistantId: 'kim', assistantTaskId: 'daily' });
  // The copy has an assistantId and no assistantTaskId, which is also the shape of a task. The
  // schedule must not start it, so `daily` alone is expected among the clocks that have one.
  expect(await manager.forkThread('assistant', 'run', 'Copy')).toMatchObject({ assistantId: 'kim' });
  const clocks = new AssistantTaskRepo(database).clocks().filter(({ schedule }) => schedule);
  expect(clocks.map(({ taskId }) => taskId)).toEqual(['daily']);
});

test('messages go only to a thread of the named project, and a browser conversation is repaired once for each state of its log', async () => {
  const lines = [
    {
      kind: 'part.updated',
      ts: 5,
      turnId: 'turn',
      messageId: 'msg_a',
      part: { id: 'a1', messageID: 'msg_a', type: 'text', text: 'streamed' },
    },
  ];
  const log = Buffer.from(lines.map((line) => `${JSON.stringify(line)}\n`).join(''));
  // Serves byte ranges of the log from memory. subarray stops at the end of the buffer, so a range
  // reaching past it yields fewer bytes, and nextByte follows from what was really read.
  const readRawChunk = vi.fn(async (_path: string, from: number, length: number) => {
    const buffer = log.subarray(from, from + length);
    return { buffer, bytesRead: buffer.length, nextByte: from + buffer.length, size: log.length };
  });
  const { manager, create } = await start({ storage: { rawSize: async () => log.length, readRawChunk } });
  await create('t');
  expect(await manager.upsertMessages('q', 't', [message('m1')])).toMatchObject({ applied: 0, total: 0, noop: false });
  expect(await manager.upsertMessages('p', 't', [message('m1')])).toMatchObject({ applied: 1 });
  await manager.loadMessagePage('p', 't', undefined, 10);
  expect(readRawChunk).not.toHaveBeenCalled();

  const tab = await manager.ensureGlobalBrowserThread();
  expect(await manager.ensureGlobalBrowserThread()).toEqual(tab);
  // Both loads start together and have to share one repair: the log is read once, and its streamed
  // part becomes a message of the assistant.
  const [page] = await Promise.all([1, 2].map(() => manager.loadMessagePage('browser-global', tab.id, undefined, 10)));
  expect(page?.messages).toMatchObject([{ id: 'msg_a', role: 'assistant', parts: [{ text: 'streamed' }] }]);
  expect(readRawChunk).toHaveBeenCalledTimes(1);
});

test('the last that is told of a lead is how it stands, also when a worker changes in the same moment', async () => {
  const { manager, create, announced } = await start({}, join(await newFolder(), 'threads.db'));
  await create('lead', { assignmentRole: 'coordinator' });
  await create('worker', { assignmentRole: 'worker', coordinatorThreadId: 'lead' });
  announced.length = 0;
  await manager.setStatus('p', 'worker', 'executing');
  await manager.setStatus('p', 'lead', 'executing');
  // The worker's change announces its lead too, possibly after setStatus has returned, so the test
  // waits until there are three. Their order is open except for the last, which must show the
  // lead's final status and not a record read before it.
  await vi.waitFor(() => expect(ids(announced).toSorted()).toEqual(['lead', 'lead', 'worker']));
  expect(announced.at(-1)).toMatchObject({ id: 'lead', status: 'executing' });
});

test('deleting a thread takes its tree, and leaves the assignment a worker took part in', async () => {
  const order: string[] = [];
  const onDeleted = vi.fn(async () => {});
  const { manager, create, database, configRoot, announced } = await start({
    onDelete: async (thread) => void order.push(thread.id),
    onDeleted,
  });
  await create('lead', { assignmentRole: 'coordinator', assignmentId: 'job' });
  await create('w1', { assignmentRole: 'worker', assignmentId: 'job', coordinatorThreadId: 'lead' });
  await create('w2', { assignmentRole: 'worker', assignmentId: 'job', coordinatorThreadId: 'w1' });
  await create('w3', { assignmentRole: 'worker', assignmentId: 'job', coordinatorThreadId: 'lead' });
  const capabilities = () =>
    database
      .all<{ thread_id: string }>('SELECT thread_id FROM assignment_api_capabilities')
      .map((row) => row.thread_id);
  for (const id of ['lead', 'w1', 'w3'])
    addRow(database, 'assignment_api_capabilities', { assignment_id: 'job', thread_id: id, role: 'worker' });
  const folder = join(configRoot, 'projects', 'p', 'threads', 'w3');
  await mkdir(folder, { recursive: true });
  await writeFile(join(folder, 'stream.jsonl'), '');

  await expect(manager.deleteThread('q', 'w3')).rejects.toThrow('Thread not found in project q: w3');
  announced.length = 0;
  await manager.deleteThread('p', 'w3');
  // It may have waited for that one.
  await vi.waitFor(() => expect(ids(announced)).toEqual(['lead']));
  expect(capabilities()).toEqual(['lead', 'w1']);
  expect(existsSync(folder)).toBe(false);
  await manager.deleteThread('p', 'lead');
  // `w3` went by itself earlier. The rest of the tree goes from the bottom up: `w2` under `w1`,
  // then `w1`, then the lead.
  expect(order).toEqual(['w3', 'w2', 'w1', 'lead']);
  expect(capabilities()).toEqual([]);
  // Deleting a thread that is already gone resolves, unlike naming the wrong project for one that
  // exists.
  await manager.deleteThread('p', 'lead');
  expect(onDeleted).toHaveBeenLastCalledWith([{ projectId: 'p', id: 'lead' }]);

  await create('knowledge', { projectId: 'assistant', assistantGettingStarted: true });
  await create('task', { projectId: 'assistant', assistantId: 'ada' });
  await create('run', { projectId: 'assistant', assistantTaskId: 'task' });
  const workspace = (name: string) => join(configRoot, 'assistant-cwd', name);
  for (const name of ['ada', 'run']) await mkdir(workspace(name), { recursive: true });
  await expect(manager.deleteThread('assistant', 'knowledge')).rejects.toThrow(
    'The Getting started thread cannot be deleted.',
  );
  // Clearing the project also takes the Getting started thread, which can't be deleted by itself,
  // so three are swept. The folder `ada` belongs to the assistant and outlives its task; that of
  // `run` is the thread's own and goes.
  expect(await manager.deleteAllThreadsInProject('assistant')).toEqual({ swept: 3, unresolved: 0 });
  expect(['ada', 'run'].map((name) => existsSync(workspace(name)))).toEqual([true, false]);

  await create('task', { projectId: 'assistant', assistantId: 'ada' });
  await create('run', { projectId: 'assistant', assistantTaskId: 'task' });
  // Joins both kinds of link: `run` hangs on `task` by assistantTaskId, and `helper` on `run` by
  // coordinatorThreadId. The deletion has to follow both to reach the helper and take it first.
  await create('helper', { projectId: 'assistant', coordinatorThreadId: 'run' });
  order.length = 0;
  await manager.deleteThread('assistant', 'task');
  expect(order).toEqual(['helper', 'run', 'task']);
});

/**
 * The digits of the id double as the date: `m3` is created at 3, and a bare `m` at 0, since
 * Number('') is 0.
 */
function message(id: string): AgentMessage {
  return {
    id,
    role: 'user',
    origin: 'user',
    createdAt: Number(id.slice(1)),
    parts: [{ type: 'text', text: `said ${id}`, id: `part-${id}`, messageID: id }],
  };
}

/** A row with the given columns and something harmless in every other required one. */
function addRow(database: Database, table: string, values: Record<string, string>): void {
  // Asks the schema for the columns that are NOT NULL without a default. Those left out of the
  // INSERT take their default or NULL.
  const required = database.all<{ name: string; type: string }>(
    `SELECT name, type FROM pragma_table_info('${table}') WHERE "notnull" = 1 AND dflt_value IS NULL`,
  );
  // Random text keeps rows from colliding in columns that must be unique. The given values come
  // last, so they win over the fillers.
  const row = {
    ...Object.fromEntries(required.map(({ name, type }) => [name, type === 'TEXT' ? crypto.randomUUID() : 1])),
    ...values,
  };
  // Identifiers can't be bound as parameters, so the names go into the text and just the values
  // are bound. Names and values both come from `row`, which keeps them in the same order.
  database.run(
    `INSERT INTO ${table} (${Object.keys(row).join(', ')}) VALUES (${Object.keys(row)
      .map(() => '?')
      .join(', ')})`,
    ...Object.values(row),
  );
}
