/*
 * Builds the excerpt of two file versions that fits a window. A lone side and small files are
 * shown from the start; longer texts go through changedPlaces, which compares lines, merges near
 * differences and spends one budget on them in order. Where that yields nothing, firstPiece cuts
 * both sides at the same byte offset. Whether the sides were recoded is added to each result that
 * has both.
 */
import { differences, type Difference } from '../../lib/differences.ts';
import { readersOf, type TextReader } from '../../lib/formats/decode-text.ts';
import type { DiffPart } from '../../lib/types/checkpoint.ts';

const LINE_FEED = 10;
const CONTEXT_LINES = 3;

export interface DiffWindow extends DiffPart {
  /** Either side has more than is shown. */
  truncated: boolean;
  further?: DiffPart[];
  hasMoreChanges?: true;
  isRecoded?: true;
}

/** What differs between both sides: of a long text only the changed places, as many as the window holds. */
export function decodeDiffWindow(
  before: Uint8Array | undefined,
  after: Uint8Array | undefined,
  windowBytes: number,
  contextBytes: number,
): DiffWindow {
  const { readBefore, readAfter, isRecoded } = readersOf(before, after);
  if (!before || !after) {
    const side = before ?? after;
    if (!side) return { truncated: false };
    const text = (before ? readBefore : readAfter)(side.subarray(0, windowBytes));
    return {
      ...(before ? { before: text, beforeStartLine: 1 } : { after: text, afterStartLine: 1 }),
      truncated: side.length > windowBytes,
    };
  }
  const [was, is] = [readBefore(before), readAfter(after)];
  const recoded = isRecoded && { isRecoded: true as const };
  if (Math.max(before.length, after.length) <= windowBytes)
    return { before: was, after: is, beforeStartLine: 1, afterStartLine: 1, truncated: false, ...recoded };
  // Both texts read the same, so a search by lines would find no place to show.
  if (isRecoded && was === is) {
    const start = was.slice(0, windowBytes);
    return { before: start, after: start, beforeStartLine: 1, afterStartLine: 1, truncated: true, ...recoded };
  }
  const places =
    changedPlaces(was, is, windowBytes) ?? firstPiece(before, after, windowBytes, contextBytes, readBefore, readAfter);
  return { ...places, ...recoded };
}

/** Nothing where no line that differs fits the window. */
function changedPlaces(before: string, after: string, windowBytes: number): DiffWindow | undefined {
  const older = linesOf(before);
  const newer = linesOf(after);
  const places = withNeighbours(differences(older, newer));
  const parts: DiffPart[] = [];
  let room = windowBytes;
  let isWhole = true;
  for (const { fromA, toA, fromB, toB } of places) {
    const lead = Math.min(CONTEXT_LINES, fromA);
    const was = textOf(older, fromA - lead, toA + CONTEXT_LINES, room);
    const is = textOf(newer, fromB - lead, toB + CONTEXT_LINES, room);
    isWhole = was.isWhole && is.isWhole;
    // A place cut for lack of room is still shown if either side kept a line, and then the loop
    // ends.
    if (isWhole || was.text || is.text)
      parts.push({
        before: was.text,
        after: is.text,
        beforeStartLine: fromA - lead + 1,
        afterStartLine: fromB - lead + 1,
      });
    if (!isWhole) break;
    // The longer side alone is charged: 300 and 500 characters take 500 from the room.
    room -= Math.max(was.text.length, is.text.length);
  }
  const [first, ...further] = parts;
  return first && { ...first, truncated: true, further, ...(!isWhole && { hasMoreChanges: true as const }) };
}

/** Places whose surroundings touch are one. */
function withNeighbours(found: readonly Difference[]): Difference[] {
  const places: Difference[] = [];
  for (const each of found) {
    const last = places.at(-1);
    // With three lines around each, a gap of 6 leaves nothing hidden between two places, while 7
    // would hide one line. What is widened here is the copy pushed below, not the caller's object.
    if (last && each.fromA - last.toA <= 2 * CONTEXT_LINES) Object.assign(last, { toA: each.toA, toB: each.toB });
    else places.push({ ...each });
  }
  return places;
}

/**
 * The last line feed is dropped, so texts that differ in it alone yield no places and end in
 * firstPiece.
 */
const linesOf = (text: string): string[] => (text ? text.replace(/\n$/, '').split('\n') : []);

/** As many of these lines as there is room for. */
function textOf(lines: readonly string[], from: number, to: number, room: number): { text: string; isWhole: boolean } {
  const wanted = lines.slice(from, to);
  let length = 0;
  // Each line costs one more for its line feed: with room for 10, lines of 4, 4 and 4 reach 5, 10
  // and 15, so two are kept.
  const fitting = wanted.findIndex((line) => (length += line.length + 1) > room);
  const kept = fitting === -1 ? wanted : wanted.slice(0, fitting);
  return { text: kept.map((line) => `${line}\n`).join(''), isWhole: fitting === -1 };
}

/** Of lines as long as the window, from where the first difference begins. */
function firstPiece(
  before: Uint8Array,
  after: Uint8Array,
  windowBytes: number,
  contextBytes: number,
  readBefore: TextReader,
  readAfter: TextReader,
): DiffWindow {
  // Past the end of a shorter after, the lookup gives undefined and so differs; -1 means that
  // after begins with all of before, and the cut is placed around the end of before.
  const first = before.findIndex((byte, at) => byte !== after[at]);
  const start = Math.max(0, (first === -1 ? before.length : first) - contextBytes);
  return {
    before: readBefore(before.subarray(start, start + windowBytes)),
    after: readAfter(after.subarray(start, start + windowBytes)),
    beforeStartLine: lineAt(before, start),
    afterStartLine: lineAt(after, start),
    truncated: true,
    hasMoreChanges: true,
  };
}

function lineAt(content: Uint8Array, position: number): number {
  let line = 1;
  for (let at = content.indexOf(LINE_FEED); at !== -1 && at < position; at = content.indexOf(LINE_FEED, at + 1))
    line += 1;
  return line;
}
