/** The services that generate pictures, clips and sounds, in the order settings offer them. */
export const MEDIA_PROVIDER_IDS = ['replicate'] as const;
export type MediaProviderId = (typeof MEDIA_PROVIDER_IDS)[number];

const PROVIDER_HOST = 'replicate.com';

export interface MediaProvider {
  id: MediaProviderId;
  label: string;
  /** Where the user makes an API token. */
  keyUrl: string;
  description: string;
}

export const MEDIA_PROVIDERS: Readonly<Record<MediaProviderId, MediaProvider & { endpoint: string }>> = {
  replicate: {
    id: 'replicate',
    label: 'Replicate',
    keyUrl: `https://${PROVIDER_HOST}/account/api-tokens`,
    description:
      'One token reaches hosted image, video and audio models, so the model you assign to a craft is your choice rather than this app building a separate integration for each one.',
    endpoint: `https://api.${PROVIDER_HOST}/v1`,
  },
};

export interface MediaGenerationState {
  providerId: MediaProviderId | null;
  providerLabel: string | null;
  hasToken: boolean;
  /** Without it no token can be kept. */
  secureStorageAvailable: boolean;
  providers: MediaProvider[];
}

const MAX_REFERENCE_LENGTH = 200;
const NAME = /^[A-Za-z0-9][A-Za-z0-9._-]*$/;
const VERSION = /^[0-9a-f]{40,64}$/i;

/** A hosted model, or one pinned version of it. */
export type MediaModelRef = { kind: 'model'; owner: string; name: string } | { kind: 'version'; version: string };

/** A later version of the app may have stored an id that this one does not know. */
export function mediaProviderLabel(id: string): string {
  return isMediaProviderId(id) ? MEDIA_PROVIDERS[id].label : id;
}

export function isMediaProviderId(value: unknown): value is MediaProviderId {
  return MEDIA_PROVIDER_IDS.some((id) => id === value);
}

/** Reads "owner/name", the address of the provider's model page, or a version's digits. */
export function parseMediaModelRef(raw: string): MediaModelRef | null {
  const text = raw.trim();
  if (text === '' || text.length > MAX_REFERENCE_LENGTH) return null;
  const candidate = /^https?:\/\//i.test(text) ? modelPathOf(text) : text;
  if (candidate === null) return null;
  if (VERSION.test(candidate)) return { kind: 'version', version: candidate.toLowerCase() };
  const [owner = '', name = '', ...rest] = candidate.split('/');
  return rest.length === 0 && NAME.test(owner) && NAME.test(name) ? { kind: 'model', owner, name } : null;
}

export function isValidMediaModel(value: unknown): value is string {
  return typeof value === 'string' && parseMediaModelRef(value) !== null;
}

function modelPathOf(address: string): string | null {
  const url = URL.parse(address);
  if (url === null || (url.hostname !== PROVIDER_HOST && !url.hostname.endsWith(`.${PROVIDER_HOST}`))) return null;
  return url.pathname.split('/').filter(Boolean).slice(-2).join('/');
}
