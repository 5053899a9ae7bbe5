/*
 * Opens the menus for a new tab, a selection, one tab, a group and the browser's icon, and carries
 * out what was picked. Apart from the group's menu, each is shown through an api call whose answer
 * may be empty, which means that nothing is done. The group's menu is a list of entries that the
 * caller draws. What was picked ends in calls on the tab list, the library, the side windows or
 * the api. Moving one tab and moving a selection share `moveTabs`, and the closing of several tabs
 * shares `closeWhere`.
 */
import { normalizeBrowserLibraryUrl } from '../../lib/browser/addresses.ts';
import { MAX_BROWSER_TAB_GROUPS } from '../../lib/browser/library.ts';
import type { BrowserTabAction, BrowserTabSelectionChoice } from '../../lib/types/browser/browser-chrome.ts';
import type { GlobalBrowserTabGroup } from '../../lib/types/browser/browser-library.ts';
import type { NamedChoice } from '../../lib/types/browser/browser.ts';
import { GLOBAL_BROWSER_PROJECT_ID } from '../../lib/types/thread.ts';
import { browserNewsOf } from '../browser/browser-news.ts';
import { GLOBAL_BROWSER, globalTabListOf } from '../browser/kept-list.ts';
import type { TabList } from '../browser/tab-list.ts';
import type { Tab } from '../browser/tab-row.ts';
import type { Workspace } from '../state/workspace.ts';
import type { MenuEntry } from '../ui/menu.tsx';
import { askFirst, askForName, askForNewGroup, editingOf } from './editing.ts';
import { changeGroup, frontOf, globalTabsOf, ungroup } from './global-tabs.ts';
import { bookmarkOf, libraryOf } from './library.ts';
import { sideWindowsOf } from './side-windows.ts';

type At = [x: number, y: number];

/**
 * Groups and boxes are cut down to id and name, so their other fields don't travel with the menu's
 * input.
 */
function choicesOf(workspace: Workspace): { groups: NamedChoice[]; boxes: NamedChoice[] } {
  const { groups, boxes } = globalTabsOf(workspace).now;
  const named = ({ id, name }: NamedChoice): NamedChoice => ({ id, name });
  return { groups: groups.map(named), boxes: boxes.map(named) };
}

export async function showNewTabMenu(workspace: Workspace, at: At): Promise<void> {
  const tabs = globalTabsOf(workspace);
  const front = frontOf(tabs);
  const input = {
    ...choicesOf(workspace),
    groupId: null,
    boxId: tabs.now.defaultBoxId,
    anchored: front !== undefined,
  };
  const choice = await workspace.api.invoke('browser:newTabMenu', input, ...at);
  // A 'new' choice brings its own group and box. Any other one opens beside the front tab and
  // takes over that tab's group and box, so it needs the `front` read before the menu opened;
  // `anchored` tells the menu whether there is one.
  if (choice?.action === 'new') tabs.open({ ...GLOBAL_BROWSER, groupId: choice.groupId, boxId: choice.boxId });
  else if (choice && front)
    tabs.open(
      { ...GLOBAL_BROWSER, groupId: front.groupId, boxId: front.boxId },
      { besideId: front.tabId, before: choice.action === 'before' },
    );
}

export async function showSelectionMenu(workspace: Workspace, tabIds: readonly string[], at: At): Promise<void> {
  const choices = choicesOf(workspace);
  // `canCreateGroup` turns false as soon as the number of groups equals the maximum; with one
  // group fewer it is still true.
  const input = {
    ...choices,
    selectedCount: tabIds.length,
    canCreateGroup: choices.groups.length < MAX_BROWSER_TAB_GROUPS,
  };
  const choice = await workspace.api.invoke('browser:tabSelectionMenu', input, ...at);
  if (choice) await moveTabs(workspace, tabIds, choice);
}

