import { basename, dirname } from 'node:path';
import type { CheckpointChange, CheckpointFile, CheckpointSnapshot } from '../../lib/types/checkpoint.ts';
import type { ChangeTrackingService } from '../git/change-tracking-service.ts';
import { arrivedAt, FILE, kindAt, sizeAt } from '../git/file-status.ts';
import { beganOnDisk } from './disk-clock.ts';
import { MAX_TEXT_BYTES, MOST_EDITED, textLines } from './moved-lines.ts';

type Project = Pick<ChangeTrackingService, 'scan' | 'describe' | 'readBlob' | 'readPath'>;

/** Of files that a turn has made and that are gone from their places, those that lie elsewhere in the project now. */
export async function movedSince(
  tracker: Project,
  before: CheckpointSnapshot,
  gone: readonly CheckpointFile[],
  changes: readonly CheckpointChange[],
): Promise<ReadonlySet<string>> {
  const sizes = new Set(gone.map(({ size }) => size).filter(Boolean));
  if (sizes.size === 0) return new Set();
  const { projectRoot } = before;
  const since = beganOnDisk(before);
  const { paths, statuses } = await tracker.scan(projectRoot);
  // An older file of the same content has nothing to do with it.
  const recent = new Map(
    paths.flatMap((path, index) =>
      kindAt(statuses, index) === FILE && arrivedAt(statuses, index) >= since ? [[path, sizeAt(statuses, index)]] : [],
    ),
  );
  const alike = [...recent].flatMap(([path, size]) => (sizes.has(size) ? path : []));
  const files = await tracker.describe(
    projectRoot,
    alike.map((path) => ({ path })),
  );
  // It may have made several alike.
  const own = new Map(changes.map(({ path, after }) => [path, after?.hash]));
  const places = new Map<string, number>();
  for (const file of files)
    if (typeof file === 'object' && own.get(file.path) !== file.hash)
      places.set(file.hash, (places.get(file.hash) ?? 0) + 1);
  const moved = gone.filter(({ hash }) => {
    const left = places.get(hash) ?? 0;
    places.set(hash, left - 1);
    return left > 0;
  });
  const found = new Set(moved.map(({ path }) => path));
  const hashes = new Set(gone.map(({ hash }) => hash));
  const copies = new Set(files.flatMap((file) => (typeof file === 'object' && hashes.has(file.hash) ? file.path : [])));
  const others = [...recent].flatMap(([path, size]) =>
    own.has(path) || copies.has(path) || size > MAX_TEXT_BYTES ? [] : path,
  );
  const lost = gone.filter(({ path, binary, size }) => !found.has(path) && !binary && size <= MAX_TEXT_BYTES);
  return found.union(await movedAndEdited(tracker, projectRoot, lost, others));
}

/**
 * Of files that changed since, as the turn left them, those that lie elsewhere while another text has their name: whoever numbers
 * chapters anew gives each the name of the next.
 */
export async function renamedSince(
  tracker: Project,
  before: CheckpointSnapshot,
  changed: readonly CheckpointFile[],
): Promise<ReadonlySet<string>> {
  const replaced: CheckpointFile[] = [];
  for (const file of changed.length > MOST_EDITED ? [] : changed) {
    if (file.binary || file.size > MAX_TEXT_BYTES) continue;
    const now = await tracker.readPath(before.projectRoot, file.path);
    const lines = textLines(await tracker.readBlob(file.hash));
    if (typeof now === 'object' && lines.intersection(textLines(now)).size < lines.size / 2) replaced.push(file);
  }
  return movedSince(tracker, before, replaced, []);
}

/** Whoever moves a file leaves it its name or its folder, and whoever edits it most of its lines. */
async function movedAndEdited(
  tracker: Project,
  projectRoot: string,
  gone: readonly CheckpointFile[],
  recent: readonly string[],
): Promise<Set<string>> {
  const names = new Set(gone.map(({ path }) => basename(path)));
  const folders = new Set(gone.map(({ path }) => dirname(path)));
  const near = recent.filter((path) => names.has(basename(path)) || folders.has(dirname(path)));
  const moved = new Set<string>();
  if (gone.length > MOST_EDITED || near.length > MOST_EDITED) return moved;
  const texts = new Map<string, Set<string>>();
  for (const path of near) {
    const content = await tracker.readPath(projectRoot, path);
    if (typeof content === 'object') texts.set(path, textLines(content));
  }
  for (const { path, hash } of gone) {
    const lines = textLines(await tracker.readBlob(hash));
    const [place] = [...texts].find(([, text]) => lines.intersection(text).size > lines.size / 2) ?? [];
    if (place !== undefined && texts.delete(place)) moved.add(path);
  }
  return moved;
}
