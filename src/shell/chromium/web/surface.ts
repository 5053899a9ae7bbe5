import { withTimeout } from '../../../lib/async/timing.ts';
import type { LayerInput, Rectangle, Size } from '../../../lib/windows/view-layers.ts';
import { Signal } from '../../signal.ts';
import type { ViewSurface } from '../../web/web.ts';
import type { AppWindow } from '../../windows.ts';
import type { Jar } from './jar.ts';
import type { ViewLink } from './view-link.ts';
import type { LayerOwner, WindowLayers } from './window-layers.ts';

/** Below this quality, the edges of letters fray. */
const PICTURE = { format: 'jpeg', quality: 85 } as const;
/** A page behind others is captured only while something films it. */
const CAPTURE = { format: 'jpeg', quality: 1, maxWidth: 8, maxHeight: 8 } as const;
/** From this scale on, whole pictures come too slowly for what moves. */
const FINE_SCALE = 1.5;
/** A page that hangs gives its picture late, or never. */
const CAPTURE_LIMIT_MS = 10_000;
/** Between a press and its release the page must not lose the focus. */
const STAYS_AWAKE_MS = 3_000;
const DOCKED_SHARE = 0.45;
/**
 * The engine leaves pictures out while it still codes this many, and the last one may be among them: then nothing tells that the page
 * looks different now.
 */
const CODED_AT_ONCE = 3;
const RESTS_MS = 400;
/** It also leaves out a stream's first picture where the page has just loaded anew. A busy machine gets twice as long each time. */
const FIRST_COMES_MS = 500;
/** It refuses to begin a stream while one document gives way to another. */
const REFUSED_MS = 100;
/** It codes several at a time, so an older picture may come later. One that is much older tells of a clock that was set. */
const OVERTAKES_S = 5;
const UNPLACED = { x: 0, y: 0, width: 1280, height: 800 };

/** What the page has been told. */
interface Told {
  size?: string;
  awake?: boolean;
  /** How, if at all, its pictures are sent. */
  stream?: string;
  dark?: boolean;
  front?: boolean;
}

export class Surface implements ViewSurface {
  state: ViewSurface['state'] = 'nowhere';
  /** Of the window that shows it. */
  layers: WindowLayers | undefined;
  /** Shown, taken off the screen, or its window's page has come or gone. */
  readonly moved = new Signal();
  readonly input = new Signal<LayerInput>();
  /** It has the keyboard now. */
  readonly entered = new Signal();
  readonly #id: number;
  readonly #link: ViewLink;
  readonly #jar: Jar;
  #place: Rectangle = UNPLACED;
  /** Its page is in full screen, which fills the window. */
  #isFull = false;
  readonly #owner: LayerOwner = {
    input: (input) => this.input.emit(input),
    focusMoved: (focused) => {
      this.#isFocused = focused;
      this.#tellPage();
      if (focused) this.entered.emit();
    },
    fetchPicture: () =>
      void this.#fetchPicture().catch(() => this.layers?.send({ kind: 'unfetched', layer: this.#id })),
    screenChanged: () => (this.#isFull ? this.#placeAgain() : this.#settle()),
    windowClosed: () => this.release(),
  };
  #isFocused = false;
  #documentGone = withoutAlarm();
  #wakers = 0;
  #captures = 0;
  #told: Told = {};
  #newestAt = 0;
  /** Whether a picture has come since the stream began or last rested. */
  #hasCome = false;
  /** When the last pictures came, newest last. */
  #cameAt: readonly number[] = Array.from({ length: CODED_AT_ONCE - 1 }, () => -Infinity);
  /** So many were under way at once that the engine may have left one out. */
  #mayLack = false;
  #rest: NodeJS.Timeout | undefined;
  /** Takes the lower part of this one's place. */
  #docked: Surface | undefined;

