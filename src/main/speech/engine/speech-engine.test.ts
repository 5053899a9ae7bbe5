/*
 * Runs the speech engine inside the test process, with a scripted library in place of the native
 * one and a shell script in place of ffmpeg. Recognition results are queued beforehand, and the
 * helper collects answers, model loads, piece lengths and written audio for the tests to compare.
 * Recordings are WAV files built byte by byte, so that cuts and word times can be checked exactly.
 */
import { mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { SherpaEngineResponse, SherpaWork } from './engine-messages.ts';
import type { GeneratedAudio, RecognitionResult, SherpaLibrary } from './sherpa-library.ts';
import { SpeechEngine } from './speech-engine.ts';
import { splitTtsText } from './speech-pieces.ts';

/**
 * Bytes in a second of sound: 16,000 samples of two bytes each.
 */
const SECOND = 32_000;

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'speech-engine-'));
  // Recordings here are what the real decoder would make of them.
  writeFileSync(join(folder, 'ffmpeg'), '#!/bin/sh\nfor output; do :; done\ncp "$7" "$output"\n', { mode: 0o755 });
  // The folder goes first, so this script is found before an installed ffmpeg; the rest of PATH
  // stays for cp. The script copies its seventh argument to its last, so it depends on the order
  // in which the engine passes them.
  vi.stubEnv('PATH', `${folder}:${process.env['PATH']}`);
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true, force: true });
});

/**
 * Results are used up in order, one per decoded piece and across requests. Decoding more pieces
 * than were queued rejects, which shows up as a failed answer.
 */
function engineWith(results: RecognitionResult[]) {
  const answers: SherpaEngineResponse[] = [];
  const loads: object[] = [];
  const written: GeneratedAudio[] = [];
  /** In seconds. */
  const pieces: number[] = [];
  const exit = vi.fn<() => void>();
  const library: SherpaLibrary = {
    OfflineRecognizer: {
      async createAsync(config) {
        // One entry per loaded model, which shows whether a second request loads it again.
        loads.push(config);
        return {
          createStream: () => ({ acceptWaveform: ({ samples }) => pieces.push(samples.length / 16_000) }),
          decodeAsync: async () => results.shift() ?? Promise.reject(new Error('Out of results')),
        };
      },
    },
    OfflineTts: {
      createAsync: async () => ({
        // One sample per character, so the length of the audio tells how much text was spoken.
        generateAsync: async ({ text }) => ({ samples: new Float32Array(text.length), sampleRate: 24_000 }),
      }),
    },
    OfflinePunctuation: class {
      addPunct = (text: string) => `${text}.`;
    },
    // push returns the new length, so this reports success each time.
    writeWave: (_path, audio) => written.push(audio) > 0,
  };
  const engine = new SpeechEngine(() => library, { post: (answer) => answers.push(answer), exit });
  const ask = async (request: SherpaWork) => {
    // handle is awaited until the request is done, so the last answer belongs to it.
    await engine.handle(request);
    return answers.at(-1);
  };
  return { engine, ask, answers, loads, written, pieces, exit };
}

/**
 * Builds silence. The RIFF length stays 0 and there is no format chunk; what is given as before
 * lands between the header and the data chunk, where a reader has to skip it.
 */
function wav(seconds: number, before = Buffer.alloc(0)): Buffer {
  const chunk = (name: string, length: number) => {
    const head = Buffer.alloc(8);
    head.write(name, 'latin1');
    head.writeUInt32LE(length, 4);
    return head;
  };
  const length = seconds * SECOND;
  return Buffer.concat([chunk('RIFF', 0), Buffer.from('WAVE'), before, chunk('data', length), Buffer.alloc(length)]);
}

/**
 * The default files make the folder pass for a complete transducer model.
 */
function recording(
  name: string,
  content: Buffer,
  files = ['joiner.onnx', 'encoder.onnx', 'decoder.onnx', 'tokens.txt'],
) {
  const audioPath = join(folder, name);
  writeFileSync(audioPath, content);
  for (const file of files) writeFileSync(join(folder, file), '');
  return { id: name, kind: 'transcribe', modelDirectory: folder, audioPath, language: 'auto' } as const;
}

