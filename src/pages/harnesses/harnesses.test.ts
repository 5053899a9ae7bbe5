import { expect, test, vi } from 'vitest';
import type { PageApi } from '../../lib/ipc/page-api.ts';
import type { Notices } from '../state/notices.ts';
import { Harnesses } from './harnesses.ts';

test('an update that nobody asked for can be watched where its agent stands, for as long as it runs', async () => {
  const answers: Record<string, unknown> = {
    'harnessAutoUpdate:list': { codex: true },
    'harnessUpdates:checkAll': [{ harnessId: 'codex', state: 'update_available' }],
  };
  const api = { on: () => () => {}, invoke: async (channel: string) => answers[channel] } as unknown as PageApi;
  const notices = { attempt: (work: () => unknown) => work(), add: () => {} } as unknown as Notices;
  const harnesses = new Harnesses(api, notices);
  const [ended, show] = [Promise.withResolvers<number>(), vi.fn()];
  const done = harnesses.updateUnasked(() => ({ ended: ended.promise, show }));
  await vi.waitFor(() => expect(harnesses.updating.get()).toEqual({ codex: show }));
  ended.resolve(0);
  await done;
  expect(harnesses.updating.get()).toEqual({});
});
