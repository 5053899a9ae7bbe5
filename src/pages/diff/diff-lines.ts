import type { DiffPart } from '../../lib/types/checkpoint.ts';
import { lazy } from '../../lib/async/lazy.ts';
import { differences, type Difference } from '../../lib/differences.ts';

/** A part of a line, from one character to another. */
export type Range = readonly [from: number, to: number];

/** One line of one side. */
export interface SideLine {
  /** As the file counts, from 1. */
  number: number;
  /** Its place in the side's own list of lines. */
  at: number;
  text: string;
  /** The words that make the difference, where most of the line is as it was. */
  readonly words?: readonly Range[] | undefined;
}

/** One height in a comparison: an unchanged line stands on both sides. */
export interface DiffRow {
  before?: SideLine;
  after?: SideLine;
  changed: boolean;
  /** So many lines before it are as they were, and not among the texts. */
  skipped?: number;
}

export interface Sides extends DiffPart {
  /** Other places of the same file. All between them is as it was. */
  further?: readonly DiffPart[];
}

/** Both texts side by side, line by line. */
export function diffRows({ further, ...first }: Sides): DiffRow[] {
  if (!further) return rowsOf(first, 0, 0);
  const rows: DiffRow[] = [];
  let [olderLines, newerLines, next] = [0, 0, 1];
  for (const part of [first, ...further]) {
    const [opening, ...rest] = rowsOf(part, olderLines, newerLines);
    const { before = '', after = '', beforeStartLine = 1 } = part;
    if (opening) rows.push({ ...opening, skipped: beforeStartLine - next }, ...rest);
    next = beforeStartLine + linesOf(before).length;
    olderLines += linesOf(before).length;
    newerLines += linesOf(after).length;
  }
  return rows;
}

/** One side of all places, as its lines are counted by `at`. */
export const textOfSide = (sides: Sides, side: 'before' | 'after'): string | undefined =>
  sides.further ? [sides, ...sides.further].map((part) => part[side] ?? '').join('') : sides[side];

function rowsOf(
  { before = '', after = '', beforeStartLine = 1, afterStartLine = 1 }: DiffPart,
  olderBefore: number,
  newerBefore: number,
): DiffRow[] {
  const older = linesOf(before);
  const newer = linesOf(after);
  const side = (lines: readonly string[], start: number, at: number): SideLine => ({
    number: start + at,
    at: at + (lines === older ? olderBefore : newerBefore),
    text: lines[at] ?? '',
  });
  const rows: DiffRow[] = [];
  let atA = 0;
  let atB = 0;
  const addEqual = (until: number) => {
    for (; atA < until; atA += 1, atB += 1)
      rows.push({ before: side(older, beforeStartLine, atA), after: side(newer, afterStartLine, atB), changed: false });
  };
  for (const found of differences(older, newer)) {
    const { fromA, toA, fromB, toB } = settled(found, older, newer, atA);
    addEqual(fromA);
    for (let step = 0; step < Math.max(toA - fromA, toB - fromB); step += 1) {
      const was = fromA + step < toA ? side(older, beforeStartLine, fromA + step) : undefined;
      const is = fromB + step < toB ? side(newer, afterStartLine, fromB + step) : undefined;
      rows.push({
        ...(was && is ? withWords(was, is) : { ...(was && { before: was }), ...(is && { after: is }) }),
        changed: true,
      });
    }
    [atA, atB] = [toA, toB];
  }
  addEqual(older.length);
  return rows;
}

/** The words are compared when a line is drawn: most lines of a long comparison never are. */
function withWords(was: SideLine, is: SideLine): { before: SideLine; after: SideLine } {
  const words = lazy(() => ({ ...changedWords(was.text, is.text) }));
  const side = ({ number, at, text }: SideLine, name: 'before' | 'after'): SideLine => ({
    number,
    at,
    text,
    get words() {
      return words()[name];
    },
  });
  return { before: side(was, 'before'), after: side(is, 'after') };
}

export function countLines(sides: Sides): { additions: number; deletions: number } {
  const found = differences(linesOf(sides.before ?? ''), linesOf(sides.after ?? ''));
  return {
    additions: found.reduce((sum, { fromB, toB }) => sum + toB - fromB, 0),
    deletions: found.reduce((sum, { fromA, toA }) => sum + toA - fromA, 0),
  };
}

export function linesOf(text: string): string[] {
  return text ? text.replace(/\r?\n$/, '').split(/\r?\n/) : [];
}

export const indentOf = (line: string): number => {
  const space = /^[ \t]*/.exec(line)?.[0] ?? '';
  return space.replaceAll('\t', '  ').length;
};

/** A block that was only added or removed may begin a few lines earlier just as well: it begins where the code does. */
function settled(found: Difference, older: readonly string[], newer: readonly string[], floor: number): Difference {
  const isAdded = found.fromA === found.toA;
  if (!isAdded && found.fromB !== found.toB) return found;
  const lines = isAdded ? newer : older;
  const [from, to] = isAdded ? [found.fromB, found.toB] : [found.fromA, found.toA];
  const room = found.fromA - floor;
  const depth = (at: number): number => (lines[at]?.trim() ? indentOf(lines[at]) : Infinity);
  let best = 0;
  for (let shift = 1; shift <= room && lines[from - shift] === lines[to - shift]; shift += 1) {
    if (depth(from - shift) < depth(from - best)) best = shift;
  }
  return { fromA: found.fromA - best, toA: found.toA - best, fromB: found.fromB - best, toB: found.toB - best };
}

const LONGEST_LINE = 2_000;

/** Absent when the lines have too little in common for their words to tell anything. */
function changedWords(before: string, after: string): { before: Range[]; after: Range[] } | undefined {
  if (before.length > LONGEST_LINE || after.length > LONGEST_LINE) return undefined;
  const [was, is] = [wordsOf(before), wordsOf(after)];
  const found = differences(was, is);
  const [lost, gained] = [
    found.map(({ fromA, toA }) => rangeOf(was, fromA, toA)).filter(notEmpty),
    found.map(({ fromB, toB }) => rangeOf(is, fromB, toB)).filter(notEmpty),
  ];
  const length = before.trim().length + after.trim().length;
  const changed = [...lost, ...gained].reduce((sum, [from, to]) => sum + to - from, 0);
  return changed * 5 < length * 2 ? { before: joined(lost, before), after: joined(gained, after) } : undefined;
}

const wordsOf = (line: string): string[] => line.match(/[\p{L}\p{M}\p{N}_$]+|\s+|[^\p{L}\p{M}\p{N}_$\s]/gu) ?? [];
const notEmpty = ([from, to]: Range): boolean => to > from;

function rangeOf(words: readonly string[], from: number, to: number): Range {
  const start = words.slice(0, from).join('').length;
  return [start, start + words.slice(from, to).join('').length];
}

/** Two changed words with only a space between them read as one change. */
function joined(ranges: readonly Range[], line: string): Range[] {
  const all: Range[] = [];
  for (const range of ranges) {
    const last = all.at(-1);
    if (last && !line.slice(last[1], range[0]).trim()) all[all.length - 1] = [last[0], range[1]];
    else all.push(range);
  }
  return all;
}
