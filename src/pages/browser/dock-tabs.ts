import { validateOptionalBrowserUrl } from '../../lib/browser/addresses.ts';
import type { BrowserOpenRequest, BrowserPanelTarget } from '../../lib/types/browser/browser.ts';
import { GLOBAL_BROWSER_PROJECT_ID, HIDDEN_CONTAINER_PROJECT_IDS } from '../../lib/types/thread.ts';
import { isRecord } from '../../lib/validation.ts';
import type { DockPart } from '../feature.ts';
import { perWorkspace } from '../state/per-workspace.ts';
import { Store } from '../state/store.ts';
import type { Workspace } from '../state/workspace.ts';
import { browserNewsOf, DOCK_TABS_KEY } from './browser-news.ts';
import { nameOfTab, type TabRow } from './tab-row.ts';

const MAX_CLOSED = 20;
/** The rows of all projects share the page's storage. */
const MAX_KEPT_ICON_LENGTH = 20_000;

interface Rows {
  readonly rows: readonly TabRow[];
  /** By project. */
  readonly active: Readonly<Record<string, string>>;
}

export const dockTabsOf = perWorkspace((workspace) => new DockTabs(workspace));

/** The tabs of each project's browser, which its threads share. A row outlives its page, and the window. */
class DockTabs {
  readonly list = new Store<Rows>(keptRows());
  /** Counts the wishes for the address field. */
  readonly addressWanted = new Store(0);
  readonly #workspace: Workspace;
  #closed: readonly TabRow[] = [];

