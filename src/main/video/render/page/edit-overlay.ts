/*
 * Lays a canvas over the shown frame and turns pointer input on it into gestures that a caller
 * fetches one at a time. A drag writes straight into the studio document of the last frame and
 * asks the transport to draw again, so the picture follows the pointer; its gesture comes at the
 * release. Nothing can be hit or drawn until a first frame has been handed over. Positions are
 * fractions of the frame, while nearness to an edge is measured in screen pixels. Selection, drag,
 * stroke and queued gestures are dropped when editing stops.
 */
import type {
  VideoCaptionAppearance,
  VideoEditGesture,
  VideoEditorSelection,
  VideoEditPoint,
  VideoEditRect,
  VideoStudioDocument,
} from '../../../../lib/types/video.ts';
import { clamp, isAt, isSeen, trackOf } from './clip-time.ts';
import type { RendererHooks } from './edit-renderer.ts';
import { previewTransport } from './transport.ts';

/**
 * Beyond this many unfetched gestures, the oldest is lost.
 */
const MAX_GESTURES = 16;
/**
 * Once a stroke has this many points, further movement adds nothing to it.
 */
const MAX_STROKE_POINTS = 256;
/** In pixels of the screen. */
const EDGE_HOLD = 9;
/**
 * This near an edge of the selected rectangle, a press goes to the selection, even if something
 * else lies above it there.
 */
const EDGE_HIT = 10;
const HANDLE = 8;
/** Beyond the rectangle, in fractions of the frame. */
const MARGIN = 0.02;
const THEME_COLOUR = '#e7bb42';

type Item = Exclude<VideoEditorSelection, { kind: 'brush' }>;

/**
 * The state at the press. Each move is worked out from it and not from the move before, so
 * clamping and rounding do not add up, and a cancel can put the old values back.
 */
interface Drag {
  from: VideoEditPoint;
  rect: VideoEditRect;
  /** -1 for the left or top edge, 1 for the right or bottom one. Both 0 is a move. */
  edgeX: number;
  edgeY: number;
  appearance: VideoCaptionAppearance | null;
  item: Item;
}

/**
 * `studio` is held by reference: a drag changes its captions, clips and regions in place.
 */
interface Frame {
  studio: VideoStudioDocument;
  canvas: HTMLCanvasElement;
  seconds: number;
}

/** Lies over the picture while the film is edited: there the user selects, moves, resizes and paints. */
export class EditOverlay {
  readonly #hooks: RendererHooks;
  editing = false;
  #frame: Frame | undefined;
  #selection: VideoEditorSelection | null = null;
  #overlay: HTMLCanvasElement | undefined;
  #observer: ResizeObserver | undefined;
  #drag: Drag | undefined;
  /**
   * Where the dragged thing is now. It stays undefined until the first move, which is how a
   * release tells a drag from a click.
   */
  #live: VideoEditRect | undefined;
  #stroke: VideoEditPoint[] | undefined;
  #gestures: VideoEditGesture[] = [];
  /**
   * Resolves the one promise that waits for a gesture. While it is set the queue is empty, because
   * a waiting caller is served before anything is queued.
   */
  #taker: ((gesture: VideoEditGesture | null) => void) | undefined;
  /**
   * Guards the redraw loop, so that one loop runs at a time; `#drawAgain` asks that loop for
   * another round.
   */
  #isDrawing = false;
  #drawAgain = false;

  constructor(hooks: RendererHooks) {
    this.#hooks = hooks;
  }

  /** After each frame that was drawn. */
  follow(studio: VideoStudioDocument, canvas: HTMLCanvasElement, seconds: number): void {
    this.#frame = { studio, canvas, seconds };
    if (this.editing) this.#install();
    this.#paint();
  }

  /**
   * Also turns editing on. If no frame has come yet, the overlay is put up by the next `follow`.
   */
  setSelection(selection: VideoEditorSelection | null): void {
    this.editing = true;
    this.#selection = selection;
    this.#install();
    this.#paint();
  }

