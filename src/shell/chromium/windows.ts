/*
 * Keeps the list of application windows and opens each in the browser that is running. A window
 * created without a browser is only listed; useBrowser() opens all that are listed, and
 * loseEngine() detaches them so that the next browser can show them again. Events name a browser
 * target, which is matched to a window through its present host, and a promise for each top frame
 * lets others wait until its page is attached. Focus is taken from the desktop if it reports it,
 * and otherwise from the windows' own requests.
 */
import { readFile } from 'node:fs/promises';
import { setTimeout as delay } from 'node:timers/promises';
import { errorText } from '../../lib/error-text.ts';
import type { WindowList } from '../shell-app.ts';
import type { AppWindow, Bounds, WindowOptions, Windows } from '../windows.ts';
import { gatherBlobDownloads } from './blob-downloads.ts';
import type { Browser, BrowserPage } from './browser.ts';
import type { Desktop } from './desktop.ts';
import { ChromiumPage, type PageServices } from './page.ts';
import { ChromiumWindow, type WindowOwner } from './window.ts';

/** A browser that ends closes its windows first; this is how long it may still run after that. */
const BROWSER_END = 500;

export class ChromiumWindows implements Windows, WindowList, WindowOwner {
  readonly #services: PageServices;
  readonly #desktop: Desktop;
  /**
   * In the order of creation, which closed() relies on when it picks the next window to have the
   * focus.
   */
  readonly #windows: ChromiumWindow[] = [];
  /** The top frame of each window, with its page once the page is ready for a document. */
  readonly #topFrames = new Map<string, PromiseWithResolvers<ChromiumPage>>();
  #browser: Browser | undefined;
  #focused: ChromiumWindow | null = null;
  #lastId = 0;

  constructor(services: PageServices, desktop: Desktop) {
    this.#services = services;
    this.#desktop = desktop;
  }

