/*
 * Hosts pages in windows beside the tabs. A page comes from a tab handed over, an address loaded
 * at the side, an extension's view or a page's own request for a window. Each way checks its limit
 * first and ends in windows.host, which keeps the record and calls back to #wire for keys, menus,
 * console and navigation rules. Closing by the user passes through mayLeave, and menu choices go
 * as messages to the window's page.
 */
import { isAllowedPopupWindowUrl } from '../../../lib/browser/addresses.ts';
import { partitionOf } from '../../../lib/browser/partitions.ts';
import type { PopupWindowAction } from '../../../lib/types/browser/browser-windows.ts';
import type { BrowserPageOwner } from '../../../lib/types/browser/browser.ts';
import { GLOBAL_BROWSER_PROJECT_ID } from '../../../lib/types/thread.ts';
import type { Point } from '../../../lib/windows/view-layers.ts';
import type { View, WindowOpenHandler, WindowOpenRequest } from '../../../shell/index.ts';
import { Logger } from '../../base/logger.ts';
import type { BrowserService } from '../browser-service.ts';
import type { BrowserKeyboard } from '../keys/browser-keyboard.ts';
import { chooseFromMenu, type ChoiceItem } from '../menus/chrome-menus.ts';
import type { BrowserPageMenus } from '../menus/page-menus.ts';
import type { BrowserTab } from '../tabs/browser-tab.ts';
import { popupWindowViewport } from '../validation/viewports.ts';
import { BrowserPopupWindows, type PopupRecord } from './popup-windows.ts';

const MAX_POPUPS_OF_TAB = 12;
const MAX_SIDE_WINDOWS = 12;
const CLOSED_BY_USER = 'the user closed its window';

/** Opens pop-ups and side windows, and gives their pages what a tab's page has: keys, a menu, rules for addresses. */
export class BrowserPopups {
  readonly windows: BrowserPopupWindows;
  readonly #browser: BrowserService;
  readonly #keyboard: BrowserKeyboard;
  readonly #menus: BrowserPageMenus;

