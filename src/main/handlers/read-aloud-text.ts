/*
 * Turns a file path into the string to be spoken, with the file's name and a note on whether it
 * was cut. Extensions in a fixed set are read and decoded directly; the rest go by MIME type to
 * the background worker. Both ways meet in one clean-up, empty check and length cap.
 */
import { basename, extname } from 'node:path';
import { decodeText } from '../../lib/formats/decode-text.ts';
import { readPlainFile } from '../base/read-plain-file.ts';
import { documentMimeForExtension } from '../drivers/document-attachment-meta.ts';
import type { BackgroundIo } from '../system/background-io.ts';

const MAX_CHARACTERS = 100_000;
const MAX_PATH_CHARS = 4_096;
const TEXT_EXTENSIONS = new Set([
  '',
  'txt',
  'text',
  'md',
  'markdown',
  'mdx',
  'rst',
  'log',
  'json',
  'html',
  'xml',
  'srt',
]);

/** What a text or a document says, to be read aloud. */
export async function readAloudText(
  path: string,
  backgroundIo: BackgroundIo,
): Promise<{ text: string; fileName: string; truncated: boolean }> {
  if (path.length > MAX_PATH_CHARS) throw new Error('The file path is invalid.');
  const fileName = basename(path);
  // Notes.TXT gives "txt". A name without an extension gives the empty string, which the set
  // holds, so such a file is read as plain text.
  const extension = extname(path).slice(1).toLowerCase();
  const content = TEXT_EXTENSIONS.has(extension)
    ? decodeText(await readPlainFile(path))
    : await documentText(path, extension, backgroundIo);
  const text = content.replaceAll(/\r\n?/g, '\n').trimEnd();
  if (text === '') throw new Error('The file contains no readable text.');
  // The flag compares the length before the cut: 100,000 characters give false, while 100,001 give
  // true and lose the last one.
  return { text: text.slice(0, MAX_CHARACTERS), fileName, truncated: text.length > MAX_CHARACTERS };
}

async function documentText(path: string, extension: string, backgroundIo: BackgroundIo): Promise<string> {
  const mime = documentMimeForExtension(extension);
  const text =
    mime === undefined
      ? undefined
      : await backgroundIo({
          kind: 'document',
          preview: false,
          attachment: { mime, url: path, filename: basename(path) },
        });
  if (!text) throw new Error(`This ${extension.toUpperCase()} file could not be read for read-aloud.`);
  return text;
}
