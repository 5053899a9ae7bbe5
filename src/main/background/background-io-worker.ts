/*
 * Runs each job that is posted to this worker and answers with its value, moving its buffers, or
 * with its error as text.
 */
import { parentPort } from 'node:worker_threads';
import { errorText } from '../../lib/error-text.ts';
import type { BackgroundRequest } from '../system/background-io.ts';
import { movedBuffers, runBackgroundJob } from './background-jobs.ts';

parentPort?.on('message', (request: BackgroundRequest) => {
  runBackgroundJob(request).then(
    (value) => parentPort?.postMessage({ value }, movedBuffers(value)),
    (error: unknown) => parentPort?.postMessage({ error: errorText(error) }),
  );
});
