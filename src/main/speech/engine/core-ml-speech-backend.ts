/*
 * Gives the general worker backend what it needs for Core ML: support on darwin-arm64 alone, and a
 * worker path that is checked on preparation, so a missing program gives a clear error.
 */
import { pathIsAccessible } from '../../base/stored-files.ts';
import { WorkerSpeechBackend } from './worker-speech-backend.ts';

/** Runs models on the neural engine of Macs with Apple silicon. */
export class CoreMlSpeechBackend extends WorkerSpeechBackend {
  constructor(worker: string, platformKey = `${process.platform}-${process.arch}`) {
    super('coreml', 'Core ML', {
      supported: () => platformKey === 'darwin-arm64',
      async prepare() {
        if (!(await pathIsAccessible(worker))) throw new Error('The Core ML engine is not part of this build.');
        return worker;
      },
    });
  }
}
