import { partitionOf } from '../../../lib/browser/partitions.ts';
import { TAB_ENDINGS, tabsEndingWith } from '../../../lib/browser/tab-endings.ts';
import type { BrowserPageOwner, TabCloseReason } from '../../../lib/types/browser/browser.ts';
import type { NavigationHistory, View } from '../../../shell/index.ts';
import type { BrowserService } from '../browser-service.ts';
import type { BrowserTab, TabOwner } from './browser-tab.ts';
import { followPage } from './page-events.ts';
import { newTabId } from './tab-ids.ts';

const UNSEEN_MS = 5_000;

export interface NewTabOptions {
  /** Whether it comes to the front; it does by default. */
  reveal?: boolean;
  /** A page that is on its way to the address already. */
  adopt?: View;
  /** Of a page in whose place it comes, with what was entered there. */
  history?: NavigationHistory;
  /** The tab whose link has opened it. */
  openerTabId?: string;
}

/** The table of tabs: how one comes to be, and how it ends. */
export class BrowserTabs {
  /** Whoever holds pages that are no tabs adds what answers the id of the tab that such a page belongs to. */
  readonly ownerFinders: ((view: View) => string | undefined)[] = [];
  readonly #browser: BrowserService;
  readonly #tabs = new Map<string, BrowserTab>();
  readonly #closing = new WeakSet<BrowserTab>();
  /** What ends all listening to its page. */
  readonly #leave = new WeakMap<BrowserTab, () => void>();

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

  /** Answers what tells, after a wait, whether the tab still shows the page that it shows now. */
  rememberPage(tab: BrowserTab): () => boolean {
    const generation = tab.navigationGeneration;
    return () => this.holds(tab) && tab.navigationGeneration === generation;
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
    const follow = (): void => {
      followPage(this.#browser, tab);
      tab.view.onClosed(() => {
        if (!this.#closing.has(tab)) this.requestRelease([tab]);
      });
      void this.#browser.hooks.tabCreated.run(tab);
    };
    this.#leave.set(tab, tab.view.follow(follow));
    return tab;
  }

  /** Beside its owner, with a row in the window. The address is not checked here. */
  openNewTabFor(
    owner: BrowserPageOwner,
    url: string,
    { reveal = true, adopt, history, openerTabId }: NewTabOptions = {},
  ): BrowserTab {
    const { projectId, threadId, boxId } = owner;
    const tab = this.ensureTab({ tabId: newTabId(), projectId, threadId, boxId }, adopt);
    tab.openerTabId = openerTabId;
    if (history) void this.#browser.navigation.restore(tab, history);
    else if (!adopt) this.#browser.navigation.load(tab.tabId, url);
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
    this.#browser.pageState.publishState(tab.tabId);
    return tab;
  }

  /** Unasked, so the answer to a form stays as it is, and so does what was typed into one. */
  reloadIn(partition: string, shows: (url: string) => boolean = () => true): void {
    for (const tab of this.all()) {
      const concerns = (url: string): boolean => !tab.view.navigation.answersForm && shows(url);
      if (tab.partition === partition && tab.initialNavigationStarted)
        void this.#browser.navigation.reloadUnasked(tab, concerns, { keepsWords: true });
    }
  }

  /** Has the page ask about unsaved work, and shows it then. False when the user stays with it. */
  async mayLeave(tabId: string): Promise<boolean> {
    const view = this.get(tabId)?.view;
    const show = (): void => this.#browser.send('browser:panelShortcut', tabId, 'show-tab');
    return !view || this.mayLeavePage(view, show);
  }

  /** The same for any page; `show` brings it before the user when it asks. */
  async mayLeavePage({ dialogs, navigation, surface }: View, show: () => void): Promise<boolean> {
    let unseen: NodeJS.Timeout | undefined;
    const stop = dialogs.onOpened(() => {
      show();
      // A question that nobody can see holds nothing up.
      unseen = setTimeout(() => surface.state === 'shown' || dialogs.answer({ accept: true }), UNSEEN_MS);
    });
    const isLeft = await navigation.mayLeave().finally(stop);
    // It would answer whatever the page asks next.
    clearTimeout(unseen);
    return isLeft;
  }

  /** Ends them, has the window drop their rows, and answers how many they were. */
  requestRelease(tabs: readonly BrowserTab[], reason: TabCloseReason = 'closed'): number {
    for (const { tabId } of tabs) {
      // First, while the window still knows which tabs go along.
      if (!TAB_ENDINGS[reason].keepsRow)
        this.#browser.send('browser:panelShortcut', tabId, reason === 'deleted' ? 'forget-tab' : 'close-tab');
      this.closeTab(tabId, reason);
    }
    return tabs.length;
  }

  /** Histories go by their owner, since a hibernated tab is in no table. */
  releaseOwnedBy(matches: (owner: TabOwner) => boolean, reason: TabCloseReason = 'deleted'): void {
    this.requestRelease(this.all().filter(matches), reason);
    if (TAB_ENDINGS[reason].history === 'forgotten') this.#browser.history.forgetScopes(matches);
  }

  /** The tab ends, and its page goes on with whoever asks. */
  handOver(tab: BrowserTab): View {
    this.closeTab(tab.tabId, 'moved', true);
    return tab.view;
  }

  /** `TAB_ENDINGS` has what goes with it. */
  closeTab(tabId: string, reason: TabCloseReason, keepsPage = false): void {
    const { history, hooks, permissions, views, jars, agentTabs } = this.#browser;
    const { keepsRow } = TAB_ENDINGS[reason];
    const tab = this.get(tabId);
    if (tab && this.#closing.has(tab)) return;
    if (tab) this.#closing.add(tab);
    const all = this.all();
    const ending = tabsEndingWith([tabId], reason, all, views.activeTabId);
    this.requestRelease(
      all.filter((other) => other !== tab && ending.has(other.tabId)),
      reason,
    );
    if (!keepsRow) this.requestRelease(all.filter(({ peekSourceTabId }) => peekSourceTabId === tabId));
    history.end(tabId, tab, reason);
    views.forget(tabId);
    agentTabs.forget(tabId, reason);
    if (!tab) return;
    void hooks.tabClosing.run(tab, reason);
    permissions.dismissWhere((request) => request.tabId === tabId);
    this.#tabs.delete(tabId);
    if (keepsPage) return this.#leave.get(tab)?.();
    tab.view.close();
    if (!jars.jarHasLivePage(tab)) void hooks.jarEmptied.run({ projectId: tab.projectId, boxId: tab.boxId });
  }
}
