import { isAllowedPopupWindowUrl } from '../../../lib/browser/addresses.ts';
import type { BrowserPageOwner } from '../../../lib/types/browser.ts';
import type { WindowOpenHandler, WindowOpenRequest } from '../../../shell/index.ts';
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

  answer(owner: BrowserPageOwner, request: WindowOpenRequest): Answer {
    const { permissions, tabs } = this.#browser;
    const url = request.url || 'about:blank';
    if (permissions.offerExternalNavigation(owner, url)) return null;
    const popup = this.hostPopup?.(owner, { ...request, url });
    if (popup) return popup;
    const children = tabs.all().filter(({ openerTabId }) => openerTabId === owner.tabId);
    if (!isAllowedPopupWindowUrl(url) || children.length >= MAX_CHILD_TABS) return null;
    return (adopt) => tabs.openNewTabFor(owner, url, { adopt, reveal: request.disposition !== 'background-tab' });
  }
}
