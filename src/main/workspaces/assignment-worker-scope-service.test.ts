/*
 * Runs the service against real git checkouts from a fixture and judges it by the board, the
 * branches and the files that result. The first test covers the choice of a scope, the second the
 * way of several workers' changes into the plan's checkout, the third whether a repository's hook
 * runs. Within a test each step builds on the board and commits left by the ones before, so steps
 * cannot be reordered or dropped singly.
 */
import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { AssignmentPlan } from '../../lib/types/planning/assignment.ts';
import { programsQuestion } from '../git/git-runner.ts';
import { holdPrograms, releasePrograms } from '../git/held-programs.ts';
import { repositoryPrograms } from '../git/repository-programs.ts';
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
  // An inherited id is handed back without a look at the board, so even `gone` passes. The same id
  // as an explicit choice is looked up, and refused.
  expect(await provision({})).toBe('gone');
  expect(await provision({ choice: { mode: 'scope', bucketId: 'default' } })).toBe('default');
  await expect(provision({ choice: { mode: 'scope', bucketId: 'gone' } })).rejects.toMatchObject({
    code: 'scope_unavailable',
    message: expect.stringContaining('(gone)'),
  });

  // Differs from the worker's scope name in letter case only, which still counts as taken; hence
  // the number 2 in the name, and in the branch made from it.
  scopes.createBucket('p', { name: 'builder: fix login' });
  const dedicated = { choice: { mode: 'dedicated' } } as const;
  const existingBucketId = await provision(dedicated);
  expect(names()).toEqual(['Default', 'builder: fix login', 'Builder: Fix login 2']);
  expect(summaries).toEqual(['created the worker worktree Builder: Fix login 2 on tdl/builder-fix-login-2']);
  expect(await provision({ ...dedicated, existingBucketId })).toBe(existingBucketId);

  // Without an earlier scope a new worktree is attempted, and fails only after its bucket was
  // created. A remote project is refused before that.
  git(repo, 'checkout', '-q', '--detach');
  await expect(provision(dedicated)).rejects.toThrow('detached HEAD');
  project.source = 'ssh';
  await expect(provision(dedicated)).rejects.toMatchObject({
    code: 'scope_unavailable',
    message: expect.stringContaining('remote'),
  });
  // Still the three from before: the bucket of the failed worktree was rolled back, and the remote
  // attempt made none.
  expect(names()).toHaveLength(3);
});

