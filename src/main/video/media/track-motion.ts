import { join, relative, resolve } from 'node:path';
import { toPosixPath } from '../../../lib/path-text.ts';
import { analyzeMotionPoints, type MotionAnalysis, type TrackingPoint } from '../../../lib/video/motion-analysis.ts';
import { replaceFile } from '../../base/replace-file.ts';
import { startVideoProcess } from './video-process.ts';

export interface VideoTrackingRequest {
  /** Inside the root. */
  source: string;
  root: string;
  start: number;
  duration: number;
  /** What to follow, in fractions of the frame. */
  x: number;
  y: number;
  width: number;
  height: number;
  /** An existing folder for the file that is written. */
  output: string;
  /** Also says how the movement eases. */
  analyze: boolean;
}

export interface VideoTrackingResult {
  analysis?: MotionAnalysis;
  frames: number;
  method: 'template';
  note: string;
}

const WIDTH = 320;
const HEIGHT = 180;
const FRAMES_PER_SECOND = 10;
const MIN_SIDE = 4;
const MAX_SIDE = 64;
/** How far something is looked for from where it was. */
const REACH = 16;
/** Of the pixels that are compared. Places are tried one by one, or a fine pattern would be lost between two. */
const STEP = 2;
/** A patch that differs more than this on average is something else. */
const MAX_ERROR = 60;
const HOPELESS_ERROR = 80;
const PROGRESS_FRAMES = 10;

interface Spot {
  left: number;
  top: number;
}

/** Follows a small rectangle of a film by what it looks like, in a small grey copy of the picture. */
export async function trackMotion(
  request: VideoTrackingRequest,
  signal: AbortSignal,
  onProgress: (progress: number) => void,
): Promise<{ files: string[]; result: VideoTrackingResult }> {
  const { source, root, start, duration, output, analyze } = request;
  const points: TrackingPoint[] = [];
  const tracker = new PatchTracker(request);
  for await (const frame of greyFrames(request, signal)) {
    signal.throwIfAborted();
    points.push({ time: start + points.length / FRAMES_PER_SECOND, ...tracker.follow(frame) });
    if (points.length % PROGRESS_FRAMES === 0)
      onProgress(Math.min(0.99, points.length / (duration * FRAMES_PER_SECOND)));
  }
  if (points.length === 0) throw new Error('No video frames were decoded');
  const analysis = analyze ? analyzeMotionPoints(points) : undefined;
  const file = join(output, analyze ? 'motion-analysis.json' : 'tracking.json');
  const record = {
    version: 1,
    method: 'template',
    source: toPosixPath(relative(root, resolve(root, source))),
    range: { start, duration },
    points,
    ...(analysis && { analysis }),
  };
  await replaceFile(file, JSON.stringify(record, null, 2));
  return {
    files: [file],
    result: {
      ...(analysis && { analysis }),
      frames: points.length,
      method: 'template',
      note: 'Tracks local appearance. Review low-confidence frames and occlusions.',
    },
  };
}

async function* greyFrames(
  { source, root, start, duration }: VideoTrackingRequest,
  signal: AbortSignal,
): AsyncGenerator<Uint8Array> {
  const range = ['-ss', String(start), '-t', String(duration)];
  const picture = `scale=${WIDTH}:${HEIGHT},fps=${FRAMES_PER_SECOND},format=gray`;
  const { child, completion } = await startVideoProcess(
    [...range, '-i', resolve(root, source), '-an', '-vf', picture, '-f', 'rawvideo', 'pipe:1'],
    root,
    signal,
  );
  child.stdin.end();
  const frameBytes = WIDTH * HEIGHT;
  let rest: Buffer = Buffer.alloc(0);
  try {
    for await (const chunk of child.stdout as AsyncIterable<Buffer>) {
      rest = Buffer.concat([rest, chunk]);
      for (; rest.length >= frameBytes; rest = rest.subarray(frameBytes)) yield rest.subarray(0, frameBytes);
    }
    await completion;
  } finally {
    child.kill('SIGKILL');
    await completion.catch(() => undefined);
  }
}

class PatchTracker {
  readonly #width: number;
  readonly #height: number;
  #spot: Spot;
  /** The rectangle in the first frame, to which all others are compared. */
  #template: Uint8Array | undefined;

  constructor({ x, y, width, height }: VideoTrackingRequest) {
    const within = (value: number, least: number, most: number): number =>
      Math.min(most, Math.max(least, Math.round(value)));
    this.#width = within(width * WIDTH, MIN_SIDE, MAX_SIDE);
    this.#height = within(height * HEIGHT, MIN_SIDE, MAX_SIDE);
    this.#spot = { left: within(x * WIDTH, 0, WIDTH - this.#width), top: within(y * HEIGHT, 0, HEIGHT - this.#height) };
  }

  follow(frame: Uint8Array): Omit<TrackingPoint, 'time'> {
    const error = this.#template ? this.#move(frame, this.#template) : this.#remember(frame);
    return {
      x: (this.#spot.left + this.#width / 2) / WIDTH,
      y: (this.#spot.top + this.#height / 2) / HEIGHT,
      confidence: Math.max(0, 1 - error / HOPELESS_ERROR),
    };
  }

  #remember(frame: Uint8Array): number {
    const { left, top } = this.#spot;
    this.#template = new Uint8Array(this.#width * this.#height);
    for (let row = 0; row < this.#height; row++) {
      const from = (top + row) * WIDTH + left;
      this.#template.set(frame.subarray(from, from + this.#width), row * this.#width);
    }
    return 0;
  }

  #move(frame: Uint8Array, template: Uint8Array): number {
    const here = this.#spot;
    // Where nothing tells the places apart, it has not moved.
    let best = { ...here, error: this.#difference(frame, template, here) };
    const [lowest, rightmost] = [HEIGHT - this.#height, WIDTH - this.#width];
    for (let top = Math.max(0, here.top - REACH); top <= Math.min(lowest, here.top + REACH); top++) {
      for (let left = Math.max(0, here.left - REACH); left <= Math.min(rightmost, here.left + REACH); left++) {
        const error = this.#difference(frame, template, { left, top });
        if (error < best.error) best = { left, top, error };
      }
    }
    if (best.error < MAX_ERROR) this.#spot = { left: best.left, top: best.top };
    return best.error;
  }

  /** Of every second pixel in both directions. */
  #difference(frame: Uint8Array, template: Uint8Array, { left, top }: Spot): number {
    let sum = 0;
    let count = 0;
    for (let row = 0; row < this.#height; row += STEP) {
      for (let column = 0; column < this.#width; column += STEP) {
        const there = frame[(top + row) * WIDTH + left + column] ?? 0;
        sum += Math.abs(there - (template[row * this.#width + column] ?? 0));
        count++;
      }
    }
    return sum / count;
  }
}
