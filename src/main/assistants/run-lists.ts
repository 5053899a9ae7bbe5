/*
 * Reads the stored missed, skipped and background runs, passes each list through the filter for
 * archived threads, and either returns it or broadcasts it to the windows. The announce methods
 * use the same readers as direct callers, so both get equally filtered lists. Each broadcast
 * carries a whole list read anew, not a change to an earlier one.
 */
import type { BackgroundRun, MissedRun, SkippedAssistantRun } from '../../lib/types/assistant.ts';
import { Logger } from '../base/logger.ts';
import type { Core } from '../core/core.ts';
import { filterArchivedThreadRecords } from '../database/archive-visibility.ts';
import type { AssistantSkipStore } from './scheduler/assistant-skip-store.ts';
import type { BackgroundRunLedger } from './scheduler/background-run-ledger.ts';
import type { MissedRunStore } from './scheduler/missed-run-store.ts';

interface RunListSources {
  core: Pick<Core, 'database' | 'broadcast'>;
  missedRuns: MissedRunStore;
  skippedRuns: AssistantSkipStore;
  ledger: BackgroundRunLedger;
}

/** What pages see of the stored runs: nothing of archived threads and assistants. */
export class RunLists {
  readonly #with: RunListSources;

  constructor(sources: RunListSources) {
    this.#with = sources;
  }

  missed(): Promise<MissedRun[]> {
    const { core, missedRuns } = this.#with;
    return filterArchivedThreadRecords(core.database, missedRuns.listPending(), ({ threadId }) => [threadId]);
  }

  skipped(): Promise<SkippedAssistantRun[]> {
    const { core, skippedRuns } = this.#with;
    // The task id serves as the thread id here: the filter looks up whatever ids this callback
    // returns.
    return filterArchivedThreadRecords(core.database, skippedRuns.list(), ({ taskId }) => [taskId]);
  }

  async background(): Promise<BackgroundRun[]> {
    const { core, ledger } = this.#with;
    // A background run involves two threads, its task and the thread it ran in, so both ids go to
    // the filter.
    return filterArchivedThreadRecords(core.database, await ledger.list(), (run) => [run.taskId, run.runThreadId]);
  }

  /** Tells every window. Never rejects. */
  async announcePlanned(): Promise<void> {
    try {
      // Both lists are read before anything is sent, so a failure in either one means neither is
      // broadcast.
      const [missed, skipped] = await Promise.all([this.missed(), this.skipped()]);
      this.#with.core.broadcast('assistant:missedRunsChanged', missed);
      this.#with.core.broadcast('assistant:skippedAssistantRunsChanged', skipped);
    } catch (error) {
      Logger.error('The windows could not be told of planned runs', error);
    }
  }

  /** Tells every window. Never rejects. */
  async announceBackground(): Promise<void> {
    try {
      this.#with.core.broadcast('assistant:backgroundRunsChanged', await this.background());
    } catch (error) {
      Logger.error('The windows could not be told of background runs', error);
    }
  }
}
