/*
 * Turns PNG bytes into plain RGBA pixels and back, with zlib doing the compression. Decoding
 * splits the file into chunks, checks the header, inflates the joined image data, then undoes the
 * row filters and paints pass by pass into one target array. Every colour type and depth ends up
 * as four bytes a pixel, which is also the one form that encoding writes. Input that breaks the
 * checks here throws the same "damaged" error, while zlib throws its own.
 */
import { crc32, deflateSync, inflateSync } from 'node:zlib';

/** 8-bit red, green, blue and alpha, row by row. */
export interface Pixels {
  width: number;
  height: number;
  data: Uint8Array;
}

const SIGNATURE = Buffer.from('89504e470d0a1a0a', 'hex');
/** Samples in a pixel for each colour type: grey, colour, palette, grey with alpha, colour with alpha. */
const CHANNELS: Record<number, number> = { 0: 1, 2: 3, 3: 1, 4: 2, 6: 4 };
/**
 * A colour type without an entry is refused by readHeader just like a depth that is not listed.
 */
const DEPTHS: Record<number, readonly number[]> = {
  0: [1, 2, 4, 8, 16],
  2: [8, 16],
  3: [1, 2, 4, 8],
  4: [8, 16],
  6: [8, 16],
};
/** Start and step of the seven interlaced passes: x, y, step x, step y. */
const INTERLACED = [
  [0, 0, 8, 8],
  [4, 0, 8, 8],
  [0, 4, 4, 8],
  [2, 0, 4, 4],
  [0, 2, 2, 4],
  [1, 0, 2, 2],
  [0, 1, 1, 2],
] as const;
/**
 * An ordinary picture is treated as a single pass over all pixels, so both kinds share one
 * decoding loop.
 */
const PLAIN = [[0, 0, 1, 1]] as const;

interface Header {
  width: number;
  height: number;
  depth: number;
  color: number;
  interlaced: boolean;
}

export function isPng(bytes: Uint8Array): boolean {
  // The 24 bytes reach to the end of width and height at offsets 16 and 20, which prepareIcon
  // reads before it decodes.
  return bytes.length >= 24 && SIGNATURE.equals(bytes.subarray(0, 8));
}

export function decodePng(bytes: Uint8Array): Pixels {
  const chunks = readChunks(bytes);
  const header = readHeader(chunks.find((chunk) => chunk.type === 'IHDR')?.data);
  const palette = chunks.find((chunk) => chunk.type === 'PLTE')?.data;
  const transparency = chunks.find((chunk) => chunk.type === 'tRNS')?.data;
  if (header.color === 3 && !palette) throw damaged();
  // A 2 × 2 picture keeps passes 1, 6 and 7, of 1 × 1, 1 × 1 and 2 × 1 pixels. Empty passes must
  // go, since they have no bytes in the data, not even a filter byte.
  const passes = (header.interlaced ? INTERLACED : PLAIN)
    .map(([x, y, stepX, stepY]) => ({
      x,
      y,
      stepX,
      stepY,
      width: Math.ceil(Math.max(0, header.width - x) / stepX),
      height: Math.ceil(Math.max(0, header.height - y) / stepY),
    }))
    .filter((pass) => pass.width > 0 && pass.height > 0);

  const bitsPerPixel = header.depth * (CHANNELS[header.color] ?? 0);
  // Rows end on a whole byte: three pixels of two bits take 6 bits, hence 1 byte.
  const rowLength = (width: number) => Math.ceil((width * bitsPerPixel) / 8);
  const expected = passes.reduce((sum, pass) => sum + pass.height * (1 + rowLength(pass.width)), 0);
  const packed = Buffer.concat(chunks.filter((chunk) => chunk.type === 'IDAT').map((chunk) => chunk.data));
  // The limit makes zlib throw instead of letting a small file unpack to far more than its header
  // calls for.
  const raw = inflateSync(packed, { maxOutputLength: expected + 1 });
  if (raw.length < expected) throw damaged();

  const pixels: Pixels = {
    width: header.width,
    height: header.height,
    data: new Uint8Array(header.width * header.height * 4),
  };
  const paint = pixelReader(header, palette, transparency);
  let offset = 0;
  for (const pass of passes) {
    const length = rowLength(pass.width);
    // Each pass starts afresh with a row of zeros above it, as the filters expect.
    let above: Uint8Array = new Uint8Array(length);
    for (let row = 0; row < pass.height; row++) {
      const line = raw.subarray(offset + 1, offset + 1 + length);
      // Works in place on a view of the raw data, so the line kept as "above" already holds
      // decoded bytes. Pixels smaller than a byte count as one byte wide.
      unfilter(raw[offset] ?? 0, line, above, Math.max(1, bitsPerPixel >> 3));
      for (let column = 0; column < pass.width; column++) {
        // In pass 7 of a 2 × 2 picture, row 0 and column 1 give ((1 + 0) × 2 + 0 + 1) × 4 = 12,
        // the last pixel.
        paint(
          line,
          column,
          pixels.data,
          ((pass.y + row * pass.stepY) * header.width + pass.x + column * pass.stepX) * 4,
        );
      }
      above = line;
      offset += 1 + length;
    }
  }
  return pixels;
}

export function encodePng({ width, height, data }: Pixels): Buffer {
  const header = Buffer.alloc(13);
  header.writeUInt32BE(width, 0);
  header.writeUInt32BE(height, 4);
  // Depth 8, colour type 6 (RGBA), standard compression and filtering, no interlacing.
  header.set([8, 6, 0, 0, 0], 8);
  const rows = Buffer.alloc(height * (1 + width * 4));
  // The byte before each row stays 0, which marks the row as unfiltered.
  for (let y = 0; y < height; y++) rows.set(data.subarray(y * width * 4, (y + 1) * width * 4), y * (1 + width * 4) + 1);
  return Buffer.concat([
    SIGNATURE,
    writeChunk('IHDR', header),
    writeChunk('IDAT', deflateSync(rows)),
    writeChunk('IEND', Buffer.alloc(0)),
  ]);
}

