import { Bookmark, Pin, StickyNote, Workflow } from 'lucide-react';
import { memo, useRef, useState, type KeyboardEvent } from 'react';
import { scopeSwapRefusal } from '../../lib/workspace/scope-swap.ts';
import { canMarkThreadUnread, isThreadBusyStatus } from '../../lib/workspace/thread-status.ts';
import { DEFAULT_SCOPE_BUCKET_ID } from '../../lib/types/scope.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { failureInWords } from '../../lib/failure-words.ts';
import { dispatchedOf } from '../assistants/dispatched.ts';
import { highlight } from '../palette/matching.tsx';
import { sliceOf } from '../scopes/scope-slices.ts';
import { chordOf, showKeys } from '../state/shortcuts.ts';
import { useSelected } from '../state/store.ts';
import type { ThreadHit } from '../state/thread-search.ts';
import type { ThreadListKind } from '../state/threads.ts';
import { useWorkspace, type Workspace } from '../state/workspace.ts';
import { count } from '../ui/count.ts';
import { Mark } from '../ui/mark.tsx';
import { ContextMenu, type MenuEntry } from '../ui/menu.tsx';
import { useNow } from '../ui/use-now.ts';
import { faceOf } from './thread-face.ts';

const NO_CARDS = [] as const;
const SECOND = 1_000;
const MINUTE = 60_000;
const UP = 'Mod Shift ArrowUp';
const DOWN = 'Mod Shift ArrowDown';

interface Props {
  thread: Thread;
  open: boolean;
  /** The list in which the reader can give the thread another place. */
  list?: ThreadListKind;
  /** Tab stops at the first line of a list, and at the open thread; arrows lead to the rest. */
  first?: boolean;
  /** Says below its title what the thread waits for, or why it failed. */
  explained?: boolean;
  /** The thread was found, and perhaps words in its conversation. */
  found?: ThreadHit;
  query?: string;
  /** Stands below the thread that leads it. */
  led?: boolean;
}

export const ThreadItem = memo(function ThreadItem({
  thread,
  open,
  list,
  first = false,
  explained = false,
  found,
  query = '',
  led = false,
}: Props) {
  const workspace = useWorkspace();
  const cards = useSelected(workspace.waiting.cards, (all) => all.get(thread.id) ?? NO_CARDS);
  const counts = isThreadBusyStatus(thread.status) || thread.status === 'awaiting_approval';
  const pause = useSelected(workspace.pauses.all, (all) =>
    thread.status === 'working-paused' ? all.get(thread.id) : undefined,
  );
  const face = faceOf(thread, cards, useNow(counts ? SECOND : MINUTE), pause);
  const failure = thread.status === 'failed' ? thread.lastError : undefined;
  const reason = explained && failure ? (failureInWords(failure) ?? failure) : pause?.reason;
  const noted = useSelected(workspace.notedThreads.ids, (ids) => ids.has(thread.id));
  const dispatched = useSelected(dispatchedOf(workspace).counts, (counts) => counts.get(thread.id) ?? 0);
  const [renaming, setRenaming] = useState(false);
  const button = useRef<HTMLButtonElement>(null);
  const archive = (line: HTMLElement) => {
    [line.nextElementSibling, line.previousElementSibling]
      .find((each): each is HTMLElement => each?.matches('button.item') === true)
      ?.focus();
    void workspace.threads.archive(thread);
  };

  if (renaming) {
    return (
      <RenameField
        title={thread.title}
        mark={<Mark name={face.mark} />}
        onDone={(title) => {
          setRenaming(false);
          if (title && title !== thread.title) void workspace.threads.rename(thread, title);
          setTimeout(() => button.current?.focus());
        }}
      />
    );
  }
  return (
    <ContextMenu entries={() => threadEntries(workspace, thread, () => setRenaming(true), list)}>
      <button
        ref={button}
        type="button"
        className={['item', face.tone, led && 'led'].filter(Boolean).join(' ')}
        title={[thread.title, reason].filter(Boolean).join('\n')}
        aria-current={open || undefined}
        tabIndex={open || first ? 0 : -1}
        {...(list && {
          draggable: true,
          'data-line': thread.id,
          'data-among':
            list === 'scope' ? sliceOf(thread) : thread.bookmarked ? 'bookmarked' : thread.pinned ? 'pinned' : 'rest',
        })}
        onClick={() => (found ? void workspace.openFound(found) : workspace.navigation.openThread(thread.id))}
        onKeyDown={(event) => {
          const chord = chordOf(event, workspace.api.windowInfo.platform);
          if (chord === 'F2') setRenaming(true);
          else if (chord === 'Delete') archive(event.currentTarget);
          else if (list && (chord === UP || chord === DOWN))
            void workspace.threads.step(thread, chord === UP ? -1 : 1, list);
          else return;
          event.preventDefault();
        }}
      >
        <Mark name={face.mark} />
        <span className="name">{thread.title}</span>
        {thread.bookmarked ? (
          <Bookmark className="i kept" role="img" aria-label="Bookmarked" />
        ) : (
          thread.pinned && <Pin className="i kept" role="img" aria-label="Pinned" />
        )}
        {noted && <StickyNote className="i kept" role="img" aria-label="With a note" />}
        {dispatched > 0 && (
          <span className="kept dispatched" role="img" aria-label={`Set ${count(dispatched, 'thread')} to work`}>
            <Workflow className="i" />
            {dispatched}
          </span>
        )}
        <span className="fact">{face.fact}</span>
        {explained && reason && <span className="excerpt">{reason}</span>}
        {found?.snippet && <span className="excerpt">{highlight(found.snippet, query)}</span>}
      </button>
    </ContextMenu>
  );
});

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
  const around = threads.around(thread, list);
  const hasRuns = [...threads.all.get().values()].some(({ assistantTaskId }) => assistantTaskId === thread.id);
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
      keys: showKeys(UP, platform),
      apart: true,
      disabled: around[0]?.id === thread.id,
      run: () => void threads.step(thread, -1, list),
    },
    {
      label: 'Move down',
      keys: showKeys(DOWN, platform),
      disabled: around.at(-1)?.id === thread.id,
      run: () => void threads.step(thread, 1, list),
    },
    ...otherScopes(workspace, thread),
    { label: 'Copy as a new thread', apart: true, run: () => void workspace.copyThread(thread) },
    ...otherProjects(workspace, thread),
    { label: 'Export to a file', run: () => void threads.export(thread) },
    ...workspace.features.all.flatMap(({ threadMenu }) => threadMenu?.(workspace, thread) ?? []),
    { label: 'Archive', keys: 'Del', apart: true, run: () => void threads.archive(thread) },
    {
      label: 'Delete…',
      run: () =>
        workspace.asked.set({
          title: 'Delete this thread?',
          text: `“${thread.title}” and its conversation go for good${hasRuns ? ', with all its runs' : ''}. Files it changed stay as they are.`,
          confirm: 'Delete',
          run: () => void threads.delete(thread),
        }),
    },
  ];
}

