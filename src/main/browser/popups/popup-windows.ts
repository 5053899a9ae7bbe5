import { randomUUID } from 'node:crypto';
import type { BrowserPopupWindow } from '../../../lib/types/browser/browser-windows.ts';
import type { BrowserBounds, BrowserPageOwner, BrowserViewport } from '../../../lib/types/browser/browser.ts';
import type { View } from '../../../shell/index.ts';
import { Logger } from '../../base/logger.ts';
import { fetchImageAsDataUrl } from '../../base/remote-image.ts';
import type { BrowserService } from '../browser-service.ts';

const DEFAULT_VIEWPORT: BrowserViewport = { width: 480, height: 720 };

export interface PopupRecord extends BrowserPageOwner {
  readonly id: string;
  readonly side: boolean;
  readonly view: View;
  /** Stands for its address until the page has one. */
  readonly firstUrl: string;
  readonly requestedViewport: BrowserViewport;
  favicon: string | null;
  crashed: boolean;
  displayedBounds: BrowserBounds | null;
  readonly extension: BrowserPopupWindow['extension'];
  size: BrowserViewport | null;
  /** Put away, and kept for the next time. */
  hidden: boolean;
  /** How often it was called to the front again. */
  activation: number;
}

/** What ends all listening to its page. */
const leave = new WeakMap<PopupRecord, () => void>();

interface Hosted {
  readonly url: string;
  readonly side: boolean;
  readonly viewport: BrowserViewport | null;
  readonly extension?: BrowserPopupWindow['extension'];
  readonly favicon?: string | null;
}

/** The pages that stand beside a tab: which there are, which one is on the screen, and when one is gone. */
export class BrowserPopupWindows {
  readonly #browser: BrowserService;
  readonly #wire: (record: PopupRecord) => void;
  readonly #records = new Map<string, PopupRecord>();
  /** Of the web's pages, and of those of extensions. */
  readonly #displayed = new Map<boolean, PopupRecord>();

