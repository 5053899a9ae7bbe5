/*
 * Shows a frozen picture of the screen and lets the user drag out a rectangle of it. The page asks
 * the bridge for the frame, paints it, adds its listeners, and only then reports that it is ready.
 * A finished drag is cut from the painted canvas, not from the live screen, and goes back through
 * the bridge as a PNG. Errors in setting up or cutting go to `fail`, and Escape cancels.
 */
import { fitWithin } from '../../lib/conversation/tool-result-images.ts';
import { errorText } from '../../lib/error-text.ts';
import {
  MAX_SCREENSHOT_DIMENSION,
  type OverlayFrame,
  type ScreenshotOverlayBridge,
} from '../../lib/windows/screenshot-overlay.ts';

declare global {
  /** Given by the program to the windows in which a part of the screen is chosen. */
  var screenshotOverlay: ScreenshotOverlayBridge;
}

/** A press that hardly moves is no choice. */
const LEAST_SIDE = 3;

interface Region {
  x: number;
  y: number;
  width: number;
  height: number;
}

try {
  const canvas = find('canvas', HTMLCanvasElement);
  paint(canvas, await screenshotOverlay.frame());
  letChoose(canvas, find('#region', HTMLElement));
  screenshotOverlay.ready();
} catch (error) {
  screenshotOverlay.fail(errorText(error));
}

function paint(canvas: HTMLCanvasElement, { pixels, width, height }: OverlayFrame): void {
  const shown = new Uint8ClampedArray(pixels.length);
  // The frame comes as blue, green, red, alpha, while ImageData wants red first. The bytes 10, 20,
  // 30 become 30, 20, 10, and alpha is set to 255 so that the picture is opaque.
  for (let at = 0; at < pixels.length; at += 4) {
    shown[at] = pixels[at + 2] ?? 0;
    shown[at + 1] = pixels[at + 1] ?? 0;
    shown[at + 2] = pixels[at] ?? 0;
    shown[at + 3] = 255;
  }
  // Setting the size of a canvas clears it, so this has to come before the pixels are put in.
  canvas.width = width;
  canvas.height = height;
  // Pixel for pixel: the window may still be on its way to the size of its display when the user begins to drag.
  canvas.style.width = `${width / devicePixelRatio}px`;
  canvas.getContext('2d')?.putImageData(new ImageData(shown, width, height), 0, 0);
}

function letChoose(canvas: HTMLCanvasElement, mark: HTMLElement): void {
  // Set only while a drag is under way; the move and up handlers do nothing without it.
  let start: PointerEvent | undefined;
  const regionTo = (end: PointerEvent): Region => {
    // The drag may go in any direction. From x 300 to x 100 gives x 100 and width 200.
    const [from, to] = [start ?? end, end];
    return {
      x: Math.min(from.clientX, to.clientX),
      y: Math.min(from.clientY, to.clientY),
      width: Math.abs(to.clientX - from.clientX),
      height: Math.abs(to.clientY - from.clientY),
    };
  };
  addEventListener('keydown', ({ key }) => {
    if (key === 'Escape') screenshotOverlay.cancel();
  });
  canvas.addEventListener('pointerdown', (event) => {
    if (event.button !== 0) return;
    start = event;
    // Keeps the move and up events coming to the canvas when the pointer leaves it during the
    // drag.
    canvas.setPointerCapture(event.pointerId);
  });
  canvas.addEventListener('pointermove', (event) => {
    if (!start) return;
    const { x, y, width, height } = regionTo(event);
    Object.assign(mark.style, { left: `${x}px`, top: `${y}px`, width: `${width}px`, height: `${height}px` });
    mark.hidden = false;
  });
  canvas.addEventListener('pointerup', (event) => {
    if (!start) return;
    const region = regionTo(event);
    start = undefined;
    mark.hidden = true;
    // The overlay stays open after so small a drag, and the user can try again.
    if (region.width < LEAST_SIDE || region.height < LEAST_SIDE) return;
    cut(canvas, region).catch((error: unknown) => screenshotOverlay.fail(errorText(error)));
  });
}

/** The picture of the region in the display's own pixels, scaled down only where agents would get it smaller anyway. */
async function cut(canvas: HTMLCanvasElement, region: Region): Promise<void> {
  // Pointer positions are in CSS pixels, the canvas in its own. A canvas 2880 wide shown at 1440
  // has a scale of 2, so x 100 and width 300 become left 200 and width 600.
  const { width: across, height: down } = canvas.getBoundingClientRect();
  const [scaleX, scaleY] = [canvas.width / across, canvas.height / down];
  const left = Math.round(region.x * scaleX);
  const top = Math.round(region.y * scaleY);
  // Rounding, or a drag past the edge, may reach beyond the picture: with left 2700 of 2880, a
  // width of 200 is cut to 180.
  const sourceWidth = Math.min(canvas.width - left, Math.round(region.width * scaleX));
  const sourceHeight = Math.min(canvas.height - top, Math.round(region.height * scaleY));
  const { width, height } = fitWithin(sourceWidth, sourceHeight, MAX_SCREENSHOT_DIMENSION);
  const picture = new OffscreenCanvas(width, height);
  const context = picture.getContext('2d');
  if (!context) throw new Error('The picture could not be drawn');
  context.imageSmoothingQuality = 'high';
  context.drawImage(canvas, left, top, sourceWidth, sourceHeight, 0, 0, width, height);
  const png = new Uint8Array(await (await picture.convertToBlob({ type: 'image/png' })).arrayBuffer());
  screenshotOverlay.select({ png, sourceWidth, sourceHeight });
}

function find<T extends Element>(selector: string, kind: new () => T): T {
  const element = document.querySelector(selector);
  if (!(element instanceof kind)) throw new Error(`The page has no ${selector}`);
  return element;
}
