import {
  freshBrowserId,
  isStorableBrowserFavicon,
  MAX_GLOBAL_BROWSER_TABS,
  NO_APPEARANCE,
} from '../../lib/browser/library.ts';
import type {
  GlobalBrowserTab,
  GlobalBrowserTabGroup,
  GlobalBrowserTabsSnapshot,
} from '../../lib/types/browser/browser-library.ts';
import type { BrowserOpenRequest, BrowserPanelTarget } from '../../lib/types/browser/browser.ts';
import { GLOBAL_BROWSER_PROJECT_ID, GLOBAL_BROWSER_THREAD_ID } from '../../lib/types/thread.ts';
import { browserNewsOf } from '../browser/browser-news.ts';
import { dockTabsOf } from '../browser/dock-tabs.ts';
import { globalTabListOf, NO_TABS, type KeptList } from '../browser/kept-list.ts';
import type { TabRow } from '../browser/tab-row.ts';
import { perWorkspace } from '../state/per-workspace.ts';
import { Store } from '../state/store.ts';
import type { Workspace } from '../state/workspace.ts';
import { putBeside } from '../ui/use-line-order.ts';
import { changed, libraryOf } from './library.ts';

const MAX_CLOSED = 20;

export const rowOf = ({ id, boxId, url, title, customTitle, favicon }: GlobalBrowserTab): TabRow => ({
  tabId: id,
  projectId: GLOBAL_BROWSER_PROJECT_ID,
  threadId: GLOBAL_BROWSER_THREAD_ID,
  boxId,
  url,
  title: customTitle ?? title,
  favicon,
});

export interface TabSection {
  group?: GlobalBrowserTabGroup;
  tabs: GlobalBrowserTab[];
}

