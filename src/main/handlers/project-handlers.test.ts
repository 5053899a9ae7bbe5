/*
 * Runs the project, scope and system handlers the way a page would, by channel name, against a
 * real database, real folders and real git repositories. `start` builds the services, replaces
 * dialogs, clipboard, settings, threads and followers with small fakes, and hands back `invoke`
 * together with the arrays those fakes read and fill. A test therefore queues its answers first,
 * invokes a channel, and then checks the result, the arrays or the disk. Every test begins with
 * its own temporary home and an in-memory database; whoever starts again within a test must close
 * the old database and put the new services into `app`, because the cleanup knows only that
 * variable.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { mkdir, mkdtemp, readdir, readFile, realpath, rename, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { isolateGit, TestRepository } from '../../../test/support/git-repository.ts';
import type { InvokeChannel } from '../../lib/ipc/contracts.ts';
import { DEFAULT_CONFIG } from '../../lib/settings/settings.ts';
import type { AppConfig } from '../../lib/types/app-config.ts';
import { isManagedScopeRoot } from '../../lib/types/scope.ts';
import type { Thread } from '../../lib/types/thread.ts';
import type { Work } from '../../lib/types/work.ts';
import type { OpenDialogOptions, Shell } from '../../shell/index.ts';
import { Database } from '../database/database.ts';
import { ProjectManager } from '../projects/project-manager.ts';
import { ScopeManager } from '../threads/scope-manager.ts';
import { RepositoryService } from '../git/repository-service.ts';
import { Logger } from '../base/logger.ts';
import { createBackgroundIo } from '../system/background-io.ts';
import { OpenWithService } from '../workspaces/open-with-service.ts';
import { encodePng } from '../workspaces/png-codec.ts';
import { assertErasableProjectFolder, deleteProjectCascade } from '../workspaces/project-deletion.ts';
import { ProjectDeletionQueue } from '../workspaces/project-deletion-queue.ts';
import type { TrustedIpcMain } from '../ipc/trusted-ipc-main.ts';
import { registerProjectHandlers } from './project-handlers.ts';
import { registerScopeHandlers } from './scope-handlers.ts';
import { issueAddress, registerSystemHandlers } from './system-handlers.ts';

// Called while the module loads, so it is in force before any hook or test makes a repository.
isolateGit();
const backgroundIo = createBackgroundIo();
let home: string;
/**
 * The type follows what `start` returns, so a new field there is available to the tests without a
 * second declaration.
 */
let app: Awaited<ReturnType<typeof start>>;

beforeEach(async () => {
  for (const level of ['dev', 'info', 'error'] as const) vi.spyOn(Logger, level).mockImplementation(() => undefined);
  // The temporary directory may itself be reached through a symbolic link, as on macOS. Tests
  // compare paths exactly, so home has to be the resolved one from the beginning.
  home = await realpath(await mkdtemp(join(tmpdir(), 'handlers-')));
  app = await start();
});
afterEach(async () => {
  // The database may be a file inside home, so it is closed before the folder is removed.
  await app.database.close();
  await rm(home, { recursive: true });
});

