/*
 * Plays through one catch-up of the service with a plain map as the store and a list that records,
 * in order, what the windows are told. The first look sets what is known, the map is then changed
 * behind the service's back, and the loss of an instance sets off the second look.
 */
import { expect, test, vi } from 'vitest';
import type { Thread } from '../../lib/types/thread.ts';
import { CrossInstanceThreadService } from './cross-instance-thread-service.ts';

test('windows are shown what an instance changed and deleted last before it was killed', async () => {
  let lose = (): void => {};
  const threadOf = (id: string, updatedAt: number) => ({ id, projectId: 'p', updatedAt }) as Thread;
  const threads = new Map(['moved', 'gone'].map((id) => [id, threadOf(id, 1)]));
  let windowsHear: (thread: Thread) => void = () => {};
  const shown: unknown[] = [];
  const service = new CrossInstanceThreadService({
    instances: {
      // With no other instance alive, each draft is delivered with the flag that the callback
      // below needs to record it.
      hasOtherLiveInstance: () => false,
      onThreadChanged: () => () => {},
      onLiveInstanceSetChanged: (listener) => {
        lose = listener;
        return () => {};
      },
    },
    readThreads: async (ids) => ids.flatMap((id) => threads.get(id) ?? []),
    listStates: async () => [...threads.values()],
    forgetMessages: () => {},
    broadcast: {
      broadcastCrossInstanceThreadUpdate: ({ id }) => shown.push(id),
      broadcastCrossInstanceThreadDeleted: ({ id }) => shown.push(`no ${id}`),
      deliverThreadMessagesChanged: (_project, id) => shown.push(`messages of ${id}`),
      deliverThreadDraft: (_project, id, _drafting, _json, isAlone) => isAlone && shown.push(`draft of ${id}`),
      subscribeThreadCorpus: ({ updated }) => {
        windowsHear = updated;
        return () => {};
      },
    },
  });
  service.start();
  // The first look has nothing to compare with, so it only remembers both threads and tells the
  // windows nothing.
  await service.catchUp();
  expect(shown).toEqual([]);
  threads.delete('gone');
  // It was made, and deleted, since the last instance came or went.
  windowsHear(threadOf('short-lived', 1));
  // Its time of 2 is later than the 1 of the moved thread, which puts it first in each group
  // below.
  threads.set('new', threadOf('new', 2));
  // The listener starts the catch-up without handing back its promise, so the result has to be
  // polled for.
  lose();
  await vi.waitFor(() =>
    expect(shown).toEqual([
      'no gone',
      'no short-lived',
      'messages of new',
      'messages of moved',
      'new',
      'moved',
      'draft of new',
      'draft of moved',
    ]),
  );
});
