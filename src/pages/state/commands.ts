/*
 * Builds the list of commands from what the workspace holds at the time of the call. What doesn't
 * apply is left out instead of being shown as disabled. The stores are read once with `get`, so
 * the list doesn't follow later changes and has to be built again to show them. General actions
 * come first, then those of the open thread, then projects, sticky notes and settings.
 */
import { canMarkThreadUnread, isThreadBusyStatus } from '../../lib/thread-status.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { SETTINGS_PAGES } from './navigation.ts';
import { pageName, SETTINGS_INDEX } from './settings-index.ts';
import type { ShortcutId } from './shortcuts.ts';
import type { Workspace } from './workspace.ts';

export interface Command {
  /**
   * Some titles contain names given by people, such as those of sticky notes, so two commands may
   * share one. It doesn't serve as a key.
   */
  title: string;
  /** What the command is about, when its title doesn't say it. */
  where?: string;
  /** Other words that people look for. */
  also?: string;
  /**
   * Only names the shortcut; nothing here binds a key to the command.
   */
  shortcut?: ShortcutId;
  /**
   * Answers nothing. Work that takes time is started with `void`, so whoever runs a command can't
   * wait for its end.
   */
  run: () => void;
}

/** Everything that can be done now, most wanted first. */
export function commandsFor(workspace: Workspace): Command[] {
  const { navigation, threads, projects, settings, harnesses } = workspace;
  // Without an open thread the whole block about it is left out. Commands that use `thread` keep
  // this object, so they act on the thread that was open when the list was built, even if another
  // is open by then.
  const thread = workspace.openThread();
  // Undefined until the settings are there, and then all three themes are offered. With `dark` in
  // use, `light` and `system` remain.
  const theme = settings.config.get()?.theme;
  // Spreading an empty array adds nothing, which is how a condition leaves a command out. Stopping
  // needs a busy thread; summarising needs a session, a harness that supports it, and a thread
  // that is neither busy nor waiting for approval. Projects that aren't read yet count as none.
  return [
    { title: 'New thread', shortcut: 'new-thread', run: () => void workspace.newThread() },
    { title: 'New chat', where: 'Without a project', run: () => void workspace.newChat() },
    { title: 'Go to the next thread that needs you', shortcut: 'next-waiting', run: () => workspace.nextWaiting() },
    { title: 'Show everything that needs you', run: () => navigation.toggleRail(true) },
    { title: 'Open a folder', shortcut: 'open-folder', run: () => void workspace.openFolder() },
    { title: 'Clone a repository', run: () => workspace.asksForClone.set(true) },
    ...(thread ? [
      ...(isThreadBusyStatus(thread.status) ? [{ title: 'Stop the running turn', where: thread.title, shortcut: 'stop-turn' as const, run: () => void workspace.stopTurn(thread) }] : []),
      ...(thread.sessionId && canSummarise(workspace, thread) && !isThreadBusyStatus(thread.status) && thread.status !== 'awaiting_approval' ? [{
        title: 'Summarise this conversation for the agent', where: thread.title, run: () => void workspace.notices.attempt(() => workspace.api.invoke('agent:compactSession', thread.projectId, thread.id)),
      }] : []),
      { title: thread.pinned ? 'Unpin this thread' : 'Pin this thread', where: thread.title, run: () => void threads.setPinned(thread, !thread.pinned) },
      { title: 'Show the changes of this thread', where: thread.title, shortcut: 'wide-changes' as const, run: () => navigation.openSheet({ kind: 'changes' }) },
      ...(canMarkThreadUnread(thread.status) && thread.read ? [{ title: 'Mark this thread as unread', where: thread.title, run: () => void threads.markUnread(thread) }] : []),
      { title: 'Show all that this thread has done', where: 'Commits, files and commands', run: () => { navigation.openDock('changes'); workspace.open.get()?.changes.whole.set(true); } },
      { title: 'Write a note or a plan', where: thread.title, run: () => navigation.openDock('note') },
      { title: 'Copy this thread', where: thread.title, also: 'fork duplicate', run: () => void workspace.copyThread(thread) },
      { title: 'Export this thread to a file', where: thread.title, also: 'transcript save', run: () => void threads.export(thread) },
      { title: 'Archive this thread', where: thread.title, run: () => void threads.archive(thread) },
    ] : []),
    ...(projects.list.get() ?? []).map(project => ({ title: `Scopes of ${project.name}`, run: () => navigation.openSheet({ kind: 'scopes', projectId: project.id }) })),
    ...(projects.list.get() ?? []).map(project => ({ title: `New thread in ${project.name}`, where: project.path, run: () => void workspace.newThread(project.id) })),
    { title: 'New sticky note', run: () => void workspace.stickyNotes.add() },
    ...workspace.stickyNotes.list.get().map(({ id, title }) => ({ title, where: 'Sticky note', run: () => workspace.stickyNotes.openId.set(id) })),
    { title: 'New instance', where: 'Another window on the same projects and threads', also: 'open second window', run: () => void workspace.notices.attempt(() => workspace.api.invoke('app:openNewInstance')) },
    { title: 'Settings', shortcut: 'settings', run: () => navigation.openSettings() },
    ...SETTINGS_PAGES.map(({ id, name }) => ({ title: name, where: 'Settings', run: () => navigation.openSettings(id) })),
    ...SETTINGS_INDEX.map(({ name, page, also }) => ({ title: name, where: `Settings, ${pageName(page)}`, ...(also && { also }), run: () => navigation.openSettings(page, name) })),
    { title: 'Look for agents on this machine', run: () => void harnesses.lookAgain() },
    ...(['light', 'dark', 'system'] as const).filter(each => each !== theme).map(each => ({
      title: each === 'system' ? 'Use the system’s theme' : `Use the ${each} theme`, where: 'Settings', run: () => void settings.change({ theme: each }),
    })),
  ];
}

/**
 * Finds the harness of the thread among the rows. Rows that aren't there yet, an unknown harness
 * and an unset flag all give false, so the command stays away until support is certain.
 */
function canSummarise({ harnesses }: Workspace, { settings }: Thread): boolean {
  return harnesses.rows.get()?.find(row => row.id === settings?.harnessId)?.supportsManualCompaction ?? false;
}
