/*
 * Calls the thread channels the way a page does and checks the answers, the events a window
 * receives and the stored rows. Tests that need the channels build their own fixture with two
 * projects, `p` and `q`, and dispose of it at the end. Creating and deleting a thread answer
 * before their work is finished, so several tests either look at the state in between or poll with
 * `vi.waitFor` until the background work shows. The events are kept in the order sent, and many
 * checks depend on that order.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import type { AgentMessage } from '../../lib/types/agent-message.ts';
import type { Statement } from '../../lib/types/database.ts';
import type { Project } from '../../lib/types/project.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { archiveStatements, leavingStatement } from '../database/repositories/history-repo.ts';
import { ProjectRepo } from '../database/repositories/project-repo.ts';
import { ThreadRepo } from '../database/repositories/thread-repo.ts';
import { testDatabase } from '../database/test-database.ts';
import { DeletionNotes } from '../threads/deletion-notes.ts';
import { ThreadBranchSettler } from '../threads/thread-branch-settler.ts';
import { ThreadCreationCoordinator } from '../threads/thread-creation-coordinator.ts';
import { ThreadDeletionCoordinator } from '../threads/thread-deletion-coordinator.ts';
import { UNFOLLOWED } from '../threads/test-threads.ts';
import { ThreadManager } from '../threads/thread-manager.ts';
import { ThreadBroadcast } from '../system/thread-broadcast.ts';
import { createHandlerFunctions } from '../core/handler-context.ts';
import { registerThreadHandlers, transcriptFileName } from './thread-handlers.ts';
import { registerThreadHydrationHandlers } from './thread-hydration-handlers.ts';

const log = { dev: () => {}, info: () => {}, error: () => {} };

/** Every thread channel over a real database, with one window that records what it is sent. */
async function app() {
  const database = await testDatabase();
  // Holds the deletion notes and also serves as the scratch folder when no project is given.
  const configRoot = await mkdtemp(join(tmpdir(), 'thread-channels-'));
  for (const id of ['p', 'q'])
    database.run(
      'INSERT INTO projects (id, name, path, created_at, updated_at) VALUES (?, ?, ?, 0, 0)',
      id,
      id,
      `/nowhere/${id}`,
    );
  // Shared by the fake page, which appends, and the tests, which read from either end or empty it.
  const sent: [channel: string, ...args: unknown[]][] = [];
  const page = {
    send: (...event: [string, ...unknown[]]) => void sent.push(event),
    isDestroyed: () => false,
    isCrashed: () => false,
    isLoadingMainFrame: () => false,
  };
  const threadBroadcast = new ThreadBroadcast({
    windows: { all: () => [{ contents: page }] },
    threads: new ThreadRepo(database),
    publishThreadChanged: () => undefined,
  });
  // A mock, so that a test can hold the cleanup open or make it fail.
  const onDelete = vi.fn(async () => {});
  const readAhead: string[] = [];
  // Answers `main` for any path, so a thread gets a branch although `/repo` need not exist.
  const repositoryService = { getCurrentBranch: async () => 'main' };
  const threadManager = new ThreadManager(database, {
    ...UNFOLLOWED,
    configRoot,
    log,
    onDelete,
    // The manager's news goes through the real broadcast, so what lands in `sent` is what a window
    // would be told.
    onChange: (thread, options) => threadBroadcast.broadcastThreadUpdate(thread, options),
    onDraftChange: (...draft) => threadBroadcast.sendThreadDraftUpdated(...draft),
    onDeleted: async (threads) => threads.forEach((thread) => threadBroadcast.broadcastThreadDeleted(thread)),
  });
  const threadCreation = new ThreadCreationCoordinator(log);
  const projects = new ProjectRepo(database);
  // Reads the projects table, which is why a project such as `gone` is reported as not found.
  const projectManager = { getProject: (id: string) => projects.getViaWorker(id) };
  const handlers = new Map<string, (...args: unknown[]) => unknown>();
  const context = {
    ipc: {
      // Keeps each handler under its channel name instead of binding it to real IPC; `call` looks
      // it up there.
      handle: (channel: string, handler: (...args: never[]) => unknown) =>
        void handlers.set(channel, handler as (...args: unknown[]) => unknown),
    },
    database,
    threadManager,
    threadCreation,
    threadBroadcast,
    projectManager,
    repositoryService,
    withRetriedAgents: (messages: AgentMessage[]) => messages,
    threadScratchDirectory: (project?: Pick<Project, 'path'>) => join(project?.path ?? configRoot, '.tdl/tmp'),
    threadSearch: { searchWithDeferredIntent: async () => [] },
    log,
    threadDeletion: new ThreadDeletionCoordinator(log, new DeletionNotes(configRoot, log), database),
    cancelThreadFollowUps: () => {},
    endAsides: async () => {},
    // Notes which threads had their files read ahead, without reading a file.
    readFilesAhead: async ({ id }: Thread) => void readAhead.push(id),
    threadBranches: new ThreadBranchSettler({
      ...repositoryService,
      setBranch: (...args) => threadManager.setBranch(...args),
      log,
    }),
    ...createHandlerFunctions({
      projectManager,
      threadManager,
      threadCreation,
      scopeRoots: { resolveCompatibilityRoot: async () => null },
      threadAttachmentDirectory: () => '',
    }),
  };
  // Brings in the reading channels the tests use, such as `thread:get` and `thread:listRecent`.
  // Both sets of handlers share one context, so a read sees a creation that the other set has
  // pending.
  registerThreadHydrationHandlers(context);
  registerThreadHandlers(context);
  return {
    sent,
    onDelete,
    readAhead,
    database,
    threadManager,
    call: async <T = unknown>(channel: string, ...args: unknown[]) =>
      (await handlers.get(channel)!({ sender: page }, ...args)) as T,
    // `await using` runs this when a test ends, whether it passed or failed.
    [Symbol.asyncDispose]: async () => {
      database[Symbol.dispose]();
      await rm(configRoot, { recursive: true });
    },
  };
}

