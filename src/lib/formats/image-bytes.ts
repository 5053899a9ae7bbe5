const MAGIC_NUMBERS: readonly (readonly [type: string, start: readonly number[]])[] = [
  ['image/png', [0x89, 0x50, 0x4e, 0x47]],
  ['image/jpeg', [0xff, 0xd8, 0xff]],
  ['image/gif', [0x47, 0x49, 0x46]],
  ['image/webp', [0x52, 0x49, 0x46, 0x46]],
  ['image/bmp', [0x42, 0x4d]],
];
const MIN_IMAGE_BYTES = 8;

export interface DataUrl {
  /** Without parameters, in lower case; empty when none is given. */
  mime: string;
  isBase64: boolean;
  payload: string;
}

/** The type an image's first bytes tell. */
export function sniffImageMagic(bytes: Uint8Array): string | undefined {
  if (bytes.length < MIN_IMAGE_BYTES) return undefined;
  return MAGIC_NUMBERS.find(([, start]) => start.every((byte, index) => bytes[index] === byte))?.[0];
}

/** Nothing when the address has no payload. */
export function parseDataUrl(url: string): DataUrl | undefined {
  const comma = url.indexOf(',');
  if (!/^data:/i.test(url) || comma < 0) return undefined;
  const [mime = '', ...parameters] = url
    .slice('data:'.length, comma)
    .split(';')
    .map((part) => part.trim().toLowerCase());
  return { mime, isBase64: parameters.includes('base64'), payload: url.slice(comma + 1) };
}
