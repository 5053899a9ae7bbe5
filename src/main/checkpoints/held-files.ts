import { linkSync, lstatSync, mkdirSync, readdirSync, renameSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import type { CheckpointChange, CheckpointFile, CheckpointSnapshot } from '../../lib/types/checkpoint.ts';
import { fileAt } from '../database/checkpoint-summary.ts';
import type { StorageCheckpointBlobStore } from '../git/checkpoint-blob-store.ts';
import { isAsNamed } from '../git/file-capture.ts';
import { statusOf } from '../git/file-status.ts';

// Files too large to be copied get a second name while a turn runs, which costs nothing: one that the turn deletes or replaces
// is still there. One that is written in its place is not. Where the disk has no second names, or is another one, none is held.

/** Whoever deletes more wants the room on the disk. */
const MOST_BYTES = 2 * 1024 ** 3;

/** When no other turn runs. Answers whether the status of a file may have changed by it. */
export function holdLargeFiles(blobs: StorageCheckpointBlobStore, before: CheckpointSnapshot): boolean {
  let isAnyTouched = letGo(blobs);
  let room = MOST_BYTES;
  const files = (before.unkept ?? [])
    .flatMap(({ path, reason }) => (reason === 'large' ? (fileAt(before, path) ?? []) : []))
    .toSorted((one, other) => one.size - other.size)
    .filter(({ size }) => (room -= size) >= 0);
  for (const { path, hash } of files) {
    try {
      mkdirSync(folderOf(blobs), { recursive: true });
      linkSync(join(before.projectRoot, path), join(folderOf(blobs), hash));
      isAnyTouched = true;
    } catch {
      // It is held already, or can't be.
    }
  }
  return isAnyTouched;
}

/** Whether a large file that is known by this sign can be had again, as it was. */
export function isHeld(blobs: StorageCheckpointBlobStore, hash: string): boolean {
  return isAsNamed(folderOf(blobs), hash) || isAsNamed(blobs.directoryPath(), hash);
}

/** Whether a large file that the turn found comes back if a new one takes its place now, or else if it is written there. */
export function wouldComeBack(
  blobs: StorageCheckpointBlobStore,
  { path, hash }: CheckpointFile,
  folder: string,
  isReplaced: boolean,
): boolean {
  if (!isHeld(blobs, hash)) return false;
  const [held, now] = [join(folderOf(blobs), hash), join(folder, path)].map(statusOf);
  return isReplaced || held?.ino !== now?.ino;
}

/** Keeps what an undo needs. */
export function keepHeld(blobs: StorageCheckpointBlobStore, changes: readonly CheckpointChange[]): void {
  for (const { before } of changes)
    if (before?.unkept === 'large' && isAsNamed(folderOf(blobs), before.hash))
      renameSync(join(folderOf(blobs), before.hash), blobs.placeAside(before.hash));
}

/**
 * When no turn needs them any more. In a repository, what is still in the project and as it was may keep its second name: git
 * reads a file again that gains or loses one.
 */
export function letGo(blobs: StorageCheckpointBlobStore, everything = false): boolean {
  const folder = folderOf(blobs);
  let isAny = false;
  try {
    for (const name of readdirSync(folder)) {
      const path = join(folder, name);
      if (!everything && lstatSync(path).nlink > 1 && isAsNamed(folder, name)) continue;
      rmSync(path);
      isAny = true;
    }
  } catch {
    // Nothing was ever held, or the next turn lets go of it.
  }
  return isAny;
}

const folderOf = (blobs: StorageCheckpointBlobStore): string => join(blobs.directoryPath(), 'held');