test("the work of all comes together in the plan's own checkout, and waits there for whoever resolves a conflict", async () => {
  await using fixture = await worktreeFixture();
  const { scopes, projects, service, git, repo, create, rootOf, scopeFolder } = fixture;
  const workers = new AssignmentWorkerScopeService(service, scopes, projects, {
    onBoardChanged() {},
    onProgress() {},
  });
  const plan = await create('Plan');
  // Nobody is there to allow anything.
  programsQuestion.ask = async () => false;
  // The question is state of the module, which would otherwise stay answered for later tests.
  onTestFinished(() => {
    delete programsQuestion.ask;
  });
  const into = plan.target.scopeBucketId;
  const request = (workerName: string): WorkerScopeRequest => ({
    projectId: 'p',
    assignmentId: 'a',
    taskId: workerName,
    taskTitle: 'Totals',
    workerName,
    assignmentScopeBucketId: into,
    choice: { mode: 'dedicated' },
  });
  const worker = async (workerName: string) => {
    const scopeBucketId = await workers.provisionWorkerScope(request(workerName));
    const root = rootOf({ projectId: 'p', scopeBucketId });
    if (root?.kind !== 'worktree') throw new Error('It has a checkout');
    return { scopeBucketId, path: join(scopeFolder, root.directoryName) };
  };
  const pass = (from: string, ...paths: string[]) =>
    workers.bringTogether({ projectId: 'p', from, into, paths, title: 'Totals' });
  const write = (folder: string, file: string, text: string) => writeFileSync(join(folder, file), text);
  // Made one after the other, and both before any work is merged. Second therefore starts without
  // First's file, which is what lets the two conflict later.
  const [first, second] = [await worker('First'), await worker('Second')];

  // To git, the brackets in a bare path are a pattern that matches `new 1.txt`, so this name shows
  // that paths are taken literally.
  write(first.path, 'new [1].txt', 'new');
  write(first.path, 'left.txt', 'of nobody');
  write(first.path, '.gitignore', 'built.txt');
  write(first.path, 'built.txt', 'built');
  rmSync(join(first.path, 'a.txt'));
  write(first.path, 'tried.txt', 'staged, and gone again');
  git(first.path, 'add', 'tried.txt');
  rmSync(join(first.path, 'tried.txt'));
  // Two of these names have nothing to commit: `built.txt` is ignored by the new `.gitignore`, and
  // `undone.txt` never existed. `tried.txt` is not named but was staged in the worker's own
  // checkout, so it is picked up, and dropped again once staging its removal leaves no difference.
  await pass(first.scopeBucketId, 'new [1].txt', 'a.txt', '.gitignore', 'built.txt', 'undone.txt');
  const files = () => git(plan.path, 'ls-files').split('\n');
  expect(files()).toEqual(['.gitignore', 'new [1].txt']);
  // An untracked file that was not named stays out of the commit.
  expect(git(first.path, 'status', '--porcelain')).toBe('?? left.txt');
  const shown = () => scopes.getBoard('p').buckets.flatMap(({ name, archivedAt }) => (archivedAt ? [] : name));
  expect(shown()).toEqual(['Default', 'Plan', 'Second: Totals']);
  const again = { ...request('First'), existingBucketId: first.scopeBucketId };
  expect(await workers.provisionWorkerScope(again)).toBe(first.scopeBucketId);
  expect(shown()).toContain('First: Totals');
  // The index now differs from the last commit while the file does not. Staging it again leaves
  // nothing to commit, and the pass has to succeed without a commit, which git would refuse to
  // make empty.
  write(first.path, 'new [1].txt', 'staged, and taken back');
  git(first.path, 'add', '--update');
  write(first.path, 'new [1].txt', 'new');
  await pass(first.scopeBucketId, 'new [1].txt');
  // Branches from the plan's branch, not the project's, and so begins with what First delivered.
  const third = await worker('Third');
  expect(existsSync(join(third.path, 'new [1].txt'))).toBe(true);

  write(second.path, 'new [1].txt', 'other');
  await expect(pass(second.scopeBucketId, 'new [1].txt')).rejects.toMatchObject({
    code: 'merge_conflict',
    message: expect.stringContaining(`${plan.path}, because both sides changed these files: new [1].txt`),
  });
  // Its worker is to solve it, or another one.
  await workers.leaveOut({ projectId: 'p', from: second.scopeBucketId, into });
  expect(git(plan.path, 'status', '--porcelain')).toBe('');
  // No paths are needed: the first attempt committed the work on Second's branch before the merge
  // failed. The same conflict comes back, and this time is left waiting.
  await expect(pass(second.scopeBucketId)).rejects.toThrow('new [1].txt');
  // Third's branch is not the one being merged, so Second's merge keeps waiting. The next pass
  // shows it: the target is checked first, and it fails on Second's file before Third's work is
  // committed.
  await workers.leaveOut({ projectId: 'p', from: third.scopeBucketId, into });
  write(third.path, 'third.txt', 'third');
  write(third.path, '.gitignore', 'built.txt\nof the user');
  await expect(pass(third.scopeBucketId, 'third.txt')).rejects.toThrow('new [1].txt');
  // Staging the file as the merge left it does not count as resolving it, so the next pass is
  // refused as well.
  git(plan.path, 'add', '.');
  await expect(pass(second.scopeBucketId, 'new [1].txt')).rejects.toThrow('new [1].txt');
  write(plan.path, 'new [1].txt', 'both');
  git(plan.path, 'add', '.');
  // Commits the resolved merge in the plan's checkout first, and then goes on with the same
  // request.
  await pass(second.scopeBucketId, 'new [1].txt');
  // A worker's checkout must be on the branch of its scope, or the merge would miss what was
  // committed elsewhere.
  git(third.path, 'switch', '-qc', 'feature');
  await expect(pass(third.scopeBucketId, 'third.txt')).rejects.toThrow('is on feature');
  git(third.path, 'switch', '-q', '-');
  // Its thread is deleted, and its successor finds nothing left to do.
  await workers.keepWork({ projectId: 'p', from: third.scopeBucketId, paths: ['third.txt'], title: 'Totals' });
  await pass(third.scopeBucketId);
  // This change was in no list of paths. In a worker's own checkout, changes to tracked files are
  // committed regardless.
  expect(readFileSync(join(plan.path, '.gitignore'), 'utf8')).toContain('of the user');
  write(plan.path, 'own.txt', 'of the lead');
  // With the same scope on both sides the named file is committed in place; nothing is merged or
  // archived.
  await pass(into, 'own.txt');
  expect(files()).toEqual(['.gitignore', 'new [1].txt', 'own.txt', 'third.txt']);
  expect(readFileSync(join(plan.path, 'new [1].txt'), 'utf8')).toBe('both');
  expect(git(plan.path, 'status', '--porcelain')).toBe('');

  const provide = (scopeBucketId?: string, current = 'default') =>
    workers.providePlanScope(
      { projectId: 'p', id: 'a', content: { title: 'Totals' }, scopeBucketId } as AssignmentPlan,
      current,
    );
  // A current scope with its own checkout is used as it is. In the next case the plan was begun in
  // the project's folder, so it stays with the current scope too.
  expect(await provide(into, into)).toBe(into);
  expect(await provide('default')).toBe('default');
  // The app was killed while it made one, and after that.
  scopes.createBucket('p', { name: 'Plan: Totals' }, 'scope-a');
  // The unknown id counts as no earlier scope. The bucket `scope-a`, derived from the plan's id
  // `a`, has no worktree and is deleted before a new one is made under that id, so the name needs
  // no number.
  const provided = await provide('merged and deleted');
  expect(workers.branchOf('p', provided)).toBe('tdl/plan-totals');
  expect(await provide()).toBe(provided);
  expect(scopes.getBoard('p').buckets.filter(({ name }) => name.startsWith('Plan: '))).toHaveLength(1);

  // The default scope has no checkout of its own, so the call returns without a commit or merge,
  // and the repository still lists only its first file.
  await workers.bringTogether({ projectId: 'p', from: into, into: 'default', paths: ['own.txt'], title: 'Totals' });
  expect(git(repo, 'ls-files')).toBe('a.txt');
});

