/*
 * Counts added and deleted lines per changed file, within fixed limits. calculateLineStats fetches
 * both contents, then calculateBoundedLineStats strips equal lines at both ends and hands the
 * middle to boundedEditDistance, whose single number yields both counts. Text that is too large,
 * too different or not valid UTF-8 gives truncated stats; content that can't be read is also
 * listed by path.
 */
import { compareText } from '../../lib/compare-text.ts';
import type { CheckpointChange, CheckpointFile, FileLineStats } from '../../lib/types/checkpoint.ts';

/** Beyond these a file's counts are left out, so that no change holds up the end of a turn. */
const MAX_LINE_DIFF_BYTES = 8 * 1024 * 1024;
const MAX_LINE_DIFF_LINES = 200_000;
const MAX_LINE_DIFF_DISTANCE = 20_000;
/**
 * Each diagonal visited costs 1, each equal line passed another. Visits up to distance D alone
 * cost (D+1)(D+2)/2, so the search ends near distance 4,470 at the latest.
 */
const MAX_LINE_DIFF_WORK = 10_000_000;
const MAX_NAMED_PATHS = 5;

const EMPTY = new Uint8Array();
const TRUNCATED: FileLineStats = { truncated: true };

export interface BlobReader {
  readBlob(hash: string): Promise<Uint8Array | undefined>;
}

export interface LineStatsResult {
  /** By path; binary files have none. */
  stats: Record<string, FileLineStats>;
  /** Their content is not stored any more. */
  unavailablePaths: string[];
}

export async function calculateLineStats(
  blobs: BlobReader,
  changes: readonly CheckpointChange[],
): Promise<LineStatsResult> {
  const entries: [path: string, stats: FileLineStats][] = [];
  const unavailablePaths: string[] = [];
  for (const { path, before, after } of changes) {
    if (before?.binary || after?.binary) continue;
    const [earlier, later] = await Promise.all([contentOf(blobs, before), contentOf(blobs, after)]);
    if (earlier && later) entries.push([path, calculateBoundedLineStats(earlier, later)]);
    else {
      entries.push([path, TRUNCATED]);
      unavailablePaths.push(path);
    }
  }
  return { stats: Object.fromEntries(entries), unavailablePaths };
}

async function contentOf(blobs: BlobReader, file: CheckpointFile | undefined): Promise<Uint8Array | undefined> {
  // An absent file reads as empty, so a created one counts all its lines as additions; a failed
  // read gives undefined, which must stay distinct from empty.
  return file ? blobs.readBlob(file.hash).catch(() => undefined) : EMPTY;
}

export function calculateBoundedLineStats(before: Uint8Array, after: Uint8Array): FileLineStats {
  if (Math.max(before.length, after.length) > MAX_LINE_DIFF_BYTES) return TRUNCATED;
  const [older, newer] = [splitLines(before), splitLines(after)];
  if (!older || !newer) return TRUNCATED;
  const shorter = Math.min(older.length, newer.length);
  let start = 0;
  while (start < shorter && older[start] === newer[start]) start += 1;
  let tail = 0;
  // Bounded by what the start left, or lines would count twice: a, a against a, a, a would lose
  // its one addition.
  while (tail < shorter - start && older.at(-1 - tail) === newer.at(-1 - tail)) tail += 1;
  const removed = older.slice(start, older.length - tail);
  const added = newer.slice(start, newer.length - tail);
  if (removed.length + added.length > MAX_LINE_DIFF_LINES) return TRUNCATED;
  if (removed.length === 0 || added.length === 0) return { additions: added.length, deletions: removed.length };
  const distance = boundedEditDistance(removed, added);
  if (distance === undefined) return TRUNCATED;
  // Distance is additions plus deletions, growth is additions minus deletions: 3 lines against 5
  // with distance 4 give growth 2, so 3 additions and 1 deletion.
  const growth = added.length - removed.length;
  return { additions: (distance + growth) / 2, deletions: (distance - growth) / 2 };
}

/** The lines with their ends, so that a missing last line end counts as a change; nothing for what is no text. */
function splitLines(content: Uint8Array): string[] | undefined {
  try {
    // ignoreBOM keeps a byte order mark in the text, so adding one changes the first line.
    return new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(content).match(/[^\n]*\n|[^\n]+/g) ?? [];
  } catch {
    return undefined;
  }
}

/** Insertions and deletions that lead from one list to the other: the greedy search of Myers' O(ND) algorithm. */
export function boundedEditDistance(older: readonly string[], newer: readonly string[]): number | undefined {
  const limit = Math.min(older.length + newer.length, MAX_LINE_DIFF_DISTANCE);
  // Holds the furthest x reached in older for each diagonal, which is x minus the position in
  // newer; spare slots cover the neighbours of the outermost.
  const frontier = new Int32Array(2 * limit + 3).fill(-1);
  const at = (diagonal: number) => frontier[diagonal + limit + 1] ?? -1;
  // Seeds diagonal 1, from which distance 0 takes its x and so starts at the top of both lists.
  frontier[limit + 2] = 0;
  let work = 0;
  for (let distance = 0; distance <= limit; distance += 1) {
    // An edit moves to a neighbouring diagonal, so steps of 2 read the round before without
    // overwriting it.
    for (let diagonal = -distance; diagonal <= distance; diagonal += 2) {
      const fromAbove = diagonal === -distance || (diagonal !== distance && at(diagonal - 1) < at(diagonal + 1));
      // Keeping x inserts a line of newer; x + 1 deletes one of older.
      let x = fromAbove ? at(diagonal + 1) : at(diagonal - 1) + 1;
      const began = x;
      while (x < older.length && x - diagonal < newer.length && older[x] === newer[x - diagonal]) x += 1;
      work += 1 + x - began;
      if (work > MAX_LINE_DIFF_WORK) return undefined;
      frontier[diagonal + limit + 1] = x;
      if (x >= older.length && x - diagonal >= newer.length) return distance;
    }
  }
  return undefined;
}

/** Names the files whose recorded content can't be read. */
export function captureWarning(paths: Iterable<string>): string | undefined {
  const names = [...new Set(paths)].toSorted(compareText);
  if (names.length === 0) return undefined;
  // Seven paths give five names and (+2 more).
  const rest = names.length - MAX_NAMED_PATHS;
  return (
    `File paths were recorded, but checkpoint content is unavailable for ${names.length} ${names.length === 1 ? 'file' : 'files'}; ` +
    `diffs, line counts, and undo may be incomplete: ${names.slice(0, MAX_NAMED_PATHS).join(', ')}${rest > 0 ? ` (+${rest} more)` : ''}.`
  );
}