  constructor(id: number, link: ViewLink, jar: Jar) {
    this.#id = id;
    this.#link = link;
    this.#jar = jar;
    link.attached.subscribe(({ session }) => {
      session.on('Page.screencastFrame', ({ data, metadata: { timestamp = 0 }, sessionId }) => {
        session.tell('Page.screencastFrameAck', { sessionId });
        if (!this.layers?.screen?.visible) return;
        // One that was overtaken also tells how many were under way.
        this.#noteArrival(timestamp);
        const isOvertaken = timestamp < this.#newestAt && timestamp > this.#newestAt - OVERTAKES_S;
        if (!isOvertaken) {
          this.#newestAt = timestamp;
          this.layers.draw({ layer: id, bytes: Buffer.from(data, 'base64') });
        }
        this.#followStream(RESTS_MS);
      });
    });
    link.sessionOpened.subscribe(({ isPage }) => {
      if (!isPage) return;
      this.#told = {};
      this.#tellPage();
    });
    link.ended.subscribe(() => this.setFull(false));
  }

  get bounds(): Rectangle {
    const screen = this.#isFull ? this.layers?.screen : undefined;
    return screen ? { x: 0, y: 0, width: screen.width, height: screen.height } : this.#place;
  }

  get isFull(): boolean {
    return this.#isFull;
  }

