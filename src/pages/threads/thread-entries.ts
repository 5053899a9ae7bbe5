/*
 * Builds the menu of a thread and prepares the question asked before one is deleted. Most entries
 * call the threads store straight away; the submenus for scopes and projects are left out when
 * they would be empty, and features add entries of their own. Deletion takes a longer path: it
 * loads the threads that belong to this one, works out what goes along, gathers running work and
 * own files, and puts a dialog into shared state whose confirmation does the deleting.
 */
import type { Thread } from '../../lib/types/thread.ts';
import { DEFAULT_SCOPE_BUCKET_ID } from '../../lib/types/scope.ts';
import { scopeSwapRefusal } from '../../lib/workspace/scope-swap.ts';
import { isAssistantSetupThread, isKeptSideChat } from '../../lib/workspace/thread-roles.ts';
import { canMarkThreadUnread } from '../../lib/workspace/thread-status.ts';
import { goesWith, worksFor } from '../state/crew.ts';
import { showKeys } from '../state/shortcuts.ts';
import type { ThreadListKind } from '../state/threads.ts';
import type { Workspace } from '../state/workspace.ts';
import type { MenuEntry } from '../ui/menu.tsx';
import { endingWork } from './ending-work.ts';
import { ownFilesGo } from './own-files.ts';

/**
 * Joins with commas and “and”: two parts become “a and b”, three become “a, b, and c”.
 */
const names = new Intl.ListFormat('en');

/** The keys that move a thread while its line has the focus. */
export const MOVE_UP = 'Mod Shift ArrowUp';
/**
 * Both strings are shown in the menu and also compared with the chord of a key press on a thread's
 * line, so they must keep the spelling that `chordOf` yields.
 */
export const MOVE_DOWN = 'Mod Shift ArrowDown';

/** What can be done with a thread, in its menu and in the palette. `list` is where it moves up and down. */
export function threadEntries(
  workspace: Workspace,
  thread: Thread,
  rename: () => void,
  list: ThreadListKind = 'project',
): MenuEntry[] {
  const {
    threads,
    api: {
      windowInfo: { platform },
    },
  } = workspace;
  // Neighbours depend on the list: the same thread may be first in one and in the middle of
  // another, so the steps below have to pass the same `list`.
  const around = threads.around(thread, list);
  return [
    { label: 'Rename', keys: 'F2', run: rename },
    { label: thread.pinned ? 'Unpin' : 'Pin', run: () => void threads.setPinned(thread, !thread.pinned) },
    {
      label: thread.bookmarked ? 'Remove the bookmark' : 'Bookmark',
      run: () => void threads.setBookmarked(thread, !thread.bookmarked),
    },
    thread.read
      ? {
          label: 'Mark as unread',
          disabled: !canMarkThreadUnread(thread.status),
          run: () => void threads.markUnread(thread),
        }
      : { label: 'Mark as read', run: () => void threads.markRead(thread) },
    {
      label: 'Move up',
      keys: showKeys(MOVE_UP, platform),
      apart: true,
      disabled: around[0]?.id === thread.id,
      run: () => void threads.step(thread, -1, list),
    },
    {
      label: 'Move down',
      keys: showKeys(MOVE_DOWN, platform),
      disabled: around.at(-1)?.id === thread.id,
      run: () => void threads.step(thread, 1, list),
    },
    ...otherScopes(workspace, thread),
    { label: 'Copy as a new thread', apart: true, run: () => void workspace.copyThread(thread) },
    ...otherProjects(workspace, thread),
    { label: 'Export to a file…', run: () => void threads.export(thread) },
    ...workspace.features.all.flatMap(({ threadMenu }) => threadMenu?.(workspace, thread) ?? []),
    { label: 'Archive', keys: 'Del', apart: true, run: () => void threads.archive(thread) },
    {
      label: 'Delete…',
      // It goes with its assistant.
      disabled: isAssistantSetupThread(thread),
      run: () => void askDeletion(workspace, thread),
    },
  ];
}

