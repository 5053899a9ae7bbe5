/*
 * Builds a copy on a worker thread, posting progress and then one last message: the result, or the
 * error as text. On the main thread it does nothing.
 */
import { parentPort, workerData } from 'node:worker_threads';
import { errorText } from '../../../lib/error-text.ts';
import { buildExtensionCopy, type ExtensionPrepareRequest } from './build-copy.ts';

if (parentPort) {
  const port = parentPort;
  try {
    const result = await buildExtensionCopy(workerData as ExtensionPrepareRequest, (progress) =>
      port.postMessage({ type: 'progress', ...progress }),
    );
    port.postMessage({ type: 'result', result });
  } catch (error) {
    port.postMessage({ type: 'error', message: errorText(error) });
  }
}
