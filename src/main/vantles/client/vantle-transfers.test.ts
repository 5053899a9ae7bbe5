/*
 * Plays copies between two temporary folders on one disk, one of them posing as another machine.
 * Requests for that machine pass first through the hook `meanwhile`, with which a test can change
 * a source, break the connection or let a write hang, and then through a real WorkspaceService.
 * The tests look at what lies on the disk afterwards and at the records of unfinished copies. The
 * folders are new for each test, but the storage, and with it those records, lasts through all of
 * them.
 */
import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import {
  appendFileSync,
  chmodSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import type { WorkspaceRequest } from '../../../lib/vantles/service-protocol.ts';
import { StorageEngine } from '../../storage/storage-engine.ts';
import { WorkspaceService } from '../service/workspace/workspace-operations.ts';
import { readWorkspaceAnswer } from './service-answers.ts';
import { UnfinishedCopies } from './unfinished-copies.ts';
import { VantleTransfers } from './vantle-transfers.ts';

const service = new WorkspaceService();

/** Called before each operation on the Vantle. */
let meanwhile: (input: WorkspaceRequest) => unknown;
const storage = new StorageEngine({ root: mkdtempSync(join(tmpdir(), 'storage-')) });
/**
 * Each call plays another start of the app: the new object has no copy running and no reviews, but
 * shares the storage and so the records of unfinished copies.
 */
const start = () =>
  new VantleTransfers(
    {
      workspace: async (_vantleId, input) => {
        // If the hook throws, the operation never reaches the disk; if it never settles, the copy
        // stands still at this point.
        await meanwhile(input);
        return readWorkspaceAnswer(input.operation, await service.run(input));
      },
    },
    storage,
  );
const transfers = start();

let here: string;
let there: string;
beforeEach(() => {
  meanwhile = () => undefined;
  here = mkdtempSync(join(tmpdir(), 'here-'));
  there = mkdtempSync(join(tmpdir(), 'there-'));
  mkdirSync(join(here, 'src/deep'), { recursive: true });
  // Three bytes repeat: 46,666 times make 139,998, and two more end the file inside the pattern. A
  // piece can thus end in the middle of a letter, which would show if the bytes were handled as
  // text.
  writeFileSync(join(here, 'src/large'), Buffer.alloc(140_000, 'ä\n'));
  writeFileSync(join(here, 'src/deep/empty'), '');
  // Not even the owner has the right to write it, so a copy needs 0o755 while its pieces arrive
  // and 0o555 at the end.
  chmodSync(join(here, 'src/large'), 0o555);
});

test('A selection lands under free names, whole or not at all', async () => {
  const local = { vantleId: 'local', root: here };
  const far = { vantleId: 'far', root: there };
  // The file takes the name, so the folder has to land as `src (2)`.
  writeFileSync(join(there, 'src'), 'taken');
  expect(await transfers.copySelection(local, far, ['src'], '')).toMatchObject([
    { path: 'src (2)', kind: 'directory' },
  ]);
  expect(readFileSync(join(there, 'src (2)/large')).equals(readFileSync(join(here, 'src/large')))).toBe(true);
  expect([
    statSync(join(there, 'src (2)/large')).mode & 0o777,
    statSync(join(there, 'src (2)/deep/empty')).size,
  ]).toEqual([0o555, 0]);
  await transfers.copySelection(far, local, ['src (2)/large'], 'src/deep');
  expect(statSync(join(here, 'src/deep/large')).size).toBe(140_000);

  await expect(transfers.copySelection(local, local, ['src'], 'src/deep')).rejects.toThrow('copied into itself');
  symlinkSync('src', join(here, 'link'));
  await expect(transfers.copySelection(local, far, ['link'], '')).rejects.toThrow('symbolic links is not supported');
  const tasks = new Set<string>();
  // The source grows just before the first write. The next read then reports 140,004 bytes instead
  // of 140,000, which ends the copy.
  meanwhile = ({ operation }) => {
    for (const task of transfers.tasks()) tasks.add(task);
    if (operation === 'write') appendFileSync(join(here, 'src/large'), 'more');
  };
  // The first call takes its place before it first waits, so the second, made in the same turn, is
  // refused without touching the target.
  await Promise.all([
    expect(transfers.copySelection(local, far, ['src/large'], '')).rejects.toThrow(
      'A source file changed while being copied.',
    ),
    expect(transfers.copySelection(local, far, ['src'], '')).rejects.toThrow('Another file transfer is already'),
  ]);
  await expect(transfers.copySelection(local, far, ['src'], '')).rejects.toThrow('A source file changed');
  expect(readdirSync(there).toSorted()).toEqual(['src', 'src (2)']);
  expect([[...tasks], transfers.tasks()]).toEqual([['Copy large', 'Copy src'], []]);
});

test('A copy that a lost connection ends is never taken for the whole, and its part goes once the machine answers', async () => {
  const local = { vantleId: 'local', root: here };
  const far = { vantleId: 'far', root: there };
  // Once a folder and once a single file, as the two are put in place by different operations.
  for (const path of ['src', 'src/large']) {
    // The first piece arrives, and the next one fails. The removal fails as well, so the copy
    // cannot clean up after itself and its `.next` name stays.
    meanwhile = ({ operation, ...input }) => {
      if (operation === 'remove' || (operation === 'write' && 'offset' in input && input.offset !== 0))
        throw new Error('The connection to the Vantle was lost.');
    };
    await expect(transfers.copySelection(local, far, [path], '')).rejects.toThrow('was lost');
    expect(readdirSync(there)).toEqual([expect.stringMatching(/\.next$/)]);
    meanwhile = () => undefined;
    await transfers.tidy('far');
    expect(readdirSync(there)).toEqual([]);
  }
});

test('What the end of the app leaves of a copy is known to the next start, and no other copy is touched', async () => {
  const unfinished = new UnfinishedCopies(storage);
  const far = { vantleId: 'far', root: there };
  const writes: unknown[] = [];
  // A write is noted and then never answered, as if the app had ended in the middle of it; other
  // operations go on.
  meanwhile = (request) => request.operation === 'write' && (writes.push(request), new Promise(() => undefined));
  const input = { sourceVantleId: 'local', sourceRoot: here, targetVantleId: 'far' };
  // Three starts, because one object carries out a single copy at a time: one copies an entry, one
  // a reviewed folder, and the last cleans up.
  const [entry, folder, other] = [start(), start(), start()];
  void entry.copySelection({ vantleId: 'local', root: here }, far, ['src'], '');
  void folder.execute((await folder.review({ ...input, targetRoot: join(there, 'new') })).id);
  // One that still runs would meet what the next test plays.
  await vi.waitFor(() => expect(writes).toHaveLength(2));
  expect(await unfinished.list()).toHaveLength(2);
  // Both records exist, yet neither counts as cut short while the ids are as this run wrote them.
  // With other digits in the ids, below, the folder does.
  expect(await unfinished.cutShort()).toEqual([]);

  const file = storage.resolve('vantles/unfinished-copies.json');
  writeFileSync(file, readFileSync(file, 'utf8').replaceAll(/i-\d+-/g, 'i-4194303-'));
  meanwhile = () => undefined;
  await other.tidy('far');
  // The entry under its temporary name is gone. The folder stays, as its record has an empty path,
  // and is reported instead.
  expect(readdirSync(there)).toEqual(['new']);
  expect(await unfinished.cutShort()).toMatchObject([{ vantleId: 'far', root: join(there, 'new'), path: '' }]);
});

test('A folder whose copy breaks off with the connections of an app that quits is known to the next start', async () => {
  const unfinished = new UnfinishedCopies(storage);
  const copy = async (isQuitting: boolean) => {
    const target = { targetVantleId: 'far', targetRoot: join(there, String(isQuitting)) };
    const quitting = start();
    const { id } = await quitting.review({ sourceVantleId: 'local', sourceRoot: here, ...target });
    // The app announces its end before the connection breaks, so the flag is already set when the
    // failure arrives.
    meanwhile = ({ operation }) => {
      if (operation !== 'write') return;
      if (isQuitting) quitting.appEnds();
      throw new Error('The connection was closed.');
    };
    await expect(quitting.execute(id)).rejects.toThrow('holds only a part');
    // The storage still holds the record of the folder from the test before, so only this target
    // counts.
    return (await unfinished.list()).filter(({ root }) => root === target.targetRoot);
  };
  expect(await copy(false)).toEqual([]);
  expect(await copy(true)).toHaveLength(1);
});

test('A reviewed folder is copied once, with what was made since', async () => {
  mkdirSync(join(here, '.tdl/tmp/much'), { recursive: true });
  symlinkSync('src/large', join(here, 'link'));
  const input = { sourceVantleId: 'local', sourceRoot: here, targetVantleId: 'far', targetRoot: join(there, 'new') };
  const review = await transfers.review(input);
  // The three files are `src/large`, `src/deep/empty` and the link, which adds nothing to the
  // bytes.
  expect(review).toMatchObject({ ...input, files: 3, bytes: 140_000 });
  const changed = await transfers.review({ ...input, targetRoot: join(there, 'partial') });
  writeFileSync(join(here, 'src/deep/later'), 'made since');
  await transfers.execute(review.id);
  expect(readlinkSync(join(there, 'new/link'))).toBe('src/large');
  expect(statSync(join(there, 'new/src/large')).size).toBe(140_000);
  expect(readFileSync(join(there, 'new/src/deep/later'), 'utf8')).toBe('made since');
  // The target lies inside the source. The listing is complete before the target is made, so
  // `copy` does not turn up within itself.
  const within = { ...input, targetVantleId: 'local', targetRoot: join(here, 'src/copy') };
  await transfers.execute((await transfers.review(within)).id);
  expect(readdirSync(join(here, 'src/copy/src')).toSorted()).toEqual(['deep', 'large']);
  await expect(transfers.execute(review.id)).rejects.toThrow('Transfer review expired. Review it again.');
  await expect(transfers.review(input)).rejects.toThrow('The destination already exists.');
  appendFileSync(join(here, 'src/large'), 'more');
  await expect(transfers.execute(changed.id)).rejects.toThrow(
    /Source changed since review: src\/large\..*Delete .*partial, which/,
  );
});

test('What installations make again and what leads out of a folder stays behind, which the review tells', async () => {
  symlinkSync('../secret', join(here, 'out'));
  for (const path of ['web/node_modules/left', 'kept/node_modules/left', '.venv/bin'])
    mkdirSync(join(here, path), { recursive: true });
  for (const path of ['web/package.json', 'kept/package.json', 'kept/node_modules/left/index.js', '.venv/pyvenv.cfg'])
    writeFileSync(join(here, path), '');
  // An absolute link, yet the review does not name it: `.venv` is left out before its subfolders
  // are looked into.
  symlinkSync('/usr/bin/python3', join(here, '.venv/bin/python'));
  const git = (...args: string[]) => execFileSync('git', args, { cwd: here });
  git('init', '-q');
  // Only `kept` is known to git, which is the difference between its packages and those of `web`.
  git('add', 'kept');
  git('-c', 'user.name=A', '-c', 'user.email=a@localhost', 'commit', '-qm', 'Packages that the project keeps');
  const input = { sourceVantleId: 'far', sourceRoot: here, targetVantleId: 'local', targetRoot: join(there, 'new') };
  const review = await transfers.review(input);
  expect(review).toMatchObject({ madeAnew: ['.venv', 'web/node_modules'], outerLinks: ['out'] });
  await transfers.execute(review.id);
  expect(readdirSync(join(there, 'new')).toSorted()).toEqual(['.git', 'kept', 'src', 'web']);
  expect(readdirSync(join(there, 'new/web'))).toEqual(['package.json']);
  expect(readdirSync(join(there, 'new/kept/node_modules/left'))).toEqual(['index.js']);
});

test('A folder in which programs talk through sockets and pipes is copied without them', async () => {
  const listener = createServer().listen(join(here, 'src/daemon.ipc'));
  // The socket exists on the disk only once the server listens.
  await once(listener, 'listening');
  execFileSync('mkfifo', [join(here, 'src/pipe')]);
  const local = { vantleId: 'local', root: here };
  const far = { vantleId: 'far', root: there };
  await transfers.copySelection(local, far, ['src'], '');
  expect(readdirSync(join(there, 'src')).toSorted()).toEqual(['deep', 'large']);
  // Left out silently within a folder, but refused when chosen by itself.
  await expect(transfers.copySelection(local, far, ['src/pipe'], '')).rejects.toThrow('That is no file.');
  listener.close();
});
