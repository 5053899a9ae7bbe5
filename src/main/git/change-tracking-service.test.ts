/*
 * Runs ChangeTrackingService on real files in a temporary folder, with real git where a case needs
 * it, and keeps contents in memory. A typical case writes files, takes a snapshot, changes the
 * files, takes another one and then compares the two or restores one side. Handing the first
 * snapshot to the second as since keeps its paths under watch even when they are no longer listed.
 * Where a case counts what is stored, its files must first grow older than the 20 ms within which
 * the service distrusts their times.
 */
import { execFileSync } from 'node:child_process';
import {
  chmodSync,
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
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ChangeTrackingService } from './change-tracking-service.ts';
import type { CheckpointLimits } from './change-tracking-service.ts';
import type { CheckpointSnapshot } from '../../lib/types/checkpoint.ts';
import { placeOf, readStatuses } from './file-status.ts';

/**
 * Holds the project and, beside it, what has to lie outside of it, such as the targets of links.
 */
let root: string;
let project: string;
beforeEach(() => {
  // The service resolves links in the project's path, and a temporary folder may itself lie behind
  // one. Unresolved, the paths expected in error messages would not match.
  root = realpathSync(mkdtempSync(join(tmpdir(), 'tracking-')));
  project = join(root, 'project');
  mkdirSync(project);
});
afterEach(() => rmSync(root, { recursive: true, force: true }));

/**
 * Makes the folders on the way, too. A file that exists is written in place and so keeps its
 * rights.
 */
function write(path: string, content: string | Uint8Array): void {
  mkdirSync(dirname(join(project, path)), { recursive: true });
  writeFileSync(join(project, path), content);
}
/** A file that has just changed is read again in any case. */
const settle = () => new Promise((resolve) => setTimeout(resolve, 30));

/**
 * Has no capture, lookUp or freeSpace, so the service reads files itself, puts them one by one and
 * knows no bound of the disk. While isFull is set each put fails, and a changed generation makes
 * the service forget what it has read.
 */
class MemoryBlobs {
  readonly blobs = new Map<string, Uint8Array>();
  puts = 0;
  isFull = false;
  generation = '';

  async put(hash: string, content: Uint8Array): Promise<void> {
    // Counted before a full store refuses, so failed attempts count as well.
    this.puts += 1;
    if (this.isFull) throw new Error('No space');
    this.blobs.set(hash, content);
  }

  async get(hash: string): Promise<Uint8Array | undefined> {
    return this.blobs.get(hash);
  }

  async revision(): Promise<string> {
    return this.generation;
  }
}

test('a tracked file that is deleted, and nothing else, is a change', async () => {
  const tracker = new ChangeTrackingService(new MemoryBlobs());
  for (const path of ['old/a', 'kept']) write(path, path);
  for (const args of [
    ['init', '-q'],
    ['add', '.'],
  ])
    execFileSync('git', args, { cwd: project });
  // A sandbox around a command of Codex makes them, and takes them away again.
  const ofSandbox = ['.agents', '.aws', '.codex'].map((name) => join(project, name));
  for (const path of ofSandbox) mkdirSync(path);
  await settle();
  const before = await tracker.snapshot(project, { includeGitMetadata: true });
  // Removes old/a from the disk but not from git's index, which still names it.
  for (const path of [join(project, 'old'), ...ofSandbox]) rmSync(path, { recursive: true });
  const after = await tracker.snapshot(project, { includeGitMetadata: true, since: before });
  // The list must have this one entry: without isProject a snapshot holds plain files alone, so
  // folders that vanish are no change.
  expect(tracker.calculateChanges(before, after)).toMatchObject([{ path: 'old/a', kind: 'deleted' }]);
});

