/*
 * Starts a worker thread for a known kind of job and turns its messages into one promise. Progress
 * goes straight to the caller's update, while a result, an error message, a thrown error or an
 * early exit settles the promise, and the first of these wins. An abort asks the worker to stop
 * and leaves it a short time to answer. However the job ends, the worker is terminated before the
 * function returns, and its output is deleted unless the job succeeded.
 */
import { rm } from 'node:fs/promises';
import { relative } from 'node:path';
import { Worker } from 'node:worker_threads';
import { toPosixPath } from '../../../lib/path-text.ts';
import type { VideoJobRecord } from '../../../lib/types/video.ts';
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import { trackQuitWorker } from '../../base/quit-workers.ts';
import { entryUrl } from '../../entry-url.ts';
import type { VideoJobContext } from '../media/inspect-video.ts';

const CANCEL_GRACE_MS = 2_000;
const WORKERS: Readonly<Record<string, string>> = { track: './video/media/video-tracking-worker.ts' };

/** Runs one of the studio's workers as a job. A worker that fails leaves no output behind. */
export async function videoWorkerJob(
  kind: string,
  root: string,
  workerData: UnknownRecord,
  { signal, update }: VideoJobContext,
): Promise<Required<Pick<VideoJobRecord, 'files' | 'result'>>> {
  signal.throwIfAborted();
  const entry = Object.hasOwn(WORKERS, kind) ? WORKERS[kind] : undefined;
  if (entry === undefined) throw new Error(`Unsupported video worker: ${kind}`);
  const worker = trackQuitWorker(new Worker(entryUrl(entry), { name: `reroruv-video-${kind}`, workerData }));
  const answer = Promise.withResolvers<Required<Pick<VideoJobRecord, 'files' | 'result'>>>();
  worker.on('message', (message: unknown) => {
    if (!isRecord(message)) return;
    const { type, progress, stage, files, result } = message;
    if (type === 'progress')
      update(typeof progress === 'number' ? progress : 0, typeof stage === 'string' ? stage : 'Processing');
    else if (type === 'error') {
      const said = message['message'];
      answer.reject(new Error(typeof said === 'string' && said !== '' ? said : 'Video worker failed'));
    } else if (type === 'result') {
      const paths = Array.isArray(files) ? files.map((file) => toPosixPath(relative(root, String(file)))) : [];
      answer.resolve({ files: paths, result });
    }
  });
  worker.once('error', answer.reject);
  // Without this, a worker that ends silently would leave the job waiting forever. An exit after a
  // result changes nothing, as the promise is already settled.
  worker.once('exit', () => answer.reject(new Error('Tracking worker stopped before returning a result')));
  let grace: NodeJS.Timeout | undefined;
  const cancel = (): void => {
    worker.postMessage('cancel');
    grace = setTimeout(() => answer.reject(new Error('Video worker cancelled')), CANCEL_GRACE_MS);
  };
  signal.addEventListener('abort', cancel, { once: true });
  let isDone = false;
  try {
    const done = await answer.promise;
    // A result that comes in after an abort still counts as cancelled: this throws while isDone is
    // false, so the output is removed.
    signal.throwIfAborted();
    isDone = true;
    return done;
  } finally {
    clearTimeout(grace);
    signal.removeEventListener('abort', cancel);
    // Awaited before the removal, so that the worker can no longer write to what is being deleted.
    await worker.terminate();
    const { output } = workerData;
    if (!isDone && typeof output === 'string') await rm(output, { recursive: true, force: true });
  }
}
