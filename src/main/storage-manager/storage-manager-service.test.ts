/*
 * Runs the storage manager's service against real files in a temporary folder, with a database and
 * a desktop that are simulated in memory. Each test names its files with their sizes, calls the
 * service, and compares both the answer and what is left on the disk. The service does its work
 * through its real worker, so walking, deleting and the handling of links are tested along with
 * it.
 */
import {
  closeSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  openSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
  writeSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, it, vi } from 'vitest';
import type { StorageAreaId } from '../../lib/types/storage-area.ts';
import { StorageManagerService } from './storage-manager-service.ts';

/**
 * Paths are relative to the temporary folder and not to the data root, so a test can also put
 * files beside `root`, where nothing may be counted or deleted.
 */
function fixture(files: Record<string, number>) {
  const folder = mkdtempSync(join(tmpdir(), 'reroruv-storage-'));
  const root = join(folder, 'root');
  const put = (path: string, size: number) => {
    mkdirSync(dirname(join(folder, path)), { recursive: true });
    writeFileSync(join(folder, path), 'x'.repeat(size));
  };
  mkdirSync(root);
  for (const [path, size] of Object.entries(files)) put(path, size);
  const external = {
    open: vi.fn<(path: string) => Promise<void>>().mockResolvedValue(),
    showInFolder: vi.fn<(path: string) => Promise<void>>().mockResolvedValue(),
  };
  // 1,100 pages, of which 100 are in use and can't be freed. A compaction asks for 512 at a time
  // and gets 512, 488 and then 0, which ends it.
  let pages = 1_100;
  const database = {
    sizeTelemetry: async () => ({ dbBytes: pages * 4096, walBytes: 0, shmBytes: 0 }),
    incrementalVacuum: async (wanted: number) => {
      const freedPages = Math.min(wanted, pages - 100);
      pages -= freedPages;
      return { ok: true, freedPages };
    },
    truncateCheckpoint: async () => ({ ok: true }),
    forgetWords: async () => ({ left: false }),
    rewriteAtQuit: async () => {},
    missingBackup: () => undefined,
  };
  const service = new StorageManagerService({
    configRoot: () => root,
    otherFolders: ['unpacked', 'missing'].map((name) => ({ path: join(folder, name), detail: name })),
    external,
    database,
    log: { dev: () => {}, info: () => {}, error: () => {} },
  });
  return {
    folder,
    root,
    put,
    service,
    external,
    // The worker is stopped first, so that it no longer works in the folder when that is deleted.
    [Symbol.dispose]: () => {
      service.stop();
      rmSync(folder, { recursive: true });
    },
  };
}

// Each size is a power of two, so a sum tells which files are in it: 28 for the caches is 4 + 8 +
// 16, and the total of 127 lacks the 128 behind the link.
it('sizes every file once, in the innermost area it belongs to, and never follows a link', async () => {
  using test = fixture({
    'root/reroruv.db': 1,
    'root/electron/Cookies': 2,
    'root/electron/Default/Cache/a': 4,
    'root/electron/Partitions/shop/Code Cache/js/b': 8,
    'root/electron-instances/slot-2/GPUCache/c': 16,
    'root/speech/recordings/d': 32,
    'root/logs/2026-01-01/main.jsonl': 64,
    'outside/big': 128,
    'unpacked/program': 256,
  });
  symlinkSync(join(test.folder, 'outside'), join(test.root, 'scratch'));
  const usage = await test.service.usage();
  expect(Object.fromEntries(usage.areas.map(({ id, bytes }) => [id, bytes]))).toEqual({
    database: 1,
    models: 0,
    recordings: 32,
    caches: 28,
    logs: 64,
    workspaces: 0,
    projects: 0,
    'app-data': 2,
  });
  // 124 is 32 of recordings, 28 of caches and 64 of logs. The database is not in it, since its
  // action is `vacuum`. The folder `missing` has no bytes and so gets no row.
  expect(usage).toMatchObject({ totalBytes: 127, reclaimableBytes: 124, clearing: [] });
  expect(usage.folders.map(({ path, bytes }) => [path, bytes])).toEqual([
    [test.root, 127],
    [join(test.folder, 'unpacked'), 256],
  ]);
  // The new file of 100 bytes shows only when the measurement is forced; before that the cached
  // 127 is returned.
  test.put('root/logs/more', 100);
  expect((await test.service.usage()).totalBytes).toBe(127);
  expect((await test.service.usage(true)).totalBytes).toBe(227);
});

