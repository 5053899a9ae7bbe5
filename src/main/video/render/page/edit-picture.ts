/*
 * Draws clips and the regions that cover them onto a canvas, turning fractions of the frame into
 * pixels. A clip's fades, transition and grade become alpha, clipping, offset and filters. A
 * region is either painted in colour or blurred from what the canvas holds at that moment, so it
 * has to be drawn after the pictures it covers.
 */
import type { VideoEditClip, VideoEditRegion } from '../../../../lib/types/video.ts';
import { clipArrival, clipEnvelope } from './clip-time.ts';

type Picture = HTMLImageElement | HTMLVideoElement;

/** The blur of a region whose amount is 100, in fractions of the frame's height. */
const STRONGEST_BLUR = 0.05;

export function contextOf(canvas: HTMLCanvasElement): CanvasRenderingContext2D {
  const context = canvas.getContext('2d');
  if (!context) throw new Error('Films are cut on a canvas with a 2D context');
  return context;
}

/** What was left in the context by the page's own drawing has no effect on `draw`. */
export function onFrame(canvas: HTMLCanvasElement, draw: (context: CanvasRenderingContext2D) => void): void {
  const context = contextOf(canvas);
  context.save();
  // Drawing is reckoned in canvas pixels, so a scale or shift left by the page would misplace it.
  context.setTransform(1, 0, 0, 1, 0, 0);
  context.globalAlpha = 1;
  context.globalCompositeOperation = 'source-over';
  context.filter = 'none';
  context.shadowColor = 'transparent';
  // The saved state comes back even if `draw` throws.
  try {
    draw(context);
  } finally {
    context.restore();
  }
}

/** `temperature` is a further filter. */
export function drawClip(
  context: CanvasRenderingContext2D,
  picture: Picture,
  clip: VideoEditClip,
  seconds: number,
  temperature: string,
): void {
  const { width: frameWidth, height: frameHeight } = context.canvas;
  const { rect, crop, grade, opacity, transition } = clip;
  const [fullWidth, fullHeight] = sizeOf(picture);
  const source = { width: crop.width * fullWidth, height: crop.height * fullHeight };
  // Written as a negation so that NaN also ends here, along with a picture that has no size yet.
  if (!(source.width > 0 && source.height > 0)) return;
  const arrived = clipArrival(clip, seconds);
  const alpha = opacity * clipEnvelope(clip, seconds) * (transition.kind === 'fade' ? arrived : 1);
  if (alpha <= 0) return;

  const box = { width: rect.width * frameWidth, height: rect.height * frameHeight };
  // A slide comes in from the right: a quarter arrived on a frame 1920 wide, the clip stands 1440
  // pixels from its place.
  const slid = transition.kind === 'slide' ? (1 - arrived) * frameWidth : 0;
  const [left, top] = [rect.x * frameWidth + slid, rect.y * frameHeight];
  // The picture keeps its shape, except for what rounding makes of it.
  const scale = Math.min(box.width / source.width, box.height / source.height);
  // Within one percent of the box's shape the picture fills it, which avoids thin gaps at the
  // sides. Otherwise it is fitted inside and centred.
  const isAlike = Math.abs(source.width / source.height / (box.width / box.height) - 1) < 0.01;
  const [width, height] = isAlike ? [box.width, box.height] : [source.width * scale, source.height * scale];

  context.save();
  // A wipe uncovers the box from the left; `restore` at the end lifts the clipping.
  if (transition.kind === 'wipe' && arrived < 1) {
    context.beginPath();
    context.rect(left, top, box.width * arrived, box.height);
    context.clip();
  }
  context.globalAlpha = alpha;
  const { brightness, contrast, saturation } = grade;
  // Grades are offsets from neutral: 0 adds no filter, and a brightness of 0.2 becomes
  // `brightness(1.2)`.
  const filters = [
    brightness !== 0 && `brightness(${1 + brightness})`,
    contrast !== 0 && `contrast(${1 + contrast})`,
    saturation !== 0 && `saturate(${1 + saturation})`,
  ].filter(Boolean);
  context.filter = `${filters.join(' ')}${temperature}`.trim() || 'none';
  context.drawImage(
    picture,
    crop.x * fullWidth,
    crop.y * fullHeight,
    source.width,
    source.height,
    left + (box.width - width) / 2,
    top + (box.height - height) / 2,
    width,
    height,
  );
  context.restore();
}

/** Covers a part of the picture. The scratch canvas holds what is blurred. */
export function drawRegion(
  context: CanvasRenderingContext2D,
  { kind, amount, color, stroke, brushSize = 0, ...region }: VideoEditRegion,
  scratch: HTMLCanvasElement,
): void {
  const { canvas } = context;
  const [x, y] = [region.x * canvas.width, region.y * canvas.height];
  const [width, height] = [region.width * canvas.width, region.height * canvas.height];
  // Shared by both kinds: it lays colour on the frame for a cover, or the mask on the scratch
  // canvas for a blur.
  const paint = (target: CanvasRenderingContext2D): void => {
    if (!stroke) return target.fillRect(x, y, width, height);
    // Brush size and points are fractions of the region, not of the frame.
    target.lineWidth = brushSize * width;
    target.lineCap = 'round';
    target.lineJoin = 'round';
    target.beginPath();
    // A line without length would not be drawn.
    const points =
      stroke.length === 1 ? [...stroke, ...stroke.map((point) => ({ ...point, x: point.x + 1e-4 }))] : stroke;
    for (const point of points) target.lineTo(x + point.x * width, y + point.y * height);
    target.stroke();
  };
  context.save();
  if (kind === 'cover') {
    context.globalAlpha = amount / 100;
    context.fillStyle = color;
    context.strokeStyle = color;
    paint(context);
  } else if (amount > 0) {
    // Same size as the frame, so both canvases share coordinates and the result is copied back at
    // 0, 0.
    if (scratch.width !== canvas.width) scratch.width = canvas.width;
    if (scratch.height !== canvas.height) scratch.height = canvas.height;
    const blurred = contextOf(scratch);
    blurred.save();
    blurred.clearRect(0, 0, scratch.width, scratch.height);
    paint(blurred);
    // Only where the mask was painted does the blurred frame remain, so the mask has to come
    // first. The rest stays transparent and leaves the frame as it was.
    blurred.globalCompositeOperation = 'source-in';
    blurred.filter = `blur(${(amount / 100) * STRONGEST_BLUR * canvas.height}px)`;
    blurred.drawImage(canvas, 0, 0);
    blurred.restore();
    context.drawImage(scratch, 0, 0);
  }
  context.restore();
}

/**
 * A video gives 0 by 0 until its metadata is loaded, and `drawClip` then draws nothing.
 */
function sizeOf(picture: Picture): [width: number, height: number] {
  if (picture instanceof HTMLVideoElement) return [picture.videoWidth, picture.videoHeight];
  // A drawing without a size of its own has that of its box.
  return [picture.naturalWidth || picture.width, picture.naturalHeight || picture.height];
}
