/*
 * Checks findByMeaning with a fake API that plays both ways an answer comes: the return value of
 * the call and the event for the model's findings. One test covers overtaken queries and a search
 * that is off, the other how long the palette waits.
 */
import { expect, test, vi } from 'vitest';
import type { Workspace } from '../state/workspace.ts';
import { findByMeaning } from './find-by-meaning.ts';

type Listener = (answer: { query: string; requestId: number; results: unknown[] }) => void;

/**
 * isOn is what "search:warm" answers. The listeners are handed out, so that a test can see whether
 * they were removed.
 */
function fixture(isOn: boolean) {
  const listeners = new Set<Listener>();
  const hit = (kind: string, id: string) => ({ kind, thread: { id, title: id, projectId: 'p' } });
  const invoke = vi.fn((channel: string, query?: string, options?: { requestId: number }) => {
    if (channel === 'search:warm') return Promise.resolve(isOn);
    // The event goes out for the request before this one first, with no results. If the ids were
    // not compared, that empty answer would be taken and the findings lost.
    const requestId = options?.requestId ?? 0;
    const results = [hit('title', 'typed'), hit('intent', 'known'), hit('intent', 'meant')];
    // The answer to an older request comes late.
    for (const id of [requestId - 1, requestId])
      for (const tell of listeners)
        tell({ query: query ?? '', requestId: id, results: id === requestId ? results : [] });
    return Promise.resolve([hit('title', 'typed'), hit('message', 'known')]);
  });
  const on = (_channel: string, listener: Listener) => {
    listeners.add(listener);
    return () => listeners.delete(listener);
  };
  const projects = { list: { get: () => [{ id: 'p', name: 'Shop' }] } };
  return { workspace: { api: { invoke, on }, projects } as unknown as Workspace, invoke, listeners };
}

test('the palette adds threads that are about the query, for the last query only', async () => {
  const { workspace, invoke, listeners } = fixture(true);
  // Both calls start before either typing pause ends. The counter then stands at 2, so the first
  // call, which holds 1, gives up without asking anything.
  const [older, latest] = await Promise.all([findByMeaning(workspace, 'com'), findByMeaning(workspace, 'compost')]);
  expect(older).toEqual([]);
  // What has some of the words, too: the palette may have no place for it among those that have them all.
  expect(latest).toMatchObject([{ id: 'thread-known' }, { id: 'thread-meant', title: 'meant', where: 'Shop' }]);
  // All three are from the latest query: warm, warm until loaded, and the search itself.
  expect(invoke).toHaveBeenCalledTimes(3);
  expect(listeners.size).toBe(0);

  const off = fixture(false);
  expect(await findByMeaning(off.workspace, 'compost')).toEqual([]);
  expect(off.invoke).toHaveBeenCalledOnce();
});

test('the palette waits as long as the model is being loaded, and not much longer', async () => {
  vi.useFakeTimers();
  const { promise: loaded, resolve: load } = Promise.withResolvers<boolean>();
  // Asked with true, warm answers once the model is loaded; without it, at once whether the search
  // is on.
  const invoke = (channel: string, untilLoaded?: unknown) => {
    if (channel === 'search:warm') return untilLoaded === true ? loaded : Promise.resolve(true);
    return Promise.resolve([]);
  };
  const answered = vi.fn();
  void findByMeaning({ api: { invoke, on: () => () => {} } } as unknown as Workspace, 'compost').then(answered);
  // A minute is far beyond the 15 seconds of patience, which must not have begun while the model
  // loads.
  await vi.advanceTimersByTimeAsync(60_000);
  expect(answered).not.toHaveBeenCalled();
  load(true);
  // Loading has ended, so the patience runs out within these 20 seconds, and no event means no
  // hits.
  await vi.advanceTimersByTimeAsync(20_000);
  expect(answered).toHaveBeenCalledWith([]);
  vi.useRealTimers();
});
