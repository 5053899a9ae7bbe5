import { findBrowserSearchEngine } from '../../../lib/browser/search-engines.ts';
import type { AppConfig, BrowserSearchEngine } from '../../../lib/types/app-config.ts';
import type { BrowserScrollbarTheme } from '../../../lib/types/browser/browser.ts';
import type { BrowserService } from '../browser-service.ts';
import type { BrowserTab } from '../tabs/browser-tab.ts';

/** On a fine screen each picture of a page takes long, and a caret that blinks would need two a second. */
const STEADY_CARET = '@media (min-resolution: 1.5dppx) { * { caret-animation: manual } }';

/** What the rest of the app sets in the browser, and the app's styles in its pages. */
export class BrowserConfiguration {
  /** For the search that a page's menu offers. */
  searchEngine: BrowserSearchEngine = findBrowserSearchEngine('');
  readonly #browser: BrowserService;
  #scrollbarCss: string | undefined;
  /** What takes the sheet out of a tab's present document. */
  readonly #removers = new WeakMap<BrowserTab, () => Promise<void>>();

  constructor(browser: BrowserService) {
    this.#browser = browser;
  }

  follow(config: Pick<AppConfig, 'browserSearchEngine' | 'browserCustomSearchEngines'>): void {
    this.searchEngine = findBrowserSearchEngine(config.browserSearchEngine, config.browserCustomSearchEngines);
  }

  setScrollbarTheme({ thumb, thumbHover }: BrowserScrollbarTheme): void {
    const css = `::-webkit-scrollbar { width: 6px; height: 6px }
      ::-webkit-scrollbar-track, ::-webkit-scrollbar-corner { background: transparent }
      ::-webkit-scrollbar-thumb { background: ${thumb}; border-radius: 3px }
      ::-webkit-scrollbar-thumb:hover { background: ${thumbHover} }
      ${STEADY_CARET}`;
    if (css === this.#scrollbarCss) return;
    this.#scrollbarCss = css;
    for (const tab of this.#browser.tabs.all()) void this.#applyScrollbarTheme(tab);
  }

  /** Each document begins without them. */
  applyPageStyles(tab: BrowserTab): void {
    this.#removers.delete(tab);
    void this.#applyScrollbarTheme(tab);
  }

  /** The old sheet goes only once the new one is there, so that nothing flickers. */
  async #applyScrollbarTheme(tab: BrowserTab): Promise<void> {
    if (this.#scrollbarCss === undefined) return;
    // The engine keeps styles out of its own pages, such as the one for an error.
    const remove = await tab.view.insertUserStyle(this.#scrollbarCss).catch(() => undefined);
    if (!remove) return;
    const removeOlder = this.#removers.get(tab);
    this.#removers.set(tab, remove);
    await removeOlder?.().catch(() => {});
  }
}
