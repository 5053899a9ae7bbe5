import { lstat, realpath, rm } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';
import { SingleFlight } from '../../lib/async/single-flight.ts';
import { succeeds } from '../../lib/async/succeeds.ts';
import { mapConcurrent } from '../../lib/async/work-queue.ts';
import { isMissing } from '../../lib/error-code.ts';
import type {
  CheckpointChange,
  CheckpointFile,
  CheckpointGitState,
  CheckpointSnapshot,
} from '../../lib/types/checkpoint.ts';
import type { ProjectFingerprint } from '../../lib/types/session.ts';
import { comparePaths, diffCheckpointFiles } from '../database/checkpoint-summary.ts';
import { removeAbandonedWrites } from '../base/abandoned-writes.ts';
import { isInside } from '../base/contained-path.ts';
import { CheckpointLimitError, CheckpointSafetyError } from './checkpoint-errors.ts';
import { describeContent, readRegularFile } from './file-capture.ts';
import type { Capture } from './file-capture.ts';
import type { FileScanPool } from './file-scan-pool.ts';
import { ABSENT, CLOSED, FILE, FOLDER, readStatuses, STATUS_FIELDS } from './file-status.ts';
import { alignLists, withMissing } from './list-alignment.ts';
import { excludedTest, GIT_OUTPUT_BYTES, ProjectRepositories, walkProject, WorkSlices } from './project-listing.ts';
import type { GitListingOptions, ProjectListing } from './project-listing.ts';
import { assertReplaceable, removeFile, resolveTrackedPath, stageFile, type StagedFile } from './project-restore.ts';

export { CheckpointSafetyError } from './checkpoint-errors.ts';

/** Keeps file contents under the SHA-256 of their bytes. */
export interface CheckpointBlobStore {
  put(hash: string, content: Uint8Array): Promise<void>;
  get(hash: string): Promise<Uint8Array | undefined>;
  /** Changes whenever blobs may have been deleted. */
  revision?(): Promise<string>;
  /** Reads files and keeps their contents where that is quicker than to put them one by one. */
  capture?(root: string, paths: readonly string[], maxBytes: number): Promise<Capture[]>;
}

export interface CheckpointLimits {
  /** Files in one snapshot. */
  maxFiles: number;
  /** A larger file is left out. */
  maxFileBytes: number;
  maxTotalBytes: number;
}

export const DEFAULT_LIMITS: CheckpointLimits = {
  maxFiles: 10_000,
  maxFileBytes: 16 * 1024 * 1024,
  maxTotalBytes: 256 * 1024 * 1024,
};

/** Folders that are never captured, at any depth. */
export const EXCLUDED_DIRECTORY_NAMES: readonly string[] = [
  '.git',
  '.tdl',
  'node_modules',
  'out',
  'dist',
  'build',
  '.svelte-kit',
  '.reroruv',
  '.reroruv-temp',
  'reroruv-temp',
];

export interface ChangeTrackingOptions {
  limits?: Partial<CheckpointLimits>;
  excludedDirectoryNames?: readonly string[];
  pool?: Pick<FileScanPool, 'statuses'>;
  /** What an earlier run knew. */
  known?: KnownFiles | undefined;
}

export interface SnapshotOptions {
  /** Notes the commit and the status, and lets git say which files belong to the project. */
  includeGitMetadata?: boolean;
  /** An earlier snapshot this one is compared with: its files are looked at even if they are ignored by now. */
  since?: CheckpointSnapshot;
  /** For no turn yet. */
  isAhead?: boolean;
}

/** What the last capture of a project read: files with the same status as then are not read again. */
export interface KnownFiles {
  root: string;
  /** Of the blobs, while all of the contents were stored. */
  revision: string | undefined;
  paths: readonly string[];
  /** As `readStatuses` gives them. */
  statuses: Float64Array;
  /** The file at each path, when there is one and its content is stored. */
  known: (CheckpointFile | undefined)[];
}

interface Captured extends Omit<KnownFiles, 'revision'> {
  /** Absent when only an earlier run of the app captured the project. */
  files?: Record<string, CheckpointFile>;
  skipped: string[];
  unavailable: string[];
  folders: string[];
}

/** The statuses of a project's files at one moment. */
export interface FileScan {
  projectRoot: string;
  capturedAt: number;
  paths: readonly string[];
  statuses: Float64Array;
}

