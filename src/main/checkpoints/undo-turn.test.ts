/*
 * Runs the undo and redo of turns against real files in a temporary project folder, a test
 * database and, in some tests, real git repositories. The usual path is to write the starting
 * files, let `work` begin a turn, change files and complete it, then change more as the user
 * would, and compare what `planUndo` foretells and `undoTurn` reports with what is on the disk.
 * Side 'before' takes files back to where they were ahead of the turn, and 'after' brings the
 * turn's work again. `root`, `database` and `manager` are shared by the helpers and made anew for
 * each test; some tests put a second manager on the same database to stand for a restarted app.
 */
import { execFileSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import {
  cpSync,
  appendFileSync,
  chmodSync,
  chownSync,
  closeSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  openSync,
  readdirSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
  writeSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { TestRepository } from '../../../test/support/git-repository.ts';
import type { CheckpointChange, ToolSource } from '../../lib/types/checkpoint.ts';
import { CHANGED_SINCE, GONE_SINCE, NOT_UNDONE, RENAMED_SINCE } from '../../lib/types/turn-undo.ts';
import type { Database } from '../database/database.ts';
import { testDatabase } from '../database/test-database.ts';
import { StorageCheckpointBlobStore } from '../git/checkpoint-blob-store.ts';
import { captureFiles } from '../git/file-capture.ts';
import { CheckpointManager } from './checkpoint-manager.ts';
import { CheckpointStore } from './checkpoint-store.ts';
import { wouldComeBack } from './held-files.ts';
import { withOtherPlaces } from './moved-lines.ts';
import { fileChangeSource } from './write-targets.ts';

/**
 * What the manager tells its logger is dropped here, so a failure that is merely logged shows in
 * these tests through a wrong result alone.
 */
const SILENT = { dev: () => {}, info: () => {}, error: () => {} };

let root: string;
let database: Database & Disposable;
let manager: CheckpointManager;
beforeEach(async () => {
  // The resolved path matters where the system's temporary folder is itself a symbolic link, as on
  // macOS. Some expected reasons contain absolute paths built from `root`, and these would differ
  // from resolved ones.
  root = realpathSync(mkdtempSync(join(tmpdir(), 'undo-')));
  // Settings and kept contents lie beside the project and not in it, so they never count as
  // project files, and go with `root` at the end. Two tests reach into `config/projects/p/blobs`
  // below this folder, so its place is part of what they rely on.
  vi.stubEnv('RERORUV_CONFIG_ROOT', join(root, 'config'));
  mkdirSync(join(root, 'project'));
  database = await testDatabase();
  manager = new CheckpointManager(database, SILENT);
});
afterEach(() => {
  database[Symbol.dispose]();
  // This also takes back what single tests have set, such as HOME, TMPDIR or another config
  // folder, so that none of it reaches the next test.
  vi.unstubAllEnvs();
  rmSync(root, { recursive: true, force: true });
});

/**
 * An empty path or '.' gives the project folder itself, without a slash at its end. One test below
 * has a local `at` of its own, which asks for content at a time instead.
 */
const at = (path: string) => join(root, 'project', path);
/**
 * A missing file reads as undefined, which lets one comparison cover both text and absence. A link
 * that leads nowhere reads as undefined, too, because `existsSync` follows links. A folder makes
 * it throw.
 */
const read = (path: string) => (existsSync(at(path)) ? readFileSync(at(path), 'utf8') : undefined);
/** What has no text goes. */
function write(files: Record<string, string | undefined>): void {
  // Entries are handled in the order in which they are written down, and tests build on that: `{
  // 'b.txt': undefined, 'b.txt/mine': 'mine' }` first deletes the file and then makes a folder of
  // the same name. The other way round, the new folder would be deleted again.
  for (const [path, text] of Object.entries(files)) {
    // `recursive` lets the same entry take away a whole folder, and `force` makes a path that is
    // missing already no error.
    if (text === undefined) rmSync(at(path), { recursive: true, force: true });
    else {
      mkdirSync(dirname(at(path)), { recursive: true });
      // This writes into the file that is there rather than putting a new one in its place, so its
      // rights stay, a program that has it open sees the change, and a link is followed to its
      // target.
      writeFileSync(at(path), text);
    }
  }
}

/** One time that the agent was at work for a message. */
async function work(
  sourceMessageId: string,
  files: Record<string, string | undefined>,
  unnamed?: string,
): Promise<string> {
  const place = { projectId: 'p', threadId: 't', projectPath: join(root, 'project') };
  // A repository may begin at the project folder or one level above it, as in the test of merge
  // conflicts, where the project is a subfolder of the repository.
  const includeGitMetadata = [at('.git'), join(root, '.git')].some((path) => existsSync(path));
  // The turn has to begin before `write`, since what is there now becomes its 'before' side. Calls
  // with the same `sourceMessageId` belong together: undoing the last of them goes back to the
  // start of the first.
  const { id } = await manager.beginTurn({ ...place, label: 'Do it', includeGitMetadata, sourceMessageId });
  write(files);
  // These are the files that the agent is known to have changed. `unnamed` leaves one out, to
  // stand for a change that somebody else may have made meanwhile: with files a and b and
  // `unnamed` b, the set holds a alone, and b is changed without evidence.
  const evidencedPaths = new Set(Object.keys(files).filter((path) => path !== unnamed));
  await manager.completeTurn({ ...place, turnId: id, status: 'completed', options: { evidencedPaths } });
  return id;
}

test('all that a message led to goes back, but for what changed since, which is named', async () => {
  write({ 'a.txt': 'a', 'b.txt': 'b' });
  // Both calls carry the same message, so a.txt goes from 'a' over 'half' to 'whole', and the undo
  // must end at 'a', not at 'half'. c.txt comes from the first call and goes although the undo
  // names the second one.
  await work('message', { 'a.txt': 'half', 'c.txt': 'c' });
  const last = await work('message', { 'a.txt': 'whole', 'b.txt': 'B' });
  write({ 'b.txt': 'mine' });
  const done = { paths: ['a.txt', 'c.txt'], left: [{ path: 'b.txt', reason: 'changed since' }] };
  // A plan has more fields than the result of an undo, such as `missing`, `unnamed` or `sure`,
  // hence the looser match. What the two share must agree, because the plan is what somebody sees
  // before deciding.
  expect(await manager.planUndo('p', 't', last, 'before')).toMatchObject(done);
  expect(await manager.undoTurn('p', 't', last, 'before')).toEqual(done);
  expect(['a.txt', 'b.txt', 'c.txt'].map(read)).toEqual(['a', 'mine', undefined]);
  // b.txt is not among the redone files: the undo left it as the user wrote it, so there is
  // nothing of it to bring again.
  expect((await manager.undoTurn('p', 't', last, 'after')).paths).toEqual(['a.txt', 'c.txt']);
  expect(['a.txt', 'c.txt'].map(read)).toEqual(['whole', 'c']);
});

test('a folder that became a file goes back, also after a crash, and where the same message had made it', async () => {
  write({ 'old/a.txt': 'a' });
  await work('message', { 'notes/a.txt': 'a' });
  const place = { projectId: 'p', threadId: 't', projectPath: join(root, 'project') };
  const request = { ...place, label: 'Do it', includeGitMetadata: false, sourceMessageId: 'message' };
  // This turn is begun by hand and not completed, since the crash comes in the middle of it.
  // `work` would have completed it.
  const { id } = await manager.beginTurn(request);
  write({ 'old/a.txt': undefined, 'notes/a.txt': undefined });
  // Deleting the files above leaves their folders empty but present, and these have to go before a
  // file can take the name.
  for (const name of ['old', 'notes']) {
    rmSync(at(name), { recursive: true });
    write({ [name]: 'in one' });
  }
  // A second manager on the same database knows no more than what was stored, like an app that
  // starts again. The four changes that it finds are two files gone from folders, old/a.txt and
  // notes/a.txt, and two new files in place of these folders, old and notes.
  manager = new CheckpointManager(database, SILENT);
  expect((await manager.markActiveInterrupted('p', 't'))?.changes.length).toBe(4);
  expect((await manager.undoTurn('p', 't', id, 'before')).left).toEqual([]);
  // `old` is a folder with its file again. `notes` is gone altogether, both as file and as folder,
  // because the first turn for the same message had made it.
  expect(readdirSync(at(''), { recursive: true }).map(String).toSorted()).toEqual(['old', 'old/a.txt']);
});

test('a new file that was moved or taken away since comes again only where somebody wants it', async () => {
  write({ 'older.txt': 'c', 'mine.txt': 'mine' });
  // The pause sets the times of the older files clearly apart from the turn. older.txt has the
  // same text as the new c.txt, and must not be taken for c.txt moved elsewhere once that is
  // deleted.
  await new Promise((resolve) => setTimeout(resolve, 40));
  const files = { 'draft/a.txt': 'a', 'b.txt': 'b', 'c.txt': 'c', 'plan.md': 'plan', 'mine.txt': 'theirs' };
  const turn = await work('message', files);
  renameSync(at('draft'), at('report'));
  // Each file meets another fate: c.txt is deleted, plan.md is deleted while a longer file holds
  // its one word, and mine.txt gets its earlier text back by hand. The folder renamed above is the
  // one case that counts as moved.
  write({ 'c.txt': undefined, 'plan.md': undefined, 'trip.md': 'plan, and mine', 'mine.txt': 'mine' });
  const paths = ['b.txt', 'c.txt', 'mine.txt', 'plan.md'];
  const done = { paths, left: [{ path: 'draft/a.txt', reason: 'moved or renamed since' }] };
  // Files that are gone already still count as undone, since the wanted state is reached, but the
  // plan names them as `missing`. mine.txt isn't among these: it is there, with the text that it
  // had before.
  expect(await manager.planUndo('p', 't', turn, 'before')).toMatchObject({ ...done, missing: ['c.txt', 'plan.md'] });
  expect(await manager.undoTurn('p', 't', turn, 'before')).toEqual(done);
  expect(['report/a.txt', 'b.txt'].map(read)).toEqual(['a', undefined]);
  const left = ['c.txt', 'mine.txt', 'plan.md'].map((path) => ({ path, reason: NOT_UNDONE }));
  // A redo brings again what the undo itself took away, which is b.txt alone. The other three were
  // in their earlier state before the undo came, so their absence or text was somebody's wish and
  // is kept.
  expect(await manager.undoTurn('p', 't', turn, 'after')).toEqual({ paths: ['b.txt'], left });
  const now = () => ['draft/a.txt', 'report/a.txt', 'b.txt', 'c.txt', 'mine.txt', 'plan.md'].map(read);
  expect(now()).toEqual([undefined, 'a', 'b', undefined, 'mine', undefined]);
  // Naming the file and saying `anyway` is that wish: c.txt comes again, while plan.md, which is
  // not named, stays away.
  await manager.undoTurn('p', 't', turn, 'after', { paths: ['c.txt'], anyway: true });
  expect(now()).toEqual([undefined, 'a', 'b', 'c', 'mine', undefined]);
});

test('a redo brings all back that the undo has changed, also where somebody had taken the last step back before', async () => {
  write({ 'old.txt': 'old' });
  await work('message', { 'a.txt': 'half', 'old.txt': undefined });
  const last = await work('message', { 'a.txt': 'whole', 'old.txt': 'other' });
  // The disk is now as it was between the two calls for the message. The undo must still go on to
  // the start, where a.txt did not exist and old.txt held 'old', and the redo must end at the last
  // state, not at this middle one.
  write({ 'a.txt': 'half', 'old.txt': undefined });
  const done = { paths: ['a.txt', 'old.txt'], left: [] };
  expect(await manager.undoTurn('p', 't', last, 'before')).toEqual(done);
  expect(['a.txt', 'old.txt'].map(read)).toEqual([undefined, 'old']);
  expect(await manager.undoTurn('p', 't', last, 'after')).toEqual(done);
  expect(['a.txt', 'old.txt'].map(read)).toEqual(['whole', 'other']);
});

test('what comes back with a later turn can be undone with the earlier one, also where that was undone before', async () => {
  write({ 'a.txt': 'mine' });
  const first = await work('first', { 'a.txt': 'agent', 'new.txt': 'new' });
  const second = await work('second', { 'a.txt': 'mine', 'new.txt': undefined });
  // After the second turn the disk already looks as it did before the first, so this undo finds
  // a.txt with 'mine' and new.txt gone. It is the next undo, of the second turn, that brings
  // 'agent' and 'new' back to the disk.
  await manager.undoTurn('p', 't', first, 'before');
  await manager.undoTurn('p', 't', second, 'before');
  expect(['a.txt', 'new.txt'].map(read)).toEqual(['agent', 'new']);
  const [, earlier] = await manager.listSummaries('p', 't');
  // With its work on the disk again, the earlier turn must no longer count as undone, or the undo
  // below would find nothing to do. The list has the newest turn first, so the earlier one is the
  // second entry.
  expect(earlier).toMatchObject({ status: 'completed', rolledBackPaths: [] });
  await manager.undoTurn('p', 't', first, 'before');
  expect(['a.txt', 'new.txt'].map(read)).toEqual(['mine', undefined]);
});

test('a new file that was edited and moved since is not undone, and one that was deleted is', async () => {
  write({ 'soups/borscht.md': '# Borscht\n- beetroot\n- cabbage\n- salt\n' });
  await new Promise((resolve) => setTimeout(resolve, 40));
  const turn = await work('message', {
    'mains/dumplings.md': '# Dumplings\n- flour\n- egg\n- minced meat\n',
    'soups/fish.md': '# Fish soup\n- perch\n- potatoes\n- salt\n',
    'soups/pea.md': '# Pea soup\n- peas\n- carrots\n- bacon\n',
  });
  renameSync(at('mains'), at('warm dishes'));
  renameSync(at('soups/fish.md'), at('soups/ukha.md'));
  // Enough text stays to recognise the moved files: dumplings.md keeps three of its four lines,
  // and so does the fish soup under its new name. pea.md has no line in any file that is left, so
  // it counts as deleted. borscht.md was there before the turn, and its edit must not make it look
  // like a new place of pea.md.
  write({
    'warm dishes/dumplings.md': '# Dumplings\n- flour, sieved\n- egg\n- minced meat\n- pepper\n',
    'soups/ukha.md': '# Ukha\n- perch\n- potatoes\n- salt\n',
    'soups/borscht.md': '# Borscht\n- beetroot\n- salt\n',
    'soups/pea.md': undefined,
  });
  const reason = 'moved or renamed since';
  expect(await manager.undoTurn('p', 't', turn, 'before')).toEqual({
    paths: ['soups/pea.md'],
    left: [
      { path: 'mains/dumplings.md', reason },
      { path: 'soups/fish.md', reason },
    ],
  });
});

test('what was undone in a worker’s thread is undone in its lead’s, too, and doesn’t come again with that', async () => {
  write({ 'style.css': 'mine' });
  const place = { projectId: 'p', threadId: 'lead', projectPath: join(root, 'project') };
  // The lead's turn stays open while the worker's runs from begin to end, so both see the worker's
  // files change. `ownThreadIds` then counts the worker's changes as the lead's own.
  const { id: lead } = await manager.beginTurn({ ...place, label: 'Lead', includeGitMetadata: false });
  const worker = await work('message', { 'style.css': 'worse', 'server.php': 'unwanted' });
  write({ 'page.html': 'wanted' });
  const options = { ownThreadIds: new Set(['lead', 't']) };
  await manager.completeTurn({ ...place, turnId: lead, status: 'completed', options });
  const undone = async () => (await manager.listSummaries('p', 'lead'))[0]?.rolledBackPaths;
  await manager.undoTurn('p', 't', worker, 'before');
  // The state of a file is shared between the two turns: undone through the worker, it shows as
  // undone for the lead, and the redo clears it for both.
  expect(await undone()).toEqual(['server.php', 'style.css']);
  await manager.undoTurn('p', 't', worker, 'after');
  expect(await undone()).toEqual([]);
  await manager.undoTurn('p', 't', worker, 'before');
  // The two files of the worker are back already, so page.html is all that is left to do. The redo
  // below mirrors that: it brings page.html again and leaves the other two, which this undo has
  // not touched.
  expect(await manager.undoTurn('p', 'lead', lead, 'before')).toEqual({ paths: ['page.html'], left: [] });
  expect(await manager.undoTurn('p', 'lead', lead, 'after')).toEqual({
    paths: ['page.html'],
    left: ['server.php', 'style.css'].map((path) => ({ path, reason: NOT_UNDONE })),
  });
  expect(['page.html', 'server.php', 'style.css'].map(read)).toEqual(['wanted', undefined, 'mine']);
});

test('a file that a program has synced since goes back and comes again, and keeps the rights that it has now', async () => {
  write({ 'a.txt': 'a' });
  const turn = await work('message', { 'a.txt': 'A', 'new.txt': 'n' });
  const paths = ['a.txt', 'new.txt'];
  // The file needs a group other than the usual one where that can be had. Root may give any
  // number, even one that no group has; another user may give only a group that he is in, so the
  // last of his list is taken. Zero is for platforms without groups.
  const group = process.getuid?.() === 0 ? 12_345 : (process.getgroups?.().at(-1) ?? 0);
  // The -1 keeps the owner. Changing group and rights touches the file's record but not its text,
  // which must not make it count as changed since the turn.
  chownSync(at('a.txt'), -1, group);
  for (const path of paths) chmodSync(at(path), 0o600);
  for (const [side, ...texts] of [
    ['before', 'a', undefined],
    ['after', 'A', 'n'],
  ] as const) {
    expect(await manager.planUndo('p', 't', turn, side)).toMatchObject({ paths, left: [] });
    expect(await manager.undoTurn('p', 't', turn, side)).toEqual({ paths, left: [] });
    expect(paths.map(read)).toEqual(texts);
  }
  // new.txt was deleted and made again in the loop, so its 0o600 shows that rights are remembered
  // across an undo and its redo, and not just left on a file that stays.
  expect(paths.map((path) => statSync(at(path)).mode & 0o777)).toEqual([0o600, 0o600]);
  expect(statSync(at('a.txt')).gid).toBe(group);
});

test('what something stands in the way of is named before anybody undoes it', async () => {
  write({ 'a.txt': 'a', 'b.txt': 'b', 'c.txt': 'c', 'folder/d.txt': 'd' });
  mkdirSync(at('empty'));
  const gone = { 'c.txt': undefined, empty: undefined, folder: undefined };
  const turn = await work('message', { 'a.txt': 'A', 'b.txt': 'B', ...gone });
  // Four kinds of obstacle: b.txt is a folder where a changed file was, c.txt a folder where a
  // deleted file should return, `empty` a file where an empty folder was, and `folder` a file
  // where d.txt needs its folder. The slash in 'empty/' below marks a folder.
  write({ 'b.txt': undefined, 'b.txt/mine': 'mine', 'c.txt/mine': 'mine', empty: 'mine', folder: 'mine' });
  const reason = 'something else stands in its way';
  const done = {
    paths: ['a.txt'],
    left: ['b.txt', 'c.txt', 'empty/', 'folder/d.txt'].map((path) => ({ path, reason })),
  };
  expect(await manager.planUndo('p', 't', turn, 'before')).toMatchObject(done);
  expect(await manager.undoTurn('p', 't', turn, 'before')).toEqual(done);
  expect(['a.txt', 'b.txt/mine', 'c.txt/mine', 'folder'].map(read)).toEqual(['a', 'mine', 'mine', 'mine']);
});

test('what is undone is not in the next commit, though it was staged', async () => {
  // Name and address are given with each call, so that commits work on a machine where git has not
  // been set up.
  const git = (...args: string[]) =>
    execFileSync('git', ['-c', 'user.name=A', '-c', 'user.email=a@b', ...args], { cwd: at(''), encoding: 'utf8' });
  git('init', '-q');
  // One file is literally named `*.txt`. Given to git as a plain path it is a pattern that matches
  // the others, too, so an undo that did so would also take later.txt out of the next commit.
  write({ '*.txt': 'a', 'gone.txt': 'g', 'later.txt': 'l', 'mine.txt': 'm' });
  git('add', '.');
  git('commit', '-qm', 'Start');
  // The user has staged 'M' before the turn, which then writes 'theirs' over the file on the disk.
  // The file is excluded from the `add` below, so 'M' stays staged and must come through the undo.
  write({ 'mine.txt': 'M' });
  git('add', '.');
  const turn = await work('message', {
    '*.txt': 'A',
    'gone.txt': undefined,
    'new.txt': 'n',
    'moved.txt': 'g+',
    'mine.txt': 'theirs',
  });
  write({ 'later.txt': 'L' });
  git('add', '*.txt', 'gone.txt', 'new.txt', 'later.txt', ':!mine.txt');
  // Its agent renamed a file with git, and wrote on in it.
  git('update-index', '--add', '--cacheinfo', `100644,${git('rev-parse', 'HEAD:gone.txt').trim()},moved.txt`);
  // An editor beside it looks at what has changed.
  write({ '.git/index.lock': '' });
  // Git changes no index while this lock file exists. It disappears after 400 ms, when the undo is
  // already under way, so the expected status comes about only if the undo waits or tries again.
  setTimeout(() => write({ '.git/index.lock': undefined }), 400);
  await manager.undoTurn('p', 't', turn, 'before');
  // Both lines are the user's own staged work. Of the turn's files nothing may show, neither as
  // staged nor as changed on the disk.
  expect(git('status', '--porcelain')).toBe('M  later.txt\nM  mine.txt\n');
});

test('a stash that came back in a turn is kept when its files are undone', async () => {
  const repository = TestRepository.create(at(''));
  repository.commit('Start', { 'a.txt': 'a', 'b.txt': 'b' });
  const undone = async (files: Record<string, string>) => {
    write({ 'a.txt': 'mine', 'new.txt': 'mine' });
    // With `-u` the stash takes the untracked new.txt along, and the folder is clean when the turn
    // begins.
    repository.git('stash', 'push', '-qum', 'Half done');
    const turn = await work('message', files);
    repository.git('stash', 'drop', '-q');
    await manager.undoTurn('p', 't', turn, 'before');
    return repository.git('stash', 'list');
  };
  // This turn writes nothing that the stash holds, so the dropped stash stays dropped. The next
  // one writes new.txt with the stash's text, and the undo would delete what is then the last
  // copy, so the stash has to be listed again.
  expect(await undone({ 'b.txt': 'B' })).toBe('');
  expect(await undone({ 'new.txt': 'mine' })).toBe('stash@{0}: On main: Half done');
  // To apply the stash shows that it is whole, with the tracked and the untracked file. It also
  // needs new.txt to be gone, as git does not overwrite an untracked file here.
  repository.git('stash', 'pop', '-q');
  expect(['a.txt', 'new.txt'].map(read)).toEqual(['mine', 'mine']);
});

test('a conflict whose solution is undone is a conflict again, until the merge is committed', async () => {
  // The project is a folder of the repository.
  const repository = TestRepository.create(root);
  const commit = (message: string, files: Record<string, string>) => {
    write(files);
    // Just the project is staged, because the settings folder lies inside this repository, too.
    // The status below is limited in the same way.
    repository.git('add', 'project');
    repository.git('commit', '-qm', message);
  };
  commit('Start', { 'a.txt': 'a\n', 'b.txt': 'b\n', 'c.txt': 'c\n' });
  repository.git('switch', '-qc', 'other');
  commit('Theirs', { 'a.txt': 'theirs\n', 'b.txt': 'theirs\n', 'c.txt': 'theirs\n' });
  repository.git('switch', '-q', 'main');
  commit('Ours', { 'a.txt': 'ours\n', 'b.txt': 'ours\n' });
  // Both branches have changed a.txt and b.txt, which conflict, so git fails and the call throws.
  // c.txt was changed by the other branch alone and is merged and staged as 'theirs'.
  expect(() => repository.git('merge', 'other')).toThrow();
  const conflict = read('a.txt');
  write({ 'b.txt': 'both\n' });
  repository.git('add', 'project/b.txt');
  const turn = await work('message', { 'a.txt': 'ours\n', 'c.txt': 'C\n' });
  repository.git('add', 'project');
  await manager.undoTurn('p', 't', turn, 'before');
  expect(read('a.txt')).toBe(conflict);
  // Putting the markers back into a.txt would not be enough: `UU` needs git's record of the
  // conflict, which the second `add` had cleared. b.txt was solved before the turn and stays
  // solved, and c.txt is staged as the merge had left it.
  expect(repository.git('status', '--porcelain', 'project')).toBe(
    'UU project/a.txt\nM  project/b.txt\nM  project/c.txt',
  );
  await manager.undoTurn('p', 't', turn, 'after');
  repository.git('commit', '-qam', 'Merge');
  // Once the merge is committed, git has no open conflict to go back to, and the old a.txt would
  // be nothing but markers. c.txt held usual text before the turn and still goes back.
  const reason = 'only the conflict that was solved there would come back';
  expect(await manager.undoTurn('p', 't', turn, 'before')).toEqual({
    paths: ['c.txt'],
    left: [{ path: 'a.txt', reason }],
  });
  expect(read('a.txt')).toBe('ours\n');
});

test('what another branch lacks is not undone there', async () => {
  const repository = TestRepository.create(at(''));
  repository.commit('Start', { 'a.txt': 'a' });
  const turn = await work('message', { 'a.txt': 'A', 'new.txt': 'n' });
  repository.commit('Work');
  // The new branch starts one commit back, where a.txt holds 'a' and new.txt is missing. That
  // looks just like an undone turn, so the branch has to be compared, not only the files.
  repository.git('switch', '-qc', 'earlier', 'HEAD~1');
  const reason = 'the turn worked on main';
  const left = ['a.txt', 'new.txt'].map((path) => ({ path, reason }));
  expect(await manager.planUndo('p', 't', turn, 'before')).toMatchObject({ paths: [], left });
  expect(await manager.undoTurn('p', 't', turn, 'before')).toEqual({ paths: [], left });
  repository.git('switch', '-q', 'main');
  expect(await manager.undoTurn('p', 't', turn, 'before')).toEqual({ paths: ['a.txt', 'new.txt'], left: [] });
  expect(['a.txt', 'new.txt'].map(read)).toEqual(['a', undefined]);
});

test('what is saved in the middle of an undo stays', async () => {
  write({ 'a.txt': 'a', 'b.txt': 'b' });
  const turn = await work('message', { 'a.txt': 'A', 'b.txt': 'B', 'c.txt': 'c' });
  // The replaced method serves as a hook into the middle of an undo, when it has decided what to
  // do but has not yet changed the project. Writing here is like an editor that saves at that
  // moment.
  const begin = vi.spyOn(CheckpointStore.prototype, 'noteRestore').mockImplementation(async () => {
    // The short wait sets the time of the save apart from what the undo has seen of the files just
    // before.
    await new Promise((resolve) => setTimeout(resolve, 20));
    // Whoever ends the app from here on has it carry on, and tidy up.
    expect(readdirSync(at('.'))).toEqual(['a.txt', 'b.txt', 'c.txt']);
    write({ 'a.txt': 'mine', 'c.txt': 'mine' });
  });
  const { paths, left } = await manager.undoTurn('p', 't', turn, 'before');
  begin.mockRestore();
  expect(paths).toEqual(['b.txt']);
  // The paths are sorted because the order in which such late finds are reported is not what
  // matters here.
  expect(left.toSorted((one, other) => (one.path < other.path ? -1 : 1))).toEqual([
    { path: 'a.txt', reason: 'changed since' },
    { path: 'c.txt', reason: 'changed since' },
  ]);
  expect(['a.txt', 'b.txt', 'c.txt'].map(read)).toEqual(['mine', 'b', 'mine']);
});

test('one file that can’t go keeps no other from coming back', async () => {
  write({ 'old/a.txt': 'a' });
  const turn = await work('message', { 'old/a.txt': undefined, 'new/a.txt': 'a', '1.txt': '1' });
  const begin = vi.spyOn(CheckpointStore.prototype, 'noteRestore').mockImplementation(async () => {
    // 1.txt becomes a folder after the undo has looked at it, so it can't be deleted as a file any
    // more. The failure must stay with this one path, and old/a.txt must still come back.
    write({ '1.txt': undefined, '1.txt/mine': 'mine' });
  });
  const { paths, left } = await manager.undoTurn('p', 't', turn, 'before');
  begin.mockRestore();
  expect([paths, left.map(({ path }) => path)]).toEqual([['new/a.txt', 'old/a.txt'], ['1.txt']]);
  expect(['old/a.txt', 'new/a.txt', '1.txt/mine'].map(read)).toEqual(['a', undefined, 'mine']);
});

test('an old version comes back over a later one, which is kept and can be had again', async () => {
  write({ 'chapter.md': 'first' });
  const turn = await work('message', { 'chapter.md': 'second', 'notes.md': 'notes' });
  write({ 'chapter.md': 'third' });
  rmSync(at('notes.md'));
  // `anyway` lets an undo replace what was changed since, and `paths` limits it to the chapter, so
  // notes.md, which the user deleted, is not touched.
  const anyway = { paths: ['chapter.md'], anyway: true };
  expect(await manager.undoTurn('p', 't', turn, 'before', anyway)).toEqual({ paths: ['chapter.md'], left: [] });
  expect(read('chapter.md')).toBe('first');
  // It outlives a clean-up and the app.
  manager = new CheckpointManager(database, SILENT);
  // 'third' belongs to no turn: it was written after this one and replaced by the undo. The
  // clean-up must still count it as used, or the redo below would have nothing to bring.
  await manager.pruneUnusedBlobs('p');
  write({ 'chapter.md': 'first, with a line of mine' });
  expect((await manager.undoTurn('p', 't', turn, 'after')).left).toMatchObject([{ path: 'chapter.md' }]);
  // The redo gives 'third', which the undo replaced, and not 'second', which the turn wrote. Each
  // direction keeps what it replaces: this one puts away 'first, with a line of mine', which the
  // following undo brings back.
  await manager.undoTurn('p', 't', turn, 'after', anyway);
  expect(read('chapter.md')).toBe('third');
  // Nobody asks again to have it replaced.
  expect((await manager.undoTurn('p', 't', turn, 'before')).left).toMatchObject([{ path: 'chapter.md' }]);
  await manager.undoTurn('p', 't', turn, 'before', anyway);
  expect(read('chapter.md')).toBe('first, with a line of mine');

  await manager.undoTurn('p', 't', turn, 'after', anyway);
  renameSync(at('chapter.md'), at('opening.md'));
  const { left } = await manager.planUndo('p', 't', turn, 'before');
  expect(left).toEqual([{ path: 'chapter.md', reason: GONE_SINCE }]);
  // The chapter lives on under another name, which is why the plan leaves it. Asked to go on
  // anyway, the undo writes the old path again and leaves opening.md as it is, so both texts
  // exist.
  await manager.undoTurn('p', 't', turn, 'before', anyway);
  expect([read('chapter.md'), read('opening.md')]).toEqual(['first, with a line of mine', 'third']);
});

test('chapters that were numbered anew are told from those that were edited', async () => {
  const text = (name: string) => Array.from({ length: 6 }, (_, line) => `Line ${line} of ${name}\n`).join('');
  const chapters = ['1.md', '2.md', '3.md', 'edited.md', 'written-anew.md'];
  write(Object.fromEntries(chapters.map((path) => [path, text(path)])));
  const turn = await work('message', Object.fromEntries(chapters.map((path) => [path, `New\n${text(path)}`])));
  // The highest number goes first: 3 to 4, 2 to 3, 1 to 2. Counting upwards, 1.md would overwrite
  // 2.md before that had moved.
  for (const number of [3, 2, 1]) renameSync(at(`${number}.md`), at(`${number + 1}.md`));
  // The new 1.md has text of its own, and 3.md, which was 2.md, also gets a line, so neither the
  // name nor an exact comparison tells what became of a chapter.
  write({ '1.md': text('another one'), '3.md': `${read('3.md')}Mine\n`, 'written-anew.md': 'Mine\n' });
  // Both values are read before anything is written, so copy.md gets the text without the added
  // line. It matches what the turn left better than edited.md itself does, yet edited.md must
  // count as edited in its place, not as renamed.
  write({ 'edited.md': `${read('edited.md')}Mine\n`, 'copy.md': read('edited.md') });
  const { left } = await manager.planUndo('p', 't', turn, 'before');
  expect(left).toEqual(chapters.map((path) => ({ path, reason: /\d/.test(path) ? RENAMED_SINCE : CHANGED_SINCE })));
});

test('an undo leaves text that is gone from a file that stays, wherever the turn has moved it', async () => {
  const chapter = (name: string, ...more: string[]) => [`${name} began.`, `${name} went on.`, ...more].join('\n\n');
  write({
    '1.md': chapter('One'),
    '2.md': chapter('Two'),
    '3.md': chapter('Three', 'Half.', 'Other half.'),
    'a.md': 'a',
  });
  // Text moves in two ways: the whole of 'Two' goes from 2.md to 2b.md under a heading, and the
  // last two paragraphs of 3.md go to 3b.md. 1.md starts anew, and its old text is now in 2.md.
  const turn = await work('message', {
    '1.md': '# New',
    '2.md': chapter('One'),
    '2b.md': `# 2b\n\n${chapter('Two')}`,
    '3.md': chapter('Three'),
    '3b.md': '# 3b\n\nHalf.\n\nOther half.',
    'a.md': 'A',
  });
  // The user writes on in 2.md and 3.md, so both stay. Then 2b.md is the one place of 'Two', and
  // 3b.md that of the two halves; deleting them as new files would lose this text.
  write({ '2.md': chapter('One', 'Mine.'), '3.md': chapter('Three', 'Mine.') });
  const { paths, left } = await manager.undoTurn('p', 't', turn, 'before');
  expect([paths, left.map(({ path }) => path)]).toEqual([
    ['1.md', 'a.md'],
    ['2.md', '3.md', '2b.md', '3b.md'],
  ]);
  expect(left.at(-1)?.reason).toBe('it holds what is gone from 3.md');
  // With the old versions back, nothing holds the others.
  await manager.undoTurn('p', 't', turn, 'before', { anyway: true });
  expect(['2.md', '2b.md', '3b.md'].map(read)).toEqual([chapter('Two'), undefined, undefined]);
});

test('a chapter that was renamed and written on since does not come back beside itself', async () => {
  // Twelve lines that all name their chapter make each one easy to recognise after an addition,
  // and no line is shared between chapters.
  const chapter = (name: string) =>
    Array.from({ length: 12 }, (_, line) => `Line ${line} of chapter ${name}.`).join('\n');
  const [one, two, three, four, five, old] = ['1', '2', '3', '4', '5', 'old'].map(chapter);
  write({ '1 one.md': one, '2 two.md': two, 'part/1.md': three, 'part/2.md': four, 'part/3.md': five, 'old.md': old });
  const turn = await work('message', {
    '1 one.md': undefined,
    '2 one.md': one,
    '2 two.md': undefined,
    '3 two.md': two,
    'part/1.md': '# New',
    'part/2.md': three,
    'part/3.md': four,
    'part/4.md': five,
    'old.md': 'Anew',
    'copy.md': old,
  });
  // The user writes on in three files that hold moved text. For '2 one.md' and 'part/3.md' this
  // blocks the way back; copy.md is a copy of something that still has its own place, so old.md
  // can get its text back.
  for (const path of ['2 one.md', 'part/3.md', 'copy.md']) appendFileSync(at(path), '\nMine.');
  expect((await manager.planUndo('p', 't', turn, 'before', { paths: ['2 one.md'] })).paths).toEqual([]);
  const { paths, left } = await manager.undoTurn('p', 't', turn, 'before');
  expect(paths).toEqual(['2 two.md', '3 two.md', 'old.md']);
  expect(left).toContainEqual({ path: '1 one.md', reason: 'its old text is in 2 one.md now' });
  // One edit holds up the whole chain. part/3.md stays with chapter 4, so part/2.md must keep
  // chapter 3 instead of taking a second copy of 4, part/1.md can't take 3 back, and chapter 5
  // stays in part/4.md because its old place is in use.
  expect(['1 one.md', 'part/1.md', 'part/2.md', 'part/4.md'].map(read)).toEqual([undefined, '# New', three, five]);

  appendFileSync(at('2 two.md'), '\nMine.');
  // The same holds for the redo: '2 two.md' was written on, so it stays, and '3 two.md' must not
  // appear beside it with the same chapter.
  expect((await manager.undoTurn('p', 't', turn, 'after')).paths).toEqual(['old.md']);
  // Who names the old file gets it.
  expect((await manager.undoTurn('p', 't', turn, 'before', { paths: ['1 one.md'] })).paths).toEqual(['1 one.md']);
});

test('what may go back without what somebody else has perhaps written holds no text of that', async () => {
  write({ '1.md': 'One began.', '2.md': 'Two began.' });
  const files = { '1.md': '# New', '2.md': 'One began.', '3.md': '# 3\n\nTwo began.' };
  const turn = await work('message', files, '2.md');
  const plan = await manager.planUndo('p', 't', turn, 'before');
  // 2.md may be somebody else's, so `sure` tells what can go back without it. 3.md holds 'Two
  // began.', which would return to 2.md; deleted alone, it would take that sentence along. 1.md
  // loses nothing of the kind, as 'One began.' is what it gets back.
  expect(plan).toMatchObject({ paths: ['1.md', '2.md', '3.md'], unnamed: ['2.md'], sure: ['1.md'] });

  // Here the doubtful file is the new name of a renamed one. Bringing 3.md back without touching
  // 4.md would leave the text twice, so only the unrelated 5.md is sure.
  const renamed = await work('another', { '3.md': undefined, '4.md': read('3.md'), '5.md': 'Five.' }, '4.md');
  expect((await manager.planUndo('p', 't', renamed, 'before')).sure).toEqual(['5.md']);
});

test('no old version of a whole turn comes over what a program of the user goes on writing', async () => {
  write({ 'train.py': 'epochs = 1', 'train.log': 'step 1' });
  const turn = await work('message', { 'train.py': 'epochs = 2', 'train.log': 'step 2' }, 'train.log');
  write({ 'train.py': 'epochs = 3', 'train.log': 'step 3' });
  const left = [{ path: 'train.log', reason: 'changed since, perhaps not by the agent' }];
  // `anyway` for a whole turn covers train.py, which the agent is known to have changed. train.log
  // has no such evidence and has changed again, so it has to be named, as in the next request,
  // before it is replaced.
  expect(await manager.undoTurn('p', 't', turn, 'before', { anyway: true })).toEqual({ paths: ['train.py'], left });
  const one = { paths: ['train.log'], anyway: true };
  expect(await manager.undoTurn('p', 't', turn, 'before', one)).toEqual({ paths: ['train.log'], left: [] });
  expect(['train.py', 'train.log'].map(read)).toEqual(['epochs = 1', 'step 1']);
});

test('what a file held at a time is known from the turn or the undo that has changed it since', async () => {
  const contents: [time: number, text: string | undefined][] = [];
  const note = async (text: string | undefined) => {
    contents.push([Date.now(), text]);
    // The time is taken first and then the clock moves on, so each noted moment lies before the
    // change that follows it, even if that comes at once.
    await new Promise((resolve) => setTimeout(resolve, 2));
  };
  for (const text of ['first', 'second', 'third', 'disliked']) {
    const turn = await work(text, { 'plot.svg': text, [`${text}.txt`]: text });
    await note(text);
    if (text === 'disliked') await manager.undoTurn('p', 't', turn, 'before');
  }
  // After the undo nothing has changed plot.svg any more, so no record can tell what it holds, and
  // undefined is expected. For earlier moments the next change tells it: 'third' comes from the
  // turn that wrote 'disliked', and 'disliked' from the undo that replaced it.
  await note(undefined);
  const at = async (time: number) => {
    const content = await manager.contentAt('p', join(root, 'project'), 'plot.svg', time);
    return content && Buffer.from(content).toString();
  };
  for (const [time, text] of contents) expect(await at(time)).toBe(text);
});

test('what a running program goes on writing stays the file that it has opened', async () => {
  write({ 'metrics.csv': 'step 1\n', 'shop.db': 'pages' });
  const files = { 'metrics.csv': 'step 1\n# a longer note\n', 'shop.db': 'other pages', 'train.log': 'began\n' };
  const turn = await work('message', files);
  // Opened to append, these two write at whatever the end is by then. metrics.csv can therefore be
  // shortened under a running program, while train.log would have to be deleted, and what the
  // program writes next would be lost with it.
  const [metrics = 0, log = 0] = ['metrics.csv', 'train.log'].map((path) => openSync(at(path), 'a'));
  // It goes on at places of its own, whatever stands there by then.
  const database = openSync(at('shop.db'), 'r+');
  // shop.db was opened for writing at chosen places, so its pages can't be exchanged beneath the
  // program. That differs from metrics.csv, where an undo is possible within the same file.
  const left = ['shop.db', 'train.log'].map((path) => ({ path, reason: 'a program is writing to it' }));
  const done = { paths: ['metrics.csv'], left };
  expect(await manager.planUndo('p', 't', turn, 'before')).toMatchObject(done);
  expect(await manager.undoTurn('p', 't', turn, 'before')).toEqual(done);
  for (const file of [metrics, log]) {
    writeSync(file, 'step 2\n');
    closeSync(file);
  }
  closeSync(database);
  // 'step 2' after 'step 1' shows that the undo changed metrics.csv in place. Had it put a new
  // file there, the program would still write to the old one, and the line would be missing.
  expect(Object.keys(files).map(read)).toEqual(['step 1\nstep 2\n', 'other pages', 'began\nstep 2\n']);
  expect(readdirSync(at('.')).toSorted()).toEqual(Object.keys(files));
});

test('a version that an undo replaced outlives the late work of its turn, and a clean-up right before', async () => {
  write({ 'chapter.md': 'first', 'notes.md': 'notes' });
  const turn = await work('message', { 'chapter.md': 'second', 'summary.md': 'summary' });
  write({ 'chapter.md': 'third' });
  // Another turn has seen it, of which no record is left.
  await work('other', { 'notes.md': 'more' });
  // Without the other turn's record nothing refers to 'third' any more, and the clean-up may drop
  // its content. The undo then has to keep 'third' itself and can't rely on its having been stored
  // once.
  database.run('DELETE FROM turn_checkpoints WHERE turn_id <> ?', turn);
  await manager.pruneUnusedBlobs('p');
  const anyway = { paths: ['chapter.md'], anyway: true };
  expect(await manager.undoTurn('p', 't', turn, 'before', anyway)).toEqual({ paths: ['chapter.md'], left: [] });
  expect(await manager.reopenTurn('p', 't', 60_000)).toMatchObject({ id: turn });
  const place = { projectId: 'p', threadId: 't', projectPath: join(root, 'project') };
  // Completing the reopened turn writes its record again after the undo. What the undo noted there
  // must survive that, or the redo would bring 'second' instead of 'third'.
  await manager.completeTurn({ ...place, turnId: turn, status: 'completed', options: {} });
  expect((await manager.undoTurn('p', 't', turn, 'after')).paths).toEqual(['chapter.md']);
  expect(read('chapter.md')).toBe('third');
});

/**
 * On Linux this is a file system in memory, and so another disk than the usual temporary folder.
 * Where it doesn't exist the test is skipped.
 */
const OTHER_DISK = '/dev/shm';
test.skipIf(!existsSync(OTHER_DISK))(
  'a large file goes to another disk and back, and overwrites nothing there',
  async () => {
    const disk = mkdtempSync(join(OTHER_DISK, 'undo-'));
    try {
      // Kept contents now lie on another file system than the project. A file can't be renamed or
      // linked from one to the other, so it has to be copied each way.
      vi.stubEnv('RERORUV_CONFIG_ROOT', disk);
      // That is 17 × 1024 × 1024 = 17,825,792 bytes. Other tests here use the same size for files
      // that are too large to be treated like small ones.
      const video = 'v'.repeat(17 * 1024 ** 2);
      const turn = await work('message', { 'video.mp4': video });
      for (const side of ['before', 'after', 'before'] as const)
        expect(await manager.undoTurn('p', 't', turn, side)).toEqual({ paths: ['video.mp4'], left: [] });
      writeFileSync(join(root, 'mine'), 'mine');
      // The link stands where the video should come again. Writing through it would overwrite the
      // user's file outside the project, so the link itself has to be replaced; the last check
      // would otherwise read a length of 4.
      symlinkSync(join(root, 'mine'), at('video.mp4'));
      await manager.undoTurn('p', 't', turn, 'after', { anyway: true });
      expect(readFileSync(join(root, 'mine'), 'utf8')).toBe('mine');
      expect(read('video.mp4')?.length).toBe(video.length);
    } finally {
      // This folder is not below `root`, so the clean-up after each test would not reach it.
      rmSync(disk, { recursive: true });
    }
  },
);

test('a large file that one turn deletes comes back although another has ended meanwhile', async () => {
  write({ 'data.csv': 'd'.repeat(17 * 1024 ** 2) });
  const place = { projectId: 'p', projectPath: join(root, 'project'), label: 'Do it', includeGitMetadata: false };
  const [one, other] = [
    await manager.beginTurn({ ...place, threadId: 'one' }),
    await manager.beginTurn({ ...place, threadId: 't' }),
  ];
  // The end of the first turn must not let go of the large content, as the second one is still
  // open and has it as its 'before'.
  await manager.completeTurn({ ...place, threadId: 'one', turnId: one.id, status: 'completed', options: {} });
  const { before } = (await manager.getActive('p', 't', ['data.csv']))!;
  const comesBack = (isReplaced: boolean) =>
    wouldComeBack(new StorageCheckpointBlobStore('p'), before.files['data.csv']!, at('.'), isReplaced);
  // While data.csv is in place, the answer hangs on how it will change: it would come back if the
  // file is replaced, but not otherwise. Once it is deleted, below, it would come back without
  // that condition.
  expect([comesBack(true), comesBack(false)]).toEqual([true, false]);
  rmSync(at('data.csv'));
  expect(comesBack(false)).toBe(true);
  await manager.completeTurn({ ...place, threadId: 't', turnId: other.id, status: 'completed', options: {} });
  await manager.undoTurn('p', 't', other.id, 'before');
  expect(read('data.csv')?.length).toBe(17 * 1024 ** 2);
});

test('a large file comes back also where another turn has ended without its disk, and that is seen only meanwhile', async () => {
  write({ 'data.csv': 'd'.repeat(17 * 1024 ** 2) });
  const place = { projectId: 'p', projectPath: join(root, 'project'), label: 'Do it', includeGitMetadata: false };
  const { id: turnId } = await manager.beginTurn({ ...place, threadId: 't' });
  await manager.beginTurn({ ...place, threadId: 'other' });
  // The project folder is away while the other turn ends, like a disk that was unplugged, so that
  // turn can't look at the files then. It is back before this thread goes on.
  renameSync(at(''), join(root, 'away'));
  await manager.markActiveCompleted('p', 'other');
  renameSync(join(root, 'away'), at(''));
  write({ 'data.csv': undefined });
  // Asking for the other thread's list comes after the file is deleted, and before this turn
  // completes. Whatever that turn still catches up on must not cost this one the content that it
  // needs.
  await manager.listSummaries('p', 'other');
  const options = { evidencedPaths: new Set(['data.csv']) };
  await manager.completeTurn({ ...place, threadId: 't', turnId, status: 'completed', options });
  await manager.undoTurn('p', 't', turnId, 'before');
  expect(read('data.csv')?.length).toBe(17 * 1024 ** 2);
});

test('an undo leaves what may be all that is left of data that it can’t bring back', async () => {
  mkdirSync(join(root, 'disk'));
  writeFileSync(join(root, 'disk/2025.csv'), 'rows');
  write({ 'clicks.csv': 'c'.repeat(17 * 1024 ** 2) });
  // The link leads out of the project, so raw/2025.csv is a file on the user's other folder that
  // is merely reached through it.
  symlinkSync(join(root, 'disk'), at('raw'));
  // From an old archive, in Windows' letters.
  const odd = Buffer.concat([Buffer.from(`${at('')}/`), Buffer.from([0xe0, 0xea, 0xf2]), Buffer.from(' 1.txt')]);
  // These bytes are not valid UTF-8, so the path has to be given as a buffer; as a string it would
  // name another file. The turn later renames the file to a readable name.
  writeFileSync(odd, 'signed');
  const place = { projectId: 'p', threadId: 't', projectPath: join(root, 'project') };
  const { id } = await manager.beginTurn({ ...place, label: 'Do it', includeGitMetadata: false });
  // The copies have to be made first: the next line overwrites the large file in place and deletes
  // the other through the link. From then on old.csv and 2025.csv may be the last copies, so an
  // undo of the whole turn keeps these new files and takes notes.md alone.
  write({ 'old.csv': read('clicks.csv'), '2025.csv': read('raw/2025.csv'), 'notes.md': 'All is cleaned' });
  write({ 'clicks.csv': 'clean', 'raw/2025.csv': undefined });
  renameSync(odd, at('акт 1.txt'));
  const evidencedPaths = new Set(['raw/2025.csv']);
  await manager.completeTurn({ ...place, turnId: id, status: 'completed', options: { evidencedPaths } });
  const done = await manager.undoTurn('p', 't', id, 'before');
  expect(done.paths).toEqual(['notes.md']);
  expect(done.left.map(({ path }) => path)).toEqual(['2025.csv', 'old.csv', 'акт 1.txt']);
  // Somebody who names the file has decided about it, and then it goes.
  await manager.undoTurn('p', 't', id, 'before', { paths: ['2025.csv'] });
  expect(read('2025.csv')).toBeUndefined();
});

test('an undo leaves files of the user’s that the turn has moved into the project', async () => {
  // Home and temporary folder both point into `root`, so that `~` and `$HOME` in the commands
  // below lead to the files of this test, and tmp/old.jpg counts as lying in a temporary folder.
  vi.stubEnv('TMPDIR', join(root, 'tmp'));
  vi.stubEnv('HOME', root);
  const place = { projectId: 'p', threadId: 't', projectPath: join(root, 'project') };
  for (const folder of ['Pictures', 'Pictures/album', 'Papers', 'tmp']) mkdirSync(join(root, folder));
  for (const path of [
    'Pictures/ada.jpg',
    'Pictures/bob.jpg',
    'Pictures/new.jpg',
    'Pictures/album/eve.jpg',
    'Papers/plan.md',
    'meeting.txt',
    'parts.csv',
    'stock.csv',
    'songs.txt',
    'words.txt',
    'kept.txt',
    'deed.pdf',
    'tmp/old.jpg',
  ])
    writeFileSync(join(root, path), path);
  write({ 'boat.jpg': 'last year' });
  await new Promise((resolve) => setTimeout(resolve, 50));
  const { id } = await manager.beginTurn({ ...place, label: 'Do it', includeGitMetadata: false });
  // Made after the turn began, this picture is the turn's own, and may go although it was moved in
  // from the user's folder. The others were there before.
  writeFileSync(join(root, 'Pictures/made.jpg'), 'made');
  // The key is the place in the project, the value the place below `root` that it came from.
  // boat.jpg is the one that also had an earlier version in the project, so two pictures are at
  // stake there.
  const moves = {
    'team.jpg': 'Pictures/ada.jpg',
    'bob.jpg': 'Pictures/bob.jpg',
    'boat.jpg': 'Pictures/new.jpg',
    album: 'Pictures/album',
    'old.jpg': 'tmp/old.jpg',
    'made.jpg': 'Pictures/made.jpg',
    'meeting.md': 'meeting.txt',
    'parts.csv': 'parts.csv',
    'stock.csv': 'stock.csv',
    papers: 'Papers',
  };
  // This makes the record of a shell command that has run. The undo can learn from its words where
  // a file was moved from.
  const ran = (id: string, command: string): ToolSource =>
    fileChangeSource({
      id,
      messageID: 'm',
      callID: id,
      tool: 'bash',
      state: { status: 'completed', input: { command } },
    })!;
  const changeSources = new Map<string, ToolSource[]>();
  for (const [path, from] of Object.entries(moves)) {
    renameSync(join(root, from), at(path));
    // The commands name their sources in different ways: team.jpg with a quoted `$HOME`, the
    // others with `~`, and bob.jpg with a wildcard, as `~/Pictures/b*.jpg`. Each has to be traced
    // to the same kind of full path.
    const written = path === 'team.jpg' ? `"$HOME/${from}"` : `~/${from.replace('bob', 'b*')}`;
    changeSources.set(path, [ran(path, `mv ${written} ${path}`)]);
  }
  // Copied, and then deleted where they lay.
  const copy = ran('copy', 'cp ~/songs.txt ~/words.txt ~/kept.txt . && ls > list.txt');
  for (const name of ['songs.txt', 'words.txt', 'kept.txt']) cpSync(join(root, name), at(name));
  write({ 'list.txt': 'songs.txt' });
  // songs.txt and words.txt lose their sources, so the copies in the project are the last ones.
  // kept.txt still lies at home, and list.txt was made by the command itself, so both of these may
  // go.
  for (const name of ['songs.txt', 'words.txt']) rmSync(join(root, name));
  for (const name of ['songs.txt', 'words.txt', 'kept.txt', 'list.txt']) changeSources.set(name, [copy]);
  renameSync(join(root, 'deed.pdf'), at('deed.pdf'));
  // No file is named in this script, only a pattern put together in Python. The expected reason is
  // therefore the general one, without a path.
  const command = `python3 -c "import shutil; [shutil.move(f, '.') for f in glob(home + '/*.pdf')]"`;
  changeSources.set('deed.pdf', [ran('script', command)]);
  mkdirSync(at('lists'));
  renameSync(at('stock.csv'), at('lists/stock.csv'));
  const again = ran('again', 'mkdir lists && mv stock.csv lists/stock.csv');
  // The second move names stock.csv only within the project. To find where lists/stock.csv came
  // from, the undo has to go through the first move to the file at home.
  changeSources.set('stock.csv', [...changeSources.get('stock.csv')!, again]).set('lists/stock.csv', [again]);
  // Written again where they are now, which makes them as young as what the turn made.
  write({ 'papers/plan.md': 'Plan B', 'parts.csv': 'sorted' });
  const edit = fileChangeSource({
    id: 'edit',
    messageID: 'm',
    callID: 'edit',
    tool: 'Edit',
    state: { status: 'completed', input: {} },
  })!;
  changeSources.set('papers/plan.md', [...changeSources.get('papers')!, edit]);
  changeSources.set('parts.csv', [...changeSources.get('parts.csv')!, edit]);
  await manager.completeTurn({ ...place, turnId: id, status: 'completed', options: { changeSources } });
  // As the undo of a later turn brings it back.
  rmSync(at('deed.pdf'));
  // Same name and text, but a new file with new times, so its age no longer shows that it is older
  // than the turn.
  write({ 'deed.pdf': 'deed.pdf' });
  const leftOf = (what: string) => `it may be all that is left of ${what}`;
  const { paths, left } = await manager.undoTurn('p', 't', id, 'before');
  expect([paths, left]).toEqual([
    ['kept.txt', 'list.txt', 'made.jpg', 'old.jpg'],
    [
      { path: 'album/eve.jpg', reason: leftOf('a folder that was moved there') },
      { path: 'boat.jpg', reason: leftOf(join(root, 'Pictures/new.jpg')) },
      { path: 'bob.jpg', reason: leftOf(join(root, 'Pictures/bob.jpg')) },
      { path: 'deed.pdf', reason: leftOf('a file that was moved there') },
      { path: 'lists/stock.csv', reason: leftOf(join(root, 'stock.csv')) },
      { path: 'meeting.md', reason: leftOf(join(root, 'meeting.txt')) },
      { path: 'papers/plan.md', reason: leftOf(join(root, 'Papers')) },
      { path: 'parts.csv', reason: leftOf(join(root, 'parts.csv')) },
      { path: 'songs.txt', reason: leftOf(join(root, 'songs.txt')) },
      { path: 'team.jpg', reason: leftOf(join(root, 'Pictures/ada.jpg')) },
      { path: 'words.txt', reason: leftOf(join(root, 'words.txt')) },
    ],
  ]);
  // Even when named, team.jpg stays: it is new in the project and would have to be deleted.
  // boat.jpg has an earlier version to go back to, and does.
  expect((await manager.undoTurn('p', 't', id, 'before', { paths: ['team.jpg', 'boat.jpg'] })).paths).toEqual([
    'boat.jpg',
  ]);
  expect(read('boat.jpg')).toBe('last year');
});

test('an undo tells a file that was moved into the project from one that was renamed there', async () => {
  writeFileSync(join(root, 'idea.md'), 'my only copy');
  write({ 'old.md': 'old', 'app.js': 'let a' });
  await new Promise((resolve) => setTimeout(resolve, 50));
  const place = { projectId: 'p', threadId: 't', projectPath: join(root, 'project') };
  const { id } = await manager.beginTurn({ ...place, label: 'Tidy up', includeGitMetadata: false });
  // A script has done so, whose words don't tell.
  renameSync(join(root, 'idea.md'), at('idea.md'));
  // One file comes from outside the project and one from within it, and no command tells which.
  // idea.md must stay as the user's only copy; app.ts was changed after its renaming, too, and
  // must still be known as app.js, which comes back.
  renameSync(at('app.js'), at('app.ts'));
  write({ 'old.md': undefined, 'app.ts': 'let a: string' });
  await manager.completeTurn({ ...place, turnId: id, status: 'completed', options: {} });
  expect((await manager.undoTurn('p', 't', id, 'before')).left.map(({ path }) => path)).toEqual(['idea.md']);
  expect(['idea.md', 'old.md', 'app.js', 'app.ts'].map(read)).toEqual(['my only copy', 'old', 'let a', undefined]);
});

test('an undo of a whole turn deletes no new file that held a lost text of somebody else', async () => {
  const place = { projectId: 'p', threadId: 't', projectPath: join(root, 'project') };
  const { id } = await manager.beginTurn({ ...place, label: 'Do it', includeGitMetadata: false });
  write({ 'mine.md': 'mine, and the agent’s', 'new.md': 'new' });
  // Both files are known as the agent's work, but for mine.md it is also noted that a text in it
  // could not be saved. Deleting it with the whole turn would lose that for good, so it goes only
  // when named.
  const options = { evidencedPaths: new Set(['mine.md', 'new.md']), unsaved: ['mine.md'] };
  await manager.completeTurn({ ...place, turnId: id, status: 'completed', options });
  expect((await manager.undoTurn('p', 't', id, 'before')).paths).toEqual(['new.md']);
  await manager.undoTurn('p', 't', id, 'before', { paths: ['mine.md'] });
  expect(read('mine.md')).toBeUndefined();
});

test('a moved file is in one of its places, whichever of them goes back or comes again alone', async () => {
  write({ 'a.txt': 'text' });
  const turn = await work('message', { 'a.txt': undefined, 'b.txt': 'text' });
  // The two paths are one move, so naming either has to change both. With b.txt alone gone the
  // text would be nowhere, and with a.txt alone back it would be there twice.
  await manager.undoTurn('p', 't', turn, 'before', { paths: ['b.txt'] });
  expect(['a.txt', 'b.txt'].map(read)).toEqual(['text', undefined]);
  await manager.undoTurn('p', 't', turn, 'after', { paths: ['a.txt'] });
  expect(['a.txt', 'b.txt'].map(read)).toEqual([undefined, 'text']);
  await manager.undoTurn('p', 't', turn, 'before');
  // The new place now belongs to the user's text, so the redo can't put the file there, and must
  // not take it from a.txt either.
  write({ 'b.txt': 'mine' });
  expect((await manager.undoTurn('p', 't', turn, 'after')).paths).toEqual([]);
  expect(['a.txt', 'b.txt'].map(read)).toEqual(['text', 'mine']);
});

test('what a turn has moved stays where it is while something else has its old place', async () => {
  // The zero byte makes the picture binary, so it can't be matched line by line like a text.
  write({ 'logo.png': 'old\0picture', 'docs/a.md': 'a' });
  const moved = { 'logo.png': undefined, 'docs/a.md': undefined, 'img/logo.png': 'old\0picture', 'pages/a.md': 'a' };
  const turn = await work('message', { ...moved, 'new.txt': 'new' });
  rmSync(at('docs'), { recursive: true });
  // docs now leads to pages, so docs/a.md and pages/a.md are the same file. Writing the first and
  // deleting the second would leave neither.
  symlinkSync('pages', at('docs'));
  write({ 'logo.png': 'new\0picture' });
  const { paths } = await manager.planUndo('p', 't', turn, 'before');
  expect(paths).toEqual(['new.txt']);
  expect((await manager.undoTurn('p', 't', turn, 'before')).paths).toEqual(paths);
  expect(['logo.png', 'img/logo.png', 'pages/a.md'].map(read)).toEqual(['new\0picture', 'old\0picture', 'a']);
});

test('what can’t come back because another file stays is left where the turn has moved it, too', async () => {
  write({ 'big.md': 'Big', 'notes/a.md': 'A' });
  // 'notes/' and 'notes' are different keys: the first takes the emptied folder away, and the
  // second then writes a file of that name.
  const gone = { 'big.md': undefined, 'notes/a.md': undefined, 'notes/': undefined };
  const turn = await work('message', { ...gone, notes: 'Big', 'old/a.md': 'A' });
  write({ 'big.md': 'Another' });
  const { paths } = await manager.undoTurn('p', 't', turn, 'before');
  // One obstacle holds up the rest. big.md is taken, so 'Big' has to stay in the file notes; while
  // that is a file, the folder for notes/a.md can't be made, and so 'A' stays in old/a.md.
  expect([paths, read('notes'), read('old/a.md')]).toEqual([[], 'Big', 'A']);
});

test('what somebody wrote between two parts of a turn stays where the second one has moved it', async () => {
  await work('message', { 'notes.md': 'Notes', 'draft.md': 'Draft' });
  write({ 'notes.md': 'Notes\nMine' });
  const moved = {
    'notes.md': undefined,
    'docs/notes.md': 'Notes\nMine',
    'draft.md': undefined,
    'docs/draft.md': 'Draft',
  };
  const last = await work('message', moved);
  write({ 'draft.md': 'Another' });
  const { paths } = await manager.undoTurn('p', 't', last, 'before');
  // Neither file existed before the message, so the agent's draft may go from its new place.
  // docs/notes.md also holds a line that the user wrote between the two parts, which no turn could
  // bring back.
  expect([paths, read('docs/notes.md')]).toEqual([['docs/draft.md'], 'Notes\nMine']);
});

test('a file that a turn has moved stays there when the user has given its old place to another one meanwhile', async () => {
  write({ 'plan.md': 'Plan', 'notes.md': 'Notes', 'other.md': 'Other' });
  await new Promise((resolve) => setTimeout(resolve, 40));
  const place = { projectId: 'p', threadId: 't', projectPath: at('') };
  const { id } = await manager.beginTurn({ ...place, label: 'Do it', includeGitMetadata: false });
  renameSync(at('plan.md'), at('old plan.md'));
  renameSync(at('other.md'), at('others.md'));
  renameSync(at('notes.md'), at('plan.md'));
  // The user's own renaming during the turn is reported, so that it isn't taken for the agent's.
  // plan.md now holds the user's notes, and the agent's 'old plan.md' has no place to return to,
  // while the other renaming is undone as usual.
  await manager.noteUserMove('p', at(''), 'notes.md', 'plan.md');
  await manager.completeTurn({ ...place, turnId: id, status: 'completed', options: {} });
  const { paths } = await manager.undoTurn('p', 't', id, 'before');
  expect([paths, read('old plan.md')]).toEqual([['other.md', 'others.md'], 'Plan']);
});

test('no text is gone from all files, whichever of those that it was moved between goes back or comes again alone', async () => {
  const chapter = (name: string) => [1, 2, 3].map((part) => `${name} went on for ${part} long days. `.repeat(5));
  const text = (...parts: string[]) => parts.join('\n\n');
  const had = {
    '1.md': text('# 1', ...chapter('One')),
    '2.md': text('# 2', ...chapter('Two')),
    '3.md': text('# 3', ...chapter('Three')),
    'a.md': text('# a', ...chapter('Anna'), ...chapter('Ada')),
    'b.md': text('# b', ...chapter('Bert')),
  };
  write(had);
  const did = {
    // Numbered anew, with a new one before them.
    '1.md': '# 1\n\nNew.',
    '2.md': text('# 2', ...chapter('One')),
    '3.md': text('# 3', ...chapter('Two')),
    '4.md': text('# 4', ...chapter('Three')),
    // A scene that went to another chapter.
    'a.md': text('# a', ...chapter('Anna')),
    'b.md': text('# b', ...chapter('Bert'), ...chapter('Ada')),
    'c.md': 'New, too.',
  };
  const turn = await work('message', did);
  // A chapter counts as lost when its three paragraphs stand together in no file. Where they are
  // doesn't matter, and neither does it matter if they are there twice.
  const lost = () => {
    const there = readdirSync(at('')).map(read).join('\n');
    return ['One', 'Two', 'Three', 'Anna', 'Ada', 'Bert'].filter((name) => !there.includes(text(...chapter(name))));
  };
  for (const path of Object.keys(did)) {
    for (const side of ['before', 'after'] as const) {
      await manager.undoTurn('p', 't', turn, side, { paths: [path] });
      expect([path, side, lost()]).toEqual([path, side, []]);
      // Finishing the rest brings the folder to a complete state, so the next round starts from a
      // known one. That is 5 files on the side 'before' and 7 on 'after', where 4.md and c.md are
      // new.
      await manager.undoTurn('p', 't', turn, side);
      expect(readdirSync(at('')).length).toBe(Object.keys(side === 'before' ? had : did).length);
    }
  }
  // What has got nothing from others goes alone.
  expect((await manager.planUndo('p', 't', turn, 'before', { paths: ['c.md'] })).paths).toEqual(['c.md']);

  // Nor does it go from where it is now when its own place was written in since.
  write({ 'a.md': 'Mine.' });
  const { paths, left } = await manager.undoTurn('p', 't', turn, 'before', { paths: ['b.md'] });
  // Ada's scene went from a.md to b.md. To take it out of b.md, a.md would have to get it back,
  // but that was written over since, so both are left.
  expect([paths, left.map((each) => each.path)]).toEqual([[], ['a.md', 'b.md']]);
});

test('an undo says in which branches the work stays', async () => {
  const repository = TestRepository.create(at(''));
  repository.commit('Start', { 'a.txt': 'old' });
  repository.git('branch', 'older');
  const turn = await work('message', { 'a.txt': 'new' });
  const committedTo = async () => (await manager.planUndo('p', 't', turn, 'before')).committedTo;
  write({ 'b.txt': 'by the user' });
  repository.git('add', 'b.txt');
  // This commit has the user's b.txt alone. That the branch went on is not enough: no branch
  // counts until the turn's own a.txt is committed, which happens with 'Task' below.
  repository.git('commit', '-qm', 'Another');
  expect(await committedTo()).toEqual([]);
  repository.commit('Task');
  repository.git('branch', 'plan');
  expect(await committedTo()).toEqual(['main', 'plan']);
});

test('an undo says which commit stays off every branch', async () => {
  const repository = TestRepository.create(at(''));
  repository.commit('Start', { 'a.txt': 'old' });
  repository.commit('Recipes', { 'a.txt': 'new' });
  const recipes = repository.git('rev-parse', '--short', 'HEAD').trim();
  const leftBehind = async (turn: string) => (await manager.planUndo('p', 't', turn, 'before')).leftBehind;
  expect(await leftBehind(await work('first', { 'b.txt': 'more' }))).toBe('');
  const turn = await work('second', { 'a.txt': 'old' });
  // The branch goes back by one, and no other name leads to the 'Recipes' commit any more. An undo
  // of files doesn't change that, so the plan names the commit, until a branch points to it again.
  repository.git('reset', '-q', 'HEAD~1');
  expect(await leftBehind(turn)).toBe(recipes);
  repository.git('branch', 'before', recipes);
  expect(await leftBehind(turn)).toBe('');
});

test('an undo says which submodules stay at the commit that they went to', async () => {
  const submodule = TestRepository.create(at('theme'));
  submodule.commit('Start', { 'a.css': 'old' });
  // The outer repository is committed when theme already has a commit, which it thus records as a
  // submodule's.
  TestRepository.create(at('')).commit('Start');
  const turn = await work('message', { 'theme/a.css': 'new' });
  const moved = async () => (await manager.planUndo('p', 't', turn, 'before')).movedSubmodules;
  expect(await moved()).toEqual([]);
  // Git tells of no less than seconds.
  vi.stubEnv('GIT_COMMITTER_DATE', `${Math.ceil(Date.now() / 1000) + 1} +0000`);
  submodule.commit('Later');
  vi.stubEnv('GIT_COMMITTER_DATE', undefined);
  expect(await moved()).toEqual(['theme']);
});

test('a file that is moved or unpacked again after an undo goes back again', async () => {
  const place = { projectId: 'p', threadId: 't', projectPath: join(root, 'project') };
  write({ 'a.txt': 'text' });
  for (const label of ['Do it', 'Do it again']) {
    await new Promise((resolve) => setTimeout(resolve, 50));
    const { id } = await manager.beginTurn({ ...place, label, includeGitMetadata: false });
    renameSync(at('a.txt'), at('b.txt'));
    write({ 'site.html': 'from an archive' });
    // Unpackers give files the times from their archive, so this new file seems to be from 1970.
    // Its age must not make it pass for one that was there before the turn.
    utimesSync(at('site.html'), 1, 1);
    await manager.completeTurn({ ...place, turnId: id, status: 'completed', options: {} });
    await manager.undoTurn('p', 't', id, 'before');
    expect(['a.txt', 'b.txt', 'site.html'].map(read)).toEqual(['text', undefined, undefined]);
  }
});

test('an undo on a full disk leaves what could not be had again', async () => {
  write({ 'a.txt': 'a' });
  const turn = await work('message', { 'a.txt': 'A', 'new.txt': 'new' });
  // The store names contents by their SHA-256, so this deletes what it holds of the turn's own
  // versions. An undo then has to keep them afresh before it may replace or delete anything.
  for (const path of ['a.txt', 'new.txt'])
    rmSync(
      join(
        root,
        'config/projects/p/blobs',
        createHash('sha256')
          .update(read(path) ?? '')
          .digest('hex'),
      ),
    );
  manager = new CheckpointManager(database, SILENT);
  // Files are still read as usual, but storing them fails as on a full disk. The new manager above
  // remembers nothing of what was stored before.
  const capture = vi
    .spyOn(StorageCheckpointBlobStore.prototype, 'capture')
    .mockImplementation(async (root, paths, maxBytes) =>
      captureFiles(root, paths, maxBytes, () => {
        throw new Error('ENOSPC');
      }),
    );
  const left = ['a.txt', 'new.txt'].map((path) => ({ path, reason: 'what is there now could not be kept' }));
  expect(await manager.planUndo('p', 't', turn, 'before')).toMatchObject({ paths: [], left });
  expect(await manager.undoTurn('p', 't', turn, 'before')).toEqual({ paths: [], left });
  capture.mockRestore();
  // With room on the disk the same undo works, so the refusal has left no trace that would block
  // it later.
  for (const side of ['before', 'after'] as const)
    expect((await manager.undoTurn('p', 't', turn, side)).paths).toEqual(['a.txt', 'new.txt']);
  expect(['a.txt', 'new.txt'].map(read)).toEqual(['A', 'new']);
});

test('a large file that was moved comes back as a file of its own, and never with what was written into it since', async () => {
  const text = 'd'.repeat(17 * 1024 ** 2);
  write({ 'raw.csv': text });
  const place = { projectId: 'p', threadId: 't', projectPath: join(root, 'project'), label: 'Do it' };
  const undoOfMove = async (to: string, isWritten: boolean) => {
    const { id } = await manager.beginTurn({ ...place, includeGitMetadata: false });
    renameSync(at('raw.csv'), at(to));
    await manager.completeTurn({ ...place, turnId: id, status: 'completed', options: {} });
    if (isWritten) appendFileSync(at(to), 'mine');
    return manager.undoTurn('p', 't', id, 'before', { paths: ['raw.csv'] });
  };
  expect((await undoOfMove('clean.csv', false)).left).toEqual([]);
  // Had the undo merely given the same file a second name, this line would also show up in
  // raw.csv. The texts are compared to a boolean so that a failure doesn't print 17 MiB twice.
  appendFileSync(at('clean.csv'), 'mine');
  expect(read('raw.csv') === text).toBe(true);
  const left = [{ path: 'raw.csv', reason: 'its content is not kept any more' }];
  // This time the text was added before the undo, so the moved file no longer holds the old
  // content by itself. A raw.csv with 'mine' in it would be wrong, so none comes back.
  expect(await undoOfMove('later.csv', true)).toEqual({ paths: [], left });
  expect(read('raw.csv')).toBeUndefined();
});

test('no undo or redo takes a moved large file from its place that was written on since', async () => {
  const place = { projectId: 'p', threadId: 't', projectPath: join(root, 'project') };
  for (const side of ['before', 'after'] as const) {
    write({ 'raw.csv': 'd'.repeat(17 * 1024 ** 2), 'clean.csv': undefined });
    const { id } = await manager.beginTurn({ ...place, label: 'Do it', includeGitMetadata: false });
    renameSync(at('raw.csv'), at('clean.csv'));
    const options = { evidencedPaths: new Set(['raw.csv', 'clean.csv']) };
    await manager.completeTurn({ ...place, turnId: id, status: 'completed', options });
    if (side === 'after') await manager.undoTurn('p', 't', id, 'before');
    // `path` is where the file is now: at its new place for an undo, and back at raw.csv for a
    // redo, as the turn was undone one line above.
    const [path, other] = side === 'before' ? ['clean.csv', 'raw.csv'] : ['raw.csv', 'clean.csv'];
    appendFileSync(at(path), 'mine');
    const left = [
      { path, reason: `it may be all that is left of ${other}` },
      { path: other, reason: 'its content is not kept any more' },
    ];
    // Neither the whole turn nor a named path with `anyway` may take the file away, since its
    // present text could not be had again.
    for (const request of [{}, { paths: [path], anyway: true }]) {
      const done = await manager.undoTurn('p', 't', id, side, request);
      expect(done).toEqual({ paths: [], left: expect.arrayContaining(left) });
    }
    expect(read(path)?.endsWith('mine')).toBe(true);
  }
});

test('to undo a turn that has moved a large collection takes no minutes', async () => {
  // 40,000 moves make 80,000 changes. Comparing each deleted file with each new one would be 1.6
  // billion steps, which no check here counts, but which the time limit of the test would not
  // allow.
  const numbers = Array.from({ length: 40_000 }, (_, index) => String(index));
  const file = (path: string, hash: string) => ({ path, hash, size: 1000, binary: true });
  const changes = numbers.flatMap((name): CheckpointChange[] => [
    { path: `a/${name}`, kind: 'deleted', before: file(`a/${name}`, name) },
    { path: `b/${name}`, kind: 'created', after: file(`b/${name}`, name) },
  ]);
  const moved = new Set(numbers.map((name) => `b/${name}`));
  const found = await withOtherPlaces([changes], 'before', moved, () => Promise.resolve(undefined));
  expect(found.size).toBe(changes.length);
});

test('a database goes back with its journal or not at all', async () => {
  const pause = () => new Promise((resolve) => setTimeout(resolve, 20));
  const files = ['shop.db', 'shop.db-wal'];
  write({ 'shop.db': 'pages\0', 'shop.db-wal': 'rows\0' });
  const emptied = await work('emptied', { 'shop.db': 'other pages\0', 'shop.db-wal': undefined });
  // The database is named alone, but its journal has to come back with it, as pages without their
  // journal may not fit together. The redo below names just the journal, and must move both again.
  await manager.undoTurn('p', 't', emptied, 'before', { paths: ['shop.db'] });
  expect(files.map(read)).toEqual(['pages\0', 'rows\0']);
  await manager.undoTurn('p', 't', emptied, 'after', { paths: ['shop.db-wal'] });
  expect(files.map(read)).toEqual(['other pages\0', undefined]);
  const written = await work('written', { 'shop.db': 'last pages\0' });
  await pause();
  write({ 'shop.db-wal': 'mine\0' });
  const left = [{ path: 'shop.db', reason: 'shop.db-wal belongs to it and changed since' }];
  expect(await manager.planUndo('p', 't', written, 'before')).toMatchObject({ paths: [], left });
  // `anyway` doesn't help here: shop.db could go back, but not to a journal that was written for
  // other pages.
  expect(await manager.undoTurn('p', 't', written, 'before', { anyway: true })).toEqual({ paths: [], left });
  write({ 'shop.db': 'mine\0', 'shop.db-wal': undefined });
  // Now it is the database that was changed since, so it stays, and the journal that the turn had
  // deleted must not come back beside it.
  expect((await manager.undoTurn('p', 't', emptied, 'before')).paths).toEqual([]);
  expect(files.map(read)).toEqual(['mine\0', undefined]);
  const large = (letter: string) => `${letter.repeat(17 * 1024 ** 2)}\0`;
  write({ 'shop.db': large('a'), 'shop.db-wal': 'rows\0' });
  // The large database is overwritten in place and its old content is not to be had again. The
  // small journal could come back, but alone it would belong to other pages.
  const migrated = await work('migrated', { 'shop.db': large('b'), 'shop.db-wal': undefined });
  expect((await manager.undoTurn('p', 't', migrated, 'before')).paths).toEqual([]);
  expect(read('shop.db-wal')).toBeUndefined();
});

test('a journal that was written since keeps its database also where the disk’s clock is behind', async () => {
  write({ 'shop.db': 'pages\0', 'shop.db-wal': 'rows\0' });
  const turn = await work('message', { 'shop.db': 'other pages\0' });
  // The record now says that the disk's clock is a minute behind. The journal then gets a time 59
  // seconds ago, which by that clock is one second after now, though by the computer's clock it
  // seems far older than the turn.
  database.run("UPDATE turn_checkpoints SET data = json_set(data, '$.before.clockAhead', -60000)");
  write({ 'shop.db-wal': 'mine\0' });
  const time = Date.now() / 1000 - 59;
  utimesSync(at('shop.db-wal'), time, time);
  expect((await manager.undoTurn('p', 't', turn, 'before')).paths).toEqual([]);
});

test('what a stopped attempt did to large files goes back after the next one, too', async () => {
  const large = 'd'.repeat(17 * 1024 ** 2);
  write({ 'data.csv': large, 'grown.csv': 'small' });
  const place = { projectId: 'p', threadId: 't', projectPath: join(root, 'project') };
  await manager.beginTurn({ ...place, label: 'Do it', includeGitMetadata: false, sourceMessageId: 'message' });
  // The stopped attempt deletes a large file, makes a small one large and leaves a new large one.
  // The next attempt begins with these as its starting state, so the way back has to come from the
  // first one's record.
  write({ 'data.csv': undefined, 'grown.csv': large, 'half-written.csv': large });
  await manager.markActiveInterrupted('p', 't');
  const turn = await work('message', { 'a.txt': 'a' });
  await manager.undoTurn('p', 't', turn, 'before');
  const sizes = ['data.csv', 'grown.csv', 'half-written.csv', 'a.txt'].map((path) => read(path)?.length);
  expect(sizes).toEqual([large.length, 'small'.length, undefined, undefined]);
});

test('what a stopped attempt did can be undone although the next one never began', async () => {
  write({ 'a.txt': 'a' });
  const place = { projectId: 'p', threadId: 't', projectPath: join(root, 'project') };
  const begin = () =>
    manager.beginTurn({ ...place, label: 'Do it', includeGitMetadata: false, sourceMessageId: 'message' });
  await begin();
  write({ 'a.txt': 'A' });
  await manager.markActiveUserStopped('p', 't');
  const { id } = await begin();
  // The second attempt changed nothing and has failed, but the undo names it. It has to reach back
  // to the first attempt for the same message, which wrote a.txt.
  await manager.markFailed('p', 't', id, 'Stopped');
  expect((await manager.undoTurn('p', 't', id, 'before')).paths).toEqual(['a.txt']);
  expect(read('a.txt')).toBe('a');
});

test('what a stopped attempt lost for good is known after the next one, too', async () => {
  write({ 'data.csv': 'd'.repeat(17 * 1024 ** 2) });
  const place = { projectId: 'p', threadId: 't', projectPath: join(root, 'project') };
  await manager.beginTurn({ ...place, label: 'Do it', includeGitMetadata: false, sourceMessageId: 'message' });
  write({ 'data.backup.csv': read('data.csv'), 'data.csv': 'clean' });
  await manager.markActiveUserStopped('p', 't');
  const turn = await work('message', { 'a.txt': 'a' });
  // The first attempt overwrote data.csv, whose old text is now in data.backup.csv alone. The loss
  // has to be known beyond that attempt, so that the plan names it and the undo leaves the copy.
  expect((await manager.planUndo('p', 't', turn, 'before')).notKept).toMatchObject([{ path: 'data.csv' }]);
  expect((await manager.undoTurn('p', 't', turn, 'before')).paths).toEqual(['a.txt']);
});

test('an undo asks about what the user wrote before a late report, and not about what was reported', async () => {
  write({ 'report.md': 'old', 'late.md': 'old' });
  const files = { 'report.md': 'new', 'late.md': 'new' };
  const turn = await work('message', files);
  write({ 'report.md': 'mine', 'late.md': 'newer' });
  // The late report names late.md, so 'newer' is the agent's work. 'mine' in report.md was there
  // before the report, and although the file is in the evidence for the turn, the plan must ask
  // about it.
  await manager.reopenTurn('p', 't', 60_000, ['late.md']);
  const place = { projectId: 'p', threadId: 't', projectPath: join(root, 'project') };
  const options = { evidencedPaths: new Set(Object.keys(files)) };
  await manager.completeTurn({ ...place, turnId: turn, status: 'completed', options });
  expect((await manager.planUndo('p', 't', turn, 'before')).unnamed).toEqual(['report.md']);
});

test('a late report opens no turn again that another one has followed', async () => {
  await work('message', { 'a.txt': 'a' });
  const place = { projectId: 'p', threadId: 't', projectPath: join(root, 'project') };
  const { id } = await manager.beginTurn({ ...place, label: 'Do it', includeGitMetadata: false });
  write({ 'a.txt': 'A' });
  await manager.markActiveUserStopped('p', 't');
  // The first turn was completed, but another has followed it, so a late report must not open it,
  // nor the one that the user stopped. Undoing the later turn must not bring the first one forward
  // either.
  expect(await manager.reopenTurn('p', 't', 60_000)).toBeNull();
  await manager.undoTurn('p', 't', id, 'before');
  expect(await manager.reopenTurn('p', 't', 60_000)).toBeNull();
});

test('git need not read a large file again because of a turn, nor is it taken for work of another', async () => {
  execFileSync('git', ['init', '-q'], { cwd: join(root, 'project') });
  write({ 'data.csv': 'd'.repeat(17 * 1024 ** 2) });
  const place = { projectId: 'p', projectPath: join(root, 'project'), label: 'Do it', includeGitMetadata: true };
  const begin = (threadId: string) => manager.beginTurn({ ...place, threadId });
  const end = (threadId: string, turnId: string) =>
    manager.completeTurn({ ...place, threadId, turnId, status: 'completed', options: {} });
  const one = await begin('one');
  write({ 'new.csv': 'n'.repeat(17 * 1024 ** 2) });
  // Git compares this time, too, with the one in its index, and reads a file again when it
  // differs. Changes of rights or of the number of links alter it even where the text stays the
  // same.
  const times = () => ['data.csv', 'new.csv'].map((path) => statSync(at(path)).ctimeMs);
  const before = times();
  const other = await begin('t');
  await end('t', other.id);
  await end('one', one.id);
  expect(times()).toEqual(before);
  // Whoever deletes one himself has the room on the disk.
  rmSync(at('data.csv'));
  await end('t', (await begin('t')).id);
  // data.csv is gone and no open turn needs it, so what was held of it is released and its room is
  // free. The one entry left is for new.csv, which is still there.
  expect(readdirSync(join(root, 'config/projects/p/blobs/held'))).toHaveLength(1);
});
