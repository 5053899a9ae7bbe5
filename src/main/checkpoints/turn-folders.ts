import type { CheckpointChange, CheckpointSnapshot } from '../../lib/types/checkpoint.ts';
import { FOLDER, kindAt, readStatuses } from '../git/file-status.ts';

/** The folders that a turn has made or that went with what it deleted. None of them is listed: they follow their files. */
export function changedFolders(
  { projectRoot, files }: CheckpointSnapshot,
  changes: readonly CheckpointChange[],
): string[] {
  const made = new Set<string>();
  const gone = new Set<string>();
  for (const { path, kind } of changes) {
    const folders = kind === 'created' ? made : kind === 'deleted' ? gone : undefined;
    for (let folder = folderOf(path); folder !== '' && folders?.has(folder) === false; folder = folderOf(folder))
      folders.add(folder);
  }
  let last = '';
  for (const path in files) {
    if (made.size === 0) break;
    const parent = folderOf(path);
    if (parent === last) continue;
    last = parent;
    for (let folder = parent; folder !== ''; folder = folderOf(folder)) made.delete(folder);
    made.delete(path);
  }
  const deleted = [...gone];
  const statuses = readStatuses(projectRoot, deleted);
  return [...made, ...deleted.filter((_, index) => kindAt(statuses, index) !== FOLDER)].toSorted();
}

/** Ends in `/`; empty for the root. */
function folderOf(path: string): string {
  return path.slice(0, path.lastIndexOf('/', path.length - 2) + 1);
}
