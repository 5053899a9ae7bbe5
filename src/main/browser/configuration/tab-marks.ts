import { isDeepStrictEqual } from 'node:util';
import { webOrigin } from '../../../lib/browser/addresses.ts';
import type { BrowserBounds, DesignMark, TabMark } from '../../../lib/types/browser/browser.ts';
import { Logger } from '../../base/logger.ts';
import type { BrowserService } from '../browser-service.ts';
import type { BrowserTab } from '../tabs/browser-tab.ts';

export const NO_TAB_MARK: Readonly<TabMark> = { design: null, composition: null };

/** Which design or composition a tab shows. */
export class TabMarks {
  /** Set by the studio, which knows the folder behind an address. */
  recogniser: ((projectId: string, threadId: string, url: string) => Promise<TabMark>) | undefined;
  readonly #browser: BrowserService;

  constructor(browser: BrowserService) {
    this.#browser = browser;
  }

  markDesignTab(tabId: string, design: DesignMark): void {
    const tab = this.#browser.tabs.requireTab(tabId);
    this.#land(tab, { design, composition: tab.composition });
  }

  /** After each navigation. A mark stays while the tab stays on its origin. */
  async refreshTabMark(tab: BrowserTab): Promise<void> {
    const { url } = tab.view.navigation;
    try {
      const recognised = (await this.recogniser?.(tab.projectId, tab.threadId, url)) ?? NO_TAB_MARK;
      if (!this.#browser.tabs.holds(tab) || tab.view.navigation.url !== url) return;
      const isKnown = recognised.design !== null || recognised.composition !== null;
      if (isKnown || (tab.composition ?? tab.design)?.origin !== webOrigin(url)) this.#land(tab, recognised);
    } catch (error) {
      Logger.error('Browser tab recognition failed:', error);
    }
  }

  /** `owns` tells the threads of the assistant whose folder it is, where it is an assistant's. */
  relocateWorkFolder(
    projectId: string,
    from: string,
    to: string,
    owns: (threadId: string) => boolean = () => true,
  ): void {
    const moved = <Mark extends DesignMark>(mark: Mark | null): Mark | null =>
      mark?.directory === from ? { ...mark, directory: to } : mark;
    for (const tab of this.#browser.tabs.all()) {
      if (tab.projectId === projectId && owns(tab.threadId))
        this.#land(tab, { design: moved(tab.design), composition: moved(tab.composition) });
    }
  }

  /** Where a rectangle of a tab's page lies in the window. The page has no say in that. */
  anchorInWindow(tabId: string, rect: BrowserBounds): BrowserBounds {
    const view = this.#browser.tabs.get(tabId)?.view;
    if (!view) return rect;
    const { zoomFactor: zoom, surface } = view;
    return {
      x: Math.round(surface.bounds.x + rect.x * zoom),
      y: Math.round(surface.bounds.y + rect.y * zoom),
      width: Math.round(rect.width * zoom),
      height: Math.round(rect.height * zoom),
    };
  }

  #land(tab: BrowserTab, { design, composition }: TabMark): void {
    if (isDeepStrictEqual([design, composition], [tab.design, tab.composition])) return;
    Object.assign(tab, { design, composition });
    this.#browser.pageState.publishState(tab.tabId);
    void this.#browser.hooks.markChanged.run(tab);
  }
}
