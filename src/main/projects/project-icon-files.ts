import { mkdir, readFile, rm, writeFile } from 'node:fs/promises';
import { basename, extname, join } from 'node:path';
import type { CustomIconImage } from '../../lib/workspace/custom-icon.ts';
import { generateId } from '../../lib/ids.ts';
import type { PreparedIcon } from '../../lib/workspace/custom-icon.ts';

const MEDIA_TYPES: Record<string, string> = {
  '.svg': 'image/svg+xml',
  '.ico': 'image/x-icon',
  '.webp': 'image/webp',
  '.png': 'image/png',
};

/** Stores the icon found in a folder; answers the stored file's name. */
export async function storeIconFile(
  directory: string,
  detected: string,
  prepare: (sourcePath: string) => Promise<PreparedIcon>,
): Promise<string> {
  const { bytes, extension } = await prepare(detected);
  return writeIcon(directory, bytes, extension);
}

/** Stores a chosen image and removes the one before it; answers the new file's name. */
export async function storeCustomIconFile(
  directory: string,
  image: CustomIconImage,
  previous?: string,
): Promise<string> {
  const name = await writeIcon(directory, image.data, '.webp');
  if (previous) await removeIconFile(directory, previous);
  return name;
}

export async function removeIconFile(directory: string, fileName: string): Promise<void> {
  await rm(iconPath(directory, fileName), { force: true });
}

export async function readIconDataUrl(directory: string, fileName: string): Promise<string | undefined> {
  const mediaType = MEDIA_TYPES[extname(fileName).toLowerCase()];
  if (!mediaType) return undefined;
  const bytes = await readFile(iconPath(directory, fileName)).catch(() => undefined);
  return bytes && `data:${mediaType};base64,${bytes.toString('base64')}`;
}

/** Every icon gets a new name, so that a page never shows the one before it from a cache. */
async function writeIcon(directory: string, bytes: Uint8Array, extension: string): Promise<string> {
  const name = `icon-${generateId()}${extension}`;
  await mkdir(directory, { recursive: true });
  await writeFile(join(directory, name), bytes, { flag: 'wx', mode: 0o600 });
  return name;
}

function iconPath(directory: string, fileName: string): string {
  return join(directory, basename(fileName));
}
