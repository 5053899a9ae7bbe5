/*
 * Turns parsed JSON of unknown shape into a `CompositionManifest`, or throws an error that names
 * the field at fault. Each field goes through a small check that returns the value in its final
 * form, and the first failure ends the work. The soundtrack list is read first, since the audio
 * policy is checked against it. The path check and the time clamp also serve callers of their own.
 */
import { isRecord } from '../validation.ts';

/** What marks a folder as a composition, and the page that shows it. */
export const VIDEO_PROJECT_MANIFEST = 'composition.json';
export const VIDEO_PROJECT_ENTRY = 'index.html';
/** Its cuts, captions and controls. */
export const VIDEO_STUDIO_FILE = 'studio.json';

/** The checked content of a composition's `composition.json`. */
export interface CompositionManifest {
  version: 1;
  width: number;
  height: number;
  /**
   * A whole number from 1 to 120.
   */
  fps: number;
  /** In seconds. */
  duration: number;
  background: string;
  /**
   * Relative paths with forward slashes, in the order of the manifest.
   */
  audio: string[];
  /**
   * Null where the manifest states no policy.
   */
  audioPolicy: 'required' | 'silent' | null;
}

const MIN_VIDEO_DIMENSION = 16;
const MAX_VIDEO_DIMENSION = 7_680;
const MIN_VIDEO_SECONDS = 0.1;
const MAX_VIDEO_SECONDS = 3_600;
const DEFAULT_FPS = 30;
const MAX_FPS = 120;
const MAX_AUDIO_FILES = 24;
const MAX_PATH_LENGTH = 1_024;

/** What is missing takes its usual value; what is wrong is refused. */
export function describeVideoProjectManifest(value: unknown): CompositionManifest {
  if (!isRecord(value)) throw new Error('composition.json must hold a JSON object');
  // A version of null counts as missing, too; the string "1" is refused.
  if ((value.version ?? 1) !== 1) throw new Error('composition.json version must be 1');
  const audio = audioFiles(value.audio ?? []);
  // Width, height and duration have no usual value, so a manifest without one of them throws. The
  // rate is rounded after its range check: 29.97 becomes 30, and the whole limits keep the result
  // within 1 to 120.
  return {
    version: 1,
    width: requireEvenDimension(value.width, 'width'),
    height: requireEvenDimension(value.height, 'height'),
    fps: Math.round(requireNumber(value.fps ?? DEFAULT_FPS, 'fps', 1, MAX_FPS)),
    duration: requireNumber(value.duration, 'duration', MIN_VIDEO_SECONDS, MAX_VIDEO_SECONDS),
    background: colour(value.background ?? '#000000'),
    audio,
    audioPolicy: audioPolicy(value.audioPolicy ?? null, audio),
  };
}

/** A path inside a composition's folder, in the form that records compare. */
export function projectRelativePath(value: unknown, label: string): string {
  if (typeof value !== 'string') throw new Error(`${label} must be a project-relative path`);
  const path = value.trim();
  if (path === '') throw new Error(`${label} must not be empty`);
  if (path.length > MAX_PATH_LENGTH) throw new Error(`${label} is too long`);
  // Catches `/a`, `\a` and anything that starts with a drive letter, even `C:a.mp3`.
  if (/^(?:[\\/]|[a-z]:)/i.test(path))
    throw new Error(`${label} must be relative to the composition folder, not an absolute path`);
  // Both kinds of stroke separate, and doubled ones collapse: `a\b//c.mp3` becomes `a/b/c.mp3`.
  const segments = path.split(/[\\/]+/).filter((segment) => segment !== '');
  // Only a whole segment counts: `a..b.mp3` passes, while `x/../y.mp3` is refused although it
  // would end up inside.
  if (segments.includes('..')) throw new Error(`${label} must stay inside the composition folder`);
  if (segments.length === 0) throw new Error(`${label} must name a file`);
  return segments.join('/');
}

/** The codecs of most players take even sizes only. */
function requireEvenDimension(value: unknown, label: string): number {
  const size = requireNumber(value, label, MIN_VIDEO_DIMENSION, MAX_VIDEO_DIMENSION);
  // Fractions fail here as well: 16.5 leaves a remainder of 0.5.
  if (size % 2 !== 0) throw new Error(`${label} must be an even whole number`);
  return size;
}

function requireNumber(value: unknown, label: string, minimum: number, maximum: number): number {
  // Written as a negated range so that NaN, which fails every comparison, is refused.
  if (typeof value !== 'number' || !(value >= minimum && value <= maximum))
    throw new Error(`${label} must be a number from ${minimum} to ${maximum}`);
  return value;
}

/** A time within the composition. */
export function videoClampTime({ duration }: Pick<CompositionManifest, 'duration'>, seconds: number): number {
  // With a duration of 5, 7 gives 5 and -1 gives 0. Infinity gives 0 as well, not the end.
  return Number.isFinite(seconds) ? Math.min(Math.max(seconds, 0), duration) : 0;
}

function colour(value: unknown): string {
  const text = typeof value === 'string' ? value.trim().toLowerCase() : '';
  // Capitals were lowered above, so `#FFAA00` passes as `#ffaa00`; the short form `#fff` does not.
  if (!/^#[0-9a-f]{6}$/.test(text)) throw new Error('background must be a #rrggbb colour');
  return text;
}

function audioFiles(value: unknown): string[] {
  if (!Array.isArray(value)) throw new Error('audio must be a list of project-relative paths');
  if (value.length > MAX_AUDIO_FILES) throw new Error(`audio must hold at most ${MAX_AUDIO_FILES} files`);
  // The index goes into the label, so an error points at its entry, as in `audio[2] is too long`.
  return value.map((path, index) => projectRelativePath(path, `audio[${index}]`));
}

function audioPolicy(value: unknown, audio: readonly string[]): CompositionManifest['audioPolicy'] {
  if (value !== null && value !== 'required' && value !== 'silent')
    throw new Error('audioPolicy must be "required" or "silent"');
  if (value === 'silent' && audio.length > 0)
    throw new Error('audioPolicy is "silent" but the manifest lists soundtrack files');
  return value;
}
