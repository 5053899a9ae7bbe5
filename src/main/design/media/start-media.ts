/*
 * Creates the media generation service and opens it to the user interface over three IPC channels,
 * which read its state, set a token and clear one. Arguments arrive there as unknown values and
 * are checked before the service sees them. Both changes answer with the new state, which spares
 * the interface a second call.
 */
import { isMediaProviderId, MEDIA_PROVIDER_IDS, type MediaProviderId } from '../../../lib/providers/media-models.ts';
import type { Core } from '../../core/core.ts';
import { MediaGenerationService } from './media-generation-service.ts';

const MAX_TOKEN_LENGTH = 512;

/** Serves Settings, Design, Generation. */
export function startMedia({ ipc, storage, vault }: Core): MediaGenerationService {
  // The configuration is passed as a function, so the service can read the current one each time.
  const service = new MediaGenerationService({ storage, config: () => storage.getConfig(), vault });
  ipc.handle('mediaGeneration:getState', () => service.state());
  ipc.handle('mediaGeneration:setToken', async (_event, providerId, token) => {
    await service.setToken(requireProvider(providerId), requireToken(token));
    return service.state();
  });
  ipc.handle('mediaGeneration:clearToken', async (_event, providerId) => {
    await service.clearToken(requireProvider(providerId));
    return service.state();
  });
  return service;
}

function requireProvider(value: unknown): MediaProviderId {
  if (isMediaProviderId(value)) return value;
  throw new TypeError(`Generation provider must be one of ${MEDIA_PROVIDER_IDS.join(', ')}`);
}

/**
 * Returns the trimmed token, and the length is measured after trimming. A line break at the end of
 * a pasted token therefore does no harm, while one in the middle is refused as a control
 * character.
 */
export function requireToken(value: unknown): string {
  if (typeof value !== 'string') throw new TypeError('The generation token must be a string');
  const token = value.trim();
  if (token === '') throw new TypeError('The generation token must not be empty');
  if (token.length > MAX_TOKEN_LENGTH) throw new TypeError('The generation token is too long');
  if (/\p{Cc}/u.test(token)) throw new TypeError('The generation token must not contain control characters');
  return token;
}
