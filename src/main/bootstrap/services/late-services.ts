/*
 * Hands the jobs that can wait to the boot queue, each with a stage, a name and a function;
 * nothing is run while they are being added. Jobs that return a promise let the queue see their
 * end and their failure. The checks of agents and models return nothing, so they run on alone and
 * log their own errors. Some jobs also give the shutdown pipeline a way to end what they leave
 * running.
 */
import { INBOX_PROJECT_ID } from '../../../lib/types/thread.ts';
import type { ChatEngine } from '../../chat/chat-engine/chat-engine.ts';
import type { Database } from '../../database/database.ts';
import type { EditorService } from '../../editor/editor-service.ts';
import type { ProjectManager } from '../../projects/project-manager.ts';
import type { ThreadManager } from '../../threads/thread-manager.ts';
import type { ProviderConnectionService } from '../../providers/provider-connection.ts';
import type { CheckpointManager } from '../../checkpoints/checkpoint-manager.ts';
import type { StorageEngine } from '../../storage/storage-engine.ts';
import type { InstanceRegistry } from '../../instances/instance-registry.ts';
import { Logger } from '../../base/logger.ts';
import { removeAbandonedWrites } from '../../base/abandoned-writes.ts';
import { cliSessionsFolder } from '../../drivers/cli-session.ts';
import { sweepOrphanProjectArtifacts } from '../../system/owned-path-sweep.ts';
import type { ThreadBroadcast, ThreadCorpusListener } from '../../system/thread-broadcast.ts';
import type { DatabaseSpaceReclaimer } from '../../workspaces/database-space-reclaimer.ts';
import { tidyCheckpoints } from './checkpoint-upkeep.ts';
import type { ConversationRecovery } from '../conversation-recovery.ts';
import { settleAbandonedCoordinatorChildren, startCoordinatorChildSettleSweep } from '../coordinator-settle.ts';
import { type HarnessStores, takeUpAddedAgents } from './harness-services.ts';
import type { InstanceServices } from './instance-services.ts';
import type { PostPaintBoot } from '../post-paint-boot.ts';
import type { ScopeServices } from './scope-services.ts';
import type { ShutdownPipeline } from '../shutdown.ts';
import type { UnfinishedDeletions } from '../unfinished-deletions.ts';
import { startupTelemetry } from '../startup-telemetry.ts';
import type { UsageServices } from './usage-services.ts';

interface LateServices {
  pipeline: ShutdownPipeline;
  storage: StorageEngine;
  database: Database;
  usage: UsageServices;
  editorService: EditorService;
  instances: InstanceRegistry;
  instanceServices: InstanceServices;
  recovery: ConversationRecovery;
  unfinishedDeletions: UnfinishedDeletions;
  providerConnection: ProviderConnectionService;
  harnessStores: HarnessStores;
  chatEngine: ChatEngine;
  scopeWorktrees: ScopeServices['scopeWorktrees'];
  projectManager: ProjectManager;
  threadManager: ThreadManager;
  threadBroadcast: ThreadBroadcast;
  checkpointManager: CheckpointManager;
  reclaimer: DatabaseSpaceReclaimer;
}

