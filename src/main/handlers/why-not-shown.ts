import { constants } from 'node:fs';
import { open } from 'node:fs/promises';
import { extname } from 'node:path';
import { errorCode } from '../../lib/error-code.ts';
import { size } from '../../lib/sizes.ts';
import { documentMimeForExtension } from '../drivers/document-attachment-meta.ts';
import { MAX_DOCUMENT_BYTES } from '../drivers/documents/document-limits.ts';
import { MAX_TEXT_FILE_BYTES } from '../editor/project-files/project-files-paths.ts';

const PROBE_BYTES = 8_192;
/** What Notepad's "Unicode" texts begin with, in either order of bytes. They have two for each letter, often an empty one. */
const WIDE_TEXT = /^(?:fffe|feff)/;

/** For whoever opened a file and got neither text nor a picture of it. Fails for a file that is gone. */
export async function whyNotShown(path: string): Promise<string> {
  const isDocument = documentMimeForExtension(extname(path).slice(1).toLowerCase()) !== undefined;
  try {
    // A pipe would wait for a writer.
    await using file = await open(path, constants.O_RDONLY | (constants.O_NONBLOCK ?? 0));
    const info = await file.stat();
    if (!info.isFile()) return 'This is no file with a content of its own.';
    const tooLarge = (kind: string, limit: number) =>
      `This file has ${size(info.size)}. ${kind} are shown up to ${size(limit)}.`;
    if (isDocument) {
      return info.size > MAX_DOCUMENT_BYTES
        ? tooLarge('Documents', MAX_DOCUMENT_BYTES)
        : 'This document could not be read. It may be damaged, locked with a password, or too large once it is unpacked.';
    }
    const { buffer, bytesRead } = await file.read(Buffer.alloc(PROBE_BYTES));
    const start = buffer.subarray(0, bytesRead);
    if (start.includes(0) && !WIDE_TEXT.test(start.toString('hex', 0, 2))) return 'This file holds no text.';
    return info.size > MAX_TEXT_FILE_BYTES
      ? tooLarge('Texts', MAX_TEXT_FILE_BYTES)
      : 'The letters of this old text are stored in a way that can’t be read here. Open it in another program, and save it there as UTF-8.';
  } catch (error) {
    if (['EACCES', 'EPERM'].includes(errorCode(error) ?? '')) return 'You have no right to read this file.';
    throw error;
  }
}
