/*
 * Turns an unknown value into a studio document, or throws on the first fault. Controls and audio
 * tracks are read here, while captions and the edit go to their own validators. The edit must be
 * read before the captions are finished, because its caption tracks decide where they belong. The
 * result is assembled anew from checked fields, so surplus keys fall away.
 */
import {
  VIDEO_CAPTION_STYLES,
  type VideoAudioTrack,
  type VideoCaption,
  type VideoEdit,
  type VideoStudioControl,
  type VideoStudioDocument,
} from '../types/video.ts';
import { validateCaptionAppearance, validateCaptions, validateCaptionTransition } from './captions.ts';
import { isGiven, listUpTo, nameUpTo, numberIn, SHORTEST_SECONDS, textUpTo, timeIn } from './fields.ts';
import { validateVideoEdit } from './validate-edit.ts';
import { assertRecord } from '../validation.ts';

/** Refuses to save over what somebody else has saved since. */
export const OUTDATED_FILM = 'The agent changed these controls. Reload them before saving.';

const MAX_CONTROLS = 32;
const MAX_AUDIO_TRACKS = 24;
const MAX_CONTROL_NUMBER = 100_000;

/** Answers the document with its usual values filled in and nothing else in it, or fails with a sentence on the first fault. */
export function validateVideoStudio(raw: unknown): VideoStudioDocument {
  const given = assertRecord(raw, 'The studio document');
  // A missing version counts as 1, whereas the edit inside must state its own.
  if ((given['version'] ?? 1) !== 1) throw new TypeError('Unsupported studio version');
  const keys = new Set<string>();
  // The set of keys is shared by all controls of one document. Passing readControl to map directly
  // would hand it the index in place of the set.
  const controls = listUpTo(given['controls'], 'controls', MAX_CONTROLS).map((control) => readControl(control, keys));
  const captions = validateCaptions(given['captions']);
  const captionStyle = VIDEO_CAPTION_STYLES.find((style) => style === (given['captionStyle'] ?? 'plain'));
  if (!captionStyle) throw new TypeError('Unsupported caption style');
  const audioTracks = listUpTo(given['audioTracks'], 'audioTracks', MAX_AUDIO_TRACKS).map(readAudioTrack);
  const { edit: givenEdit, captionTransition, captionAppearance } = given;
  const edit = isGiven(givenEdit) ? validateVideoEdit(givenEdit) : undefined;
  // Optional parts are spread in only when given, so an absent one leaves no key with undefined
  // behind. Null counts as absent too.
  return {
    version: 1,
    controls,
    captions: edit ? onTracks(captions, edit) : captions,
    captionStyle,
    audioTracks,
    ...(edit && { edit }),
    ...(isGiven(captionTransition) && { captionTransition: validateCaptionTransition(captionTransition) }),
    ...(isGiven(captionAppearance) && { captionAppearance: validateCaptionAppearance(captionAppearance) }),
  };
}

/**
 * Adds the key to the set it is given, so the next control with the same key is refused.
 */
function readControl(raw: unknown, keys: Set<string>): VideoStudioControl {
  const given = assertRecord(raw, 'Control');
  const key = textUpTo(given['key'], 'Control key', 64);
  // Keys that differ only in case count as different. The name constructor is refused although it
  // fits the pattern, as plain objects already inherit a property called that.
  if (!/^[a-z][\w-]*$/i.test(key) || key === 'constructor' || keys.has(key))
    throw new TypeError('Control keys must be unique simple identifiers');
  keys.add(key);
  const kind = (['text', 'number', 'color', 'switch'] as const).find((each) => each === given['kind']);
  if (!kind) throw new TypeError('Unsupported control kind');
  // The limits are checked for every kind of control, but only a number keeps them. The maximum is
  // read against the minimum, so a range from 5 to 3 fails.
  const min = numberIn(given['min'] ?? -MAX_CONTROL_NUMBER, 'minimum', -MAX_CONTROL_NUMBER, MAX_CONTROL_NUMBER);
  const max = numberIn(given['max'] ?? MAX_CONTROL_NUMBER, 'maximum', min, MAX_CONTROL_NUMBER);
  const { value } = given;
  // Read only when the control is put together, so a fault in the value is reported before one in
  // the label.
  const label = (): string => textUpTo(given['label'], 'Control label', 120);
  if (kind === 'number') {
    const number = numberIn(value, key, min, max);
    return { key, label: label(), kind, value: number, min, max };
  }
  if (kind === 'switch') {
    if (typeof value !== 'boolean') throw new TypeError(`${key} must be a boolean`);
    return { key, label: label(), kind, value };
  }
  if (typeof value !== 'string' || value.length > 4_096) throw new TypeError(`${key} must be text`);
  if (kind === 'color' && !/^#[0-9a-f]{6}$/i.test(value)) throw new TypeError(`${key} must be a hex color`);
  return { key, label: label(), kind, value };
}

/**
 * Start, trim and gain have usual values; the source and the duration must be given.
 */
function readAudioTrack(raw: unknown): VideoAudioTrack {
  const given = assertRecord(raw, 'Audio track');
  return {
    source: nameUpTo(given['source'], 'audio source', 1_024),
    start: timeIn(given['start'] ?? 0, 'track start'),
    trim: timeIn(given['trim'] ?? 0, 'track trim'),
    duration: timeIn(given['duration'], 'track duration', SHORTEST_SECONDS),
    gain: numberIn(given['gain'] ?? 1, 'track gain', 0, 1),
  };
}

/**
 * A caption without a track goes to the first caption track, and one that names a track must name
 * a caption track of this edit. Without captions the edit needs no such track. The captions given
 * are copied, not changed.
 */
function onTracks(captions: readonly VideoCaption[], { tracks }: VideoEdit): VideoCaption[] {
  const ids = tracks.filter(({ kind }) => kind === 'caption').map(({ id }) => id);
  return captions.map((caption) => {
    const trackId = caption.trackId ?? ids[0];
    if (trackId === undefined || !ids.includes(trackId)) throw new TypeError('Captions require a caption track');
    return { ...caption, trackId };
  });
}
