/*
 * Runs git operations on real repositories to see when they must refuse because a file that git
 * has no version of would be lost, and when they may go on. Each test builds its own history, puts
 * content of its own in the way, and expects either a refusal that names the paths or a result
 * that leaves the content alone. Within a test the steps build on what the earlier ones left, so
 * their order matters.
 */
import { linkSync, rmSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { isolateGit, repositories } from '../../../../test/support/git-repository.ts';
import { GitService } from './git-service.ts';

isolateGit();
vi.setConfig({ testTimeout: 90_000 });
const git = new GitService();

test('a file that git ignores is replaced by no commit that has another version of it', async () => {
  using place = repositories();
  const { repo, at } = place;
  repo.commit('Start', { '.gitignore': '.env\nbuild/\n', 'package.json': '{}' });
  const other = repo.publish(at('remote.git')).clone(at('other'));
  other.write({ '.env': 'theirs', 'build/out.js': 'theirs' });
  // Without `-f` git would not add what `.gitignore` names.
  other.git('add', '-f', '.env', 'build');
  other.commit('By accident');
  other.git('push', '-q');
  repo.git('fetch', '-q');
  repo.git('branch', 'theirs', 'origin/main');
  // Runs twice: first while this branch is only behind, then after 'Ours', when both sides have
  // commits. Even the `ff-only` pull must then give this refusal, not one about the branches
  // having parted.
  const tryAll = async () => {
    const peer = { label: 'theirs', branch: 'theirs' };
    const ways = {
      pull: () => git.pull(repo.path),
      'pull forward': () => git.pullIntegrate(repo.path, { strategy: 'ff-only' }),
      'pull by name': () => git.pullIntegrate(repo.path, { strategy: 'merge', remote: 'origin', branch: 'main' }),
      switch: () => git.checkout(repo.path, 'theirs'),
      merge: () => git.merge(repo.path, 'theirs'),
      rebase: () => git.rebase(repo.path, 'theirs'),
      reset: () => git.reset(repo.path, 'hard', 'theirs'),
      sync: () => git.syncWith(repo.path, { direction: 'from', strategy: 'merge', peer }),
    };
    for (const [name, way] of Object.entries(ways)) {
      // The full stop right after `.env` matters: `build/out.js` differs as well, but as build
      // output it may be replaced and must not be named.
      await expect(way(), name).rejects.toThrow('track here: .env. Move');
      expect(repo.read('.env'), name).toBe('mine');
    }
  };
  repo.write({ '.env': 'mine', 'build/out.js': 'mine' });
  await tryAll();
  repo.commit('Ours', { a: '1' });
  await tryAll();

  // What is no longer tracked here, and unchanged there, a merge leaves alone.
  repo.write({ '.env': 'theirs' });
  // With the content that the commit has, there is nothing to lose, so the same merge now passes.
  expect(await git.pullIntegrate(repo.path, { strategy: 'merge' })).toMatchObject({ clean: true });
  await git.ignore(repo.path, ['.env']);
  await git.commit(repo.path, 'Untrack');
  repo.write({ '.env': 'mine' });
  other.commit('More', { b: '1' });
  other.git('push', '-q');
  // The merge base is now 'By accident', which has `.env` itself. From there to the remote's tip
  // only `b` differs, so 'mine' stays.
  await git.pullIntegrate(repo.path, { strategy: 'merge' });
  expect([repo.read('.env'), repo.read('b')]).toEqual(['mine', '1']);
  // A reset would not even ask for one that git doesn't ignore.
  repo.git('rm', '-q', '--cached', 'b');
  repo.write({ b: 'mine' });
  await expect(git.reset(repo.path, 'hard')).rejects.toThrow('track here: b. Move');
});

test('a file that was tracked for a while outlives the commits of that time being made anew', async () => {
  using place = repositories();
  const { repo, at } = place;
  const start = repo.commit('Start', { '.gitignore': '.env\n' });
  repo.write({ '.env': 'old' });
  repo.git('add', '-f', '.env');
  const accident = repo.commit('By accident');
  const between = repo.commit('Between', { a: '1' });
  repo.publish(at('remote.git'));
  repo.git('rm', '-q', '--cached', '.env');
  const untracked = repo.commit('Untrack');
  const side = repo.worktree(at('side'), 'side');
  side.git('reset', '-q', '--hard', start);
  side.commit('Aside', { b: '1' });
  const refusal = 'track here: .env. Move';
  // 'old' is just what 'By accident' holds, yet it is refused like 'mine': both operations make
  // 'Untrack' anew on top of a commit that tracks `.env`, which would delete the file.
  for (const content of ['old', 'mine']) {
    repo.write({ '.env': content });
    await expect(git.deleteCommit(repo.path, between), content).rejects.toThrow(refusal);
    await expect(git.rebase(repo.path, 'side'), content).rejects.toThrow(refusal);
    expect(repo.read('.env')).toBe(content);
  }
  // Without 'Untrack' the branch ends at 'Between', which tracks `.env` as 'old', while the last
  // round left 'mine' on the disk.
  await expect(git.deleteCommit(repo.path, untracked)).rejects.toThrow(refusal);

  // Nothing is made anew here, and there without the file.
  await git.pullIntegrate(repo.path, { strategy: 'rebase' });
  await git.deleteCommit(repo.path, accident);
  // 'Untrack' has nothing left to remove once 'By accident' is gone, so it is missing from the
  // subjects, too.
  expect([repo.read('.env'), repo.subjects()]).toEqual(['mine', ['Between', 'Start']]);
});

test('what git has a version of may give way to another', async () => {
  using place = repositories();
  const { repo, at } = place;
  repo.commit('Start', { '.gitignore': '*.tmp\n', 'docs/a.md': '1', 'READ.md': '1' });
  repo.git('branch', 'old');
  repo.git('rm', '-rq', 'docs');
  repo.git('mv', 'READ.md', 'Read.md');
  symlinkSync('Read.md', join(repo.path, 'docs'));
  repo.git('clone', '-q', repo.path, at('lib'));
  // Git clones no submodule from a local path unless the file protocol is allowed.
  repo.git('-c', 'protocol.file.allow=always', 'submodule', 'add', '-q', at('lib'));
  repo.write({ 'b.tmp/c': '1' });
  repo.git('add', '-f', 'b.tmp');
  repo.commit('Move', { 'Read.md': '2' });
  repo.git('branch', 'new');
  const ways = [
    () => git.checkout(repo.path, 'new'),
    () => git.merge(repo.path, 'new'),
    () => git.reset(repo.path, 'hard', 'new'),
  ];
  for (const way of ways) {
    // `-B` sets `main` back to `old`, so that each way starts from the same commit.
    repo.git('checkout', '-q', '-B', 'main', 'old');
    // As on a disk that takes both names for one.
    repo.git('config', 'core.ignorecase', 'true');
    // The second name counts as the tracked `READ.md` while case is ignored, so the refusal below
    // must not list it.
    linkSync(join(repo.path, 'READ.md'), join(repo.path, 'Read.md'));
    // One file lies in a folder that is to become a link, the other stands where `new` has a
    // folder.
    repo.write({ 'docs/x.tmp': 'mine', 'b.tmp': 'mine' });
    await expect(way()).rejects.toThrow('track here: b.tmp, docs/x.tmp. Move');
    repo.write({ 'docs/x.tmp': null, 'b.tmp': null });
    await way();
    // `docs` is now a link to `Read.md`, so the '2' shows that both have arrived.
    expect(repo.read('docs')).toBe('2');
    repo.git('config', 'core.ignorecase', 'false');
  }
});

test('a file comes back in the place of a folder only when what is in that was to go, too', async () => {
  using place = repositories();
  const { repo } = place;
  symlinkSync('/elsewhere', join(repo.path, 'data'));
  const start = repo.commit('Start', { '.gitignore': '*.tmp\n' });
  rmSync(join(repo.path, 'data'));
  repo.write({ 'data/new.csv': '1', 'data/x.tmp': '1' });
  // The text ends at the first path, so it also matches a message that goes on to name
  // `data/x.tmp`.
  const refusal = 'data is a folder by now, and would go with what is in it: data/new.csv';
  await expect(git.discard(repo.path, ['data'])).rejects.toThrow(refusal);
  await expect(git.restoreFiles(repo.path, start, ['data'], 'worktree')).rejects.toThrow(refusal);
  await expect(git.reset(repo.path, 'hard')).rejects.toThrow(refusal);
  // Naming `data/new.csv` gives leave for that file alone; the ignored one beside it still stops
  // the discard.
  await expect(git.discard(repo.path, ['data', 'data/new.csv'])).rejects.toThrow('in it: data/x.tmp');
  expect([repo.read('data/new.csv'), repo.read('data/x.tmp')]).toEqual(['1', '1']);
  repo.write({ 'data/x.tmp': null });
  expect(await git.discard(repo.path, ['data', 'data/new.csv'])).toMatchObject({ clean: true });
});
