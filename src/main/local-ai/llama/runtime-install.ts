/*
 * Shares a single running download among its callers and reports its progress through `tell`.
 * `start` keeps the promise with its abort controller, so later calls join it and `cancel` can
 * reach it. Once it settles, either way, the next `start` begins afresh.
 */
import type { LlamaInstallProgress, LlamaRuntimeStatus } from '../../../lib/types/local-ai.ts';
import type { LlamaRuntimeService } from './llama-runtime-service.ts';

const PROGRESS_INTERVAL_MS = 120;

/** The one download of the llama.cpp server, which every page can follow and stop. */
export class RuntimeInstall {
  readonly #runtime: Pick<LlamaRuntimeService, 'status' | 'download'>;
  readonly #tell: (progress: LlamaInstallProgress | null) => void;
  #running: { answer: Promise<LlamaRuntimeStatus>; controller: AbortController } | undefined;

  /** `tell` hears null at the end. */
  constructor(
    runtime: Pick<LlamaRuntimeService, 'status' | 'download'>,
    tell: (progress: LlamaInstallProgress | null) => void,
  ) {
    this.#runtime = runtime;
    this.#tell = tell;
  }

  get isRunning(): boolean {
    return this.#running !== undefined;
  }

  start(): Promise<LlamaRuntimeStatus> {
    if (this.#running) return this.#running.answer;
    const controller = new AbortController();
    const answer = this.#install(controller.signal).finally(() => {
      this.#running = undefined;
      this.#tell(null);
    });
    this.#running = { answer, controller };
    return answer;
  }

  /**
   * The entry stays until the download has settled, so a `start` right after this still gets the
   * stopped one.
   */
  cancel(): boolean {
    this.#running?.controller.abort(new Error('The download was stopped.'));
    return this.isRunning;
  }

  async #install(signal: AbortSignal): Promise<LlamaRuntimeStatus> {
    const { downloadByteSize: totalBytes = 0 } = await this.#runtime.status();
    let toldAt = 0;
    this.#tell({ bytesReceived: 0, totalBytes });
    return this.#runtime.download(signal, (bytesReceived) => {
      // With a total of 100, a report of 60 that comes 20 ms after 40 is dropped, but 100 gets
      // through. An unknown total counts as 0, which drops none.
      if (bytesReceived < totalBytes && Date.now() - toldAt < PROGRESS_INTERVAL_MS) return;
      toldAt = Date.now();
      this.#tell({ bytesReceived, totalBytes });
    });
  }
}
