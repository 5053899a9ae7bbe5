/*
 * Creates, splits, trims and removes the clips of an edit, and logs what changed. Splitting,
 * trimming and removing work on the given edit in place, and do nothing when the clip is unknown
 * or its track is locked. A clip uses `speed` seconds of its file per second of timeline, so
 * whatever moves its left edge must move `sourceStart` too. `recordVideoEditChange` compares two
 * states, so its caller needs a separate copy from before the changes.
 */
import type {
  VideoEdit,
  VideoEditAsset,
  VideoEditAudio,
  VideoEditAuthor,
  VideoEditClip,
  VideoEditGrade,
  VideoEditRect,
} from '../types/video.ts';
import { MAX_TIMELINE_SECONDS, SHORTEST_SECONDS } from './fields.ts';

export const VIDEO_EDIT_RECT: Readonly<VideoEditRect> = { x: 0, y: 0, width: 1, height: 1 };
export const VIDEO_EDIT_GRADE: Readonly<VideoEditGrade> = { brightness: 0, contrast: 0, saturation: 0, temperature: 0 };
/** Everything that can be heard passes. */
export const VIDEO_EDIT_AUDIO: Readonly<VideoEditAudio> = {
  highpass: 20,
  lowpass: 20_000,
  deess: 0,
  compression: 0,
  pan: 0,
};

const IMAGE_SECONDS = 5;
const MAX_CHANGES = 100;
/** A clip that begins this much before another one's end still follows it. */
const TOUCHING_SECONDS = 0.001;

interface Range {
  start: number;
  end: number;
}

const endOf = ({ start, duration }: { start: number; duration: number }): number => start + duration;

/** The nearest time at which a frame begins. */
export function snapEditTime(seconds: number, fps: number): number {
  // A rate below 1 counts as 1, which also rules out dividing by zero. At 30 frames a second, 1.01
  // snaps to 1.
  const rate = Math.max(1, fps);
  return Math.round(seconds * rate) / rate;
}

/**
 * Only builds the clip; adding it to the edit is up to the caller. The rectangles, grade and audio
 * are copied, so that clips do not share the defaults.
 */
export function newVideoEditClip(
  asset: VideoEditAsset,
  trackId: string,
  start: number,
  duration = asset.kind === 'image' ? IMAGE_SECONDS : Math.min(asset.duration, MAX_TIMELINE_SECONDS - start),
): VideoEditClip {
  return {
    id: crypto.randomUUID(),
    assetId: asset.id,
    trackId,
    start,
    sourceStart: 0,
    duration,
    speed: 1,
    volume: 1,
    opacity: 1,
    rect: { ...VIDEO_EDIT_RECT },
    crop: { ...VIDEO_EDIT_RECT },
    grade: { ...VIDEO_EDIT_GRADE },
    audio: { ...VIDEO_EDIT_AUDIO },
    fadeIn: 0,
    fadeOut: 0,
    transition: { kind: 'none', duration: 0 },
  };
}

/** Answers the id of the part on the right, or nothing when the clip can't be split there. */
export function splitVideoEditClip(edit: VideoEdit, clipId: string, seconds: number, fps: number): string | undefined {
  const clip = changeableClip(edit, clipId);
  if (!clip) return undefined;
  const at = snapEditTime(seconds, fps);
  const left = at - clip.start;
  const right = clip.duration - left;
  const frame = 1 / Math.max(1, fps);
  // Halfway into the first or last frame means the clip's edge.
  const inside = Math.min(seconds - clip.start, clip.start + clip.duration - seconds);
  // For a clip from 0 at 30 frames a second, 0.01 is refused, as it lies in the first half of a
  // frame, while 0.02 splits at 1/30.
  if (Math.min(left, right) < frame - 1e-9 || inside <= frame / 2 + 1e-9) return undefined;
  const id = crypto.randomUUID();
  // The tail is taken first, since it needs the full duration and the fade-out that the next lines
  // take from the left part.
  edit.clips.push(tailOf(clip, { id, start: at, left }));
  shorten(clip, left);
  clip.fadeOut = 0;
  return id;
}

