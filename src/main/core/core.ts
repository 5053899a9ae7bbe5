import type { AppEvents, EventChannel } from '../../lib/ipc/events.ts';
import type { AppConfig } from '../../lib/types/app-config.ts';
import type { IntentProvider } from '../../lib/types/thread-index.ts';
import type { ThreadSearchHit, ThreadSearchOptions } from '../../lib/types/thread-search.ts';
import type { ScopeWorktreeHealth } from '../../lib/types/scope.ts';
import type { External } from '../../shell/external.ts';
import type { AppWindow, KeyChord, Shell } from '../../shell/index.ts';
import type { Keyring } from '../../shell/keyring.ts';
import type { Notifications } from '../../shell/notifications.ts';
import type { SessionBus } from '../../shell/session-bus.ts';
import type { HarnessAccountRegistry } from '../accounts/harness-account-registry.ts';
import type { HarnessManifestService } from '../agents/harness-manifest-service.ts';
import type { ChatEngine } from '../chat/chat-engine/chat-engine.ts';
import type { ThreadTransferService } from '../chat/thread-transfer-service/thread-transfer-service.ts';
import type { CheckpointManager } from '../checkpoints/checkpoint-manager.ts';
import type { Database } from '../database/database.ts';
import type { HarnessUsageRepo } from '../database/repositories/harness-usage-repo.ts';
import type { AgentProcessService } from '../drivers/agent-process-service.ts';
import type { ProjectFilesService } from '../editor/project-files-service.ts';
import type { ProjectManager } from '../projects/project-manager.ts';
import type { ScopeManager } from '../threads/scope-manager.ts';
import type { ThreadCreationCoordinator } from '../threads/thread-creation-coordinator.ts';
import type { ThreadManager } from '../threads/thread-manager.ts';
import type { RepositoryService } from '../git/repository-service.ts';
import type { InstanceRegistry } from '../instances/instance-registry.ts';
import type { PrivilegedIpcValidator } from '../ipc/privileged-ipc-validator.ts';
import type { TrustedIpcMain } from '../ipc/trusted-ipc-main.ts';
import type { ModelPrices } from '../pricing/model-price.ts';
import type { AcpAgentStore } from '../providers/acp-agent-store.ts';
import type { ProviderConnectionService } from '../providers/provider-connection.ts';
import type { SecretsService } from '../secrets/secrets-service.ts';
import type { ProjectTrust } from '../drivers/project-trust.ts';
import type { StorageEngine } from '../storage/storage-engine.ts';
import type { AppToasts } from '../system/app-toasts.ts';
import type { BackgroundIo } from '../system/background-io.ts';
import type { ConnectivityService } from '../system/connectivity-service.ts';
import type { ResourcePressureSampler } from '../system/resource-pressure.ts';
import type { ThreadBroadcast } from '../system/thread-broadcast.ts';
import type { WorkUnderWay } from '../system/work-under-way.ts';
import type { AgentSecretService } from '../utilities/agent-secret-service.ts';
import type { AssignmentWorkerScopeService } from '../workspaces/assignment-worker-scope-service.ts';
import type { ThreadScopeRootProvider } from '../workspaces/scope-root-resolver.ts';
import type { ScopeToolService } from '../workspaces/scope-tool-service.ts';
import type { ScopeWorktreeService } from '../workspaces/scope-worktree/scope-worktree-service.ts';
import type { DirectoryPreviews } from './directory-previews.ts';
import type { FirstUse } from './first-use.ts';
import type { HandlerFunctions } from './handler-context.ts';
import type { CoreHooks } from './hooks.ts';
import type { WorkSchedulers } from './work-schedulers.ts';

/**
 * In this order, once all features are installed; the steps of one phase run side by side. `foundations` is what the
 * services ask as they start, `services` is what the user can see is missing, and `upkeep` is nobody waiting for.
 */
export const START_PHASES = ['foundations', 'services', 'upkeep'] as const;
export type StartPhase = (typeof START_PHASES)[number];

/** In this order; the steps of one phase run side by side. Agents end in `sessions`, the database closes in `storage`. */
export const QUIT_PHASES = ['before', 'sessions', 'services', 'workers', 'storage'] as const;
export type QuitPhase = (typeof QUIT_PHASES)[number];

