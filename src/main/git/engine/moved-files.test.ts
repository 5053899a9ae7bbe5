/*
 * Runs real git commands through GitService on temporary repositories and checks which paths the
 * followMoves listener is told. The first test walks one checkout through commit, pull, switch,
 * merge, abort and stash, each step building on the files the last one left. The second syncs into
 * another checkout.
 */
import { expect, test, vi } from 'vitest';
import { isolateGit, repositories } from '../../../../test/support/git-repository.ts';
import { GitService } from './git-service.ts';

isolateGit();
vi.setConfig({ testTimeout: 90_000 });

test('whoever follows a checkout hears which files git moved there, and none that somebody changed', async () => {
  using place = repositories();
  const { repo, at } = place;
  repo.commit('Start', { 'app/a': '1', 'app/b': '1', c: '1' });
  const other = repo.publish(at('remote.git')).clone(at('other'));
  other.commit('Theirs', { 'app/a': '2', 'app/b': null, 'app/größe': '1', c: '2' });
  other.git('push', '-q');
  const moved: string[][] = [];
  const git = new GitService({ followMoves: async () => async (paths) => void moved.push(paths) });
  const folder = `${repo.path}/app`;

  repo.write({ 'app/own': '1' });
  await git.stage(folder, ['app/own']);
  await git.commit(folder, 'Ours');
  await git.reset(folder, 'soft', 'HEAD~1');
  await git.commit(folder, 'Ours');
  // Staging, committing and a soft reset change no file on disk. `splice(0)` also empties the
  // list, so each check sees only the commands since the one before.
  expect(moved.splice(0)).toEqual([]);
  repo.write({ 'app/later': '1' });
  await git.pullIntegrate(folder, { strategy: 'rebase' });
  // Paths are relative to the followed folder, so `c`, which the pull also changed, is not told.
  expect(moved.splice(0)).toEqual([['a', 'b', 'größe']]);

  repo.git('checkout', '-qb', 'side', 'HEAD~1');
  repo.commit('Side', { 'app/a': 'side', 'app/new': '1' });
  await git.checkout(folder, 'main');
  expect(moved.splice(0)).toEqual([['a', 'later', 'new', 'own']]);
  repo.commit('Main', { 'app/a': 'main' });
  expect(await git.merge(folder, 'side')).toMatchObject({ conflicted: [{ path: 'app/a' }] });
  // The conflicted `a` is left out, as it now holds both sides. Aborting puts it back and takes
  // the two others away, so all three are told next.
  expect(moved.splice(0)).toEqual([['later', 'new']]);
  await git.abortMerge(folder);
  expect(moved.splice(0)).toEqual([['a', 'later', 'new']]);
  repo.write({ 'app/a': 'mine', 'app/b': 'mine', c: 'mine' });
  await git.stash(folder, 'Later', ['app/a']);
  expect(moved.splice(0)).toEqual([['a']]);
});

test('whoever follows another checkout hears what a sync brings there', async () => {
  using place = repositories();
  const { repo, at } = place;
  repo.commit('Start', { a: '1' });
  const tree = repo.worktree(at('tree'), 'topic');
  tree.commit('Topic', { a: '2', b: '1' });
  const moved: [string, string[]][] = [];
  const git = new GitService({ followMoves: async (path) => async (paths) => void moved.push([path, paths]) });
  const peer = { label: 'the project root', path: repo.path };
  await git.syncWith(tree.path, { direction: 'to', strategy: 'merge', peer });
  // The listener belongs to the checkout that receives the commits, not to the one that started
  // the sync.
  expect(moved).toEqual([[repo.path, ['a', 'b']]]);
});
