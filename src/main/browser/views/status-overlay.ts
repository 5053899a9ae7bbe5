/*
 * Turns reports of a hovered link into messages that show or clear a bubble. A new target waits
 * for a timer; once that has fired, later targets replace it at once until the target is
 * dismissed. Both ways end in refresh, which works out the message from the target, the rest flag
 * and the active tab's bounds.
 */
import { cutText } from '../../../lib/text-bounds.ts';
import type { BrowserStatusOverlay } from '../../../lib/types/browser/browser.ts';
import type { BrowserService } from '../browser-service.ts';

/** Links that the pointer only passes over are never announced. */
export const STATUS_BUBBLE_DELAY_MS = 300;
const MAX_TEXT_LENGTH = 300;

/** The bubble with the address of the link under the pointer. */
export class StatusOverlay {
  readonly #browser: BrowserService;
  #target: { readonly tabId: string; readonly text: string } | undefined;
  #hasRested = false;
  #timer: NodeJS.Timeout | undefined;
  #shown: BrowserStatusOverlay | null = null;

  constructor(browser: BrowserService) {
    this.#browser = browser;
  }

  onTargetUrlReport(tabId: string, url: string): void {
    const text = statusTextForTarget(url);
    if (text === '') return this.dismissFor(tabId);
    if (!this.#browser.views.isPageOnScreen(tabId) || (this.#target?.tabId === tabId && this.#target.text === text))
      return;
    this.#target = { tabId, text };
    if (this.#hasRested) return this.refresh();
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => {
      this.#hasRested = true;
      this.refresh();
    }, STATUS_BUBBLE_DELAY_MS).unref();
  }

  dismissFor(tabId: string): void {
    if (this.#target?.tabId !== tabId) return;
    clearTimeout(this.#timer);
    this.#target = undefined;
    this.#hasRested = false;
    this.refresh();
  }

  refresh(): void {
    const bounds = this.#browser.views.activeTabBounds;
    const next =
      this.#target && this.#hasRested && bounds
        ? { url: this.#target.text, left: bounds.x, bottom: bounds.y + bounds.height }
        : null;
    // Compared as text because next is a new object on each call; a move of the view that changes
    // nothing here sends no message.
    if (JSON.stringify(next) === JSON.stringify(this.#shown)) return;
    this.#shown = next;
    this.#browser.send('browser:overlay:status', next);
  }
}

/** Without a user name, which could pose as the host. */
function statusTextForTarget(address: string): string {
  // Gives null for an address that doesn't parse, an empty one included, and the empty text then
  // dismisses the bubble.
  const url = URL.parse(address);
  if (!url || url.protocol === 'javascript:') return '';
  url.username = url.password = '';
  return cutText(url.href, MAX_TEXT_LENGTH, '…');
}
