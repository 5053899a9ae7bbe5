import { expect, test, vi } from 'vitest';
import type { PageApi } from '../../lib/ipc/page-api.ts';
import type { AppConfig } from '../../lib/types/app-config.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { Pauses } from './pauses.ts';
import { Store } from './store.ts';
import type { ThreadMap, Threads } from './threads.ts';

test('a thread says when it goes on only while the user lets it', async () => {
  const paused = (id: string) =>
    [id, { id, projectId: 'p', status: 'working-paused', updatedAt: 1 } as Thread] as const;
  const all = new Store<ThreadMap>(new Map());
  const api = {
    invoke: async (_channel: string, _project: string, id: string) => ({
      state: 'waiting',
      issue: { kind: id, harnessId: 'codex', message: 'Refused', autoResumeAt: 5 },
    }),
  } as unknown as PageApi;
  const config = new Store<AppConfig | null>(null);
  const pauses = new Pauses(api, { all, get: (id: string) => all.get().get(id) } as Threads, { config });
  const ends = () => ['quota', 'network'].map((id) => pauses.all.get().get(id)?.until);
  all.set(new Map(['quota', 'network'].map(paused)));
  await vi.waitFor(() => expect(ends()).toEqual([5, 5]));
  config.set({ autoRetryAfterReset: false } as AppConfig);
  await vi.waitFor(() => expect(ends()).toEqual([undefined, 5]));
  // What another agent was chosen for does not go on by itself.
  const [id, thread] = paused('network');
  all.set(new Map([[id, { ...thread, updatedAt: 2, settings: { harnessId: 'claude-code' } } as Thread]]));
  await vi.waitFor(() => expect(ends()).toEqual([undefined, undefined]));
});
