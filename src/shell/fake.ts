/*
 * Runs the shell's app, windows and page messages inside one process. Launching the app starts an
 * engine that is only a promise; this opens the windows, and each one loads its page, which
 * becomes ready in a microtask. Windows and pages share one message registry, and values that
 * cross it are copied in both directions. The list of windows holds the focus, while each page's
 * state decides whether events reach it. Callers play the browser and the person: they press keys,
 * follow links, crash pages or end the engine.
 */
import { errorText } from '../lib/error-text.ts';
import { matchesChord, type KeyChord, type KeyInput } from '../lib/key-chords.ts';
import { decode, encode } from '../lib/windows/wire.ts';
import { AnsweredDialogs } from './answered-dialogs.ts';
import type { AppPaths, Launch } from './app.ts';
import { childUtilityProcesses } from './child-utility-process.ts';
import type { Shell } from './index.ts';
import { IpcRegistry } from './ipc-registry.ts';
import { Navigation } from './navigation.ts';
import { PageBase } from './page-base.ts';
import type { PageContents, PageGone } from './page-contents.ts';
import type { ProtocolHandler } from './protocol.ts';
import { ShellApp, type Engine, type WindowList } from './shell-app.ts';
import { Signal } from './signal.ts';
import { FakeWeb } from './web/fake-web.ts';
import type { WebOptions } from './web/web.ts';
import { WindowBase } from './window-base.ts';
import type { AppWindow, Bounds, WindowOptions, Windows } from './windows.ts';

interface FakeShellOptions {
  readonly name?: string;
  readonly version?: string;
  readonly paths?: AppPaths;
}

/** A shell without a browser or a desktop; `contents.page` is the page's side of each window. */
export class FakeShell implements Shell {
  readonly ipc = new IpcRegistry();
  /**
   * Must stand below the registry, because fields are set in their order and the windows take it
   * at once.
   */
  readonly windows = new FakeWindows(this.ipc);
  /** What dialogs answer, one after the other. */
  readonly dialogAnswers: unknown[] = [];
  readonly dialogs = new AnsweredDialogs(() => this.dialogAnswers);
  readonly utilityProcess = childUtilityProcesses;
  readonly protocol = {
    handle: (_scheme: 'appfile', handler: ProtocolHandler): void => {
      this.#answerFile = handler;
    },
  };
  readonly app: ShellApp;
  /** Set once the program has ended itself. */
  exitCode: number | undefined;
  readonly #launched = new Signal<Launch>();
  /**
   * Answers until a handler is set; a later handler replaces the earlier one.
   */
  #answerFile: ProtocolHandler = () => new Response(null, { status: 404 });
  /**
   * Does nothing until an engine has started, so losing the browser before that has no effect.
   */
  #loseEngine: (reason: string) => void = () => {};

  constructor({
    name = 'Fake',
    version = '0.0.0',
    paths = { app: '/app', profile: '/profile', pages: '/app/pages' },
  }: FakeShellOptions = {}) {
    this.app = new ShellApp({
      name,
      version,
      paths,
      windows: this.windows,
      instance: {
        // Granted without looking for another running instance.
        request: async () => true,
        release: () => {},
        onLaunch: this.#launched.subscribe,
        makeWay: () => false,
      },
      launch: async () => this.#startEngine(),
      // Only notes the code. The process goes on, and so does whatever follows the call.
      endProcess: (code) => {
        this.exitCode = code;
      },
    });
  }

  async openWeb(options: WebOptions): Promise<FakeWeb> {
    return new FakeWeb(options);
  }

  loseBrowser(reason = 'The browser was ended by SIGKILL.'): void {
    this.#loseEngine(reason);
  }

  /** What a page gets for an `appfile:` address. */
  async fetchFile(url: string): Promise<Response> {
    return await this.#answerFile(new Request(url));
  }

  /**
   * Each start makes a new promise and points the loss at it, so a loss ends the latest engine.
   * Closing settles the same promise: whichever comes first gives the reason, and the other
   * changes nothing.
   */
  #startEngine(): Engine {
    const { promise: ended, resolve } = Promise.withResolvers<string>();
    this.#loseEngine = resolve;
    this.windows.useEngine();
    return { ended, close: async () => resolve('closed'), version: async () => 'Fake/1' };
  }
}

class FakeWindows implements Windows, WindowList {
  readonly #ipc: IpcRegistry;
  readonly #windows: FakeWindow[] = [];
  #focused: FakeWindow | null = null;
  #running = false;
  #lastId = 0;

  constructor(ipc: IpcRegistry) {
    this.#ipc = ipc;
  }

