import type { ScreenPicture } from './screens.ts';

const BYTES_PER_PIXEL = 4;
const UPPER_BITS = 0xfe_fe_fe_fe;

/** A copy whose longer side has at most `longest` pixels. Four places of each part are enough for what is only looked at. */
export function reducedPicture({ width, height, pixels }: ScreenPicture, longest: number): ScreenPicture {
  const scale = Math.min(1, longest / Math.max(width, height));
  if (scale === 1) return { width, height, pixels: pixels.slice() };
  const across = Math.max(1, Math.round(width * scale));
  const down = Math.max(1, Math.round(height * scale));
  const source = wholePixels(pixels);
  const reduced = new Uint32Array(across * down);
  const columns = placesOf(width, across);
  const rows = placesOf(height, down);
  let at = 0;
  for (let row = 0; row < down; row++) {
    const first = (rows[row * 2] ?? 0) * width;
    const second = (rows[row * 2 + 1] ?? 0) * width;
    for (let column = 0; column < across; column++) {
      const left = columns[column * 2] ?? 0;
      const right = columns[column * 2 + 1] ?? 0;
      reduced[at++] = between(
        between(source[first + left] ?? 0, source[first + right] ?? 0),
        between(source[second + left] ?? 0, source[second + right] ?? 0),
      );
    }
  }
  return { width: across, height: down, pixels: new Uint8Array(reduced.buffer) };
}

/** The mean of each of the four bytes, all at once. */
const between = (one: number, other: number): number => (one & other) + (((one ^ other) & UPPER_BITS) >>> 1);

function wholePixels(pixels: Uint8Array): Uint32Array {
  const aligned = pixels.byteOffset % BYTES_PER_PIXEL === 0 ? pixels : pixels.slice();
  return new Uint32Array(aligned.buffer, aligned.byteOffset, aligned.byteLength / BYTES_PER_PIXEL);
}

/** Two for each part of a side, at a quarter and at three quarters of it. */
function placesOf(side: number, parts: number): Uint32Array {
  return Uint32Array.from({ length: parts * 2 }, (_, index) => Math.floor(((index * 2 + 1) / (parts * 4)) * side));
}
