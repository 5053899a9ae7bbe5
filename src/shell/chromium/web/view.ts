import type { Size } from '../../../lib/windows/view-layers.ts';
import type { PageGone } from '../../page-contents.ts';
import { ViewBase } from '../../web/view-base.ts';
import type { CaptureOptions, View, ViewFrame, WindowOpenHandler, WindowOpenRequest } from '../../web/web.ts';
import type { DevToolsSession } from '../devtools-connection.ts';
import type { Events } from '../devtools-protocol.ts';
import { askForProcessId, followProcessId } from '../page-process.ts';
import { Watchdog } from '../watchdog.ts';
import { DevTools } from './dev-tools.ts';
import { Finder } from './finder.ts';
import { FrameTree } from './frame-tree.ts';
import { Input } from './input.ts';
import type { Jar } from './jar.ts';
import type { TabChange } from './jar-helper.ts';
import type { PageTarget } from './jar-process.ts';
import { Navigation } from './navigation.ts';
import { PageDialogs } from './page-dialogs.ts';
import { PageRequests } from './page-requests.ts';
import { Surface } from './surface.ts';
import { ViewLink } from './view-link.ts';

/** A wish that no page has followed by then was refused by the engine. */
const WISH_MS = 2_000;

/** In inches. The engine counts in whole points, and what is a fraction longer would begin another sheet. */
function onSheet({ width, height }: Size) {
  const margins = { marginTop: 0, marginBottom: 0, marginLeft: 0, marginRight: 0 };
  return { paperWidth: Math.ceil(width / 4) / 24, paperHeight: Math.ceil(height / 4) / 24, ...margins };
}

export class ChromiumView extends ViewBase implements View {
  readonly session: Jar;
  readonly link: ViewLink;
  readonly frameTree: FrameTree;
  readonly navigation: Navigation;
  readonly surface: Surface;
  readonly dialogs: PageDialogs;
  readonly input: Input;
  readonly finder: Finder;
  readonly devTools: DevTools;
  #tabId: number | undefined;
  #processId: number | undefined;
  #watchdog: Watchdog | undefined;
  #wish: { readonly request: WindowOpenRequest; readonly at: number } | undefined;

