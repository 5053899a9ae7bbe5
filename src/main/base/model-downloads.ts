/*
 * Fetches the files of one catalog model into a staging folder, swaps that folder into the model's
 * own place and has the host record it. `download` claims the id in the map of running downloads,
 * looks the model up and hands over to `#fetch`, which reports to the host through states. The
 * controllers in that map are how `cancel` and `abortAll` reach a running download. The staging
 * folder's name depends on the id alone, so a later call finds the bytes that a broken run left
 * and goes on from them, unless told to restart.
 */
import { mkdir, readdir, rm } from 'node:fs/promises';
import { errorCode } from '../../lib/error-code.ts';
import { assertDiskSpace } from './disk-space.ts';
import { explainSilence, isNetworkError } from './network-error.ts';
import { downloadStagedArtifact, stagedArtifactBytes, type StagedFile } from './staged-download.ts';
import { swapFolder } from './swap-folder.ts';

const PROGRESS_INTERVAL_MS = 120;

/**
 * `byteSize` is taken from the catalog as it stands, not added up from `files`. It is both the
 * total that is shown and the base of the disk space check.
 */
interface DownloadableModel {
  id: string;
  files: readonly StagedFile[];
  byteSize: number;
}

/**
 * A full run goes from `downloading`, repeated as bytes come in, through `verifying` to
 * `installed`. `failed` may also be the first state of a run, when the disk space check throws.
 */
export type ModelDownloadState =
  | { state: 'downloading'; bytesReceived: number; totalBytes: number; resumedFromBytes?: number }
  | { state: 'verifying'; bytesReceived: number; totalBytes: number }
  | { state: 'installed'; installedAt: number }
  /** The bytes are kept for the next try. */
  | { state: 'cancelled'; cancelledAt: number; bytesReceived: number; totalBytes: number }
  | { state: 'failed'; failedAt: number; error: unknown; bytesReceived: number; totalBytes: number };

interface ModelFolders {
  readonly stagingDirectory: string;
  stagingFile(name: string): string;
  modelDirectory(id: string): string;
}

interface DownloadHost<Model> {
  catalog(): readonly Model[] | Promise<readonly Model[]>;
  /** Brings what the model needs beside its own files. */
  prepare?(model: Model, signal: AbortSignal): Promise<void>;
  emitDownload(model: Model, state: ModelDownloadState): void;
  recordInstalled(model: Model, installedAt: number): Promise<void>;
}

/** Fetches models of a catalog. What a broken download has left is where the next one goes on. */
export class ModelDownloads<Model extends DownloadableModel> {
  readonly #storage: ModelFolders;
  readonly #host: DownloadHost<Model>;
  readonly #running = new Map<string, AbortController>();

  constructor(storage: ModelFolders, host: DownloadHost<Model>) {
    this.#storage = storage;
    this.#host = host;
  }

