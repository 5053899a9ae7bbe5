import { isAllowedPopupWindowUrl, isBlobOf } from '../../../lib/browser/addresses.ts';
import type { BrowserPageOwner } from '../../../lib/types/browser/browser.ts';
import type { View, WindowOpenHandler, WindowOpenRequest } from '../../../shell/index.ts';
import type { BrowserService } from '../browser-service.ts';

const MAX_CHILD_TABS = 12;

type Answer = ReturnType<WindowOpenHandler>;

/** A window that a page asks for never becomes one of the desktop's: it is a pop-up inside the app, a tab, or nothing. */
export class WindowOpening {
  /** Set by whoever hosts pop-ups; null leaves the request to the rules for tabs. */
  hostPopup: ((owner: BrowserPageOwner, request: WindowOpenRequest) => Answer) | undefined;
  readonly #browser: BrowserService;

  constructor(browser: BrowserService) {
    this.#browser = browser;
  }

  /** A page whose own tab has closed names another, beside which its cards and pop-ups are shown. */
  answer(owner: BrowserPageOwner & { view: View }, request: WindowOpenRequest, besideTabId = owner.tabId): Answer {
    const { permissions, tabs } = this.#browser;
    const url = request.url || 'about:blank';
    const beside = { ...owner, tabId: besideTabId };
    if (permissions.offerExternalNavigation(beside, url, owner.view.navigation.url)) return null;
    const popup = this.hostPopup?.(beside, { ...request, url });
    if (popup) return popup;
    const children = tabs.all().filter(({ openerTabId }) => openerTabId === owner.tabId);
    const isAllowed =
      isAllowedPopupWindowUrl(url) ||
      isBlobOf(owner.view.navigation.url, url) ||
      this.#browser.navigation.isAllowedTabNavigation(owner, url);
    if (!isAllowed) return null;
    if (children.length >= MAX_CHILD_TABS) {
      const { tabId, projectId, threadId, boxId } = beside;
      this.#browser.send('browser:linkRefused', url, { tabId, projectId, threadId, boxId });
      return null;
    }
    const reveal = request.disposition !== 'background-tab';
    return (adopt) => tabs.openNewTabFor(owner, url, { adopt, reveal, openerTabId: owner.tabId });
  }
}