const input = { projectId: 'p', providerId: 'x', title: 'New' };

test('a page works with its new thread before the row is stored', async () => {
  await using fixture = await app();
  const { call, sent, readAhead, database } = fixture;
  const thread = await call<Thread>('thread:create', { ...input, workingDirectory: '/repo' });
  // The page already holds the thread here while the table is still empty.
  expect(database.get('SELECT 1 FROM threads')).toBeUndefined();
  expect(await call('thread:get', 'p', thread.id)).toMatchObject({ id: thread.id, title: 'New' });
  await call('thread:update', 'p', thread.id, { title: 'Renamed', titleSource: 'manual' });
  // The branch is settled in the background after the creation, so it may arrive later than the
  // new title.
  await vi.waitFor(async () =>
    expect(await call('thread:get', 'p', thread.id)).toMatchObject({ title: 'Renamed', branch: 'main' }),
  );
  // The first event carries the thread as it was created, titled `New`, although it has been
  // renamed by now.
  expect(sent[0]).toEqual(['thread:updated', thread]);
  expect(readAhead).toEqual([thread.id]);
  // Asking again with the same id makes no second thread; the answer is the existing one with its
  // current title. The same id under project `q` is refused.
  expect(await call('thread:create', { ...input, id: thread.id })).toMatchObject({ title: 'Renamed' });
  await expect(call('thread:create', { ...input, id: thread.id, projectId: 'q' })).rejects.toThrow(
    'Thread ID is already in use',
  );
  // Written straight to the table, past the manager, so the null below shows that reading respects
  // the stored row.
  database.run('UPDATE threads SET archived = 1');
  expect(await call('thread:get', 'p', thread.id)).toBeNull();
});

test('a thread whose id the page chose can be used before its creation has answered', async () => {
  await using fixture = await app();
  // Deliberately not awaited. The creation reserves its id before its first await, so the update
  // sent right after it finds the id pending and waits.
  const created = fixture.call('thread:create', { ...input, id: 'chosen' });
  expect(await fixture.call('thread:update', 'p', 'chosen', { title: 'Renamed' })).toMatchObject({ title: 'Renamed' });
  // Awaited at the end so that a failed creation fails the test and the fixture is not disposed of
  // while it runs.
  await created;
});

