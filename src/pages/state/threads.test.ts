import { expect, test } from 'vitest';
import type { PageApi } from '../../lib/ipc/page-api.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { Notices } from './notices.ts';
import { Threads } from './threads.ts';

test('older threads join the list wherever the known ones stand in the history', async () => {
  const history = Array.from({ length: 230 }, (_, index) => thread(`t${index}`, 1_000 - index));
  const api = {
    on: () => () => {},
    invoke: async (_channel: string, { offset, limit }: { offset: number; limit: number }) => history.slice(offset, offset + limit),
  };
  const threads = new Threads(api as unknown as PageApi, new Notices());
  // The newest ones, and an old one that is pinned.
  threads.put([...history.slice(0, 100), { ...history[205]!, pinned: true }]);
  const rounds: [more: boolean, listed: number][] = [];
  for (const _ of [1, 2]) rounds.push([await threads.loadOlder('p'), threads.ofProject('p').length]);
  expect(rounds).toEqual([[true, 200 + 1], [false, 230]]);
});

function thread(id: string, lastActivity: number): Thread {
  return {
    id, projectId: 'p', providerId: '', title: id, titleSource: 'auto', status: 'completed', pinned: false, bookmarked: false, archived: false, read: true,
    userInputLocked: false, engineering: false, independentAudit: false, independentAuditInitialized: false,
    createdAt: lastActivity, updatedAt: lastActivity, lastActivity, workingDirectory: '',
  };
}
