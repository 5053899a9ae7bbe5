import { succeeds } from '../../lib/async/succeeds.ts';
import type { CheckpointFile, CheckpointSnapshot, TurnCheckpoint } from '../../lib/types/checkpoint.ts';
import type { SavedFile } from '../../lib/types/session.ts';
import { fileAt, isSameFile } from '../database/checkpoint-summary.ts';
import { type CheckpointBlobStore, DEFAULT_LIMITS } from '../git/change-tracking-service.ts';
import { describeContent, readEntry } from '../git/file-capture.ts';
import { readStatuses, rightsAt } from '../git/file-status.ts';
import type { CompleteTurnOptions } from './turn-checkpoints.ts';

/** Reads at once, as a tool is about to write there. Nothing where the file is too large or can't be read. */
export function readSaved(root: string, path: string): SavedFile | undefined {
  try {
    const read = readEntry(`${root}/${path}`, DEFAULT_LIMITS.maxFileBytes);
    return typeof read === 'object'
      ? { ...read, at: Date.now(), mode: rightsAt(readStatuses(root, [path]), 0) }
      : undefined;
  } catch {
    return undefined;
  }
}

/**
 * What a turn found, with what others had saved where it then wrote: an undo takes nothing of that. `lost` are the files of
 * which nobody has it any more.
 */
export async function withSaved(
  blobs: Pick<CheckpointBlobStore, 'put'>,
  { changes, lostVersions = [] }: Pick<TurnCheckpoint, 'changes' | 'lostVersions'>,
  found: CheckpointSnapshot,
  after: CheckpointSnapshot,
  { saved = new Map(), unsaved = [] }: Pick<CompleteTurnOptions, 'saved' | 'unsaved'> = {},
): Promise<{ found: CheckpointSnapshot; lost: ReadonlySet<string> }> {
  const lost = new Set([...lostVersions, ...unsaved]);
  if (saved.size === 0) return { found, lost };
  const files = { ...found.files };
  for (const [path, { content, at: _, isOlder, isFollowed: wasFollowed, isShared, ...kind }] of saved) {
    const known = fileAt(found, path);
    // With the turn's own words it comes back only where nothing else would tell of it.
    if (isShared && !isUnchanged(known, fileAt(after, path))) continue;
    // Where nothing is captured, the file would seem to be gone by now.
    const isFollowed = !known?.unkept && (wasFollowed ?? known ?? fileAt(after, path)) !== undefined;
    // What an earlier attempt of the turn had written there would stay.
    const isCredited = changes.some((change) => change.path === path);
    if (isOlder && (known || isCredited || !isFollowed)) continue;
    const file = { path, ...describeContent(content), ...kind };
    if (isFollowed && !isCredited && (await succeeds(blobs.put(file.hash, content)))) files[path] = file;
    else lost.add(path);
  }
  return { found: { ...found, files }, lost };
}

const isUnchanged = (before: CheckpointFile | undefined, after: CheckpointFile | undefined): boolean =>
  before === after || (before !== undefined && after !== undefined && isSameFile(before, after));
