/*
 * Draws the bar above a conversation: the title or a field to rename it, a way back to the thread
 * it was copied from, figures, a button for the changes and a menu. Which thread is being renamed
 * is kept in navigation's editing store, so a double click on the title and the menu entry lead to
 * the same field. The parts read their own stores and draw nothing while they have nothing to
 * show.
 */
import { CornerUpLeft, Ellipsis, FileDiff } from 'lucide-react';
import type { Thread } from '../../lib/types/thread.ts';
import { isRemoteVantleId } from '../../lib/vantles/vantle.ts';
import { standingInWords } from '../changes/change-names.ts';
import type { Changes } from '../changes/changes.ts';
import { useSelected, useStore } from '../state/store.ts';
import { isAtWork } from '../state/threads.ts';
import { useWorkspace } from '../state/workspace.ts';
import { RenameField } from '../ui/rename-field.tsx';
import { threadEntries } from '../threads/thread-entries.ts';
import { IconButton } from '../ui/icon-button.tsx';
import { Menu } from '../ui/menu.tsx';
import { useAnswer } from '../ui/use-answer.ts';
import { useKeys } from '../ui/use-keys.ts';
import { RestingFigures } from './figures.tsx';
import { useCurrentThread } from './use-current-thread.ts';
import { Slot } from '../ui/slot.tsx';

export function ConversationHead() {
  const workspace = useWorkspace();
  const thread = useCurrentThread();
  const { editing } = workspace.navigation;
  const edited = useStore(editing);
  const conversation = useStore(workspace.open)?.conversation;
  // Without a thread the bar is still drawn, only empty.
  if (!thread) return <header className="bar head-talk" />;
  const rename = () => editing.set({ kind: 'rename', id: thread.id });
  // The id is compared because the store is shared: an edit of some other thread must not turn
  // this title into a field.
  if (edited?.id === thread.id) {
    return (
      <header className="bar head-talk">
        <div className="col">
          <RenameField
            title={thread.title}
            onDone={(title) => {
              // The field closes first, whatever came of it. An empty title or the old one is not
              // sent on.
              editing.set(null);
              if (title && title !== thread.title) void workspace.threads.rename(thread, title);
            }}
          />
        </div>
      </header>
    );
  }
  return (
    <header className="bar head-talk">
      <div className="col">
        <h1 className="cut" title={thread.title} onDoubleClick={rename}>
          {thread.title}
        </h1>
        <Slot name="ThreadHead" props={{ thread }} />
        <WayBack thread={thread} />
        <span className="push" />
        {!isAtWork(thread) && conversation && <RestingFigures thread={thread} conversation={conversation} />}
        <DockButton />
        <Menu
          entries={() => threadEntries(workspace, thread, rename)}
          trigger={<IconButton label="More" icon={Ellipsis} />}
        />
      </div>
    </header>
  );
}

/** From a copy to the thread it was made of. */
function WayBack({ thread }: { thread: Thread }) {
  const workspace = useWorkspace();
  // The answer is asked for by thread id, so another thread gets its own origin. Until it comes,
  // or for a thread that is no copy, the button is left out.
  const origin = useAnswer(thread.id, () =>
    workspace.api.invoke('thread:forkOrigin', thread.projectId, thread.id),
  )?.value;
  if (!origin) return null;
  const title = `Copied from “${origin.parentTitle}”`;
  return (
    <IconButton
      label={title}
      icon={CornerUpLeft}
      onClick={() => void workspace.openFrom(origin.parentProjectId, origin.parentThreadId)}
    />
  );
}

/** Stands here while the dock is out of sight. */
function DockButton() {
  const { open, navigation } = useWorkspace();
  const keys = useKeys();
  const changes = useStore(open)?.changes;
  // With the dock open the button isn't removed but gets the class only-narrow, which leaves it to
  // the stylesheet when to show it.
  const hidden = useSelected(navigation.place, (place) => place.dock === null);
  return (
    changes && (
      <button
        type="button"
        className={hidden ? 'quiet' : 'quiet only-narrow'}
        title={`Show the changes  ${keys('toggle-dock')}`}
        onClick={() => navigation.openDock('changes')}
      >
        <FileDiff className="i" />
        <ChangedFilesCount changes={changes} />
      </button>
    )
  );
}

/**
 * Gives the button its words. The second argument is true only for a thread on this machine with
 * no unattributed changes; either exception alone makes it false.
 */
function ChangedFilesCount({ changes }: { changes: Changes }) {
  // What changed on another machine is not followed.
  const isElsewhere = isRemoteVantleId(useCurrentThread()?.settings?.vantleId);
  const hasUnattributed = useStore(changes.hasUnattributed);
  return useSelected(changes.turns, (turns) => standingInWords(turns, !isElsewhere && !hasUnattributed));
}
