/*
 * Checks an edit from outside piece by piece and builds a new one from the checked fields,
 * throwing on the first fault. Assets and tracks are read first into maps by ID, because clips and
 * regions refer to them and are refused when the name leads nowhere. The small readers share the
 * helpers at the end for spans, references and unique IDs. Rectangles, brush strokes and editor
 * selections can also be checked on their own.
 */
import {
  VIDEO_ASSET_KINDS,
  VIDEO_CLIP_TRANSITIONS,
  VIDEO_REGION_KINDS,
  VIDEO_TRACK_KINDS,
  type VideoEdit,
  type VideoEditAsset,
  type VideoEditAudio,
  type VideoEditChange,
  type VideoEditClip,
  type VideoEditGrade,
  type VideoEditorSelection,
  type VideoEditPoint,
  type VideoEditRect,
  type VideoEditRegion,
  type VideoEditTrack,
} from '../types/video.ts';
import { assertEnum, assertRecord, validateBoolean, type UnknownRecord } from '../validation.ts';
import {
  hexColour,
  listUpTo,
  MAX_TIMELINE_SECONDS,
  nameUpTo,
  numberIn,
  SHORTEST_SECONDS,
  textUpTo,
  timeIn,
} from './fields.ts';
import { VIDEO_EDIT_AUDIO, VIDEO_EDIT_GRADE, VIDEO_EDIT_RECT } from './edit-model.ts';

const MAX_ASSETS = 512;
const MAX_TRACKS = 64;
const MAX_CLIPS = 8_000;
const MAX_REGIONS = 8_000;
const MAX_CHANGES = 100;
const MAX_STROKE_POINTS = 256;
const MAX_ID = 96;
const MAX_NAME = 255;
const MAX_SOURCE = 1_024;
const MAX_GAIN = 4;

/** A clip may read this far past what was found to be its file's end, since containers round. */
export const SOURCE_SLACK = 0.05;

/**
 * Unlike the studio document, an edit must state its version. The lists may be left out and are
 * then empty, but the background and the duration are required.
 */
export function validateVideoEdit(raw: unknown): VideoEdit {
  const given = assertRecord(raw, 'The edit');
  if (given['version'] !== 1) throw new TypeError('Unsupported edit version');
  // A map keeps its entries in the order they were added, so the lists in the result stand in the
  // order given.
  const assets = unique(listUpTo(given['assets'], 'assets', MAX_ASSETS).map(readAsset), 'asset');
  const tracks = unique(listUpTo(given['tracks'], 'tracks', MAX_TRACKS).map(readTrack), 'track');
  const clips = listUpTo(given['clips'], 'clips', MAX_CLIPS).map((clip) => readClip(clip, assets, tracks));
  const regions = listUpTo(given['regions'], 'regions', MAX_REGIONS).map((region) => readRegion(region, tracks));
  return {
    version: 1,
    background: assertEnum(given['background'], ['composition', 'black'], 'Edit background'),
    duration: timeIn(given['duration'], 'Edit duration', SHORTEST_SECONDS),
    assets: [...assets.values()],
    tracks: [...tracks.values()],
    clips: [...unique(clips, 'clip').values()],
    regions: [...unique(regions, 'region').values()],
    changes: listUpTo(given['changes'], 'changes', MAX_CHANGES).map(readChange),
  };
}

/** Part of it may lie outside the frame. */
export function validateVideoEditRect(raw: unknown): VideoEditRect {
  // The corner may lie up to one frame outside and the size may be up to two frames, so a picture
  // can be enlarged or pushed partly out of view. Other keys are ignored, which lets readRegion
  // pass a whole region.
  const { x, y, width, height } = assertRecord(raw, 'Rectangle');
  return {
    x: numberIn(x, 'Rectangle X', -1, 1),
    y: numberIn(y, 'Rectangle Y', -1, 1),
    width: numberIn(width, 'Rectangle width', 0.001, 2),
    height: numberIn(height, 'Rectangle height', 0.001, 2),
  };
}

