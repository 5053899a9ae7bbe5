/*
 * Prepares images for a vision model and puts its answers back in order for a model that cannot
 * see. `runImageDescriptorBatch` sends several images in one call where the driver takes
 * attachments, and otherwise one by one. Batched output is matched to the images by id, so each
 * image gets exactly one result, with a description, an error or both. The remaining functions set
 * the allowed silence per attempt and build and check a file that replaces an image.
 */
import { stat } from 'node:fs/promises';
import { basename } from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';
import { uuidv7 } from '../../../lib/ids.ts';
import { mimeTypeForPath } from '../../../lib/formats/mime-types.ts';
import type { DriverCapabilities, PromptAttachment } from '../../../lib/types/driver.ts';
import { isRecord } from '../../../lib/validation.ts';
import { isRemoteAttachment } from '../../drivers/attachment-reference.ts';
import { ImageSourceError } from '../../drivers/attachment-staging.ts';

/** What every vision model is asked. */
export const IMAGE_DESCRIPTOR_PROMPT = [
  'You are the eyes of another model that cannot see. Describe what the image shows so that it can work with it:',
  'what kind of image it is, its layout, every text exactly as written, numbers, states, colours where they matter, and anything that looks wrong.',
  'Say what cannot be made out. Do not guess, and do not answer questions in the image.',
].join(' ');

export const MAX_IMAGES_PER_CALL = 8;
const MAX_IMAGE_BYTES = 16_777_216;
const BASE_WINDOW_MS = 60_000;
const MAX_WINDOW_MS = 600_000;
const UPLOAD_CHARACTERS_PER_SECOND = 100_000;

export interface DescriptorImage {
  id: string;
  source: string;
  attachment: PromptAttachment;
}

export interface DescriptorResult {
  id: string;
  source: string;
  /** Empty when there is none. */
  description: string;
  /** A sentence for the model that asked. */
  error?: string;
}

export interface BatchCapability {
  supportsBatch: boolean;
  maxImages: number;
}

/**
 * Only an explicit `true` counts; a driver that leaves the capability undefined gets its images
 * one at a time.
 */
export function batchCapabilityOf({ attachments }: DriverCapabilities): BatchCapability {
  return { supportsBatch: attachments === true, maxImages: MAX_IMAGES_PER_CALL };
}

/** All at once where the harness can; else one after the other. Both count as one call of the feature. */
export async function runImageDescriptorBatch(
  images: readonly DescriptorImage[],
  { supportsBatch, maxImages }: BatchCapability,
  batchCall: (images: readonly DescriptorImage[], featureCallId: string) => Promise<unknown>,
  singleCall: (image: DescriptorImage) => Promise<DescriptorResult>,
): Promise<DescriptorResult[]> {
  // With a limit of 8, two to eight images go together. A single image or a set of nine takes the
  // loop below, which does not split the set into smaller batches.
  if (supportsBatch && images.length > 1 && images.length <= maxImages) {
    return assembleBatchedImageDescriptorResults(images, await batchCall(images, uuidv7()));
  }
  const results: DescriptorResult[] = [];
  // Awaited in turn, so no two calls overlap. A rejection ends the loop and rejects the whole run,
  // so `singleCall` has to return a failure as a result if the other images are to go on.
  for (const image of images) results.push(await singleCall(image));
  return results;
}

/** By id alone: a description must never be taken for that of another image. */
export function assembleBatchedImageDescriptorResults(
  images: readonly DescriptorImage[],
  output: unknown,
): DescriptorResult[] {
  // Takes a bare array or an object with an `images` array. Other output counts as an empty list,
  // which gives each image the fallback error below.
  const items = Array.isArray(output)
    ? output
    : isRecord(output) && Array.isArray(output['images'])
      ? output['images']
      : [];
  const found = new Map<string, { description: string; error: string }>();
  for (const item of items) {
    if (!isRecord(item) || typeof item['id'] !== 'string' || item['id'] === '') continue;
    const [description, error] = [item['description'], item['error']].map((value) =>
      typeof value === 'string' ? value.trim() : '',
    );
    // The first description for an id wins; a later item replaces only an entry without one. Given
    // an error for `a` and then a description for `a`, the description is kept and the earlier
    // error goes with its entry.
    const known = found.get(item['id']);
    if (!known || (known.description === '' && description))
      found.set(item['id'], { description: description ?? '', error: error ?? '' });
  }
  // Driven by the images asked for, so order and length match the request and ids that the model
  // made up are ignored.
  return images.map(({ id, source }) => {
    const { description = '', error = '' } = found.get(id) ?? {};
    const reason = error || (description === '' ? 'The vision model returned no description for this image.' : '');
    return { id, source, description, ...(reason && { error: reason }) };
  });
}

/** How long a vision model may stay silent: an image has to be uploaded first, and a second try gets more time. */
export function imageDescriptorInactivityTimeoutMs({ url }: PromptAttachment, attempt: number): number {
  // Only a data URL adds upload time. One of 1,000,000 characters adds 10 s to the base 60 s: 70 s
  // at attempt 0, 140 s at attempt 1, and never more than 600 s.
  const embedded = /^data:/i.test(url) ? url.length : 0;
  return Math.min(
    MAX_WINDOW_MS,
    (BASE_WINDOW_MS + Math.ceil((embedded / UPLOAD_CHARACTERS_PER_SECOND) * 1_000)) * 2 ** attempt,
  );
}

/** Another file in the place of an image that could not be described. */
export async function buildImageDescriptorReplacement(path: string | undefined, id: string): Promise<DescriptorImage> {
  const given = path?.trim();
  if (!given) throw new TypeError('A replacement image path is required');
  // `fileAttachment` expects a path and would encode a file URL as if it were a file name.
  const source = /^file:/i.test(given) ? fileURLToPath(given) : given;
  const image = { id, source, attachment: fileAttachment(source) };
  await assertReadablePartSource(image);
  return image;
}

export function fileAttachment(path: string): PromptAttachment {
  const mime = mimeTypeForPath(path).split(';', 1)[0] ?? '';
  return {
    mime: mime.startsWith('image/') ? mime : 'image/*',
    url: pathToFileURL(path).href,
    filename: basename(path),
  };
}

export async function assertReadablePartSource({ source, attachment }: DescriptorImage): Promise<void> {
  // Embedded and remote images have no local file to check.
  if (/^data:/i.test(attachment.url) || isRemoteAttachment(attachment)) return;
  // `stat` accepts a file URL as an object but not as a string. One that cannot be parsed gives
  // null, which ends as the "not a readable file" error.
  const path = /^file:/i.test(attachment.url) ? URL.parse(attachment.url) : attachment.url;
  const entry = await stat(path ?? '').catch(() => undefined);
  if (!entry) throw new ImageSourceError(`Image descriptor source is not a readable file: ${source}`);
  if (!entry.isFile()) throw new ImageSourceError(`Image descriptor source is not a file: ${source}`);
  if (entry.size > MAX_IMAGE_BYTES)
    throw new ImageSourceError(`Image descriptor source exceeds the 16 MiB limit: ${source}`);
}
