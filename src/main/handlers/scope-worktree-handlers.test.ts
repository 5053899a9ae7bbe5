/*
 * Drives the scope and worktree handlers together, as a page would, against a real repository and
 * database from the worktree fixture. A map stands in for the IPC layer and arrays collect what is
 * sent, announced, noted and answered. The single test is one continuous story: create, merge,
 * delete scopes, then remove the project's worktrees. Later steps rely on the folders, tokens and
 * threads left by earlier ones, so their order matters.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { TestRepository } from '../../../test/support/git-repository.ts';
import type { ScopeMergePreflight } from '../../lib/types/scope-worktree.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { FakeShell } from '../../shell/fake.ts';
import { UNFOLLOWED } from '../threads/test-threads.ts';
import { ThreadManager } from '../threads/thread-manager.ts';
import { GIT_TEST_TIMEOUT, worktreeFixture } from '../workspaces/scope-worktree/worktree-fixture.ts';
import { registerScopeHandlers } from './scope-handlers.ts';
import { registerScopeWorktreeHandlers } from './scope-worktree-handlers.ts';

vi.setConfig(GIT_TEST_TIMEOUT);

test('pages make worktrees, follow the steps, and remove all of a project', async () => {
  // Disposal is tied to the scope of the test, so the fixture is cleaned up even when an
  // expectation throws halfway.
  await using fixture = await worktreeFixture();
  const { service, newScope, rootOf, scopeFolder, database, folder, repo, scopes } = fixture;
  const handlers = new Map<string, (...args: unknown[]) => unknown>();
  const answers: unknown[] = [];
  const announced: Thread[] = [];
  const moved: (readonly string[])[] = [];
  database.run(
    "INSERT INTO projects (id, name, path, thread_limit, created_at, updated_at) VALUES ('p', 'P', ?, 70, 0, 0)",
    repo,
  );
  const context = {
    ipc: {
      // Keeps each handler under its channel name for invoke to find. Reflect.apply bridges the
      // types: the handlers declare their own parameters, while the map stores functions that take
      // unknown ones.
      handle: (channel: string, handler: (...args: never[]) => unknown) =>
        void handlers.set(channel, (...args) => Reflect.apply(handler, undefined, args)),
    },
    shell: new FakeShell(),
    scopeManager: scopes,
    scopeWorktrees: service,
    scopeConfirmations: { open: () => [], answer: (...answer: unknown[]) => void answers.push(answer) },
    threadManager: new ThreadManager(database, {
      ...UNFOLLOWED,
      configRoot: join(folder, 'config'),
      onChange: (thread) => void announced.push(thread),
    }),
    checkpointManager: {
      // Reports a turn at work in every folder, so the merge further down takes place while an
      // agent could be taken for the writer of its files.
      isWorkedIn: async () => true,
      noteUserChanges: async (_project: string, _folder: string, paths: readonly string[]) => void moved.push(paths),
    },
    resolveProjectPath: async () => repo,
  };
  // Both families register into the same map and share one thread manager, so scope:delete and the
  // worktree deletions can be compared by the announcements they cause.
  registerScopeHandlers(context);
  registerScopeWorktreeHandlers(context);
  const sent: unknown[][] = [];
  // Looks like a live page that has finished loading: not destroyed, not crashed and not loading.
  const sender = {
    send: (...message: unknown[]) => void sent.push(message),
    isDestroyed: () => false,
    isCrashed: () => false,
    isLoadingMainFrame: () => false,
  };
  // Being async turns a validator's synchronous throw into a rejected promise, which the rejects
  // expectations need.
  const invoke = async (channel: string, ...args: unknown[]) => handlers.get(channel)?.({ sender }, ...args);

  const target = newScope();
  const input = { title: 'From a page', runSetup: true, environmentMode: 'copy' };
  // A page may ask for setup to run but may not supply the commands: the same input passes below
  // once setupCommands is left out.
  await expect(invoke('scope:worktree:create', target, { ...input, setupCommands: ['npm ci'] })).rejects.toThrow(
    'Setup command',
  );
  expect(await invoke('scope:worktree:create', target, input)).toMatchObject({ branch: 'tdl/from-a-page' });
  // The first and last messages show that progress is relayed from start to finish, with the IDs
  // of the scope merged into each one.
  expect(sent[0]).toEqual(['scope:worktree:progress', { ...target, stage: 'discovering-repository' }]);
  expect(sent.at(-1)).toEqual(['scope:worktree:progress', { ...target, stage: 'done' }]);
  expect(await invoke('scope:worktree:retrySetup', target)).toMatchObject({ setup: { state: 'succeeded' } });
  expect(await invoke('scope:worktree:health', target)).toMatchObject({ category: 'healthy' });

  const tree = new TestRepository(join(scopeFolder, 'from-a-page'));
  // Gives the scope's branch a commit of its own, so that the merge has a file to bring over.
  tree.commit('Work', { 'merged.txt': '1' });
  // Preflight and confirmation take the same three arguments; the confirmation adds the token that
  // preflight returned.
  const merge = [target, { ...target, scopeBucketId: 'default' }, 'merge-keep'] as const;
  const { confirmationId: token } = (await invoke('scope:worktree:mergePreflight', ...merge)) as ScopeMergePreflight;
  expect(await invoke('scope:worktree:confirmMerge', ...merge, token)).toMatchObject({ merged: true });
  // The turns that run there did not write it.
  expect(moved).toEqual([['merged.txt']]);

  // Windows hear of each thread whose scope goes.
  const plain = newScope();
  const gone = await fixture.create('Gone');
  // Each thread takes the ID of its scope as its own, so the announcements below show which scope
  // a thread came from.
  for (const { scopeBucketId } of [plain, gone.target])
    await context.threadManager.createThread({
      id: scopeBucketId,
      projectId: 'p',
      providerId: 'x',
      title: '',
      scopeBucketId,
    });
  await invoke('scope:delete', 'p', plain.scopeBucketId);
  const removal = (await invoke('scope:worktree:preflight', 'delete-scope', gone.target)) as { confirmationId: string };
  await invoke('scope:worktree:confirmDeleteScope', gone.target, removal.confirmationId, false);
  // Both ways of deleting move the thread to the default scope, and the list follows the order of
  // the deletions. Creating the threads added no entries.
  expect(announced.map(({ id, scopeBucketId }) => [id, scopeBucketId])).toEqual([
    [plain.scopeBucketId, 'default'],
    [gone.target.scopeBucketId, 'default'],
  ]);

  const preflight = await invoke('scope:worktree:preflight', 'delete-project-worktrees', {
    projectId: 'p',
    scopeBucketId: 'default',
  });
  const { confirmationId } = preflight as { confirmationId: string };
  await invoke('scope:worktree:confirmDeleteProject', 'p', confirmationId);
  // The checkout is gone from disk, yet its scope can still be looked up and now has the project
  // itself as its root.
  expect([existsSync(join(scopeFolder, 'from-a-page')), rootOf(target)]).toEqual([false, { kind: 'project' }]);
  // The token was used already but still has a valid form, so the call gets as far as the force
  // argument, where the string 'yes' is refused for not being a boolean.
  await expect(invoke('scope:worktree:confirmDetach', target, confirmationId, 'yes')).rejects.toThrow('Force must be');
  await invoke('scope:answerConfirmation', 'r1', true);
  expect(answers).toEqual([['r1', true]]);
});
