import { runWorker } from '../base/worker-lane.ts';
import { entryUrl } from '../entry-url.ts';
import type { ExportRequest } from './export/export-files.ts';
import type { DesignFileReview } from './review/review-design-file.ts';
import type { MotionTarget } from './review/motion-target.ts';

/** Work on the texts of designs, whose length and shape nobody vouches for. */
export interface DesignJobs {
  /** The path of a screen. */
  review: { input: string; answer: DesignFileReview };
  motionTarget: { input: { source: string; id: string }; answer: MotionTarget };
  /** Answers the names of the files that it wrote. */
  export: { input: ExportRequest; answer: string[] };
}

const LIMITS: Record<keyof DesignJobs, { deadlineMs: number; timedOut: string; heapMb: number }> = {
  review: { deadlineMs: 20_000, timedOut: 'The review of this screen took too long', heapMb: 128 },
  motionTarget: { deadlineMs: 10_000, timedOut: 'The element took too long to find', heapMb: 128 },
  export: { deadlineMs: 120_000, timedOut: 'Design export timed out', heapMb: 512 },
};

/** On a thread of its own, which ends with it. */
export function runDesignJob<Name extends keyof DesignJobs>(
  job: Name,
  input: DesignJobs[Name]['input'],
): Promise<DesignJobs[Name]['answer']> {
  return runWorker(entryUrl('./design/design-jobs-worker.ts'), { job, input }, LIMITS[job]);
}