/**
 * listUpTo turns a missing stroke into an empty list, so the check for a point refuses that as
 * well. Unlike a rectangle's corner, the points must lie inside the frame.
 */
export function validateVideoBrushStroke(raw: unknown): VideoEditPoint[] {
  const points = listUpTo(raw, 'stroke', MAX_STROKE_POINTS);
  if (points.length === 0) throw new TypeError('A stroke needs a point');
  return points.map((point) => {
    const { x, y } = assertRecord(point, 'Stroke point');
    return { x: numberIn(x, 'Stroke X', 0, 1), y: numberIn(y, 'Stroke Y', 0, 1) };
  });
}

/**
 * Null stands for nothing selected. IDs and the caption index are checked for form alone, not
 * against an edit, so the selected thing may not exist.
 */
export function validateVideoEditorSelection(raw: unknown): VideoEditorSelection | null {
  if (raw === undefined || raw === null) return null;
  const given = assertRecord(raw, 'Selection');
  const kind = assertEnum(given['kind'], ['brush', 'caption', 'clip', 'region'], 'Selection kind');
  switch (kind) {
    case 'brush':
      return { kind, size: numberIn(given['size'] ?? 0.04, 'Brush size', 0.005, 0.3) };
    case 'caption': {
      const index = numberIn(given['index'], 'Caption index', 0, 9_999);
      // numberIn lets fractions through, and also values a trifle below 0, such as -0.0000001;
      // neither could serve as an index.
      if (!Number.isInteger(index)) throw new TypeError('Caption index must be a whole number');
      return { kind, index };
    }
    case 'clip':
    case 'region':
      return { kind, id: nameUpTo(given['id'], 'Selection ID', MAX_ID) };
  }
}

function readAsset(raw: unknown): VideoEditAsset {
  const given = assertRecord(raw, 'Asset');
  // A missing or null size is stored as 0.
  const pixels = (value: unknown, label: string): number => numberIn(value ?? 0, label, 0, 100_000);
  return {
    id: nameUpTo(given['id'], 'Asset ID', MAX_ID),
    name: textUpTo(given['name'], 'Asset name', MAX_NAME),
    source: nameUpTo(given['source'], 'Asset source', MAX_SOURCE),
    kind: assertEnum(given['kind'], VIDEO_ASSET_KINDS, 'Asset kind'),
    duration: numberIn(given['duration'], 'Asset duration', 0, 1_000_000),
    width: pixels(given['width'], 'Asset width'),
    height: pixels(given['height'], 'Asset height'),
    hasAudio: validateBoolean(given['hasAudio'], 'Asset sound'),
  };
}

function readTrack(raw: unknown): VideoEditTrack {
  const given = assertRecord(raw, 'Track');
  return {
    id: nameUpTo(given['id'], 'Track ID', MAX_ID),
    name: textUpTo(given['name'], 'Track name', MAX_NAME),
    kind: assertEnum(given['kind'], VIDEO_TRACK_KINDS, 'Track kind'),
    locked: validateBoolean(given['locked'] ?? false, 'Track lock'),
    muted: validateBoolean(given['muted'] ?? false, 'Track mute'),
    hidden: validateBoolean(given['hidden'] ?? false, 'Track visibility'),
    volume: numberIn(given['volume'] ?? 1, 'Track volume', 0, MAX_GAIN),
  };
}

/**
 * Resolves both references first, since the kind and length of the asset decide what the clip may
 * read. The numbers that have a usual value may be left out; the ID, the asset, the track, the
 * start and the duration may not.
 */
