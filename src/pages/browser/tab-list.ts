import { validateOptionalBrowserUrl } from '../../lib/browser/addresses.ts';
import { freshBrowserId, isStorableBrowserFavicon, MAX_GLOBAL_BROWSER_TABS } from '../../lib/browser/library.ts';
import { tabsEndingWith } from '../../lib/browser/tab-endings.ts';
import { AGENT_TAB_PREFIX } from '../../lib/browser/tab-id.ts';
import type {
  BrowserOpenRequest,
  BrowserPageOwner,
  BrowserPanelTarget,
  TabCloseReason,
} from '../../lib/types/browser/browser.ts';
import { GLOBAL_BROWSER_PROJECT_ID } from '../../lib/types/thread.ts';
import { Store } from '../state/store.ts';
import type { Workspace } from '../state/workspace.ts';
import { count } from '../ui/count.ts';
import { browserNewsOf, mayLeavePages } from './browser-news.ts';
import { NO_TABS, type BrowserRows } from './kept-list.ts';
import { canReturn, nameOfTab, NEW_TAB, type Tab } from './tab-row.ts';

const MAX_CLOSED = 20;

/** Where the rows are kept. */
interface Shelf {
  /** Null until they were read. */
  readonly store: Store<BrowserRows | null>;
  change(change: (now: BrowserRows) => Partial<BrowserRows> | undefined): void;
}

/** Whose tab it is. */
type TabHome = Pick<Tab, 'projectId' | 'threadId'>;

interface Place {
  besideId?: string | undefined;
  before?: boolean;
  activates?: boolean;
}

interface ClosedTab {
  readonly tab: Tab;
  /** Its place in the list. */
  readonly at: number;
}

/** Puts a tab right before or after another one, or at the end. */
export function putTab(tabs: readonly Tab[], tab: Tab, besideId: string | undefined, after: boolean): Tab[] {
  const others = tabs.filter(({ tabId }) => tabId !== tab.tabId);
  const beside = others.findIndex(({ tabId }) => tabId === besideId);
  return others.toSpliced(beside < 0 ? others.length : beside + Number(after), 0, tab);
}

/** The tabs of the global browser, or those of all projects. A row outlives its page, and the window. */
export class TabList {
  readonly list: Shelf;
  /** Counts the wishes for the address field. */
  readonly addressWanted = new Store(0);
  readonly #workspace: Workspace;
  #closed: readonly ClosedTab[] = [];
  /** By a tab that came up in the background: the one beside which it belongs. */
  readonly #sources = new Map<string, string>();

