/*
 * Checks which ended runs leave the news by themselves once `load` has brought them, against a
 * workspace faked down to the parts that are used here.
 */
import { expect, test } from 'vitest';
import type { BackgroundRun } from '../../lib/types/assistant.ts';
import { Notices } from '../state/notices.ts';
import { Store } from '../state/store.ts';
import type { Workspace } from '../state/workspace.ts';
import { unattendedOf } from './unattended.ts';

test('a run that somebody has read is news no more, and one that never began still is', async () => {
  const known = new Map([
    ['read', { id: 'read', status: 'completed', read: true }],
    // The app ended before its first turn, and every thread begins as read.
    ['lost', { id: 'lost', status: 'created', read: true }],
  ]);
  // `settledAt` is needed, since a run without it is dropped before its thread is looked at.
  const runs = [...known.keys()].map((runThreadId) => ({ runThreadId, settledAt: 1 }) as BackgroundRun);
  const acknowledged: unknown[] = [];
  const invoke = async (channel: string, ids: unknown) => {
    if (channel === 'assistant:acknowledgeBackgroundRuns') acknowledged.push(ids);
    return channel === 'assistant:listBackgroundRuns' ? runs : [];
  };
  const unattended = unattendedOf({
    api: { invoke, on: () => () => undefined },
    notices: new Notices(),
    threads: { all: new Store(known), get: (id: string) => known.get(id) },
    navigation: { place: new Store({ threadId: null }) },
    waiting: { ranOut: new Store([]) },
  } as unknown as Workspace);
  unattended.load();
  // `load` returns before the app has answered, so the test polls. The read run is taken out of
  // `runs` before it is acknowledged, so the list can be checked right afterwards.
  await expect.poll(() => acknowledged).toEqual([['read']]);
  expect(unattended.runs.get()).toEqual([runs[1]]);
});
