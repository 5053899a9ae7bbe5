import { errorText } from '../../lib/error-text.ts';
import type { FromPage } from '../../lib/windows/wire.ts';
import type { IpcRegistry } from '../ipc-registry.ts';
import { Navigation } from '../navigation.ts';
import { PageBase } from '../page-base.ts';
import type { BlobDownload, KeyChord, PageContents } from '../page-contents.ts';
import { Signal } from '../signal.ts';
import type { Browser, BrowserPage } from './browser.ts';
import type { DevToolsSession } from './devtools-connection.ts';
import type { Events } from './devtools-protocol.ts';
import type { LoopbackServer } from './loopback-server.ts';
import { PAGE_ORIGIN, type PageAddresses } from './page-addresses.ts';
import { PageChannel } from './page-channel.ts';
import { AS_IF_SCROLLED, BINDING, FRAME_BINDING, FRAME_SCRIPT, FRAME_WORLD, pageScript } from './page-script.ts';
import { Watchdog } from './watchdog.ts';
import { askForProcessId, followProcessId } from './page-process.ts';

export interface PageServices {
  readonly addresses: PageAddresses;
  readonly ipc: IpcRegistry;
  readonly loopback: LoopbackServer;
}

interface PageOptions {
  readonly url: string;
  /** The bridge's source; null for a page without channels. */
  readonly bridge: Promise<string | null>;
  readonly arguments: readonly string[];
}

/** Where the page is shown at present. */
interface Host extends BrowserPage {
  readonly browser: Browser;
  readonly watchdog: Watchdog;
}

/** Outlives documents, crashes and even the browser: after each the same object shows the page again. */
export class ChromiumPage extends PageBase implements PageContents {
  readonly firstFrame = new Signal();
  /** The person, or the desktop, wants the window closed. */
  readonly closeRequested = new Signal();
  readonly #services: PageServices;
  readonly #options: PageOptions;

  #host: Host | undefined;
  /** The script context of the current document: messages from any other are not the page's. */
  #context: number | undefined;
  #channel: PageChannel | undefined;
  #processId: number | undefined;
  #withheld: readonly KeyChord[] = [];
  /** The next document is the program's wish, not the page's: nobody is asked. */
  #expected = true;
  /** The browser has begun to leave the document. */
  #isLeaving = false;

  constructor(id: number, options: PageOptions, services: PageServices) {
    super(id, options.url);
    this.#options = options;
    this.#services = services;
  }

