import { execFileSync } from 'node:child_process';
import { copyFile, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { describeVideoProjectManifest } from '../../../lib/design/composition-manifest.ts';
import type { VideoStudioDocument } from '../../../lib/types/video.ts';
import { newVideoEditClip } from '../../../lib/video/edit-model.ts';
import { validateVideoStudio } from '../../../lib/video/studio-document.ts';
import { captureVideoExportReviewFrame, checkVideoExport, measurePeak } from './check-export.ts';
import { mixSound, soundParts } from './export-sound.ts';

const { signal } = new AbortController();
const manifest = describeVideoProjectManifest({ width: 64, height: 36, fps: 10, duration: 2 });
const expected = { ...manifest, audio: null, audioFrom: 0 };
let root: string;

beforeAll(async () => {
  root = await mkdtemp(join(tmpdir(), 'export-'));
  const make = (...args: string[]) => execFileSync('ffmpeg', ['-loglevel', 'error', ...args], { cwd: root });
  const picture = ['-f', 'lavfi', '-i', 'testsrc=size=64x36:rate=10:duration=2'];
  make(...picture, '-f', 'lavfi', '-i', 'sine=duration=2', '-pix_fmt', 'yuv420p', 'sound.mp4');
  make(...picture, '-pix_fmt', 'yuv420p', '-movflags', '+faststart', 'silent.mp4');
  const film = await readFile(join(root, 'silent.mp4'));
  await writeFile(join(root, 'cut.mp4'), film.subarray(0, Math.round(film.length * 0.7)));
  await writeFile(join(root, 'empty.mp4'), '');
  await copyFile(join(root, 'silent.mp4'), join(root, 'corrupted-tapes.mp4'));
}, 60_000);
afterAll(() => rm(root, { recursive: true }));

it('takes a film that is as declared, and says what is wrong with any other', { timeout: 60_000 }, async () => {
  const check = (file: string, change = {}) => checkVideoExport(root, file, { ...expected, ...change }, signal);
  const faults: [file: string, change: object, sentence: string][] = [
    ['none.mp4', {}, 'The export produced no file at none.mp4.'],
    ['empty.mp4', {}, 'The export produced no file at empty.mp4.'],
    ['silent.mp4', { height: 40 }, 'The exported file is 64x36 while the composition declares 64x40.'],
    ['silent.mp4', { duration: 3 }, 'The exported file runs 2.00s while the composition declares 3s.'],
    ['silent.mp4', { audio: 'required' }, 'The composition declares sound, but the exported file has no audio stream.'],
    ['sound.mp4', { audio: 'silent' }, 'The composition declares no sound, but the exported file contains'],
    ['cut.mp4', {}, 'The exported file is not whole: ffmpeg reported'],
  ];
  // Side by side, for each starts several programs.
  await Promise.all([
    expect(check('sound.mp4', { audio: 'required' })).resolves.toMatchObject({ audio: 'audible', duration: 2 }),
    expect(check('silent.mp4')).resolves.toMatchObject({ audio: 'silent', peakDb: null }),
    expect(check('corrupted-tapes.mp4')).resolves.toMatchObject({ duration: 2 }),
    ...faults.map(([file, change, sentence]) => expect(check(file, change)).rejects.toThrow(sentence)),
  ]);
  const last = { time: 0, last: true, fps: 10 };
  await captureVideoExportReviewFrame(root, 'silent.mp4', 'last.jpg', last, signal);
  expect((await readFile(join(root, 'last.jpg'))).length).toBeGreaterThan(1_000);
});

it('mixes the clips where they are heard, with their speed, fades and filters', { timeout: 60_000 }, async () => {
  const asset = {
    id: 'a',
    name: 'a',
    source: 'sound.mp4',
    kind: 'audio',
    duration: 2,
    width: 0,
    height: 0,
    hasAudio: true,
  } as const;
  const track = { id: 't', name: 't', kind: 'audio', locked: false, muted: false, hidden: false, volume: 1 } as const;
  const clip = newVideoEditClip(asset, 't', 1, 1);
  const audio = { highpass: 100, lowpass: 9_000, deess: 0.5, compression: 0.5, pan: -0.5 };
  const document: VideoStudioDocument = validateVideoStudio({
    edit: {
      version: 1,
      background: 'black',
      duration: 30,
      assets: [asset],
      tracks: [track, { ...track, id: 'muted', muted: true }],
      // More than are mixed at once.
      clips: [
        { ...clip, speed: 2, fadeOut: 0.5, audio },
        ...Array.from({ length: 25 }, (_, index) => ({ ...clip, id: `c${index}`, start: 3 + index, duration: 0.5 })),
        { ...clip, id: 'm', trackId: 'muted', start: 0 },
      ],
      regions: [],
      changes: [],
    },
  });
  const parts = soundParts(document, manifest);
  expect(parts).toHaveLength(26);
  expect(await mixSound(root, parts, 30, root, signal)).toBe(join(root, 'sound.wav'));
  const peakAt = async (from: number) =>
    Math.round((await measurePeak(root, 'sound.wav', from, from + 0.5, signal)) ?? 0);
  expect(await peakAt(0.3)).toBeLessThan(-90);
  expect(await peakAt(1.1)).toBeGreaterThan(-40);
  expect(await peakAt(2.2)).toBeLessThan(-90);
  expect(await peakAt(27)).toBeGreaterThan(-30);
});