function readClip(
  raw: unknown,
  assets: ReadonlyMap<string, VideoEditAsset>,
  tracks: ReadonlyMap<string, VideoEditTrack>,
): VideoEditClip {
  const given = assertRecord(raw, 'Clip');
  const asset = named(assets, given['assetId'], 'A clip names an asset that the edit does not have');
  const track = named(tracks, given['trackId'], 'A clip names a track that the edit does not have');
  const { start, duration } = readSpan(given, 'Clip');
  const sourceStart = numberIn(given['sourceStart'] ?? 0, 'Clip source start', 0, 1_000_000);
  const speed = numberIn(given['speed'] ?? 1, 'Clip speed', 0.1, 10);
  // The speed stretches what is read, not the time on the timeline: 2.5 s at double speed from
  // second 1 reads up to 1 + 2.5 × 2 = 6.
  const sourceEnd = sourceStart + duration * speed;
  // An image has no running time, so it can stand for as long as the timeline allows. For the
  // others, a file of 10 s may be read up to 10.05.
  if (asset.kind !== 'image' && sourceEnd > asset.duration + SOURCE_SLACK) {
    // Two decimals keep the sentence readable. The comparison above uses the exact values.
    const [from, to, length] = [sourceStart, sourceEnd, asset.duration].map((value) => Number(value.toFixed(2)));
    throw new TypeError(`A clip reads "${asset.name}" from ${from} s to ${to} s, but the file is ${length} s long`);
  }
  // Too long a fade is shortened rather than refused: 5 s on a clip of 3 s become 3. A negative
  // one still fails. Each is limited by itself, so fade in and fade out may overlap.
  const within = (value: unknown, label: string): number =>
    Math.min(duration, numberIn(value ?? 0, label, 0, MAX_TIMELINE_SECONDS));
  // Without a transition the kind is none and the duration 0. A transition that is given must name
  // its kind.
  const transition = assertRecord(given['transition'] ?? { kind: 'none' }, 'Clip transition');
  return {
    id: nameUpTo(given['id'], 'Clip ID', MAX_ID),
    assetId: asset.id,
    trackId: track.id,
    start,
    sourceStart,
    duration,
    speed,
    volume: numberIn(given['volume'] ?? 1, 'Clip volume', 0, MAX_GAIN),
    opacity: numberIn(given['opacity'] ?? 1, 'Clip opacity', 0, 1),
    rect: validateVideoEditRect(given['rect'] ?? VIDEO_EDIT_RECT),
    crop: readCrop(given['crop'] ?? VIDEO_EDIT_RECT),
    grade: readGrade(assertRecord(given['grade'] ?? {}, 'Clip colour')),
    audio: readAudio(assertRecord(given['audio'] ?? {}, 'Clip sound')),
    fadeIn: within(given['fadeIn'], 'Clip fade in'),
    fadeOut: within(given['fadeOut'], 'Clip fade out'),
    transition: {
      kind: assertEnum(transition['kind'], VIDEO_CLIP_TRANSITIONS, 'Clip transition'),
      duration: within(transition['duration'], 'Clip transition duration'),
    },
  };
}

/**
 * Unlike the rectangle on the frame, a crop must stay inside the picture. With X at 0.25 the width
 * can be at most 0.75, and with X at 1 no width passes, since the least is 0.001.
 */
function readCrop(raw: unknown): VideoEditRect {
  const given = assertRecord(raw, 'Crop');
  const x = numberIn(given['x'], 'Crop X', 0, 1);
  const y = numberIn(given['y'], 'Crop Y', 0, 1);
  return {
    x,
    y,
    width: numberIn(given['width'], 'Crop width', 0.001, 1 - x),
    height: numberIn(given['height'], 'Crop height', 0.001, 1 - y),
  };
}

/**
 * The caller replaces a missing grade with an empty record, so each shift then takes its value
 * from VIDEO_EDIT_GRADE. That value goes through the same range check as a given one.
 */
function readGrade(given: UnknownRecord): VideoEditGrade {
  const shift = (name: keyof VideoEditGrade): number =>
    numberIn(given[name] ?? VIDEO_EDIT_GRADE[name], `Clip ${name}`, -1, 1);
  return {
    brightness: shift('brightness'),
    contrast: shift('contrast'),
    saturation: shift('saturation'),
    temperature: shift('temperature'),
  };
}

