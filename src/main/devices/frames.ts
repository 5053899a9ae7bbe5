import { isPng } from '../workspaces/png-codec.ts';
import type { CapturedFrame } from './display-capture.ts';

const FIT_JPEG_QUALITY = 80;

/** From the file's head alone; undefined for anything that is no picture. */
export function pngSize(bytes: Uint8Array): { width: number; height: number } | undefined {
  if (!isPng(bytes)) return undefined;
  const head = new DataView(bytes.buffer, bytes.byteOffset);
  const [width, height] = [head.getUint32(16), head.getUint32(20)];
  return width > 0 && height > 0 ? { width, height } : undefined;
}

export function pngFrame(bytes: Uint8Array): CapturedFrame | undefined {
  const size = pngSize(bytes);
  return size && { bytes: new Uint8Array(bytes), mime: 'image/png', ...size };
}

/** Scales a picture down to what its place needs. One that cannot be read goes out as it is. */
export async function fitFrameToDemand(frame: CapturedFrame, maxDimension: number): Promise<CapturedFrame> {
  if (Math.max(frame.width, frame.height) <= maxDimension) return frame;
  try {
    const { default: sharp } = await import('sharp');
    const { data, info } = await sharp(frame.bytes)
      .resize(maxDimension, maxDimension, { fit: 'inside' })
      .jpeg({ quality: FIT_JPEG_QUALITY })
      .toBuffer({ resolveWithObject: true });
    return { bytes: new Uint8Array(data), mime: 'image/jpeg', width: info.width, height: info.height };
  } catch {
    return frame;
  }
}
