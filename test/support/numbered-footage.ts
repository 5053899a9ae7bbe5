import { execFileSync } from 'node:child_process';
import { mkdirSync } from 'node:fs';
import { dirname } from 'node:path';

const SIZE = { width: 320, height: 180 };
const BITS = 8;
const BLOCK = SIZE.width / BITS;

/**
 * Frames that tell their number: eight blocks from left to right, white for a one. The tone is high in each odd second and
 * low in each even one.
 */
export function writeNumberedFootage(file: string, seconds: number, fps = 30): void {
  const frames = Array.from({ length: seconds * fps }, (_, number) => {
    const line = Buffer.alloc(SIZE.width);
    for (let bit = 0; bit < BITS; bit++)
      if ((number >> (BITS - 1 - bit)) & 1) line.fill(255, bit * BLOCK, (bit + 1) * BLOCK);
    return Buffer.concat(Array.from({ length: SIZE.height }, () => line));
  });
  mkdirSync(dirname(file), { recursive: true });
  const tone = `aevalsrc=0.4*sin(2*PI*t*if(mod(floor(t)\\,2)\\,2000\\,400)):s=48000:d=${seconds}`;
  const picture = `-f rawvideo -pix_fmt gray -s ${SIZE.width}x${SIZE.height} -r ${fps} -i pipe:0`;
  const output = '-c:v libx264 -preset ultrafast -pix_fmt yuv420p -c:a aac -shortest';
  execFileSync('ffmpeg', [...words(`-loglevel error -y ${picture} -f lavfi -i`), tone, ...words(output), file], {
    input: Buffer.concat(frames),
  });
}

const words = (text: string): string[] => text.split(' ');

/** The number that each frame of a film shows, at the height given as a share of the picture's. */
export function readFrameNumbers(file: string, height = 0.25): number[] {
  const look = `crop=iw:4:0:ih*${height},scale=${BITS}:1:flags=area,format=gray`;
  const output = words(`-fps_mode passthrough -vf ${look} -f rawvideo pipe:1`);
  const samples = execFileSync('ffmpeg', ['-loglevel', 'error', '-i', file, ...output]);
  return Array.from({ length: samples.length / BITS }, (_, frame) =>
    samples.subarray(frame * BITS, (frame + 1) * BITS).reduce((number, level) => number * 2 + (level > 127 ? 1 : 0), 0),
  );
}

interface Probe {
  streams: { codec_type: string; width?: number; height?: number; nb_read_frames?: string; duration?: string }[];
  format: { duration: string };
}

export function probe(file: string): Probe {
  return JSON.parse(
    execFileSync(
      'ffprobe',
      ['-loglevel', 'error', '-count_frames', '-show_streams', '-show_format', '-of', 'json', file],
      {
        encoding: 'utf8',
      },
    ),
  ) as Probe;
}

/** Whether the sound is the high tone at that second. */
export function hearsHighTone(file: string, second: number, length = 0.02): boolean {
  const output = `-vn -af atrim=${second}:${second + length} -ac 1 -ar 48000 -f s16le pipe:1`;
  const samples = execFileSync('ffmpeg', ['-loglevel', 'error', '-i', file, ...words(output)]);
  let crossings = 0;
  for (let at = 2; at + 1 < samples.length; at += 2)
    if (samples.readInt16LE(at) >= 0 !== samples.readInt16LE(at - 2) >= 0) crossings++;
  return crossings / 2 / length > 1_200;
}
