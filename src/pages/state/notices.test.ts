/*
 * Tests when notices appear in the shared list, replace one another and go again. Failures come in
 * through attempt or fail, and what takes them away is a success under the same id and place, the
 * same request done after all, or the end of their place. Fake timers drive the cases that depend
 * on how long something has lasted.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import type { PageApi } from '../../lib/ipc/page-api.ts';
import { remoteScopeKey } from '../../lib/vantles/remote-scope-key.ts';
import { Notices } from './notices.ts';

test('a failure is told in its place, until the same work succeeds there or the place is gone', async () => {
  const all = new Notices();
  const here = all.in({ projectId: 'shop' });
  const far = all.in({ projectId: 'shop', scopeBucketId: remoteScopeKey('attic', 't') });
  const other = all.in({ projectId: 'ledger' });
  const places = () => all.list.get().map(({ place }) => place?.scopeBucketId ?? place?.projectId);
  const fail = () => Promise.reject(new Error('No answer'));
  // All four use the id "files", but the place is part of the key: three notices remain, as the
  // second failure in "ledger" replaces the first.
  for (const notices of [here, far, other, other]) await notices.attempt(fail, 'files');
  expect(places()).toEqual(['shop', 'vantle:attic/t', 'ledger']);
  await here.attempt(async () => 'An answer', 'files');
  expect(places()).toEqual(['vantle:attic/t', 'ledger']);
  all.forgetOf('t');
  expect(places()).toEqual(['ledger']);
  all.forgetOf('ledger');
  expect(places()).toEqual([]);
});

test('a failure is told until the same is done after all, whoever asks for it, and long enough to be read', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const notices = new Notices();
  let isFull = true;
  const way = { invoke: async () => (isFull ? Promise.reject(new Error('The disk is full.')) : undefined) };
  const api = notices.following(way as unknown as PageApi);
  const pin = (id: string) => notices.attempt(() => api.invoke('thread:setPinned', 'shop', id, true));
  await pin('a');
  // This failure is caught here and never told, so only the one for "a" is in the list.
  await api.invoke('thread:setPinned', 'shop', 'b', true).catch(() => undefined);
  isFull = false;
  // Success with "b" leaves the notice for "a" alone, because the arguments are compared as well
  // as the channel.
  await pin('b');
  vi.advanceTimersByTime(3_000);
  // The failure was at 0 and this success comes at 3,000 ms, so removal is set for 6,000: the
  // notice is still there at 5,000 and gone at 7,000.
  await api.invoke('thread:setPinned', 'shop', 'a', true);
  vi.advanceTimersByTime(2_000);
  expect(notices.list.get().map(({ message }) => message)).toEqual(['The disk is full.']);
  vi.advanceTimersByTime(2_000);
  expect(notices.list.get()).toEqual([]);
});

test('a web page that says the words of a notice does not take it away', () => {
  const notices = new Notices();
  notices.fail('A server has ended.');
  notices.say('A server has ended.', 'web page');
  expect(notices.list.get().map(({ kind }) => kind)).toEqual(['error', 'heard']);
  // The same words are heard again only as a new line.
  const before = notices.list.get().at(-1)?.id;
  notices.say('A server has ended.', 'web page');
  // The error stays and keeps its id, while the heard line is removed and added anew under another
  // id; the first id is therefore found nowhere.
  expect(notices.list.get().map(({ id }) => id === before)).toEqual([false, false]);
});

test('work that takes long says what it waits for until it is over', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const notices = new Notices().in({ projectId: 'shop' });
  const told = () => notices.list.get().map(({ message }) => message);
  // Keeps the work open until the test itself ends it.
  const saving = Promise.withResolvers<void>();
  const saved = notices
    .whileSlow('save', 'It waits.', () => saving.promise)
    .catch((error) => notices.fail(error, 'save'));
  vi.advanceTimersByTime(1_000);
  expect(told()).toEqual([]);
  vi.advanceTimersByTime(2_000);
  expect(told()).toEqual(['It waits.']);
  saving.reject(new Error('No answer'));
  await saved;
  // whileSlow takes away its own notice before it passes the rejection on, so the error told under
  // the same id is the only one left.
  expect(told()).toEqual(['No answer']);
});
