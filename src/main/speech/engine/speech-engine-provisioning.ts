/*
 * Holds the two speech runtimes and decides which of them a model needs. Both keep their files
 * under speech/runtime in the configuration root, each in a folder of its own. The status and
 * download calls go directly to the runtime concerned.
 */
import { createRequire } from 'node:module';
import { dirname, join } from 'node:path';
import type { MlxMetalRuntimeStatus, SherpaRuntimeStatus, SpeechRuntime } from '../../../lib/types/speech.ts';
import type { SpeechEngines } from '../speech-backend.ts';
import { MlxMetalRuntime } from './mlx-metal-runtime.ts';
import { SHERPA_WRAPPER } from './sherpa-library.ts';
import { SherpaRuntime } from './sherpa-runtime.ts';

/** The engines that models need beside their own files. */
export class SpeechEngineProvisioning implements SpeechEngines {
  readonly sherpa: SherpaRuntime;
  readonly mlx: MlxMetalRuntime;

  constructor(mlxWorker: string, configRoot: string) {
    const root = join(configRoot, 'speech', 'runtime');
    // The wrapper is looked up right here, so constructing this throws if its package can't be
    // resolved.
    this.sherpa = new SherpaRuntime(shippedWrapper(), join(root, 'sherpa'));
    this.mlx = new MlxMetalRuntime(mlxWorker, join(root, 'mlx-metal'));
  }

  /** Before a model of this runtime is downloaded: the first also brings its engine. */
  async provisionFor(runtime: SpeechRuntime, signal?: AbortSignal): Promise<void> {
    // At most one of the two conditions holds; for any other runtime this resolves without doing
    // anything.
    if (runtime === 'mlx') await this.mlx.ensure(signal);
    if (runtime === 'sherpa-onnx') await this.sherpa.ensure(signal);
  }

  sherpaStatus(): Promise<SherpaRuntimeStatus> {
    return this.sherpa.status();
  }

  downloadSherpa(signal?: AbortSignal): Promise<SherpaRuntimeStatus> {
    return this.sherpa.download(signal);
  }

  mlxStatus(): Promise<MlxMetalRuntimeStatus> {
    return this.mlx.status();
  }

  downloadMlx(signal?: AbortSignal): Promise<MlxMetalRuntimeStatus> {
    return this.mlx.download(signal);
  }
}

function shippedWrapper(): string {
  // Resolving package.json instead of the entry point makes dirname give the package's root,
  // wherever its main file lies.
  return dirname(createRequire(import.meta.url).resolve(`${SHERPA_WRAPPER}/package.json`));
}
