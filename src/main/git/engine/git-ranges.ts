/*
 * Reads git's NUL-separated name-status and numstat listings and joins them into one record per
 * changed file. Neither listing has both the status and the line counts, so a range is read in
 * both forms and matched by the path after the change. The two parsers also work alone on output
 * that a caller has fetched.
 */
import type { ReceiptFile, ReceiptFileStatus } from '../../../lib/types/run-receipt.ts';

export type GitRangeFile = ReceiptFile;

export type RangeStatus = Pick<GitRangeFile, 'path' | 'oldPath' | 'status'>;
type RangeCounts = Omit<GitRangeFile, 'status'>;

const STATUSES: Readonly<Record<string, ReceiptFileStatus>> = {
  A: 'added',
  C: 'copied',
  D: 'deleted',
  M: 'modified',
  R: 'renamed',
  T: 'type-changed',
  U: 'conflicted',
};

/** Runs git in a checkout and answers what it printed. */
export type RunGit = (...args: string[]) => Promise<string>;

/** What changed in a folder from one revision to another or, without a second, in the working tree. */
export async function rangeFiles(git: RunGit, from: string, to?: string): Promise<GitRangeFile[]> {
  const revisions = to === undefined ? [from] : [from, to];
  // Both forms need the same -M and --relative, or a renamed file could have different paths in
  // the two listings and lose its counts.
  const [statuses, counts] = await Promise.all(
    ['--name-status', '--numstat'].map((form) => git('diff', form, '-M', '-z', '--relative', ...revisions, '--')),
  );
  return mergeRangeReads(parseNameStatus(statuses ?? ''), parseNumstat(counts ?? ''));
}

/**
 * The loop and the next() calls draw from one iterator, so a path taken inside is not seen again
 * as a status. `R100\0old\0new\0M\0x\0` gives `new` with old path `old`, then `x`. A record that
 * ends early is dropped.
 */
export function parseNameStatus(text: string): RangeStatus[] {
  const pieces = text.split('\0').values();
  const entries: RangeStatus[] = [];
  for (const piece of pieces) {
    const letter = piece.trim();
    if (letter === '') continue;
    const status = statusFromLetter(letter);
    const path = pieces.next().value;
    if (path === undefined) break;
    if (!/^[RC]/.test(letter)) {
      entries.push({ path, status });
      continue;
    }
    const destination = pieces.next().value;
    if (destination === undefined) break;
    entries.push({ path: destination, oldPath: path, status });
  }
  return entries;
}

export function parseNumstat(text: string): RangeCounts[] {
  const pieces = text.split('\0').values();
  const entries: RangeCounts[] = [];
  for (const piece of pieces) {
    if (piece === '') continue;
    const [added = '', deleted = '', ...path] = piece.split('\t');
    // Git prints dashes instead of counts for a binary file; they parse to NaN and become 0.
    const binary = added === '-' || deleted === '-';
    const counts = { additions: Number.parseInt(added, 10) || 0, deletions: Number.parseInt(deleted, 10) || 0, binary };
    // With -z git does not quote paths, so one that holds tabs was split too and is put together
    // again.
    const inline = path.join('\t');
    if (inline !== '') {
      entries.push({ path: inline, ...counts });
      continue;
    }
    // An empty inline path marks a rename: `1\t2\t\0old\0new\0` has the source next and then the
    // destination, so the order of the two calls matters.
    const [source, destination] = [pieces.next().value, pieces.next().value];
    if (source === undefined || destination === undefined) break;
    entries.push({ path: destination, oldPath: source, ...counts });
  }
  return entries;
}

/**
 * The statuses decide which files appear and in what order. A file without counts gets zeros, and
 * counts without a status are ignored.
 */
export function mergeRangeReads(statuses: readonly RangeStatus[], counts: readonly RangeCounts[]): GitRangeFile[] {
  const byPath = new Map(counts.map((entry) => [entry.path, entry]));
  return statuses.map(({ path, status, oldPath }) => {
    const { additions = 0, deletions = 0, binary = false, oldPath: counted } = byPath.get(path) ?? {};
    const source = oldPath ?? counted;
    return { path, ...(source !== undefined && { oldPath: source }), status, additions, deletions, binary };
  });
}

/**
 * Just the first character counts, so the similarity in `R100` does no harm; an empty or unlisted
 * letter gives `unknown`.
 */
export function statusFromLetter(letter: string): ReceiptFileStatus {
  return STATUSES[letter.charAt(0).toUpperCase()] ?? 'unknown';
}
