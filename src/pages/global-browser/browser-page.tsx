/*
 * Lays out the global browser: the tabs on one side, the assistant on the other, and between them
 * a sheet or the front tab. The subject serves two ends: the name of a sheet puts that sheet in
 * the middle, while another value is taken for the id of a thread and leads to the tab that owns
 * it. Until the list of tabs is read, a waiting line stands in the middle and both sides stay
 * empty. `TabStage` adds the toolbar and the keys, and some of these act on a peeked tab instead
 * of the front one.
 */
import { ChevronDown, MessageSquare, PanelLeft, Star } from 'lucide-react';
import { useEffect, useEffectEvent, type FC } from 'react';
import { normalizeBrowserLibraryUrl } from '../../lib/browser/addresses.ts';
import { GLOBAL_BROWSER_PROJECT_ID } from '../../lib/types/thread.ts';
import { DownloadsButton } from '../browser/jar-controls.tsx';
import { GLOBAL_BROWSER, globalTabListOf, useBoxes } from '../browser/kept-list.ts';
import { PageControls } from '../browser/page-controls.tsx';
import { pageEntries } from '../browser/page-entries.ts';
import { TabPage } from '../browser/tab-page.tsx';
import type { Tab } from '../browser/tab-row.ts';
import { stepAmong, useBrowserKeys } from '../browser/use-browser-keys.ts';
import { EXTENSIONS_PAGE } from '../extensions/extension-actions.ts';
import { ExtensionButtons } from '../extensions/extension-buttons.tsx';
import { WithExtensionWindows } from '../extensions/extension-windows.tsx';
import type { SubjectProps } from '../feature.ts';
import { useSelected, useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { Frame, Page } from '../ui/patterns/frame.tsx';
import { IconButton } from '../ui/icon-button.tsx';
import { Menu, type MenuEntry } from '../ui/menu.tsx';
import { Stage } from '../ui/patterns/stage.tsx';
import { UntilRead } from '../ui/until-read.tsx';
import { useKept } from '../ui/use-kept.ts';
import { PageExit } from '../views/page-exit.tsx';
import { Assistant, beginConversation } from './assistant.tsx';
import { EditingDialog } from './editing-dialog.tsx';
import { askForNewBox } from './editing.ts';
import { frontOf, globalTabsOf, sectionsOf } from './global-tabs.ts';
import { BoxesSheet, DownloadsSheet } from './jar-sheets.tsx';
import { BookmarksSheet, HistorySheet, MoreMenu, NewTab } from './library-sheets.tsx';
import { bookmarkOf, libraryOf } from './library.ts';
import { WithSideWindows } from './side-panel.tsx';
import { sideWindowsOf } from './side-windows.ts';
import { TabPane } from './tab-pane.tsx';
import '../browser/browser.css';
import './global-browser.css';

/** What can stand in the page's place, by the subject that opens it. */
const SHEETS: Readonly<Record<string, FC>> = {
  history: HistorySheet,
  bookmarks: BookmarksSheet,
  downloads: DownloadsSheet,
  boxes: BoxesSheet,
};

/** Its subject is one of the sheets, or the thread of a tab's assistant. */
export function BrowserPage({ subject }: SubjectProps) {
  const workspace = useWorkspace();
  const tabs = globalTabsOf(workspace);
  // Subscribing here draws the page, and with it `TabStage`, again when the list changes. It is
  // also the sign that the list has been read: the panes and the search for a thread's tab wait
  // for it.
  const list = useStore(tabs.list.store);
  const [pane, setPane] = useKept('browser-pane', ['stands', 'floats'], 'stands');
  const [side, setSide] = useKept('browser-assistant', ['closed', 'open'], 'closed');
  const tab = frontOf(tabs);
  // 'history' finds `HistorySheet`; no subject, or a thread's id, finds nothing, and the tabs are
  // shown.
  const Sheet = SHEETS[subject ?? ''];
  // As an effect event it sees the current tabs without being a dependency. The effect below
  // therefore runs when the sought id changes, not whenever the tabs do; otherwise each switch of
  // tab would pull the user back to the thread's owner.
  const showConversation = useEffectEvent((threadId: string) => {
    const owner = tabs.now.tabs.find(({ assistantThreadId }) => assistantThreadId === threadId);
    // It has outlived its tab.
    if (!owner) return workspace.navigation.openThread(threadId);
    setSide('open');
    tabs.activate(owner.tabId);
  });
  // Waits for the list, because before it is read no tab could be found as the owner and the
  // thread would be opened on its own by mistake.
  const soughtThreadId = list && !Sheet ? subject : undefined;
  useEffect(() => {
    if (soughtThreadId) showConversation(soughtThreadId);
  }, [soughtThreadId]);
  const toggleAssistant = (): void => {
    setSide(side === 'open' ? 'closed' : 'open');
    // `side` still has the value of this drawing, even after `setSide`, so 'closed' means that the
    // assistant is just being opened. Closing it starts nothing, nor does opening it on a tab that
    // already has a thread.
    if (side === 'closed' && tab && !tab.assistantThreadId)
      void workspace.notices.attempt(() => beginConversation(workspace, tab));
  };
  const actions = (
    <>
      <IconButton
        label="Keep the tabs in view"
        icon={PanelLeft}
        title="Keep the tabs in view; otherwise they come out at the left edge"
        aria-pressed={pane === 'stands'}
        onClick={() => setPane(pane === 'stands' ? 'floats' : 'stands')}
      />
      <button type="button" className="quiet" aria-pressed={side === 'open'} onClick={toggleAssistant}>
        <MessageSquare className="i" />
        Assistant
      </button>
    </>
  );
  return (
    <Page title="Browser" back>
      <Frame
        actions={actions}
        pane={list && <TabPane list={list} floats={pane === 'floats'} />}
        paneLabel="Tabs"
        side={list && side === 'open' && <Assistant tab={tab} />}
      >
        {!list ? (
          <UntilRead read={globalTabListOf(workspace).reading.attempt}>Opening your tabs</UntilRead>
        ) : Sheet ? (
          <Sheet />
        ) : (
          <TabStage tab={tab} />
        )}
      </Frame>
      <EditingDialog />
    </Page>
  );
}

function TabStage({ tab }: { tab: Tab | undefined }) {
  const workspace = useWorkspace();
  const { navigation } = workspace;
  const tabs = globalTabsOf(workspace);
  const windows = sideWindowsOf(workspace);
  // A peeked tab goes before the front one. With A in front and B peeked, the keys get B as
  // `tabId` and A as `rowId`, and the menu's page entries are those of B, while the toolbar keeps
  // to A.
  const frontId = useStore(windows.peek)?.tabId ?? tab?.tabId;
  // The selector takes in what lies in the frame or the wide head, but leaves out the assistant
  // and all inside it, where the user is writing to a conversation.
  useBrowserKeys({
    tabs,
    rowId: tab?.tabId,
    tabId: frontId,
    area: ':is(.frame, .head-wide) :not(.tab-assistant, .tab-assistant *)',
    onSwitch: (by) => {
      // The sections are flattened into one row in their order, so a step can go from the last tab
      // of one into the first of the next. Tabs and front are read at the key press, not when the
      // stage was drawn.
      const next = stepAmong(
        sectionsOf(tabs.now).flatMap((section) => section.tabs),
        frontOf(tabs),
        by,
      );
      if (next) tabs.activate(next.tabId);
    },
  });
  // Whoever opens an empty browser wants to type an address.
  useEffect(() => {
    // Depends on `tabs` alone, so it runs when the stage appears and not at a switch of tab.
    // Coming back from a sheet mounts the stage anew and counts as opening. No tab at all is
    // treated like a tab without an address.
    if (!frontOf(tabs)?.url) tabs.wantAddress();
  }, [tabs]);
  const go = (url: string): void => {
    // The peek goes first; left open, it would still be the tab that the keys and the page entries
    // act on after the new address is under way.
    windows.closePeek();
    tabs.go(GLOBAL_BROWSER, url);
  };
  // A function, so that the last closed tab and the page's entries are looked up when the menu is
  // built, not when the toolbar is drawn.
  const more = (): MenuEntry[] => [
    ...['History', 'Bookmarks', 'Downloads', 'Boxes'].map((label) => ({
      label,
      // The label in lower case must be a key of `SHEETS`: 'Boxes' gives 'boxes'. A label without
      // a sheet would be taken for the id of a thread.
      run: () => navigation.openPage('browser', label.toLowerCase()),
    })),
    { label: 'Extensions', run: () => navigation.openPage(EXTENSIONS_PAGE) },
    {
      label: 'Reopen the closed tab',
      apart: true,
      disabled: !tabs.lastClosed(GLOBAL_BROWSER_PROJECT_ID),
      run: () => tabs.reopen(GLOBAL_BROWSER_PROJECT_ID),
    },
    ...pageEntries(workspace, frontId),
    { label: 'Settings', run: () => navigation.openSettings('general', 'Search engine') },
  ];
  // A page opened from an extension button stays in the box of the tab and lands beside it.
  // `TabPage` is keyed by tab, so no state passes from one tab to another. For a new tab, null is
  // a box choice of its own ("No box"), which is why the default box is used only where there is
  // no tab, and not wherever the box is null.
  return (
    <Stage
      toolbar={
        <>
          <PageControls row={tab} addressWanted={tabs.addressWanted} onGo={go} />
          <PageExit />
          {tab && <BoxOfTab tab={tab} />}
          {tab && <BookmarkStar tab={tab} />}
          {tab && (
            <ExtensionButtons
              row={tab}
              onOpen={(url) => tabs.open({ ...GLOBAL_BROWSER, url, boxId: tab.boxId }, { besideId: tab.tabId })}
            />
          )}
          <DownloadsButton projectId={GLOBAL_BROWSER_PROJECT_ID} />
          <MoreMenu label="More" entries={more} />
        </>
      }
    >
      <WithSideWindows tabId={tab?.tabId}>
        <WithExtensionWindows tabId={tab?.tabId}>
          {tab?.url ? (
            <TabPage key={tab.tabId} row={tab} />
          ) : (
            <NewTab boxId={tab ? tab.boxId : tabs.now.defaultBoxId} />
          )}
        </WithExtensionWindows>
      </WithSideWindows>
    </Stage>
  );
}

function BoxOfTab({ tab }: { tab: Tab }) {
  const workspace = useWorkspace();
  const boxes = useBoxes();
  const reopenIn = (boxId: string | null): void => void globalTabsOf(workspace).reopenInBox(tab.tabId, boxId);
  // The place in the list serves as key, since "No box" has a null id and two boxes may share a
  // name. Null equals the box of a tab that has none, so "No box" is then the checked entry. A new
  // box is made first, and `reopenIn` then gets its id.
  const entries = (): MenuEntry[] => [
    ...[{ id: null, name: 'No box' }, ...boxes].map(({ id, name }, key) => ({
      key,
      label: name,
      checked: id === tab.boxId,
      run: () => reopenIn(id),
    })),
    { label: 'New box…', apart: true, run: () => askForNewBox(workspace, reopenIn) },
  ];
  // A box named "Work" reads "Work box". No box, or an id that is no longer in the list, reads "No
  // box".
  const trigger = (
    <button type="button" className="pick">
      <b>{boxes.find(({ id }) => id === tab.boxId)?.name ?? 'No'}</b> box
      <ChevronDown className="i" />
    </button>
  );
  return <Menu entries={entries} trigger={trigger} />;
}

function BookmarkStar({ tab }: { tab: Tab }) {
  const library = libraryOf(useWorkspace());
  const isKept = useSelected(library.bookmarks.store, (list) => bookmarkOf(list, tab) !== undefined);
  // The star can't be pressed where the address has no normalized form, because there would be
  // nothing to keep it under.
  return (
    <button
      type="button"
      className="icon"
      aria-label="Bookmark"
      title={isKept ? 'Remove the bookmark' : 'Bookmark this page'}
      aria-pressed={isKept}
      disabled={normalizeBrowserLibraryUrl(tab.url) === null}
      onClick={() => library.toggleBookmark(tab)}
    >
      <Star className="i" style={{ fill: isKept ? 'currentColor' : 'none' }} />
    </button>
  );
}
