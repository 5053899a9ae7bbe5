/*
 * Registers the handlers for what the window's page asks about the surroundings of a web page:
 * native menus, downloads, clearing of stored data and favicons. Arguments arrive untyped, so they
 * go through a validator before a unit of the browser service gets them, and a bad one throws
 * instead of being passed on. The menu handlers build their items from validated input, then let
 * `chooseFromMenu` open them at the point and return its answer.
 */
import { BROWSER_DOWNLOAD_ACTIONS } from '../../../lib/types/browser/browser-chrome.ts';
import { assertEnum, assertRecord, validateEntityId } from '../../../lib/validation.ts';
import type { Point } from '../../../lib/windows/view-layers.ts';
import { Logger } from '../../base/logger.ts';
import type { TrustedIpcMain } from '../../ipc/trusted-ipc-main.ts';
import { isFaviconHostname } from '../../ipc/validation/github-picture.ts';
import type { BrowserService } from '../browser-service.ts';
import { Favicons } from '../library/favicons.ts';
import {
  agentTabMenu,
  boxMenu,
  chooseFromMenu,
  downloadsMenu,
  newTabMenu,
  RAIL_MENU,
  tabMenu,
  tabSelectionMenu,
} from '../menus/chrome-menus.ts';
import { showSiteMenu } from '../menus/site-menu.ts';
import {
  boundedBoxLabel,
  validateOptionalBoxId,
  validateProjectId,
  validateSiteDataScopes,
  validateSiteMenuOrigin,
  validateTabId,
  validateThreadId,
} from '../validation/ids.ts';
import {
  validateBrowserBoxMenuInput,
  validateBrowserNewTabMenuInput,
  validateBrowserTabContextMenuInput,
  validateBrowserTabSelectionMenuInput,
} from '../validation/menu-inputs.ts';

const MAX_FAVICON_HOSTS = 50;

/**
 * Throws for strings, NaN and infinities; a finite number is rounded and kept from going below
 * zero, so 12.5 gives 13 and -3.6 gives 0. There is no upper limit.
 */
function validateSiteMenuPoint(value: unknown, label: string): number {
  if (typeof value !== 'number' || !Number.isFinite(value)) throw new TypeError(`Browser menu ${label} is invalid`);
  return Math.max(0, Math.round(value));
}

export const pointOf = (x: unknown, y: unknown): Point => ({
  x: validateSiteMenuPoint(x, 'x coordinate'),
  y: validateSiteMenuPoint(y, 'y coordinate'),
});

/** What stands around a page: the menus of tabs and toolbar, downloads and site data. */
export function serveChromeChannels(ipc: Pick<TrustedIpcMain, 'handle'>, browser: BrowserService): void {
  const { downloads, siteData } = browser;
  ipc.handle('browser:newTabMenu', (_event, input, x, y) =>
    chooseFromMenu(browser, newTabMenu(validateBrowserNewTabMenuInput(input)), pointOf(x, y)),
  );
  ipc.handle('browser:boxMenu', (_event, input, x, y) =>
    chooseFromMenu(browser, boxMenu(validateBrowserBoxMenuInput(input)), pointOf(x, y)),
  );
  ipc.handle('browser:tabSelectionMenu', (_event, input, x, y) =>
    chooseFromMenu(browser, tabSelectionMenu(validateBrowserTabSelectionMenuInput(input)), pointOf(x, y)),
  );
  // The muted state is read from the live view, not taken from the input. A tab that is no longer
  // listed counts as not muted, and its menu still opens.
  ipc.handle('browser:tabMenu', (_event, input, x, y) => {
    const tab = validateBrowserTabContextMenuInput(input);
    return chooseFromMenu(browser, tabMenu(tab, browser.tabs.get(tab.tabId)?.view.isMuted ?? false), pointOf(x, y));
  });
  ipc.handle('browser:railMenu', (_event, x, y) => chooseFromMenu(browser, RAIL_MENU, pointOf(x, y)));
  ipc.handle('browser:agentTabMenu', (_event, input, x, y) => {
    const { title } = assertRecord(input, 'Browser agent tab menu input');
    return chooseFromMenu(browser, agentTabMenu(boundedBoxLabel(title)), pointOf(x, y));
  });
  ipc.handle('browser:listAgentTabClaims', () => browser.agentTabs.claims());
  // Both ids are validated before `set` runs, so a bad tab id leaves the thread's earlier entry as
  // it was.
  ipc.handle('browser:bindAssistantPage', (_event, threadId, tabId) => {
    browser.agentTabs.assistantPageTabIds.set(validateThreadId(threadId), validateTabId(tabId));
  });

  ipc.handle('browser:siteMenu', (_event, projectId, host, origin, boxId, boxName, x, y) => {
    const site = {
      projectId: validateProjectId(projectId),
      host: boundedBoxLabel(host),
      origin: validateSiteMenuOrigin(origin),
      boxId: validateOptionalBoxId(boxId),
      boxName: boundedBoxLabel(boxName),
    };
    // Not awaited: the caller gets its reply without waiting for the menu, and a later failure is
    // logged. Bad arguments still throw to the caller, since they are validated before this call.
    showSiteMenu(browser, site, pointOf(x, y)).catch((error: unknown) =>
      Logger.error('Browser site menu could not be shown:', error),
    );
  });
  ipc.handle('browser:clearSiteData', (_event, projectId, scopes) =>
    siteData.clearSiteData(validateProjectId(projectId), validateSiteDataScopes(scopes)),
  );
  ipc.handle('browser:clearProjectData', (_event, projectId) =>
    siteData.clearProjectData(validateProjectId(projectId)),
  );

  ipc.handle('browser:listDownloads', (_event, projectId) => downloads.list(validateProjectId(projectId)));
  // The action is used as the method's name, so each entry of `BROWSER_DOWNLOAD_ACTIONS` must be a
  // method of the download manager that takes an id.
  ipc.handle('browser:downloadAction', (_event, id, action) =>
    downloads[assertEnum(action, BROWSER_DOWNLOAD_ACTIONS, 'Download action')](validateEntityId(id, 'Download ID')),
  );
  ipc.handle('browser:downloadsMenu', async (_event, projectId, x, y) => {
    const chosen = await chooseFromMenu(
      browser,
      downloadsMenu(downloads.list(validateProjectId(projectId))),
      pointOf(x, y),
    );
    // The window may have gone while the menu was open, so it is looked up again after the wait.
    if (!chosen || !browser.window) return;
    // Copying the link is handled here; any other action in this menu must name a method of the
    // download manager.
    if (chosen.action === 'copyLink') browser.web.copyText(browser.window, chosen.download.url);
    else await downloads[chosen.action](chosen.download.id);
  });

  const favicons = new Favicons();
  ipc.handle('browser:resolveFavicons', (_event, hosts) => {
    if (!Array.isArray(hosts)) throw new TypeError('Favicon hosts must be an array');
    // Filtering comes before the cut, so malformed hosts use up no places: of 60 hosts with 5
    // malformed, the first 50 of the remaining 55 are resolved and 5 are silently dropped.
    return favicons.resolveFavicons(hosts.filter(isFaviconHostname).slice(0, MAX_FAVICON_HOSTS));
  });
}
