/*
 * Converts a composition that has no timeline yet into a validated edit, by searching the page's
 * text with patterns rather than running it. The page gives the footage, the crop and the covered
 * parts, a JSON cut map gives the cuts, and the studio document or else the manifest gives the
 * sound. Files are probed once each and gathered in the edit's assets. Picture clips come first,
 * because crop and covers are derived from them, and the sound follows.
 */
import { readFile, stat } from 'node:fs/promises';
import { basename } from 'node:path';
import { succeeds } from '../../../lib/async/succeeds.ts';
import { type CompositionManifest, VIDEO_PROJECT_ENTRY } from '../../../lib/design/composition-manifest.ts';
import { decodeEntities } from '../../../lib/formats/xml.ts';
import type {
  VideoAssetKind,
  VideoEdit,
  VideoEditAsset,
  VideoEditClip,
  VideoEditRect,
  VideoEditTrack,
  VideoStudioDocument,
} from '../../../lib/types/video.ts';
import { isRecord } from '../../../lib/validation.ts';
import { newVideoEditClip, VIDEO_EDIT_RECT } from '../../../lib/video/edit-model.ts';
import { MAX_TIMELINE_SECONDS, SHORTEST_SECONDS } from '../../../lib/video/fields.ts';
import { validateVideoEdit } from '../../../lib/video/validate-edit.ts';
import { videoFile } from '../files/video-paths.ts';
import { probeVideo } from '../media/probe-video.ts';

const MAX_PAGE_BYTES = 512_000;
const MAX_CUT_MAP_BYTES = 2 * 1024 * 1024;
const MAX_CUTS = 4_000;
/**
 * The first of these that is found is used, even if the other exists too.
 */
const CUT_MAPS = ['edit-decision-list.json', 'edit-map.json'];

/**
 * The address is in the first group when it stands in double quotes and in the second when in
 * single ones. Unquoted addresses don't match.
 */
const FOOTAGE = /<video\b[^>]*?\bsrc=(?:"([^"]*)"|'([^']*)')/i;
/**
 * Matches only when the four source values are written as plain numbers. A call that passes
 * variables gives no crop.
 */
