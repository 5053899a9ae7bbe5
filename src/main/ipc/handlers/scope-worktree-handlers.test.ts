import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { GIT_TEST_TIMEOUT, worktreeFixture } from '../../git/scope-worktree/worktree-fixture.ts';
import { registerScopeWorktreeHandlers } from './scope-worktree-handlers.ts';

vi.setConfig(GIT_TEST_TIMEOUT);

test('pages make worktrees, follow the steps, and remove all of a project', async () => {
  await using fixture = await worktreeFixture();
  const { service, newScope, rootOf, scopeFolder } = fixture;
  const handlers = new Map<string, (...args: unknown[]) => unknown>();
  const answers: unknown[] = [];
  registerScopeWorktreeHandlers({
    ipc: { handle: (channel, handler) => void handlers.set(channel, (...args) => Reflect.apply(handler, undefined, args)) },
    scopeWorktrees: service, scopeConfirmations: { answer: (...answer) => void answers.push(answer) },
  });
  const sent: unknown[][] = [];
  const sender = { send: (...message: unknown[]) => void sent.push(message), isDestroyed: () => false, isCrashed: () => false, isLoadingMainFrame: () => false };
  const invoke = async (channel: string, ...args: unknown[]) => handlers.get(channel)?.({ sender }, ...args);

  const target = newScope();
  const input = { title: 'From a page', runSetup: true, environmentMode: 'copy' };
  await expect(invoke('scope:worktree:create', target, { ...input, setupCommands: ['npm ci'] })).rejects.toThrow('Setup command');
  expect(await invoke('scope:worktree:create', target, input)).toMatchObject({ branch: 'tdl/from-a-page' });
  expect(sent[0]).toEqual(['scope:worktree:progress', { ...target, stage: 'discovering-repository' }]);
  expect(sent.at(-1)).toEqual(['scope:worktree:progress', { ...target, stage: 'done' }]);
  expect(await invoke('scope:worktree:retrySetup', target)).toMatchObject({ setup: { state: 'succeeded' } });
  expect(await invoke('scope:worktree:health', target)).toMatchObject({ category: 'healthy' });

  const preflight = await invoke('scope:worktree:preflight', 'delete-project-worktrees', { projectId: 'p', scopeBucketId: 'default' });
  const { confirmationId } = preflight as { confirmationId: string };
  await invoke('scope:worktree:confirmDeleteProject', 'p', confirmationId);
  expect([existsSync(join(scopeFolder, 'from-a-page')), rootOf(target)]).toEqual([false, { kind: 'project' }]);
  await expect(invoke('scope:worktree:confirmDetach', target, confirmationId, 'yes')).rejects.toThrow('Force must be');
  await invoke('scope:answerConfirmation', 'r1', true);
  expect(answers).toEqual([['r1', true]]);
});
