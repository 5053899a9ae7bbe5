/*
 * Settles through rows of workflow_owners, found by project and coordinator thread, which process
 * drives a workflow. One claim takes the row whoever holds it, the other only from an owner that
 * is no longer alive, and a release removes only this process's own row. No owner is kept in
 * memory, so a call sees what other processes have written since. Database errors are logged and
 * become a fallback value, which callers cannot tell from a real null or false.
 */
import type { Database } from '../../../database/database.ts';
import { Logger } from '../../../base/logger.ts';
import type { Log } from '../../../base/logger.ts';
import type { WorkflowOwners } from '../engine-services.ts';

export interface WorkflowOwnershipOptions {
  /** Whether a process id is one of the app's running instances. */
  isRunOwnerAlive: (pid: number) => boolean;
  logger?: Log;
}

/** The record of which instance drives a coordinated workflow, in the database they share. Never throws. */
export class WorkflowOwnershipService implements WorkflowOwners {
  readonly #database: Pick<Database, 'prepare'>;
  readonly #isRunOwnerAlive: (pid: number) => boolean;
  readonly #logger: Log;

  constructor(database: Pick<Database, 'prepare'>, { isRunOwnerAlive, logger = Logger }: WorkflowOwnershipOptions) {
    this.#database = database;
    this.#isRunOwnerAlive = isRunOwnerAlive;
    this.#logger = logger;
  }

  ownerPid(projectId: string, coordinatorThreadId: string): number | null {
    return this.#attempt('Workflow ownership could not be read:', null, () =>
      this.#readOwner(projectId, coordinatorThreadId),
    );
  }

  /**
   * Takes the workflow even from a living owner; callers that must respect one use
   * claimIfOwnerGone.
   */
  claim(projectId: string, coordinatorThreadId: string): void {
    this.#attempt('Workflow ownership could not be recorded:', undefined, () => {
      // A row that is already this process's is left as it is, so updated_at keeps the time of the
      // earlier claim.
      if (this.#readOwner(projectId, coordinatorThreadId) === process.pid) return;
      this.#database
        .prepare(
          `INSERT OR REPLACE INTO workflow_owners (project_id, coordinator_thread_id, owner_pid, updated_at) VALUES (?, ?, ?, ?)`,
        )
        .run(projectId, coordinatorThreadId, process.pid, Date.now());
    });
  }

  claimIfOwnerGone(projectId: string, coordinatorThreadId: string): boolean {
    return this.#attempt('Workflow ownership claim failed:', false, () => {
      // The UPDATE below compares against this value again. It uses IS because the value may be
      // null, which = would not match.
      const observed = this.#readOwner(projectId, coordinatorThreadId);
      if (observed === process.pid) return true;
      if (observed !== null && this.#isRunOwnerAlive(observed)) return false;
      // Of two instances that saw the same owner, only one finds the row as it saw it.
      const taken = this.#database
        .prepare(
          `UPDATE workflow_owners SET owner_pid = ?, updated_at = ? WHERE project_id = ? AND coordinator_thread_id = ? AND owner_pid IS ?`,
        )
        .run(process.pid, Date.now(), projectId, coordinatorThreadId, observed);
      // No change means that there was no row or that it has changed since the look. The insert
      // tells them apart: it adds a missing row and ignores one that someone else wrote.
      if (Number(taken.changes) === 1) return true;
      const added = this.#database
        .prepare(
          `INSERT OR IGNORE INTO workflow_owners (project_id, coordinator_thread_id, owner_pid, updated_at) VALUES (?, ?, ?, ?)`,
        )
        .run(projectId, coordinatorThreadId, process.pid, Date.now());
      return Number(added.changes) === 1;
    });
  }

  /** Another process's ownership stays. */
  release(projectId: string, coordinatorThreadId: string): void {
    this.#attempt('Workflow ownership release failed:', undefined, () => {
      this.#database
        .prepare(`DELETE FROM workflow_owners WHERE project_id = ? AND coordinator_thread_id = ? AND owner_pid = ?`)
        .run(projectId, coordinatorThreadId, process.pid);
    });
  }

  #readOwner(projectId: string, coordinatorThreadId: string): number | null {
    const row = this.#database
      .prepare(`SELECT owner_pid FROM workflow_owners WHERE project_id = ? AND coordinator_thread_id = ?`)
      .get(projectId, coordinatorThreadId);
    // A missing row gives NaN, which is no integer. NULL becomes 0, and that counts as no owner
    // too.
    const owner = Number(row?.['owner_pid']);
    return Number.isInteger(owner) && owner > 0 ? owner : null;
  }

  /**
   * The work must be synchronous: a promise that rejects later would slip past this catch.
   */
  #attempt<T>(failure: string, otherwise: T, work: () => T): T {
    try {
      return work();
    } catch (error) {
      this.#logger.dev(failure, error);
      return otherwise;
    }
  }
}