test('every file is captured once, whatever git says of it', async () => {
  const git = (...args: string[]) => execFileSync('git', args, { cwd: project });
  const tracker = new ChangeTrackingService(new MemoryBlobs());
  const files = async () =>
    Object.keys((await tracker.snapshot(project, { includeGitMetadata: true })).files).toSorted();
  git('init', '-q');
  for (const path of ['tracked', 'area/new', 'ignored']) write(path, path);
  write('.gitignore', 'ignored');
  git('add', 'tracked');
  // One tracked file, one in a new folder, one ignored and the rules themselves: the list comes
  // from walking the folder, not from git.
  const all = ['.gitignore', 'area/new', 'ignored', 'tracked'];
  expect(await files()).toEqual(all);
  git('add', '.');
  expect(await files()).toEqual(all);
  // Takes the file out of the index only. It stays on the disk and must stay in the snapshot.
  git('rm', '-q', '--cached', 'tracked');
  write('area/newer', '');
  expect(await files()).toEqual(['.gitignore', 'area/new', 'area/newer', 'ignored', 'tracked']);
  git('add', '-f', 'ignored');
  // Tracking a file that is also ignored must not drop it: the same five remain.
  expect(await files()).toHaveLength(5);
});

test('a folder that is a repository of its own for a while keeps all of its files', async () => {
  const tracker = new ChangeTrackingService(new MemoryBlobs());
  const folder = join(project, 'inner');
  const files = async () => Object.keys((await tracker.snapshot(folder, { includeGitMetadata: true })).files);
  for (const path of ['inner/a', 'inner/b']) write(path, path);
  for (const args of [
    ['init', '-q'],
    ['add', '.'],
    ['init', '-q', 'inner'],
  ])
    execFileSync('git', args, { cwd: project });
  expect(await files()).toEqual(['a', 'b']);
  // From here on the outer repository, whose index names inner/a and inner/b, is again the one
  // around this folder.
  rmSync(join(folder, '.git'), { recursive: true });
  expect(await files()).toEqual(['a', 'b']);
});

test('only what changed is read again, and what could not be stored is tried again', async () => {
  const blobs = new MemoryBlobs();
  const tracker = new ChangeTrackingService(blobs);
  write('a', 'a');
  // The zero byte is the 8,192nd here and the 8,193rd in c. Only the first 8,192 bytes decide
  // whether a file is binary, so b is and c is not.
  write('b', `${'x'.repeat(8191)}\0`);
  write('c', `${'x'.repeat(8192)}\0`);
  await settle();
  const first = await tracker.snapshot(project);
  expect(first.files).toMatchObject({
    a: { size: 1, binary: false },
    b: { size: 8192, binary: true },
    c: { size: 8193, binary: false },
  });
  // Optional fields must be absent, not merely undefined: Object.keys would list them even then.
  expect(Object.keys(first)).toEqual(['id', 'projectRoot', 'createdAt', 'files']);
  await tracker.snapshot(project);
  // The second snapshot found the same statuses and put nothing.
  expect(blobs.puts).toBe(3);
  // Another revision means that blobs may be gone, so all three files are read and put again,
  // which makes six.
  blobs.generation = 'pruned';
  await tracker.snapshot(project);
  expect(blobs.puts).toBe(6);

  blobs.isFull = true;
  write('a', 'new');
  const unstored = await tracker.snapshot(project);
  // A file whose content could not be stored still has its hash, so the change is seen even though
  // it can't be restored.
  expect([unstored.unavailableFiles, tracker.calculateChanges(first, unstored).length]).toEqual([['a'], 1]);
  await expect(tracker.restoreAfter(first, unstored)).rejects.toThrow('Checkpoint blob is unavailable');
  blobs.isFull = false;
  // The file itself has not changed since. It is read again because only stored contents are
  // remembered as known.
  expect((await tracker.snapshot(project)).unavailableFiles).toBeUndefined();
});

