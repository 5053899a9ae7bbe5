/*
 * Sends scans of a project as differences and rebuilds them on the receiving side.
 * `fingerprintSince` numbers each new scan and compares it with the last one sent, provided the
 * reader names that one's version; otherwise it sends every file. `FingerprintReader` remembers
 * version and files per project path, asks with that version and applies the answer.
 */
import type { ProjectFingerprint } from '../../../lib/types/session.ts';
import { SingleFlight } from '../../../lib/single-flight.ts';
import { WorkSlices } from '../../git/project-listing.ts';
import type { CheckpointStore } from './checkpoint-store.ts';
import { assertId } from './checkpoint-summary.ts';

/** A scan of a project as the difference to an earlier one: all there is to send of a large project. */
export interface FingerprintDelta {
  /**
   * Counts up per project path, starting at 1; the reader sends it back as `known`.
   */
  version: number;
  projectRoot: string;
  capturedAt: number;
  /** Absent when the earlier scan is not known any more: every file comes along then. */
  base?: number;
  /** Paths and stamps by turns, parted by NUL. */
  changed: string;
  /**
   * Empty without a base, as the reader then starts from an empty map.
   */
  deleted: string[];
}

export interface SentScan {
  version: number;
  scan: ProjectFingerprint;
}

export async function fingerprintSince(
  store: CheckpointStore, projectId: string, projectPath: string, options: { reuseRecent?: boolean }, known?: number,
): Promise<FingerprintDelta> {
  assertId(projectId);
  const scan = await store.tracker(projectId).fingerprint(projectPath, options);
  const last = store.sentScans.get(projectPath);
  // The same scan object keeps its version, a new one gets the next: after version 3 comes 4. No
  // `await` separates reading `last` from storing the new entry, so concurrent calls can't give
  // two scans one number.
  const version = last?.scan === scan ? last.version : (last?.version ?? 0) + 1;
  store.sentScans.set(projectPath, { version, scan });
  // Only the latest scan is kept, so a reader that is further behind gets everything.
  const base = last?.version === known ? last : undefined;
  const changed: string[] = [];
  // Without a base each stamp is compared with undefined, and so every file is sent.
  for (const [path, stamp] of scan.files) if (base?.scan.files.get(path) !== stamp) changed.push(path, stamp);
  const deleted = base ? [...base.scan.files.keys()].filter(path => !scan.files.has(path)) : [];
  return { version, projectRoot: scan.projectRoot, capturedAt: scan.capturedAt, ...(base && { base: base.version }), changed: changed.join('\0'), deleted };
}

type ReadSince = (projectId: string, projectPath: string, options: { reuseRecent?: boolean }, known?: number) => Promise<FingerprintDelta>;

/** Puts the differences together where the scans are compared. */
export class FingerprintReader {
  readonly #readSince: ReadSince;
  readonly #known = new Map<string, { version: number; files: ProjectFingerprint['files'] }>();
  readonly #running = new SingleFlight<ProjectFingerprint>();

  constructor(readSince: ReadSince) {
    this.#readSince = readSince;
  }

  read(projectId: string, projectPath: string, options: { reuseRecent?: boolean } = {}): Promise<ProjectFingerprint> {
    return this.#running.run(projectPath, async () => {
      const known = this.#known.get(projectPath);
      const delta = await this.#readSince(projectId, projectPath, options, known?.version);
      // An answer without a base is complete; laid over the known files, it would keep deleted
      // ones alive.
      const files = await applyDelta(delta.base === undefined || !known ? new Map() : known.files, delta);
      this.#known.set(projectPath, { version: delta.version, files });
      return { projectRoot: delta.projectRoot, capturedAt: delta.capturedAt, files };
    });
  }
}

async function applyDelta(base: ProjectFingerprint['files'], { changed, deleted }: FingerprintDelta): Promise<ProjectFingerprint['files']> {
  // Unchanged scans share one map, so callers must not modify the files they receive.
  if (changed === '' && deleted.length === 0) return base;
  const files = new Map(base);
  const slices = new WorkSlices();
  // Splitting an empty string would give one empty field and thereby add a file without a name.
  const fields = changed === '' ? [] : changed.split('\0');
  for (let at = 0; at < fields.length; at += 2) {
    files.set(fields[at] ?? '', fields[at + 1] ?? '');
    // `at` advances by two, so the clock is checked once every 500 files.
    if (at % 1000 === 0 && slices.isOver()) await slices.pause();
  }
  for (const path of deleted) files.delete(path);
  return files;
}