/**
 * Works like readGrade, but each setting brings its own range. The two filter limits are not
 * compared with each other.
 */
function readAudio(given: UnknownRecord): VideoEditAudio {
  const setting = (name: keyof VideoEditAudio, minimum: number, maximum: number): number =>
    numberIn(given[name] ?? VIDEO_EDIT_AUDIO[name], `Clip ${name}`, minimum, maximum);
  return {
    highpass: setting('highpass', 0, 20_000),
    lowpass: setting('lowpass', 20, 20_000),
    deess: setting('deess', 0, 1),
    compression: setting('compression', 0, 1),
    pan: setting('pan', -1, 1),
  };
}

/**
 * A region need not have a track, but null does not count as leaving it out and is refused. A
 * brush size is required with a stroke and dropped without one.
 */
function readRegion(raw: unknown, tracks: ReadonlyMap<string, VideoEditTrack>): VideoEditRegion {
  const given = assertRecord(raw, 'Region');
  const { trackId, stroke, brushSize } = given;
  return {
    id: nameUpTo(given['id'], 'Region ID', MAX_ID),
    ...readSpan(given, 'Region'),
    kind: assertEnum(given['kind'], VIDEO_REGION_KINDS, 'Region kind'),
    ...validateVideoEditRect(given),
    amount: numberIn(given['amount'] ?? 100, 'Region amount', 0, 100),
    color: hexColour(given['color'] ?? '#000000', 'Region color'),
    ...(trackId !== undefined && {
      trackId: named(tracks, trackId, 'A region names a track that the edit does not have').id,
    }),
    ...(stroke !== undefined && {
      stroke: validateVideoBrushStroke(stroke),
      brushSize: numberIn(brushSize, 'Region brush size', 0.0001, 2),
    }),
  };
}

/**
 * The start and the end are each checked against the timeline but not against each other.
 */
function readChange(raw: unknown): VideoEditChange {
  const given = assertRecord(raw, 'Change');
  return {
    id: nameUpTo(given['id'], 'Change ID', MAX_ID),
    author: assertEnum(given['author'], ['agent', 'user'], 'Change author'),
    at: numberIn(given['at'], 'Change time', 0, Number.MAX_SAFE_INTEGER),
    start: timeIn(given['start'], 'Change start'),
    end: timeIn(given['end'], 'Change end'),
    label: textUpTo(given['label'], 'Change label', MAX_NAME),
    reviewed: validateBoolean(given['reviewed'], 'Change review'),
  };
}

/**
 * The end must stay on the timeline as well, so the start limits the duration: from 3,599 s there
 * is 1 s left. At 3,600 s nothing is left, and every duration fails.
 */
function readSpan(given: UnknownRecord, label: string): { start: number; duration: number } {
  const start = timeIn(given['start'], `${label} start`);
  const most = MAX_TIMELINE_SECONDS - start;
  return { start, duration: numberIn(given['duration'], `${label} duration`, SHORTEST_SECONDS, most) };
}

/**
 * Answers the item itself, so callers take its ID from there instead of the unchecked input.
 * Anything but a text counts as missing.
 */
function named<Item>(items: ReadonlyMap<string, Item>, id: unknown, missing: string): Item {
  const item = typeof id === 'string' ? items.get(id) : undefined;
  if (!item) throw new TypeError(missing);
  return item;
}

/**
 * A repeated ID overwrites the earlier entry in the map, which then holds fewer entries than the
 * list. Two items a and one b give a size of 2 against a length of 3, and the edit is refused.
 */
function unique<Item extends { id: string }>(items: readonly Item[], name: string): Map<string, Item> {
  const byId = new Map(items.map((item) => [item.id, item]));
  if (byId.size < items.length) throw new TypeError(`Two ${name}s of the edit have one ID`);
  return byId;
}
