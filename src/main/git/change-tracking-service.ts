import { compareText } from '../../lib/compare-text.ts';
import type { Stats } from 'node:fs';
import { lstat, realpath } from 'node:fs/promises';
import { dirname, extname, join, relative, resolve } from 'node:path';
import { SingleFlight } from '../../lib/async/single-flight.ts';
import { untilAborted } from '../../lib/async/timing.ts';
import { succeeds } from '../../lib/async/succeeds.ts';
import { mapConcurrent } from '../../lib/async/work-queue.ts';
import { isMissing } from '../../lib/error-code.ts';
import { isWithinDirectory } from '../../lib/path-text.ts';
import type {
  CheckpointChange,
  CheckpointFile,
  CheckpointGitState,
  CheckpointSnapshot,
  NotKeptReason,
} from '../../lib/types/checkpoint.ts';
import type { ProjectFingerprint } from '../../lib/types/session.ts';
import { diffCheckpointFiles, fileAt, isFolderPath, isSameFile } from '../database/checkpoint-summary.ts';
import { isInside } from '../base/contained-path.ts';
import { CheckpointLimitError, CheckpointSafetyError } from './checkpoint-errors.ts';
import { describeContent, readEntry, signOf } from './file-capture.ts';
import type { Capture } from './file-capture.ts';
import type { FileScanPool } from './file-scan-pool.ts';
import {
  ABSENT,
  CLOSED,
  FILE,
  FOLDER,
  identityAt,
  kindAt,
  LINK,
  OTHER,
  readStatuses,
  rightsAt,
  sizeAt,
  STATUS_FIELDS,
} from './file-status.ts';
import { alignLists, withMissing } from './list-alignment.ts';
import {
  excludedTest,
  largestFolder,
  OWN_FOLDERS,
  ProjectRepositories,
  walkProject,
  WorkSlices,
} from './project-listing.ts';
import type { ProjectListing } from './project-listing.ts';
import { ProjectRestore, type RestoreProgress, type RestoreStep, resolveTrackedPath } from './project-restore.ts';
import { withinIgnoredBounds } from './ignored-bounds.ts';

export { CheckpointSafetyError } from './checkpoint-errors.ts';
export type { RestoreProgress } from './project-restore.ts';

/** Keeps file contents under the SHA-256 of their bytes. */
export interface CheckpointBlobStore {
  put(hash: string, content: Uint8Array): Promise<void>;
  get(hash: string): Promise<Uint8Array | undefined>;
  /** Changes whenever blobs may have been deleted. */
  revision?(): Promise<string>;
  /** Reads files and keeps their contents where that is quicker than to put them one by one. */
  capture?(root: string, paths: readonly string[], maxBytes: number, signal?: AbortSignal): Promise<Capture[]>;
  /** Tells quickly of contents whether they are there. */
  lookUp?(): (hash: string, size: number) => boolean;
  /** How much more the disk takes. */
  freeSpace?(): Promise<number>;
  /** Where a file too large to be copied goes while it is undone. */
  placeAside?(hash: string): string;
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

export interface ChangeTrackingOptions {
  limits?: Partial<CheckpointLimits>;
  /**
   * A user's project: links and empty folders belong to it, a snapshot also tells what it could not keep, and at a limit it
   * keeps less. Otherwise it holds files alone, and fails at a limit.
   */
  isProject?: boolean;
  /** Absolute paths that belong to no project around them. */
  foreign?: readonly string[];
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
  /** Nobody waits for it any more. */
  signal?: AbortSignal | undefined;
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
  /** Of the snapshot that was made of it. */
  id?: string;
  /** What stood at each path. Absent when only an earlier run of the app captured the project. */
  found?: readonly (CheckpointFile | undefined)[];
  files?: Record<string, CheckpointFile>;
  unavailable: readonly string[];
  /** Where each path stands in the list, once somebody asked. */
  places?: ReadonlyMap<string, number>;
}

/** A file by its path, and whether it is only known by a sign. */
type FilePlace = Pick<CheckpointFile, 'path' | 'unkept'>;
/** What is to be found at a path. */
export type Standing = CheckpointFile | 'absent' | 'folder' | 'other';

export type FormerFile = (file: Pick<Stats, 'dev' | 'ino'>) => CheckpointFile | undefined;

/** What a turn that begins waits for. */
export interface ProjectStock {
  files: number;
  largest: ReturnType<typeof largestFolder>;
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
/** Most of what git ignores can be had again: more of it is not read at a time. */
const MOST_IGNORED_BYTES = 64 * 1024 * 1024;
/** A file that changed so shortly before it was read may change again and show the same times. */
const CLOCK_STEP_MS = 20;

/** Whether a path lies in, or is, something that is never captured. */
export const isExcludedRelativePath = excludedTest(OWN_FOLDERS);

/** Captures the files of one folder, compares captures, and puts chosen files back. */
export class ChangeTrackingService {
  readonly #blobs: CheckpointBlobStore;
  readonly #limits: CheckpointLimits;
  readonly #isProject: boolean;
  readonly #foreign: readonly string[];
  readonly #readStatuses: (root: string, paths: readonly string[]) => Float64Array | Promise<Float64Array>;
  readonly #repositories = new ProjectRepositories();
  readonly #scans = new SingleFlight<FileScan>();
  readonly #recentScans = new Map<string, FileScan>();
  /** How often scans were forgotten. One that had begun before ends as an old one. */
  #touches = 0;
  /** By folder, the one used last at the end: a project's threads may work in several checkouts of it. */
  readonly #captures = new Map<string, Captured>();
  /** Folders that git ignores and that hold too much to be kept. */
  readonly #ignoredFolders = new Map<string, Set<string>>();
  #revision: string | undefined;
  /** In the folder that was listed last, as far as that is known. */
  #found: readonly string[] = [];

