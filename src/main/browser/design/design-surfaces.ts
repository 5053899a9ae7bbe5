import { validateBrowserUrl } from '../../../lib/browser/addresses.ts';
import { browserContextKey } from '../../../lib/browser/partitions.ts';
import { withTimeout } from '../../../lib/async/timing.ts';
import type { PreviewFolder, PreviewTarget } from '../../../lib/design/preview-identity.ts';
import {
  designMotionPageScript,
  type MotionInspection,
  type MotionPreview,
  type MotionScriptInput,
} from '../../../lib/design/motion.ts';
import { isPreviewOriginUrl } from '../../../lib/local-development-url.ts';
import type { View } from '../../../shell/index.ts';
import { Logger } from '../../base/logger.ts';
import type { BrowserService } from '../browser-service.ts';
import type { BrowserTab } from '../tabs/browser-tab.ts';
import { BOARD_TAB_PREFIX, compositionBoardTabId, designScreenTabId, SCREEN_TAB_PREFIX } from '../tabs/tab-ids.ts';
import { validateProjectId, validateThreadId } from '../validation/ids.ts';

const LOAD_PATIENCE_MS = 8_000;
const START_PATIENCE_MS = 30_000;
const MOTION_TIMEOUT_MS = 4_000;

export interface TabOpenResult {
  tabId: string;
  tab: 'opened' | 'reused';
}

export interface DesignScreenInput extends PreviewTarget {
  /** The page, as it is served. */
  url: string;
  /** Brings it in front of the person. */
  reveal: boolean;
  /** Where the screen was last shown. */
  preferredTabId: string | null;
}

export interface ThreadWorkInput {
  projectId: string;
  threadId: string;
  url: string;
  attention: 'focus' | 'background';
  reveal: boolean;
}

/** The tabs in which the app shows what agents design and film. */
export class DesignSurfaces {
  readonly #browser: BrowserService;

  constructor(browser: BrowserService) {
    this.#browser = browser;
  }

  /** Each screen of a design has a tab of its own. */
  openDesignScreen(input: DesignScreenInput): TabOpenResult {
    this.#requireWindow();
    const tabId = this.#tabShowing(input)?.tabId ?? this.#rememberedScreenTab(input) ?? designScreenTabId(input);
    const { tab, result } = this.#show(tabId, input, input.url);
    this.#announce(tab, input.url, input.reveal);
    return result;
  }

