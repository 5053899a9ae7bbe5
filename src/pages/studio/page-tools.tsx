/*
 * Adds tools to the browser's toolbar for the page in the current tab: picking an element to
 * comment on, and undo and redo for a design's screen. The tab's state decides what appears.
 * Without it nothing is drawn, and the step buttons also need an address that leads to a screen
 * entry. Comments come from the thread's draft and are shown as pins on the page.
 */
import { MessageSquarePlus, Redo2, Undo2 } from 'lucide-react';
import { useEffect } from 'react';
import { designScreenEntryFromUrl } from '../../lib/design/screen-entries.ts';
import type { BrowserTabState } from '../../lib/types/browser/browser.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { useTabState, type TabRow } from '../browser/tab-row.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { IconButton } from '../ui/icon-button.tsx';
import { CommentCard } from './comment-card.tsx';
import { commentingOf } from './commenting.ts';
import { usePageHistory } from './work-history.ts';

/** In the browser's toolbar: pointing at elements, and the steps of a design's screen. */
export function PageTools({ row, thread }: { row: TabRow | undefined; thread: Thread }) {
  const workspace = useWorkspace();
  const commenting = commentingOf(workspace);
  const state = useTabState(row?.tabId);
  const isPicking = useStore(commenting.picking) === row?.tabId;
  const { comments = [] } = useStore(workspace.drafts.of(thread));
  const url = state?.url ?? '';
  const tabId = state?.tabId;
  // Pins belong to a tab and its address, so they are sent again when either changes or when the
  // draft's comments do.
  useEffect(() => {
    if (tabId) void commenting.showPins({ tabId, url }, comments);
  }, [commenting, tabId, url, comments]);
  // A design is preferred to a composition. Its origin helps to turn the address into a screen
  // entry, and its directory tells Steps which history to use.
  const mark = state?.design ?? state?.composition;
  const entry = state && mark && designScreenEntryFromUrl(url, mark.origin);
  // This return has to stay below the hooks, since React needs the same hooks in the same order on
  // every render.
  if (!state) return null;
  const label = isPicking ? 'Stop picking elements' : 'Comment on an element';
  return (
    <>
      {entry && <Steps state={state} directory={mark.directory} entry={entry} />}
      <IconButton
        label={label}
        icon={MessageSquarePlus}
        aria-pressed={isPicking}
        onClick={() => void commenting.pick(state.tabId)}
      />
      <CommentCard thread={thread} tabId={state.tabId} />
    </>
  );
}

function Steps({
  state: { tabId, projectId, threadId },
  directory,
  entry,
}: {
  state: BrowserTabState;
  directory: string;
  entry: string;
}) {
  const { api } = useWorkspace();
  const { history, step } = usePageHistory({ projectId, threadId, directory }, entry);
  // Listens for the keyboard's undo and redo, which take the same step calls as the buttons: -1
  // goes back and 1 goes forward. What api.on returns serves as the effect's cleanup.
  useEffect(
    () =>
      api.on('browser:panelShortcut', (id, target) => {
        // The event names the tab it is meant for, so shortcuts for other tabs are passed over.
        if (id === tabId && target === 'design-undo') void step(-1);
        if (id === tabId && target === 'design-redo') void step(1);
      }),
    [api, tabId, step],
  );
  // Nothing is drawn until the history has arrived, nor for a folder whose history Git keeps.
  if (!history || history.gitBacked) return null;
  return (
    <>
      <IconButton
        label="Undo this screen’s last step"
        icon={Undo2}
        disabled={!history.canUndo}
        onClick={() => void step(-1)}
      />
      <IconButton label="Redo" icon={Redo2} disabled={!history.canRedo} onClick={() => void step(1)} />
    </>
  );
}
