/*
 * Plays a browser view in memory, so that code written for `View` runs without a browser. Loads go
 * through `serve` of the session's web, which decides between success and failure; the navigation
 * then raises its signals in a fixed order. Changes of the navigation, developer tools, sound and
 * zoom all end in the view's one `changed` signal. Input is recorded rather than carried out, and
 * methods such as `press`, `raise`, `follow` and `askForWindow` let a caller act as the person or
 * the page.
 */
import type { WordPlace } from '../../lib/spelling/misspelled.ts';
import type {
  KeyAction,
  MouseAction,
  PageDialog,
  PageDialogAnswer,
  Rectangle,
  Size,
} from '../../lib/windows/view-layers.ts';
import type { PageGone } from '../page-contents.ts';
import { Signal, Vetoable } from '../signal.ts';
import type { AppWindow } from '../windows.ts';
import type { FakeSession } from './fake-web.ts';
import { ABORTED, NavigationBase, NavigationError } from './navigation-base.ts';
import { ViewBase } from './view-base.ts';
import type {
  EditCommand,
  EvaluateOptions,
  FindReport,
  NavigationHistory,
  View,
  ViewDevTools,
  ViewDialogs,
  ViewFinder,
  ViewFrame,
  ViewInput,
  ViewKey,
  ViewNavigation,
  ViewSurface,
  WindowOpenRequest,
} from './view.ts';

/** A view without a page. Its signals and the methods beyond `View` stand for what a page or a person does. */
export class FakeView extends ViewBase implements View {
  readonly session: FakeSession;
  /**
   * Created before the constructor has set `session`, so `FakeNavigation` may only store the view
   * at first and look up the session when it loads.
   */
  readonly navigation: FakeNavigation = new FakeNavigation(this);
  readonly surface = new FakeSurface();
  readonly input = new FakeInput();
  readonly dialogs = new FakeDialogs();
  readonly finder = new FakeFinder();
  readonly devTools = new FakeDevTools(this.changed);
  readonly mainFrame: ViewFrame;
  readonly styles = new Set<string>();
  /** What the page answers to a script. */
  answer: (source: string, options?: EvaluateOptions) => unknown = () => undefined;

  constructor(id: number, session: FakeSession) {
    super(id);
    this.session = session;
    this.mainFrame = new FakeFrame(this);
    this.navigation.changed.subscribe(() => this.changed.emit());
    // Inserted styles belong to one document. A failed load commits nothing and leaves them.
    this.navigation.onCommitted(() => this.styles.clear());
  }

  frames(): ViewFrame[] {
    return [this.mainFrame];
  }

  getProcessId(): number {
    return process.pid;
  }

  async extensionTabId(): Promise<number> {
    return this.id;
  }

  setMuted(muted: boolean): void {
    this.isMuted = muted;
    this.changed.emit();
  }

  setZoomFactor(factor: number): void {
    this.zoomFactor = factor;
    this.changed.emit();
  }

  /**
   * Equal style sheets count as one entry, which the returned function takes out.
   */
  async insertUserStyle(css: string): Promise<() => Promise<void>> {
    this.styles.add(css);
    return async () => void this.styles.delete(css);
  }

  async capture(): Promise<Uint8Array> {
    return new Uint8Array();
  }

  async printToPdf(): Promise<Uint8Array> {
    return new Uint8Array();
  }

  async archive(): Promise<string> {
    return '';
  }

  /** The page asks for a window. Answers its view, unless that was refused. */
  askForWindow(url: string, request: Partial<WindowOpenRequest> = {}): FakeView | undefined {
    // Fields of `request` override these defaults. No function in return means that the window was
    // refused, and no view is created.
    const adopt = this.openWindow({ url, disposition: 'foreground-tab', features: '', ...request });
    if (!adopt) return undefined;
    const view = this.session.createView();
    // Handed over before the load begins, so whoever adopts the view can hear its first signals.
    adopt(view);
    // A failed load is also told by the `failed` signal, so the rejection can be dropped here.
    if (url) view.navigation.load(url).catch(() => {});
    return view;
  }

  crash(gone: PageGone = { reason: 'crashed', exitCode: 139 }): void {
    this.gone.emit(gone);
  }

  protected destroy(): void {
    this.surface.release();
  }
}

