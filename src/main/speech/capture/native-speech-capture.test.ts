/*
 * Runs the capture against a fake ffmpeg placed first in PATH, whose samples count up from 0, so
 * that lost, doubled or reordered sound shows up as a break in the numbers. A file named 'away' in
 * the test's folder makes the fake exit, which plays a lost microphone. The tests cover sound from
 * before the start, a microphone that goes and returns, and a recorder process that is killed.
 */
import { mkdtemp, readdir, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { CAF_HEADER_BYTES } from './caf-file.ts';
import { NativeSpeechCapture } from './native-speech-capture.ts';

let folder: string;

/** Joins recordings when it is asked to, and otherwise is a microphone whose every sample is the number of its place. */
const FFMPEG = `#!${process.execPath}
const { existsSync, readFileSync, writeFileSync } = require('node:fs');
const output = process.argv.at(-1);
if (process.argv.includes('concat')) {
  const list = readFileSync(process.argv[process.argv.indexOf('-i') + 1], 'utf8');
  const paths = [...list.matchAll(/^file '(.*)'$/gm)].map(([, path]) => path.replaceAll("'\\\\''", "'"));
  const [first, ...rest] = paths.map((path) => readFileSync(path));
  writeFileSync(output, Buffer.concat([first, ...rest.map((bytes) => bytes.subarray(${CAF_HEADER_BYTES}))]));
} else {
  let next = 0;
  const isAway = () => existsSync(require('node:path').join(__dirname, 'away'));
  if (isAway()) process.exit(1);
  setInterval(() => {
    if (isAway()) process.exit(1);
    process.stdout.write(Buffer.from(Float32Array.from({ length: 160 }, () => next++).buffer));
  }, 10);
}
`;

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), "it's speech-"));
  await writeFile(join(folder, 'ffmpeg'), FFMPEG, { mode: 0o755 });
  // The folder comes first, so a lookup by name finds the fake before an installed ffmpeg.
  vi.stubEnv('PATH', `${folder}:${process.env['PATH']}`);
});
afterEach(async () => {
  vi.unstubAllEnvs();
  await rm(folder, { recursive: true, force: true });
});

const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

async function samplesOf(path: string): Promise<Float32Array> {
  const bytes = await readFile(path);
  expect(bytes.subarray(0, 4).toString()).toBe('caff');
  // The copy gives the samples an ArrayBuffer of their own that starts at 0. The Buffer's own one
  // may be larger, and its offset need not be a multiple of 4, which Float32Array requires.
  return new Float32Array(Uint8Array.from(bytes.subarray(CAF_HEADER_BYTES)).buffer);
}

test('sound since the key was pressed is part of the recording', async () => {
  const capture = new NativeSpeechCapture();
  await capture.arm();
  await pause(200);
  // The capture has been armed for 200 ms by now, so a press 100 ms ago lies in sound it has
  // already heard.
  const pressedAt = Date.now() - 100;
  const path = join(folder, 'take.part');
  await capture.start('session', path, pressedAt);
  await pause(200);
  const { framesWritten, engineRestarts, warning } = await capture.stop('session');
  await capture.dispose();
  const samples = await samplesOf(path);
  expect([samples.length, engineRestarts, warning]).toEqual([framesWritten, 0, undefined]);
  // Nothing is missing, and it begins before the recording did.
  expect(samples.every((sample, index) => sample === samples[0]! + index)).toBe(true);
  // The fake sends 160 samples every 10 ms. The bound is 1,920 samples, or 120 ms, well under the
  // 300 ms or so expected, because timers may run late.
  expect(samples.length).toBeGreaterThan(160 * 12);
  expect(await capture.stop('session')).toEqual({ engineRestarts: 0 });
});

test('a recording goes on when the sound server is back, and whoever speaks is told at once', async () => {
  const onMissing = vi.fn<(isMissing: boolean) => void>();
  const capture = new NativeSpeechCapture({ onMissing });
  const path = join(folder, 'take.part');
  await capture.start('session', path);
  // The running fake exits at its next tick, and each new one exits at once while the file is
  // there.
  await writeFile(join(folder, 'away'), '');
  // The whole list of calls is compared, so a second report for the same loss would fail here or
  // in the check after the pause.
  await vi.waitFor(() => expect(onMissing.mock.calls).toEqual([[true]]), 2_000);
  // Longer than a few tries take.
  await pause(2_000);
  await rm(join(folder, 'away'));
  await vi.waitFor(() => expect(onMissing.mock.calls).toEqual([[true], [false]]), 5_000);
  const { size } = await stat(path);
  // Growth of the same file shows that the recording went on in it after the loss.
  await vi.waitFor(async () => expect((await stat(path)).size).toBeGreaterThan(size), 2_000);
  expect(await capture.stop('session')).toMatchObject({ warning: 'The microphone was lost for a moment.' });
  await capture.dispose();
});

test('a recorder that dies costs the moment, not the recording', async () => {
  const worker = join(folder, 'recorder.mjs');
  // Notes its process id before it loads the real worker, so that the test knows which process to
  // kill.
  await writeFile(
    worker,
    `import { writeFileSync } from 'node:fs';
     writeFileSync(${JSON.stringify(join(folder, 'pid'))}, String(process.pid));
     await import(${JSON.stringify(join(import.meta.dirname, 'speech-capture-worker.ts'))});`,
  );
  const capture = new NativeSpeechCapture({ command: [process.execPath, worker], resumeDelayMs: 10 });
  const path = join(folder, 'take.part');
  await capture.start('session', path);
  await pause(100);
  // SIGKILL can't be caught, so the recorder gets no chance to close its file or report.
  process.kill(Number(await readFile(join(folder, 'pid'), 'utf8')), 'SIGKILL');
  // The continuation goes into a second file beside the first until the recording is stopped.
  await vi.waitFor(async () => expect(await readdir(folder)).toContain('take.part.2'), { timeout: 10_000 });
  await pause(300);
  const report = await capture.stop('session');
  expect(report.framesWritten).toBeUndefined();
  const samples = await samplesOf(path);
  // The slice shifts by one, so each sample is compared with the one before it. A restarted fake
  // counts from 0 again, so a seam such as 1599, 0 is one gap. Exactly one means a single restart
  // and no loss within either piece.
  const gaps = samples.slice(1).filter((sample, index) => sample !== samples[index]! + 1);
  expect([samples.length > 160 * 15, gaps.length]).toEqual([true, 1]);
  // The second piece is gone after the merge, and so are the helper files, whose names also begin
  // with 'take'.
  expect((await readdir(folder)).filter((name) => name.startsWith('take'))).toEqual(['take.part']);
  await capture.dispose();
});
