import { isRecord } from '../../../lib/validation.ts';
import type { TimedWord } from '../speech-backend.ts';

/** Where the engine's process finds the library. */
export const SHERPA_MODULE_ROOT_ENV = 'RERORUV_SPEECH_MODULE_ROOT';

interface ModelFolder {
  modelDirectory: string;
}

/** What the engine's process is asked; `id` comes back with the answer. */
export type SherpaEngineRequest = { id: string } & (
  | ({ kind: 'warmup'; modelFamily?: 'whisper' | 'parakeet' } & ModelFolder)
  | ({ kind: 'transcribe'; audioPath: string; language: string; modelFamily?: 'whisper' | 'parakeet' } & ModelFolder)
  | ({ kind: 'cleanup'; transcript: string } & ModelFolder)
  | ({ kind: 'synthesize'; text: string; speakerId: number; outputPath: string } & ModelFolder)
  | { kind: 'shutdown' }
);

export type SherpaWork = Exclude<SherpaEngineRequest, { kind: 'shutdown' }>;

export type SherpaEngineAnswer =
  | { kind: 'transcribe'; text: string; words?: TimedWord[] }
  | { kind: 'cleanup'; text: string }
  | { kind: 'warmup' | 'synthesize' | 'shutdown' };

export type SherpaEngineResponse = { id: string } & (
  | ({ ok: true } & SherpaEngineAnswer)
  | { ok: false; error: string }
);

/** Both sides are of one build, so that only stray messages need to be told apart. */
export function isEngineRequest(value: unknown): value is SherpaEngineRequest {
  return isRecord(value) && typeof value['id'] === 'string' && typeof value['kind'] === 'string';
}

export function isEngineResponse(value: unknown): value is SherpaEngineResponse {
  return isRecord(value) && typeof value['id'] === 'string' && typeof value['ok'] === 'boolean';
}
