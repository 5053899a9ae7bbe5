import { partitionOf } from '../../../lib/browser/partitions.ts';
import type { BrowserPageOwner, TabCloseReason } from '../../../lib/types/browser/browser.ts';
import type { View } from '../../../shell/index.ts';
import type { BrowserService } from '../browser-service.ts';
import type { BrowserTab } from './browser-tab.ts';
import { followPage } from './page-events.ts';
import { newTabId } from './tab-ids.ts';

export interface NewTabOptions {
  /** Whether it comes to the front; it does by default. */
  reveal?: boolean;
  /** A page that is on its way to the address already. */
  adopt?: View;
}

/** The table of tabs: how one comes to be, and how it ends. */
export class BrowserTabs {
  /** Whoever holds pages that are no tabs adds what answers the id of the tab that such a page belongs to. */
  readonly ownerFinders: ((view: View) => string | undefined)[] = [];
  readonly #browser: BrowserService;
  readonly #tabs = new Map<string, BrowserTab>();
  readonly #closing = new WeakSet<BrowserTab>();

  constructor(browser: BrowserService) {
    this.#browser = browser;
  }

  /** Oldest first; the list stays as it is while tabs close. */
  all(): BrowserTab[] {
    return [...this.#tabs.values()];
  }

  get(tabId: string): BrowserTab | undefined {
    return this.#tabs.get(tabId);
  }

  requireTab(tabId: string): BrowserTab {
    const tab = this.get(tabId);
    if (!tab) throw new Error('This browser tab is no longer open');
    return tab;
  }

  /** To be asked after every wait: the tab may have closed, and another may have its id. */
  holds(tab: BrowserTab): boolean {
    return this.get(tab.tabId) === tab && !tab.view.isDestroyed();
  }

  /** A box serves many projects, so whose page it is can only be learned here. */
  tabForView(view: View): BrowserTab | undefined {
    const own = this.all().find((tab) => tab.view === view);
    return own ?? this.get(this.ownerFinders.map((find) => find(view)).find(Boolean) ?? '');
  }

  /** A new one is blank and placed nowhere. */
  ensureTab({ tabId, projectId, threadId, boxId }: BrowserPageOwner, adopted?: View): BrowserTab {
    const known = this.get(tabId);
    if (known) return known;
    const tab: BrowserTab = {
      tabId,
      projectId,
      threadId,
      boxId,
      partition: partitionOf({ projectId, boxId }),
      view: adopted ?? this.#browser.sessions.sessionForProject(projectId, boxId).createView(),
      initialNavigationStarted: adopted !== undefined,
      favicon: null,
      navigationFailure: null,
      loadError: null,
      navigationGeneration: 0,
      design: null,
      composition: null,
      consoleEntries: [],
    };
    this.#tabs.set(tabId, tab);
    followPage(this.#browser, tab);
    tab.view.onClosed(() => {
      if (!this.#closing.has(tab)) this.requestRelease([tab]);
    });
    void this.#browser.hooks.tabCreated.run(tab);
    return tab;
  }

  /** Beside its owner, with a row in the window. The address is not checked here. */
  openNewTabFor(owner: BrowserPageOwner, url: string, { reveal = true, adopt }: NewTabOptions = {}): BrowserTab {
    const { projectId, threadId, boxId } = owner;
    const tab = this.ensureTab({ tabId: newTabId(), projectId, threadId, boxId }, adopt);
    if (adopt) tab.openerTabId = owner.tabId;
    else this.#browser.navigation.load(tab.tabId, url);
    this.#browser.views.parkTab(tab.tabId, { size: this.get(owner.tabId)?.displayedViewport?.viewport });
    const sourceTabId = this.get(owner.tabId)?.peekSourceTabId ?? owner.tabId;
    if (reveal && this.get(sourceTabId)?.view.surface.isFocused()) this.#browser.views.focusWhenShown(tab.tabId);
    this.#browser.send('browser:openRequested', url, {
      projectId,
      threadId,
      requestedTabId: tab.tabId,
      sourceTabId,
      reveal,
      boxId,
    });
    return tab;
  }

  reloadIn(partition: string, shows: (url: string) => boolean = () => true): void {
    for (const { partition: own, initialNavigationStarted, view } of this.all())
      if (own === partition && initialNavigationStarted && shows(view.navigation.url)) view.navigation.reload();
  }

  /** Closes them, has the window drop their rows, and answers how many they were. */
  requestRelease(tabs: readonly BrowserTab[]): number {
    for (const { tabId } of tabs) {
      this.closeTab(tabId, 'closed');
      this.#browser.send('browser:panelShortcut', tabId, 'close-tab');
    }
    return tabs.length;
  }

  /** Histories go by their owner, since a hibernated tab is in no table. */
  dropOwnedBy(matches: (owner: { projectId: string; threadId: string }) => boolean): void {
    this.requestRelease(this.all().filter(matches));
    this.#browser.history.forgetScopes(matches);
  }

  closeTab(tabId: string, reason: TabCloseReason): void {
    const { history, hooks, permissions, views, jars, agentTabs } = this.#browser;
    const tab = this.get(tabId);
    if (tab && this.#closing.has(tab)) return;
    if (tab) this.#closing.add(tab);
    const dependsOnIt = (other: BrowserTab): boolean =>
      other.openerTabId === tabId || (reason === 'closed' && other.peekSourceTabId === tabId);
    this.requestRelease(this.all().filter(dependsOnIt));
    if (reason === 'closed') history.close(tabId, tab);
    else if (tab) history.capture(tab);
    views.forget(tabId);
    agentTabs.forget(tabId, reason);
    if (!tab) return;
    void hooks.tabClosing.run(tab, reason);
    permissions.dismissWhere((request) => request.tabId === tabId);
    this.#tabs.delete(tabId);
    tab.view.close();
    if (!jars.jarHasLivePage(tab)) void hooks.jarEmptied.run({ projectId: tab.projectId, boxId: tab.boxId });
  }
}
