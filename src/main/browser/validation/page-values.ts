/** What the pages send to go into a tab's page, as a script's data or a style. */

import { MAX_PLAYBACK_RATE, MIN_PLAYBACK_RATE } from '../../../lib/design/composition-scripts.ts';
import type { BrowserScrollbarTheme, InspectorMarker } from '../../../lib/types/browser/browser.ts';
import { isRecord } from '../../../lib/validation.ts';

/**
 * Leaves no room for spaces, quotes or brackets. Markers and references share it, so an ID that
 * passes for one passes for the other.
 */
const INSPECTOR_MARKER_ID_PATTERN = /^[\w:.-]{1,128}$/;
const MAX_MARKERS = 40;
const MAX_MARKER_TEXT_LENGTH = 2_000;
/**
 * The form is matched from start to end without semicolons, braces or quotes, so a colour cannot
 * close its declaration and begin another rule. Inside the parentheses letters are refused too: a
 * hue must be written 30, not 30deg.
 */
const COLOUR = /^(#[\da-f]{3,8}|(rgba?|hsla?|oklch|oklab)\([\d\s.,%/-]{1,60}\))$/i;

export function validateInspectorMarkers(value: unknown): InspectorMarker[] {
  if (!Array.isArray(value)) throw new TypeError('Inspector markers must be an array');
  if (value.length > MAX_MARKERS) throw new TypeError('Inspector marker count exceeds the cap');
  // Array.from also visits the holes of a sparse array, as undefined, which validateMarker
  // refuses; map would skip them.
  return Array.from(value, validateMarker);
}

export function validateInspectorReferenceId(value: unknown): string {
  if (typeof value === 'string' && INSPECTOR_MARKER_ID_PATTERN.test(value)) return value;
  throw new TypeError('Inspector reference is invalid');
}

function validateMarker(value: unknown): InspectorMarker {
  if (!isRecord(value)) throw new TypeError('Inspector marker must be an object');
  const { id, number, frame } = value;
  // An empty text passes, but a missing one is refused with its field's name in the message.
  const text = (name: string): string => {
    const field = value[name];
    if (typeof field === 'string' && field.length <= MAX_MARKER_TEXT_LENGTH) return field;
    throw new TypeError(`Inspector marker ${name} is invalid`);
  };
  if (typeof id !== 'string' || !INSPECTOR_MARKER_ID_PATTERN.test(id))
    throw new TypeError('Inspector marker id is invalid');
  // Numbers start at 1 and share the cap on the count, so 40 passes and 41 does not.
  if (typeof number !== 'number' || !Number.isInteger(number) || number < 1 || number > MAX_MARKERS)
    throw new TypeError('Inspector marker number is invalid');
  // Only the known fields are copied; anything else in the input is dropped.
  const marker = { id, number, comment: text('comment'), selector: text('selector') };
  // A null frame leaves the key out altogether instead of storing null.
  return frame === undefined || frame === null ? marker : { ...marker, frame: text('frame') };
}

/** 0 for a command that carries no value. */
export function validateTransportValue(command: string, value: unknown): number | boolean {
  // NaN fails both comparisons, and a numeric string such as '1' fails the type test.
  const isBetween = (least: number, most: number): boolean =>
    typeof value === 'number' && value >= least && value <= most;
  switch (command) {
    case 'seek':
    case 'freeze':
      // The upper bound shuts out Infinity. Number() changes nothing here; it only gives the
      // compiler the type that isBetween does not narrow.
      if (isBetween(0, Number.MAX_VALUE)) return Number(value);
      throw new TypeError('A browser seek must name a non-negative number of seconds');
    case 'rate':
      if (isBetween(MIN_PLAYBACK_RATE, MAX_PLAYBACK_RATE)) return Number(value);
      throw new TypeError(
        `A browser playback speed must be a number between ${MIN_PLAYBACK_RATE} and ${MAX_PLAYBACK_RATE}`,
      );
    case 'loop':
      if (typeof value === 'boolean') return value;
      throw new TypeError('A browser loop change must be a boolean');
    default:
      return 0;
  }
}

export function validateScrollbarTheme(value: unknown): BrowserScrollbarTheme {
  // A value that is no record yields two undefined colours, and so the same refusal as a bad
  // colour.
  const { thumb, thumbHover } = isRecord(value) ? value : {};
  if (!isColour(thumb) || !isColour(thumbHover)) throw new TypeError('Browser scrollbar colours are invalid');
  return { thumb, thumbHover };
}

export const isColour = (value: unknown): value is string => typeof value === 'string' && COLOUR.test(value);
