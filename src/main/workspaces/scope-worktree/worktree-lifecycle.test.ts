/*
 * Runs the worktree service against git repositories on disk and checks what is left of folders,
 * branches and scopes afterwards. A test creates scopes through its own fixture, puts files,
 * commits or damage into their checkouts, asks for a preflight and hands the confirmationId from
 * it to the matching confirm call. A token counts once, even where the confirm call refuses, so a
 * new preflight comes before another attempt. State within a test builds up from step to step, so
 * the order of the blocks matters. The last test leaves the tokens aside and breaks one checkout
 * again and again to see it repaired.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import type { Work } from '../../../lib/types/work.ts';
import { followNotices } from '../../storage/unheard-notices.ts';
import type { ScopeThreads } from './scope-threads.ts';
import { GIT_TEST_TIMEOUT, worktreeFixture } from './worktree-fixture.ts';

vi.setConfig(GIT_TEST_TIMEOUT);

/**
 * Has no threadId, so it stands for work that belongs to no conversation.
 */
const SERVER: Work = { kind: 'server', name: 'npm run dev', endsWith: 'app' };
const STALE = 'Confirmation token is stale; run preflight again';

test('detaching takes the checkout away and keeps scope and branch, but no work that the user did not see', async () => {
  const goingOn: Work[] = [];
  // Hands out a copy on each call, because the measurement keeps the array that it gets. With a
  // shared array, a later push would also show up in the confirmed measurement and would not count
  // as new.
  await using fixture = await worktreeFixture({ workIn: () => [...goingOn] });
  const { repo, git, commit, service, create, rootOf, scopeFolder } = fixture;
  const { target, path } = await create('Work');
  // With this setting a plain git status leaves out untracked files. The preflight has to list
  // new.txt all the same.
  git(repo, 'config', 'status.showUntrackedFiles', 'no');
  commit(path, 'b.txt', 'two');
  git(path, 'mv', 'a.txt', 'renamed.txt');
  writeFileSync(join(path, 'new.txt'), 'x');
  const preflight = await service.preflight('detach', target);
  expect(preflight).toMatchObject({
    action: 'detach',
    dirtyFiles: ['renamed.txt', 'untracked: new.txt'],
    unpushedCommits: 1,
    branchOwnedByWorktree: true,
    hasActiveProcesses: false,
  });
  expect(preflight.confirmationId).toMatch(/^[0-9a-f]{32}$/);

  // The refusal comes after the token was taken, so the forced attempt with the same token below
  // is already stale.
  await expect(service.confirmDetach(target, preflight.confirmationId)).rejects.toThrow(
    'confirm the forced detach first',
  );
  await expect(service.confirmDetach(target, preflight.confirmationId, true)).rejects.toThrow(STALE);
  // The token of another action is used up as well.
  const { confirmationId: other } = await service.preflight('delete-scope', target);
  await expect(service.confirmDetach(target, other, true)).rejects.toThrow(
    'Confirmation token was for delete-scope, not detach',
  );
  // Even the action for which this token was minted can't use it any more, because the wrong call
  // before has spent it.
  await expect(service.confirmDeleteScope(target, other, false)).rejects.toThrow(STALE);

  // More work since the user looked, even in a file that was on the list, or somebody who has just begun.
  for (const change of [
    () => writeFileSync(join(path, 'new.txt'), 'much more'),
    () => writeFileSync(join(path, 'newer.txt'), ''),
    () => commit(path, 'c.txt', 'three'),
    () => goingOn.push(SERVER),
    () => goingOn.push({ kind: 'agent', name: 'Another', threadId: 'other', endsWith: 'app' }),
  ]) {
    // The changes add up over the rounds, so a new preflight takes in the earlier ones and just
    // the latest counts as new. In the fourth round the confirmed list of work is empty and the
    // server is new. In the fifth the server is known, but the agent's thread is not.
    const { confirmationId } = await service.preflight('detach', target);
    change();
    await expect(service.confirmDetach(target, confirmationId, true)).rejects.toThrow(STALE);
  }
  expect(readFileSync(join(path, 'new.txt'), 'utf8')).toBe('much more');

  // A lock makes git refuse a plain removal, and the confirmed detach has to get past it.
  git(repo, 'worktree', 'lock', path);
  // Enough files to show that the measured list is not cut short.
  for (let file = 0; file < 250; file += 1) writeFileSync(join(path, `${file}.txt`), '');
  const { confirmationId, work, dirtyFiles } = await service.preflight('detach', target);
  expect(work).toEqual(goingOn);
  expect(dirtyFiles.length).toBeGreaterThanOrEqual(250);
  // The server and the agent are still at work, but this preflight named them, so they are no
  // reason to refuse.
  await service.confirmDetach(target, confirmationId, true);
  expect(rootOf(target)).toEqual({ kind: 'project' });
  expect(readdirSync(scopeFolder)).toEqual([]);
  expect(git(repo, 'worktree', 'list')).not.toContain('tdl/work');
  // The commit made in the checkout can still be read from the branch in the project's repository,
  // so a detach loses nothing that was committed.
  expect(git(repo, 'show', 'tdl/work:c.txt')).toBe('three');
});

