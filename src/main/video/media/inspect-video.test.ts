/*
 * Runs the footage inspections and the evidence digests on real files, with ffmpeg making a
 * six-second film of 64 by 36 pixels and a sine tone once for the whole suite. The tests share
 * that film and one temporary root, to which they add files of their own. Only speech recognition
 * is replaced, by a stub that hands out prepared answers in order, so the expected times can be
 * worked out by hand.
 */
import { execFile } from 'node:child_process';
import { createHash } from 'node:crypto';
import { mkdir, mkdtemp, readdir, readFile, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { digestVideoOutput, snapshotVideoSource } from '../evidence/video-evidence.ts';
import { inspectVideo } from './inspect-video.ts';
import { probeVideo } from './probe-video.ts';

let root: string;
const { signal } = new AbortController();
const context = { signal, update: () => undefined };

beforeAll(async () => {
  root = await mkdtemp(join(tmpdir(), 'footage-'));
  const inputs = ['-f', 'lavfi', '-i', 'testsrc=size=64x36:rate=10:duration=6', '-f', 'lavfi', '-i', 'sine=duration=6'];
  await promisify(execFile)('ffmpeg', ['-loglevel', 'error', ...inputs, '-pix_fmt', 'yuv420p', join(root, 'film.mp4')]);
});
afterAll(() => rm(root, { recursive: true, force: true }));

it('shows an agent frames, and the words that were recognised where they were spoken', async () => {
  expect(await probeVideo(root, 'film.mp4', signal)).toMatchObject({
    duration: 6,
    width: 64,
    height: 36,
    fps: 10,
    hasAudio: true,
    streams: [expect.stringContaining('Video:'), expect.stringContaining('Audio:')],
  });
  const upright = await readFile(join(root, 'film.mp4'));
  // A quarter turn for the track header's matrix: 1.0 is 0x10000 in its 16.16 numbers, and
  // 0x40000000 in the 2.30 format of the last cell. The matrix begins 44 bytes after the start of
  // the name 'tkhd', and indexOf finds the first track, which is the video. The stored picture
  // stays 64 by 36, yet the probe must report 36 by 64.
  const [x, y] = [0x1_00_00, 0x40_00_00_00];
  [0, x, 0, -x, 0, 0, 0, 0, y].forEach((value, at) =>
    upright.writeInt32BE(value, upright.indexOf('tkhd') + 44 + 4 * at),
  );
  await writeFile(join(root, 'upright.mp4'), upright);
  expect(await probeVideo(root, 'upright.mp4', signal)).toMatchObject({ width: 36, height: 64 });
  const strip = await inspectVideo('filmstrip', root, { source: 'film.mp4', count: 3 }, context);
  // Three frames divide the six seconds evenly, 6 * index / 3, so the end itself is not sampled.
  expect(strip.result).toEqual({ start: 0, duration: 6, times: [0, 2, 4] });
  // At ten frames a second the last picture starts at 5.9. A start of 5.95 is still within the
  // duration, so the request gets past the range check and fails only when no frame was written.
  const behind = { source: 'film.mp4', start: 5.95, count: 1 };
  await expect(inspectVideo('filmstrip', root, behind, context)).rejects.toThrow('no picture in this range');
  for (const [index, file] of strip.files.entries()) {
    expect(file).toMatch(new RegExp(`^\\.tdl/work/.*/frame-${index + 1}\\.jpg$`));
    expect(await probeVideo(root, file, signal)).toMatchObject({ width: 480, height: 270 });
  }

  // One answer for each chunk: silence, a text with a word that runs past its two-second chunk,
  // and a text without words. The last one makes the timing of the whole result 'chunk'.
  const heard = [{ text: '' }, { text: 'One', words: [{ text: 'One', start: 0.5, end: 2.5 }] }, { text: 'two' }];
  const lengths: (number | null)[] = [];
  const speech = {
    transcribeVideoChunk: async (file: string) => {
      // The stub is given a full path, while probeVideo wants one relative to the root, so the
      // root and its separator are cut off.
      lengths.push((await probeVideo(root, file.slice(root.length + 1), signal)).duration);
      return heard.shift()!;
    },
  };
  const input = { source: 'film.mp4', start: 1, chunkSeconds: 2 };
  const { files, result } = await inspectVideo('transcribe', root, input, context, speech, 'model');
  // The default duration is cut to the five seconds after the start, which makes two whole chunks
  // and a rest.
  expect(lengths).toEqual([2, 2, 1]);
  // The second chunk starts at 1 + 2 = 3, so the word moves from 0.5 to 3.5, and its end of 2.5 is
  // first cut to 2 and becomes 5.
  const captions = [
    { text: 'One', start: 3, end: 5, words: [{ text: 'One', start: 3.5, end: 5 }] },
    { text: 'two', start: 5, end: 6 },
  ];
  expect(result).toMatchObject({ captions, timing: 'chunk', spokenChunks: 2, silentChunks: 1 });
  expect(JSON.parse(await readFile(join(root, files[0]!), 'utf8'))).toEqual({
    timing: 'chunk',
    sourceStart: 1,
    captions,
  });
  // The folder with the sound chunks must be gone once the captions are written.
  expect(await readdir(join(root, files[0]!, '..'))).toEqual(['captions.json']);
});

it('says in a sentence what is wrong with footage', async () => {
  await writeFile(join(root, 'text.mp4'), 'no film');
  const late = inspectVideo('listen', root, { source: 'film.mp4', start: 7 }, context);
  await expect(late).rejects.toThrow('Start is past the end of the source');
  const broken = inspectVideo('listen', root, { source: 'text.mp4' }, context);
  await expect(broken).rejects.toThrow('Media processing failed: ');
  const cancelled = new AbortController();
  const strip = inspectVideo(
    'filmstrip',
    root,
    { source: 'film.mp4' },
    {
      signal: cancelled.signal,
      // Aborts at the first progress report, which comes after the probe and before any frame is
      // extracted.
      update: () => cancelled.abort(),
    },
  );
  await expect(strip).rejects.toThrow();
});

it('names the state of a composition by its files, whatever is hidden in it', async () => {
  const folder = join(root, 'composition');
  await mkdir(join(folder, '.git'), { recursive: true });
  await writeFile(join(folder, 'index.html'), 'one');
  await writeFile(join(folder, '.git/HEAD'), 'x');
  const before = await snapshotVideoSource(folder, signal);
  expect(before).toMatchObject({ files: [{ path: 'index.html', bytes: 3 }], bytes: 3 });
  // A change within .git must leave the snapshot equal, digest included.
  await writeFile(join(folder, '.git/HEAD'), 'y');
  expect(await snapshotVideoSource(folder, signal)).toEqual(before);
  await writeFile(join(folder, 'index.html'), 'two');
  expect((await snapshotVideoSource(folder, signal)).sha256).not.toBe(before.sha256);
  const sha256 = createHash('sha256').update('two').digest('hex');
  expect(await digestVideoOutput(join(folder, 'index.html'), signal)).toEqual({
    sha256,
    files: [{ path: 'index.html', sha256, bytes: 3 }],
    bytes: 3,
  });
  await symlink(root, join(folder, 'link'));
  await expect(snapshotVideoSource(folder, signal)).rejects.toThrow('cannot bind symbolic-link assets');
});