  /** The models that are being fetched. */
  get active(): string[] {
    return [...this.#running.keys()];
  }

  async download(artifactId: string, mode: 'resume' | 'restart' = 'resume'): Promise<void> {
    // Nothing is awaited between this check and the `set` below, so two calls for one id can't
    // both pass. After `cancel` the id stays taken until the aborted run has settled; a new try
    // before that is refused.
    if (this.#running.has(artifactId)) throw new Error('Model download is already active.');
    const controller = new AbortController();
    this.#running.set(artifactId, controller);
    try {
      const artifact = (await this.#host.catalog()).find(({ id }) => id === artifactId);
      if (!artifact) throw new Error('Model artifact was not found.');
      await this.#fetch(artifact, mode, controller.signal);
    } finally {
      // `abortAll` empties the map while its downloads are still winding down, and a new one may
      // have claimed the id since. Without the comparison the old run would remove the new one's
      // controller, and `cancel` would no longer find it.
      if (this.#running.get(artifactId) === controller) this.#running.delete(artifactId);
    }
  }

  /** Answers whether there was one to cancel. */
  cancel(artifactId: string): boolean {
    const controller = this.#running.get(artifactId);
    controller?.abort();
    return controller !== undefined;
  }

  abortAll(): void {
    for (const controller of this.#running.values()) controller.abort();
    this.#running.clear();
  }

  async #fetch(artifact: Model, mode: 'resume' | 'restart', signal: AbortSignal): Promise<void> {
    const { id, files, byteSize: totalBytes } = artifact;
    const staging = this.#storage.stagingFile(`${id}.download`);
    const emit = (state: ModelDownloadState) => this.#host.emitDownload(artifact, state);
    // The clearing here and the count below stand outside the `try`: if they throw, the caller
    // gets the error, but the host gets no state.
    if (mode === 'restart') await rm(staging, { recursive: true, force: true });
    else await this.#discardOlderStaging(id);
    const kept = await stagedArtifactBytes(staging, files);
    try {
      await mkdir(this.#storage.stagingDirectory, { recursive: true });
      // Asks for room for the missing bytes alone: of 4,000 with 1,500 kept, that is 2,500.
      await assertDiskSpace(this.#storage.stagingDirectory, totalBytes - kept);
      const resumed = kept > 0 ? { resumedFromBytes: kept } : {};
      emit({ state: 'downloading', bytesReceived: kept, totalBytes, ...resumed });
      await this.#host.prepare?.(artifact, signal);
      let reportedAt = Date.now();
      const bytesReceived = await downloadStagedArtifact({
        directory: staging,
        files,
        signal,
        onProgress: (received) => {
          // Reports that come too soon are dropped, perhaps the last one too; the `verifying`
          // state carries the final count.
          if (Date.now() - reportedAt < PROGRESS_INTERVAL_MS) return;
          reportedAt = Date.now();
          emit({ state: 'downloading', bytesReceived: received, totalBytes, ...resumed });
        },
      }).catch((error: unknown) => {
        // An abort goes on unchanged. `isNetworkError` counts an `AbortError` as a broken
        // connection, so a cancelled download would otherwise end with advice to check the
        // network.
        throw signal.aborted ? error : withNextStep(error);
      });
      emit({ state: 'verifying', bytesReceived, totalBytes });
      await replaceFolder(staging, this.#storage.modelDirectory(id));
      const installedAt = Date.now();
      // Comes after the swap, so that a swap that throws leaves no record of an installed model.
      await this.#host.recordInstalled(artifact, installedAt);
      emit({ state: 'installed', installedAt });
    } catch (error) {
      // Counted on disk again, because `kept` dates from before the download.
      const bytesReceived = await stagedArtifactBytes(staging, files);
      emit(
        signal.aborted
          ? { state: 'cancelled', cancelledAt: Date.now(), bytesReceived, totalBytes }
          : {
              state: 'failed',
              failedAt: Date.now(),
              error,
              bytesReceived,
              totalBytes,
            },
      );
      throw error;
    }
  }

  /** Each download used to have a folder of its own. */
  async #discardOlderStaging(artifactId: string): Promise<void> {
    for (const name of await readdir(this.#storage.stagingDirectory).catch(() => [])) {
      // For the id `tiny`, this matches `tiny.`, 36 hex digits or dashes, then `.download`. The
      // folder in use now, `tiny.download`, has no such middle part and stays.
      const isOlder =
        name.startsWith(`${artifactId}.`) && /^\.[0-9a-f-]{36}\.download$/.test(name.slice(artifactId.length));
      if (isOlder) await rm(this.#storage.stagingFile(name), { recursive: true, force: true });
    }
  }
}

/** What to do about a download that broke off; what has arrived is kept. */
export function withNextStep(error: unknown): unknown {
  if (errorCode(error) === 'ENOSPC')
    return new Error('There is no disk space left for this model. Free up space and try again.', { cause: error });
  return isNetworkError(error)
    ? new Error(explainSilence(error, 'The download broke off. Check the connection and try again.'), { cause: error })
    : error;
}

/** The former folder stands until the new one is in its place. */
async function replaceFolder(source: string, destination: string): Promise<void> {
  const previous = `${destination}.previous`;
  await rm(previous, { recursive: true, force: true });
  await swapFolder(source, destination, previous);
  // Not reached when the swap throws, so this line can't delete the former folder before the new
  // one has taken over.
  await rm(previous, { recursive: true, force: true });
}
