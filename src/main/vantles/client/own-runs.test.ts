/*
 * Runs OwnRuns on a real StorageEngine in fresh temporary folders. A second OwnRuns on the same
 * storage stands for the next start of the app, a copied folder for another computer, and broken
 * files for turns that cannot be read.
 */
import { cpSync, mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { hostname, tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { StorageEngine } from '../../storage/storage-engine.ts';
import { OwnRuns } from './own-runs.ts';

// Spying keeps the real functions, so tmpdir still works while one test replaces what hostname
// answers.
vi.mock('node:os', { spy: true });

test('a run that is to end is known to the next start of the app until its Vantle has ended it', async () => {
  const storage = new StorageEngine({ root: mkdtempSync(join(tmpdir(), 'client-')) });
  const runs = new OwnRuns(storage);
  await runs.add('attic', 'deleted');
  await runs.disown('attic', 'deleted');
  // Adding drops runs that nobody follows but keeps the unwanted ones, so 'deleted' must outlast
  // this call.
  await runs.add('attic', 'next');
  expect([...(await runs.followed('attic'))]).toEqual(['next']);

  const later = new OwnRuns(storage);
  expect(await later.unwanted()).toMatchObject([{ vantleId: 'attic', runId: 'deleted' }]);
  await later.forget('attic', ['deleted']);
  expect(await later.unwanted()).toEqual([]);
});

test('a copy on another computer takes the runs of the first for those of somebody else', async () => {
  const root = mkdtempSync(join(tmpdir(), 'client-'));
  const storage = new StorageEngine({ root });
  await new OwnRuns(storage).add('attic', 'working');
  vi.mocked(hostname).mockReturnValue('renamed');
  onTestFinished(() => void vi.mocked(hostname).mockReset());
  // Only the name changed: the folder still has its number, so the stored id stays.
  const clientId = await new OwnRuns(storage).clientId();
  expect(clientId).not.toContain('renamed');

  const copy = mkdtempSync(join(tmpdir(), 'client-'));
  cpSync(root, copy, { recursive: true });
  // Here both differ: the copied folder has another number, and the stored id does not begin with
  // renamed/.
  const copied = new OwnRuns(new StorageEngine({ root: copy }));
  const ownId = await copied.clientId();
  expect(ownId).toMatch(/^renamed\//);
  expect(await copied.clientId()).toBe(ownId);
  expect(await new OwnRuns(storage).clientId()).toBe(clientId);
});

test('a turn whose record cannot be read just now is not taken for given up', async () => {
  const storage = new StorageEngine({ root: mkdtempSync(join(tmpdir(), 'client-')) });
  const runs = new OwnRuns(storage);
  await storage.write('vantles/threads/project/thread.json', { vantleId: 'attic', runId: 'working' });
  await storage.write('vantles/threads/project/other.json', { vantleId: 'attic', runId: 'done', finished: true });
  expect([...(await runs.followed('attic'))]).toEqual(['working']);

  writeFileSync(storage.resolve('vantles/threads/project/other.json'), '{"vantle');
  expect([...(await runs.followed('attic'))]).toEqual(['working']);
  const record = storage.resolve('vantles/threads/project/thread.json');
  rmSync(record);
  // A folder in place of the file makes reading fail without any damaged content, and such an
  // error is passed on.
  mkdirSync(record);
  await expect(runs.followed('attic')).rejects.toThrow('EISDIR');
  const folder = storage.resolve('vantles/threads');
  rmSync(folder, { recursive: true });
  expect(await runs.followed('attic')).toEqual(new Set());
  // A link to itself is not missing, unlike the folder just removed, which counts as no turns.
  symlinkSync(folder, folder);
  await expect(runs.followed('attic')).rejects.toThrow('ELOOP');
});
