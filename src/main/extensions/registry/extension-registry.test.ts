/*
 * Tests the registry against real files in temporary folders, and the rules for jars and hosts as
 * plain functions. Records are built by the same reader that loads the file, so they carry its
 * defaults. Opening a second registry on the same root stands for another instance or a later
 * start, which shows what reached the disk and what was only held in memory.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { extensionJarIdFor, jarsChosenIn } from '../../../lib/extensions/jars.ts';
import { extensionRunsOnHost } from '../../../lib/extensions/site-rules.ts';
import type { BrowserExtensionRecord } from '../../../lib/types/extension.ts';
import { StorageEngine } from '../../storage/storage-engine.ts';
import { followNotices } from '../../storage/unheard-notices.ts';
import { deriveExtensionId } from '../packages/extension-key.ts';
import { readExtensionRecord } from './extension-record.ts';
import { BrowserExtensionRegistry, EXTENSION_REGISTRY_PATH } from './extension-registry.ts';

/**
 * One byte makes the key, so indexes from 0 to 255 give different input.
 */
const idOf = (index: number): string => deriveExtensionId(Buffer.from([index]));

/**
 * The index is also the time of installation, so records sort by index unless the fields say
 * otherwise.
 */
function recordOf(index: number, fields: object = {}): BrowserExtensionRecord {
  const record = readExtensionRecord({ id: idOf(index), source: 'folder', installedAt: index, ...fields }, 0);
  if (!record) throw new Error('That is no record');
  return record;
}

function makeRoot(stored?: string): string {
  const root = mkdtempSync(join(tmpdir(), 'reroruv-registry-'));
  onTestFinished(() => rmSync(root, { recursive: true, force: true }));
  mkdirSync(join(root, 'browser'));
  if (stored !== undefined) writeFileSync(join(root, EXTENSION_REGISTRY_PATH), stored);
  return root;
}

async function open(root: string): Promise<BrowserExtensionRegistry> {
  const registry = new BrowserExtensionRegistry(new StorageEngine({ root }));
  await registry.load();
  return registry;
}

test('stored records are read field by field, and a damaged file is kept aside', async () => {
  const entry = {
    id: idOf(1),
    source: 'webstore',
    name: 'x'.repeat(9_999),
    webstoreId: 'no',
    iconDataUrl: 'data:text/html,x',
    blockedHosts: ['*.Shop.Example ', 'shop.example', 'a.example:8080', 'a b', 7],
    warnings: [' one\0 ', 'one', '', 5, 'two'],
    boxes: ['', '', 'box:a', 3, 'x'.repeat(999)],
    manifestVersion: '2',
    injected: 'other',
    installedAt: -5,
  };
  // The first of these repeats the id of the entry above, and none has a time, so all get the
  // moment of reading.
  const many = Array.from({ length: 45 }, (_, index) => ({ id: idOf(index + 1), source: 'folder' }));
  // The first two entries are refused, for their id and their source, and take no place among the
  // forty. The damaged entry comes before its duplicate and wins; with ids 2 to 40 that makes
  // forty.
  const root = makeRoot(JSON.stringify({ extensions: [{ id: 'x' }, { ...entry, source: 'net' }, entry, ...many] }));
  const registry = await open(root);
  expect(registry.list()).toHaveLength(40);
  expect(registry.get(idOf(1))).toMatchObject({
    name: idOf(1),
    version: '0',
    webstoreId: null,
    iconDataUrl: null,
    blockedHosts: ['shop.example'],
    warnings: ['one', 'two'],
    boxes: ['', 'box:a'],
    manifestVersion: 3,
    injected: 'none',
    installedAt: 0,
    enabled: true,
    pinned: false,
  });

  // The text breaks off inside the list, so it is not valid JSON.
  const damaged = makeRoot('{"extensions": [');
  const empty = await open(damaged);
  expect(empty.list()).toEqual([]);
  await empty.upsert(recordOf(1));
  const kept = readdirSync(join(damaged, 'browser')).find((name) => name.includes('.damaged-')) ?? '';
  expect(readFileSync(join(damaged, 'browser', kept), 'utf8')).toBe('{"extensions": [');
});

test('two instances keep what each of them installs, and the newest forty stay', async () => {
  const root = makeRoot();
  // Both are open before anything is written, so neither has read the other's extension.
  const [one, other] = [await open(root), await open(root)];
  // The patch starts while the upsert is still being written. It finds its record because a change
  // shows in memory before the first wait.
  await Promise.all([one.upsert(recordOf(1)), other.upsert(recordOf(2)), one.patch(idOf(1), { enabled: false })]);
  // Writing a warning makes this instance take in what stands in the file, including the other's
  // patch.
  await other.warn(idOf(2), 'Old.');
  expect(other.get(idOf(1))?.enabled).toBe(false);
  // This makes 41 in all. The one with the lowest time, index 1, falls out and leaves 2 to 41.
  for (let index = 3; index <= 41; index += 1) await one.upsert(recordOf(index));
  const ids = (await open(root)).list().map(({ id }) => id);
  expect(ids).toEqual(Array.from({ length: 40 }, (_, index) => idOf(index + 2)));
});