  create(options: WindowOptions): FakeWindow {
    // Ids count up from 1, and the id of a closed window is not given out again.
    const window = new FakeWindow(new FakePageContents(++this.#lastId, options, this.#ipc), options, this);
    this.#windows.push(window);
    // Before the engine runs, a window only waits in the list, and useEngine opens it later.
    if (this.#running) window.open();
    return window;
  }

  all(): readonly FakeWindow[] {
    // A copy, so that windows can be closed while a caller walks through the list.
    return [...this.#windows];
  }

  focused(): FakeWindow | null {
    return this.#focused;
  }

  useEngine(): void {
    this.#running = true;
    // Each visible window takes the focus as it opens, unless it was created as unfocused, so the
    // last such window keeps it.
    for (const window of this.#windows) window.open();
  }

  loseEngine(): void {
    this.#running = false;
    this.setFocused(null);
    // The windows stay in the list, so that the next engine can open them again.
    for (const { contents } of this.#windows) contents.unload();
  }

  setFocused(window: FakeWindow | null): void {
    this.#focused = window;
  }

  closed(window: FakeWindow): void {
    // The window must still be in the list: for one that isn't, the index -1 would remove the last
    // window instead. The focus then goes to the newest one left, or to none, and listeners hear
    // of the end only after both.
    this.#windows.splice(this.#windows.indexOf(window), 1);
    if (this.#focused === window) this.setFocused(this.#windows.at(-1) ?? null);
    window.gone.emit();
  }
}

export class FakeWindow extends WindowBase implements AppWindow {
  readonly id: number;
  readonly contents: FakePageContents;
  readonly options: WindowOptions;
  readonly #windows: FakeWindows;
  #normalBounds: Bounds;
  #state: 'normal' | 'minimized' | 'maximized' = 'normal';
  #visible: boolean;

  constructor(contents: FakePageContents, options: WindowOptions, windows: FakeWindows) {
    super();
    const { x = 0, y = 0, width, height, show = true } = options;
    this.id = contents.id;
    this.contents = contents;
    this.options = options;
    this.#windows = windows;
    this.#normalBounds = { x, y, width, height };
    this.#visible = show;
    // Nothing is drawn here, so a loaded page counts as painted.
    contents.onLoaded(() => this.framePainted());
  }

  isVisible(): boolean {
    return this.#visible && !this.isDestroyed();
  }
  isFocused(): boolean {
    return this.#windows.focused() === this;
  }
  isMinimized(): boolean {
    return this.#state === 'minimized';
  }
  isMaximized(): boolean {
    return this.#state === 'maximized';
  }
  isDestroyed(): boolean {
    return this.contents.isDestroyed();
  }
  getNormalBounds(): Bounds {
    return this.#normalBounds;
  }
  getBounds(): Bounds {
    // Maximized, the window reports a fixed screen size, while its normal bounds are kept for when
    // it is restored. Minimized, it still reports the normal ones.
    return this.isMaximized() ? { x: 0, y: 0, width: 1920, height: 1080 } : this.#normalBounds;
  }

  /** The browser has started, or started again. */
  open(): void {
    this.contents.load();
    if (this.#visible && !this.options.unfocused) this.focus();
  }

  show(): void {
    this.#visible = true;
    if (!this.options.unfocused) this.focus();
  }

  hide(): void {
    this.#visible = false;
  }
  focus(): void {
    // A closed window must not take the focus, or the list would name one that it no longer holds.
    if (!this.isDestroyed()) this.#windows.setFocused(this);
  }
  minimize(): void {
    this.#place('minimized');
  }
  maximize(): void {
    this.#place('maximized');
  }
  restore(): void {
    this.#place('normal');
  }
  setBounds(bounds: Partial<Bounds>): void {
    // Parts that are left out keep their value: a width of 800 alone changes neither the position
    // nor the height. A minimized or maximized window becomes normal by it.
    this.#place('normal', { ...this.#normalBounds, ...bounds });
  }

  destroy(): void {
    if (this.isDestroyed()) return;
    // Goes before the list is told, so that listeners already find the window destroyed and a
    // second call from one of them returns at once.
    this.contents.destroyed();
    this.#windows.closed(this);
  }

  #place(state: 'normal' | 'minimized' | 'maximized', bounds = this.#normalBounds): void {
    if (this.isDestroyed()) return;
    this.#state = state;
    this.#normalBounds = bounds;
    // Sent after state and bounds are set, since the bounds reported depend on both. It is sent
    // even when nothing has changed.
    this.boundsChanged.emit(this.getBounds());
  }
}

/** What a page's bridge offers, seen from the page. */
interface FakePage {
  readonly arguments: readonly string[];
  readonly platform: string;
  invoke(channel: string, ...args: readonly unknown[]): Promise<unknown>;
  send(channel: string, ...args: readonly unknown[]): void;
  on(channel: string, listener: (...args: unknown[]) => void): () => void;
  pathOf(file: File): string;
}

export class FakePageContents extends PageBase implements PageContents {
  /** Calls what the page would call. */
  readonly page: FakePage;
  /** Every event that reached the page. */
  readonly received: { readonly channel: string; readonly args: readonly unknown[] }[] = [];
  /** What the next drag would carry out of the window. */
  offered: readonly string[] = [];
  readonly #ipc: IpcRegistry;
  /**
   * One signal for each channel, made when the page first listens to it.
   */
  readonly #events = new Map<string, Signal<readonly unknown[]>>();
  #withheld: readonly KeyChord[] = [];

  constructor(id: number, { url, pageArguments = [] }: WindowOptions, ipc: IpcRegistry) {
    super(id, url);
    this.#ipc = ipc;
    this.page = {
      arguments: pageArguments,
      platform: process.platform,
      invoke: (channel, ...args) => this.#invoke(channel, args),
      // The arguments are copied at the call, so what the page changes in them afterwards doesn't
      // reach the other side.
      send: (channel, ...args) => ipc.deliver(channel, this.#event(), clone(args)),
      on: (channel, listener) =>
        this.#events.getOrInsertComputed(channel, () => new Signal()).subscribe((args) => listener(...args)),
      pathOf: () => '',
    };
  }

  getProcessId(): number | undefined {
    // The page runs in this very process, so its id is the process's own, and only while a
    // document is ready.
    return this.state === 'ready' ? process.pid : undefined;
  }
  setZoomFactor(factor: number): void {
    this.requireAlive();
    this.zoom = factor;
  }
  openDevTools(): void {
    this.requireAlive();
  }
  forceCrash(): void {
    this.requireAlive();
    this.crash();
  }
  withholdKeys(chords: readonly KeyChord[]): void {
    this.#withheld = chords;
  }

  async offerFiles(paths: readonly string[]): Promise<void> {
    this.offered = paths;
  }

  async capture(): Promise<Uint8Array> {
    this.requireAlive();
    return new Uint8Array();
  }

  send(channel: string, ...args: unknown[]): void {
    // An event for a page that isn't ready is dropped, not kept for later.
    if (this.state !== 'ready') return;
    // Copied now but delivered in a microtask: the sender can change its values right away, and
    // its code goes on before any listener runs. The event is recorded even when nobody listens.
    const copy = clone(args);
    queueMicrotask(() => {
      this.received.push({ channel, args: copy });
      this.#events.get(channel)?.emit(copy);
    });
  }

  reload(): void {
    this.requireAlive();
    this.load();
  }

  load(): void {
    // A new document knows nothing of what the last one subscribed to.
    if (this.state !== 'loading') this.#events.clear();
    // Must come before the state changes, because the end is reported only for a document that was
    // ready.
    this.#endDocument();
    this.state = 'loading';
    queueMicrotask(() => {
      // After two loads in a row, the first microtask makes the page ready and the second stops
      // here, so loaded is sent once. A crash or a destroyed page in between stops it too.
      if (this.state !== 'loading') return;
      this.state = 'ready';
      this.signals.loaded.emit();
    });
  }

  unload(): void {
    this.#endDocument();
    // Destroyed is final; a lost engine must not turn such a page back into one that loads.
    if (this.state !== 'destroyed') this.state = 'loading';
  }

  destroyed(): void {
    this.#endDocument();
    this.state = 'destroyed';
  }

  /** The page's process ends. */
  crash(gone: PageGone = { reason: 'crashed', exitCode: 139 }): void {
    // The document's end is reported before the crash, and the state is set in between, so a
    // listener to the crash can reload the page.
    this.#endDocument();
    this.state = 'crashed';
    this.signals.gone.emit(gone);
  }

  /** Presses a key; true when the page got to see it. */
  press(key: string, modifiers: Partial<Omit<KeyInput, 'key' | 'withheld'>> = {}): boolean {
    const input = {
      type: 'keyDown' as const,
      code: '',
      keyCode: 0,
      control: false,
      shift: false,
      alt: false,
      meta: false,
      repeat: false,
      ...modifiers,
      key,
    };
    const withheld = this.#withheld.some((chord) => matchesChord(chord, input));
    // Sent for withheld keys as well, marked as such; only the return value says whether the page
    // saw the key.
    this.signals.key.emit({ ...input, withheld });
    return !withheld;
  }

  /** The page follows a link to another document. */
  navigate(url: string): void {
    const event = new Navigation(url);
    this.signals.navigate.emit(event);
    // Listeners have run by now and may have refused. Other addresses than files are only
    // announced, and the page stays where it is.
    if (event.defaultPrevented || !url.startsWith('file:')) return;
    // Set before loading, so that messages from the new document carry its address.
    this.url = url;
    this.load();
  }

  /** The page opens a link in a new window. */
  openLink(url: string): void {
    this.signals.openWindow.emit(url);
  }

  #endDocument(): void {
    // Callers change the state right after this, so each document ends once.
    if (this.state === 'ready') this.signals.documentEnded.emit();
  }

  async #invoke(channel: string, args: readonly unknown[]): Promise<unknown> {
    try {
      // Arguments are copied on the way in and the result on the way out. The result travels in a
      // list of one, because the copying takes lists.
      return clone([await this.#ipc.invoke(channel, this.#event(), clone(args))])[0];
    } catch (error) {
      // The page gets a new error with just the text, not the handler's own error class; the
      // original is kept as the cause.
      throw new Error(errorText(error), { cause: error });
    }
  }

  #event(): { sender: PageContents; senderFrame: { url: string; parent: null } } {
    // Made anew for each message, so the address is the one the page has at that moment.
    return { sender: this, senderFrame: { url: this.url, parent: null } };
  }
}

/** Values cross as they do between a page and the main process. */
const clone = (values: readonly unknown[]): unknown[] => decode(encode(values)) as unknown[];
