import { readFile } from 'node:fs/promises';
import { decodePng } from '../png.ts';
import type { Bounds, WindowOptions } from '../windows.ts';
import { x11, type XClient, type XDisplay, type XEvent } from './x11-client.ts';
import { iconProperty, withLeastSize } from './x11-hints.ts';
import type { Desktop, DesktopWindow, NewDesktopWindow } from './desktop.ts';

const REPLACE = 0;
const ANY_TYPE = 0;
/** A length of a property, in units of four bytes, that none of ours exceeds. */
const WHOLE = 65_536;
const ADD = 1;
/** Who gets the focus when the window that has it goes away. */
const TO_PARENT = 2;
/** Of the window manager hints that every desktop still follows. */
const HAS_FUNCTIONS = 1;
const HAS_DECORATIONS = 2;
const MOVE_MINIMIZE_CLOSE = 4 | 8 | 32;
/** Details of focus events that tell of the window's inner parts, or of the pointer. */
const NO_REAL_FOCUS = [2, 5, 6, 7];
/** Modes of focus events for the time in which another program grabs the keyboard. */
const GRABBED = [1, 2];

/** Hides windows and changes their frames behind the browser's back: it offers neither. */
export class X11Desktop implements Desktop {
  readonly screen: Bounds;
  readonly reportsFocus = true;
  readonly #client: XClient;
  readonly #root: number;
  readonly #windowClass: string;
  readonly #windows = new Map<number, X11Window>();
  /** While one of our windows is being opened: the top-level windows that any program has created since, with what befell them. */
  #created: Map<number, XEvent[]> | undefined;
  #turn: Promise<unknown> = Promise.resolve();

  private constructor({ client, screen: [screen] }: XDisplay, windowClass: string) {
    if (!screen) throw new Error('The display has no screen');
    this.#client = client;
    this.#root = screen.root;
    this.#windowClass = windowClass;
    this.screen = { x: 0, y: 0, width: screen.pixel_width, height: screen.pixel_height };
    client.ChangeWindowAttributes(this.#root, { eventMask: x11.eventMask.SubstructureNotify });
    client.on('event', (event) => this.#take(event));
    // Windows of other programs may go away while they are looked at.
    client.on('error', () => {});
  }

  static connect(display: string, windowClass: string): Promise<X11Desktop> {
    return new Promise((resolve, reject) => {
      const fail = (error?: Error | null): void =>
        reject(new Error(`The display ${display} cannot be reached.`, { cause: error }));
      const client = x11.createClient({ display }, (error, connected) => {
        if (error) fail(error);
        else resolve(new X11Desktop(connected, windowClass));
      });
      client.on('error', fail);
    });
  }

  /** One window at a time: nothing but the moment connects the browser's window with the desktop's. */
  async adopt(options: NewDesktopWindow): ReturnType<Desktop['adopt']> {
    const before = this.#turn;
    const turn = Promise.withResolvers<void>();
    this.#turn = turn.promise;
    await before;
    try {
      const created = new Map<number, XEvent[]>();
      this.#created = created;
      const page = await options.open();
      const id = await this.#findNewest(created.keys());
      const desktop = new (options.options.covers ? X11Cover : X11Window)(id, this.#client, options);
      this.#windows.set(id, desktop);
      for (const event of created.get(id) ?? []) desktop.take(event);
      await this.#decorate(id, options.options);
      // The window is of use without them.
      this.#keepHints(desktop, options.options).catch(() => {});
      return { page, desktop };
    } finally {
      this.#created = undefined;
      turn.resolve();
    }
  }

  #take(event: XEvent): void {
    const { name, wid, overrideRedirect } = event;
    if (name === 'CreateNotify' && !overrideRedirect && this.#created) {
      this.#created.set(wid, []);
      this.#client.ChangeWindowAttributes(wid, {
        eventMask: x11.eventMask.StructureNotify | x11.eventMask.FocusChange | x11.eventMask.PropertyChange,
      });
    }
    const window = this.#windows.get(wid);
    if (window) window.take(event);
    else this.#created?.get(wid)?.push(event);
    if (name === 'DestroyNotify') this.#windows.delete(wid);
  }

