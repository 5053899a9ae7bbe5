/*
 * Answers requests for statuses and captures on a worker thread, with one message for each.
 * Statuses are written into the memory that came along, and the answer only says whether the list
 * was known; if not, the pool asks again with the paths. An error goes back as text.
 */
import { parentPort } from 'node:worker_threads';
import { errorText } from '../../lib/error-text.ts';
import { captureBatch, keepBlob } from './checkpoint-blob-store.ts';
import { captureFiles } from './file-capture.ts';
import type { FileScanRequest } from './file-scan-pool.ts';
import { readStatuses } from './file-status.ts';

/** The lists that were looked at last: a project's is most often the same again. */
const lists = new Map<number, readonly string[]>();
const MAX_LISTS = 4;

function listOf({ list, paths }: { list: number; paths?: string }): readonly string[] | undefined {
  const known = paths === undefined ? lists.get(list) : paths.split('\0');
  // A map keeps the order of insertion, so taking the list out and putting it back makes it the
  // newest.
  lists.delete(list);
  if (known) lists.set(list, known);
  // Of 5 lists, 5 - 4 = 1 goes; of 3, none. `Math.min` keeps the count from falling below zero, at
  // which `take` would throw.
  for (const oldest of lists.keys().take(lists.size - Math.min(lists.size, MAX_LISTS))) lists.delete(oldest);
  return known;
}

parentPort?.on('message', (request: FileScanRequest) => {
  const { kind, root } = request;
  try {
    if (kind === 'statuses') {
      const paths = listOf(request);
      if (paths) readStatuses(root, paths, request.into);
      parentPort?.postMessage({ value: paths !== undefined });
    } else {
      const { blobs, maxBytes, together } = request;
      const paths = request.paths.split('\0');
      parentPort?.postMessage({
        value: together
          ? captureBatch(blobs, root, paths, maxBytes)
          : captureFiles(root, paths, maxBytes, (hash, content) => keepBlob(blobs, hash, content)),
      });
    }
  } catch (error) {
    parentPort?.postMessage({ error: errorText(error) });
  }
});
