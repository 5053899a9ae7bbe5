import { setImmediate as nextTurn } from 'node:timers/promises';
import { errorText } from '../../lib/error-text.ts';
import type { Log } from '../base/logger.ts';
import { Logger } from '../base/logger.ts';

export interface ProjectDeletionJob {
  projectId: string;
  /** The user also asked to erase the project's folder. */
  deleteFolder?: boolean;
}

/** Deletes one project at a time, in the order asked. */
export class ProjectDeletionQueue {
  readonly #run: (job: ProjectDeletionJob) => Promise<void>;
  readonly #log: Log;
  readonly #inFlight = new Map<string, Promise<void>>();
  #tail: Promise<void> = Promise.resolve();

  constructor(run: (job: ProjectDeletionJob) => Promise<void>, log: Log = Logger) {
    this.#run = run;
    this.#log = log;
  }

  get isIdle(): boolean {
    return this.#inFlight.size === 0;
  }

  pendingIds(): string[] {
    return [...this.#inFlight.keys()];
  }

  /** Settles with the job. A project that is already being deleted is not deleted again. */
  enqueue(job: ProjectDeletionJob): Promise<void> {
    const running = this.#inFlight.get(job.projectId);
    if (running) return running;
    const settled = this.#tail
      .then(() => nextTurn())
      .then(() => this.#run(job))
      .finally(() => this.#inFlight.delete(job.projectId));
    this.#inFlight.set(job.projectId, settled);
    this.#tail = settled.catch((error: unknown) => {
      this.#log.error('Project deletion queue job failed', {
        projectId: job.projectId,
        error: errorText(error),
      });
    });
    return settled;
  }
}
