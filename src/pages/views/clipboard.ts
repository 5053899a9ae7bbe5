/*
 * Carries content between the system clipboard and a plain object keyed by MIME type, with
 * pictures as base64 so that the object can be sent as JSON.
 */
import type { ClipboardContent } from '../../lib/windows/view-layers.ts';

const PICTURE = 'image/png';

export async function readClipboard(): Promise<ClipboardContent> {
  const content: ClipboardContent = {};
  for (const item of await navigator.clipboard.read()) {
    // If several items hold the same type, the last one wins.
    for (const type of ['text/plain', 'text/html', PICTURE] as const) {
      if (!item.types.includes(type)) continue;
      const blob = await item.getType(type);
      content[type] = type === PICTURE ? (await blob.bytes()).toBase64() : await blob.text();
    }
  }
  return content;
}

export async function writeClipboard(content: ClipboardContent): Promise<void> {
  // The picture's promise goes in unawaited, since a ClipboardItem accepts promises as its data.
  const blobs = Object.entries(content).map(
    ([type, data]) => [type, type === PICTURE ? asPng(data) : new Blob([data], { type })] as const,
  );
  // Empty content writes nothing, so the clipboard keeps what it had.
  if (blobs.length > 0) await navigator.clipboard.write([new ClipboardItem(Object.fromEntries(blobs))]);
}

/** A page's picture comes as its server sent it, and the clipboard takes one format only. */
async function asPng(base64: string): Promise<Blob> {
  const picture = await createImageBitmap(new Blob([Uint8Array.fromBase64(base64)])).catch(() => drawing(base64));
  // Takes the picture's own size, so redrawing it does not scale it.
  const canvas = new OffscreenCanvas(picture.width, picture.height);
  canvas.getContext('2d')?.drawImage(picture, 0, 0, picture.width, picture.height);
  return canvas.convertToBlob({ type: PICTURE });
}

/** Only an element can decode SVG. */
async function drawing(base64: string): Promise<HTMLImageElement> {
  const image = new Image();
  image.src = `data:image/svg+xml;base64,${base64}`;
  await image.decode();
  return image;
}
