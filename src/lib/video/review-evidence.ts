/*
 * States what evidence a critique of a film has to bring, once as a JSON schema and once as a
 * check at run time. Both take their limits from the same constants. The schema describes shape
 * and sizes alone; the check also knows the film's duration and frame rate, so it can tell whether
 * the frames lie on the timeline and cover its opening, middle and end.
 */
import { type JsonSchema, objectSchema } from '../gateway/tool-definition.ts';
import { isRecord } from '../validation.ts';

/** Under this name critiques of films are recorded. */
export const VIDEO_REVIEW_RUBRIC = 'video-v1';

/**
 * The refusal in validateVideoReviewEvidence spells out 3 and 24, so its sentence has to change
 * together with these limits.
 */
const MIN_FRAMES = 3;
const MAX_FRAMES = 24;
const MAX_OBSERVATION_LENGTH = 2_000;

export interface VideoReviewEvidence {
  frames: { time: number; evidence: string }[];
  playback: string;
  audio: string;
}

/**
 * A text of spaces satisfies this schema; isObservation is what refuses it.
 */
const OBSERVATION: JsonSchema = { type: 'string', minLength: 1, maxLength: MAX_OBSERVATION_LENGTH };

export const VIDEO_REVIEW_EVIDENCE_SCHEMA: JsonSchema = objectSchema(
  {
    frames: {
      type: 'array',
      minItems: MIN_FRAMES,
      maxItems: MAX_FRAMES,
      items: objectSchema({ time: { type: 'number', minimum: 0 }, evidence: OBSERVATION }, ['time', 'evidence']),
    },
    playback: OBSERVATION,
    audio: OBSERVATION,
  },
  ['frames', 'playback', 'audio'],
);

/** Whether somebody looked at the beginning, the middle and the end, and listened. The words themselves are taken as they are. */
export function validateVideoReviewEvidence(raw: unknown, duration: number, fps: number): VideoReviewEvidence {
  if (!isRecord(raw)) throw new TypeError('Video critique requires frame, playback and audio evidence');
  const { frames: given, playback, audio } = raw;
  if (!isObservation(playback) || !isObservation(audio))
    throw new TypeError('Describe observed playback and audio, or the verified intentional silence');
  if (!Array.isArray(given) || given.length < MIN_FRAMES || given.length > MAX_FRAMES)
    throw new TypeError('Video critique requires 3 to 24 inspected frames');
  const frames = given.map((frame: unknown) => {
    if (!isRecord(frame)) throw new TypeError('Each reviewed frame needs a time and observation');
    const { time, evidence } = frame;
    // The range is asked positively and then negated, so that NaN, which fails every comparison,
    // is refused too.
    if (typeof time !== 'number' || !(time >= 0 && time <= duration) || !isObservation(evidence))
      throw new TypeError('Reviewed frame times must be on the composition timeline');
    // Copying the two fields leaves behind whatever else the frame carried.
    return { time, evidence };
  });
  const step = 1 / fps;
  // Each part is looked for among all frames, so their order does not matter. With 10 s at 30 fps,
  // one frame must lie at or before 0.033 s, one from 2.5 s to 7.5 s and one at or after about
  // 9.966 s.
  const isCovered =
    frames.some(({ time }) => time <= step) &&
    frames.some(({ time }) => Math.abs(time - duration / 2) <= duration / 4) &&
    frames.some(({ time }) => time >= Math.max(0, duration - step - 0.001));
  if (!isCovered) throw new TypeError('Inspect opening, middle and closing frames before grading the film');
  return { frames, playback, audio };
}

function isObservation(value: unknown): value is string {
  return typeof value === 'string' && value.trim() !== '' && value.length <= MAX_OBSERVATION_LENGTH;
}
