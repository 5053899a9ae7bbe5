import { mkdirSync, writeFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { withTimeout } from '../../../lib/async/timing.ts';
import { Signal } from '../../signal.ts';
import { BrowserProcess } from '../browser-process.ts';
import type { DevToolsSession } from '../devtools-connection.ts';
import type { Events, TargetInfo } from '../devtools-protocol.ts';
import { HELPER_PAGE, HELPER_WORKER, JarHelper, writeJarHelper } from './jar-helper.ts';
import { letUnseenPageCopy } from './unseen-page.ts';

const SCREEN = { width: 1920, height: 1080 };
const START_LIMIT_MS = 30_000;
const CLOSE_LIMIT_MS = 6_000;
const ASK_AGAIN_MS = 20;

export interface JarProgram {
  readonly program: string;
  readonly userAgent: string;
}

/** A page of the process. It stands still until it is told to run. */
export interface PageTarget extends TargetInfo {
  readonly process: JarProcess;
  readonly session: DevToolsSession;
}

/** One run of the headless browser that holds a session's pages. */
export class JarProcess {
  readonly browser: BrowserProcess;
  readonly root: DevToolsSession;
  /** A page that the shell did not ask for. */
  readonly strayPage = new Signal<PageTarget>();
  /** It stands still while listeners prepare it. */
  readonly serviceWorker = new Signal<{ readonly url: string; readonly session: DevToolsSession }>();
  /** By an extension's document that is not on the screen. */
  readonly unseenCopy = new Signal();
  readonly #extension: string;
  readonly #helper = Promise.withResolvers<JarHelper>();
  /** Of pages that are just being opened. */
  readonly #arrivals = new Map<string, PromiseWithResolvers<PageTarget>>();
  readonly #openings = new Set<Promise<{ targetId: string }>>();
  #popup: PromiseWithResolvers<PageTarget> | undefined;
  #helperPage: string | undefined;
  #scale = 1;

  constructor({ program, userAgent }: JarProgram, profile: string) {
    this.#extension = join(profile, 'jar-helper');
    writeJarHelper(this.#extension);
    this.browser = new BrowserProcess({
      program,
      profile,
      flags: [...FLAGS, `--user-agent=${userAgent}`],
      preferences: PREFERENCES,
      environment: { PATH: [writeIdleOpeners(join(profile, 'openers')), process.env['PATH']].join(delimiter) },
    });
    this.root = this.browser.connection.root;
    this.#helper.promise.catch(() => {});
    this.browser.failure().catch(this.#helper.reject);
    this.root.on('Target.attachedToTarget', (event) => this.#attached(event));
  }

  get helper(): Promise<JarHelper> {
    return this.#helper.promise;
  }

  async start(): Promise<void> {
    const started = Promise.all([
      this.root.send('Extensions.loadUnpacked', { path: this.#extension }),
      this.helper,
      // Only a discovered target says how its process ended.
      this.root.send('Target.setDiscoverTargets', { discover: true, filter: [{ type: 'page' }] }),
      this.root.send('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: true, flatten: true }),
    ]);
    const [{ id }] = await withTimeout(started, START_LIMIT_MS, 'The browser did not start in time.');
    const url = (this.#helperPage = `chrome-extension://${id}/${HELPER_PAGE}`);
    // With its last tab the browser would forget its session cookies. This one shares the helper's process.
    this.#open(this.root.send('Target.createTarget', { url, background: true })).then(
      ({ session }) => session.tell('Runtime.runIfWaitingForDebugger', {}),
      () => {},
    );
  }

  openPage(): Promise<PageTarget> {
    return this.#open(this.root.send('Target.createTarget', { url: 'about:blank', background: true }));
  }

  openDevTools(targetId: string): Promise<PageTarget> {
    return this.#open(this.root.send('Target.openDevTools', { targetId }));
  }

  /** Of an extension, and no tab; by default the helper's. */
  openHiddenPage(url = this.#helperPage ?? ''): Promise<PageTarget> {
    return this.#open(this.root.send('Target.createTarget', { url, hidden: true, background: true }));
  }

  /** What opens when an extension's button is pressed. */
  async openPopup(press: () => Promise<unknown>): Promise<PageTarget> {
    const popup = (this.#popup = Promise.withResolvers<PageTarget>());
    await press();
    return Promise.race([popup.promise, this.browser.failure()]);
  }

  /** No command does it, but the browser's own page about its network can. */
  closeConnections(): Promise<unknown> {
    return this.askBrowserPage('chrome://net-internals/#sockets', () => `chrome.send('flushSocketPools')`);
  }

  async askBrowserPage(url: string, source: () => string | Promise<string>): Promise<unknown> {
    const { session, targetId } = await this.openHiddenPage('about:blank');
    session.tell('Runtime.runIfWaitingForDebugger', {});
    await session.send('Page.navigate', { url });
    try {
      return await session.evaluate(await source());
    } finally {
      this.browser.closePage(targetId);
    }
  }

  /** Pictures follow the screen's scale only, which holds for all pages. True when that has changed. */
  async setScale(scale: number): Promise<boolean> {
    if (scale === this.#scale) return false;
    this.#scale = scale;
    const { screenInfos } = await this.root.send('Emulation.getScreenInfos', {});
    await this.root.send('Emulation.updateScreen', {
      screenId: screenInfos[0]?.id ?? '',
      width: Math.round(SCREEN.width * scale),
      height: Math.round(SCREEN.height * scale),
      devicePixelRatio: scale,
    });
    return true;
  }

  /**
   * The engine would also draw the window that nobody sees, which doubles the work for each picture. One that was minimized from its
   * beginning is drawn all the same once a tab comes to its front.
   */
  minimizeWindowOf(targetId: string): void {
    this.root.send('Browser.getWindowForTarget', { targetId }).then(
      ({ windowId }) => {
        for (const windowState of ['normal', 'minimized'] as const)
          this.root.tell('Browser.setWindowBounds', { windowId, bounds: { windowState } });
      },
      () => {},
    );
  }

  async close(): Promise<void> {
    await withTimeout(this.browser.close(), CLOSE_LIMIT_MS, 'The browser does not end').catch(() =>
      this.browser.kill(),
    );
    await this.browser.ended;
  }

  async #open(opening: Promise<{ targetId: string }>): Promise<PageTarget> {
    this.#openings.add(opening);
    try {
      const { targetId } = await opening;
      const page = await Promise.race([this.#arrival(targetId).promise, this.browser.failure()]);
      this.#arrivals.delete(targetId);
      return page;
    } finally {
      this.#openings.delete(opening);
    }
  }

  #arrival(targetId: string): PromiseWithResolvers<PageTarget> {
    return this.#arrivals.getOrInsertComputed(targetId, () => Promise.withResolvers());
  }

  #attached({ sessionId, targetInfo }: Events['Target.attachedToTarget']): void {
    const session = this.browser.connection.session(sessionId);
    if (targetInfo.type === 'page' || targetInfo.type === 'other') {
      void this.#claim({ ...targetInfo, process: this, session });
      return;
    }
    if (targetInfo.url.startsWith('chrome-extension:') && targetInfo.url.endsWith(`/${HELPER_WORKER}`)) {
      session.on('Inspector.workerScriptLoaded', () => {
        JarHelper.attach(session).then(this.#helper.resolve, this.#helper.reject);
      });
    } else if (targetInfo.type === 'service_worker') this.serviceWorker.emit({ url: targetInfo.url, session });
    session.tell('Runtime.runIfWaitingForDebugger', {});
  }

  /** A page is announced before the command that opened it has answered. */
  async #claim(page: PageTarget): Promise<void> {
    const opened = await Promise.allSettled(this.#openings);
    if (opened.some((each) => each.status === 'fulfilled' && each.value.targetId === page.targetId))
      this.#arrival(page.targetId).resolve(page);
    else if (page.type === 'page') this.strayPage.emit(page);
    else if (await this.#isPopup(page)) {
      this.#popup?.resolve(page);
      this.#popup = undefined;
    } else {
      letUnseenPageCopy(page.session, () => this.unseenCopy.emit());
      page.session.tell('Runtime.runIfWaitingForDebugger', {});
    }
  }

  /** An extension may make a document that nobody sees just then. The engine tells the two apart once they have an address. */
  async #isPopup({ targetId, url }: PageTarget): Promise<boolean> {
    if (url !== '') return false;
    while (this.#popup) {
      const answer = await this.root.send('Target.getTargetInfo', { targetId }).catch(() => undefined);
      if (!answer) return false;
      if (answer.targetInfo.url !== '')
        return answer.targetInfo.type !== 'background_page' && this.#popup !== undefined;
      await pause(ASK_AGAIN_MS);
    }
    return false;
  }
}

const FLAGS = [
  '--headless=new',
  `--screen-info={${SCREEN.width}x${SCREEN.height}}`,
  `--window-size=${SCREEN.width},${SCREEN.height}`,
  // Otherwise pages take the device for one without a mouse.
  '--blink-settings=primaryHoverType=2,availableHoverTypes=2,primaryPointerType=4,availablePointerTypes=4',
  // A page from the back-forward cache raises no events. The others are parts of a window that nobody sees.
  '--disable-features=BackForwardCache,WebUIOmniboxPopup,WebUIOmniboxAimPopup,PreloadTopChromeWebUI,SpareRendererForSitePerProcess',
  '--disable-auto-reload',
  '--hide-crash-restore-bubble',
  '--autoplay-policy=no-user-gesture-required',
];

const PREFERENCES = {
  autofill: { profile_enabled: false, credit_card_enabled: false },
  devtools: { preferences: { currentDockState: '"undocked"' } },
};

/**
 * For another program's address the browser would start these openers unasked, or ask in a window that nobody sees and
 * take no input until that is answered. It does neither for a kind of address that it is told it handles itself.
 */
function writeIdleOpeners(folder: string): string {
  mkdirSync(folder, { recursive: true });
  const scripts = { 'xdg-settings': 'echo yes', 'xdg-open': '', 'xdg-email': '' };
  for (const [name, script] of Object.entries(scripts))
    writeFileSync(join(folder, name), `#!/bin/sh\n${script}\n`, { mode: 0o755 });
  return folder;
}