class FakeFrame implements ViewFrame {
  readonly id = 'main';
  readonly parent = null;
  readonly name = '';
  readonly #view: FakeView;

  constructor(view: FakeView) {
    this.#view = view;
  }

  get url(): string {
    return this.#view.navigation.url;
  }

  get detached(): boolean {
    return this.#view.isDestroyed();
  }

  async evaluate(source: string, options?: EvaluateOptions): Promise<unknown> {
    // Rejects the promise, as the method is async; a destroyed view never reaches `answer`.
    if (this.detached) throw new Error('The page was destroyed');
    return await this.#view.answer(source, options);
  }

  async setInputFiles(): Promise<void> {}
}

class FakeNavigation extends NavigationBase implements ViewNavigation {
  isLoading = false;
  hasUnsavedWork = false;
  readonly #view: FakeView;
  /**
   * Grows with each load and each stop. A load that finds another number after waiting knows it
   * has been overtaken.
   */
  #turn = 0;

  constructor(view: FakeView) {
    super();
    this.#view = view;
  }

  protected get awaitsDocument(): boolean {
    return this.isLoading;
  }

  load(url: string): Promise<void> {
    // Drops the entries ahead and appends the new one: at `b` in `a, b, c`, loading `d` gives `a,
    // b, d`. Loading `b` again replaces the current entry and gives `a, b`.
    const entries = [...this.entries.slice(0, this.url === url ? this.index : this.index + 1), { url, title: '' }];
    return this.restore({ entries, index: entries.length - 1 });
  }

