/*
 * Carries out the storage worker's three requests: measuring the data root, clearing one area and
 * finding the path to show. `answerStorageRequest` picks the function by the request's kind, and
 * each takes the areas fresh from the disk. Clearing measures before and after deleting, so its
 * answer tells what really went. It touches only paths that resolve to themselves within the real
 * data root.
 */
import { lstat, mkdir, readdir, realpath, rm, truncate } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { errorText } from '../../lib/error-text.ts';
import type { StorageAreaId, StorageClearance, StorageFolder, StorageUsage } from '../../lib/types/storage-area.ts';
import { isInside } from '../base/contained-path.ts';
import { storageAreas } from './storage-areas.ts';
import { measurePaths, walk } from './storage-measure.ts';

/** What programs print that agents have left running. */
const RUNNING_LOGS = 'logs/agent-processes';

/** One outside the data root. */
export type OtherFolder = Omit<StorageFolder, 'bytes'>;

/** What the worker does, and what it answers. */
export interface StorageRequests {
  usage: { request: { root: string; others: readonly OtherFolder[] }; value: StorageUsage };
  clear: { request: { root: string; target: string }; value: StorageClearance };
  /** The path to show; nothing for an area that holds nothing yet. */
  reveal: { request: { root: string; area: string }; value: string | null };
}

/**
 * A union with one member for each kind, so a check of `kind` also settles the other fields.
 */
export type StorageRequest = {
  [Kind in keyof StorageRequests]: { kind: Kind } & StorageRequests[Kind]['request'];
}[keyof StorageRequests];

export function answerStorageRequest(
  request: StorageRequest,
): Promise<StorageRequests[keyof StorageRequests]['value']> {
  switch (request.kind) {
    case 'usage':
      return measureStorage(request.root, request.others);
    case 'clear':
      return clearArea(request.root, request.target);
    case 'reveal':
      return findArea(request.root, request.area);
  }
}

async function measureStorage(root: string, others: readonly OtherFolder[]): Promise<StorageUsage> {
  const areas = await storageAreas(root);
  // Only the areas' own paths are in here; all else inherits from its folder.
  // `speech/recordings/a` belongs to `recordings`, but `speech` has no entry, so
  // `speech/staging/b` stays with `app-data`, where the walk starts.
  const owners = new Map<string, StorageAreaId>(
    areas.flatMap(({ id, paths }) => paths.map((path) => [join(root, path), id] as const)),
  );
  const { total, byArea } = await walk<StorageAreaId>(
    [{ path: root, area: 'app-data' }],
    (path, inherited) => owners.get(path) ?? inherited,
  );
  // An area in which no file was found has no tally and gets a row with zeros.
  const rows = areas.map(({ id, label, detail, action, actionLabel }) => ({
    id,
    label,
    detail,
    action,
    actionLabel,
    ...(byArea.get(id) ?? { bytes: 0, files: 0 }),
  }));
  // The total covers the data root alone. Other folders are measured apart and listed only when
  // they hold something, while the root is listed even when empty. `clearing` is empty because
  // only the service knows what is being cleared.
  return {
    totalBytes: total.bytes,
    reclaimableBytes: rows.reduce((sum, { action, bytes }) => (action === 'delete' ? sum + bytes : sum), 0),
    areas: rows,
    folders: [
      { path: root, detail: 'All that you and your agents have made in the app.', bytes: total.bytes },
      ...(await Promise.all(
        others.map(async (other) => ({ ...other, bytes: (await measurePaths([other.path])).bytes })),
      )),
    ].filter(({ path, bytes }) => path === root || bytes > 0),
    measuredAt: Date.now(),
    clearing: [],
  };
}

async function clearArea(root: string, target: string): Promise<StorageClearance> {
  const area = (await storageAreas(root)).find(({ id }) => id === target);
  if (!area) throw new Error(`Unknown storage area: ${target}`);
  // Checked here as well as by the handlers, which let through each known area, also those without
  // `delete`.
  if (area.action !== 'delete') throw new Error(`Storage area cannot be cleared: ${target}`);
  const paths = await clearablePaths(root, area.paths);
  const folders: string[] = [];
  for (const path of paths) {
    // Noted before anything is deleted, since afterwards nobody could tell a folder from a file.
    if ((await lstat(path)).isDirectory()) folders.push(path);
  }
  const before = await measurePaths(paths);
  // A path that fails doesn't keep the others from being deleted; of several errors the last one
  // is told.
  let failure = '';
  for (const path of paths)
    await remove(path, join(await realpath(root), RUNNING_LOGS)).catch((error: unknown) => {
      failure = errorText(error);
    });
  // What could not be removed has freed nothing.
  const after = await measurePaths(paths);
  // Whoever writes there at the moment expects its folder.
  for (const folder of folders) await mkdir(folder, { recursive: true, mode: 0o700 });
  // Taken from both measurements: an emptied log of 50 bytes gives 50 freed and 0 removed, as the
  // file is still there. Files written meanwhile could make the difference negative, hence the
  // zero. An error is told only if files are left.
  return {
    target: area.id,
    freedBytes: Math.max(0, before.bytes - after.bytes),
    removedFiles: Math.max(0, before.files - after.files),
    ...(failure && after.files > 0 && { error: `Some of it could not be deleted: ${failure}` }),
  };
}

/** What lies in `running` is emptied: a file that is removed takes up its room until nobody writes it any more. */
async function remove(path: string, running: string): Promise<void> {
  const stats = await lstat(path);
  // Only files directly in the folder are emptied; a subfolder of it is removed whole.
  if (stats.isFile() && dirname(path) === running) return truncate(path);
  if (!stats.isDirectory() || !isInside(path, running))
    return rm(path, { recursive: true, force: true, maxRetries: 2 });
  // Gets here for `running` and the folders above it. Of `logs`, a day's folder is deleted whole,
  // while `agent-processes` is entered and its files are emptied.
  for (const name of await readdir(path)) await remove(join(path, name), running);
}

/** Those that exist and really lie in the data root: behind a link there may be anything. */
async function clearablePaths(root: string, relativePaths: readonly string[]): Promise<string[]> {
  // The root is resolved first, so it may itself lie behind a link: the comparison then finds only
  // links below it.
  const realRoot = await realpath(root);
  const paths = await Promise.all(
    relativePaths.map(async (relative) => {
      const path = join(realRoot, relative);
      // A missing path resolves to nothing and drops out. The root itself is refused, so an area
      // can't take the whole folder with it.
      return path !== realRoot && (await realpath(path).catch(() => undefined)) === path ? [path] : [];
    }),
  );
  return paths.flat();
}

/**
 * Gives the first of the area's paths that exists, in the order they are listed.
 */
async function findArea(root: string, id: string): Promise<string | null> {
  if (id === 'root') return root;
  const area = (await storageAreas(root)).find((candidate) => candidate.id === id);
  for (const relative of area?.paths ?? []) {
    const stats = await lstat(join(root, relative)).catch(() => undefined);
    // A link is passed over, and the next path gets its turn.
    if (stats && !stats.isSymbolicLink()) return join(root, relative);
  }
  // Also the answer for `app-data`, which has no paths, and for an id that no area has.
  return null;
}