  constructor(workspace: Workspace, list: Shelf) {
    this.#workspace = workspace;
    this.list = list;
    browserNewsOf(workspace).states.subscribe(() => this.#followStates());
  }

  get now(): BrowserRows {
    return this.list.store.get() ?? NO_TABS;
  }

  find(tabId: string | undefined): Tab | undefined {
    return this.now.tabs.find((tab) => tab.tabId === tabId);
  }

  tabsOf(projectId: string): Tab[] {
    return this.now.tabs.filter((tab) => tab.projectId === projectId);
  }

  /** What a project's browser shows. */
  front(projectId: string): Tab | undefined {
    return this.find(this.now.active[projectId]) ?? this.tabsOf(projectId)[0];
  }

  /** Without an address it is blank, and has no page yet. Undefined when that browser is full. */
  open(given: Partial<Tab> & TabHome, { besideId, before = false, activates = true }: Place = {}): Tab | undefined {
    if (!this.#hasRoom(given.projectId)) return undefined;
    const { defaultBoxId: boxId } = this.now;
    const tab = { ...NEW_TAB, tabId: freshBrowserId('browser'), boxId, createdAt: Date.now(), ...given };
    this.list.change(({ tabs }) => ({ tabs: putTab(tabs, tab, besideId, !before) }));
    if (activates) this.activate(tab.tabId);
    if (activates && tab.url === '') this.wantAddress();
    return tab;
  }

  /** In the tab at the front, or in a first one. */
  go(home: TabHome, url: string): void {
    const { api, notices } = this.#workspace;
    const tab = this.front(home.projectId) ?? this.open({ ...home, url });
    if (!tab) return;
    const { tabId, projectId, threadId, boxId } = tab;
    void notices.attempt(() => api.invoke('browser:navigate', tabId, projectId, threadId, url, boxId));
    if (!browserNewsOf(this.#workspace).states.get().has(tabId)) this.change(tabId, { url });
    this.activate(tabId);
  }

  /** A row for a tab that a page or an agent has opened. One in the background comes behind those from before. */
  adopt(url: string, { requestedTabId: tabId, sourceTabId, reveal, ...owner }: BrowserOpenRequest): void {
    const groupId = this.find(sourceTabId)?.groupId ?? null;
    if (!reveal && sourceTabId) this.#sources.set(tabId, sourceTabId);
    const besideId = reveal ? sourceTabId : this.#lastFrom(sourceTabId);
    if (!this.find(tabId) && !this.open({ ...owner, tabId, url, groupId }, { besideId, activates: false }))
      return void this.#endPages([tabId], 'closed');
    // An address that is being typed would go on in the tab that comes.
    const isTyping = document.activeElement?.matches('.address[data-typed] input');
    const waits = isTyping && tabId.startsWith(AGENT_TAB_PREFIX);
    if ((reveal && !waits) || !this.find(this.now.active[owner.projectId])) this.activate(tabId);
    this.#followStates();
  }

  /** A page wanted one tab too many. The reader may want it all the same. */
  offer(url: string, { tabId, ...owner }: BrowserPageOwner): void {
    const source = this.find(tabId);
    if (!source || !validateOptionalBrowserUrl(url)) return;
    this.#workspace.notices.add({
      id: 'refused-link',
      kind: 'info',
      message: `“${nameOfTab(source)}” has opened as many tabs as a page may, so ${URL.parse(url)?.host} was not opened.`,
      action: {
        label: 'Open it',
        run: () => void this.open({ ...owner, url, groupId: source.groupId }, { besideId: this.#lastFrom(tabId) }),
      },
    });
  }

  /** In the global browser it takes the place of the history or another list, and leaves a reader who is elsewhere where they are. */
  activate(tabId: string): void {
    const projectId = this.find(tabId)?.projectId;
    if (!projectId) return;
    const { navigation } = this.#workspace;
    const { sheet } = navigation.place.get();
    const isCovered = sheet?.kind === 'page' && sheet.page === 'browser' && sheet.subject;
    if (isCovered && projectId === GLOBAL_BROWSER_PROJECT_ID) navigation.openPage('browser');
    this.change(tabId, { lastUsedAt: Date.now() });
    this.list.change(({ active }) => ({ active: { ...active, [projectId]: tabId } }));
  }

  change(tabId: string, change: Partial<Tab>): void {
    this.list.change(({ tabs }) => ({ tabs: tabs.map((tab) => (tab.tabId === tabId ? { ...tab, ...change } : tab)) }));
  }

  /**
   * With the tabs that their links have opened, unless the reader wants to stay with unsaved work. Whoever closes several at
   * once can have them all back.
   */
  async close(...tabIds: string[]): Promise<void> {
    const news = browserNewsOf(this.#workspace);
    const ending = tabsEndingWith(tabIds, 'closed', news.states.get().values());
    if (!(await mayLeavePages(this.#workspace, ending))) return;
    const closed = this.now.tabs
      .map((tab, at) => ({ tab, at }))
      .filter(({ tab }) => ending.has(tab.tabId))
      // The one that was meant is the first to be reopened.
      .toSorted((one, other) => Number(tabIds.includes(one.tab.tabId)) - Number(tabIds.includes(other.tab.tabId)));
    const last = closed.at(-1);
    if (!last) return;
    const kept = closed.filter(({ tab }) => canReturn(tab));
    this.#closed = [...this.#closed, ...kept].slice(-MAX_CLOSED);
    this.#drop((tab) => ending.has(tab.tabId));
    void this.#endPages(tabIds, 'closed').then(() => news.forget(ending));
    if (kept.length < 2) return;
    this.#workspace.notices.add({
      kind: 'info',
      message:
        tabIds.length === 1
          ? `“${nameOfTab(last.tab)}” closed with ${count(closed.length - 1, 'tab')} that its links had opened.`
          : `${count(closed.length, 'tab')} closed.`,
      action: { label: 'Bring them back', run: () => this.#bringBack(kept) },
    });
  }

  /**
   * Their pages end, with those that their links have opened, and come back with their histories when they are shown. Not while
   * the reader wants to stay with unsaved work; `onLeft` runs once that is settled.
   */
  async hibernate(tabIds: readonly string[], onLeft: () => void = () => {}): Promise<void> {
    const { states } = browserNewsOf(this.#workspace);
    const front = this.front(this.find(tabIds[0])?.projectId ?? '');
    const ending = tabsEndingWith(tabIds, 'hibernated', states.get().values(), front?.tabId);
    if (!(await mayLeavePages(this.#workspace, ending))) return;
    // A tab comes to the front to ask, and could not rest there.
    if (front && this.front(front.projectId)?.tabId !== front.tabId) this.activate(front.tabId);
    onLeft();
    await this.#endPages(tabIds, 'hibernated');
    this.rest((tab) => ending.has(tab.tabId));
  }

  /** Their pages have ended. */
  rest(matches: (tab: Tab) => boolean): void {
    const resting = this.now.tabs.filter(matches).map(({ tabId }) => tabId);
    browserNewsOf(this.#workspace).forget(resting);
    this.list.change(({ tabs }) => ({
      tabs: tabs.map((tab) => (resting.includes(tab.tabId) ? { ...tab, hibernated: true } : tab)),
    }));
  }

  /** A page can't change its jar, so another one takes its place, unless the reader wants to stay with unsaved work. */
  async reopenInBox(tabId: string, boxId: string | null): Promise<void> {
    if (this.find(tabId)?.boxId === boxId || !(await mayLeavePages(this.#workspace, new Set([tabId])))) return;
    await this.#endPages([tabId], 'boxed');
    this.change(tabId, { boxId });
    browserNewsOf(this.#workspace).forget([tabId]);
  }

  /** Its page stands elsewhere now. */
  async moveAway(tabId: string): Promise<void> {
    this.#drop((tab) => tab.tabId === tabId);
    await this.#endPages([tabId], 'moved');
    browserNewsOf(this.#workspace).forget([tabId]);
  }

  /** For good; the main process ends their pages itself. */
  forget(matches: (tab: Tab) => boolean): void {
    this.#closed = this.#closed.filter(({ tab }) => !matches(tab));
    browserNewsOf(this.#workspace).forget(this.now.tabs.filter(matches).map(({ tabId }) => tabId));
    this.#drop(matches);
  }

  /** It is deleted. Its agent's tabs go along, and the others are there for all threads of the project. */
  leaveThread(threadId: string): void {
    const isLeft = (tab: Tab): boolean => tab.threadId === threadId;
    this.forget((tab) => isLeft(tab) && tab.tabId.startsWith(AGENT_TAB_PREFIX));
    for (const { tabId, projectId } of this.now.tabs.filter(isLeft)) {
      const [heir] = this.#workspace.threads.ofProject(projectId);
      if (heir) this.change(tabId, { threadId: heir.id });
    }
  }

  lastClosed(projectId: string): ClosedTab | undefined {
    return this.#closed.findLast(({ tab }) => tab.projectId === projectId && !this.find(tab.tabId));
  }

  reopen(projectId: string): void {
    const last = this.lastClosed(projectId);
    if (last) this.#bringBack([last]);
  }

  /** What the main process asks of the rows. */
  follow(tabId: string, target: BrowserPanelTarget): void {
    const tab = this.find(tabId);
    if (!tab) return;
    const { projectId, threadId } = tab;
    if (target === 'close-tab') void this.close(tabId);
    if (target === 'show-tab') void this.#show(tab);
    if (target === 'forget-tab') this.forget((each) => each === tab);
    if (target === 'new-tab') this.open({ projectId, threadId });
    if (target === 'reopen-tab') this.reopen(projectId);
    if (target === 'focus-address') this.wantAddress();
  }

  /** At once, as somebody may be typing already. If the field is not drawn yet, it is with the next frame. */
  wantAddress(): void {
    const want = (): void => this.addressWanted.update((wishes) => wishes + 1);
    want();
    const { activeElement: before } = document;
    if (before?.matches('.address input')) return;
    // Whoever has gone on to another field by then types there.
    requestAnimationFrame(() => [before, document.body].includes(document.activeElement) && want());
  }

  async #show({ tabId, projectId, threadId }: Tab): Promise<void> {
    const { navigation } = this.#workspace;
    this.activate(tabId);
    if (projectId === GLOBAL_BROWSER_PROJECT_ID) return navigation.openPage('browser');
    const isHere = this.#workspace.currentThread()?.projectId === projectId;
    if (isHere || (await this.#workspace.openFrom(projectId, threadId))) navigation.openDock('browser');
  }

  /** In a full browser the oldest make room that agents have left there before the last start. */
  #hasRoom(projectId: string, wanted = 1): boolean {
    const missing = (): number => this.tabsOf(projectId).length + wanted - MAX_GLOBAL_BROWSER_TABS;
    const { states } = browserNewsOf(this.#workspace);
    const left = this.tabsOf(projectId)
      .filter(({ tabId }) => tabId.startsWith(AGENT_TAB_PREFIX) && !states.get().has(tabId))
      .toSorted((one, other) => one.createdAt - other.createdAt)
      .slice(0, Math.max(0, missing()));
    if (left.length > 0) this.#drop((tab) => left.includes(tab));
    const hasRoom = missing() <= 0;
    if (!hasRoom)
      this.#workspace.notices.fail(`The browser has room for ${MAX_GLOBAL_BROWSER_TABS} tabs. Close one first.`);
    return hasRoom;
  }

  #lastFrom(sourceTabId: string | undefined): string | undefined {
    const { tabs } = this.now;
    const at = tabs.findIndex(({ tabId }) => tabId === sourceTabId);
    const end = tabs.findIndex((tab, index) => index > at && this.#sources.get(tab.tabId) !== sourceTabId);
    return at < 0 ? undefined : tabs.at(end < 0 ? -1 : end - 1)?.tabId;
  }

  /** Where they were, and under their old ids, with which they get their histories back. */
  #bringBack(closed: readonly ClosedTab[]): void {
    const lost = closed.filter(({ tab }) => !this.find(tab.tabId));
    const last = lost.at(-1)?.tab;
    if (!last || !this.#hasRoom(last.projectId, lost.length)) return;
    this.#closed = this.#closed.filter((each) => !lost.includes(each));
    this.list.change(({ tabs, groups }) => {
      const back = [...tabs];
      for (const { tab, at } of lost.toSorted((one, other) => one.at - other.at))
        back.splice(at, 0, { ...tab, groupId: groups.find(({ id }) => id === tab.groupId)?.id ?? null });
      return { tabs: back };
    });
    this.activate(last.tabId);
  }

  /** In the place of one at the front comes the one that was used before. */
  #drop(matches: (tab: Tab) => boolean): void {
    this.list.change(({ tabs, active }) => {
      const rest = tabs.filter((tab) => !matches(tab));
      const latest = rest.toSorted((one, other) => other.lastUsedAt - one.lastUsedAt);
      const fronts = Object.entries(active).flatMap(([projectId, frontId]) => {
        const own = latest.filter((tab) => tab.projectId === projectId);
        const front = own.find(({ tabId }) => tabId === frontId) ?? own[0];
        return front ? [[projectId, front.tabId] as const] : [];
      });
      return { tabs: rest, active: Object.fromEntries(fronts) };
    });
    for (const tabId of this.#sources.keys()) if (!this.find(tabId)) this.#sources.delete(tabId);
  }

  async #endPages(tabIds: readonly string[], reason: TabCloseReason): Promise<void> {
    const { api, notices } = this.#workspace;
    await notices.attempt(() => Promise.all(tabIds.map((tabId) => api.invoke('browser:destroy', tabId, reason))));
  }

  #followStates(): void {
    const states = browserNewsOf(this.#workspace).states.get();
    this.list.change(({ tabs }) => {
      const next = tabs.map((tab) => {
        const state = states.get(tab.tabId);
        if (!state?.url) return tab;
        const { url, title } = state;
        const favicon = isStorableBrowserFavicon(state.favicon) ? state.favicon : null;
        const isSame = url === tab.url && title === tab.title && favicon === tab.favicon && !tab.hibernated;
        return isSame ? tab : { ...tab, url, title, favicon, hibernated: false };
      });
      return next.some((tab, at) => tab !== tabs[at]) ? { tabs: next } : undefined;
    });
  }
}
