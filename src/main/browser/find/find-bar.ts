/*
 * Runs text searches in tabs and passes their results on to the find bar. A search leaves a
 * session for its tab, holding the request id that the finder returned; reports are matched
 * against that id and sent on only when the numbers differ from the last ones. Stopping a search
 * or committing a navigation ends the session, after which late reports find nothing to match.
 */
import type { BrowserFindRequest, FindStopAction } from '../../../lib/types/browser/browser-windows.ts';
import { isRecord } from '../../../lib/validation.ts';
import type { FindReport } from '../../../shell/index.ts';
import type { BrowserService } from '../browser-service.ts';
import type { BrowserTab } from '../tabs/browser-tab.ts';

const MAX_FIND_TEXT_LENGTH = 1_000;

/**
 * Throws on a wrong shape or overlong text, but treats a flag that isn't exactly `true` as false.
 */
export function validateBrowserFindRequest(value: unknown): BrowserFindRequest {
  if (!isRecord(value)) throw new TypeError('Browser find request must be an object');
  const { text, forward, findNext, matchCase } = value;
  if (typeof text !== 'string') throw new TypeError('Browser find request needs text');
  if (text.length > MAX_FIND_TEXT_LENGTH) throw new TypeError('Browser find text exceeds the cap');
  return { text, forward: forward === true, findNext: findNext === true, matchCase: matchCase === true };
}

interface FindSession {
  readonly requestId: number;
  readonly text: string;
  reported?: FindReport;
}

/** Tells the bar only of the search that it shows, and only what is new. */
export class BrowserFindBar {
  readonly #browser: BrowserService;
  /**
   * Held weakly, so a session doesn't keep its tab alive.
   */
  readonly #sessions = new WeakMap<BrowserTab, FindSession>();

  constructor(browser: BrowserService) {
    this.#browser = browser;
    browser.hooks.tabCreated.add((tab) => {
      tab.view.finder.onReport((report) => this.#publishFindResult(tab, report));
      tab.view.navigation.onCommitted(() => {
        const session = this.#sessions.get(tab);
        // Must come before the deletion, because publishing looks the session up. It sets the bar
        // to zero matches for the new page.
        if (session) this.#publishFindResult(tab, { requestId: session.requestId, matches: 0, activeMatchOrdinal: 0 });
        this.#sessions.delete(tab);
      });
    });
  }

  findInPage(tabId: string, { text, ...options }: BrowserFindRequest): void {
    if (text === '') return this.stopFindInPage(tabId, 'clearSelection');
    const tab = this.#browser.tabs.get(tabId);
    // Replaces the session and with it `reported`, so the first result of a new search goes out
    // even if its numbers equal the previous ones.
    if (tab) this.#sessions.set(tab, { text, requestId: tab.view.finder.find(text, options) });
  }

  stopFindInPage(tabId: string, action: FindStopAction): void {
    const tab = this.#browser.tabs.get(tabId);
    if (!tab) return;
    this.#sessions.delete(tab);
    tab.view.finder.stop(action);
  }

  #publishFindResult(tab: BrowserTab, report: FindReport): void {
    const session = this.#sessions.get(tab);
    if (session?.requestId !== report.requestId) return;
    const { matches, activeMatchOrdinal } = report;
    if (session.reported?.matches === matches && session.reported.activeMatchOrdinal === activeMatchOrdinal) return;
    session.reported = report;
    this.#browser.send('browser:findResult', { tabId: tab.tabId, text: session.text, matches, activeMatchOrdinal });
  }
}
