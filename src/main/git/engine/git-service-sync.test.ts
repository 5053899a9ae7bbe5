/*
 * Runs GitService against real repositories and checks what pushes, pulls, syncs and pull requests
 * leave behind, mostly where two histories have diverged. Each test builds its own place, in which
 * `repo` is the project under test, `remote.git` is usually what it publishes to, and `other` is a
 * second clone whose pushes make the remote move on. Plain git commands set the scene, the shared
 * service then acts, and plain git reads the outcome. Refusals are checked either by the `kind`
 * that `gitInvocation` hands back or by the message of the rejected promise. Two tests put a local
 * HTTP server in the remote's place to see how git deals with credentials.
 */
import { once } from 'node:events';
import { chmodSync, cpSync, existsSync, renameSync } from 'node:fs';
import { createServer, type RequestListener } from 'node:http';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { isolateGit, repositories, TestRepository } from '../../../../test/support/git-repository.ts';
import type { PullStrategy, SyncDirection } from '../../../lib/types/source-control/git.ts';
import { gitInvocation } from './git-failures.ts';
import { GitService } from './git-service.ts';

isolateGit();
// A test starts many git processes one after another, for which vitest's default of five seconds
// is short.
vi.setConfig({ testTimeout: 90_000 });
const git = new GitService();

/**
 * Call this while a test runs, because the server is closed when that test finishes. Port 0 lets
 * the system choose a free port, so the address can be read only once the server is listening.
 */
async function serve(listener: RequestListener): Promise<string> {
  const server = createServer(listener).listen(0, '127.0.0.1');
  // `close()` alone waits for open connections, and a request that a listener left unanswered
  // would keep one open.
  onTestFinished(() => server.close().closeAllConnections());
  await once(server, 'listening');
  const address = server.address();
  // `address()` may also give a string or null. Null has the type 'object' as well, hence the `?.`
  // after the check.
  return `http://127.0.0.1:${typeof address === 'object' ? address?.port : ''}`;
}

// Plain git is the yardstick: it takes the same steps in a copy of the repository, and both must
// end with the same history and status. Both sides change the one line of `a`, which conflicts,
// while `b` comes from one side and merges by itself.
test.each([
  ['merge', 'continue'],
  ['merge', 'abort'],
  ['rebase', 'continue'],
  ['rebase', 'abort'],
] as const)('two clones diverge: pull with %s and %s leave what git itself would', async (strategy, end) => {
  using place = repositories();
  const { repo, at } = place;
  repo.commit('Start', { a: '1\n' });
  const other = repo.publish(at('remote.git')).clone(at('other'));
  other.commit('Theirs', { a: 'theirs\n', b: '' });
  other.git('push', '-q');
  repo.commit('Ours', { a: 'ours\n' });
  // Copied before the service has touched the repository, so that both start from the same
  // commits, index and settings.
  cpSync(repo.path, at('twin'), { recursive: true });
  const twin = new TestRepository(at('twin'));

  expect(await gitInvocation(() => git.push(repo.path, {}))).toMatchObject({
    kind: 'rejected',
    detail: expect.stringContaining('[rejected]'),
  });
  // A fast-forward that is impossible must leave nothing half done, since the next pull starts
  // from this same state.
  expect(await gitInvocation(() => git.pullIntegrate(repo.path, { strategy: 'ff-only' }))).toMatchObject({
    kind: 'diverged',
  });
  const stopped = await git.pullIntegrate(repo.path, { strategy });
  expect(stopped).toMatchObject({ conflictState: strategy, conflicted: ['a'] });
  // Git exits with an error when a pull stops at conflicts, so the throw is the expected course
  // here, and the twin now waits in the same conflict.
  expect(() => twin.git('pull', strategy === 'merge' ? '--no-rebase' : '--rebase')).toThrow('git');
  if (end === 'abort') await (strategy === 'merge' ? git.abortMerge(repo.path) : git.abortRebase(repo.path));
  else {
    await git.prepareConflictWorkFile(repo.path, 'a');
    await git.saveConflictResolution(repo.path, 'a', 'both\n');
    // A merge ends with a commit under the message that the stopped pull handed back. The twin's
    // `merge --continue` takes the message that git prepared, so comparing the logs also proves
    // that the two agree.
    await (strategy === 'merge'
      ? git.commit(repo.path, stopped.mergeMessage ?? '')
      : git.rebaseAction(repo.path, 'continue'));
    twin.write({ a: 'both\n' });
    twin.git('add', 'a');
  }
  twin.git(strategy, `--${end}`);
  // Compares trees and messages instead of commit hashes, which also depend on the time of
  // committing. The status text would betray a merge or rebase that is still open.
  const state = (each: TestRepository) => [each.git('log', '--graph', '--format=%T %B'), each.git('status')];
  expect(state(repo)).toEqual(state(twin));
});

