/*
 * Runs the automatic return of a waiting message against a hand-made workspace whose current
 * thread was interrupted. Each row sets how the turn ended and whether work resumes after a
 * restart, then counts the calls to `drafts.takeBack`. The thread must be open before the list of
 * waiting messages changes, since opening it is what subscribes to that list.
 */
import { expect, test, vi } from 'vitest';
import { APP_CLOSED_TURN_MESSAGE, CRASHED_TURN_MESSAGE } from '../../lib/types/checkpoint.ts';
import { Store } from './store.ts';
import { UnreadMessages } from './unread-messages.ts';
import type { Workspace } from './workspace.ts';

const PI_ELSEWHERE = { harnessId: 'pi', vantleId: 'shed' };

test.each<{ lastError: string; settings?: object; resumeWorkOnRestart: boolean; back: number }>([
  { lastError: APP_CLOSED_TURN_MESSAGE, resumeWorkOnRestart: true, back: 1 },
  { lastError: APP_CLOSED_TURN_MESSAGE, settings: PI_ELSEWHERE, resumeWorkOnRestart: true, back: 0 },
  { lastError: CRASHED_TURN_MESSAGE, resumeWorkOnRestart: true, back: 0 },
  { lastError: CRASHED_TURN_MESSAGE, resumeWorkOnRestart: false, back: 1 },
  // It went on, and the user stopped it.
  { lastError: CRASHED_TURN_MESSAGE, settings: { stoppedByUserAt: 2 }, resumeWorkOnRestart: true, back: 1 },
])('a message for later goes back to who wrote it unless its turn goes on: $lastError', async (end) => {
  const message = { id: 'next', role: 'user', completedAt: 1, parts: [{ type: 'text', text: 'Then add tests' }] };
  const next = new Store<unknown[]>([message]);
  const open = new Store<unknown>(undefined);
  // Another window that shows the thread is faster, which is no news.
  const takeBack = vi.fn(async () => {
    // This notifies `#giveBack` while it is still busy, so that call returns at once. The run
    // after it finds an empty list, which keeps the count at 1.
    next.set([]);
    return false;
  });
  const add = vi.fn();
  new UnreadMessages({
    open,
    threads: { all: new Store(new Map()) },
    currentThread: () => ({ id: 't', projectId: 'p', status: 'interrupted', statusAt: 1, lastErrorAt: 1, ...end }),
    settings: { config: new Store({ resumeWorkOnRestart: end.resumeWorkOnRestart }) },
    outbox: { isTaken: async () => true },
    notices: { add, attempt: (work: () => unknown) => work() },
    drafts: { takeBack },
  } as unknown as Workspace);
  open.set({ threadId: 't', conversation: { next } });
  next.set([message]);
  // Nobody awaits `#giveBack`; the mocks settle in microtasks, which all run before this resolves.
  await new Promise(setImmediate);
  expect(takeBack).toHaveBeenCalledTimes(end.back);
  // Only the public `takeBack` turns a false answer into a notice.
  expect(add).not.toHaveBeenCalled();
});
