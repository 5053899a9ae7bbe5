import { expect, test } from 'vitest';
import type { PageApi } from '../../lib/ipc/page-api.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { Notices } from './notices.ts';
import { Store } from './store.ts';
import { threadsInNeed, type ThreadMap, type Threads } from './threads.ts';
import { Waiting, waitingThreads } from './waiting.ts';

test('an agent that stands still comes first, then what can be read later, each the longest wait first', () => {
  const thread = (id: string, status: Thread['status'], statusAt: number) => ({ id, status, statusAt }) as Thread;
  const threads = [
    thread('document', 'spec', 1),
    thread('report', 'spec', 2),
    thread('late question', 'awaiting_approval', 9),
    thread('question', 'awaiting_approval', 8),
    thread('done', 'completed', 3),
  ];
  const waiting = waitingThreads(new Map(threads.map((each) => [each.id, each])), new Map());
  expect(waiting.map(({ id }) => id)).toEqual(['question', 'late question', 'document', 'report']);
});

test('a worker that was cut short calls for the user only once its lead rests', () => {
  const worker = { id: 'w', status: 'interrupted', assignmentRole: 'worker', coordinatorThreadId: 'lead', read: false };
  const calling = (status: Thread['status']) =>
    threadsInNeed(new Map([worker, { id: 'lead', status }].map((each) => [each.id, each as Thread]))).length;
  expect([calling('executing'), calling('completed')]).toEqual([0, 1]);
});

test('what is asked or answered while the cards are read is seen, also when a sub-agent asks', async () => {
  const all = new Store<ThreadMap>(new Map());
  const asked = new Set<string>();
  const listeners: ((event: object) => void)[] = [];
  let read = Promise.withResolvers<void>();
  const api = {
    on: (_channel: string, listener: (event: object) => void) => listeners.push(listener),
    invoke: async (channel: string) => {
      const permissions = [...asked].map((id) => ({
        id,
        sessionId: 's',
        permission: 'bash',
        patterns: [],
        metadata: {},
      }));
      await read.promise;
      return channel === 'agent:listPermissions' ? permissions : [];
    },
  };
  const threads = { all, get: (id: string) => all.get().get(id) };
  const waiting = new Waiting(api as unknown as PageApi, new Notices(), threads as unknown as Threads);
  const shown = () =>
    waiting.cards
      .get()
      .get('thread')
      ?.map(({ id }) => id);
  const setStatus = (status: Thread['status']) =>
    all.set(new Map([['thread', { id: 'thread', projectId: 'project', sessionId: 'lead', status } as Thread]]));
  const tell = (type: string, requestId: string) => {
    if (type === 'permission.asked') asked.add(requestId);
    else asked.delete(requestId);
    for (const listener of listeners) listener({ type, sessionId: 'sub-agent', requestId });
  };

  tell('permission.asked', 'one');
  setStatus('awaiting_approval');
  tell('permission.asked', 'two');
  read.resolve();
  await expect.poll(shown).toEqual(['one', 'two']);

  read = Promise.withResolvers();
  tell('permission.asked', 'three');
  tell('permission.replied', 'one');
  read.resolve();
  await expect.poll(shown).toEqual(['two', 'three']);

  tell('permission.replied', 'two');
  tell('permission.replied', 'three');
  await expect.poll(shown).toEqual([]);
  setStatus('executing');
  tell('permission.asked', 'four');
  setStatus('awaiting_approval');
  await expect.poll(shown).toEqual(['four']);
});
