/*
 * Puts together what the window knows of a tab and sends it, and keeps the console lines of each
 * tab within bounds. The state is read afresh from the record and the live page at each publish,
 * so a caller changes the record first and publishes after. Both entry points take an id and do
 * nothing when its tab is gone, so late events do no harm.
 */
import { cutText } from '../../../lib/text-bounds.ts';
import type { BrowserConsoleEntry, BrowserTabState } from '../../../lib/types/browser/browser.ts';
import type { BrowserService } from '../browser-service.ts';
import type { BrowserTab } from './browser-tab.ts';

const MAX_CONSOLE_ENTRIES = 500;
const MAX_MESSAGE_LENGTH = 10_000;
const MAX_SOURCE_LENGTH = 2_048;

/**
 * The caller gives these five; id, tab and time are added on appending.
 */
type ConsoleInput = Pick<BrowserConsoleEntry, 'level' | 'message' | 'sourceId' | 'lineNumber' | 'frameUrl'>;

/** What the window is told of a tab, and the tab's console. */
export class PageState {
  readonly #browser: BrowserService;
  /**
   * One count for all tabs, so two entries in the same millisecond still get different ids, such
   * as `5:1` and `5:2`.
   */
  #consoleSequence = 0;

  constructor(browser: BrowserService) {
    this.#browser = browser;
  }

  stateFor(tab: BrowserTab): BrowserTabState {
    const { tabId, projectId, threadId, boxId, openerTabId, view, favicon, loadError, design, composition } = tab;
    const { url, title, isLoading, canGoBack, canGoForward } = view.navigation;
    return {
      tabId,
      projectId,
      threadId,
      boxId,
      openerTabId,
      url,
      title,
      favicon,
      loading: isLoading,
      hanging: view.isHanging,
      loadError,
      audible: view.isAudible,
      muted: view.isMuted,
      ...this.#browser.design.capture.stateFor(tab),
      zoomFactor: view.zoomFactor,
      design,
      composition,
      canGoBack,
      canGoForward,
    };
  }

  publishState(tabId: string): void {
    const tab = this.#browser.tabs.get(tabId);
    if (!tab) return;
    this.#browser.send('browser:state', this.stateFor(tab));
    this.#browser.send('browser:devToolsChanged', { tabId, open: tab.view.devTools.isOpen });
  }

  appendConsoleEntry(tabId: string, { level, message, sourceId, lineNumber, frameUrl }: ConsoleInput): void {
    const entries = this.#browser.tabs.get(tabId)?.consoleEntries;
    if (!entries) return;
    const timestamp = Date.now();
    entries.push({
      id: `${timestamp}:${++this.#consoleSequence}`,
      tabId,
      level,
      message: cutText(message, MAX_MESSAGE_LENGTH),
      sourceId: cutText(sourceId, MAX_SOURCE_LENGTH),
      lineNumber: Math.max(0, lineNumber),
      timestamp,
      frameUrl: frameUrl && cutText(frameUrl, MAX_SOURCE_LENGTH),
    });
    // Entries come one at a time, so dropping the oldest one is enough: 501 become 500.
    if (entries.length > MAX_CONSOLE_ENTRIES) entries.shift();
  }
}