  /** The page has gone to full screen, or back. */
  setFull(isFull: boolean): void {
    if (isFull === this.#isFull) return;
    this.#isFull = isFull;
    this.#placeAgain();
  }

  /** Without waiting for a page that hangs. */
  leaveFull(): void {
    if (!this.#isFull) return;
    this.#link.page?.session.tell('Runtime.evaluate', { expression: 'void document.exitFullscreen().catch(() => {})' });
    this.setFull(false);
  }

  show(window: AppWindow, bounds: Rectangle): void {
    if (this.#link.isClosed) return;
    const layers = this.#jar.services.layersOf(window);
    if (layers !== this.layers) this.#leaveWindow();
    this.layers = layers;
    this.state = 'shown';
    this.#place = bounds;
    layers.place(this.#id, this.#owner, this.#ownBounds(), this.#isFull);
    const all = this.bounds;
    const { height } = this.#ownBounds();
    this.#docked?.show(window, { ...all, y: all.y + height, height: all.height - height });
    this.#settle();
  }

  park({ width, height }: Size): void {
    this.#leaveWindow();
    this.state = 'parked';
    this.#place = { x: 0, y: 0, width, height };
    this.#settle();
  }

  release(): void {
    this.#leaveWindow();
    this.state = 'nowhere';
    this.#place = { ...this.#place, x: 0, y: 0 };
    this.#settle();
  }

  focus(): void {
    this.layers?.send({ kind: 'focus', layer: this.#id });
  }

  blur(): void {
    this.layers?.send({ kind: 'blur', layer: this.#id });
  }

  isFocused(): boolean {
    return this.#isFocused;
  }

  showHover(cursor: string, title: string): void {
    this.layers?.send({ kind: 'hover', layer: this.#id, cursor, title });
  }

  /** For those who hear the window: a picture says nothing. */
  tell(words: string): void {
    if (this.#isFocused) this.layers?.send({ kind: 'say', words });
  }

  dock(surface: Surface | undefined): void {
    this.#docked = surface;
    this.#placeAgain();
  }

  /** A page that is placed nowhere takes seconds for a click. */
  async whileAwake<T>(job: () => Promise<T>): Promise<T> {
    this.#wakers += 1;
    this.#tellPage();
    try {
      return await job();
    } finally {
      setTimeout(() => {
        this.#wakers -= 1;
        this.#tellPage();
      }, STAYS_AWAKE_MS).unref();
    }
  }

  async whilePainting<T>(job: () => Promise<T>): Promise<T> {
    this.#captures += 1;
    try {
      return await this.whileAwake(job);
    } finally {
      this.#captures -= 1;
      this.#tellPage();
    }
  }

  /** The engine drops a page's size when its screen changes. */
  layOutAgain(): void {
    this.#link.page?.session.tell('Emulation.clearDeviceMetricsOverride', {});
    this.#told.size = undefined;
    this.#tellPage();
  }

  /** The engine never answers for a document that went meanwhile. */
  documentChanged(): void {
    this.setFull(false);
    this.#documentGone.reject(new Error('The document has changed'));
    this.#documentGone = withoutAlarm();
  }

  async #fetchPicture(): Promise<void> {
    const { session } = await this.#link.ready();
    const capture = session.send('Page.captureScreenshot', PICTURE);
    const captured = withTimeout(capture, CAPTURE_LIMIT_MS, 'The page gives no picture');
    const { data } = await Promise.race([captured, this.#documentGone.promise]);
    this.layers?.draw({ layer: this.#id, bytes: Buffer.from(data, 'base64') }, true);
  }

  /** On a busy machine each may come long after the last, though the page has changed at once. */
  #noteArrival(madeAt: number): void {
    const [first = 0, ...others] = this.#cameAt;
    this.#mayLack ||= madeAt < first + RESTS_MS / 1_000;
    this.#hasCome = true;
    this.#cameAt = [...others, Date.now() / 1_000];
  }

  /** A stream that begins anew sends the page as it is. */
  #followStream(restMs: number): void {
    clearTimeout(this.#rest);
    this.#rest = setTimeout(() => {
      const [hasCome, mayLack] = [this.#hasCome, this.#mayLack];
      this.#hasCome = this.#mayLack = false;
      const session = this.#link.page?.session;
      if ((hasCome && !mayLack) || !session || !this.layers?.screen?.visible) return;
      session.tell('Page.stopScreencast', {});
      this.#told.stream = undefined;
      this.#tellPage();
      if (!hasCome) this.#followStream(Math.max(FIRST_COMES_MS, 2 * restMs));
    }, restMs).unref();
  }

  #placeAgain(): void {
    if (this.layers) this.show(this.layers.window, this.#place);
  }

  #ownBounds(): Rectangle {
    const share = this.#docked && this.layers ? 1 - DOCKED_SHARE : 1;
    return { ...this.bounds, height: Math.round(this.bounds.height * share) };
  }

  #leaveWindow(): void {
    this.layers?.remove(this.#id);
    this.layers = undefined;
    this.leaveFull();
    this.#isFocused = false;
    this.#docked?.release();
  }

  #settle(): void {
    const screen = this.layers?.screen;
    if (screen) this.#jar.setScale(screen.scale);
    this.#tellPage();
    this.moved.emit();
  }

  #tellPage(): void {
    const { page } = this.#link;
    if (!page) return;
    const { session } = page;
    const screen = this.layers?.screen;
    // With a side of 0 the page would take the size of the engine's window.
    const width = Math.max(1, this.#ownBounds().width);
    const height = Math.max(1, this.#ownBounds().height);
    const picture = (screen?.scale ?? 1) >= FINE_SCALE ? { ...PICTURE, maxWidth: width, maxHeight: height } : PICTURE;
    const stream = screen?.visible ? picture : this.#captures > 0 ? CAPTURE : undefined;
    const before = this.#told;
    const now: Required<Omit<Told, 'stream'>> & Told = {
      size: `${width}x${height}`,
      awake: this.state !== 'nowhere' || this.#wakers > 0,
      stream: stream && JSON.stringify(stream),
      dark: screen?.dark ?? before.dark ?? false,
      front: this.#isFocused,
    };
    this.#told = now;
    if (now.size !== before.size)
      session.tell('Emulation.setDeviceMetricsOverride', { width, height, deviceScaleFactor: 0, mobile: false });
    if (now.awake !== (before.awake ?? false))
      session.tell('Emulation.setFocusEmulationEnabled', { enabled: now.awake });
    if (now.dark !== (before.dark ?? false))
      session.tell('Emulation.setEmulatedMedia', {
        features: [{ name: 'prefers-color-scheme', value: now.dark ? 'dark' : 'light' }],
      });
    // Only the front tab may go to full screen.
    if (now.front && !before.front) page.process.root.tell('Target.activateTarget', { targetId: page.targetId });
    if (now.stream === before.stream) {
      // The first picture of the new size may be left out, or one of the old size come after it.
      if (now.size !== before.size && screen?.visible) {
        this.#mayLack = true;
        this.#followStream(RESTS_MS);
      }
      return;
    }
    if (before.stream) session.tell('Page.stopScreencast', {});
    if (stream)
      session.send('Page.startScreencast', stream).catch(() => {
        // A picture of the former stream may still come, and is none of this one.
        this.#mayLack = true;
        this.#followStream(REFUSED_MS);
      });
    this.#hasCome = this.#mayLack = false;
    if (screen?.visible) this.#followStream(FIRST_COMES_MS);
  }
}

/** A promise whose failure nobody needs to hear. */
function withoutAlarm(): PromiseWithResolvers<never> {
  const resolvers = Promise.withResolvers<never>();
  resolvers.promise.catch(() => {});
  return resolvers;
}
