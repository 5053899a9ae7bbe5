import type { GlobalBrowserBox, GlobalBrowserTabsSnapshot } from '../../lib/types/browser/browser-library.ts';
import { perWorkspace } from '../state/per-workspace.ts';
import { Store, useSelected } from '../state/store.ts';
import { useWorkspace, type Workspace } from '../state/workspace.ts';

const SAVE_DELAY_MS = 400;

/** A list that the page holds, and that the main process keeps whole. It is null, and is not saved, until it was read. */
export class KeptList<Snapshot> {
  readonly store = new Store<Snapshot | null>(null);
  readonly loaded: Promise<void>;
  readonly #save: (snapshot: Snapshot) => Promise<unknown>;
  #timer: ReturnType<typeof setTimeout> | undefined;

  constructor({ api, notices }: Workspace, load: () => Promise<Snapshot>, save: (snapshot: Snapshot) => Promise<void>) {
    this.#save = (snapshot) => notices.attempt(() => save(snapshot));
    this.loaded = notices.attempt(async () => this.store.set(await load()));
    api.on('window:confirmClose', () => this.#flush());
    addEventListener('beforeunload', () => this.#flush());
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

export const NO_TABS: GlobalBrowserTabsSnapshot = {
  tabs: [],
  groups: [],
  boxes: [],
  defaultBoxId: null,
  activeTabId: null,
};

/** The global browser's tabs, and the boxes that the dock's tabs may pick as well. */
export const globalTabListOf = perWorkspace(
  (workspace) =>
    new KeptList(
      workspace,
      async () => (await workspace.api.invoke('browser:loadTabs')) ?? NO_TABS,
      (snapshot) => workspace.api.invoke('browser:saveTabs', snapshot),
    ),
);

export function useBoxes(): readonly GlobalBrowserBox[] {
  return useSelected(globalTabListOf(useWorkspace()).store, (list) => (list ?? NO_TABS).boxes);
}
