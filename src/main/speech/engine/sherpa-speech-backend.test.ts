/*
 * Drives the backend against real child processes whose engine library is a small script written
 * into a temporary folder. The script puts its process id and the speaker number into the output
 * file in place of sound, so a test can tell which process served which request. Each test gets a
 * fresh folder and backend, and the backend is disposed of before the folder goes.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { childUtilityProcesses } from '../../../shell/child-utility-process.ts';
import type { SpeechModelReference } from '../speech-backend.ts';
import { SHERPA_WRAPPER } from './sherpa-library.ts';
import { SherpaSpeechBackend } from './sherpa-speech-backend.ts';

/** What a model does is said by its folder's name. It speaks by writing its process's id. */
const LIBRARY = `
const fs = require('fs');
exports.OfflineTts = { createAsync: async ({ model: { kokoro } }) => ({
  generateAsync({ text, sid }) {
    if (kokoro.dataDir.endsWith('crash')) { process.stderr.write('out of memory'); process.exit(9); }
    if (kokoro.dataDir.endsWith('stuck')) return new Promise(() => setInterval(() => {}, 1000));
    return Promise.resolve({ samples: [process.pid, sid, text], sampleRate: 1 });
  },
}) };
exports.writeWave = (path, audio) => { fs.writeFileSync(path, JSON.stringify(audio.samples)); return true; };
`;

let folder: string;
let backend: SherpaSpeechBackend;
const broadcastAppToast = vi.fn<(toast: object) => void>();
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'speech-backend-'));
  const library = join(folder, SHERPA_WRAPPER);
  mkdirSync(library);
  writeFileSync(join(library, 'index.js'), LIBRARY);
  broadcastAppToast.mockClear();
  // The 'stuck' model never answers, so its process ends only by being killed; the short grace
  // makes that half a second instead of the default ten.
  backend = new SherpaSpeechBackend(
    { prepare: async () => folder },
    { processes: childUtilityProcesses, toasts: { broadcastAppToast }, drainGraceMs: 500 },
  );
});
afterEach(async () => {
  // A second dispose, after a test's own, finds no engines and does nothing.
  await backend.dispose();
  rmSync(folder, { recursive: true, force: true });
});

function model(name: string): SpeechModelReference {
  const directory = join(folder, name);
  mkdirSync(directory, { recursive: true });
  // Empty files are enough, because the library above looks only at the folder's name.
  for (const file of ['model.onnx', 'voices.bin', 'tokens.txt']) writeFileSync(join(directory, file), '');
  return { id: name, directory };
}

/** Answers the engine's process and the voice. */
async function speak(name: string, voiceId = '', signal = new AbortController().signal): Promise<[number, number]> {
  // A path of its own keeps parallel requests from overwriting each other's answer.
  const outputPath = join(folder, `${crypto.randomUUID()}.wav`);
  await backend.synthesize({ artifact: model(name), text: 'Hello', voiceId, outputPath }, signal);
  const [pid, voice]: number[] = JSON.parse(readFileSync(outputPath, 'utf8'));
  return [pid ?? 0, voice ?? -1];
}

test('requests share one process; a cancelled one takes it down, and the next has a fresh one at once', async () => {
  // Both start before an engine exists, so they must join one start. Voice '3' parses to speaker
  // 3, while 'af' is no number and falls back to 0.
  const [[first, third], [second, none]] = await Promise.all([speak('good', '3'), speak('good', 'af')]);
  expect(first).toBe(second);
  expect([third, none]).toEqual([3, 0]);

  const controller = new AbortController();
  const cancelled = speak('stuck', '', controller.signal);
  const beside = speak('stuck');
  // Handlers are attached before the abort; otherwise the rejections would go unhandled while the
  // next request is awaited.
  const outcomes = Promise.allSettled([cancelled, beside]);
  // Time for both requests to reach the process, so that the abort meets work under way.
  await new Promise((resolve) => setTimeout(resolve, 200));
  controller.abort();
  expect((await speak('good'))[0]).not.toBe(first);
  // The first is rejected by the abort itself, its neighbour only when the shared process is
  // killed and exits.
  expect(await outcomes).toMatchObject([
    { reason: { message: 'Speech operation cancelled.' } },
    { reason: { message: 'The speech engine was stopped.' } },
  ]);
  expect(broadcastAppToast).not.toHaveBeenCalled();
  expect(backend.isResident()).toBe(true);
  const left = speak('stuck');
  await new Promise((resolve) => setTimeout(resolve, 100));
  // The expectation comes first in the array, so it is listening before dispose rejects the
  // request.
  await Promise.all([expect(left).rejects.toThrow('Sherpa speech engine stopped.'), backend.dispose()]);
  expect(backend.isResident()).toBe(false);
});

test('a crash is told once, and the next request works again', async () => {
  await expect(speak('crash')).rejects.toThrow('The speech engine stopped unexpectedly.');
  expect(broadcastAppToast.mock.calls).toEqual([
    [
      {
        type: 'error',
        message: 'The speech engine crashed. It restarts automatically, so you can try again.',
        details: 'out of memory',
      },
    ],
  ]);
  // The dead engine left the map on exit, so this request forks another.
  await expect(speak('good')).resolves.toHaveLength(2);
});

test('a machine without the engine says why', async () => {
  const without = new SherpaSpeechBackend(
    { prepare: () => Promise.reject(new Error('Not here')) },
    { processes: childUtilityProcesses, toasts: { broadcastAppToast } },
  );
  expect(await without.capabilities()).toEqual([]);
  expect(without.unavailableReason()).toBe('Not here');
  const audio = { artifact: model('good'), audioPath: '', language: 'auto' };
  // The same failure reaches a request directly, before any process is forked.
  await expect(without.transcribe(audio, new AbortController().signal)).rejects.toThrow('Not here');
});
