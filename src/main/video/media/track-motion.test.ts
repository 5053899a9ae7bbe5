/*
 * Tests motion tracking from end to end in a real worker thread, and the analysis of its points on
 * its own. ffmpeg draws a film in which a square moves at a known speed, so each tracked point can
 * be compared with a formula. The worker tests read the messages collected until the thread exits,
 * and the analysis test uses made-up points without film or worker.
 */
import { execFile } from 'node:child_process';
import { mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { Worker } from 'node:worker_threads';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { analyzeMotionPoints, type TrackingPoint } from '../../../lib/video/motion-analysis.ts';
import { entryUrl } from '../../entry-url.ts';
import type { VideoTrackingMessage } from './video-tracking-worker.ts';

/**
 * Where the square is at time 0, as fractions of the 320 by 180 frame: its corner at 20, 40 and
 * its sides 24 pixels long. This must agree with the overlay's formula below, or the tracker would
 * remember the wrong patch.
 */
const SQUARE = { x: 20 / 320, y: 40 / 180, width: 24 / 320, height: 24 / 180 };
let root: string;

beforeAll(async () => {
  root = await mkdtemp(join(tmpdir(), 'tracking-'));
  // A patterned square on grey that crosses the picture at 97 pixels a second, and sinks by 23.
  const film = [
    'color=gray:size=320x180:rate=30:duration=2[ground]',
    "color=black:size=24x24:rate=30:duration=2,format=yuv444p,geq=lum='255*mod(floor(X/4)+floor(Y/3)*floor(X/5),2)':cb=128:cr=128[square]",
    "[ground][square]overlay=x='20+97*t':y='40+23*t':eval=frame:format=yuv444",
  ].join(';');
  const output = ['-c:v', 'libx264', '-pix_fmt', 'yuv420p', join(root, 'film.mp4')];
  await promisify(execFile)('ffmpeg', ['-loglevel', 'error', '-filter_complex', film, '-t', '2', ...output]);
});
afterAll(() => rm(root, { recursive: true, force: true }));

function track(analyze: boolean): { worker: Worker; ended: Promise<VideoTrackingMessage[]> } {
  const worker = new Worker(entryUrl('./video/media/video-tracking-worker.ts'), {
    workerData: { source: join(root, 'film.mp4'), root, output: root, start: 0, duration: 2, ...SQUARE, analyze },
  });
  const messages: VideoTrackingMessage[] = [];
  worker.on('message', (message: VideoTrackingMessage) => messages.push(message));
  // Resolves at the exit and not at a result, so a test can look at the last message the worker
  // sent.
  return { worker, ended: new Promise((resolve) => worker.once('exit', () => resolve(messages))) };
}

it('follows a square within two pixels and says how it moved', async () => {
  const messages = await track(true).ended;
  // Progress is reported every ten frames, and two seconds at ten frames a second make 20, so the
  // first report is 10 / 20.
  expect(messages[0]).toMatchObject({ type: 'progress', progress: 0.5 });
  const file = join(root, 'motion-analysis.json');
  expect(messages.at(-1)).toMatchObject({ type: 'result', files: [file], result: { frames: 20, method: 'template' } });
  const { points, analysis, source } = JSON.parse(await readFile(file, 'utf8')) as {
    points: TrackingPoint[];
    analysis: ReturnType<typeof analyzeMotionPoints>;
    source: string;
  };
  expect(source).toBe('film.mp4');
  // Points give the middle of the patch. Taking off half a side, 12 pixels, gives the corner that
  // the film's formula describes.
  const misses = points.map(({ time, x, y }) =>
    Math.max(Math.abs(x * 320 - 12 - (20 + 97 * time)), Math.abs(y * 180 - 12 - (40 + 23 * time))),
  );
  expect(Math.max(...misses)).toBeLessThanOrEqual(2);
  expect(analysis.fit.name).toBe('linear');
});

it('stops when it is told to', async () => {
  // The cancel message is posted right after the start, without waiting for any progress.
  const { worker, ended } = track(false);
  worker.postMessage('cancel');
  expect((await ended).at(-1)).toEqual({ type: 'error', message: 'Video job cancelled' });
});

it('tells an eased movement that goes too far, and refuses to guess', () => {
  const point = (time: number, x: number, confidence = 1): TrackingPoint => ({ time, x, y: 0.5, confidence });
  // A cubic ease-out from 0.1 to 0.6 within half a second; `time * 2` brings the time to the range
  // from 0 to 1.
  const eased = [0, 0.1, 0.2, 0.3, 0.4, 0.5].map((time) => point(time, 0.1 + 0.5 * (1 - (1 - time * 2) ** 3)));
  // The added point at 0.65 goes 0.05 beyond the final 0.6, which is 0.1 of the distance of 0.5.
  // The last point has a confidence of only 0.2, so it counts as a sample but not as a reliable
  // one: 8 against 7.
  const analysis = analyzeMotionPoints([
    ...eased.slice(0, 5),
    point(0.45, 0.65),
    ...eased.slice(5),
    point(0.6, 0, 0.2),
  ]);
  expect(analysis).toMatchObject({ fit: { name: 'ease-out-cubic' }, sampleCount: 8, reliableSamples: 7 });
  expect(analysis.overshoot).toBeCloseTo(0.1);
  expect(() => analyzeMotionPoints(eased.slice(0, 2))).toThrow('At least three reliable tracking samples');
  // Three points are enough samples, but they all lie at 0.5, so there is no movement to fit a
  // curve to.
  expect(() => analyzeMotionPoints([0, 1, 2].map((time) => point(time, 0.5)))).toThrow('No measurable net movement');
});
