/*
 * Wires the wakes into the app: the service gets its store, its view of threads and its way to
 * send from the core, and is then offered to the user interface and, where there are utilities, to
 * agents. Nothing is read from the file until the start hook runs. From then on a change of owner
 * or activity of another instance leads to a new read, which also sets or clears the timer.
 */
import { APP_FOLLOW_UP_UTILITY_ID } from '../../lib/utilities/app-utility-ids.ts';
import type { Utilities } from '../agent-tools/install.ts';
import { Logger } from '../base/logger.ts';
import type { Core } from '../core/core.ts';
import { PAUSED_RUN_SQL } from '../database/repositories/assistant-task-repo.ts';
import { createFollowUpExecutor } from './follow-up-executor.ts';
import { followUpNotice, serveFollowUps } from './follow-up-ipc.ts';
import { FollowUpService } from './follow-up-service.ts';
import { FollowUpStore } from './follow-up-store.ts';

/** An agent that waits for somebody else has its thread woken when their answer is due. */
export function installFollowUps(core: Core, utilities: Utilities | undefined): void {
  const { instances, threadManager, chatEngine } = core;
  const service = new FollowUpService({
    store: new FollowUpStore(core.storage),
    // Asked anew whenever a timer is set or fires, since ownership can pass to another instance.
    isOwner: () => instances.isIncumbentInstance(),
    findThread: (threadId) => threadManager.findThread(threadId),
    isPausedRun: (threadId) =>
      core.database.get(`SELECT 1 FROM threads WHERE id = ? AND ${PAUSED_RUN_SQL}`, threadId) !== undefined,
    sendPrompt: (projectId, threadId, settings, text) =>
      chatEngine.sendInternalPrompt(projectId, threadId, settings, text, { visiblePrompt: true }),
    // `service` is read only when this runs, and the constructor does not call it, so the constant
    // is set by then.
    onChange: () => core.broadcast('followUps:changed', service.list().map(followUpNotice)),
  });
  serveFollowUps(core.ipc, service);
  utilities?.gateway.serveUtility(APP_FOLLOW_UP_UTILITY_ID, createFollowUpExecutor(service));
  core.hooks.threadDeleted.add((_projectId, threadId) => service.cancelThread(threadId));

  // A failed read is logged here, so it neither breaks the start nor leaves a rejection unhandled.
  const refresh = () =>
    service.refresh().catch((error: unknown) => Logger.error('The follow-ups could not be read', error));
  core.onStart('services', 'follow-ups', async () => {
    core.schedulers.followUpService = service;
    instances.onOwnershipChanged(() => void refresh());
    // Another instance may have armed a wake that is this one's to fire.
    instances.onLiveInstanceActivity(() => void refresh());
    await refresh();
  });
  // Ends the timer and waits for pending writes.
  core.onQuit('before', 'follow-ups', () => service.stop());
}
