import { afterEach, expect, test, vi } from 'vitest';
import type { PageApi } from '../../lib/ipc/page-api.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { Drafts, EMPTY_DRAFT } from './drafts.ts';
import { Notices } from './notices.ts';

afterEach(() => vi.unstubAllGlobals());

test('a message that left the composer does not come back with the echo of its last save; one written elsewhere does', async () => {
  const storage = { setItem() {}, removeItem() {}, getItem: () => null };
  vi.stubGlobal('sessionStorage', storage);
  vi.stubGlobal('localStorage', storage);
  vi.stubGlobal('addEventListener', () => {});
  let tell: (projectId: string, threadId: string, drafting: boolean, json?: string) => void = () => {};
  const saves: (() => void)[] = [];
  const api = {
    on: (_channel: string, listener: typeof tell) => void (tell = listener),
    invoke: (channel: string, ...[project, id, drafting, json]: [string, string, boolean, string]) =>
      channel === 'thread:setDraftState'
        ? new Promise<void>((resolve) => {
            saves.push(() => {
              tell(project, id, drafting, json || undefined);
              resolve();
            });
          })
        : Promise.resolve(),
  };
  const drafts = new Drafts(api as unknown as PageApi, new Notices());
  const thread = { id: 't', projectId: 'p' } as Thread;
  const draft = drafts.of(thread);

  drafts.change(thread, { text: 'Go on', files: [] });
  drafts.letGo(thread, 'message');
  drafts.settle('t', 'message');
  expect(saves).toHaveLength(3);
  for (const save of saves) {
    save();
    expect(draft.get()).toEqual(EMPTY_DRAFT);
  }

  await vi.waitFor(() => {
    tell('p', 't', true, '{"text":"From another window","files":[]}');
    expect(draft.get().text).toBe('From another window');
  });
});
