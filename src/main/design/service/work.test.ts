import { once } from 'node:events';
import { cpSync, existsSync, mkdirSync, mkdtempSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { INBOX_PROJECT_ID } from '../../../lib/types/thread.ts';
import type { Core } from '../../core/core.ts';
import { testDatabase } from '../../database/test-database.ts';
import { UNFOLLOWED } from '../../threads/test-threads.ts';
import { ThreadManager } from '../../threads/thread-manager.ts';
import { StorageEngine } from '../../storage/storage-engine.ts';
import { DirectoryPreviewService } from '../directory-preview-service.ts';
import { ScreenBoardService } from '../board/screen-board-service.ts';
import { groupOwnerOf } from '../groups/group-owner.ts';
import { WorkGroupRepo } from '../groups/work-group-repo.ts';
import { DesignHistoryService } from '../history/design-history-service.ts';
import { designOperations } from '../preview/design-operations.ts';
import { DesignRepo } from '../records/design-repo.ts';
import { deliverWithWorkPathNotices } from '../records/work-path-notices.ts';
import { WorkFolderRegistry } from '../roots/work-folder-registry.ts';
import { WorkPlaces } from '../roots/work-places.ts';
import { WorkRootStore } from '../roots/work-roots.ts';
import type { Studio } from '../studio.ts';
import { HistoryOperations } from './history-operations.ts';
import { PreviewTargetRegistry } from './preview-target-registry.ts';
import { WorkMoves } from './work-moves.ts';
import { WorkSessions } from './work-sessions.ts';

/** The studio's services over a real database and disk, without a window. */
async function start() {
  // Holds all that a test writes: `config` for the app's own files, `shop` for the project and
  // `tree` for the worktree. The latter two come into being when a test first writes into them.
  const home = mkdtempSync(join(tmpdir(), 'studio-'));
  const configRoot = join(home, 'config');
  vi.stubEnv('RERORUV_CONFIG_ROOT', configRoot);
  const database = await testDatabase();
  // `shop` has a folder of its own. The inbox has an empty path, and its chats work in folders
  // below `config/chats-cwd`.
  for (const [id, path] of [
    ['shop', join(home, 'shop')],
    [INBOX_PROJECT_ID, ''],
  ] as const)
    database.run(
      "INSERT INTO projects (id, name, path, source, thread_limit, created_at, updated_at) VALUES (?, ?, ?, 'local', 9, 0, 0)",
      id,
      id,
      path,
    );
  const log = { dev: () => {}, info: () => {}, error: () => {} };
  const threadManager = new ThreadManager(database, { ...UNFOLLOWED, configRoot, log });
  // The inbox gets two chats, so that two folders can have the same relative name under one
  // project id.
  for (const [projectId, id] of [
    ['shop', 'thread'],
    [INBOX_PROJECT_ID, 'one'],
    [INBOX_PROJECT_ID, 'two'],
  ] as const)
    await threadManager.createThread({ id, projectId, providerId: 'x', title: id });
  const workRoots = new WorkRootStore(database);
  // The store has to be loaded before use: asked for its protected folders earlier, it throws, as
  // the last test shows.
  await workRoots.load();
  const storage = new StorageEngine({ root: configRoot });
  const directoryPreviews = new DirectoryPreviewService();
  const broadcast = vi.fn<Core['broadcast']>();
  // Holds just the parts that these tests reach; the cast hides the rest, so a service that starts
  // to use another part meets undefined here.
  const studio = {
    core: { database, storage, threadManager, directoryPreviews, broadcast },
    // Without a browser there are no marks to relocate and no tabs. The tests therefore note shown
    // work through `recordPreview` and do not call `open`.
    browser: async () => null,
    workRoots,
    places: new WorkPlaces({
      configRoot,
      database,
      workRoots,
      // One bucket with a worktree, whose folder is `tree` whatever is asked for. Work in `tree`
      // is thus found as work of the project, under its full path.
      getBoard: async () => ({ buckets: [{ id: 'side', root: { kind: 'worktree' } }] }) as never,
      resolveScopeFolder: async () => join(home, 'tree'),
    }),
    registry: new WorkFolderRegistry(database, workRoots),
    designs: new DesignRepo(database, workRoots),
    workGroups: new WorkGroupRepo(database),
    history: new DesignHistoryService(database, configRoot),
    compositions: {},
  } as unknown as Studio;
  const targets = new PreviewTargetRegistry(storage);
  const sessions = new WorkSessions(studio, targets);
  const boards = new ScreenBoardService(storage);
  // Paths are relative to `home`, so the first part says where the file goes: `shop`, `tree` or
  // `config`.
  const write = (path: string, text: string): void => {
    mkdirSync(dirname(join(home, path)), { recursive: true });
    writeFileSync(join(home, path), text);
  };
  return {
    home,
    studio,
    sessions,
    write,
    read: (path: string) => readFileSync(join(home, path), 'utf8'),
    histories: new HistoryOperations(studio, sessions),
    boards,
    moves: new WorkMoves(studio, targets, boards),
    /** What is served ends, and only what was written down is known. */
    async restart(): Promise<WorkSessions> {
      // The port is free again once the previews are disposed of. The new sessions use the same
      // studio and database, while the targets are read afresh from storage, so a target that was
      // not flushed would be missing.
      await Promise.all([targets.flush(), directoryPreviews.dispose()]);
      const remembered = new PreviewTargetRegistry(storage);
      await remembered.load();
      return new WorkSessions(studio, remembered);
    },
    /** What the thread's agent is given for the user's words. */
    async heard(text: string): Promise<string> {
      // Catches what would be sent to the agent: the user's text, after any notice of moved
      // folders. Each call counts as a delivery, so a notice heard once does not come again.
      let given = '';
      const deliver = async (sent: string): Promise<void> => void (given = sent);
      await deliverWithWorkPathNotices(database, { projectId: 'shop', threadId: 'thread', text, deliver });
      return given;
    },
    async [Symbol.asyncDispose]() {
      await directoryPreviews.dispose();
      // Pending targets are written below `home`, so this has to come before the folder is
      // removed.
      await targets.flush();
      await database.close();
      rmSync(home, { recursive: true });
      vi.unstubAllEnvs();
    },
  };
}

test('designs of one name in two chats have a history each', async () => {
  await using it = await start();
  const { histories } = it;
  // Both chats use the same relative directory under the same project id; just the folder of the
  // chat tells them apart.
  const page = (chat: string): string => `config/chats-cwd/${chat}/.tdl/designs/home/index.html`;
  const directory = '.tdl/designs/home';
  // The chats take turns, so a history shared by both would mix their steps and hold more than the
  // two expected for each.
  for (const text of ['first', 'second']) {
    for (const chat of ['one', 'two']) {
      it.write(page(chat), `${text} of ${chat}`);
      await histories.history(INBOX_PROJECT_ID, chat, directory);
    }
  }
  const { revisions } = await histories.history(INBOX_PROJECT_ID, 'one', directory);
  expect(revisions).toHaveLength(2);
  // The oldest step comes first, so this restores `first`. The other chat's page has to keep its
  // second text.
  await histories.historyRestore(INBOX_PROJECT_ID, 'one', directory, revisions[0]?.id ?? '');
  expect([it.read(page('one')), it.read(page('two'))]).toEqual(['first of one', 'second of two']);
});

test('what was edited by hand is a step of its own before an agent writes over it, whose changes are its own', async () => {
  await using it = await start();
  const { histories, sessions, write, studio } = it;
  const directory = '.tdl/designs/home';
  const page = `shop/${directory}/index.html`;
  write(page, 'first');
  await sessions.recordPreview({
    projectId: 'shop',
    threadId: 'thread',
    directory,
    entry: 'index.html',
    kind: 'design',
  });
  // Looking at the history also keeps the present state as a step, here `first`.
  await histories.history('shop', 'thread', directory);
  write(page, 'by hand');
  const thread = await studio.core.threadManager.getThread('shop', 'thread');
  if (!thread) throw new Error('The thread is there');
  // The start of a turn keeps what the user has changed by then. Without that step, `by hand`
  // would be lost or fall to the agent.
  await histories.recordStart({ ...thread, authoredWorkKind: 'design' });
  write(page, 'by the agent');
  // The page may look before the turn is over.
  await histories.history('shop', 'thread', directory);
  await histories.recordTurn({ ...thread, authoredWorkKind: 'design' });
  write(page, 'by hand again');
  const { revisions } = await histories.history('shop', 'thread', directory);
  // In order: `first` and `by hand` are the user's, `by the agent` is the agent's although the
  // page looked before the turn ended, and `by hand again` is the user's.
  expect(revisions.map(({ cause }) => cause)).toEqual(['user', 'user', 'agent', 'user']);

  // It goes on to another design, and its next message is on the way already.
  const next = '.tdl/designs/next';
  write(`shop/${next}/index.html`, 'by the agent');
  await sessions.recordPreview({ projectId: 'shop', threadId: 'thread', directory: next, entry: null, kind: 'design' });
  // The end of one turn and the start of the next are called without waiting in between. If the
  // start looked at the folder first, it would take the agent's page for an edit by hand.
  await Promise.all([
    histories.recordTurn({ ...thread, authoredWorkKind: 'design' }),
    histories.recordStart({ ...thread, authoredWorkKind: 'design' }),
  ]);
  expect((await histories.history('shop', 'thread', next)).revisions.map(({ cause }) => cause)).toEqual(['agent']);

  // The page looks at a new design while it is being written, in a thread that had none.
  const third = '.tdl/designs/third';
  // Ends the turn that was started just before, so that the thread `other` is the one at work from
  // here on.
  await histories.recordTurn({ ...thread, authoredWorkKind: 'design' });
  await histories.recordStart({ ...thread, id: 'other' });
  // Looks after each file, so the agent's writing gives two steps, and the edit after the turn a
  // third one, which is the user's.
  for (const file of ['index.html', 'style.css']) {
    write(`shop/${third}/${file}`, 'by the agent');
    await histories.history('shop', 'other', third);
  }
  await histories.recordTurn({ ...thread, id: 'other' });
  write(`shop/${third}/index.html`, 'by hand');
  const { revisions: all } = await histories.history('shop', 'other', third);
  expect(all.map(({ cause }) => cause)).toEqual(['agent', 'agent', 'user']);

  // One that was there before its turn is none of the agent's.
  const old = '.tdl/designs/old';
  write(`shop/${old}/index.html`, 'from another computer');
  // Puts the start of the turn a minute after the file was written, so that the folder is plainly
  // older than the turn. Just `Date` is faked; timers go on, and the services can do their work.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 60_000 });
  await histories.recordStart({ ...thread, id: 'other' });
  vi.useRealTimers();
  await histories.history('shop', 'other', old);
  write(`shop/${old}/index.html`, 'by hand');
  const { revisions: own } = await histories.history('shop', 'other', old);
  // The page was there before the turn, so its first step is the user's, and so is the edit that
  // follows.
  expect(own.map(({ cause }) => cause)).toEqual(['user', 'user']);
});

test('a chat lists a design that was moved, and arranges it apart from those of its name in other chats', async () => {
  await using it = await start();
  const { studio, sessions, moves, boards } = it;
  const directory = '.tdl/designs/home';
  // The full path of a chat's folder, by which boards tell apart what has the same relative name.
  const folderOf = (chat: string, name: string): string => join(it.home, 'config/chats-cwd', chat, name);
  for (const [chat, name] of [
    ['one', 'home'],
    ['two', 'home'],
    ['two', 'next'],
  ] as const) {
    it.write(`config/chats-cwd/${chat}/.tdl/designs/${name}/index.html`, 'page');
    const shown = { threadId: chat, directory: `.tdl/designs/${name}`, entry: 'index.html', kind: 'design' } as const;
    await sessions.recordPreview({ projectId: INBOX_PROJECT_ID, ...shown });
  }
  // What the chats once shared.
  await boards.createGroup(INBOX_PROJECT_ID, directory, 'Paying');
  // Like the board's group above, this one is kept for the inbox as a whole, under the bare name
  // that both chats use.
  const { groups } = studio.workGroups.create(INBOX_PROJECT_ID, 'design', 'Public');
  studio.workGroups.move(INBOX_PROJECT_ID, 'design', [{ directory, groupId: groups[0]?.id ?? null }]);

  const owner = { projectId: INBOX_PROJECT_ID, threadId: 'two' };
  // Moves the design of `two` alone, to `docs/home`, which is not below the save folder.
  await moves.updateWorkDetails(owner, { directory, kind: 'design', folder: 'docs' });
  const listed = async (threadId: string): Promise<string[]> =>
    (await sessions.projectWork(INBOX_PROJECT_ID, threadId)).design.map((design) => design.directory).toSorted();
  // `docs/home` has to be listed although it lies outside the save folder, and `one` still has its
  // design under the old name.
  expect(await listed('two')).toEqual(['.tdl/designs/next', 'docs/home']);
  expect(await listed('one')).toEqual([directory]);

  // For `two` the move has taken over the shared arrangement already; for `one` it is done here.
  // Both then have the group under their own folder.
  await boards.adopt(INBOX_PROJECT_ID, folderOf('one', directory), directory);
  for (const folder of [folderOf('one', directory), folderOf('two', 'docs/home')])
    expect((await boards.state(INBOX_PROJECT_ID, folder)).groups).toMatchObject([{ name: 'Paying' }]);
  for (const [chat, place] of [
    ['one', directory],
    ['two', 'docs/home'],
  ] as const) {
    // Membership is read through each chat's own group owner: `one` still has the old name in it,
    // and `two` the new one.
    const root = await studio.places.authoredWorkRoot({ projectId: INBOX_PROJECT_ID, threadId: chat });
    const { members } = studio.workGroups.state(groupOwnerOf(studio.workGroups, INBOX_PROJECT_ID, root), 'design');
    expect(members.map((member) => member.directory)).toEqual([place]);
  }
});

test('any page of the project that a tab shows is served again after a restart, for that thread alone and also where its port is taken', async () => {
  await using it = await start();
  // Lies at the top of the project and in no design folder, so it is a page without a kind.
  it.write('shop/index.html', 'Bread');
  const { url, port } = await it.studio.core.directoryPreviews.open(join(it.home, 'shop'));
  // The mark it answers does not matter here. The call counts because it remembers the folder and
  // its port for this thread.
  await it.sessions.observeShownFolder('shop', 'thread', url);
  // First with the port free, then with another server on it, each time after a restart.
  for (const isTaken of [false, true]) {
    const sessions = await it.restart();
    // Should somebody else have it by now, it is taken as well.
    const taken = isTaken ? createServer().listen(port, '127.0.0.1') : undefined;
    // `once` rejects if the server reports an error instead, which happens when the port is in use
    // already. It is then taken all the same, so the error is dropped.
    if (taken) await once(taken, 'listening').catch(() => undefined);
    // The address was remembered for `thread`, so another thread of the same project gets nothing.
    expect(await sessions.serveAgain('shop', 'other', url)).toBeUndefined();
    const address = (await sessions.serveAgain('shop', 'thread', `${url}index.html?a`)) ?? '';
    // Compares the end alone, since the port differs when the old one is taken. Path and query
    // have to stay.
    expect(address.endsWith('/index.html?a')).toBe(true);
    expect(await (await fetch(address)).text()).toContain('Bread');
    taken?.close();
  }
});

test('a design that its checkout leaves to the project keeps its history and its thread', async () => {
  await using it = await start();
  const { studio, sessions, histories, moves } = it;
  // Work in a worktree goes by its full path, also in the records.
  const from = join(it.home, 'tree/.tdl/designs/home');
  // Gives the project a folder of its own before any design is in it.
  it.write('shop/readme.md', '');
  it.write('tree/.tdl/designs/home/index.html', 'first');
  const shown = {
    projectId: 'shop',
    threadId: 'thread',
    directory: from,
    entry: 'index.html',
    kind: 'design',
  } as const;
  await sessions.recordPreview(shown);
  await histories.history('shop', 'thread', from);
  // Copying and removing come before the call, because `followFromCheckout` expects the files in
  // the project and moves none itself.
  cpSync(join(it.home, 'tree'), join(it.home, 'shop'), { recursive: true });
  rmSync(join(it.home, 'tree'), { recursive: true });

  // `from` is the full path that the records hold, `to` is relative to the project's folder.
  await moves.followFromCheckout('shop', [{ from, to: '.tdl/designs/home' }]);
  expect(await studio.designs.forThreadViaWorker('thread')).toMatchObject({ directory: '.tdl/designs/home' });
  // The one step made in the worktree is found under the new name, and since the text is the same,
  // looking adds none.
  expect((await histories.history('shop', 'thread', '.tdl/designs/home')).revisions).toHaveLength(1);
  expect(await studio.registry.list('shop', join(it.home, 'shop'), 'design')).toMatchObject([
    { directory: '.tdl/designs/home', hasEntry: true },
  ]);
});

test('a copy that goes with its checkout takes nothing from the design in the project', async () => {
  await using it = await start();
  const { studio, sessions, histories, moves, boards } = it;
  const directory = '.tdl/designs/home';
  // Gives the design in the project two steps, one more than its copy will have.
  for (const text of ['first', 'second']) {
    it.write(`shop/${directory}/index.html`, text);
    await histories.history('shop', 'thread', directory);
  }
  studio.workGroups.create('shop', 'design', 'Release');
  const [group] = studio.workGroups.state('shop', 'design').groups;
  studio.workGroups.move('shop', 'design', [{ directory, groupId: group?.id ?? null }]);
  await boards.createGroup('shop', directory, 'Paying');

  const from = join(it.home, 'tree', directory);
  // The same text as the project's latest, as in a fresh checkout.
  it.write(`tree/${directory}/index.html`, 'second');
  const shown = { projectId: 'shop', threadId: 'thread', entry: 'index.html', kind: 'design' } as const;
  await sessions.recordPreview({ ...shown, directory: from });
  await histories.history('shop', 'thread', from);
  // Removed without copying anything, since the project has these files already.
  rmSync(join(it.home, 'tree'), { recursive: true });
  await moves.followFromCheckout('shop', [{ from, to: directory, isCopy: true }]);

  expect(await studio.designs.forThreadViaWorker('thread')).toMatchObject({ directory });
  // Two steps in the project against one of the copy: the copy's are dropped, and the two stay as
  // they were.
  expect((await histories.history('shop', 'thread', directory)).revisions).toHaveLength(2);
  // Group and board belong to the project's design. For a copy they are not relocated, so nothing
  // is overwritten or doubled.
  expect(studio.workGroups.state('shop', 'design').members).toMatchObject([{ directory, groupId: group?.id }]);
  expect((await boards.state('shop', directory)).groups).toHaveLength(1);
});

test("while a project's folder is away, none of its designs counts as gone", async () => {
  await using it = await start();
  const directory = '.tdl/designs/home';
  it.write(`shop/${directory}/index.html`, 'first');
  const [shop, away] = [join(it.home, 'shop'), join(it.home, 'away')];
  const look = async () => (await it.sessions.projectWork('shop')).design;
  expect(await look()).toMatchObject([{ directory, missing: false }]);
  renameSync(shop, away);
  // Has to reject. A list in which all designs are missing would invite the user to remove them,
  // although the folder may come back.
  await expect(look()).rejects.toThrow('The folder of the project is not there');
  const remove = () => it.studio.registry.removeMissing('shop', shop, directory);
  // Removing checks this for itself, so a list from before cannot lead to forgetting work that is
  // just away.
  await expect(remove()).rejects.toThrow('The folder of the project is not there');
  renameSync(away, shop);
  expect(await look()).toMatchObject([{ directory, missing: false }]);

  // A query that fails once must reject as well, and not pass for a project without designs.
  const failed = { ok: false, rows: [], error: 'The disk fails' } as const;
  vi.spyOn(it.studio.core.database, 'queryViaWorker').mockResolvedValueOnce(failed as never);
  await expect(look()).rejects.toThrow('The disk fails');
  // A project that is not known has no work and answers with an empty list, unlike one whose
  // folder is away.
  expect((await it.sessions.projectWork('elsewhere')).design).toEqual([]);
});

test('a renamed design keeps its history, its arrangement, its group and its thread, whose agent is told once', async () => {
  await using it = await start();
  const { studio, sessions, histories, moves } = it;
  const [from, to] = ['.tdl/designs/home', '.tdl/designs/landing'];
  it.write(`shop/${from}/index.html`, 'first');
  await sessions.recordPreview({
    projectId: 'shop',
    threadId: 'thread',
    directory: from,
    entry: 'index.html',
    kind: 'design',
  });
  await histories.history('shop', 'thread', from);
  const group = studio.workGroups.create('shop', 'design', 'Public').groups[0]?.id ?? null;
  studio.workGroups.move('shop', 'design', [{ directory: from, groupId: group }]);
  // Opened before the move, so that the test can see whether the server goes along.
  const served = await studio.core.directoryPreviews.open(join(it.home, 'shop', from));
  await it.boards.createGroup('shop', from, 'Paying');

  const owner = { projectId: 'shop', threadId: 'thread' };
  const details = { directory: from, kind: 'design' } as const;
  // Both refusals come before anything has moved, so the rename below still finds the design under
  // its first name. `../out` is no name because of its leading dot, and `../..` leads out of the
  // project.
  await expect(moves.updateWorkDetails(owner, { ...details, name: '../out' })).rejects.toThrow('A folder needs a name');
  await expect(moves.updateWorkDetails(owner, { ...details, folder: '../..' })).rejects.toThrow('inside the project');
  await expect(moves.updateWorkDetails(owner, { ...details, name: 'landing' })).resolves.toEqual({
    directory: to,
    moves: [{ from, to }],
  });

  // Still the address from before the rename: the server now reads from the new folder.
  expect(await (await fetch(`${served.url}index.html`)).text()).toBe('first');
  // The old name leads to the new one as long as nothing new is made under it.
  expect((await histories.history('shop', 'thread', from)).directory).toBe(to);
  expect((await histories.history('shop', 'thread', to)).revisions).toHaveLength(1);
  expect(studio.workGroups.state('shop', 'design').members).toMatchObject([{ directory: to, groupId: group }]);
  expect((await it.boards.state('shop', to)).groups).toMatchObject([{ name: 'Paying' }]);
  // The creator is looked up by folder name, so finding it shows that the origin was renamed too.
  expect(await sessions.stateFor('shop', 'thread')).toMatchObject({
    active: true,
    current: { directory: to },
    items: [{ directory: to, creatorThreadId: 'thread', missing: false }],
  });
  // The notice with both names stands before the user's words, which stay unchanged at the end.
  // `[^]*` also matches line breaks.
  expect(await it.heard('Go on')).toMatch(/"\.tdl\/designs\/home" -> "\.tdl\/designs\/landing"[^]*\nGo on$/);
  // The notice was used up by the delivery before, so this text arrives as it was written.
  expect(await it.heard('And on')).toBe('And on');

  // New work under the old name is work of its own.
  it.write(`shop/${from}/index.html`, 'another');
  // The agent's operations get the sessions' own `place` and `record`, so a preview by the old
  // name passes through the redirect and ends it.
  const operations = designOperations(studio, {
    place: (context, directory) => sessions.place(context, 'design', directory),
    record: (_context, shown) => sessions.recordPreview({ ...owner, ...shown, kind: 'design' }),
    checkpoint: async () => undefined,
  });
  it.write(`shop/${from}/pages/pay.html`, 'another');
  // A file and a folder both count as entries that exist, so no note about a missing page may
  // appear.
  for (const entry of ['index.html', 'pages'])
    expect(await operations.run('preview', { directory: from, entry }, owner)).toMatchObject({
      directory: from,
      note: expect.not.stringContaining('There is no'),
    });
  // `pay.html` lies in `pages`, not at the top, so the preview runs and its note names what was
  // not found.
  const early = await operations.run('preview', { directory: from, entry: 'pay.html' }, owner);
  expect(early).toMatchObject({ note: expect.stringContaining('There is no pay.html in this folder') });
  // The thread goes with what it showed last, which is the new work under the old name.
  expect(await studio.designs.forThreadViaWorker('thread')).toMatchObject({ directory: from });
  const listed = (await sessions.projectWork('shop')).design.map(({ directory }) => directory);
  expect(listed.toSorted()).toEqual([from, to]);
  // The same call gave the new name further up. Now that the old name has work again, it stands
  // for itself.
  expect((await histories.history('shop', 'thread', from)).directory).toBe(from);

  // An agent would move it back if it heard that nobody finds it there.
  await moves.updateWorkDetails(owner, { directory: to, kind: 'design', folder: 'web' });
  // `web/landing` lies outside the save folder, but the user put it there, so no note. `web/other`
  // has no such record and gets one.
  expect(await studio.registry.noteOn('shop', 'design', 'web/landing')).toBe('');
  expect(await studio.registry.noteOn('shop', 'design', 'web/other')).toContain('the user will not find the work here');
});

test('a design of a worktree is renamed with its own history, and its twin in the project keeps its own', async () => {
  await using it = await start();
  const directory = '.tdl/designs/home';
  const twin = join(it.home, 'tree', directory);
  // Looking keeps a step when the text has changed, so the calls below also build up the histories
  // that are compared.
  const countOf = async (name: string) => (await it.histories.history('shop', 'thread', name)).revisions.length;
  for (const text of ['first', 'second']) {
    it.write(`tree/${directory}/index.html`, text);
    await countOf(twin);
  }
  // The twin has the same relative name, so a history found by that name alone would mix the two.
  it.write(`shop/${directory}/index.html`, 'only');
  await countOf(directory);

  const owner = { projectId: 'shop', threadId: 'thread' };
  const { moves } = await it.moves.updateWorkDetails(owner, { directory: twin, kind: 'design', name: 'pay' });
  // Work outside the project's own folder is answered with full paths, both the old one and the
  // new.
  expect(moves).toEqual([{ from: twin, to: join(it.home, 'tree/.tdl/designs/pay') }]);
  // The two steps have moved to the new name, and the project's design keeps its one.
  expect([await countOf(moves[0]?.to ?? ''), await countOf(directory)]).toEqual([2, 1]);
});

test('work moves along with its save folder, and former folders stay protected and known', async () => {
  await using it = await start();
  const { studio, sessions, moves } = it;
  const owner = { projectId: 'shop', threadId: 'thread' };
  // One of them is called `shop` like the file written to `site/shop` below, which takes its place
  // there.
  for (const name of ['home', 'shop']) it.write(`shop/.tdl/designs/${name}/index.html`, name);
  const change = (saveFolder: string) =>
    moves.updateWorkDetails(owner, { directory: '.tdl/designs/home', kind: 'design', saveFolder });
  const elsewhere = join(it.home, 'tree/.tdl/designs/side');
  it.write('tree/.tdl/designs/side/index.html', 'Stays in its worktree');
  it.write('shop/site/shop', 'in the way');
  await expect(change('site')).rejects.toThrow('There is a folder or file named "site/shop" already');
  // `home` had a free target, but all targets are checked before the first move, so it has not
  // moved either.
  expect(existsSync(join(it.home, 'shop/.tdl/designs/home'))).toBe(true);

  await change('.tdl/screens');
  const { design } = await sessions.projectWork('shop');
  // Both designs have moved. The one in the worktree goes by its full path and does not lie in the
  // project's save folder, so it stays.
  expect(design.map(({ directory }) => directory).toSorted()).toEqual([
    '.tdl/screens/home',
    '.tdl/screens/shop',
    elsewhere,
  ]);
  // `site` exists already, and `new` is made on the way. It is the second change, so two former
  // save folders are known from here on.
  await change('site/new');
  await sessions.recordPreview({ ...owner, directory: 'site/new/home', entry: null, kind: 'design' });
  // The current work is listed by thread id, here the thread called `thread`.
  expect(await sessions.projectWork('shop')).toMatchObject({
    roots: { design: 'site/new' },
    current: { thread: 'site/new/home' },
  });
  // Former save folders stay protected too, not just the present one.
  expect(studio.workRoots.protectedWorkRoots().map((roots) => roots.design)).toEqual(
    expect.arrayContaining(['.tdl/designs', '.tdl/screens', 'site/new']),
  );
  // A second store over the same database shows what was written down, apart from what the first
  // one holds in memory. It refuses to answer until it is loaded.
  const again = new WorkRootStore(studio.core.database);
  expect(() => again.protectedWorkRoots()).toThrow('are not known');
  await again.load();
  // The present save folder comes first, the former ones after it.
  expect(again.projectWorkRootPaths('shop', 'design')).toEqual(['site/new', '.tdl/designs', '.tdl/screens']);

  // Deleted past the services, so the registry still knows the design and lists it as missing.
  rmSync(join(it.home, 'shop/site/new/home'), { recursive: true });
  const missing = (await sessions.projectWork('shop')).design.find((entry) => entry.missing);
  expect(missing?.directory).toBe('site/new/home');
  await studio.registry.removeMissing('shop', join(it.home, 'shop'), 'site/new/home');
  // What is left is `site/new/shop` and the design in the worktree.
  expect((await sessions.projectWork('shop')).design).toHaveLength(2);
});
