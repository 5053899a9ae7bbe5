import type { Picture } from '../tray.ts';

const SIZE_HINTS_BYTES = 72;
const HAS_LEAST_SIZE = 16;
const LEAST_WIDTH_AT = 20;
const LEAST_HEIGHT_AT = 24;

/** A window's `WM_NORMAL_HINTS` with another least size. */
export function withLeastSize(hints: Buffer, { width, height }: { width: number; height: number }): Buffer {
  const changed = Buffer.alloc(SIZE_HINTS_BYTES);
  hints.copy(changed);
  changed.writeUInt32LE(changed.readUInt32LE(0) | HAS_LEAST_SIZE, 0);
  changed.writeUInt32LE(width, LEAST_WIDTH_AT);
  changed.writeUInt32LE(height, LEAST_HEIGHT_AT);
  return changed;
}

/** As `_NET_WM_ICON` has it: the size, then each pixel as a number of alpha, red, green and blue. */
export function iconProperty({ width, height, pixels }: Picture): Buffer {
  const source = Buffer.from(pixels);
  const numbers = Uint32Array.from({ length: width * height }, (_, index) => {
    const rgba = source.readUInt32BE(index * 4);
    return (rgba >>> 8) | (rgba << 24);
  });
  return Buffer.concat([new Uint8Array(Uint32Array.of(width, height).buffer), new Uint8Array(numbers.buffer)]);
}
