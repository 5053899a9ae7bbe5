import type { MediaCraft } from '../../../lib/design/crafts.ts';
import { errorText } from '../../../lib/error-text.ts';
import {
  isMediaProviderId,
  MEDIA_PROVIDER_IDS,
  MEDIA_PROVIDERS,
  mediaProviderLabel,
  type MediaGenerationState,
  type MediaModelRef,
  type MediaProviderId,
} from '../../../lib/providers/media-models.ts';
import { mediaProviderTokenRef } from '../../../lib/secrets/secret-refs.ts';
import type { AppConfig } from '../../../lib/types/app-config.ts';
import type { UnknownRecord } from '../../../lib/validation.ts';
import { Logger } from '../../base/logger.ts';
import { addKeyMask } from '../../base/secret-masks.ts';
import type { SecretsService } from '../../secrets/secrets-service.ts';
import type { JsonStoreStorage } from '../../storage/json-store.ts';
import { MediaRuns, type MediaRun } from './media-runs.ts';
import { ReplicateProvider, type MediaGenerationCall, type MediaProviderClient } from './replicate-provider.ts';

/** How long the app waits for one run. */
export const MEDIA_GENERATION_TIMEOUT_MS: Readonly<Record<MediaCraft, number>> = {
  image: 5 * 60_000,
  audio: 10 * 60_000,
  video: 20 * 60_000,
};

interface MediaGenerationOptions {
  storage: JsonStoreStorage;
  config(): Promise<Pick<AppConfig, 'mediaGeneration'>>;
  vault: Pick<SecretsService, 'isAvailable' | 'exists' | 'save' | 'resolve' | 'remove'>;
  createProvider?: (providerId: string, token: string) => MediaProviderClient;
}

export interface GeneratedMedia {
  url: string;
  jobId: string | null;
  providerLabel: string;
}

/** Runs the user's hosted models. The provider and its token are read for each run, so a change applies to the next. */
export class MediaGenerationService {
  readonly #options: MediaGenerationOptions;
  readonly #runs: MediaRuns;

  constructor(options: MediaGenerationOptions) {
    this.#options = options;
    this.#runs = new MediaRuns(options.storage);
  }

  async state(): Promise<MediaGenerationState> {
    const { providerId } = (await this.#options.config()).mediaGeneration;
    const { vault } = this.#options;
    const chosen = isMediaProviderId(providerId) ? providerId : null;
    return {
      providerId: chosen,
      providerLabel: chosen && mediaProviderLabel(chosen),
      hasToken: chosen !== null && (await vault.exists(mediaProviderTokenRef(chosen))),
      secureStorageAvailable: vault.isAvailable(),
      providers: MEDIA_PROVIDER_IDS.map((id) => {
        const { endpoint: _, ...provider } = MEDIA_PROVIDERS[id];
        return provider;
      }),
    };
  }

  async setToken(providerId: MediaProviderId, token: string): Promise<void> {
    const value = token.trim();
    if (value === '') throw new Error('The generation token must not be empty');
    await this.#options.vault.save(value, mediaProviderTokenRef(providerId), {
      scope: 'media',
      ownerId: providerId,
      label: `${mediaProviderLabel(providerId)} API token`,
    });
  }

  async clearToken(providerId: MediaProviderId): Promise<void> {
    await this.#options.vault.remove(mediaProviderTokenRef(providerId));
  }

  /** The run is over once `save` has its file: should the app end before, the next request for the same goes on with it. */
  async generate<Saved>(
    craft: MediaCraft,
    ref: MediaModelRef,
    input: UnknownRecord,
    save: (media: GeneratedMedia) => Promise<Saved>,
  ): Promise<Saved> {
    const { providerId } = (await this.#options.config()).mediaGeneration;
    if (providerId === '')
      throw new Error('No generation provider is configured. The user chooses one in Settings, Design, Generation.');
    const providerLabel = mediaProviderLabel(providerId);
    const { vault } = this.#options;
    const tokenRef = mediaProviderTokenRef(providerId);
    if (!(await vault.exists(tokenRef)))
      throw new Error(`No ${providerLabel} token is stored. The user adds one in Settings, Design, Generation.`);
    // One that can't be read says why: another would help nobody while the keychain is locked.
    const token = await vault.resolve(tokenRef);
    addKeyMask(token);
    const provider = (this.#options.createProvider ?? createProvider)(providerId, token);
    const call = { ref, input, timeoutMs: MEDIA_GENERATION_TIMEOUT_MS[craft] };
    let run = await this.#runs.takeOver(call);
    let media = run && (await this.#finish(provider, call, run));
    try {
      media ??= await provider.generate({ ...call, onBegun: (begun) => this.#runs.note(call, (run = begun)) });
      return await save({ ...media, providerLabel });
    } finally {
      if (run) await this.#runs.forget(run);
    }
  }

  /** An agent that the end of the app has cut off asks for the same again, which is on its way and paid for. */
  async #finish(
    provider: MediaProviderClient,
    call: MediaGenerationCall,
    earlier: MediaRun,
  ): Promise<Omit<GeneratedMedia, 'providerLabel'> | undefined> {
    try {
      return await provider.generate({ ...call, earlier });
    } catch (error) {
      // It has failed, or its file is gone by now.
      Logger.info('A media run of before the last start came to nothing', { run: earlier.id, error: errorText(error) });
      await this.#runs.forget(earlier);
      return undefined;
    }
  }
}

function createProvider(providerId: string, token: string): MediaProviderClient {
  if (providerId === 'replicate') return new ReplicateProvider({ token });
  throw new Error(`The generation provider "${providerId}" has no client in this app.`);
}
