import type { MediaCraft } from '../../../lib/design/crafts.ts';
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
import { addKeyMask } from '../../base/secret-masks.ts';
import type { SecretsService } from '../../secrets/secrets-service.ts';
import { ReplicateProvider, type MediaProviderClient } from './replicate-provider.ts';

/** How long the app waits for one run. */
export const MEDIA_GENERATION_TIMEOUT_MS: Readonly<Record<MediaCraft, number>> = {
  image: 5 * 60_000,
  audio: 10 * 60_000,
  video: 20 * 60_000,
};

interface MediaGenerationOptions {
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

  constructor(options: MediaGenerationOptions) {
    this.#options = options;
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

  async generate(craft: MediaCraft, ref: MediaModelRef, input: UnknownRecord): Promise<GeneratedMedia> {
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
    const timeoutMs = MEDIA_GENERATION_TIMEOUT_MS[craft];
    return { ...(await provider.generate({ ref, input, timeoutMs })), providerLabel };
  }
}

function createProvider(providerId: string, token: string): MediaProviderClient {
  if (providerId === 'replicate') return new ReplicateProvider({ token });
  throw new Error(`The generation provider "${providerId}" has no client in this app.`);
}
