/*
 * Registers what the thread list adds to the app: archive hits for the palette, an offer when a
 * project's folder is missing, and commands. The fixed commands stand in an array, while
 * commandsNow builds those for the current thread and for each project from their menus whenever
 * it is called. ofThread and ofProject both go through ofMenu, which flattens nested menu entries,
 * so a new menu entry becomes a command without being listed here.
 */
import type { Project } from '../../lib/types/project.ts';
import { INBOX_PROJECT_ID, type Thread } from '../../lib/types/thread.ts';
import { callRail } from '../dock/dock-focus.ts';
import type { Command, Feature } from '../feature.ts';
import { hasThread } from '../state/conditions.ts';
import { useSelected } from '../state/store.ts';
import { useWorkspace, type Workspace } from '../state/workspace.ts';
import type { MenuEntry } from '../ui/menu.tsx';
import { findInArchive } from './find-in-archive.ts';
import { MissingFolder } from './missing-folder.tsx';
import { projectEntries } from './project-entries.ts';
import { threadEntries } from './thread-entries.ts';

/** Other words for what the menus offer, by the first word there. */
const ALSO: Readonly<Record<string, string>> = {
  Copy: 'fork duplicate',
  Export: 'transcript save',
  Colour: 'color',
  Delete: 'remove',
};

/** The others can be taken back where they were done, or ask first. */
const TAKES_AWAY = /^(?:Archive|Copy|Move)\b/;

export const threads: Feature = {
  paletteHits: findInArchive,
  // A folder that is not missing makes project false, and so nothing is drawn.
  Offers: function FolderOffer({ thread }) {
    const { projects } = useWorkspace();
    const isMissing = useSelected(projects.missing, (missing) => missing.has(thread.projectId));
    const project = isMissing && projects.get(thread.projectId);
    return project && <MissingFolder project={project} />;
  },
  commands: [
    { id: 'new-thread', title: 'New thread', keys: 'Mod N', run: (workspace) => void workspace.newThread() },
    { title: 'New chat', where: 'Without a project', run: (workspace) => void workspace.newChat() },
    {
      id: 'next-waiting',
      title: 'Go to the next thread that needs you',
      keys: 'Mod J',
      run: (workspace) => workspace.nextWaiting(),
    },
    { title: 'Show everything that needs you', run: callRail },
    {
      id: 'previous-thread',
      title: 'Go to the thread above',
      keys: 'Alt ArrowUp',
      repeats: true,
      run: (workspace) => step(workspace, -1),
    },
    {
      id: 'next-thread',
      title: 'Go to the thread below',
      keys: 'Alt ArrowDown',
      repeats: true,
      run: (workspace) => step(workspace, 1),
    },
    {
      id: 'rename-thread',
      title: 'This thread: Rename',
      keys: 'F2',
      // There it is a file's or a program's key, or nobody sees the thread.
      when: (workspace) => hasThread(workspace) && !document.activeElement?.closest('.dock, .frame'),
      run: rename,
    },
    {
      title: 'New instance',
      where: 'Another window on the same projects and threads',
      also: 'open second window',
      run: ({ api, notices }) => void notices.attempt(() => api.invoke('app:openNewInstance')),
    },
  ],
  // Without a current thread only the projects' commands come back, and a project list not yet
  // loaded counts as empty.
  commandsNow(workspace) {
    const thread = workspace.currentThread();
    return [
      ...(thread ? ofThread(workspace, thread) : []),
      ...(workspace.projects.list.get() ?? []).flatMap((project) => ofProject(workspace, project)),
    ];
  },
};

/** To the thread above or below, as the list shows them. */
function step(workspace: Workspace, by: 1 | -1): void {
  // Projects come in list order with the chats at the end, as they stand in the sidebar, so
  // stepping down from the last project's last thread leads to the first chat.
  const listed = [...(workspace.projects.list.get() ?? []).map(({ id }) => id), INBOX_PROJECT_ID].flatMap((id) =>
    workspace.threads.ofProject(id),
  );
  // With no thread open, or one not listed, this is -1. A step down then opens listed[0], while a
  // step up looks at listed[-2], finds nothing and stays silent, since the notice needs a thread
  // to be at the edge.
  const at = listed.findIndex((thread) => thread.id === workspace.navigation.place.get().threadId);
  const next = listed[at + by];
  if (next) workspace.navigation.openThread(next.id);
  // Whoever hears the window would write on for another agent than they mean.
  else if (at >= 0) workspace.notices.say(`This is the ${by > 0 ? 'last' : 'first'} thread.`, 'no further thread');
}

/**
 * The sheet is closed before the thread is marked as being edited. Without a current thread
 * nothing happens, not even the closing.
 */
function rename(workspace: Workspace): void {
  const thread = workspace.currentThread();
  if (!thread) return;
  workspace.navigation.closeSheet();
  workspace.navigation.editing.set({ kind: 'rename', id: thread.id });
}

function ofThread(workspace: Workspace, thread: Thread): Command[] {
  // Passed to the menu as its rename action and then used to find that entry again. The filter
  // compares by identity, so it must be this same function and not a second arrow that does the
  // same.
  const renaming = () => rename(workspace);
  // That is a command of its own, with its key.
  const others = threadEntries(workspace, thread, renaming).filter(({ run }) => run !== renaming);
  return ofMenu(others).map((command) => ({
    ...command,
    title: `This thread: ${command.title}`,
    where: thread.title,
  }));
}

function ofProject(workspace: Workspace, project: Project): Command[] {
  return [
    { title: `New thread in ${project.name}`, where: project.path, run: () => void workspace.newThread(project.id) },
    ...ofMenu(projectEntries(workspace, project)).map(({ title, also = '', run, ...rest }) => ({
      ...rest,
      title: `${project.name}: ${title}`,
      where: 'Project',
      also: `project ${also}`,
      // The sheet is closed first, so that whatever the entry opens or edits is not behind it.
      run: () => {
        workspace.navigation.closeSheet();
        run(workspace);
      },
    })),
  ];
}

/**
 * Makes a flat list of commands from a menu that may be nested. An entry with further entries
 * gives no command of its own but lends its label to theirs: “Move” with “Up” and “Down” inside
 * becomes “Move, Up” and “Move, Down”. Disabled entries and those without an action are dropped.
 */
function ofMenu(entries: readonly MenuEntry[]): Command[] {
  return entries.flatMap(({ label, disabled, entries: further, run }) => {
    // Only the leading letters of the label count, so “Export as text” looks up “Export”. A label
    // that starts with something else looks up the empty key and gets no extra words.
    const also = ALSO[/^\p{L}+/u.exec(label)?.[0] ?? ''] ?? '';
    const byHand = TAKES_AWAY.test(label);
    // The outer label decides the search words and byHand for all that is nested in it, replacing
    // what the inner call worked out from the inner labels.
    if (further)
      return ofMenu(further).map((command) => ({ ...command, title: `${label}, ${command.title}`, also, byHand }));
    return run && !disabled ? [{ title: label, also, run, byHand }] : [];
  });
}
