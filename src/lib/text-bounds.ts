/** Texts within a length, never ending or beginning in half a character. Lengths count UTF-16 units. */

import { lazy } from './async/lazy.ts';

const characters = lazy(() => new Intl.Segmenter(undefined, { granularity: 'grapheme' }));
/** No character that people see as one is longer, but for those that somebody piles up. */
const LONGEST_CHARACTER = 64;

/** The start of a text; `mark` ends a text that was cut and counts towards the length. */
export function cutText(text: string, max: number, mark = ''): string {
  if (text.length <= max) return text;
  return text.slice(0, wholeEnd(text, Math.max(0, max - mark.length))) + mark;
}

/** The end of a text; `mark` begins one that was cut and counts towards the length. */
export function lastText(text: string, max: number, mark = ''): string {
  if (text.length <= max) return text;
  const start = text.length - Math.max(0, max - mark.length);
  return mark + text.slice(splitsPair(text, start) ? start + 1 : start);
}

/** The start of a text that takes at most so many bytes in UTF-8. */
export function cutUtf8(text: string, maxBytes: number): string {
  const { read } = new TextEncoder().encodeInto(text, new Uint8Array(Math.min(maxBytes, text.length * 3)));
  return text.slice(0, read);
}

/** An accent, a skin colour or the members of a family belong to the sign before them. */
function wholeEnd(text: string, end: number): number {
  // Nothing joins an ASCII character to what stands before it.
  if (end === 0 || text.charCodeAt(end) < 0x80) return end;
  const from = Math.max(0, end - LONGEST_CHARACTER);
  const at = characters()
    .segment(text.slice(from, end + 2))
    .containing(end - from)?.index;
  return at ? from + at : splitsPair(text, end) ? end - 1 : end;
}

function splitsPair(text: string, at: number): boolean {
  const before = text.charCodeAt(at - 1);
  const after = text.charCodeAt(at);
  return before >= 0xd800 && before <= 0xdbff && after >= 0xdc00 && after <= 0xdfff;
}