/** The user may yet move what they hold into the vault, so nothing copies them before a turn needs it. */
const SECRETS = /(?:^|\/)\.env(?:\.[^/]*)?$/;
const SNAPSHOT_CONCURRENCY = 32;
const FINGERPRINT_REUSE_MS = 500;
const MAX_CAPTURES = 4;
/** A file that changed so shortly before it was read may change again and show the same times. */
const CLOCK_STEP_MS = 20;

/** How a restore tells of itself. */
export interface RestoreProgress {
  /** Awaited before the first file changes. */
  begin(): Promise<void>;
  restored(path: string): void;
}

/** Whether a path lies in, or is, something that is never captured. */
export const isExcludedRelativePath = excludedTest(EXCLUDED_DIRECTORY_NAMES);

/** Captures the files of one folder, compares captures, and puts chosen files back. */
export class ChangeTrackingService {
  readonly #blobs: CheckpointBlobStore;
  readonly #limits: CheckpointLimits;
  readonly #excludedNames: ReadonlySet<string>;
  readonly #isExcluded: (path: string) => boolean;
  readonly #gitListing: GitListingOptions;
  readonly #readStatuses: (root: string, paths: readonly string[]) => Float64Array | Promise<Float64Array>;
  readonly #repositories = new ProjectRepositories();
  readonly #scans = new SingleFlight<FileScan>();
  readonly #recentScans = new Map<string, FileScan>();
  /** By folder, the one used last at the end: a project's threads may work in several checkouts of it. */
  readonly #captures = new Map<string, Captured>();
  #revision: string | undefined;
  #fileCount = 0;

