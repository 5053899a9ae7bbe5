/*
 * Draws a project's browser in the dock: tab strip, toolbar and the page of the tab at the front.
 * The rows come from the list that dockTabsOf holds, and the live state of the front tab comes
 * from useTabState. Clicks and keys change that list or call the main process, and the changed
 * list renders the panel again. Threads of one project therefore see the same tabs, while the
 * thread's id goes along when a tab is opened or an address is entered.
 */
import { Ellipsis } from 'lucide-react';
import { useEffect } from 'react';
import { EXTENSIONS_PAGE } from '../extensions/extension-actions.ts';
import { ExtensionButtons } from '../extensions/extension-buttons.tsx';
import { WithExtensionWindows } from '../extensions/extension-windows.tsx';
import type { DockProps } from '../feature.ts';
import { addressOfPage } from '../files/open-in-browser.ts';
import { placeOfThread } from '../state/file-place.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { IconButton } from '../ui/icon-button.tsx';
import { Menu, type MenuEntry } from '../ui/menu.tsx';
import { Stage } from '../ui/patterns/stage.tsx';
import { AgentLine } from './agent/agent-line.tsx';
import { dockTabsOf } from './dock-tabs.ts';
import { BoxPick, DownloadsButton } from './jar-controls.tsx';
import { PageControls } from './page-controls.tsx';
import { pageEntries } from './page-entries.ts';
import { TabPage } from './tab-page.tsx';
import { useTabState } from './tab-row.ts';
import { TabStrip } from './tab-strip.tsx';
import { Playback } from '../studio/playback.tsx';
import { PageTools } from '../studio/page-tools.tsx';
import { useBrowserKeys } from './use-browser-keys.ts';
import './browser.css';

/** The browser of the thread's project. */
export function BrowserPanel({ thread }: DockProps) {
  const { id: threadId, projectId } = thread;
  const workspace = useWorkspace();
  const { api, notices, navigation } = workspace;
  const tabs = dockTabsOf(workspace);
  // The result isn't used. The subscription renders the panel again when the list changes, which
  // the plain reads of tabsOf and front below would not do by themselves.
  useStore(tabs.list.store);
  const rows = tabs.tabsOf(projectId);
  const row = tabs.front(projectId);
  // Without a front tab, row and state are both undefined, so each part below has to cope with an
  // empty browser.
  const state = useTabState(row?.tabId);
  useBrowserKeys({ tabs, rowId: row?.tabId, tabId: row?.tabId, area: '.dock *, .head-dock *' });
  // Whoever opens an empty browser wants to type an address. One that comes along with its thread, or that the arrows pass on
  // the way to another tab, leaves the keyboard alone.
  useEffect(() => {
    // Both must hold: the dock was asked to take the focus, and the focus is still on a tab of a
    // strip. If the user is already typing elsewhere, the address doesn't take the keyboard away.
    const isOpened = navigation.dockFocus.get() && document.activeElement?.matches('[role=tab]');
    // A front tab without an address counts as empty, just as no tab at all does.
    if (isOpened && !tabs.front(projectId)?.url) tabs.wantAddress();
  }, [tabs, projectId, navigation]);

  // Only puts the question; nothing is cleared until the user confirms, when run calls the main
  // process for the whole project, not just for the front tab.
  const askToClear = (): void =>
    workspace.asked.set({
      title: 'Clear this browser?',
      text: 'Its sign-ins, site data and permissions go, and its downloads stop. Boxes stay as they are.',
      confirm: 'Clear',
      run: () => void notices.attempt(() => api.invoke('browser:clearProjectData', projectId)),
    });
  // A function rather than a list, so that the entries can be worked out when they are asked for,
  // with lastClosed as it is then.
  const more = (): MenuEntry[] => [
    { label: 'Reopen the closed tab', disabled: !tabs.lastClosed(projectId), run: () => tabs.reopen(projectId) },
    ...pageEntries(workspace, row?.tabId),
    { label: 'Extensions', run: () => navigation.openPage(EXTENSIONS_PAGE) },
    { label: 'Clear this browser…', run: askToClear },
  ];

  // The tab's id is the key of Playback and TabPage, so another tab gets fresh components and no
  // local state of the one before. A tab opened from an extension button takes over the box of the
  // current row and is placed beside it.
  return (
    <Stage
      strip={
        <TabStrip
          rows={rows}
          active={row}
          onActivate={({ tabId }) => tabs.activate(tabId)}
          onClose={({ tabId }) => void tabs.close(tabId)}
          onNew={() => tabs.open({ projectId, threadId })}
        />
      }
      timeline={state?.composition && <Playback key={state.tabId} tabId={state.tabId} thread={thread} />}
      line={row?.url && <AgentLine row={row} thread={thread} />}
      toolbar={
        <>
          <PageControls
            row={row}
            addressWanted={tabs.addressWanted}
            findPage={(name) => addressOfPage(workspace, placeOfThread(thread), name)}
            onGo={(url) => tabs.go({ projectId, threadId }, url)}
          />
          <PageTools row={row} thread={thread} />
          {row && (
            <ExtensionButtons
              row={row}
              onOpen={(url) => tabs.open({ projectId, threadId, boxId: row.boxId, url }, { besideId: row.tabId })}
            />
          )}
          {row && <BoxPick row={row} onPick={(boxId) => void tabs.reopenInBox(row.tabId, boxId)} />}
          <DownloadsButton projectId={projectId} />
          <Menu entries={more} trigger={<IconButton label="More" icon={Ellipsis} />} />
        </>
      }
    >
      <WithExtensionWindows tabId={row?.tabId}>
        <TabPage key={row?.tabId} row={row} />
      </WithExtensionWindows>
    </Stage>
  );
}
