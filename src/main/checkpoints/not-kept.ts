import { lstatSync } from 'node:fs';
import { join } from 'node:path';
import type { CheckpointChange, CheckpointSnapshot, NotKept } from '../../lib/types/checkpoint.ts';
import { isFolderPath } from '../database/checkpoint-summary.ts';

/** The file system's clock lags behind. */
const CLOCK_STEP_MS = 20;

/**
 * What of a file or folder no undo of the running turn brings back, should it go or be overwritten now. Left out is what builds
 * make again. The path is relative to the project; outside of it, Undo brings back nothing.
 */
export function lostWithoutUndo({ unkept = [] }: CheckpointSnapshot, path: string): Omit<NotKept, 'kind'>[] {
  if (/^\.\.(?:\/|$)/.test(path)) return [{ path, reason: 'limit' }];
  const place = isFolderPath(path) ? path : `${path}/`;
  return unkept.filter(
    (entry) =>
      entry.reason !== 'made' &&
      (path === '' ||
        entry.path === path ||
        entry.path.startsWith(place) ||
        (isFolderPath(entry.path) && place.startsWith(entry.path))),
  );
}

/** Files that the turn's tools wrote in folders of which nothing is kept, such as one with installed packages. */
export function writtenUnseen(
  { projectRoot, createdAt, unkept = [] }: CheckpointSnapshot,
  paths: Iterable<string>,
): NotKept[] {
  const folders = unkept.filter(({ path }) => isFolderPath(path));
  return [...paths].flatMap((path): NotKept[] => {
    const folder = folders.find((each) => path.startsWith(each.path));
    if (!folder) return [];
    try {
      const status = lstatSync(join(projectRoot, path), { throwIfNoEntry: false });
      const isChanged = !status || Math.max(status.mtimeMs, status.ctimeMs) >= createdAt - CLOCK_STEP_MS;
      return isChanged ? [{ path, reason: folder.reason, kind: status ? 'modified' : 'deleted' }] : [];
    } catch {
      // Nobody may look, or nothing can have such a name.
      return [];
    }
  });
}

/** Parts what an undo can take back from the rest. What was moved is still there, though nobody has a copy. */
export function partKept(
  changes: readonly CheckpointChange[],
  unavailable: readonly string[] | undefined,
  isHeld: (hash: string) => boolean,
): { kept: CheckpointChange[]; notKept: NotKept[] } {
  const moved = new Set(changes.flatMap(({ before, after }) => (!before && after?.unkept ? after.hash : [])));
  const missing = new Set(unavailable);
  const kept: CheckpointChange[] = [];
  const notKept: NotKept[] = [];
  for (const change of changes) {
    const { path, kind, before, after } = change;
    const { unkept: reason = missing.has(path) ? 'limit' : undefined, size = 0 } = before ?? {};
    if (reason && before && !(kind === 'deleted' && moved.has(before.hash)) && !isHeld(before.hash))
      notKept.push({ path, kind, reason, ...(size > 0 && { size }) });
    else if (!before && after?.unkept && isFolderPath(path)) notKept.push({ path, kind, reason: after.unkept });
    else kept.push(change);
  }
  return { kept, notKept };
}
