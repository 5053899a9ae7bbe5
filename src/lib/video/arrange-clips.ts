import type { VideoEdit, VideoEditClip, VideoEditTrack, VideoTrackKind } from '../types/video.ts';
import { snapEditTime } from './edit-model.ts';
import { MAX_TIMELINE_SECONDS } from './fields.ts';

const TRACK_NAMES: Readonly<Record<VideoTrackKind, string>> = {
  video: 'Video',
  audio: 'Audio',
  overlay: 'Overlay',
  caption: 'Captions',
};
const ROUNDING = 1e-6;

/** The clips of sound lie on tracks of sound, and no others. */
export function trackTakesClip(edit: VideoEdit, track: VideoEditTrack | undefined, assetId: string): boolean {
  const asset = edit.assets.find(({ id }) => id === assetId);
  if (!asset || !track || track.locked) return false;
  return asset.kind === 'audio' ? track.kind === 'audio' : track.kind === 'video' || track.kind === 'overlay';
}

/** Moves a clip to where there is room for it, as near as can be. Answers whether it has moved. */
export function moveVideoEditClip(
  edit: VideoEdit,
  clipId: string,
  start: number,
  fps: number,
  trackId?: string,
): boolean {
  const clip = edit.clips.find(({ id }) => id === clipId);
  if (!clip || edit.tracks.some(({ id, locked }) => id === clip.trackId && locked)) return false;
  const target = trackId ?? clip.trackId;
  if (
    target !== clip.trackId &&
    !trackTakesClip(
      edit,
      edit.tracks.find(({ id }) => id === target),
      clip.assetId,
    )
  )
    return false;
  const at = freePlace(edit, { ...clip, trackId: target }, snapEditTime(start, fps));
  if (at === undefined || (at === clip.start && target === clip.trackId)) return false;
  clip.start = at;
  clip.trackId = target;
  edit.duration = Math.max(edit.duration, at + clip.duration);
  return true;
}

/** The start nearest to the wanted one at which the clip overlaps no other of its track. */
export function freePlace(edit: VideoEdit, clip: VideoEditClip, wanted: number): number | undefined {
  const others = edit.clips
    .filter(({ id, trackId }) => id !== clip.id && trackId === clip.trackId)
    .toSorted((one, other) => one.start - other.start);
  const gaps: [from: number, to: number][] = [];
  let from = 0;
  for (const { start, duration } of others) {
    gaps.push([from, start]);
    from = Math.max(from, start + duration);
  }
  gaps.push([from, MAX_TIMELINE_SECONDS]);
  const places = gaps
    .filter(([begin, end]) => end - begin >= clip.duration - ROUNDING)
    .map(([begin, end]) => Math.max(begin, Math.min(wanted, end - clip.duration)));
  return places.toSorted((one, other) => Math.abs(one - wanted) - Math.abs(other - wanted))[0];
}

/** Overlays and captions lie above the others. */
export function addVideoEditTrack(edit: VideoEdit, kind: VideoTrackKind, name = TRACK_NAMES[kind]): VideoEditTrack {
  const track: VideoEditTrack = {
    id: crypto.randomUUID(),
    name,
    kind,
    locked: false,
    muted: false,
    hidden: false,
    volume: 1,
  };
  if (kind === 'caption') edit.tracks.unshift(track);
  else if (kind === 'audio') edit.tracks.push(track);
  else {
    const at = edit.tracks.findIndex(
      (each) => each.kind === kind || (each.kind !== 'caption' && each.kind !== 'overlay'),
    );
    edit.tracks.splice(at === -1 ? edit.tracks.length : at, 0, track);
  }
  return track;
}

/** The first track of the kind, which is made if there is none. */
export function videoTrackFor(edit: VideoEdit, kind: VideoTrackKind): VideoEditTrack {
  return edit.tracks.find((track) => track.kind === kind && !track.locked) ?? addVideoEditTrack(edit, kind);
}
