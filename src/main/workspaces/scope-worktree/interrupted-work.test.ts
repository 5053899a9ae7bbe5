/*
 * Checks that a worktree operation whose process dies halfway can be mended afterwards. A second
 * Node process builds the real service over the fixture's database and project, and dies by
 * SIGKILL at a chosen stage. The test waits for that death, then has the fixture's own service
 * recover project 'p' and compares folders, branches and scopes with what should be left. Recovery
 * must come after the kill, because a note whose owner is still running is passed over.
 */
import { spawnSync } from 'node:child_process';
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import type { ScopeTarget } from '../../../lib/types/scope.ts';
import type { ScopeWorktreeCreateInput } from '../../../lib/types/scope-worktree.ts';
import { GIT_TEST_TIMEOUT, worktreeFixture } from './worktree-fixture.ts';

vi.setConfig(GIT_TEST_TIMEOUT);

/**
 * The title gives the folder `killed`, the branch `tdl/killed` and the note `.pending-killed.json`
 * that the tests look for.
 */
const INPUT: ScopeWorktreeCreateInput = { title: 'Killed', runSetup: false, environmentMode: 'copy' };
/**
 * Gives a quoted absolute URL to paste into the child's source, which is run from a string and so
 * can't import relative to this file.
 */
const module = (path: string) => JSON.stringify(new URL(path, import.meta.url).href);

/** Runs an operation in an app of its own, which is killed as soon as the operation reaches a stage. */
function killAt(
  stage: string,
  fixture: Awaited<ReturnType<typeof worktreeFixture>>,
  operation: string,
  target: ScopeTarget,
  input: unknown,
): void {
  // Joins stage and detail with a space, so a test can stop at 'setup 2'. A stage without detail
  // stays a bare word, with no trailing space that would spoil the comparison.
  const work = `service.${operation}(${JSON.stringify(target)}, ${JSON.stringify(input)}, ({ stage, detail }) =>
    reach([stage, detail].filter(Boolean).join(' ')))`;
  killIn(stage, fixture, work);
}

/**
 * `work` is source text for the child, which may use `service` and `reach`. The stages 'removal'
 * and 'threads' come from the host's stubs below, not from progress reports.
 */
function killIn(
  stage: string,
  { databasePath, project }: Awaited<ReturnType<typeof worktreeFixture>>,
  work: string,
): void {
  // SIGKILL can't be caught, so no catch or cleanup runs in the child and its note stays on disk.
  // APP passes the child's process id on to the programs it starts, for the git filter in the
  // first test.
  const source = `
    import { Database } from ${module('../../database/database.ts')};
    import { ScopeManager } from ${module('../../threads/scope-manager.ts')};
    import { ScopeWorktreeService } from ${module('./scope-worktree-service.ts')};
    process.env.APP = process.pid;
    const reach = (stage) => stage === ${JSON.stringify(stage)} && process.kill(process.pid, 'SIGKILL');
    const database = new Database(${JSON.stringify(databasePath)});
    await database.init();
    const service = new ScopeWorktreeService(
      new ScopeManager(database),
      { getProject: async () => (${JSON.stringify(project)}) },
      {
        watchProcess() {},
        endProcessesIn: async () => reach('removal'),
        onBoardChanged() {},
        allowsPrograms: async () => true,
        projectsIn: async () => [],
        workIn: () => [],
        scopeThreads: {
          scopeOwnedThreads: async () => [],
          threadsGoingWithScope: async () => new Set(),
          rememberedFolders: async () => new Set(),
          deleteThreadsInScope: async () => reach('threads'),
        },
      },
    );
    await ${work};`;
  const { signal, stderr } = spawnSync(process.execPath, ['--input-type=module', '-e', source], { encoding: 'utf8' });
  // A child that finishes or throws has no signal, and its stderr then explains the failure.
  expect(signal, stderr).toBe('SIGKILL');
}

