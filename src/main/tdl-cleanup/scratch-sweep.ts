import type { Stats } from 'node:fs';
import { lstat, readdir, rmdir, unlink } from 'node:fs/promises';
import { join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { succeeds } from '../../lib/async/succeeds.ts';
import type { TdlCleanupRemoval } from '../../lib/types/tdl-cleanup.ts';

const MAX_DEPTH = 32;
const ENTRIES_PER_TURN = 50;

export type Removal = Omit<TdlCleanupRemoval, 'target'>;

export interface SweepOptions {
  /** Its content is swept; the folder itself always stays. */
  scratchRoot: string;
  /** What was modified, or has arrived, after this moment stays. */
  cutoff: number;
  /** Told by its path below the root, with `/`. */
  isProtected(path: string, isFolder: boolean): boolean;
  isStopped(): boolean;
  /** Now and then on the way. */
  onScan?(scanned: number): void;
}

interface Pruned {
  removals: Removal[];
  /** Nothing is left in the folder. */
  isEmpty: boolean;
}

/** Removes what nobody has modified for long: files, and folders that are left with nothing in them. Links are never followed. */
export async function sweepScratchFolder({
  scratchRoot,
  cutoff,
  isProtected,
  isStopped,
  onScan,
}: SweepOptions): Promise<Removal[]> {
  let scanned = 0;
  return (await prune('', 0)).removals;

  async function prune(folder: string, depth: number): Promise<Pruned> {
    const removals: Removal[] = [];
    const names = await readdir(join(scratchRoot, folder)).catch(() => undefined);
    // A repository that somebody works in has many files that nobody touches, and is of no use without them.
    if (names?.includes('.git') && (await isInUse(folder))) return { removals, isEmpty: false };
    let isEmpty = names !== undefined;
    for (const name of names ?? []) {
      if (isStopped()) return { removals, isEmpty: false };
      scanned += 1;
      if (scanned % ENTRIES_PER_TURN === 0) {
        onScan?.(scanned);
        await nextTurn();
      }
      const entry = await removeStale(folder === '' ? name : `${folder}/${name}`, depth + 1);
      // One by one: a call takes only so many arguments, and a folder may hold more files.
      for (const removal of entry.removals) removals.push(removal);
      isEmpty &&= entry.isEmpty;
    }
    return { removals, isEmpty };
  }

  /** Folders don't count: the sweep itself makes them look new. */
  async function isInUse(folder: string): Promise<boolean> {
    for (const name of await readdir(join(scratchRoot, folder)).catch(() => [])) {
      if (isStopped()) return true;
      const path = `${folder}/${name}`;
      const stats = await lstat(join(scratchRoot, path)).catch(() => undefined);
      if (stats && (stats.isDirectory() ? await isInUse(path) : lastTouched(stats) >= cutoff)) return true;
    }
    return false;
  }

  /** Answers `isEmpty` when the entry is gone. */
  async function removeStale(path: string, depth: number): Promise<Pruned> {
    const stays: Pruned = { removals: [], isEmpty: false };
    const absolute = join(scratchRoot, path);
    const stats = await lstat(absolute).catch(() => undefined);
    if (!stats || isProtected(path, stats.isDirectory())) return stays;
    if (!stats.isDirectory()) {
      const isGone = lastTouched(stats) < cutoff && (await succeeds(unlink(absolute)));
      return isGone ? { removals: [{ path, kind: 'file', entries: 1, bytes: stats.size }], isEmpty: true } : stays;
    }
    if (path === '.git' || path.endsWith('/.git') || depth > MAX_DEPTH) return stays;
    // Removing what is in it makes the folder look new, so its age was read before.
    const content = await prune(path, depth);
    const isGone = content.isEmpty && lastTouched(stats) < cutoff && !isStopped() && (await succeeds(rmdir(absolute)));
    if (!isGone) return { removals: content.removals, isEmpty: false };
    const sum = (count: (removal: Removal) => number) =>
      content.removals.reduce((total, removal) => total + count(removal), 0);
    return {
      removals: [
        { path, kind: 'directory', entries: sum(({ entries }) => entries) + 1, bytes: sum(({ bytes }) => bytes) },
      ],
      isEmpty: true,
    };
  }
}

/** What is unpacked, or copied with its times, is as old as the original. Only the second time tells when it came. */
const lastTouched = ({ mtimeMs, ctimeMs }: Stats): number => Math.max(mtimeMs, ctimeMs);
