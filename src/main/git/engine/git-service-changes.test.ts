/*
 * Runs the service against real repositories, covering status, diffs, staging, discarding,
 * ignoring, stashes, submodules and the count of what a folder holds alone. Each test opens its
 * place with `using`, so it is disposed of when the test ends, and shares nothing with the others
 * but the one `git` instance. The helper `repo` arranges a state with plain git commands and file
 * writes, the service acts on it, and the outcome is read from the service's answer or from git
 * and the disk. Steps within a test build on each other, so their order matters.
 */
import { existsSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { isolateGit, repositories, TestRepository } from '../../../../test/support/git-repository.ts';
import type { GitStatus } from '../../../lib/types/source-control/git.ts';
import { GitService } from './git-service.ts';

isolateGit();
// Tests here start real git processes one after another, which can take far longer than the
// runner's default limit.
vi.setConfig({ testTimeout: 90_000 });
const git = new GitService();
/**
 * The zero byte is what makes git treat the content as binary.
 */
const BINARY = Uint8Array.of(0, 1, 2);
/**
 * Flattens a change to one line, so that a whole status compares as a list: a staged rename gives
 * 'staged renamed old > new name', and a change without an old path has no arrow.
 */
const told = ({ changes }: GitStatus): string[] =>
  changes.map(
    ({ path, oldPath, status, staged }) =>
      `${staged ? 'staged' : 'working'} ${status} ${oldPath ? `${oldPath} > ` : ''}${path}`,
  );

test('the status has a change for each side of a file', async () => {
  using place = repositories();
  const { repo } = place;
  // Before the first commit there is no HEAD to resolve, and the branch still has to be named.
  expect(await git.getStatus(repo.path)).toMatchObject({ branch: 'main', clean: true, upstream: null });
  repo.commit('Start', { edited: '1\n', gone: '1\n', old: 'a\nb\nc\nd\n' });
  repo.git('mv', 'old', 'new name');
  // A second change to `gone` follows after the `add`: its index copy then differs from HEAD and
  // the missing file from the index, which makes two entries of one path. `new name` likewise is a
  // staged rename plus a line that is in the working tree alone.
  repo.write({ edited: '2\n', gone: '2\n', added: '' });
  repo.git('add', '-A');
  repo.write({ gone: null, 'new name': 'a\nb\nc\nd\ne\n', 'dir/日本': '' });
  const status = await git.getStatus(repo.path);
  expect(told(status)).toEqual([
    'staged added added',
    'staged modified edited',
    'staged modified gone',
    'working deleted gone',
    'staged renamed old > new name',
    'working modified new name',
    'working untracked dir/日本',
  ]);
  // Sides are counted, not files. The seven entries above are four staged, two unstaged and one
  // untracked, though they name five paths.
  expect(status).toMatchObject({ stagedChanges: 4, unstagedChanges: 2, untrackedChanges: 1 });
  // The staged side of a rename is compared with the content under the old name, so an unchanged
  // text adds nothing. The fifth line, 'e', is not staged and must not show up here.
  expect(await git.getDiff(repo.path, 'new name', true)).toMatchObject({ additions: 0, before: 'a\nb\nc\nd\n' });
  repo.git('checkout', '-q', '--detach');
  expect(await git.getStatus(repo.path)).toMatchObject({ branch: 'HEAD', detached: true });
  // Git allows the ideographic space in a branch name, unlike the plain one. Splitting or trimming
  // git's output at Unicode whitespace would cut this name in two.
  repo.git('checkout', '-q', '-b', '検索\u3000機能');
  expect(await git.getStatus(repo.path)).toMatchObject({ branch: '検索\u3000機能', detached: false });
});

// Each first name means something else to git if passed on as it is: a pattern that matches the
// second, an option, a text to trim, a comment in an ignore file, or, as `:1:a`, stage 1 of the
// file `a`. The second name is the file that would be hit by mistake.
test.each([
  ['app/[id]/x', 'app/i/x'],
  ['-f', 'other'],
  [' lead', 'lead'],
  ['*.txt', 'a.txt'],
  ['#größe 文', 'other'],
  ['1:a', 'a'],
])('%s is taken letter for letter, and %s is left alone', async (name, bystander) => {
  using place = repositories();
  const { repo } = place;
  repo.write({ [name]: '1\n', [bystander]: '1\n' });
  const staged = (status: GitStatus) => status.changes.filter((change) => change.staged).map(({ path }) => path);
  expect(staged(await git.stage(repo.path, [name]))).toEqual([name]);
  expect(staged(await git.unstage(repo.path, [name]))).toEqual([]);
  const hash = repo.commit('Start');
  // The two files get different texts, so a diff that reads the wrong one would show '3\n' instead
  // of '2\n'.
  repo.write({ [name]: '2\n', [bystander]: '3\n' });
  expect(await git.getDiff(repo.path, name, false)).toMatchObject({ before: '1\n', after: '2\n', additions: 1 });
  // What is left after the stash is the other file's edit, so the pathspec took exactly one file.
  expect(told(await git.stash(repo.path, 'mine', [name]))).toEqual([`working modified ${bystander}`]);
  expect(await git.listStashes(repo.path)).toMatchObject([
    { id: 'stash@{0}', message: 'On main: mine', branch: 'main' },
  ]);
  expect(await git.stashDiff(repo.path, 'stash@{0}')).toMatchObject([{ path: name }]);
  // The pop brings the '2\n' back, which gives the discard after it something to undo.
  await git.popStash(repo.path);
  expect(told(await git.discard(repo.path, [name]))).toEqual([`working modified ${bystander}`]);
  repo.write({ [name]: '4\n' });
  // Here the '4\n' is replaced from the first commit, whose hash was kept above. Index and disk
  // both match HEAD again, so the file is not listed.
  expect(told(await git.restoreFiles(repo.path, hash, [name], 'worktree'))).toEqual([`working modified ${bystander}`]);
  await git.ignore(repo.path, [name]);
  // A tracked file is never listed as ignored. Taking the other one out of the index makes it show
  // up below if the new pattern matches it as well.
  repo.git('rm', '-q', '--cached', '--', bystander);
  expect(repo.git('ls-files', '-z', '--others', '--ignored', '--exclude-standard')).toBe(`${name}\0`);
});

test('staging and discarding do what git would refuse or overdo', async () => {
  using place = repositories();
  const { repo } = place;
  repo.commit('Start', { removed: '', 'out/kept': '1', 'src/a': '1', 'pkg/src/a': '1' });
  repo.git('rm', '-q', 'removed');
  // The ignore file ends without a newline, which matters when lines are appended further down.
  // `out/kept` is tracked although its folder is now ignored.
  repo.write({ '.gitignore': 'out\n*.env', 'out/kept': '2', 'src/a': '2', 'src/new/b': '', 'src/my.env': '' });
  // An empty list stages nothing, rather than everything: the deletion made by `git rm` stays the
  // one staged change.
  expect(await git.stage(repo.path, [])).toMatchObject({ stagedChanges: 1 });
  // `removed` is neither in the index nor on disk any more, and a plain `git add` would fail on
  // both of these paths. The count rises from 1 to 2 because `out/kept` is staged.
  expect(await git.stage(repo.path, ['removed', 'out/kept'])).toMatchObject({ stagedChanges: 2 });
  // A project inside a repository: git's paths begin at the root.
  await git.discard(join(repo.path, 'pkg'), ['src']);
  // The tracked file has its committed text again and the new one is gone, while the ignored
  // `src/my.env` is left on disk.
  expect([repo.read('src/a'), existsSync(join(repo.path, 'src/new/b')), repo.read('src/my.env')]).toEqual([
    '1',
    false,
    '',
  ]);
  repo.write({ notes: '', 'src/notes': '' });
  const { changes } = await git.ignore(repo.path, ['pkg', 'pkg', 'notes']);
  // The folder was given twice and makes one line, with a slash at its end. The missing newline
  // after `*.env` is put in first, or the two patterns would run together.
  expect(repo.read('.gitignore')).toBe('out\n*.env\n/pkg/\n/notes\n');
  // The leading slash ties `/notes` to the root, so a file of the same name in `src` is still
  // reported.
  expect(changes.map(({ path }) => path)).toContain('src/notes');
  // `src/..` is the root itself, and the second `..` leaves it. A check of the first characters
  // alone would let this path pass.
  await expect(git.discard(repo.path, ['src/../../x'])).rejects.toThrow('Repository path escapes the project root');

  // Git can record no commit of it.
  repo.git('init', '-q', 'inner');
  repo.write({ 'src/a': 'mine', 'inner/file': '' });
  // One path that git refuses does not hold the others back: the call fails with git's reason, and
  // `src/a` is staged all the same.
  await expect(git.stage(repo.path, ['inner/', 'src/a'])).rejects.toThrow(/not stage all of it.*'inner\/'/);
  expect(told(await git.getStatus(repo.path))).toContain('staged modified src/a');
  // Git would take a lone `src` for a path and restore the folder from the index. Asked for a
  // branch, the service has to fail on the name instead.
  await expect(git.checkout(repo.path, 'src')).rejects.toThrow('invalid reference');
  expect(repo.read('src/a')).toBe('mine');
});

test('a file that git was only told of goes with its discard, and the one that it was renamed from comes back', async () => {
  using place = repositories();
  const { repo } = place;
  repo.commit('Start', { old: 'a\nb\nc\n' });
  repo.write({ new: 'a\nb\nc\n', old: null, other: 'text' });
  // `--intent-to-add` puts a name without content into the index. The files are then tracked, yet
  // the whole text counts as a change of the working tree, and git can pair `new` with the missing
  // `old`.
  repo.git('add', '--intent-to-add', 'new', 'other');
  expect(told(await git.getStatus(repo.path))).toEqual(['working renamed old > new', 'working added other']);
  // The two announced files have no content in the index to return to, so they are deleted. `old`
  // has one and is written again.
  expect(await git.discard(repo.path, ['new', 'old', 'other'])).toMatchObject({ clean: true });
  expect(['new', 'old', 'other'].map((name) => existsSync(join(repo.path, name)))).toEqual([false, true, false]);
});

test('a diff is bounded, says so, has the letters of old encodings, and shows no file outside the repository', async () => {
  using place = repositories();
  const { repo, at } = place;
  // One line has 22 bytes, so the text has 660,000 and is above the limit of 512,000 on its own.
  const long = 'a line of a long file\n'.repeat(30_000);
  // In Latin-1 the letter is a single byte that is not valid UTF-8 and would turn into a
  // replacement character if read as such.
  const first = repo.commit('Start', { picture: BINARY, grown: '', long, old: Buffer.from('é\n', 'latin1') });
  repo.write({
    picture: Uint8Array.of(0, 3),
    grown: long,
    long: `${long}end\n`,
    fresh: 'a\nb\n',
    old: Buffer.from('è\n', 'latin1'),
  });
  writeFileSync(at('secret'), 'secret');
  symlinkSync(at('secret'), join(repo.path, 'link'));
  const diffOf = (path: string) => git.getDiff(repo.path, path, false);
  const grown = await diffOf('grown');
  // The additions are those of the whole change, 30,000, although the shown text ends well before
  // that many lines.
  expect(grown).toMatchObject({ truncated: true, additions: 30_000 });
  expect(grown.content.slice(512_000)).toBe('\n… (diff truncated to 512000 bytes)');
  // The changed line is shown, while `truncated` is still set for a file of 660,004 bytes.
  expect(await diffOf('long')).toMatchObject({ truncated: true, content: expect.stringContaining('+end') });
  // A binary file has no `after` at all, rather than an empty one that would read as an empty
  // text.
  expect(await diffOf('picture')).toSatisfy((diff) => diff.binary && !('after' in diff));
  expect(await diffOf('fresh')).toMatchObject({ content: '+a\n+b', additions: 2, before: '' });
  expect(await diffOf('old')).toMatchObject({ before: 'é\n', after: 'è\n' });
  repo.write({ old: 'è\n' });
  // Only the file on disk is UTF-8 now and the index still has the Latin-1 bytes, so each side has
  // to be decoded by itself.
  expect(await diffOf('old')).toMatchObject({ before: 'é\n', after: 'è\n' });
  // Git stores the target's path as the content of a link. Following the link would show the text
  // of a file outside the repository.
  expect((await diffOf('link')).after).toBe(at('secret'));
  // The first commit has no parent to be compared with, and still lists the files that it brought.
  expect((await git.commitDiff(repo.path, first)).map(({ path }) => path)).toEqual(['grown', 'long', 'old', 'picture']);
});

test('a failed hook and a held lock are told in git’s words, and an abandoned lock is broken', async () => {
  using place = repositories();
  const { repo } = place;
  repo.commit('Start', { a: '1' });
  // Nothing to commit is an answer with `hadNothing`, not an error.
  expect(await git.commit(repo.path, 'Nothing')).toMatchObject({ clean: true, hadNothing: true });
  // The lock is as fresh as one that a running git holds, so it must be respected.
  repo.write({ a: '2', '.git/index.lock': '' });
  await expect(git.stage(repo.path, ['a'])).rejects.toThrow(/Unable to create .*index\.lock/);
  await expect(git.stash(repo.path)).rejects.toThrow('index.lock');
  // The times are in seconds, which dates the lock to the first second of 1970. That age makes it
  // count as left behind, and the same call now succeeds.
  utimesSync(join(repo.path, '.git/index.lock'), 1, 1);
  const { ages } = await git.stage(repo.path, ['a']);
  // `Date.now()` has whole milliseconds and a file's time has fractions, so a file written this
  // instant can seem to come from the future. The lower bound leaves room for that.
  expect(ages).toEqual([['a', expect.toSatisfy((age) => age > -100 && age < 60_000)]]);
  // The hook colours its output. The expected message has the words without the escape sequences.
  repo.hook('pre-commit', String.raw`printf '\033[31mlint\033[0m found 3 problems\n'; exit 1`);
  await expect(git.commit(repo.path, 'Two')).rejects.toThrow('lint found 3 problems');
  // A hook that prints nothing leaves no words to repeat, so the exit code is told instead.
  repo.hook('pre-commit', 'exit 1');
  await expect(git.commit(repo.path, 'Two')).rejects.toThrow('git commit ended with exit code 1');
  expect(repo.subjects()).toEqual(['Start']);
});

test('a staged rename is stashed by its two names', async () => {
  using place = repositories();
  const { repo } = place;
  repo.commit('Start', { old: 'text', other: '1' });
  repo.git('mv', 'old', 'new');
  repo.write({ other: '2' });
  // Git records the rename as one deletion and one addition. With both names given, neither half
  // stays behind in the index.
  await git.stash(repo.path, '', ['new', 'old']);
  expect(repo.status()).toEqual([' M other']);
  await git.popStash(repo.path);
  expect([repo.read('new'), existsSync(join(repo.path, 'old'))]).toEqual(['text', false]);
});

test('a stash of chosen files holds nothing that is staged of others, which stays staged', async () => {
  using place = repositories();
  const { repo } = place;
  repo.commit('Start', { a: '1\n', b: '1\n', gone: '' });
  repo.git('rm', '-q', 'gone');
  repo.write({ a: '2\n', b: '2\n' });
  repo.git('add', 'a', 'b');
  repo.write({ b: '3\n' });
  await git.stash(repo.path, '', ['b']);
  // In git's short status the first column is the index and the second the working tree: `a` and
  // `gone` are still staged, and `b` is back at its commit.
  expect([repo.status(), repo.git('stash', 'show', '--name-only')]).toEqual([['M  a', 'D  gone'], 'b']);
  repo.commit('Others', { a: '3\n' });
  await git.popStash(repo.path);
  // `b` returns with '2\n' staged and '3\n' on disk, hence a letter in both columns. The commit
  // made in between touched other files and is not in its way.
  expect([repo.status(), repo.read('b')]).toEqual([['MM b'], '3\n']);
});

test('a stash gives back what was staged as such, as long as that fits', async () => {
  using place = repositories();
  const { repo } = place;
  repo.commit('Start', { a: '1\n' });
  // Leaves three versions of one file: '1\n' committed, '2\n' staged and '3\n' on disk. The stash
  // has to carry the last two.
  const stashed = async (): Promise<void> => {
    repo.write({ a: '2\n' });
    repo.git('add', 'a');
    repo.write({ a: '3\n' });
    await git.stash(repo.path);
  };
  await stashed();
  await git.popStash(repo.path);
  expect(repo.status()).toEqual(['MM a']);
  await stashed();
  // The commit already has the text that the stash would bring to the disk. The pop then leaves
  // nothing changed, and the stash is used up.
  repo.commit('The same', { a: '3\n' });
  await git.popStash(repo.path);
  expect([repo.status(), await git.listStashes(repo.path)]).toEqual([[], []]);
  // Git would take the new file for one in the way, and unstage it.
  await stashed();
  repo.write({ b: 'b\n' });
  repo.git('add', 'b');
  await git.popStash(repo.path);
  // `a` is missing here because its stashed text, '3\n', is what the last commit has.
  expect(repo.status()).toEqual(['A  b']);
});

test('a stash shows the new files that it holds, too, and gives one of them back', async () => {
  using place = repositories();
  const { repo } = place;
  repo.commit('Start', { a: '1\n' });
  repo.write({ a: '2\n', ' new': 'n\n' });
  // With this option git puts the untracked files into a third parent of the stash commit, apart
  // from the tracked changes.
  repo.git('stash', 'push', '--include-untracked');
  const commit = (await git.listStashes(repo.path))[0]?.commit ?? '';
  // By its number, another one would be meant from now on.
  repo.write({ a: '3\n' });
  // This stash becomes `stash@{0}` and moves the earlier one to `stash@{1}`, whereas the hash
  // taken above keeps naming the same stash.
  repo.git('stash', 'push');
  const shown = await git.stashDiff(repo.path, commit);
  expect(shown.map(({ path, status }) => [path, status])).toEqual([
    ['a', 'modified'],
    [' new', 'untracked'],
  ]);
  const diffs = shown.map(({ path }) => git.stashFileDiff(repo.path, commit, path));
  expect(await Promise.all(diffs)).toMatchObject([{ before: '1\n', after: '2\n' }, { after: 'n\n' }]);
  // `^3` is the parent with the untracked files; the stash commit's own tree does not have ' new'.
  await git.restoreFiles(repo.path, `${commit}^3`, [' new'], 'worktree');
  expect(repo.read(' new')).toBe('n\n');
  await git.dropStash(repo.path, commit);
  // The newer stash is the one left, so the drop went by commit and not by position.
  expect(repo.git('show', 'stash:a')).toBe('3');
  await expect(git.popStash(repo.path, commit)).rejects.toThrow('not there any more');
});

test('a file that git names is found above the project, too, and no link leads out of the repository', async () => {
  using place = repositories();
  const { repo } = place;
  repo.write({ 'package.json': '', 'app/package.json': '' });
  const app = join(repo.path, 'app');
  // Both files exist. Git's paths begin at the root of the repository, so the one beside the
  // project's own is not what was named.
  expect(await git.locate(app, 'package.json')).toBe(join(repo.path, 'package.json'));
  symlinkSync('/etc/hosts', join(repo.path, 'hosts'));
  await expect(git.locate(app, 'hosts')).rejects.toThrow('hosts leads out of the repository');
});

test('what would go with a project’s folder is counted, and a repository around it keeps its commits', async () => {
  using place = repositories();
  const { repo, at } = place;
  const none = { files: 0, ignored: [], commits: 0, stashes: 0 };
  expect(await git.heldAlone(repo.path)).toEqual(none);
  repo.commit('Start', { 'app/a': '1', '.gitignore': '.env\n__pycache__\n' });
  repo.publish(at('remote.git'));
  repo.write({ '__pycache__/a.pyc': '' });
  // The bytecode cache is ignored by git too but not reported, since it can be made again from the
  // sources.
  expect(await git.heldAlone(repo.path)).toEqual(none);
  repo.write({ 'app/a': '2' });
  repo.git('stash', '-q');
  // A commit made on a detached HEAD is on no branch. It is nowhere else either, so it has to be
  // counted.
  repo.git('checkout', '-q', '--detach');
  repo.commit('Mine', { b: '1' });
  repo.write({ 'app/new/one': '', 'app/new/two': '', b: '2', '.env': 'KEY=1' });
  // The three files are `b` and the two in `app/new`, counted one by one although git can sum up a
  // new folder as a single entry.
  expect(await git.heldAlone(repo.path)).toEqual({ files: 3, ignored: ['.env'], commits: 1, stashes: 1 });
  repo.write({ 'app/.env': 'KEY=2' });
  // Commits and stashes live in the `.git` folder above `app` and would survive its deletion.
  // Ignored files are named from the folder that was asked about.
  expect(await git.heldAlone(join(repo.path, 'app'))).toEqual({ ...none, files: 2, ignored: ['.env'] });
  repo.write({ '.gitignore': 'new\n' });
  // The folder as a whole is ignored now, so it is named as one, and the two files in it no longer
  // count as untracked.
  expect(await git.heldAlone(join(repo.path, 'app/new'))).toEqual({ ...none, ignored: ['./'] });
  expect(await git.heldAlone(dirname(repo.path))).toEqual(none);
});

test('what repositories inside a project’s folder hold alone goes with it, too', async () => {
  using place = repositories();
  const { repo, at } = place;
  const inner = TestRepository.create(join(repo.path, 'app/inner'));
  inner.commit('Start', { a: '1' });
  inner.publish(at('inner.git'));
  inner.write({ a: '2' });
  inner.git('stash', '-q');
  inner.commit('Mine', { b: '1' });
  // The outer commit records the inner repository by its commit hash, and `.gitmodules` makes it a
  // submodule.
  repo.commit('Start', { '.gitmodules': '[submodule "inner"]\n\tpath = app/inner\n\turl = ./inner\n' });
  repo.publish(at('remote.git'));
  inner.write({ a: '2', new: '' });
  const nested = TestRepository.create(join(repo.path, 'app/nested'));
  nested.commit('Start', { a: '1' });
  nested.write({ a: '2', '.gitignore': '.env', '.env': 'KEY=1' });
  // The second checkout lies in the project's folder too, but its files and commit are published,
  // so it adds nothing to the numbers.
  repo.git('worktree', 'add', '-q', 'beside');
  // Files: `a` and `new` in `inner`, `a` and `.gitignore` in `nested`. Commits: 'Mine' in the
  // first and 'Start' in the second, which was never published. The stash is that of `inner`.
  const alone = { files: 4, commits: 2, stashes: 1 };
  expect(await git.heldAlone(repo.path)).toEqual({ ...alone, ignored: ['app/nested/.env'] });
  expect(await git.heldAlone(join(repo.path, 'app'))).toEqual({ ...alone, ignored: ['nested/.env'] });
});

test('a submodule is named, and a discard that leaves it on its commit does not pass for one', async () => {
  using place = repositories();
  const { repo } = place;
  const inner = TestRepository.create(join(repo.path, 'lib/inner'));
  inner.commit('Start', { a: '1' });
  repo.commit('Start', { b: '1', '.gitmodules': '[submodule "inner"]\n\tpath = lib/inner\n\turl = ./inner\n' });
  inner.commit('Later', { a: '2' });
  repo.write({ b: '2' });
  // `git checkout` on a submodule's path leaves the submodule where it is, so the call fails
  // rather than report success. `b` is put back nonetheless, as the status below shows.
  await expect(git.discard(repo.path, ['lib/inner', 'b'])).rejects.toThrow('Check out another one in lib/inner');
  const status = await git.getStatus(repo.path);
  expect([told(status), status.submodules]).toEqual([['working modified lib/inner'], ['lib/inner']]);
  // The submodule is on a newer commit than the recorded one, which is work done there and not a
  // leftover.
  expect(status.changes[0]?.isLeftBehind).toBe(undefined);
  // As a pull leaves it.
  repo.git('add', 'lib/inner');
  // The index has the later commit and the checkout the earlier one, so the same path has a staged
  // and an unstaged change.
  inner.git('checkout', '-q', 'HEAD~1');
  expect((await git.getStatus(repo.path)).changes).toMatchObject([{ staged: true }, { isLeftBehind: true }]);
  inner.git('checkout', '-q', 'main');
  // As a switch leaves it.
  repo.git('checkout', '-qb', 'next');
  repo.git('commit', '-qm', 'Later inner');
  repo.git('checkout', '-q', 'main');
  // The branch records the earlier commit again, while git left the submodule on the later one.
  expect((await git.getStatus(repo.path)).changes).toMatchObject([{ staged: false, isLeftBehind: true }]);
  // Whoever then checks the same commit out means it.
  vi.stubEnv('GIT_COMMITTER_DATE', `${Math.ceil(Date.now() / 1_000) + 60} +0000`);
  for (const commit of ['HEAD~1', 'main']) inner.git('checkout', '-q', commit);
  vi.unstubAllEnvs();
  expect((await git.getStatus(repo.path)).changes[0]?.isLeftBehind).toBe(undefined);
  repo.git('submodule', '--quiet', 'init');
  repo.git('submodule', '--quiet', 'absorbgitdirs');
  // With this setting a checkout in the outer repository moves the submodule along, so the same
  // discard now succeeds.
  repo.git('config', 'submodule.recurse', 'true');
  expect(told(await git.discard(repo.path, ['lib/inner']))).toEqual([]);
  // A plain clone leaves the submodule's folder empty, which is reported apart from submodules
  // that are checked out.
  const { submodules, emptySubmodules } = await git.getStatus(repo.clone(place.at('clone')).path);
  expect([submodules, emptySubmodules]).toEqual([undefined, ['lib/inner']]);
});