test('what git ignores is asked about or moves to the project, which loses nothing by it', async () => {
  await using fixture = await worktreeFixture();
  const { repo, service, create } = fixture;
  const write = (folder: string, files: Record<string, string>) => {
    for (const [name, text] of Object.entries(files)) {
      // Joining with '..' gives the folder that holds the file. For '.env.local' that is the
      // checkout itself, for 'data/shop.db' it is data.
      mkdirSync(join(folder, name, '..'), { recursive: true });
      writeFileSync(join(folder, name), text);
    }
  };
  write(repo, {
    '.git/info/exclude': '.tdl\n.env*\n*.db\nnode_modules\n',
    '.env': 'KEY=shared',
    '.tdl/designs/landing/index.html': "the project's",
    '.tdl/tmp/log': 'old',
    '.tdl/work/fix-it/plan.md': 'begun',
  });
  const { target, path } = await create('Work');
  // A new checkout has nothing at stake, so whatever the next preflight lists comes from the files
  // written below.
  expect((await service.preflight('detach', target)).dirtyFiles).toEqual([]);
  write(path, {
    '.env.local': 'KEY=only here',
    'data/shop.db': 'orders',
    'node_modules/.package-lock.json': '{}',
    'node_modules/x/index.js': '',
    '.tdl/designs/landing/index.html': "the scope's",
    '.tdl/designs/shop/index.html': 'new',
    '.tdl/tmp/log': 'new',
    '.tdl/work/fix-it/plan.md': 'done',
  });
  const moved: unknown[] = [];
  // Sorted because the test doesn't rely on the order of the moves. The project id goes in front,
  // and one flat list then also shows that the listener ran once.
  service.scratchMoved.add((projectId, moves) => void moved.push(projectId, ...moves.map(({ to }) => to).toSorted()));
  const { dirtyFiles, confirmationId } = await service.preflight('detach', target);
  // The contents of node_modules and .tdl are left out of the list, and an ignored folder is told
  // by its name alone, not file by file.
  expect(dirtyFiles).toEqual(['.env.local (ignored by git)', 'data/ (ignored by git)']);
  await expect(service.confirmDetach(target, confirmationId)).rejects.toThrow('confirm the forced detach first');
  await service.confirmDetach(target, (await service.preflight('detach', target)).confirmationId, true);
  // A name that the project already has gets a number: landing exists there, so the scope's
  // becomes landing-2, and log becomes log-2. The shop folder is new and keeps its name. The plan
  // is the exception, as the scope's file takes the plain name.
  expect(moved).toEqual([
    'p',
    '.tdl/designs/landing-2',
    '.tdl/designs/shop',
    '.tdl/tmp/log-2',
    '.tdl/work/fix-it/plan.md',
  ]);
  const plans = ['plan.md', 'plan-2.md'].map((name) => readFileSync(join(repo, '.tdl/work/fix-it', name), 'utf8'));
  // The scope's plan.md says 'done' and stands first. The project's older 'begun' was not
  // overwritten but stepped aside to plan-2.md.
  expect(plans).toEqual(['done', 'begun']);
  expect(
    ['landing', 'landing-2', 'shop'].map((name) => readFileSync(join(repo, `.tdl/designs/${name}/index.html`), 'utf8')),
  ).toEqual(["the project's", "the scope's", 'new']);
});

