import { runWorker } from '../../base/worker-lane.ts';
import { entryUrl } from '../../entry-url.ts';
import type { VideoEvidenceSnapshot } from './digest-files.ts';

const LIMITS = {
  deadlineMs: 30_000,
  timedOut: 'Composition evidence timed out',
  exited: 'Composition evidence worker stopped',
};

/** What a critique of a composition is bound to. */
export async function snapshotVideoSource(folder: string, signal: AbortSignal): Promise<VideoEvidenceSnapshot> {
  signal.throwIfAborted();
  try {
    return await runWorker(entryUrl('./video/evidence/video-evidence-worker.ts'), folder, { ...LIMITS, signal });
  } catch (error) {
    throw signal.aborted ? new Error('Composition evidence cancelled', { cause: error }) : error;
  }
}
