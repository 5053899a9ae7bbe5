/*
 * Checks how GitService deals with conflicts, by running it against real repositories that are
 * made for each test. Most tests let diverge build the branches main and side from a common
 * commit, start a merge, rebase, pick or stash that collides, and compare the status, the files
 * and the index with what is expected. Commands through repo.git stand for what a user does in a
 * terminal, while those through git are the service under test. The table at the top needs no
 * repository and checks the parsing of markers alone.
 */
import { chmodSync, existsSync, mkdirSync, readdirSync, rmSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { isolateGit, repositories, TestRepository } from '../../../../test/support/git-repository.ts';
import { newestStash } from '../used-stashes.ts';
import { buildInitialConflictWorkFile, parseConflictHunks } from './conflict-hunks.ts';
import { GitService } from './git-service.ts';

isolateGit();
vi.setConfig({ testTimeout: 90_000 });
/**
 * The limit is low enough for a small file to exceed it: the file "long" below has 362 characters
 * in each version.
 */
const git = new GitService({ conflictFileLimit: () => Promise.resolve(200) });

/**
 * Bytes are for content that isn't UTF-8, and null is for a file that this version doesn't have.
 */
type Version = string | Uint8Array | null;

/** Each file with its common, current and incoming content. */
function diverge(repo: TestRepository, files: Record<string, [Version, Version, Version]>): void {
  // Index 0 is the common version, 1 the current and 2 the incoming one.
  const versions = (at: number) =>
    Object.fromEntries(Object.entries(files).map(([name, all]) => [name, all[at] ?? null]));
  repo.commit('Start', versions(0));
  repo.git('checkout', '-qb', 'side');
  repo.commit('Theirs', versions(2));
  // The incoming commit is made first, so that the repository ends up on main. Merging side then
  // has main as its current side.
  repo.git('checkout', '-q', 'main');
  repo.commit('Ours', versions(1));
}

// Each row has a text, the blocks expected in it and the document that the editor starts with,
// where a block gives way to its current side. Lines count from 1 and include the markers, so the
// first block runs from 2 to 6. Only runs of exactly seven signs are markers: the nine signs of
// "=========" are content, also inside a base that holds a conflict of its own. A block that is
// never closed stays as text.
test.each([
  [
    'a\n<<<<<<< HEAD\nx\n=======\ny\n>>>>>>> side\nb\n',
    [{ startLine: 2, endLine: 6, theirsLabel: 'side', base: null }],
    'a\nx\nb\n',
  ],
  ['<<<<<<<\nx\n||||||| base\no\n=======\ny\n>>>>>>>\n', [{ oursLabel: 'ours', base: 'o', theirs: 'y' }], 'x\n'],
  ['a\n<<<<<<< HEAD\n=======\ny\n>>>>>>> side\n', [{ ours: '' }], 'a\n'],
  ['<<<<<<< HEAD\nChangelog\n=========\n=======\ny\n>>>>>>> side\n', [{ theirs: 'y' }], 'Changelog\n=========\n'],
  [
    '<<<<<<< HEAD\nx\n||||||| base\n<<<<<<<<< a\n=========\n>>>>>>>>> b\n=======\ny\n>>>>>>> side\n',
    [{ endLine: 9, theirs: 'y' }],
    'x\n',
  ],
  ['<<<<<<< HEAD\nx\n=======\nnever closed\n', [], '<<<<<<< HEAD\nx\n=======\nnever closed\n'],
])('the blocks of %j', (text, hunks, document) => {
  // Objects are compared by the fields given, but the number of blocks must match, so an empty
  // list demands that none is found.
  expect(parseConflictHunks(text)).toMatchObject(hunks);
  expect(buildInitialConflictWorkFile(text).content).toBe(document);
});

test('a draft outlives the editor, and a resolution keeps the file’s line ends and mode', async () => {
  using place = repositories();
  const { repo } = place;
  diverge(repo, { 'run.sh': ['a\r\n1\r\n', 'a\r\n2\r\n', 'a\r\n3\r\n'] });
  expect(await git.merge(repo.path, 'side')).toMatchObject({ conflicted: [{ path: 'run.sh', reason: 'content' }] });
  // The mode changes after the merge has written the file, so the index still has the old one.
  // Staging the resolution has to pick up the new mode.
  chmodSync(join(repo.path, 'run.sh'), 0o755);
  const { content, hunks } = await git.prepareConflictWorkFile(repo.path, 'run.sh');
  // The editor gets plain line ends although the file has \r\n. In "a\n2\n", offsets 2 to 3 hold
  // the "2" of the current side; once the draft makes it "23", the block ends at 4.
  expect([content, hunks]).toMatchObject(['a\n2\n', [{ from: 2, to: 3 }]]);
  await git.saveConflictDraft(repo.path, 'run.sh', 'a\n23\n', JSON.stringify([{ ...hunks[0], to: 4, edited: true }]));
  expect(await git.prepareConflictWorkFile(repo.path, 'run.sh')).toMatchObject({
    content: 'a\n23\n',
    hunks: [{ edited: true }],
  });
  // The draft is kept apart from the file, which still has its markers, so the file stays
  // conflicted.
  expect(await git.resolveConflicted(repo.path, 'run.sh')).toMatchObject({
    changes: [{ status: 'conflicted' }],
    mergeMessage: "Merge branch 'side'",
  });
  await expect(git.saveConflictResolution(repo.path, 'run.sh', repo.read('run.sh'))).rejects.toThrow(
    'unresolved conflict markers',
  );
  // Once the file itself has changed, the draft no longer fits it: the document is built anew from
  // the file, and "23" is gone.
  repo.write({ 'run.sh': `#\r\n${repo.read('run.sh')}` });
  expect((await git.prepareConflictWorkFile(repo.path, 'run.sh')).content).toBe('#\na\n2\n');
  await git.saveConflictResolution(repo.path, 'run.sh', 'a\n23\n');
  // The first six characters of the index entry are its mode.
  expect([repo.read('run.sh'), repo.status(), repo.git('ls-files', '-s').slice(0, 6)]).toEqual([
    'a\r\n23\r\n',
    ['M  run.sh'],
    '100755',
  ]);
});

test('what the editor can’t show whole is never saved over, and a side is taken also where it deleted the file', async () => {
  using place = repositories();
  const { repo, at } = place;
  const tail = 'the same\n'.repeat(40);
  // In this encoding "é" is a single byte that isn't valid UTF-8, so the file can't be shown as
  // text.
  const latin = (text: string) => Buffer.from(text, 'latin1');
  diverge(repo, {
    long: [`1\n${tail}`, `2\n${tail}`, `3\n${tail}`],
    latin: [latin('é1'), latin('é2'), latin('é3')],
    dropped: ['1', '2', null],
  });
  await git.merge(repo.path, 'side');
  for (const path of ['long', 'latin'])
    await expect(git.saveConflictResolution(repo.path, path, 'x')).rejects.toThrow('too large or not text');
  await expect(git.merge(repo.path, 'side')).rejects.toThrow('unmerged files');
  mkdirSync(at('outside'));
  // With .tdl being a link, preparing a file would write outside the repository. It has to fail
  // and leave the linked folder empty.
  symlinkSync(at('outside'), join(repo.path, '.tdl'));
  await expect(git.prepareConflictWorkFile(repo.path, 'long')).rejects.toThrow('behind a link');
  expect(readdirSync(at('outside'))).toEqual([]);
  // Naming a path settles that file alone; the other two stay conflicted.
  const { changes } = await git.acceptConflictSide(repo.path, 'current', 'latin');
  expect(changes.filter(({ status }) => status === 'conflicted')).toEqual([
    { path: 'dropped', status: 'conflicted', staged: true, deletedBy: 'incoming' },
    { path: 'long', status: 'conflicted', staged: true },
  ]);
  // Without a path, all that is still conflicted takes the side. Here this deletes "dropped", and
  // "latin" is missing from the status because its current side equals HEAD.
  await git.acceptConflictSide(repo.path, 'incoming');
  expect([repo.status(), repo.read('long')]).toEqual([['D  dropped', 'M  long', '?? .tdl'], `3\n${tail}`]);
});

test('a merge or rebase that can’t start fails with git’s words, and so does a stash that conflicts', async () => {
  using place = repositories();
  const { repo } = place;
  diverge(repo, { a: ['1', '2', '3'] });
  repo.write({ a: 'unsaved' });
  await expect(git.merge(repo.path, 'side')).rejects.toThrow('would be overwritten');
  await expect(git.rebase(repo.path, 'side')).rejects.toThrow('unstaged changes');
  // The stash is made on main, where the file was "2", and brought back on side, where it is "3",
  // so the two changes collide.
  await git.stash(repo.path);
  await git.checkout(repo.path, 'side');
  await expect(git.popStash(repo.path)).rejects.toThrow('CONFLICT');
  // Git keeps a stash whose return conflicts, so nothing of it is lost.
  expect(await git.listStashes(repo.path)).toHaveLength(1);
});

test.each(['merge', 'rebase'] as const)('what a %s put aside and brought back with conflicts is told', async (how) => {
  using place = repositories();
  const { repo } = place;
  // The branches change different files, so they join without a conflict. Only the uncommitted
  // change to "a" collides with the incoming "2" when it is brought back.
  diverge(repo, { a: ['1\n', '1\n', '2\n'], b: ['1\n', '2\n', '1\n'] });
  repo.git('config', `${how}.autoStash`, 'true');
  repo.write({ a: 'uncommitted\n' });
  const result = expect.stringContaining('completed. What was not committed conflicts');
  expect(await git[how](repo.path, 'side')).toMatchObject({ result, conflicted: [{ path: 'a' }] });
});

test('a merge that finds the index locked waits for it, and never leaves itself to be committed without the other side', async () => {
  using place = repositories();
  const { repo } = place;
  diverge(repo, { a: ['1', '1', '2'], b: ['1', '2', '1'] });
  repo.write({ '.git/index.lock': '' });
  // This lock stays, so the attempt gives up in the end. The next merge starts with the lock still
  // there and must succeed once it goes after 200 ms.
  await expect(git.merge(repo.path, 'side')).rejects.toThrow('Another git process');
  const merging = git.merge(repo.path, 'side');
  setTimeout(() => rmSync(join(repo.path, '.git/index.lock')), 200);
  expect(await merging).toMatchObject({ conflicted: [] });
  // Each side changed one file to "2", so both values show that neither side was lost.
  expect([repo.read('a'), repo.read('b')]).toEqual(['2', '2']);
});

test('a stash takes nothing of what a merge brings, and one’s own changes beside it', async () => {
  using place = repositories();
  const { repo } = place;
  // The merge conflicts in "a" and brings a clean change to "b", while "c" is touched by neither
  // branch and gets the user's own change.
  diverge(repo, { a: ['1\n', '2\n', '3\n'], b: ['1\n', '1\n', '2\n'], c: ['1\n', '1\n', '1\n'] });
  repo.write({ c: 'mine\n' });
  await git.merge(repo.path, 'side');
  await expect(git.stash(repo.path, '', ['b'])).rejects.toThrow('in-progress merge before stashing');
  await git.stash(repo.path, '', ['c']);
  // Stashing "c" leaves the merge as it was: "a" unmerged and "b" staged.
  expect(repo.status()).toEqual(['UU a', 'M  b']);
  await git.abortMerge(repo.path);
  await git.popStash(repo.path);
  expect([repo.status(), repo.read('c')]).toEqual([[' M c'], 'mine\n']);
});

test('an open merge or rebase is not left for another branch or a stash, and a rebase that was left goes on nowhere else', async () => {
  using place = repositories();
  const { repo } = place;
  diverge(repo, { a: ['1\n', '2\n', '3\n'] });
  // The hashes of all local branches, to show at the end that none has moved.
  const tips = () => repo.git('for-each-ref', '--format=%(objectname)', 'refs/heads');
  const before = tips();
  for (const how of ['merge', 'rebase'] as const) {
    await git[how](repo.path, 'side');
    // With the conflict settled the operation is still open, and that alone must be enough for the
    // refusals.
    await git.acceptConflictSide(repo.path, 'current');
    const refusal = `Finish or abort the in-progress ${how} before switching branches`;
    await expect(git.checkout(repo.path, 'side')).rejects.toThrow(refusal);
    await expect(git.createBranch(repo.path, 'new')).rejects.toThrow(refusal);
    await expect(git.stash(repo.path)).rejects.toThrow(`in-progress ${how} before stashing`);
    // The rebase is left open after the loop, for the steps below it.
    if (how !== 'merge') continue;
    await expect(git.reset(repo.path, 'mixed')).rejects.toThrow('in-progress merge before resetting');
    await git.abortMerge(repo.path);
  }
  // Git itself allows this switch during a rebase. To continue from here would put the replayed
  // commits on the wrong branch.
  repo.git('checkout', '-q', 'side');
  await expect(git.rebaseAction(repo.path, 'continue')).rejects.toThrow('has left the rebase for side');
  expect(await git.abortRebase(repo.path)).toMatchObject({ branch: 'main', clean: true });
  expect(tips()).toBe(before);
});

test('what a terminal has begun is named until its last commit, and not taken for a rebase', async () => {
  using place = repositories();
  const { repo } = place;
  diverge(repo, { a: ['1\n', '2\n', '3\n'] });
  repo.git('checkout', '-q', 'side');
  // Lines that begin with # look like git's comments, but belong to this message and have to
  // survive.
  repo.git('commit', '--amend', '-qm', '#7 Theirs\n\nCloses\n#12');
  repo.commit('Last', { b: '1' });
  repo.git('checkout', '-q', 'main');
  const underWay = async () => (await git.getStatus(repo.path)).underWay;
  // Two commits are picked. The first conflicts in "a", and the second waits for its turn.
  expect(() => repo.git('cherry-pick', 'main..side')).toThrow('could not apply');
  const prepared = { underWay: 'cherry-pick', mergeMessage: '#7 Theirs\n\nCloses\n#12' };
  expect(await git.acceptConflictSide(repo.path, 'incoming')).toMatchObject(prepared);
  // The commit ends the conflict alone.
  expect(await git.commit(repo.path, 'Theirs')).toMatchObject({ clean: true, underWay: 'cherry-pick' });
  await expect(git.checkout(repo.path, 'side')).rejects.toThrow('in-progress cherry-pick');
  // This applies the second commit, after which no pick is open any more.
  repo.git('cherry-pick', '--continue');
  expect([await underWay(), repo.subjects()[0]]).toEqual([undefined, 'Last']);
  // The patch expects "1" in "a", but main has the incoming "3" by now, so it fails. Git keeps a
  // stopped am in the same folder that some rebases use, so the two have to be told apart.
  const patch = repo.git('format-patch', '-1', 'side~1', '-o', place.at('patches'));
  expect(() => repo.git('am', patch)).toThrow('does not apply');
  expect(await underWay()).toBe('am');
  repo.git('am', '--abort');
  // Git puts the signature of a tag below its message, too.
  const signature = '-----BEGIN SSH SIGNATURE-----\nU1NIU0lH\n-----END SSH SIGNATURE-----';
  repo.git('tag', '-a', 'v1', 'side~1', '-m', `Second edition\n\n${signature}`);
  repo.commit('Here', { a: '4\n' });
  expect(() => repo.git('merge', 'v1')).toThrow('merge v1');
  expect((await git.getStatus(repo.path)).mergeMessage).toBe("Merge tag 'v1'\n\nSecond edition");
  repo.git('merge', '--abort');
  // Git now marks its own hints with ; so those have to be left out, while "#12" is plain text.
  repo.git('config', 'core.commentChar', ';');
  expect(() => repo.git('merge', 'v1', '-m', 'Second edition\n\n#12')).toThrow('merge v1');
  expect((await git.getStatus(repo.path)).mergeMessage).toBe('Second edition\n\n#12');
});

test('an open pick and the newest stash are known where git keeps its refs in a table', async ({ skip }) => {
  // Has to be set before the repository is made, since git chooses the format on creation.
  vi.stubEnv('GIT_DEFAULT_REF_FORMAT', 'reftable');
  onTestFinished(() => void vi.unstubAllEnvs());
  using place = repositories();
  const { repo } = place;
  // Before 2.45 it keeps them in files alone.
  skip(!existsSync(join(repo.path, '.git/reftable')));
  diverge(repo, { a: ['1\n', '2\n', '3\n'] });
  repo.write({ a: 'mine\n' });
  repo.git('stash', '-qm', 'Half done');
  // In this format neither the stash nor the open pick has a file of its own under .git, so
  // looking for one would find nothing.
  expect(await newestStash(repo.path)).toEqual({
    commit: repo.git('rev-parse', 'stash'),
    message: 'On main: Half done',
  });
  expect(() => repo.git('cherry-pick', 'side')).toThrow('could not apply');
  expect(await git.getStatus(repo.path)).toMatchObject({ underWay: 'cherry-pick' });
});

test('a continued rebase keeps a message that begins with an issue’s number', async () => {
  using place = repositories();
  const { repo } = place;
  diverge(repo, { a: ['1', '2', '3'] });
  // The hash has to be that of HEAD, or amend refuses.
  await git.amend(repo.path, '#12 Ours', repo.git('rev-parse', 'HEAD'));
  repo.commit('Later', { b: '' });
  await git.rebase(repo.path, 'side');
  // In a rebase, the incoming side is the commit that is being replayed, here "#12 Ours".
  await git.acceptConflictSide(repo.path, 'incoming');
  expect(await git.rebaseAction(repo.path, 'continue')).toMatchObject({ branch: 'main', conflictState: 'none' });
  // Newest first. Had git cleaned the message as after an editor, its only line would have been
  // dropped as a comment.
  expect(repo.subjects()).toEqual(['Later', '#12 Ours', 'Theirs', 'Start']);
});

test('a side of a submodule is that side’s commit, not the one that is checked out', async () => {
  using place = repositories();
  const { repo } = place;
  // A repository inside the other, which records only the commit that is checked out in it.
  const inner = TestRepository.create(join(repo.path, 'inner'));
  const start = inner.commit('Start', { a: '1' });
  repo.commit('Start');
  repo.git('checkout', '-qb', 'side');
  const theirs = inner.commit('Theirs', { a: '2' });
  repo.commit('Theirs');
  repo.git('checkout', '-q', 'main');
  // Switching the outer branch leaves the inner repository where it was. Going back to its start
  // makes the two inner commits diverge, so that the outer merge can't settle on the later one.
  inner.git('checkout', '-q', start);
  inner.commit('Ours', { a: '3' });
  repo.commit('Ours');
  await git.merge(repo.path, 'side');
  expect((await git.acceptConflictSide(repo.path, 'incoming')).conflicted).toEqual([]);
  // The index has to name the incoming commit, although the inner repository still has "Ours"
  // checked out.
  expect(repo.git('rev-parse', ':inner')).toBe(theirs);
});

test('of a large merge, each file that was staged with its markers says so', async () => {
  using place = repositories();
  const { repo } = place;
  diverge(repo, Object.fromEntries(Array.from({ length: 101 }, (_, index) => [`${index}`, ['1\n', '2\n', '3\n']])));
  await git.merge(repo.path, 'side');
  // To git, adding a file settles its conflict even if the markers are still in it. All 101 files
  // have to be reported, however many there are.
  repo.git('add', '-A');
  const { changes } = await git.getStatus(repo.path);
  expect(changes.filter(({ hasMarkers }) => hasMarkers)).toHaveLength(101);
});

test('a file that was staged with its markers says so, and taken back it is conflicted again', async () => {
  using place = repositories();
  const { repo } = place;
  // Colour codes would now appear in git's output wherever the service doesn't turn them off.
  repo.git('config', 'color.ui', 'always');
  // "a b" keeps its markers, "settled" gets a real resolution, and "other" changes on the incoming
  // side alone, so it merges without a conflict.
  diverge(repo, { 'a b': ['1\n', '2\n', '3\n'], settled: ['1\n', '2\n', '3\n'], other: ['1\n', '1\n', '3\n'] });
  await git.merge(repo.path, 'side');
  repo.write({ settled: '23\n' });
  repo.git('add', '-A');
  const { changes, conflicted } = await git.getStatus(repo.path);
  expect([changes.filter(({ hasMarkers }) => hasMarkers), conflicted]).toMatchObject([[{ path: 'a b' }], []]);
  // Unstaging brings the conflict in "a b" back, while "other" had none and just leaves the index.
  // The one staged change that remains is "settled".
  expect(await git.unstage(repo.path, ['a b', 'other'])).toMatchObject({ conflicted: ['a b'], stagedChanges: 1 });
  expect(repo.read('a b')).toContain('<<<<<<<');
  expect(await git.acceptConflictSide(repo.path, 'incoming')).toMatchObject({ conflicted: [] });
  expect(repo.read('a b')).toBe('3\n');
  // Git remembers the conflict, which is over.
  repo.commit('Merged');
  repo.write({ 'a b': '<<<<<<< as an example\n' });
  repo.git('add', '-A');
  // A line that looks like a marker doesn't make a conflict: the file comes back as an ordinary
  // unstaged change.
  expect(await git.unstage(repo.path, ['a b'])).toMatchObject({ conflicted: [], changes: [{ staged: false }] });
  // One that a stash brings has no merge around it.
  await git.stash(repo.path);
  // The stash was made on "3", so a commit with "4" in the same line makes its return conflict.
  repo.commit('Later', { 'a b': '4\n' });
  await expect(git.popStash(repo.path)).rejects.toThrow('CONFLICT');
  repo.git('add', '-A');
  expect((await git.unstage(repo.path, ['a b'])).conflicted).toEqual(['a b']);
});