test("what git can't tell is never nothing to lose", async () => {
  await using fixture = await worktreeFixture();
  const { git, commit, service, create, rootOf } = fixture;
  const broken = await create('Broken');
  writeFileSync(join(broken.path, 'work.txt'), 'x');
  // In a linked worktree .git is a file that points to the repository. Without it git can't answer
  // for this folder, though work.txt is still in it.
  rmSync(join(broken.path, '.git'));
  const { dirtyFiles } = await service.lifecycleSnapshot(broken.target);
  // The failed check is itself an entry of the list. An empty list would let the unforced removal
  // below go through.
  expect(dirtyFiles).toEqual([expect.stringMatching(/^uncommitted work could not be checked/)]);
  await expect(
    service.confirmRemoveWorktree(
      broken.target,
      (await service.preflight('remove-worktree', broken.target)).confirmationId,
    ),
  ).rejects.toThrow('Refusing to remove a worktree with dirty or unpushed work');
  expect(existsSync(join(broken.path, 'work.txt'))).toBe(true);
  // The user can still decide to let it go.
  await service.confirmRemoveWorktree(
    broken.target,
    (await service.preflight('remove-worktree', broken.target)).confirmationId,
    true,
  );
  expect(existsSync(broken.path)).toBe(false);
  // Removing a worktree takes the scope along, unlike a detach, after which the root is of kind
  // 'project'.
  expect(rootOf(broken.target)).toBeUndefined();

  const loose = await create('Loose');
  git(loose.path, 'checkout', '-q', '--detach');
  // The file is itself called HEAD. Git finds that name ambiguous between a revision and a path
  // unless the command separates the two, so the count of commits must not stumble over it.
  commit(loose.path, 'HEAD', 'on no branch');
  writeFileSync(join(loose.path, 'work.txt'), 'x');
  // First, as a long list is told by its beginning.
  expect((await service.lifecycleSnapshot(loose.target)).dirtyFiles).toEqual([
    'commits on no branch: 1',
    'untracked: work.txt',
  ]);

  // A folder that is gone has nothing left, and its scope can go.
  const gone = await create('Gone');
  rmSync(gone.path, { recursive: true });
  expect(await service.lifecycleSnapshot(gone.target)).toMatchObject({ dirtyFiles: [], unpushedCommits: 0 });
  // Deleting the branch needs no folder to be there: the checkout counts as removed, and scope and
  // branch follow.
  await service.confirmDeleteBranch(
    gone.target,
    (await service.preflight('delete-branch', gone.target)).confirmationId,
  );
  expect(git(fixture.repo, 'branch', '--list', 'tdl/gone')).toBe('');
});

test('commits in a submodule that no remote has are told before they go with the checkout, and pushed ones keep nothing', async () => {
  await using fixture = await worktreeFixture();
  const { folder, git, commit, service, create } = fixture;
  const { target, path } = await create('Icons');
  const remote = join(folder, 'remote.git');
  // From here on origin is a bare path inside the fixture's folder, so a push really makes commits
  // count as pushed.
  git(path, 'remote', 'set-url', 'origin', remote);
  // Git refuses to clone a submodule over the file protocol by default, so the setting is given
  // for this one command.
  const add = '-c protocol.file.allow=always submodule add -q -b main'.split(' ');
  git(path, ...add, remote, 'libs/brand');
  git(path, 'commit', '-qm', 'With the brand');
  git(path, 'push', '-q', 'origin', 'HEAD');
  const brand = join(path, 'libs/brand');
  git(brand, 'config', 'user.name', 'Test');
  git(brand, 'config', 'user.email', 'test@example.invalid');
  const atStake = async () => (await service.preflight('detach', target)).dirtyFiles;
  // Both the checkout's commit and the submodule's are on the remote, so the submodule alone puts
  // nothing at stake.
  expect(await atStake()).toEqual([]);
  commit(brand, 'icon.svg', 'drawn');
  // The outer repository records just the id of the submodule's commit. Pushing that record does
  // not push the commit, so the next list names libs/brand although the outer branch is fully
  // pushed.
  git(path, 'commit', '-qam', 'With the icon');
  git(path, 'push', '-q', 'origin', 'HEAD');
  expect(await atStake()).toEqual(['libs/brand (1 commit that is not pushed)']);
  const project = { projectId: 'p', scopeBucketId: 'default' };
  // They stay where they are while the scope does.
  expect((await service.mergePreflight(target, project, 'merge-keep')).dirtyFiles).toEqual([]);

  // The commit goes to a branch of another name. It is enough that the remote has it somewhere.
  git(brand, 'push', '-q', 'origin', 'HEAD:icons');
  const { confirmationId } = await service.preflight('detach', target);
  // Not forced, since nothing is at stake any more. The checkout has to go even though it still
  // holds a submodule.
  await service.confirmDetach(target, confirmationId);
  expect(existsSync(path)).toBe(false);
});

