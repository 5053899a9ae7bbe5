import type { LayerPicture } from '../../lib/windows/view-layers.ts';

/** In pixels of a draft. JPEG codes such a square as one, so it looks the same until something in it changes. */
const TILE = 16;
/** The decoder blends colours across the edges of tiles. */
const EDGE = 2;
/** A change that follows input or another change so soon is shown as a draft; one alone, as of a caret, comes sharp. */
const FOLLOWS_MS = 300;
/** A whole picture holds up the page's input for a moment, so the page must rest first. In the time that one takes: */
const RESTS = 2;
/** For what never rests. */
const RUNS = 10;
const WATCH_MS = 100;

/**
 * What a view shows. On a very fine screen whole pictures come slowly, so small drafts come first: what has changed in one
 * lies over the last whole picture until the next.
 */
export class Picture {
  readonly #element: HTMLElement;
  readonly #fetchWhole: () => void;
  readonly #whole = document.createElement('canvas');
  #changes: Changes | undefined;
  #inputAt = -Infinity;
  #scrolledAt = -Infinity;
  #changedAt = -Infinity;
  #fetchedAt = -Infinity;
  #isFetching = false;
  #fetchingTook = 150;
  #received = 0;
  readonly #drawn = { draft: 0, whole: 0 };
  #isWatching = false;

