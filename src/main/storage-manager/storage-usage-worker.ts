import { parentPort } from 'node:worker_threads';
import { answerStorageRequest, type StorageRequest } from './storage-requests.ts';

parentPort?.on('message', (request: StorageRequest) => {
  answerStorageRequest(request).then(
    (value) => parentPort?.postMessage({ value }),
    (error: unknown) => parentPort?.postMessage({ error: error instanceof Error ? error.message : String(error) }),
  );
});
