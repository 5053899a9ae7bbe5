import { setImmediate as nextTurn } from 'node:timers/promises';
import { errorText } from '../../lib/error-text.ts';
import type { Log } from '../base/logger.ts';
import { Logger } from '../base/logger.ts';
import type { DeletionNotes } from '../threads/deletion-notes.ts';

export interface ProjectDeletionJob {
  projectId: string;
  /** The user also asked to erase the project's folder. */
  deleteFolder?: boolean;
  /** Confirms that its work trees may go, too. */
  worktrees?: string | undefined;
}

/** Deletes one project at a time, in the order asked. */
export class ProjectDeletionQueue {
  readonly #run: (job: ProjectDeletionJob) => Promise<void>;
  readonly #notes: DeletionNotes | undefined;
  readonly #log: Log;
  readonly #inFlight = new Map<string, Promise<void>>();
  #tail: Promise<void> = Promise.resolve();

  constructor(run: (job: ProjectDeletionJob) => Promise<void>, notes?: DeletionNotes, log: Log = Logger) {
    this.#run = run;
    this.#notes = notes;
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
    const deletion = { kind: 'project', id: job.projectId, deleteFolder: job.deleteFolder === true } as const;
    // Also while another project is being deleted.
    const noted = this.#notes?.write(deletion);
    const settled = Promise.all([this.#tail, noted])
      .then(() => nextTurn())
      .then(() => this.#run(job))
      .then(
        () => this.#notes?.remove(deletion),
        async (error: unknown) => {
          await this.#notes?.giveUp(deletion);
          throw error;
        },
      )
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