  create(options: WindowOptions): AppWindow {
    // A wrong address fails here, where it was written.
    this.#services.addresses.toBrowser(options.url);
    const bridge = options.bridge === undefined ? Promise.resolve(null) : readFile(options.bridge, 'utf8');
    // Keeps an unreadable file from raising an unhandled rejection before anyone waits for it;
    // whoever awaits `bridge` still gets the error.
    bridge.catch(() => {});
    const page = new ChromiumPage(
      ++this.#lastId,
      { url: options.url, bridge, arguments: options.pageArguments ?? [] },
      this.#services,
    );
    const window = new ChromiumWindow(page, options, initialBounds(options, this.#desktop.screen), this);
    this.#windows.push(window);
    if (this.#browser) void this.#open(this.#browser, window);
    return window;
  }

  all(): readonly ChromiumWindow[] {
    // A copy, because closing a window while going through the list takes it out of #windows.
    return [...this.#windows];
  }

  focused(): ChromiumWindow | null {
    return this.#focused;
  }

  /** What other programs know the window by, for dialogs that belong to it. */
  nativeIdOf(window: AppWindow): number | undefined {
    return this.#windows.find((each) => each === window)?.host?.desktop.nativeId;
  }

  /** Undefined for a frame inside a page. */
  pageInFrame(frameId: string): Promise<ChromiumPage> | undefined {
    return this.#topFrames.get(frameId)?.promise;
  }

  /** Shows every window in a browser that has just been started. */
  async useBrowser(browser: Browser): Promise<void> {
    const { root } = browser;
    // The listeners are set before browser.start(), so that no target which appears during the
    // start is missed.
    root.on('Target.attachedToTarget', ({ targetInfo: { type, targetId } }) => {
      if (type === 'page') this.#topFrames.set(targetId, quietPromise());
    });
    root.on('Target.detachedFromTarget', ({ targetId }) => void this.#targetGone(browser, targetId));
    root.on('Target.targetCrashed', (event) => this.#shownIn(event.targetId)?.contents.crashed(event));
    await Promise.all([
      browser.start(),
      gatherBlobDownloads(root, browser.downloads, (frameId) => this.#shownIn(frameId)?.contents),
    ]);
    const helper = await browser.helper;
    helper.boundsChanged.subscribe((id) => {
      this.#windows.find(({ host }) => host?.page.windowId === id)?.refresh();
    });
    // Set in the same step as the loop below. A window created while the browser was starting is
    // only listed and opened here; with the field set earlier, create() would have opened it too.
    this.#browser = browser;
    for (const window of this.#windows) void this.#open(browser, window);
  }

  loseEngine(): void {
    this.#browser = undefined;
    // Otherwise whoever waits for a page of this browser would wait forever.
    for (const { reject } of this.#topFrames.values()) reject(new Error('The browser has ended'));
    this.#topFrames.clear();
    this.#focused = null;
    for (const window of this.#windows) window.detach();
  }

  activate(window: ChromiumWindow): void {
    if (!this.#desktop.reportsFocus) this.#focused = window;
  }

  closed(window: ChromiumWindow): void {
    // The window must be in the list: for a missing one indexOf gives -1, and splice would take
    // out the last. destroy() calls this once for each window.
    this.#windows.splice(this.#windows.indexOf(window), 1);
    // Needs the shortened list. If the desktop reports no focus and C of A, B and C had it, B gets
    // it now; otherwise the desktop will say who has it.
    if (this.#focused === window) this.#focused = this.#desktop.reportsFocus ? null : (this.#windows.at(-1) ?? null);
    // Comes last, so that listeners find the window neither in the list nor focused.
    window.gone.emit();
  }

  async #open(browser: Browser, window: ChromiumWindow): Promise<void> {
    try {
      const { page, desktop } = await this.#desktop.adopt({
        options: window.options,
        hidden: !window.isVisible(),
        open: () => this.#request(browser, window),
        focusMoved: (focused) => this.#focusMoved(window, focused),
      });
      // It was destroyed while it was being opened. destroy() had no host then, so the page has to
      // be closed here.
      if (window.isDestroyed()) {
        browser.closePage(page.targetId);
        return;
      }
      await window.attach({ browser, page, desktop });
      if (window.isVisible()) this.activate(window);
      // Only now do those waiting in pageInFrame() get the page, with its contents attached. The
      // entry is gone if the target was detached meanwhile.
      this.#topFrames.get(page.targetId)?.resolve(window.contents);
    } catch (error) {
      // With a lost browser the window is opened again in the next one.
      if (browser === this.#browser) window.contents.failed(errorText(error));
    }
  }

  async #request(browser: Browser, window: ChromiumWindow): Promise<BrowserPage> {
    // The normal bounds serve for a maximized window too; attach() brings its state back
    // afterwards.
    const { x: left, y: top, width, height } = window.getNormalBounds();
    // Holds no place, so that it can serve for the second try, where the browser chooses one
    // itself.
    const request = {
      url: this.#services.addresses.toBrowser(window.contents.getURL()),
      width,
      height,
      ...(window.options.unfocused && { focused: false }),
    };
    // The browser refuses a place that is mostly off the screens, as after a monitor was taken away.
    return await browser.openWindow({ ...request, left, top }).catch(() => browser.openWindow(request));
  }

  #shownIn(targetId: string): ChromiumWindow | undefined {
    return this.#windows.find(({ host }) => host?.page.targetId === targetId);
  }

  async #targetGone(browser: Browser, targetId: string): Promise<void> {
    // Has no effect on a promise that was already resolved; only those still waiting for the page
    // hear of it.
    this.#topFrames.get(targetId)?.reject(new Error('The window has closed'));
    this.#topFrames.delete(targetId);
    // A window that the shell destroyed itself has left the list by now, so nothing remains to be
    // done.
    if (!this.#shownIn(targetId)) return;
    // If loseEngine() has run by the end of the wait, no host matches any more and the window is
    // kept for the next browser. The timer does not keep the process alive.
    await Promise.race([browser.ended, delay(BROWSER_END, undefined, { ref: false })]);
    // Still there: somebody closed this window without asking.
    this.#shownIn(targetId)?.destroy();
  }

  /**
   * The two reports of a change may come in either order. If B has gained the focus before A
   * reports its loss, #focused is already B and stays so.
   */
  #focusMoved(window: ChromiumWindow, focused: boolean): void {
    if (focused && !window.isDestroyed()) this.#focused = window;
    else if (this.#focused === window) this.#focused = null;
  }
}

/**
 * Often nobody waits for a frame, and a rejection without a handler would count as unhandled.
 * Those who do wait still get the error.
 */
function quietPromise<T>(): PromiseWithResolvers<T> {
  const settled = Promise.withResolvers<T>();
  settled.promise.catch(() => {});
  return settled;
}

/**
 * Centres the window along each axis for which no place is given: 800 by 600 on a screen of 1920
 * by 1080 at 0, 0 gets x 560 and y 240. Without a known screen the window's own size stands in for
 * it, which gives 0, 0.
 */
function initialBounds({ x, y, width, height }: WindowOptions, screen: Bounds | undefined): Bounds {
  const { x: left, y: top, width: across, height: down } = screen ?? { x: 0, y: 0, width, height };
  return {
    x: x ?? Math.round(left + (across - width) / 2),
    y: y ?? Math.round(top + (down - height) / 2),
    width,
    height,
  };
}
