/*
 * Builds the units for keys, find, page menus, Peek and pop-ups, and connects them to the handlers
 * that the window's page calls. Ids are validated before use; handlers that act on a tab's page
 * then look the tab up, while pop-up handlers look for a record that may have closed meanwhile.
 * Menus and pop-ups depend on each other, so the order in which they are built matters.
 */
import { FIND_STOP_ACTIONS } from '../../../lib/types/browser/browser-windows.ts';
import { GLOBAL_BROWSER_PROJECT_ID } from '../../../lib/types/thread.ts';
import { assertEnum, validateStringList } from '../../../lib/validation.ts';
import type { Point } from '../../../lib/windows/view-layers.ts';
import type { KeyChord } from '../../../shell/index.ts';
import type { TrustedIpcMain } from '../../ipc/trusted-ipc-main.ts';
import type { BrowserService } from '../browser-service.ts';
import { BrowserFindBar, validateBrowserFindRequest } from '../find/find-bar.ts';
import { BrowserKeyboard } from '../keys/browser-keyboard.ts';
import { BrowserPageMenus } from '../menus/page-menus.ts';
import { printPage, savePage } from '../menus/page-saving.ts';
import { LinkPeek } from '../peek/link-peek.ts';
import { BrowserPopups } from '../popups/browser-popups.ts';
import type { BrowserTab } from '../tabs/browser-tab.ts';
import { validateOptionalBoxId, validatePopupWindowId, validateTabId } from '../validation/ids.ts';
import { validateBrowserKeymap } from '../validation/keymap.ts';
import { validateBounds } from '../validation/viewports.ts';

type Ipc = Pick<TrustedIpcMain, 'handle'>;

/**
 * Anything but a finite number becomes 0 instead of throwing, even a numeric string: 4.6 gives 5,
 * while -3 and `'12'` give 0.
 */
const coordinate = (value: unknown): number => (Number.isFinite(value) ? Math.max(0, Math.round(Number(value))) : 0);
const pointOf = (x: unknown, y: unknown): Point => ({ x: coordinate(x), y: coordinate(y) });

/** What a person does with a page besides reading it: keys, menus, find, saving, Peek, pop-ups and side windows. */
export function servePageChannels(
  ipc: Ipc,
  browser: BrowserService,
  claimWindowKeys: (chords: readonly KeyChord[]) => void,
): BrowserPopups {
  const requireTab = (tabId: unknown): BrowserTab => browser.tabs.requireTab(validateTabId(tabId));
  const keyboard = new BrowserKeyboard(browser, claimWindowKeys);
  const findBar = new BrowserFindBar(browser);
  const peek = new LinkPeek(browser);
  const menus = new BrowserPageMenus(browser, {
    peek,
    // `popups` is declared further down and needs `menus` itself. The arrow function reads it when
    // it is called, so this must not be called while the menus are being constructed; it would
    // throw.
    openSideWindow: (owner, url) => popups.openSideWindow(owner, url),
  });
  const popups: BrowserPopups = new BrowserPopups(browser, keyboard, menus);

  ipc.handle('browser:setKeymap', (_event, keymap) => keyboard.setKeymap(validateBrowserKeymap(keymap)));
  // Null is a valid value here and is passed on as it is; anything else must be a tab id.
  ipc.handle('browser:setToolbarFocus', (_event, tabId) =>
    keyboard.setToolbarFocus(tabId === null ? null : validateTabId(tabId)),
  );
  ipc.handle('browser:find', (_event, tabId, request) =>
    findBar.findInPage(validateTabId(tabId), validateBrowserFindRequest(request)),
  );
  ipc.handle('browser:stopFind', (_event, tabId, action) =>
    findBar.stopFindInPage(validateTabId(tabId), assertEnum(action, FIND_STOP_ACTIONS, 'Browser find action')),
  );
  ipc.handle('browser:pageMenu', (_event, tabId, x, y) => menus.showPageMenu(requireTab(tabId), pointOf(x, y)));
  ipc.handle('browser:savePage', (_event, tabId) => savePage(browser, requireTab(tabId).view));
  ipc.handle('browser:printPage', (_event, tabId) => printPage(browser, requireTab(tabId).view));
  ipc.handle('browser:keepPeek', (_event, tabId) => peek.keep(requireTab(tabId)));
  servePopupChannels(ipc, browser, popups);
  return popups;
}

