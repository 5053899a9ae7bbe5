/*
 * Hands checkpoint operations to a single worker thread and turns its messages back into promises.
 * A request's resolvers wait in a map under a running number, and the answer with the same number
 * settles them; if the thread fails, all that wait are rejected. The thread is referenced while an
 * operation outside upkeep waits, so such an operation holds the process open and upkeep alone
 * does not.
 */
import { Worker } from 'node:worker_threads';
import { entryUrl } from '../entry-url.ts';
import type { Log } from '../base/logger.ts';
import type {
  CheckpointMessage,
  CheckpointOperation,
  CheckpointRequest,
  CheckpointWorkerData,
} from './checkpoint-operations.ts';

/** What nobody has to wait for when the app ends. */
const UPKEEP: ReadonlySet<CheckpointOperation> = new Set([
  'maintainOnLaunch',
  'pruneUnusedBlobs',
  'prepareTurn',
  'repositoryState',
  'takingStock',
  'forgetProject',
]);

/** Runs the operations on checkpoints on a thread of their own, which begins with the first one. */
export class CheckpointThread {
  readonly #databasePath: string;
  readonly #log: Log;
  readonly #waiting = new Map<number, PromiseWithResolvers<unknown> & { isUpkeep: boolean }>();
  #worker: Worker | undefined;
  #lastId = 0;

  constructor(databasePath: string, log: Log) {
    this.#databasePath = databasePath;
    this.#log = log;
  }

  run(request: Omit<CheckpointRequest, 'id'>): Promise<unknown> {
    const worker = (this.#worker ??= this.#start());
    const answer = {
      ...Promise.withResolvers<unknown>(),
      isUpkeep: UPKEEP.has(request.operation),
    };
    this.#lastId += 1;
    this.#waiting.set(this.#lastId, answer);
    // The process must not end before a turn is written.
    if (!answer.isUpkeep) worker.ref();
    worker.postMessage({ id: this.#lastId, ...request });
    return answer.promise;
  }

  /** Waits for what is still being done, save for upkeep: the next start goes on with it. */
  async dispose(): Promise<void> {
    if (!this.#worker) return;
    await Promise.allSettled(
      this.#waiting
        .values()
        .filter(({ isUpkeep }) => !isUpkeep)
        .map(({ promise }) => promise),
    );
    // Flush does not count as upkeep, so it keeps the thread referenced until it is answered. A
    // failed flush must not stop the shutdown.
    await this.run({ operation: 'flush', args: [] }).catch(() => undefined);
    const worker = this.#worker;
    // Cleared before the thread is ended, so that the exit event no longer matches the current
    // thread and #fail returns without logging or rejecting.
    this.#worker = undefined;
    await worker.terminate();
  }

  #start(): Worker {
    const workerData: CheckpointWorkerData = { databasePath: this.#databasePath };
    const worker = new Worker(entryUrl('./checkpoints/checkpoint-worker.ts'), {
      workerData,
      name: 'checkpoints',
    });
    worker.on('message', (message: CheckpointMessage) => this.#receive(message));
    worker.on('error', (error: unknown) => this.#fail(worker, error));
    worker.unref();
    worker.on('exit', () => this.#fail(worker, new Error('The thread that keeps the changes of turns has ended')));
    return worker;
  }

  #receive(message: CheckpointMessage): void {
    if ('log' in message) return this.#log[message.log](...message.args);
    const answer = this.#waiting.get(message.id);
    this.#waiting.delete(message.id);
    // An empty map passes this test too, so the last answer releases the process. Log messages
    // have returned above and change nothing here.
    if (this.#waiting.values().every(({ isUpkeep }) => isUpkeep)) this.#worker?.unref();
    if ('error' in message) answer?.reject(Object.assign(new Error(message.error), { errcode: message.errcode }));
    else answer?.resolve(message.value);
  }

  /** The next operation starts a new thread. */
  #fail(worker: Worker, error: unknown): void {
    // A crash raises both error and exit. The second finds no current thread, or a newer one whose
    // requests it must leave alone.
    if (worker !== this.#worker) return;
    this.#worker = undefined;
    const waiting = [...this.#waiting.values()];
    this.#waiting.clear();
    if (waiting.length > 0) this.#log.error('The thread that keeps the changes of turns failed', error);
    for (const answer of waiting) answer.reject(error instanceof Error ? error : new Error(String(error)));
  }
}
