/*
 * Builds the flat list of commands that fit the state of the workspace at the moment of the call.
 * Stores are read with get and not subscribed to, so the list is a snapshot and must be built
 * again to follow a change. commandsFor fixes the order and the helpers add their parts, some of
 * them empty when their condition fails. Menus of threads and projects are reused through ofMenu,
 * so an entry added to such a menu becomes a command too.
 */
import { isThreadBusyStatus } from '../../lib/workspace/thread-status.ts';
import type { Project } from '../../lib/types/project.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { isWhollyUndone } from '../changes/change-names.ts';
import { isEmpty } from '../state/drafts.ts';
import { SETTINGS_PAGES, type DockTab } from '../state/navigation.ts';
import { pageName, SETTINGS_INDEX } from '../state/settings-index.ts';
import type { ShortcutId } from '../state/shortcuts.ts';
import type { Workspace } from '../state/workspace.ts';
import { projectEntries } from '../threads/project-entries.ts';
import { threadEntries } from '../threads/thread-item.tsx';
import type { MenuEntry } from '../ui/menu.tsx';
import { runShortcut } from '../ui/use-shortcuts.ts';

export interface Command {
  title: string;
  /** What the command is about, when its title doesn't say it. */
  where?: string;
  /** Other words that people look for. */
  also?: string;
  shortcut?: ShortcutId;
  run: () => void;
}

/**
 * ofDock takes tab off each row and makes a run from it, so the rest has to be a complete Command.
 */
const DOCK: readonly (Omit<Command, 'run'> & { tab: DockTab })[] = [
  { tab: 'files', title: 'Show the files', also: 'tree editor' },
  { tab: 'terminal', title: 'Show the terminal', also: 'shell run command' },
  { tab: 'tasks', title: 'Show the running processes', also: 'tasks programs' },
  { tab: 'aside', title: 'Ask something beside this thread', also: 'side chat question', shortcut: 'ask-aside' },
  { tab: 'note', title: 'Write a note or a plan', also: 'notes checklist' },
];

/** By the names of their buttons below the message. */
const PICKERS = {
  Agent: 'the agent',
  Model: 'the model',
  Thinking: 'the thinking level',
  Permissions: 'the permissions',
  Account: 'the account',
  Files: 'which files this chat may use',
};

/** Other words for what the menus offer, by the first word there. */
const ALSO: Readonly<Record<string, string>> = {
  Copy: 'fork duplicate',
  Export: 'transcript save',
  Colour: 'color',
  Delete: 'remove',
};

/** Everything that can be done now, most wanted first. */
export function commandsFor(workspace: Workspace): Command[] {
  const { navigation, projects, stickyNotes } = workspace;
  // Without an open thread, the commands of its turn, dock, conversation and menu are all left
  // out.
  const thread = workspace.openThread();
  return [
    keyed(workspace, 'new-thread', 'New thread'),
    { title: 'New chat', where: 'Without a project', run: () => void workspace.newChat() },
    keyed(workspace, 'next-waiting', 'Go to the next thread that needs you'),
    { title: 'Show everything that needs you', run: () => navigation.toggleRail(true) },
    keyed(workspace, 'open-folder', 'Open a folder'),
    { title: 'Clone a repository', run: () => workspace.asksForClone.set(true) },
    {
      title: 'New project',
      where: 'In an empty folder',
      also: 'create',
      run: () => workspace.asksForNewProject.set(true),
    },
    ...(thread
      ? [
          ...ofTurn(workspace, thread),
          ...ofDock(workspace),
          ...ofConversation(workspace),
          ...ofThread(workspace, thread),
        ]
      : []),
    keyed(workspace, 'previous-thread', 'Go to the thread above'),
    keyed(workspace, 'next-thread', 'Go to the thread below'),
    { title: 'New sticky note', run: () => void stickyNotes.add() },
    ...stickyNotes.list
      .get()
      .map(({ id, title }) => ({ title, where: 'Sticky note', run: () => stickyNotes.openId.set(id) })),
    {
      title: 'New instance',
      where: 'Another window on the same projects and threads',
      also: 'open second window',
      run: () => void workspace.notices.attempt(() => workspace.api.invoke('app:openNewInstance')),
    },
    ...ofSettings(workspace),
    ...(projects.list.get() ?? []).flatMap((project) => ofProject(workspace, project)),
  ];
}