test.each<[Partial<CheckpointLimits>, string | undefined]>([
  [{ maxFiles: 3 }, undefined],
  [{ maxFiles: 2 }, 'Checkpoint file limit exceeded: maximum 2 files'],
  [{ maxTotalBytes: 30 }, undefined],
  [{ maxTotalBytes: 29 }, 'Checkpoint total size limit exceeded: 30 bytes (maximum 29)'],
  [{ maxFileBytes: 9, maxFiles: 1, maxTotalBytes: 1 }, undefined],
])('the limits %o', async (limits, failure) => {
  // Three files of 10 bytes: exactly 3 files or 30 bytes pass, one less fails. With 9 bytes for a
  // file all three are left out before anything is counted, so even totals of 1 hold.
  for (const name of ['a', 'b', 'c']) write(name, '0123456789');
  const blobs = new MemoryBlobs();
  const snapshot = new ChangeTrackingService(blobs, { limits }).snapshot(project);
  // Rows without maxFileBytes expect undefined, as no file is skipped there. The last row gives 9
  // && 3, which is 3.
  if (failure === undefined) expect((await snapshot).skippedFiles?.length).toBe(limits.maxFileBytes && 3);
  else await expect(snapshot).rejects.toThrow(failure);
  expect(() => new ChangeTrackingService(blobs, { limits: { maxFiles: 0 } })).toThrow(
    'Checkpoint limits must be positive safe integers',
  );
});

test('of a project that is beyond the limits less is kept, and the turn that works in it is followed', async () => {
  for (const name of ['a', 'b', 'c']) write(`data/${name}`, name.repeat(40));
  write('small', 'old');
  const limits = { maxTotalBytes: 100, maxFiles: 4 };
  const tracker = new ChangeTrackingService(new MemoryBlobs(), { limits, isProject: true });
  const before = await tracker.snapshot(project);
  // The smallest go first: 3 bytes and twice 40 make 83, and the third 40 would make 123 of 100.
  expect(before.unkept).toEqual([{ path: 'data/c', reason: 'limit', size: 40 }]);
  write('small', 'new');
  write('data/a', 'A'.repeat(20));
  // Its content was never kept, but its sign in the first snapshot is enough to tell that it was
  // deleted.
  rmSync(join(project, 'data/c'));
  write('deep/er/file', 'x');
  const after = await tracker.snapshot(project, { since: before });
  expect(tracker.calculateChanges(before, after).map(({ kind, path }) => `${kind} ${path}`)).toEqual([
    'modified data/a',
    'deleted data/c',
    'created deep/er/file',
    'modified small',
  ]);
  // The files that stay take 20, 40 and 3 bytes, which leaves 37 of 100, too little for these 60.
  write('data/g', 'g'.repeat(60));
  rmSync(join(project, 'deep'), { recursive: true });
  // What there was no room for gets none with every look.
  for (let look = 0; look < 3; look += 1)
    expect((await tracker.snapshot(project)).unkept).toEqual([{ path: 'data/g', reason: 'limit', size: 60 }]);
  rmSync(join(project, 'data/g'));
  write('deep/er/file', 'x');
  for (const name of ['d', 'e', 'f']) write(`more/${name}/deep`, 'x');
  // Four other files already fill maxFiles. What lies deeper is then named by its folder, with a
  // closing slash and without a size.
  expect((await tracker.snapshot(project)).unkept).toEqual(
    ['more/d/', 'more/e/', 'more/f/'].map((path) => ({ path, reason: 'limit' })),
  );
});

test('a collection of photos takes the room of no notebook', async () => {
  for (let photo = 0; photo < 9; photo += 1) write(`photos/${photo}.jpg`, 'p'.repeat(10));
  write('plots.ipynb', 'n'.repeat(40));
  const tracker = new ChangeTrackingService(new MemoryBlobs(), { limits: { maxTotalBytes: 100 }, isProject: true });
  // The kind that takes less in all goes first: the notebook's 40 bytes leave 60 of 100, enough
  // for six of the nine photos, whose kind takes 90.
  const left = ['photos/6.jpg', 'photos/7.jpg', 'photos/8.jpg'].map((path) => ({ path, reason: 'limit', size: 10 }));
  expect((await tracker.snapshot(project)).unkept).toEqual(left);
});

