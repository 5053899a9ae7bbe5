import type { BrowserPeek, BrowserPopupWindow, PopupWindowAction } from '../../lib/types/browser/browser-windows.ts';
import { browserNewsOf, mayLeavePages } from '../browser/browser-news.ts';
import { perWorkspace } from '../state/per-workspace.ts';
import { Store } from '../state/store.ts';
import type { Workspace } from '../state/workspace.ts';
import { layersOf } from '../views/layers.ts';
import { askForNewBox } from './editing.ts';
import { frontOf, globalTabsOf } from './global-tabs.ts';

export interface OpenPeek extends BrowserPeek {
  /** The page below it, which is parked meanwhile. */
  backdrop: string | undefined;
}

export const sideWindowsOf = perWorkspace((workspace) => new SideWindows(workspace));

/** The pages of the global browser that have no row: pop-ups and side windows beside the tab, and the Peek over it. */
class SideWindows {
  readonly popups = new Store<readonly BrowserPopupWindow[]>([]);
  /** The one that was opened or chosen last. */
  readonly chosenId = new Store<string | null>(null);
  /** The one that has taken the tab's room too. */
  readonly fullId = new Store<string | null>(null);
  readonly peek = new Store<OpenPeek | null>(null);
  readonly #workspace: Workspace;

  constructor(workspace: Workspace) {
    const { api, notices } = (this.#workspace = workspace);
    api.on('browser:popupWindows', (popups) => this.#take(popups));
    void notices.attempt(async () => this.#take(await api.invoke('browser:listPopupWindows')));
    api.on('browser:popupWindowAction', (id, action, boxId) => this.#act(id, action, boxId));
    api.on('browser:peekOpened', (peek) =>
      this.peek.update((earlier) => ({
        ...peek,
        backdrop: earlier?.backdrop ?? layersOf(workspace).pictureAt(peek.origin),
      })),
    );
    api.on('browser:panelShortcut', (tabId, target) => {
      if (target === 'close-tab' && tabId === this.peek.get()?.tabId) void this.leavePeek();
    });
    const tabs = globalTabsOf(workspace);
    tabs.list.store.subscribe(() => {
      const peek = this.peek.get();
      // One that was kept has a row now.
      if (peek && tabs.find(peek.tabId)) this.peek.set(null);
      else if (peek && peek.sourceTabId !== frontOf(tabs)?.tabId) this.closePeek();
    });
  }

  /** Unless the reader wants to stay with unsaved work: a Peek can't be reopened. */
  async leavePeek(): Promise<void> {
    const { tabId } = this.peek.get() ?? {};
    if (tabId && (await mayLeavePages(this.#workspace, new Set([tabId]))) && this.peek.get()?.tabId === tabId)
      this.closePeek();
  }

  closePeek(): void {
    const { api, notices } = this.#workspace;
    const peek = this.peek.get();
    if (!peek) return;
    this.peek.set(null);
    void notices.attempt(async () => {
      await api.invoke('browser:destroy', peek.tabId, 'closed');
      browserNewsOf(this.#workspace).forget([peek.tabId]);
    });
  }

  /** The tab is given up only once its page stands at the side. */
  async moveTabHere(tabId: string, url: string): Promise<void> {
    const { api, notices } = this.#workspace;
    if (await api.invoke('browser:moveTabToSidePanel', tabId, url)) await globalTabsOf(this.#workspace).moveAway(tabId);
    else notices.fail('This tab could not be moved to the side panel.');
  }

  #take(all: readonly BrowserPopupWindow[]): void {
    const popups = all.filter(({ extension }) => !extension);
    const known = new Set(this.popups.get().map(({ id }) => id));
    const newest = popups.findLast(({ id }) => !known.has(id));
    this.popups.set(popups);
    if (newest) this.chosenId.set(newest.id);
  }

  /** A pop-up stands beside its tab only. */
  #show(id: string): void {
    const popup = this.popups.get().find((each) => each.id === id);
    if (popup && !popup.side) globalTabsOf(this.#workspace).activate(popup.tabId);
    this.#workspace.navigation.openPage('browser');
    this.chosenId.set(id);
  }

  #act(id: string, action: PopupWindowAction, boxId: string | null): void {
    const { api, notices } = this.#workspace;
    if (action === 'show') return this.#show(id);
    if (action === 'fullscreen') return this.fullId.set(id);
    const duplicates = action === 'duplicate' || action === 'duplicateBox';
    const open = (...box: [string?]): void =>
      void notices.attempt(() => api.invoke('browser:openPopupAsTab', id, duplicates, ...box));
    if (action === 'open' || action === 'duplicate') open();
    else if (boxId) open(boxId);
    else askForNewBox(this.#workspace, open);
  }
}