const CROP = /\bdrawImage\s*\(\s*video\s*,\s*([\d.]+)\s*,\s*([\d.]+)\s*,\s*([\d.]+)\s*,\s*([\d.]+)\s*,/;
/**
 * `matchAll` throws without the `g` flag.
 */
const MASK = /\bif\s*\(\s*target\s*>=\s*([\d.]+)\s*&&\s*target\s*<\s*([\d.]+)\s*\)/g;

/** Makes a timeline of what a composition decides in its sources: its footage, cuts, crop, covered parts and sound. */
export async function migrateVideoEdit(
  folder: string,
  studio: VideoStudioDocument,
  manifest: CompositionManifest,
  signal: AbortSignal,
): Promise<VideoEdit> {
  // A document that already has an edit is left as it is, so calling this again converts nothing
  // twice.
  if (studio.edit) return studio.edit;
  const page = await readBounded(
    folder,
    VIDEO_PROJECT_ENTRY,
    MAX_PAGE_BYTES,
    'The composition page is too large to convert automatically',
  );
  // `single` falls back to `double`, so it holds the address whichever quotes were used. Without a
  // match, or with an empty `src`, there is no footage.
  const [, double, single = double] = FOOTAGE.exec(page) ?? [];
  const footage = single ? fileAt(single) : undefined;
  // The track ids are fixed because the clips below refer to `picture` and `dialogue` by name.
  // Without footage the composition itself stays the background.
  const edit: VideoEdit = {
    version: 1,
    background: footage === undefined ? 'composition' : 'black',
    duration: manifest.duration,
    assets: [],
    tracks: [
      ...(studio.captions.length > 0 ? [track('captions', 'Captions', 'caption')] : []),
      track('overlays', 'Overlays', 'overlay'),
      track('picture', 'Video', 'video'),
      track('dialogue', 'Audio', 'audio'),
      track('music', 'Audio', 'audio'),
    ],
    clips: [],
    regions: [],
    changes: [],
  };
  // Looks a file up by its source before probing it, so one used several times is a single asset.
  // The kind it was first added with stays.
  const assetFor = async (source: string, kind: VideoAssetKind): Promise<VideoEditAsset> => {
    const known = edit.assets.find((asset) => asset.source === source);
    if (known) return known;
    const { duration, width, height, hasAudio } = await probeVideo(folder, source, signal);
    const asset: VideoEditAsset = {
      id: crypto.randomUUID(),
      name: basename(source),
      source,
      kind,
      duration: duration ?? manifest.duration,
      width: width ?? 0,
      height: height ?? 0,
      hasAudio,
    };
    edit.assets.push(asset);
    return asset;
  };

  // Audio tracks of the studio document replace the manifest's list altogether. Sources from the
  // manifest play from the start at full gain.
  const sound =
    studio.audioTracks.length > 0
      ? studio.audioTracks
      : manifest.audio.map((source) => ({ source, start: 0, trim: 0, duration: manifest.duration, gain: 1 }));
  if (footage !== undefined) {
    const asset = await assetFor(footage, 'video');
    edit.clips = await pictureClips(folder, asset, manifest.duration, sound.length > 0);
    const crop = cropIn(page, asset);
    // Each clip gets a copy, so that changing the crop of one doesn't change the others.
    if (crop) for (const clip of edit.clips) clip.crop = { ...crop };
    edit.regions = edit.clips.flatMap((clip) => coversIn(page, clip));
  }
  for (const { source, start, trim, duration, gain } of sound) {
    const asset = await assetFor(source, 'audio');
    // The length ends with the request, the file or the timeline, whichever is first. With a
    // duration of 4, a trim of 2 and a file of 3 s it is min(4, 1) = 1. A result of zero or less
    // is raised to the shortest length below.
    const length = Math.min(duration, asset.duration - trim, MAX_TIMELINE_SECONDS - start);
    const clip = newVideoEditClip(asset, 'dialogue', start, Math.max(SHORTEST_SECONDS, length));
    edit.clips.push({ ...clip, sourceStart: trim, volume: gain });
  }
  // Values from the cut map went through `Number` alone and may be NaN, so the edit leaves here
  // only by way of the validator.
  return validateVideoEdit(edit);
}

/** One for each cut that the composition lists, and else one of all the footage. */
async function pictureClips(
  folder: string,
  asset: VideoEditAsset,
  filmSeconds: number,
  hasSoundtrack: boolean,
): Promise<VideoEditClip[]> {
  // Undefined means that there is no map, and the footage becomes one clip, muted if there is
  // other sound. An empty list is a map without cuts and gives no clips.
  const cuts = await readCutMap(folder);
  if (!cuts) {
    const clip = newVideoEditClip(asset, 'picture', 0, Math.min(filmSeconds, asset.duration));
    return [{ ...clip, volume: hasSoundtrack ? 0 : 1 }];
  }
  return cuts.map((cut) => {
    if (!isRecord(cut)) throw new TypeError('Invalid cut decision');
    const clip = newVideoEditClip(asset, 'picture', Number(cut['start']), Number(cut['duration']));
    return { ...clip, sourceStart: Number(cut['sourceStart'] ?? 0), volume: 0 };
  });
}

async function readCutMap(folder: string): Promise<unknown[] | undefined> {
  for (const name of CUT_MAPS) {
    const isThere = await succeeds(videoFile(folder, name));
    if (!isThere) continue;
    // A map that is found but can't be parsed or is too large fails the conversion. The next name
    // isn't tried.
    const map: unknown = JSON.parse(await readBounded(folder, name, MAX_CUT_MAP_BYTES, 'The cut map is too large'));
    if (Array.isArray(map)) throw new TypeError('Invalid cut map entries');
    if (!isRecord(map)) throw new TypeError('Invalid cut map');
    const cuts = map['clips'] ?? map['segments'];
    if (!Array.isArray(cuts) || cuts.length > MAX_CUTS) throw new TypeError('Invalid cut map entries');
    return cuts;
  }
  return undefined;
}

/** The part of the footage that the page draws. */
function cropIn(page: string, { width, height }: VideoEditAsset): VideoEditRect | undefined {
  const [left, top, across, down] = (CROP.exec(page) ?? []).slice(1).map(Number);
  // A size of 0 stands for one that the probe didn't find, and dividing by it would give no usable
  // fraction.
  if (!width || !height || left === undefined || top === undefined || !across || !down) return undefined;
  const [x, y] = [left / width, top / height];
  // Pixels become fractions of the picture, cut off at its right and lower edges. For x = 48 and a
  // width of 32 in 64 pixels, that is 0.75 and min(0.5, 0.25) = 0.25.
  const crop = { x, y, width: Math.min(across / width, 1 - x), height: Math.min(down / height, 1 - y) };
  return crop.width > 0 && crop.height > 0 ? crop : undefined;
}

/** Where the page hides the footage that the clip shows. */
function coversIn(page: string, { start, sourceStart, duration }: VideoEditClip): VideoEdit['regions'] {
  return [...page.matchAll(MASK)].flatMap(([, first, last]) => {
    // The page's times are those of the footage, so they are first limited to what the clip shows
    // and then shifted to film time. For 1.5 to 2.5 and a clip at 0 that shows 2 to 3, this leaves
    // 2 to 2.5, which is 0 to 0.5 in the film.
    const from = Math.max(Number(first), sourceStart);
    const to = Math.min(Number(last), sourceStart + duration);
    // Written as a negation so that NaN, from a number such as `1.2.3`, is dropped along with
    // parts that are too short or don't overlap.
    if (!(to - from >= SHORTEST_SECONDS)) return [];
    return [
      {
        id: crypto.randomUUID(),
        start: start + from - sourceStart,
        duration: to - from,
        kind: 'cover' as const,
        ...VIDEO_EDIT_RECT,
        amount: 100,
        color: '#000000',
      },
    ];
  });
}

function track(id: string, name: string, kind: VideoEditTrack['kind']): VideoEditTrack {
  return { id, name, kind, locked: false, muted: false, hidden: false, volume: 1 };
}

/** Pages name files by their address, in which a space may stand as `%20` and an `&` as `&amp;`. */
function fileAt(address: string): string {
  // Entities are decoded before the query and fragment are cut off, since `&#39;` contains a `#`.
  // Percent escapes come last, so that an escaped `%23` stays part of the name.
  const path = decodeEntities(address).replace(/[?#].*/s, '');
  try {
    return decodeURIComponent(path);
  } catch {
    // A name with a bare percent sign, such as `100%.mp4`, makes `decodeURIComponent` throw and is
    // then taken literally.
    return path;
  }
}

async function readBounded(folder: string, name: string, limit: number, tooLarge: string): Promise<string> {
  const file = await videoFile(folder, name);
  // The size is checked before reading, so that a huge file isn't loaded just to be refused.
  if ((await stat(file)).size > limit) throw new Error(tooLarge);
  return readFile(file, 'utf8');
}
