/*
 * Connects this instance with the others that use the same root folder. The registry and the event
 * bus are made first; createInstanceServices then ties them to the engine, the windows and the
 * database. Local thread changes go from the registry to the bus, and those of others come from
 * the bus back into the registry, whose listeners here act on them. Listeners are set while the
 * services are made, and start() brings up the bus once the window is there.
 */
import { join } from 'node:path';
import type { Thread } from '../../../lib/types/thread.ts';
import type { Windows } from '../../../shell/index.ts';
import type { ChatEngine } from '../../chat/chat-engine/chat-engine.ts';
import { ThreadTransferService } from '../../chat/thread-transfer-service/thread-transfer-service.ts';
import type { TransferEngine } from '../../chat/thread-transfer-service/thread-transfer-service.ts';
import type { Database } from '../../database/database.ts';
import { readRows } from '../../database/read-rows.ts';
import { ThreadRepo } from '../../database/repositories/thread-repo.ts';
import { sendToRenderer } from '../../ipc/renderer-delivery.ts';
import type { TrustedIpcMain } from '../../ipc/trusted-ipc-main.ts';
import { CrossInstanceThreadService } from '../../instances/cross-instance-thread-service.ts';
import { ForeignChanges } from '../../instances/foreign-changes.ts';
import { ForeignRunService } from '../../instances/foreign-run-service.ts';
import { InstanceEventBus } from '../../instances/instance-event-bus.ts';
import { InstanceHandoffBus } from '../../instances/instance-handoff-bus.ts';
import { InstanceRegistry } from '../../instances/instance-registry.ts';
import { Logger } from '../../base/logger.ts';
import type { ThreadBroadcast } from '../../system/thread-broadcast.ts';
import { ThreadTransferLock } from '../../instances/thread-transfer-lock.ts';
import { bootDataGate } from '../boot-gate.ts';
import type { BootstrapState } from '../boot-state.ts';
import type { ShutdownPipeline } from '../shutdown.ts';
import { touchUserActivity } from '../../chat/chat-engine/cards/card-timer.ts';
import { settleCardsLeft } from '../../chat/chat-engine/cards/cards-left.ts';
import { tearDownThread } from '../../chat/chat-engine/threads/thread-teardown.ts';
import {
  resolveTransferTarget,
  releaseThreadForTransfer,
  releaseIdleCodexThreadForTransfer,
} from '../../chat/chat-engine/threads/thread-release.ts';
import { adoptTransferredThread } from '../../chat/chat-engine/threads/thread-adoption.ts';
import { stopAsNoted } from '../../chat/chat-engine/turns/turn-stop.ts';

/** A killed process is gone a moment after its sockets. */
const END_OF_PROCESS_MS = 500;

interface InstanceServicesOptions {
  root: string;
  state: BootstrapState;
  windows: Windows;
  database: Database;
  instances: InstanceRegistry;
  eventBus: InstanceEventBus;
  threadBroadcast: ThreadBroadcast;
  chatEngine: ChatEngine;
  pipeline: ShutdownPipeline;
}

export interface InstanceServices {
  registerChannels(ipc: Pick<TrustedIpcMain, 'handle' | 'removeHandler'>): void;
  transferToThisInstance: ThreadTransferService['transferToThisInstance'];
  /** Once the window is there. */
  start(): Promise<void>;
}

/**
 * The registry, the event bus and the handoff bus each have a folder of their own below root, so
 * all three have to be given the same root to belong to the same group of instances.
 */
export function createInstanceRegistry(root: string, pipeline: ShutdownPipeline): InstanceRegistry {
  const instances = new InstanceRegistry({ directory: join(root, 'instances/live') });
  // The others may take over what this one did only when its agents have ended.
  pipeline.add('workers', 'instance registry', () => instances.stop());
  return instances;
}

/** Not started yet. */
export function createInstanceEventBus(root: string, instances: InstanceRegistry): InstanceEventBus {
  return new InstanceEventBus({
    directory: join(root, 'instances/bus'),
    log: Logger,
    // Asked anew at each call, so the bus works with the processes that are alive by then and not
    // with those known when it was made.
    liveInstancePids: () => instances.liveInstancePids(),
    subscribeToMembership: (listener) => instances.onLiveInstanceSetChanged(listener),
    // The timer is unreferenced, so a beat that is still due does not keep this process from
    // ending.
    onLinkLost: () => setTimeout(() => instances.beat(), END_OF_PROCESS_MS).unref(),
  });
}

