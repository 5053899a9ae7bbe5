/*
 * Decides where the pop-ups, side panels, windows and tabs of extensions stand, and moves or
 * closes them as tabs change. Work comes from the user's press, from requests in an extension's
 * mailbox, from browser hooks and from views that an extension has opened by itself. Pop-ups,
 * panels and windows become records in the browser's pop-up windows, found again by extension,
 * partition and kind, while other pages go to the tab strip. Many steps wait on the browser, so
 * the code joins presses under way and looks for an open panel only after its last wait.
 */
import { partitionOf } from '../../../lib/browser/partitions.ts';
import { errorText } from '../../../lib/error-text.ts';
import { extensionJarIdFor, extensionRunsInJar } from '../../../lib/extensions/jars.ts';
import type { BridgeCommand, ExtensionMailbox, SidePanelOption } from '../../../lib/extensions/wire.ts';
import type { ExtensionWindowKind } from '../../../lib/types/browser/browser-windows.ts';
import type { BrowserJar } from '../../../lib/types/browser/browser.ts';
import type { View } from '../../../shell/index.ts';
import { Logger } from '../../base/logger.ts';
import type { BrowserPopups } from '../../browser/popups/browser-popups.ts';
import type { PopupRecord } from '../../browser/popups/popup-windows.ts';
import type { BrowserTab } from '../../browser/tabs/browser-tab.ts';
import type { BrowserExtensionService } from '../extension-service.ts';

/** What pages and pop-ups of extensions lie at. */
const EXTENSION_SCHEME = 'chrome-extension:';
/** The first answer comes once the page is there, each further one as soon as its size is not what was told. */
const NEXT_SIZE = `new Promise((tell) => {
  const told = globalThis.toldSize;
  const size = () => tell((globalThis.toldSize = [innerWidth, innerHeight]));
  const isThere = document.readyState === 'complete';
  if (told ? String(told) !== String([innerWidth, innerHeight]) : isThere && innerWidth > 1) size();
  else addEventListener(told || isThere ? 'resize' : 'load', size, { once: true });
})`;

/** Gives a place beside a tab, or in the strip, to all that an extension opens. */
export class ExtensionPages {
  readonly #extensions: BrowserExtensionService;
  /** The document of its tab for which a pop-up was opened. */
  readonly #openedFor = new WeakMap<PopupRecord, number>();
  /** By jar, extension and tab: a second press waits for the first. */
  readonly #opening = new Map<string, Promise<string | null>>();

