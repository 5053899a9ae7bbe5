/*
 * Turns the bytes of a PNG into plain rows of pixels, and cuts full-height strips out of such
 * pictures. Decoding walks the chunks, checks the header, inflates the image data and then undoes
 * the filter of each line from pixels already restored.
 */
import { inflateSync } from 'node:zlib';
import type { Picture } from './tray.ts';

const SIGNATURE = '89504e470d0a1a0a';
const FIRST_CHUNK = 8;
const BYTES_PER_PIXEL = 4;

/** Reads the one kind of PNG that the program's own pictures are: eight bits each of red, green, blue and alpha, not interlaced. */
export function decodePng(file: Buffer): Picture {
  const header = chunksOf(file).find(({ type }) => type === 'IHDR')?.data;
  // A missing header chunk ends here too, as undefined differs from the expected value.
  if (file.toString('hex', 0, FIRST_CHUNK) !== SIGNATURE || header?.readUInt16BE(8) !== 0x0806 || header[12] !== 0) {
    throw new TypeError('This is not a PNG picture with red, green, blue and alpha');
  }
  const width = header.readUInt32BE(0);
  const height = header.readUInt32BE(4);
  // The IDAT chunks are pieces of one compressed stream, so they must be joined in order before
  // inflating.
  const lines = inflateSync(
    Buffer.concat(
      chunksOf(file)
        .filter(({ type }) => type === 'IDAT')
        .map(({ data }) => data),
    ),
  );
  const stride = width * BYTES_PER_PIXEL;
  const pixels = new Uint8Array(stride * height);
  for (let row = 0; row < height; row++) {
    // A filter byte precedes each line: at width 2 the stride is 8, and row 1 starts at byte 9.
    const filter = lines[row * (stride + 1)];
    for (let column = 0; column < stride; column++) {
      const at = row * stride + column;
      const left = column < BYTES_PER_PIXEL ? 0 : (pixels[at - BYTES_PER_PIXEL] ?? 0);
      const above = row === 0 ? 0 : (pixels[at - stride] ?? 0);
      const corner = column < BYTES_PER_PIXEL || row === 0 ? 0 : (pixels[at - stride - BYTES_PER_PIXEL] ?? 0);
      // Storing into a byte array wraps at 256, as the filters require: 200 + 100 becomes 44.
      pixels[at] = (lines[row * (stride + 1) + 1 + column] ?? 0) + predict(filter, left, above, corner);
    }
  }
  return { width, height, pixels };
}

/**
 * `left` and `across` count pixels; their sum must stay within `width`, or a row would run into
 * the next.
 */
export function crop({ width, height, pixels }: Picture, left: number, across: number): Picture {
  const part = new Uint8Array(across * height * BYTES_PER_PIXEL);
  for (let row = 0; row < height; row++) {
    const start = (row * width + left) * BYTES_PER_PIXEL;
    part.set(pixels.subarray(start, start + across * BYTES_PER_PIXEL), row * across * BYTES_PER_PIXEL);
  }
  return { width: across, height, pixels: part };
}

function chunksOf(file: Buffer): { type: string; data: Buffer }[] {
  const chunks = [];
  for (let at = FIRST_CHUNK; at + 8 <= file.length;) {
    const length = file.readUInt32BE(at);
    chunks.push({ type: file.toString('latin1', at + 4, at + 8), data: file.subarray(at + 8, at + 8 + length) });
    // Twelve bytes surround the data: length, type and checksum, four each.
    at += length + 12;
  }
  return chunks;
}

function predict(filter: number | undefined, left: number, above: number, corner: number): number {
  switch (filter) {
    case 1:
      return left;
    case 2:
      return above;
    case 3:
      return (left + above) >> 1;
    case 4: {
      // With left 10, above 20 and corner 15 the estimate is 15, so the corner wins. On a tie left
      // goes before above, and above before corner.
      const estimate = left + above - corner;
      const [toLeft, toAbove, toCorner] = [left, above, corner].map((value) => Math.abs(estimate - value)) as [
        number,
        number,
        number,
      ];
      if (toLeft <= toAbove && toLeft <= toCorner) return left;
      return toAbove <= toCorner ? above : corner;
    }
    default:
      return 0;
  }
}
