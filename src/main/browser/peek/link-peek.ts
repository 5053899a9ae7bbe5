/*
 * Opens a link clicked with Alt in a Peek, a tab that remembers the tab it came from in
 * `peekSourceTabId`. A script in the page reports the click, `parseLinkPeekReport` checks it, and
 * `openPeekFrom` measures the link, creates the tab and tells the app where the Peek grows from.
 * That field alone marks a tab as a Peek: opening another releases the earlier ones, `keep` clears
 * it, and losing the window's page closes all that still have it.
 */
import { setTimeout as pause } from 'node:timers/promises';
import { validateOptionalBrowserUrl } from '../../../lib/browser/addresses.ts';
import type { PeekMedia } from '../../../lib/types/browser/browser-windows.ts';
import { GLOBAL_BROWSER_PROJECT_ID } from '../../../lib/types/thread.ts';
import { isRecord } from '../../../lib/validation.ts';
import type { Point } from '../../../lib/windows/view-layers.ts';
import type { View } from '../../../shell/index.ts';
import type { BrowserService } from '../browser-service.ts';
import { PageRelay, type PageObserver } from '../keys/page-relay.ts';
import type { BrowserTab } from '../tabs/browser-tab.ts';
import { newTabId } from '../tabs/tab-ids.ts';
import { parsePeekProbeAnswer, resolvePeekOrigin } from './peek-origin.ts';

/** On a slower page, the Peek grows out of the click and not the link. */
const LOOK_LIMIT_MS = 300;

/**
 * Runs inside the page, so it can use nothing from this module; `report` comes from the relay. It
 * listens in the capture phase and stops the event there, before the link's own handlers and the
 * default action. `composedPath` also finds a link around the clicked element, and relative
 * addresses are resolved against the document's base.
 */
const PEEK_OBSERVER: PageObserver = {
  name: 'link peek',
  source: `addEventListener('click', event => {
    if (!event.isTrusted || event.button !== 0 || !event.altKey || event.metaKey || event.ctrlKey || event.shiftKey) return;
    const link = event.composedPath().find(node => node instanceof Element && node.matches('a[href], area[href]'));
    const url = link && URL.parse(link.getAttribute('href'), document.baseURI);
    if (!url || !/^https?:$/.test(url.protocol)) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    report({ url: url.href, x: event.clientX, y: event.clientY });
  }, true);`,
};

/**
 * Takes the page's own pixels. The `?.` chain gives undefined where the point hits nothing or no
 * link or media surrounds it.
 */
const probeScript = ({ x, y }: Point): string =>
  `document.elementFromPoint(${x}, ${y})?.closest('a, area, img, video, audio')?.getBoundingClientRect().toJSON()`;

/**
 * The value comes from a page, so its shape is not taken for granted: a bad address or coordinate
 * drops the whole report. Zero is a valid coordinate, while -1 and the string "12" are not.
 */
export function parseLinkPeekReport(value: unknown): (Point & { url: string }) | null {
  if (!isRecord(value)) return null;
  const { x, y } = value;
  const url = validateOptionalBrowserUrl(value['url']);
  const isCoordinate = (side: unknown): side is number => Number.isFinite(side) && Number(side) >= 0;
  return url && isCoordinate(x) && isCoordinate(y) ? { url, x, y } : null;
}

/**
 * A failed answer and a late one both become null, so the caller needs no error handling. The
 * timer doesn't keep the process alive.
 */
const ifSoon = <T>(answer: Promise<T>): Promise<T | null> =>
  Promise.race([answer.catch(() => null), pause(LOOK_LIMIT_MS, null, { ref: false })]);

/** A link of the global browser, clicked with Alt, opens over its page in a tab that has no row. */
export class LinkPeek {
  readonly #browser: BrowserService;