test('a repository that an agent began in a checkout is told before it goes with that, and so is what it ignores', async () => {
  await using fixture = await worktreeFixture();
  const { git, commit, service, create } = fixture;
  const { target, path } = await create('Site');
  const app = join(path, 'app');
  // The new repository has no remote, so its one commit exists nowhere but in this folder.
  git(path, 'init', '-q', '-b', 'main', app);
  git(app, 'config', 'user.name', 'Test');
  git(app, 'config', 'user.email', 'test@example.invalid');
  commit(app, '.gitignore', '.env');
  writeFileSync(join(app, '.env'), 'KEY=1');
  // Git takes none of its files in, and only notes its commit.
  git(path, 'add', 'app');
  git(path, 'commit', '-qm', 'Begin the site');
  // The outer repository can't see into app, so the measurement has to look there itself. It finds
  // the commit and also the .env that app's own .gitignore hides.
  expect((await service.preflight('detach', target)).dirtyFiles).toEqual([
    'app (1 commit that is not pushed)',
    'app/.env (ignored by git)',
  ]);
});

test('a scope goes with its checkout and, if wanted, its branch; its threads are settled in between', async () => {
  const ended: [string, boolean][] = [];
  await using fixture = await worktreeFixture({
    // Notes whether the folder was still there at the call, which shows below that processes are
    // ended once and before the removal.
    endProcessesIn: async (folder) => void ended.push([folder, existsSync(folder)]),
  });
  const { repo, git, commit, service, create, rootOf } = fixture;
  const { target, path } = await create('Old');
  commit(path, 'b.txt', 'two');
  const seen: unknown[] = [];
  // There is a commit that is not pushed, yet nothing has to be forced: for this action the token
  // of an up-to-date preflight is enough. The flag after it asks for the branch to go too.
  await service.confirmDeleteScope(target, (await service.preflight('delete-scope', target)).confirmationId, true, {
    fate: 'move',
    settle: async () => void seen.push(existsSync(path), rootOf(target)?.kind),
  });
  expect(ended).toEqual([[path, true]]);
  // When the threads are settled the checkout is gone but the scope still has its root. A removal
  // that fails would not have reached them.
  expect(seen).toEqual([false, 'worktree']);
  expect(rootOf(target)).toBeUndefined();
  expect(git(repo, 'branch', '--list', 'tdl/old')).toBe('');

  const one = await create('One');
  const two = await create('Two');
  writeFileSync(join(two.path, 'x.txt'), '');
  const all = { projectId: 'p', scopeBucketId: 'default' };
  const preflight = await service.preflight('delete-project-worktrees', all);
  // With more than one worktree the files carry the name of their scope. One has nothing to lose
  // and gives no entry.
  expect(preflight.dirtyFiles).toEqual(['Two: untracked: x.txt']);
  await service.confirmDeleteProjectWorktrees('p', preflight.confirmationId);
  expect([one, two].map(({ path: folder }) => existsSync(folder))).toEqual([false, false]);
  // The scopes outlive their checkouts and work in the project's folder again.
  expect([one, two].map((each) => rootOf(each.target)?.kind)).toEqual(['project', 'project']);
});

