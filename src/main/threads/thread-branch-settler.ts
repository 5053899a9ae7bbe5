import { SingleFlight } from '../../lib/async/single-flight.ts';
import { errorText } from '../../lib/error-text.ts';
import type { Thread } from '../../lib/types/thread.ts';
import type { Log } from '../base/logger.ts';

export interface ThreadBranchDependencies {
  /** The branch checked out in a folder; nothing when there is none. */
  getCurrentBranch(directory: string): Promise<string | null | undefined>;
  setBranch(projectId: string, threadId: string, branch: string, expectedWorkingDirectory: string): Promise<Thread>;
  log: Log;
}

/** Finds the git branch of threads that don't know theirs yet, without making anybody wait. */
export class ThreadBranchSettler {
  readonly #deps: ThreadBranchDependencies;
  readonly #pending = new Set<string>();
  /** Threads of one folder share a lookup. */
  readonly #lookups = new SingleFlight<string | null | undefined>();

  constructor(deps: ThreadBranchDependencies) {
    this.#deps = deps;
  }

  /** Every later read of the thread tries again until the branch is known. */
  settle(thread: Thread): void {
    const directory = thread.workingDirectory.trim();
    if (thread.branch || directory === '') return;
    const key = `${thread.projectId}:${thread.id}:${directory}`;
    if (this.#pending.has(key)) return;
    this.#pending.add(key);
    void this.#resolve(thread, directory).finally(() => this.#pending.delete(key));
  }

  async #resolve(thread: Thread, directory: string): Promise<void> {
    try {
      const branch = await this.#lookups.run(directory, () => this.#deps.getCurrentBranch(directory));
      if (branch) await this.#deps.setBranch(thread.projectId, thread.id, branch, thread.workingDirectory);
    } catch (error) {
      this.#deps.log.error('Thread branch settle failed', {
        threadId: thread.id,
        error: errorText(error),
      });
    }
  }
}
