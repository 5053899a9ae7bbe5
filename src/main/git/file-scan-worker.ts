import { parentPort } from 'node:worker_threads';
import { keepBlob } from '../storage/checkpoint/checkpoint-blob-store.ts';
import { captureFiles } from './file-capture.ts';
import type { FileScanRequest } from './file-scan-pool.ts';
import { readStatuses } from './file-status.ts';

parentPort?.on('message', (request: FileScanRequest) => {
  const { kind, root } = request;
  const paths = request.paths === '' ? [] : request.paths.split('\0');
  try {
    if (kind === 'statuses') {
      const value = readStatuses(root, paths);
      parentPort?.postMessage({ value }, [value.buffer]);
    } else {
      parentPort?.postMessage({ value: captureFiles(root, paths, request.maxBytes, (hash, content) => keepBlob(request.blobs, hash, content)) });
    }
  } catch (error) {
    parentPort?.postMessage({ error: error instanceof Error ? error.message : String(error) });
  }
});
