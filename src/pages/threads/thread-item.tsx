import { Bookmark, Pin, StickyNote, Workflow } from 'lucide-react';
import { memo, useLayoutEffect, useRef, useState, type RefObject } from 'react';
import type { Thread } from '../../lib/types/thread.ts';
import { failureInWords } from '../../lib/failure-words.ts';
import { brokeOff, goesOnAfterStart, undoneBy } from '../../lib/workspace/thread-needs.ts';
import { dispatchedOf } from '../assistants/dispatched.ts';
import { useThreadName } from '../assistants/run-name.ts';
import { highlight } from '../palette/matching.tsx';
import { sliceOf } from '../scopes/scope-slices.ts';
import { chordOf } from '../state/shortcuts.ts';
import { useSelected } from '../state/store.ts';
import type { ThreadHit } from '../state/thread-search.ts';
import { isAtWork, type ThreadListKind } from '../state/threads.ts';
import { useWorkspace } from '../state/workspace.ts';
import { count } from '../ui/count.ts';
import { Mark, type MarkName } from '../ui/mark.tsx';
import { ContextMenu } from '../ui/menu.tsx';
import { RenameField } from '../ui/rename-field.tsx';
import { useNow } from '../ui/use-now.ts';
import { MOVE_DOWN, MOVE_UP, threadEntries } from './thread-entries.ts';
import { faceOf } from './thread-face.ts';
import { usePause } from './use-pause.ts';

const NO_CARDS = [] as const;
const SECOND = 1_000;
const MINUTE = 60_000;

interface Props {
  thread: Thread;
  open: boolean;
  /** Where the list knows better than the thread how its work stands. */
  mark?: MarkName | undefined;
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

/** The next line of its list, or else any other on the page. */
const lineBeside = (line: HTMLElement): HTMLElement | undefined =>
  [
    line.nextElementSibling,
    line.previousElementSibling,
    ...(line.closest('nav, main, aside')?.querySelectorAll('button.item') ?? []),
  ].find((each): each is HTMLElement => each !== line && each?.matches('button.item') === true);

/** A line that goes hands the keyboard to the thread's new place, as in another scope, or else to the line beside it. */
function useKeyboardGoesOn(button: RefObject<HTMLElement | null>, threadId: string): void {
  useLayoutEffect(
    () => () => {
      const line = button.current;
      // An entry of its menu may have sent it away before the menu has given the keyboard back.
      if (!line || (line !== document.activeElement && !document.activeElement?.closest('.menu'))) return;
      const region = line.closest('nav, main, aside');
      const beside = lineBeside(line);
      requestAnimationFrame(() => {
        if (document.activeElement !== document.body) return;
        const moved = region?.querySelector<HTMLElement>(`[data-line="${CSS.escape(threadId)}"]`);
        (moved ?? beside)?.focus();
      });
    },
    [button, threadId],
  );
}

export const ThreadItem = memo(function ThreadItem({
  thread,
  open,
  mark,
  list,
  first = false,
  explained = false,
  found,
  query = '',
  led = false,
}: Props) {
  const workspace = useWorkspace();
  const cards = useSelected(workspace.waiting.cards, (all) => all.get(thread.id) ?? NO_CARDS);
  // How a turn ended that the last run left is known only some time after the start. What then goes on by itself calls for nobody.
  const goesOn = thread.coordinatorThreadId !== undefined || goesOnAfterStart(thread);
  useSelected(workspace.threads.known, (known) => goesOn || known.has(thread.id));
  const shown = workspace.threads.shown(thread);
  const counts = isAtWork(shown);
  const pause = usePause(thread);
  const hasRanOut = useSelected(workspace.waiting.ranOut, (all) => all.some(({ threadId }) => threadId === thread.id));
  const face = faceOf(shown, cards, useNow(counts ? SECOND : MINUTE), pause, hasRanOut);
  const failure = thread.status === 'failed' || brokeOff(thread) ? thread.lastError : undoneBy(thread);
  const reason = explained && failure ? (failureInWords(failure) ?? failure) : pause?.reason;
  const noted = useSelected(workspace.notedThreads.ids, (ids) => ids.has(thread.id));
  const dispatched = useSelected(dispatchedOf(workspace).counts, (counts) => counts.get(thread.id) ?? 0);
  const name = useThreadName(thread);
  const [renaming, setRenaming] = useState(false);
  const button = useRef<HTMLButtonElement>(null);
  useKeyboardGoesOn(button, thread.id);
  const archive = async (line: HTMLElement) => {
    const next = lineBeside(line);
    next?.focus();
    // Whoever presses again where it was refused means the same thread.
    if (!(await workspace.threads.archive(thread)) && document.activeElement === next) line.focus();
  };

  if (renaming) {
    return (
      <RenameField
        title={thread.title}
        mark={<Mark name={face.mark} />}
        next={button}
        onDone={(title) => {
          setRenaming(false);
          if (title && title !== thread.title) void workspace.threads.rename(thread, title);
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
            list === 'scope' ? sliceOf(shown) : thread.bookmarked ? 'bookmarked' : thread.pinned ? 'pinned' : 'rest',
        })}
        onClick={() => (found ? void workspace.openFound(found) : workspace.navigation.openThread(thread.id))}
        onKeyDown={(event) => {
          const chord = chordOf(event, workspace.api.windowInfo.platform);
          if (chord === 'F2') setRenaming(true);
          else if (chord === 'Delete') {
            // A key that is held would go on with the next thread.
            if (!event.repeat) void archive(event.currentTarget);
          } else if (list && (chord === MOVE_UP || chord === MOVE_DOWN))
            void workspace.threads.step(thread, chord === MOVE_UP ? -1 : 1, list);
          else return;
          event.preventDefault();
        }}
      >
        <Mark name={mark ?? face.mark} />
        <span className="name">{name}</span>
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