/** The services as a start puts them together, with a person who answers dialogs with the next entry of `answers`. */
async function start(databasePath = ':memory:') {
  // Only the path is put together here. The deletion test counts on that when it expects home to
  // be entirely empty.
  const configRoot = join(home, 'config');
  const database = new Database(databasePath);
  await database.init();
  const projectManager = new ProjectManager(database, { configRoot, backgroundIo });
  const scopeManager = new ScopeManager(database);
  // Filled by the three register calls below. `invoke` looks channels up here and gives undefined
  // for a name that nobody registered, so a mistyped channel shows up as a wrong result and not as
  // an error.
  const handlers = new Map<string, (...args: unknown[]) => unknown>();
  // Open and save dialogs share this queue, so entries must be pushed in the order in which the
  // dialogs appear. A null entry, like an empty queue, counts as a cancelled dialog.
  const answers: (string[] | null)[] = [];
  const asked: OpenDialogOptions[] = [];
  // Chosen folders and files end up in the same list, in the order in which they were registered.
  const granted: string[] = [];
  const copied: Uint8Array[] = [];
  // Several fakes write here: work trees, project trust, previews and draft messages. One shared
  // list lets the move test check the order between them.
  const followed: string[][] = [];
  const threads: Thread[] = [];
  const work: Work[] = [];
  /** Who writes in the folder of a project that is being deleted. */
  const writers: (() => void)[] = [];
  // Replaced as a whole by `updateConfig`, and made anew by each start, so a remembered dialog
  // folder does not outlive a restart in these tests.
  let config: AppConfig = {
    ...DEFAULT_CONFIG,
    agentBehaviorPrompt: '',
    bundledPiSensitiveFilePatterns: [],
    bundledPiSensitiveFileProtectionEnabled: true,
  };
  const context = {
    ipc: {
      handle: (name: string, handler: (...args: unknown[]) => unknown) => void handlers.set(name, handler),
    } as unknown as Pick<TrustedIpcMain, 'handle'>,
    shell: {
      windows: { all: () => [], focused: () => null },
      dialogs: {
        showOpen: async (options: OpenDialogOptions) => {
          // Recorded before the answer is taken, so cancelled dialogs are counted too.
          asked.push(options);
          return answers.shift() ?? null;
        },
        // A save dialog gives one path, so it takes the first of the next entry: `['/x/out.txt']`
        // becomes `'/x/out.txt'`.
        showSave: async () => answers.shift()?.[0] ?? null,
      },
      app: { version: '1.2.3' },
      clipboard: { readImage: async () => copied.shift() },
    } as unknown as Pick<Shell, 'app' | 'clipboard' | 'dialogs' | 'windows'>,
    configRoot,
    storage: {
      getConfig: async () => config,
      updateConfig: async (change: (current: AppConfig) => AppConfig) => (config = change(config)),
    },
    privilegedIpc: {
      registerUserSelectedRoot: async (path: string) => void granted.push(path),
      registerUserSelectedFile: async (path: string) => void granted.push(path),
      // Matches whole strings only. A granted `/a` does not open up `/a/b`, so a test has to grant
      // exactly the path it will ask for.
      resolveScopedPath: async (path: unknown) =>
        granted.find((each) => each === path) ?? Promise.reject(new Error('Not chosen')),
    },
    repositoryService: new RepositoryService(),
    projectFilesService: { forgetRoots() {}, invalidateProject() {}, disposeProject() {} },
    retainTemporaryAttachment: async (path: string) => path,
    attachmentStorageDirectory: async () => join(home, 'attachments'),
    projectManager,
    scopeManager,
    scopeWorktrees: {
      followProject: async (...moved: string[]) => void followed.push(moved),
      // Detaches the managed roots from their scopes in the database and leaves the disk alone,
      // because the deletion test attaches a root that has no folder.
      async confirmDeleteProjectWorktrees(projectId: string) {
        for (const { id, root } of scopeManager.getBoard(projectId).buckets)
          if (isManagedScopeRoot(root)) scopeManager.detachManagedRoot(projectId, id);
      },
    },
    projectTrust: { followProject: async (...moved: string[]) => void followed.push(moved) },
    directoryPreviewService: { relocate: async (...moved: string[]) => void followed.push(moved) },
    database,
    openWith: new OpenWithService(),
    threadBroadcast: {
      sendThreadDraftUpdated: (projectId: string, threadId: string) => void followed.push([projectId, threadId]),
    },
    work: { list: async () => work },
    threadManager: {
      listThreads: async (projectId: string) => threads.filter((thread) => thread.projectId === projectId),
      listDraftingThreads: async () => threads.filter(({ drafting }) => drafting),
      // Rejects so that a test which gets here by surprise fails with a clear message and does not
      // go on with an invented number.
      getThreadCapacity: () => Promise.reject(new Error('not asked here')),
      deleteAllThreadsInProject: async () => ({ swept: 0, unresolved: 0 }),
      scopeThreads: { scopeOwnedThreads: async () => [] },
      updateThread: () => Promise.reject(new Error('not asked here')),
    },
  };
  const progress: string[] = [];
  const leaving: string[] = [];
  // The cascade gets the same context as the handlers plus its own hooks. Reports are flattened to
  // one word each: the phase while a job is in progress, otherwise the status.
  const projectDeletion = new ProjectDeletionQueue((job) =>
    deleteProjectCascade(
      {
        ...context,
        backgroundIo,
        // Each writer is a function that ends its own writing. A writer that is not stopped here
        // could put files back while the folder is being erased.
        stopWork: async () => writers.forEach((stop) => stop()),
        onDeleting: async (_, folders) => void leaving.push(...folders),
        onDeleted: async () => {},
        onFreedSpace() {},
      },
      job,
      (report) => void progress.push(report.status === 'progress' ? report.phase : report.status),
    ),
  );
  // All three groups register into the same map. Only the project handlers are given the deletion
  // queue.
  registerProjectHandlers({ ...context, projectDeletion });
  registerScopeHandlers(context);
  registerSystemHandlers(context);
  // oxlint-disable-next-line typescript/no-explicit-any
  const invoke = async (channel: InvokeChannel, ...args: unknown[]): Promise<any> =>
    handlers.get(channel)?.({}, ...args);
  // The arrays are shared by reference with the fakes. Tests push into them or empty them with
  // `length = 0`; assigning a new array would leave the fakes working on the old one.
  return {
    database,
    invoke,
    answers,
    asked,
    granted,
    copied,
    followed,
    threads,
    work,
    writers,
    progress,
    leaving,
    scopeManager,
  };
}