  async #findNewest(created: Iterable<number>): Promise<number> {
    for (const id of [...created].toReversed()) {
      if ((await this.#property(id, 'WM_CLASS')).includes(`${this.#windowClass}\0`)) return id;
    }
    throw new Error('The new window did not appear on the display');
  }

  /** The window manager reads these when the window appears, a moment after its creation. */
  async #decorate(
    id: number,
    { frame = true, resizable = true, skipTaskbar, alwaysOnTop }: WindowOptions,
  ): Promise<void> {
    if (!frame || !resizable) {
      const hints = await this.#atom('_MOTIF_WM_HINTS');
      const fields = (resizable ? 0 : HAS_FUNCTIONS) | (frame ? 0 : HAS_DECORATIONS);
      this.#client.ChangeProperty(REPLACE, id, hints, hints, 32, [fields, MOVE_MINIMIZE_CLOSE, 0, 0, 0]);
    }
    const states = [
      ...(skipTaskbar ? ['_NET_WM_STATE_SKIP_TASKBAR'] : []),
      ...(alwaysOnTop ? ['_NET_WM_STATE_ABOVE'] : []),
    ];
    for (const state of states) await this.#addState(id, state);
  }

  async #keepHints(window: X11Window, { leastSize, icon }: WindowOptions): Promise<void> {
    if (leastSize)
      window.keep(await this.#atom('WM_NORMAL_HINTS'), await this.#atom('WM_SIZE_HINTS'), (hints) =>
        withLeastSize(hints, leastSize),
      );
    if (!icon) return;
    const picture = iconProperty(decodePng(await readFile(icon)));
    window.keep(await this.#atom('_NET_WM_ICON'), await this.#atom('CARDINAL'), () => picture);
  }

  async #addState(id: number, state: string): Promise<void> {
    const { SubstructureNotify, SubstructureRedirect } = x11.eventMask;
    this.#client.SendEvent(this.#root, 0, SubstructureNotify | SubstructureRedirect, {
      type: x11.eventTypes.ClientMessage,
      seq: 0,
      format: 32,
      wid: id,
      message_type: await this.#atom('_NET_WM_STATE'),
      data: [ADD, await this.#atom(state), 0, 1, 0],
    });
  }

  #atom(name: string): Promise<number> {
    return new Promise((resolve, reject) => {
      this.#client.InternAtom(false, name, (error, atom) => (error ? reject(error) : resolve(atom)));
    });
  }

  async #property(id: number, name: string): Promise<string> {
    const atom = await this.#atom(name);
    return await new Promise((resolve) => {
      this.#client.GetProperty(0, id, atom, ANY_TYPE, 0, 1024, (error, value) =>
        resolve(error ? '' : value.data.toString('latin1')),
      );
    });
  }
}

class X11Window implements DesktopWindow {
  readonly nativeId: number;
  protected readonly client: XClient;
  readonly #options: NewDesktopWindow;
  readonly #kept = new Map<number, () => void>();
  #hidden: boolean;

  constructor(id: number, client: XClient, options: NewDesktopWindow) {
    this.nativeId = id;
    this.client = client;
    this.#options = options;
    this.#hidden = options.hidden;
  }

  show(): void {
    this.#hidden = false;
    this.client.MapWindow(this.nativeId);
  }

  hide(): void {
    this.#hidden = true;
    this.client.UnmapWindow(this.nativeId);
  }

  /** Sets a property that the browser also writes, and again whenever it did. */
  keep(property: number, type: number, wanted: (now: Buffer) => Buffer): void {
    const mend = (): void =>
      this.client.GetProperty(0, this.nativeId, property, ANY_TYPE, 0, WHOLE, (error, now) => {
        if (error) return;
        const value = wanted(now.data);
        if (!value.equals(now.data)) this.client.ChangeProperty(REPLACE, this.nativeId, property, type, 32, value);
      });
    this.#kept.set(property, mend);
    mend();
  }

  take({ name, atom = 0, detail = 0, mode = 0 }: XEvent): void {
    if (name === 'PropertyNotify') this.#kept.get(atom)?.();
    // The browser shows each new window by itself.
    if (name === 'MapNotify' && this.#hidden) this.hide();
    if (NO_REAL_FOCUS.includes(detail) || GRABBED.includes(mode)) return;
    if (name === 'FocusIn') this.#options.focusMoved(true);
    if (name === 'FocusOut') this.#options.focusMoved(false);
  }
}

/** The window manager, which keeps windows beside its panels, has no say in this one. */
class X11Cover extends X11Window {
  readonly #bounds: Partial<Bounds>;

  constructor(id: number, client: XClient, options: NewDesktopWindow) {
    super(id, client, options);
    this.#bounds = options.options;
  }

  override show(): void {
    const { x = 0, y = 0, width = 0, height = 0 } = this.#bounds;
    this.client.ChangeWindowAttributes(this.nativeId, { overrideRedirect: 1 });
    this.client.MoveResizeWindow(this.nativeId, x, y, width, height);
    super.show();
    this.client.RaiseWindow(this.nativeId);
  }

  focus(): void {
    this.client.SetInputFocus(this.nativeId, TO_PARENT);
  }
}
