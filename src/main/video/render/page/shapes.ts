import { VIDEO_EASINGS, type VideoEasing } from '../../../../lib/video/easings.ts';
import { clamp } from './clip-time.ts';

const MAX_PATHS = 64;
const paths = new Map<string, Path2D>();

interface StrokeOptions {
  cap?: CanvasLineCap;
  paint?: string | CanvasGradient | CanvasPattern;
  dash?: number[];
  offset?: number;
}

/** How far a movement has come, from 0 to 1. */
export function progress(seconds: number, start: number, duration: number): number {
  return clamp((seconds - start) / Math.max(duration, 0.001), 0, 1);
}

export function interpolate(from: number, to: number, amount: number): number {
  return from + (to - from) * amount;
}

/** Begins and ends gently. */
export function ease(amount: number): number {
  return VIDEO_EASINGS['ease-in-out-cubic'](clamp(amount, 0, 1));
}

/** One of the curves by its name, such as `ease-out-cubic`. */
export function easings(curve: VideoEasing): (amount: number) => number {
  const chosen = VIDEO_EASINGS[curve];
  if (!chosen) throw new Error(`There is no curve "${curve}". Choose one of ${Object.keys(VIDEO_EASINGS).join(', ')}`);
  return (amount) => chosen(clamp(amount, 0, 1));
}

/** Draws the beginning of a path, whose whole length is given. */
export function strokePath(
  context: CanvasRenderingContext2D,
  d: string,
  length: number,
  reveal: number,
  { cap = 'round', paint, dash, offset = 0 }: StrokeOptions = {},
): void {
  let path = paths.get(d);
  if (!path) {
    path = new Path2D(d);
    const [oldest] = paths.keys();
    if (paths.size >= MAX_PATHS && oldest !== undefined) paths.delete(oldest);
    paths.set(d, path);
  }
  context.save();
  context.lineCap = cap;
  if (paint !== undefined) context.strokeStyle = paint;
  context.setLineDash(dash ?? [length * Math.max(0.001, clamp(reveal, 0, 1)), length]);
  context.lineDashOffset = offset;
  context.stroke(path);
  context.restore();
}

/** Turns and scales what is drawn next around a point. */
export function pivot(context: CanvasRenderingContext2D, x: number, y: number, angle = 0, scale = 1): void {
  context.translate(x, y);
  context.rotate(angle);
  context.scale(scale, scale);
  context.translate(-x, -y);
}

/** Begins a closed path of equal sides. */
export function polygon(
  context: CanvasRenderingContext2D,
  x: number,
  y: number,
  radius: number,
  count: number,
  angle = 0,
): void {
  const corners = clamp(Math.round(count), 3, 64);
  context.beginPath();
  for (let corner = 0; corner < corners; corner++) {
    const at = angle + (corner / corners) * 2 * Math.PI;
    context.lineTo(x + radius * Math.cos(at), y + radius * Math.sin(at));
  }
  context.closePath();
}

const NUMBER = /-?\d+(?:\.\d+)?(?:e[-+]?\d+)?/gi;

/** A path between two that have the same commands. */
export function morphPath(from: string, to: string, amount: number): string {
  if (from.replace(NUMBER, '#') !== to.replace(NUMBER, '#')) throw new Error('Path morphs require matching commands');
  const targets = to.match(NUMBER) ?? [];
  let index = 0;
  return from.replace(NUMBER, (number) => String(interpolate(Number(number), Number(targets[index++]), amount)));
}

interface TrackingPoint {
  time: number;
  x: number;
  y: number;
  confidence: number;
}

/** Where a tracked thing is. The points are in the order of their time. */
export function trackingAt(points: readonly TrackingPoint[], seconds: number): Omit<TrackingPoint, 'time'> | null {
  const found = points.findIndex(({ time }) => time >= seconds);
  const after = points[found === -1 ? points.length - 1 : Math.max(found, Math.min(1, points.length - 1))];
  const before = found === -1 ? after : points[Math.max(0, found - 1)];
  if (!before || !after) return null;
  const span = after.time - before.time;
  const amount = span > 0 ? clamp((seconds - before.time) / span, 0, 1) : 0;
  return {
    x: interpolate(before.x, after.x, amount),
    y: interpolate(before.y, after.y, amount),
    confidence: Math.min(before.confidence, after.confidence),
  };
}
