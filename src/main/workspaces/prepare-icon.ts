/*
 * Turns an icon file into bytes that are small enough to store, or throws. SVG, ICO and WebP files
 * within their limits pass unchanged, while a PNG is decoded, shrunk if needed and encoded anew.
 * Size limits are checked in steps, first on the file, then on the pixel count in the PNG header,
 * so that costly work starts only after the cheaper checks have passed.
 */
import { readFile, stat } from 'node:fs/promises';
import { extname } from 'node:path';
import { decodePng, encodePng, isPng } from './png-codec.ts';
import type { Pixels } from './png-codec.ts';
import type { PreparedIcon } from '../../lib/workspace/custom-icon.ts';

/** Longest edge of a stored raster icon, in pixels. */
const MAX_EDGE = 256;
const MAX_SOURCE_BYTES = 8 * 1024 * 1024;
const MAX_SVG_BYTES = 64 * 1024;
const MAX_PACKED_BYTES = 512 * 1024;
const MAX_PIXELS = 4096 * 4096;

/** An icon file made small and safe to store. */
export async function prepareIcon(sourcePath: string): Promise<PreparedIcon> {
  const info = await stat(sourcePath);
  // Checked before reading, so that an oversized file is not loaded into memory.
  if (!info.isFile() || info.size > MAX_SOURCE_BYTES) throw new Error('Project icon is too large');
  const bytes = await readFile(sourcePath);
  const extension = extname(sourcePath).toLowerCase();
  if (isStoredAsItIs(bytes, extension)) return { bytes, extension };
  if (extension !== '.png' || !isPng(bytes)) throw new Error('Project icon cannot be safely decoded');
  // Width and height sit at fixed offsets in the header. Decoding takes four bytes a pixel, 64 MiB
  // at the limit, so the count has to be checked first.
  const pixelCount = bytes.readUInt32BE(16) * bytes.readUInt32BE(20);
  if (pixelCount === 0 || pixelCount > MAX_PIXELS) throw new Error('Project icon has too many pixels');
  return { bytes: encodePng(scaleDown(decodePng(bytes))), extension };
}

/** Width and height from a WebP file's header. */
export function webpDimensions(bytes: Uint8Array): { width: number; height: number } | null {
  const buffer = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  const tag = (offset: number) => buffer.toString('latin1', offset, offset + 4);
  // The furthest reads below, at 27 and 28, end at byte 30.
  if (buffer.length < 30 || tag(0) !== 'RIFF' || tag(8) !== 'WEBP') return null;
  switch (tag(12)) {
    case 'VP8X':
      // This form stores each edge less one, in three bytes.
      return { width: buffer.readUIntLE(24, 3) + 1, height: buffer.readUIntLE(27, 3) + 1 };
    case 'VP8L': {
      if (buffer[20] !== 0x2f) return null;
      const bits = buffer.readUInt32LE(21);
      return { width: (bits & 0x3fff) + 1, height: ((bits >>> 14) & 0x3fff) + 1 };
    }
    case 'VP8 ':
      // The low 14 bits are the size; the upper two are a scaling hint.
      return { width: buffer.readUInt16LE(26) & 0x3fff, height: buffer.readUInt16LE(28) & 0x3fff };
    default:
      return null;
  }
}

/**
 * A PNG gets false whatever its size, as no dimensions are read for it, and so is encoded again.
 * Other kinds that get false are refused by prepareIcon.
 */
function isStoredAsItIs(bytes: Uint8Array, extension: string): boolean {
  if (extension === '.svg') return bytes.length <= MAX_SVG_BYTES;
  if (bytes.length > MAX_PACKED_BYTES) return false;
  if (extension === '.ico') return true;
  const size = extension === '.webp' ? webpDimensions(bytes) : null;
  return size !== null && size.width <= MAX_EDGE && size.height <= MAX_EDGE;
}

function scaleDown(source: Pixels): Pixels {
  // Capped at 1, so small pictures are never enlarged.
  const scale = Math.min(1, MAX_EDGE / Math.max(source.width, source.height));
  const width = Math.max(1, Math.round(source.width * scale));
  const height = Math.max(1, Math.round(source.height * scale));
  const columns = Array.from({ length: width }, (_, x) => between(x, scale, source.width));
  const data = new Uint8Array(width * height * 4);
  let at = 0;
  for (let y = 0; y < height; y++) {
    const row = between(y, scale, source.height);
    for (const column of columns) {
      for (let channel = 0; channel < 4; channel++) {
        const pixel = (line: number, x: number) => source.data[(line * source.width + x) * 4 + channel] ?? 0;
        // Blends across the two columns in each row, then between the two rows.
        const top = pixel(row.from, column.from) * (1 - column.share) + pixel(row.from, column.to) * column.share;
        const bottom = pixel(row.to, column.from) * (1 - column.share) + pixel(row.to, column.to) * column.share;
        data[at++] = Math.round(top * (1 - row.share) + bottom * row.share);
      }
    }
  }
  return { width, height, data };
}

/** The two source positions a target position lies between, and the share of the second. */
function between(target: number, scale: number, length: number): { from: number; to: number; share: number } {
  // Lines up pixel centres rather than edges. At scale 0.5, target 0 gives 0.5 / 0.5 - 0.5 = 0.5:
  // halfway between source pixels 0 and 1. Clamping keeps the edges inside the picture.
  const position = Math.min(length - 1, Math.max(0, (target + 0.5) / scale - 0.5));
  const from = Math.floor(position);
  return { from, to: Math.min(length - 1, from + 1), share: position - from };
}
