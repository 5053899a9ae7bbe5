/*
 * Checks the order in which `ThreadCreationCoordinator` runs queued work and releases waiting
 * readers, including after failed and abandoned creations. The work only records its calls, so no
 * thread is stored.
 */
import { expect, test, vi } from 'vitest';
import { ThreadCreationCoordinator } from './thread-creation-coordinator.ts';

const log = { dev: () => {}, info: () => {}, error: () => {} };

test('readers wait for the row, and creations finish one after the other', async () => {
  const threads = new ThreadCreationCoordinator(log);
  const order: string[] = [];
  threads.reserve('a');
  // A second reservation keeps the first gate; a new one would leave earlier readers on a promise
  // nobody resolves.
  threads.reserve('a');
  const reader = threads.awaitReady('a').then(() => order.push('reader'));
  threads.begin('a', async () => void order.push('a'));
  threads.beginDetached('a', async (aborted) => void order.push(`a detached ${aborted}`));
  threads.begin('b', async () => void order.push('b'));
  // `begin` only queues, so nothing has run yet.
  expect(order).toEqual([]);
  await Promise.all([reader, threads.awaitReady('b'), threads.awaitReady('never made')]);
  expect(order.filter((step) => step !== 'reader')).toEqual(['a', 'a detached false', 'b']);
  // Any place after `a` will do; the reader may overtake later work.
  expect(order.indexOf('reader')).toBeGreaterThan(0);
});

test('a failed or abandoned creation releases its readers, who can ask', async () => {
  const threads = new ThreadCreationCoordinator(log);
  const onError = vi.fn();
  const detached = vi.fn(async () => {});
  threads.begin('a', () => Promise.reject(new Error('full')), onError);
  threads.beginDetached('a', detached);
  await threads.awaitReady('a');
  await expect(threads.requireReady('a')).rejects.toThrow('Thread not found: a (its creation did not complete)');
  // `a` has no reservation, so this does nothing.
  threads.abandon('a');
  threads.reserve('b');
  const reader = threads.awaitReady('b');
  threads.abandon('b');
  await reader;
  await expect(threads.requireReady('b')).rejects.toThrow('Thread not found: b');
  // Beginning again clears the mark that `abandon` left.
  threads.begin('b', async () => {});
  const stored = vi.fn();
  threads.begin('c', async () => stored());
  await threads.settled();
  // The failure of `a` didn't stop the lane.
  expect(stored).toHaveBeenCalledOnce();
  await threads.requireReady('b');
  expect(onError).toHaveBeenCalledOnce();
  expect(detached).toHaveBeenCalledWith(true);
});