/** What starts behind the first picture: nothing that the restored conversation needs. */
export function addLateServices(
  boot: PostPaintBoot,
  {
    pipeline,
    storage,
    database,
    usage,
    editorService,
    instances,
    instanceServices,
    recovery,
    unfinishedDeletions,
    providerConnection,
    harnessStores,
    chatEngine,
    scopeWorktrees,
    projectManager,
    threadManager,
    threadBroadcast,
    checkpointManager,
    reclaimer,
  }: LateServices,
): void {
  boot.add('foundations', 'prices of models', () => usage.modelPricing.start());
  boot.add('upkeep', 'installed editors', () => editorService.warmUp());
  boot.add('services', 'other instances', () => instanceServices.start());
  // Shared by the recovery of conversations and the mending of worktrees. A failure is logged and
  // the promise still resolves, so the steps that wait for it go on.
  const finishRestores = () =>
    checkpointManager
      .finishRestores()
      .catch((error: unknown) => Logger.error('An undo that was cut short could not be finished:', error));
  // Lists the projects at each call, so a later mend includes those added since the start.
  const mendWorktrees = () => scopeWorktrees.recover(projectManager.listProjects().map(({ id }) => id));
  // Deletions are finished first, so that recovery does not take up a conversation that was on its
  // way out. If that step fails, recovery does not start; a failed restore, which is only logged,
  // does not hold it back.
  boot.add('services', 'interrupted conversations', async () => {
    await unfinishedDeletions.finish();
    // Agents go on with these files.
    await finishRestores();
    await recovery.start();
  });
  // The promise is not returned, so for the queue this job is done at once.
  boot.add('services', 'installed agents', () => {
    startupTelemetry.mark('provider:warmup');
    // Pages show each as it is found, so nothing waits for the last one.
    providerConnection
      .checkAll()
      .catch((error: unknown) => Logger.error('The installed agents could not all be looked at', error));
  });
  // The drivers of added agents come first, so that the list made afterwards can include them. If
  // they cannot be taken up, the listing is skipped and the one catch at the end logs the reason.
  boot.add('services', 'models of agents', () => {
    // The first thread wants one at once, and some agents take long to tell theirs.
    takeUpAddedAgents(harnessStores, chatEngine)
      .then(() => chatEngine.units['providers-catalog'].listProviders(INBOX_PROJECT_ID))
      .catch((error: unknown) => Logger.error('The models of the installed agents could not be listed', error));
  });
  boot.add('services', 'worktrees', async () => {
    // Another instance may be killed while this one goes on.
    const mend = async () => {
      // Runs on each change in the set of instances without asking what changed. The restores come
      // before the worktrees, and the deletions of others come last.
      await finishRestores();
      await mendWorktrees();
      await unfinishedDeletions
        .takeOver()
        .catch((error: unknown) => Logger.error('What another instance was deleting could not be deleted:', error));
    };
    // Subscribing happens right here and gives back the function that ends it, which is what the
    // pipeline keeps. It stands before the first mending below, so a change during that work is
    // noticed too.
    pipeline.add(
      'before',
      'what other instances left half done',
      instances.onLiveInstanceSetChanged(() => void mend()),
    );
    await mendWorktrees();
  });
  boot.add('upkeep', 'folders of deleted projects', () => sweepOrphanProjectArtifacts(storage, database));
  // Names the places to look in, the root itself among them, instead of walking through all that
  // is stored.
  boot.add('upkeep', 'writes that were cut short', () =>
    removeAbandonedWrites(storage.root, ['.', '*', cliSessionsFolder('*')]),
  );
  // The test says whether another instance still owns a sign-in. If this process is 4000, an entry
  // of 4000 gives false although the process runs; an entry of 4100 gives true only while 4100 is
  // alive. A number used before by an ended process thus does not pass for a live owner.
  boot.add('upkeep', 'sign-ins that were cut short', () =>
    harnessStores.accountRegistry.removeAbandonedPending(
      (pid) => pid !== process.pid && instances.isRunOwnerAlive(pid),
    ),
  );
  boot.add('upkeep', 'changes of turns', () =>
    tidyCheckpoints({ checkpointManager, instances, onFreedSpace: () => reclaimer.noteFreedSpace('trim') }),
  );
  // The sweep starts, and its end is handed to the pipeline, before the first settling is awaited.
  // Quitting during that settling therefore ends the sweep as well.
  boot.add('upkeep', 'threads of finished coordinators', async () => {
    const host = {
      database,
      threadManager,
      clearRetry: (sessionId: string) => recovery.retryScheduler.clear(sessionId),
      subscribeThreadCorpus: (listener: ThreadCorpusListener) => threadBroadcast.subscribeThreadCorpus(listener),
    };
    pipeline.add('before', 'threads of finished coordinators', startCoordinatorChildSettleSweep(host));
    await settleAbandonedCoordinatorChildren(host);
  });
}
