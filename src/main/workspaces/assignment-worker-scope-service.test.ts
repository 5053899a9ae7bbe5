import { expect, test, vi } from 'vitest';
import { GIT_TEST_TIMEOUT, worktreeFixture } from './scope-worktree/worktree-fixture.ts';
import { AssignmentWorkerScopeService } from './assignment-worker-scope-service.ts';
import type { WorkerScopeRequest } from './assignment-worker-scope-service.ts';

vi.setConfig(GIT_TEST_TIMEOUT);

test('a worker gets the scope that was chosen, or a worktree of its own that its successor takes over', async () => {
  await using fixture = await worktreeFixture();
  const { scopes, projects, service, project, git, repo } = fixture;
  const summaries: string[] = [];
  const workers = new AssignmentWorkerScopeService(service, scopes, projects, {
    onBoardChanged: ({ summary }) => summaries.push(summary),
    onProgress() {},
  });
  const request: WorkerScopeRequest = {
    projectId: 'p',
    assignmentId: 'a',
    taskId: 't',
    taskTitle: 'Fix login',
    workerName: 'Builder',
    assignmentScopeBucketId: 'gone',
    choice: { mode: 'inherit' },
  };
  const provision = (over: Partial<WorkerScopeRequest>) => workers.provisionWorkerScope({ ...request, ...over });
  const names = () => scopes.getBoard('p').buckets.map(({ name }) => name);
  expect(await provision({})).toBe('gone');
  expect(await provision({ choice: { mode: 'scope', bucketId: 'default' } })).toBe('default');
  await expect(provision({ choice: { mode: 'scope', bucketId: 'gone' } })).rejects.toMatchObject({
    code: 'scope_unavailable',
    message: expect.stringContaining('(gone)'),
  });

  scopes.createBucket('p', { name: 'builder: fix login' });
  const dedicated = { choice: { mode: 'dedicated' } } as const;
  const existingBucketId = await provision(dedicated);
  expect(names()).toEqual(['Default', 'builder: fix login', 'Builder: Fix login 2']);
  expect(summaries).toEqual(['created the worker worktree Builder: Fix login 2 on tdl/builder-fix-login-2']);
  expect(await provision({ ...dedicated, existingBucketId })).toBe(existingBucketId);

  git(repo, 'checkout', '-q', '--detach');
  await expect(provision(dedicated)).rejects.toThrow('detached HEAD');
  project.source = 'ssh';
  await expect(provision(dedicated)).rejects.toMatchObject({
    code: 'scope_unavailable',
    message: expect.stringContaining('remote'),
  });
  expect(names()).toHaveLength(3);
});
