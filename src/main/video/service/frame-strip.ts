/*
 * Draws up to 24 still pictures of a film, either of the saved film or of a document that is
 * passed in and perhaps not yet saved. Malformed input throws, while a film that can't be drawn
 * gives an empty list, so callers must tell the two apart. The times are checked first, then the
 * manifest, the size and the entry page, and only then is a preview opened and handed to the
 * service's renderer.
 */
import { succeeds } from '../../../lib/async/succeeds.ts';
import { VIDEO_PROJECT_ENTRY } from '../../../lib/design/composition-manifest.ts';
import type { VideoStudioDocument } from '../../../lib/types/video.ts';
import { validateVideoStudio } from '../../../lib/video/studio-document.ts';
import { readCompositionManifest } from '../../design/roots/work-folders.ts';
import { videoFile } from '../files/video-paths.ts';
import type { FilmOwner } from './film-folders.ts';
import type { VideoStudioService } from './video-studio-service.ts';

const MAX_TIMES = 24;
const MAX_SIDE = 8_192;
const MAX_PIXELS = 3_840 * 2_160;

/** Small pictures of the film at these times. None when it can't be drawn. */
export async function frameStrip(
  service: VideoStudioService,
  owner: FilmOwner,
  directory: string,
  given: unknown,
  raw: unknown,
  clips: unknown,
): Promise<string[]> {
  const times = readTimes(given);
  if (times.length === 0) return [];
  const { folder } = await service.folder(owner, directory);
  const manifest = await readCompositionManifest(folder);
  if (!manifest) return [];
  const { width, height, fps } = manifest;
  // Both limits are needed: 8192 × 1012 passes, while 8192 × 1013 has a permitted side but too
  // many pixels.
  if (Math.max(width, height) > MAX_SIDE || width * height > MAX_PIXELS) return [];
  const hasEntry = await succeeds(videoFile(folder, VIDEO_PROJECT_ENTRY));
  if (!hasEntry) return [];
  const { url } = await service.video.core.directoryPreviews.open(folder);
  const document = raw === undefined || raw === null ? undefined : validateVideoStudio(raw);
  const clipIds = clips === undefined || clips === null ? undefined : readClipIds(clips, times.length, document);
  // A timeline that was passed in decides the length, so that times are snapped to its end and not
  // to that of the saved manifest.
  const duration = document?.edit?.duration ?? manifest.duration;
  return service.framePreviews.render(
    url + VIDEO_PROJECT_ENTRY,
    { ...manifest, duration },
    clipIds ? times : times.map((time) => snapVideoFrame(time, duration, fps)),
    document,
    clipIds,
  );
}

/** The frame that is shown at that time. At the very end it is the last one. */
export function snapVideoFrame(time: number, duration: number, fps: number): number {
  // The small margins absorb rounding errors. With 2 seconds at 10 frames a second, the last frame
  // is 19, so time 2 gives 1.9 and not 2.
  const last = Math.max(0, Math.ceil(duration * fps - 1e-6) - 1);
  return Math.min(last, Math.floor(time * fps + 1e-6)) / fps;
}

function readTimes(value: unknown): number[] {
  const isList = Array.isArray(value) && value.length <= MAX_TIMES;
  if (!isList || !value.every((time) => typeof time === 'number' && Number.isFinite(time) && time >= 0))
    throw new TypeError('Frame previews require up to 24 valid times');
  return value;
}

function readClipIds(value: unknown, count: number, document: VideoStudioDocument | undefined): string[] {
  // Without a document no id is known, so clip ids that come without one are refused.
  const known = new Set(document?.edit?.clips.map(({ id }) => id));
  const isList = Array.isArray(value) && value.length === count;
  if (!isList || !value.every((id) => typeof id === 'string' && id.length <= 128 && known.has(id)))
    throw new TypeError('Invalid clip thumbnail samples');
  return value;
}
