/*
 * Leaves two recorded pieces behind as an ended instance would, then checks that a new
 * `SpeechStorage` turns them into one playable file and cleans up after itself.
 */
import { mkdtemp, readdir, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { succeeds } from '../../../lib/async/succeeds.ts';
import { resolveFfmpegPath } from '../../base/ffmpeg-path.ts';
import { SpeechStorage } from '../storage/speech-storage.ts';
import { CafFile } from './caf-file.ts';

/**
 * Without a usable ffmpeg the test is skipped, not failed.
 */
const canDecode = await succeeds(resolveFfmpegPath());

test.runIf(canDecode)('the pieces of a native recording become one that pages play', async () => {
  // The apostrophe is there for `quoted`, which has to escape it in ffmpeg's list.
  const folder = await mkdtemp(join(tmpdir(), "it's speech-"));
  onTestFinished(() => rm(folder, { recursive: true, force: true }));
  const storage = new SpeechStorage(folder);
  await storage.initialize();
  const { attempt, stagingPath } = await storage.beginNativeCapture({ kind: 'global' });
  for (const path of [stagingPath, `${stagingPath}.2`]) {
    const file = new CafFile(path);
    // 8,000 samples are half a second at 16,000 per second, so the two pieces make one second.
    file.append(new Uint8Array(Float32Array.from({ length: 8000 }, (_, at) => Math.sin(at / 5) / 2).buffer));
    file.close();
  }
  // The instance that recorded is gone, and the next start finds both pieces.
  await rm(`${stagingPath}.owner.json`);
  const next = new SpeechStorage(folder);
  await next.initialize();
  const { bytes, mimeType } = await next.readPlaybackAudio(attempt.id);
  expect(mimeType).toBe('audio/wav');
  // Two bytes per sample. The file's header is counted too, a plain 44-byte one as 22 samples, so
  // the upper bound leaves some room.
  const samples = bytes.length / 2;
  expect(samples).toBeGreaterThanOrEqual(16_000);
  expect(samples).toBeLessThan(16_200);
  expect(await readdir(join(folder, 'staging'))).toEqual([]);
  expect(await readdir(join(folder, 'playback'))).toHaveLength(1);
  await next.deleteAttempt(attempt.id);
  expect(await readdir(join(folder, 'playback'))).toEqual([]);
});