test('whoever wanted a branch deleted with its scope hears that git has kept it', async () => {
  const heard: string[] = [];
  // The push gives the new length, so the follower answers true for each message.
  followNotices(({ message }) => heard.push(message) > 0);
  await using fixture = await worktreeFixture();
  const { repo, git, service, create, rootOf } = fixture;
  const { target, path } = await create('Old');
  git(path, 'switch', '-qc', 'another');
  // Git refuses to delete a branch that is checked out. The scope's own checkout has left tdl/old,
  // but the project's folder now holds it.
  git(repo, 'switch', '-q', 'tdl/old');
  // Does not reject: the scope is deleted all the same, and the kept branch is told by a notice.
  await service.confirmDeleteScope(target, (await service.preflight('delete-scope', target)).confirmationId, true);
  expect(rootOf(target)).toBeUndefined();
  expect(heard).toEqual([
    expect.stringMatching(/^Old is deleted, but its branch tdl\/old is still there\. .*annot delete branch/),
  ]);

  const renamed = await create('Renamed');
  // No branch has the recorded name tdl/renamed any more. A branch that is gone already is no
  // failure, so the count of notices below stays at one.
  git(renamed.path, 'branch', '-m', 'better');
  const { confirmationId } = await service.preflight('delete-scope', renamed.target);
  await service.confirmDeleteScope(renamed.target, confirmationId, true);
  expect(heard).toHaveLength(1);
});

test('a merge replaces no ignored file, also where the project is a folder of its repository', async () => {
  await using fixture = await worktreeFixture();
  const { repo, git, commit, service, create, project } = fixture;
  // Set before the scope is made. The project's folder then lies one level below the root of the
  // repository, and paths from git start at that root.
  project.path = join(repo, 'app');
  mkdirSync(project.path);
  commit(repo, '.gitignore', '.env');
  const { target, path } = await create('Keys');
  mkdirSync(join(path, 'app'));
  writeFileSync(join(path, 'app/.env'), 'theirs');
  // Forced, as .gitignore covers the file. The scope's branch now tracks a path that the project's
  // folder holds as an ignored file.
  git(path, 'add', '-f', 'app/.env');
  git(path, 'commit', '-qm', 'By accident');
  writeFileSync(join(project.path, '.env'), 'mine');
  const request = [target, { projectId: 'p', scopeBucketId: 'default' }, 'merge-keep'] as const;
  const { confirmationId } = await service.mergePreflight(...request);
  // Git by itself treats ignored files as expendable and would overwrite this one during the
  // merge, so the service has to find it first. The message names the path from the repository's
  // root.
  await expect(service.confirmMerge(...request, confirmationId)).rejects.toThrow('track here: app/.env');
  expect(readFileSync(join(project.path, '.env'), 'utf8')).toBe('mine');
});

