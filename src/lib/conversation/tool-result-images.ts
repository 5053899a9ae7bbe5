import { isRecord } from '../validation.ts';
import type { UnknownRecord } from '../validation.ts';

/** What every model provider takes as a picture. */
const PROVIDER_IMAGE_TYPES = new Set(['image/png', 'image/jpeg', 'image/gif', 'image/webp']);
const MAX_IMAGES_PER_RESULT = 8;
const MAX_DEPTH = 12;
const IMAGE_DATA_URL = /^data:(image\/[\w.+-]+);base64,/i;

export interface TextContentPart {
  type: 'text';
  text: string;
}

export interface ImageContentPart {
  type: 'image';
  /** The picture as base64 text. */
  data: string;
  mimeType: string;
}

/**
 * Replaces the image parts anywhere in a payload by short texts and collects the pictures, so that they travel as
 * pictures and are not billed as text.
 */
export function hoistImageParts(value: unknown, lifted: ImageContentPart[], depth = 0): unknown {
  if (isImagePart(value)) return { type: 'text', text: liftImage(value, lifted) };
  return mapNested(value, depth, (nested) => hoistImageParts(nested, lifted, depth + 1));
}

/** The same for texts that are image data URLs. */
export function hoistImageDataUrls(value: unknown, lifted: ImageContentPart[], depth = 0): unknown {
  if (typeof value === 'string') {
    const mimeType = IMAGE_DATA_URL.exec(value)?.[1]?.toLowerCase();
    if (mimeType === undefined) return value;
    const isFull = PROVIDER_IMAGE_TYPES.has(mimeType) && lifted.length >= MAX_IMAGES_PER_RESULT;
    return isFull ? value : liftImage({ type: 'image', data: value.slice(value.indexOf(',') + 1), mimeType }, lifted);
  }
  return mapNested(value, depth, (nested) => hoistImageDataUrls(nested, lifted, depth + 1));
}

/** The text of a result that already comes in content parts; its pictures join the lifted ones. */
export function existingContentParts(result: UnknownRecord, lifted: ImageContentPart[]): TextContentPart[] | undefined {
  const content = result['content'];
  if (!Array.isArray(content)) return undefined;
  const parts = content.filter(isRecord).flatMap((element): TextContentPart[] => {
    if (element['type'] === 'text' && typeof element['text'] === 'string') {
      const images: ImageContentPart[] = [];
      const text = String(hoistImageDataUrls(element['text'], images));
      for (const image of images) addOnce(image, lifted);
      return [{ type: 'text', text }];
    }
    if (!isImagePart(element)) return [{ type: 'text', text: JSON.stringify(element) }];
    if (!isProviderImage(element)) return [{ type: 'text', text: unsupportedImageText(element) }];
    addOnce(element, lifted);
    return [];
  });
  return parts.length > 0 ? parts : undefined;
}

/** Fits a box into a square without ever enlarging it. */
export function fitWithin(width: number, height: number, maximum: number): { width: number; height: number } {
  const longest = Math.max(width, height);
  const scale = Number.isFinite(longest) && longest > maximum && longest > 0 ? maximum / longest : 1;
  return { width: Math.max(1, Math.round(width * scale)), height: Math.max(1, Math.round(height * scale)) };
}

/** Collects a picture and answers the text that stays in its place. */
function liftImage(image: ImageContentPart, lifted: ImageContentPart[]): string {
  if (!isProviderImage(image)) return unsupportedImageText(image);
  if (lifted.length < MAX_IMAGES_PER_RESULT) addOnce(image, lifted);
  const about = `${image.mimeType}, ${image.data.length} base64 characters`;
  return lifted.some(({ data }) => data === image.data)
    ? `[Image: ${about}]`
    : `[Image left out: a result holds ${MAX_IMAGES_PER_RESULT} at most, ${about}]`;
}

function addOnce({ data, mimeType }: ImageContentPart, lifted: ImageContentPart[]): void {
  if (!lifted.some((image) => image.data === data)) lifted.push({ type: 'image', data, mimeType });
}

function unsupportedImageText({ data, mimeType }: ImageContentPart): string {
  return `[Image left out: models cannot read ${mimeType}, ${data.length} base64 characters]`;
}

function isProviderImage({ mimeType }: ImageContentPart): boolean {
  return PROVIDER_IMAGE_TYPES.has(mimeType.toLowerCase());
}

function isImagePart(value: unknown): value is ImageContentPart {
  return (
    isRecord(value) &&
    value['type'] === 'image' &&
    typeof value['data'] === 'string' &&
    typeof value['mimeType'] === 'string'
  );
}

function mapNested(value: unknown, depth: number, change: (nested: unknown) => unknown): unknown {
  if (depth >= MAX_DEPTH) return value;
  if (Array.isArray(value)) return value.map(change);
  if (!isRecord(value)) return value;
  return Object.fromEntries(Object.entries(value).map(([key, nested]) => [key, change(nested)]));
}
