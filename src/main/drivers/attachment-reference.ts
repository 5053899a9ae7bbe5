import { basename } from 'node:path';
import { fileURLToPath } from 'node:url';
import { parseDataUrl } from '../../lib/formats/image-bytes.ts';
import type { PromptAttachment } from '../../lib/types/driver.ts';
import { readPlainFile } from '../base/read-plain-file.ts';
import { isFile } from '../base/stored-files.ts';

const PICTURES_FOR_MODELS = new Set(['image/png', 'image/jpeg', 'image/gif', 'image/webp']);

/** The name an attachment goes by in front of the user and the model. */
export function attachmentLabel({ filename, url }: Pick<PromptAttachment, 'filename' | 'url'>): string {
  return filename || (isDataUrl(url) ? 'attachment' : lastSegment(url));
}

export function isRemoteAttachment({ url }: Pick<PromptAttachment, 'url'>): boolean {
  return /^https?:\/\//i.test(url);
}

/** A request with a picture of another kind is refused, by nearly every provider. */
export function isPictureForModels({ mime }: Pick<PromptAttachment, 'mime'>): boolean {
  return PICTURES_FOR_MODELS.has(baseType(mime));
}

/** The type without its parameters. */
export function baseType(mime: string): string {
  return (mime.split(';', 1)[0] ?? '').trim().toLowerCase();
}

/** The local file behind an attachment, checked, or the address of one that is none. */
export async function attachmentTarget(attachment: PromptAttachment): Promise<string> {
  const { url, filename } = attachment;
  if (isDataUrl(url) || isRemoteAttachment(attachment)) return url;
  const path = localPath(url);
  if (path === undefined) throw new Error(`Attachment path is invalid: ${filename || url}`);
  if (!(await isFile(path))) throw new Error(`Attachment is not a readable file: ${filename || basename(path)}`);
  return path;
}

/** Describes an attachment to a harness that has no block for such a file. */
export async function attachmentReference(attachment: PromptAttachment): Promise<string> {
  const target = await attachmentTarget(attachment);
  return [
    `Attached file: ${attachment.filename || (isDataUrl(target) ? 'attachment' : basename(target))}`,
    `MIME type: ${attachment.mime}`,
    `Location: ${target}`,
    'Treat this file as part of the user prompt. Use your file-reading tools when needed.',
  ].join('\n');
}

/** The content of a `data:` or local attachment. */
export async function attachmentBytes(attachment: PromptAttachment): Promise<Buffer> {
  const { url } = attachment;
  const label = attachmentLabel(attachment);
  if (isDataUrl(url)) {
    const data = parseDataUrl(url);
    if (data === undefined) throw new Error(`Claude attachment is invalid: ${label}`);
    if (data.isBase64) return Buffer.from(data.payload, 'base64');
    try {
      return Buffer.from(decodeURIComponent(data.payload), 'utf8');
    } catch {
      throw new Error(`Claude attachment is invalid: ${label}`);
    }
  }
  const path = localPath(url);
  if (path === undefined) throw new Error(`Claude attachment path is invalid: ${label}`);
  return readPlainFile(path).catch((error: unknown) => {
    throw new Error(`Claude attachment is not readable: ${label}`, { cause: error });
  });
}

function isDataUrl(url: string): boolean {
  return /^data:/i.test(url);
}

function localPath(url: string): string | undefined {
  if (!/^file:/i.test(url)) return url;
  try {
    return fileURLToPath(url);
  } catch {
    return undefined;
  }
}

function lastSegment(url: string): string {
  const segment =
    url
      .replace(/[?#].*$/, '')
      .split(/[\\/]/)
      .findLast(Boolean) ?? url;
  try {
    return decodeURIComponent(segment);
  } catch {
    return segment;
  }
}