/**
 * Git records a nested repository as the commit checked out in it, so `inner` needs a commit
 * before the project makes its own. Publishing it first means that the remote of `inner` has the
 * commit which the project's 'Start' names.
 */
function addSubmodule({ repo, at }: ReturnType<typeof repositories>): TestRepository {
  const inner = TestRepository.create(at('repo/inner'));
  inner.commit('Start', { a: '1' });
  inner.publish(at('inner.git'));
  repo.commit('Start', { '.gitmodules': `[submodule "inner"]\n\tpath = inner\n\turl = ${at('inner.git')}\n` });
  return inner;
}

// 'asked for' passes the strategy, while 'set up' leaves it to `pull.rebase`. Both have to reach
// the same linear history.
test.each(['asked for', 'set up'])('a rebase that is %s takes along a commit that moves a submodule', async (how) => {
  using place = repositories();
  const { repo, at } = place;
  const inner = addSubmodule(place);
  const other = repo.publish(at('remote.git')).clone(at('other'));
  other.commit('Theirs', { b: '' });
  other.git('push', '-q');
  const moved = inner.commit('Later', { a: '2' });
  repo.commit('Ours');
  repo.git('submodule', '--quiet', 'init');
  // With this setting git itself refuses to pull with a rebase when local commits change a
  // submodule, as 'Ours' does by moving `inner` to 'Later'.
  repo.git('config', 'submodule.recurse', 'true');
  repo.git('config', 'pull.rebase', 'true');
  await (how === 'set up' ? git.pull(repo.path) : git.pullIntegrate(repo.path, { strategy: 'rebase' }));
  expect([repo.subjects(), repo.status()]).toEqual([['Ours', 'Theirs', 'Start'], []]);
  expect(repo.git('rev-parse', 'HEAD:inner')).toBe(moved);
});