function readChunks(bytes: Uint8Array): { type: string; data: Buffer }[] {
  const buffer = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  const chunks = [];
  let offset = SIGNATURE.length;
  // Besides its data a chunk has 12 bytes: length, type and checksum, four each. A length that
  // runs past the end throws, and reading stops at IEND.
  while (offset + 12 <= buffer.length) {
    const length = buffer.readUInt32BE(offset);
    if (offset + 12 + length > buffer.length) throw damaged();
    const type = buffer.toString('latin1', offset + 4, offset + 8);
    chunks.push({ type, data: buffer.subarray(offset + 8, offset + 8 + length) });
    if (type === 'IEND') break;
    offset += 12 + length;
  }
  return chunks;
}

function readHeader(data: Buffer | undefined): Header {
  if (!data || data.length < 13) throw damaged();
  // The two skipped values are the compression and filter methods.
  const [depth = 0, color = -1, , , interlace = 0] = data.subarray(8, 13);
  if (!DEPTHS[color]?.includes(depth) || interlace > 1) throw damaged();
  return { width: data.readUInt32BE(0), height: data.readUInt32BE(4), depth, color, interlaced: interlace === 1 };
}

function unfilter(filter: number, line: Uint8Array, above: Uint8Array, pixelBytes: number): void {
  if (filter > 4) throw damaged();
  for (let index = 0; index < line.length; index++) {
    // For the first pixel the index is negative and reads as undefined, so left becomes 0. Later
    // pixels see bytes already restored, which is why the loop must run forwards.
    const left = line[index - pixelBytes] ?? 0;
    const up = above[index] ?? 0;
    const corner = index < pixelBytes ? 0 : (above[index - pixelBytes] ?? 0);
    const guess =
      filter === 0
        ? 0
        : filter === 1
          ? left
          : filter === 2
            ? up
            : filter === 3
              ? (left + up) >> 1
              : nearest(left, up, corner);
    // The byte array keeps the sum modulo 256, as the format requires: 200 + 100 is stored as 44.
    line[index] = (line[index] ?? 0) + guess;
  }
}

/**
 * The Paeth predictor picks the neighbour closest to left + up - corner; ties go to left, then up.
 * With left 10, up 20 and corner 12 the distances are 8, 2 and 6, so up wins.
 */
function nearest(left: number, up: number, corner: number): number {
  const fromLeft = Math.abs(up - corner);
  const fromUp = Math.abs(left - corner);
  const fromCorner = Math.abs(left + up - 2 * corner);
  if (fromLeft <= fromUp && fromLeft <= fromCorner) return left;
  return fromUp <= fromCorner ? up : corner;
}

type Painter = (line: Uint8Array, column: number, target: Uint8Array, at: number) => void;

function pixelReader({ depth, color }: Header, palette: Buffer | undefined, transparency: Buffer | undefined): Painter {
  const channels = CHANNELS[color] ?? 1;
  const largest = 2 ** depth - 1;
  const sample = (line: Uint8Array, index: number): number => {
    if (depth === 8) return line[index] ?? 0;
    if (depth === 16) return ((line[index * 2] ?? 0) << 8) | (line[index * 2 + 1] ?? 0);
    const bit = index * depth;
    // Small samples are packed from the high bit down. At depth 2, index 1 starts at bit 2, so
    // 0b10110000 is shifted by 4 and masked to 3.
    return ((line[bit >> 3] ?? 0) >> (8 - depth - (bit & 7))) & largest;
  };
  // Stretches the range to 0–255: at depth 2 the value 1 becomes 85.
  const toByte = (value: number) => (depth === 8 ? value : Math.round((value * 255) / largest));
  // Outside palette pictures tRNS names one colour that counts as transparent, as a 16-bit value
  // per channel.
  const clear =
    transparency && color !== 3 && transparency.length >= channels * 2
      ? Array.from({ length: channels }, (_, index) => transparency.readUInt16BE(index * 2))
      : undefined;
  return (line, column, target, at) => {
    const first = column * channels;
    if (color === 3) {
      const entry = sample(line, first);
      for (let index = 0; index < 3; index++) target[at + index] = palette?.[entry * 3 + index] ?? 0;
      // Palette entries beyond the end of tRNS are opaque.
      target[at + 3] = transparency?.[entry] ?? 255;
      return;
    }
    const grey = channels < 3;
    for (let index = 0; index < 3; index++) target[at + index] = toByte(sample(line, first + (grey ? 0 : index)));
    // Compared before scaling to a byte, so 16-bit colours that differ only in the low bits stay
    // distinct.
    const hidden = clear?.every((value, index) => value === sample(line, first + index));
    // An even number of channels means that the last one is alpha.
    target[at + 3] = hidden ? 0 : channels % 2 === 0 ? toByte(sample(line, first + channels - 1)) : 255;
  };
}

function writeChunk(type: string, data: Buffer): Buffer {
  // The checksum covers type and data but not the length, so these two are joined first.
  const body = Buffer.concat([Buffer.from(type, 'latin1'), data]);
  const chunk = Buffer.alloc(body.length + 8);
  chunk.writeUInt32BE(data.length, 0);
  chunk.set(body, 4);
  chunk.writeUInt32BE(crc32(body), 4 + body.length);
  return chunk;
}

function damaged(): Error {
  return new Error('The PNG image is damaged');
}
