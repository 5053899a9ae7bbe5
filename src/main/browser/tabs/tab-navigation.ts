import {
  isBoundedUrlText,
  URL_LENGTH_REFUSAL,
  URL_SCHEME_REFUSAL,
  validateOptionalBrowserUrl,
} from '../../../lib/browser/addresses.ts';
import { errorText } from '../../../lib/error-text.ts';
import type { BrowserJar, BrowserLoadError } from '../../../lib/types/browser/browser.ts';
import { isRecord } from '../../../lib/validation.ts';
import type { NavigationHistory, View } from '../../../shell/index.ts';
import { Logger } from '../../base/logger.ts';
import type { BrowserService } from '../browser-service.ts';
import type { BrowserTab } from './browser-tab.ts';

const ABORTED = -3;
const NOTHING_TO_SHOW = `!document.body || (document.body.innerText.trim() === '' && ![
  ...document.querySelectorAll('img, svg, canvas, video, audio, iframe, embed, object, input, button, select, textarea, [style*="background" i]'),
].some(element => { const { width, height } = element.getBoundingClientRect(); return width > 1 && height > 1; }))`;

export const isViewSourceDocument = ({ navigation }: View): boolean => navigation.url.startsWith('view-source:');

/** Starts every navigation that the app asks for, and settles what a load has come to. */
export class TabNavigation {
  /** Set by the extensions: whether an address is a page of one that runs in the jar. */
  isExtensionPageAllowed: ((url: string, jar: BrowserJar) => boolean) | undefined;
  readonly #browser: BrowserService;
  readonly #starts = new WeakMap<BrowserTab, Promise<void>>();

  constructor(browser: BrowserService) {
    this.#browser = browser;
  }

  isAllowedTabNavigation(jar: BrowserJar, url: string): boolean {
    return validateOptionalBrowserUrl(url) !== null || this.isExtensionPageAllowed?.(url, jar) === true;
  }

  validateTabNavigationUrl(jar: BrowserJar, value: unknown): string {
    if (!isBoundedUrlText(value)) throw new TypeError(URL_LENGTH_REFUSAL);
    if (!this.isAllowedTabNavigation(jar, value)) throw new TypeError(URL_SCHEME_REFUSAL);
    return validateOptionalBrowserUrl(value) ?? value;
  }

  /** The address must have been checked. */
  load(tabId: string, url: string): void {
    void this.navigateTo(this.#browser.tabs.requireTab(tabId), url);
  }

  /** Never rejects, and settles when the page has loaded; a failure becomes the tab's load error. */
  navigateTo(tab: BrowserTab, url: string): Promise<void> {
    return this.#start(tab, url, () => tab.view.navigation.load(url));
  }

  restore(tab: BrowserTab, history: NavigationHistory): Promise<void> {
    return this.#start(tab, history.entries[history.index]?.url ?? '', () => tab.view.navigation.restore(history));
  }

  /**
   * For whatever loads pages anew by itself: what the person is on their way to comes first, and `concerns` then tells whether
   * the page that they see is meant.
   */
  async reloadUnasked(
    tab: BrowserTab,
    concerns: (url: string) => boolean,
    options?: Parameters<View['navigation']['reload']>[0],
  ): Promise<void> {
    const { navigation } = tab.view;
    await navigation.arrived();
    if (this.#browser.tabs.holds(tab) && concerns(navigation.url)) navigation.reload(options);
  }

  /** The navigation that the app has asked for, until it has settled. */
  pendingStart(tab: BrowserTab): Promise<void> | undefined {
    return this.#starts.get(tab);
  }

  /** An error status is the app's to show only where the server's own answer shows nothing. */
  async resolveLoadOutcome(tab: BrowserTab): Promise<void> {
    const failure = tab.navigationFailure;
    if (failure?.kind !== 'http') return this.setTabLoadError(tab, failure);
    const isEmpty = await documentHasNothingToShow(tab.view);
    if (this.#browser.tabs.holds(tab) && tab.navigationFailure === failure)
      this.setTabLoadError(tab, isEmpty ? failure : null);
  }

  setTabLoadError(tab: BrowserTab, error: BrowserLoadError | null): void {
    const now = tab.loadError;
    if (now?.kind === error?.kind && now?.code === error?.code && now?.description === error?.description) return;
    tab.loadError = error;
    this.#browser.pageState.publishState(tab.tabId);
  }

  #start(tab: BrowserTab, url: string, load: () => Promise<void>): Promise<void> {
    const { hooks, sessions, tabs } = this.#browser;
    const isCurrent = (): boolean => tabs.holds(tab) && this.#starts.get(tab) === start;
    const run = async (): Promise<void> => {
      await hooks.leavingPage.run(tab);
      await hooks.preparingJar.run({ projectId: tab.projectId, boxId: tab.boxId });
      await sessions.waitForCookies(tab.partition);
      if (isCurrent()) await load();
    };
    const start: Promise<void> = run()
      .catch((error: unknown) => {
        if (isCurrent()) this.#noteRejection(tab, url, error);
      })
      .finally(() => {
        if (this.#starts.get(tab) === start) this.#starts.delete(tab);
      });
    tab.initialNavigationStarted = true;
    this.#starts.set(tab, start);
    return start;
  }

  #noteRejection(tab: BrowserTab, url: string, error: unknown): void {
    const isAborted = isRecord(error) && error['code'] === ABORTED;
    // The page has told of the failure itself, or is on its way elsewhere.
    if (isAborted || tab.navigationFailure || tab.loadError?.kind === 'crashed' || tab.view.navigation.isLoading)
      return;
    Logger.dev('Browser navigation did not complete:', { tabId: tab.tabId, url, error: errorText(error) });
    this.setTabLoadError(tab, {
      kind: 'network',
      code: 0,
      description: errorText(error) || 'The page could not be opened',
    });
  }
}

/** A page that can't be asked counts as one with content, so that no real page is ever covered. */
async function documentHasNothingToShow(view: View): Promise<boolean> {
  if (view.navigation.showsErrorPage) return true;
  if (isViewSourceDocument(view)) return false;
  return (await view.mainFrame.evaluate(NOTHING_TO_SHOW, { world: 'probe' }).catch(() => false)) === true;
}