/** One after the other: only the tab in front can ask about unsaved work. */
async function moveTabs(
  workspace: Workspace,
  tabIds: readonly string[],
  choice: BrowserTabSelectionChoice,
): Promise<void> {
  const tabs = globalTabsOf(workspace);
  // The ids go on as a whole, since one group is made for them together; the loop below handles
  // the other two choices tab by tab.
  if (choice.action === 'createGroup') return askForNewGroup(workspace, tabIds);
  for (const id of tabIds) {
    if (choice.action === 'moveToGroup') tabs.change(id, { groupId: choice.groupId });
    else await tabs.reopenInBox(id, choice.boxId);
  }
}

export async function showTabMenu(workspace: Workspace, tab: Tab, at: At): Promise<void> {
  const { api } = workspace;
  const [tabs, library] = [globalTabsOf(workspace), libraryOf(workspace)];
  // Read before the menu opens, so the actions below work with the values the menu was built from.
  // If the tab was pinned then, togglePin unpins it.
  const { tabId: id, url, title, groupId, boxId, pinned } = tab;
  // A tab without a state counts as hibernated in the input, and toggleMute then sends true,
  // because its `muted` is undefined.
  const state = browserNewsOf(workspace).states.get().get(id);
  const input = {
    ...choicesOf(workspace),
    tabId: id,
    title,
    url,
    groupId,
    boxId,
    pinned,
    bookmarkAvailable: normalizeBrowserLibraryUrl(url) !== null,
    bookmarked: bookmarkOf(library.bookmarks.store.get(), tab) !== undefined,
    hibernated: !state,
    active: frontOf(tabs) === tab,
    canReopenClosedTab: tabs.lastClosed(GLOBAL_BROWSER_PROJECT_ID) !== undefined,
    threadScoped: false,
  };
  const choice = await api.invoke('browser:tabMenu', input, ...at);
  if (!choice) return;
  // These three choices can carry a target and are shared with the selection menu, so they leave
  // here with a list of one id. What remains is a plain action name, and the Record type demands
  // an entry for each of those.
  if (choice.action === 'moveToGroup' || choice.action === 'createGroup' || choice.action === 'reopenInBox')
    return moveTabs(workspace, [id], choice);
  const actions: Record<BrowserTabAction, () => unknown> = {
    reload: () => api.invoke('browser:runShortcut', id, 'reload'),
    duplicate: () => tabs.open({ ...GLOBAL_BROWSER, url, title, groupId, boxId }, { besideId: id }),
    moveToSide: () => sideWindowsOf(workspace).moveTabHere(id, url),
    // `pinnedAt` has to change together with `pinned`: the present time when pinning, null when
    // unpinning.
    togglePin: () => tabs.change(id, { pinned: !pinned, pinnedAt: pinned ? null : Date.now() }),
    toggleMute: () => api.invoke('browser:setMuted', id, !state?.muted),
    hibernate: () => tabs.hibernate([id]),
    toggleBookmark: () => library.toggleBookmark(tab),
    edit: () =>
      askForName(workspace, {
        title: 'Name and icon',
        now: { ...tab, name: tab.customTitle ?? '' },
        maxLength: 120,
        mayBeEmpty: true,
        // An emptied field is stored as null, not as an empty string, and matches `customTitle ??
        // ''` on the way in. The remaining fields of the answer are the look, written in the same
        // change.
        save: ({ name, ...appearance }) => tabs.change(id, { customTitle: name || null, ...appearance }),
      }),
    note: () => editingOf(workspace).set({ kind: 'note', tabId: id }),
    close: () => tabs.close(id),
    // Pinned tabs stay open, as does the one the menu belongs to.
    closeOthers: () => closeWhere(tabs, (each) => each.tabId !== id && !each.pinned),
    reopenClosed: () => tabs.reopen(GLOBAL_BROWSER_PROJECT_ID),
  };
  // Awaited so that a failed action rejects this function too and reaches the caller's
  // `notices.attempt`.
  await actions[choice.action]();
}