/**
 * Tests make project folders themselves, because `project:create` makes one only below a parent
 * that was granted, and here usually none was. Nested names such as `shop/inside` work, and so
 * does a folder that is already there.
 */
async function folder(name: string): Promise<string> {
  const path = join(home, name);
  await mkdir(path, { recursive: true });
  return path;
}

test('a picked folder becomes a project with a colour and the default scope, and is there again after a restart', async () => {
  const path = await folder('shop');
  // `app` is about to be overwritten, and the cleanup would then no longer reach the database
  // opened by `beforeEach`.
  await app.database.close();
  // A database file is needed here, since one in memory is lost as soon as it is closed.
  app = await start(join(home, 'reroruv.db'));
  app.answers.push([path]);
  expect(await app.invoke('dialog:pickFolder')).toBe(path);
  expect(app.granted).toEqual([path]);
  expect(await app.invoke('project:findByPath', path)).toBeNull();
  const project = await app.invoke('project:create', { name: 'shop', path });
  const board = await app.invoke('scope:getBoard', project.id);
  expect(board.buckets.map((bucket: { name: string }) => bucket.name)).toEqual(['Default']);

  await app.database.close();
  app = await start(join(home, 'reroruv.db'));
  // The whole project is compared, so a colour picked again at each start would fail here even if
  // it were well formed.
  expect(await app.invoke('project:list')).toEqual([project]);
  expect(project.color).toMatch(/^#[0-9a-f]{6}$/);
  expect(await app.invoke('scope:getBoard', project.id)).toEqual(board);
});

test('a folder that the user chose becomes a repository, and no other', async () => {
  const path = await folder('plain');
  // Nothing has been granted yet, so the path is refused before git is asked to do anything.
  await expect(app.invoke('project:initializeRepository', path)).rejects.toThrow('Not chosen');
  app.answers.push([path]);
  // Picking grants the folder, and that is the only difference between the refused call above and
  // the accepted ones below.
  await app.invoke('dialog:pickFolder');
  expect(await app.invoke('project:preflightRepository', path)).toMatchObject({ status: 'not_git', projectPath: path });
  expect(await app.invoke('project:initializeRepository', path)).toEqual({
    status: 'git',
    projectPath: path,
    repositoryRoot: path,
  });
});

test('a copied picture becomes a file of the conversation', async () => {
  // One pixel of four bytes is the smallest picture that still makes a complete PNG.
  const picture = encodePng({ width: 1, height: 1, data: new Uint8Array(4) });
  // The second entry is bytes that are not an image. After it the queue is empty and the clipboard
  // yields undefined.
  app.copied.push(picture, Buffer.from('no picture'));
  const scope = { kind: 'chat', projectId: 'inbox', threadId: 't' };
  const path = await app.invoke('clipboard:saveImage', scope);
  expect(path).toMatch(/attachments\/pasted-[\da-f-]{36}\.png$/);
  // The saved file is granted as well, so the page may use the path it was given, and its bytes
  // are those of the clipboard.
  expect([app.granted, await readFile(path)]).toEqual([[path], Buffer.from(picture)]);
  // The two rounds differ although the scope is the same: the first meets the bytes that are no
  // image, the second an empty clipboard. Both give null and not an error.
  for (const other of [scope, scope]) expect(await app.invoke('clipboard:saveImage', other)).toBeNull();
});

test('a report begins with what helps to look into it', () => {
  // Parsing the address again undoes its encoding, so the line break inside `logs` is checked as a
  // real one.
  const { searchParams } = new URL(issueAddress('1.2.3', 'darwin', 'arm64'));
  expect([...searchParams]).toEqual([
    ['template', 'bug_report.yml'],
    ['version', '1.2.3'],
    ['platform', 'macOS (Apple Silicon)'],
    ['logs', 'OS: darwin\nArchitecture: arm64'],
  ]);
});

test('the next picker begins where the last one ended, and a cancelled one changes nothing', async () => {
  expect(await app.invoke('dialog:pickFolder')).toBeNull();
  // Consumed in this order: the next folder picker gets home, the one after it is cancelled, and
  // the file picker gets two files.
  app.answers.push([home], null, [join(home, 'a.txt'), join(home, 'b.txt')]);
  await app.invoke('dialog:pickFolder');
  await app.invoke('dialog:pickFolder');
  // Three pickers were shown so far. The first was cancelled and left nothing behind, so the
  // second also began without a place; the second ended in home, where the third then began.
  expect(app.asked.map((options) => options.defaultPath)).toEqual([undefined, undefined, home]);
  expect(await app.invoke('dialog:pickFiles')).toEqual([join(home, 'a.txt'), join(home, 'b.txt')]);
  app.answers.push([join(home, 'out.txt')]);
  expect(await app.invoke('dialog:saveFile', { suggestedName: 'out.txt', contents: 'x' })).toBe(join(home, 'out.txt'));
  // The folder `gone` does not exist and is not made for the file, so the write fails.
  app.answers.push([join(home, 'gone/out.txt')]);
  // Whoever has chosen a place would take an empty answer for a saved file.
  await expect(app.invoke('dialog:saveFile', { suggestedName: 'out.txt', contents: 'x' })).rejects.toThrow('ENOENT');
});

test('a change is held to the bounds of creation', async () => {
  const { id } = await app.invoke('project:create', { name: 'Shop', path: await folder('shop'), color: '#112233' });
  // The name is trimmed, and a null colour means removing it, not storing null.
  expect(await app.invoke('project:update', id, { name: ' Store ', color: null, iconType: 'star' })).toMatchObject({
    name: 'Store',
    iconType: 'star',
  });
  expect(await app.invoke('project:get', id)).not.toHaveProperty('color');
  // Each patch breaks one rule and must be refused with the message for that rule. A limit of 0
  // lies just below what is allowed, and `hidden` shows that unknown fields are refused and not
  // dropped.
  for (const [patch, message] of [
    [{ path: '' }, 'Project path must be'],
    [{ threadLimit: 0 }, 'Thread limit must be'],
    [{ hidden: true }, 'unknown field'],
    [{ customSvg: 7 }, 'Project custom SVG must be text'],
    [{ color: 'red' }, 'Project color must be a hex colour string'],
  ] as const)
    await expect(app.invoke('project:update', id, patch)).rejects.toThrow(message);
});

test('a project whose folder was moved is missed, and found where it lies now', async () => {
  const path = await folder('shop');
  const { id } = await app.invoke('project:create', { name: 'Shop', path });
  const other = await app.invoke('project:create', { name: 'Other', path: await folder('other') });
  const moved = join(home, 'store');
  // Renamed behind the app's back, so the project still carries the old path.
  await rename(path, moved);
  expect(await app.invoke('project:listMissing')).toEqual([id]);
  // Only this project has a repository to read a branch from; the missing one must not make the
  // whole list fail.
  await new RepositoryService().initialize(other.path);
  expect(await app.invoke('project:listBranches')).toEqual({ [other.id]: expect.any(String) });
  await expect(app.invoke('project:update', id, { path: other.path })).rejects.toThrow(
    'already exists (Other). This project can have that folder once the other one is deleted',
  );
  await expect(app.invoke('project:update', id, { path: join(home, 'gone') })).rejects.toThrow('gone is not there');
  // One that waits for its user would go on where the folder was; so would an assistant's task.
  const at = { archived: false, workingDirectory: path, boundScope: { projectId: id, scopeBucketId: 'default' } };
  // This thread belongs to another project, yet its working directory and bound scope point into
  // the one being moved. It is what ties the work below to the folder.
  app.threads.push({ ...at, id: 't', projectId: 'assistant', drafting: true } as Thread);
  app.threads.push({ id: 'written in', projectId: id, drafting: true } as Thread);
  // Linked to the thread by `threadId`; its name is what the refusal shows to the user.
  app.work.push({ kind: 'waiting', name: 'Count the till', threadId: 't', endsWith: 'nothing' });
  await expect(app.invoke('project:update', id, { path: moved })).rejects.toThrow(
    '“Count the till” is at work in the project’s folder, so nothing was changed. Stop it first',
  );
  // The refused moves have told no follower anything, so the checks come before the first change.
  expect(app.followed).toEqual([]);
  app.work.length = 0;
  expect(await app.invoke('project:update', id, { path: moved })).toMatchObject({ path: moved });
  // The project is no longer missing, and the followers were told in exactly this order. The draft
  // message comes last, and only for the thread that lives in the project itself.
  expect([await app.invoke('project:listMissing'), app.followed]).toEqual([
    [],
    [
      [path, moved],
      [id, path],
      [path, moved],
      [id, 'written in'],
    ],
  ]);
});

test('deleting a project can erase its folder, and refuses before it has erased anything', async () => {
  const path = await folder('shop');
  const { id } = await app.invoke('project:create', { name: 'Shop', path });
  const { bucket } = await app.invoke('scope:create', id, { name: 'Feature' });
  const root = {
    kind: 'worktree',
    directoryName: 'f',
    branch: 'f',
    baseBranch: 'main',
    baseCommit: 'abc',
    createdAt: 1,
    environmentMode: 'copy',
  } as const;
  // Only the record of a work tree is attached; there is no such folder on disk.
  app.scopeManager.attachManagedRoot(id, bucket.id, { ...root, setup: { state: 'not_run', commands: [] } });
  await expect(app.invoke('project:delete', id, true)).rejects.toThrow(
    'Cannot delete the project while 1 managed worktree scope(s) exist; remove them first',
  );
  // The work trees are still there for whoever then keeps the project.
  const inside = await app.invoke('project:create', { name: 'Inside', path: await folder('shop/inside') });
  // The token settles the question of work trees but not this one: `shop/inside` is another
  // project's folder and would be erased along with it.
  await expect(app.invoke('project:delete', id, true, 'agreed')).rejects.toThrow('other projects lie in it');
  await expect(app.invoke('scope:delete', id, bucket.id)).rejects.toThrow('Remove the work tree of this scope first');
  expect(await readdir(home)).toContain('shop');

  // Without the second argument only the project goes and its folder stays, which clears the way
  // for erasing `shop`.
  await app.invoke('project:delete', inside.id);
  app.progress.length = 0;
  let written = 0;
  // Keeps writing, and makes the folder again if it is gone. The erasure can only last if the work
  // is stopped first.
  const writing = setInterval(() => {
    mkdirSync(path, { recursive: true });
    writeFileSync(join(path, `${(written += 1)}`), '');
  });
  app.writers.push(() => clearInterval(writing));
  // Not awaited yet, so that the next line can see the deletion while it is still pending.
  const deletion = app.invoke('project:delete', id, true, 'agreed');
  expect(await app.invoke('project:pendingDeletions')).toEqual([id]);
  // A second request for the same project joins the first. The list of phases below would hold
  // repeats if the cascade had run twice.
  await Promise.all([deletion, app.invoke('project:delete', id)]);
  expect(app.progress).toEqual(['folder', 'browsers', 'threads', 'project', 'cleanup']);
  expect([await readdir(home), await app.invoke('project:list'), await app.invoke('project:pendingDeletions')]).toEqual(
    [[], [], []],
  );

  // A clone in the app's own folder can be erased although it lies under the configuration, and
  // the folder that holds the clones stays.
  const clone = await app.invoke('project:create', { name: 'Clone', path: await folder('config/projects-gh/clone') });
  await app.invoke('project:delete', clone.id, true);
  expect(await readdir(join(home, 'config/projects-gh'))).toEqual([]);

  await symlink(await folder('disk/linked'), join(home, 'linked'));
  const linked = await app.invoke('project:create', { name: 'Linked', path: join(home, 'linked') });
  app.leaving.length = 0;
  await app.invoke('project:delete', linked.id, true);
  // Both the link and the folder it points to are announced, since something may be using either
  // path.
  expect(app.leaving).toEqual([join(home, 'linked'), join(home, 'disk/linked')]);
  expect([await readdir(join(home, 'disk')), await readdir(home)]).toEqual([
    [],
    expect.not.arrayContaining(['linked']),
  ]);
});

test('a folder stays while work trees elsewhere have their commits in it', async () => {
  const repo = TestRepository.create(join(home, 'shop'));
  repo.commit('Start', { a: '1' });
  const { id } = await app.invoke('project:create', { name: 'Shop', path: repo.path });
  // Lies outside the project and has its commits in the repository of `shop`, so erasing `shop`
  // would break it.
  const feature = repo.worktree(join(home, 'shop-feature'), 'feature');
  repo.worktree(join(repo.path, 'trees/inside'), 'inside');
  repo.worktree(join(home, 'config/projects', id, 'scope/managed'), 'managed');
  repo.worktree(join(home, 'gone'), 'gone');
  // Git still lists this work tree although its folder is gone, and such a leftover must not block
  // the deletion.
  await rm(join(home, 'gone'), { recursive: true });
  // The message names the feature work tree alone. The one inside the folder, the managed one and
  // the vanished one are not held against the deletion.
  await expect(app.invoke('project:delete', id, true)).rejects.toThrow(`lie in it (${feature.path}). Remove those`);
  const config = repo.read('.git/config');
  // With an unreadable configuration git cannot list the work trees. That has to refuse the
  // deletion and must not pass for "there are none".
  repo.write({ '.git/config': '[core' });
  await expect(app.invoke('project:delete', id, true)).rejects.toThrow('bad config line');
  repo.write({ '.git/config': config });
  expect(feature.subjects()).toEqual(['Start']);

  // Once the work tree has been erased as a project of its own, nothing outside needs the commits
  // any more and `shop` can follow.
  const other = await app.invoke('project:create', { name: 'Feature', path: feature.path });
  await app.invoke('project:delete', other.id, true);
  await app.invoke('project:delete', id, true);
  expect(await readdir(home)).toEqual(['config']);
});

test('folders that hold more than a project are never erased', async () => {
  const config = await folder('user/.config/app');
  await folder('user/work');
  await folder('user/.config/app/projects-gh');
  // A link to the configuration has to be refused like the configuration itself, so comparing the
  // written path would not be enough.
  await symlink(config, join(home, 'link'));
  const check = (path: string) => assertErasableProjectFolder(path, config, join(home, 'user'));
  // Covers the protected folders, folders above them such as `user/.config`, and places inside the
  // configuration that are not a single clone.
  for (const path of [
    '/',
    home,
    join(home, 'user'),
    config,
    join(home, 'link'),
    join(config, 'projects/p'),
    join(config, 'projects-gh'),
    join(home, 'user/.config'),
  ]) {
    await expect(check(path), path).rejects.toThrow('Refusing to delete a protected directory');
  }
  // Passing means returning without an error. `projects-gh/clone` is allowed although its parent
  // was refused above.
  for (const path of [join(home, 'user/work'), join(config, 'projects-gh/clone')]) await check(path);
});

test('folders handed to the app wait, once each, until a page takes them', async () => {
  const path = await folder('shop');
  await symlink(path, join(home, 'link'));
  // The folder, a link to the same folder and a path that does not exist come down to one entry
  // under the real path.
  await app.invoke('openWith:openPaths', [path, join(home, 'link'), join(home, 'gone')]);
  expect(await app.invoke('openWith:consumePending')).toEqual([{ path, kind: 'directory', name: 'shop' }]);
  expect(await app.invoke('openWith:consumePending')).toEqual([]);
  await expect(app.invoke('openWith:openPaths', [])).rejects.toThrow('Opened paths must be an array of 1 to 64 paths');
});

test('a clone is prepared for a folder of its own, and an address is never an option', async () => {
  // The spaces around the address are dropped. The folder name also loses `.git/`, while git still
  // gets the address with it. Everything after `--` is read as an argument, never as an option.
  const { destination, args } = await app.invoke('git:cloneHandoff', { url: ' https://example.com/me/my-app.git/ ' });
  expect([destination, args]).toEqual([
    join(home, 'config/projects-gh/my-app'),
    ['clone', '--', 'https://example.com/me/my-app.git/', destination],
  ]);
  // The plain `mkdir` works only because the handoff has made the parent folder and left the
  // destination itself to git.
  await mkdir(destination);
  await writeFile(join(destination, 'file'), '');
  // Another form of address with the same last part, so it leads to the same folder, which now
  // holds a file.
  await expect(app.invoke('git:cloneHandoff', { url: 'git@example.com:me/my-app.git' })).rejects.toThrow(
    'Destination already exists and is not empty',
  );
  for (const url of ['--upload-pack=x', 'ftp://example.com/a', 'example.com']) {
    await expect(app.invoke('git:cloneHandoff', { url })).rejects.toThrow('Git URL must be a valid https:// or ssh');
  }
  // `..` offers no usable name, so the folder is called `repo` and stays below the clones.
  expect((await app.invoke('git:cloneHandoff', { url: 'https://example.com/..' })).destination).toBe(
    join(home, 'config/projects-gh/repo'),
  );
});
