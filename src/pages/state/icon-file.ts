/*
 * Turns a picked file into an icon, either as cleaned SVG text or as a picture scaled down on a
 * canvas. Cancelling the dialog gives null, while a picture that can't be used throws an error
 * with words for the user.
 */
import { sanitizeCustomSvg } from '../../lib/workspace/custom-svg.ts';
import type { PageApi } from '../../lib/ipc/page-api.ts';

export type IconFile = { customSvg: string } | { picture: Uint8Array; address: string };

const LONGEST_EDGE = 256;

/** Asks for a picture and makes an icon of it. A plain drawing takes the project's colour, everything else keeps its own. */
export async function pickIconFile(api: PageApi): Promise<IconFile | null> {
  const path = await api.invoke('dialog:pickImage');
  if (!path) return null;
  const drawing = /\.svg$/i.test(path) ? await api.invoke('file:readText', path) : null;
  // A drawing that can't be read, is empty or is refused by the sanitizer is not given up: it goes
  // on below as a picture.
  const customSvg = drawing && cleanDrawing(drawing.content);
  if (customSvg) return { customSvg };
  const source = await api.invoke('file:readAsDataUrl', path);
  if (!source) throw new Error('This picture can’t be read.');
  return shrink(source);
}

function cleanDrawing(text: string): string | null {
  try {
    return sanitizeCustomSvg(text);
  } catch {
    return null;
  }
}

async function shrink(source: string): Promise<IconFile> {
  const image = new Image();
  image.src = source;
  // The natural sizes are known only once the image has loaded, so this wait must come before they
  // are read.
  await image.decode().catch(() => {
    throw new Error('This file is no picture that can serve as an icon.');
  });
  // A drawing without a size of its own fills the icon.
  const width = image.naturalWidth || LONGEST_EDGE;
  const height = image.naturalHeight || LONGEST_EDGE;
  // The 1 keeps small pictures from being enlarged: 1024 × 512 becomes 256 × 128, but 100 × 50
  // stays.
  const scale = Math.min(1, LONGEST_EDGE / Math.max(width, height));
  const canvas = document.createElement('canvas');
  // A side of 2000 × 3 would round to 0, and an empty canvas yields no blob.
  canvas.width = Math.max(1, Math.round(width * scale));
  canvas.height = Math.max(1, Math.round(height * scale));
  canvas.getContext('2d')?.drawImage(image, 0, 0, canvas.width, canvas.height);
  const blob = await new Promise<Blob | null>((resolve) => {
    canvas.toBlob(resolve, 'image/webp', 0.9);
  });
  if (!blob) throw new Error('This picture is too large for an icon.');
  return { picture: new Uint8Array(await blob.arrayBuffer()), address: canvas.toDataURL('image/webp', 0.9) };
}