test('contents are kept only while the disk has room for other programs, too', async () => {
  for (const name of ['a', 'b', 'c']) write(name, name.repeat(10));
  // As files that have not changed just now they are not read again.
  await new Promise((resolve) => setTimeout(resolve, 50));
  // Half of maxTotalBytes, here 50, stays free for others. At first 75 - 50 = 25 bytes take a and
  // b. With these two stored 55 - 50 = 5 are left, and c needs 10.
  const blobs = Object.assign(new MemoryBlobs(), { freeSpace: async () => 75 - 10 * blobs.blobs.size });
  const tracker = new ChangeTrackingService(blobs, { limits: { maxTotalBytes: 100 }, isProject: true });
  for (const path of ['d', 'e']) {
    expect((await tracker.snapshot(project)).unkept).toEqual([{ path: 'c', reason: 'limit', size: 10 }]);
    write(path, '');
  }
});

test.each([
  'data/',
  // From an archive of another encoding.
  'donn\uFFFDe9es/',
])('of what git ignores little is kept, and a mass of it takes the room of nothing else (%s)', async (mass) => {
  execFileSync('git', ['init', '-q'], { cwd: project });
  // The first rule covers either name of the mass, the second a small folder that must be kept
  // although it is ignored.
  write('.gitignore', '/d*\n/local\n');
  mkdirSync(placeOf(project, mass));
  // More files than maxFiles allows for the whole project, so this folder alone would crowd out
  // the others.
  for (let file = 0; file < 2_050; file += 1) writeFileSync(placeOf(project, `${mass}${file}`), '');
  write('local/settings', 'mine');
  write('src/deep/er/file', 'x');
  const tracker = new ChangeTrackingService(new MemoryBlobs(), { limits: { maxFiles: 2_000 }, isProject: true });
  const look = async (since?: CheckpointSnapshot) =>
    tracker.snapshot(project, { includeGitMetadata: true, ...(since && { since }) });
  const before = await look();
  // The mass stands as one entry for its folder, and the deep file, which is not ignored, has
  // found room.
  expect(Object.keys(before.files).toSorted()).toEqual([
    '.git/',
    '.gitignore',
    mass,
    'local/settings',
    'src/deep/er/file',
  ]);
  // Nobody lists this file, but it changes the status of the folder around it, which then counts
  // as modified.
  writeFileSync(placeOf(project, `${mass}new`), '');
  rmSync(join(project, 'local'), { recursive: true });
  const after = await look(before);
  expect(tracker.calculateChanges(before, after)).toMatchObject([
    { kind: 'modified', path: mass, before: { unkept: 'ignored' } },
    { kind: 'deleted', path: 'local/settings' },
  ]);
});

test('a folder whose path is too long to be read keeps no turn from beginning or ending', async () => {
  const tracker = new ChangeTrackingService(new MemoryBlobs(), { isProject: true });
  // Ten names of 250 signs, each with a slash, make 2,510. One such half fits into the 4,096 that
  // Linux allows for a path, two don't.
  const half = `${'d'.repeat(250)}/`.repeat(10);
  for (const path of ['a/', 'b/']) mkdirSync(join(project, path, half), { recursive: true });
  write('kept', 'kept');
  // The full depth can't be made by one path, so two halves are made apart and one is moved into
  // the other.
  renameSync(join(project, 'b'), join(project, 'a', half, 'b'));
  const before = await tracker.snapshot(project);
  write('kept', 'changed');
  const after = await tracker.snapshot(project, { since: before });
  // Moved back before anything is expected, so that the cleanup can reach the files even if an
  // expectation fails.
  renameSync(join(project, 'a', half, 'b'), join(project, 'b'));
  expect(before.unkept).toMatchObject([{ reason: 'unreadable' }]);
  // What is unreadable in both snapshots is no change.
  expect(tracker.calculateChanges(before, after).map(({ path }) => path)).toEqual(['kept']);
});

