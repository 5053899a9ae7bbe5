/*
 * Loads sherpa-onnx models from their folders and keeps them for later requests. A folder is
 * listed once per load, its files are matched to the roles that a model needs, and the paths go
 * into the library's configuration. Recognizers and synthesizers are kept as promises, so requests
 * that arrive during a load share it, and a failed load is forgotten so that a later request can
 * try again. Only the recognizer gives way when another folder is asked for.
 */
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import type { Punctuation, Recognizer, SherpaLibrary, Synthesizer } from './sherpa-library.ts';

export const ASR_SAMPLE_RATE = 16_000;

type AsrFamily = 'whisper' | 'parakeet';

/**
 * Spread into the configuration of every kind of model: each runs on the processor with one
 * thread.
 */
const COMMON = { numThreads: 1, provider: 'cpu', debug: false };

/** The models that the engine has loaded: one for recognition, and one for each folder of the other kinds. */
export class SpeechModels {
  readonly #library: SherpaLibrary;
  #recognizer: { directory: string; model: Promise<Recognizer> } | undefined;
  readonly #punctuation = new Map<string, Punctuation>();
  readonly #synthesizers = new Map<string, Promise<Synthesizer>>();

  constructor(library: SherpaLibrary) {
    this.#library = library;
  }

  recognizerFor(directory: string, family?: AsrFamily): Promise<Recognizer> {
    // The folder alone decides about reuse; `family` counts only while loading. Asking for A, B
    // and then A again loads A twice.
    if (this.#recognizer?.directory === directory) return this.#recognizer.model;
    const entry = { directory, model: this.#loadRecognizer(directory, family) };
    // Stored before the load has finished, so a second request for the same folder waits for this
    // one instead of loading the model again.
    this.#recognizer = entry;
    entry.model.catch(() => {
      // By the time this load fails, another folder's entry may have taken the place, and that one
      // must stay. The caller still gets the failure through `entry.model`.
      if (this.#recognizer === entry) this.#recognizer = undefined;
    });
    return entry.model;
  }

  async punctuationFor(directory: string): Promise<Punctuation> {
    const known = this.#punctuation.get(directory);
    if (known) return known;
    const { find } = await ModelFiles.in(directory);
    const model = new this.#library.OfflinePunctuation({
      model: { ctTransformer: find('punctuation model', 'model.onnx'), ...COMMON },
    });
    // Kept only once it was built, so a missing file or a failing constructor leaves no entry
    // behind.
    this.#punctuation.set(directory, model);
    return model;
  }

  ttsFor(directory: string): Promise<Synthesizer> {
    const known = this.#synthesizers.get(directory);
    if (known) return known;
    const model = this.#loadSynthesizer(directory);
    this.#synthesizers.set(directory, model);
    // Callers already waiting get the rejection; dropping the entry lets the next call read the
    // folder afresh, for example after its files were completed.
    model.catch(() => this.#synthesizers.delete(directory));
    return model;
  }

  async #loadRecognizer(directory: string, wanted?: AsrFamily): Promise<Recognizer> {
    const files = await ModelFiles.in(directory);
    // A family that the caller names wins, and the folder's contents aren't consulted for it. A
    // wrong one shows up as a missing file in `find`.
    const family = wanted ?? resolveAsrFamily(files);
    const { find } = files;
    return this.#library.OfflineRecognizer.createAsync({
      featConfig: { sampleRate: ASR_SAMPLE_RATE, featureDim: 80 },
      modelConfig:
        family === 'parakeet'
          ? {
              transducer: {
                encoder: find('encoder', 'encoder.int8.onnx', 'encoder.onnx'),
                decoder: find('decoder', 'decoder.int8.onnx', 'decoder.onnx'),
                joiner: find('joiner', 'joiner.int8.onnx', 'joiner.onnx'),
              },
              tokens: find('tokens', 'tokens.txt'),
              modelType: 'nemo_transducer',
              ...COMMON,
            }
          : {
              whisper: {
                encoder: find('Whisper encoder', 'base-encoder.int8.onnx', 'base-encoder.onnx', 'encoder.onnx'),
                decoder: find('Whisper decoder', 'base-decoder.int8.onnx', 'base-decoder.onnx', 'decoder.onnx'),
                // It tells languages apart itself.
                language: '',
                task: 'transcribe',
                tailPaddings: -1,
              },
              tokens: find('Whisper tokens', 'base-tokens.txt', 'tokens.txt'),
              ...COMMON,
            },
    });
  }

  async #loadSynthesizer(directory: string): Promise<Synthesizer> {
    const { find } = await ModelFiles.in(directory);
    return this.#library.OfflineTts.createAsync({
      model: {
        kokoro: {
          model: find('speech model', 'model.onnx'),
          voices: find('voices', 'voices.bin'),
          tokens: find('speech tokens', 'tokens.txt'),
          dataDir: directory,
          lengthScale: 1,
          lang: 'en-us',
        },
        ...COMMON,
      },
      maxNumSentences: 1,
    });
  }
}

function resolveAsrFamily({ has }: ModelFiles): AsrFamily {
  // The joiner is tested first because only the transducer configuration uses one. A Whisper
  // folder with the plain name `encoder.onnx` isn't recognised here, though `find` accepts that
  // name, so its family has to be given.
  if (has('joiner.int8.onnx') || has('joiner.onnx')) return 'parakeet';
  if (has('base-encoder.int8.onnx') || has('base-encoder.onnx')) return 'whisper';
  throw new Error(
    'Unsupported sherpa-onnx ASR model. Expected Whisper base encoder/decoder/tokens or Parakeet encoder/decoder/joiner/tokens.',
  );
}

/** A model folder's files, whatever the case of their names. */
class ModelFiles {
  readonly #directory: string;
  readonly #names: ReadonlyMap<string, string>;

  static async in(directory: string): Promise<ModelFiles> {
    return new ModelFiles(directory, await readdir(directory));
  }

  constructor(directory: string, names: readonly string[]) {
    this.#directory = directory;
    // Maps the lowercase name to the real one: `Tokens.TXT` is found as `tokens.txt`, yet the path
    // keeps its spelling for file systems that tell case apart.
    this.#names = new Map(names.map((name) => [name.toLowerCase(), name]));
  }

  /**
   * An arrow function in a field, like `find`, so that callers can destructure it without losing
   * `this`. Names must be passed in lowercase, as the keys are.
   */
  has = (name: string): boolean => this.#names.has(name);

  /** The first of the names that is there. */
  find = (role: string, ...candidates: readonly string[]): string => {
    // The order of the candidates is the preference: with both `encoder.int8.onnx` and
    // `encoder.onnx` there, the int8 file is taken if it is listed first.
    const name = candidates.map((candidate) => this.#names.get(candidate)).find((found) => found !== undefined);
    if (name === undefined) throw new Error(`The model folder has no ${role} file (${candidates.join(' or ')}).`);
    return join(this.#directory, name);
  };
}
