import type { GlobalBrowserTabGroup } from '../../lib/types/browser/browser-library.ts';
import { GLOBAL_BROWSER_PROJECT_ID } from '../../lib/types/thread.ts';
import { browserNewsOf } from '../browser/browser-news.ts';
import { dockTabsOf } from '../browser/dock-tabs.ts';
import { globalTabListOf, type BrowserRows } from '../browser/kept-list.ts';
import { putTab, TabList } from '../browser/tab-list.ts';
import type { Tab } from '../browser/tab-row.ts';
import { perWorkspace } from '../state/per-workspace.ts';
import type { Workspace } from '../state/workspace.ts';
import { changed, libraryOf } from './library.ts';

/** The tabs of the global browser. */
export const globalTabsOf = perWorkspace((workspace) => {
  const tabs = new TabList(workspace, globalTabListOf(workspace));
  followVisits(workspace, tabs);
  return tabs;
});

export const frontOf = (tabs: TabList): Tab | undefined => tabs.front(GLOBAL_BROWSER_PROJECT_ID);

export interface TabSection {
  group?: GlobalBrowserTabGroup;
  tabs: Tab[];
}

/** As they stand in the pane: what is pinned, then the loose tabs, then the other groups. */
export function sectionsOf({ tabs, groups }: BrowserRows): TabSection[] {
  const loose = tabs.filter(({ groupId }) => groupId === null);
  const grouped = groups.map((group) => ({
    group,
    tabs: tabs
      .filter(({ groupId }) => groupId === group.id)
      .toSorted((one, other) => Number(other.pinned) - Number(one.pinned)),
  }));
  return [
    { tabs: loose.filter(({ pinned }) => pinned) },
    ...grouped.filter(({ group }) => group.pinned),
    { tabs: loose.filter(({ pinned }) => !pinned) },
    ...grouped.filter(({ group }) => !group.pinned),
  ];
}

/** It joins the group of its new neighbour, and is pinned if that is. Beside a group's own line it comes first in it. */
export function moveTab({ list }: TabList, tabId: string, besideId: string, after: boolean): void {
  list.change(({ tabs, groups }) => {
    const group = groups.find(({ id }) => id === besideId);
    const tab = tabs.find((each) => each.tabId === tabId);
    const beside = tabs.find((each) => (group ? each.groupId === group.id : each.tabId === besideId));
    if (!tab) return undefined;
    const { pinned = false, pinnedAt = null } = (!group && beside) || {};
    const moved = { ...tab, groupId: group?.id ?? beside?.groupId ?? null, pinned, pinnedAt };
    return { tabs: putTab(tabs, moved, beside?.tabId, after && !group) };
  });
}

export function changeGroup({ list }: TabList, id: string, change: Partial<GlobalBrowserTabGroup>): void {
  list.change(({ groups }) => ({ groups: changed(groups, id, change) }));
}

/** Its tabs stay. */
export function ungroup({ list }: TabList, id: string): void {
  list.change(({ tabs, groups }) => ({
    groups: groups.filter((group) => group.id !== id),
    tabs: tabs.map((tab) => (tab.groupId === id ? { ...tab, groupId: null } : tab)),
  }));
}

/** With its tabs here and in the dock, its history and its bookmarks. It stays listed if its data could not be removed. */
export async function deleteBox(workspace: Workspace, boxId: string): Promise<void> {
  const tabs = globalTabsOf(workspace);
  for (const each of [tabs, dockTabsOf(workspace)]) each.forget((tab) => tab.boxId === boxId);
  await workspace.api.invoke('browser:forgetBox', GLOBAL_BROWSER_PROJECT_ID, boxId);
  libraryOf(workspace).forgetBox(boxId);
  tabs.list.change(({ boxes, defaultBoxId }) => ({
    boxes: boxes.filter(({ id }) => id !== boxId),
    defaultBoxId: defaultBoxId === boxId ? null : defaultBoxId,
  }));
}

/** Tells the history of each page that a tab comes to. */
function followVisits(workspace: Workspace, tabs: TabList): void {
  const { states } = browserNewsOf(workspace);
  /** By tab: what the history was last told. */
  const noted = new Map<string, { url: string; title: string }>();
  states.subscribe(() => {
    for (const tabId of noted.keys()) if (!states.get().has(tabId)) noted.delete(tabId);
    for (const state of states.get().values()) {
      const { tabId, url, title } = state;
      const before = noted.get(tabId);
      if (!url || state.loading || state.loadError || (before?.url === url && before.title === title)) continue;
      if (!tabs.find(tabId)) continue;
      noted.set(tabId, { url, title });
      void libraryOf(workspace).notePage(state, before?.url !== url);
    }
  });
}
