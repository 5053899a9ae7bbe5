/*
 * Registers a group of page channels from the parts of the core, and connects changes of the
 * archive to whoever must follow them. One ArchiveChanges object is shared: the subscribers are
 * attached first, then the archive handlers get it.
 */
import { Logger } from '../base/logger.ts';
import type { Core } from '../core/core.ts';
import { ThreadRepo } from '../database/repositories/thread-repo.ts';
import { HistoryEngine } from '../threads/history-engine.ts';
import { PlanEngine } from '../threads/plan-engine.ts';
import { ArchiveChanges } from '../system/archive-changes.ts';
import { registerArchiveHandlers } from './archive-handlers.ts';
import { registerHistoryHandlers, registerPlanHandlers } from './history-handlers.ts';
import { registerLocalUsageHandlers } from './local-usage-handlers.ts';
import { registerReroruvAccountHandlers } from './product-account-handlers.ts';
import { registerProjectActionHandlers } from './project-action-handlers.ts';
import { registerWorkerNameHandlers } from './worker-name-handlers.ts';

/** The core's own channels that the first picture does not ask. */
export function installLateHandlers(core: Core): void {
  const { ipc, storage, database, projectFilesService, threadBroadcast, usageRepo } = core;
  const { windows } = core.shell;
  const archiveChanges = new ArchiveChanges();
  archiveChanges.subscribe(({ kind, id }) => {
    // Only a change of kind "thread" is looked up, and a thread that is no longer in the database
    // is not broadcast.
    const thread = kind === 'thread' ? new ThreadRepo(database).get(id) : undefined;
    // The other instances list it too.
    if (thread) threadBroadcast.broadcastThreadUpdate(thread, { notify: false });
  });
  // The scheduler is read from the core at each change, so one that is absent now is skipped and
  // one set later is found.
  archiveChanges.subscribe(() => core.schedulers.assistantScheduler?.refreshSchedule());
  archiveChanges.subscribe(() => void core.hooks.archiveChanged.run());
  registerArchiveHandlers({ ipc, windows, database, projectFilesService, archiveChanges, work: core.work });
  const records = { ipc, historyEngine: new HistoryEngine(database), planEngine: new PlanEngine(storage, database) };
  registerHistoryHandlers(records);
  registerPlanHandlers(records);
  registerLocalUsageHandlers({ ipc, usageRepo, prices: core.prices, database, log: Logger });
  registerProjectActionHandlers({ ipc, windows, storage, log: Logger });
  registerWorkerNameHandlers({ ipc, storage });
  // Passed as a function, so the vault is read from the core when it is needed rather than at this
  // moment.
  registerReroruvAccountHandlers({ ipc, storage, vault: () => core.vault });
}