/**
 * The one id gives both the shortcut to show and the action to run, so the command and its keys
 * can't drift apart. Callers that need other search words spread the result and add also.
 */
const keyed = (workspace: Workspace, shortcut: ShortcutId, title: string): Command => ({
  title,
  shortcut,
  run: () => runShortcut(workspace, shortcut),
});

function ofTurn(workspace: Workspace, thread: Thread): Command[] {
  const { api, drafts, harnesses, navigation, notices, outbox } = workspace;
  const where = thread.title;
  // This branch returns early, so retry, undo and summarise aren't offered during a turn. A thread
  // that awaits approval can be stopped, but sending next also needs a busy status and a draft
  // that isn't empty.
  if (isThreadBusyStatus(thread.status) || thread.status === 'awaiting_approval') {
    return [
      { title: 'Stop the running turn', where, shortcut: 'stop-turn', run: () => void workspace.stopTurn(thread) },
      ...(isThreadBusyStatus(thread.status) && !isEmpty(drafts.of(thread).get())
        ? [
            {
              title: 'Send the message when this turn has ended',
              also: 'queue next',
              run: () => outbox.sendNext(thread),
            },
          ]
        : []),
    ];
  }
  const changes = workspace.open.get()?.changes;
  // The title below speaks of the last changes, so the list of turns has to begin with the newest.
  // It may be absent or empty, and then no undo is offered.
  const changed = changes?.turns.get()?.[0];
  // Needs a session and a harness row with the id from the thread's settings that supports
  // compaction. While the rows aren't loaded, the command is missing.
  const canSummarise =
    thread.sessionId &&
    harnesses.rows.get()?.find((row) => row.id === thread.settings?.harnessId)?.supportsManualCompaction;
  return [
    ...(['failed', 'working-paused'].includes(thread.status)
      ? [
          {
            title: 'Try the turn again',
            where,
            also: 'retry',
            run: () => void notices.attempt(() => api.invoke('agent:retry', thread.projectId, thread.id)),
          },
        ]
      : []),
    ...(changed && !isWhollyUndone(changed)
      ? [
          {
            title: 'Undo the last changes of files…',
            where,
            also: 'revert turn',
            // The turn is chosen and its tab opened before the question is asked, so the dock is
            // already set to the changes in question.
            run: () => {
              changes.choose(changed.id);
              navigation.openDock('changes');
              void changes.askUndo(changed);
            },
          },
        ]
      : []),
    ...(canSummarise
      ? [
          {
            title: 'Summarise this conversation for the agent',
            where,
            also: 'compact context',
            run: () => void notices.attempt(() => api.invoke('agent:compactSession', thread.projectId, thread.id)),
          },
        ]
      : []),
  ];
}

function ofDock(workspace: Workspace): Command[] {
  return [
    { ...keyed(workspace, 'wide-changes', 'Show the changes of this thread'), also: 'diff' },
    {
      title: 'Show all that this thread has done',
      where: 'Commits, files and commands',
      also: 'usage cost tokens',
      run: () => workspace.showWholeThread(),
    },
    ...DOCK.map(({ tab, ...command }) => ({ ...command, run: () => workspace.navigation.openDock(tab) })),
    keyed(workspace, 'toggle-dock', 'Show or hide the dock'),
  ];
}

