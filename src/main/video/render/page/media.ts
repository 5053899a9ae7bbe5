/** Sound may be this far from the picture while it plays, before it is moved. */
export const PLAYBACK_SEEK_TOLERANCE = 0.12;
const PAUSED_SEEK_TOLERANCE = 0.001;
const TIMEOUT_MS = 10_000;
const FRAME_SHOWN_MS = 100;
/** Beyond a frame's first moment, which rounding could put into the frame before. */
const INTO_FRAME_SECONDS = 0.0001;

/** A video has data before it has a picture to give, so each is moved once, also to where it stands. */
const hasShown = new WeakSet<HTMLMediaElement>();

/** Settles once the element shows or plays that second. */
export async function seekMedia(media: HTMLMediaElement, seconds: number): Promise<void> {
  const { duration, paused } = media;
  const wanted = seconds + (paused && media instanceof HTMLVideoElement ? INTO_FRAME_SECONDS : 0);
  const last = Number.isFinite(duration) ? Math.max(0, duration - 0.001) : Infinity;
  const target = Math.min(Math.max(0, wanted), last);
  const tolerance = paused ? PAUSED_SEEK_TOLERANCE : PLAYBACK_SEEK_TOLERANCE;
  const isReady = media.readyState >= HTMLMediaElement.HAVE_CURRENT_DATA;
  const hasPicture = hasShown.has(media) || !(media instanceof HTMLVideoElement);
  if (isReady && hasPicture && !media.seeking && Math.abs(media.currentTime - target) <= tolerance) return;
  const done = happened(media, 'seeked', 'Media seek timed out', 'Cannot decode media');
  const shown = paused && media instanceof HTMLVideoElement ? frameShown(media) : undefined;
  media.currentTime = target;
  await done;
  await shown;
  hasShown.add(media);
}

/** An element may still give its former picture for a moment after it has found the new one. */
function frameShown(video: HTMLVideoElement): Promise<void> {
  return new Promise((resolve) => {
    video.requestVideoFrameCallback(() => resolve());
    // Nothing is shown anew in a page that is not drawn.
    video.addEventListener('seeked', () => setTimeout(resolve, FRAME_SHOWN_MS), { once: true });
  });
}

/** Settles once the element has something to show. */
export async function mediaReady(media: HTMLMediaElement): Promise<void> {
  if (media.readyState >= HTMLMediaElement.HAVE_CURRENT_DATA) return;
  const done = happened(media, 'loadeddata', 'Media loading timed out', 'Cannot load media');
  media.load();
  await done;
}

function happened(media: HTMLMediaElement, event: string, late: string, broken: string): Promise<void> {
  const { promise, resolve, reject } = Promise.withResolvers<void>();
  const ended = new AbortController();
  const { signal } = ended;
  const timer = setTimeout(() => reject(new Error(late)), TIMEOUT_MS);
  media.addEventListener(event, () => resolve(), { signal });
  media.addEventListener('error', () => reject(new Error(broken)), { signal });
  return promise.finally(() => {
    clearTimeout(timer);
    ended.abort();
  });
}

/** The address of a file of the composition's folder. */
export function sourceUrl(source: string): string {
  return new URL(source.split('/').map(encodeURIComponent).join('/'), document.baseURI).href;
}