  /** Null once the tab has gone, or belongs to another conversation. */
  #rememberedScreenTab({ projectId, threadId, preferredTabId }: DesignScreenInput): string | null {
    const tab = preferredTabId ? this.#browser.tabs.get(preferredTabId) : undefined;
    return tab?.projectId === projectId && tab.threadId === threadId ? tab.tabId : null;
  }

  /** The thread's agent and the app share this tab. */
  showThreadWorkTab({ attention, reveal, ...input }: ThreadWorkInput): TabOpenResult {
    this.#requireWindow();
    const { agentTabs, tabs, reveals } = this.#browser;
    const owner = { projectId: validateProjectId(input.projectId), threadId: validateThreadId(input.threadId) };
    const url = validateBrowserUrl(input.url);
    const key = browserContextKey(owner.projectId, owner.threadId);
    const known = tabs.get(agentTabs.agentTabIds.get(key) ?? '');
    const { tab, result } = this.#show(known?.tabId ?? agentTabs.freeTabId(owner), owner, url);
    agentTabs.agentTabIds.set(key, tab.tabId);
    agentTabs.claimOwners.set(tab.tabId, owner);
    const comesForward = reveal || (result.tab === 'opened' && attention === 'focus' && !reveals.isRelaxed(key));
    if (comesForward) reveals.rememberReveal(tab.tabId, key);
    this.#announce(tab, url, comesForward);
    return result;
  }

  /** A thread has one such tab, which stands in no strip. What already plays in it goes on. */
  showCompositionBoardTab(input: PreviewFolder & { url: string }): TabOpenResult {
    this.#requireWindow();
    const { tabs, views } = this.#browser;
    const { directory } = input;
    const owner = { projectId: validateProjectId(input.projectId), threadId: validateThreadId(input.threadId) };
    const url = validateBrowserUrl(input.url);
    const boards = this.#tabsOf(owner, BOARD_TAB_PREFIX);
    const tabId =
      boards.find(({ composition }) => composition?.directory === directory)?.tabId ??
      compositionBoardTabId({ ...owner, directory });
    for (const other of boards) if (other.tabId !== tabId) tabs.closeTab(other.tabId, 'closed');
    const known = tabs.get(tabId);
    if (known?.view.navigation.url === url) {
      if (known.view.surface.state === 'nowhere') views.parkTab(tabId, { keepActive: true });
      return { tabId, tab: 'reused' };
    }
    return this.#show(tabId, owner, url).result;
  }

  revealTab(tabId: string): void {
    const tab = this.#browser.tabs.get(tabId);
    if (tab) this.#announce(tab, tab.view.navigation.url, true);
  }

  /** Never rejects: a page that goes on loading is as ready as it gets. */
  async waitForTabLoad(tabId: string, timeoutMs = LOAD_PATIENCE_MS): Promise<void> {
    const tab = this.#browser.tabs.get(tabId);
    if (!tab || tab.view.isDestroyed()) return;
    const loaded = async (): Promise<void> => {
      await this.#browser.navigation.pendingStart(tab);
      await settled(tab.view);
    };
    // A browser that takes long to start is no fault of its first page.
    const patienceMs = timeoutMs + (tab.navigationGeneration === 0 ? START_PATIENCE_MS : 0);
    await withTimeout(loaded(), patienceMs, '').catch(() => undefined);
  }

  /** Loads every page of a preview server anew, and answers how many they were. */
  reloadPreviewOrigin(origin: string): number {
    const { tabs, design } = this.#browser;
    const isServed = (url: string): boolean => isPreviewOriginUrl(url, origin);
    const shown = tabs.all().filter(({ view }) => !view.isDestroyed() && isServed(view.navigation.url));
    for (const tab of shown)
      void design.transport
        .reload(tab, isServed)
        .catch((error: unknown) => Logger.error('A preview tab could not refresh itself:', error));
    return shown.length;
  }

  /** Previews one motion, or watches those of the page, which must stay at the address meanwhile. */
  async inspectDesignMotion(
    tabId: string,
    expectedUrl: string,
    input: MotionScriptInput,
  ): Promise<MotionInspection | MotionPreview> {
    const view = this.#browser.tabs.get(tabId)?.view;
    if (!view || view.isDestroyed()) throw new Error('The design preview is unavailable');
    if (view.navigation.url !== expectedUrl)
      throw new Error('The preview navigated. Reopen the screen before inspecting motion.');
    const answer = await withTimeout(
      view.mainFrame.evaluate(designMotionPageScript(input)),
      MOTION_TIMEOUT_MS,
      'Motion observation timed out',
    );
    if (view.isDestroyed() || view.navigation.url !== expectedUrl)
      throw new Error('The preview changed during motion observation');
    return answer as MotionInspection | MotionPreview;
  }

  #requireWindow(): void {
    if (!this.#browser.window) throw new Error('There is no window to show this page in');
  }

  #tabsOf({ projectId, threadId }: { projectId: string; threadId: string }, prefix: string): BrowserTab[] {
    return this.#browser.tabs
      .all()
      .filter((tab) => tab.tabId.startsWith(prefix) && tab.projectId === projectId && tab.threadId === threadId);
  }

  #tabShowing(input: DesignScreenInput): BrowserTab | undefined {
    return this.#tabsOf(input, SCREEN_TAB_PREFIX).find(
      ({ design, view }) => design?.directory === input.directory && view.navigation.url === input.url,
    );
  }

  /** A page that is off the screen runs as if it were seen. */
  #show(
    tabId: string,
    { projectId, threadId }: { projectId: string; threadId: string },
    url: string,
  ): { tab: BrowserTab; result: TabOpenResult } {
    const { tabs, views, navigation } = this.#browser;
    const known = tabs.get(tabId);
    const tab = known ?? tabs.ensureTab({ tabId, projectId, threadId, boxId: null });
    if (tab.view.surface.state === 'nowhere') views.parkTab(tabId, { keepActive: true });
    navigation.load(tabId, url);
    return { tab, result: { tabId, tab: known ? 'reused' : 'opened' } };
  }

  /** Gives the tab its row in the window. */
  #announce({ tabId, projectId, threadId, boxId }: BrowserTab, url: string, reveal: boolean): void {
    this.#browser.send('browser:openRequested', url, { projectId, threadId, requestedTabId: tabId, reveal, boxId });
  }
}

async function settled(view: View): Promise<void> {
  const { navigation } = view;
  if (!navigation.isLoading) return;
  const ended = Promise.withResolvers<unknown>();
  const stops = [
    navigation.onLoaded(() => ended.resolve(null)),
    navigation.onFailed(ended.resolve),
    view.onClosed(() => ended.resolve(null)),
    view.onGone(ended.resolve),
  ];
  await ended.promise;
  stops.forEach((stop) => stop());
}
