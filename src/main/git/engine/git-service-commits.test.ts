/*
 * Checks the history side of the service on real repositories: the log and its search, taking
 * files or whole commits out of a branch, and branches with their worktrees and submodules. The
 * tests repeat one pattern: try what must be refused, prove that nothing moved, remove the
 * obstacle and see the same call succeed. Each test has its own place, disposed of at its end, and
 * its steps depend on the state left by those before.
 */
import {
  appendFileSync,
  existsSync,
  globSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { expect, test, vi } from 'vitest';
import { isolateGit, repositories, TestRepository } from '../../../../test/support/git-repository.ts';
import { GitService } from './git-service.ts';

isolateGit();
vi.setConfig({ testTimeout: 90_000 });
const git = new GitService();

test('the log is paged and searched, and finds a commit by its hash', async () => {
  using place = repositories();
  const { repo } = place;
  // A repository without commits has an empty log, where `git log` itself ends with an error.
  expect(await git.log(repo.path)).toEqual([]);
  const first = repo.commit('Fix a.b', { a: '1' });
  const second = repo.commit('Fix axb', { a: '2' });
  // The caller names the commit that it means to amend. As the branch has moved on to `second`,
  // the older hash is refused.
  await expect(git.amend(repo.path, 'Fix a.b', first)).rejects.toThrow('is another one by now');
  // Messages are now stored in a Cyrillic code page instead of UTF-8, so the log must not take
  // their bytes for UTF-8.
  repo.git('config', 'i18n.commitEncoding', 'windows-1251');
  await git.amend(repo.path, 'Fix axb\r\n\r\nWhy\r\nи как', second);
  // Git separates the names at a commit with commas, and this tag has one inside.
  repo.git('tag', 'v1,2');
  // A page size of 0 still gives one commit. The message went in with Windows line ends and comes
  // back without them, divided into subject and body.
  expect(await git.log(repo.path, 0)).toMatchObject([
    {
      message: 'Fix axb',
      body: 'Why\nи как',
      author: 'Ada Lindqvist',
      parents: [first],
      refs: [
        { name: 'main', head: true },
        { name: 'v1,2', kind: 'tag' },
      ],
    },
  ]);
  // All three must find the first commit: by skipping one, by a search that ignores case and takes
  // the dot literally, or 'Fix axb' would match too, and by the start of its hash.
  for (const page of [
    git.log(repo.path, 5, 1),
    git.log(repo.path, 5, 0, 'A.B'),
    git.log(repo.path, 5, 0, first.slice(0, 8)),
  ]) {
    expect(await page).toMatchObject([{ hash: first }]);
  }
  // The code page has no 'œ' or 'é', both of which the next message needs.
  repo.git('config', '--unset', 'i18n.commitEncoding');
  const note = repo.commit('Ещё одна заметка: l’œuvre (été)', { a: '3' });
  // Searching forgives 'е' for 'ё', a straight apostrophe for a curly one, 'oe' for 'œ' and
  // missing accents, and it also works with the accents typed.
  for (const words of ['еще одна', 'ЗАМЕТКА', "l'oeuvre (ete)", 'Été'])
    expect(await git.log(repo.path, 5, 0, words), words).toMatchObject([{ hash: note }]);
});

test('commits that are not pushed are told apart, also on a branch without an upstream', async () => {
  using place = repositories();
  const { repo } = place;
  // A file named HEAD makes that word ambiguous to git, which then wants to be told whether a
  // revision or a path is meant.
  repo.commit('Start', { a: '1', HEAD: 'a file of that name' });
  const unpushed = async () => (await git.log(repo.path)).map((commit) => commit.unpushed ?? false);
  // Without a remote there is nowhere to push to, so nothing is marked.
  expect(await unpushed()).toEqual([false]);
  repo.git('init', '-q', '--bare', place.at('remote'));
  repo.git('remote', 'add', 'origin', place.at('remote'));
  // The remote exists but has no branch yet, which leaves every commit to be pushed.
  expect(await unpushed()).toEqual([true]);
  repo.git('push', '-q', 'origin', 'main');
  repo.git('checkout', '-q', '-b', 'topic');
  repo.commit('More', { a: '2' });
  // Newest first: 'More' is nowhere on the remote, while 'Start' got there with `main`.
  expect(await unpushed()).toEqual([true, false]);
  // What another branch of the remote has is still to be pushed to this one's.
  repo.git('push', '-q', 'origin', 'topic');
  expect(await unpushed()).toEqual([false, false]);
  repo.git('branch', '-q', '--set-upstream-to', 'origin/main');
  // The upstream takes precedence over the remote branch of the same name: `origin/topic` has
  // 'More', but `origin/main` doesn't.
  expect(await unpushed()).toEqual([true, false]);
});

test('files leave an old commit and stay in the working tree; all else is as it was', async () => {
  using place = repositories();
  const { repo } = place;
  repo.commit('Start', { edited: '1', removed: '1', other: '1' });
  // The commit edits, deletes and adds a file, and `other` is the part that has to stay in it. The
  // name with an accent and brackets would be quoted in git's output or read as a pattern.
  const target = repo.commit('Too much\n\nWith a body', { edited: '2', removed: null, 'né [w]': 'new', other: '2' });
  // This commit must be written anew on top of the changed one. Its other author, old date and
  // time zone would show if any of that were replaced.
  repo.git(
    'commit',
    '-q',
    '--allow-empty',
    '-m',
    'Later',
    '--author=Bo <bo@example.invalid>',
    '--date=2020-01-02T03:04:05+02:00',
  );
  repo.write({ other: '3' });
  repo.git('add', 'other');
  const stamps = () => repo.git('log', '--format=%an %ae %aI %cn %cI %B');
  const before = stamps();
  await git.removeCommitChanges(repo.path, target, ['edited', 'removed', 'né [w]']);
  // The index matches the rewritten commits and the disk was left alone: the edit is unstaged, the
  // deleted file is missing, and the added one is untracked. `other` keeps its staged edit.
  expect(repo.status()).toEqual([' M edited', 'M  other', ' D removed', '?? "né [w]"']);
  expect(repo.git('show', '--name-only', '--format=', 'HEAD^')).toBe('other');
  // Names, dates and messages are equal for the committer as well, whose date git would normally
  // renew.
  expect(stamps()).toBe(before);
  expect(repo.git('reflog', '-1', '--format=%gs', 'main')).toContain(
    `Reroruv: drop edited, removed, né [w] from ${target.slice(0, 7)}`,
  );
});

test('what can’t leave a commit exactly changes nothing', async () => {
  using place = repositories();
  const { repo } = place;
  repo.commit('Start', { old: 'a\nb\nc\n', place: 'a file' });
  repo.git('checkout', '-qb', 'side');
  const foreign = repo.commit('Foreign', { f: '' });
  repo.git('checkout', '-q', 'main');
  // The file makes room for a folder of the same name, so taking `place` out of the commit would
  // need the spot where `place/x` now is.
  repo.write({ place: null });
  const target = repo.commit('Target', {
    old: null,
    new: 'a\nb\nc\n',
    again: '1',
    staged: '1',
    fine: '1',
    'place/x': 'x',
  });
  const later = repo.commit('Later', { again: '2' });
  repo.write({ staged: '2' });
  repo.git('add', 'staged');
  // Each row is refused for a reason of its own. A rename is known by its new name, so `old`
  // counts as not changed by the commit at all.
  for (const [hash, path, refusal] of [
    [foreign, 'f', 'Only a commit on the current branch can be rewritten'],
    [target, 'old', 'That commit does not change old'],
    [target, 'new', 'new was renamed in that commit, so it cannot be taken out of it'],
    [target, 'again', `A later commit (${later.slice(0, 7)}) also changes again; take it out of that commit first`],
    [target, 'staged', 'staged has a staged edit'],
    [target, 'place', 'That would remove place/x too'],
  ] as const) {
    await expect(git.removeCommitChanges(repo.path, hash, [path])).rejects.toThrow(refusal);
  }
  repo.write({ '.git/index.lock': '' });
  // `fine` has no other obstacle, so the lock is what stops this one.
  await expect(git.removeCommitChanges(repo.path, target, ['fine'])).rejects.toThrow('index.lock');
  // After seven refusals the branch is still on its last commit, and the staged edit is as it was.
  expect([repo.git('rev-parse', 'HEAD'), repo.status()]).toEqual([later, ['M  staged']]);
});

test('a commit is deleted, or the branch stays as it was', async () => {
  using place = repositories();
  const { repo } = place;
  const root = repo.commit('Start', { a: '1\n' });
  repo.git('checkout', '-qb', 'side');
  repo.commit('Foreign', { f: '1' });
  const foreign = repo.commit('More foreign', { f: '2' });
  repo.git('checkout', '-q', 'main');
  const needed = repo.commit('Needed', { a: '2\n' });
  const spare = repo.commit('Spare', { b: '' });
  const tip = repo.commit('Builds on it', { a: '3\n' });
  // The first commit has no parent to continue from, and the other one is not on this branch.
  for (const hash of [root, foreign])
    await expect(git.deleteCommit(repo.path, hash)).rejects.toThrow('could not start, so nothing was changed');
  // 'Builds on it' turns '2\n' into '3\n'. Without the commit that wrote '2\n' the file has '1\n',
  // and the change does not apply.
  await expect(git.deleteCommit(repo.path, needed)).rejects.toThrow('stopped on a conflict in the commits after it');
  await expect(git.rebaseAction(repo.path, 'continue')).rejects.toThrow(
    'Resolve and stage the remaining conflicted file',
  );
  // Staging settles the conflict but does not end the rebase. The hash given to `amend` is the
  // current one, so the rebase alone is the reason for the refusal.
  repo.git('add', 'a');
  const last = repo.git('rev-parse', 'HEAD');
  await expect(git.amend(repo.path, 'Spare', last)).rejects.toThrow('A rebase is under way, so nothing was amended');
  expect(await git.abortRebase(repo.path)).toMatchObject({ branch: 'main', conflictState: 'none', clean: true });
  // After the abort the branch is on the very commit from before, not on a copy of it.
  expect(repo.git('rev-parse', 'HEAD')).toBe(tip);
  await expect(git.rebaseAction(repo.path, 'skip')).rejects.toThrow(
    'Git could not skip the rebase, and no rebase is in progress any more',
  );
  repo.write({ a: 'dirty' });
  await expect(git.deleteCommit(repo.path, spare)).rejects.toThrow('needs a clean working tree');
  await git.reset(repo.path, 'hard');
  // `spare` added a file that no later commit touches, so the one after it applies without a
  // conflict.
  await git.deleteCommit(repo.path, spare);
  expect(repo.subjects()).toEqual(['Builds on it', 'Needed', 'Start']);
});

test('branches are listed with their remotes and worktrees, and a worktree with work keeps its branch', async () => {
  using place = repositories();
  const { repo, at } = place;
  repo.commit('Start', { a: '1' });
  repo.publish(at('remote.git'));
  // Newer versions of git keep such a remote, but add none.
  repo.git('config', 'remote.origin/mirror.url', at('remote.git'));
  // The tracking refs of this remote lie below those of `origin`. `origin/mirror/main` could be
  // read as branch `mirror/main` of `origin`, and the list has to assign it to the longer remote
  // name.
  repo.git('config', 'remote.origin/mirror.fetch', '+refs/heads/*:refs/remotes/origin/mirror/*');
  await git.fetch(repo.path);
  repo.git('remote', 'set-head', 'origin', 'main');
  expect(await git.getDefaultBranch(repo.path)).toBe('main');
  const tree = repo.worktree(at('tree'), 'feature');
  repo.commit('Ahead', { a: '2' });
  expect(await git.listBranches(repo.path)).toMatchObject([
    { name: 'feature', worktreePath: tree.path, upstream: null },
    { name: 'main', current: true, upstream: 'origin/main', ahead: 1 },
    { kind: 'remote', remote: 'origin', name: 'main' },
    { kind: 'remote', remote: 'origin/mirror', name: 'main' },
  ]);
  // A precision of -6 accepts a difference of up to 500,000 ms, a little over eight minutes.
  expect(await git.remoteUpdates(repo.path)).toMatchObject([
    { ref: 'origin/main', kind: 'push', at: expect.closeTo(Date.now(), -6) },
  ]);
  // This setting hides untracked files from a plain `git status`. The unsaved file has to be found
  // regardless.
  repo.git('config', 'status.showUntrackedFiles', 'no');
  tree.write({ unsaved: '' });
  const other = repo.worktree(at('disk'), 'other');
  // Moves a second checkout away, as if its disk were not connected. Git would regard its record
  // as stale and could prune it.
  renameSync(other.path, at('unplugged'));
  const { ctimeMs } = statSync(tree.path);
  // Even a forced deletion stops at uncommitted work.
  await expect(git.deleteBranch(repo.path, 'feature', true)).rejects.toThrow(`${tree.path} holds work`);
  // Whatever is at work there would lose its folder for a while.
  expect(statSync(tree.path).ctimeMs).toBe(ctimeMs);
  renameSync(at('unplugged'), other.path);
  // The checkout is back in its place and still knows its branch, so its record outlasted the
  // attempt on `feature`.
  expect(other.git('branch', '--show-current')).toBe('other');
  // Without its `.git` file the folder is no checkout any more. The branch can go, and the files
  // in the folder stay.
  rmSync(join(other.path, '.git'));
  await git.deleteBranch(repo.path, 'other', true);
  expect(existsSync(join(other.path, 'a'))).toBe(true);
  // An ignored file is not in `git status` either, but deleting the checkout would destroy its
  // only copy.
  tree.write({ unsaved: null, '.env': 'KEY=only here' });
  repo.write({ '.git/info/exclude': '.env\n.tdl\n' });
  await expect(git.deleteBranch(repo.path, 'feature')).rejects.toThrow(/nowhere else.*\.env$/);
  // With such a name, git can't be asked what the checkout holds.
  const settings = readFileSync(join(repo.path, '.git/config'));
  appendFileSync(join(repo.path, '.git/config'), Buffer.from('[filter "\xff"]\n\tclean = cat\n', 'latin1'));
  // A question that git can't answer must not pass for a checkout without work, hence a failure
  // and a kept folder.
  await expect(git.deleteBranch(repo.path, 'feature')).rejects.toThrow();
  expect(existsSync(join(tree.path, '.env'))).toBe(true);
  writeFileSync(join(repo.path, '.git/config'), settings);
  tree.write({ '.env': null, 'later.txt': 'x' });
  tree.git('add', '.');
  tree.git('commit', '-qm', 'Later');
  // The checkout itself is clean now; what stops the unforced deletion is a commit that no other
  // branch has.
  await expect(git.deleteBranch(repo.path, 'feature')).rejects.toThrow('not fully merged');
  expect(existsSync(tree.path)).toBe(true);
  tree.git('reset', '-q', '--hard', 'HEAD~');
  // `.tdl` is ignored as well, but unlike `.env` its content does not prevent the deletion further
  // down.
  tree.write({ '.tdl/tmp/log': 'x', '.tdl/.gitignore': '*\n' });
  // The service asks `workIn` what is running in the folder. Any answer but an empty list stands
  // for someone who would lose it.
  const busy = new GitService({ workIn: async () => [{ kind: 'agent', name: 'Parser', endsWith: 'app' }] });
  await expect(busy.deleteBranch(repo.path, 'feature')).rejects.toThrow('“Parser” is at work in the checkout');
  // The longer form of the name reaches the same branch.
  await git.deleteBranch(repo.path, 'heads/feature');
  expect([existsSync(tree.path), repo.git('branch')]).toEqual([false, '* main']);
});

test('a large checkout that goes with its branch is there or gone, and never half erased', async () => {
  using place = repositories();
  const { repo, at } = place;
  // With this many files the deletion takes long enough for the loop below to look at the folder
  // in the middle of it.
  const names = Array.from({ length: 3_000 }, (_, index) => `f${index}`);
  repo.commit('Start', Object.fromEntries(names.map((name) => [name, ''])));
  const tree = repo.worktree(at('tree'), 'feature');
  const seen = new Set<number>();
  let isOver = false;
  // The flag is set on failure too, or the loop would not end. The error itself comes out at the
  // `await` after it.
  const deletion = git.deleteBranch(repo.path, 'feature').finally(() => {
    isOver = true;
  });
  while (!isOver) {
    seen.add(globSync('f*', { cwd: tree.path }).length);
    await pause(1);
  }
  await deletion;
  // A set keeps the order in which values came, so this proves both that no number in between was
  // seen and that the files vanished at once.
  expect([...seen]).toEqual([names.length, 0]);
  // Nothing is left beside the place where the checkout was.
  expect(globSync('.temporary*', { cwd: dirname(tree.path) })).toEqual([]);
});

test('a branch goes with its checkout’s submodules, unless one holds work that is nowhere else', async () => {
  using place = repositories();
  const { repo, at } = place;
  const lib = TestRepository.create(at('lib'));
  lib.commit('Start', { a: '1', '.gitignore': '.env' });
  // Git refuses to fetch a submodule from a local path unless this is allowed.
  const withFiles = ['-c', 'protocol.file.allow=always', 'submodule', '--quiet'];
  repo.git(...withFiles, 'add', at('lib'), 'lib');
  repo.git('commit', '-qm', 'Start');
  const tree = repo.worktree(at('tree'), 'feature');
  tree.git(...withFiles, 'update', '--init');
  const inner = new TestRepository(join(tree.path, 'lib'));
  inner.write({ a: '2' });
  await expect(git.deleteBranch(repo.path, 'feature')).rejects.toThrow(`${tree.path} holds work`);
  inner.git('-c', 'user.name=Ada', '-c', 'user.email=ada@example.invalid', 'commit', '-qam', 'Later');
  tree.git('commit', '-qam', 'Later lib');
  // The change is committed in the submodule now, but that commit exists nowhere else and would go
  // with the checkout, even a forced one.
  await expect(git.deleteBranch(repo.path, 'feature', true)).rejects.toThrow(tree.path);
  // The submodule has no branch checked out, so the commit is pushed under a name of its own.
  // After that the ignored file is the one thing left in the way.
  inner.git('push', '-q', 'origin', 'HEAD:refs/heads/later');
  inner.write({ '.env': 'KEY=1' });
  await expect(git.deleteBranch(repo.path, 'feature', true)).rejects.toThrow('lib/.env');
  inner.write({ '.env': null });
  // Force is still needed, because 'Later lib' is on no other branch.
  await git.deleteBranch(repo.path, 'feature', true);
  expect([existsSync(tree.path), repo.git('branch')]).toEqual([false, '* main']);
});

test('the first branch that a new repository takes from a remote replaces no file that git ignores', async () => {
  using place = repositories();
  const { repo, at } = place;
  repo.commit('Start', { a: '1', '.env': 'KEY=theirs' });
  repo.publish(at('remote.git'));
  const own = TestRepository.create(at('own'));
  // Git overwrites ignored files on a checkout without asking. Here the remote's first commit has
  // a file of the same name.
  own.write({ '.git/info/exclude': '.env', '.env': 'KEY=mine' });
  own.git('remote', 'add', 'origin', at('remote.git'));
  own.git('fetch', '-q');
  const take = () => git.createTrackingBranch(own.path, 'origin', 'main', 'main');
  await expect(take()).rejects.toThrow("would replace what git doesn't track here: .env");
  // The refusal came before anything was written, so the local text is intact. With the file gone,
  // the same call goes through.
  expect(own.read('.env')).toBe('KEY=mine');
  own.write({ '.env': null });
  expect(await take()).toMatchObject({ branch: 'main', clean: true });
});
