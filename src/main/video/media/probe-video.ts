import { videoFile } from '../files/video-paths.ts';
import { videoProcess } from './video-process.ts';

export interface VideoProbe {
  /** In seconds. */
  duration: number | null;
  width: number | null;
  height: number | null;
  fps: number | null;
  hasAudio: boolean;
  /** ffmpeg's own lines on them. */
  streams: string[];
}

const MAX_STREAMS = 24;

/** What ffmpeg says of a file in the root when it opens it. */
export async function probeVideo(root: string, source: unknown, signal: AbortSignal): Promise<VideoProbe> {
  const file = await videoFile(root, source);
  const first = ['-map', '0:v:0?', '-map', '0:a:0?'];
  return readProbe(await videoProcess(['-i', file, '-t', '0.001', ...first, '-f', 'null', '-'], root, signal));
}

function readProbe(report: string): VideoProbe {
  const [input = ''] = report.split(/^Stream mapping:/m);
  const lines = input.split('\n');
  const clock = /Duration: (\d+):(\d+):(\d+(?:\.\d+)?)/.exec(input);
  const video = lines.find((line) => /Stream.*Video:/.test(line)) ?? '';
  const [, width, height] = /\b(\d{2,5})x(\d{2,5})\b/.exec(video) ?? [];
  const [, fps] = /([\d.]+) fps/.exec(video) ?? [];
  // A phone that is held upright only notes how its picture is to be turned.
  const isTurned = /^ *displaymatrix: rotation of -?(?:90|270)\./m.test(input);
  const number = (text: string | undefined): number | null => (text === undefined ? null : Number(text));
  return {
    duration: clock && (Number(clock[1]) * 60 + Number(clock[2])) * 60 + Number(clock[3]),
    width: number(isTurned ? height : width),
    height: number(isTurned ? width : height),
    fps: number(fps),
    hasAudio: lines.some((line) => /Stream.*Audio:/.test(line)),
    streams: lines
      .filter((line) => line.includes('Stream #0:'))
      .slice(0, MAX_STREAMS)
      .map((line) => line.trim()),
  };
}