  constructor(extensions: BrowserExtensionService) {
    this.#extensions = extensions;
    const { hooks } = extensions.environment.browser;
    // Each session gets a handler that remembers its jar, since a stray view arrives without one.
    hooks.jarConfigured.add((session, jar) =>
      session.setStrayViewHandler((view, url) => this.#takeStray(jar, view, url)),
    );
    hooks.tabActivated.add((tab) => this.#follow(tab));
    hooks.tabClosing.add((tab) => this.#tabClosed(tab));
  }

  /** The user has pressed the extension's button. Answers the window in which its pop-up stands. */
  press(tab: BrowserTab, extensionId: string): Promise<string | null> {
    return this.#openOnce(tab, extensionId, true);
  }

  /** Unless the user has pressed the button, an extension without a pop-up does nothing. */
  #openOnce(tab: BrowserTab, extensionId: string, byUser: boolean): Promise<string | null> {
    const key = `${tab.tabId} ${extensionId}`;
    // The entry goes when the press has settled, failed or not, so a failure does not block the
    // next press.
    return this.#opening.getOrInsertComputed(key, () =>
      this.#press(tab, extensionId, byUser).finally(() => this.#opening.delete(key)),
    );
  }

  /** Null when it has none, or does not run in the jar. */
  optionsUrl({ projectId, boxId }: BrowserJar, extensionId: string): string | null {
    const record = this.#extensions.registry.get(extensionId);
    // An extension that is unknown, disabled or not meant for this jar ends up as null, just like
    // one without an options page.
    const runs = record?.enabled && extensionRunsInJar(record, extensionJarIdFor(projectId, boxId));
    return runs && record.optionsPath ? pageUrl(extensionId, record.optionsPath) : null;
  }

  async openOptions(jar: BrowserJar, extensionId: string): Promise<void> {
    const url = this.optionsUrl(jar, extensionId);
    if (!url) throw new Error('The extension has no options page');
    // A tab of the same jar is needed, as the options page is opened on its behalf.
    const owner = this.#tabOf(jar);
    if (!owner) throw new Error('There is no page to open it beside');
    this.#extensions.environment.browser.tabs.openNewTabFor(owner, url);
    // It takes the place of the pop-up that has led there.
    for (const { id } of this.#windowsOf(extensionId, jar, 'popup')) this.#popups.closeByUser(id);
  }

  /** What is new in a mailbox. Requests are shown again and again, and each counts once. */
  handleRequests(jar: BrowserJar, extensionId: string, mail: ExtensionMailbox, before?: ExtensionMailbox): void {
    // Looks for a number above all the earlier ones. With 1 and 2 seen before and 1, 2 and 3 now,
    // only 3 is new; without an earlier mailbox each one is.
    const isNew = ({ seq }: { seq: number }, earlier: readonly { seq: number }[] = []): boolean =>
      earlier.every((each) => each.seq < seq);
    for (const request of mail.sidePanel.requests) {
      if (!isNew(request, before?.sidePanel.requests)) continue;
      // A panel to close is found by jar and extension alone, whereas one to open first needs the
      // tab that the request names, and is dropped if there is none.
      if (request.kind === 'close') this.#closePanel(jar, extensionId);
      else void this.#tabNumbered(jar, request.tabId).then((tab) => tab && this.#openPanel(tab, extensionId, mail));
    }
    for (const request of mail.actionPopups) {
      if (!isNew(request, before?.actionPopups)) continue;
      const tab = this.#tabOf(jar);
      // Focusing goes by the number in the request. A pop-up goes to the tab from `#tabOf`,
      // whatever number came with it.
      if (request.kind === 'focus-window') void this.#bringForward(jar, extensionId, request.tabId);
      else if (tab)
        this.#openOnce(tab, extensionId, false).catch((error: unknown) =>
          Logger.dev('An extension action popup could not be opened:', errorText(error)),
        );
    }
  }

  /** A window that the extension has opened comes beside the tab on the screen. Otherwise it means a tab. */
  async #bringForward(jar: BrowserJar, extensionId: string, tabNumber: number): Promise<void> {
    const { window, views } = this.#extensions.environment.browser;
    for (const record of this.#windowsOf(extensionId, jar, 'window')) {
      // A view that cannot tell its number is passed over, so one that has just closed does not
      // stop the search.
      if ((await record.view.extensionTabId().catch(() => -1)) !== tabNumber) continue;
      // Without any tab in the jar the window keeps its place and is only raised. Adding to
      // `activation` is what marks it as brought forward.
      const { tabId, threadId } = this.#tabOf(jar) ?? record;
      return this.#popups.windows.change(record, { tabId, threadId, activation: record.activation + 1 });
    }
    const tab = await this.#tabNumbered(jar, tabNumber);
    if (!tab) return;
    window?.focus();
    // A tab in the background does not take the keyboard; only the app's window comes to the front
    // then.
    if (tab.tabId === views.activeTabId) tab.view.surface.focus();
  }

  closeAllOf(extensionId: string, jar: BrowserJar): void {
    for (const { id } of this.#windowsOf(extensionId, jar))
      this.#popups.windows.close(id, 'its extension was unloaded');
  }

  get #popups(): BrowserPopups {
    // Throws when there is no place for pop-ups, for callers that need one. `#windowsOf` and
    // `#tabClosed` ask the browser directly instead, and find no windows then.
    const { popups } = this.#extensions.environment.browser;
    if (!popups) throw new Error('The browser has no place for pop-ups yet');
    return popups;
  }

