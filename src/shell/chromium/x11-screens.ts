/*
 * Lists and pictures the screens and windows of an X display, and tells where the pointer is and
 * when the screen layout changes. Sources are named `screen:` or `window:` plus a number; list
 * hands these ids out, and capture and uncover split them again. A capture goes through #take, by
 * shared memory where there is some and else over the socket, and is then reduced. Windows are
 * first redirected by #uncover, which a timer undoes. The methods share one connection.
 */
import { setTimeout as pause } from 'node:timers/promises';
import type { ScreenDisplay, ScreenPicture, Screens, ScreenSource, ScreenSourceKind } from '../screens.ts';
import { reducedPicture } from '../reduced-picture.ts';
import { Signal } from '../signal.ts';
import type { Picture } from '../tray.ts';
import type { Bounds } from '../windows.ts';
import { X11Memory } from './x11-memory.ts';
import { ALL_PLANES, answerOf, connectX, PIXMAP, propertyOf, x11, type XDisplay } from './x11-client.ts';

/**
 * The server goes on painting redirected windows to the screen by itself.
 */
const AUTOMATIC = 0;
const BYTES_PER_PIXEL = 4;
/** A window whose picture nobody takes any more is painted as before after this time. */
const KEPT_MS = 10_000;
/** In which a program paints what was covered until now. */
const REPAINT_MS = 150;
/** Larger ones are only drawn smaller. */
const ICON_SIZE = 32;

interface Connection extends XDisplay {
  readonly root: number;
  /** Absent where the server is on another machine. */
  readonly memory: X11Memory | undefined;
  /** Lets covered windows be seen; absent where the server cannot. */
  readonly composite: { RedirectWindow: Redirect; UnredirectWindow: Redirect } | undefined;
}
type Redirect = (window: number, mode: number) => void;

/** What an X server shows. It is connected with the first question. */
export class X11Screens implements Screens {
  readonly #display: string;
  readonly #ownClass: string;
  readonly #changed = new Signal();
  readonly #redirected = new Map<number, NodeJS.Timeout>();
  #connection: Promise<Connection> | undefined;
  /**
   * Has to stand below #changed, as fields are set up in order. It fires only while a connection
   * is open.
   */
  readonly onDisplaysChanged = this.#changed.subscribe;

  constructor(display: string, ownClass: string) {
    this.#display = display;
    this.#ownClass = ownClass;
  }

  async displays(): Promise<readonly ScreenDisplay[]> {
    const { client, root, screen } = await this.#connect();
    const whole = { x: 0, y: 0, width: screen[0]?.pixel_width ?? 0, height: screen[0]?.pixel_height ?? 0 };
    const randr = await answerOf<RandR>((answer) => client.require('randr', answer)).catch(() => undefined);
    // Without the RandR extension the whole root counts as one display with the id 0.
    if (!randr) return [{ id: '0', bounds: whole, primary: true }];
    const { crtcs } = await answerOf<{ crtcs: number[] }>((answer) => randr.GetScreenResourcesCurrent(root, answer));
    const all = await Promise.all(
      crtcs.map(async (crtc) => {
        const { x, y, width, height } = await answerOf<Bounds>((answer) => randr.GetCrtcInfo(crtc, 0, answer));
        return { id: String(crtc), bounds: { x, y, width, height } };
      }),
    );
    // A mirrored display shows the same part once more.
    const places = new Map(
      all
        .filter(({ bounds }) => bounds.width > 0 && bounds.height > 0)
        .map((each) => [Object.values(each.bounds).join(), each]),
    );
    if (places.size === 0) return [{ id: '0', bounds: whole, primary: true }];
    // Of two outputs at 0,0,1920,1080 the map keeps the place of the first but the id of the last.
    // Whatever then comes first counts as primary.
    return [...places.values()].map((each, index) => ({ ...each, primary: index === 0 }));
  }

  async pointer(): Promise<{ x: number; y: number }> {
    const { client, root } = await this.#connect();
    const { rootX: x, rootY: y } = await answerOf<{ rootX: number; rootY: number }>((answer) =>
      client.QueryPointer(root, answer),
    );
    return { x, y };
  }

