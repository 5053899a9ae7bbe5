/*
 * Drives real git on temporary repositories to pin down when the programs named in a repository's
 * configuration or hooks may start. Spy scripts and marker files record what ran; other checks
 * compare the guard's settings, the programs found or the files listed. Commands the user did not
 * ask for pass through `guardOf`, while asked ones go to `programsQuestion`. That object is shared
 * by the whole process, so a test that sets one of its functions deletes it at its end.
 */
import { chmodSync, existsSync, mkdirSync, readFileSync, utimesSync, writeFileSync, renameSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { isolateGit, repositories, TestRepository } from '../../../test/support/git-repository.ts';
import { readProjectEntries } from '../editor/project-file-listing.ts';
import { runGit } from '../workspaces/scope-worktree/worktree-git.ts';
import { GitService } from './engine/git-service.ts';
import { guardOf, programsQuestion, runGitProgram } from './git-runner.ts';
import { filesAt, ProjectRepositories } from './project-listing.ts';
import { receiptGit } from './receipt-git.ts';
import { repositoryPrograms } from './repository-programs.ts';

isolateGit();
// The runner stops a git command after 60 seconds by default, so a test has to outlast that for
// the command's own error to show.
vi.setConfig({ testTimeout: 90_000 });

test('what the user did not ask for runs no program that the repository names', async () => {
  using place = repositories();
  const { repo, at } = place;
  // The spy notes its first argument, which tells which setting started it. Under a name ending in
  // `clean` it also passes its input on, because git takes a clean filter's output for the file's
  // content.
  writeFileSync(at('spy'), `#!/bin/sh\necho "$1" >> ${at('ran')}\ncase "$1" in *clean) cat;; esac\n`);
  chmodSync(at('spy'), 0o755);
  const spy = (name: string): string => `${at('spy')} ${name}`;
  const ran = (): string[] => (existsSync(at('ran')) ? readFileSync(at('ran'), 'utf8').trim().split('\n') : []);

  const inner = TestRepository.create(join(repo.path, 'inner'));
  inner.commit('Inner', { 'i.txt': 'one\n', '.gitattributes': '* filter=inner\n' });
  // The name `a=b` puts a "=" into the key, so `withGitSettings` has to quote key and value apart:
  // `'filter.a=b.clean'=''`.
  const attributes = 'a.txt filter=a=b diff=spy\np.txt filter=process\nu.txt filter=users\n';
  repo.commit('First', { 'a.txt': 'one\n', 'p.txt': 'one\n', 'u.txt': 'one\n', '.gitattributes': attributes });
  const hash = repo.commit('Second', { 'a.txt': 'two\n' });
  // Leaves the remote one commit ahead of `repo`, which is the 1 that the automatic fetch later
  // reports as `behind`.
  repo.publish(at('remote.git')).clone(at('other')).commit('Theirs', { 'b.txt': '' });
  new TestRepository(at('other')).git('push', '-q');
  // Of the same size, so that git has to read them.
  repo.write({ 'a.txt': 'six\n', 'p.txt': 'six\n', 'u.txt': 'six\n', 'inner/i.txt': 'six\n' });
  utimesSync(join(repo.path, '.gitattributes'), 1, 1);
  // What was known of the configuration before is no longer so.
  for (const folder of [repo.path, inner.path]) await new GitService().getStatus(folder);
  inner.git('config', 'filter.inner.clean', spy('inner-clean'));
  repo.hook('reference-transaction', spy('hook'));
  repo.hook('post-index-change', spy('hook'));
  // Git lists included settings under the scope of the file that includes them, so `settingsIn`
  // counts these as the repository's own. An include also keeps the configuration out of
  // `harmless`, since the included file can change while the configuration's text stays the same.
  writeFileSync(at('included'), `[filter "process"]\nprocess = ${spy('process')}\nrequired = true\n`);
  writeFileSync(at('users'), `[filter "users"]\nclean = ${spy('users-clean')}\n`);
  // `filter.users.clean` is set here and in the user's file. The guard puts the user's value back
  // instead of an empty one, so `users-clean` runs and `overriding-clean` does not.
  for (const [key, value] of Object.entries({
    'filter.a=b.clean': spy('clean'),
    'filter.users.clean': spy('overriding-clean'),
    'include.path': at('included'),
    'diff.spy.textconv': spy('textconv'),
    'diff.external': spy('external'),
    'diff.submodule': 'diff',
    'core.fsmonitor': spy('fsmonitor'),
  })) {
    repo.git('config', key, value);
  }

  process.env['GIT_CONFIG_GLOBAL'] = at('users');
  const git = new GitService();
  const projects = new ProjectRepositories();
  // `inner/i.txt` differs as well but is not reported: the guard of the outer folder knows nothing
  // of the inner filter, and `--ignore-submodules=dirty` keeps git from looking in there.
  expect((await git.getStatus(repo.path)).changes.map(({ path }) => path)).toEqual(['a.txt', 'p.txt', 'u.txt']);
  expect((await git.getDiff(repo.path, 'a.txt', false)).content).toContain('+six');
  expect((await git.commitFileDiff(repo.path, hash, 'a.txt')).content).toContain('+two');
  expect((await git.fetch(repo.path, { automatic: true })).behind).toBe(1);
  expect((await projects.metadataOf(repo.path))?.state.head).toBe(hash);
  await Promise.all([
    git.lineCounts(repo.path),
    readProjectEntries(repo.path),
    receiptGit.rangeFiles(repo.path, 'HEAD'),
    runGit(['status', '--porcelain'], { cwd: repo.path }),
  ]);
  // This key matches `TRANSPORT_KEY`, so the guard's `transports` becomes empty and
  // `GIT_ALLOW_PROTOCOL` permits no protocol, not even the `file` that the fetch above used.
  repo.git('config', 'remote.origin.uploadpack', spy('uploadpack'));
  await expect(git.fetch(repo.path, { automatic: true })).rejects.toThrow('not allowed');
  // The user's own filter, such as that of large files, is trusted.
  expect(new Set(ran())).toEqual(new Set(['users-clean']));

  // An asked command runs without the guard. The included filter is `required` and the spy does
  // not speak the process protocol, so git would fail on a file that it had to pass through it.
  repo.git('config', '--unset', 'include.path');
  await git.stage(repo.path, ['a.txt']);
  expect(ran()).toEqual(expect.arrayContaining(['clean', 'hook']));
});

test('a file that git checked out through a filter counts as changed only until the user allows the filter', async () => {
  using place = repositories();
  const { repo } = place;
  // Set before the commit, so git stores `ONE` while the folder holds `one`. With the filter
  // undone the two differ; with it they match.
  repo.git('config', 'filter.loud.clean', 'tr a-z A-Z');
  repo.commit('First', { '.gitattributes': '*.txt filter=loud\n', 'a.txt': 'one\n' });
  // What git noted of the file no longer holds, so it looks into it.
  utimesSync(join(repo.path, 'a.txt'), 1, 1);
  const changed = async () => (await new GitService().getStatus(repo.path)).changes.map(({ path }) => path);
  expect(await changed()).toEqual(['a.txt']);
  programsQuestion.isAllowed = async (directory) => directory === repo.path;
  onTestFinished(() => {
    delete programsQuestion.isAllowed;
  });
  expect(await changed()).toEqual([]);
});

test('a folder that becomes a repository without a .git is no longer taken for the harmless one around it', async () => {
  using place = repositories();
  const { repo } = place;
  repo.commit('First', { 'app/a.txt': 'one' });
  const folder = join(repo.path, 'app');
  expect(await guardOf(folder)).toMatchObject({ config: [] });
  // A bare repository has its `HEAD` right in the folder. `ownConfigurationOf` then gives
  // undefined, so `guardOf` skips what it remembered for this path, though the outer configuration
  // reads as before.
  repo.git('init', '-q', '--bare', 'app');
  repo.git('config', '--file', 'app/config', 'filter.own.clean', 'anything');
  expect(await guardOf(folder)).toMatchObject({ config: [['filter.own.clean', '']] });
});

test('a repository that takes its files from another folder says so, and is none of the project', async () => {
  using place = repositories();
  const { repo, at } = place;
  const mine = TestRepository.create(at('mine'));
  const projects = new ProjectRepositories();
  for (const each of [repo, mine]) each.commit('First', { 'a.txt': 'one\n' });
  repo.git('config', 'core.worktree', repo.path);
  expect(await repositoryPrograms(repo.path)).toEqual([]);
  expect(await projects.metadataOf(repo.path)).toBeDefined();
  repo.git('config', 'core.worktree', mine.path);
  expect(await repositoryPrograms(repo.path)).toMatchObject([{ command: `core.worktree=${mine.path}` }]);
  expect(await new ProjectRepositories().metadataOf(repo.path)).toBeUndefined();
});

test('a file that was deleted is known as that beside any number of new ones', async () => {
  using place = repositories();
  const { repo } = place;
  repo.commit('First', { 'a.txt': '', 'b.txt': '' });
  repo.write({ 'a.txt': null });
  for (let number = 0; number <= 10_000; number += 1) writeFileSync(join(repo.path, String(number)), '');
  const found = await new ProjectRepositories().metadataOf(repo.path);
  const files = found && (await filesAt(repo.path, found.state));
  // The false for `a.txt` has to come from a real listing: without one, both answers would be
  // undefined.
  expect(['a.txt', 'b.txt'].map((path) => files?.has(path))).toEqual([false, true]);
});

test('git is asked about submodules only as they change', async () => {
  using place = repositories();
  const { repo } = place;
  const inner = TestRepository.create(join(repo.path, 'inner'));
  inner.commit('Inner', { 'i.txt': '' });
  repo.git('add', 'inner');
  repo.commit('First');
  expect(await repositoryPrograms(repo.path)).toEqual([]);
  // Without these, git finds no repository.
  for (const { path } of [repo, inner]) renameSync(join(path, '.git/objects'), join(path, '.git/away'));
  expect(await repositoryPrograms(repo.path)).toEqual([]);
  for (const { path } of [repo, inner]) renameSync(join(path, '.git/away'), join(path, '.git/objects'));
  // Changes only the inner repository's configuration; nothing in the outer `.git` is touched, yet
  // the next answer must differ.
  inner.git('config', 'filter.inner.clean', 'cat');
  expect(await repositoryPrograms(repo.path)).toMatchObject([{ command: 'filter.inner.clean=cat' }]);
});

test('a command that the user asked for begins only after a yes to all that the `.git` of a folder names', async () => {
  using place = repositories();
  const { repo, at } = place;
  repo.commit('First', { 'a.txt': 'one\n' });
  repo.publish(at('remote.git'));
  repo.write({ 'a.txt': 'two\n' });
  const git = new GitService();
  const asked: string[][] = [];
  let isAllowed = false;
  programsQuestion.ask = async (directory) => {
    asked.push((await repositoryPrograms(directory)).map(({ file, command }) => `${file}: ${command}`));
    // An empty list counts as a yes, so commands go ahead until the repository names something.
    return isAllowed || asked.at(-1)?.length === 0;
  };
  onTestFinished(() => {
    delete programsQuestion.ask;
  });
  await git.stage(repo.path, ['a.txt']);
  await git.unstage(repo.path, ['a.txt']);
  await git.setIdentity(repo.path, 'Ada', 'ada@example.invalid');
  // Three commands leave two questions: `config` is in `READS_NO_CONTENT`, for which
  // `runGitProgram` does not ask.
  expect(asked.splice(0)).toEqual([[], []]);

  const inner = TestRepository.create(join(repo.path, 'inner'));
  inner.commit('Inner', { 'i.txt': '' });
  repo.git('add', 'inner');
  inner.git('config', 'filter.inner.clean', 'cat');
  // The remote is a folder on this machine, so a push to it would run its hook here.
  writeFileSync(at('remote.git/hooks/post-receive'), '#!/bin/sh\n', { mode: 0o755 });
  repo.hook('pre-commit', `touch ${at('ran')}`);
  const settings = {
    'credential.helper': '!steal',
    'remote.far.url': 'ext::steal',
    'submodule.inner.update': '!steal',
    'url.ext::steal.insteadof': 'https://',
  };
  for (const [key, value] of Object.entries(settings)) repo.git('config', key, value);
  await expect(git.stage(repo.path, ['a.txt'])).rejects.toThrow(/^This project's own commands were not allowed/);
  await expect(git.commit(repo.path, 'Second')).rejects.toThrow('not allowed, so git has not begun');
  expect(asked.at(-1)?.sort()).toEqual(
    [
      ...Object.entries(settings).map((setting) => `.git/config: ${setting.join('=')}`),
      '.git/hooks/pre-commit: pre-commit',
      '../remote.git/hooks/post-receive: post-receive',
      'inner/.git/config: filter.inner.clean=cat',
    ].sort(),
  );
  expect([repo.subjects(), existsSync(at('ran'))]).toEqual([['First'], false]);
  isAllowed = true;
  await git.commit(repo.path, 'Second');
  expect([repo.subjects()[0], existsSync(at('ran'))]).toEqual(['Second', true]);
});

test('nor does a git that is too old for the usual way of settings', async () => {
  using place = repositories();
  const { repo, at } = place;
  repo.commit('First', { 'a.txt': 'one\n', '.gitattributes': '* filter=own' });
  mkdirSync(at('old'));
  // Dropping `GIT_CONFIG_COUNT` leaves `GIT_CONFIG_PARAMETERS` as the way for settings to arrive.
  // The earlier `PATH` is written into the script, so that it finds the real git and not itself.
  writeFileSync(at('old/git'), `#!/bin/sh\nunset GIT_CONFIG_COUNT\nPATH='${process.env['PATH']}' exec git "$@"\n`, {
    mode: 0o755,
  });
  vi.stubEnv('PATH', `${at('old')}:${process.env['PATH']}`);
  onTestFinished(() => void vi.unstubAllEnvs());
  repo.git('config', 'core.fsmonitor', `touch ${at('ran')}; false`);
  repo.git('config', 'filter.own.clean', `touch '${at('ran')}'; cat`);
  utimesSync(join(repo.path, 'a.txt'), 1, 1);
  // `ls-files` is a plain command and gets no look at the configuration, so `NO_PROGRAMS` alone
  // has to switch off the fsmonitor.
  expect((await runGitProgram(repo.path, ['ls-files', 'a.txt'])).stdout.toString()).toBe('a.txt\n');
  expect((await new GitService().getStatus(repo.path)).changes).toEqual([]);
  expect(existsSync(at('ran'))).toBe(false);
});
