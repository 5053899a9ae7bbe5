import type { MlxMetalRuntime } from './mlx-metal-runtime.ts';
import { WorkerSpeechBackend } from './worker-speech-backend.ts';

/** Runs models on the GPU of Macs with Apple silicon. */
export class MlxSpeechBackend extends WorkerSpeechBackend {
  constructor(metalRuntime: Pick<MlxMetalRuntime, 'supported' | 'prepare'>) {
    super('mlx', 'MLX', metalRuntime);
  }
}