  getProcessId(): number | undefined {
    const session = this.#host?.session;
    if (session && this.#processId === undefined && this.state === 'ready') askForProcessId(session);
    return this.#processId;
  }

  send(channel: string, ...args: unknown[]): void {
    if (this.state === 'ready') this.#channel?.post({ kind: 'event', channel, args });
  }

  reload(): void {
    this.requireAlive();
    this.#expected = true;
    this.state = 'loading';
    this.#freeScript();
    this.#host?.session.tell('Page.reload', {});
  }

  setZoomFactor(factor: number): void {
    this.requireAlive();
    this.zoom = factor;
    this.#applyZoom();
  }

  openDevTools(): void {
    this.requireAlive();
    this.#host?.browser.root.tell('Target.openDevTools', { targetId: this.#host.targetId });
  }

  async offerFiles(paths: readonly string[]): Promise<void> {
    this.requireAlive();
    await this.#channel?.offerFiles(paths);
  }

  async capture(): Promise<Uint8Array> {
    this.requireAlive();
    if (!this.#host) throw new Error('The page is not shown yet');
    const { data } = await this.#host.session.send('Page.captureScreenshot', { format: 'png' });
    return Uint8Array.fromBase64(data);
  }

  forceCrash(): void {
    this.requireAlive();
    this.#freeScript();
    this.#host?.session.tell('Page.crash', {});
  }

  withholdKeys(chords: readonly KeyChord[]): void {
    this.#withheld = chords;
    this.#channel?.post({ kind: 'withhold', chords });
  }

  /** Shows the page in a new window of the browser; its document must not be served before this is done. */
  async attach(browser: Browser, page: BrowserPage): Promise<void> {
    const { session, targetId } = page;
    const watchdog = new Watchdog(
      async () => {
        // A crashed page never answers, and is no page that hangs.
        if (!this.isCrashed()) await session.send('Runtime.evaluate', { expression: '0' });
      },
      (responsive) => (responsive ? this.signals.responsive : this.signals.unresponsive).emit(),
    );
    this.#host = { ...page, browser, watchdog };
    session.on('Page.frameStartedNavigating', ({ frameId, navigationType }) => {
      if (frameId === targetId) this.#isLeaving = !/sameDocument/i.test(navigationType);
    });
    session.on('Page.frameStoppedLoading', ({ frameId }) => {
      if (frameId !== targetId) return;
      this.#isLeaving = false;
      // Escape, pressed before the page hears keys, makes the browser give it up.
      if (this.state === 'loading') this.failed('It was stopped while it loaded.', true);
    });
    session.on('Page.frameNavigated', ({ frame }) => {
      if (frame.id !== targetId) return;
      this.#isLeaving = false;
      this.#setAddress(frame.url + (frame.urlFragment ?? ''));
    });
    session.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
      if (frameId === targetId) this.#setAddress(url);
    });
    session.on('Page.lifecycleEvent', ({ frameId, name }) => {
      if (frameId === targetId && name === 'firstPaint') this.firstFrame.emit();
    });
    session.on('Page.loadEventFired', () => this.#documentLoaded());
    session.on('Page.javascriptDialogOpening', ({ type }) => this.#answerDialog(type));
    session.on('Runtime.executionContextsCleared', () => this.#documentEnded());
    session.on('Runtime.executionContextCreated', ({ context: { id, origin, auxData } }) => {
      if (origin === PAGE_ORIGIN && auxData.isDefault && auxData.frameId === targetId) this.#context = id;
    });
    session.on('Runtime.bindingCalled', (event) => this.#hear(event));
    this.#followFrames(session);
    followProcessId(session, targetId, (pid) => (this.#processId = pid));
    const source = pageScript(await this.#options.bridge, this.#options.arguments);
    await Promise.all([
      session.send('Page.enable', {}),
      session.send('Page.setLifecycleEventsEnabled', { enabled: true }),
      session.send('Runtime.enable', {}),
      session.send('Runtime.addBinding', { name: BINDING }),
      session.send('Page.addScriptToEvaluateOnNewDocument', { source }),
    ]);
  }

  /** The page hears nothing of who reads in its frames, some of which the browser keeps as pages of their own. */
  #followFrames(session: DevToolsSession): void {
    session.on('Target.attachedToTarget', ({ sessionId }) => {
      const frame = session.inner(sessionId);
      frame.tell('Runtime.enable', {});
      frame.tell('Page.enable', {});
      this.#followFrames(frame);
    });
    session.on('Runtime.bindingCalled', ({ name }) => {
      if (name === FRAME_BINDING && this.#context !== undefined)
        this.#host?.session.tell('Runtime.evaluate', { expression: AS_IF_SCROLLED, contextId: this.#context });
    });
    session.tell('Runtime.addBinding', { name: FRAME_BINDING, executionContextName: FRAME_WORLD });
    session.tell('Page.addScriptToEvaluateOnNewDocument', {
      source: FRAME_SCRIPT,
      worldName: FRAME_WORLD,
      runImmediately: true,
    });
    const filter = [{ type: 'iframe' }, { exclude: true }];
    session.tell('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: false, flatten: true, filter });
  }

  /** The browser has ended; the page waits for the next one. */
  detach(): void {
    this.#documentEnded();
    this.#host?.watchdog.stop();
    this.#host = undefined;
    this.#expected = true;
    if (this.state !== 'destroyed') this.state = 'loading';
  }

  destroyed(): void {
    this.detach();
    this.state = 'destroyed';
  }

  crashed({ status, errorCode }: Events['Target.targetCrashed']): void {
    this.#documentEnded();
    this.state = 'crashed';
    this.signals.gone.emit({
      reason: status === 'killed' || status === 'oom' ? status : 'crashed',
      exitCode: errorCode,
    });
  }

  /** Whether the window may show the document at this browser address. */
  admits(browserUrl: string): boolean {
    const { addresses } = this.#services;
    const url = addresses.toCaller(browserUrl);
    const own = addresses.isPage(browserUrl);
    if (own && (this.#expected || withoutFragment(url) === withoutFragment(this.url))) return true;
    const navigation = new Navigation(url);
    this.signals.navigate.emit(navigation);
    return own && !navigation.defaultPrevented;
  }

  downloaded(download: BlobDownload): void {
    this.signals.blobDownload.emit(download);
  }

  failed(message: string, wasStopped = false): void {
    this.signals.loadFailed.emit({ message, wasStopped });
  }

  /** A page caught in an endless script hears nothing, not even that it should reload. */
  #freeScript(): void {
    if (this.#host?.watchdog.silent) this.#host.session.tell('Runtime.terminateExecution', {});
  }

  #setAddress(browserUrl: string): void {
    if (browserUrl !== 'about:blank') this.url = this.#services.addresses.toCaller(browserUrl);
  }

  #documentLoaded(): void {
    // The blank document that every window begins with loads too.
    if (this.#context === undefined) return;
    this.#expected = false;
    this.state = 'ready';
    // Without a gesture in the document the browser closes its window unasked.
    this.#host?.session.tell('Runtime.evaluate', { expression: '0', userGesture: true });
    if (this.zoom !== 1) this.#applyZoom();
    this.signals.loaded.emit();
  }

  #documentEnded(): void {
    if (this.#context !== undefined) this.signals.documentEnded.emit();
    this.#channel?.close();
    this.#channel = undefined;
    this.#context = undefined;
    this.#processId = undefined;
    if (this.state === 'ready') this.state = 'loading';
  }

  #answerDialog(type: string): void {
    const leaving = type === 'beforeunload' && this.#expected;
    this.#host?.session.tell('Page.handleJavaScriptDialog', { accept: leaving });
    // A key or menu that the page can't keep from the browser, as in a frame, may ask for a reload: the page stays, and so does its window.
    if (type === 'beforeunload' && !leaving && !this.#isLeaving) this.closeRequested.emit();
  }

  #applyZoom(): void {
    const host = this.#host;
    host?.browser.helper.then((helper) => helper.setZoom(host.windowId, this.zoom)).catch(() => {});
  }

  #hear({ name, payload, executionContextId }: Events['Runtime.bindingCalled']): void {
    if (name !== BINDING || executionContextId !== this.#context || !this.#host) return;
    if (!this.#channel) {
      const channel = new PageChannel(this.#host.session, executionContextId, this.#services.loopback, (message) =>
        this.#take(message, channel),
      );
      this.#channel = channel;
    }
    this.#channel.take(payload);
  }

  #take(message: FromPage, channel: PageChannel): void {
    switch (message.kind) {
      case 'ready':
        channel.post({ kind: 'withhold', chords: this.#withheld });
        return;
      case 'invoke':
        void this.#answer(message, channel);
        return;
      case 'send':
        this.#services.ipc.deliver(message.channel, this.#event(), message.args);
        return;
      case 'key':
        this.signals.key.emit(message.input);
        return;
      case 'open':
        this.signals.openWindow.emit(this.#services.addresses.toCaller(message.url));
        return;
      case 'path':
        channel
          .pathOfFile(message.id)
          .catch(() => '')
          .then(
            (path) => channel.post({ kind: 'path', id: message.id, path }),
            () => {},
          );
    }
  }

  async #answer(
    { id, channel: name, args }: Extract<FromPage, { kind: 'invoke' }>,
    channel: PageChannel,
  ): Promise<void> {
    try {
      channel.post({ kind: 'result', id, value: await this.#services.ipc.invoke(name, this.#event(), args) });
    } catch (error) {
      channel.post({ kind: 'failure', id, message: errorText(error) });
    }
  }

  #event(): { sender: PageContents; senderFrame: { url: string; parent: null } } {
    return { sender: this, senderFrame: { url: this.url, parent: null } };
  }
}

const withoutFragment = (url: string): string => url.replace(/#.*$/s, '');
