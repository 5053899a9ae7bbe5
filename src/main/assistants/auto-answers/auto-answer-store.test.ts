/*
 * Runs the store of automatic answers against real files in a temporary directory that is made
 * before the test and removed after it. One long scenario seeds the document by hand, then
 * dismisses, records and forgets through the store. Later expectations build on what the earlier
 * steps left behind, so the order of the steps matters.
 */
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { AutoAnswer } from '../../../lib/types/auto-answer.ts';
import { StorageEngine } from '../../storage/storage-engine.ts';
import { AutoAnswerStore } from './auto-answer-store.ts';

let root: string;
beforeEach(async () => void (root = await mkdtemp(join(tmpdir(), 'answers-'))));
afterEach(() => rm(root, { recursive: true, force: true }));

const answer = (id: string, at: number, change: Partial<AutoAnswer> = {}): AutoAnswer => ({
  id,
  at,
  kind: 'question',
  outcome: 'auto-answered',
  projectId: 'p',
  threadId: 't',
  entries: [{ prompt: 'Which?', options: ['A', 'B'], picked: 'A' }],
  ...change,
});
const open = () => new AutoAnswerStore(new StorageEngine({ root, log: { dev() {}, info() {}, error() {} } }));
const idsOf = async (store: AutoAnswerStore) => (await store.list()).map(({ id }) => id);

test('a hundred answers are kept, the unread ones longest, and a card counts once', async () => {
  const stored = Array.from({ length: 150 }, (_, at) => answer(`${at}`, at, at >= 120 ? { dismissedAt: 1 } : {}));
  await mkdir(join(root, 'attention'));
  await writeFile(
    join(root, 'attention/auto-answers.json'),
    JSON.stringify({ items: [...stored, { ...answer('odd', 9), kind: 'guess' }, { id: 'half' }] }),
  );
  // Of the valid cards 120 are unread and 30 dismissed, 50 over the limit. The 30 dismissed go
  // first, then the unread 0 to 19, which leaves 119 down to 20. The two malformed items are
  // dropped on reading.
  const store = open();
  expect(await idsOf(store)).toEqual(Array.from({ length: 100 }, (_, at) => `${119 - at}`));

  expect(await store.dismiss(({ id }) => id === '100' || id === 'gone')).toBe(1);
  await store.record(answer('100', 900));
  expect((await store.list()).find(({ id }) => id === '100')).toMatchObject({
    at: 100,
    dismissedAt: expect.any(Number),
  });
  // Two stores over the same file write at once, so this fails if one overwrites the other's card.
  await Promise.all([store.record(answer('new', 501)), open().record(answer('other', 500))]);
  const ids = await idsOf(store);
  expect([ids.length, ids.slice(0, 3)]).toEqual([100, ['new', 'other', '119']]);
  // 102 cards are two too many: '100' goes first as the one dismissed card, though '21' is older,
  // and then '20' as the oldest unread one.
  expect(['100', '20', '21'].map((id) => ids.includes(id))).toEqual([false, false, true]);
  expect([await store.dismiss(() => true), await store.dismiss(() => true)]).toEqual([100, 0]);

  // What was asked in a deleted conversation is kept nowhere, whether it was seen or not.
  await store.record(answer('elsewhere', 901, { threadId: 'u' }));
  expect([await store.forgetThread('t'), await store.forgetThread('t'), await idsOf(open())]).toEqual([
    true,
    false,
    ['elsewhere'],
  ]);
});
