import { expect, it, vi } from 'vitest';
import type { Work } from '../../lib/types/work.ts';
import type { IpcEvent } from '../../shell/index.ts';
import { leavingStatement } from '../database/repositories/history-repo.ts';
import { ThreadRepo } from '../database/repositories/thread-repo.ts';
import { testDatabase } from '../database/test-database.ts';
import { ArchiveChanges } from '../system/archive-changes.ts';
import type { TrustedIpcMain } from '../ipc/trusted-ipc-main.ts';
import { registerArchiveHandlers } from './archive-handlers.ts';

it('archives and restores what is at rest, the parent first', async () => {
  using database = await testDatabase();
  for (const id of ['p', 'inbox'])
    database.run(
      'INSERT INTO projects (id, name, path, thread_limit, created_at, updated_at) VALUES (?, ?, ?, 9, 0, 0)',
      id,
      id,
      `/${id}`,
    );
  const thread = (id: string, project: string, status: string, coordinator: string | null = null) =>
    database.run(
      "INSERT INTO threads (id, project_id, provider_id, title, status, coordinator_thread_id, created_at, updated_at, last_activity) VALUES (?, ?, '', ?, ?, ?, 1, 1, 1)",
      id,
      project,
      `Title ${id}`,
      status,
      coordinator,
    );
  thread('boss', 'p', 'completed');
  thread('worker', 'p', 'working-paused', 'boss');
  thread('chat', 'inbox', 'completed');

  const handlers = new Map<string, (event: IpcEvent, ...args: unknown[]) => Promise<unknown>>();
  const ipc: Pick<TrustedIpcMain, 'handle'> = {
    handle: (channel, handler) =>
      void handlers.set(channel, async (...args) => Reflect.apply(handler, undefined, args)),
  };
  const archiveChanges = new ArchiveChanges();
  const heard = vi.fn<(change: unknown) => void>();
  archiveChanges.subscribe(heard);
  const disposeProject = vi.fn<(projectId: string) => void>();
  // A database in memory has no worker to ask.
  const queryViaWorker: typeof database.queryViaWorker = (sql, params, maxRows) =>
    database.queryViaWorker(sql, params, maxRows);
  const servers = ['worker', 'chat'].map((threadId): Work => ({
    kind: 'server',
    name: 'vite',
    threadId,
    endsWith: 'app',
  }));
  registerArchiveHandlers({
    ipc,
    work: {
      list: async () => [
        ...new ThreadRepo(database).listUnderWay([]).map(({ thread: { id: threadId, title: name } }): Work => ({
          kind: 'waiting',
          name,
          threadId,
          endsWith: 'nothing',
        })),
        ...servers,
      ],
    },
    windows: { all: () => [] },
    projectFilesService: { disposeProject },
    archiveChanges,
    database: {
      queryViaWorker,
      transactionViaWorker: (statements) => database.transactionViaWorker(statements),
      isSearchMetaReady: () => true,
    },
  });
  const invoke = (channel: string, ...args: unknown[]) => handlers.get(channel)!({} as IpcEvent, ...args);

  await expect(invoke('archive:set', 'thread', 'boss', true)).rejects.toThrow(
    'Stop active work before archiving this item',
  );
  database.run("UPDATE threads SET status = 'awaiting_approval' WHERE id = 'worker'");
  await expect(invoke('archive:set', 'project', 'p', true)).rejects.toThrow('Stop active work');
  database.run("UPDATE threads SET status = 'interrupted' WHERE id = 'worker'");
  // Its own helper would report to nobody.
  thread('pawn', 'p', 'executing', 'worker');
  await expect(invoke('archive:set', 'thread', 'boss', true)).rejects.toThrow('Stop active work');
  database.run("DELETE FROM threads WHERE id = 'pawn'");
  expect(await invoke('archive:set', 'thread', 'boss', true)).toEqual(servers.slice(0, 1));
  await invoke('archive:set', 'thread', 'worker', true);
  await invoke('archive:set', 'thread', 'chat', true);
  await expect(invoke('archive:set', 'thread', 'worker', false)).rejects.toThrow(
    'Restore the parent project or assistant first',
  );
  await invoke('archive:set', 'thread', 'boss', false);
  await invoke('archive:set', 'thread', 'worker', false);
  await invoke('archive:set', 'project', 'p', true);
  expect([disposeProject.mock.calls, heard.mock.lastCall]).toEqual([
    [['p']],
    [{ kind: 'project', id: 'p', archived: true }],
  ]);
  expect(await invoke('archive:list', 'chats', -5)).toMatchObject([
    { kind: 'thread', id: 'chat', name: 'Title chat', projectId: 'inbox', ownerName: 'inbox' },
  ]);
  // While it is being deleted, and should it stay after all.
  for (const isLeaving of [true, false]) {
    await database.transactionViaWorker([leavingStatement('chat', isLeaving)]);
    expect(await invoke('archive:list', 'chats')).toHaveLength(isLeaving ? 0 : 1);
  }
  expect([await invoke('archive:list', 'threads'), await invoke('archive:list', 'chats', 1)]).toEqual([[], []]);
  database.run("UPDATE threads SET title = 'Über chat' WHERE id = 'chat'");
  database.run(
    "INSERT INTO agent_messages (id, thread_id, role, search_text, created_at) VALUES ('m', 'chat', 'user', 'Water the tomatoes', 1)",
  );
  expect(await invoke('archive:list', 'chats', 0, 'tomatoes wat')).toMatchObject([{ id: 'chat' }]);
  expect([
    await invoke('archive:list', 'chats', 0, 'INBOX über'),
    await invoke('archive:list', 'chats', 0, 'chat %'),
  ]).toMatchObject([[{ id: 'chat' }], []]);
  await expect(invoke('archive:set', 'project', 'inbox', true)).rejects.toThrow(
    'This workspace container cannot be archived',
  );
  await expect(invoke('archive:set', 'thread', 'gone', true)).rejects.toThrow('This item no longer exists');
});