/**
 * Collects everything the question must mention and then opens it; it resolves once the dialog is
 * set, before the reader has answered.
 */
async function askDeletion(workspace: Workspace, thread: Thread): Promise<void> {
  const { threads, notices, asked } = workspace;
  // All that goes is named, and for that it has to be known.
  if (!(await notices.succeeds(() => threads.loadCrew(thread)))) return;
  // Read after the crew has loaded; a snapshot taken earlier would lack the threads that loading
  // adds, and the question would name too few.
  const all = threads.all.get();
  const others = [...all.values()].filter((each) => goesWith(all, each, thread.id));
  const hasRuns = others.some(({ assistantTaskId }) => assistantTaskId === thread.id);
  const kept = others.filter(isKeptSideChat);
  // Side chats are named by title, while workers are merely counted. With one worker and the chats
  // A and B, the text says “with the thread that worked for it and the side chats “A” and “B””.
  const titles = names.format(kept.map(({ title }) => `“${title}”`));
  const chats = kept.length > 0 && `the side ${kept.length > 1 ? 'chats' : 'chat'} ${titles}`;
  // A kept side chat can also count as working for the thread; it is left out here so that it is
  // not mentioned twice.
  const crew = others.filter((each) => worksFor(all, each, thread.id) && !isKeptSideChat(each));
  const workers = crew.length > 0 && `the ${crew.length > 1 ? `${crew.length} threads` : 'thread'} that worked for it`;
  const going = [thread, ...others];
  // Parts that do not apply are `false` and have to go before the list is formatted, as it takes
  // strings alone.
  const along = [hasRuns && 'all its runs', workers, chats].filter((each) => each !== false);
  // Both get the thread itself along with the others. `lost` is either empty or a sentence with
  // its own leading space, so it can follow the full stop directly; being empty or not also picks
  // “Files” or “Other files” below.
  const [ending, lost] = await Promise.all([endingWork(workspace, going), ownFilesGo(workspace, going)]);
  asked.set({
    title: 'Delete this thread?',
    text: [
      ...ending,
      `“${thread.title}” and its conversation go for good${along.length > 0 ? `, with ${names.format(along)}` : ''}.${lost}`,
      `${lost ? 'Other files' : 'Files'} it changed stay as they are.`,
    ].join(' '),
    confirm: 'Delete',
    run: () => void threads.delete(thread),
  });
}

/** Where else in its project the thread can work, once its scopes are known. */
function otherScopes({ scopes, threads }: Workspace, thread: Thread): MenuEntry[] {
  // Without a loaded board for the project there are no buckets, and the submenu is missing rather
  // than empty.
  const buckets = scopes.boards.get().get(thread.projectId)?.buckets ?? [];
  const entries = buckets
    .filter(
      ({ id, archivedAt }) => id !== (thread.scopeBucketId ?? DEFAULT_SCOPE_BUCKET_ID) && archivedAt === undefined,
    )
    .map(({ id, name }) => ({
      label: name,
      disabled: scopeSwapRefusal({ thread, targetBucketId: id, buckets }) !== undefined,
      // Takes effect at once, with no question first. A scope that refuses the thread is still
      // listed, but disabled.
      run: () => void threads.moveToScope(thread, id),
    }));
  return entries.length ? [{ label: 'Move to another scope', entries }] : [];
}

function otherProjects(workspace: Workspace, thread: Thread): MenuEntry[] {
  // A list not loaded yet counts as empty, which leaves the submenu out.
  const others = (workspace.projects.list.get() ?? []).filter(({ id }) => id !== thread.projectId);
  // Names need not be unique, so the index serves as key. Two other projects both called “web”
  // each show their path as a note; a name that occurs once shows none.
  const entries = others.map(({ id, name, path }, key) => ({
    key,
    label: name,
    note: others.some((other) => other.id !== id && other.name === name) ? path : undefined,
    run: () => void workspace.copyThread(thread, id),
  }));
  return entries.length ? [{ label: 'Copy to another project', entries }] : [];
}