/** What this instance shows of the others on its configuration root, tells them, and takes over from them or gives them. */
export function createInstanceServices({
  root,
  state,
  windows,
  database,
  instances,
  eventBus,
  threadBroadcast,
  chatEngine,
  pipeline,
}: InstanceServicesOptions): InstanceServices {
  // createInstanceEventBus gets no engine, so the bus learns only here how to find the session for
  // an id. This has to stand before start() starts the bus.
  eventBus.resolveSessionOwner = (sessionId) => chatEngine.sessionRegistry.get(sessionId);
  // Shows an event in the windows of this instance and publishes nothing. An event that came from
  // another instance is therefore not sent round again.
  const showEvent = (event: Parameters<typeof eventBus.publishAgentEvent>[0]): void => {
    for (const { contents } of windows.all()) sendToRenderer(contents, 'agent:event', event);
  };
  instances.onLiveInstanceActivity(() => eventBus.retryPeers());
  // Activity of the user in another instance counts as activity here too, but it is not passed to
  // the windows. Other events are.
  eventBus.onRemoteEvent(({ event }) => {
    if (event.type === 'user.active') touchUserActivity(chatEngine);
    else showEvent(event);
  });
  instances.onCheckpointUpdated(showEvent);
  // Both roads end in the registry, which counts each batch once.
  instances.onLocalThreadChanged((batch) => eventBus.publishThreadChange(batch));
  eventBus.onRemoteThreadChange((batch) => instances.deliverThreadEvent(batch));

  const threads = new ThreadRepo(database);
  // Wrapped in a function because the services call it on its own; the bare method would lose its
  // this.
  const readThreads: ThreadRepo['listByIdsViaWorker'] = (...query) => threads.listByIdsViaWorker(...query);
  const crossInstanceThreads = new CrossInstanceThreadService({
    instances,
    readThreads,
    // Reads only the id, the project and the time of each thread, on the worker, while whole rows
    // are fetched by id through readThreads. The aliases have to match the field names of Thread,
    // which the type argument alone cannot check.
    listStates: () =>
      readRows(
        database.queryViaWorker<Pick<Thread, 'id' | 'projectId' | 'updatedAt'>>(
          'SELECT id, project_id AS projectId, updated_at AS updatedAt FROM threads',
        ),
        'Threads',
      ),
    forgetMessages: (...thread) => chatEngine.threadManager.transcripts.forgetUserMessages(...thread),
    broadcast: threadBroadcast,
  });
  // At once: what the others change behind the first look of a page comes only here.
  crossInstanceThreads.start();
  instances.onThreadChanged(({ rows, deleted }) => {
    // Whoever deletes a thread ends only what it runs itself; an agent at work here would go on without its conversation.
    const held = new Set([...chatEngine.sessionRegistry.values()].map(({ threadId }) => threadId));
    // If a and b were deleted and sessions here hold b and c, only b is torn down. The set is
    // built anew for each batch, so it fits the sessions of that moment.
    for (const { projectId, threadId } of deleted)
      if (held.has(threadId)) void tearDownThread(chatEngine, { projectId, id: threadId });
    // Any change of a held thread leads here, not only a stop, so stopAsNoted has to find out for
    // itself whether there is something to end.
    for (const { projectId, threadId } of rows)
      if (held.has(threadId)) void stopAsNoted(chatEngine, projectId, threadId);
  });
  threadBroadcast.subscribeThreadCorpus({
    updated: (thread) => settleCardsLeft(chatEngine, thread),
    deleted() {},
  });
  const foreignRuns = new ForeignRunService({ database, instances, windows, readThreads, broadcast: threadBroadcast });

  const foreignBoards = new ForeignChanges({
    instances,
    name: 'Scopes',
    // The reading waits for the gate because start() is called right below, possibly before the
    // stores are open. Each row gives a project as the key and the time of its board as the state;
    // onChange gets such keys back as project ids.
    async read() {
      await bootDataGate.read();
      return readRows(
        database.queryViaWorker<{ key: string; state: unknown }>(
          'SELECT project_id AS key, updated_at AS state FROM scope_boards',
        ),
        'Scopes',
      );
    },
    onChange(projectIds) {
      // One message for each window and project: two windows and three changed boards make six.
      for (const { contents } of windows.all())
        for (const projectId of projectIds) sendToRenderer(contents, 'scope:boardChanged', projectId);
    },
  });
  // At once, too.
  foreignBoards.start();

  const handoffBus = new InstanceHandoffBus({ directory: join(root, 'instances/handoff') });
  state.handoffBus = handoffBus;
  // Puts the engine in front of the arguments of each call, so the transfer service works with
  // these five functions and need not know the engine.
  const transferEngine: TransferEngine = {
    resolveTransferTarget: (...thread) => resolveTransferTarget(chatEngine, ...thread),
    releaseThreadForTransfer: (...thread) => releaseThreadForTransfer(chatEngine, ...thread),
    releaseIdleCodexThreadForTransfer: (...thread) => releaseIdleCodexThreadForTransfer(chatEngine, ...thread),
    adoptTransferredThread: (...transfer) => adoptTransferredThread(chatEngine, ...transfer),
    attachThreadTransferPreflight: (preflight) =>
      chatEngine.units['threads-title'].attachThreadTransferPreflight(preflight),
  };
  // The lock gets a way to ask the registry whether a process still runs, so a lock left by an
  // ended one can be told from a lock in use.
  const transfers = new ThreadTransferService(transferEngine, {
    bus: handoffBus,
    instances,
    locks: new ThreadTransferLock(database, { isRunOwnerAlive: (pid) => instances.isRunOwnerAlive(pid) }),
  });

  // All four work with the registry, which stops with the workers, so they are let go ahead of it.
  pipeline.add('before', 'threads of other instances', () => {
    transfers.dispose();
    crossInstanceThreads.dispose();
    foreignRuns.dispose();
    foreignBoards.dispose();
  });
  // Behind the registry, whose last news reaches the others on no other way.
  pipeline.add('storage', 'instance event bus', () => eventBus.stop());
  return {
    transferToThisInstance: (...thread) => transfers.transferToThisInstance(...thread),
    registerChannels(ipc) {
      ipc.handle('app:isAlone', () => !instances.hasOtherLiveInstance());
      ipc.handle('thread:listForeignRuns', () => foreignRuns.list());
      transfers.registerIpc(ipc);
    },
    // The order counts. Missed thread changes are caught up before the bus starts, and the turn
    // activity is published last, when the bus is up. If catching up fails, the promise rejects
    // and the later steps do not run.
    async start() {
      await crossInstanceThreads.catchUp();
      foreignRuns.start();
      transfers.start();
      await eventBus.start();
      instances.publishTurnActivity();
    },
  };
}