  /** `wire` gives a page what a tab's page has. */
  constructor(browser: BrowserService, wire: (record: PopupRecord) => void) {
    this.#browser = browser;
    this.#wire = wire;
    const { hooks, tabs, jars } = browser;
    tabs.ownerFinders.push((view) => {
      const record = this.all().find((each) => each.view === view);
      return record && this.tabIdOf(record);
    });
    jars.pageHolders.push(() => this.all());
    hooks.tabClosing.add((tab) =>
      this.#closeWhere(
        ({ tabId, side, extension }) => tabId === tab.tabId && !side && extension?.kind !== 'panel',
        'its tab closed',
      ),
    );
    hooks.releasing.add(() => this.#closeWhere(() => true, 'the browser was torn down'));
    hooks.windowPageLost.add(() => this.#displayed.values().forEach(({ id }) => this.hide(id)));
  }

  /** Oldest first. */
  all(): PopupRecord[] {
    return [...this.#records.values()];
  }

  find(id: string): PopupRecord | undefined {
    return this.#records.get(id);
  }

  /** A side window outlives its tab, and answers to the one at the front from then on, also while it covers that. */
  tabIdOf({ tabId, projectId }: PopupRecord): string {
    const { tabs } = this.#browser;
    if (tabs.get(tabId)) return tabId;
    const lastShown = tabs
      .all()
      .filter((tab) => tab.projectId === projectId && !tab.peekSourceTabId)
      .toSorted((one, other) => (one.displayedViewport?.at ?? 0) - (other.displayedViewport?.at ?? 0))
      .at(-1);
    return lastShown?.tabId ?? tabId;
  }

  list(): BrowserPopupWindow[] {
    const shown = this.all().filter(({ hidden }) => !hidden);
    return shown.map((record) => {
      const { id, tabId, projectId, side, favicon, crashed, extension, size, activation } = record;
      const { url, title, isLoading: loading } = record.view.navigation;
      const page = { url: url || record.firstUrl, title, favicon, loading, crashed };
      return { id, tabId, projectId, side, ...page, extension, size, activation };
    });
  }

  /** It is parked at once, so that its page runs at a real size also when nobody shows it. */
  host(
    { tabId, projectId, threadId, boxId }: BrowserPageOwner,
    view: View,
    { url, side, viewport, extension = null, favicon = null }: Hosted,
  ) {
    const record: PopupRecord = {
      id: `popup:${randomUUID()}`,
      tabId,
      projectId,
      threadId,
      boxId,
      side,
      view,
      firstUrl: url,
      requestedViewport: viewport ?? DEFAULT_VIEWPORT,
      favicon,
      crashed: false,
      displayedBounds: null,
      extension,
      size: null,
      hidden: false,
      activation: 0,
    };
    this.#records.set(record.id, record);
    const follow = (): void => {
      this.#track(record);
      this.#wire(record);
    };
    leave.set(record, view.follow(follow));
    this.#park(record);
    Logger.dev(side ? 'Browser tab moved to the side panel' : 'Browser popup window opened', { id: record.id, tabId });
    this.#publish();
    return record;
  }

  /** One at a time, and one of an extension. The first time, its page gets the keyboard. */
  show(id: string, frame: BrowserBounds): void {
    const record = this.find(id);
    if (!record) return;
    const earlier = this.#displayed.get(record.extension !== null);
    if (earlier && earlier !== record) this.#park(earlier);
    const isFirst = record.displayedBounds === null;
    record.displayedBounds = frame;
    this.#displayed.set(record.extension !== null, record);
    this.#place(record);
    if (isFirst) record.view.surface.focus();
  }

  hide(id: string): void {
    const record = this.find(id);
    if (!record || !this.#leaveScreen(record)) return;
    this.#park(record);
  }

  /** Changes what the window's page is told. */
  change(
    record: PopupRecord,
    fields: Partial<Pick<PopupRecord, 'activation' | 'hidden' | 'size' | 'tabId' | 'threadId'>>,
  ): void {
    Object.assign(record, fields);
    if (this.#records.has(record.id)) this.#publish();
  }

  close(id: string, reason: string): void {
    const record = this.find(id);
    if (!record) return;
    const { views, jars, hooks } = this.#browser;
    const hadKeyboard = record.view.surface.isFocused();
    this.#records.delete(id);
    this.#leaveScreen(record);
    Logger.dev('Browser popup window closed', { id, reason });
    views.stage.release(record.view);
    if (!record.view.isDestroyed()) record.view.close();
    if (hadKeyboard) views.activeTab?.view.surface.focus();
    this.#publish();
    if (!jars.jarHasLivePage(record)) void hooks.jarEmptied.run({ projectId: record.projectId, boxId: record.boxId });
  }

  /** The window ends, and its page goes on with whoever asks. */
  handOver(record: PopupRecord): View {
    this.#records.delete(record.id);
    this.#leaveScreen(record);
    leave.get(record)?.();
    this.#publish();
    return record.view;
  }

  #closeWhere(matches: (record: PopupRecord) => boolean, reason: string): void {
    for (const { id } of this.all().filter(matches)) this.close(id, reason);
  }

  #leaveScreen(record: PopupRecord): boolean {
    const key = record.extension !== null;
    return this.#displayed.get(key) === record && this.#displayed.delete(key);
  }

  #place(record: PopupRecord): void {
    const { window } = this.#browser;
    if (record.displayedBounds && window) record.view.surface.show(window, record.displayedBounds);
  }

  #park({ view, displayedBounds, requestedViewport }: PopupRecord): void {
    const { stage, activeTab } = this.#browser.views;
    stage.park(view, displayedBounds ?? requestedViewport, activeTab?.view);
  }

  #track(record: PopupRecord): void {
    const { id, view } = record;
    const change = (fields: Partial<PopupRecord>): void => {
      Object.assign(record, fields);
      if (this.#records.has(id)) this.#publish();
    };
    const loadIcon = async (address: string): Promise<void> => {
      const { url } = view.navigation;
      const favicon = await fetchImageAsDataUrl(address);
      if (favicon && view.navigation.url === url) change({ favicon });
    };
    view.onChanged(() => change({}));
    view.onGone(({ reason }) => change({ crashed: reason !== 'clean-exit' }));
    view.navigation.onCommitted(() => change({ crashed: false }));
    view.onFavicon((address) => void loadIcon(address));
    view.onClosed(() => this.close(id, 'it closed itself'));
  }

  #publish(): void {
    this.#browser.send('browser:popupWindows', this.list());
  }
}
