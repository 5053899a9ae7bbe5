/*
 * Joins the conversation engine to the drivers of coding agents. Each side needs the other: the
 * engine takes the driver table when it is built, while the drivers reach the engine's state later
 * through `services`, which waits until features are installed. A new turn waits for that same
 * moment before it learns whether it is held back. Shutdown gets two separate steps, one that
 * silences the agents' reports and one that disposes of the engine.
 */
import type { Windows } from '../../../shell/index.ts';
import { APP_NAME } from '../../../lib/brand.ts';
import { isRemoteVantleId } from '../../../lib/vantles/vantle.ts';
import { OPENCODE_HARNESS_ID } from '../../../lib/opencode-version.ts';
import { ChatEngine } from '../../chat/chat-engine/chat-engine.ts';
import type { EngineServices } from '../../chat/chat-engine/engine-services.ts';
import { driverProviders } from '../../chat/chat-engine/providers/driver-providers.ts';
import { WorkflowOwnershipService } from '../../chat/chat-engine/workflows/workflow-ownership-service.ts';
import { GeneratedArtifactService } from '../../chat/generated-artifact-service.ts';
import { deviceHoldForNewTurn } from '../../chat/chat-engine/turns/new-turn-holds.ts';
import { OpenUsageClient } from '../../chat/open-usage-client.ts';
import { PromptAssembler } from '../../chat/prompt-assembler/prompt-assembler.ts';
import type { Database } from '../../database/database.ts';
import type { AgentProcessService } from '../../drivers/agent-process-service.ts';
import { DriverTable } from '../../drivers/driver-table.ts';
import { HarnessIdleLedger } from '../../drivers/harness-idle-ledger.ts';
import { isOpenCodeV2Installed } from '../../drivers/opencode/installations.ts';
import type { ProjectFilesService } from '../../editor/project-files-service.ts';
import type { ProjectManager } from '../../projects/project-manager.ts';
import type { ThreadCreationCoordinator } from '../../threads/thread-creation-coordinator.ts';
import type { ThreadManager } from '../../threads/thread-manager.ts';
import type { CheckpointManager } from '../../checkpoints/checkpoint-manager.ts';
import type { InstanceEventBus } from '../../instances/instance-event-bus.ts';
import type { InstanceRegistry } from '../../instances/instance-registry.ts';
import type { StorageEngine } from '../../storage/storage-engine.ts';
import { appServiceRegistry } from '../../system/app-service-registry.ts';
import type { BackgroundIo } from '../../system/background-io.ts';
import type { ResourcePressureSampler } from '../../system/resource-pressure.ts';
import type { ThreadBroadcast } from '../../system/thread-broadcast.ts';
import type { ThreadScopeRootProvider } from '../../workspaces/scope-root-resolver.ts';
import type { HarnessStores } from './harness-services.ts';
import type { ShutdownPipeline } from '../shutdown.ts';
import type { UsageServices } from './usage-services.ts';
import { silenceDrivers, disposeEngine } from '../../chat/chat-engine/lifecycle/engine-teardown.ts';

interface ConversationOptions {
  windows: Windows;
  storage: StorageEngine;
  database: Database;
  backgroundIo: BackgroundIo;
  projectManager: ProjectManager;
  projectFilesService: ProjectFilesService;
  threadManager: ThreadManager;
  threadBroadcast: ThreadBroadcast;
  threadCreation: ThreadCreationCoordinator;
  checkpointManager: CheckpointManager;
  agentProcesses: AgentProcessService;
  harnessStores: HarnessStores;
  scopeRoots: ThreadScopeRootProvider;
  instances: InstanceRegistry;
  eventBus: InstanceEventBus;
  usage: UsageServices['engine'];
  resourcePressure: ResourcePressureSampler;
  /**
   * No new turn gets past its hold check until this resolves, and a rejection fails that check as
   * well.
   */
  featuresInstalled: Promise<void>;
  pipeline: ShutdownPipeline;
}

/** The conversation engine with the coding agents it drives. */
export function createChatEngine(options: ConversationOptions): ChatEngine {
  const {
    windows,
    storage,
    database,
    backgroundIo,
    projectManager,
    projectFilesService,
    threadManager,
    threadBroadcast,
    threadCreation,
    checkpointManager,
    agentProcesses,
    harnessStores,
    scopeRoots,
    instances,
    eventBus,
    usage,
    resourcePressure,
    featuresInstalled,
    pipeline,
  } = options;
  // `engine` has no value yet when this closure is made. It is read inside the `then` callback,
  // which runs after the current synchronous code even if the promise has already resolved, so the
  // assignment below is done by then. Reading `engine.state` directly while the driver table is
  // built would throw.
  const services = (): Promise<EngineServices> => featuresInstalled.then(() => engine.state);
  const driverTable = new DriverTable({
    storage,
    estimateCost: usage.estimateModelCost,
    // A function, so that drivers get the pressure at the time they ask and not the one at
    // startup.
    readPressure: () => resourcePressure.read(),
    ...driverProviders(services),
  });
  const engine: ChatEngine = new ChatEngine({
    storage,
    database,
    threadManager,
    threadCreation,
    checkpointManager,
    scopeRoots,
    // A turn begun earlier would go without the tools and units that features bring.
    newTurnHold: async (vantleId) => {
      // With a gate present, a remote id is left to the gate. A local id, or a remote one without
      // a gate, goes to the device check, which weighs resource pressure instead.
      const { vantleGate } = await services();
      return vantleGate && isRemoteVantleId(vantleId)
        ? vantleGate.holdFor(vantleId)
        : deviceHoldForNewTurn(resourcePressure);
    },
    driverTable,
    services: {
      windows,
      backgroundIo,
      projectFilesService,
      agentProcesses,
      instances,
      eventBus,
      workflowOwnership: new WorkflowOwnershipService(database, {
        isRunOwnerAlive: (pid) => instances.isRunOwnerAlive(pid),
      }),
      ...harnessStores,
      ...usage,
      appServices: appServiceRegistry,
      // Built anew at each call from the windows open then: two windows give two entries, both
      // titled with the app's name.
      openPages: () =>
        windows.all().map(({ contents }) => ({
          // Stays a function because a window may close after the list is made. The process id
          // beside it is read once and keeps its value.
          isDestroyed: () => contents.isDestroyed(),
          pid: contents.getProcessId(),
          kind: 'window',
          title: APP_NAME,
          url: '',
        })),
      generatedArtifactService: new GeneratedArtifactService(storage),
      openUsage: new OpenUsageClient(),
      harnessIdle: new HarnessIdleLedger(),
      projectManager: {
        getProject: (projectId) => projectManager.getProject(projectId),
        // `async` wraps the list in a promise and turns a throw into a rejection, so callers have
        // one way to handle both.
        listProjects: async () => projectManager.listProjects(),
      },
      promptAssembler: new PromptAssembler(),
      announceThread: (thread) => threadBroadcast.broadcastThreadUpdate(thread),
      updateRetryWakeWindow: (...window) => threadBroadcast.updateRetryWakeWindow(...window),
      openCode: { isV2Installed: isOpenCodeV2Installed, createDriver: () => driverTable.create(OPENCODE_HARNESS_ID) },
      // Account drivers come from the same table as the others, so they share its storage, cost
      // estimates and pressure readings and differ in the environment passed along.
      accountDriverFactory: (harnessId, environment) => driverTable.create(harnessId, environment),
    },
  });
  pipeline.add('before', 'reports of agents', () => silenceDrivers(engine));
  pipeline.add('sessions', 'conversations', () => disposeEngine(engine));
  return engine;
}