/** As they stand in the pane: what is pinned, then the loose tabs, then the other groups. */
export function sectionsOf({ tabs, groups }: GlobalBrowserTabsSnapshot): TabSection[] {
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

interface Place {
  besideId?: string | undefined;
  before?: boolean;
  activates?: boolean;
}

export const globalTabsOf = perWorkspace((workspace) => new GlobalTabs(workspace));

/** The tabs of the global browser. One has a page from the time it is first shown until it hibernates. */
class GlobalTabs {
  readonly list: KeptList<GlobalBrowserTabsSnapshot>;
  /** Counts the wishes for the address field. */
  readonly addressWanted = new Store(0);
  readonly #workspace: Workspace;
  #closed: readonly GlobalBrowserTab[] = [];
  /** By tab: what the history was last told. */
  readonly #noted = new Map<string, { url: string; title: string }>();

  constructor(workspace: Workspace) {
    this.#workspace = workspace;
    this.list = globalTabListOf(workspace);
    browserNewsOf(workspace).states.subscribe(() => this.#followStates());
  }

  get now(): GlobalBrowserTabsSnapshot {
    return this.list.store.get() ?? NO_TABS;
  }

  get active(): GlobalBrowserTab | undefined {
    return this.find(this.now.activeTabId);
  }

  get canReopen(): boolean {
    return this.#closed.length > 0;
  }

  find(id: string | null | undefined): GlobalBrowserTab | undefined {
    return this.now.tabs.find((tab) => tab.id === id);
  }

  /** Without an address it is blank. Undefined when the list is full. */
  open(
    given: Partial<GlobalBrowserTab> = {},
    { besideId, before = false, activates = true }: Place = {},
  ): GlobalBrowserTab | undefined {
    if (this.now.tabs.length >= MAX_GLOBAL_BROWSER_TABS) {
      this.#workspace.notices.fail(`The browser has room for ${MAX_GLOBAL_BROWSER_TABS} tabs. Close one first.`);
      return undefined;
    }
    const tab: GlobalBrowserTab = {
      id: freshBrowserId('browser'),
      title: '',
      customTitle: null,
      url: '',
      favicon: null,
      groupId: null,
      boxId: this.now.defaultBoxId,
      createdAt: Date.now(),
      lastUsedAt: Date.now(),
      hibernated: false,
      pinned: false,
      pinnedAt: null,
      assistantThreadId: null,
      ...NO_APPEARANCE,
      ...given,
    };
    this.list.change(({ tabs }) => ({
      tabs: besideId && this.find(besideId) ? putBeside([...tabs, tab], tab.id, besideId, !before) : [...tabs, tab],
    }));
    if (activates) this.activate(tab.id);
    if (activates && tab.url === '') this.wantAddress();
    return tab;
  }

  /** In the tab at the front, or in a first one. */
  go(url: string): void {
    const { api, notices } = this.#workspace;
    const tab = this.active ?? this.open({ url });
    if (!tab) return;
    const { tabId, projectId, threadId, boxId } = rowOf(tab);
    void notices.attempt(() => api.invoke('browser:navigate', tabId, projectId, threadId, url, boxId));
    if (!browserNewsOf(this.#workspace).states.get().has(tabId)) this.change(tabId, { url });
    this.activate(tabId);
  }

  /** A row for a tab that a page or an agent has opened. */
  adopt(url: string, { requestedTabId: id, sourceTabId: besideId, reveal, boxId }: BrowserOpenRequest): void {
    const groupId = this.find(besideId)?.groupId ?? null;
    const tab = this.find(id) ?? this.open({ id, url, boxId, groupId }, { besideId, activates: false });
    if (!tab) return this.#endPage(id, 'closed');
    if (reveal || !this.active) this.activate(id);
    this.#followStates();
  }

  /** Takes the place of the history or another list, and leaves a reader who is elsewhere where they are. */
  activate(id: string): void {
    const { navigation } = this.#workspace;
    const { sheet } = navigation.place.get();
    if (sheet?.kind === 'page' && sheet.page === 'browser' && sheet.subject) navigation.openPage('browser');
    this.#bringToFront(id);
  }

  change(id: string, change: Partial<GlobalBrowserTab>): void {
    this.list.change(({ tabs }) => ({ tabs: changed(tabs, id, change) }));
  }

  /** It joins the group of its new neighbour, and is pinned if that is. Beside a group's own line it comes first in it. */
  move(id: string, besideId: string, after: boolean): void {
    if (this.now.groups.some((group) => group.id === besideId)) {
      const first = this.now.tabs.find(({ groupId }) => groupId === besideId)?.id ?? id;
      return this.list.change(({ tabs }) => ({
        tabs: putBeside(changed(tabs, id, { groupId: besideId, pinned: false, pinnedAt: null }), id, first, false),
      }));
    }
    const { groupId = null, pinned = false, pinnedAt = null } = this.find(besideId) ?? {};
    this.list.change(({ tabs }) => ({
      tabs: putBeside(changed(tabs, id, { groupId, pinned, pinnedAt }), id, besideId, after),
    }));
  }

  /** Its page ends, and comes back with its history when it is shown. */
  hibernate(id: string): void {
    this.change(id, { hibernated: true });
    this.#endPage(id, 'hibernated');
  }

  close(id: string): void {
    const tab = this.find(id);
    if (!tab) return;
    if (tab.url) this.#closed = [...this.#closed, tab].slice(-MAX_CLOSED);
    this.#drop(id);
  }

  /** Under its old id, with which it gets its history back. */
  reopen(): void {
    const tab = this.#closed.at(-1);
    const groupId = this.now.groups.find(({ id }) => id === tab?.groupId)?.id ?? null;
    if (tab && this.open({ ...tab, groupId })) this.#closed = this.#closed.slice(0, -1);
  }

  /** A page can't change its jar, so another tab takes its place. */
  reopenInBox(id: string, boxId: string | null): void {
    const tab = this.find(id);
    if (!tab || tab.boxId === boxId) return;
    const next = { ...tab, id: freshBrowserId('browser'), boxId };
    this.list.change(({ tabs, activeTabId }) => ({
      tabs: changed(tabs, id, next),
      activeTabId: activeTabId === id ? next.id : activeTabId,
    }));
    this.#endPage(id, 'closed');
    const { api, notices } = this.#workspace;
    void notices.attempt(async () => {
      const note = await api.invoke('note:get', GLOBAL_BROWSER_PROJECT_ID, id);
      if (!note) return;
      await api.invoke('note:save', GLOBAL_BROWSER_PROJECT_ID, next.id, note.body);
      await api.invoke('note:delete', GLOBAL_BROWSER_PROJECT_ID, id);
    });
  }

  changeGroup(id: string, change: Partial<GlobalBrowserTabGroup>): void {
    this.list.change(({ groups }) => ({ groups: changed(groups, id, change) }));
  }

  /** Its tabs stay. */
  ungroup(id: string): void {
    this.list.change(({ tabs, groups }) => ({
      groups: groups.filter((group) => group.id !== id),
      tabs: tabs.map((tab) => (tab.groupId === id ? { ...tab, groupId: null } : tab)),
    }));
  }

  /** With its tabs here and in the dock, its history and its bookmarks. It stays listed if its data could not be removed. */
  async deleteBox(boxId: string): Promise<void> {
    for (const tab of this.now.tabs) if (tab.boxId === boxId) this.#drop(tab.id);
    this.#closed = this.#closed.filter((tab) => tab.boxId !== boxId);
    dockTabsOf(this.#workspace).forgetBox(boxId);
    await this.#workspace.api.invoke('browser:forgetBox', GLOBAL_BROWSER_PROJECT_ID, boxId);
    libraryOf(this.#workspace).forgetBox(boxId);
    this.list.change(({ boxes, defaultBoxId }) => ({
      boxes: boxes.filter(({ id }) => id !== boxId),
      defaultBoxId: defaultBoxId === boxId ? null : defaultBoxId,
    }));
  }

  /** What the main process asks of the rows. */
  follow(id: string, target: BrowserPanelTarget): void {
    if (!this.find(id)) return;
    if (target === 'close-tab') this.close(id);
    if (target === 'new-tab') this.open();
    if (target === 'reopen-tab') this.reopen();
    if (target === 'focus-address') this.wantAddress();
  }

  /** The field may be drawn only with the next frame. */
  wantAddress(): void {
    requestAnimationFrame(() => this.addressWanted.update((count) => count + 1));
  }

  #bringToFront(id: string): void {
    this.list.change(({ tabs }) => ({
      activeTabId: id,
      tabs: changed(tabs, id, { hibernated: false, lastUsedAt: Date.now() }),
    }));
  }

  /** The tab that was used before follows the one at the front. */
  #drop(id: string): void {
    const rest = this.now.tabs.filter((tab) => tab.id !== id);
    const [successor] =
      this.now.activeTabId === id ? rest.toSorted((one, other) => other.lastUsedAt - one.lastUsedAt) : [];
    this.list.change(({ activeTabId }) => ({ tabs: rest, activeTabId: activeTabId === id ? null : activeTabId }));
    if (successor) this.#bringToFront(successor.id);
    this.#endPage(id, 'closed');
  }

  #endPage(id: string, reason: 'closed' | 'hibernated'): void {
    const { api, notices } = this.#workspace;
    this.#noted.delete(id);
    void notices.attempt(async () => {
      await api.invoke('browser:destroy', id, reason);
      browserNewsOf(this.#workspace).forget(id);
    });
  }

  #followStates(): void {
    const states = browserNewsOf(this.#workspace).states.get();
    for (const tab of this.now.tabs) {
      const state = states.get(tab.id);
      if (!state?.url) continue;
      const { url, title } = state;
      const favicon = isStorableBrowserFavicon(state.favicon) ? state.favicon : null;
      if (url !== tab.url || title !== tab.title || favicon !== tab.favicon)
        this.change(tab.id, { url, title, favicon });
      const noted = this.#noted.get(tab.id);
      if (state.loading || state.loadError || tab.hibernated || (noted?.url === url && noted.title === title)) continue;
      this.#noted.set(tab.id, { url, title });
      void libraryOf(this.#workspace).notePage(state, noted?.url !== url);
    }
  }
}
