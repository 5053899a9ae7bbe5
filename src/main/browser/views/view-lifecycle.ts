import type {
  BrowserBounds,
  BrowserPageOwner,
  BrowserTabState,
  BrowserViewport,
} from '../../../lib/types/browser/browser.ts';
import type { PageContents } from '../../../shell/index.ts';
import type { BrowserService } from '../browser-service.ts';
import type { BrowserTab } from '../tabs/browser-tab.ts';
import { labelDialogs } from '../tabs/page-events.ts';
import { DEFAULT_PARKED_VIEWPORT, isSameBounds } from '../validation/viewports.ts';
import { BrowserTabStage } from './tab-stage.ts';

export interface ParkOptions {
  /** By default the size at which it was last shown. */
  size?: BrowserViewport;
  /** It stays the tab that belongs on the screen. */
  keepActive?: boolean;
  pausePlayback?: boolean;
}

/** The window's page alone decides which tab is on the screen, and where; all others are parked. */
export class ViewLifecycle {
  readonly stage = new BrowserTabStage();
  activeTabId: string | null = null;
  activeTabBounds: BrowserBounds | null = null;
  readonly #browser: BrowserService;
  /** Compared by identity: of shows that overlap, the newest wins. */
  #pendingShow: { readonly tabId: string } | null = null;
  #pendingPageFocusTabId: string | null = null;
  #guarded: PageContents | undefined;

  constructor(browser: BrowserService) {
    this.#browser = browser;
  }

  get activeTab(): BrowserTab | undefined {
    return this.#browser.tabs.get(this.activeTabId ?? '');
  }

  isPageOnScreen(tabId: string): boolean {
    return this.#browser.tabs.get(tabId)?.view.surface.state === 'shown';
  }

  /** Creates the tab where there is none. Null when something newer has overtaken the request. */
  async show(
    owner: BrowserPageOwner,
    initialUrl: string | null,
    bounds: BrowserBounds,
  ): Promise<BrowserTabState | null> {
    const { tabs, hooks, history, navigation, reveals, pageState, permissions } = this.#browser;
    const { tabId, projectId, boxId } = owner;
    const request = (this.#pendingShow = { tabId });
    this.#guardAgainstStrandedView();
    this.#leaveAllBut(tabId);
    if (!tabs.get(tabId)?.initialNavigationStarted) await hooks.preparingJar.run({ projectId, boxId });
    if (this.#pendingShow !== request) return null;
    const tab = tabs.ensureTab(owner);
    const wasActive = this.activeTabId === tabId;
    this.activeTabId = tabId;
    this.setBounds(tabId, bounds);
    if (!wasActive) {
      void hooks.tabActivated.run(tab);
      permissions.showNextPermissionPrompt();
    }
    reveals.markRevealShown(tabId);
    void labelDialogs(this.#browser, tab);
    if (!tab.initialNavigationStarted) {
      const remembered = history.take(tabId, initialUrl);
      if (remembered) void navigation.restore(tab, remembered);
      else if (initialUrl) navigation.load(tabId, initialUrl);
    }
    return pageState.stateFor(tab);
  }

  hide(tabId: string): void {
    if (this.#pendingShow?.tabId === tabId) this.#pendingShow = null;
    if (this.activeTabId === tabId) this.#leaveAllBut(null);
  }

  /** Nothing for a tab that is not the active one. */
  setBounds(tabId: string, bounds: BrowserBounds): void {
    const tab = this.activeTab;
    if (tab?.tabId !== tabId) return;
    const { width, height } = (this.activeTabBounds = bounds);
    if (width > 0 && height > 0) tab.displayedViewport = { viewport: { width, height }, at: Date.now() };
    this.#placeActiveView();
    this.#browser.status.refresh();
  }

  parkTab(tabId: string, { size, keepActive = false, pausePlayback = false }: ParkOptions = {}): void {
    const { tabs, history, hooks, status } = this.#browser;
    const tab = tabs.get(tabId);
    if (!tab) return;
    history.capture(tab);
    if (!keepActive) this.#deactivate(tabId);
    if (pausePlayback) void hooks.tabLeft.run(tab);
    this.stage.park(tab.view, size ?? this.parkedViewportFor(tab), this.activeTab?.view);
    status.dismissFor(tabId);
  }

  parkedViewportFor(tab: BrowserTab): BrowserViewport {
    return tab.displayedViewport?.viewport ?? DEFAULT_PARKED_VIEWPORT;
  }

  /** The tab's page gets the keyboard, now or when it comes onto the screen. */
  focusWhenShown(tabId: string): void {
    this.#pendingPageFocusTabId = tabId;
    this.#placeActiveView();
  }

  /** The tab closes. */
  forget(tabId: string): void {
    const { tabs, status, reveals } = this.#browser;
    const view = tabs.get(tabId)?.view;
    if (this.#pendingShow?.tabId === tabId) this.#pendingShow = null;
    this.#deactivate(tabId);
    status.dismissFor(tabId);
    reveals.noteDepartedReveal(tabId);
    if (view) this.stage.release(view);
  }

  /** The page that asked for what is on the screen is gone. Nothing shows until the next one asks. */
  releaseRendererSurfaces(): void {
    this.#pendingShow = null;
    this.#leaveAllBut(null);
    void this.#browser.hooks.windowPageLost.run();
  }

  #placeActiveView(): void {
    const { window } = this.#browser;
    const { activeTab: tab, activeTabBounds: bounds } = this;
    if (!tab || !bounds || !window) return;
    const { surface } = tab.view;
    if (surface.state !== 'shown' || !isSameBounds(surface.bounds, bounds)) surface.show(window, bounds);
    if (this.#pendingPageFocusTabId !== tab.tabId) return;
    this.#pendingPageFocusTabId = null;
    surface.focus();
  }

  #leaveAllBut(tabId: string | null): void {
    const left = this.activeTabId;
    if (left === null || left === tabId) return;
    this.#browser.reveals.noteDepartedReveal(left);
    this.parkTab(left, { pausePlayback: true });
  }

  #deactivate(tabId: string): void {
    if (this.#pendingPageFocusTabId === tabId) this.#pendingPageFocusTabId = null;
    if (this.activeTabId !== tabId) return;
    this.activeTabId = this.activeTabBounds = null;
    this.#browser.permissions.showNextPermissionPrompt();
  }

  /** Otherwise the last view would cover a page that has loaded anew, and take its clicks. */
  #guardAgainstStrandedView(): void {
    const contents = this.#browser.window?.contents;
    if (!contents || contents === this.#guarded) return;
    this.#guarded = contents;
    contents.onDocumentEnded(() => this.releaseRendererSurfaces());
    contents.onLoaded(() => {
      for (const { tabId } of this.#browser.tabs.all()) this.#browser.pageState.publishState(tabId);
      this.#browser.permissions.showNextPermissionPrompt();
    });
  }
}
