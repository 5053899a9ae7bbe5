/*
 * Turns speech requests into posted answers. `receive` counts what is running and passes it to
 * `handle`, which posts either the result or the error's text under the request's id. Recognition
 * decodes the recording to a temporary WAV file, hears it in pieces of at most 30 seconds, and
 * joins their texts and word times; synthesis splits the text and joins the sound. All the models
 * come from one library, loaded when a model is first needed. After a shutdown request, `exit`
 * waits until the count is back at zero.
 */
import { open, rm } from 'node:fs/promises';
import { errorText } from '../../../lib/error-text.ts';
import { decodeToWav } from './decode-to-wav.ts';
import type { SherpaEngineAnswer, SherpaEngineRequest, SherpaEngineResponse, SherpaWork } from './engine-messages.ts';
import type { GeneratedAudio, Recognizer, SherpaLibrary } from './sherpa-library.ts';
import { ASR_SAMPLE_RATE, SpeechModels } from './speech-models.ts';
import { splitTtsText } from './speech-pieces.ts';
import type { TimedWord } from '../speech-backend.ts';
import { parseWavDataRegion } from './wav-data.ts';
import { wordsOf } from './word-timings.ts';

/**
 * One channel of 16-bit samples: 2 * 16,000 = 32,000 bytes a second, so the 30 seconds of
 * `CHUNK_BYTES` are 960,000 bytes.
 */
const BYTES_PER_SECOND = 2 * ASR_SAMPLE_RATE;
const CHUNK_BYTES = 30 * BYTES_PER_SECOND;
/** How much of a piece's end is searched for a pause, in stretches of this length. */
const PAUSE_SEARCHED = 8 * ASR_SAMPLE_RATE;
/**
 * 1,600 samples, a tenth of a second. The search steps by this much, so 8 seconds give 80
 * stretches to compare.
 */
const PAUSE = ASR_SAMPLE_RATE / 10;

interface EnginePort {
  post(response: SherpaEngineResponse): void;
  /** Nothing is left to do. */
  exit(): void;
}

/** Recognises, punctuates and speaks with the models that its requests name. */
export class SpeechEngine {
  readonly #load: () => SherpaLibrary;
  readonly #port: EnginePort;
  #loaded: { library: SherpaLibrary; models: SpeechModels } | undefined;
  #inFlight = 0;
  #isStopping = false;

  constructor(load: () => SherpaLibrary, port: EnginePort) {
    this.#load = load;
    this.#port = port;
  }

  /** Once it was told to shut down it finishes what it does and answers nothing new. */
  receive(request: SherpaEngineRequest): void {
    if (this.#isStopping) return;
    if (request.kind === 'shutdown') {
      this.#port.post({ id: request.id, ok: true, kind: 'shutdown' });
      // Set after the answer is posted and before the count is looked at: with work still running,
      // the last `finally` below calls `exit` instead.
      this.#isStopping = true;
      if (this.#inFlight === 0) this.#port.exit();
      return;
    }
    this.#inFlight += 1;
    // `handle` turns a failed request into an answer, so nobody needs to await it here. The count
    // falls after that answer is posted, which keeps `exit` behind it.
    void this.handle(request).finally(() => {
      this.#inFlight -= 1;
      if (this.#isStopping && this.#inFlight === 0) this.#port.exit();
    });
  }

  async handle(request: SherpaWork): Promise<void> {
    const { id } = request;
    try {
      this.#port.post({ id, ok: true, ...(await this.#answer(request)) });
    } catch (error) {
      this.#port.post({ id, ok: false, error: errorText(error) });
    }
  }

  async #answer(request: SherpaWork): Promise<SherpaEngineAnswer> {
    switch (request.kind) {
      case 'warmup':
        await this.#models.recognizerFor(request.modelDirectory, request.modelFamily);
        return { kind: 'warmup' };
      case 'transcribe':
        return { kind: 'transcribe', ...(await this.#transcribe(request)) };
      case 'cleanup': {
        const punctuation = await this.#models.punctuationFor(request.modelDirectory);
        return { kind: 'cleanup', text: punctuation.addPunct(request.transcript) };
      }
      case 'synthesize':
        await this.#synthesize(request);
        return { kind: 'synthesize' };
    }
  }

  get #models(): SpeechModels {
    return this.#engine.models;
  }

  get #engine(): { library: SherpaLibrary; models: SpeechModels } {
    // A load that throws leaves `#loaded` unset, so the next request tries again. A shutdown
    // doesn't come through here and loads nothing.
    if (!this.#loaded) {
      const library = this.#load();
      this.#loaded = { library, models: new SpeechModels(library) };
    }
    return this.#loaded;
  }

  async #transcribe({
    audioPath,
    modelDirectory,
    modelFamily,
  }: Extract<SherpaWork, { kind: 'transcribe' }>): Promise<{ text: string; words?: TimedWord[] }> {
    const decoded = await decodeToWav(audioPath);
    try {
      // The `await` matters: without it `finally` would delete the WAV file while it is still
      // being read.
      return await recognize(await this.#models.recognizerFor(modelDirectory, modelFamily), decoded);
    } finally {
      await rm(decoded, { force: true });
    }
  }

  async #synthesize({
    text,
    speakerId,
    modelDirectory,
    outputPath,
  }: Extract<SherpaWork, { kind: 'synthesize' }>): Promise<void> {
    const model = await this.#models.ttsFor(modelDirectory);
    const pieces = splitTtsText(text);
    if (pieces.length === 0) throw new Error('The synthesis request has no readable text.');
    const spoken: GeneratedAudio[] = [];
    // One after another, so that the sound is in the order of the text and one piece at a time is
    // being generated for this request.
    for (const piece of pieces)
      spoken.push(await model.generateAsync({ text: piece, sid: speakerId, speed: 1, enableExternalBuffer: false }));
    if (!this.#engine.library.writeWave(outputPath, joinAudio(spoken)))
      throw new Error('The speech could not be written to its file.');
  }
}

