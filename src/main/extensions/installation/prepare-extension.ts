/*
 * Runs the preparation of an extension in a worker thread and turns its messages into one promise.
 * Progress goes to the caller as it comes; a result, a reported error, a crash, an exit or the
 * deadline settles the promise, and the first of these wins. In each case the thread is terminated
 * before the caller hears the outcome.
 */
import { Worker } from 'node:worker_threads';
import { trackQuitWorker } from '../../base/quit-workers.ts';
import { entryUrl } from '../../entry-url.ts';
import type { ExtensionPrepareRequest, PreparedExtensionSource, PrepareProgress } from './build-copy.ts';

const PREPARE_TIMEOUT_MS = 300_000;

type Message =
  | ({ type: 'progress' } & PrepareProgress)
  | { type: 'result'; result: PreparedExtensionSource }
  | { type: 'error'; message: string };

/** Builds an extension's copy on a thread of its own. */
export async function prepareExtensionSource(
  request: ExtensionPrepareRequest,
  onProgress: (progress: PrepareProgress) => void = () => {},
  timeoutMs = PREPARE_TIMEOUT_MS,
): Promise<PreparedExtensionSource> {
  const { promise, resolve, reject } = Promise.withResolvers<PreparedExtensionSource>();
  const worker = trackQuitWorker(
    new Worker(entryUrl('./extensions/installation/extension-install-worker.ts'), {
      name: 'reroruv-extension-install',
      workerData: request,
    }),
  );
  const deadline = setTimeout(
    () => reject(new Error('The extension took too long to prepare and was abandoned')),
    timeoutMs,
  );
  worker.on('message', (message: Message) => {
    if (message.type === 'progress') onProgress(message);
    else if (message.type === 'result') resolve(message.result);
    else reject(new Error(message.message));
  });
  worker.on('error', reject);
  // An exit before a result is a failure even with code 0. After a result this changes nothing,
  // since a promise settles once.
  worker.on('exit', (code) => reject(new Error(`The installer stopped unexpectedly (exit ${code})`)));
  try {
    return await promise;
  } finally {
    clearTimeout(deadline);
    await worker.terminate();
  }
}
