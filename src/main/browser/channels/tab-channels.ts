/*
 * Registers the channels through which a window shows, moves, navigates, mutes and closes browser
 * tabs. Ids and other arguments arrive untyped, so they are checked here before they are handed to
 * the tab, view, navigation or jar services. A refused argument makes a `handle` channel fail
 * towards its caller, while the one `on` channel has no caller to answer.
 */
import { viewSourceUrl } from '../../../lib/browser/addresses.ts';
import { BROWSER_PAGE_ACTIONS } from '../../../lib/types/browser/browser.ts';
import { assertEnum } from '../../../lib/validation.ts';
import { Logger } from '../../base/logger.ts';
import type { TrustedIpcMain } from '../../ipc/trusted-ipc-main.ts';
import type { BrowserService } from '../browser-service.ts';
import type { BrowserTab } from '../tabs/browser-tab.ts';
import { runPageAction } from '../tabs/page-actions.ts';
import { validatePageOwner, validateProjectId, validateTabId, validateThreadId } from '../validation/ids.ts';
import { validateScrollbarTheme } from '../validation/page-values.ts';
import { validateBounds } from '../validation/viewports.ts';

export function serveTabChannels(ipc: Pick<TrustedIpcMain, 'handle' | 'on'>, browser: BrowserService): void {
  const { tabs, views, navigation } = browser;
  const requireTab = (tabId: unknown): BrowserTab => tabs.requireTab(validateTabId(tabId));

  ipc.handle('browser:show', (_event, tabId, projectId, threadId, url, bounds, boxId) => {
    const owner = validatePageOwner(tabId, projectId, threadId, boxId);
    // Where a tab has gone since is no address to load, and need not be one that could be.
    const isUnused = url === undefined || url === null || url === '' || tabs.get(owner.tabId)?.initialNavigationStarted;
    if (isUnused) return views.show(owner, null, validateBounds(bounds));
    // A tab with a page's source comes back like any other, after hibernating or closing.
    const isSource = typeof url === 'string' && viewSourceUrl(url) === url;
    // An address that `viewSourceUrl` maps to itself already names a page's source and goes on as
    // it is; any other must first pass the navigation check for this owner.
    return views.show(owner, isSource ? url : navigation.validateTabNavigationUrl(owner, url), validateBounds(bounds));
  });
  ipc.on('browser:setBounds', (_event, tabId, bounds) => {
    // Nobody awaits this channel, so a refusal ends in the log. Both checks run before `setBounds`
    // is called, so refused bounds change nothing.
    try {
      views.setBounds(validateTabId(tabId), validateBounds(bounds));
    } catch (error) {
      Logger.dev('Browser bounds were refused:', error);
    }
  });
  ipc.handle('browser:hide', (_event, tabId) => views.hide(validateTabId(tabId)));

  ipc.handle('browser:navigate', (_event, tabId, projectId, threadId, address, boxId) => {
    const owner = validatePageOwner(tabId, projectId, threadId, boxId);
    // Checked before `ensureTab`, so that a refused address throws without leaving a new tab
    // behind.
    const url = navigation.validateTabNavigationUrl(owner, address);
    // Not awaited: the caller gets its answer while the page may still be loading.
    void navigation.navigateTo(tabs.ensureTab(owner), url);
    views.focusWhenShown(owner.tabId);
  });
  ipc.handle('browser:runShortcut', (_event, tabId, action) =>
    runPageAction(browser, requireTab(tabId).view, assertEnum(action, BROWSER_PAGE_ACTIONS, 'Browser action')),
  );
  ipc.handle('browser:stop', (_event, tabId) => requireTab(tabId).view.navigation.stop());
  ipc.handle('browser:setMuted', (_event, tabId, muted) => {
    const tab = requireTab(tabId);
    // Stands before the hook and the view, so neither gets a value like 'false', which would count
    // as true.
    if (typeof muted !== 'boolean') throw new TypeError('Browser mute state must be a boolean');
    void browser.hooks.mutedByUser.run(tab, muted);
    tab.view.setMuted(muted);
  });
  ipc.handle('browser:setScrollbarTheme', (_event, theme) =>
    browser.configuration.setScrollbarTheme(validateScrollbarTheme(theme)),
  );

  ipc.handle('browser:destroy', (_event, tabId, reason) =>
    tabs.closeTab(
      validateTabId(tabId),
      assertEnum(reason, ['closed', 'hibernated', 'boxed', 'moved'], 'Browser tab close reason'),
    ),
  );
  ipc.handle('browser:destroyThread', (_event, project, thread) => {
    const [projectId, threadId] = [validateProjectId(project), validateThreadId(thread)];
    // Both ids must match, so a thread of the same id in another project keeps its tabs.
    tabs.releaseOwnedBy((owner) => owner.projectId === projectId && owner.threadId === threadId);
  });
  ipc.handle('browser:destroyProject', (_event, projectId, reason) =>
    browser.jars.releaseProject(
      validateProjectId(projectId),
      assertEnum(reason, ['hibernated', 'deleted'], 'Browser project close reason'),
    ),
  );
}
