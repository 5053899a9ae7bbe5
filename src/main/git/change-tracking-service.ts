import { createHash } from 'node:crypto';
import { constants, lstatSync } from 'node:fs';
import type { Stats } from 'node:fs';
import { lstat, open, realpath } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';
import { mapConcurrent } from '../../lib/work-queue.ts';
import type { CheckpointChange, CheckpointFile, CheckpointSnapshot } from '../../lib/types/checkpoint.ts';
import type { ProjectFingerprint } from '../../lib/types/session.ts';
import { comparePaths, diffCheckpointFiles } from '../storage/checkpoint/checkpoint-summary.ts';
import { errorCode } from '../storage/config-files.ts';
import { isInside } from '../util/contained-path.ts';
import { CheckpointLimitError, CheckpointSafetyError } from './checkpoint-errors.ts';
import { GIT_OUTPUT_BYTES, hasExcludedSegment, listGitFiles, ProjectRepositories, walkProject, WorkSlices } from './project-listing.ts';
import type { ProjectListing } from './project-listing.ts';
import { assertReplaceable, removeFile, resolveTrackedPath, writeFileWithin } from './project-restore.ts';

export { CheckpointLimitError, CheckpointSafetyError } from './checkpoint-errors.ts';

/** Keeps file contents under the SHA-256 of their bytes. */
export interface CheckpointBlobStore {
  put(hash: string, content: Uint8Array): Promise<void>;
  get(hash: string): Promise<Uint8Array | undefined>;
  /** Changes whenever blobs may have been deleted. */
  revision?(): Promise<string>;
}

export interface CheckpointLimits {
  /** Files in one snapshot. */
  maxFiles: number;
  /** A larger file is left out. */
  maxFileBytes: number;
  maxTotalBytes: number;
}

export const DEFAULT_LIMITS: CheckpointLimits = { maxFiles: 10_000, maxFileBytes: 16 * 1024 * 1024, maxTotalBytes: 256 * 1024 * 1024 };

/** Folders that are never captured, at any depth. */
export const EXCLUDED_DIRECTORY_NAMES: readonly string[] = [
  '.git', '.tdl', 'node_modules', 'out', 'dist', 'build', '.svelte-kit', '.reroruv', '.reroruv-temp', 'reroruv-temp',
];

export interface ChangeTrackingOptions {
  limits?: Partial<CheckpointLimits>;
  excludedDirectoryNames?: readonly string[];
}

export interface SnapshotOptions {
  /** Notes the commit and the status, and lets git say which files belong to the project. */
  includeGitMetadata?: boolean;
  /** An earlier snapshot this one is compared with: its files are looked at even if they are ignored by now. */
  since?: CheckpointSnapshot;
}

interface KnownFile {
  signature: string;
  file: CheckpointFile;
  /** Changed so shortly before it was read that a later change may show the same times. */
  uncertain: boolean;
}

type Observation = { file: CheckpointFile; signature: string; uncertain: boolean; stored: boolean } | 'skipped' | 'absent';

const SNAPSHOT_CONCURRENCY = 32;
const FINGERPRINT_REUSE_MS = 500;
const BINARY_PROBE_BYTES = 8192;
/** The coarsest clock of common file systems that time is stamped with. */
const CLOCK_STEP_MS = 20;
const DEFAULT_EXCLUDED = new Set(EXCLUDED_DIRECTORY_NAMES);

/** Whether a path lies in, or is, something that is never captured. */
export function isExcludedRelativePath(path: string): boolean {
  return hasExcludedSegment(path, DEFAULT_EXCLUDED);
}

export function isBinary(content: Uint8Array): boolean {
  return content.subarray(0, BINARY_PROBE_BYTES).includes(0);
}

export function diffFingerprints(before: ProjectFingerprint, after: ProjectFingerprint): string[] {
  if (before.projectRoot !== after.projectRoot) throw new CheckpointSafetyError('Cannot compare fingerprints from different project roots');
  if (before.files === after.files) return [];
  const changed: string[] = [];
  for (const [path, stamp] of before.files) if (after.files.get(path) !== stamp) changed.push(path);
  for (const path of after.files.keys()) if (!before.files.has(path)) changed.push(path);
  return changed.toSorted(comparePaths);
}

/** Captures the files of one folder, compares captures, and puts chosen files back. */
export class ChangeTrackingService {
  readonly #blobs: CheckpointBlobStore;
  readonly #limits: CheckpointLimits;
  readonly #excludedNames: ReadonlySet<string>;
  readonly #repositories = new ProjectRepositories();
  readonly #runningScans = new Map<string, Promise<ProjectFingerprint>>();
  readonly #recentScans = new Map<string, { completedAt: number; fingerprint: ProjectFingerprint }>();
  /** The files of the last snapshot whose content is stored. */
  #known = new Map<string, KnownFile>();
  #knownRoot: string | undefined;
  #revision: string | undefined;

