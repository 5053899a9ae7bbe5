import { linkSync, lstatSync, mkdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import type { CheckpointFile, CheckpointSnapshot } from '../../lib/types/checkpoint.ts';
import { fileAt } from '../database/checkpoint-summary.ts';
import type { StorageCheckpointBlobStore } from '../git/checkpoint-blob-store.ts';
import { signOf } from '../git/file-capture.ts';
import { readStatuses } from '../git/file-status.ts';

/** Whoever deletes more wants the room on the disk. */
const MOST_BYTES = 2 * 1024 ** 3;

/**
 * Files too large to be copied get a second name while a turn runs, which costs nothing: one that the turn deletes or replaces
 * is still there. One that is written in its place is not. Where the disk has no second names, or is another one, none is held.
 */
export class HeldFiles {
  readonly #blobs: StorageCheckpointBlobStore;
  readonly #files: CheckpointFile[];
  readonly #root: string;

  constructor(blobs: StorageCheckpointBlobStore, before: CheckpointSnapshot) {
    this.#blobs = blobs;
    this.#root = before.projectRoot;
    let room = MOST_BYTES;
    this.#files = (before.unkept ?? [])
      .flatMap(({ path, reason }) => (reason === 'large' ? (fileAt(before, path) ?? []) : []))
      .toSorted((one, other) => one.size - other.size)
      .filter(({ size }) => (room -= size) >= 0);
  }

  hold(): void {
    for (const { path, hash } of this.#files) {
      try {
        mkdirSync(this.#blobs.directoryPath(), { recursive: true });
        linkSync(join(this.#root, path), this.#blobs.placeAside(hash));
      } catch {
        // It is held already, or can't be.
      }
    }
  }

  /**
   * By their signs, those that are nowhere in the project any more and as they were. The others need no second name once the
   * last turn ends there.
   */
  release(after: CheckpointSnapshot, isLast: boolean): ReadonlySet<string> {
    const present = new Set((after.unkept ?? []).map(({ path }) => fileAt(after, path)?.hash));
    const kept = new Set<string>();
    for (const { hash } of this.#files) {
      const aside = this.#blobs.placeAside(hash);
      const isWhole = signOf(hash, readStatuses(this.#blobs.directoryPath(), [hash]), 0, 'large').hash === hash;
      if (isWhole && !present.has(hash)) kept.add(hash);
      // An earlier undo may have put it there, where it has no other name.
      else if (isLast && (lstatSync(aside, { throwIfNoEntry: false })?.nlink ?? 0) > 1) rmSync(aside, { force: true });
    }
    return kept;
  }
}
