import { createHash } from 'node:crypto';
import { extname, join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { onErrorCode } from '../../lib/error-code.ts';
import { errorText } from '../../lib/error-text.ts';
import { parseDataUrl, sniffImageMagic } from '../../lib/formats/image-bytes.ts';
import type { PromptAttachment } from '../../lib/types/driver.ts';
import { fetchBounded } from '../base/fetch-bounded.ts';
import { replaceFile } from '../base/replace-file.ts';
import { baseType, isRemoteAttachment } from './attachment-reference.ts';
import { makeScratchFolder } from '../base/scratch-folder.ts';

const MAX_MATERIALIZED_BYTES = 16_777_216;
const REMOTE_FETCH_TIMEOUT_MS = 30_000;
const IMAGE_EXTENSIONS: ReadonlyMap<string, string> = new Map([
  ['image/png', '.png'],
  ['image/jpeg', '.jpg'],
  ['image/jpg', '.jpg'],
  ['image/gif', '.gif'],
  ['image/webp', '.webp'],
  ['image/bmp', '.bmp'],
  ['image/svg+xml', '.svg'],
  ['image/avif', '.avif'],
  ['image/tiff', '.tiff'],
  ['image/heic', '.heic'],
  ['image/heif', '.heif'],
  ['image/x-icon', '.ico'],
]);

/** An image can't be had from its source; the message says what to pass instead. */
export class ImageSourceError extends Error {
  override readonly name = 'ImageSourceError';
}

/** A local file in place of an embedded or remote attachment, for harnesses that read only files. Others stay as they are. */
export async function materializeAttachment(
  attachment: PromptAttachment,
  directory: string,
): Promise<PromptAttachment> {
  const mime = baseType(attachment.mime);
  const isImage = mime === '' || mime === 'application/octet-stream' || mime.startsWith('image/');
  if (isRemoteAttachment(attachment)) return isImage ? materializeRemoteAttachment(attachment, directory) : attachment;
  if (!/^data:/i.test(attachment.url)) return attachment;
  if (isImage) return materializeDataUrlAttachment(attachment, directory);
  // A document keeps its type: taken for an image, no harness could read it.
  return writeStagedAttachment(dataUrlContent(attachment.url).bytes, attachment.mime, directory, attachment.filename);
}

export async function materializeDataUrlAttachment(
  attachment: PromptAttachment,
  directory: string,
): Promise<PromptAttachment> {
  const { bytes, mime } = dataUrlContent(attachment.url);
  return writeStagedAttachment(
    bytes,
    mime.startsWith('image/') ? mime : (sniffImageMagic(bytes) ?? 'image/png'),
    directory,
    attachment.filename,
  );
}

export async function materializeRemoteAttachment(
  { url, filename }: PromptAttachment,
  directory: string,
): Promise<PromptAttachment> {
  const response = await fetchBounded(url, {
    maxBytes: MAX_MATERIALIZED_BYTES,
    timeoutMs: REMOTE_FETCH_TIMEOUT_MS,
    wholeOnly: true,
  }).catch((error: unknown) => {
    const reason = errorText(error);
    throw new ImageSourceError(
      `Image source could not be downloaded: ${url} (${reason}). Pass a local image file path instead.`,
      { cause: error },
    );
  });
  if (response.status < 200 || response.status > 299) {
    throw new ImageSourceError(
      `Image source could not be downloaded: ${url} answered HTTP ${response.status}. Pass a local image file path instead.`,
    );
  }
  if (response.truncated)
    throw new ImageSourceError(
      `Image source is larger than the 16 MiB limit: ${url}. Pass the image file itself instead.`,
    );
  const declared = baseType(response.headers.get('content-type') ?? '');
  const mime = declared.startsWith('image/') ? declared : sniffImageMagic(response.body);
  if (mime === undefined) {
    throw new ImageSourceError(
      `Image source is not an image: ${url} answered ${declared || 'an unknown content type'}. Capture it as an image (for example a browser screenshot) and pass that file path.`,
    );
  }
  return writeStagedAttachment(response.body, mime, directory, filename);
}

/** The name follows the content, so the same bytes are written once. */
export async function writeStagedAttachment(
  bytes: Uint8Array,
  mime: string,
  directory: string,
  filename?: string,
): Promise<PromptAttachment> {
  const type = baseType(mime);
  const isImage = type.startsWith('image/');
  const extension = IMAGE_EXTENSIONS.get(type) ?? (isImage ? '.png' : extname(filename ?? ''));
  const name = `attachment-${createHash('sha256').update(bytes).digest('hex').slice(0, 32)}${extension}`;
  const path = join(directory, name);
  await makeScratchFolder(directory);
  await replaceFile(path, bytes, { mode: 0o600, exclusive: true }).catch(onErrorCode('EEXIST', undefined));
  return { mime, url: pathToFileURL(path).href, filename: filename || name };
}

function dataUrlContent(url: string): { bytes: Buffer; mime: string } {
  const parsed = parseDataUrl(url);
  if (parsed === undefined)
    throw new ImageSourceError('Image data URL is malformed: the payload separator is missing.');
  const bytes = decodePayload(parsed.payload, parsed.isBase64);
  if (bytes.length === 0) throw new ImageSourceError('Image data URL is empty: there is nothing to describe.');
  return { bytes, mime: parsed.mime };
}

function decodePayload(payload: string, isBase64: boolean): Buffer {
  try {
    return isBase64 ? Buffer.from(payload, 'base64') : Buffer.from(decodeURIComponent(payload), 'utf8');
  } catch (error) {
    throw new ImageSourceError('Image data URL is malformed: the payload could not be decoded.', { cause: error });
  }
}