  /** Without a page, one is opened. */
  constructor(jar: Jar, page: PageTarget | undefined) {
    super(jar.services.nextViewId());
    this.session = jar;
    const link = (this.link = new ViewLink(jar));
    this.frameTree = new FrameTree(link);
    this.surface = new Surface(this.id, link, jar);
    this.dialogs = new PageDialogs(this.id, link, this.surface);
    this.navigation = new Navigation(link, this.frameTree, this.dialogs, !page);
    this.input = new Input(this);
    this.finder = new Finder(this.frameTree);
    this.devTools = new DevTools(this);
    new PageRequests(this);

    this.frameTree.console.subscribe((message) => this.console.emit(message));
    this.navigation.changed.subscribe(() => this.changed.emit());
    this.navigation.onCommitted(() => {
      this.surface.documentChanged();
      void this.#readZoom().catch(() => {});
    });
    link.attached.subscribe(() => queueMicrotask(() => void this.#meetTab().catch(() => {})));
    link.attached.subscribe(({ session, targetId }) =>
      followProcessId(session, targetId, (pid) => (this.#processId = pid)),
    );
    link.ended.subscribe(() => (this.#processId = undefined));
    // What a page that has ended was asked is never answered.
    link.ended.subscribe(() => {
      this.#endWatch();
      this.#watch();
    });
    this.surface.moved.subscribe(() => this.#watch());
    this.navigation.onCommitted(() => (this.#processId = undefined));
    link.sessionOpened.subscribe(({ session }) => this.#listenForWishes(session));
    if (page) link.adopt(page);
    else link.revive().catch(() => {});
  }

  get mainFrame(): ViewFrame {
    return this.frameTree.main;
  }

  get wantsWindow(): boolean {
    return this.#wish !== undefined && performance.now() - this.#wish.at < WISH_MS;
  }

  frames(): ViewFrame[] {
    return this.frameTree.list();
  }

  getProcessId(): number | undefined {
    if (this.link.page && this.#processId === undefined) askForProcessId(this.link.page.session);
    return this.#processId;
  }

  extensionTabId(): Promise<number> {
    return this.link.tabId();
  }

  setMuted(muted: boolean): void {
    this.isMuted = muted;
    this.link.callHelper('tabs.update', (tabId) => [tabId, { muted }]).catch(() => {});
    this.changed.emit();
  }

  setZoomFactor(factor: number): void {
    this.zoomFactor = factor;
    this.link.callHelper('tabs.setZoom', (tabId) => [tabId, factor]).catch(() => {});
    this.changed.emit();
  }

  async insertUserStyle(css: string): Promise<() => Promise<void>> {
    const sheet = (tabId: number): unknown[] => [{ target: { tabId }, css, origin: 'USER' }];
    await this.link.callHelper('scripting.insertCSS', sheet);
    return () => this.link.callHelper('scripting.removeCSS', sheet);
  }

  async capture({ clip, quality }: CaptureOptions = {}): Promise<Uint8Array> {
    const { session } = await this.link.ready();
    const { data } = await this.surface.whilePainting(() =>
      session.send('Page.captureScreenshot', {
        ...(quality === undefined ? { format: 'png' } : { format: 'jpeg', quality }),
        ...(clip && { clip: { ...clip, scale: 1 }, captureBeyondViewport: true }),
      }),
    );
    return Buffer.from(data, 'base64');
  }

  async printToPdf(sheet?: Size): Promise<Uint8Array> {
    const { session } = await this.link.ready();
    if (sheet) await session.send('Emulation.setEmulatedMedia', { media: 'screen' });
    const { data } = await session.send('Page.printToPDF', {
      printBackground: true,
      preferCSSPageSize: !sheet,
      ...(sheet && onSheet(sheet)),
    });
    if (sheet) session.tell('Emulation.setEmulatedMedia', { media: '' });
    return Buffer.from(data, 'base64');
  }

  async archive(): Promise<string> {
    const { session } = await this.link.ready();
    return (await session.send('Page.captureSnapshot', { format: 'mhtml' })).data;
  }

  /** The page for the window that this view asked for has come. */
  answerWish(): ReturnType<WindowOpenHandler> {
    const request = this.#wish?.request;
    this.#wish = undefined;
    return request ? this.openWindow(request) : null;
  }

  hearTab({ tabId, favIconUrl, audible, zoomFactor }: TabChange): void {
    if (tabId !== this.#tabId) return;
    this.isAudible = audible ?? this.isAudible;
    this.zoomFactor = zoomFactor ?? this.zoomFactor;
    if (favIconUrl) this.favicon.emit(favIconUrl);
    void this.navigation.readHistory();
  }

  crashed({ status, errorCode }: Events['Target.targetCrashed']): void {
    this.link.ended.emit();
    this.#tellGone({ reason: status === 'killed' || status === 'oom' ? status : 'crashed', exitCode: errorCode });
  }

  /** The session's process has ended. */
  lose(gone: PageGone): void {
    if (!this.link.page) return;
    this.#tabId = undefined;
    this.link.lose();
    this.#tellGone(gone);
  }

  protected destroy(): void {
    this.surface.release();
    this.link.close();
  }

  /** While somebody sees the page, or until it answers again. */
  #watch(): void {
    const isShown = this.surface.state === 'shown' && !this.link.isClosed;
    if (!isShown && !this.isHanging) this.#endWatch();
    if (!isShown || this.#watchdog) return;
    const watchdog: Watchdog = (this.#watchdog = new Watchdog(
      async () => {
        const isAsked = this.surface.state === 'shown' && !this.dialogs.open && this.navigation.canAnswer;
        if (isAsked) await this.link.page?.session.evaluate('0');
      },
      (answers) => {
        if (watchdog !== this.#watchdog) return;
        this.isHanging = !answers;
        this.changed.emit();
      },
    ));
  }

  #endWatch(): void {
    this.#watchdog?.stop();
    this.#watchdog = undefined;
    this.isHanging = false;
  }

  #tellGone(gone: PageGone): void {
    this.isAudible = false;
    this.gone.emit(gone);
  }

  async #meetTab(): Promise<void> {
    this.#tabId = await this.link.tabId();
    if (this.isMuted) this.setMuted(true);
    // Its page may have changed its title by now.
    void this.navigation.readHistory();
  }

  /** Each site has its own. */
  async #readZoom(): Promise<void> {
    this.zoomFactor = await this.link.callHelper<number>('tabs.getZoom', (tabId) => [tabId]);
  }

  #listenForWishes(session: DevToolsSession): void {
    const wish = (request: WindowOpenRequest): void => {
      this.#wish = { request, at: performance.now() };
    };
    session.on('Page.windowOpen', ({ url, windowFeatures }) => {
      // The engine lists the bars that a window has; one that a script has given features lacks some.
      const disposition = windowFeatures.includes('toolbar') ? 'foreground-tab' : 'new-window';
      wish({ url, disposition, features: windowFeatures.join(',') });
    });
    session.on('Page.frameRequestedNavigation', ({ url, disposition }) => {
      if (!this.wantsWindow && (disposition === 'newTab' || disposition === 'newWindow'))
        wish({ url, disposition: disposition === 'newTab' ? 'background-tab' : 'foreground-tab', features: '' });
    });
  }
}
