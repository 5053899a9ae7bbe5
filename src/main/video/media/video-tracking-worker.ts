import { parentPort, workerData } from 'node:worker_threads';
import { errorText } from '../../../lib/error-text.ts';
import { trackMotion, type VideoTrackingRequest, type VideoTrackingResult } from './track-motion.ts';

/** What the worker tells whoever started it with a `VideoTrackingRequest`. The last one is a result or an error. */
export type VideoTrackingMessage =
  | { type: 'progress'; progress: number; stage: string }
  | { type: 'result'; files: string[]; result: VideoTrackingResult }
  | { type: 'error'; message: string };

const say = (message: VideoTrackingMessage): void => parentPort?.postMessage(message);

// Whatever it is told means that it shall stop.
const cancelled = new AbortController();
parentPort?.once('message', () => cancelled.abort(new Error('Video job cancelled')));

trackMotion(workerData as VideoTrackingRequest, cancelled.signal, (progress) =>
  say({ type: 'progress', progress, stage: 'Tracking selected region' }),
)
  .then(
    (answer) => say({ type: 'result', ...answer }),
    (error: unknown) => say({ type: 'error', message: errorText(error) }),
  )
  .finally(() => parentPort?.close());
