/*
 * Works out the rectangle in the window from which a Peek grows. `parsePeekProbeAnswer` turns the
 * page's answer into a rectangle or null, and `resolvePeekOrigin` scales it, limits its size
 * around the click and cuts it to the page. Where no usable link is left, a square at the click
 * takes its place.
 */
import { isRecord } from '../../../lib/validation.ts';
import type { Point, Rectangle } from '../../../lib/windows/view-layers.ts';

const FALLBACK_ORIGIN_SIZE = 24;
const MAX_ORIGIN_SHARE = 0.4;

export interface PeekOriginInput {
  /** The click and the page, both in the window. */
  readonly point: Point;
  readonly frame: Rectangle;
  /** In the page's own pixels. */
  readonly link: Rectangle | null;
  readonly zoomFactor: number;
}

const clamp = (value: number, least: number, most: number): number => Math.min(Math.max(value, least), most);
const isFiniteNumber = (value: unknown): value is number => Number.isFinite(value);

/**
 * The answer comes from a page, so each side has to be a finite number. An empty box counts as no
 * link.
 */
export function parsePeekProbeAnswer(value: unknown): Rectangle | null {
  if (!isRecord(value)) return null;
  const { x, y, width, height } = value;
  if (!isFiniteNumber(x) || !isFiniteNumber(y) || !isFiniteNumber(width) || !isFiniteNumber(height)) return null;
  return width > 0 && height > 0 ? { x, y, width, height } : null;
}

/** What is seen of the link, else a small square at the click. */
export function resolvePeekOrigin({ point, frame, link, zoomFactor }: PeekOriginInput): Rectangle {
  // A click outside the page is moved to its nearest edge, so the square around it still overlaps
  // the page.
  const click = {
    x: clamp(point.x, frame.x, frame.x + frame.width),
    y: clamp(point.y, frame.y, frame.y + frame.height),
  };
  // A zoom that is zero, negative or not finite would spoil every size below, so 1 is used.
  const zoom = Number.isFinite(zoomFactor) && zoomFactor > 0 ? zoomFactor : 1;
  const side = FALLBACK_ORIGIN_SIZE;
  const square = { x: click.x - side / 2, y: click.y - side / 2, width: side, height: side };
  const inWindow = link && {
    x: frame.x + link.x * zoom,
    y: frame.y + link.y * zoom,
    width: link.width * zoom,
    height: link.height * zoom,
  };
  // Tried in order: the link, the square, a single pixel. For a click in the page's top left
  // corner, half of the square is cut off each way, which leaves 12 by 12. The pixel is for a page
  // less than a pixel wide or high.
  const { x, y, width, height } = (inWindow && clip(capAroundPoint(inWindow, click, frame), frame)) ??
    clip(square, frame) ?? { ...click, width: 1, height: 1 };
  return { x: Math.round(x), y: Math.round(y), width: Math.round(width), height: Math.round(height) };
}

/**
 * Keeps a large link from filling the page, and stays within the link. For a link and page both
 * 1000 wide from 0, the width is 400; a click at 900 would start it at 700, but it is held at 600
 * to end with the link.
 */
function capAroundPoint(box: Rectangle, point: Point, frame: Rectangle): Rectangle {
  const width = Math.min(box.width, frame.width * MAX_ORIGIN_SHARE);
  const height = Math.min(box.height, frame.height * MAX_ORIGIN_SHARE);
  return {
    x: clamp(point.x - width / 2, box.x, box.x + box.width - width),
    y: clamp(point.y - height / 2, box.y, box.y + box.height - height),
    width,
    height,
  };
}

/** Null when less than a pixel is left. */
function clip(box: Rectangle, frame: Rectangle): Rectangle | null {
  const [x, y] = [Math.max(box.x, frame.x), Math.max(box.y, frame.y)];
  // Negative when the two don't overlap, which the check below also turns into null.
  const width = Math.min(box.x + box.width, frame.x + frame.width) - x;
  const height = Math.min(box.y + box.height, frame.y + frame.height) - y;
  return width >= 1 && height >= 1 ? { x, y, width, height } : null;
}