/**
 * The ids are collected from the present list before the one call to `close`, so tabs that vanish
 * during closing don't disturb the filter.
 */
const closeWhere = (tabs: TabList, matches: (tab: Tab) => boolean): Promise<void> =>
  tabs.close(...tabs.now.tabs.filter(matches).map(({ tabId }) => tabId));

export function groupMenu(workspace: Workspace, group: GlobalBrowserTabGroup): MenuEntry[] {
  const tabs = globalTabsOf(workspace);
  const { id, pinned } = group;
  // Closing comes before ungrouping. `tabs.now` is read again after the wait: if two of three tabs
  // were closed and one stayed, the group is kept for it.
  const closeAll = async (): Promise<void> => {
    await closeWhere(tabs, (tab) => tab.groupId === id);
    // The reader may have stayed with a page.
    if (!tabs.now.tabs.some((tab) => tab.groupId === id)) ungroup(tabs, id);
  };
  // Label and action of the pin entry use the same `pinned`, so they agree as long as the entries
  // are built anew for each group state.
  return [
    { label: 'New tab in this group', run: () => tabs.open({ ...GLOBAL_BROWSER, groupId: id }) },
    {
      label: 'Name and icon…',
      run: () =>
        askForName(workspace, { title: 'Name and icon', now: group, save: (named) => changeGroup(tabs, id, named) }),
    },
    { label: pinned ? 'Unpin' : 'Pin', run: () => changeGroup(tabs, id, { pinned: !pinned }) },
    { label: 'Ungroup', apart: true, run: () => ungroup(tabs, id) },
    { label: 'Close the group', run: () => void closeAll() },
  ];
}

/** Of the browser's icon in the footer. */
export async function showRailMenu(workspace: Workspace, at: At): Promise<void> {
  const { api, navigation } = workspace;
  const tabs = globalTabsOf(workspace);
  // The tab list's `reading.tried` is awaited along with the answer, because closing and
  // hibernating below go through `tabs.now`. If either promise rejects, nothing is done.
  const [choice] = await Promise.all([api.invoke('browser:railMenu', ...at), globalTabListOf(workspace).reading.tried]);
  if (choice?.action === 'downloads') navigation.openPage('browser', 'downloads');
  if (choice?.action === 'closeAllTabs') await closeWhere(tabs, () => true);
  if (choice?.action === 'clearData') askToClearBrowser(workspace);
  if (choice?.action !== 'closeBrowser') return;
  // The place is looked up when this runs, not when the menu opened, so a sheet the reader has
  // since changed to is left open.
  const leave = (): void => {
    const { sheet } = navigation.place.get();
    if (sheet?.kind === 'page' && sheet.page === 'browser') navigation.closeSheet();
  };
  await tabs.hibernate(
    tabs.now.tabs.map(({ tabId }) => tabId),
    leave,
  );
}

export function askToClearBrowser(workspace: Workspace): void {
  const { api, notices } = workspace;
  const tell = (kind: 'runs' | 'info', message: string): void => notices.add({ id: 'clear-browser', kind, message });
  askFirst(
    workspace,
    'Clear',
    'Clear cookies and site data?',
    'You are signed out of every site, in the global browser and in all boxes. The browsers of your projects keep their own.',
    async () => {
      // Each box that is in use needs a moment.
      tell('runs', 'Cookies and site data are being cleared.');
      // Both notices carry the id 'clear-browser'. On failure the one that says it runs is
      // dismissed by that id, or it would stay, and the error is passed on to whoever runs this
      // action.
      try {
        await api.invoke('browser:clearSiteData', GLOBAL_BROWSER_PROJECT_ID, ['cookies', 'site-data']);
      } catch (error) {
        notices.dismiss('clear-browser');
        throw error;
      }
      tell('info', 'Cookies and site data are cleared.');
    },
  );
}
