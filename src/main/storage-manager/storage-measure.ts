/*
 * Adds up the sizes of files on the disk, per area and in total. `walk` takes folders from a
 * shared list, several at a time, and each folder read puts its subfolders on that list with the
 * area they belong to. `measurePaths` sizes loose files itself and leaves the folders to `walk`.
 */
import { lstat, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { mapConcurrent } from '../../lib/async/work-queue.ts';

const FOLDERS_AT_ONCE = 8;
const FILES_AT_ONCE = 32;

export interface Tally {
  bytes: number;
  files: number;
}

export interface Walk<Area> {
  total: Tally;
  byArea: Map<Area, Tally>;
}

export interface StartFolder<Area> {
  path: string;
  area: Area;
}

/**
 * Sizes every regular file below the folders. `areaOf` names the area of a file or folder from its path and its folder's area.
 * Links are neither followed nor counted, and what can't be read is left out.
 */
export async function walk<Area>(
  starts: readonly StartFolder<Area>[],
  areaOf: (path: string, inherited: Area) => Area,
): Promise<Walk<Area>> {
  // A copy, because the list is used up while the caller's own must stay as it is.
  const folders = [...starts];
  const result: Walk<Area> = { total: { bytes: 0, files: 0 }, byArea: new Map() };
  const count = (area: Area, bytes: number): void => {
    // Nothing is awaited in here, so folders that are read side by side can't overwrite each
    // other's sums.
    const tally = result.byArea.get(area) ?? { bytes: 0, files: 0 };
    result.byArea.set(area, tally);
    for (const each of [tally, result.total]) {
      each.bytes += bytes;
      each.files += 1;
    }
  };
  let reading = 0;
  await new Promise<void>((resolve, reject) => {
    const next = (): void => {
      while (reading < FOLDERS_AT_ONCE) {
        // Takes the newest folder first, which goes deep before wide and keeps the list short.
        const folder = folders.pop();
        if (!folder) break;
        reading += 1;
        // A folder counts as being read until its subfolders are on the list, so the walk can't
        // end while some are still to come.
        readFolder(folder).then(() => {
          reading -= 1;
          next();
        }, reject);
      }
      // With nothing being read, the loop above can only have stopped at an empty list: all is
      // done. This also ends a walk without start folders.
      if (reading === 0) resolve();
    };
    next();
  });
  return result;

  async function readFolder({ path, area }: StartFolder<Area>): Promise<void> {
    const entries = await readdir(path, { withFileTypes: true }).catch(() => []);
    for (const entry of entries) {
      const child = join(path, entry.name);
      // The area is settled on the way down: `areaOf` gets the folder's own area and hands it on
      // unless the child has another.
      if (entry.isDirectory()) folders.push({ path: child, area: areaOf(child, area) });
    }
    await mapConcurrent(
      entries.filter((entry) => entry.isFile()),
      FILES_AT_ONCE,
      async ({ name }) => {
        const file = join(path, name);
        // Looked at again, as the file may have been deleted or replaced by a link since the
        // folder was read.
        const stats = await lstat(file).catch(() => undefined);
        if (stats?.isFile()) count(areaOf(file, area), stats.size);
      },
    );
  }
}

/** Each path may be a file or a folder, or be missing. */
export async function measurePaths(paths: readonly string[]): Promise<Tally> {
  const tally: Tally = { bytes: 0, files: 0 };
  const folders: StartFolder<null>[] = [];
  for (const path of paths) {
    const stats = await lstat(path).catch(() => undefined);
    if (stats?.isDirectory()) folders.push({ path, area: null });
    // What is missing, a link or something else than a file is passed over, and a folder waits for
    // the walk below.
    if (!stats?.isFile()) continue;
    tally.bytes += stats.size;
    tally.files += 1;
  }
  const { total } = await walk(folders, () => null);
  return { bytes: tally.bytes + total.bytes, files: tally.files + total.files };
}
