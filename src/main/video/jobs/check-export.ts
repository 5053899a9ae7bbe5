import { stat } from 'node:fs/promises';
import { join } from 'node:path';
import { whenMissing } from '../../../lib/error-code.ts';
import { probeVideo } from '../media/probe-video.ts';
import { videoProcess } from '../media/video-process.ts';

const DURATION_SLACK_SECONDS = 0.1;
const SILENCE_PEAK_DB = -60;
const AUDIO_WINDOW_SECONDS = 600;
const MAX_REPORT_TAIL = 1_200;
const DAMAGE = /corrupt|error while decoding|invalid nal|partial file|truncat|invalid data found|moov atom not found/i;

export interface VideoExportExpectation {
  width: number;
  height: number;
  fps: number;
  /** In seconds. */
  duration: number;
  audio: 'required' | 'silent' | null;
  /** When the first sound begins. */
  audioFrom: number;
}

export interface VideoExportCheck {
  bytes: number;
  width: number;
  height: number;
  duration: number;
  audio: 'audible' | 'silent';
  peakDb: number | null;
}

export interface VideoReviewSample {
  time: number;
  /** The film's last frame, whatever the time says. */
  last: boolean;
  fps: number;
}

/** Fails with a sentence when the file is not the film that the composition declares. */
export async function checkVideoExport(
  root: string,
  file: string,
  expected: VideoExportExpectation,
  signal: AbortSignal,
): Promise<VideoExportCheck> {
  const info = await stat(join(root, file)).catch(whenMissing(undefined));
  if (!info?.isFile() || info.size === 0) throw new Error(`The export produced no file at ${file}.`);
  const { width, height, duration, hasAudio } = await probeVideo(root, file, signal);
  if (!width || !height) throw new Error('The exported file has no video stream, so it cannot play.');
  if (width !== expected.width || height !== expected.height)
    throw new Error(
      `The exported file is ${width}x${height} while the composition declares ${expected.width}x${expected.height}.`,
    );
  if (!duration) throw new Error('The exported file reports no duration, so its timeline cannot be trusted.');
  const slack = Math.max(DURATION_SLACK_SECONDS, 3 / expected.fps);
  if (Math.abs(duration - expected.duration) > slack)
    throw new Error(
      `The exported file runs ${duration.toFixed(2)}s while the composition declares ${expected.duration}s.`,
    );

  const path = join(root, file);
  const tail = ['-sseof', '-0.2', '-i', path, '-map', '0:v:0', '-frames:v', '1', '-f', 'null', '-'];
  // A film may be named after a fault.
  const damage = damageIn((await videoProcess(tail, root, signal)).replaceAll(path, 'film'));
  if (damage !== undefined)
    throw new Error(`The exported file is not whole: ffmpeg reported "${damage}" while reading its last frame.`);

  const peakDb = hasAudio ? await measurePeak(root, file, expected.audioFrom, expected.duration, signal) : null;
  const isAudible = peakDb !== null && peakDb > SILENCE_PEAK_DB;
  if (expected.audio === 'required' && !hasAudio)
    throw new Error('The composition declares sound, but the exported file has no audio stream.');
  if (expected.audio === 'required' && !isAudible)
    throw new Error(
      `The composition declares sound, but the exported audio holds no level${peakDb === null ? '' : ` above ${peakDb.toFixed(1)} dB`}.`,
    );
  if (expected.audio === 'silent' && isAudible)
    throw new Error('The composition declares no sound, but the exported file contains audible audio.');
  return { bytes: info.size, width, height, duration, audio: isAudible ? 'audible' : 'silent', peakDb };
}

/** In dB; null when ffmpeg tells none. */
export async function measurePeak(
  root: string,
  file: string,
  from: number,
  duration: number,
  signal: AbortSignal,
): Promise<number | null> {
  const start = Math.max(0, Math.min(from, duration - 0.1));
  const length = Math.max(0.5, Math.min(duration - start, AUDIO_WINDOW_SECONDS));
  const report = await videoProcess(
    [
      '-ss',
      String(start),
      '-t',
      String(length),
      '-i',
      join(root, file),
      '-vn',
      '-af',
      'volumedetect',
      '-f',
      'null',
      '-',
    ],
    root,
    signal,
  );
  const [, peak] = /max_volume: (-?\d+(?:\.\d+)?) dB/.exec(report) ?? [];
  return peak === undefined ? null : Number(peak);
}

export function isSilence(peakDb: number | null): boolean {
  return peakDb === null || peakDb <= SILENCE_PEAK_DB;
}

/** Writes one small picture of the exported film. */
export async function captureVideoExportReviewFrame(
  root: string,
  file: string,
  output: string,
  { time, last, fps }: VideoReviewSample,
  signal: AbortSignal,
): Promise<void> {
  const seek = last ? ['-sseof', `-${Math.max(0.25, 2 / fps)}`] : ['-ss', String(time)];
  const look = ['-map', '0:v:0', '-vf', `scale=640:-2${last ? ',reverse' : ''}`, '-q:v', '2', '-frames:v', '1'];
  const report = await videoProcess(
    [...seek, '-i', join(root, file), ...look, '-update', '1', '-y', join(root, output)],
    root,
    signal,
  );
  const info = await stat(join(root, output)).catch(whenMissing(undefined));
  if (!info?.isFile() || info.size === 0)
    throw new Error(
      `No exported review frame was decoded at ${time.toFixed(3)}s. ${report.slice(-MAX_REPORT_TAIL).trim()}`,
    );
}

/** A cut file may still decode, and only says so. */
function damageIn(report: string): string | undefined {
  return report
    .split(/[\r\n]+/)
    .find((line) => DAMAGE.test(line))
    ?.trim();
}