test('a long recording is recognised in pieces, each word with its time in the whole', async () => {
  // The mark ▁ begins a word: 'Hel' and 'lo' join to Hello from 0 to 1, 'wor' runs from 1 to 2,
  // and <eot> is dropped. The third piece starts at second 60, so 0.5 becomes 60.5, and its
  // duration of 9 is cut off at the recording's end, 61.
  const { ask, loads } = engineWith([
    {
      text: ' Hello wor',
      tokens: ['▁Hel', 'lo', '▁', 'wor', '<eot>'],
      timestamps: [0, 0.5, 1, 1, 2],
      durations: [0.5, 0.5, 0.1, 1, 1],
    },
    { text: '', tokens: [] },
    { text: 'ld', tokens: ['ld'], timestamps: [0.5], durations: [9] },
    { text: 'again' },
  ]);
  // The chunk has an odd length of 3 and so a padding byte after it. A reader that skips only 3
  // bytes would miss the data chunk.
  const odd = Buffer.concat([Buffer.from('LIST'), Buffer.from([3, 0, 0, 0]), Buffer.from('abc\0')]);
  expect(await ask(recording('long', wav(61, odd)))).toEqual({
    id: 'long',
    ok: true,
    kind: 'transcribe',
    text: 'Hello wor ld',
    words: [
      { text: 'Hello', start: 0, end: 1 },
      { text: 'wor', start: 1, end: 2 },
      { text: 'ld', start: 60.5, end: 61 },
    ],
  });
  // A model without times still gives the text, and is not loaded again.
  expect(await ask(recording('short', wav(1)))).toEqual({ id: 'short', ok: true, kind: 'transcribe', text: 'again' });
  // The queue is empty by now, so this passes only because no sound means no decoding.
  expect(await ask(recording('empty', wav(0)))).toEqual({ id: 'empty', ok: true, kind: 'transcribe', text: '' });
  expect(loads).toMatchObject([{ modelConfig: { transducer: { joiner: join(folder, 'joiner.onnx') } } }]);
  expect(readdirSync(folder).filter((name) => name.includes('decoded'))).toEqual([]);
});

test('a long recording is cut where the speaker pauses', async () => {
  const { ask, pieces } = engineWith([{ text: 'one' }, { text: 'two' }]);
  const spoken = wav(40);
  // What is not sound is header, so this is the offset of the first sample.
  const head = spoken.length - 40 * SECOND;
  spoken.fill(40, head);
  // The only pause lies between 26.5 and 27 seconds; everything else is a constant level above
  // zero.
  spoken.fill(0, head + 26.5 * SECOND, head + 27 * SECOND);
  expect(await ask(recording('spoken', spoken))).toMatchObject({ text: 'one two' });
  // The cut falls at the end of the pause, which leaves 13 of the 40 seconds.
  expect(pieces).toEqual([27, 13]);
});

// Where the files are undefined, recording uses its defaults, so each row has just one thing
// wrong.
test.each([
  ['no sound', Buffer.from('text'), undefined, 'The decoded recording is not a valid WAV file.'],
  ['no data', Buffer.from('RIFF\0\0\0\0WAVE'), undefined, 'The decoded recording has no PCM data chunk.'],
  ['no model', wav(1), ['notes.txt'], 'Unsupported sherpa-onnx ASR model.'],
  ['half a model', wav(1), ['joiner.onnx', 'encoder.onnx'], 'decoder'],
])('%s is answered with a sentence', async (name, content, files, message) => {
  const { ask } = engineWith([]);
  expect(await ask(recording(name, content, files))).toEqual({
    id: name,
    ok: false,
    error: expect.stringContaining(message),
  });
  // The decoded copy must be gone after a failure too.
  expect(readdirSync(folder).filter((each) => each.includes('decoded'))).toEqual([]);
});

test('a long text is spoken in pieces that are cut between words', async () => {
  // 96 times five characters make 480, and 'end' brings it to 483, over the limit of 480. The cut
  // is at the last space, which is dropped: 479 and 3.
  const words = 'word '.repeat(96);
  // The spaces around it are trimmed before measuring, so 480 characters still fit in one piece.
  expect(splitTtsText(` ${'a'.repeat(480)} `)).toEqual(['a'.repeat(480)]);
  expect(splitTtsText(`${words}end`).map(({ length }) => length)).toEqual([479, 3]);
  // Without a space to cut at, pieces are cut at the limit itself.
  expect(splitTtsText('b'.repeat(1000)).map(({ length }) => length)).toEqual([480, 480, 40]);
  for (const file of ['model.onnx', 'voices.bin', 'tokens.txt']) writeFileSync(join(folder, file), '');
  const { ask, written } = engineWith([]);
  const request = { id: 's', kind: 'synthesize', modelDirectory: folder, speakerId: 0, outputPath: 'out.wav' } as const;
  expect(await ask({ ...request, text: `${words}end` })).toEqual({ id: 's', ok: true, kind: 'synthesize' });
  // Both pieces end up in a single file: 479 and 3 samples make 482.
  expect(written.map(({ samples, sampleRate }) => [samples.length, sampleRate])).toEqual([[482, 24_000]]);
  expect(await ask({ ...request, text: ' \n' })).toMatchObject({
    error: 'The synthesis request has no readable text.',
  });
});

test('once told to shut down it answers what it has begun, and ends', async () => {
  const { engine, answers, exit } = engineWith([{ text: 'done' }]);
  engine.receive(recording('last', wav(1)));
  // Sent while the first request is still running. The shutdown is answered at once, the running
  // request after it, and the one that comes later not at all.
  engine.receive({ id: 'stop', kind: 'shutdown' });
  engine.receive(recording('late', wav(1)));
  // Ending now would lose the answer that is still being worked on.
  expect(exit).not.toHaveBeenCalled();
  await vi.waitFor(() => expect(exit).toHaveBeenCalledOnce());
  expect(answers.map(({ id }) => id)).toEqual(['stop', 'last']);
});