it('empties an area but keeps its folders, and reports what is really gone', async () => {
  using test = fixture({
    'root/logs/day/main.jsonl': 10,
    'root/local-models/m': 5,
    'root/projects/p/work': 7,
    'outside/recordings/mine': 9,
  });
  // The link stands for the parent folder `speech`, so `speech/recordings` looks like a plain
  // folder and only its resolved path gives it away.
  symlinkSync(join(test.folder, 'outside'), join(test.root, 'speech'));
  expect(await test.service.clear('logs')).toEqual({ target: 'logs', freedBytes: 10, removedFiles: 1 });
  // `logs` is made again after it was deleted, but `local-ai/logs` was not there before and is not
  // created.
  expect([readdirSync(join(test.root, 'logs')), existsSync(join(test.root, 'local-ai'))]).toEqual([[], false]);
  expect(await test.service.clear('recordings')).toEqual({ target: 'recordings', freedBytes: 0, removedFiles: 0 });
  expect(existsSync(join(test.folder, 'outside/recordings/mine'))).toBe(true);
  await expect(test.service.clear('projects')).rejects.toThrow('Storage area cannot be cleared: projects');
  // The cast gets an id past the compiler that no area has.
  await expect(test.service.clear('junk' as StorageAreaId)).rejects.toThrow('Unknown storage area: junk');
});

it('frees the room of a log that a program still writes, and leaves the file to it', async () => {
  using test = fixture({ 'root/logs/agent-processes/server.log': 50 });
  // A file directly in `logs/agent-processes` is cut to zero length instead of removed, so 50
  // bytes are freed while the count of removed files stays 0.
  const log = join(test.root, 'logs/agent-processes/server.log');
  const output = openSync(log, 'a');
  expect(await test.service.clear('logs')).toEqual({ target: 'logs', freedBytes: 50, removedFiles: 0 });
  // The file was opened for appending, so this lands at the start of the emptied file. Had it been
  // deleted, the text would have gone to a file without a name.
  writeSync(output, 'ready');
  closeSync(output);
  expect(readFileSync(log, 'utf8')).toBe('ready');
});

it('clears no recording that is being made with the caches', async () => {
  // `speech/staging` belongs to no area of its own and thus to `app-data`, which can't be cleared.
  using test = fixture({ 'root/speech/staging/spoken.part': 3, 'root/speech/playback/copy.wav': 5 });
  expect(await test.service.clear('caches')).toEqual({ target: 'caches', freedBytes: 5, removedFiles: 1 });
  expect(existsSync(join(test.root, 'speech/staging/spoken.part'))).toBe(true);
});

it('shows folders, and compacts the database once at a time', async () => {
  using test = fixture({ 'root/logs/a': 1 });
  // The first `open` fails, so `logs` is shown by `showInFolder` instead. `models` has no folder
  // yet and gives false without a call to the desktop.
  test.external.open.mockRejectedValueOnce(new Error('no file manager'));
  expect([
    await test.service.reveal('logs'),
    await test.service.reveal('models'),
    await test.service.reveal('root'),
  ]).toEqual([true, false, true]);
  expect([test.external.showInFolder.mock.calls, test.external.open.mock.lastCall]).toEqual([
    [[join(test.root, 'logs')]],
    [test.root],
  ]);
  // The first call sets its mark before it waits for anything, so the second one already finds it
  // and is refused.
  expect(await Promise.all([test.service.vacuum(), test.service.vacuum()])).toEqual([
    { ok: true, freedBytes: 1_000 * 4096 },
    { ok: false, freedBytes: 0, error: 'A compaction is already running' },
  ]);
});