test('a scope is merged into the project or another scope, and conflicts remove nothing', async () => {
  const threads: string[] = [];
  let work: Work[] = [SERVER, { kind: 'agent', name: 'Busy', endsWith: 'app' }];
  // Stands in for the conversations. Just deleting and moving out leave a trace in threads, and
  // the set of two ids is where the threadCount of 2 below comes from.
  const scopeThreads: ScopeThreads = {
    scopeOwnedThreads: async () => [{ id: 't' }],
    threadsGoingWithScope: async () => new Set(['own', 'worker']),
    rememberedFolders: async () => new Set(),
    deleteThreadsInScope: async () => void threads.push('deleted'),
    moveThreadsOutOfScope: async () => void threads.push('moved'),
    moveThreadIntoScope: async () => {},
  };
  await using fixture = await worktreeFixture({ scopeThreads, workIn: () => work });
  const { repo, git, commit, service, create, rootOf } = fixture;
  const project = { projectId: 'p', scopeBucketId: 'default' };
  const done = await create('Done');
  writeFileSync(join(done.path, 'b.txt'), 'never committed');
  // With no commits to bring over, the merge is reported as up to date. Neither the untracked file
  // nor the agent at work holds it up.
  const empty = await service.mergePreflight(done.target, project, 'merge-keep');
  expect(empty).toMatchObject({ newCommits: 0, dirtyFiles: ['untracked: b.txt'] });
  expect(await service.confirmMerge(done.target, project, 'merge-keep', empty.confirmationId)).toMatchObject({
    upToDate: true,
  });
  commit(done.path, 'b.txt', 'two');
  // Nothing would hold its commits there once its branch is gone.
  git(repo, 'switch', '--detach', '-q');
  await expect(service.mergePreflight(done.target, project, 'merge-delete')).rejects.toThrow('is not on a branch');
  git(repo, 'switch', '-q', 'main');

  const preflight = await service.mergePreflight(done.target, project, 'merge-move-to-default');
  expect(preflight).toMatchObject({
    sourceBranch: 'tdl/done',
    targetBranch: 'main',
    threadCount: 2,
    newCommits: 1,
    unpushedCommits: 1,
    hasActiveProcesses: true,
    dirtyFiles: [],
  });
  // A file that was not there at the preflight makes the token stale, and the next check shows
  // that the merge had not begun.
  writeFileSync(join(done.path, 'late.txt'), 'not committed');
  await expect(
    service.confirmMerge(done.target, project, 'merge-move-to-default', preflight.confirmationId),
  ).rejects.toThrow(STALE);
  expect(existsSync(join(repo, 'b.txt'))).toBe(false);
  rmSync(join(done.path, 'late.txt'));
  const again = await service.mergePreflight(done.target, project, 'merge-move-to-default');
  // A token counts for one way of merging. Confirmed as merge-keep, it is refused although source
  // and target are the same.
  await expect(service.confirmMerge(done.target, project, 'merge-keep', again.confirmationId)).rejects.toThrow(
    'does not match the requested merge',
  );
  await expect(service.mergePreflight(done.target, done.target, 'merge-keep')).rejects.toThrow('into itself');

  // The preflight lists Busy, so the token is not stale. A merge that takes the scope away still
  // waits for its agent.
  const early = await service.mergePreflight(done.target, project, 'merge-move-to-default');
  await expect(
    service.confirmMerge(done.target, project, 'merge-move-to-default', early.confirmationId),
  ).rejects.toThrow('“Busy” is at work in this scope');
  expect([existsSync(join(repo, 'b.txt')), (await service.health(done.target)).category]).toEqual([false, 'healthy']);
  // A server alone does not stop the merge that removes the scope. The agent did.
  work = [SERVER];
  const { confirmationId } = await service.mergePreflight(done.target, project, 'merge-move-to-default');
  expect(await service.confirmMerge(done.target, project, 'merge-move-to-default', confirmationId)).toEqual({
    merged: true,
    conflicted: [],
  });
  expect(readFileSync(join(repo, 'b.txt'), 'utf8')).toBe('two');
  // After the merge the threads were moved once, and checkout, scope and branch are gone.
  expect([threads, existsSync(done.path), rootOf(done.target), git(repo, 'branch', '--list', 'tdl/done')]).toEqual([
    ['moved'],
    false,
    undefined,
    '',
  ]);

  const clean = await create('Clean');
  commit(clean.path, 'a.txt', 'committed');
  expect(await service.lifecycleSnapshot(clean.target)).toMatchObject({ soleCommits: 1 });
  // A second branch at the same commit is enough for soleCommits to fall from 1 to 0, while the
  // commits still count as not pushed.
  git(repo, 'branch', 'copy', 'tdl/clean');
  const { unpushedCommits, soleCommits } = await service.lifecycleSnapshot(clean.target);
  expect([unpushedCommits > 0, soleCommits]).toEqual([true, 0]);
  writeFileSync(join(repo, 'a.txt'), 'being edited');
  const atWork = (name: string, threadId: string): Work => ({ kind: 'agent', name, threadId, endsWith: 'app' });
  // The thread 'task' is not among those that go with the scope, 'own' and 'worker', so its agent
  // blocks the merge.
  work = [atWork('A task', 'task')];
  const shared = await service.mergePreflight(clean.target, project, 'merge-delete');
  await expect(service.confirmMerge(clean.target, project, 'merge-delete', shared.confirmationId)).rejects.toThrow(
    '“A task” is at work in this scope',
  );
  // The thread 'worker' goes with the scope, so its agent is no obstacle. The merge gets as far as
  // git, which refuses because of the edited a.txt in the project.
  work = [atWork('A worker', 'worker')];
  const over = await service.mergePreflight(clean.target, project, 'merge-delete');
  await expect(service.confirmMerge(clean.target, project, 'merge-delete', over.confirmationId)).rejects.toThrow(
    /could not start: .*local changes.*a\.txt/s,
  );
  expect([readFileSync(join(repo, 'a.txt'), 'utf8'), existsSync(clean.path), threads]).toEqual([
    'being edited',
    true,
    ['moved'],
  ]);
  // Whoever settles the conflicts of a stash must not believe that the scope is merged then.
  git(repo, 'stash', '-q');
  commit(repo, 'a.txt', 'newer');
  // Leaves a.txt unmerged without a merge in progress, and the helper throws because git reports
  // the conflict as a failure. The service must answer with an error here, not with a list of
  // conflicts.
  expect(() => git(repo, 'stash', 'pop')).toThrow('stash pop');
  const beside = await service.mergePreflight(clean.target, project, 'merge-keep');
  await expect(service.confirmMerge(clean.target, project, 'merge-keep', beside.confirmationId)).rejects.toThrow(
    /could not start: .*unmerged files/s,
  );
  git(repo, 'reset', '-q', '--hard');

  const into = await create('Into');
  const clash = await create('Clash');
  commit(into.path, 'a.txt', 'theirs');
  commit(clash.path, 'a.txt', 'ours');
  const merge = await service.mergePreflight(clash.target, into.target, 'merge-delete');
  expect(merge.targetBranch).toBe('tdl/into');
  // Both scopes changed a.txt, so the merge stops halfway in Into. Although merge-delete was asked
  // for, the source keeps its checkout, branch and threads.
  expect(await service.confirmMerge(clash.target, into.target, 'merge-delete', merge.confirmationId)).toEqual({
    merged: false,
    conflicted: ['a.txt'],
  });
  expect(rootOf(clash.target)?.kind).toBe('worktree');
  expect(readFileSync(join(clash.path, 'a.txt'), 'utf8')).toBe('ours');
  // The preflight still works, but Into holds the unfinished merge from above, so confirming is
  // refused.
  const late = await service.mergePreflight(clash.target, into.target, 'merge-keep');
  await expect(service.confirmMerge(clash.target, into.target, 'merge-keep', late.confirmationId)).rejects.toThrow(
    'another merge is in progress',
  );
  expect(threads).toEqual(['moved']);

  // Such as one that wants each commit signed off.
  const signed = await create('Signed');
  commit(signed.path, 'd.txt', 'four');
  // Now both sides have a commit of their own and git must write a merge commit. A fast-forward
  // would make none, and the hook would not run.
  commit(repo, 'e.txt', 'five');
  const hook = join(repo, '.git/hooks/commit-msg');
  // Written after both commits, as it would refuse them as well. Git skips a hook that is not
  // executable, hence the mode.
  writeFileSync(hook, '#!/bin/sh\necho "sign it off"; exit 1\n', { mode: 0o755 });
  const refused = await service.mergePreflight(signed.target, project, 'merge-keep');
  await expect(
    service.confirmMerge(signed.target, project, 'merge-keep', refused.confirmationId, true),
  ).rejects.toThrow(/waits .* committed there: .*sign it off/s);
  rmSync(hook);
  // The refused merge was left waiting in the project. An ordinary commit finishes it, and then
  // the scope has nothing new to bring.
  git(repo, 'commit', '-qm', 'Signed off');
  expect((await service.mergePreflight(signed.target, project, 'merge-keep')).newCommits).toBe(0);
});

