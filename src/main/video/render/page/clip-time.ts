import type { VideoAssetKind, VideoEdit, VideoEditClip, VideoEditTrack } from '../../../../lib/types/video.ts';

export const clamp = (value: number, least: number, most: number): number => Math.min(most, Math.max(least, value));

interface Span {
  start: number;
  duration: number;
}

/** Sums of fractions put a clip's end a hair away from the next one's start. */
const ROUNDING = 1e-6;

export function isAt({ start, duration }: Span, seconds: number): boolean {
  return start <= seconds + ROUNDING && seconds + ROUNDING < start + duration;
}

/** From 0 to 1, by the clip's fades. */
export function clipEnvelope({ start, duration, fadeIn, fadeOut }: VideoEditClip, seconds: number): number {
  const local = seconds - start;
  const arrived = fadeIn > 0 ? clamp(local / fadeIn, 0, 1) : 1;
  const leaving = fadeOut > 0 ? clamp((duration - local) / fadeOut, 0, 1) : 1;
  return Math.min(arrived, leaving);
}

/** How far the clip has arrived by its transition. */
export function clipArrival({ start, transition: { kind, duration } }: VideoEditClip, seconds: number): number {
  return kind === 'none' || duration <= 0 ? 1 : clamp((seconds - start) / duration, 0, 1);
}

export function sourceSecond({ start, sourceStart, speed }: VideoEditClip, seconds: number): number {
  return sourceStart + Math.max(0, seconds - start) * speed;
}

export function trackOf(edit: VideoEdit | undefined, trackId: string | undefined): VideoEditTrack | undefined {
  return edit?.tracks.find(({ id }) => id === trackId);
}

/** Footage may lie on a track of sound, for its sound alone. */
export function isSeen(edit: VideoEdit, { trackId }: VideoEditClip, kind: VideoAssetKind | undefined): boolean {
  const track = trackOf(edit, trackId);
  return kind !== undefined && kind !== 'audio' && track?.kind !== 'audio' && track?.hidden !== true;
}

/** The last frame stays at the very end. */
export function withinEdit({ duration }: VideoEdit, seconds: number): number {
  return clamp(seconds, 0, Math.max(0, duration - 0.001));
}
