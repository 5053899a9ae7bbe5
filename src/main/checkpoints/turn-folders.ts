import { lstatSync } from 'node:fs';
import { join } from 'node:path';
import type { CheckpointChange, CheckpointSnapshot } from '../../lib/types/checkpoint.ts';
import { folderAround, foldersOf, isFolderPath } from '../database/checkpoint-summary.ts';
import { FOLDER, kindAt, readStatuses } from '../git/file-status.ts';
import { submodulesAmong } from '../git/project-listing.ts';
import { beganOnDisk } from './disk-clock.ts';

/** The folders that a turn has made or that went with what it deleted. None of them is listed: they follow their files. */
export function changedFolders(before: CheckpointSnapshot, changes: readonly CheckpointChange[]): string[] {
  const made = new Set<string>();
  const gone = new Set<string>();
  for (const { path, kind } of changes) {
    const folders = kind === 'created' ? made : kind === 'deleted' ? gone : undefined;
    for (
      let folder = folderAround(path);
      folder !== '' && folders?.has(folder) === false;
      folder = folderAround(folder)
    )
      folders.add(folder);
  }
  const created = made.size > 0 ? made.difference(foldersOf(before)) : made;
  const deleted = [...gone];
  const statuses = readStatuses(before.projectRoot, deleted);
  return [...created, ...deleted.filter((_, index) => kindAt(statuses, index) !== FOLDER)].toSorted();
}

/** Whether an empty folder that seems to be new is older than the turn: only what builds make had been in it. */
export function isOlderFolder(before: CheckpointSnapshot, { path, kind }: CheckpointChange): boolean {
  if (kind !== 'created' || !isFolderPath(path)) return false;
  const bornAt = lstatSync(join(before.projectRoot, path), { throwIfNoEntry: false })?.birthtimeMs;
  // Some disks don't know.
  return Boolean(bornAt) && Number(bornAt) < beganOnDisk(before);
}

/**
 * Without the empty folders of submodules that came or went with the branch. To remove one would take it out of the next commit, as
 * it would to leave one away that somebody has deleted.
 */
export async function withoutSubmodules(
  { projectRoot, git }: CheckpointSnapshot,
  changes: CheckpointChange[],
): Promise<CheckpointChange[]> {
  const folders = changes.filter(({ path }) => isFolderPath(path)).map(({ path }) => path);
  if (!git) return changes;
  const now = await submodulesAmong(projectRoot, folders);
  const before = git.head ? await submodulesAmong(projectRoot, folders, git.head) : now;
  return changes.filter(({ path, kind }) => (kind === 'deleted' ? now.has(path) || !before.has(path) : !now.has(path)));
}