test('a scope is merged also where a tag has the name of its branch, and conflicts with what is not committed there are told', async () => {
  await using fixture = await worktreeFixture();
  const { repo, git, commit, service, create } = fixture;
  const into = { projectId: 'p', scopeBucketId: 'default' };
  const scope = await create('Done');
  // Git resolves a short name to a tag before a branch. The tag stays at the starting commit, so a
  // merge by the short name would bring nothing, and b.txt would be missing.
  git(repo, 'tag', scope.root.branch);
  const merge = async () => {
    const { confirmationId } = await service.mergePreflight(scope.target, into, 'merge-keep');
    return service.confirmMerge(scope.target, into, 'merge-keep', confirmationId);
  };
  commit(scope.path, 'b.txt', 'two');
  expect(await merge()).toEqual({ merged: true, conflicted: [] });
  expect(readFileSync(join(repo, 'b.txt'), 'utf8')).toBe('two');
  // Git now stashes uncommitted changes before a merge and puts them back afterwards. The merge
  // itself succeeds, and the conflict arises when 'mine' meets 'three'. That is why the last
  // result has merged true together with a conflicted file.
  git(repo, 'config', 'merge.autoStash', 'true');
  writeFileSync(join(repo, 'b.txt'), 'mine');
  commit(scope.path, 'b.txt', 'three');
  expect(await merge()).toEqual({ merged: true, conflicted: ['b.txt'] });
});