  async list(kind: ScreenSourceKind): Promise<readonly ScreenSource[]> {
    if (kind === 'screen')
      return (await this.displays()).map(({ id }, index) => ({
        id: `screen:${id}`,
        name: `Screen ${index + 1}`,
        displayId: id,
      }));
    const { client, root } = await this.#connect();
    const listed = await propertyOf(client, root, '_NET_CLIENT_LIST');
    // Window ids lie there as 32-bit numbers: 12 bytes make three windows.
    const windows = Array.from({ length: listed.length / 4 }, (_, index) => listed.readUInt32LE(index * 4));
    const sources = await Promise.all(windows.map((window) => this.#describe(window)));
    return sources.filter((source) => source !== undefined);
  }

  /**
   * Answers undefined for a display or window that is gone, or that the server refuses to read.
   */
  async capture(sourceId: string, longest = Infinity): Promise<ScreenPicture | undefined> {
    const [kind, id = ''] = sourceId.split(':');
    const { client, root } = await this.#connect();
    if (kind === 'screen') {
      const display = (await this.displays()).find((each) => each.id === id);
      return display && (await this.#take(root, display.bounds, longest));
    }
    const window = Number(id);
    const size = await answerOf<Bounds>((answer) => client.GetGeometry(window, answer)).catch(() => undefined);
    if (!size) return undefined;
    await this.#uncover(window);
    // The reported place is relative to the parent, while a window's own picture begins at 0, 0.
    return await this.#take(window, { ...size, x: 0, y: 0 }, longest);
  }

  async uncover(sourceId: string): Promise<void> {
    const [kind, id = ''] = sourceId.split(':');
    // A window that is redirected already, or a server without the extension, costs no wait.
    if (kind === 'window' && (await this.#uncover(Number(id)))) await pause(REPAINT_MS);
  }

  /** The server refuses what cannot be seen at the moment. */
  async #take(from: number, bounds: Bounds, longest: number): Promise<ScreenPicture | undefined> {
    const { client, memory } = await this.#connect();
    const { x, y, width, height } = bounds;
    // With two bytes per pixel, 1920 by 1080 gives 4,147,200 bytes instead of 8,294,400 and is
    // turned down. That error reaches the caller, unlike a refused read, which becomes undefined.
    const reduce = (pixels: Buffer): ScreenPicture => {
      const length = width * height * BYTES_PER_PIXEL;
      if (pixels.length < length) throw new Error('A screen with so few colours cannot be read');
      return reducedPicture({ width, height, pixels: pixels.subarray(0, length) }, longest);
    };
    if (memory) return await memory.read(from, bounds, reduce);
    const image = await answerOf<{ data: Buffer }>((answer) =>
      client.GetImage(PIXMAP, from, x, y, width, height, ALL_PLANES, answer),
    ).catch(() => undefined);
    return image && reduce(image.data);
  }

  /** From now on the server keeps the whole window, also where others lie over it. False when it did already. */
  async #uncover(window: number): Promise<boolean> {
    const { composite } = await this.#connect();
    if (!composite) return false;
    // No await may come between this lookup and the set below, or two calls at once would each
    // start a timer for the same window.
    const timer = this.#redirected.get(window);
    if (timer) {
      // Each use starts the time anew, so a window captured again and again stays redirected.
      timer.refresh();
      return false;
    }
    composite.RedirectWindow(window, AUTOMATIC);
    const release = (): void => {
      this.#redirected.delete(window);
      composite.UnredirectWindow(window, AUTOMATIC);
    };
    this.#redirected.set(window, setTimeout(release, KEPT_MS).unref());
    return true;
  }

  async #describe(window: number): Promise<ScreenSource | undefined> {
    const { client } = await this.#connect();
    const [windowClass, name, oldName, icon] = await Promise.all(
      ['WM_CLASS', '_NET_WM_NAME', 'WM_NAME', '_NET_WM_ICON'].map((property) => propertyOf(client, window, property)),
    );
    // Windows of this program are left out; a zero byte ends each string in WM_CLASS.
    if (windowClass?.includes(`${this.#ownClass}\0`)) return undefined;
    const picture = icon && smallestIcon(icon);
    // The newer name is preferred, the older one steps in when that is empty, and either is cut at
    // its first zero byte.
    return {
      id: `window:${window}`,
      name: (name?.length ? name : oldName)?.toString().replace(/\0.*$/s, '') ?? '',
      ...(picture && { icon: picture }),
    };
  }

  #connect(): Promise<Connection> {
    this.#connection ??= this.#open().catch((error: unknown) => {
      this.#connection = undefined;
      throw error;
    });
    return this.#connection;
  }

  async #open(): Promise<Connection> {
    const display = await connectX(this.#display, () => (this.#connection = undefined));
    const { client, screen } = display;
    const root = screen[0]?.root ?? 0;
    // A layout change that resizes the root arrives as ConfigureNotify; no other window is
    // selected for events here.
    client.ChangeWindowAttributes(root, { eventMask: x11.eventMask.StructureNotify });
    client.on('event', ({ name }) => {
      if (name === 'ConfigureNotify') this.#changed.emit();
    });
    const composite = await answerOf<NonNullable<Connection['composite']>>((answer) =>
      client.require('composite', answer),
    ).catch(() => undefined);
    return { ...display, root, composite, memory: await X11Memory.open(client) };
  }
}

interface RandR {
  GetScreenResourcesCurrent(root: number, answer: (error: Error | null, result: { crtcs: number[] }) => void): void;
  GetCrtcInfo(crtc: number, time: number, answer: (error: Error | null, result: Bounds) => void): void;
}

/** Of those that are large enough; each begins with its size, and has a number of alpha, red, green and blue for each pixel. */
function smallestIcon(property: Buffer): Picture | undefined {
  // Icons of 16, 48, 32 and 64 pixels end in 32: 16 is taken first, 48 replaces it as larger, 32
  // as the smaller of those large enough, and 64 is passed over. If none reaches 32, the widest
  // wins.
  let best: Picture | undefined;
  for (let at = 0; at + 8 <= property.length;) {
    const [width, height] = [property.readUInt32LE(at), property.readUInt32LE(at + 4)];
    const length = width * height * BYTES_PER_PIXEL;
    const start = at + 8;
    at = start + length;
    // A size of zero, or one that runs past the end, stops the search; what was found before still
    // counts.
    if (length === 0 || at > property.length) break;
    const isBetter = !best || (best.width < ICON_SIZE ? width > best.width : width >= ICON_SIZE && width < best.width);
    if (isBetter) best = { width, height, pixels: toRgba(property.subarray(start, at)) };
  }
  return best;
}

/**
 * The numbers are little-endian, so 0xff112233 lies there as 33 22 11 ff and becomes 11 22 33 ff.
 * The bytes are read from the untouched original, since the first write already replaces blue in
 * the copy.
 */
function toRgba(argb: Buffer): Uint8Array {
  const rgba = Buffer.from(argb);
  for (let at = 0; at < rgba.length; at += BYTES_PER_PIXEL) {
    rgba[at] = argb[at + 2] ?? 0;
    rgba[at + 2] = argb[at] ?? 0;
  }
  return rgba;
}