  #windowsOf(extensionId: string, jar: BrowserJar, kind?: ExtensionWindowKind): PopupRecord[] {
    const partition = partitionOf(jar);
    // Compares partitions and not project and box, so that all who share a jar find the same
    // windows. Without a kind, all three are found.
    return (this.#extensions.environment.browser.popups?.windows.all() ?? []).filter(
      (record) =>
        record.extension?.id === extensionId &&
        partitionOf(record) === partition &&
        (!kind || record.extension.kind === kind),
    );
  }

  async #press(tab: BrowserTab, extensionId: string, byUser: boolean): Promise<string | null> {
    const record = this.#extensions.installed(extensionId);
    const { windows } = this.#popups;
    if (!record.enabled || !extensionRunsInJar(record, extensionJarIdFor(tab.projectId, tab.boxId)))
      throw new Error('That extension does not run in this box');
    // The button may be pressed before the jar's extensions have loaded, and bridge and mail can
    // be looked up only after that.
    await this.#extensions.runtime?.ensureJarLoaded(tab.projectId, tab.boxId);
    const jar = this.#extensions.loaded.get(tab.partition);
    const bridge = jar?.bridges.get(extensionId);
    bridge?.wake();
    const mail = jar?.mail.get(extensionId);
    // An extension that opens its panel by the button has no pop-up window, hence null. If its
    // panel has no page, the press goes on as an ordinary one.
    if (mail?.sidePanel.behavior?.openPanelOnActionClick && (await this.#openPanel(tab, extensionId, mail)))
      return null;

    const [open] = this.#windowsOf(extensionId, tab, 'popup');
    // The pop-up is raised only while its tab still shows the document for which it was opened.
    // After a navigation the generation differs, and a new pop-up takes its place.
    if (open?.tabId === tab.tabId && this.#openedFor.get(open) === tab.navigationGeneration) {
      windows.change(open, { hidden: false, activation: open.activation + 1 });
      return open.id;
    }
    // At most one pop-up per extension and jar is kept, so this one goes even if nothing opens
    // after it.
    if (open) windows.close(open.id, 'it was opened for another page');
    const tabNumber = await tab.view.extensionTabId();
    // The running extension may have set another pop-up for this tab, so it is asked first. The
    // path in the record serves only when there is no bridge.
    const popup = bridge
      ? await bridge.ask(`chrome.action.getPopup({ tabId: ${tabNumber} })`)
      : (record.popupPath ?? '');
    // Pressing a button without a pop-up makes the extension act on the page, which mail or a
    // change of tab must not cause.
    if (popup === '' && !byUser) return null;
    const view = await tab.view.session.extensions.pressButton(extensionId, tab.view, popup !== '');
    if (!view) return null;
    const hosted = this.#host(tab, view, extensionId, 'popup', String(popup));
    // Remembered for the next press, which compares it with the tab's generation at that time.
    this.#openedFor.set(hosted, tab.navigationGeneration);
    // Runs for as long as the view lives, so the press does not wait for it.
    void this.#followSize(hosted);
    return hosted.id;
  }

  #host(tab: BrowserTab, view: View, id: string, kind: ExtensionWindowKind, url: string): PopupRecord {
    const name = this.#extensions.registry.get(id)?.name ?? id;
    return this.#popups.hostExtension(tab, view, { id, name, kind }, url);
  }

  /** A pop-up has the size that its page wants, and may change it. After a crash an ordinary page stands there, which has ours. */
  async #followSize(record: PopupRecord): Promise<void> {
    let hasOwnSize = true;
    // Also ends the loop: the answer that was awaited when the page went is thrown away, so the
    // last size stays.
    record.view.onGone(() => (hasOwnSize = false));
    while (!record.view.isDestroyed()) {
      // The last size told is kept as a global in the page's separate world. If that was 300 by
      // 200, the next call answers at once at 320 by 200, but waits for a resize at 300 by 200. A
      // new document starts without it and tells its size again.
      const size = await record.view.mainFrame.evaluate(NEXT_SIZE, { world: 'size' }).catch(() => undefined);
      if (!hasOwnSize) return;
      // Without an answer, for instance during a navigation, the pause keeps the loop from
      // spinning. The timer is unreferenced so that it does not hold the process open.
      if (Array.isArray(size)) this.#popups.windows.change(record, { size: { width: size[0], height: size[1] } });
      else await new Promise((resolve) => setTimeout(resolve, 100).unref());
    }
  }

  /** Whether there is a page for it. */
  async #openPanel(tab: BrowserTab, extensionId: string, { sidePanel }: ExtensionMailbox): Promise<boolean> {
    // With no number, only the option for all tabs can supply the path.
    const tabNumber = await tab.view.extensionTabId().catch(() => undefined);
    const path = panelPath(sidePanel.options, tabNumber);
    if (!path) {
      Logger.dev('An extension side panel was requested with no usable path:', extensionId);
      return false;
    }
    const url = pageUrl(extensionId, path);
    const { session } = tab.view;
    await session.extensions.bringToFront(tab.view).catch(() => {});
    // Nothing may come between this look and the new panel: two requests at once would open two.
    const [open] = this.#windowsOf(extensionId, tab, 'panel');
    // Same tab and same page: the panel stays as it is and keeps what the user has entered.
    // Another page or tab gets a new view.
    if (open?.tabId === tab.tabId && open.firstUrl === url) return true;
    if (open) this.#popups.windows.close(open.id, 'its extension opened it on another tab');
    const view = session.createView();
    const record = this.#host(tab, view, extensionId, 'panel', url);
    const tell = (kind: 'side-panel-opened' | 'side-panel-closed'): void => {
      const command: BridgeCommand = { kind, tabId: tabNumber ?? null };
      // The bridge is looked up at each call, as the panel may close long after it opened, when
      // the extension may have none left.
      void this.#extensions.bridge(tab.projectId, tab.boxId, extensionId)?.push(command);
    };
    tell('side-panel-opened');
    // Hangs on the view, so the extension is told of the closing whichever way it comes about.
    view.onClosed(() => tell('side-panel-closed'));
    view.navigation.load(url).catch((error: unknown) => {
      // A view closed while loading makes the load fail as well, which is not worth a message.
      if (!view.isDestroyed()) Logger.dev('Browser extension side panel could not be loaded:', errorText(error));
      this.#popups.windows.close(record.id, 'its page could not be loaded');
    });
    // Answers before the page has loaded; a failure later closes the window but does not change
    // this answer.
    return true;
  }

  #closePanel(jar: BrowserJar, extensionId: string): void {
    for (const { id } of this.#windowsOf(extensionId, jar, 'panel'))
      this.#popups.windows.close(id, 'its extension closed it');
  }

  /** The one on the screen, if it is of the jar. */
  #tabOf(jar: BrowserJar, except?: BrowserTab): BrowserTab | undefined {
    const { tabs, views } = this.#extensions.environment.browser;
    // `except` leaves out a tab that is closing, which may still be in the list and would be
    // chosen as its own successor.
    const own = tabs.all().filter((tab) => tab.partition === partitionOf(jar) && tab !== except);
    // With no tab of this jar on the screen the first one serves, and undefined means that the jar
    // has none.
    return own.find(({ tabId }) => tabId === views.activeTabId) ?? own[0];
  }

  async #tabNumbered(jar: BrowserJar, tabNumber: number | undefined): Promise<BrowserTab | undefined> {
    // A request without a number means the tab at hand.
    if (tabNumber === undefined) return this.#tabOf(jar);
    // Numbers are asked of the views one after another, so this takes a while and the tab may have
    // changed by the time it answers.
    for (const tab of this.#extensions.environment.browser.tabs.all())
      if (tab.partition === partitionOf(jar) && (await tab.view.extensionTabId().catch(() => -1)) === tabNumber)
        return tab;
    return undefined;
  }

  /** Panels speak for the tab on the screen, and so do the pop-ups that are open. */
  #follow(tab: BrowserTab): void {
    if (!this.#extensions.loaded.has(tab.partition)) return;
    tab.view.session.extensions.bringToFront(tab.view).catch(() => {});
    for (const record of this.#popups.windows.all()) {
      const { extension, tabId, hidden } = record;
      // Hidden windows and those already at this tab are left alone, and so are those of other
      // jars.
      if (!extension || hidden || tabId === tab.tabId || partitionOf(record) !== tab.partition) continue;
      // A panel moves over with its page intact. A pop-up is asked for anew, since it may differ
      // by tab: the old one closes, and another opens only if this tab has one. Windows of the
      // third kind stay where they are.
      if (extension.kind === 'panel') this.#popups.windows.change(record, { tabId: tab.tabId, threadId: tab.threadId });
      else if (extension.kind === 'popup')
        this.#openOnce(tab, extension.id, false).catch((error: unknown) =>
          Logger.dev('A retained extension popup could not refresh for its tab:', errorText(error)),
        );
    }
  }

  #tabClosed(tab: BrowserTab): void {
    this.#extensions.environment.browser.popups?.windows
      .all()
      .filter(({ tabId, extension }) => tabId === tab.tabId && extension?.kind === 'panel')
      .forEach((record) => {
        // A panel outlives its tab while the jar has another one to stand beside.
        const next = this.#tabOf(tab, tab);
        if (next) this.#popups.windows.change(record, { tabId: next.tabId, threadId: next.threadId });
        else this.#popups.windows.close(record.id, 'its tab closed');
      });
    // The number is asked for right away, while the closing tab's view may still give it; if it
    // does not, the rest is skipped.
    if (this.#extensions.loaded.has(tab.partition))
      void tab.view
        .extensionTabId()
        .then((tabNumber) => this.#extensions.darkReader.tabClosed(tab, tabNumber))
        .catch(() => {});
  }

  /** A tab or a window that an extension has opened by itself. */
  #takeStray(jar: BrowserJar, view: View, url: string): boolean {
    const { browser } = this.#extensions.environment;
    const owner = this.#tabOf(jar);
    const isBlank = url === '' || url === 'about:blank';
    // A blank page is let through without asking the navigation rules, while any other address
    // must be allowed for the owner.
    if (!owner || !(isBlank || browser.navigation.isAllowedTabNavigation(owner, url))) {
      Logger.dev('An extension asked for a tab that it may not open:', url);
      return false;
    }
    // An address that cannot be parsed gives null, and the empty object turns that into two
    // undefined parts, which lead to an ordinary tab.
    const { protocol, hostname: extensionId } = URL.parse(url) ?? {};
    void view.session.extensions
      .isInPopupWindow(view)
      .catch(() => false)
      .then((isWindow) => {
        // The view may have closed while the question was under way, and there is nothing left to
        // place then.
        if (view.isDestroyed()) return;
        // Only an extension's own page in a pop-up window becomes a window beside the tab.
        // Anything else goes to the strip, which takes over the existing view instead of loading
        // the address in a new one.
        if (isWindow && protocol === EXTENSION_SCHEME && extensionId)
          this.#host(owner, view, extensionId, 'window', url);
        else browser.tabs.openNewTabFor(owner, url, { adopt: view });
      })
      .catch((error: unknown) => Logger.dev('An extension window could not be shown:', errorText(error)));
    // The handler has to answer at once, so the view is accepted here before its place is known.
    return true;
  }
}

/**
 * Leading slashes are dropped, so `/popup.html` and `popup.html` give the same address.
 */
const pageUrl = (extensionId: string, path: string): string =>
  `${EXTENSION_SCHEME}//${extensionId}/${path.replace(/^\/+/, '')}`;

/** A tab's own, unless it is switched off there; then the one for all tabs. */
function panelPath(options: readonly SidePanelOption[], tabId: number | undefined): string | undefined {
  // The first check matters when the tab's number is unknown: undefined would otherwise match the
  // option for all tabs. With `a.html` for all and `b.html` for tab 7, tab 7 gets `b.html` and tab
  // 8 gets `a.html`.
  const own = options.find((option) => option.tabId !== undefined && option.tabId === tabId);
  const option = own && own.enabled !== false ? own : options.find((each) => each.tabId === undefined);
  // An empty path counts as none, so the caller opens no panel for it.
  return option?.path || undefined;
}