  constructor(blobs: CheckpointBlobStore, { limits, excludedDirectoryNames = [] }: ChangeTrackingOptions = {}) {
    this.#blobs = blobs;
    this.#limits = { ...DEFAULT_LIMITS, ...limits };
    if (Object.values(this.#limits).some(limit => !Number.isSafeInteger(limit) || limit < 1)) {
      throw new CheckpointLimitError('Checkpoint limits must be positive safe integers');
    }
    this.#excludedNames = new Set([...EXCLUDED_DIRECTORY_NAMES, ...excludedDirectoryNames]);
  }

  async snapshot(projectPath: string, { includeGitMetadata = false, since }: SnapshotOptions = {}): Promise<CheckpointSnapshot> {
    const projectRoot = await resolveProjectRoot(projectPath);
    await this.#forgetWhatMayBeGone(projectRoot);
    const [git, listing] = await Promise.all([
      includeGitMetadata ? this.#repositories.metadataOf(projectRoot) : undefined,
      this.#list(projectRoot, includeGitMetadata, !since),
    ]);
    const paths = since ? new Set([...listing.paths, ...Object.keys(since.files), ...since.skippedFiles ?? []]) : listing.paths;
    const captured = await this.#capture(projectRoot, paths);
    const uncovered = [...listing.uncovered, ...captured.uncovered];
    return {
      id: crypto.randomUUID(), projectRoot, createdAt: Date.now(), files: captured.files,
      ...(captured.skipped.length > 0 && { skippedFiles: captured.skipped }),
      ...(captured.unavailable.length > 0 && { unavailableFiles: captured.unavailable }),
      ...(uncovered.length > 0 && { uncoveredPaths: uncovered }),
      ...(git && { git }),
    };
  }

  /** Whether blobs may have been deleted since the last snapshot. */
  async mayMissBlobs(): Promise<boolean> {
    return await this.#blobs.revision?.() !== this.#revision;
  }

  /** The status of every file, without its content. Requests that come while a scan runs share it. */
  fingerprint(projectPath: string, { reuseRecent = false }: { reuseRecent?: boolean } = {}): Promise<ProjectFingerprint> {
    const running = this.#runningScans.get(projectPath);
    if (running) return running;
    const recent = this.#recentScans.get(projectPath);
    if (reuseRecent && recent && Date.now() - recent.completedAt <= FINGERPRINT_REUSE_MS) return Promise.resolve(recent.fingerprint);
    const scan = this.#scan(projectPath).then(fingerprint => {
      const completedAt = Date.now();
      for (const [path, earlier] of this.#recentScans) {
        if (completedAt - earlier.completedAt > FINGERPRINT_REUSE_MS) this.#recentScans.delete(path);
      }
      this.#recentScans.set(projectPath, { completedAt, fingerprint });
      return fingerprint;
    }).finally(() => this.#runningScans.delete(projectPath));
    this.#runningScans.set(projectPath, scan);
    return scan;
  }

  /** The paths that were created, changed or deleted between two scans. */
  diffFingerprints(before: ProjectFingerprint, after: ProjectFingerprint): string[] {
    return diffFingerprints(before, after);
  }

  /** One file as it is now, also when it is ignored; nothing when it is gone, a link or too large. */
  async capturePath(projectPath: string, path: string): Promise<CheckpointFile | undefined> {
    if (isExcludedRelativePath(path)) return undefined;
    const state = await this.inspectPath(projectPath, path);
    return typeof state === 'string' ? undefined : state;
  }

  /** What stands at a path: a file that can be captured, nothing, or something else. */
  async inspectPath(projectPath: string, path: string): Promise<CheckpointFile | 'absent' | 'other'> {
    const root = await resolveProjectRoot(projectPath);
    const target = resolveTrackedPath(root, path);
    const folder = await realpath(dirname(target)).catch((error: unknown) => {
      if (errorCode(error) !== 'ENOENT' && errorCode(error) !== 'ENOTDIR') throw error;
      return undefined;
    });
    if (folder === undefined) return 'absent';
    if (!isInside(root, folder)) throw new CheckpointSafetyError(`Path escapes project root: ${folder}`);
    const status = lstatSync(target, { throwIfNoEntry: false });
    if (!status) return 'absent';
    const observation = status.isFile() ? await this.#observe(root, path, status) : 'other';
    if (typeof observation === 'object') return observation.file;
    return observation === 'absent' ? 'absent' : 'other';
  }

  calculateChanges(before: CheckpointSnapshot, after: CheckpointSnapshot): CheckpointChange[] {
    if (before.projectRoot !== after.projectRoot) throw new CheckpointSafetyError('Cannot compare checkpoints from different project roots');
    return diffCheckpointFiles(before, after);
  }