function servePopupChannels(ipc: Ipc, browser: BrowserService, popups: BrowserPopups): void {
  const { tabs, navigation } = browser;
  const { windows } = popups;
  ipc.handle('browser:listPopupWindows', () => windows.list());
  ipc.handle('browser:showPopupWindow', (_event, id, frame) =>
    windows.show(validatePopupWindowId(id), validateBounds(frame)),
  );
  ipc.handle('browser:hidePopupWindow', (_event, id) => windows.hide(validatePopupWindowId(id)));
  ipc.handle('browser:closePopupWindow', (_event, id) => popups.closeByUser(validatePopupWindowId(id)));
  // A window that has closed in the meantime is no error: nothing is reloaded.
  ipc.handle('browser:reloadPopupWindow', (_event, id) =>
    windows.find(validatePopupWindowId(id))?.view.navigation.reload(),
  );
  ipc.handle('browser:popupWindowMenu', async (_event, id, x, y) => {
    const record = windows.find(validatePopupWindowId(id));
    if (record) await popups.showPopupWindowMenu(record, pointOf(x, y));
  });
  ipc.handle('browser:mayLeave', async (_event, ids) => {
    // One after the other: each comes before the user when it asks.
    for (const id of validateStringList(ids, 'Browser pages')) {
      const isLeft = id.startsWith('popup:')
        ? popups.mayLeave(validatePopupWindowId(id))
        : tabs.mayLeave(validateTabId(id));
      // The first refusal ends the round, and the pages after it are not asked. An empty list
      // gives true. Nothing is closed here.
      if (!(await isLeft)) return false;
    }
    return true;
  });
  // Turns a pop-up into a tab in one of three ways: a second copy, the same live page handed over,
  // or a new page in another box that takes over the history.
  ipc.handle('browser:openPopupAsTab', async (_event, id, duplicate, box) => {
    const record = windows.find(validatePopupWindowId(id));
    if (!record) return;
    if (typeof duplicate !== 'boolean') throw new Error('Invalid popup action');
    const { tabId, projectId, threadId, view } = record;
    // A box that is left out keeps the pop-up's own; a given one is validated and replaces it.
    const owner = { tabId, projectId, threadId, boxId: box === undefined ? record.boxId : validateOptionalBoxId(box) };
    // Checked before anything moves, so a refused address leaves the pop-up as it was.
    const url = navigation.validateTabNavigationUrl(owner, view.navigation.url);
    // The pop-up stays open beside its copy.
    if (duplicate) return void tabs.openNewTabFor(owner, url);
    // In the same box the live page itself is adopted, so nobody is asked about unsaved work. The
    // known favicon is carried over from the record.
    if (owner.boxId === record.boxId) {
      const tab = tabs.openNewTabFor(owner, url, { adopt: windows.handOver(record) });
      tab.favicon = record.favicon;
      return browser.configuration.applyPageStyles(tab);
    }
    // In another box the address is opened in a new page and the old one is closed, so unsaved
    // work would be lost: the user may refuse, and then nothing changes.
    if (!(await popups.mayLeave(record.id))) return;
    // Opened before the pop-up closes, because the history is read from its view.
    tabs.openNewTabFor(owner, url, { history: view.navigation.history });
    windows.close(record.id, 'opened as a browser tab');
  });
  ipc.handle('browser:moveTabToSidePanel', async (_event, tabId, url) => {
    const tab = tabs.get(validateTabId(tabId));
    // This also answers null for a tab that is not found, since its project is then undefined.
    if (tab?.projectId !== GLOBAL_BROWSER_PROJECT_ID) return null;
    // If the tab is still at the requested address, its own page moves over. Otherwise, even if
    // just a trailing slash differs, the address is validated and opened in a side window of its
    // own.
    return tab.view.navigation.url === url
      ? popups.moveToSide(tab)
      : await popups.openSideWindow(tab, navigation.validateTabNavigationUrl(tab, url));
  });
}