/** In pieces, so that a long recording takes no more memory than a short one. */
async function recognize(recognizer: Recognizer, path: string): Promise<{ text: string; words?: TimedWord[] }> {
  await using file = await open(path);
  const region = await parseWavDataRegion(file);
  const buffer = Buffer.alloc(CHUNK_BYTES);
  const texts: string[] = [];
  let words: TimedWord[] | undefined = [];
  // `offset` counts bytes within the data region and moves by what was really heard, so the rest
  // behind a pause is read again as the start of the next piece.
  for (let offset = 0, length = 0; offset < region.length; offset += length) {
    const wanted = Math.min(CHUNK_BYTES, region.length - offset);
    const { bytesRead } = await file.read(buffer, 0, wanted, region.start + offset);
    // The file ended before its region did. Going on would add a length of zero forever.
    if (bytesRead === 0) break;
    const heard = toSamples(buffer.subarray(0, bytesRead));
    // Only a full buffer with more behind it is cut at a pause. The last piece is heard to its
    // end, since no other would take up the remainder.
    const goesOn = bytesRead === CHUNK_BYTES && offset + bytesRead < region.length;
    const samples = goesOn ? heard.subarray(0, lastPause(heard)) : heard;
    length = goesOn ? 2 * samples.length : bytesRead;
    const stream = recognizer.createStream();
    stream.acceptWaveform({ samples, sampleRate: ASR_SAMPLE_RATE });
    const result = await recognizer.decodeAsync(stream);
    const text = result.text.trim();
    if (text !== '') texts.push(text);
    // Times count from the start of the recording: a piece at byte 800,000 starts at 800,000 /
    // 32,000 = 25 seconds.
    const start = offset / BYTES_PER_SECOND;
    const own = wordsOf(result, { start, end: start + length / BYTES_PER_SECOND });
    // One piece without word times makes `words` undefined for good, as a list with gaps would
    // pass for a complete one. The texts are still collected.
    words = own && words?.concat(own);
  }
  return { text: texts.join(' '), ...(words?.length && { words }) };
}

/** The end of the quietest moment of late: a word that two pieces share would be understood in neither. */
function lastPause(samples: Float32Array): number {
  let pause = samples.length;
  let least = Infinity;
  // Goes backwards from the end. In 480,000 samples the ends tried are 480,000 down to 353,600, so
  // a piece that goes on keeps at least 22.1 seconds and the loop above always advances.
  for (let end = samples.length; end > samples.length - PAUSE_SEARCHED && end >= PAUSE; end -= PAUSE) {
    const loudness = samples.subarray(end - PAUSE, end).reduce((sum, sample) => sum + sample * sample, 0);
    // With equal loudness the later stretch stays, as it was seen first; that makes the piece
    // longer and repeats less reading.
    if (loudness < least) [pause, least] = [end, loudness];
  }
  return pause;
}

function toSamples(pcm: Buffer): Float32Array {
  const samples = new Float32Array(Math.floor(pcm.length / 2));
  // Dividing by 32,768 maps the 16-bit range to -1 up to just below 1: -32,768 becomes -1 and
  // 16,384 becomes 0.5.
  for (let index = 0; index < samples.length; index += 1) samples[index] = pcm.readInt16LE(2 * index) / 32_768;
  return samples;
}

function joinAudio(parts: readonly GeneratedAudio[]): GeneratedAudio {
  const [first] = parts;
  if (first && parts.length === 1) return first;
  // Sized for all the parts beforehand, so each is copied once to its place: parts of 100 and 50
  // samples go to 0 and 100. The rate is taken from the last part, so the parts must share one.
  const samples = new Float32Array(parts.reduce((total, part) => total + part.samples.length, 0));
  let offset = 0;
  for (const part of parts) {
    samples.set(part.samples, offset);
    offset += part.samples.length;
  }
  return { samples, sampleRate: parts.at(-1)?.sampleRate ?? 0 };
}
