/*
 * Holds the state of an application window apart from the browser window that shows it at present.
 * Commands hang on a promise of the host, so those given early run once attach() resolves it, and
 * detach() puts a fresh promise in place for the next browser. Changes of place or state are sent
 * to the browser and then read back; the fields follow what was read, and listeners hear of it
 * only if it differs. The owner keeps the focus and is told when the window is destroyed.
 */
import { WindowBase } from '../window-base.ts';
import type { AppWindow, Bounds, WindowOptions } from '../windows.ts';
import type { Browser, BrowserPage } from './browser.ts';
import type { DesktopWindow } from './desktop.ts';
import type { WindowBounds, WindowState } from './devtools-protocol.ts';
import type { ChromiumPage } from './page.ts';

interface WindowHost {
  readonly browser: Browser;
  readonly page: BrowserPage;
  readonly desktop: DesktopWindow;
}

export interface WindowOwner {
  focused(): AppWindow | null;
  /** The window asks for the focus. */
  activate(window: ChromiumWindow): void;
  closed(window: ChromiumWindow): void;
}

/** Outlives the browser: after a loss the same object is shown in a new window. */
export class ChromiumWindow extends WindowBase implements AppWindow {
  readonly id: number;
  readonly contents: ChromiumPage;
  readonly options: WindowOptions;
  readonly #owner: WindowOwner;

  /**
   * For commands, which wait for it; #shown is the same host for code that must know at once
   * whether there is one.
   */
  #host = Promise.withResolvers<WindowHost>();
  #shown: WindowHost | undefined;
  /**
   * What the browser said last. The getters answer from here without asking it, so a command just
   * given does not show yet.
   */
  #bounds: Bounds;
  /**
   * Follows #bounds only in the normal state. A window of 800 by 600 that is maximized to 1920 by
   * 1040 keeps 800 by 600 here, and a new browser opens it at that size.
   */
  #normalBounds: Bounds;
  #state: WindowState = 'normal';
  #visible: boolean;
  #destroyed = false;

  constructor(contents: ChromiumPage, options: WindowOptions, bounds: Bounds, owner: WindowOwner) {
    super();
    this.id = contents.id;
    this.contents = contents;
    this.options = options;
    this.#owner = owner;
    this.#bounds = bounds;
    this.#normalBounds = bounds;
    this.#visible = options.show ?? true;
    contents.closeRequested.subscribe(() => this.close());
    contents.firstFrame.subscribe(() => this.framePainted());
  }

  /** Where the window is shown at present. */
  get host(): WindowHost | undefined {
    return this.#shown;
  }
  isVisible(): boolean {
    return this.#visible && !this.#destroyed;
  }
  isFocused(): boolean {
    return this.#owner.focused() === this;
  }
  isMinimized(): boolean {
    return this.#state === 'minimized';
  }
  isMaximized(): boolean {
    return this.#state === 'maximized';
  }
  isDestroyed(): boolean {
    return this.#destroyed;
  }
  getBounds(): Bounds {
    return this.#bounds;
  }
  getNormalBounds(): Bounds {
    return this.#normalBounds;
  }

  show(): void {
    // Set at once, even if the command has to wait: a window not yet opened is opened hidden or
    // not by this flag.
    this.#visible = true;
    this.#command(({ desktop }) => desktop.show());
    if (!this.options.unfocused) this.focus();
  }

  hide(): void {
    this.#visible = false;
    this.#command(({ desktop }) => desktop.hide());
  }

  focus(): void {
    this.#command(({ browser, page, desktop }) => {
      // Inside the command, so a window that is not open yet does not count as focused.
      this.#owner.activate(this);
      desktop.focus?.();
      return browser.root.send('Target.activateTarget', { targetId: page.targetId });
    });
  }

  minimize(): void {
    this.#place({ windowState: 'minimized' });
  }
  maximize(): void {
    this.#place({ windowState: 'maximized' });
  }
  restore(): void {
    this.#place({ windowState: 'normal' });
  }

  setBounds({ x, y, width, height }: Partial<Bounds>): void {
    // The browser refuses to move a window that is not in its normal state.
    if (this.#state !== 'normal') this.restore();
    // Both commands hang on the same promise and run in the order given, so the restore is sent
    // first.
    this.#place({ left: x, top: y, width, height });
  }

  destroy(): void {
    if (this.#destroyed) return;
    this.#shown?.browser.closePage(this.#shown.page.targetId);
    // Set before the others are told, so that a destroy() called again from there returns at once,
    // and no new command is accepted.
    this.#destroyed = true;
    this.contents.destroyed();
    this.#owner.closed(this);
  }

  async attach(host: WindowHost): Promise<void> {
    // Set before the contents are attached, so that events for this target already find the
    // window; #host is resolved last, so commands wait for the contents.
    this.#shown = host;
    await this.contents.attach(host.browser, host.page);
    // The state outlives a lost browser, while the new window was opened with its normal bounds:
    // one that was maximized is maximized again. This command waits too, behind those given
    // earlier.
    if (this.#state !== 'normal') this.#place({ windowState: this.#state });
    this.#host.resolve(host);
  }

  /** The browser has ended; the window waits for the next one. */
  detach(): void {
    this.#host = Promise.withResolvers();
    this.#shown = undefined;
    this.contents.detach();
  }

  /** Asks the browser where the window is now. */
  refresh(): void {
    this.#command((host) => this.#readBounds(host));
  }

  async #readBounds({ browser, page }: WindowHost): Promise<void> {
    const { bounds } = await browser.root.send('Browser.getWindowForTarget', { targetId: page.targetId });
    const { left: x = 0, top: y = 0, width = 0, height = 0, windowState = 'normal' } = bounds;
    // A minimized window has no place of its own.
    const now: Bounds = windowState === 'minimized' ? this.#bounds : { x, y, width, height };
    // Compared before the fields are overwritten; a reading that changes nothing stays silent.
    const same = windowState === this.#state && sameBounds(now, this.#bounds);
    this.#state = windowState;
    this.#bounds = now;
    if (windowState === 'normal') this.#normalBounds = now;
    if (!same) this.boundsChanged.emit(now);
  }

  #place(bounds: WindowBounds): void {
    this.#command(async (host) => {
      await host.browser.root.send('Browser.setWindowBounds', { windowId: host.page.windowId, bounds });
      // The browser may settle on other bounds than those asked for, so the fields are filled from
      // its answer and not from the request.
      await this.#readBounds(host);
    });
  }

  /** Waits until the window is open; a window that closes meanwhile needs no command any more. */
  #command(run: (host: WindowHost) => unknown): void {
    // Failures are dropped, since the window or its browser may go while a command is under way;
    // callers never learn of them.
    if (!this.#destroyed) this.#host.promise.then(run).catch(() => {});
  }
}

const sameBounds = (a: Bounds, b: Bounds): boolean =>
  a.x === b.x && a.y === b.y && a.width === b.width && a.height === b.height;