test('a worktree that no scope got is taken back after a crash, with its branch', async () => {
  await using fixture = await worktreeFixture();
  const { repo, git, service, newScope, rootOf, scopeFolder } = fixture;
  const target = newScope();
  killAt('persisting-association', fixture, 'createManagedWorktree', target, INPUT);
  expect(existsSync(join(scopeFolder, 'killed/a.txt'))).toBe(true);
  await service.recover(['p']);
  // The note lies in this folder too, so an empty listing also proves that it was removed.
  expect([readdirSync(scopeFolder), git(repo, 'branch', '--list', 'tdl/*'), rootOf(target)]).toEqual([
    [],
    '',
    { kind: 'project' },
  ]);

  // Killed together with the git that fills the checkout.
  writeFileSync(join(repo, '.git/info/attributes'), 'a.txt filter=deadly\n');
  // Git runs this filter while it writes a.txt. It kills the app first, then its own process
  // group.
  git(repo, 'config', 'filter.deadly.smudge', 'kill -9 $APP; kill -9 0');
  // No stage has this name, so only the filter can end the child.
  killAt('never', fixture, 'createManagedWorktree', target, INPUT);
  // Without this, creating the worktree again at the end would be killed too.
  git(repo, 'config', 'filter.deadly.smudge', 'cat');
  const note = join(scopeFolder, '.pending-killed.json');
  await service.recover(['p']);
  expect(existsSync(note), 'another git may still be at work').toBe(true);
  // Makes the note older than the longest git timeout, so the lock left on the checkout no longer
  // delays the mending.
  writeFileSync(note, readFileSync(note, 'utf8').replace(/"startedAt":\d+/, '"startedAt":1'));
  await service.recover(['p']);
  expect([readdirSync(scopeFolder), git(repo, 'branch', '--list', 'tdl/*')]).toEqual([[], '']);
  expect((await service.createManagedWorktree(target, INPUT)).branch).toBe('tdl/killed');
});

test('a worktree that was being adopted is back in its place after a crash', async () => {
  await using fixture = await worktreeFixture();
  const { folder, repo, git, service, newScope, scopeFolder } = fixture;
  const sourcePath = join(folder, 'mine');
  git(repo, 'worktree', 'add', '-q', '-b', 'mine', sourcePath);
  writeFileSync(join(sourcePath, 'draft.txt'), 'unsaved');
  killAt('persisting-association', fixture, 'adoptWorktree', newScope(), { sourcePath, runSetup: false });
  // The move had already happened, so recovery has something to reverse.
  expect(existsSync(sourcePath)).toBe(false);
  await service.recover(['p']);
  expect(readFileSync(join(sourcePath, 'draft.txt'), 'utf8')).toBe('unsaved');
  // Git answers at the old path and reports only the draft, so the registration came back along
  // with the files.
  expect(git(sourcePath, 'status', '--porcelain')).toBe('?? draft.txt');
  expect(readdirSync(scopeFolder)).toEqual([]);
});

test('a setup that was cut short can be finished, and what was being erased is erased', async () => {
  await using fixture = await worktreeFixture();
  const { service, newScope, rootOf, scopeFolder } = fixture;
  const target = newScope();
  // Each command leaves its digit in the log, which shows how often and in what order they ran.
  const append = (text: string) => ({
    executable: process.execPath,
    args: ['-e', `require('fs').appendFileSync('setup.log', '${text}')`],
  });
  killAt('setup 2', fixture, 'createManagedWorktree', target, {
    ...INPUT,
    runSetup: true,
    setupCommands: [append('1'), append('2')],
  });
  expect(rootOf(target)).toMatchObject({ setup: { state: 'running' } });
  // The first name carries the id of a running process and must survive; the second carries one
  // that no process should have, and is erased.
  const alive = `.temporary-i-${process.ppid}-0123abcd-1`;
  mkdirSync(join(scopeFolder, alive));
  mkdirSync(join(scopeFolder, '.temporary-i-999999999-0123abcd-1/src'), { recursive: true });
  await service.recover(['p']);
  expect(readdirSync(scopeFolder)).toEqual([alive, 'killed']);
  expect(rootOf(target)).toMatchObject({
    setup: { state: 'interrupted', commands: [], pending: [append('1'), append('2')] },
  });
  await service.runSetupFromFailure(target, { runSetup: true });
  // The first command ran before the kill and wrote 1. Both were still pending, so the second run
  // adds 12.
  expect(readFileSync(join(scopeFolder, 'killed/setup.log'), 'utf8')).toBe('112');
});

