import { availableParallelism } from 'node:os';
import { entryUrl } from '../entry-url.ts';
import { WorkerLane } from '../base/worker-lane.ts';
import type { Capture } from './file-capture.ts';
import { readStatuses, STATUS_FIELDS } from './file-status.ts';

export type FileScanRequest =
  /** The paths come along only with the first request for their list. */
  | { kind: 'statuses'; root: string; list: number; paths?: string; into: Float64Array }
  | ({ kind: 'capture'; root: string; paths: string; maxBytes: number } & CaptureTarget);

/** The folder of the blobs, and whether the small ones of a batch lie together. */
export interface CaptureTarget {
  blobs: string;
  together: boolean;
}

/** So many files are looked at faster than a message to another thread takes. */
const FEW_FILES = 2_000;
const CAPTURE_BATCH = 500;
const DEADLINE_MS = 600_000;
const IDLE_MS = 60_000;
const THREADS = Math.max(1, Math.min(4, availableParallelism() - 1));

/** Looks at the files of large projects on several threads: almost all of that time is spent in the system. */
export class FileScanPool {
  readonly #lanes = Array.from(
    { length: THREADS },
    () =>
      new WorkerLane<FileScanRequest, unknown>(entryUrl('./git/file-scan-worker.ts'), {
        name: 'File scan',
        deadlineMs: DEADLINE_MS,
        idleMs: IDLE_MS,
        maxQueued: 100_000,
        heapMb: 512,
      }),
  );

  readonly #lists = new WeakMap<readonly string[], number>();
  #lastList = 0;

  async statuses(root: string, paths: readonly string[]): Promise<Float64Array> {
    if (paths.length <= FEW_FILES) return readStatuses(root, paths);
    const share = Math.ceil(paths.length / THREADS);
    const list = this.#lists.get(paths) ?? (this.#lastList += 1);
    this.#lists.set(paths, list);
    // Every thread writes its share into the same memory.
    const statuses = new Float64Array(
      new SharedArrayBuffer(paths.length * STATUS_FIELDS * Float64Array.BYTES_PER_ELEMENT),
    );
    await Promise.all(
      this.#lanes.map(async (lane, index) => {
        const [from, to] = [index * share, Math.min((index + 1) * share, paths.length)];
        const request = {
          kind: 'statuses',
          root,
          list,
          into: statuses.subarray(from * STATUS_FIELDS, to * STATUS_FIELDS),
        } as const;
        const isKnown = await lane.run(request);
        if (isKnown !== true) await lane.run({ ...request, paths: paths.slice(from, to).join('\0') });
      }),
    );
    return statuses;
  }

  async capture(
    root: string,
    paths: readonly string[],
    maxBytes: number,
    target: CaptureTarget,
    signal?: AbortSignal,
  ): Promise<Capture[]> {
    const answers: Capture[][] = [];
    await Promise.all(
      this.#lanes.map(async (lane, first) => {
        for (let at = first; at * CAPTURE_BATCH < paths.length; at += THREADS) {
          signal?.throwIfAborted();
          const batch = paths.slice(at * CAPTURE_BATCH, (at + 1) * CAPTURE_BATCH).join('\0');
          const answer = await lane.run({ kind: 'capture', root, paths: batch, maxBytes, ...target });
          answers[at] = answer as Capture[];
        }
      }),
    );
    return answers.flat();
  }
}
