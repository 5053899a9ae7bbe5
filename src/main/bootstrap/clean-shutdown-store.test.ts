/*
 * Runs CleanShutdownStore on real files in a temporary directory, where a second store object on
 * the same root plays the next start of the app. One object records a pid, the other loads the
 * file, judges turns by it and empties it again. Fake clocks give exact begin and close times, and
 * a full disk is imitated by patching the file functions.
 */
import fs, { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { CleanShutdownStore } from './clean-shutdown-store.ts';

/**
 * Marker text is written as it stands, so a test can begin with an old or broken file; without it
 * not even the shutdown directory exists.
 */
function newRoot(marker?: string): string {
  const root = mkdtempSync(join(tmpdir(), 'clean-shutdown-'));
  onTestFinished(() => rmSync(root, { recursive: true }));
  if (marker !== undefined) {
    mkdirSync(join(root, 'shutdown'));
    writeFileSync(join(root, 'shutdown/clean-shutdown.json'), marker);
  }
  return root;
}

test.each(['asynchronous', 'synchronous'])(
  'a marker written by the %s road is read, judged and consumed by the next start',
  async (road) => {
    const root = newRoot();
    vi.useFakeTimers({ toFake: ['Date', 'performance'], now: 10 });
    onTestFinished(() => void vi.useRealTimers());
    // Built at 10 and closed at 30, this store leaves a marker that covers turns begun after 10
    // and, where no owner is known, no later than 30. So 20 fits, while 31 and 9 do not.
    const stopping = new CleanShutdownStore(root);
    vi.setSystemTime(30);
    if (road === 'synchronous') stopping.recordSync(41);
    else await stopping.record(41);

    const next = new CleanShutdownStore(root);
    expect(next.isDeliberateStop(null, 20)).toBe(false);
    await next.load();
    expect([41, null, 42].map((pid) => next.isDeliberateStop(pid, 20))).toEqual([true, true, false]);
    // It began after that close, or before that process, and so ended with another one.
    expect([31, 9].map((begunAt) => next.isDeliberateStop(null, begunAt))).toEqual([false, false]);
    await next.consume();
    expect(JSON.parse(readFileSync(join(root, 'shutdown/clean-shutdown.json'), 'utf8'))).toEqual({
      version: 1,
      marker: null,
    });
  },
);

test('a turn that began after the clock was set back was stopped on purpose, too', async () => {
  const root = newRoot();
  vi.useFakeTimers({ toFake: ['Date', 'performance'], now: 9_000_000 });
  onTestFinished(() => void vi.useRealTimers());
  const store = new CleanShutdownStore(root);
  vi.setSystemTime(1_800_000);
  vi.advanceTimersByTime(60_000);
  const begunAt = Date.now();
  vi.advanceTimersByTime(60_000);
  // The store began at 9,000,000 by a clock that now shows 1,920,000, with 120,000 ms really
  // elapsed. The marker's start becomes 1,920,000 - 120,000 = 1,800,000, and the turn begun at
  // 1,860,000 lies after it. Compared with 9,000,000 it would count as cut off earlier.
  await store.record(41);
  const next = new CleanShutdownStore(root);
  await next.load();
  expect(next.isDeliberateStop(41, begunAt)).toBe(true);
});

test('instances that close together are all remembered, and one that closed long before is not', async () => {
  const root = newRoot('{"version":1,"marker":{"pid":40,"at":5}}');
  await Promise.all([41, 42].map((pid) => new CleanShutdownStore(root).record(pid)));
  new CleanShutdownStore(root).recordSync(43);
  const next = new CleanShutdownStore(root);
  await next.load();
  // Infinity lies after every start, so the owner's pid alone decides here.
  expect([40, 41, 42, 43].map((pid) => next.isDeliberateStop(pid, Infinity))).toEqual([false, true, true, true]);
  await next.consume();
  await next.reload();
  expect(next.current()).toBeNull();
});

test.each(['asynchronous', 'synchronous'])('the %s road finds room for its marker on a full disk', async (road) => {
  const root = newRoot();
  const store = new CleanShutdownStore(root);
  // As a start on a full disk leaves it.
  const reserve = join(root, 'shutdown/reserve');
  mkdirSync(join(root, 'shutdown'), { recursive: true });
  writeFileSync(reserve, '');
  await store.reload();
  expect(readFileSync(reserve)).toHaveLength(65_536);
  const { writeFileSync: writeNow } = fs;
  const { writeFile: write } = fs.promises;
  // While the reserve exists each write fails, so a marker on disk proves that the store removed
  // it and tried again.
  const mustHaveRoom = () => {
    if (existsSync(reserve)) throw Object.assign(new Error('full'), { code: 'ENOSPC' });
  };
  vi.spyOn(fs, 'writeFileSync').mockImplementation((...args) => (mustHaveRoom(), writeNow(...args)));
  vi.spyOn(fs.promises, 'writeFile').mockImplementation(async (...args) => (mustHaveRoom(), write(...args)));
  // Named imports of built-in modules keep the old functions until this call; without it the
  // patches would not reach modules that import them by name.
  syncBuiltinESMExports();
  onTestFinished(() => {
    vi.restoreAllMocks();
    syncBuiltinESMExports();
  });
  if (road === 'synchronous') store.recordSync(41);
  else await store.record(41);
  const next = new CleanShutdownStore(root);
  await next.load();
  expect(next.current()).toMatchObject({ pid: 41 });
});

test('a process that ends while it still settles what others left keeps its own marker', async () => {
  const root = newRoot('{"version":1,"marker":{"pid":41,"at":5}}');
  const store = new CleanShutdownStore(root);
  await store.load();
  // The first consume queues the removal of 41, then record holds 42 at once. After that, reload
  // leaves the held markers alone and the second consume returns early.
  await Promise.all([store.consume(), store.record(42), store.reload(), store.consume()]);
  const next = new CleanShutdownStore(root);
  await next.load();
  expect(next.current()).toMatchObject({ pid: 42 });
});

test.each([
  '{"version":1,"marker":{"pid":0,"at":5}}',
  '{"version":1,"marker":{"pid":1.5,"at":5}}',
  '{"version":1,"marker":{"pid":7,"at":"5"}}',
  '{"version":1,"mark',
  '[]',
])('%s is no marker', async (text) => {
  const store = new CleanShutdownStore(newRoot(text));
  await store.load();
  expect([store.isLoaded(), store.current()]).toEqual([true, null]);
});
