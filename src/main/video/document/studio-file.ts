/*
 * Reads and writes the studio document of a composition's folder as JSON. Both ways go through the
 * same validator, path check and size limit, so what was written can be read back.
 */
import { readFile, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { whenMissing } from '../../../lib/error-code.ts';
import { VIDEO_STUDIO_FILE } from '../../../lib/design/composition-manifest.ts';
import type { VideoStudioDocument } from '../../../lib/types/video.ts';
import { validateVideoStudio } from '../../../lib/video/studio-document.ts';
import { replaceFile } from '../../base/replace-file.ts';
import { videoFile } from '../files/video-paths.ts';
import { refreshVideoEditAssetDurations } from '../media/asset-durations.ts';

const MAX_BYTES = 2 * 1024 * 1024;

/** The document of a composition's folder, which must be inside its project; an empty one where none was saved yet. */
export async function readVideoStudio(folder: string): Promise<VideoStudioDocument> {
  // Only a missing file counts as an empty document. Other failures, such as a link out of the
  // project, reach the caller.
  const text = await readText(folder).catch(whenMissing('{}'));
  const raw: unknown = JSON.parse(text);
  // Corrects the lengths in `raw` itself, so it has to run before validation, which compares clips
  // with them. If it fails, the document is still read with the lengths it has.
  await refreshVideoEditAssetDurations(folder, raw, new AbortController().signal).catch(() => undefined);
  return validateVideoStudio(raw);
}

/** Answers what was written, which is what is valid of `raw`. */
export async function writeVideoStudio(folder: string, raw: unknown): Promise<VideoStudioDocument> {
  const document = validateVideoStudio(raw);
  // Called for its check alone: the file may be missing before the first save, but it must not
  // lead outside the project.
  await videoFile(folder, VIDEO_STUDIO_FILE).catch(whenMissing(undefined));
  const text = JSON.stringify(document, null, 2);
  // Counts bytes, as `stat` does on reading. The string's length would be smaller for text such as
  // "é".
  if (Buffer.byteLength(text) > MAX_BYTES) throw new Error('studio.json exceeds 2 MiB');
  await replaceFile(join(folder, VIDEO_STUDIO_FILE), text);
  return document;
}

async function readText(folder: string): Promise<string> {
  const file = await videoFile(folder, VIDEO_STUDIO_FILE);
  if ((await stat(file)).size > MAX_BYTES) throw new Error('studio.json exceeds 2 MiB');
  return readFile(file, 'utf8');
}