  async readBlob(hash: string): Promise<Uint8Array | undefined> {
    if (!/^[0-9a-f]{64}$/.test(hash)) throw new CheckpointSafetyError('Invalid checkpoint blob hash');
    return this.#blobs.get(hash);
  }

  /** Puts the earlier state of the changed files back, or only of the selected ones. */
  restoreBefore(before: CheckpointSnapshot, after: CheckpointSnapshot, selected?: ReadonlySet<string>, onRestored?: (path: string) => void): Promise<CheckpointChange[]> {
    return this.#restore('before', before, after, selected, onRestored);
  }

  restoreAfter(before: CheckpointSnapshot, after: CheckpointSnapshot, selected?: ReadonlySet<string>, onRestored?: (path: string) => void): Promise<CheckpointChange[]> {
    return this.#restore('after', before, after, selected, onRestored);
  }

  async #restore(
    side: 'before' | 'after', before: CheckpointSnapshot, after: CheckpointSnapshot, selected?: ReadonlySet<string>, onRestored?: (path: string) => void,
  ): Promise<CheckpointChange[]> {
    const [root, otherRoot] = await Promise.all([resolveProjectRoot(before.projectRoot), resolveProjectRoot(after.projectRoot)]);
    if (root !== otherRoot) throw new CheckpointSafetyError('Checkpoint project root does not match the current project root');
    const changes = this.calculateChanges({ ...before, projectRoot: root }, { ...after, projectRoot: root })
      .filter(({ path }) => !selected || selected.has(path));
    const steps = changes.map(change => {
      const removed = change.kind === (side === 'before' ? 'created' : 'deleted');
      if (!removed && !change[side]) throw new CheckpointSafetyError(`Missing ${side}-state for ${change.path}`);
      return { path: change.path, target: resolveTrackedPath(root, change.path), hash: removed ? undefined : change[side]?.hash };
    });
    // A refusal leaves everything as it is.
    for (const { target, hash } of steps) {
      await assertReplaceable(root, target, hash === undefined ? 'remove' : 'overwrite');
      if (hash !== undefined) await this.#requireBlob(hash);
    }
    for (const { path, target, hash } of steps) {
      if (hash === undefined) await removeFile(root, target);
      else await writeFileWithin(root, target, await this.#requireBlob(hash));
      onRestored?.(path);
    }
    return changes;
  }

  async #requireBlob(hash: string): Promise<Uint8Array> {
    const content = await this.readBlob(hash);
    if (!content) throw new Error(`Checkpoint blob is unavailable: ${hash}`);
    return content;
  }

  async #forgetWhatMayBeGone(projectRoot: string): Promise<void> {
    const revision = await this.#blobs.revision?.();
    const pruned = revision !== undefined && this.#revision !== undefined && revision !== this.#revision;
    if (pruned || projectRoot !== this.#knownRoot) this.#known.clear();
    this.#revision = revision;
    this.#knownRoot = projectRoot;
  }

  /** Git's list of a working tree, or every file when there is none or git fails. */
  async #list(projectRoot: string, useGit: boolean, withUncovered: boolean): Promise<ProjectListing> {
    const repositoryRoot = useGit ? await this.#repositories.rootOf(projectRoot) : undefined;
    const excludedNames = this.#excludedNames;
    if (repositoryRoot !== undefined) {
      // As many bytes for each file as the usual bound leaves for the usual number of files.
      const maxBytes = Math.max(GIT_OUTPUT_BYTES, Math.ceil(this.#limits.maxFiles / DEFAULT_LIMITS.maxFiles) * GIT_OUTPUT_BYTES);
      const listing = await listGitFiles(projectRoot, { repositoryRoot, excludedNames, maxBytes, withUncovered }).catch(() => undefined);
      if (listing) return listing;
    }
    return walkProject(projectRoot, excludedNames);
  }

  async #capture(root: string, paths: Iterable<string>) {
    const folders = new RealFolders(root);
    const slices = new WorkSlices();
    const files: Record<string, CheckpointFile> = Object.create(null);
    const next = new Map<string, KnownFile>();
    const skipped: string[] = [];
    const unavailable: string[] = [];
    const uncovered: string[] = [];
    const unread: { path: string; status: Stats }[] = [];
    let count = 0;
    let bytes = 0;
    const admit = (size: number) => {
      count += 1;
      if (count > this.#limits.maxFiles) throw new CheckpointLimitError(`Checkpoint file limit exceeded: maximum ${this.#limits.maxFiles} files`);
      bytes += size;
      if (bytes > this.#limits.maxTotalBytes) {
        throw new CheckpointLimitError(`Checkpoint total size limit exceeded: ${bytes} bytes (maximum ${this.#limits.maxTotalBytes})`);
      }
    };

    for (const path of paths) {
      if (slices.isOver()) await slices.pause();
      const status = folders.statusOf(path);
      if (status?.isDirectory()) uncovered.push(path.endsWith('/') ? path : `${path}/`);
      if (!status?.isFile()) continue;
      if (status.size > this.#limits.maxFileBytes) {
        skipped.push(path);
        continue;
      }
      admit(status.size);
      const known = this.#known.get(path);
      if (known && !known.uncertain && known.signature === signatureOf(status)) {
        files[path] = known.file;
        next.set(path, known);
      } else {
        unread.push({ path, status });
      }
    }
    await mapConcurrent(unread, SNAPSHOT_CONCURRENCY, async ({ path, status }) => {
      const observation = await this.#observe(root, path, status);
      if (observation === 'skipped') skipped.push(path);
      if (typeof observation === 'string') return;
      const { file, stored, signature, uncertain } = observation;
      files[path] = file;
      if (stored) next.set(path, { file, signature, uncertain });
      else unavailable.push(path);
    });
    this.#known = next;
    return { files, skipped: skipped.toSorted(comparePaths), unavailable: unavailable.toSorted(comparePaths), uncovered };
  }

  /** Reads a file and stores its content, unless its status says that this was done already. */
  async #observe(root: string, path: string, status: Stats): Promise<Observation> {
    if (!status.isFile()) return 'absent';
    if (status.size > this.#limits.maxFileBytes) return 'skipped';
    const signature = signatureOf(status);
    const known = this.#known.get(path);
    if (known && !known.uncertain && known.signature === signature) return { ...known, stored: true };
    const uncertain = Date.now() - Math.max(status.ctimeMs, status.mtimeMs) < CLOCK_STEP_MS;
    const content = await readRegularFile(join(root, path), this.#limits.maxFileBytes);
    if (typeof content === 'string') return content;
    const hash = createHash('sha256').update(content).digest('hex');
    const file = { path, hash, size: content.length, binary: isBinary(content) };
    const stored = known?.file.hash === hash || await this.#blobs.put(hash, content).then(() => true, () => false);
    return { file, signature, uncertain, stored };
  }

  async #scan(projectPath: string): Promise<ProjectFingerprint> {
    const projectRoot = await resolveProjectRoot(projectPath);
    const { paths } = await this.#list(projectRoot, true, false);
    const slices = new WorkSlices();
    const files = new Map<string, string>();
    for (const path of paths) {
      if (slices.isOver()) await slices.pause();
      const status = lstatSync(join(projectRoot, path), { throwIfNoEntry: false });
      if (status?.isFile()) files.set(path, signatureOf(status));
    }
    return { projectRoot, capturedAt: Date.now(), files };
  }
}