  /**
   * The one path for every load; `load`, `reload` and `go` only choose entries and index. It
   * resolves or rejects after all signals are out.
   */
  async restore({ entries, index }: NavigationHistory): Promise<void> {
    const url = entries[index]?.url;
    // An index outside the history does nothing, so going back from the first entry, index -1,
    // ends here quietly.
    if (url === undefined) return;
    const turn = ++this.#turn;
    this.isLoading = true;
    this.changed.emit();
    this.signals.started.emit(url);
    const { status = 200, statusText = '', title = '', error } = await this.#view.session.web.serve(url);
    // Another load or a stop came while the server was answering. `isLoading` stays untouched,
    // since it may belong to the newer load by now.
    if (turn !== this.#turn || this.#view.isDestroyed()) throw new NavigationError(url, ABORTED);
    const failure = error === undefined ? undefined : new NavigationError(url, error);
    // All fields change before the signals, so listeners already read the new address. A failed
    // load takes its place in the history as well. `with` returns a new array, which leaves the
    // one passed in unchanged.
    Object.assign(this, { url, title, index, entries: entries.with(index, { url, title }), showsErrorPage: !!failure });
    // Either `failed` or `committed` is raised, but the two signals that follow come in both
    // cases, as an error page is a document too.
    if (failure) this.signals.failed.emit(failure);
    else this.signals.committed.emit({ url, status, statusText });
    this.signals.documentReady.emit();
    this.signals.loaded.emit();
    // Clears `isLoading` last, so it is still true while listeners of `loaded` run.
    this.stop();
    if (failure) throw failure;
  }

  reload(): void {
    // Loads the entry at the same index, which keeps the entries ahead, unlike `load` with the
    // same address.
    this.go(0);
  }

  go(by: number): void {
    this.restore({ entries: this.entries, index: this.index + by }).catch(() => {});
  }

  async mayLeave(): Promise<boolean> {
    return !this.hasUnsavedWork;
  }

  stop(): void {
    // Makes a load that still waits for its answer reject as aborted.
    this.#turn += 1;
    this.isLoading = false;
    this.changed.emit();
  }

  endScript(): void {}

  /** The page follows a link. */
  follow(url: string): void {
    // Listeners may veto the request before anything loads. Addresses that do not start with
    // `http` raise the request and go no further.
    const request = Object.assign(new Vetoable(), { url, frame: this.#view.mainFrame, isRedirect: false });
    this.signals.request.emit(request);
    if (!request.defaultPrevented && url.startsWith('http')) this.load(url).catch(() => {});
  }
}

class FakeSurface implements ViewSurface {
  state: ViewSurface['state'] = 'nowhere';
  bounds: Rectangle = { x: 0, y: 0, width: 1280, height: 800 };
  #isFocused = false;

  show(_window: AppWindow, bounds: Rectangle): void {
    this.state = 'shown';
    this.bounds = bounds;
  }

  park({ width, height }: Size): void {
    this.blur();
    this.state = 'parked';
    this.bounds = { x: 0, y: 0, width, height };
  }

  whilePainting<T>(job: () => Promise<T>): Promise<T> {
    return job();
  }

  release(): void {
    // Parking takes the focus away and moves the bounds to 0, 0 while keeping their size; only the
    // state differs afterwards.
    this.park(this.bounds);
    this.state = 'nowhere';
  }

  focus(): void {
    // Only a shown surface can take the focus. Asked in another state, it ends up without.
    this.#isFocused = this.state === 'shown';
  }

  blur(): void {
    this.#isFocused = false;
  }

  isFocused(): boolean {
    return this.#isFocused;
  }
}

class FakeInput implements ViewInput {
  /** All that the page was given. */
  readonly received: (MouseAction | KeyAction | string)[] = [];
  /**
   * No key has been pressed yet, so the time since the last press counts as infinite.
   */
  pressedAt = -Infinity;
  readonly #key = new Signal<ViewKey>();
  readonly onKey = this.#key.subscribe;

  async mouse(action: MouseAction): Promise<void> {
    this.received.push(action);
  }

  async key(action: KeyAction): Promise<void> {
    this.received.push(action);
  }

  async insertText(text: string): Promise<void> {
    this.received.push(text);
  }

  async edit(command: EditCommand): Promise<void> {
    this.received.push(command);
  }

  async replaceWord({ word }: WordPlace, by: string): Promise<void> {
    // Recorded as one text, for example `teh → the`.
    this.received.push(`${word} → ${by}`);
  }

  async copyImage(): Promise<void> {
    this.received.push('copyImage');
  }

  /** The person presses a key; true when the page got to see it. */
  press(key: string, fields: Partial<Omit<ViewKey, 'key' | 'preventDefault' | 'defaultPrevented'>> = {}): boolean {
    const plain = {
      type: 'keyDown',
      code: '',
      keyCode: 0,
      control: false,
      shift: false,
      alt: false,
      meta: false,
      repeat: false,
    } as const;
    const event = Object.assign(new Vetoable(), { ...plain, ...fields, key });
    // Set before the signal, so a listener that compares times sees this press.
    this.pressedAt = performance.now();
    this.#key.emit(event);
    return !event.defaultPrevented;
  }
}

class FakeDialogs implements ViewDialogs {
  open: PageDialog | undefined;
  label: string | null = null;
  readonly #opened = new Signal<PageDialog>();
  readonly onOpened = this.#opened.subscribe;
  #settle: ((answer: PageDialogAnswer) => void) | undefined;

  /**
   * Clears `open` before the asking page goes on. With no dialog raised so far it does nothing,
   * and a second answer to the same dialog has no effect.
   */
  answer(answer: PageDialogAnswer): void {
    this.open = undefined;
    this.#settle?.(answer);
  }

  /** The page asks. */
  raise(dialog: PageDialog): Promise<PageDialogAnswer> {
    return new Promise((settle) => {
      // Stored before the signal, so a listener may answer at once.
      this.#settle = settle;
      this.open = dialog;
      this.#opened.emit(dialog);
    });
  }
}

class FakeFinder implements ViewFinder {
  /** The text that is searched for. */
  text: string | undefined;
  readonly report = new Signal<FindReport>();
  readonly onReport = this.report.subscribe;
  #lastRequest = 0;

  find(text: string): number {
    this.text = text;
    // Numbers count from 1. No report follows by itself; the caller emits it through `report`.
    return ++this.#lastRequest;
  }

  stop(): void {
    this.text = undefined;
  }
}

class FakeDevTools implements ViewDevTools {
  isOpen = false;
  readonly openLink = new Signal<string>();
  readonly onOpenLink = this.openLink.subscribe;
  readonly #changed: Signal;

  constructor(changed: Signal) {
    this.#changed = changed;
  }

  async open(): Promise<void> {
    this.isOpen = true;
    this.#changed.emit();
  }

  close(): void {
    this.isOpen = false;
    this.#changed.emit();
  }
}
