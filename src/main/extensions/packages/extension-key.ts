import { createHash, generateKeyPairSync } from 'node:crypto';

const MIN_KEY_LENGTH = 32;
const MAX_KEY_LENGTH = 8_192;
const BASE64 = /^[A-Za-z0-9+/\s]+={0,2}\s*$/;
const FIRST_LETTER = 'a'.charCodeAt(0);

/** An id is written from the first half of the digest of its publisher's key. */
export const deriveExtensionId = (publicKey: Uint8Array): string =>
  extensionIdText(createHash('sha256').update(publicKey).digest().subarray(0, 16));

/** A letter for each half byte. */
export const extensionIdText = (bytes: Uint8Array): string =>
  [...bytes]
    .flatMap((byte) => [byte >> 4, byte & 15])
    .map((half) => String.fromCharCode(FIRST_LETTER + half))
    .join('');

/** The id that a manifest's `key` pins; null when it pins none. */
export function extensionIdFromManifestKey(key: unknown): string | null {
  if (typeof key !== 'string' || key.length > MAX_KEY_LENGTH || !BASE64.test(key)) return null;
  const bytes = Buffer.from(key, 'base64');
  return bytes.length === 0 ? null : deriveExtensionId(bytes);
}

export const isValidBase64Key = (value: unknown): value is string =>
  typeof value === 'string' && value.length >= MIN_KEY_LENGTH && extensionIdFromManifestKey(value) !== null;

/** For an extension without a publisher; nobody ever signs with it. */
export function generateExtensionKey(): string {
  const { publicKey } = generateKeyPairSync('ec', { namedCurve: 'P-256' });
  return publicKey.export({ type: 'spki', format: 'der' }).toString('base64');
}
