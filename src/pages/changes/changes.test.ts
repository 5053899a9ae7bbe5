import { expect, test } from 'vitest';
import type { PageApi } from '../../lib/ipc/page-api.ts';
import type { TurnCheckpointSummary } from '../../lib/types/checkpoint.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { Notices } from '../state/notices.ts';
import { Changes } from './changes.ts';

test('what a turn had changed while it ran is not shown once the turn has ended', async () => {
  const change = { path: 'a.txt', kind: 'created', binary: true };
  const turn = { id: 'turn', status: 'active', changes: [change] } as unknown as TurnCheckpointSummary;
  const running = Promise.withResolvers<TurnCheckpointSummary>();
  let ended: TurnCheckpointSummary[] = [];
  const answers: Record<string, () => unknown> = {
    'checkpoint:list': () => ended,
    'checkpoint:activeSummary': () => running.promise,
  };
  const api = { invoke: async (channel: string) => answers[channel]?.(), on: () => () => {} } as unknown as PageApi;
  const thread = { status: 'running' } as Thread;
  const changes = new Changes(api, new Notices(), () => thread);

  const early = changes.read();
  await Promise.resolve();
  ended = [{ ...turn, status: 'completed', changes: [] }];
  thread.status = 'completed';
  await changes.read();
  running.resolve(turn);
  await early;
  expect(changes.turns.get()).toEqual([]);
});
