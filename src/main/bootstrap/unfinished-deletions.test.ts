/*
 * Plays through deletions that were noted on disk but not finished, with real managers, a test
 * database and a temporary folder. Notes are written by this process and then rewritten to carry
 * the pid of one that has ended, which makes them look left over. UnfinishedDeletions first hides
 * what they name, then finishes it, and later takes over notes from instances that end while this
 * one runs. The steps of the long test build on each other: threads, folders and the list of
 * questions asked carry over from one stage to the next.
 */
import { spawnSync } from 'node:child_process';
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { noteDueTurn } from '../chat/chat-engine/turns/foreign-turns.ts';
import { leavingStatement } from '../database/repositories/history-repo.ts';
import { testDatabase } from '../database/test-database.ts';
import { ALONE } from '../instances/test-instances.ts';
import { ProjectManager } from '../projects/project-manager.ts';
import { DeletionNotes } from '../threads/deletion-notes.ts';
import { ScopeManager } from '../threads/scope-manager.ts';
import { UNFOLLOWED } from '../threads/test-threads.ts';
import { ThreadDeletionCoordinator } from '../threads/thread-deletion-coordinator.ts';
import { ThreadManager } from '../threads/thread-manager.ts';
import { deleteProjectCascade } from '../workspaces/project-deletion.ts';
import { ProjectDeletionQueue } from '../workspaces/project-deletion-queue.ts';
import { UnfinishedDeletions } from './unfinished-deletions.ts';

const log = { dev: () => {}, info: () => {}, error: () => {} };

