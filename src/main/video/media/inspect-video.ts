/*
 * Checks a request for a piece of footage, probes the source, cuts the range to what exists and
 * then carries out one of four operations through ffmpeg. Each call writes to a new folder of its
 * own under the root and answers with paths relative to that root. Filmstrips and transcripts have
 * their own functions, which share the checked range as a Footage and report progress as they go;
 * the waveform and the sound file take a single ffmpeg run. A transcript also needs a speech
 * service and a model, and its chunk times are moved onto the footage's clock.
 */
import { rm } from 'node:fs/promises';
import { join, relative } from 'node:path';
import { toPosixPath } from '../../../lib/path-text.ts';
import type { VideoCaption, VideoCaptionWord } from '../../../lib/types/video.ts';
import type { UnknownRecord } from '../../../lib/validation.ts';
import { numberIn, SHORTEST_SECONDS, timeIn } from '../../../lib/video/fields.ts';
import { replaceFile } from '../../base/replace-file.ts';
import { pathIsAccessible } from '../../base/stored-files.ts';
import type { SpeechService } from '../../speech/speech-service.ts';
import { createContainedDirectory, videoFile } from '../files/video-paths.ts';
import { probeVideo } from './probe-video.ts';
import { videoProcess } from './video-process.ts';

export const VIDEO_INSPECTIONS = ['filmstrip', 'waveform', 'listen', 'transcribe'] as const;

/** What the work of a job is given. */
export interface VideoJobContext {
  signal: AbortSignal;
  /** From 0 to 1, with a short text for the user. */
  update(progress: number, stage: string): void;
}

export interface VideoInspectionAnswer {
  /** Relative to the root. */
  files: string[];
  result: UnknownRecord;
}

/**
 * A request after its checks: `source` and `output` are the resolved places, and `duration` no
 * longer reaches past a known end.
 */
interface Footage {
  root: string;
  source: string;
  output: string;
  start: number;
  duration: number;
}

const OUTPUT_FOLDER = '.tdl/work/video-inspection';
/**
 * Mono 16-bit sound at 16 kHz without the picture, used both for listening and for the chunks
 * given to the recogniser. `-y` lets each chunk overwrite the one before.
 */
const LISTEN = ['-vn', '-ac', '1', '-ar', '16000', '-c:a', 'pcm_s16le', '-y'];
/** The sound's shape as a picture. */
export const WAVEFORM_FILTER = 'aresample=8000,aformat=channel_layouts=mono,showwavespic=s=1200x240';

/** Lets an agent look at footage and listen to it. `source` is relative to the root, which also gets the files. */
export async function inspectVideo(
  operation: string,
  root: string,
  input: UnknownRecord,
  { signal, update }: VideoJobContext,
  speech?: Pick<SpeechService, 'transcribeVideoChunk'>,
  artifactId?: string,
): Promise<VideoInspectionAnswer> {
  const source = await videoFile(root, input['source']);
  // Part of a random UUID names the folder, so that repeated inspections of a source do not
  // replace each other's files.
  const output = await createContainedDirectory(root, `${OUTPUT_FOLDER}/${crypto.randomUUID().slice(0, 8)}`);
  const start = timeIn(input['start'] ?? 0, 'start');
  const wanted = numberIn(input['duration'] ?? 10, 'duration', 0.1, 600);
  const probe = await probeVideo(root, input['source'], signal);
  // A source whose duration ffmpeg does not report gets past this check, and its range is then not
  // shortened either.
  if (probe.duration !== null && start >= probe.duration) throw new Error('Start is past the end of the source');
  // With a start of 1 in a six-second film, the default of 10 becomes min(10, 6 - 1) = 5. The
  // check above keeps this above zero.
  const duration = Math.min(wanted, (probe.duration ?? Infinity) - start);
  const footage: Footage = { root, source, output, start, duration };
  const named = (files: readonly string[]): string[] => files.map((file) => toPosixPath(relative(root, file)));
  update(0.1, 'Reading footage');

  if (operation === 'filmstrip') {
    if (probe.width === null) throw new Error('The source has no video stream');
    const count = Math.round(numberIn(input['count'] ?? 8, 'count', 1, 24));
    const { files, times } = await filmstrip(footage, count, { signal, update });
    return { files: named(files), result: { start, duration, times } };
  }
  if (!probe.hasAudio) throw new Error('The source has no audio stream');
  // These stand before `-i`, so ffmpeg seeks in the input and reads only the wanted stretch.
  const range = ['-ss', String(start), '-t', String(duration), '-i', source];
  if (operation === 'waveform') {
    const file = join(output, 'waveform.png');
    await videoProcess([...range, '-filter_complex', WAVEFORM_FILTER, '-frames:v', '1', '-y', file], root, signal);
    return { files: named([file]), result: { start, duration } };
  }
  if (operation === 'listen') {
    const file = join(output, 'listen.wav');
    await videoProcess([...range, ...LISTEN, file], root, signal);
    return { files: named([file]), result: { start, duration } };
  }
  if (operation !== 'transcribe') throw new Error('Unsupported footage operation');
  if (!speech || !artifactId) throw new Error('Select an installed transcription model in Sounds first');
  const chunkSeconds = numberIn(input['chunkSeconds'] ?? 4, 'chunkSeconds', 2, 30);
  const given = input['language'];
  // A language that is no text or is longer than 32 characters is not refused; the recogniser is
  // told 'auto' instead.
  const language = typeof given === 'string' && given.length <= 32 ? given : 'auto';
  const recognise = (file: string) => speech.transcribeVideoChunk(file, artifactId, language, signal);
  const { file, result } = await transcribe(footage, chunkSeconds, recognise, { signal, update });
  return { files: named([file]), result };
}

