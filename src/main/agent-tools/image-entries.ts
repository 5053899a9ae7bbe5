/*
 * Turns an agent's raw image list into checked entries, each with an attachment that holds a data,
 * web or file URL. Resolving is synchronous and touches no disk; `withNameOnDisk` is a second step
 * that corrects file names afterwards.
 */
import { readdir } from 'node:fs/promises';
import { basename, dirname, join, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import { parseDataUrl, sniffImageMagic } from '../../lib/formats/image-bytes.ts';
import type { PromptAttachment } from '../../lib/types/driver.ts';
import { assertRecord, validateBoundedString } from '../../lib/validation.ts';
import {
  type DescriptorImage,
  fileAttachment,
  MAX_IMAGES_PER_CALL,
} from '../utilities/utility-orchestration-service/image-descriptor.ts';

export const MAX_IMAGE_SOURCE_LENGTH = 20_000;

export interface ImageEntry extends DescriptorImage {
  type: 'path' | 'binary';
}

/** The images that an agent wants described. A relative path is one of the agent's working folder. */
export function resolveImageEntries(value: unknown, workingFolder: string): ImageEntry[] {
  const { images } = assertRecord(value, 'Image descriptor input');
  if (!Array.isArray(images) || images.length < 1 || images.length > MAX_IMAGES_PER_CALL)
    throw new TypeError(`Image descriptor input must contain between 1 and ${MAX_IMAGES_PER_CALL} images`);
  const ids = new Set<string>();
  // The first bad entry throws, so the result is complete or absent. Duplicates are found on the
  // validated id, not on the raw one.
  return images.map((image: unknown, index) => {
    const label = `Image entry ${index}`;
    const entry = assertRecord(image, label);
    const id = validateBoundedString(entry.id, `${label} id`, 1, 256);
    if (ids.has(id)) throw new TypeError(`Duplicate image entry id: ${id}`);
    ids.add(id);
    const { type } = entry;
    if (type !== 'path' && type !== 'binary') throw new TypeError(`${label} type must be "path" or "binary"`);
    const source = validateBoundedString(entry.source, `${label} source`, 1, MAX_IMAGE_SOURCE_LENGTH);
    return { id, type, source, attachment: resolveAttachment(source, type, workingFolder) };
  });
}

function resolveAttachment(source: string, type: ImageEntry['type'], workingFolder: string): PromptAttachment {
  // Data URLs are recognised before the type is considered, so one sent as `binary` is not decoded
  // as base64.
  const data = parseDataUrl(source);
  if (data) return { mime: data.mime || (type === 'binary' ? 'image/png' : 'image/*'), url: source };
  if (type === 'binary') {
    const bytes = Buffer.from(source, 'base64');
    // Bytes without a known signature count as SVG when they begin with `<`, otherwise as PNG:
    // `PHN2Zz4=` decodes to `<svg>` and becomes `image/svg+xml`.
    const mime = sniffImageMagic(bytes) ?? (bytes.toString('latin1', 0, 1) === '<' ? 'image/svg+xml' : 'image/png');
    return { mime, url: `data:${mime};base64,${bytes.toString('base64')}` };
  }
  if (/^https?:\/\//i.test(source)) return { mime: 'image/*', url: source };
  // An absolute path is kept, since `resolve` lets it override the working folder.
  return fileAttachment(/^file:/i.test(source) ? fileURLToPath(source) : resolve(workingFolder, source));
}

/** macOS puts a no-break space into the names of screenshots, which a model gives back as a plain one. */
export async function withNameOnDisk(entry: ImageEntry): Promise<ImageEntry> {
  if (!entry.attachment.url.startsWith('file:')) return entry;
  const path = fileURLToPath(entry.attachment.url);
  const plain = (name: string): string => name.replace(/\s/g, ' ');
  const wanted = basename(path);
  // An unreadable folder gives no names, so the entry passes unchanged and the missing file is
  // left for a later step to report.
  const names = await readdir(dirname(path)).catch((): string[] => []);
  // An exact match wins, even beside a similar name. Otherwise the first name that differs only in
  // the sort of white space is taken.
  const found = names.includes(wanted) ? undefined : names.find((name) => plain(name) === plain(wanted));
  return found === undefined ? entry : { ...entry, attachment: fileAttachment(join(dirname(path), found)) };
}