/** With `ripple` the clips behind it on its track close the gap; with `all` its time is cut out of every track. */
export function removeVideoEditClip(edit: VideoEdit, clipId: string, ripple: boolean | 'all' = false): void {
  const clip = changeableClip(edit, clipId);
  if (!clip) return;
  // Must come before the plain ripple, as 'all' is truthy too.
  if (ripple === 'all') {
    cutSpan(edit, clip);
    return;
  }
  edit.clips = edit.clips.filter((other) => other !== clip);
  if (!ripple) return;
  for (const other of edit.clips) {
    if (other.trackId === clip.trackId && other.start >= endOf(clip) - TOUCHING_SECONDS)
      other.start = Math.max(0, other.start - clip.duration);
  }
}

/**
 * Clips behind the span move up, and those reaching into it lose the shared part. Cutting 4 to 6
 * out of a clip from 3 to 9 leaves a head from 3 to 4 and a tail of 3 seconds that starts at 4.
 */
function cutSpan(edit: VideoEdit, removed: VideoEditClip): void {
  const { start } = removed;
  const end = endOf(removed);
  const locked = new Set(edit.tracks.filter((track) => track.locked).map(({ id }) => id));
  edit.clips = edit.clips.flatMap((clip) => {
    if (clip === removed) return [];
    const clipEnd = endOf(clip);
    if (locked.has(clip.trackId) || clipEnd <= start) return [clip];
    if (clip.start >= end) return [{ ...clip, start: clip.start - removed.duration }];
    const parts: VideoEditClip[] = [];
    if (clipEnd > end) {
      // The head keeps the id if there is one, so the tail then needs its own.
      const id = clip.start < start ? crypto.randomUUID() : clip.id;
      const tail = tailOf(clip, { id, start, left: end - clip.start });
      // `tailOf` drops the fade-in; here it is put back, as far as it fits.
      parts.push({ ...tail, fadeIn: Math.min(clip.fadeIn, tail.duration) });
    }
    if (clip.start < start) {
      shorten(clip, start - clip.start);
      parts.unshift(clip);
    }
    return parts;
  });
  // Clips on locked tracks have not moved, so the film must still reach the last end.
  edit.duration = Math.max(SHORTEST_SECONDS, edit.duration - removed.duration, ...edit.clips.map(endOf));
}

/** Moves one edge of a clip, as far as its file and its neighbours allow. With `rippleEnd` it may grow over those behind it. */
export function trimVideoEditClip(
  edit: VideoEdit,
  clipId: string,
  edge: 'start' | 'end',
  seconds: number,
  fps: number,
  rippleEnd = false,
): void {
  const clip = changeableClip(edit, clipId);
  const asset = edit.assets.find(({ id }) => id === clip?.assetId);
  if (!clip || !asset) return;
  const frame = 1 / Math.max(1, fps);
  const at = snapEditTime(seconds, fps);
  const end = endOf(clip);
  const others = edit.clips.filter((other) => other !== clip && other.trackId === clip.trackId);
  if (edge === 'start') {
    const before = others.filter(({ start }) => start < clip.start).map(endOf);
    // The file's beginning is a limit too: a clip at 10 with `sourceStart` 3 and speed 2 can start
    // at 8.5 at the earliest.
    const earliest = Math.max(0, clip.start - clip.sourceStart / clip.speed, ...before);
    const start = Math.min(Math.max(at, earliest), end - frame);
    // Moves along with the edge, so that the rest of the clip shows the same moments as before.
    clip.sourceStart = Math.max(0, clip.sourceStart + (start - clip.start) * clip.speed);
    clip.start = start;
    clip.duration = end - start;
  } else {
    // With `rippleEnd` the clips behind set no limit, but they are not moved here.
    const behind = rippleEnd ? [] : others.filter(({ start }) => start >= end - 1e-6).map(({ start }) => start);
    const media = asset.kind === 'image' ? Infinity : clip.start + (asset.duration - clip.sourceStart) / clip.speed;
    const latest = Math.min(MAX_TIMELINE_SECONDS, media, ...behind);
    const target = Math.max(at, clip.start + frame);
    // Only growing is held to `latest`; a clip can be made shorter even if it already reaches past
    // that.
    clip.duration = Math.max(frame, (target < end ? target : Math.min(target, latest)) - clip.start);
  }
  // The duration is set already; this fits the fades and the transition to it.
  shorten(clip, clip.duration);
  edit.duration = Math.max(edit.duration, endOf(clip));
}