test('a scope that was being merged away goes for good, and one whose files are still there stays with them', async () => {
  const deleteThreadsInScope = vi.fn(async () => {});
  const moveThreadIntoScope = vi.fn(async () => {});
  const scopeThreads = {
    scopeOwnedThreads: async () => [{ id: 'asks' }, { id: 'other' }],
    threadsGoingWithScope: async () => new Set(),
    rememberedFolders: async () => new Set(),
    moveThreadIntoScope,
    deleteThreadsInScope,
  };
  await using fixture = await worktreeFixture({ scopeThreads: scopeThreads as never });
  const { repo, git, commit, service, create, rootOf, scopeFolder } = fixture;
  // Confirming needs the id from a preflight of the same request, so the child does both in one
  // expression.
  const merge = ({ scopeBucketId }: ScopeTarget) => {
    const scopes = [
      { projectId: 'p', scopeBucketId },
      { projectId: 'p', scopeBucketId: 'default' },
    ].map((each) => JSON.stringify(each));
    const request = [...scopes, '"merge-delete"'].join(', ');
    return `service.confirmMerge(${request}, (await service.mergePreflight(${request}, 'asks')).confirmationId)`;
  };
  const gone = await create('Gone');
  const kept = await create('Kept');
  commit(gone.path, 'b.txt', 'two');
  writeFileSync(join(kept.path, 'draft.txt'), 'unsaved');
  // By this stage the checkout is gone but its scope remains; at 'removal' the checkout is still
  // there.
  killIn('threads', fixture, merge(gone.target));
  killIn('removal', fixture, merge(kept.target));
  expect([rootOf(gone.target)?.kind, existsSync(gone.path)]).toEqual(['worktree', false]);
  await service.recover(['p']);
  expect([rootOf(gone.target), rootOf(kept.target)?.kind, readdirSync(scopeFolder)]).toEqual([
    undefined,
    'worktree',
    ['kept'],
  ]);
  // Git puts a plus before a branch that is checked out in another worktree. The draft kept that
  // checkout from being removed, so its threads and branch were left alone too.
  expect([git(repo, 'branch', '--list', 'tdl/*'), readFileSync(join(kept.path, 'draft.txt'), 'utf8')]).toEqual([
    '+ tdl/kept',
    'unsaved',
  ]);
  // Whose agent wanted it keeps its conversation.
  expect(moveThreadIntoScope).toHaveBeenCalledExactlyOnceWith('p', 'asks', 'default');
  expect(deleteThreadsInScope).toHaveBeenCalledExactlyOnceWith('p', gone.target.scopeBucketId);

  // A full disk cuts it short as well, and the app goes on.
  const target = (await create('Full')).target;
  const into = { projectId: 'p', scopeBucketId: 'default' };
  // Fails only once, so the same call succeeds during recovery. The note is this process's own,
  // which recovery treats as left over.
  deleteThreadsInScope.mockRejectedValueOnce(new Error('database or disk is full'));
  const { confirmationId } = await service.mergePreflight(target, into, 'merge-delete');
  await expect(service.confirmMerge(target, into, 'merge-delete', confirmationId)).rejects.toThrow('disk is full');
  await service.recover(['p']);
  expect([rootOf(target), readdirSync(scopeFolder)]).toEqual([undefined, ['kept']]);
});
