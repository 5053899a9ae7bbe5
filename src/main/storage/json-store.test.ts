/*
 * Runs JSON stores against real files in a temporary folder that is made anew for each test.
 * Several stores on one path stand in for several instances, so the tests show what is shared
 * through the file and what, like `current`, stays with one store. Later the file is damaged by
 * hand, to follow what becomes of it under both `damaged` settings.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { JsonStore } from './json-store.ts';
import { StorageEngine } from './storage-engine.ts';

const log = { dev: () => undefined, info: () => undefined, error: () => undefined };
let root: string;
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'json-store-'));
});
afterEach(() => rmSync(root, { recursive: true, force: true }));

/** Another one stands for another instance: it shares nothing but the files. */
function counters(damaged: 'aside' | 'fail' = 'aside'): JsonStore<number[]> {
  return new JsonStore(new StorageEngine({ root, log }), {
    path: 'some/counters.json',
    empty: () => [],
    damaged,
    log,
    // Drops what is no number instead of throwing, so `[{"count":1}]` parses to an empty list and
    // only the store's own check can notice the loss.
    parse: (value) => {
      if (!Array.isArray(value)) throw new TypeError('no list');
      return value.filter((each) => typeof each === 'number');
    },
  });
}

test('changes of several instances are all kept', async () => {
  const stores = [counters(), counters()];
  expect(await stores[0]!.read()).toEqual([]);
  await Promise.all(Array.from({ length: 12 }, (_, at) => stores[at % 2]!.update((list) => [...list, at])));
  expect(new Set(await stores[0]!.read())).toEqual(new Set(Array.from({ length: 12 }, (_, at) => at)));
  await expect(
    stores[0]!.update(() => {
      throw new Error('refused');
    }),
  ).rejects.toThrow('refused');
  expect(await stores[0]!.update(() => undefined)).toHaveLength(12);
  void stores[0]!.update(() => [1]);
  await stores[0]!.flush();
  // `current` follows a store's own reads and changes, so the other store's `[1]` shows up here
  // only after a `read`.
  expect(stores[1]!.current).not.toEqual([1]);
  expect(await stores[1]!.read()).toEqual([1]);
  expect([stores[0]!.current, stores[1]!.current]).toEqual([[1], [1]]);
});

test('a damaged document is kept beside the new one, or stops all work', async () => {
  const store = counters();
  await store.update(() => [1]);
  writeFileSync(join(root, 'some/counters.json'), '{"old":"treasure"}');
  await expect(counters('fail').update(() => [2])).rejects.toThrow('no list');
  expect(await store.read()).toEqual([]);
  // Reading alone moves nothing: the damaged file is renamed only when an update has a new
  // document to write.
  expect(readdirSync(join(root, 'some'))).toEqual(['counters.json']);
  await store.update(() => [3]);
  const [current, kept] = readdirSync(join(root, 'some')).toSorted();
  expect([current, readFileSync(join(root, 'some', kept!), 'utf8'), await store.read()]).toEqual([
    'counters.json',
    '{"old":"treasure"}',
    [3],
  ]);
  // Whoever takes nothing out of a list has not understood it.
  writeFileSync(join(root, 'some/counters.json'), '[{"count":1}]');
  await expect(counters('fail').read()).rejects.toThrow('known form');
  await store.update((list) => [...list, 4]);
  expect([readdirSync(join(root, 'some')).length, await store.read()]).toEqual([3, [4]]);
});
