import { parentPort } from 'node:worker_threads';
import { withTimeout } from '../../lib/async/timing.ts';
import { errorText } from '../../lib/error-text.ts';
import { ProjectFileIndex } from './project-file-index.ts';
import type { IndexAnswer, IndexRequest } from './project-file-index-service.ts';

/** Before whoever asked gives this thread up: on a busy machine a large project would be listed from the start with every search, and never found. */
const SEARCH_MS = 9_000;

const index = new ProjectFileIndex((changed, directories) => post({ changed, directories }));

parentPort?.on('message', ({ id, request }: { id: number; request: IndexRequest }) => {
  serve(request).then(
    (entries) => post({ id, ...(entries && { entries }) }),
    (error: unknown) => post({ id, error: errorText(error) }),
  );
});

async function serve(request: IndexRequest) {
  const { projectId } = request;
  switch (request.kind) {
    case 'search': {
      const found = index.search(projectId, request.root, request.query, request.category, request.projectName);
      return withTimeout(found, SEARCH_MS, 'Project file search timed out');
    }
    // Answered at once: a list that takes long must not look like a thread that hangs.
    case 'prewarm':
      return index.prewarm(projectId, request.root);
    case 'invalidate':
      return index.invalidate(projectId);
    case 'dispose':
      return index.dispose(projectId);
  }
}

function post(answer: IndexAnswer): void {
  parentPort?.postMessage(answer);
}
