/*
 * Adapts the general model downloads to speech: it supplies the catalog, brings the engine a model
 * needs, and translates progress for the host. A download is first checked for retirement and then
 * handed on, while cancelling and the list of active downloads go straight through.
 */
import { speechError } from '../../../lib/speech/speech-error.ts';
import type { SpeechDownloadProgress, SpeechModelArtifact, SpeechModelCatalog } from '../../../lib/types/speech.ts';
import { type ModelDownloadState, ModelDownloads } from '../../base/model-downloads.ts';
import type { SpeechEngines, SpeechModelDownloads } from '../speech-backend.ts';
import type { SpeechStorage } from '../storage/speech-storage.ts';

interface DownloaderHost {
  catalog(): SpeechModelCatalog | Promise<SpeechModelCatalog>;
  emitDownload(artifact: SpeechModelArtifact, progress: SpeechDownloadProgress): void;
  recordInstalled(artifact: SpeechModelArtifact, installedAt: number): Promise<void>;
  engines: Pick<SpeechEngines, 'provisionFor'>;
}

/** Fetches the catalog's speech models, and with the first of a runtime its engine. */
export class SpeechArtifactDownloader implements SpeechModelDownloads {
  readonly #host: DownloaderHost;
  readonly #downloads: ModelDownloads<SpeechModelArtifact>;

  constructor(
    storage: Pick<SpeechStorage, 'stagingDirectory' | 'stagingFile' | 'modelDirectory'>,
    host: DownloaderHost,
  ) {
    this.#host = host;
    // The catalog is asked for anew on each call. The engine is fetched under the download's own
    // signal, so cancelling reaches it too, and if it fails the model is not installed.
    this.#downloads = new ModelDownloads<SpeechModelArtifact>(storage, {
      catalog: async () => (await host.catalog()).artifacts,
      prepare: ({ runtime }, signal) => host.engines.provisionFor(runtime, signal),
      emitDownload: (artifact, state) => host.emitDownload(artifact, progressOf(state)),
      recordInstalled: (artifact, installedAt) => host.recordInstalled(artifact, installedAt),
    });
  }

  get active(): readonly string[] {
    return this.#downloads.active;
  }

  async download(artifactId: string, mode: 'resume' | 'restart' = 'resume'): Promise<void> {
    // An unknown id is not refused here: find gives undefined, which isn't 'retired', and the
    // shared downloads then report it as not found.
    const { artifacts } = await this.#host.catalog();
    if (artifacts.find(({ id }) => id === artifactId)?.qualification.status === 'retired')
      throw new Error('Retired model artifacts cannot be downloaded.');
    await this.#downloads.download(artifactId, mode);
  }

  cancel(artifactId: string): boolean {
    return this.#downloads.cancel(artifactId);
  }

  abortAll(): void {
    this.#downloads.abortAll();
  }
}

/**
 * Only a failed state carries a raw error, which is turned into a coded one; other states pass
 * unchanged.
 */
function progressOf(state: ModelDownloadState): SpeechDownloadProgress {
  return state.state === 'failed' ? { ...state, error: speechError(state.error, 'download-failed') } : state;
}
