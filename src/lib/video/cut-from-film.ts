import type { VideoStudioDocument } from '../types/video.ts';
import { trimVideoCaptions } from './captions.ts';
import { removeVideoEditClip } from './edit-model.ts';
import { SHORTEST_SECONDS } from './fields.ts';

/** Cuts the time of a clip out of every track, and takes captions and covered areas along. Locked tracks stay as they are. */
export function cutFromFilm(document: VideoStudioDocument, clipId: string): void {
  const { edit, captions } = document;
  const clip = edit?.clips.find(({ id }) => id === clipId);
  if (!edit || !clip) return;
  const { start, duration } = clip;
  const end = start + duration;
  const locked = new Set(edit.tracks.filter((track) => track.locked).map(({ id }) => id));
  if (locked.has(clip.trackId)) return;
  removeVideoEditClip(edit, clipId, 'all');

  const isOpen = ({ trackId = '' }: { trackId?: string }): boolean => !locked.has(trackId);
  // They must not overlap, so all of them move or none.
  if (captions.every(isOpen)) {
    const last = captions.at(-1)?.end ?? 0;
    document.captions = [
      ...(start >= SHORTEST_SECONDS ? trimVideoCaptions(captions, 0, start) : []),
      ...(last >= end + SHORTEST_SECONDS ? trimVideoCaptions(captions, end, last, start) : []),
    ];
  }
  const moved = (at: number): number => (at <= start ? at : Math.max(start, at - duration));
  edit.regions = edit.regions.flatMap((region) => {
    if (!isOpen(region)) return [region];
    const from = moved(region.start);
    const left = moved(region.start + region.duration) - from;
    return left >= SHORTEST_SECONDS ? [{ ...region, start: from, duration: left }] : [];
  });
}
