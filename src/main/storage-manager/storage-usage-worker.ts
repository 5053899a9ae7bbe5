/*
 * Answers storage requests inside a worker thread: a resolved answer is posted back as `value`, a
 * rejection as `error` text.
 */
import { parentPort } from 'node:worker_threads';
import { errorText } from '../../lib/error-text.ts';
import { answerStorageRequest, type StorageRequest } from './storage-requests.ts';

parentPort?.on('message', (request: StorageRequest) => {
  answerStorageRequest(request).then(
    (value) => parentPort?.postMessage({ value }),
    (error: unknown) => parentPort?.postMessage({ error: errorText(error) }),
  );
});
