/*
 * Runs inside a worker thread and answers each request message with one reply, either `{ value }`
 * or `{ error }` holding only the failure's text.
 */
import { parentPort } from 'node:worker_threads';
import type { BackgroundRequest } from './background-io.ts';
import { runBackgroundJob } from './background-jobs.ts';

parentPort?.on('message', (request: BackgroundRequest) => {
  runBackgroundJob(request).then(
    (value) => parentPort?.postMessage({ value }),
    (error: unknown) => parentPort?.postMessage({ error: error instanceof Error ? error.message : String(error) }),
  );
});
