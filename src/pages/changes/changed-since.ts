/*
 * Finds the files of a turn that were changed after it, by comparing what is there now with the
 * sizes and hashes noted before and after the turn. Sizes are compared first, so a file is read
 * only when its size fits one of the two. The paths keep the order of the changes.
 */
import type { PageApi } from '../../lib/ipc/page-api.ts';
import type { CheckpointChangeSummary } from '../../lib/types/checkpoint.ts';
import { reach, type FilePlace, type Reach } from '../state/file-place.ts';

/**
 * How many files are asked about together. Each batch waits for the one before: 40 files go as 16,
 * 16 and 8.
 */
const AT_ONCE = 16;

/** The paths that are neither as a turn left them nor as it found them. What can't be told counts as untouched: undoing checks again. */
export async function changedSince(
  api: PageApi,
  place: FilePlace,
  changes: readonly CheckpointChangeSummary[],
): Promise<string[]> {
  const touched: string[] = [];
  const there = reach(api, place);
  for (let at = 0; at < changes.length; at += AT_ONCE) {
    const some = changes.slice(at, at + AT_ONCE);
    const answers = await Promise.all(some.map((change) => isTouched(there, change)));
    touched.push(...some.filter((_, index) => answers[index]).map(({ path }) => path));
  }
  return touched;
}

async function isTouched(
  { api, projectId, rest }: Reach,
  { path, beforeHash, beforeSize, afterHash, afterSize }: CheckpointChangeSummary,
): Promise<boolean> {
  const info = await api.invoke('projectFiles:getInfo', projectId, path, ...rest).catch(() => undefined);
  // A created file is rightly missing before the turn and a deleted one after it. Only a file that
  // existed on both sides must have been taken away since.
  if (!info) return beforeHash !== undefined && afterHash !== undefined;
  // Neither text can have this size, so there is no need to read the file.
  if (![beforeSize, afterSize].includes(info.size)) return true;
  const file = await api.invoke('projectFiles:read', projectId, path, ...rest).catch(() => null);
  return file !== null && file.revision !== beforeHash && file.revision !== afterHash;
}