test('a creation that fails is reported, and readers learn of it', async () => {
  await using fixture = await app();
  const { call, sent, database } = fixture;
  // A missing project is noticed before the answer, so the creation itself rejects and no thread
  // is handed out.
  await expect(call('thread:create', { ...input, id: 'lost', projectId: 'gone' })).rejects.toThrow(
    'Project not found: gone',
  );
  await expect(call('thread:get', 'gone', 'lost')).rejects.toThrow(
    'Thread not found: lost (its creation did not complete)',
  );
  // With room for one thread and that one pinned, nothing can be put away for the second. Its
  // creation still answers, and fails only when the row is to be stored.
  database.run("UPDATE projects SET thread_limit = 1 WHERE id = 'p'");
  const first = await call<Thread>('thread:create', input);
  await call('thread:setPinned', 'p', first.id, true);
  const second = await call<Thread>('thread:create', input);
  await expect(call('thread:get', 'p', second.id)).rejects.toThrow('its creation did not complete');
  // The window is first told to drop the thread it was given, then why. The capacity message comes
  // through without the general wording for a failed save.
  expect(sent.slice(-2)).toEqual([
    ['thread:deleted', { projectId: 'p', id: second.id }],
    [
      'thread:operationError',
      { message: expect.stringContaining('no room for one more thread'), projectId: 'p', threadId: second.id },
    ],
  ]);
});

test('a deletion answers at once, runs once, and hides the thread unless it fails', async () => {
  await using fixture = await app();
  const { call, sent, onDelete } = fixture;
  const { id } = await call<Thread>('thread:create', input);
  // Reading waits for the creation, so the deletion below starts from a stored thread.
  await call('thread:get', 'p', id);
  // Keeps the deletion unfinished until the test settles it, which makes the state in between
  // visible.
  const cleanup = Promise.withResolvers<void>();
  onDelete.mockReturnValueOnce(cleanup.promise);
  // Two requests at the same moment must share one deletion; the count of calls further down
  // proves it.
  await Promise.all([call('thread:delete', 'p', id), call('thread:delete', 'p', id)]);
  expect(onDelete).not.toHaveBeenCalled();
  // The thread is already hidden from the list although its cleanup has not run.
  expect(await call('thread:listRecentPerProject')).toEqual([]);
  await vi.waitFor(() => expect(onDelete).toHaveBeenCalled());
  cleanup.reject(new Error('still running'));
  await vi.waitFor(() =>
    expect(sent.at(-1)).toEqual([
      'thread:operationError',
      { message: 'The thread could not be deleted and is back: still running', projectId: 'p', threadId: id },
    ]),
  );
  expect(onDelete).toHaveBeenCalledTimes(1);
  // The thread is sent again before the error, so the message speaks of a thread that the window
  // shows.
  expect(sent.at(-2)).toMatchObject(['thread:updated', { id, archived: false }]);
  expect(await call('thread:listRecentPerProject')).toMatchObject([{ id }]);
  // The held promise was good for one call. This time the mock's normal cleanup succeeds, which
  // also shows that a failed deletion can be tried again.
  await call('thread:delete', 'p', id);
  await vi.waitFor(() => expect(sent.at(-1)).toEqual(['thread:deleted', { projectId: 'p', id }]));
});

