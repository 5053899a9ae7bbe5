/*
 * Tests the sticky notes' store against a hand-made `invoke`, with no page and no real storage.
 * The first test starts two changes of one note at once; the second changes the stored notes
 * behind the store's back and then plays the window's focus event.
 */
import { expect, test, vi } from 'vitest';
import { Notices } from '../state/notices.ts';
import type { Workspace } from '../state/workspace.ts';
import { stickyNotesOf } from './sticky-notes.ts';

test('a colour that is chosen while the new title is still on its way takes nothing from that', async () => {
  // The store listens for focus in its constructor, so the stub must stand before `stickyNotesOf`
  // is called.
  vi.stubGlobal('addEventListener', () => undefined);
  const looks: unknown[] = [];
  const invoke = async (channel: string, _id: string, look: unknown) => {
    await new Promise((resolve) => setTimeout(resolve, 5));
    if (channel === 'note:updateSticky') looks.push(look);
    return [{ id: 'n', title: 'New note', color: 'red' }];
  };
  const notes = stickyNotesOf({ api: { invoke }, notices: new Notices() } as unknown as Workspace);
  await notes.load();
  const [note] = notes.list.get();
  if (note) await Promise.all([notes.change(note, { title: 'Letters' }), notes.change(note, { color: 'blue' })]);
  // Both changes start from the same `note`, titled "New note". The second finds "Letters" because
  // it looks the note up in the list when its turn in the queue comes; built from `note`, its look
  // would carry the old title.
  expect(looks.at(-1)).toMatchObject({ title: 'Letters', color: 'blue' });
  expect(notes.list.get()).toMatchObject([{ title: 'Letters', color: 'blue' }]);
});

test('whoever comes back to the window sees the notes as another instance has left them', async () => {
  let comeBack = (): void => undefined;
  vi.stubGlobal('addEventListener', (_name: string, listen: () => void) => (comeBack = listen));
  let stored = [{ id: 'letters' }, { id: 'bills' }];
  const invoke = async (channel: string) => {
    // A list call answers with what was stored when it was made, even if a note is created before
    // the answer arrives.
    const before = stored;
    if (channel === 'note:createSticky') stored = [...stored, { id: 'new' }];
    return channel === 'note:createSticky' ? { id: 'new' } : before;
  };
  const notes = stickyNotesOf({ api: { invoke }, notices: new Notices() } as unknown as Workspace);
  await notes.load();
  stored = [{ id: 'bills' }];
  comeBack();
  // The focus listener does not hand out the promise of its load, so the test has to poll.
  await vi.waitFor(() => expect(notes.list.get()).toEqual(stored));
  // A note that is made meanwhile stays.
  await Promise.all([notes.load(), notes.add()]);
  // Either order ends here: if the load sets its list first, `add` appends to it, and if `add` is
  // first, the load sees a changed list and reads again.
  expect(notes.list.get()).toMatchObject([{ id: 'bills' }, { id: 'new' }]);
});
