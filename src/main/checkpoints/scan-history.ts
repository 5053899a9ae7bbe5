import { compareText } from '../../lib/compare-text.ts';
import type { ProjectFingerprint } from '../../lib/types/session.ts';
import { CheckpointSafetyError, stampAt } from '../git/change-tracking-service.ts';
import type { FileScan } from '../git/change-tracking-service.ts';
import type { CheckpointStore } from './checkpoint-store.ts';
import { assertId } from '../database/checkpoint-summary.ts';

type Stamps = [before: string | undefined, after: string | undefined];
type StampChange = [path: string, ...Stamps];

/** What a scan found changed since the one before: all that leaves its thread of a large project. */
export interface ScanDelta {
  version: number;
  projectRoot: string;
  capturedAt: number;
  changes: StampChange[];
}

export interface SentScan {
  delta: ScanDelta;
  scan: FileScan;
}

/** More changes than this are forgotten, the oldest first. */
const MAX_KEPT_CHANGES = 500_000;

export async function scanProject(
  store: CheckpointStore,
  projectId: string,
  projectPath: string,
  options?: { reuseRecent?: boolean },
): Promise<ScanDelta> {
  assertId(projectId);
  const scan = await store.tracker(projectId).scan(projectPath, options);
  const last = store.sentScans.get(projectPath);
  if (last?.scan === scan) return last.delta;
  const { projectRoot, capturedAt } = scan;
  // Versions also tell the scans of this thread from those of one that failed.
  const delta = {
    version: last ? last.delta.version + 1 : capturedAt * 1000,
    projectRoot,
    capturedAt,
    changes: last ? changesBetween(last.scan, scan) : [],
  };
  store.sentScans.set(projectPath, { scan, delta });
  return delta;
}

function changesBetween(before: FileScan, after: FileScan): StampChange[] {
  const changes: StampChange[] = [];
  const compare = (path: string, earlier: number, later: number) => {
    const stamps = [stampAt(before.statuses, earlier), stampAt(after.statuses, later)] as const;
    if (stamps[0] !== stamps[1]) changes.push([path, ...stamps]);
  };
  if (before.paths === after.paths) {
    const fields = after.statuses.length / Math.max(after.paths.length, 1);
    for (const [index, path] of after.paths.entries()) {
      let at = index * fields;
      while (at < (index + 1) * fields && before.statuses[at] === after.statuses[at]) at += 1;
      if (at < (index + 1) * fields) compare(path, index, index);
    }
    return changes;
  }
  const places = new Map(before.paths.map((path, index) => [path, index]));
  for (const [index, path] of after.paths.entries()) {
    compare(path, places.get(path) ?? before.paths.length, index);
    places.delete(path);
  }
  for (const [path, index] of places) compare(path, index, after.paths.length);
  return changes;
}

/** Puts the changes together where scans are compared. */
export class ScanHistory {
  readonly #deltas = new Map<string, ScanDelta[]>();

  add(delta: ScanDelta): ProjectFingerprint {
    const { projectRoot, capturedAt, version, changes } = delta;
    const deltas = this.#deltas.get(projectRoot) ?? [];
    if (!deltas.some((known) => known.version === version)) deltas.push(delta);
    deltas.sort((left, right) => left.version - right.version);
    for (
      let kept = deltas.reduce((sum, known) => sum + known.changes.length, 0);
      kept > MAX_KEPT_CHANGES && deltas.length > 1;
    )
      kept -= deltas.shift()?.changes.length ?? 0;
    this.#deltas.set(projectRoot, deltas);
    return { projectRoot, capturedAt, version, files: new Map(changes.map(([path, , stamp]) => [path, stamp ?? ''])) };
  }

  diff(before: ProjectFingerprint, after: ProjectFingerprint): string[] {
    return [...this.#between(before, after).keys()].toSorted(compareText);
  }

  /** The files that went from one place to another: by the new place, the old one. */
  moves(before: ProjectFingerprint, after: ProjectFingerprint): Map<string, string> {
    const changed = this.#between(before, after);
    const places = new Map(Array.from(changed, ([path, [earlier]]) => [fileOf(earlier), path]));
    places.delete('');
    const cameFrom = (path: string) => places.get(fileOf(changed.get(path)?.[1]));
    // Another may have been moved to its place, as where chapters are numbered anew. An editor's backup leaves a new file there.
    const isFree = (path: string) => !changed.get(path)?.[1] || (cameFrom(path) ?? path) !== path;
    return new Map(
      [...changed.keys()].flatMap((path) => {
        const from = cameFrom(path);
        return from !== undefined && from !== path && isFree(from) ? [[path, from]] : [];
      }),
    );
  }

  /** The first and the last stamp of each path where they differ. */
  #between(before: ProjectFingerprint, after: ProjectFingerprint): Map<string, Stamps> {
    if (before.projectRoot !== after.projectRoot)
      throw new CheckpointSafetyError('Cannot compare fingerprints from different project roots');
    const deltas = this.#deltas.get(after.projectRoot) ?? [];
    const start = deltas.findIndex(({ version }) => version === before.version);
    const end = deltas.findIndex(({ version }) => version === after.version);
    const between = deltas.slice(start + 1, end + 1);
    if (
      start === -1 ||
      end < start ||
      between.some(({ version }, index) => version !== (before.version ?? 0) + index + 1)
    ) {
      throw new Error('The earlier state of the project is not known any more');
    }
    const first = new Map<string, string | undefined>();
    const last = new Map<string, string | undefined>();
    for (const [path, earlier, later] of between.flatMap(({ changes }) => changes)) {
      if (!first.has(path)) first.set(path, earlier);
      last.set(path, later);
    }
    return new Map(
      [...last].flatMap(([path, later]) => {
        const earlier = first.get(path);
        return earlier === later ? [] : [[path, [earlier, later]]];
      }),
    );
  }
}

/** A stamp without the time of the status, which a move changes. Nothing for a folder. */
const fileOf = (stamp = ''): string => stamp.slice(0, Math.max(stamp.lastIndexOf(':'), 0));