test('every kind of broken checkout is told apart and repaired without losing a file', async () => {
  await using fixture = await worktreeFixture();
  const { folder, repo, git, commit, service, create, rootOf, scopeFolder } = fixture;
  const { target, path } = await create('Fix');
  commit(path, 'b.txt', 'two');
  const category = async () => (await service.health(target)).category;
  // Each entry breaks a healthy checkout and names the category expected for it. Where a checkout
  // is moved elsewhere, the category depends on what stands at its old path: nothing gives
  // 'missing', a folder gives 'path-mismatch'.
  const breakages: [string, () => void][] = [
    ['missing', () => rmSync(path, { recursive: true })],
    ['missing', () => git(repo, 'worktree', 'move', path, join(folder, 'elsewhere'))],
    ['locked', () => git(repo, 'worktree', 'lock', path)],
    ['branch-mismatch', () => git(path, 'checkout', '-qb', 'other')],
    ['prunable', () => rmSync(join(path, '.git'))],
    ['unregistered', () => rmSync(git(path, 'rev-parse', '--absolute-git-dir'), { recursive: true })],
    [
      'path-mismatch',
      () => {
        // Git knows the checkout at the other place, while an empty folder stands where it
        // belongs.
        git(repo, 'worktree', 'move', path, join(folder, 'elsewhere'));
        mkdirSync(path);
      },
    ],
    [
      'path-mismatch',
      () => {
        // Here the files are back at their place, but git's record still points to the other one.
        git(repo, 'worktree', 'move', path, join(folder, 'elsewhere'));
        renameSync(join(folder, 'elsewhere'), path);
      },
    ],
  ];
  for (const [expected, breakIt] of breakages) {
    // Written anew in each round, since the first breakage deletes the folder with the draft in
    // it.
    writeFileSync(join(path, 'draft.txt'), 'unsaved');
    breakIt();
    expect(await category()).toBe(expected);
    expect(await service.repair(target), expected).toEqual({ category: 'healthy', expectedPath: path });
    // The draft may be missing just where the breakage itself deleted it. In the other rounds it
    // must be the sole change, so b.txt does not appear as modified after git's own record was
    // rebuilt.
    expect(git(path, 'status', '--porcelain')).toBe(existsSync(join(path, 'draft.txt')) ? '?? draft.txt' : '');
    expect(readFileSync(join(path, 'b.txt'), 'utf8')).toBe('two');
    expect(git(path, 'branch', '--show-current')).toBe('tdl/fix');
  }
  expect(readFileSync(join(path, 'draft.txt'), 'utf8')).toBe('unsaved');
  // The repairs leave no spare copies beside the checkout.
  expect(readdirSync(scopeFolder)).toEqual(['fix']);

  git(repo, 'branch', '-m', 'tdl/fix', 'fixed');
  // The elements are evaluated from left to right: the category is read before the repair and the
  // root after it. The repair takes over the new branch name instead of bringing the old one back.
  expect([await category(), await service.repair(target), rootOf(target)]).toMatchObject([
    'branch-mismatch',
    { category: 'healthy' },
    { branch: 'fixed' },
  ]);

  rmSync(path, { recursive: true });
  // Git won't delete a branch that a registered worktree has checked out, even when its folder is
  // gone, so the registration goes first.
  git(repo, 'worktree', 'prune');
  git(repo, 'branch', '-D', 'fixed');
  await expect(service.repair(target)).rejects.toThrow('The managed branch fixed no longer exists');
});
