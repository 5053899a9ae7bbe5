/** Models scale larger pictures down anyway, and charge for their size. */
export const MAX_SCREENSHOT_EDGE = 1_568;

export interface AgentScreenshot {
  dataUrl: string;
  width: number;
  height: number;
}

/** A captured PNG within the bound for pictures that agents get; a smaller one stays as it is. */
export async function fitScreenshot(png: Uint8Array): Promise<AgentScreenshot> {
  const { default: sharp } = await import('sharp');
  const { data, info } = await sharp(png)
    .resize(MAX_SCREENSHOT_EDGE, MAX_SCREENSHOT_EDGE, { fit: 'inside', withoutEnlargement: true })
    .png()
    .toBuffer({ resolveWithObject: true });
  return { dataUrl: `data:image/png;base64,${data.toString('base64')}`, width: info.width, height: info.height };
}
