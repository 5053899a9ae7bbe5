import { MAX_SCREENSHOT_DIMENSION } from '../../lib/windows/screenshot-overlay.ts';

/** A picture full of photographs is far smaller as JPEG. */
const SCREENSHOT_MAX_BYTES = 1_000_000;

export interface AgentScreenshot {
  dataUrl: string;
  width: number;
  height: number;
  /** As captured, where the picture was scaled down. */
  sourceWidth?: number;
  sourceHeight?: number;
}

/** A captured PNG within the bounds for pictures that agents get; a smaller one stays as it is. */
export async function fitScreenshot(png: Uint8Array): Promise<AgentScreenshot> {
  const { default: sharp } = await import('sharp');
  const source = sharp(png, { limitInputPixels: false });
  const { width: sourceWidth, height: sourceHeight } = await source.metadata();
  const { data, info } = await source
    .resize(MAX_SCREENSHOT_DIMENSION, MAX_SCREENSHOT_DIMENSION, { fit: 'inside', withoutEnlargement: true })
    .png()
    .toBuffer({ resolveWithObject: true });
  const { width, height } = info;
  const jpeg = data.length > SCREENSHOT_MAX_BYTES ? await sharp(data).jpeg({ quality: 82 }).toBuffer() : undefined;
  return {
    dataUrl: `data:image/${jpeg ? 'jpeg' : 'png'};base64,${(jpeg ?? data).toString('base64')}`,
    width,
    height,
    ...((width !== sourceWidth || height !== sourceHeight) && { sourceWidth, sourceHeight }),
  };
}