  /**
   * Hands out the oldest queued gesture, or waits for the next. Only one caller can wait: a second
   * call ends the first one's wait with null.
   */
  takeGesture(): Promise<VideoEditGesture | null> {
    const next = this.#gestures.shift();
    if (next) return Promise.resolve(next);
    this.#taker?.(null);
    return new Promise((resolve) => {
      this.#taker = resolve;
    });
  }

  /**
   * May be called at any time. A waiting caller gets null, as its promise would otherwise stay
   * open, and the overlay can be installed afresh later.
   */
  stopEditing(): void {
    this.editing = false;
    this.#stroke = undefined;
    this.#gestures = [];
    this.#selection = null;
    this.#drag = undefined;
    this.#live = undefined;
    this.#observer?.disconnect();
    this.#observer = undefined;
    this.#overlay?.remove();
    this.#overlay = undefined;
    this.#taker?.(null);
    this.#taker = undefined;
  }

  #emit(gesture: VideoEditGesture): void {
    if (this.#taker) {
      this.#taker(gesture);
      // A promise resolves once, so the next gesture has to go to the queue or to a new caller.
      this.#taker = undefined;
      return;
    }
    this.#gestures.push(gesture);
    if (this.#gestures.length > MAX_GESTURES) this.#gestures.shift();
  }

