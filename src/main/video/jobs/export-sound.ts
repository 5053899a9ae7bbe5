/*
 * Works out which sounds a film has and mixes them into one WAV file with ffmpeg. soundParts
 * brings clips, audio tracks and declared files into one shape, and mixSound gives each part a
 * chain of filters that ends by moving it to its place on the timeline. Parts are mixed in groups,
 * each as long as the film, so that the groups can be laid over each other without any further
 * timing.
 */
import { join } from 'node:path';
import type { CompositionManifest } from '../../../lib/design/composition-manifest.ts';
import type { VideoEditAudio, VideoStudioDocument } from '../../../lib/types/video.ts';
import { audibleVideoEditClips } from '../../../lib/video/audible-clips.ts';
import { VIDEO_EDIT_AUDIO } from '../../../lib/video/edit-model.ts';
import { videoFile } from '../files/video-paths.ts';
import { videoProcess } from '../media/video-process.ts';

/** One piece of sound on the film's timeline. */
export interface SoundPart {
  /**
   * Looked up inside the folder of the film.
   */
  source: string;
  start: number;
  /**
   * Seconds into the source at which the part begins.
   */
  sourceStart: number;
  /**
   * Seconds on the timeline. The source gives `duration * speed` of them.
   */
  duration: number;
  speed: number;
  /**
   * A factor, not decibels; 1 leaves the level alone.
   */
  gain: number;
  fadeIn: number;
  fadeOut: number;
  audio: VideoEditAudio;
}

/** More inputs are mixed in groups first. */
const MAX_INPUTS = 24;
/**
 * Every part is brought to this rate, as its delay is counted in samples.
 */
const RATE = 48_000;
const SPLIT_HERTZ = 5_500;
const SLOWEST_TEMPO = 0.5;
/** A single channel sounds from both sides as loud as it is. Left to itself, ffmpeg would take half of its power. */
const STEREO = 'aformat=sample_fmts=fltp:channel_layouts=mono|stereo,pan=stereo|FL<FL+FC|FR<FR+FC';
/**
 * Turns decibels into the factor ffmpeg is given: -20 becomes 0.1.
 */
const decibels = (value: number): number => 10 ** (value / 20);

/** What is heard of a film: the clips of its edit, or its soundtrack without one. */
export function soundParts(
  { edit, audioTracks }: VideoStudioDocument,
  { audio, duration: filmSeconds }: CompositionManifest,
): SoundPart[] {
  if (edit)
    return audibleVideoEditClips(edit).flatMap(({ assetId, trackId, volume, audio: settings, ...clip }) => {
      const source = edit.assets.find(({ id }) => id === assetId)?.source;
      const track = edit.tracks.find(({ id }) => id === trackId);
      // A clip whose asset is gone is left out of the mix.
      if (source === undefined) return [];
      const { start, sourceStart, duration, speed, fadeIn, fadeOut } = clip;
      // Compression lowers the peaks, and this raises the level in return. Volume 0.8 on a track
      // of 0.5 with compression 0.5 gives 0.4 * 1.5 = 0.6.
      const gain = volume * (track?.volume ?? 1) * (1 + settings.compression);
      return [{ source, start, sourceStart, duration, speed, gain, fadeIn, fadeOut, audio: settings }];
    });
  const tracks =
    audioTracks.length > 0
      ? audioTracks
      : audio.map((source) => ({ source, start: 0, trim: 0, duration: filmSeconds, gain: 1 }));
  return tracks
    .filter(({ gain }) => gain > 0)
    .map(({ source, start, trim, duration, gain }) => ({
      source,
      start,
      sourceStart: trim,
      duration,
      speed: 1,
      gain,
      fadeIn: 0,
      fadeOut: 0,
      audio: { ...VIDEO_EDIT_AUDIO },
    }));
}

/** Mixes the parts into one file of the film's length. Answers its path, or nothing when there is no sound. */
export async function mixSound(
  folder: string,
  parts: readonly SoundPart[],
  seconds: number,
  work: string,
  signal: AbortSignal,
): Promise<string | undefined> {
  // A part that starts at the end or later would get a length of zero or less.
  const heard = parts.filter(({ start }) => start < seconds);
  if (heard.length === 0) return undefined;
  const groups: string[] = [];
  // 50 parts make groups of 24, 24 and 2.
  for (let from = 0; from < heard.length; from += MAX_INPUTS) {
    const output = join(work, `sound-${groups.length}.wav`);
    const inputs: string[] = [];
    const filters: string[] = [];
    const group = heard.slice(from, from + MAX_INPUTS);
    for (const [index, part] of group.entries()) {
      // Reads no more than the film has room for. A part of 5 seconds at double speed that starts
      // at 8 in a film of 10 needs min(5, 2) * 2 = 4 seconds of its source.
      const length = Math.min(part.duration, seconds - part.start) * part.speed;
      const file = await videoFile(folder, part.source);
      inputs.push('-ss', String(part.sourceStart), '-t', String(length), '-i', file);
      // The labels count from 0 in each group, as mix expects them.
      filters.push(`[${index}:a:0]${partFilters(part, index)}[part${index}]`);
    }
    await mix(inputs, filters, group.length, { output, seconds, folder, signal });
    groups.push(output);
  }
  // Thousands of clips make some hundred groups, which one run still takes.
  const [only] = groups;
  if (groups.length === 1) return only;
  const output = join(work, 'sound.wav');
  // Changes nothing in the sound; it only gives each group the label mix looks for.
  const filters = groups.map((_, index) => `[${index}:a]anull[part${index}]`);
  await mix(
    groups.flatMap((file) => ['-i', file]),
    filters,
    groups.length,
    { output, seconds, folder, signal },
  );
  return output;
}

