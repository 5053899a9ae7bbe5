/*
 * Checks positions and sizes for browser views. Bounds and requested viewports are strict and
 * throw a TypeError, whereas the features text of a pop-up is read leniently, with sizes pulled
 * into range. A viewport request resolves to a preset, to two checked sides, or to the current
 * viewport that the caller passes in.
 */
import type { BrowserBounds, BrowserViewport } from '../../../lib/types/browser/browser.ts';
import { isRecord } from '../../../lib/validation.ts';

export const DEFAULT_PARKED_VIEWPORT: BrowserViewport = { width: 1280, height: 800 };
/**
 * The refusal of an unknown preset lists these names in this order.
 */
export const VIEWPORT_PRESETS: Readonly<Record<string, BrowserViewport>> = {
  mobile: { width: 390, height: 844 },
  tablet: { width: 820, height: 1180 },
  laptop: { width: 1280, height: 800 },
  desktop: { width: 1920, height: 1080 },
};
const MIN_VIEWPORT_SIDE = 240;
const MAX_VIEWPORT_SIDE = 3_840;
const POPUP_VIEWPORT_MIN = 240;
const POPUP_VIEWPORT_MAX = 1_920;
const MAX_COORDINATE = 100_000;

export function validateBounds(value: unknown): BrowserBounds {
  if (!isRecord(value)) throw new TypeError('Browser bounds must be an object');
  const coordinate = (name: keyof BrowserBounds): number => {
    const number = value[name];
    // One limit serves both positions and sizes, and zero is allowed, so an empty area passes.
    if (typeof number !== 'number' || !Number.isInteger(number) || number < 0 || number > MAX_COORDINATE)
      throw new TypeError('Browser bounds must contain non-negative integer coordinates');
    return number;
  };
  return { x: coordinate('x'), y: coordinate('y'), width: coordinate('width'), height: coordinate('height') };
}

/**
 * Compares by value, because validateBounds returns a new object on each call.
 */
export const isSameBounds = (one: BrowserBounds, other: BrowserBounds): boolean =>
  one.x === other.x && one.y === other.y && one.width === other.width && one.height === other.height;

/** The size that a call of `window.open` asked for; null when it named no side. */
export function popupWindowViewport(features: unknown): BrowserViewport | null {
  const asked: Partial<BrowserViewport> = {};
  // Anything but a string gives no parts, and so null in the end.
  for (const part of typeof features === 'string' ? features.split(',') : []) {
    const [key = '', text = ''] = part.split('=');
    // Makes ' innerWidth' and 'width' the same side.
    const side = key
      .trim()
      .toLowerCase()
      .replace(/^inner/, '');
    // Reads the leading digits only, so '500px' gives 500; a part without '=' gives NaN and is
    // passed over.
    const number = Number.parseInt(text, 10);
    // Out of range is clamped, not refused: 1 becomes 240 and 99999 becomes 1920. When a side is
    // named twice, the last readable number wins.
    if ((side === 'width' || side === 'height') && !Number.isNaN(number))
      asked[side] = Math.min(Math.max(number, POPUP_VIEWPORT_MIN), POPUP_VIEWPORT_MAX);
  }
  // A stored side is at least 240, so a falsy one can only be missing. The side that was not named
  // comes from the default.
  return asked.width || asked.height ? { ...DEFAULT_PARKED_VIEWPORT, ...asked } : null;
}

export function validatedViewportSide(value: unknown, label: keyof BrowserViewport): number {
  if (typeof value !== 'number' || !Number.isFinite(value))
    throw new TypeError(`Browser viewport ${label} must be a number`);
  // Rounding comes before the range check: 239.6 passes as 240, 3840.5 fails as 3841.
  const side = Math.round(value);
  if (side < MIN_VIEWPORT_SIDE || side > MAX_VIEWPORT_SIDE)
    throw new TypeError(`Browser viewport ${label} must be between ${MIN_VIEWPORT_SIDE} and ${MAX_VIEWPORT_SIDE}`);
  return side;
}

/** A preset, both sides, or nothing, which keeps the current viewport. */
export function validateViewportRequest(value: unknown, current: BrowserViewport): BrowserViewport {
  if (value === undefined || value === null) return current;
  if (!isRecord(value)) throw new TypeError('Browser viewport must be an object');
  const { preset, width, height } = value;
  // A preset wins over any width or height sent with it, and a null preset is refused as unknown.
  if (preset !== undefined) {
    // Searches own entries only; a direct lookup of 'constructor' would find an inherited
    // property.
    const [, viewport] = Object.entries(VIEWPORT_PRESETS).find(([name]) => name === preset) ?? [];
    // A copy, so that a caller who changes the result leaves the shared table as it is.
    if (viewport) return { ...viewport };
    throw new TypeError(`Browser viewport preset must be one of: ${Object.keys(VIEWPORT_PRESETS).join(', ')}`);
  }
  if (width === undefined && height === undefined) return current;
  if (width === undefined || height === undefined)
    throw new TypeError('Browser viewport needs both a width and a height');
  return { width: validatedViewportSide(width, 'width'), height: validatedViewportSide(height, 'height') };
}