  constructor(workspace: Workspace) {
    this.#workspace = workspace;
    this.list.subscribe(() => localStorage.setItem(DOCK_TABS_KEY, JSON.stringify(this.list.get())));
    browserNewsOf(workspace).states.subscribe(() => this.#followStates());
    workspace.projects.list.subscribe(() => this.#forgetLostProjects());
    this.#forgetLostProjects();
  }

  /** Without an address it is blank, and has no page yet. */
  open({ projectId, threadId }: Pick<TabRow, 'projectId' | 'threadId'>, url = ''): TabRow {
    const row = {
      tabId: `browser:${crypto.randomUUID()}`,
      projectId,
      threadId,
      boxId: null,
      url,
      title: '',
      favicon: null,
    };
    this.#insert(row, true);
    if (url === '') this.addressWanted.update((count) => count + 1);
    return row;
  }

  /** A row for a tab that a page or an agent has opened. */
  adopt(url: string, { requestedTabId: tabId, sourceTabId, reveal, ...owner }: BrowserOpenRequest): void {
    if (owner.projectId === GLOBAL_BROWSER_PROJECT_ID) return;
    const known = this.#find(tabId);
    if (!known) this.#insert({ tabId, ...owner, url, title: '', favicon: null }, reveal, sourceTabId);
    else if (reveal) this.activate(known);
    if (reveal && this.#workspace.currentThread()?.projectId === owner.projectId)
      this.#workspace.navigation.seatInDock('browser');
    this.#followStates();
  }

  activate({ projectId, tabId }: TabRow): void {
    this.list.update(({ rows, active }) => ({ rows, active: { ...active, [projectId]: tabId } }));
  }

  partsOf(projectId: string): DockPart[] {
    const { rows, active } = this.list.get();
    const own = rows.filter((row) => row.projectId === projectId);
    const shown = own.find(({ tabId }) => tabId === active[projectId]) ?? own[0];
    return own.map((row) => ({
      id: row.tabId,
      name: nameOfTab(row),
      isShown: row === shown,
      show: () => this.activate(row),
    }));
  }

  /** The row knows its address before the page has come. */
  aim(tabId: string, url: string): void {
    this.list.update((list) => ({
      ...list,
      rows: list.rows.map((row) => (row.tabId === tabId ? { ...row, url } : row)),
    }));
  }

  close(row: TabRow): void {
    const { api, notices } = this.#workspace;
    if (validateOptionalBrowserUrl(row.url)) this.#closed = [...this.#closed, row].slice(-MAX_CLOSED);
    this.#drop(({ tabId }) => tabId === row.tabId);
    void notices.attempt(() => api.invoke('browser:destroy', row.tabId, 'closed'));
  }

  /** A page can't change its jar, so another tab takes its place. */
  reopenInBox(row: TabRow, boxId: string | null): void {
    const { api, notices } = this.#workspace;
    this.#insert({ ...row, tabId: `browser:${crypto.randomUUID()}`, boxId }, true, row.tabId);
    this.#drop(({ tabId }) => tabId === row.tabId);
    void notices.attempt(() => api.invoke('browser:destroy', row.tabId, 'closed'));
  }

  forgetBox(boxId: string): void {
    this.#closed = this.#closed.filter((row) => row.boxId !== boxId);
    this.#drop((row) => row.boxId === boxId);
  }

  lastClosed(projectId: string): TabRow | undefined {
    return this.#closed.findLast((row) => row.projectId === projectId);
  }

  /** Under its old id, with which it gets its history back. */
  reopen(projectId: string): void {
    const row = this.lastClosed(projectId);
    this.#closed = this.#closed.filter((each) => each !== row);
    if (row) this.#insert(row, true);
  }

  /** What the main process asks of the rows. */
  follow(tabId: string, target: BrowserPanelTarget): void {
    const row = this.#find(tabId);
    if (!row) return;
    if (target === 'close-tab') this.close(row);
    if (target === 'new-tab') this.open(row);
    if (target === 'reopen-tab') this.reopen(row.projectId);
    if (target === 'focus-address') this.addressWanted.update((count) => count + 1);
  }

  forgetThread(threadId: string): void {
    const { api, notices } = this.#workspace;
    const row = this.list.get().rows.find((each) => each.threadId === threadId);
    this.#closed = this.#closed.filter((each) => each.threadId !== threadId);
    this.#drop((each) => each.threadId === threadId);
    if (row) void notices.attempt(() => api.invoke('browser:destroyThread', row.projectId, threadId));
  }

  #find(tabId: string): TabRow | undefined {
    return this.list.get().rows.find((row) => row.tabId === tabId);
  }

  #insert(row: TabRow, activates: boolean, besideTabId?: string): void {
    this.list.update(({ rows, active }) => ({
      rows: rows.toSpliced(rows.findIndex(({ tabId }) => tabId === besideTabId) + 1 || rows.length, 0, row),
      active: activates ? { ...active, [row.projectId]: row.tabId } : active,
    }));
  }

  /** The left neighbour follows an open tab: a page's own windows lie to its right. */
  #drop(matches: (row: TabRow) => boolean): void {
    const { rows, active } = this.list.get();
    const gone = rows.filter(matches);
    if (gone.length === 0) return;
    const successors = Object.entries(active).flatMap(([projectId, tabId]) => {
      const own = rows.filter((row) => row.projectId === projectId);
      const next = own.slice(0, own.findIndex((row) => row.tabId === tabId) + 1).findLast((row) => !matches(row));
      return next ? [[projectId, next.tabId] as const] : [];
    });
    this.list.set({ rows: rows.filter((row) => !matches(row)), active: Object.fromEntries(successors) });
    for (const { tabId } of gone) browserNewsOf(this.#workspace).forget(tabId);
  }

  /** One that another instance has deleted may still have pages here. */
  #forgetLostProjects(): void {
    const { api, notices, projects } = this.#workspace;
    const listed = projects.list.get();
    if (!listed) return;
    const known = new Set<string>([...HIDDEN_CONTAINER_PROJECT_IDS, ...listed.map(({ id }) => id)]);
    const lost = new Set(this.list.get().rows.flatMap(({ projectId }) => (known.has(projectId) ? [] : projectId)));
    this.#drop(({ projectId }) => lost.has(projectId));
    for (const id of lost) void notices.attempt(() => api.invoke('browser:destroyProject', id));
  }

  #followStates(): void {
    const states = browserNewsOf(this.#workspace).states.get();
    const list = this.list.get();
    const rows = list.rows.map((row) => {
      const state = states.get(row.tabId);
      if (!state?.url) return row;
      const { url, title } = state;
      const favicon = (state.favicon?.length ?? 0) > MAX_KEPT_ICON_LENGTH ? null : state.favicon;
      return url === row.url && title === row.title && favicon === row.favicon ? row : { ...row, url, title, favicon };
    });
    if (rows.some((row, at) => row !== list.rows[at])) this.list.set({ ...list, rows });
  }
}

/** A row whose address can't be loaded again, such as a pop-up's blank page, ends with the window. */
function keptRows(): Rows {
  try {
    const kept: unknown = JSON.parse(localStorage.getItem(DOCK_TABS_KEY) ?? 'null');
    if (!isRecord(kept) || !Array.isArray(kept['rows']) || !isRecord(kept['active'])) return { rows: [], active: {} };
    const { rows, active } = kept as unknown as Rows;
    return { rows: rows.filter(({ url }) => validateOptionalBrowserUrl(url)), active };
  } catch {
    return { rows: [], active: {} };
  }
}