test('windows hear that a thread is put away, and nothing of what lies under it until it is back', async () => {
  await using fixture = await app();
  const { sent, database, threadManager } = fixture;
  const lead = await threadManager.createThread(input);
  const worker = await threadManager.createThread({ ...input, coordinatorThreadId: lead.id });
  // Changes the title and looks for the thread among the events that follow. The list is emptied
  // in place because the fake page keeps appending to that same array, and the random title makes
  // each update a real change.
  const isHeardOf = async ({ id }: Thread): Promise<boolean> => {
    sent.length = 0;
    await threadManager.updateThread('p', id, { title: `${Math.random()}` });
    return sent.some(([, thread]) => (thread as Thread).id === id);
  };
  // Three ways to put threads away: archiving the lead, having the lead leave, and archiving the
  // project. The worker falls silent in all three. The lead is still heard of in the first two,
  // but lies under the project in the third.
  const putAway: [put: (away: boolean) => Statement[], leadIsHeardOf: boolean][] = [
    [(away) => archiveStatements('thread', lead.id, away), true],
    [(away) => [leavingStatement(lead.id, away)], true],
    [(away) => archiveStatements('project', 'p', away), false],
  ];
  for (const [put, leadIsHeardOf] of putAway) {
    await database.transactionViaWorker(put(true));
    expect([await isHeardOf(lead), await isHeardOf(worker)]).toEqual([leadIsHeardOf, false]);
    await database.transactionViaWorker(put(false));
    expect(await isHeardOf(worker)).toBe(true);
  }
});

test('drafts, marks and lists over the channels', async () => {
  await using fixture = await app();
  const { call, sent } = fixture;
  const [a, b] = [
    await call<Thread>('thread:create', input),
    await call<Thread>('thread:create', { ...input, projectId: 'q' }),
  ];
  // Makes `b` the more recent of the two. That `a` still comes first in the list for `p` is
  // therefore due to its project and not to its time.
  await call('thread:update', 'q', b.id, { lastActivity: Date.now() + 1000 });
  await call('thread:setDraftState', 'p', a.id, true, '{"text":"half"}');
  expect(sent.at(-1)).toEqual(['thread:draftUpdated', 'p', a.id, true, '{"text":"half"}', false]);
  // Leaving the draft out is refused; a caller that means no draft has to send null.
  await expect(call('thread:setDraftState', 'p', a.id, true)).rejects.toThrow('Draft JSON must be a string or null');
  expect(await call('thread:listDrafting')).toMatchObject([{ id: a.id }]);
  expect(await call('thread:listRecent', { projectId: 'p' })).toMatchObject([{ id: a.id }, { id: b.id }]);
  expect(await call('thread:listHistoryPage', { projectId: 'p', limit: 1 })).toEqual([]);
  expect(await call('thread:listRecentPerProject')).toHaveLength(2);
  await call('thread:setStatus', 'p', a.id, 'completed');
  expect(await call('thread:markUnread', 'p', a.id)).toMatchObject({ read: false });
  // The id exists but belongs to `p`, and a thread is found only under its own project.
  expect(await call('thread:markRead', 'q', a.id)).toBeNull();
  const fork = await call<Thread>('thread:fork', 'p', a.id, 'Copy');
  expect(await call('thread:forkOrigin', 'p', fork.id)).toEqual({
    parentProjectId: 'p',
    parentThreadId: a.id,
    parentTitle: 'New',
  });
});

test('an exported transcript is named after its thread and the time where its user is', () => {
  // Tokyo is nine hours ahead of UTC, so 17:49:33 on the 21st becomes 02:49:33 on the 22nd. The
  // expected names thus check the day as well as the hour.
  vi.stubEnv('TZ', 'Asia/Tokyo');
  const now = new Date('2026-12-21T17:49:33.120Z');
  expect(transcriptFileName('  Fix: the API!! ', now)).toBe('transcript-fix-the-api-2026-12-22T02-49-33.md');
  // Letters of other scripts stay, and the full-width colon turns into a hyphen like any other
  // punctuation.
  expect(transcriptFileName('請求書：合計', now)).toBe('transcript-請求書-合計-2026-12-22T02-49-33.md');
  vi.unstubAllEnvs();
});

test('a conversation can be exported when the folder of its project is gone', async () => {
  await using fixture = await app();
  vi.spyOn(fixture.database, 'exportTranscriptViaWorker').mockImplementation(async (_thread, _trace, path) => {
    await writeFile(path, '');
    return { ok: true, path };
  });
  const { id } = await fixture.threadManager.createThread(input);
  expect(await fixture.call('thread:exportTranscript', 'p', id)).toMatchObject({ location: 'chat' });
});