async function mix(
  inputs: readonly string[],
  filters: readonly string[],
  count: number,
  { output, seconds, folder, signal }: { output: string; seconds: number; folder: string; signal: AbortSignal },
): Promise<void> {
  const names = Array.from({ length: count }, (_, index) => `[part${index}]`).join('');
  // `normalize=0` keeps each part at its own level however many there are. The silence of apad has
  // no end, so atrim cuts the mix to the film's length exactly.
  const joined = `${names}amix=inputs=${count}:duration=longest:normalize=0,apad,atrim=end=${seconds}[sound]`;
  // Float samples keep sums above full scale intact until the final encoding, and `rf64` allows
  // files larger than a plain WAV can be.
  const sound = ['-map', '[sound]', '-c:a', 'pcm_f32le', '-rf64', 'auto'];
  await videoProcess(
    [...inputs, '-filter_complex', [...filters, joined].join(';'), ...sound, '-y', output],
    folder,
    signal,
  );
}

/** The same as the preview's chain. */
function partFilters(part: SoundPart, index: number): string {
  const { start, duration, speed, gain, fadeIn, fadeOut, audio } = part;
  const { highpass, lowpass, deess, compression, pan } = audio;
  const filters = [`aresample=${RATE}`, STEREO, ...tempo(speed)];
  if (highpass > VIDEO_EDIT_AUDIO.highpass) filters.push(`highpass=f=${highpass}`);
  if (lowpass < VIDEO_EDIT_AUDIO.lowpass) filters.push(`lowpass=f=${lowpass}`);
  let chain = filters.join(',');
  if (deess > 0) {
    // The graph holds up to 24 parts at once, so the labels carry the index to stay apart.
    const [low, high, soft] = [`low${index}`, `high${index}`, `soft${index}`];
    // Only the high band is compressed, then both are added again. A value of 0.5 gives a
    // threshold of -24 decibels and a ratio of 5.5.
    const threshold = decibels(-12 - 24 * deess);
    chain += `,asplit[${low}][${high}];[${high}]highpass=f=${SPLIT_HERTZ},acompressor=threshold=${threshold}:ratio=${1 + 9 * deess}:knee=4:attack=2:release=80[${soft}];[${low}]lowpass=f=${SPLIT_HERTZ}[${low}s];[${low}s][${soft}]amix=inputs=2:normalize=0`;
  }
  const after: string[] = [];
  if (compression > 0)
    after.push(`acompressor=threshold=${decibels(-24)}:ratio=${1 + 7 * compression}:knee=4:attack=5:release=100`);
  if (gain !== 1) after.push(`volume=${gain}`);
  if (fadeIn > 0) after.push(`afade=t=in:d=${fadeIn}`);
  // Counted from the start of the part, so it has to come before the delay. A part of 5 seconds
  // with a fade of 1 begins it at 4; a fade longer than the part begins at 0.
  if (fadeOut > 0) after.push(`afade=t=out:st=${Math.max(0, duration - fadeOut)}:d=${fadeOut}`);
  if (pan !== 0) after.push(panned(pan));
  // Comes last and is always there, so the list is never empty. A start of 1.5 becomes 72000
  // samples, and `all=1` delays both channels.
  after.push(`adelay=${Math.round(start * RATE)}S:all=1`);
  return `${chain},${after.join(',')}`;
}

/** Changes the speed and leaves the pitch. One filter slows to half at most. */
function tempo(speed: number): string[] {
  if (speed === 1) return [];
  const steps: string[] = [];
  let rest = speed;
  // A speed of 0.2 becomes 0.5, 0.5 and 0.8, which multiply to 0.2. The speed has to be above
  // zero, as halving steps never lift a zero out of the loop.
  for (; rest < SLOWEST_TEMPO; rest /= SLOWEST_TEMPO) steps.push(`atempo=${SLOWEST_TEMPO}`);
  return [...steps, `atempo=${rest}`];
}

/** With equal power, from -1 to 1. */
function panned(pan: number): string {
  // The side turned away from is folded into the other one. At -0.5 the angle is 45 degrees, so
  // the right keeps 0.707 of itself and the left gains as much of it; at -1 the right is empty.
  const angle = ((pan <= 0 ? pan + 1 : pan) * Math.PI) / 2;
  const [near, far] = [Math.cos(angle), Math.sin(angle)];
  return pan <= 0 ? `pan=stereo|c0=c0+${near}*c1|c1=${far}*c1` : `pan=stereo|c0=${near}*c0|c1=c1+${far}*c0`;
}