test('links lead nowhere, neither in reading nor in writing', async () => {
  const outside = join(root, 'outside');
  mkdirSync(outside);
  writeFileSync(join(outside, 'f'), 'theirs');
  write('dir/f', 'ours');
  write('file', 'ours');
  const tracker = new ChangeTrackingService(new MemoryBlobs());
  const before = await tracker.snapshot(project);
  renameSync(join(project, 'dir'), join(root, 'moved'));
  // The link leads to a folder that has an f as well, so whoever followed it would take that file
  // for dir/f.
  symlinkSync(outside, join(project, 'dir'));
  rmSync(join(project, 'file'));
  symlinkSync(join(outside, 'f'), join(project, 'file'));
  const after = await tracker.snapshot(project, { since: before });
  expect(after.files).toEqual({});
  // Here dir/f is to be written, too, and its folder now resolves to a place outside, so the whole
  // restore is refused.
  await expect(tracker.restoreBefore(before, after)).rejects.toThrow(`Path escapes project root: ${outside}`);
  // With dir/f not selected the restore goes on. It must replace the link itself, not write
  // through it into the file outside.
  await tracker.restoreBefore(before, after, new Set(['file']));
  expect([readFileSync(join(project, 'file'), 'utf8'), readFileSync(join(outside, 'f'), 'utf8')]).toEqual([
    'ours',
    'theirs',
  ]);
  await expect(tracker.capturePath(project, 'dir/f')).rejects.toThrow('Path escapes project root');
  await expect(tracker.capturePath(project, '../outside/f')).rejects.toThrow('Unsafe checkpoint path: ../outside/f');
  // The root is looked at by lstat, which sees a link and not the folder behind it.
  await expect(tracker.snapshot(join(project, 'dir'))).rejects.toThrow('Project path is not a directory');
  await expect(tracker.snapshot(' ')).rejects.toThrow('Project path is required');
});

test('a restored file is never half written, and what a killed restore left is removed', async () => {
  write('dir/run.sh', 'old');
  chmodSync(join(project, 'dir/run.sh'), 0o750);
  const tracker = new ChangeTrackingService(new MemoryBlobs());
  const before = await tracker.snapshot(project);
  write('dir/run.sh', 'new');
  const after = await tracker.snapshot(project);
  // Made after both snapshots, so neither knows of it, and only the restore's own tidying can
  // remove it.
  write(`dir/.run.sh.999999999.${crypto.randomUUID()}.tmp`, 'o');
  // An open file stays the old one when another is moved to its path. Were run.sh written in
  // place, this reader would get 'old'.
  const reader = openSync(join(project, 'dir/run.sh'), 'r');
  await tracker.restoreBefore(before, after);
  expect([readFileSync(reader, 'utf8'), readFileSync(join(project, 'dir/run.sh'), 'utf8')]).toEqual(['new', 'old']);
  closeSync(reader);
  // Neither the leftover nor a temporary file of this restore remains, and the rights are those
  // from before.
  expect([readdirSync(join(project, 'dir')), statSync(join(project, 'dir/run.sh')).mode & 0o777]).toEqual([
    ['run.sh'],
    0o750,
  ]);
});

test('a refusal to restore leaves every file as it is', async () => {
  write('a', 'a');
  write('b', 'b');
  const tracker = new ChangeTrackingService(new MemoryBlobs());
  const before = await tracker.snapshot(project);
  write('a', 'A');
  rmSync(join(project, 'b'));
  write('b/inner', 'x');
  const after = await tracker.snapshot(project);
  // a alone could be restored, but a folder now stands where the file b was.
  await expect(tracker.restoreBefore(before, after, new Set(['a', 'b']))).rejects.toThrow(
    `Refusing to overwrite directory: ${join(project, 'b')}`,
  );
  // That a still reads 'A' shows that the obstacle at b was found before the first write.
  expect([readFileSync(join(project, 'a'), 'utf8'), existsSync(join(project, 'b/inner'))]).toEqual(['A', true]);
});

