/*
 * Keeps which tab the user gave to which thread, in a store, in localStorage and in the main
 * process. A change to the store or to the rows of the dock leads to #tell, which drops closed
 * tabs, saves the rest and sends only what differs from the last message.
 */
import { isRecord } from '../../../lib/validation.ts';
import { perWorkspace } from '../../state/per-workspace.ts';
import { Store } from '../../state/store.ts';
import type { Workspace } from '../../state/workspace.ts';
import { dockTabsOf } from '../dock-tabs.ts';
import type { TabRow } from '../tab-row.ts';
import { HANDED_TABS_KEY } from './claims.ts';

export const handedTabsOf = perWorkspace((workspace) => new HandedTabs(workspace));

/** The tab that the user gave each thread. It is kept with the rows, and the main process is told where it stands. */
class HandedTabs {
  /** Tab ids, by thread. */
  readonly byThread = new Store<ReadonlyMap<string, string>>(kept());
  readonly #workspace: Workspace;
  /**
   * The row last sent for each thread.
   */
  readonly #told = new Map<string, TabRow>();

  constructor(workspace: Workspace) {
    this.#workspace = workspace;
    this.byThread.subscribe(() => this.#tell());
    dockTabsOf(workspace).list.store.subscribe(() => this.#tell());
    workspace.api.on('thread:deleted', ({ id }) => this.takeBack(id));
    this.#tell();
  }

  give(threadId: string, tabId: string): void {
    this.byThread.update((tabs) => new Map(tabs).set(threadId, tabId));
  }

  takeBack(threadId: string): void {
    this.byThread.update((tabs) => new Map([...tabs].filter(([id]) => id !== threadId)));
  }

  #tell(): void {
    const { api, notices } = this.#workspace;
    const { tabs: rows } = dockTabsOf(this.#workspace).now;
    const handed = this.byThread.get();
    const closed = handed.entries().find(([, tabId]) => !rows.some((row) => row.tabId === tabId));
    // Drops one closed tab and stops. The update runs #tell again through the subscription, which
    // handles the next one and then saves.
    if (closed) return this.takeBack(closed[0]);
    if (handed.size > 0) localStorage.setItem(HANDED_TABS_KEY, JSON.stringify(Object.fromEntries(handed)));
    else localStorage.removeItem(HANDED_TABS_KEY);
    // A thread that was just taken back is only in #told, and it still has to be sent a null page.
    // Its project then comes from the row told last.
    for (const threadId of new Set([...handed.keys(), ...this.#told.keys()])) {
      const told = this.#told.get(threadId);
      const row = rows.find(({ tabId }) => tabId === handed.get(threadId));
      const projectId = (row ?? told)?.projectId;
      // Rows change for other reasons too; only a new tab, address or box is worth a message.
      const isTold = row?.tabId === told?.tabId && row?.url === told?.url && row?.boxId === told?.boxId;
      if (!projectId || isTold) continue;
      if (row) this.#told.set(threadId, row);
      else this.#told.delete(threadId);
      const page = row ? { tabId: row.tabId, url: row.url, boxId: row.boxId } : null;
      void notices.attempt(() => api.invoke('browser:bindThreadPage', projectId, threadId, page));
    }
  }
}

/**
 * A missing key, text that does not parse and a value that is no record all give an empty map.
 */
function kept(): Map<string, string> {
  try {
    const tabs: unknown = JSON.parse(localStorage.getItem(HANDED_TABS_KEY) ?? 'null');
    return new Map(Object.entries(isRecord(tabs) ? tabs : {}).map(([threadId, tabId]) => [threadId, String(tabId)]));
  } catch {
    return new Map();
  }
}