  constructor(element: HTMLElement, fetchWhole: () => void) {
    this.#element = element;
    this.#fetchWhole = fetchWhole;
    element.append(this.#whole);
    for (const type of ['pointermove', 'pointerdown', 'pointerup', 'wheel', 'keydown', 'beforeinput'])
      element.addEventListener(type, () => (this.#inputAt = performance.now()), { capture: true, passive: true });
    element.addEventListener('wheel', () => (this.#scrolledAt = performance.now()), { passive: true });
  }

  async draw({ bytes }: LayerPicture): Promise<void> {
    const number = ++this.#received;
    const picture = await createImageBitmap(new Blob([bytes], { type: 'image/jpeg' }));
    // A draft has the pixels of the window's page, and not the screen's.
    const isDraft = devicePixelRatio > 1.25 && picture.width < (this.#element.clientWidth * (1 + devicePixelRatio)) / 2;
    const kind = isDraft ? 'draft' : 'whole';
    if (number < this.#drawn[kind]) return picture.close();
    this.#drawn[kind] = number;
    if (isDraft) return this.#drawDraft(picture);
    const canvas = this.#whole;
    const { width, height } = picture;
    if (canvas.width !== width || canvas.height !== height) Object.assign(canvas, { width, height });
    // Pixel for pixel: while the size changes, the picture is cut or short, and never stretched.
    Object.assign(canvas.style, { width: `${width / devicePixelRatio}px`, height: `${height / devicePixelRatio}px` });
    canvas.getContext('bitmaprenderer', { alpha: false })?.transferFromImageBitmap(picture);
    this.#changes?.drop(this.#isFetching ? this.#fetchedAt : Infinity);
    this.endFetching();
  }

  endFetching(): void {
    if (this.#isFetching) this.#fetchingTook = performance.now() - this.#fetchedAt;
    this.#isFetching = false;
  }

  /** As a `data:` address. */
  toDataURL(): string {
    const { width, height } = this.#whole;
    const copy = Object.assign(document.createElement('canvas'), { width, height });
    const context = copy.getContext('2d');
    context?.drawImage(this.#whole, 0, 0);
    if (this.#changes) context?.drawImage(this.#changes.canvas, 0, 0, width, height);
    return copy.toDataURL('image/jpeg', 0.7);
  }

  #drawDraft(picture: ImageBitmap): void {
    const now = performance.now();
    if (this.#changes?.canvas.width !== picture.width || this.#changes.canvas.height !== picture.height) {
      this.#changes?.canvas.remove();
      this.#changes = new Changes(picture);
      this.#element.insertBefore(this.#changes.canvas, this.#whole.nextSibling);
      this.#changedAt = now;
    }
    // The next whole picture can show it only if it is fetched now.
    const isShown = this.#isFetching || now - Math.max(this.#inputAt, this.#changedAt) < FOLLOWS_MS;
    if (now - this.#scrolledAt < FOLLOWS_MS) this.#changes.replace(picture, now);
    else if (!this.#changes.take(picture, now, isShown)) return;
    this.#changedAt = now;
    if (!isShown) this.#fetch(now);
    this.#watch();
  }

  /** Until everything that has changed is sharp again. */
  #watch(): void {
    if (this.#isWatching) return;
    this.#isWatching = true;
    setTimeout(() => {
      this.#isWatching = false;
      const oldest = this.#changes?.oldest() ?? Infinity;
      if (oldest === Infinity || !this.#element.isConnected) return;
      const now = performance.now();
      const hasRested = now - Math.max(this.#changedAt, this.#inputAt) >= RESTS * this.#fetchingTook;
      const hasWaited = now - Math.max(oldest, this.#inputAt, this.#fetchedAt) >= RUNS * this.#fetchingTook;
      if (hasRested || hasWaited) this.#fetch(now);
      this.#watch();
    }, WATCH_MS);
  }

  #fetch(now: number): void {
    if (this.#isFetching) return;
    this.#isFetching = true;
    this.#fetchedAt = now;
    this.#fetchWhole();
  }
}

/** What drafts have changed since the last whole picture. */
class Changes {
  readonly canvas = document.createElement('canvas');
  readonly #context: CanvasRenderingContext2D | null;
  readonly #reader: OffscreenCanvasRenderingContext2D | null;
  readonly #columns: number;
  /** Of each tile; 0 once it is sharp. */
  readonly #changedAt: Float64Array;
  #pixels = new Uint32Array();

  constructor({ width, height }: ImageBitmap) {
    Object.assign(this.canvas, { width, height });
    Object.assign(this.canvas.style, { width: `${width}px`, height: `${height}px` });
    this.#context = this.canvas.getContext('2d');
    this.#reader = new OffscreenCanvas(width, height).getContext('2d', { willReadFrequently: true });
    this.#columns = Math.ceil(width / TILE);
    this.#changedAt = new Float64Array(this.#columns * Math.ceil(height / TILE));
  }

  /** Whether anything has changed in it. */
  take(picture: ImageBitmap, now: number, isShown: boolean): boolean {
    const { width, height } = this.canvas;
    this.#reader?.drawImage(picture, 0, 0);
    const pixels = new Uint32Array(this.#reader?.getImageData(0, 0, width, height).data.buffer ?? []);
    const before = this.#pixels;
    this.#pixels = pixels;
    let hasChanged = false;
    for (let y = 0; y < height; y += TILE) {
      // Changed tiles side by side are drawn at once.
      let from = 0;
      for (let x = 0; x < width + TILE; x += TILE) {
        if (x < width && (before.length === 0 || differs(before, pixels, width, height, x, y))) {
          this.#changedAt[(y / TILE) * this.#columns + x / TILE] = now;
          hasChanged = true;
          continue;
        }
        if (isShown && x > from) this.#context?.drawImage(picture, from, y, x - from, TILE, from, y, x - from, TILE);
        from = x + TILE;
      }
    }
    picture.close();
    return hasChanged;
  }

  /** Cheaper than to look for what has changed, where nearly everything has. */
  replace(picture: ImageBitmap, now: number): void {
    this.#pixels = new Uint32Array();
    this.#changedAt.fill(now);
    this.#context?.drawImage(picture, 0, 0);
    picture.close();
  }

  oldest(): number {
    return this.#changedAt.reduce((oldest, at) => (at > 0 && at < oldest ? at : oldest), Infinity);
  }

  /** What had changed by then is in the whole picture. */
  drop(time: number): void {
    for (const [tile, at] of this.#changedAt.entries()) {
      if (at === 0 || at > time) continue;
      this.#changedAt[tile] = 0;
      this.#context?.clearRect(...this.#placeOf(tile), TILE, TILE);
    }
  }

  #placeOf(tile: number): [number, number] {
    return [(tile % this.#columns) * TILE, Math.floor(tile / this.#columns) * TILE];
  }
}

function differs(one: Uint32Array, other: Uint32Array, width: number, height: number, x: number, y: number): boolean {
  const [right, bottom] = [Math.min(width, x + TILE - EDGE), Math.min(height, y + TILE - EDGE)];
  for (let row = y + EDGE; row < bottom; row += 1)
    for (let at = row * width + x + EDGE; at < row * width + right; at += 1) if (one[at] !== other[at]) return true;
  return false;
}
