import { runWorker } from '../../base/worker-lane.ts';
import { entryUrl } from '../../entry-url.ts';
import type { VideoEvidenceSnapshot } from './digest-files.ts';

const LIMITS = {
  deadlineMs: 30_000,
  timedOut: 'Composition evidence timed out',
  exited: 'Composition evidence worker stopped',
};

/** A composition's folder, or one file. */
export type EvidenceSource = string | { file: string };

/** What a critique of a composition is bound to. */
export function snapshotVideoSource(folder: string, signal: AbortSignal): Promise<VideoEvidenceSnapshot> {
  return digest(folder, signal);
}

/** The same of a film that was made from one. */
export function digestVideoOutput(file: string, signal: AbortSignal): Promise<VideoEvidenceSnapshot> {
  return digest({ file }, signal);
}

async function digest(source: EvidenceSource, signal: AbortSignal): Promise<VideoEvidenceSnapshot> {
  signal.throwIfAborted();
  try {
    return await runWorker(entryUrl('./video/evidence/video-evidence-worker.ts'), source, { ...LIMITS, signal });
  } catch (error) {
    throw signal.aborted ? new Error('Composition evidence cancelled', { cause: error }) : error;
  }
}
