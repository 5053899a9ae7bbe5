import { createHash, randomUUID } from 'node:crypto';
import { readFile, rename, rm, stat } from 'node:fs/promises';
import { join, relative } from 'node:path';
import { videoBoundedSeconds } from '../../../lib/design/composition-scripts.ts';
import { createWorkQueue } from '../../../lib/async/work-queue.ts';
import { toPosixPath } from '../../../lib/path-text.ts';
import { createContainedDirectory, videoFile } from '../files/video-paths.ts';
import { WAVEFORM_FILTER } from '../media/inspect-video.ts';
import { probeVideo } from '../media/probe-video.ts';
import { videoProcess } from '../media/video-process.ts';
import type { FilmFolder } from './film-folders.ts';

const WAVEFORM_CACHE = '.tdl/work/video-waveforms';
const MAX_PICTURE_BYTES = 2 * 1024 * 1024;
const MOST_SECONDS = 3_600;
/** A timeline asks for all its sounds at once. */
const enqueue = createWorkQueue(2, 1_000);

/** The sound of a part of a composition's file, as a picture in a data URL. Null without sound. */
export async function videoWaveformDataUrl(
  { placement, folder }: FilmFolder,
  source: unknown,
  offset: unknown,
  duration: unknown,
): Promise<string | null> {
  const file = await videoFile(folder, source);
  const start = videoBoundedSeconds(offset, 0, 0, MOST_SECONDS);
  const length = videoBoundedSeconds(duration, 10, 0.01, MOST_SECONDS);
  return enqueue(() => drawWaveform(placement.root.path, file, start, length));
}

async function drawWaveform(root: string, file: string, start: number, length: number): Promise<string | null> {
  const { signal } = new AbortController();
  const folder = await createContainedDirectory(root, WAVEFORM_CACHE);
  // By the whole path: files of two films may have one name.
  const name = toPosixPath(relative(root, file));
  const { mtimeMs } = await stat(file);
  const digest = createHash('sha256').update(`${name}|${start}|${length}`).digest('hex').slice(0, 32);
  const picture = join(folder, `${digest}.png`);
  const known = await stat(picture).catch(() => undefined);
  if (!known || known.size === 0 || known.mtimeMs < mtimeMs) {
    if (!(await probeVideo(root, name, signal)).hasAudio) return null;
    // Another wish for it may come meanwhile, and must not find half a picture.
    const incoming = join(folder, `.${randomUUID()}.png`);
    const range = ['-ss', String(start), '-t', String(length), '-i', file];
    try {
      await videoProcess(
        [...range, '-filter_complex', WAVEFORM_FILTER, '-frames:v', '1', '-y', incoming],
        root,
        signal,
      );
      await rename(incoming, picture);
    } finally {
      await rm(incoming, { force: true });
    }
  }
  const bytes = await readFile(picture);
  if (bytes.length === 0 || bytes.length > MAX_PICTURE_BYTES) return null;
  return `data:image/png;base64,${bytes.toString('base64')}`;
}
