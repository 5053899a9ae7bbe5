import { createRequire } from 'node:module';
import { join } from 'node:path';

export const SHERPA_WRAPPER = 'sherpa-onnx-node';

export interface RecognitionResult {
  text: string;
  tokens?: string[];
  /** In seconds from the audio's start, one for each token; so are the durations. */
  timestamps?: number[];
  durations?: number[];
}

interface RecognitionStream {
  acceptWaveform(audio: { samples: Float32Array; sampleRate: number }): void;
}

export interface Recognizer {
  createStream(): RecognitionStream;
  decodeAsync(stream: RecognitionStream): Promise<RecognitionResult>;
}

export interface GeneratedAudio {
  samples: Float32Array;
  sampleRate: number;
}

export interface Synthesizer {
  generateAsync(request: {
    text: string;
    sid: number;
    speed: number;
    enableExternalBuffer: boolean;
  }): Promise<GeneratedAudio>;
}

export interface Punctuation {
  addPunct(text: string): string;
}

/** What the app uses of the speech engine's library. */
export interface SherpaLibrary {
  OfflineRecognizer: { createAsync(config: object): Promise<Recognizer> };
  OfflineTts: { createAsync(config: object): Promise<Synthesizer> };
  OfflinePunctuation: new (config: object) => Punctuation;
  writeWave(path: string, audio: GeneratedAudio): boolean;
}

/** A crash of the compiled part ends the process that loads it. */
export function loadSherpaLibrary(moduleRoot: string): SherpaLibrary {
  return createRequire(join(moduleRoot, 'index.js'))(join(moduleRoot, SHERPA_WRAPPER));
}
