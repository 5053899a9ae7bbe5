/*
 * Runs a single design job on a worker thread: the request arrives as `workerData`, `run` picks
 * the function by job name, and one message carries back either `value` or the `error` text.
 */
import { parentPort, workerData } from 'node:worker_threads';
import { errorText } from '../../lib/error-text.ts';
import type { DesignJobs } from './design-jobs.ts';
import { exportDesignFiles } from './export/export-files.ts';
import { locateMotionTarget } from './review/motion-target.ts';
import { reviewDesignFile } from './review/review-design-file.ts';

type Job = { [Name in keyof DesignJobs]: { job: Name; input: DesignJobs[Name]['input'] } }[keyof DesignJobs];

/**
 * Being async, it also turns a synchronous throw into a rejection, which the error handler below
 * reports.
 */
async function run(request: Job): Promise<unknown> {
  switch (request.job) {
    case 'review':
      return reviewDesignFile(request.input);
    case 'motionTarget':
      return locateMotionTarget(request.input);
    case 'export':
      return exportDesignFiles(request.input);
  }
}

run(workerData as Job).then(
  (value) => parentPort?.postMessage({ value }),
  (error: unknown) => parentPort?.postMessage({ error: errorText(error) }),
);