/** Notes in `next` what it changes, so that the user finds an agent's edits on the timeline. */
export function recordVideoEditChange(
  previous: VideoEdit,
  next: VideoEdit,
  author: VideoEditAuthor,
  additionalRanges: readonly Range[] = [],
): void {
  const span = (item: { start: number; duration: number }): Range => ({ start: item.start, end: endOf(item) });
  const before = new Map(previous.clips.map((clip) => [clip.id, clip]));
  // A clip that is new has no earlier form, so it counts as changed.
  const changed = next.clips.filter((clip) => JSON.stringify(before.get(clip.id)) !== JSON.stringify(clip));
  // What stays in the map are the clips that were removed.
  for (const { id } of next.clips) before.delete(id);
  const ranges = [...additionalRanges, ...changed.map(span), ...[...before.values()].map(span)];
  const regionsChanged = JSON.stringify(previous.regions) !== JSON.stringify(next.regions);
  if (ranges.length === 0 && !regionsChanged) return;
  if (regionsChanged) ranges.push(...next.regions.map(span));
  // If the last regions were removed and no clip changed, there is no range to show, so the whole
  // film is marked.
  const all = ranges.length > 0 ? ranges : [{ start: 0, end: next.duration }];
  // Keeps the latest 99 entries, which makes 100 with the new one.
  next.changes = [
    ...next.changes.slice(1 - MAX_CHANGES),
    {
      id: crypto.randomUUID(),
      author,
      at: Date.now(),
      start: all.reduce((least, { start }) => Math.min(least, start), Infinity),
      end: all.reduce((most, { end }) => Math.max(most, end), 0),
      label: author === 'agent' ? 'Agent edit' : 'Your edit',
      reviewed: author === 'user',
    },
  ];
}

function changeableClip(edit: VideoEdit, clipId: string): VideoEditClip | undefined {
  const clip = edit.clips.find(({ id }) => id === clipId);
  return edit.tracks.some(({ id, locked }) => id === clip?.trackId && locked) ? undefined : clip;
}

/** What is left of a clip behind its first `left` seconds, placed at `start`. */
function tailOf(clip: VideoEditClip, { id, start, left }: { id: string; start: number; left: number }): VideoEditClip {
  // The file position moves by timeline seconds times speed: with `sourceStart` 1, speed 2 and
  // `left` 3, the tail begins at 7 in the file.
  const duration = clip.duration - left;
  return {
    ...structuredClone(clip),
    id,
    start,
    sourceStart: clip.sourceStart + left * clip.speed,
    duration,
    fadeIn: 0,
    fadeOut: Math.min(clip.fadeOut, duration),
    transition: { kind: 'none', duration: 0 },
  };
}

function shorten(clip: VideoEditClip, duration: number): void {
  clip.duration = duration;
  clip.fadeIn = Math.min(clip.fadeIn, duration);
  clip.fadeOut = Math.min(clip.fadeOut, duration);
  // Replaced, not changed in place, so a copy of the clip that shares the old object is
  // unaffected.
  clip.transition = { ...clip.transition, duration: Math.min(clip.transition.duration, duration) };
}
