import { expect, test, vi } from 'vitest';
import { Notices } from '../state/notices.ts';
import type { Workspace } from '../state/workspace.ts';
import { stickyNotesOf } from './sticky-notes.ts';

test('whoever comes back to the window sees the notes as another instance has left them', async () => {
  let comeBack = (): void => undefined;
  vi.stubGlobal('addEventListener', (_name: string, listen: () => void) => (comeBack = listen));
  let stored = [{ id: 'letters' }, { id: 'bills' }];
  const invoke = async (channel: string) => {
    const before = stored;
    if (channel === 'note:createSticky') stored = [...stored, { id: 'new' }];
    return channel === 'note:createSticky' ? { id: 'new' } : before;
  };
  const notes = stickyNotesOf({ api: { invoke }, notices: new Notices() } as unknown as Workspace);
  await notes.load();
  stored = [{ id: 'bills' }];
  comeBack();
  await vi.waitFor(() => expect(notes.list.get()).toEqual(stored));
  // A note that is made meanwhile stays.
  await Promise.all([notes.load(), notes.add()]);
  expect(notes.list.get()).toMatchObject([{ id: 'bills' }, { id: 'new' }]);
});
