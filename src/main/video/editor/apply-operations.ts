/*
 * Applies a list of operations, as an agent sends them, to a copy of a timeline edit. Each is
 * looked up by its `op` in a table of functions that change the copy in place and throw when they
 * can't. Clips, tracks, files and regions are found by id, and settings pass through one function
 * that accepts listed names only. One failure rejects the whole list, as the copy is then dropped.
 */
import type { VideoEdit, VideoEditClip } from '../../../lib/types/video.ts';
import {
  addVideoEditTrack,
  freePlace,
  moveVideoEditClip,
  trackTakesClip,
  videoTrackFor,
} from '../../../lib/video/arrange-clips.ts';
import {
  newVideoEditClip,
  removeVideoEditClip,
  snapEditTime,
  splitVideoEditClip,
  trimVideoEditClip,
} from '../../../lib/video/edit-model.ts';
import { listUpTo, nameUpTo, numberIn, timeIn } from '../../../lib/video/fields.ts';
import { VIDEO_TRACK_KINDS } from '../../../lib/types/video.ts';
import { assertRecord, assertEnum, isRecord, type UnknownRecord } from '../../../lib/validation.ts';

const MAX_OPERATIONS = 200;
/**
 * `start`, `duration` and `trackId` are left out, because a clip's place is changed by `move` and
 * `trim`, which take the frame rate and the other clips into account. The list also goes into the
 * text that the agent reads.
 */
const CLIP_SETTINGS = [
  'speed',
  'volume',
  'opacity',
  'rect',
  'crop',
  'grade',
  'audio',
  'fadeIn',
  'fadeOut',
  'transition',
  'sourceStart',
] as const;
const TRACK_SETTINGS = ['name', 'locked', 'muted', 'hidden', 'volume'] as const;
const REGION_SETTINGS = [
  'start',
  'duration',
  'kind',
  'x',
  'y',
  'width',
  'height',
  'amount',
  'color',
  'trackId',
] as const;

/** What an agent can ask for, as it is told of it. */
export const VIDEO_EDIT_OPERATIONS: Readonly<Record<string, string>> = {
  add: '{ op: "add", assetId, trackId?, start, duration?, sourceStart? } places a file of the edit on a track',
  split: '{ op: "split", clipId, at }',
  remove:
    '{ op: "remove", clipId, ripple?: true | "all" } closes the gap on its track with true, on all tracks with "all"',
  trim: '{ op: "trim", clipId, edge: "start" | "end", at }',
  move: '{ op: "move", clipId, start, trackId? }',
  'set-clip': `{ op: "set-clip", clipId, ...any of ${CLIP_SETTINGS.join(', ')} }`,
  'add-track': '{ op: "add-track", kind: "video" | "audio" | "overlay" | "caption", name? }',
  'set-track': `{ op: "set-track", trackId, ...any of ${TRACK_SETTINGS.join(', ')} }`,
  cover:
    '{ op: "cover", start, duration, x, y, width, height, kind?: "cover" | "blur", amount?, color? } hides a part of the picture',
  'set-region': `{ op: "set-region", regionId, ...any of ${REGION_SETTINGS.join(', ')} }`,
  'remove-region': '{ op: "remove-region", regionId }',
  duration: '{ op: "duration", seconds } sets the length of the film',
};

type Apply = (edit: VideoEdit, input: UnknownRecord, fps: number) => void;

/**
 * The keys have to match those of `VIDEO_EDIT_OPERATIONS`, which describes to the agent what can
 * be run here.
 */
