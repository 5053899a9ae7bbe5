/*
 * Checks that an unknown value carries icon bytes: a non-empty Uint8Array of at most 524,288 bytes
 * that starts like a WebP file.
 */
import { isRecord } from '../validation.ts';

const MAX_CUSTOM_ICON_BYTES = 524_288;

/** A picture a person chose as an icon, made small by the page. */
export interface CustomIconImage {
  data: Uint8Array;
}

export function validateCustomIconImage(value: unknown, label = 'Icon image'): CustomIconImage {
  if (!isRecord(value) || value.data === undefined) throw new TypeError(`${label} is required`);
  const { data } = value;
  if (!(data instanceof Uint8Array)) throw new TypeError(`${label} must be image bytes`);
  if (data.length === 0) throw new TypeError(`${label} is empty`);
  if (data.length > MAX_CUSTOM_ICON_BYTES) throw new TypeError(`${label} is too large`);
  if (!isWebpImage(data)) throw new TypeError(`${label} must be a WebP image`);
  // A new object with the one checked field, so whatever else the value carried goes no further.
  return { data };
}

function isWebpImage(bytes: Uint8Array): boolean {
  const letters = (start: number) => String.fromCharCode(...bytes.subarray(start, start + 4));
  // A WebP file is a RIFF container: "RIFF" at bytes 0 to 3, a size at 4 to 7, "WEBP" at 8 to 11.
  // Hence the minimum of 12 bytes; the picture itself is not decoded.
  return bytes.length >= 12 && letters(0) === 'RIFF' && letters(8) === 'WEBP';
}

export interface PreparedIcon {
  bytes: Uint8Array;
  /** With its dot, in lower case. */
  extension: string;
}