test('a disk that fills up meanwhile leaves every file as it is', async () => {
  const blobs = new MemoryBlobs();
  const tracker = new ChangeTrackingService(blobs);
  for (const path of ['a', 'b']) write(path, 'old');
  const before = await tracker.snapshot(project);
  // c is new, so going back would delete it as well as rewrite a and b.
  for (const path of ['a', 'b', 'c']) write(path, 'new');
  const after = await tracker.snapshot(project);
  let reads = 0;
  vi.spyOn(blobs, 'get').mockImplementation(async (hash) => {
    if ((reads += 1) === 4) throw new Error('No space');
    return blobs.blobs.get(hash);
  });
  await expect(tracker.restoreBefore(before, after)).rejects.toThrow('No space');
  // Three reads went well before the fourth failed, and still nothing was replaced and c is there:
  // contents are fetched before files are touched.
  expect(readdirSync(project).map((path) => readFileSync(join(project, path), 'utf8'))).toEqual(['new', 'new', 'new']);
});

test('fingerprints see a file replaced by one of the same size and times', async () => {
  write('a', '1');
  write('gone', '1');
  const tracker = new ChangeTrackingService(new MemoryBlobs());
  const before = await tracker.fingerprint(project);
  const { atime, mtime } = statSync(join(project, 'a'));
  write('copy', '2');
  // Size and times now match those of the old file, which leaves the file's identity, among
  // others, to tell them apart.
  utimesSync(join(project, 'copy'), atime, mtime);
  renameSync(join(project, 'copy'), join(project, 'a'));
  rmSync(join(project, 'gone'));
  // The scan behind the first fingerprint is less than 500 ms old, so it is handed out again and
  // shows no change.
  expect(tracker.diffFingerprints(before, await tracker.fingerprint(project, { reuseRecent: true }))).toEqual([]);
  expect(tracker.diffFingerprints(before, await tracker.fingerprint(project))).toEqual(['a', 'gone']);
});

test('whoever asks for the files while they are looked at learns of what has changed since, unless that is no matter', async () => {
  write('a', '1');
  const { promise: looked, resolve: end } = Promise.withResolvers<void>();
  const started = Promise.withResolvers<void>();
  const statuses = async (folder: string, paths: readonly string[]) => {
    // Read before started resolves, so what the test writes afterwards can't be in this look,
    // however long it is held up.
    const found = readStatuses(folder, paths);
    started.resolve();
    await looked;
    return found;
  };
  const tracker = new ChangeTrackingService(new MemoryBlobs(), { pool: { statuses } });
  const running = tracker.fingerprint(project);
  await started.promise;
  write('a', 'changed');
  // Joins the look that is under way, although the file has changed since it read the statuses.
  const opening = tracker.scan(project, { reuseRecent: true });
  // These may not join it, as it began before they asked. Both share one new look instead.
  const closing = [tracker.scan(project), tracker.scan(project)] as const;
  end();
  expect((await opening).capturedAt).toBe((await running).capturedAt);
  expect(await closing[0]).toBe(await closing[1]);
  // The look made for closing is the recent one by now, and it has seen the change.
  const now = await tracker.fingerprint(project, { reuseRecent: true });
  expect(tracker.diffFingerprints(await running, now)).toEqual(['a']);

  // Once the app itself has touched files, no earlier look will do, however late it ends.
  const early = tracker.fingerprint(project);
  // Comes while the look is still running. Its result still reaches whoever waits for it, but is
  // not noted as recent, so the next call must look anew even with reuseRecent.
  tracker.forgetScan(project);
  await early;
  write('a', 'changed again');
  const later = await tracker.fingerprint(project, { reuseRecent: true });
  expect(tracker.diffFingerprints(await early, later)).toEqual(['a']);
});