/** The folders of one capture that are folders all the way up: what lies behind a link is not the project's. */
class RealFolders {
  readonly #root: string;
  readonly #known = new Map<string, boolean>([['', true]]);

  constructor(root: string) {
    this.#root = root;
  }

  statusOf(path: string): Stats | undefined {
    const end = path.lastIndexOf('/', path.length - 2);
    return this.#isReal(path.slice(0, Math.max(end, 0))) ? lstatSync(join(this.#root, path), { throwIfNoEntry: false }) : undefined;
  }

  #isReal(folder: string): boolean {
    const known = this.#known.get(folder);
    if (known !== undefined) return known;
    const parent = folder.slice(0, Math.max(folder.lastIndexOf('/'), 0));
    const real = this.#isReal(parent) && lstatSync(join(this.#root, folder), { throwIfNoEntry: false })?.isDirectory() === true;
    this.#known.set(folder, real);
    return real;
  }
}

/** A link or a file that is gone by now is absent; one that belongs to somebody else is left out. */
async function readRegularFile(path: string, maxBytes: number): Promise<Buffer | 'absent' | 'skipped'> {
  try {
    const file = await open(path, constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK);
    try {
      const content = await file.readFile();
      return content.length > maxBytes ? 'skipped' : content;
    } finally {
      await file.close();
    }
  } catch (error) {
    const code = errorCode(error);
    if (code === 'ENOENT' || code === 'ENOTDIR' || code === 'ELOOP' || code === 'EISDIR') return 'absent';
    if (code === 'EACCES' || code === 'EPERM') return 'skipped';
    throw error;
  }
}

function signatureOf({ dev, ino, size, mtimeMs, ctimeMs }: Stats): string {
  return `${dev}:${ino}:${size}:${mtimeMs}:${ctimeMs}`;
}

async function resolveProjectRoot(projectPath: string): Promise<string> {
  if (projectPath.trim() === '') throw new CheckpointSafetyError('Project path is required');
  const absolute = resolve(projectPath);
  if (!(await lstat(absolute)).isDirectory()) throw new CheckpointSafetyError(`Project path is not a directory: ${absolute}`);
  return realpath(absolute);
}