/** Where else in its project the thread can work, once its scopes are known. */
function otherScopes({ scopes, threads }: Workspace, thread: Thread): MenuEntry[] {
  const buckets = scopes.boards.get().get(thread.projectId)?.buckets ?? [];
  const entries = buckets
    .filter(
      ({ id, archivedAt }) => id !== (thread.scopeBucketId ?? DEFAULT_SCOPE_BUCKET_ID) && archivedAt === undefined,
    )
    .map(({ id, name }) => ({
      label: name,
      disabled: scopeSwapRefusal({ thread, targetBucketId: id, buckets }) !== undefined,
      run: () => void threads.moveToScope(thread, id),
    }));
  return entries.length ? [{ label: 'Move to another scope', entries }] : [];
}

function otherProjects(workspace: Workspace, thread: Thread): MenuEntry[] {
  const entries = (workspace.projects.list.get() ?? [])
    .filter(({ id }) => id !== thread.projectId)
    .map(({ id, name }) => ({ label: name, run: () => void workspace.copyThread(thread, id) }));
  return entries.length ? [{ label: 'Copy to another project', entries }] : [];
}

/** Stands in place of the line it renames. */
export function RenameField({
  title,
  mark,
  onDone,
}: {
  title: string;
  mark?: React.ReactNode;
  onDone: (title: string | null) => void;
}) {
  const workspace = useWorkspace();
  const answered = useRef(false);
  const answer = (name: string | null) => {
    // The field loses the focus as it goes, which is no second answer.
    if (answered.current) return;
    answered.current = true;
    onDone(name);
  };
  const keys = (event: KeyboardEvent<HTMLInputElement>) => {
    event.stopPropagation();
    if (event.key === 'Enter') answer(event.currentTarget.value.trim());
    else if (event.key === 'Escape') answer(null);
    else return;
    // Whoever came by keyboard goes on by keyboard.
    setTimeout(() => {
      if (document.activeElement === document.body) workspace.composer.current?.focus();
    });
  };
  return (
    <div className="item renaming">
      {mark}
      <input
        className="field"
        aria-label="New name"
        defaultValue={title}
        maxLength={240}
        autoFocus
        onFocus={(event) => event.currentTarget.select()}
        onKeyDown={keys}
        onBlur={(event) => answer(event.currentTarget.value.trim())}
      />
    </div>
  );
}
