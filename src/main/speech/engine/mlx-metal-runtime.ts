/*
 * Chooses a Metal library for the MLX worker and keeps both in one runtime folder, with a state
 * file that records where each came from. `status` only looks, `prepare` links or copies what the
 * machine already has, and `ensure` turns to `download` when there is no library to use. A
 * download installs the library into the folder, drops the old state and then goes through
 * `prepare` like any other. Cached results are shared between these paths: a preparation that runs
 * clears the cached status, and a download clears the remembered worker path.
 */
import { createHash } from 'node:crypto';
import { chmod, copyFile, link, mkdir, readFile, rename, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { SingleFlight } from '../../../lib/async/single-flight.ts';
import { errorText } from '../../../lib/error-text.ts';
import type { MlxMetalRuntimeStatus } from '../../../lib/types/speech.ts';
import { isRecord } from '../../../lib/validation.ts';
import { extractArchive } from '../../base/extract-archive.ts';
import { fetchVerified } from '../../base/fetch-verified.ts';
import { type Log, Logger } from '../../base/logger.ts';
import { atomicWrite, isFile } from '../../base/stored-files.ts';
import {
  findMetallibUnder,
  METALLIB_FILE_NAME,
  type MetalLibrary,
  type MetalLibrarySource,
  resolveCandidate,
} from './metal-libraries.ts';
import { MLX_METAL_RELEASE, type MlxMetalRelease } from './mlx-release.ts';

const WORKER_FILE_NAME = 'mlx-worker';
const STATE_FILE_NAME = 'state.json';
const WHEEL_SEARCH_DEPTH = 6;
/**
 * The origins that a stored state may name. A state with an origin not listed here is discarded by
 * `#readState`, so a new kind of source has to be added here too.
 */
const SOURCES: readonly MetalLibrarySource[] = ['environment', 'managed', 'development', 'python'];
const UNSUPPORTED = 'The MLX engine runs on macOS on Apple silicon only.';

/** The file that a placed one came from, as it was then. */
interface PlacedFile {
  source: string;
  size: number;
  /**
   * Compared together with the size to tell whether the source has changed, which spares hashing a
   * large file.
   */
  mtimeMs: number;
}

/**
 * The content of `state.json`. Changing its shape calls for another version number, since
 * `#readState` accepts only 1.
 */
interface MlxMetalRuntimeState {
  version: 1;
  worker: PlacedFile;
  metallib: PlacedFile & { sourceType: MetalLibrarySource };
}

interface MlxMetalRuntimeOptions {
  release?: MlxMetalRelease | undefined;
  platformKey?: string;
  /**
   * Replaces `process.env` altogether when given; the two are not merged.
   */
  env?: Readonly<Record<string, string | undefined>>;
  home?: string;
  /** Unpacks a ZIP archive. */
  unzip?: (archive: string, folder: string, signal?: AbortSignal) => Promise<void>;
  log?: Pick<Log, 'info'>;
}

/** Puts the MLX worker and a Metal library side by side, since MLX looks for the library beside its program. */
export class MlxMetalRuntime {
  readonly #worker: string;
  readonly #root: string;
  readonly #options: MlxMetalRuntimeOptions;
  readonly #release: MlxMetalRelease | undefined;
  readonly #preparations = new SingleFlight<string>();
  readonly #downloads = new SingleFlight<MlxMetalRuntimeStatus>();
  /**
   * The last answer of `status`, dropped whenever a preparation has run, whether it succeeded or
   * failed.
   */
  #status: MlxMetalRuntimeStatus | undefined;
  /**
   * Set by the first successful preparation and cleared by a download, which needs a fresh one.
   */
  #prepared: string | undefined;
  /**
   * The message of the last failed preparation, until one succeeds. A failed download does not set
   * it unless its final `prepare` is what failed.
   */
  #failure: string | undefined;

  /** `worker` is the program as it ships with the app. */
  constructor(worker: string, root: string, options: MlxMetalRuntimeOptions = {}) {
    this.#worker = worker;
    this.#root = root;
    this.#options = options;
    this.#release = options.release ?? MLX_METAL_RELEASE;
  }

  supported(): boolean {
    return (this.#options.platformKey ?? `${process.platform}-${process.arch}`) === 'darwin-arm64';
  }

  runtimeDirectory(): string {
    return this.#root;
  }

  #workerPathInRuntime(): string {
    return join(this.#root, WORKER_FILE_NAME);
  }

  #metallibPath(): string {
    return join(this.#root, METALLIB_FILE_NAME);
  }

  unavailableReason(): string | undefined {
    return this.#failure;
  }

  /**
   * On an unsupported platform neither the state nor the library is looked up. A library found
   * with Python but not placed yet gives `available` true, `prepared` false and `downloadRequired`
   * false, as `prepare` can do the rest without the network.
   */
  async status(force = false): Promise<MlxMetalRuntimeStatus> {
    if (this.#status && !force) return this.#status;
    const isSupported = this.supported();
    const candidate = isSupported ? await this.#candidate(await this.#readState()) : undefined;
    const isPrepared = isSupported && (await this.isPrepared());
    return (this.#status = {
      runtimeDirectory: this.#root,
      metallibVersion: this.#release?.version ?? '',
      metallibSha256: this.#release?.metallibSha256 ?? '',
      downloadName: this.#release?.wheelName ?? '',
      downloadByteSize: this.#release?.metallibBytes ?? 0,
      supported: isSupported,
      available: candidate !== undefined || isPrepared,
      prepared: isPrepared,
      downloadRequired: isSupported && candidate === undefined && !isPrepared,
      ...(candidate && { selectedPath: candidate.path, source: candidate.source }),
      ...(isPrepared && { workerPath: this.#workerPathInRuntime() }),
      ...(this.#failure !== undefined && { unavailableReason: this.#failure }),
    });
  }

  async isPrepared(): Promise<boolean> {
    // Looks only at whether both files are there, not at whether they still match their sources;
    // `#materialise` does that.
    return (await isFile(this.#workerPathInRuntime())) && (await isFile(this.#metallibPath()));
  }

  /** Answers the program to start. Never fetches anything. */
  async prepare(signal?: AbortSignal): Promise<string> {
    // Once prepared, later calls do not touch the disk.
    if (this.#prepared !== undefined) return this.#prepared;
    try {
      // Overlapping calls share one run under the fixed key, so two of them do not delete and link
      // the same files at once.
      const path = await this.#preparations.run('engine', () => this.#materialise(signal));
      this.#prepared = path;
      this.#failure = undefined;
      return path;
    } catch (error) {
      // Kept so that `status` and `unavailableReason` can tell the reason after the error itself
      // is gone.
      this.#failure = errorText(error);
      throw error;
    } finally {
      // Both outcomes change what `status` reports: either the worker path or the reason for the
      // failure.
      this.#status = undefined;
    }
  }

  /** Fetches a library where the machine has none: the user has asked for a model that needs it. */
  async ensure(signal?: AbortSignal): Promise<MlxMetalRuntimeStatus> {
    if (!this.supported()) throw new Error(UNSUPPORTED);
    if (await this.isPrepared()) return this.status();
    // A library already on the machine is preferred to a download, and `prepare` then puts it in
    // place.
    if (!(await this.#candidate(await this.#readState()))) return this.download(signal);
    await this.prepare(signal);
    return this.status(true);
  }

  download(signal?: AbortSignal): Promise<MlxMetalRuntimeStatus> {
    return this.#downloads.run('engine', async () => {
      if (!this.supported()) throw new Error(UNSUPPORTED);
      if (!this.#release)
        throw new Error('This build has no MLX release to download. Install mlx with Python, and the app uses that.');
      await this.#install(this.#release, signal);
      // The old state may name Python as the origin of the library that was just replaced. Left in
      // place, it would give the downloaded file that origin; without it, `#candidate` falls back
      // to `managed`.
      await rm(join(this.#root, STATE_FILE_NAME), { force: true }).catch(() => undefined);
      // Otherwise `prepare` would answer from memory and no new state would be written.
      this.#prepared = undefined;
      await this.prepare(signal);
      (this.#options.log ?? Logger).info('Installed the MLX Metal library', this.#metallibPath());
      return this.status(true);
    });
  }

  #candidate(state: MlxMetalRuntimeState | undefined): Promise<MetalLibrary | undefined> {
    const path = this.#metallibPath();
    // The placed library is offered under its first origin. If the state says it came from a
    // Python folder, the source is `python`; with no state, or with the runtime's own path as the
    // source, the first is `managed` and the second keeps to it as well.
    const source = state && state.metallib.source !== path ? state.metallib.sourceType : 'managed';
    const { env = process.env, home } = this.#options;
    return resolveCandidate({
      managed: { path, source },
      worker: this.#worker,
      env,
      ...(home !== undefined && { home }),
    });
  }

  async #materialise(signal?: AbortSignal): Promise<string> {
    if (signal?.aborted) throw new Error('Speech operation cancelled.');
    if (!this.supported()) throw new Error(UNSUPPORTED);
    // Read before anything is placed, since it decides which of the files can stay.
    const state = await this.#readState();
    const library = await this.#candidate(state);
    if (!library) throw new Error('The MLX engine is not installed yet. Downloading an MLX model installs it.');
    await mkdir(this.#root, { recursive: true });
    // Fails when the app's worker is missing, before either file in the runtime folder is touched.
    const worker = await factsOf(this.#worker);
    const workerPath = this.#workerPathInRuntime();
    // An app update that brings another worker shows up here as a different inode, size or time,
    // and the old one is replaced.
    if (!(await isAlreadyLinked(workerPath, worker, state?.worker)))
      await replaceWithLink(workerPath, this.#worker, 0o755);
    const metallib = await this.#placeLibrary(library, state?.metallib);
    const placed: MlxMetalRuntimeState = { version: 1, worker, metallib };
    // Written after both files are in place, so a failure on the way leaves the earlier record as
    // it was.
    await atomicWrite(join(this.#root, STATE_FILE_NAME), `${JSON.stringify(placed, null, 2)}\n`);
    return workerPath;
  }

  async #placeLibrary(
    { path, source }: MetalLibrary,
    known: MlxMetalRuntimeState['metallib'] | undefined,
  ): Promise<MlxMetalRuntimeState['metallib']> {
    const target = this.#metallibPath();
    const facts = await factsOf(path);
    // The chosen library is the placed one already. Linking it to itself would begin by deleting
    // it, so only its record is carried on, with its first origin where one is known.
    if (path === target) return known ?? { ...facts, sourceType: 'managed' };
    // A change of origin alone is enough to place the library again, even when the file would be
    // the same.
    if (known?.sourceType !== source || !(await isAlreadyLinked(target, facts, known)))
      await replaceWithLink(target, path, 0o644);
    return { ...facts, sourceType: source };
  }

  async #install(release: MlxMetalRelease, signal?: AbortSignal): Promise<void> {
    const { unzip = unzipWithDitto } = this.#options;
    // Inside the runtime folder, so that the rename at the end stays within one file system.
    const staging = join(this.#root, 'staging');
    const wheel = join(staging, release.wheelName);
    const unpacked = join(staging, 'wheel');
    try {
      // Clears what an interrupted run may have left, so that the search below cannot find an old
      // library.
      await rm(staging, { recursive: true, force: true });
      await mkdir(unpacked, { recursive: true });
      // Checks the archive as a whole, before anything is unpacked from it.
      await fetchVerified({
        url: release.wheelUrl,
        destination: wheel,
        checksum: { algorithm: 'sha256', encoding: 'hex', digest: release.wheelSha256 },
        maxBytes: release.wheelCeilingBytes,
        messages: {
          tooLarge: 'The MLX engine download exceeded the expected size.',
          mismatch: 'The MLX engine download failed its checksum verification.',
        },
        signal,
      });
      await unzip(wheel, unpacked, signal);
      const found = await findMetallibUnder(unpacked, WHEEL_SEARCH_DEPTH);
      if (found === undefined) throw new Error('The MLX engine download contained no Metal library.');
      // The library has a pinned digest of its own, apart from that of the archive around it. Any
      // other file that the search turns up ends the installation here.
      if (
        createHash('sha256')
          .update(await readFile(found))
          .digest('hex') !== release.metallibSha256
      )
        throw new Error('The MLX engine download failed its Metal library checksum.');
      // The earlier library goes only now, after both checks have passed; a failed download leaves
      // it in place.
      await rm(this.#metallibPath(), { force: true });
      await rename(found, this.#metallibPath());
      await chmod(this.#metallibPath(), 0o644).catch(() => undefined);
    } finally {
      // Runs after success and failure alike. An error in clearing up is dropped, so it does not
      // hide the one that ended the installation.
      await rm(staging, { recursive: true, force: true }).catch(() => undefined);
    }
  }

  /** Undefined for one of another version, or a damaged one: everything is placed anew then. */
  async #readState(): Promise<MlxMetalRuntimeState | undefined> {
    try {
      const state: unknown = JSON.parse(await readFile(join(this.#root, STATE_FILE_NAME), 'utf8'));
      if (!isRecord(state) || state['version'] !== 1) return undefined;
      const { worker, metallib } = state;
      // `find` hands back the typed entry of the list instead of the unchecked string from the
      // file.
      const sourceType = isRecord(metallib) && SOURCES.find((source) => source === metallib['sourceType']);
      if (!isPlacedFile(worker) || !isPlacedFile(metallib) || !sourceType) return undefined;
      return { version: 1, worker, metallib: { ...metallib, sourceType } };
    } catch {
      // A missing file, as on the first run, ends here as well.
      return undefined;
    }
  }
}

function isPlacedFile(value: unknown): value is PlacedFile {
  return (
    isRecord(value) &&
    typeof value['source'] === 'string' &&
    typeof value['size'] === 'number' &&
    typeof value['mtimeMs'] === 'number'
  );
}

async function factsOf(source: string): Promise<PlacedFile> {
  // Follows symbolic links, so the size and time are those of the file behind the path.
  const { size, mtimeMs } = await stat(source);
  return { source, size, mtimeMs };
}

/** One file under two names, or a copy of the source as it still is. */
async function isAlreadyLinked(target: string, facts: PlacedFile, record: PlacedFile | undefined): Promise<boolean> {
  try {
    const [placed, source] = await Promise.all([stat(target), stat(facts.source)]);
    if (!placed.isFile()) return false;
    // Inode numbers are unique only within a device, so both have to agree.
    if (placed.ino === source.ino && placed.dev === source.dev) return true;
    // For a copy, the source must be the recorded one, unchanged, and the copy must have its size.
    // If the source was recorded with 2,004 bytes and now has 2,010, the answer is false and it is
    // copied again.
    return (
      record?.source === facts.source &&
      record.size === facts.size &&
      record.mtimeMs === facts.mtimeMs &&
      placed.size === facts.size
    );
  } catch {
    // Either file missing or unreadable counts as not placed.
    return false;
  }
}

/** A link saves a second copy of a large file, where the file system allows it. */
async function replaceWithLink(target: string, source: string, mode: number): Promise<void> {
  // The old name has to go first: a link cannot be made over an existing file, and copying into an
  // old hard link would overwrite the file it shares with its former source.
  await rm(target, { force: true });
  await link(source, target).catch(() => copyFile(source, target));
  await chmod(target, mode).catch(() => undefined);
}

/** The system's own program knows ZIP archives. */
function unzipWithDitto(archive: string, folder: string, signal?: AbortSignal): Promise<void> {
  // `-x` extracts and `-k` has the archive read as ZIP.
  return extractArchive('/usr/bin/ditto', ['-x', '-k', archive, folder], signal);
}
