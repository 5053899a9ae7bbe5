/*
 * Carries out one background request by its kind and returns the value to be sent back.
 * runBackgroundJob picks the code, which most kinds import on demand, and an error there rejects
 * its promise, whereas removeTrees collects failures per path. movedBuffers then tells which
 * memory of the value can be handed over rather than copied.
 */
import { rm } from 'node:fs/promises';
import { errorText } from '../../lib/error-text.ts';
import { listDirectory } from '../editor/project-files/directory-listing.ts';
import type { BackgroundRequest, BackgroundValue, RemovedTrees } from '../system/background-io.ts';

/** Each kind's code is loaded on its first use, so that a worker carries only what it runs. */
export async function runBackgroundJob(request: BackgroundRequest): Promise<BackgroundValue> {
  switch (request.kind) {
    case 'list-directory':
      return listDirectory(request);
    case 'remove-trees':
      return removeTrees(request.paths, request.force);
    case 'credential-read': {
      const { readCredentialRows } = await import('../system/credential-rows.ts');
      return readCredentialRows(request.databasePath, request.values);
    }
    case 'credential-delete': {
      const { deleteCredentialRows } = await import('../system/credential-rows.ts');
      return deleteCredentialRows(request.databasePath, request.candidates);
    }
    case 'project-icon': {
      const { ProjectIconDiscovery } = await import('../workspaces/project-icon-discovery.ts');
      return new ProjectIconDiscovery().detectIcon(request.projectPath);
    }
    case 'dangling-references': {
      const { scanDanglingReferences } = await import('../git/engine/dangling-reference-scan.ts');
      return scanDanglingReferences(request.root, request.deletedPaths, request.files);
    }
    case 'prepare-icon': {
      const { prepareIcon } = await import('../workspaces/prepare-icon.ts');
      return prepareIcon(request.sourcePath);
    }
    case 'document': {
      const { readDocumentPreviewHtml, readDocumentText } = await import('../drivers/document-attachment-core.ts');
      return request.preview ? readDocumentPreviewHtml(request.attachment) : readDocumentText(request.attachment);
    }
    case 'turn-stream-tail': {
      const { fileTurnStreamSource, readTurnStreamTail } = await import('../threads/turn-stream-log.ts');
      // Both turn-stream kinds wrap the path in a source and pass on the request's size; this one
      // takes no start byte and no window end.
      return readTurnStreamTail(fileTurnStreamSource(request.path), request.size, request.windowStartTs);
    }
    case 'turn-stream-range': {
      const { fileTurnStreamSource, readTurnStreamLog } = await import('../threads/turn-stream-log.ts');
      return readTurnStreamLog(
        fileTurnStreamSource(request.path),
        request.fromByte,
        request.size,
        request.windowStartTs,
        request.windowEndTs,
      );
    }
    case 'index-read': {
      const { indexLoads } = await import('../search/index/index-loads.ts');
      return indexLoads.readPage(request.path, request.snapshot);
    }
    case 'index-encode': {
      const { encodeIndexPage } = await import('../search/index/thread-index-format.ts');
      return encodeIndexPage(request.records);
    }
    case 'index-rank': {
      const { rankIndexPage } = await import('../search/index/thread-index-format.ts');
      return rankIndexPage(request.records, request.query, request.limit);
    }
  }
}

/** The buffers that an answer moves to the main thread, where a copy would cost more. */
export function movedBuffers(value: BackgroundValue): ArrayBuffer[] {
  // The whole underlying buffer moves, and the worker's view of it is empty afterwards, so a job
  // must not hand out bytes that it still needs.
  if (value instanceof Uint8Array) return [value.buffer];
  // These checks come before the in operator, which throws on a primitive or null.
  if (typeof value !== 'object' || value === null || !('records' in value)) return [];
  // Gives one buffer for each window of each record. The vectors must not share a buffer, since
  // postMessage refuses a transfer list that names one twice.
  return value.records.flatMap(({ windows }) => windows.map(({ vector }) => vector.buffer));
}

/** One after the other: two large trees erased at once only slow each other down. */
async function removeTrees(paths: string[], force: boolean): Promise<RemovedTrees> {
  const result: RemovedTrees = { removed: [], failed: [] };
  for (const path of paths) {
    // Caught inside the loop, so one failing path does not stop the ones after it.
    try {
      // With force, a path that does not exist counts as removed; without it, it ends up in
      // failed. A busy entry is tried again after 200, 400 and 600 ms.
      await rm(path, { recursive: true, force, maxRetries: 3, retryDelay: 200 });
      result.removed.push(path);
    } catch (error) {
      result.failed.push({ path, error: errorText(error) });
    }
  }
  return result;
}