  #install(): void {
    // Runs after each frame while editing, so it has to do nothing when the overlay is there
    // already.
    if (!this.#frame || this.#overlay || '__tdlEditPreviewDisabled' in globalThis) return;
    const overlay = document.createElement('canvas');
    overlay.dataset['tdlEditOverlay'] = '';
    overlay.style.cssText = 'position:fixed;z-index:1;touch-action:none;cursor:move';
    document.body.append(overlay);
    this.#overlay = overlay;
    // The overlay has a fixed position and does not follow the layout by itself, so a change in
    // the canvas's size lays it out again.
    this.#observer = new ResizeObserver(() => this.#paint());
    this.#observer.observe(this.#frame.canvas);
    overlay.addEventListener('contextmenu', (event) => this.#openMenu(event));
    overlay.addEventListener('pointerdown', (event) => this.#press(event));
    overlay.addEventListener('pointermove', (event) => this.#move(event));
    overlay.addEventListener('pointerup', (event) => this.#release(event));
    overlay.addEventListener('pointercancel', () => this.#cancel());
  }

  // What is selected

  #selectedRect(): VideoEditRect | null {
    // During a drag the live rectangle counts, before the document is asked. A brush has no
    // rectangle.
    if (this.#drag && this.#live) return this.#live;
    const selection = this.#selection;
    return selection && selection.kind !== 'brush' ? this.#rectOf(selection) : null;
  }

  /**
   * Null means there is nothing to frame or drag. That holds for things on a hidden or locked
   * track, so a locked clip can be hit and selected, but sends no gesture and does not move.
   */
  #rectOf(item: Item): VideoEditRect | null {
    if (!this.#frame) return null;
    const { studio, canvas, seconds } = this.#frame;
    const thing = this.#thing(item);
    if (!thing) return null;
    const track = trackOf(studio.edit, thing.trackId);
    if (track?.hidden === true || track?.locked === true) return null;
    // A caption stores no rectangle of its own; its bounds are measured by the hook for the
    // canvas's size.
    if (item.kind === 'caption') return this.#hooks.captionBounds(item.index, canvas.width, canvas.height);
    // Around another clip's picture, the frame would move what nobody sees.
    if ('duration' in thing && !isAt(thing, seconds)) return null;
    if (track?.kind === 'audio') return null;
    // Copied, so that a later change to the clip does not reach into a drag's start or a gesture
    // already sent.
    if ('rect' in thing) return { ...thing.rect };
    if (!('x' in thing)) return null;
    const { x, y, width, height } = thing;
    return { x, y, width, height };
  }

  /**
   * Captions are found by index, clips and regions by id. The result is the document's own object,
   * which `#place` relies on to change it.
   */
  #thing(item: Item) {
    const { captions, edit } = this.#frame?.studio ?? {};
    if (item.kind === 'caption') return captions?.[item.index];
    return (item.kind === 'clip' ? edit?.clips : edit?.regions)?.find(({ id }) => id === item.id);
  }

  /**
   * Asks in a fixed order, and the first match wins: the edges of the selection, then captions,
   * regions and clips.
   */
  #hit(point: VideoEditPoint, overlay: HTMLCanvasElement): Item | null {
    if (!this.#frame) return null;
    const { studio, seconds } = this.#frame;
    const { captions, edit } = studio;
    const selected = this.#selectedRect();
    if (selected && this.#selection && this.#selection.kind !== 'brush') {
      const { x, y } = edgeDistances(point, selected, overlay);
      // Inside the rectangle but away from its edges, the usual order applies, so something lying
      // over the selected thing can still be picked.
      const isNear = Math.min(x.start, x.end, y.start, y.end) <= EDGE_HIT;
      if (isNear && contains(selected, point, MARGIN)) return this.#selection;
    }
    const isHidden = (trackId: string | undefined): boolean => trackOf(edit, trackId)?.hidden === true;
    const index = captions.findIndex(
      ({ start, end, trackId }) => start <= seconds && seconds < end && !isHidden(trackId),
    );
    if (index !== -1) {
      const bounds =
        this.#frame && this.#hooks.captionBounds(index, this.#frame.canvas.width, this.#frame.canvas.height);
      if (bounds && contains(bounds, point)) return { kind: 'caption', index };
    }
    // Where regions overlap, the later one in the list is taken.
    const region = edit?.regions.findLast(
      (each) => isAt(each, seconds) && !isHidden(each.trackId) && contains(each, point),
    );
    if (region) return { kind: 'region', id: region.id };
    const tracks = edit?.tracks.map(({ id }) => id) ?? [];
    const kinds = new Map(edit?.assets.map(({ id, kind }) => [id, kind]));
    // Clips are reversed, then sorted by track, and the sort keeps the order of equals. With A and
    // B on the first track and C on the second, the result is B, A, C, so B is hit.
    const [clip] = (edit?.clips ?? [])
      .filter(
        (each) =>
          edit && isAt(each, seconds) && isSeen(edit, each, kinds.get(each.assetId)) && contains(each.rect, point),
      )
      // On one track, the later one lies above.
      .toReversed()
      .toSorted((one, other) => tracks.indexOf(one.trackId) - tracks.indexOf(other.trackId));
    return clip ? { kind: 'clip', id: clip.id } : null;
  }

  // The pointer

  #openMenu(event: MouseEvent): void {
    event.preventDefault();
    const overlay = this.#overlay;
    const item = overlay && this.#hit(pointOn(overlay, event), overlay);
    if (item) {
      this.#selection = item;
      const rect = this.#rectOf(item);
      // Unlike the rectangle, this point is in fractions of the window, not of the frame.
      const point = { x: event.clientX / innerWidth, y: event.clientY / innerHeight };
      if (rect) this.#emit({ kind: 'context', selection: item, rect, point });
    }
    this.#paint();
  }

  #press(event: PointerEvent): void {
    const overlay = this.#overlay;
    if (event.button !== 0 || !overlay) return;
    const point = pointOn(overlay, event);
    const isPlaying = previewTransport()?.playing === true;
    if (this.#selection?.kind === 'brush') {
      // No stroke starts during playback.
      if (isPlaying) return;
      this.#stroke = [inFrame(point)];
      // With the pointer captured, moves and the release still arrive when it leaves the overlay.
      overlay.setPointerCapture(event.pointerId);
      this.#paint();
      return;
    }
    const hit = this.#hit(point, overlay);
    if (hit) {
      this.#selection = hit;
      const rect = this.#rectOf(hit);
      if (rect) this.#emit({ kind: 'select', selection: hit, rect });
    }
    this.#paint();
    // If nothing was hit, the earlier selection stays. A press just outside its rectangle, within
    // the margin, can therefore still take hold of an edge.
    const item = this.#selection;
    const rect = this.#selectedRect();
    if (!item || !rect || isPlaying || !contains(rect, point, MARGIN)) return;
    overlay.setPointerCapture(event.pointerId);
    const { x, y } = edgeDistances(point, rect, overlay);
    this.#drag = {
      from: point,
      rect,
      edgeX: edgeOf(x),
      edgeY: edgeOf(y),
      appearance: item.kind === 'caption' ? this.#hooks.captionAppearance(item.index) : null,
      item,
    };
  }

  #move(event: PointerEvent): void {
    const overlay = this.#overlay;
    if (!overlay) return;
    const point = pointOn(overlay, event);
    if (this.#stroke) {
      this.#extendStroke(this.#stroke, inFrame(point), overlay);
      this.#paint();
      return;
    }
    if (!this.#drag) {
      if (this.#selection?.kind !== 'brush') overlay.style.cursor = cursorAt(point, this.#selectedRect(), overlay);
      return;
    }
    const { from, rect, edgeX, edgeY, appearance, item } = this.#drag;
    // The shift is measured from the press, and applied to the rectangle of that moment.
    const next = moved(rect, { x: point.x - from.x, y: point.y - from.y }, edgeX, edgeY);
    if (appearance && item.kind === 'caption') this.#moveCaption(item.index, next, this.#drag, appearance);
    else this.#place(item, next);
    void this.#paintLive();
    this.#paint();
  }

  #release(event: PointerEvent): void {
    const overlay = this.#overlay;
    if (!overlay) return;
    if (this.#stroke) {
      this.#emitStroke(this.#stroke);
      this.#stroke = undefined;
    } else if (this.#drag) {
      const { rect, item } = this.#drag;
      const live = this.#live;
      // Cleared before the gesture goes out, so that the selection's rectangle comes from the
      // document again.
      this.#drag = undefined;
      this.#live = undefined;
      // A press without movement, or one that ended where it began, sends no second gesture after
      // `select`.
      if (live && JSON.stringify(live) !== JSON.stringify(rect)) {
        // Read anew, since the drag has changed the caption's appearance since the press.
        const appearance = item.kind === 'caption' ? this.#hooks.captionAppearance(item.index) : null;
        this.#emit({ selection: item, rect: live, ...(appearance && { captionAppearance: appearance }) });
      }
    }
    if (overlay.hasPointerCapture(event.pointerId)) overlay.releasePointerCapture(event.pointerId);
    this.#paint();
  }

