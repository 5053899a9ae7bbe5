/*
 * Lines up work so that jobs of one runtime follow each other while different runtimes work side
 * by side. One array holds waiting and running jobs alike, and the queries read their answers from
 * it. Both enqueue and the end of a job call #next, which starts the runtime's foremost job unless
 * it runs already.
 */
import { randomUUID } from 'node:crypto';
import { SpeechFailure } from '../../../lib/speech/speech-error.ts';
import type { SpeechCapability, SpeechJobState, SpeechRuntime } from '../../../lib/types/speech.ts';

interface SpeechJob<Value> {
  capability: SpeechCapability;
  runtime: SpeechRuntime;
  run(signal: AbortSignal): Promise<Value>;
}

interface QueuedJob {
  id: string;
  capability: SpeechCapability;
  runtime: SpeechRuntime;
  isRunning: boolean;
  controller: AbortController;
  /**
   * Settles the caller's promise itself and doesn't reject, so #next can move on after a failure
   * as well.
   */
  start(): Promise<void>;
  reject(error: unknown): void;
}

const CANCELLED = 'Speech operation cancelled.';

/** All work of the engines. Each runs one job at a time, in the order they came. */
export class SpeechJobQueue {
  readonly #jobs: QueuedJob[] = [];

  enqueue<Value>({ capability, runtime, run }: SpeechJob<Value>): { id: string; result: Promise<Value> } {
    const { promise, resolve, reject } = Promise.withResolvers<Value>();
    const controller = new AbortController();
    const job: QueuedJob = {
      id: randomUUID(),
      capability,
      runtime,
      isRunning: false,
      controller,
      reject,
      async start() {
        try {
          const value = await run(controller.signal);
          // A run that ignored the signal and finished anyway still counts as cancelled.
          controller.signal.throwIfAborted();
          resolve(value);
        } catch (error) {
          // After a cancellation the caller gets its reason, not whatever the engine threw when it
          // was interrupted.
          reject(controller.signal.aborted ? controller.signal.reason : error);
        }
      },
    };
    this.#jobs.push(job);
    // On an idle runtime the job starts right here, before the caller has its id.
    this.#next(runtime);
    return { id: job.id, result: promise };
  }

  /** Undefined once it is over. */
  state(id: string): SpeechJobState | undefined {
    const job = this.#jobs.find((each) => each.id === id);
    if (!job) return undefined;
    if (job.isRunning) return { state: 'running' };
    // The running job counts too: with one running and one waiting ahead, the position is 2.
    const ahead = this.#jobs.slice(0, this.#jobs.indexOf(job)).filter(({ runtime }) => runtime === job.runtime);
    return { state: 'queued', position: ahead.length };
  }

  /** Answers whether there was anything to cancel. */
  cancel(id: string, reason = CANCELLED): boolean {
    const job = this.#jobs.find((each) => each.id === id);
    if (!job) return false;
    const failure = new SpeechFailure({ code: 'cancelled', message: reason, retryable: true });
    job.controller.abort(failure);
    // Whoever waits needn't wait for the engine to give in.
    job.reject(failure);
    // A running job stays listed until its run settles; without it #next would start a second job
    // on an engine that is still at work.
    if (!job.isRunning) this.#jobs.splice(this.#jobs.indexOf(job), 1);
    return true;
  }

  isIdle(runtime: SpeechRuntime): boolean {
    return !this.#jobs.some((job) => job.runtime === runtime);
  }

  isBusy(capability: SpeechCapability): boolean {
    return this.#jobs.some((job) => job.capability === capability);
  }

  dispose(): void {
    // Goes through a copy because cancel removes waiting jobs from the array.
    for (const { id } of this.#jobs.slice()) this.cancel(id);
  }

  #next(runtime: SpeechRuntime): void {
    const job = this.#jobs.find((each) => each.runtime === runtime);
    if (!job || job.isRunning) return;
    job.isRunning = true;
    void job.start().then(() => {
      // Happens after the result has settled, so whoever awaited it may still find the job listed.
      this.#jobs.splice(this.#jobs.indexOf(job), 1);
      this.#next(runtime);
    });
  }
}