  constructor(
    blobs: CheckpointBlobStore,
    { limits, isProject = false, foreign = [], pool, known }: ChangeTrackingOptions = {},
  ) {
    this.#blobs = blobs;
    this.#isProject = isProject;
    this.#foreign = foreign;
    this.#limits = { ...DEFAULT_LIMITS, ...limits };
    if (Object.values(this.#limits).some((limit) => !Number.isSafeInteger(limit) || limit < 1)) {
      throw new CheckpointLimitError('Checkpoint limits must be positive safe integers');
    }
    if (known) {
      this.#revision = known.revision;
      this.#captures.set(known.root, { ...known, unavailable: [] });
    }
    this.#readStatuses = (root, paths) => pool?.statuses(root, paths) ?? readStatuses(root, paths);
  }

  async snapshot(
    projectPath: string,
    { includeGitMetadata = false, since, isAhead = false, signal }: SnapshotOptions = {},
  ): Promise<CheckpointSnapshot> {
    const projectRoot = await resolveProjectRoot(projectPath);
    await this.#forgetWhatMayBeGone();
    const last = this.#captures.get(projectRoot);
    const looks = Promise.all([
      includeGitMetadata ? this.#repositories.metadataOf(projectRoot, signal) : undefined,
      this.#list(projectRoot, signal),
      // Meanwhile: most files are still there.
      last && this.#readStatuses(projectRoot, last.paths),
    ]);
    // Git may take minutes for a large repository.
    const [git, listed, early] = await (signal ? untilAborted(looks, signal) : looks);
    let listing = git ? this.#withoutIgnoredMass(projectRoot, listed, git.ignored) : listed;
    // What git ignores has taken the room of the rest, and is known now.
    if (git && listing !== listed && listed.leftOut.values().some((reason) => reason === 'limit'))
      listing = this.#withoutIgnoredMass(projectRoot, await this.#list(projectRoot, signal), git.ignored);
    const candidates = align(listing.paths, last, since);
    const captured = await this.#capture(
      projectRoot,
      candidates,
      await this.#completeStatuses(projectRoot, candidates, early),
      { listing, since, isAhead, signal },
    );
    // Whoever wants to know what changes from now on need not look again.
    if (!since) this.#noteScan(projectPath, { ...captured, projectRoot, capturedAt: Date.now() });
    const unkept = captured.found.flatMap((file) =>
      file?.unkept ? [{ path: file.path, reason: file.unkept, ...(file.size > 0 && { size: file.size }) }] : [],
    );
    const skipped = unkept.map(({ path }) => path).filter((path) => !isFolderPath(path));
    captured.id = crypto.randomUUID();
    return {
      id: captured.id,
      projectRoot,
      createdAt: Date.now(),
      files: captured.files,
      ...(skipped.length > 0 && { skippedFiles: skipped.toSorted(compareText) }),
      ...(this.#isProject && unkept.length > 0 && { unkept }),
      ...(captured.unavailable.length > 0 && { unavailableFiles: captured.unavailable.toSorted(compareText) }),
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
    return (await this.#repositories.metadataOf(await resolveProjectRoot(projectPath)))?.state;
  }

  stock(): ProjectStock {
    return { files: this.#found.length, largest: largestFolder(this.#found) };
  }

  /**
   * Tells of files as what they lay anywhere in the project when a snapshot was made, by whatever names and contents. Nothing once a
   * later one was made there.
   */
  membersOf({ id, projectRoot }: CheckpointSnapshot): FormerFile | undefined {
    const last = this.#captures.get(projectRoot);
    if (last?.id !== id) return undefined;
    const { paths, statuses, found } = last;
    let members: Map<string, CheckpointFile | undefined> | undefined;
    return ({ dev, ino }) =>
      (members ??= new Map(paths.map((_, index) => [identityAt(statuses, index), found?.[index]]))).get(
        `${dev}:${ino}`,
      );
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

  /** The app itself has touched files since: the next scan looks anew. */
  forgetScan(projectPath: string): void {
    this.#touches += 1;
    this.#scans.forget(projectPath);
    this.#recentScans.delete(projectPath);
  }

  /** The paths that were created, changed or deleted between two scans. */
  diffFingerprints(before: ProjectFingerprint, after: ProjectFingerprint): string[] {
    if (before.projectRoot !== after.projectRoot)
      throw new CheckpointSafetyError('Cannot compare fingerprints from different project roots');
    const changed: string[] = [];
    for (const [path, stamp] of before.files) if (after.files.get(path) !== stamp) changed.push(path);
    for (const path of after.files.keys()) if (!before.files.has(path)) changed.push(path);
    return changed.toSorted(compareText);
  }

  /** One file as it is now; nothing when it is gone, or no file. */
  async capturePath(projectPath: string, path: string): Promise<CheckpointFile | undefined> {
    if (isExcludedRelativePath(path)) return undefined;
    const root = await resolveProjectRoot(projectPath);
    if (this.#foreignIn(root).some((folder) => isWithinDirectory(folder, path))) return undefined;
    await this.#assertWithin(root, path);
    const [now] = await this.describe(root, [{ path }]);
    return typeof now === 'object' && (this.#isProject || isPlain(now)) ? now : undefined;
  }

  /** The content of the file at a path; nothing, or something that is never read. */
  async readPath(projectPath: string, path: string): Promise<Uint8Array | 'absent' | 'other'> {
    const root = await resolveProjectRoot(projectPath);
    await this.#assertWithin(root, path);
    const kind = kindAt(readStatuses(root, [path]), 0);
    if (kind !== FILE) return kind === ABSENT ? 'absent' : 'other';
    const read = readEntry(join(root, path), this.#limits.maxFileBytes);
    return typeof read === 'object' ? read.content : read === 'absent' ? read : 'other';
  }

  /**
   * What stands now where files were, to be compared by `isSameFile`. Behind a link nothing does. Contents are kept, so that what
   * an undo replaces can be had again.
   */
  async describe(projectPath: string, files: readonly FilePlace[]): Promise<Standing[]> {
    const root = await resolveProjectRoot(projectPath);
    const paths = files.map(({ path }) => path);
    for (const path of paths) resolveTrackedPath(root, path);
    await this.#forgetWhatMayBeGone();
    const statuses = await this.#readStatuses(root, paths);
    const last = this.#captures.get(root);
    if (last) last.places ??= new Map(last.paths.map((path, index) => [path, index]));
    const answers = files.map(({ path, unkept }, index): Standing | undefined => {
      const kind = kindAt(statuses, index);
      if (kind === ABSENT || kind === OTHER) return kind === ABSENT ? 'absent' : 'other';
      if (kind === FOLDER && !isFolderPath(path)) return 'folder';
      const reason = this.#reasonNotToRead(statuses, index, unkept);
      if (reason || kind === FOLDER) return signOf(path, statuses, index, reason);
      const place = last?.places?.get(path);
      const known = place === undefined ? undefined : last?.known[place];
      return known && last && hasSameStatus(last.statuses, place ?? 0, statuses, index)
        ? withRights(known, statuses, index)
        : undefined;
    });
    const unread = answers.flatMap((answer, index) => (answer ? [] : index));
    const captures = await this.#read(
      root,
      unread.map((index) => paths[index] ?? ''),
    );
    for (const [at, index] of unread.entries()) {
      const capture = captures[at] ?? 'absent';
      answers[index] =
        typeof capture === 'object'
          ? fileOf(paths[index] ?? '', capture, statuses, index)
          : capture === 'absent'
            ? 'absent'
            : signOf(paths[index] ?? '', statuses, index, 'unreadable');
    }
    return answers.map((answer) => answer ?? 'absent');
  }

  /** A link on the way may lead out of the project. */
  async #assertWithin(root: string, path: string): Promise<void> {
    const folder = await realpath(dirname(resolveTrackedPath(root, path))).catch((error: unknown) => {
      if (!isMissing(error)) throw error;
      return root;
    });
    if (!isInside(root, folder)) throw new CheckpointSafetyError(`Path escapes project root: ${folder}`);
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
  ): Promise<void> {
    return this.#restore('before', before, after, selected, progress);
  }

  restoreAfter(
    before: CheckpointSnapshot,
    after: CheckpointSnapshot,
    selected?: ReadonlySet<string>,
    progress?: RestoreProgress,
  ): Promise<void> {
    return this.#restore('after', before, after, selected, progress);
  }

  async #restore(
    side: 'before' | 'after',
    before: CheckpointSnapshot,
    after: CheckpointSnapshot,
    selected?: ReadonlySet<string>,
    progress?: RestoreProgress,
  ): Promise<void> {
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
      const isRemoved = change.kind === (side === 'before' ? 'created' : 'deleted');
      if (!isRemoved && !change[side]) throw new CheckpointSafetyError(`Missing ${side}-state for ${change.path}`);
      return {
        path: change.path,
        wanted: isRemoved ? undefined : change[side],
        present: change[side === 'before' ? 'after' : 'before'],
      };
    });
    await this.#restoreIn(root).run(steps, progress);
  }

  /** What a restore would refuse now, each with the reason. */
  async hindrances(projectPath: string, steps: readonly RestoreStep[]): Promise<ReadonlyMap<string, unknown>> {
    const moves = steps.filter(({ present, wanted }) =>
      present && wanted ? !isSameFile(present, wanted) : present !== wanted,
    );
    const root = await resolveProjectRoot(projectPath);
    // To read thousands takes time, and only a broken disk makes a difference.
    return this.#restoreIn(root, false).hindrances(moves);
  }

  #restoreIn(root: string, readsAll = true): ProjectRestore {
    const isStored = this.#blobs.lookUp?.();
    return new ProjectRestore(root, {
      read: (hash) => this.#requireBlob(hash),
      assertKept: async ({ hash, size }) => (!readsAll && isStored?.(hash, size)) || this.#requireBlob(hash),
      wouldBeLost: ({ hash, size }) => isStored?.(hash, size) === false,
      placeAside: (hash) => this.#blobs.placeAside?.(hash),
    });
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

  async #list(projectRoot: string, signal?: AbortSignal): Promise<ProjectListing> {
    const listing = await walkProject(projectRoot, {
      foreign: this.#foreignIn(projectRoot),
      ...(this.#isProject && { maxPaths: this.#limits.maxFiles }),
      ignored: this.#ignoredFolders.get(projectRoot),
      signal,
      onProgress: (found) => {
        this.#found = found;
      },
    });
    this.#found = listing.paths;
    return this.#asBefore(projectRoot, listing);
  }

  #foreignIn(root: string): string[] {
    return this.#foreign.filter((path) => path !== root && isInside(root, path)).map((path) => relative(root, path));
  }

  /** The same list again saves comparing it path by path. */
  #asBefore(projectRoot: string, { paths, leftOut }: ProjectListing): ProjectListing {
    const last = this.#captures.get(projectRoot)?.paths;
    const isSame = last?.length === paths.length && paths.every((path, index) => path === last[index]);
    return { leftOut, paths: isSame ? last : paths };
  }

  /** Without the files of ignored folders that hold too many. Nobody looks into those again. */
  #withoutIgnoredMass(projectRoot: string, listing: ProjectListing, ignored: readonly string[]): ProjectListing {
    const bounded = withinIgnoredBounds(listing, ignored);
    if (bounded === listing) return listing;
    const folders = [...bounded.leftOut].flatMap(([path, reason]) =>
      reason === 'ignored' && isFolderPath(path) ? path : [],
    );
    this.#ignoredFolders.set(projectRoot, new Set(folders));
    return this.#asBefore(projectRoot, bounded);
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
    {
      listing: { leftOut, ignored },
      since,
      isAhead,
      signal,
    }: Pick<SnapshotOptions, 'since' | 'isAhead' | 'signal'> & { listing: ProjectListing },
  ): Promise<Captured & Required<Pick<Captured, 'found' | 'files'>>> {
    const last = this.#captures.get(root);
    const found: (CheckpointFile | undefined)[] = Array.from({ length: paths.length });
    const known: Captured['known'] = Array.from({ length: paths.length });
    const wasThere = (index: number) => last?.found?.[places?.[index] ?? index];
    /** The same file is the same object, which makes snapshots quick to compare and to keep. */
    const note = (index: number, file: CheckpointFile) => {
      const earlier = wasThere(index);
      found[index] = earlier && isSameFile(earlier, file) && earlier.unkept === file.unkept ? earlier : file;
    };
    const hasOddFiles = [...leftOut.keys(), ...(since?.unkept ?? []).map(({ path }) => path)].some(
      (path) => !isFolderPath(path),
    );
    /** What was compared by its sign alone when the turn began is so again, and what was read is read. */
    const reasonFor = (path: string) => {
      if (!hasOddFiles && !isFolderPath(path)) return undefined;
      const before = fileAt(since, path);
      return before ? before.unkept : leftOut.get(path);
    };
    const unread: number[] = [];
    const slices = new WorkSlices();
    const { maxFiles, maxTotalBytes } = this.#limits;
    let count = 0;
    let bytes = 0;
    let keptBytes = 0;
    let keptIgnored = 0;
    const isIgnored = (index: number) => ignored?.has(paths[index] ?? '') === true;
    /** As it was when something else took the room for it. */
    const isOld = (index: number) => {
      const place = places?.[index] ?? index;
      return last !== undefined && place !== -1 && hasSameStatus(last.statuses, place, statuses, index);
    };
    for (let index = 0; index < paths.length; index += 1) {
      if (index % 1000 === 0 && slices.isOver()) await slices.pause();
      const path = paths[index] ?? '';
      const kind = kindAt(statuses, index);
      if (kind === ABSENT || kind === OTHER) continue;
      if (kind !== CLOSED && (kind === FOLDER) !== isFolderPath(path)) continue;
      const reason = this.#reasonNotToRead(statuses, index, reasonFor(path));
      if (reason || kind === FOLDER) {
        note(index, signOf(path, statuses, index, reason));
        continue;
      }
      if (!this.#isProject && kind === LINK) continue;
      const size = sizeAt(statuses, index);
      count += 1;
      bytes += size;
      if (!this.#isProject && count > maxFiles)
        throw new CheckpointLimitError(`Checkpoint file limit exceeded: maximum ${maxFiles} files`);
      if (!this.#isProject && bytes > maxTotalBytes)
        throw new CheckpointLimitError(
          `Checkpoint total size limit exceeded: ${bytes} bytes (maximum ${maxTotalBytes})`,
        );
      const place = places?.[index] ?? index;
      const file = last?.known[place];
      if (file && hasSameStatus(last.statuses, place, statuses, index)) {
        known[index] = found[index] = withRights(file, statuses, index);
        keptBytes += size;
        if (isIgnored(index)) keptIgnored += size;
      } else if (!isAhead || !SECRETS.test(path)) unread.push(index);
    }

    const isNew = (index: number) => !fileAt(since, paths[index] ?? '');
    const left = new Map<number, NotKeptReason>();
    /** Answers how much room is left. */
    const leave = (wanted: readonly number[], most: number, reason: NotKeptReason): number => {
      const kindOf = (index: number) => extname(paths[index] ?? '');
      for (const index of beyondRoom(wanted, most, (each) => sizeAt(statuses, each), kindOf)) left.set(index, reason);
      return wanted.reduce((rest, index) => rest - (left.has(index) ? 0 : sizeAt(statuses, index)), most);
    };
    leave(
      unread.filter((index) => isIgnored(index) && isNew(index)),
      MOST_IGNORED_BYTES - keptIgnored,
      'ignored',
    );
    const toRead = unread.reduce((sum, index) => sum + (left.has(index) ? 0 : sizeAt(statuses, index)), 0);
    // The user's own programs need the disk, too. A few contents are no matter.
    const isMuch = this.#isProject && toRead > maxTotalBytes / 32;
    const free = (isMuch ? await this.#blobs.freeSpace?.() : undefined) ?? Infinity;
    const spare = Math.max(0, free - maxTotalBytes / 2);
    const room = Math.min(maxTotalBytes - keptBytes, spare);
    if (this.#isProject && toRead > room) {
      const others = unread.filter((index) => !left.has(index) && isNew(index));
      const rest = leave(others.filter(isOld), room, 'limit');
      // There is always room for changes.
      const changed = others.filter((index) => !isOld(index));
      leave(changed, Math.max(rest, last ? Math.min(maxTotalBytes / 4, spare) : 0), 'limit');
    }
    for (const [index, reason] of left) note(index, signOf(paths[index] ?? '', statuses, index, reason));
    const wanted = unread.filter((index) => !left.has(index));
    const readAt = Date.now();
    const captures = await this.#read(
      root,
      wanted.map((index) => paths[index] ?? ''),
      signal,
    );
    const unavailable: string[] = [];
    for (const [at, index] of wanted.entries()) {
      const path = paths[index] ?? '';
      const capture = captures[at] ?? 'absent';
      if (capture === 'skipped') note(index, signOf(path, statuses, index, 'unreadable'));
      if (typeof capture === 'string') continue;
      note(index, fileOf(path, capture, statuses, index));
      if (!capture.stored) unavailable.push(path);
      else if (readAt - changedAt(statuses, index) > CLOCK_STEP_MS) known[index] = found[index];
    }
    const isSame = !places && last?.found !== undefined && found.every((file, index) => file === last.found?.[index]);
    const files: Record<string, CheckpointFile> = (isSame && last.files) || Object.create(null);
    if (files !== last?.files)
      for (const file of found) if (file && (this.#isProject || isPlain(file))) files[file.path] = file;
    const captured = { root, paths, statuses, known, found, files, unavailable };
    this.#captures.delete(root);
    this.#captures.set(root, captured);
    for (const oldest of this.#captures.keys().take(Math.max(0, this.#captures.size - MAX_CAPTURES)))
      this.#captures.delete(oldest);
    return captured;
  }

  /** Why nothing of a file or folder is kept but a sign by which it is known again. */
  #reasonNotToRead(
    statuses: Float64Array,
    index: number,
    reason: NotKeptReason | undefined,
  ): NotKeptReason | undefined {
    const kind = kindAt(statuses, index);
    if (kind === CLOSED) return 'unreadable';
    if (kind === FILE && sizeAt(statuses, index) > this.#limits.maxFileBytes) return 'large';
    return reason === 'large' ? undefined : reason;
  }

  async #read(root: string, paths: readonly string[], signal?: AbortSignal): Promise<Capture[]> {
    if (paths.length === 0) return [];
    const { maxFileBytes } = this.#limits;
    if (this.#blobs.capture) return this.#blobs.capture(root, paths, maxFileBytes, signal);
    return mapConcurrent(paths, SNAPSHOT_CONCURRENCY, async (path) => {
      const read = readEntry(join(root, path), maxFileBytes);
      if (typeof read === 'string') return read;
      const { content, ...kind } = read;
      const file = { ...describeContent(content), ...kind };
      return {
        ...file,
        stored: await succeeds(this.#blobs.put(file.hash, content)),
      };
    });
  }

  async #scan(projectPath: string): Promise<FileScan> {
    const touches = this.#touches;
    const projectRoot = await resolveProjectRoot(projectPath);
    const last = this.#captures.get(projectRoot);
    const [{ paths }, early] = await Promise.all([
      this.#list(projectRoot),
      last && this.#readStatuses(projectRoot, last.paths),
    ]);
    const statuses = await this.#completeStatuses(projectRoot, align(paths, last), early);
    const scan = { projectRoot, capturedAt: Date.now(), paths, statuses };
    if (touches === this.#touches) this.#noteScan(projectPath, scan);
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
  if (kindAt(before, earlier) !== kindAt(after, later)) return false;
  for (let field = 1; field < STATUS_FIELDS; field += 1) {
    if (before[earlier * STATUS_FIELDS + field] !== after[later * STATUS_FIELDS + field]) return false;
  }
  return true;
}

function changedAt(statuses: Float64Array, index: number): number {
  return Math.max(statuses[index * STATUS_FIELDS + 4] ?? 0, statuses[index * STATUS_FIELDS + 5] ?? 0);
}

function fileOf(
  path: string,
  { hash, size, binary, link }: Exclude<Capture, string>,
  statuses: Float64Array,
  index: number,
): CheckpointFile {
  return { path, hash, size, binary, ...(link ? { link } : { mode: rightsAt(statuses, index) }) };
}

/** What an earlier version of the app knew has none. */
function withRights(file: CheckpointFile, statuses: Float64Array, index: number): CheckpointFile {
  return file.mode !== undefined || file.link ? file : { ...file, mode: rightsAt(statuses, index) };
}

const isPlain = ({ path, link, unkept }: CheckpointFile): boolean => !link && !unkept && !isFolderPath(path);

/** The stamp of a file at a place in a scan; nothing when there was none. Of a folder in the list it only tells that it is there. */
export function stampAt(statuses: Float64Array, index: number): string | undefined {
  const at = index * STATUS_FIELDS;
  const kind = kindAt(statuses, index);
  if (kind === FOLDER) return 'folder';
  return kind === FILE || kind === LINK ? statuses.subarray(at + 1, at + STATUS_FIELDS).join(':') : undefined;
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

/**
 * Of files that are to be read, those for which there is no room: first of the kind that takes most of it, as a collection of
 * photos does, and of one kind the largest.
 */
function beyondRoom(
  wanted: readonly number[],
  room: number,
  sizeOf: (index: number) => number,
  kindOf: (index: number) => string,
): number[] {
  const beyond: number[] = [];
  const sizes = new Map<string, number>();
  for (const index of wanted) sizes.set(kindOf(index), (sizes.get(kindOf(index)) ?? 0) + sizeOf(index));
  if (sizes.values().reduce((sum, size) => sum + size, 0) <= room) return beyond;
  const ofKind = (index: number) => sizes.get(kindOf(index)) ?? 0;
  let left = room;
  for (const index of wanted.toSorted((one, other) => ofKind(one) - ofKind(other) || sizeOf(one) - sizeOf(other)))
    if ((left -= sizeOf(index)) < 0) beyond.push(index);
  return beyond;
}
