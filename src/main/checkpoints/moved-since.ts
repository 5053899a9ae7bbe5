import type { CheckpointChange, CheckpointFile, CheckpointSnapshot } from '../../lib/types/checkpoint.ts';
import type { ChangeTrackingService } from '../git/change-tracking-service.ts';
import { arrivedAt, FILE, kindAt, sizeAt } from '../git/file-status.ts';

/** The file system's clock lags behind. */
const CLOCK_STEP_MS = 20;

/** Of files that a turn has made and that are gone from their places, those that lie elsewhere in the project now. */
export async function movedSince(
  tracker: Pick<ChangeTrackingService, 'scan' | 'describe'>,
  { projectRoot, createdAt }: CheckpointSnapshot,
  gone: readonly CheckpointFile[],
  changes: readonly CheckpointChange[],
): Promise<ReadonlySet<string>> {
  const sizes = new Set(gone.map(({ size }) => size).filter(Boolean));
  if (sizes.size === 0) return new Set();
  const { paths, statuses } = await tracker.scan(projectRoot);
  // An older file of the same content has nothing to do with it.
  const alike = paths.filter(
    (_, index) =>
      kindAt(statuses, index) === FILE &&
      sizes.has(sizeAt(statuses, index)) &&
      arrivedAt(statuses, index) >= createdAt - CLOCK_STEP_MS,
  );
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
  return new Set(moved.map(({ path }) => path));
}