  constructor(browser: BrowserService, keyboard: BrowserKeyboard, menus: BrowserPageMenus) {
    // The arrow reads the keyboard and the menus only when a page is hosted, by which time the
    // lines below have set them.
    this.windows = new BrowserPopupWindows(browser, (record) => this.#wire(record));
    this.#browser = browser;
    this.#keyboard = keyboard;
    this.#menus = menus;
    browser.windowOpening.hostPopup = (owner, request) => this.#openPopupWindowFor(owner, request);
  }

  /** With its page as it is. */
  moveToSide(tab: BrowserTab): string | null {
    // Checked before the tab is handed over, so that a refused move leaves it as it was.
    if (!this.#hasRoomAtSide()) return null;
    const { url } = tab.view.navigation;
    const view = this.#browser.tabs.handOver(tab);
    // The icon is passed along, since a new record otherwise starts without one until the page
    // reports it again.
    return this.windows.host(tab, view, { url, side: true, viewport: null, favicon: tab.favicon }).id;
  }

  /** Answers once the page has loaded, so that an address which fails never costs a tab. */
  async openSideWindow(owner: BrowserPageOwner, url: string): Promise<string | null> {
    const { sessions, hooks } = this.#browser;
    if (!this.#hasRoomAtSide()) return null;
    const view = sessions.sessionForProject(owner.projectId, owner.boxId).createView();
    // Hosted before the first await, so the window counts towards the limit at once and calls
    // running side by side cannot all slip under it.
    const record = this.windows.host(owner, view, { url, side: true, viewport: null });
    try {
      // The address is loaded only after the jar is prepared and its cookies are there. A failure
      // of either step lands in the same catch as a failed load.
      await hooks.preparingJar.run({ projectId: owner.projectId, boxId: owner.boxId });
      await sessions.waitForCookies(partitionOf(owner));
      await view.navigation.load(url);
      return record.id;
    } catch (error) {
      // A page that sends itself elsewhere while it loads has not failed.
      if (!view.isDestroyed() && view.navigation.url !== '' && !view.navigation.showsErrorPage) return record.id;
      // Reached when the view is gone, has no address or shows an error page. If the page has
      // closed itself, its record is gone already and this does nothing.
      this.windows.close(record.id, 'its page could not be loaded');
      Logger.error('A browser tab could not be moved to the side panel:', error);
      return null;
    }
  }

  /** A page of an extension, which the extensions look after. */
  hostExtension(owner: BrowserPageOwner, view: View, extension: PopupRecord['extension'], url: string): PopupRecord {
    // Counts every record with this tab id, side windows and hidden pop-ups included: with 12
    // there, the next is refused.
    if (this.windows.all().filter(({ tabId }) => tabId === owner.tabId).length >= MAX_POPUPS_OF_TAB) {
      // The caller has already made the view, so it is closed here and no page runs on without a
      // record.
      view.close();
      throw new Error('This tab already holds the popups it may host');
    }
    return this.windows.host(owner, view, { url, side: false, viewport: null, extension });
  }

  /** Has its page ask about unsaved work. False when the user stays with it. */
  async mayLeave(id: string): Promise<boolean> {
    const record = this.windows.find(id);
    const show = (): void => this.#browser.send('browser:popupWindowAction', id, 'show', null);
    // An unknown id has nothing to lose and may go.
    return !record || this.#browser.tabs.mayLeavePage(record.view, show);
  }

  /** Unless the user stays with unsaved work. An extension's pop-up is put away, and keeps what it shows. */
  async closeByUser(id: string): Promise<void> {
    const record = this.windows.find(id);
    if (!record) return;
    if (record.extension?.kind !== 'popup') {
      // The question may take a while; close looks the id up again, so a window that went
      // meanwhile does no harm.
      if (await this.mayLeave(id)) this.windows.close(id, CLOSED_BY_USER);
      return;
    }
    // Asked before hiding, because parking the view may take the focus from it.
    const hadKeyboard = record.view.surface.isFocused();
    this.windows.hide(id);
    if (hadKeyboard) this.#browser.views.activeTab?.view.surface.focus();
    // Publishes the list without this record, which stays in the map with its page for the next
    // time.
    this.windows.change(record, { hidden: true });
  }

  async showPopupWindowMenu(record: PopupRecord, at: Point): Promise<void> {
    // Each choice is a function; when nothing is chosen there is none to call.
    (await chooseFromMenu(this.#browser, this.#menuItems(record), at))?.();
  }

  /** Null leaves the request to the rules for tabs. */
  #openPopupWindowFor(
    owner: BrowserPageOwner,
    { url, disposition, features }: WindowOpenRequest,
  ): ReturnType<WindowOpenHandler> {
    if (owner.projectId !== GLOBAL_BROWSER_PROJECT_ID || disposition !== 'new-window') return null;
    if (!isAllowedPopupWindowUrl(url)) {
      Logger.error('Browser popup window refused an address it may not navigate to:', url);
      return null;
    }
    // Past the limit the request falls back to the rules for tabs, whereas hostExtension throws.
    if (this.windows.all().filter(({ tabId }) => tabId === owner.tabId).length >= MAX_POPUPS_OF_TAB) {
      Logger.dev('Browser popup window refused: the tab already holds the maximum', owner.tabId);
      return null;
    }
    const hosted = { url, side: false, viewport: popupWindowViewport(features) };
    return (view) => void this.windows.host(owner, view, hosted);
  }

  #hasRoomAtSide(): boolean {
    // Counted over all tabs and projects, unlike the limit for pop-ups, which is for each tab.
    return this.windows.all().filter(({ side }) => side).length < MAX_SIDE_WINDOWS;
  }

  /**
   * Runs within view.follow, after the record's own tracking, so that listening ends when the page
   * is handed over.
   */
  #wire(record: PopupRecord): void {
    const { pageState, permissions, windowOpening } = this.#browser;
    const { id, tabId, view } = record;
    const { windows } = this;
    this.#keyboard.follow({
      view,
      // A getter, because the answer changes: once its tab is closed, a side window answers to the
      // tab of its project shown last.
      get tabId() {
        return windows.tabIdOf(record);
      },
      closePopup: () => void this.closeByUser(id),
    });
    view.input.onKey((key) => {
      // Other windows leave Escape to their page.
      if (record.extension?.kind !== 'popup' || key.type !== 'keyDown' || key.key !== 'Escape') return;
      key.preventDefault();
      void this.closeByUser(id);
    });
    this.#menus.followWishes(record);
    view.onContextMenu(
      (facts) => void this.#menus.showPageContextMenu(record, facts, record.extension ? [] : this.#menuItems(record)),
    );
    view.onConsole((message) => pageState.appendConsoleEntry(tabId, message));
    view.setWindowOpenHandler((request) => windowOpening.answer(record, request, windows.tabIdOf(record)));
    // The slash ends the id, so that a longer id with the same beginning does not match.
    const isOwnPage = (url: string): boolean =>
      record.extension !== null && url.startsWith(`chrome-extension://${record.extension.id}/`);
    view.navigation.onRequest((request) => {
      const { url, frame, isRedirect } = request;
      const isRefused = frame === view.mainFrame && !isRedirect && !isAllowedPopupWindowUrl(url) && !isOwnPage(url);
      // A copy with the tab of this moment; the record keeps the id it was opened with.
      const owner = { ...record, tabId: windows.tabIdOf(record) };
      // The offer stands first in the condition, so it is made for refused addresses too.
      if (permissions.offerExternalNavigation(owner, url, frame.url, view.navigation.url) || isRefused)
        request.preventDefault();
    });
  }

  /** The window's page carries them out, since it has the boxes and the room. */
  #menuItems({ id, side }: PopupRecord): ChoiceItem<() => void>[] {
    const item = (label: string, action: PopupWindowAction, boxId: string | null = null): ChoiceItem<() => void> => ({
      label,
      choice: () => {
        // The window may have closed while its menu was open.
        if (this.windows.find(id)) this.#browser.send('browser:popupWindowAction', id, action, boxId);
      },
    });
    const boxes = this.#browser.environment.library.getGlobalBrowserContextMenuBoxes();
    // 'New box' sends null as its box id, the others send their own.
    const inBox = (action: PopupWindowAction): ChoiceItem<() => void>[] => [
      item('New box', action),
      ...boxes.map((box) => item(box.name, action, box.id)),
    ];
    return [
      item(side ? 'Move to new tab' : 'Open in new tab', 'open'),
      item('Duplicate in new tab', 'duplicate'),
      { label: 'Move to box', submenu: inBox('moveBox') },
      { label: 'Duplicate in box', submenu: inBox('duplicateBox') },
      'separator',
      item('Full screen', 'fullscreen'),
    ];
  }
}
