/*
 * Mixes a tone of one channel and one of two through mixSound and compares the peak of each mix
 * with that of its source. It runs the real ffmpeg in a temporary folder.
 */
import { execFile } from 'node:child_process';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { expect, onTestFinished, test } from 'vitest';
import { VIDEO_EDIT_AUDIO } from '../../../lib/video/edit-model.ts';
import { measurePeak } from './check-export.ts';
import { mixSound } from './export-sound.ts';

test('sounds of one channel and of two are as loud in the film as they are themselves', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'sound-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  const { signal } = new AbortController();
  // Nothing here changes the level, so any difference comes from the mixing itself.
  const part = { start: 0, sourceStart: 0, duration: 1, speed: 1, gain: 1, fadeIn: 0, fadeOut: 0 };
  for (const [source, channels] of [
    ['voice.wav', 'c0'],
    ['music.wav', 'c0|c1=c0'],
  ] as const) {
    // The stereo tone holds the same signal on both sides.
    const tone = ['-f', 'lavfi', '-i', `sine=duration=1,pan=${channels === 'c0' ? 'mono' : 'stereo'}|c0=${channels}`];
    await promisify(execFile)('ffmpeg', ['-loglevel', 'error', ...tone, join(folder, source)]);
    const mixed = await mixSound(folder, [{ ...part, source, audio: VIDEO_EDIT_AUDIO }], 1, folder, signal);
    const [heard, own] = [mixed ?? '', join(folder, source)].map((file) => measurePeak('/', file, 0, 1, signal));
    // With precision 0 the peaks may differ by less than 0.5.
    expect(await heard).toBeCloseTo((await own) ?? 0, 0);
  }
});