  /**
   * Undoes a drag by writing the values from the press back into the document, then has the frame
   * drawn again. A stroke is dropped without a gesture.
   */
  #cancel(): void {
    if (this.#drag) {
      const { item, rect, appearance } = this.#drag;
      const caption = item.kind === 'caption' ? this.#frame?.studio.captions[item.index] : undefined;
      if (caption && appearance) caption.appearance = appearance;
      else this.#place(item, rect);
      void this.#paintLive();
    }
    this.#stroke = undefined;
    this.#drag = undefined;
    this.#live = undefined;
    this.#paint();
  }

  /**
   * Clips keep their rectangle in `rect`, regions have its four fields on themselves; both are
   * changed in place.
   */
  #place(item: Item, rect: VideoEditRect): void {
    const thing = this.#thing(item);
    this.#live = rect;
    if (thing && 'rect' in thing) thing.rect = { ...rect };
    else if (thing && 'x' in thing) Object.assign(thing, rect);
  }

  /**
   * A caption is moved by its appearance, not by a rectangle. Its text decides the real bounds, so
   * they are measured again after the change and become the live rectangle.
   */
  #moveCaption(index: number, next: VideoEditRect, { rect, edgeX, edgeY }: Drag, start: VideoCaptionAppearance): void {
    const caption = this.#frame?.studio.captions[index];
    if (!caption || !this.#frame) return;
    const { width, height } = this.#frame.canvas;
    const bounds = (): VideoEditRect | null => this.#hooks.captionBounds(index, width, height);
    if (edgeX === 0 && edgeY === 0) {
      const [x, y] = [clamp(start.x + next.x - rect.x, 0, 1), clamp(start.y + next.y - rect.y, 0, 1)];
      caption.appearance = { ...start, x, y };
    } else {
      // Pulling the top or bottom edge scales the text: from a height of 0.1 to 0.15 it grows by
      // 1.5, so a size of 0.04 becomes 0.06. The side edges change only the width available.
      const grown = edgeY === 0 ? 1 : clamp(next.height / rect.height, 0.1, 8);
      const appearance: VideoCaptionAppearance = {
        ...start,
        size: clamp(start.size * grown, 0.01, 0.15),
        width: clamp(edgeX === 0 ? start.width : next.width, 0.1, 1),
        x: clamp(next.x + next.width / 2, 0, 1),
      };
      caption.appearance = appearance;
      // Measured only after the new appearance is set, as the hook then sees the new size. The
      // difference to the old bounds gives the vertical shift.
      const measured = bounds();
      if (edgeY !== 0 && measured) {
        // The edge on the other side stays where it was.
        const shift = edgeY > 0 ? rect.y - measured.y : rect.y + rect.height - (measured.y + measured.height);
        caption.appearance = { ...appearance, y: clamp(appearance.y + shift, 0, 1) };
      }
    }
    this.#live = bounds() ?? undefined;
  }

  /**
   * Fills the way from the last point with points in between, so a fast pointer leaves no gaps.
   */
  #extendStroke(stroke: VideoEditPoint[], point: VideoEditPoint, overlay: HTMLCanvasElement): void {
    const last = stroke.at(-1);
    const size = this.#selection?.kind === 'brush' ? this.#selection.size : 0;
    if (!last || size <= 0) return;
    const [dx, dy] = [point.x - last.x, point.y - last.y];
    // Vertical fractions are scaled to the width, the unit in which the brush size is given.
    const distance = Math.hypot(dx, dy * (overlay.height / overlay.width));
    // Points lie at most a quarter of the brush apart while there is room: a distance of 0.045
    // with a brush of 0.04 makes 5 steps. At the limit, or without movement, there are 0 and the
    // loop does not run.
    const steps = Math.min(Math.ceil(distance / (size / 4)), MAX_STROKE_POINTS - stroke.length);
    for (let step = 1; step <= steps; step++)
      stroke.push({ x: last.x + (dx * step) / steps, y: last.y + (dy * step) / steps });
  }

  /**
   * Turns the stroke into a new region: its box is the stroke's extent plus the brush's radius,
   * and its points become fractions of that box.
   */
  #emitStroke(stroke: readonly VideoEditPoint[]): void {
    if (!this.#frame || this.#selection?.kind !== 'brush') return;
    const { size } = this.#selection;
    const { width, height } = this.#frame.canvas;
    const [x, wide] = extent(
      stroke.map((point) => point.x),
      size / 2,
    );
    // The brush is measured in widths, so its radius is converted for the height: at 16:9, a size
    // of 0.09 reaches 0.08 up and down.
    const [y, high] = extent(
      stroke.map((point) => point.y),
      ((size / 2) * width) / height,
    );
    // A dot at x 0.5 with a brush of 0.1 gives a box from 0.45, 0.1 wide. In it the dot lies at
    // 0.5 and the brush size is 1.
    this.#emit({
      kind: 'paint',
      selection: { kind: 'region', id: crypto.randomUUID() },
      rect: { x, y, width: wide, height: high },
      stroke: stroke.map((point) => inFrame({ x: (point.x - x) / wide, y: (point.y - y) / high })),
      brushSize: Math.min(2, size / wide),
    });
  }

  // The picture

  /** Asks for the frame at hand once more. Many such wishes become one. */
  async #paintLive(): Promise<void> {
    this.#drawAgain = true;
    if (this.#isDrawing) return;
    this.#isDrawing = true;
    try {
      // A wish that comes during the wait sets the flag again and leads to one more round, so the
      // last change is drawn however many came before it.
      while (this.#drawAgain) {
        this.#drawAgain = false;
        const transport = previewTransport();
        await transport?.freezeAt?.(transport.time);
      }
    } finally {
      this.#isDrawing = false;
    }
  }

  /**
   * Lays the overlay exactly over the picture and draws the selection or the stroke. During
   * playback it is hidden, and so takes no pointer input.
   */
  #paint(): void {
    const overlay = this.#overlay;
    if (!overlay || !this.#frame) return;
    const { canvas } = this.#frame;
    const isPlaying = previewTransport()?.playing === true;
    overlay.style.display = isPlaying ? 'none' : 'block';
    if (isPlaying) return;
    const box = canvas.getBoundingClientRect();
    // The picture may be smaller than its element: 1920 by 1080 in a box of 960 by 640 is scaled
    // by 0.5 to 960 by 540, with 50 pixels free above and below.
    const scale = Math.min(box.width / canvas.width, box.height / canvas.height);
    const [width, height] = [canvas.width * scale, canvas.height * scale];
    overlay.style.left = `${box.left + (box.width - width) / 2}px`;
    overlay.style.top = `${box.top + (box.height - height) / 2}px`;
    overlay.style.width = `${width}px`;
    overlay.style.height = `${height}px`;
    const pixels = { width: Math.max(1, Math.round(width)), height: Math.max(1, Math.round(height)) };
    // Setting a canvas's size clears it and resets its context, so it is done only on a change,
    // and before any style is set.
    if (overlay.width !== pixels.width) overlay.width = pixels.width;
    if (overlay.height !== pixels.height) overlay.height = pixels.height;
    const context = overlay.getContext('2d');
    if (!context) return;
    context.clearRect(0, 0, overlay.width, overlay.height);
    const colour =
      getComputedStyle(document.documentElement).getPropertyValue('--color-primary').trim() || THEME_COLOUR;
    context.strokeStyle = colour;
    context.fillStyle = colour;
    if (this.#selection?.kind === 'brush') {
      overlay.style.pointerEvents = 'auto';
      overlay.style.cursor = 'crosshair';
      context.lineWidth = this.#selection.size * overlay.width;
      context.lineCap = 'round';
      context.lineJoin = 'round';
      context.beginPath();
      for (const { x, y } of this.#stroke ?? []) context.lineTo(x * overlay.width, y * overlay.height);
      context.stroke();
      return;
    }
    const rect = this.#selectedRect();
    // While editing, the overlay takes the pointer even with nothing selected, or a first thing
    // could not be picked.
    overlay.style.pointerEvents = rect || this.editing ? 'auto' : 'none';
    if (!rect) {
      overlay.style.cursor = 'default';
      return;
    }
    // During a drag the cursor stays as it was at the press, such as that of a resize.
    if (!this.#drag) overlay.style.cursor = 'move';
    const [x, y] = [rect.x * overlay.width, rect.y * overlay.height];
    const [wide, high] = [rect.width * overlay.width, rect.height * overlay.height];
    context.lineWidth = 2;
    context.strokeRect(x + 1, y + 1, wide - 2, high - 2);
    // Eight handles: corners and middles of the sides, without the centre.
    for (const across of [0, 0.5, 1])
      for (const down of [0, 0.5, 1])
        if (across !== 0.5 || down !== 0.5)
          context.fillRect(x + across * wide - HANDLE / 2, y + down * high - HANDLE / 2, HANDLE, HANDLE);
  }
}

interface Distances {
  start: number;
  end: number;
}

/**
 * Keeps a stroke within the frame when the captured pointer runs outside it.
 */
const inFrame = ({ x, y }: VideoEditPoint): VideoEditPoint => ({ x: clamp(x, 0, 1), y: clamp(y, 0, 1) });

/**
 * From window pixels to fractions of the frame. The result can lie below 0 or above 1 while the
 * pointer is captured.
 */
function pointOn(overlay: HTMLCanvasElement, { clientX, clientY }: MouseEvent): VideoEditPoint {
  const box = overlay.getBoundingClientRect();
  return { x: (clientX - box.left) / box.width, y: (clientY - box.top) / box.height };
}

function contains({ x, y, width, height }: VideoEditRect, point: VideoEditPoint, margin = 0): boolean {
  const isWithin = (at: number, from: number, length: number): boolean =>
    at >= from - margin && at <= from + length + margin;
  return isWithin(point.x, x, width) && isWithin(point.y, y, height);
}

/** In pixels of the screen. */
function edgeDistances(
  point: VideoEditPoint,
  { x, y, width, height }: VideoEditRect,
  overlay: HTMLCanvasElement,
): { x: Distances; y: Distances } {
  const box = overlay.getBoundingClientRect();
  const between = (at: number, from: number, length: number, pixels: number): Distances => ({
    start: Math.abs(at - from) * pixels,
    end: Math.abs(at - from - length) * pixels,
  });
  return { x: between(point.x, x, width, box.width), y: between(point.y, y, height, box.height) };
}

/**
 * If both edges are within reach, as on a very narrow rectangle, the left or top one wins.
 */
function edgeOf({ start, end }: Distances): number {
  return start <= EDGE_HOLD ? -1 : end <= EDGE_HOLD ? 1 : 0;
}

function cursorAt(point: VideoEditPoint, rect: VideoEditRect | null, overlay: HTMLCanvasElement): string {
  if (!rect || !contains(rect, point, MARGIN)) return 'default';
  const { x, y } = edgeDistances(point, rect, overlay);
  const [edgeX, edgeY] = [edgeOf(x), edgeOf(y)];
  // Equal signs mean top left or bottom right, which share one diagonal.
  if (edgeX !== 0 && edgeY !== 0) return edgeX === edgeY ? 'nwse-resize' : 'nesw-resize';
  if (edgeX !== 0) return 'ew-resize';
  return edgeY === 0 ? 'move' : 'ns-resize';
}

function moved(rect: VideoEditRect, by: VideoEditPoint, edgeX: number, edgeY: number): VideoEditRect {
  const isMove = edgeX === 0 && edgeY === 0;
  // Works on one axis. With the left edge of a rectangle at 0.2, 0.5 wide, pulled by 0.1, the
  // width becomes 0.4 and the start 0.3, so the right edge stays at 0.7. An edge of 0 leaves the
  // axis as it is, within the limits.
  const along = (from: number, length: number, delta: number, edge: number): [number, number] => {
    if (isMove) return [clamp(from + delta, -1, 1), length];
    const next = clamp(length + edge * delta, 0.02, 2);
    return [clamp(edge < 0 ? from + length - next : from, -1, 1), next];
  };
  const [x, width] = along(rect.x, rect.width, by.x, edgeX);
  const [y, height] = along(rect.y, rect.height, by.y, edgeY);
  return { x, y, width, height };
}

/** Where the values begin and how far they reach, with the brush's radius, within the frame. */
function extent(values: readonly number[], radius: number): [from: number, length: number] {
  // The start ends at 0.99 and the length is at least 0.01, so the box fits the frame and can be
  // divided by.
  const from = clamp(Math.min(...values) - radius, 0, 0.99);
  const to = clamp(Math.max(...values) + radius, 0, 1);
  return [from, Math.max(0.01, to - from)];
}