test('what a project names runs for no worker once it was refused in the project', async () => {
  await using fixture = await worktreeFixture();
  const { scopes, projects, service, repo, folder, create } = fixture;
  const workers = new AssignmentWorkerScopeService(service, scopes, projects, {
    onBoardChanged() {},
    onProgress() {},
  });
  const plan = await create('Plan');
  // Git runs this hook when it checks out a new worktree. It is written after the plan's worktree
  // was made, so the marker file can only come from a worker's.
  writeFileSync(join(repo, '.git/hooks/post-checkout'), `#!/bin/sh\ntouch ${folder}/ran\n`, { mode: 0o755 });
  const provision = async (workerName: string) => {
    await workers.provisionWorkerScope({
      projectId: 'p',
      assignmentId: 'a',
      taskId: workerName,
      taskTitle: 'Totals',
      workerName,
      assignmentScopeBucketId: plan.target.scopeBucketId,
      choice: { mode: 'dedicated' },
    });
    return existsSync(join(folder, 'ran'));
  };
  // The hold is on the repository, not on the plan's folder. It reaches the worker because the
  // plan's checkout is asked about together with the project's path, and one hold among them is
  // enough.
  await holdPrograms(repo, await repositoryPrograms(repo));
  expect(await provision('First')).toBe(false);
  await releasePrograms(repo);
  // The marker stays once it exists, so the refused case has to come first. This one proves that
  // the hook does fire, and that the hold was what kept it from running.
  expect(await provision('Second')).toBe(true);
});