  constructor(
    blobs: CheckpointBlobStore,
    { limits, excludedDirectoryNames = [], pool, known }: ChangeTrackingOptions = {},
  ) {
    this.#blobs = blobs;
    this.#limits = { ...DEFAULT_LIMITS, ...limits };
    if (Object.values(this.#limits).some((limit) => !Number.isSafeInteger(limit) || limit < 1)) {
      throw new CheckpointLimitError('Checkpoint limits must be positive safe integers');
    }
    this.#excludedNames = new Set([...EXCLUDED_DIRECTORY_NAMES, ...excludedDirectoryNames]);
    this.#isExcluded = excludedTest(this.#excludedNames);
    // As many bytes for each file as the usual bound leaves for the usual number of files.
    const maxBytes = Math.max(1, Math.ceil(this.#limits.maxFiles / DEFAULT_LIMITS.maxFiles)) * GIT_OUTPUT_BYTES;
    this.#gitListing = { isExcluded: this.#isExcluded, maxBytes };
    if (known) {
      this.#revision = known.revision;
      this.#captures.set(known.root, { ...known, skipped: [], unavailable: [], folders: [] });
    }
    this.#readStatuses = (root, paths) => pool?.statuses(root, paths) ?? readStatuses(root, paths);
  }

  async snapshot(
    projectPath: string,
    { includeGitMetadata = false, since, isAhead = false }: SnapshotOptions = {},
  ): Promise<CheckpointSnapshot> {
    const projectRoot = await resolveProjectRoot(projectPath);
    await this.#forgetWhatMayBeGone();
    const last = this.#captures.get(projectRoot);
    const readGit = async () => {
      const git = includeGitMetadata ? await this.#repositories.metadataOf(projectRoot, this.#gitListing) : undefined;
      // Nobody could tell later whether a file that is ignored now had existed.
      const isTold = git !== undefined && (since !== undefined || git.ignored !== undefined);
      return { git, listing: await this.#list(projectRoot, isTold, git?.paths) };
    };
    const [{ git, listing }, early] = await Promise.all([
      readGit(),
      // While git works: most files are still there.
      last && this.#readStatuses(projectRoot, last.paths),
    ]);
    const candidates = align(listing.paths, last, since);
    const captured = await this.#capture(
      projectRoot,
      candidates,
      await this.#completeStatuses(projectRoot, candidates, early),
      isAhead,
    );
    // Whoever wants to know what changes from now on need not look again.
    if (!since) this.#noteScan(projectPath, { ...captured, projectRoot, capturedAt: Date.now() });
    const uncovered = [
      ...listing.uncovered,
      ...(git?.ignored?.filter((path) => !this.#isExcluded(path)) ?? []),
      ...captured.folders,
    ];
    return {
      id: crypto.randomUUID(),
      projectRoot,
      createdAt: Date.now(),
      files: captured.files,
      ...(captured.skipped.length > 0 && { skippedFiles: captured.skipped.toSorted(comparePaths) }),
      ...(captured.unavailable.length > 0 && { unavailableFiles: captured.unavailable.toSorted(comparePaths) }),
      ...(uncovered.length > 0 && { uncoveredPaths: uncovered }),
      ...(git && { git: git.state }),
    };
  }

  /**
   * Reads a folder that was not captured yet, or not since its blobs were pruned: its next snapshot then goes fast. Answers
   * the files where it read them.
   */
  async prepare(projectPath: string, options: SnapshotOptions): Promise<CheckpointSnapshot['files'] | undefined> {
    await this.#forgetWhatMayBeGone();
    if (this.#captures.has(await resolveProjectRoot(projectPath))) return undefined;
    return (await this.snapshot(projectPath, { ...options, isAhead: true })).files;
  }

  async repositoryState(projectPath: string): Promise<CheckpointGitState | undefined> {
    return (await this.#repositories.metadataOf(await resolveProjectRoot(projectPath), this.#gitListing))?.state;
  }

  /** How many files the folder that was listed last has, as far as that is known. */
  get fileCount(): number {
    return this.#fileCount;
  }

  knownFiles(): KnownFiles | undefined {
    const last = [...this.#captures.values()].at(-1);
    return last && { ...last, revision: this.#revision };
  }

  /** Whether blobs may have been deleted since the last snapshot. */
  async mayMissBlobs(): Promise<boolean> {
    return (await this.#blobs.revision?.()) !== this.#revision;
  }

  /** The status of every file, without its content. */
  async fingerprint(projectPath: string, options?: { reuseRecent?: boolean }): Promise<ProjectFingerprint> {
    return toFingerprint(await this.scan(projectPath, options));
  }

  /**
   * What a fingerprint is made of, which is quicker to compare when there are many files. It shows all that was done before it
   * was asked for, unless a recent one will do.
   */
  scan(projectPath: string, { reuseRecent = false }: { reuseRecent?: boolean } = {}): Promise<FileScan> {
    const look = () => this.#scan(projectPath);
    if (!reuseRecent) return this.#scans.runAnew(projectPath, look);
    const recent = this.#scans.has(projectPath) ? undefined : this.#recentScans.get(projectPath);
    return recent && Date.now() - recent.capturedAt <= FINGERPRINT_REUSE_MS
      ? Promise.resolve(recent)
      : this.#scans.run(projectPath, look);
  }

  /** The paths that were created, changed or deleted between two scans. */
  diffFingerprints(before: ProjectFingerprint, after: ProjectFingerprint): string[] {
    if (before.projectRoot !== after.projectRoot)
      throw new CheckpointSafetyError('Cannot compare fingerprints from different project roots');
    const changed: string[] = [];
    for (const [path, stamp] of before.files) if (after.files.get(path) !== stamp) changed.push(path);
    for (const path of after.files.keys()) if (!before.files.has(path)) changed.push(path);
    return changed.toSorted(comparePaths);
  }

  /** One file as it is now, also when it is ignored; nothing when it is gone, a link or too large. */
  async capturePath(projectPath: string, path: string): Promise<CheckpointFile | undefined> {
    if (isExcludedRelativePath(path)) return undefined;
    const { root, kind } = await this.#locate(projectPath, path);
    const [capture = 'absent'] = kind === 'file' ? await this.#read(root, [path]) : [];
    return typeof capture === 'string'
      ? undefined
      : { path, hash: capture.hash, size: capture.size, binary: capture.binary };
  }

  /** What stands at a path: the content of a file, nothing, or something that is never read. */
  async readPath(projectPath: string, path: string): Promise<Uint8Array | 'absent' | 'other'> {
    const { root, kind } = await this.#locate(projectPath, path);
    const content = kind === 'file' ? readRegularFile(join(root, path), this.#limits.maxFileBytes) : kind;
    return content === 'skipped' ? 'other' : content;
  }

  async #locate(projectPath: string, path: string): Promise<{ root: string; kind: 'file' | 'absent' | 'other' }> {
    const root = await resolveProjectRoot(projectPath);
    const place = dirname(resolveTrackedPath(root, path));
    const folder = await realpath(place).catch((error: unknown) => {
      if (!isMissing(error)) throw error;
      return undefined;
    });
    if (folder === undefined) return { root, kind: 'absent' };
    if (!isInside(root, folder)) throw new CheckpointSafetyError(`Path escapes project root: ${folder}`);
    // Behind a link lies another file of the project.
    if (folder !== place) return { root, kind: 'other' };
    const [kind = ABSENT] = readStatuses(root, [path]);
    return { root, kind: kind === FILE ? 'file' : kind === ABSENT ? 'absent' : 'other' };
  }

  calculateChanges(before: CheckpointSnapshot, after: CheckpointSnapshot): CheckpointChange[] {
    if (before.projectRoot !== after.projectRoot)
      throw new CheckpointSafetyError('Cannot compare checkpoints from different project roots');
    return diffCheckpointFiles(before, after);
  }

  async readBlob(hash: string): Promise<Uint8Array | undefined> {
    if (!/^[0-9a-f]{64}$/.test(hash)) throw new CheckpointSafetyError('Invalid checkpoint blob hash');
    return this.#blobs.get(hash);
  }

  /** Puts the earlier state of the changed files back, or only of the selected ones. */
  restoreBefore(
    before: CheckpointSnapshot,
    after: CheckpointSnapshot,
    selected?: ReadonlySet<string>,
    progress?: RestoreProgress,
  ): Promise<CheckpointChange[]> {
    return this.#restore('before', before, after, selected, progress);
  }

  restoreAfter(
    before: CheckpointSnapshot,
    after: CheckpointSnapshot,
    selected?: ReadonlySet<string>,
    progress?: RestoreProgress,
  ): Promise<CheckpointChange[]> {
    return this.#restore('after', before, after, selected, progress);
  }

  async #restore(
    side: 'before' | 'after',
    before: CheckpointSnapshot,
    after: CheckpointSnapshot,
    selected?: ReadonlySet<string>,
    progress?: RestoreProgress,
  ): Promise<CheckpointChange[]> {
    const [root, otherRoot] = await Promise.all([
      resolveProjectRoot(before.projectRoot),
      resolveProjectRoot(after.projectRoot),
    ]);
    if (root !== otherRoot)
      throw new CheckpointSafetyError('Checkpoint project root does not match the current project root');
    const changes = this.calculateChanges({ ...before, projectRoot: root }, { ...after, projectRoot: root }).filter(
      ({ path }) => !selected || selected.has(path),
    );
    const steps = changes.map((change) => {
      const removed = change.kind === (side === 'before' ? 'created' : 'deleted');
      if (!removed && !change[side]) throw new CheckpointSafetyError(`Missing ${side}-state for ${change.path}`);
      return {
        path: change.path,
        target: resolveTrackedPath(root, change.path),
        hash: removed ? undefined : change[side]?.hash,
      };
    });
    // A refusal leaves everything as it is.
    for (const { target, hash } of steps) {
      await assertReplaceable(root, target, hash === undefined ? 'remove' : 'overwrite');
      if (hash !== undefined) await this.#requireBlob(hash);
    }
    const staged = new Map<string, StagedFile>();
    try {
      // All that takes room comes first, so that a full disk leaves everything as it is.
      for (const { target, hash } of steps)
        if (hash !== undefined) staged.set(target, await stageFile(root, target, await this.#requireBlob(hash)));
      await progress?.begin();
      for (const { path, target } of steps) {
        await (staged.get(target)?.place() ?? removeFile(root, target));
        staged.delete(target);
        progress?.restored(path);
      }
    } finally {
      for (const { temporary } of staged.values()) await rm(temporary, { force: true }).catch(() => undefined);
    }
    // An earlier restore may have been killed.
    for (const folder of new Set(steps.map(({ target }) => dirname(target))))
      await removeAbandonedWrites(folder, ['.']).catch(() => undefined);
    return changes;
  }

  async #requireBlob(hash: string): Promise<Uint8Array> {
    const content = await this.readBlob(hash);
    if (!content) throw new Error(`Checkpoint blob is unavailable: ${hash}`);
    return content;
  }

  async #forgetWhatMayBeGone(): Promise<void> {
    const revision = await this.#blobs.revision?.();
    const pruned = revision !== undefined && this.#revision !== undefined && revision !== this.#revision;
    if (pruned) this.#captures.clear();
    this.#revision = revision;
  }

  /** Git's list of a working tree, or every file when there is none or git fails. */
  async #list(projectRoot: string, useGit: boolean, known?: readonly string[]): Promise<ProjectListing> {
    const listing = known
      ? { paths: known, uncovered: [] }
      : useGit
        ? await this.#repositories.listFiles(projectRoot, this.#gitListing).catch(() => undefined)
        : undefined;
    const { paths, uncovered } =
      listing ??
      (await walkProject(projectRoot, this.#excludedNames, (found) => {
        this.#fileCount = found;
      }));
    this.#fileCount = paths.length;
    // The same list again saves comparing it path by path.
    const last = this.#captures.get(projectRoot)?.paths;
    return {
      uncovered,
      paths: last && last.length === paths.length && paths.every((path, index) => path === last[index]) ? last : paths,
    };
  }

  /** Takes over what was read of the earlier list, and reads the rest. */
  async #completeStatuses(root: string, { paths, places }: Candidates, early?: Float64Array): Promise<Float64Array> {
    if (!early) return this.#readStatuses(root, paths);
    if (!places) return early;
    const late = await this.#readStatuses(
      root,
      paths.filter((_, index) => places[index] === -1),
    );
    const statuses = new Float64Array(paths.length * STATUS_FIELDS);
    for (let index = 0, next = 0; index < paths.length; index += 1) {
      const place = places[index] ?? -1;
      const source = place === -1 ? late : early;
      const from = (place === -1 ? next : place) * STATUS_FIELDS;
      if (place === -1) next += 1;
      for (let field = 0; field < STATUS_FIELDS; field += 1)
        statuses[index * STATUS_FIELDS + field] = source[from + field] ?? 0;
    }
    return statuses;
  }

  async #capture(
    root: string,
    { paths, places }: Candidates,
    statuses: Float64Array,
    isAhead: boolean,
  ): Promise<Required<Captured>> {
    const last = this.#captures.get(root);
    const { maxFiles, maxFileBytes, maxTotalBytes } = this.#limits;
    const known: Captured['known'] = Array.from({ length: paths.length });
    const skipped: string[] = [];
    const folders: string[] = [];
    const unread: number[] = [];
    const slices = new WorkSlices();
    let count = 0;
    let bytes = 0;
    // Git goes on listing a tracked file that was deleted, so the same list does not mean the same files.
    let hasSameFiles = !places;
    for (let index = 0; index < paths.length; index += 1) {
      if (index % 1000 === 0 && slices.isOver()) await slices.pause();
      const path = paths[index] ?? '';
      const kind = statuses[index * STATUS_FIELDS];
      const size = statuses[index * STATUS_FIELDS + 3] ?? 0;
      if (kind === FOLDER) folders.push(path.endsWith('/') ? path : `${path}/`);
      if (kind === CLOSED || (kind === FILE && size > maxFileBytes)) skipped.push(path);
      if (kind !== FILE || size > maxFileBytes) {
        hasSameFiles &&= last?.statuses[index * STATUS_FIELDS] === kind && !last?.files?.[path];
        continue;
      }
      count += 1;
      bytes += size;
      if (count > maxFiles) throw new CheckpointLimitError(`Checkpoint file limit exceeded: maximum ${maxFiles} files`);
      if (bytes > maxTotalBytes)
        throw new CheckpointLimitError(
          `Checkpoint total size limit exceeded: ${bytes} bytes (maximum ${maxTotalBytes})`,
        );
      const place = places?.[index] ?? index;
      if (last?.known[place] && hasSameStatus(last.statuses, place, statuses, index)) known[index] = last.known[place];
      else if (!isAhead || !SECRETS.test(path)) unread.push(index);
    }
    if (last?.files && hasSameFiles && unread.length === 0 && last.unavailable.length === 0)
      return { ...last, files: last.files };

    const readAt = Date.now();
    const captures = await this.#read(
      root,
      unread.map((index) => paths[index] ?? ''),
    );
    const earlier = last?.files;
    // The same contents are the same object, which makes them quick to compare and to keep.
    const isSame =
      earlier !== undefined &&
      hasSameFiles &&
      unread.every((index, at) => {
        const capture = captures[at];
        return typeof capture === 'object' && capture.stored && earlier[paths[index] ?? '']?.hash === capture.hash;
      });
    const files: Record<string, CheckpointFile> = isSame ? earlier : Object.create(null);
    if (!isSame) for (const file of known) if (file) files[file.path] = file;
    const unavailable: string[] = [];
    for (const [at, index] of unread.entries()) {
      const path = paths[index] ?? '';
      const capture = captures[at] ?? 'absent';
      if (capture === 'skipped') skipped.push(path);
      if (typeof capture === 'string') continue;
      const { stored, hash, size, binary } = capture;
      const file = isSame && files[path] ? files[path] : { path, hash, size, binary };
      files[path] = file;
      if (!stored) unavailable.push(path);
      else if (
        readAt - Math.max(statuses[index * STATUS_FIELDS + 4] ?? 0, statuses[index * STATUS_FIELDS + 5] ?? 0) >
        CLOCK_STEP_MS
      )
        known[index] = file;
    }
    const captured = { root, paths, statuses, known, files, skipped, unavailable, folders };
    this.#captures.delete(root);
    this.#captures.set(root, captured);
    for (const oldest of this.#captures.keys().take(Math.max(0, this.#captures.size - MAX_CAPTURES)))
      this.#captures.delete(oldest);
    return captured;
  }

  async #read(root: string, paths: readonly string[]): Promise<Capture[]> {
    if (paths.length === 0) return [];
    const { maxFileBytes } = this.#limits;
    if (this.#blobs.capture) return this.#blobs.capture(root, paths, maxFileBytes);
    return mapConcurrent(paths, SNAPSHOT_CONCURRENCY, async (path) => {
      const content = readRegularFile(join(root, path), maxFileBytes);
      if (typeof content === 'string') return content;
      const file = describeContent(content);
      return {
        ...file,
        stored: await succeeds(this.#blobs.put(file.hash, content)),
      };
    });
  }

  async #scan(projectPath: string): Promise<FileScan> {
    const projectRoot = await resolveProjectRoot(projectPath);
    const last = this.#captures.get(projectRoot);
    const [{ paths }, early] = await Promise.all([
      this.#list(projectRoot, true),
      last && this.#readStatuses(projectRoot, last.paths),
    ]);
    const statuses = await this.#completeStatuses(projectRoot, align(paths, last), early);
    const scan = { projectRoot, capturedAt: Date.now(), paths, statuses };
    this.#noteScan(projectPath, scan);
    return scan;
  }

  #noteScan(projectPath: string, { projectRoot, capturedAt, paths, statuses }: FileScan): void {
    for (const [path, recent] of this.#recentScans)
      if (capturedAt - recent.capturedAt > FINGERPRINT_REUSE_MS) this.#recentScans.delete(path);
    this.#recentScans.set(projectPath, { projectRoot, capturedAt, paths, statuses });
  }
}

interface Candidates {
  paths: readonly string[];
  /** Where each of them stood in the last capture; absent when the list is the same. */
  places?: Int32Array | undefined;
}

/** A file of the earlier snapshot is looked at even when it is ignored by now, or lies where nobody lists it any more. */
function align(paths: readonly string[], last: Captured | undefined, since?: CheckpointSnapshot): Candidates {
  if (paths === last?.paths && (!since || since.files === last.files)) return { paths };
  if (since && since.files !== last?.files) {
    const listed = new Set(paths);
    const others = [...Object.keys(since.files), ...(since.skippedFiles ?? [])].filter((path) => !listed.has(path));
    const all = [...paths, ...others];
    return { paths: all, places: last && alignLists(last.paths, all).places };
  }
  const alignment = last && alignLists(last.paths, paths);
  return since && alignment ? withMissing(paths, alignment) : { paths, places: alignment?.places };
}

function hasSameStatus(before: Float64Array, earlier: number, after: Float64Array, later: number): boolean {
  for (let field = 0; field < STATUS_FIELDS; field += 1) {
    if (before[earlier * STATUS_FIELDS + field] !== after[later * STATUS_FIELDS + field]) return false;
  }
  return true;
}

/** The stamp of a file at a place in a scan; nothing when it was no file. */
export function stampAt(statuses: Float64Array, index: number): string | undefined {
  const at = index * STATUS_FIELDS;
  return statuses[at] === FILE ? statuses.subarray(at + 1, at + STATUS_FIELDS).join(':') : undefined;
}

function toFingerprint({ projectRoot, capturedAt, paths, statuses }: FileScan): ProjectFingerprint {
  const files = new Map(
    paths.flatMap((path, index) => {
      const stamp = stampAt(statuses, index);
      return stamp === undefined ? [] : [[path, stamp] as const];
    }),
  );
  return { projectRoot, capturedAt, files };
}

async function resolveProjectRoot(projectPath: string): Promise<string> {
  if (projectPath.trim() === '') throw new CheckpointSafetyError('Project path is required');
  const absolute = resolve(projectPath);
  if (!(await lstat(absolute)).isDirectory())
    throw new CheckpointSafetyError(`Project path is not a directory: ${absolute}`);
  return realpath(absolute);
}