const RUN: Readonly<Record<string, Apply>> = {
  add(edit, input, fps) {
    const asset = found(edit.assets, input['assetId'], 'file');
    // Without a track id, sound goes to an audio track, and pictures and films to a video track.
    const track =
      input['trackId'] === undefined
        ? videoTrackFor(edit, asset.kind === 'audio' ? 'audio' : 'video')
        : found(edit.tracks, input['trackId'], 'track');
    if (!trackTakesClip(edit, track, asset.id)) throw new Error(`The track "${track.name}" takes no ${asset.kind}`);
    const start = snapEditTime(timeIn(input['start'], 'start'), fps);
    const clip = newVideoEditClip(asset, track.id, start);
    const sourceStart = timeIn(input['sourceStart'] ?? 0, 'sourceStart');
    clip.sourceStart = sourceStart;
    // The clip begins with the file's full length, so what is skipped at its start comes off: 10 s
    // from 5 s on leaves 5. At least one frame remains. An image has no such running length and
    // keeps its default.
    if (asset.kind !== 'image') clip.duration = Math.max(1 / fps, clip.duration - sourceStart);
    if (input['duration'] !== undefined) clip.duration = timeIn(input['duration'], 'duration', 1 / fps);
    // A different answer means that the wanted place is taken. The clip is refused then rather
    // than put somewhere the agent didn't ask for.
    if (freePlace(edit, clip, start) !== start)
      throw new Error(`There is no room for ${clip.duration} s at ${start} s on the track "${track.name}"`);
    edit.clips.push(clip);
    // Adding can lengthen the film but doesn't shorten it: a clip of 1 s at 4 s turns a film of 4
    // s into one of 5 s.
    edit.duration = Math.max(edit.duration, start + clip.duration);
  },
  split(edit, input, fps) {
    const clip = changeable(edit, input);
    if (splitVideoEditClip(edit, clip.id, timeIn(input['at'], 'at'), fps) === undefined)
      throw new Error('A clip can only be split inside, at least a frame from its ends');
  },
  remove(edit, input) {
    const ripple = input['ripple'];
    // Just `true` and `"all"` close gaps. Other values, such as the string `"true"`, count as
    // false.
    removeVideoEditClip(edit, changeable(edit, input).id, ripple === 'all' ? 'all' : ripple === true);
  },
  trim(edit, input, fps) {
    const edge = assertEnum(input['edge'], ['start', 'end'], 'edge');
    trimVideoEditClip(edit, changeable(edit, input).id, edge, timeIn(input['at'], 'at'), fps);
  },
  move(edit, input, fps) {
    const clip = changeable(edit, input);
    const track = input['trackId'] === undefined ? undefined : found(edit.tracks, input['trackId'], 'track');
    const start = timeIn(input['start'], 'start');
    // Has to be worked out before the move, which may change `clip.start`. A move that answers
    // false is then no error if the clip already stood where it was asked to go.
    const isThere = clip.start === snapEditTime(start, fps) && (!track || track.id === clip.trackId);
    if (!moveVideoEditClip(edit, clip.id, start, fps, track?.id) && !isThere)
      throw new Error('The clip has no room there, or the track takes no such clip');
  },
  'set-clip': (edit, { clipId, ...settings }) => assign(changeable(edit, { clipId }), settings, CLIP_SETTINGS),
  'add-track'(edit, input) {
    const name = input['name'] === undefined ? undefined : nameUpTo(input['name'], 'name', 255);
    addVideoEditTrack(edit, assertEnum(input['kind'], VIDEO_TRACK_KINDS, 'kind'), name);
  },
  'set-track': (edit, { trackId, ...settings }) =>
    assign(found(edit.tracks, trackId, 'track'), settings, TRACK_SETTINGS),
  cover(edit, input) {
    // These are defaults that the input may replace. The id can't be replaced, because it isn't
    // among the region settings.
    const region = { id: crypto.randomUUID(), kind: 'cover', amount: 100, color: '#000000' };
    assign(region, input, REGION_SETTINGS);
    // The whole document is checked before it is saved.
    edit.regions.push(region as unknown as VideoEdit['regions'][number]);
  },
  'set-region': (edit, { regionId, ...settings }) =>
    assign(found(edit.regions, regionId, 'region'), settings, REGION_SETTINGS),
  'remove-region'(edit, input) {
    // Looking the region up first makes an unknown id an error. The filter alone would pass over
    // it without a word.
    const { id } = found(edit.regions, input['regionId'], 'region');
    edit.regions = edit.regions.filter((region) => region.id !== id);
  },
  duration(edit, input) {
    // The film can't end before its last clip: with clips that end at 4 and 5 s, the least is 5.
    // The 0.001 keeps the bound above zero when there are no clips.
    const last = Math.max(0.001, ...edit.clips.map(({ start, duration }) => start + duration));
    edit.duration = numberIn(input['seconds'], 'seconds', last, 3_600);
  },
};

/** Answers the edit after the operations, in their order, or fails on the first that can't be done. */
export function applyVideoEditOperations(edit: VideoEdit, operations: unknown, fps: number): VideoEdit {
  // The caller's edit stays untouched, and since an error leaves this function before it returns,
  // a list that is half done is never seen.
  const next = structuredClone(edit);
  listUpTo(operations, 'operations', MAX_OPERATIONS).forEach((operation, index) => {
    // `op` is taken out here because `assign` would refuse it as an unknown setting. Counting
    // starts at 1 in the messages.
    const { op, ...input } = assertRecord(operation, `Operation ${index + 1}`);
    // A plain lookup would also find inherited names such as `constructor` and call them.
    const run = Object.hasOwn(RUN, String(op)) ? RUN[String(op)] : undefined;
    if (!run) throw new Error(`Operation ${index + 1} has to be one of ${Object.keys(RUN).join(', ')}`);
    try {
      run(next, input, fps);
    } catch (error) {
      // The number tells the agent which operation to correct, and the first error is kept as the
      // cause.
      throw new Error(`Operation ${index + 1}: ${error instanceof Error ? error.message : String(error)}`, {
        cause: error,
      });
    }
  });
  return next;
}

/**
 * Finds the clip for operations that alter it, and refuses when its track is locked. Operations on
 * existing clips have to go through here rather than through `found`.
 */
function changeable(edit: VideoEdit, input: UnknownRecord): VideoEditClip {
  const clip = found(edit.clips, input['clipId'], 'clip');
  if (edit.tracks.some(({ id, locked }) => id === clip.trackId && locked))
    throw new Error('The user has locked the track of this clip');
  return clip;
}

function found<Item extends { id: string }>(items: readonly Item[], id: unknown, name: string): Item {
  // Ids are compared strictly, so a missing id or a number finds nothing and ends in the error
  // below.
  const item = items.find((each) => each.id === id);
  if (!item) throw new Error(`There is no ${name} "${String(id)}"`);
  return item;
}

/** Records such as a rectangle take over only what is given of them. */
function assign(target: object, input: UnknownRecord, settings: readonly string[]): void {
  // The names are checked before anything is written, so a refused operation leaves the target as
  // it was.
  const unknown = Object.keys(input).find((name) => !settings.includes(name));
  // Left out in silence, it would be taken for done.
  if (unknown !== undefined) throw new Error(`This sets no "${unknown}", only ${settings.join(', ')}`);
  const fields = target as Record<string, unknown>;
  for (const name of settings) {
    const value = input[name];
    if (value === undefined) continue;
    const former = fields[name];
    // Merges one level deep, into a new object: `{ temperature: 0.5 }` given for a grade keeps its
    // contrast. Plain values are replaced.
    fields[name] = isRecord(former) && isRecord(value) ? { ...former, ...value } : value;
  }
}