/**
 * Runs ffmpeg once for each frame, one after the other. Times without a picture are left out, so
 * `files` and `times` stay in step but may be shorter than `count`; only an entirely empty strip
 * is an error.
 */
async function filmstrip(
  { root, source, output, start, duration }: Footage,
  count: number,
  { signal, update }: VideoJobContext,
): Promise<{ files: string[]; times: number[] }> {
  const times: number[] = [];
  const files: string[] = [];
  for (let index = 0; index < count; index++) {
    // Frames stand at the start of equal parts: six seconds and a count of 3 give 0, 2 and 4. The
    // end of the range is never asked for, as there may be no picture there.
    const time = start + (duration * index) / count;
    const file = join(output, `frame-${index + 1}.jpg`);
    const picture = ['-frames:v', '1', '-vf', 'scale=480:-2', '-y', file];
    await videoProcess(['-ss', String(time), '-i', source, ...picture], root, signal);
    // The picture may end before the sound, and ffmpeg calls it no failure.
    const isThere = await pathIsAccessible(file);
    if (isThere) {
      files.push(file);
      times.push(time);
    }
    update((index + 1) / count, `Frame ${index + 1} of ${count}`);
  }
  if (files.length === 0) throw new Error('The source has no picture in this range');
  return { files, times };
}

/**
 * Cuts the range into chunks, recognises them in order and turns each one that holds text into a
 * caption. A failure or an abort in any chunk ends the whole transcript, and no captions file is
 * written.
 */
async function transcribe(
  { root, source, output, start, duration }: Footage,
  chunkSeconds: number,
  recognise: (file: string) => ReturnType<SpeechService['transcribeVideoChunk']>,
  { signal, update }: VideoJobContext,
): Promise<{ file: string; result: UnknownRecord }> {
  const scratch = await createContainedDirectory(root, `${toPosixPath(relative(root, output))}/chunks`);
  const captions: VideoCaption[] = [];
  let silentChunks = 0;
  try {
    // What is left after the last whole chunk may be too short for a sound file.
    for (let offset = 0; duration - offset > 0.01; offset += chunkSeconds) {
      // The last chunk takes what remains: five seconds in chunks of two give 2, 2 and 1.
      const length = Math.min(chunkSeconds, duration - offset);
      const from = start + offset;
      // All chunks use this one name, so a chunk must be recognised before the next is cut.
      // Running them in parallel would need separate names.
      const file = join(scratch, 'chunk.wav');
      const range = ['-ss', String(from), '-t', String(length), '-i', source];
      await videoProcess([...range, ...LISTEN, file], root, signal);
      const { text, words } = await recognise(file);
      // A silent chunk is only counted. It leaves a gap between captions, since the later ones
      // take their start from the offset.
      if (text.trim() === '') silentChunks++;
      else
        captions.push({
          text: text.trim(),
          start: from,
          end: from + length,
          ...(words?.length && { words: placeWords(words, from, length) }),
        });
      update((offset + length) / duration, 'Transcribing footage');
    }
  } finally {
    // Also runs after a failure, so the sound chunks never outlive the transcript.
    await rm(scratch, { recursive: true, force: true });
  }
  // A single caption without words makes the whole result 'chunk', even if others carry word
  // times. The length is tested because `every` is true for an empty list.
  const isWordTimed = captions.length > 0 && captions.every(({ words }) => words);
  const timing = isWordTimed ? 'word' : 'chunk';
  const file = join(output, 'captions.json');
  await replaceFile(file, JSON.stringify({ timing, sourceStart: start, captions }, null, 2));
  const spokenNote = isWordTimed
    ? 'Word timing comes from the recognizer.'
    : 'This model supplied no complete word alignment; timing follows audio chunk boundaries.';
  const note =
    captions.length > 0 ? spokenNote : 'The selected range holds no recognizable speech; nothing was transcribed.';
  return { file, result: { captions, timing, spokenChunks: captions.length, silentChunks, note } };
}

/** From the sound file's times to the footage's. A recogniser may round a word past the file's end. */
function placeWords(words: readonly VideoCaptionWord[], from: number, length: number): VideoCaptionWord[] {
  // For a chunk from 3 with a length of 2, a word from 0.5 to 2.5 becomes 3.5 to 5. A word that
  // lies wholly past the end gets a negative length from this and is dropped by the filter, as are
  // those that are too short.
  return words
    .map(({ text, start, end }) => ({ text, start: from + Math.max(0, start), end: from + Math.min(end, length) }))
    .filter(({ start, end }) => end - start >= SHORTEST_SECONDS);
}
