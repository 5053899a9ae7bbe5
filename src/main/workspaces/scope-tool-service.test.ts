/*
 * Drives the scope tool from raw input to its effects on real git repositories, a database and
 * threads. `start` wires everything up and replaces only the edges with switches in `state`:
 * running processes, unsaved files and the user's answer. Tests flip those switches between calls,
 * or while a question is open, and then look at the disk, the board and the threads. Thread
 * folders follow a change of the board asynchronously, so `settle` must be awaited before they are
 * checked.
 */
import { existsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import type { ScopeConfirmationRequest } from '../../lib/types/scope-worktree.ts';
import { GitService } from '../git/engine/git-service.ts';
import { UNFOLLOWED } from '../threads/test-threads.ts';
import { ThreadManager } from '../threads/thread-manager.ts';
import { GIT_TEST_TIMEOUT, PROJECT, worktreeFixture } from './scope-worktree/worktree-fixture.ts';
import { ScopeRootResolver, scopeRootProvider } from './scope-root-resolver.ts';
import { moveThreadFolders } from './scope-thread-folders.ts';
import type { ScopeThreads } from './scope-worktree/scope-threads.ts';
import { parseScopeToolInput } from './scope-tool-input.ts';
import type { ScopeToolContext } from './scope-tool-host.ts';
import { ScopeToolService } from './scope-tool-service.ts';
import { PermissionPolicy } from '../drivers/permissions/permission-policy.ts';

// These tests run real git commands, so the fixture's own timeout setting replaces the default.
vi.setConfig(GIT_TEST_TIMEOUT);

/** The tool over real threads, scopes and git; what the user answers is up to each test. */
async function start() {
  // Read at the moment of each call, so a test can change it at any time, even from within
  // `decide`.
  const state = {
    hasProcesses: false,
    unsaved: [] as string[],
    moved: [] as string[],
    // The user says no unless a test decides otherwise.
    decide: async (_request: ScopeConfirmationRequest): Promise<boolean> => false,
  };
  // The fixture needs these before the manager exists, and the manager needs what the fixture
  // makes. Each entry therefore looks up `manager` only when it is called.
  const scopeThreads: ScopeThreads = {
    scopeOwnedThreads: (...scope) => manager.scopeThreads.scopeOwnedThreads(...scope),
    threadsGoingWithScope: (...scope) => manager.scopeThreads.threadsGoingWithScope(...scope),
    rememberedFolders: (projectId) => manager.scopeThreads.rememberedFolders(projectId),
    deleteThreadsInScope: (...scope) => manager.scopeThreads.deleteThreadsInScope(...scope),
    moveThreadsOutOfScope: (...scope) => manager.scopeThreads.moveThreadsOutOfScope(...scope),
    // Marked as happening during a turn, because the thread that asks for a worktree is itself
    // running at that moment.
    moveThreadIntoScope: (projectId, threadId, scopeBucketId) =>
      manager.updateThread(projectId, threadId, { scopeBucketId }, { duringTurn: true }),
  };
  const fixture = await worktreeFixture({
    // One made-up server process stands for all live work.
    workIn: () => (state.hasProcesses ? [{ kind: 'server', name: 'npm run dev', endsWith: 'app' }] : []),
    // `followed`, `scopeRoots` and `folders` are declared further down. That works because this
    // callback first runs when a board changes, after `start` has set them up.
    onBoardChanged: (target) => followed.push(moveThreadFolders({ scopes, scopeRoots, threads: folders }, target)),
    scopeThreads,
  });
  const { database, repo, scopes, service, projects, folder } = fixture;
  // The threads created below belong to project “p”, so its row has to be there first, with the
  // test repository as its path.
  database.run(
    'INSERT INTO projects (id, name, path, thread_limit, created_at, updated_at) VALUES (?, ?, ?, 70, 0, 0)',
    'p',
    'P',
    repo,
  );
  const scopeRoots = scopeRootProvider(new ScopeRootResolver(projects, scopes, service));
  const manager: ThreadManager = new ThreadManager(database, {
    ...UNFOLLOWED,
    configRoot: join(folder, 'config'),
    scopeRoots,
  });
  // Collects the folder moves under way, for `settle` and the disposal to wait on.
  const followed: Promise<void>[] = [];
  const folders = {
    scopeOwnedThreads: (...scope: [string, string]) => manager.scopeThreads.scopeOwnedThreads(...scope),
    updateThread: (...change: Parameters<ThreadManager['updateThread']>) => manager.updateThread(...change),
  };
  const changes: string[] = [];
  const tool = new ScopeToolService(service, scopes, projects, {
    // Uses the real permission policy for shell commands, so the tests see which setup commands
    // would truly raise a question.
    runsUnasked: (command, projectRoot, mode) =>
      new PermissionPolicy({ projectRoot, mode }).evaluate({ permission: 'bash', commands: [command] }).approved,
    scopeThreads,
    checkpoints: {
      // Claims that turns run in any folder, so that changes a merge brings in get reported.
      isWorkedIn: async () => true,
      // Stores joined paths, so a test can tell which checkout a file was reported for.
      noteUserChanges: async (_projectId, place, paths) =>
        void state.moved.push(...paths.map((path) => join(place, path))),
    },
    onBoardChanged: ({ summary }) => changes.push(summary),
    onProgress() {},
    requestConfirmation: (request) => state.decide(request),
    unsavedFilesOf: async () => state.unsaved,
    git: new GitService(),
  });
  // The calling thread of the tests that do not name another; it starts in the Default scope.
  await manager.createThread({ id: 't', projectId: 'p', providerId: 'x', title: 'Task' });
  const context: ScopeToolContext = {
    projectId: 'p',
    scopeBucketId: 'default',
    threadId: 't',
    threadTitle: 'Task',
    permissionLevel: 'auto_review',
  };
  // `over` replaces single parts of the context, such as the permission level or the scope that
  // the caller works in.
  const run = (input: Record<string, unknown>, over: Partial<ScopeToolContext> = {}) =>
    tool.execute(input, { ...context, ...over });
  // Waits for the moves started so far; one that failed makes the test fail.
  const settle = (): Promise<unknown> => Promise.all(followed);
  return {
    ...fixture,
    state,
    manager,
    changes,
    run,
    settle,
    // Moves still under way are awaited before the fixture is taken down beneath them. allSettled
    // is used so that a failed move does not keep the fixture from being disposed of.
    [Symbol.asyncDispose]: async () => {
      await Promise.allSettled(followed);
      await fixture[Symbol.asyncDispose]();
    },
  };
}

test('input that is not understood is refused, in words that say what would be', () => {
  expect(parseScopeToolInput({ action: ' list ', scope: '  ', title: null })).toEqual({ action: 'list' });
  const command = { executable: 'npm', args: ['ci', ''] };
  expect(
    parseScopeToolInput({ action: 'create', title: ' New ', setupCommands: [command, { executable: 'make' }] }),
  ).toEqual({ action: 'create', title: 'New', setupCommands: [command, { executable: 'make', args: [] }] });
  // toThrow with a string looks for a part of the message, so the long list of actions can be cut
  // short here.
  for (const [input, message] of [
    [{ scopeId: 'x' }, 'Unsupported tdl:scope input field: scopeId'],
    [{ action: ' ' }, 'action is required'],
    [{ action: 'destroy' }, 'Unsupported action “destroy”. Use one of: list, status,'],
    [{ action: 'rename', name: 5 }, 'name must be a string'],
    [{ action: 'rename', name: 'x'.repeat(121) }, 'name must be at most 120 characters'],
    [{ action: 'delete_scope', confirm: 'yes' }, 'confirm must be true or false'],
    [{ action: 'delete_scope', threads: 'drop' }, 'threads must be one of: move-to-default, delete'],
    [{ action: 'create', setupCommands: Array(21).fill(command) }, 'at most 20 commands'],
    [
      { action: 'create', setupCommands: [command, { ...command, cwd: '/' }] },
      'setupCommands entry 1 has an unsupported field: cwd',
    ],
  ] as const)
    expect(() => parseScopeToolInput(input)).toThrow(message);
});

test('an agent gets a worktree for its own running thread, and leaves nothing behind when that fails', async () => {
  await using fixture = await start();
  const { manager, run, scopes, changes, scopeFolder, settle, state, newScope } = fixture;
  // The thread has to be running, because moving it during its own turn is what is being tested.
  await manager.setStatus('p', 't', 'executing');
  const made = await run({ action: 'create', title: 'Parser' });
  expect(made).toMatchObject({
    created: true,
    branch: 'tdl/parser',
    baseBranch: 'main',
    path: join(scopeFolder, 'parser'),
    setupRan: true,
    setupState: 'succeeded',
    threadMoved: true,
    scope: { name: 'Parser', kind: 'worktree', threadCount: 1, health: { category: 'healthy' } },
  });
  // Without this the thread could still have its former folder.
  await settle();
  expect(await manager.getThread('p', 't')).toMatchObject({ workingDirectory: join(scopeFolder, 'parser') });

  // Counted now so that the two failing calls below can be shown to leave no scope behind.
  const before = scopes.getBoard('p').buckets.length;
  await expect(run({ action: 'create', title: 'Lost', baseBranch: 'nowhere' })).rejects.toThrow(
    'Source branch does not exist',
  );
  // Commands of an agent's own pass the rules of its shell.
  const asked: ScopeConfirmationRequest[] = [];
  state.decide = async (request) => {
    asked.push(request);
    return false;
  };
  // Only the second command raises a question: the policy lets `echo` pass, and the request lists
  // `rm` alone. The apostrophe in its path checks the quoting, which closes the single quotes,
  // adds the apostrophe in double quotes and opens them again.
  const setupCommands = [
    { executable: 'echo', args: ['hi'] },
    { executable: 'rm', args: ['-rf', "/srv/it's here"] },
  ];
  await expect(run({ action: 'create', title: 'Evil', setupCommands })).rejects.toThrow(
    'did not approve the setup commands',
  );
  expect(asked).toMatchObject([{ action: 'create', consequences: [`Runs: rm -rf '/srv/it'"'"'s here'`] }]);
  expect(scopes.getBoard('p').buckets).toHaveLength(before);

  // Two names that differ only in case, so “Api” matches both.
  const { scopeBucketId } = newScope('api');
  newScope('API');
  await expect(run({ action: 'status', scope: 'Api' })).rejects.toThrow(
    'Multiple scopes are named “Api”. Pass the scope id instead: ',
  );
  await expect(run({ action: 'status', scope: 'web' })).rejects.toThrow(
    'No scope matches “web”. Available scopes: Default (default), Parser',
  );
  // An existing scope gets a worktree here, hence `created` is false while `attached` is true.
  expect(await run({ action: 'create', scope: scopeBucketId, attachThread: false })).toMatchObject({
    created: false,
    attached: true,
    branch: 'tdl/api',
    threadMoved: false,
  });
  await expect(run({ action: 'create', scope: scopeBucketId })).rejects.toThrow(
    'already has a managed worktree on tdl/api',
  );
  await expect(run({ action: 'create', scope: 'default' })).rejects.toThrow('Omit scope and pass a title');
  expect(await run({ action: 'rename', scope: scopeBucketId, name: 'Backend' })).toMatchObject({
    done: true,
    scope: { name: 'Backend' },
  });
  await expect(run({ action: 'pin' })).rejects.toThrow('The Default scope cannot be pinned');
  // Compared as a whole: the calls that were refused must not have announced anything.
  expect(changes).toEqual([
    'created the worktree scope Parser on tdl/parser',
    'gave the scope api the worktree tdl/api',
    'renamed the scope to “Backend”',
  ]);

  // In a git refspec a leading plus forces the push, and a leading colon deletes the remote
  // branch. Neither may get through as a branch name.
  await expect(run({ action: 'publish_branch', branch: '+main' })).rejects.toThrow('git');
  await expect(run({ action: 'publish_branch', branch: ':main' })).rejects.toThrow('branch is not a valid git name');
  await expect(run({ action: 'publish_branch', branch: 'main', remote: '/tmp/x' })).rejects.toThrow(
    'no remote named “/tmp/x”. Use one of: origin',
  );
});

test('nothing is removed before the user has agreed to lose exactly what is there', async () => {
  await using fixture = await start();
  const { repo, commit, git, manager, run, create, rootOf, state, settle } = fixture;
  const { target, path } = await create('Old');
  const scope = target.scopeBucketId;
  for (const id of ['a', 'b'])
    await manager.createThread({ id, projectId: 'p', providerId: 'x', title: id, scopeBucketId: scope });
  // This worker is led by “a” but lives outside the scope. It is not among the 2 threads that
  // would move, yet it is among the 3 that would go if the scope's threads were deleted.
  await manager.createThread({ projectId: 'p', providerId: 'x', title: 'Worker elsewhere', coordinatorThreadId: 'a' });
  // One commit that is neither pushed nor on another branch, and three untracked files, make up
  // the numbers expected below.
  commit(path, 'b.txt', 'two');
  for (const name of ['1', '2', '3']) writeFileSync(join(path, name), '');

  // Without `confirm`, so this gives the preview and asks nobody.
  expect(await run({ action: 'delete_scope', scope: 'old' })).toMatchObject({
    confirmed: false,
    summary: 'delete the worktree scope “Old”',
    preflight: { unpushedCommits: 1, threadCount: 2 },
    consequences: [
      'The scope is removed from the project board.',
      'Its worktree checkout is removed.',
      'Its managed branch is kept.',
      '2 threads move to the Default scope.',
      '3 uncommitted files in the checkout are discarded.',
      '1 commit on the scope branch exist nowhere else.',
    ],
  });
  const confirmed = { action: 'delete_scope', scope, confirm: true };
  await expect(run(confirmed)).rejects.toThrow('The user did not approve this');
  // Both happen while the question is open: one is caught by the second look for live work, the
  // other by the token, which no longer fits the checkout.
  const refusals: [() => void, string][] = [
    [
      () => {
        state.hasProcesses = true;
      },
      'gained live processes since it was inspected',
    ],
    [() => writeFileSync(join(path, '4'), 'while the user reads'), 'Confirmation token is stale'],
  ];
  for (const [meanwhile, message] of refusals) {
    // The first case leaves the switch on, and the second would then fail for the wrong reason.
    state.hasProcesses = false;
    state.decide = async () => {
      meanwhile();
      return true;
    };
    await expect(run(confirmed)).rejects.toThrow(message);
  }
  // With full access nobody is asked, so this reaches the first check for processes, whose message
  // differs from the later one.
  state.hasProcesses = true;
  await expect(run(confirmed, { permissionLevel: 'full_access' })).rejects.toThrow(
    'has live processes, so nothing was removed',
  );
  // After all the refusals the checkout still holds the file “4”, and the three threads are still
  // there.
  expect([existsSync(join(path, '4')), (await manager.scopeThreads.threadsGoingWithScope('p', scope)).size]).toEqual([
    true,
    3,
  ]);

  state.hasProcesses = false;
  // Four files: the three from the start and the “4” written during the refused attempt. The user
  // agrees only if the request shows the fresh count.
  state.decide = async ({ dirtyFiles }) => dirtyFiles.length === 4;
  expect(await run(confirmed)).toMatchObject({ confirmed: true, deleted: true });
  await settle();
  // The checkout and its root are gone, but the branch still holds the commit, since
  // `deleteBranch` was not passed.
  expect([existsSync(path), rootOf(target), git(repo, 'show', 'tdl/old:b.txt')]).toEqual([false, undefined, 'two']);
  expect(await manager.getThread('p', 'a')).toMatchObject({ scopeBucketId: 'default', workingDirectory: repo });

  // The main repository switches to the scope's branch, and git does not delete a branch that is
  // checked out. The scope goes all the same, and the answer says why the branch stayed.
  const shared = await create('Shared');
  git(shared.path, 'switch', '-qc', 'another');
  git(repo, 'switch', '-q', 'tdl/shared');
  expect(await run({ ...confirmed, scope: 'Shared', deleteBranch: true }, { permissionLevel: 'full_access' })).toEqual({
    confirmed: true,
    summary: 'delete the worktree scope “Shared” and its branch',
    deleted: true,
    branchKept: expect.stringContaining('annot delete branch'),
  });
});

test('an agent that brings its scope up to date hears that the remote could not be asked', async () => {
  await using fixture = await start();
  const { repo, git, run, create, folder } = fixture;
  await create('Next');
  const sync = { action: 'sync_from_main', scope: 'Next' };
  // The first address answers, so `unasked` is absent; the second leads to a repository that does
  // not exist. The sync still succeeds, with nothing incoming and a note about the remote.
  git(repo, 'remote', 'set-url', 'origin', join(folder, 'remote.git'));
  expect(await run(sync)).not.toHaveProperty('unasked');
  git(repo, 'remote', 'set-url', 'origin', join(folder, 'gone.git'));
  expect(await run(sync)).toMatchObject({ incoming: 0, unasked: expect.stringContaining('origin did not answer') });
});

test('the threads of a scope without a checkout are not deleted while one is at work', async () => {
  await using fixture = await start();
  const { manager, run, state, newScope } = fixture;
  // A scope without a worktree, so only its threads are at stake.
  const scope = newScope('Plain').scopeBucketId;
  await manager.createThread({ id: 'a', projectId: 'p', providerId: 'x', title: 'a', scopeBucketId: scope });
  const deletion = { action: 'delete_scope', scope, threads: 'delete', confirm: true };
  state.hasProcesses = true;
  await expect(run(deletion, { permissionLevel: 'full_access' })).rejects.toThrow('has live processes');
  state.hasProcesses = false;
  // The assignment has the value true, so this both starts the live work and says yes.
  state.decide = async () => (state.hasProcesses = true);
  await expect(run(deletion)).rejects.toThrow('gained live processes');
  // Neither refusal may have touched the thread.
  expect(await manager.getThread('p', 'a')).toMatchObject({ id: 'a' });
  state.hasProcesses = false;
  expect(await run(deletion, { permissionLevel: 'full_access' })).toMatchObject({ deleted: true });
  // The thread is deleted with its scope, not moved to the Default one.
  expect(await manager.getThread('p', 'a')).toBeFalsy();
});

test('an agent merges the scope it works in, whose threads go with it, and keeps its own', async () => {
  await using fixture = await start();
  const { repo, commit, run, create, scopes, manager, settle, state } = fixture;
  const next = await create('Next');
  commit(next.path, 'c.txt', 'three');
  const { scopeBucketId } = next.target;
  // One thread asks and the other is idle; both live in the scope that is to be merged away.
  for (const id of ['asks', 'other'])
    await manager.createThread({ id, projectId: 'p', providerId: 'x', title: id, scopeBucketId, settings: {} });
  await manager.setStatus('p', 'asks', 'executing');
  const merge = { action: 'merge_into_project', scope: 'Next', mode: 'merge-delete', confirm: true };
  const context = { permissionLevel: 'full_access', threadId: 'asks', scopeBucketId } as const;
  // Stops the merge because merge-delete would remove the checkout with the unsaved text.
  state.unsaved = ['notes.md'];
  await expect(run(merge, context)).rejects.toThrow('typed into notes.md');
  state.unsaved = [];
  // An untracked file is not part of any commit, so the merge that keeps its source reports it as
  // left behind.
  writeFileSync(join(next.path, 'draft.txt'), '');
  const kept = { ...merge, mode: 'merge-keep' };
  expect(await run(kept, context)).toMatchObject({ merged: true, notCommitted: ['untracked: draft.txt'] });
  // Only the committed file reaches the project folder and is noted there; the draft is not.
  expect(state.moved, 'what no turn in the project has done').toEqual([join(repo, 'c.txt')]);
  // The second merge finds no new commits, yet still says that the draft was not merged.
  expect(await run(kept, context)).toMatchObject({ upToDate: true, next: expect.stringContaining('was not merged') });
  // Two threads are in the scope and the asking one is not counted, which leaves 1.
  expect(await run({ ...merge, confirm: false }, context)).toMatchObject({
    consequences: expect.arrayContaining(['1 thread and their conversations are deleted permanently.']),
  });
  expect(await run(merge, context)).toMatchObject({
    merged: true,
    targetBranch: 'main',
    conflicted: [],
    next: expect.stringContaining('goes on in the project’s folder'),
  });
  await settle();
  // The asking thread lands in the Default scope with its turn still running, while the other one
  // is deleted.
  expect([await manager.getThread('p', 'asks'), await manager.getThread('p', 'other')]).toMatchObject([
    { scopeBucketId: 'default', workingDirectory: repo, status: 'executing' },
    undefined,
  ]);
  // The merged work is in the project, and the source scope has left the board.
  expect([existsSync(join(repo, 'c.txt')), scopes.getBoard('p').buckets.map(({ name }) => name)]).toEqual([
    true,
    ['Default'],
  ]);
  // Undoing what the thread did there must not lead into the work of another.
  expect((await create('Next')).path).toBe(`${next.path}-2`);
  await expect(run({ action: 'list' }, { projectId: 'gone' })).rejects.toThrow(
    'The calling thread’s project no longer exists',
  );
});

test("a scope's folder is vouched for or refused, and a project on another machine has none here", async () => {
  await using fixture = await start();
  const { scopes, service, projects, repo, create, git, database, manager } = fixture;
  const { target, path } = await create('Moved');
  const provider = scopeRootProvider(new ScopeRootResolver(projects, scopes, service));
  // No id gives null, and the Default scope gives the repository. An id that is not on the board
  // falls back to the repository as well, as long as the third argument is not passed.
  expect(
    await Promise.all(
      [undefined, 'default', 'deleted', target.scopeBucketId].map((id) => provider.resolveCompatibilityRoot('p', id)),
    ),
  ).toEqual([null, repo, repo, path]);
  // With the third argument true that fallback is off, and a scope or project that is gone is
  // refused.
  for (const [projectId, scopeId] of [
    ['p', 'deleted'],
    ['deleted', 'default'],
  ] as const)
    await expect(provider.resolveCompatibilityRoot(projectId, scopeId, true)).rejects.toThrow(
      'is gone, so it did not run',
    );
  // The checkout is moved off the branch recorded for it, so the folder exists but can no longer
  // be vouched for.
  git(path, 'checkout', '-qb', 'other');
  await expect(provider.resolveCompatibilityRoot('p', target.scopeBucketId)).rejects.toThrow(
    'Managed scope root unavailable (branch-mismatch): Expected tdl/moved; Git reports other. Run "Repair worktree"',
  );
  // The same scopes behind a project whose source is ssh: its path belongs to another machine and
  // must not be taken for a local folder.
  const remote = scopeRootProvider(
    new ScopeRootResolver({ getProject: async () => ({ ...PROJECT, path: '/srv', source: 'ssh' }) }, scopes, service),
  );
  await expect(remote.resolveCompatibilityRoot('p', 'default')).rejects.toThrow(
    'Managed scope root unavailable (repository-unavailable): Project p has no local directory.',
  );
  // Its threads keep the folder they have over there.
  database.run(
    "INSERT INTO projects (id, name, path, source, thread_limit, created_at, updated_at) VALUES ('r', 'R', '/srv', 'ssh', 70, 0, 0)",
  );
  // The given folder is kept as it is, without being resolved against this machine.
  expect(
    await manager.createThread({ projectId: 'r', providerId: 'x', title: 'Far away', workingDirectory: '/srv/app' }),
  ).toMatchObject({ workingDirectory: '/srv/app' });
});