test('what was being deleted when the app died is hidden from the start and then goes, a folder only when its user agrees', async () => {
  const configRoot = mkdtempSync(join(tmpdir(), 'deletions-'));
  using database = await testDatabase();
  const projectManager = new ProjectManager(database, { configRoot, backgroundIo: async () => null as never });
  const threadManager = new ThreadManager(database, { ...UNFOLLOWED, configRoot, log });
  // The folders really exist, since the test later looks at the disk to see which of them went.
  const folder = (name: string): string => {
    mkdirSync(join(configRoot, 'projects-gh', name), { recursive: true });
    return join(configRoot, 'projects-gh', name);
  };
  // The names matter: confirmFolder below agrees for 'Gone' and refuses for 'Again'.
  const [kept, gone, again] = [
    await projectManager.createProject({ name: 'Kept', path: folder('kept') }),
    await projectManager.createProject({ name: 'Gone', path: folder('gone') }),
    await projectManager.createProject({ name: 'Again', path: folder('again') }),
  ];
  for (const [id, projectId] of [
    ['stays', kept.id],
    ['leaves', kept.id],
    ['used since', kept.id],
    ['with it', gone.id],
  ] as const)
    await threadManager.createThread({ id, projectId, providerId: 'x', title: id });
  // At work when the app dies, so hiding it must also turn this status into 'interrupted'.
  await threadManager.setStatus(kept.id, 'leaves', 'executing');

  const notes = new DeletionNotes(configRoot, log);
  for (const id of ['leaves', 'used since']) await notes.write({ kind: 'thread', id, projectId: kept.id });
  // 'used since' is put down as leaving before it gets a user message dated 1 ms ahead of now.
  // That later use has to save it, although its deletion note still exists.
  await database.transactionViaWorker([leavingStatement('used since', true)]);
  // In another instance.
  await threadManager.upsertMessages(kept.id, 'used since', [
    { id: 'm', role: 'user', origin: 'user', createdAt: Date.now() + 1, parts: [] },
  ]);
  // Written before, by a clock that was set right since.
  const tomorrow = Date.now() + 86_400_000;
  // Dated a day ahead, yet already there when the app died: it must not pass for later use, so
  // 'leaves' still has to go.
  await threadManager.upsertMessages(kept.id, 'leaves', [
    { id: 'ahead', role: 'user', origin: 'user', createdAt: tomorrow, parts: [] },
  ]);
  // Its agent may have forgotten a message that still stands there.
  await threadManager.setSessionId(kept.id, 'stays', 'cut');
  // A session note spares the thread and takes only its session id.
  await notes.write({ kind: 'session', id: 'stays', projectId: kept.id });
  await notes.write({ kind: 'project', id: gone.id, deleteFolder: true });
  await notes.write({ kind: 'project', id: again.id, deleteFolder: true });
  // spawnSync returns once the child has ended, so this pid belongs to a process that is gone.
  const { pid } = spawnSync('true');
  /** That of another instance, which is gone. */
  const loseApp = (): void => {
    // Each note holds the pid of its writer. Swapping it in the file turns all notes present at
    // this moment into leftovers, so this has to be called again after writing another.
    for (const name of readdirSync(join(configRoot, 'deletions'))) {
      const path = join(configRoot, 'deletions', name);
      writeFileSync(path, readFileSync(path, 'utf8').replace(String(process.pid), String(pid)));
    }
  };
  loseApp();

  const asked: string[] = [];
  const late = Promise.withResolvers<boolean>();
  // The deletion queue and the cascade are the real ones; only the surroundings, such as worktrees
  // and stopping work, do nothing.
  const unfinished = new UnfinishedDeletions({
    notes,
    database,
    instances: ALONE,
    projectManager,
    threadManager,
    threadDeletion: new ThreadDeletionCoordinator(log, notes, database),
    projectDeletion: new ProjectDeletionQueue(
      (job) =>
        deleteProjectCascade(
          {
            configRoot,
            backgroundIo: async () => ({ removed: [], failed: [] }) as never,
            projectManager,
            threadManager,
            scopeManager: new ScopeManager(database, log),
            scopeWorktrees: { confirmDeleteProjectWorktrees: async () => {} },
            projectFilesService: { disposeProject() {} },
            stopWork: async () => {},
            onDeleting: async () => {},
            onDeleted: async () => {},
            onFreedSpace() {},
          },
          job,
          () => {},
        ),
      notes,
    ),
    onKept: () => {},
    // push returns the new length, which is above 0, so the name is recorded and the answer
    // follows: 'Left' waits for late, 'Gone' is agreed to, and any other name is refused.
    confirmFolder: async (name) => asked.push(name) > 0 && (name === 'Left' ? late.promise : name === 'Gone'),
    eraseFolder: async (path) => rmSync(path, { recursive: true }),
  });
  // Hiding comes before finishing: 'leaves' is out of the list by now, though findThread still
  // finds it.
  await unfinished.hide();
  expect(projectManager.listProjects().map(({ name }) => name)).toEqual(['Kept']);
  expect((await threadManager.listThreads(kept.id)).map(({ id }) => id).toSorted()).toEqual(['stays', 'used since']);
  expect(threadManager.findThread('leaves')?.status).toBe('interrupted');
  expect(threadManager.findThread('stays')?.sessionId).toBeUndefined();

  await unfinished.finish();
  // An empty folder shows that every note has been dealt with, which may be only after finish has
  // returned.
  await vi.waitFor(() => expect(readdirSync(join(configRoot, 'deletions'))).toEqual([]));
  expect(database.all('SELECT id FROM threads ORDER BY id')).toEqual([{ id: 'stays' }, { id: 'used since' }]);
  expect(database.all("SELECT name FROM projects WHERE source = 'local' AND hidden = 0")).toEqual([{ name: 'Kept' }]);
  expect(asked.toSorted()).toEqual(['Again', 'Gone']);
  // Both projects are gone from the list, but the folder of 'Again' stays because its question was
  // answered with no.
  expect([gone, again].map(({ path }) => existsSync(path))).toEqual([false, true]);

  // Another instance ended in the middle of it, and the thread is at work here.
  await threadManager.setSessionId(kept.id, 'stays', 'at work');
  await notes.write({ kind: 'session', id: 'stays', projectId: kept.id });
  loseApp();
  // The active turn must hold the note back: the first takeOver leaves the session id alone, and
  // the one after the turn is cleared removes it. The note therefore has to survive the first.
  noteDueTurn(database, kept.id, 'stays');
  await unfinished.takeOver();
  expect(threadManager.findThread('stays')?.sessionId).toBe('at work');
  database.run('DELETE FROM active_turns');
  await unfinished.takeOver();
  expect(threadManager.findThread('stays')?.sessionId).toBeUndefined();

  // Deleted here, and by an instance that ends while this one goes on.
  await notes.write({ kind: 'thread', id: 'stays', projectId: kept.id });
  // The note still carries the pid of this live process, so takeOver has to leave it alone until
  // loseApp changes that.
  await unfinished.takeOver();
  expect(threadManager.findThread('stays')).toBeDefined();
  loseApp();
  await unfinished.takeOver();
  expect([threadManager.findThread('stays'), readdirSync(join(configRoot, 'deletions'))]).toEqual([undefined, []]);

  // Other instances come and go while the question about a folder stands open.
  await notes.write({ kind: 'folder', id: 'left', path: again.path, name: 'Left' });
  loseApp();
  // Makes the manager report no projects, so none of them can lay claim to the folder that is to
  // go.
  projectManager.listProjectsIn = async () => [];
  // Both rounds run while late is unresolved. The second must not ask again, which the count of
  // one at the end confirms.
  for (let times = 0; times < 2; times += 1) {
    await unfinished.takeOver();
    await vi.waitFor(() => expect(asked).toContain('Left'));
  }
  late.resolve(true);
  await vi.waitFor(() => expect(existsSync(again.path)).toBe(false));
  expect(asked.filter((name) => name === 'Left')).toHaveLength(1);
  rmSync(configRoot, { recursive: true });
});

test('a deletion that a full disk took no note of is certain only once the thread is gone', async () => {
  const notes = new DeletionNotes(mkdtempSync(join(tmpdir(), 'deletions-')), log);
  // A result of false means that no note was stored, so nothing could finish this deletion after a
  // crash.
  vi.spyOn(notes, 'write').mockResolvedValue(false);
  const gone = Promise.withResolvers<void>();
  let isCertain = false;
  using database = await testDatabase();
  const begun = new ThreadDeletionCoordinator(log, notes, database)
    .begin('p', 't', () => gone.promise)
    .then(() => {
      isCertain = true;
    });
  // Gives begin time to resolve too early; checked at once, isCertain would be false in any case.
  await new Promise((resolve) => setTimeout(resolve, 20));
  expect(isCertain).toBe(false);
  // Only now is the thread gone, and begin may resolve.
  gone.resolve();
  await begun;
});
