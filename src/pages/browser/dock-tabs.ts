/*
 * Keeps the rows of all projects' dock tabs in one store and mirrors them to local storage. The
 * rows are read back once, when the list is made; from then on each change of the store is written
 * out. The list also follows the known projects: pages of a project that is no longer listed are
 * ended, and its rows are either put to rest or dropped.
 */
import { HIDDEN_CONTAINER_PROJECT_IDS } from '../../lib/types/thread.ts';
import { isRecord } from '../../lib/validation.ts';
import type { DockPart } from '../feature.ts';
import { perWorkspace } from '../state/per-workspace.ts';
import { Store } from '../state/store.ts';
import type { Workspace } from '../state/workspace.ts';
import { browserNewsOf, DOCK_TABS_KEY } from './browser-news.ts';
import { NO_TABS, type BrowserRows } from './kept-list.ts';
import { TabList } from './tab-list.ts';
import { canReturn, nameOfTab, NEW_TAB, type TabRow } from './tab-row.ts';

/** The rows of all projects share the page's storage. */
const MAX_KEPT_ICON_LENGTH = 20_000;

/** The tabs of each project's browser, which its threads share. */
export const dockTabsOf = perWorkspace((workspace) => {
  // Read synchronously, so the list has its rows from the start and needs no loading step.
  const store = new Store<BrowserRows | null>(keptRows());
  const tabs = new TabList(workspace, {
    store,
    // A change returns only the fields that differ, and they are laid over the current ones.
    change: (change) => store.update((now) => now && { ...now, ...change(now) }),
  });
  store.subscribe(() => keep(tabs.now));
  // Runs at each change of the project list and once right away, because the list may have been
  // read before this subscription.
  const follow = (): void => void workspace.notices.attempt(() => followProjects(workspace, tabs));
  workspace.projects.list.subscribe(follow);
  follow();
  return tabs;
});

/**
 * One part for each tab of the project. The front tab is found by identity, so front has to return
 * the same row object that tabsOf lists.
 */
export function dockPartsOf(workspace: Workspace, projectId: string): DockPart[] {
  const tabs = dockTabsOf(workspace);
  return tabs.tabsOf(projectId).map((tab) => ({
    id: tab.tabId,
    name: nameOfTab(tab),
    isShown: tab === tabs.front(projectId),
    show: () => tabs.activate(tab.tabId),
  }));
}

/** An archived project keeps its tabs, and its pages end. One that another instance has deleted may still have pages here. */
async function followProjects(workspace: Workspace, tabs: TabList): Promise<void> {
  const { api, projects } = workspace;
  // Until the list was read, every project would look unknown and its pages could be ended by
  // mistake.
  const listed = projects.list.get();
  if (!listed) return;
  // The hidden containers count as known even when the list lacks them.
  const known = new Set<string>([...HIDDEN_CONTAINER_PROJECT_IDS, ...listed.map(({ id }) => id)]);
  // One round per project, not per tab: with tabs of A, A and B and only A listed, just B is
  // handled.
  for (const id of new Set(tabs.now.tabs.map(({ projectId }) => projectId)).difference(known)) {
    const reason = (await api.invoke('project:get', id)) ? 'hibernated' : 'deleted';
    const hasPages = browserNewsOf(workspace)
      .states.get()
      .values()
      .some(({ projectId }) => projectId === id);
    // Nothing is left to end. Without this, each change of the project list would end the same
    // archived project again.
    if (reason === 'hibernated' && !hasPages) continue;
    // Awaited before the rows change, so a failed call leaves them for the next run.
    await api.invoke('browser:destroyProject', id, reason);
    if (reason === 'deleted') tabs.forget(({ projectId }) => projectId === id);
    else tabs.rest(({ projectId }) => projectId === id);
  }
}

/**
 * Only the stored copy loses a long icon: one of 20,000 characters is kept, one of 20,001 becomes
 * null, and the row in memory stays whole.
 */
function keep({ tabs, active }: BrowserRows): void {
  const rows = tabs.map((tab) => ((tab.favicon?.length ?? 0) > MAX_KEPT_ICON_LENGTH ? { ...tab, favicon: null } : tab));
  localStorage.setItem(DOCK_TABS_KEY, JSON.stringify({ rows, active }));
}

/** A row whose address can't be loaded again, such as a pop-up's blank page, ends with the window. */
function keptRows(): BrowserRows {
  try {
    // With nothing stored this parses to null, which is no record and gives no tabs. Text that
    // doesn't parse ends in the catch with the same result.
    const kept: unknown = JSON.parse(localStorage.getItem(DOCK_TABS_KEY) ?? 'null');
    if (!isRecord(kept) || !Array.isArray(kept['rows']) || !isRecord(kept['active'])) return NO_TABS;
    const { rows, active } = kept as unknown as { rows: TabRow[]; active: Record<string, string> };
    // NEW_TAB comes first, so that a stored row which lacks a field gets its default.
    return { ...NO_TABS, active, tabs: rows.filter(canReturn).map((row) => ({ ...NEW_TAB, ...row })) };
  } catch {
    return NO_TABS;
  }
}
