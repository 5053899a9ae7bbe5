import type { GlobalBrowserBox, GlobalBrowserTabsSnapshot } from '../../lib/types/browser/browser-library.ts';
import { GLOBAL_BROWSER_PROJECT_ID, GLOBAL_BROWSER_THREAD_ID } from '../../lib/types/thread.ts';
import { FirstReading } from '../state/first-reading.ts';
import { onLeaving } from '../state/leaving.ts';
import { perWorkspace } from '../state/per-workspace.ts';
import { Store, useSelected } from '../state/store.ts';
import { useWorkspace, type Workspace } from '../state/workspace.ts';
import type { Tab } from './tab-row.ts';

const SAVE_DELAY_MS = 400;

/** A list that the page holds, and that the main process keeps whole. It is null, and is not saved, until it was read. */
export class KeptList<Snapshot> {
  readonly store = new Store<Snapshot | null>(null);
  readonly reading: FirstReading;
  readonly #save: (snapshot: Snapshot) => Promise<unknown>;
  #timer: ReturnType<typeof setTimeout> | undefined;

  constructor({ api, notices }: Workspace, load: () => Promise<Snapshot>, save: (snapshot: Snapshot) => Promise<void>) {
    this.#save = (snapshot) => notices.attempt(() => save(snapshot));
    this.reading = new FirstReading(notices, async () => this.store.set(this.store.get() ?? (await load())));
    onLeaving(api, () => this.#flush());
  }

  change(change: (now: Snapshot) => Partial<Snapshot> | undefined): void {
    const now = this.store.get();
    const changed = now && change(now);
    if (!changed) return;
    this.store.set({ ...now, ...changed });
    this.#timer ??= setTimeout(() => this.#flush(), SAVE_DELAY_MS);
  }

  #flush(): void {
    const snapshot = this.store.get();
    if (this.#timer === undefined || !snapshot) return;
    clearTimeout(this.#timer);
    this.#timer = undefined;
    void this.#save(snapshot);
  }
}

/** What the pages hold of the tabs of the global browser, or of those of all projects, which have no groups and boxes of their own. */
export interface BrowserRows extends Omit<GlobalBrowserTabsSnapshot, 'tabs' | 'activeTabId'> {
  readonly tabs: readonly Tab[];
  /** The tabs at the front, by project. */
  readonly active: Readonly<Record<string, string>>;
}

export const NO_TABS: BrowserRows = { tabs: [], groups: [], boxes: [], defaultBoxId: null, active: {} };

export const GLOBAL_BROWSER = { projectId: GLOBAL_BROWSER_PROJECT_ID, threadId: GLOBAL_BROWSER_THREAD_ID };

function rowsOf({ tabs, activeTabId, ...rest }: GlobalBrowserTabsSnapshot): BrowserRows {
  return {
    ...rest,
    tabs: tabs.map(({ id, ...tab }) => ({ ...tab, ...GLOBAL_BROWSER, tabId: id })),
    active: activeTabId ? { [GLOBAL_BROWSER_PROJECT_ID]: activeTabId } : {},
  };
}

function snapshotOf({ tabs, active, ...rest }: BrowserRows): GlobalBrowserTabsSnapshot {
  return {
    ...rest,
    tabs: tabs.map(({ tabId, projectId: _project, threadId: _thread, ...tab }) => ({ ...tab, id: tabId })),
    activeTabId: active[GLOBAL_BROWSER_PROJECT_ID] ?? null,
  };
}

/** The global browser's tabs, and the boxes that the dock's tabs may pick as well. */
export const globalTabListOf = perWorkspace(
  (workspace) =>
    new KeptList<BrowserRows>(
      workspace,
      async () => {
        const stored = await workspace.api.invoke('browser:loadTabs');
        return stored ? rowsOf(stored) : NO_TABS;
      },
      (rows) => workspace.api.invoke('browser:saveTabs', snapshotOf(rows)),
    ),
);

export function useBoxes(): readonly GlobalBrowserBox[] {
  return useSelected(globalTabListOf(useWorkspace()).store, (list) => (list ?? NO_TABS).boxes);
}
