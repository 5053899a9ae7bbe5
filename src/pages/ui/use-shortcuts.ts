/*
 * Listens for key presses on the whole window and turns them into commands of the workspace.
 * Escape goes to the navigation first; other keys are looked up against the reader's own bindings,
 * and the id found goes to `runShortcut`, which can also be called by id without a key press.
 * Moving between threads works on one flat list put together from all projects.
 */
import { useEffect } from 'react';
import { isThreadBusyStatus } from '../../lib/workspace/thread-status.ts';
import { INBOX_PROJECT_ID } from '../../lib/types/thread.ts';
import { shortcutFor, type ShortcutId } from '../state/shortcuts.ts';
import type { Workspace } from '../state/workspace.ts';

/** The keys that work wherever the focus is. */
export function useShortcuts(workspace: Workspace): void {
  useEffect(() => {
    const onKeyDown = (event: KeyboardEvent) => {
      // Whatever handled the key nearer to the focus has called `preventDefault`, so the same
      // press must not act twice.
      if (event.defaultPrevented) return;
      if (event.target instanceof Element && event.target.closest('[data-shortcut-capture]')) return;
      if (event.key === 'Escape') {
        if (workspace.navigation.back()) event.preventDefault();
        return;
      }
      // The bindings are read at each press, so changed settings count at once without a new
      // listener.
      const id = shortcutFor(event, workspace.api.windowInfo.platform, workspace.settings.config.get()?.keybindings);
      if (!id) return;
      // The browser loses the key even if the command then finds nothing to do, such as
      // `message-below` with no conversation open.
      event.preventDefault();
      runShortcut(workspace, id);
    };
    addEventListener('keydown', onKeyDown);
    return () => removeEventListener('keydown', onKeyDown);
  }, [workspace]);
}

export function runShortcut(workspace: Workspace, id: ShortcutId): void {
  const { navigation } = workspace;
  const thread = workspace.openThread();
  const conversation = workspace.open.get()?.conversation;
  switch (id) {
    case 'palette':
      return navigation.togglePalette();
    case 'next-waiting':
      return workspace.nextWaiting();
    case 'new-thread':
      return void workspace.newThread();
    case 'open-folder':
      return void workspace.openFolder();
    case 'settings':
      return navigation.openSettings();
    case 'wide-changes':
      if (thread) navigation.openSheet({ kind: 'changes' });
      return;
    case 'toggle-dock':
      return navigation.toggleDock();
    case 'ask-aside':
      return navigation.openDock('aside');
    case 'find-message':
      return conversation?.choosing.set(true);
    case 'message-above':
      return conversation?.jump.set({ by: -1 });
    case 'message-below':
      return conversation?.jump.set({ by: 1 });
    case 'write-message':
      return document.querySelector<HTMLElement>('.composer textarea')?.focus();
    case 'attach-files':
      return document.querySelector<HTMLElement>('.composer [data-attach]')?.click();
    case 'previous-thread':
      return step(workspace, -1);
    case 'next-thread':
      return step(workspace, 1);
    case 'stop-turn':
      if (thread && (isThreadBusyStatus(thread.status) || thread.status === 'awaiting_approval'))
        void workspace.stopTurn(thread);
  }
}

/** To the thread above or below, as the list shows them. */
function step(workspace: Workspace, by: 1 | -1): void {
  // The inbox comes after the projects, so the last thread of the last project is followed by the
  // first one of the inbox.
  const threads = [...(workspace.projects.list.get() ?? []).map(({ id }) => id), INBOX_PROJECT_ID].flatMap((id) =>
    workspace.threads.ofProject(id),
  );
  // With no thread open this is -1: the next is then place 0, while the previous would be -2,
  // which holds nothing. There is no wrapping at either end.
  const at = threads.findIndex((thread) => thread.id === workspace.navigation.place.get().threadId);
  const next = threads[at + by];
  if (next) workspace.navigation.openThread(next.id);
}