test('a push stops where others could not check a submodule out, unless that is wanted', async () => {
  using place = repositories();
  const { repo, at } = place;
  const inner = addSubmodule(place);
  const remote = repo.publish(at('remote.git'));
  inner.commit('Later', { a: '2' });
  repo.commit('Moved');
  // 'Later' is in the local `inner` alone, so whoever fetched 'Moved' could not get the commit
  // that it names. The refusal has to come before anything reaches the remote.
  expect(await gitInvocation(() => git.push(repo.path, { branch: 'main' }))).toMatchObject({
    kind: 'stranded',
    error: expect.stringContaining('remotes has: inner.'),
  });
  expect(remote.subjects()).toEqual(['Start']);
  await git.push(repo.path, { branch: 'main', strands: true });
  expect(remote.subjects()).toEqual(['Moved', 'Start']);
  inner.commit('Last', { a: '3' });
  inner.git('push', '-q');
  repo.commit('Moved again');
  // Needs no `strands`: pushing 'Last' took its ancestor 'Later' along, so the remote of `inner`
  // now has what both project commits name.
  await git.push(repo.path, { branch: 'main' });
  expect(remote.subjects()).toEqual(['Moved again', 'Moved', 'Start']);

  // Another checkout has a repository of its own for it.
  repo.git('worktree', 'add', '-q', at('tree'), '-b', 'topic');
  const tree = new TestRepository(at('tree'));
  // Git by default refuses to clone submodules from a local path, so the file protocol is allowed
  // for this one command.
  tree.git('-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'update', '--init');
  TestRepository.create(at('tree/inner')).commit('Beside it', { a: '4' });
  tree.commit('Moved there');
  repo.git('merge', '-q', 'topic');
  // The merged commit names 'Beside it', which the `inner` under the project root does not have at
  // all. A commit that is unknown there must count as stranded, not as pushed.
  await expect(git.push(repo.path, { branch: 'main' })).rejects.toThrow('remotes has: inner.');
});

// Git prefers `branch.main.rebase` to `pull.rebase`, so the answer follows the branch's setting as
// soon as there is one, although `pull.rebase` still says false.
test('the status tells how git is set up to pull, and a rebase keeps to it', async () => {
  using place = repositories();
  const { repo, at } = place;
  repo.commit('Start', { a: '1' });
  const other = repo.publish(at('remote.git')).clone(at('other'));
  other.commit('Theirs', { b: '1' });
  other.git('push', '-q');
  repo.git('switch', '-qc', 'topic');
  repo.commit('Topic', { c: '1' });
  repo.git('switch', '-q', 'main');
  repo.git('merge', '-q', '--no-ff', '-m', 'Joined', 'topic');
  const seen = async () => (await git.getStatus(repo.path)).pullsBy;
  expect(await seen()).toBeUndefined();
  repo.git('config', 'pull.rebase', 'false');
  expect(await seen()).toBe('merge');
  repo.git('config', 'branch.main.rebase', 'true');
  expect(await seen()).toBe('rebase');
  repo.git('config', 'branch.main.rebase', 'merges');
  expect(await seen()).toBe('rebase-merges');
  // Asks for a plain rebase, but the branch is set to `merges`. A plain one would flatten the
  // history and lose the merge commit 'Joined', so finding it afterwards shows that the setting
  // was kept to.
  await git.pullIntegrate(repo.path, { strategy: 'rebase' });
  expect(repo.subjects()).toEqual(expect.arrayContaining(['Joined', 'Topic', 'Theirs', 'Start']));
});

// In the decomposed form an accent is a character of its own, so 'été' has five characters instead
// of three. Git compares names byte by byte and would not find the branch by its composed name
// unless the service had composed it on creation.
test('a new branch has the name that people type, also when it comes from a file of a Mac', async () => {
  using place = repositories();
  const { repo } = place;
  repo.commit('Start', { a: '1' });
  await git.createBranch(repo.path, 'été'.normalize('NFD'));
  await git.checkout(repo.path, 'main');
  expect(await git.checkout(repo.path, 'été')).toMatchObject({ branch: 'été' });
});

test('no branch name makes a push force, and no remote name is taken for a folder', async () => {
  using place = repositories();
  const { repo, at } = place;
  const start = repo.commit('Start', { a: '1' });
  const remote = repo.publish(at('remote.git'));
  // From here on main no longer contains the published 'Start', so nothing but a forced push could
  // move the remote's main.
  await git.amend(repo.path, 'Rewritten', start);
  // A leading `+` in a refspec tells git to force. Taken as part of the name, it matches no local
  // branch.
  await expect(git.push(repo.path, { remote: 'origin', branch: '+main' })).rejects.toThrow('does not match');
  // Git accepts a path where it expects a remote, and this one leads to a real repository, so the
  // name has to be checked against the configured remotes.
  await expect(git.push(repo.path, { remote: '../remote.git', branch: 'main' })).rejects.toThrow('no remote named');
  expect(remote.subjects()).toEqual(['Start']);
  await git.createBranch(repo.path, 'topic');
  expect(await git.push(repo.path, { setUpstream: true, remote: 'origin', branch: 'topic' })).toMatchObject({
    upstream: 'origin/topic',
  });
  const other = remote.clone(at('other'));
  other.git('switch', '-q', 'topic');
  other.commit('Theirs', { b: '' });
  other.git('push', '-q');
  // The deletion holds only for the state that was last fetched. 'Theirs' arrived since then, and
  // deleting the branch would lose it unseen.
  await expect(git.deleteRemoteBranch(repo.path, 'origin', 'topic')).rejects.toThrow('(stale info)');
  await git.fetch(repo.path);
  // Counts what would be lost with the remote branch: 'Theirs' is reachable from nowhere else.
  // Once the tag points at it, the count falls to 0.
  expect(await git.soleCommits(repo.path, 'origin', 'topic')).toBe(1);
  repo.git('tag', 'v1', 'origin/topic');
  expect(await git.soleCommits(repo.path, 'origin', 'topic')).toBe(0);
  await git.deleteRemoteBranch(repo.path, 'origin', 'topic');
  expect(remote.git('branch')).toBe('* main');
  // Somebody else was quicker.
  await git.push(repo.path, { remote: 'origin', branch: 'topic' });
  expect(await git.soleCommits(repo.path, 'origin', 'topic')).toBe(0);
  remote.git('branch', '-D', 'topic');
  // The branch is gone from the remote already, but `origin/topic` is still remembered here.
  // Deleting has to succeed all the same and clear that leftover.
  await git.deleteRemoteBranch(repo.path, 'origin', 'topic');
  expect(repo.git('branch', '--remotes')).not.toContain('topic');
});

test.each(['--no-track', '--track'])(
  'a branch that the remote has too is pulled after its push was refused (%s)',
  async (follows) => {
    using place = repositories();
    const { repo, at } = place;
    repo.commit('Start', { a: '1' });
    const remote = repo.publish(at('remote.git'));
    const other = remote.clone(at('other'));
    other.git('switch', '-qc', 'topic');
    other.commit('Theirs', { b: '' });
    other.git('push', '-q', 'origin', 'topic');
    // With `--track` the upstream is origin/main, with `--no-track` there is none. Neither leads
    // to origin/topic, so a pull that went by the upstream alone would not bring 'Theirs', and the
    // second push would be refused again.
    repo.git('switch', '-q', follows, '-c', 'topic', 'origin/main');
    repo.commit('Ours', { c: '' });
    const publish = { setUpstream: true, remote: 'origin', branch: 'topic' };
    await expect(git.push(repo.path, publish)).rejects.toThrow('[rejected]');
    await git.pullIntegrate(repo.path, { strategy: 'rebase' });
    await git.push(repo.path, publish);
    expect(remote.subjects('topic')).toEqual(['Ours', 'Theirs', 'Start']);
  },
);

test('a push takes the branch that it was asked for, whichever is checked out, to where that one goes', async () => {
  using place = repositories();
  const { repo, at } = place;
  repo.commit('Start', { a: '1' });
  const remote = repo.publish(at('remote.git'));
  repo.commit('Asked for', { a: '2' });
  // `topic` starts at the remote's 'Start', without 'Asked for', so the two branches can be told
  // apart on the remote by their subjects.
  repo.git('switch', '-q', '--no-track', '-c', 'topic', 'origin/main');
  repo.git('push', '-qu', 'origin', 'topic');
  repo.commit('Not asked for', { b: '' });
  await git.push(repo.path, { branch: 'main' });
  expect(['main', 'topic'].map((branch) => remote.subjects(branch))).toEqual([['Asked for', 'Start'], ['Start']]);
  repo.git('init', '-q', '--bare', at('fork.git'));
  repo.git('remote', 'add', 'fork', at('fork.git'));
  // The setting of the pushed branch decides where it goes, although main is checked out by then:
  // 'Not asked for' reaches the fork, and origin's topic stays at 'Start'.
  repo.git('config', 'branch.topic.pushRemote', 'fork');
  repo.git('switch', '-q', 'main');
  await git.push(repo.path, { branch: 'topic' });
  expect([remote, new TestRepository(at('fork.git'))].map((each) => each.subjects('topic')[0])).toEqual([
    'Start',
    'Not asked for',
  ]);
});

test('a push or a pull that an amended commit stops is told apart from one that the work of others stops', async () => {
  using place = repositories();
  const { repo, at } = place;
  const start = repo.commit('Start', { a: '1' });
  const remote = repo.publish(at('remote.git'));
  await git.amend(repo.path, 'Rewritten', start);
  // No target, the branch alone, and remote with branch all mean the same push here, so the cause
  // must be recognised for each of them.
  for (const target of [{}, { branch: 'main' }, { remote: 'origin', branch: 'main' }])
    expect(await gitInvocation(() => git.push(repo.path, target))).toMatchObject({
      kind: 'rewritten',
      error: expect.stringContaining('[rejected]'),
    });
  const pull = () => gitInvocation(() => git.pullIntegrate(repo.path, { strategy: 'ff-only' }));
  expect(await pull()).toMatchObject({ kind: 'rewritten' });
  const other = remote.clone(at('other'));
  other.commit('Theirs', { b: '' });
  other.git('push', '-q');
  // 'Theirs' on top of 'Start' changes the answer, because the remote now holds work that did not
  // come from here. It must read the same before the fetch, when that commit is still unknown, and
  // after it.
  expect(await gitInvocation(() => git.push(repo.path, {}))).toMatchObject({ kind: 'rejected' });
  await git.fetch(repo.path);
  expect(await gitInvocation(() => git.push(repo.path, {}))).toMatchObject({ kind: 'rejected' });
  expect(await pull()).toMatchObject({ kind: 'diverged' });
});

test('what a force push took from the remote is left out by a rebase or kept by a merge only when that is said', async () => {
  using place = repositories();
  const { repo, at } = place;
  repo.commit('Start', { a: '1' });
  const other = repo.publish(at('remote.git')).clone(at('other'));
  repo.commit('Ours', { b: '1' });
  repo.git('push', '-q');
  other.commit('Theirs', { c: '1' });
  // `other` never fetched 'Ours', so forcing its main replaces that commit on the remote, while
  // `repo` still has it below 'New'.
  other.git('push', '-qf');
  repo.commit('New', { d: '1' });
  const pull = (leavesOut: boolean, strategy: PullStrategy = 'rebase') =>
    gitInvocation(() => git.pullIntegrate(repo.path, { strategy, leavesOut }));
  const refusal = { kind: 'given-up', error: expect.stringContaining('still here: “Ours”.') };
  // By default git looks up in the reflog of the remote branch what was once published, and a
  // rebasing pull would drop 'Ours' without a word. The refusal names the commit instead, and
  // later attempts must give it too, although the fetch is done by then.
  expect(await pull(false)).toMatchObject(refusal);
  expect(await pull(false, 'merge')).toMatchObject(refusal);
  repo.git('config', 'pull.rebase', 'merges');
  expect(await gitInvocation(() => git.pull(repo.path))).toMatchObject(refusal);
  expect(repo.subjects()).toEqual(['New', 'Ours', 'Start']);
  // 'New' alone is replayed onto 'Theirs'; 'Ours' is left out as the remote left it out.
  expect(await pull(true)).toMatchObject({ ok: true });
  expect(repo.subjects()).toEqual(['New', 'Theirs', 'Start']);
});

test('a sync rebases what is pushed only when that is said, also onto commits that it has just fetched', async () => {
  using place = repositories();
  const { repo, at } = place;
  repo.commit('Start', { a: '1' });
  const other = repo.publish(at('remote.git')).clone(at('other'));
  repo.git('switch', '-qc', 'topic');
  repo.commit('Ours', { b: '1' });
  repo.git('push', '-q', 'origin', 'topic');
  other.commit('Theirs', { c: '1' });
  other.git('push', '-q');
  const sync = (rewrites: boolean) => {
    const peer = { label: 'main', branch: 'main' };
    return gitInvocation(() => git.syncWith(repo.path, { direction: 'from', strategy: 'rebase', peer, rewrites }));
  };
  // The local main is still at 'Start', on which topic already sits, so by that state a rebase
  // would remake nothing. 'Theirs' shows up only with the sync's own fetch, so what is pushed has
  // to be judged after it.
  expect(await sync(false)).toMatchObject({ kind: 'pushed' });
  expect(repo.subjects()).toEqual(['Ours', 'Start']);
  expect(await sync(true)).toMatchObject({ ok: true });
  expect(repo.subjects()).toEqual(['Ours', 'Theirs', 'Start']);
});

test('the token reaches origin’s host alone, and a fetch that hangs holds up no local work', async () => {
  using place = repositories();
  const { repo } = place;
  repo.commit('Start', { a: '1' });
  const seen: string[] = [];
  const hanging = Promise.withResolvers<() => void>();
  const elsewhere = await serve(({ headers }, response) => {
    seen.push(`elsewhere ${headers.authorization}`);
    response.writeHead(403).end();
  });
  // A fetch asks for `upload-pack` and is held until the test answers it; a push asks for another
  // service and is redirected to the other host. `slice(6)` cuts off 'Basic ' to leave the encoded
  // user and password.
  const origin = await serve(({ headers, url = '' }, response) => {
    seen.push(`origin ${atob(headers.authorization?.slice(6) ?? '')}`);
    if (url.includes('upload-pack')) hanging.resolve(() => response.writeHead(401).end());
    else response.writeHead(302, { location: elsewhere + url }).end();
  });
  await git.addRemote(repo.path, 'origin', `${origin}/r.git`);
  const fetching = gitInvocation(() => git.fetch(repo.path));
  const answer = await hanging.promise;
  // Runs while the fetch is still waiting for its answer, which is sent only afterwards. If the
  // change waited for the fetch, neither would ever finish.
  await git.addRemote(repo.path, 'fork', `${elsewhere}/r.git`);
  answer();
  expect(await fetching).toMatchObject({ kind: 'authentication' });
  const push = (remote: string) =>
    gitInvocation(() => git.push(repo.path, { remote, branch: 'main', token: 's3cret' }));
  expect(JSON.stringify(await push('origin'))).not.toContain('s3cret');
  expect(await push('fork')).toMatchObject({ kind: 'permission' });
  // Three requests in all: the fetch without credentials, the push to origin with the token, and
  // the push to the fork without it. A followed redirect would have added another entry for the
  // other host.
  expect(seen).toEqual(['origin ', 'origin x-access-token:s3cret', 'elsewhere undefined']);
});

test('a fetch that nobody asked for opens no window for a password', async () => {
  using place = repositories();
  const { repo } = place;
  repo.commit('Start', { a: '' });
  // Stands in for the password window: when git runs it, it leaves the file `ask.opened` beside
  // itself. It prints nothing, so the sign-in fails in either case.
  repo.write({ ask: '#!/bin/sh\ntouch "$0.opened"\n' });
  chmodSync(join(repo.path, 'ask'), 0o755);
  vi.stubEnv('SSH_ASKPASS', join(repo.path, 'ask'));
  const remote = await serve((_, response) => {
    response.writeHead(401, { 'www-authenticate': 'Basic realm="git"' }).end();
  });
  repo.git('remote', 'add', 'origin', `${remote}/r.git`);
  const isOpened = () => existsSync(join(repo.path, 'ask.opened'));
  await expect(git.fetch(repo.path, { automatic: true })).rejects.toThrow('could not read Username');
  expect(isOpened()).toBe(false);
  // The counterpart: the same fetch, when asked for, does open the window. Without this, a script
  // that git could not run would pass the check above as well.
  await expect(git.fetch(repo.path)).rejects.toThrow();
  expect(isOpened()).toBe(true);
  vi.unstubAllEnvs();
});

test.each(['worktree', 'clone'] as const)(
  'a %s syncs with the project root, which is never left in a merge',
  async (kind) => {
    using place = repositories();
    const { repo, at } = place;
    repo.commit('Start', { a: '1\n' });
    const tree = kind === 'worktree' ? repo.worktree(at('tree'), 'topic') : repo.clone(at('tree'));
    // `-B` works whether the branch exists already or has yet to be made, so both kinds of
    // checkout end up on `topic`.
    tree.git('checkout', '-qB', 'topic');
    const sync = (direction: SyncDirection, strategy: PullStrategy) =>
      git.syncWith(tree.path, { direction, strategy, peer: { label: 'the project root', path: repo.path } });
    tree.commit('Topic', { a: 'topic\n' });
    repo.commit('Main', { a: 'main\n' });
    // Three files differ, but the message counts two: what lies under `.tdl/tmp` is not taken for
    // the user's work.
    tree.write({ a: '', x: '', '.tdl/tmp/z': '' });
    await expect(sync('to', 'merge')).rejects.toThrow(
      'This checkout has 2 uncommitted files. Commit or stash them before syncing to the project root',
    );
    tree.write({ a: 'topic\n', x: null });
    repo.write({ x: '' });
    await expect(sync('to', 'merge')).rejects.toThrow(
      'the project root has 1 uncommitted file. Commit or ignore it there before',
    );
    repo.write({ x: null });
    await expect(sync('to', 'ff-only')).rejects.toThrow(
      'main has diverged from topic, so it cannot fast-forward. Merge instead',
    );
    await expect(sync('from', 'ff-only')).rejects.toThrow('so it cannot fast-forward. Merge or rebase instead');
    await expect(sync('to', 'merge')).rejects.toThrow('Merging topic into main would conflict');
    // The conflict opens in the checkout that syncs, where it can be resolved, while the root
    // stays clean and on its old commits.
    expect(await sync('to', 'rebase')).toMatchObject({ status: { conflictState: 'rebase', conflicted: ['a'] } });
    expect([repo.status(), repo.subjects()]).toEqual([[], ['Main', 'Start']]);
    // In a rebase the incoming side is the commit being replayed, here 'Topic', which is why the
    // root reads 'topic' in the end.
    await git.acceptConflictSide(tree.path, 'incoming');
    await git.rebaseAction(tree.path, 'continue');
    expect(await sync('to', 'rebase')).toMatchObject({ incoming: 1, peerBranch: 'main', ref: 'topic' });
    expect([repo.read('a'), repo.subjects()]).toEqual(['topic\n', ['Topic', 'Main', 'Start']]);
    repo.write({ x: '' });
    // A sync carries commits, so the root's uncommitted `x` does not stop it but is reported as
    // left behind.
    expect(await sync('from', 'merge')).toMatchObject({ incoming: 0, leftBehind: 1 });
  },
);

test('a sync takes the remote’s newer branch, and tells what it left dangling', async () => {
  using place = repositories();
  const { repo, at } = place;
  repo.commit('Start', {
    'tsconfig.json': '{ // aliases\n "extends": "./base", }',
    'base.json': '{"compilerOptions":{"paths":{"@/*":["./src/*"]}}}',
    'src/money.ts': 'money',
    'src/dates.ts': 'dates',
  });
  const other = repo.publish(at('remote.git')).clone(at('other'));
  other.commit('Tidy', {
    'src/money.ts': null,
    'src/dates.ts': null,
    'src/dates/index.ts': '',
    'web/package.json': '{}',
  });
  other.git('push', '-q');
  await git.createBranch(repo.path, 'topic');
  // Two of the four imports dangle. './money.js?raw' means money.ts once the query is cut and .js
  // read as .ts, and '@/money' gets there by the alias from the extended base.json. 'money' names
  // a package, and './dates' still resolves to dates/index.ts.
  repo.commit('Use', {
    'src/use.ts': "import './money.js?raw';\nimport a from '@/money';\nimport 'money';\nimport './dates';",
  });
  const peer = { label: 'main', branch: 'main' };
  expect(await git.syncWith(repo.path, { direction: 'from', strategy: 'merge', peer })).toMatchObject({
    ref: 'origin/main',
    fetched: true,
    incoming: 1,
    danglingReferences: ['./money.js?raw', '@/money'].map((specifier) => ({
      file: 'src/use.ts',
      specifier,
      deletedPath: 'src/money.ts',
    })),
    changedDependencyManifests: ['web/package.json'],
  });
  // The local main was still at 'Start' and gains 'Use', 'Tidy' and their merge, hence 3. The
  // remote has 'Tidy' already, so main is ahead of it by the other 2.
  expect(await git.syncWith(repo.path, { direction: 'to', strategy: 'merge', peer })).toMatchObject({
    incoming: 3,
    peerAhead: 2,
  });
  expect(repo.git('rev-parse', 'main')).toBe(repo.git('rev-parse', 'topic'));
  await git.createBranch(repo.path, 'draft');
  const draft = { label: 'draft', branch: 'draft' };
  // Looks for the key and not its value: `unasked` appears in the result only when the remote
  // could not be asked. The sync itself goes through even then, with what is known locally.
  const isAsked = async (from: typeof peer) =>
    !('unasked' in (await git.syncWith(repo.path, { direction: 'from', strategy: 'merge', peer: from })));
  await git.checkout(repo.path, 'topic');
  expect([await isAsked(peer), await isAsked(draft)]).toEqual([true, true]);
  renameSync(at('remote.git'), at('gone.git'));
  expect(await isAsked(peer)).toBe(false);
});

test('a pull request is described, and its conflicts are settled on a branch that goes again', async () => {
  using place = repositories();
  const { repo, at } = place;
  repo.commit('Start', { a: '1\n' });
  const remote = repo.publish(at('remote.git'));
  const other = remote.clone(at('other'));
  other.git('checkout', '-qb', 'topic');
  other.commit('Topic', { a: 'topic\n' });
  other.git('push', '-q', 'origin', 'topic', 'topic:refs/pull/7/head');
  // 13 characters 9000 times make 117,000, well beyond the 57,344 that the patch may have, so the
  // context has to be cut and say so.
  other.commit('Unpushed', { big: 'a long patch\n'.repeat(9000) });
  other.write({ note: 'to do' });
  expect(await git.comparePullRequestBranches(other.path, 'main', 'topic')).toMatchObject({
    status: 'ahead',
    aheadBy: 2,
    filesChanged: 2,
  });
  expect(await git.comparePullRequestBranches(repo.path, 'main', 'topic')).toBeNull();
  const context = await git.pullRequestComposeContext(other.path, {
    base: 'main',
    head: 'topic',
    source: 'local',
    includeWorkingTree: true,
  });
  expect(context).toMatchObject({
    pendingCommits: expect.stringMatching(/^\w+\tUnpushed$/),
    untrackedFiles: 'File "note"\nto do',
    truncated: true,
  });
  expect(context.patch.length).toBeLessThanOrEqual(57_344);

  repo.commit('Main', { a: 'main\n' });
  repo.git('push', '-q');
  const options = { remote: 'origin', pullNumber: 7, baseBranch: 'main', headBranch: 'topic', returnBranch: 'main' };
  expect(await git.preparePrResolve(repo.path, options)).toMatchObject({
    branch: 'pr-7',
    conflicted: ['a'],
    prResolveSession: options,
  });
  await git.abortMerge(repo.path);
  // An aborted attempt must not stand in the way: preparing again starts the same merge and meets
  // the same conflict.
  expect((await git.preparePrResolve(repo.path, options)).conflicted).toEqual(['a']);
  await git.acceptConflictSide(repo.path, 'current');
  await expect(git.finishPrResolve(repo.path, options)).rejects.toThrow('Finish or abort the in-progress merge');
  await git.commit(repo.path, 'Merge main');
  await git.checkout(repo.path, 'main');
  // The merge is committed on pr-7 by now, so preparing goes on with that branch and finds nothing
  // left to resolve.
  expect(await git.preparePrResolve(repo.path, options)).toMatchObject({ branch: 'pr-7', conflicted: [] });

  // Detached at the pushed 'Topic', so that 'Unpushed' with its long patch stays out of what is
  // pushed next.
  other.git('checkout', '-qf', 'origin/topic');
  other.commit('Meanwhile', { b: 'more\n' });
  other.git('push', '-q', 'origin', 'HEAD:topic', 'HEAD:refs/pull/7/head');
  await expect(git.finishPrResolve(repo.path, options)).rejects.toThrow('[rejected]');
  // Brings 'Meanwhile' into pr-7, which shows below as 'Merge origin/topic'. Without it the push
  // would be rejected again.
  expect(await git.preparePrResolve(repo.path, options)).toMatchObject({ branch: 'pr-7', conflicted: [] });
  const resolved = repo.read('a');
  repo.write({ a: 'found by a test\n' });
  await expect(git.finishPrResolve(repo.path, options)).rejects.toThrow('Commit the changes of a first');
  repo.write({ a: resolved });
  // Names another head branch than the session was prepared with. The remote's topic receives the
  // merge and its main stays at 'Main', so the remembered branch counts, not the one passed in
  // here.
  expect(await git.finishPrResolve(repo.path, { ...options, headBranch: 'main' })).toMatchObject({
    branch: 'main',
    clean: true,
    prResolveSession: null,
  });
  expect([remote.subjects('topic').toSorted(), remote.subjects('main')[0], repo.git('branch')]).toEqual([
    ['Main', 'Meanwhile', 'Merge main', 'Merge origin/topic', 'Start', 'Topic'],
    'Main',
    '* main',
  ]);

  // A branch of the user's own that happens to have the same name. Reusing it would push or delete
  // 'My own', so preparing refuses, leaves the branch where it is and keeps no helper refs.
  repo.git('checkout', '-qb', 'pr-7');
  const own = repo.commit('My own', { b: '' });
  repo.git('checkout', '-q', 'main');
  await expect(git.preparePrResolve(repo.path, options)).rejects.toThrow('has commits that the pull request lacks');
  expect([repo.git('rev-parse', 'pr-7'), repo.git('for-each-ref', 'refs/tdl')]).toEqual([own, '']);
});

test('a rebase tells beforehand how many pushed commits it would make anew', async () => {
  using place = repositories();
  const { repo, at } = place;
  repo.commit('Start', { a: '1' });
  repo.git('branch', 'older');
  repo.publish(at('remote.git'));
  repo.commit('Pushed', { a: '2' });
  repo.git('push', '-q');
  repo.commit('Own', { b: '1' });
  repo.git('switch', '-qc', 'side', 'older');
  repo.commit('Side', { c: '1' });
  repo.git('switch', '-q', 'main');
  const pushed = (target: string) => git.pushedBeyond(repo.path, target);
  // Onto `side`, 'Pushed' and 'Own' would be remade, of which one is pushed. `older` is an
  // ancestor of main, so nothing is remade, and beyond origin/main lies just the unpushed 'Own'.
  expect(await Promise.all(['side', 'older', 'origin/main'].map(pushed))).toEqual([1, 0, 0]);
});