  constructor(browser: BrowserService) {
    this.#browser = browser;
    browser.hooks.tabCreated.add((tab) => tab.projectId === GLOBAL_BROWSER_PROJECT_ID && this.#follow(tab));
    browser.hooks.windowPageLost.add(() => this.#closePeeks());
  }

  canPeekFrom(view: View): boolean {
    return this.#tabOf(view) !== undefined;
  }

  /** The point counts from the view's corner; null where it is not known. A Peek's own Peek takes its place. */
  async openPeekFrom(view: View, url: string, point: Point | null, media: PeekMedia | null): Promise<void> {
    const { tabs, navigation, views } = this.#browser;
    const from = this.#tabOf(view);
    if (!from) return;
    const { zoomFactor } = view;
    const frame = view.surface.bounds;
    // Without a point the middle of the view stands in, but only for the origin; the page is then
    // not probed.
    const { x, y } = point ?? { x: frame.width / 2, y: frame.height / 2 };
    // The point is in view pixels and the probe needs page pixels. At a zoom of 1.5, a click at
    // 150 is looked up at 100.
    const probe = probeScript({ x: x / zoomFactor, y: y / zoomFactor });
    const link = point && (await ifSoon(view.mainFrame.evaluate(probe, { world: 'probe' })));
    // The tab can be closed while the probe is awaited.
    if (!tabs.holds(from)) return;
    // A Peek opened from a Peek gets the first one's source. If tab A opened Peek B and B opens C,
    // then C belongs to A, and B is among the earlier ones released below.
    const sourceTabId = from.peekSourceTabId ?? from.tabId;
    // Collected before the new tab is created, or it would be released along with the others.
    const earlier = this.#peeks();
    const owner = { tabId: newTabId(), projectId: from.projectId, threadId: from.threadId, boxId: from.boxId };
    tabs.ensureTab(owner).peekSourceTabId = sourceTabId;
    navigation.load(owner.tabId, url);
    views.focusWhenShown(owner.tabId);
    this.#browser.send('browser:peekOpened', {
      ...owner,
      sourceTabId,
      url,
      media,
      origin: resolvePeekOrigin({
        point: { x: frame.x + x, y: frame.y + y },
        frame,
        link: parsePeekProbeAnswer(link),
        zoomFactor,
      }),
    });
    tabs.requestRelease(earlier);
  }

  /** It becomes a tab like any other, with its page as it is. */
  keep(tab: BrowserTab): void {
    const { tabId: requestedTabId, projectId, threadId, boxId, peekSourceTabId: sourceTabId } = tab;
    if (!sourceTabId) return;
    // Cleared before the request, so the tab no longer counts as a Peek that the next one
    // releases. A second call stops at the check above.
    tab.peekSourceTabId = undefined;
    const request = { projectId, threadId, boxId, requestedTabId, sourceTabId, reveal: true };
    this.#browser.send('browser:openRequested', tab.view.navigation.url, request);
  }

  #follow({ view }: BrowserTab): void {
    const relay = new PageRelay(view, PEEK_OBSERVER, (value, frame) => {
      const report = parseLinkPeekReport(value);
      if (!report || view.surface.state !== 'shown') return;
      // Inside a child frame the click counts from that frame's corner, not from the view's, so
      // its place is given as unknown. In the main frame page pixels become view pixels: 100 at a
      // zoom of 1.5 is 150.
      const point = frame.parent ? null : { x: report.x * view.zoomFactor, y: report.y * view.zoomFactor };
      void this.openPeekFrom(view, report.url, point, null);
    });
    view.onTargetUrl((url) => url !== '' && relay.reachAllFrames());
  }

  #tabOf(view: View): BrowserTab | undefined {
    return this.#browser.tabs.all().find((tab) => tab.view === view && tab.projectId === GLOBAL_BROWSER_PROJECT_ID);
  }

  #peeks(): BrowserTab[] {
    return this.#browser.tabs.all().filter(({ peekSourceTabId }) => peekSourceTabId);
  }

  #closePeeks(): void {
    // `#peeks` returns a new array, so closing tabs doesn't disturb this loop.
    for (const { tabId } of this.#peeks()) this.#browser.tabs.closeTab(tabId, 'closed');
  }
}