/** What a feature is installed with. The stores are open and the window is shown by then. */
export interface Core extends HandlerFunctions {
  readonly shell: Shell;
  readonly external: External;
  readonly sessionBus: SessionBus;
  /** Null while the app goes on without a window. */
  readonly mainWindow: () => AppWindow | null;
  /** Keys that the main window's page must not see, and that mean nothing else meanwhile. Replaces the former list. */
  readonly claimWindowKeys: (chords: readonly KeyChord[]) => void;
  readonly desktopNotifications: Notifications;
  /** The number on the app's icon. */
  readonly setBadge: (count: number) => Promise<void>;
  readonly toasts: AppToasts;
  /** Refuses addresses that are not for the user's browser, and tells the user of a failure. Never rejects. */
  readonly openExternal: (url: string) => Promise<void>;
  /** A file, in the editor that the user prefers. */
  readonly openInEditor: (path: string) => Promise<void>;

  readonly ipc: TrustedIpcMain;
  /** Checks the paths and addresses that pages name. */
  readonly privilegedIpc: PrivilegedIpcValidator;
  /** To every window. */
  readonly broadcast: <Name extends EventChannel>(channel: Name, ...args: AppEvents[Name]) => void;
  /** To the main window, which is opened or brought to the front for it. */
  readonly revealAndSend: <Name extends EventChannel>(channel: Name, ...args: AppEvents[Name]) => Promise<void>;

  readonly configRoot: string;
  readonly storage: StorageEngine;
  /** Stores settings, brings them into force and tells every window. */
  readonly changeSettings: (patch: Partial<AppConfig>) => Promise<AppConfig>;
  readonly database: Database;
  readonly backgroundIo: BackgroundIo;
  readonly vault: SecretsService;
  /** Encrypts what is too large or too fleeting for the vault. */
  readonly keyring: Keyring;
  readonly agentSecrets: AgentSecretService;

  readonly projectManager: ProjectManager;
  readonly projectFilesService: ProjectFilesService;
  readonly threadManager: ThreadManager;
  readonly threadCreation: ThreadCreationCoordinator;
  readonly threadBroadcast: ThreadBroadcast;
  /** Searches go by words alone until something ranks threads by meaning. */
  readonly threadSearch: {
    setIntentProvider(provider: IntentProvider | null): void;
    readonly ranksByMeaning: boolean;
    searchWithIntent(query: string, options: ThreadSearchOptions): Promise<{ results: ThreadSearchHit[] }>;
  };
  readonly checkpointManager: CheckpointManager;
  readonly repositoryService: RepositoryService;
  readonly directoryPreviews: DirectoryPreviews;
  readonly scopeManager: ScopeManager;
  readonly scopeRoots: ThreadScopeRootProvider;
  readonly scopeWorktrees: ScopeWorktreeService;
  readonly scopeTool: ScopeToolService;
  readonly workerScopes: AssignmentWorkerScopeService;
  readonly worktreeHealth: (projectId: string, scopeBucketId: string) => Promise<ScopeWorktreeHealth>;
  readonly projectTrust: ProjectTrust;

  /** A feature hands it services in `chatEngine.state`, and units with `chatEngine.addUnits`. */
  readonly chatEngine: ChatEngine;
  readonly agentProcesses: AgentProcessService;
  readonly accountRegistry: HarnessAccountRegistry;
  readonly acpAgents: AcpAgentStore;
  readonly harnessManifest: HarnessManifestService;
  readonly providerConnection: ProviderConnectionService;
  readonly prices: ModelPrices;
  readonly usageRepo: HarnessUsageRepo;

  readonly instances: InstanceRegistry;
  readonly transferToThisInstance: ThreadTransferService['transferToThisInstance'];
  readonly connectivity: ConnectivityService;
  readonly resourcePressure: ResourcePressureSampler;
  /** A feature that starts work by itself fills its slot, and the app stays in the background for it. */
  readonly schedulers: WorkSchedulers;

  readonly hooks: CoreHooks;
  /** Whoever does something that somebody would miss lists it here. */
  readonly work: WorkUnderWay;
  /** A step whose phase has begun already runs at once. One that fails is logged. */
  readonly onStart: (phase: StartPhase, name: string, run: () => unknown) => void;
  readonly onQuit: (phase: QuitPhase, name: string, run: () => unknown) => void;
  /**
   * Keeps a large feature unloaded until its `get()`, or until a page uses an unserved channel that begins with one of
   * `channels`; that message waits for `load` to serve it:
   * `core.atFirstUse('speech', ['speech:'], async () => (await import('./speech.ts')).startSpeech(core))`.
   */
  readonly atFirstUse: <Feature>(
    name: string,
    channels: readonly string[],
    load: () => Promise<Feature>,
  ) => FirstUse<Feature>;
}