test('a change that can’t be stored holds until the end, and the user hears of it', async () => {
  const root = makeRoot();
  const registry = await open(root);
  // A plain file where the folder was makes each write below it fail.
  rmSync(join(root, 'browser'), { recursive: true });
  writeFileSync(join(root, 'browser'), '');
  await registry.upsert(recordOf(1));
  expect(registry.list()).toHaveLength(1);
  const heard = vi.fn(() => true);
  // The notice was raised before anyone listened, so it has to reach a listener that comes late.
  followNotices(heard);
  expect(heard).toHaveBeenCalledWith(expect.objectContaining({ id: 'unwritten-extensions' }));
});

test('order, warnings and forgotten jars', async () => {
  const registry = await open(makeRoot());
  await registry.upsert(recordOf(1, { boxes: ['box:a'], warnings: ['Stays.'] }));
  await registry.upsert(recordOf(2, { boxes: ['project:shop'] }));
  await registry.upsert(recordOf(3, { boxes: ['', 'project:shop'] }));
  // One list is too short, one names an id twice, and one has the right length but a foreign id.
  for (const wrong of [[idOf(1)], [idOf(1), idOf(1), idOf(2)], [idOf(1), idOf(2), idOf(4)]])
    await expect(registry.reorder(wrong)).rejects.toThrow('exactly once');
  await registry.reorder([3, 1, 2].map(idOf));
  expect(registry.list().map(({ id }) => id)).toEqual([3, 1, 2].map(idOf));

  expect(await registry.setLoadWarning(idOf(1), 'no manifest')).toBe(true);
  // The same reason again changes nothing, so it is no news.
  expect(await registry.setLoadWarning(idOf(1), 'no manifest')).toBe(false);
  expect(registry.get(idOf(1))?.warnings).toEqual(['Stays.', 'It could not be loaded (no manifest)']);
  expect(await registry.setLoadWarning(idOf(1), null)).toBe(true);
  // Twenty new warnings fill the limit and push out the oldest.
  for (let index = 0; index < 20; index += 1) await registry.warn(idOf(1), `${index}`);
  expect(registry.get(idOf(1))?.warnings).not.toContain('Stays.');

  // The empty id cannot be forgotten, although the third extension has it.
  expect(await registry.forgetBox('')).toBe(false);
  expect(await registry.forgetBox('box:a')).toBe(true);
  // The second extension ran in this project alone and is removed. The third keeps its empty id,
  // and the first stays with no jar, since forgetting a box removes no extension.
  expect(await registry.forgetProjectJars(['shop'])).toBe(true);
  expect(registry.list().map(({ id, boxes }) => [id, boxes])).toEqual([
    [idOf(3), ['']],
    [idOf(1), []],
  ]);
});

test('where an extension runs', () => {
  expect(extensionJarIdFor('browser-global', 'box:default')).toBe(extensionJarIdFor('browser-global', null));
  expect(extensionJarIdFor('shop', 'box:a')).toBe('box:a');
  // A page in one project says nothing about the browsers of the others.
  const current = ['', 'project:shop', 'project:blog', 'box:a'];
  // Within a project the empty id turns into that project's jar. 'box:a' goes because it was not
  // chosen, while '' and 'project:blog' are carried over from the current list.
  expect(jarsChosenIn('shop', ['', 'box:b'], current)).toEqual(['project:shop', 'box:b', '', 'project:blog']);
  expect(jarsChosenIn('browser-global', ['box:b'], current)).toEqual(['box:b', 'project:shop', 'project:blog']);

  const runs = (host: string | null, allowedHosts: string[], blockedHosts: string[] = []) =>
    extensionRunsOnHost({ allowedHosts, blockedHosts }, host);
  // Case is ignored, and a rule covers whole labels: 'badexample' merely ends in the same letters.
  expect([runs('Shop.example', ['example']), runs('badexample', ['example']), runs('other', ['example'])]).toEqual([
    true,
    false,
    false,
  ]);
  // A block beats an allowance, a page without a host is let through, and an empty list of allowed
  // hosts allows every host.
  expect([runs('a.example', ['example'], ['a.example']), runs(null, ['example']), runs('x', [])]).toEqual([
    false,
    true,
    true,
  ]);
});
