import { Worker } from 'node:worker_threads';
import { trackQuitWorker } from './quit-workers.ts';

interface WorkerLaneOptions {
  /** What failures call the lane. */
  name?: string;
  /** Where a failure needs other words than the lane's name gives. */
  texts?: Partial<WorkerLaneTexts>;
  /** The longest one job may take; the lane's worker is stopped when it passes. */
  deadlineMs: number;
  maxQueued?: number;
  /** How long the worker outlives its last job. */
  idleMs?: number;
  heapMb?: number;
}

interface WorkerLaneTexts {
  busy: string;
  timedOut: string;
  exited: string;
  stopped: string;
}

/** What a lane's worker answers to each request: one message. */
export type WorkerAnswer<Value> = { value: Value } | { error: string };

interface Job<Request, Value> {
  request: Request;
  resolve(value: Value): void;
  reject(error: Error): void;
}

/** Runs jobs one at a time on a worker thread that exists only while there is work. */
export class WorkerLane<Request, Value> {
  readonly #script: URL;
  readonly #options: Required<Omit<WorkerLaneOptions, 'name' | 'texts'>>;
  readonly #texts: WorkerLaneTexts;
  readonly #queue: Job<Request, Value>[] = [];
  #active: Job<Request, Value> | undefined;
  #worker: Worker | undefined;
  #deadline: NodeJS.Timeout | undefined;
  #idle: NodeJS.Timeout | undefined;

  constructor(
    script: URL,
    { name = 'Background I/O', texts, deadlineMs, maxQueued = 64, idleMs = 1000, heapMb = 128 }: WorkerLaneOptions,
  ) {
    this.#script = script;
    this.#options = { deadlineMs, maxQueued, idleMs, heapMb };
    this.#texts = {
      busy: `${name} is busy`,
      timedOut: `${name} timed out`,
      exited: `${name} worker exited`,
      stopped: `${name} stopped`,
      ...texts,
    };
  }

  run(request: Request): Promise<Value> {
    if (this.#queue.length >= this.#options.maxQueued) return Promise.reject(new Error(this.#texts.busy));
    return new Promise((resolve, reject) => {
      this.#queue.push({ request, resolve, reject });
      this.#dispatch();
    });
  }

  /** Ends the worker; whoever waits for an answer gets a failure. */
  stop(): void {
    this.#stop(new Error(this.#texts.stopped));
  }

  #dispatch(): void {
    if (this.#active) return;
    clearTimeout(this.#idle);
    const job = this.#queue.shift();
    if (!job) {
      if (this.#worker) this.#idle = setTimeout(() => this.#stop(), this.#options.idleMs).unref();
      return;
    }
    this.#active = job;
    try {
      const worker = (this.#worker ??= this.#start());
      this.#deadline = setTimeout(() => this.#stop(new Error(this.#texts.timedOut)), this.#options.deadlineMs).unref();
      worker.postMessage(job.request);
    } catch (error) {
      this.#stop(asError(error));
    }
  }

  #start(): Worker {
    const worker = new Worker(this.#script, { resourceLimits: { maxOldGenerationSizeMb: this.#options.heapMb } });
    const whileCurrent = (act: () => void) => {
      if (worker === this.#worker) act();
    };
    worker.on('message', (answer: WorkerAnswer<Value>) => whileCurrent(() => this.#settle(answer)));
    worker.on('error', (error) => whileCurrent(() => this.#stop(asError(error))));
    worker.on('exit', () => whileCurrent(() => this.#stop(new Error(this.#texts.exited))));
    worker.unref();
    return worker;
  }

  #settle(answer: WorkerAnswer<Value>): void {
    const job = this.#active;
    if (!job) return;
    clearTimeout(this.#deadline);
    this.#active = undefined;
    if ('error' in answer) job.reject(new Error(answer.error));
    else job.resolve(answer.value);
    this.#dispatch();
  }

  /** With a failure, every job that waits on this worker fails with it; the next job starts a fresh one. */
  #stop(failure?: Error): void {
    clearTimeout(this.#deadline);
    clearTimeout(this.#idle);
    const worker = this.#worker;
    this.#worker = undefined;
    const jobs = failure ? [this.#active, ...this.#queue.splice(0)] : [];
    this.#active = undefined;
    for (const job of jobs) job?.reject(failure ?? new Error(this.#texts.stopped));
    void worker?.terminate();
  }
}

interface RunWorkerOptions {
  deadlineMs: number;
  /** What is said when it passes. */
  timedOut?: string;
  /** What is said when the thread ends without an answer. */
  exited?: string;
  heapMb?: number;
  signal?: AbortSignal;
}

/** Runs one job on a thread of its own, which gets the input as `workerData` and answers with one message. */
export async function runWorker<Value>(
  script: URL,
  input: unknown,
  {
    deadlineMs,
    timedOut = 'The background job took too long and was stopped',
    exited = 'The background job ended without an answer',
    heapMb = 128,
    signal,
  }: RunWorkerOptions,
): Promise<Value> {
  signal?.throwIfAborted();
  const worker = trackQuitWorker(
    new Worker(script, { workerData: input, resourceLimits: { maxOldGenerationSizeMb: heapMb } }),
  );
  const { promise, resolve, reject } = Promise.withResolvers<Value>();
  const deadline = setTimeout(() => reject(new Error(timedOut)), deadlineMs);
  const cancel = () => reject(asError(signal?.reason));
  signal?.addEventListener('abort', cancel, { once: true });
  worker.on('message', (answer: WorkerAnswer<Value>) =>
    'error' in answer ? reject(new Error(answer.error)) : resolve(answer.value),
  );
  worker.on('error', reject);
  worker.on('exit', () => reject(new Error(exited)));
  try {
    return await promise;
  } finally {
    clearTimeout(deadline);
    signal?.removeEventListener('abort', cancel);
    await worker.terminate();
  }
}

function asError(error: unknown): Error {
  return error instanceof Error ? error : new Error(String(error));
}