/** These act on what is on the screen, so they are offered while the conversation is. */
function ofConversation(workspace: Workspace): Command[] {
  // With a sheet open the whole group is empty, including the shortcuts for messages.
  if (workspace.navigation.place.get().sheet) return [];
  return [
    keyed(workspace, 'write-message', 'Write a message'),
    { ...keyed(workspace, 'attach-files', 'Attach files'), also: 'picture image' },
    ...Object.entries(PICKERS).flatMap(([name, what]) => {
      // The pickers are found in the document by their label, so the keys of PICKERS must equal
      // the aria-label of the buttons. A picker that isn't drawn gives no command, and the text of
      // a button that is drawn becomes where.
      const button = document.querySelector<HTMLElement>(`main .composer [role="combobox"][aria-label="${name}"]`);
      return button
        ? [
            {
              title: `Choose ${what}`,
              where: button.textContent,
              also: 'change switch',
              run: () => {
                // A click made by code doesn't move the focus, so the button is focused first.
                button.focus();
                button.click();
              },
            },
          ]
        : [];
    }),
    { ...keyed(workspace, 'find-message', 'Go to one of your messages'), also: 'jump' },
    keyed(workspace, 'message-above', 'Go to your message above'),
    keyed(workspace, 'message-below', 'Go to your message below'),
  ];
}

function ofThread(workspace: Workspace, thread: Thread): Command[] {
  const { navigation } = workspace;
  const rename = () => {
    navigation.closeSheet();
    navigation.editing.set({ kind: 'rename', id: thread.id });
  };
  // Titles get a prefix, because words such as Delete don't tell what they act on once they are
  // out of their menu. Spreading the command keeps its run and search words.
  return ofMenu(threadEntries(workspace, thread, rename)).map((command) => ({
    ...command,
    title: `This thread: ${command.title}`,
    where: thread.title,
  }));
}

/**
 * For a project named demo, an entry labelled 'Delete' becomes 'demo: Delete', found also by
 * 'project remove'.
 */
function ofProject(workspace: Workspace, project: Project): Command[] {
  return [
    { title: `New thread in ${project.name}`, where: project.path, run: () => void workspace.newThread(project.id) },
    ...ofMenu(projectEntries(workspace, project)).map(({ title, also = '', run }) => ({
      title: `${project.name}: ${title}`,
      where: 'Project',
      also: `project ${also}`,
      // The sheet is closed before the entry runs, for all entries of a project. For a thread,
      // this file does so just in the rename it hands over.
      run: () => {
        workspace.navigation.closeSheet();
        run();
      },
    })),
  ];
}

function ofMenu(entries: readonly MenuEntry[]): Command[] {
  return entries.flatMap(({ label, disabled, entries: further, run }) => {
    // The first run of letters in the label is looked up, so 'Copy link' gives 'Copy' and thus
    // 'fork duplicate'. A changed first word in a menu loses these words unless ALSO follows.
    const also = ALSO[/^\p{L}+/u.exec(label)?.[0] ?? ''] ?? '';
    // Submenus are flattened at any depth. 'Red' under 'Colour' becomes 'Colour, Red', and the
    // search words of the parent replace those of the entry.
    if (further) return ofMenu(further).map((command) => ({ ...command, title: `${label}, ${command.title}`, also }));
    // Entries that are disabled or have nothing to run are dropped, so no command is listed that
    // would do nothing.
    return run && !disabled ? [{ title: label, also, run }] : [];
  });
}

function ofSettings(workspace: Workspace): Command[] {
  const { navigation, settings, harnesses } = workspace;
  // The theme in use isn't offered: with 'dark' set, light and system remain. Before the config is
  // loaded, all three are listed.
  const theme = settings.config.get()?.theme;
  return [
    keyed(workspace, 'settings', 'Settings'),
    ...SETTINGS_PAGES.map(({ id, name }) => ({
      title: name,
      where: 'Settings',
      run: () => navigation.openSettings(id),
    })),
    ...SETTINGS_INDEX.map(({ name, page, also }) => ({
      title: name,
      where: `Settings, ${pageName(page)}`,
      ...(also && { also }),
      // The name goes along with the page, so that navigation knows which setting was meant and
      // not just where it stands.
      run: () => navigation.openSettings(page, name),
    })),
    { title: 'Look for agents on this machine', run: () => void harnesses.lookAgain() },
    ...(['light', 'dark', 'system'] as const)
      .filter((each) => each !== theme)
      .map((each) => ({
        title: each === 'system' ? 'Use the system’s theme' : `Use the ${each} theme`,
        where: 'Settings',
        run: () => void settings.change({ theme: each }),
      })),
  ];
}
