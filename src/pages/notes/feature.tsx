/*
 * Hooks the notes into the app: a dock tab for the note on a thread, commands, and a line and an
 * icon for the footer. The panel and the strip are loaded through dynamic imports, while the
 * sticky notes' store is imported directly, because the commands and the icon use it themselves.
 * They open a note by setting `openId` or by calling `add`, and the strip's popovers follow that
 * store.
 */
import { StickyNote } from 'lucide-react';
import type { Feature } from '../feature.ts';
import { hasThread } from '../state/conditions.ts';
import { useWorkspace } from '../state/workspace.ts';
import { IconButton } from '../ui/icon-button.tsx';
import { later } from '../ui/later.tsx';
import { dropSecondClick } from '../ui/second-click.ts';
import { stickyNotesOf } from './sticky-notes.ts';

const NotesPanel = later(async () => (await import('./notes-panel.tsx')).NotesPanel);

export const notes: Feature = {
  dockTabs: [
    {
      id: 'note',
      name: 'Note',
      about: 'Your own words on this thread, for no agent',
      // The key mounts a fresh panel for each thread, so no state of one thread's note carries
      // over to the next.
      Panel: ({ thread }) => <NotesPanel key={thread.id} thread={thread} />,
    },
  ],
  commands: [
    {
      title: 'Write a note',
      also: 'notes',
      when: hasThread,
      run: ({ navigation }) => navigation.openDock('note'),
    },
    { title: 'New sticky note', run: (workspace) => void stickyNotesOf(workspace).add() },
  ],
  commandsNow(workspace) {
    // This reads the list as it stands at the call and does not subscribe to it.
    const { list, openId } = stickyNotesOf(workspace);
    return list.get().map(({ id, title }) => ({ title, where: 'Sticky note', run: () => openId.set(id) }));
  },
  FooterLine: later(async () => (await import('./sticky-strip.tsx')).StickyStrip),
  FooterIcon: function NewStickyNote() {
    const stickyNotes = stickyNotesOf(useWorkspace());
    return (
      <IconButton
        label="New sticky note"
        icon={StickyNote}
        // It would take the keyboard from the note, which then closes.
        onMouseDownCapture={dropSecondClick}
        onClickCapture={dropSecondClick}
        onClick={() => void stickyNotes.add()}
      />
    );
  },
};
