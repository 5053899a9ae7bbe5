/** The services that generate pictures, clips and sounds, in the order settings offer them. */
export const MEDIA_PROVIDER_IDS = ['replicate'] as const;
export type MediaProviderId = (typeof MEDIA_PROVIDER_IDS)[number];

const PROVIDER_HOST = 'replicate.com';
const MAX_REFERENCE_LENGTH = 200;
const NAME = /^[A-Za-z0-9][A-Za-z0-9._-]*$/;
const VERSION = /^[0-9a-f]{40,64}$/i;

/** A hosted model, or one pinned version of it. */
export type MediaModelRef = { kind: 'model'; owner: string; name: string } | { kind: 'version'; version: string };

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
