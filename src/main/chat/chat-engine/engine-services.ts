import type { AdmissionDecision } from '../../../lib/types/admission.ts';
import type { AccountUsageReading, AccountUsageTelemetry } from '../../../lib/types/providers/account-usage.ts';
import type { CheckpointUpdatedEvent, EngineEvent } from '../../../lib/types/agent-event.ts';
import type { AgentMessage } from '../../../lib/types/agent-message.ts';
import type { AgentDriver, ProcessObserver, PromptAttachment } from '../../../lib/types/driver.ts';
import type { BaseUrlProvider, UsageRoute } from '../../../lib/types/providers/base-url-provider.ts';
import type { AcpAgent, HarnessAccount } from '../../../lib/types/harness.ts';
import type { Project } from '../../../lib/types/project.ts';
import type { ProjectPromptReference } from '../../../lib/types/prompt-reference.ts';
import type { ProviderCatalog } from '../../../lib/types/provider-catalog.ts';
import type { PowerState, ThreadProcess } from '../../../lib/types/task-manager.ts';
import type { AuthoredWorkKind, Thread, ThreadSettings } from '../../../lib/types/thread.ts';
import type { CostStatus, UsageEvent, UsageEventFeature } from '../../../lib/types/usage.ts';
import type { HarnessManifestService } from '../../agents/harness-manifest-service.ts';
import type { AppProcess, ProcessResources } from '../../drivers/agent-process-service.ts';
import type { EstimateModelCost } from '../../drivers/cli-session.ts';
import type { EventTarget } from '../../ipc/renderer-delivery.ts';
import type { AcpAgentSource } from '../../agents/acp-agent-source.ts';
import type { AppServiceRegistry } from '../../system/app-service-registry.ts';
import type { BackgroundIo } from '../../system/background-io.ts';
import type { GeneratedArtifactService } from '../generated-artifact-service.ts';
import type { PromptAssembler } from '../prompt-assembler/prompt-assembler.ts';
import type { CardServices, RemoteCards } from './cards/card-services.ts';
import type { DisplayDeviceAttention } from './media/display-device-attention.ts';
import type { OpenPage } from './processes/task-manager.ts';
import type { RetryScheduler } from '../../system/retry-scheduler.ts';

export interface EngineWindows {
  all(): readonly { contents: EventTarget }[];
}

/** The accounts harnesses run under. */
export interface HarnessAccounts {
  resolve(harnessId: string, accountId?: string): Promise<HarnessAccount>;
  resolveForProvider(harnessId: string, providerId?: string, accountId?: string): Promise<HarnessAccount>;
  list(harnessId?: string): Promise<HarnessAccount[]>;
  /** Points a harness at the account's credentials. */
  environment(account: HarnessAccount): Record<string, string>;
  remove(accountId: string): Promise<boolean>;
}

export interface EngineProjects {
  getProject(projectId: string): Promise<Project | null | undefined>;
  listProjects(): Promise<Project[]>;
}

export interface ProjectFiles {
  validatePromptReferences(
    projectId: string,
    references: readonly ProjectPromptReference[],
    scopeBucketId?: string,
  ): Promise<ProjectPromptReference[]>;
}

/** The processes harnesses and agents start, by session. */
export interface AgentProcesses extends ProcessObserver {
  /** One that is listed stands among the thread's processes itself, and not only what it starts. */
  watchProcess(sessionId: string | undefined, pid: number, command: string, cwd: string, isListed?: boolean): void;
  claimSession(sessionId: string, projectId: string, threadId: string): void;
  list(projectId: string, threadId: string, refresh?: boolean): Promise<ThreadProcess[]>;
  /** Whether anything still runs that the session's harness has started; undefined where that can't be seen. */
  hasChildren(sessionId: string): Promise<boolean | undefined>;
  /**
   * What still runs of all that a thread's commands have left behind, these, which are over, or earlier ones: work that began since
   * then and will end, or only what serves somebody.
   */
  leftBy(
    sessionId: string,
    threadId: string,
    commands: readonly { from: number; to?: number }[],
    since?: number,
  ): Promise<'work' | 'service' | undefined>;
  killProcess(projectId: string, threadId: string, pid: number, force?: boolean): Promise<void>;
  killThread(projectId: string, threadId: string): Promise<void>;
  /** Ends them and forgets whose they were: the thread's work is over. */
  releaseThread(projectId: string, threadId: string): Promise<void>;
  killAll(): Promise<void>;
  /** With those of the app itself. */
  listAll(): Promise<AppProcess[]>;
  processResources(pids: readonly number[]): Map<number, ProcessResources>;
  /** Refuses what the app did not start. */
  killProcessGlobal(pid: number, force?: boolean): Promise<void>;
  reapOrphans(options?: { requireOwnershipProof?: boolean }): Promise<{ killed: number[]; skipped: number[] }>;
}

/** Which projects' harness resources have been idle for how long. */
export interface HarnessIdle {
  notePath(projectId: string, driverId: string, projectPath: string): void;
  markActive(projectId: string, driverId?: string): void;
  releaseDue(now: number, graceMs: number): { projectId: string; driverId: string; paths: string[] }[];
  pending(): number;
}

export interface Connectivity {
  isOffline(): boolean;
  isOnline(): boolean;
  wasOfflineWithin(ms: number): boolean;
  /** A request did not get through although the device was thought to be online. */
  invalidate(reason: string): void;
}

/** The other instances on the same configuration root. */
export interface SiblingInstances {
  hasOtherLiveInstance(): boolean;
  isRunOwnerAlive(pid: number): boolean;
  /** The set of running turns may have changed here. */
  publishTurnActivity(): void;
  publishCheckpointUpdated(event: CheckpointUpdatedEvent): void;
}

/** Which process drives a coordinated workflow. */
export interface WorkflowOwners {
  ownerPid(projectId: string, coordinatorThreadId: string): number | null;
  claim(projectId: string, coordinatorThreadId: string): void;
  /** False while another live instance drives it. */
  claimIfOwnerGone(projectId: string, coordinatorThreadId: string): boolean;
  /** This process's ownership ends. */
  release(projectId: string, coordinatorThreadId: string): void;
}

/** A machine that is ready for a turn; the folders are its own. */
export interface PreparedVantle {
  /** The checkout. */
  root: string;
  dataRoot: string;
  sessionsRoot: string;
  environment: Record<string, string>;
  account?: HarnessAccount;
}

/** Whether another machine has room for a new turn. */
export interface VantleGate {
  read(vantleId: string): Promise<AdmissionDecision>;
  /** Null when it has. */
  holdFor(vantleId: string | undefined): Promise<Error | null>;
  nameFor(vantleId: string): Promise<string>;
}

/** Drives an agent that works on another machine as if it ran here. */
export interface VantlePiRuntime {
  driver(): Promise<AgentDriver & { adoptSessionPath(path: string, sessionId: string, title: string): Promise<void> }>;
  /** From then on the session's agent starts there. */
  bind(session: { sessionId: string; vantleId: string; prepared: PreparedVantle }): Promise<void>;
  /** Ends the agents that instances of the app which are gone left on the Vantle. */
  endFormer(vantleId: string): Promise<void>;
  /** Fails while the session's agent is at work and can't be told to stop. */
  assertHears(sessionId: string): Promise<void>;
}

/** What a turn on another machine begins with. */
export interface RemotePrompt {
  /** As it stands in the conversation. */
  message: AgentMessage;
  text: string;
  attachments: readonly PromptAttachment[];
  /** What the agent is to know besides the user's words. */
  context: string;
}

/** Turns that run on another machine. */
export interface RemoteTurns {
  /** Whether the thread's turns run there by themselves. */
  remote(thread: Thread, settings?: ThreadSettings): boolean;
  /** What the user calls the machine. */
  nameFor(vantleId: string): Promise<string>;
  /** Refuses files that no turn there takes along. */
  assertTakes(settings: ThreadSettings, attachments: readonly PromptAttachment[]): Promise<void>;
  /** Brings whatever the machine lacks for the turn, and tells the session's thread of each step. */
  prepareForTurn(
    thread: Thread,
    settings: ThreadSettings,
    turn: { sessionId: string; startedAt: number; account: HarnessAccount | undefined; vantleLabel: string },
  ): Promise<PreparedVantle>;
  /** The thread's conversation as that machine holds it. */
  messages(thread: Thread): Promise<AgentMessage[]>;
  /** Refuses while the thread's turn there works. */
  assertNotRunning(thread: Thread): Promise<void>;
  send(thread: Thread, settings: ThreadSettings, prompt: RemotePrompt): Promise<AgentMessage>;
  /** Follows a turn that went on without the app. */
  restore(thread: Thread): Promise<void>;
  /** Resolves once the thread's turn has ended and all of it is stored. With `untold` the machine is not waited for. */
  stop(thread: Thread, options?: { untold?: boolean }): Promise<void>;
  /** Whether the thread's agent there stands still, without the app, once it has to ask what it may do. */
  asksHere(threadId: string): boolean;
  /** Before the thread is deleted. */
  release(projectId: string, threadId: string): Promise<boolean>;
  /** An account's quota as a harness there reports it. Never rejects. */
  readAccountUsage(query: {
    vantleId?: string;
    harnessId: string;
    providerId: string;
    accountId: string;
  }): Promise<AccountUsageTelemetry | undefined>;
  dispose(): void;
}

/** Every model attempt and what it cost. Nobody waits for its writes. */
export interface UsageLedger {
  /** An event that is known already is ignored. */
  recordEvent(event: UsageEvent): void;
  /** Takes the place of what is stored of the same turn and feature. */
  recordReplacingEvent(event: UsageEvent): void;
}

/** What the app's own small model calls use. */
export interface AuxiliaryUsageTally {
  recordAuxiliaryUsage(
    feature: UsageEventFeature,
    inputTokens: number,
    inputCharacters: number,
    measurement: { outputTokens: number; costUsd?: number; costStatus: CostStatus },
  ): void;
}

/** An outside program that knows the quotas of many providers. */
export interface AccountUsageReader {
  /** The ids come most specific first. Never rejects. */
  readProviderUsage(
    providerIds: readonly string[],
    accountKey?: string,
    environment?: Record<string, string>,
  ): Promise<AccountUsageReading | undefined>;
}

/** Providers the user added by their address, and those of a harness's own configuration. */
export interface CustomProviders {
  listEnabled(harnessId: string, containerAgentDir?: string): Promise<BaseUrlProvider[]>;
  getProvider(harnessId: string, providerId: string): Promise<BaseUrlProvider | null | undefined>;
  /** The key in the harness's own configuration. */
  readNativeApiKey(harnessId: string, providerId: string): Promise<string | null | undefined>;
  /** Tells a harness that goes by its own file that a model takes images. */
  markModelVisionCapable(harnessId: string, providerId: string, modelId: string): Promise<boolean>;
  /** Asks each provider which models it serves now, and stores that. */
  refreshModels(): Promise<unknown>;
}

export interface CustomProviderUsage {
  read(route: UsageRoute): Promise<AccountUsageReading | null | undefined>;
}

/** The agents the user added. */
export interface AcpAgents extends AcpAgentSource {
  ensureAcpAgentsLoaded(): Promise<void>;
}

/** What is installed for the harnesses of a project. */
export interface CapabilityDiscovery {
  discover(
    projectPath: string,
    harnessId: string,
  ): Promise<{ skill?: { name: string; description?: string; enabled: boolean }[] }>;
  /** Skill name in lower case to the harnesses it was installed for. */
  harnessSkillClaims(projectPath: string): Promise<ReadonlyMap<string, ReadonlySet<string>>>;
}

/** A prompt that is told of folders the user moved since the last one. */
export interface WorkPathDelivery {
  projectId: string;
  threadId: string;
  text: string;
  deliver(text: string): Promise<void>;
  /** Called with a changed text, before the harness gets it. */
  recordTransport(text: string): Promise<void>;
}

/** A turn of a thread in which the user, or the agent, has begun to design or to film. */
export interface AuthoredWorkSession {
  projectId: string;
  threadId: string;
  kind: AuthoredWorkKind;
  /** `start` on the turn that the user opened it with. */
  state: 'start' | 'continue';
}

/** The two protocols of OpenCode, which an update can change while the app runs. */
export interface OpenCodeProtocols {
  isV2Installed(): boolean;
  createDriver(): AgentDriver | undefined;
}

/** A thread at work for another one, which hears of the outcome. */
export interface HandedOnWork {
  runThreadId: string;
  requestingThreadId: string;
}

/** Threads that report back to the conversation which started them. */
export interface Delegations {
  /** Those whose outcome somebody still has to hear. */
  open(): Promise<readonly HandedOnWork[]>;
  /** The next answer of the thread is not brought back. */
  markDirectReply(threadId: string): void;
  /** Withdraws the mark; whether there was one. */
  takeDirectReply(threadId: string): boolean;
}

/** Services the engine works with from its first turn on. */
export interface EngineServices extends LaterServices {
  windows: EngineWindows;
  projectManager: EngineProjects;
  accountRegistry: HarnessAccounts;
  projectFilesService: ProjectFiles;
  agentProcesses: AgentProcesses;
  harnessIdle: HarnessIdle;
  /** The runtimes that the app keeps without a process of their own. */
  appServices: Pick<AppServiceRegistry, 'list' | 'stop'>;
  /** What windows show. */
  openPages: () => readonly OpenPage[];
  /** Reads long logs off the main thread. */
  backgroundIo: BackgroundIo;
  instances: SiblingInstances;
  workflowOwnership: WorkflowOwners;
  /** Lets the other instances follow a conversation live. */
  eventBus: {
    publishAgentEvent(event: EngineEvent): void;
    onRemoteEvent(listener: (remote: { event: EngineEvent }) => void): () => void;
  };
  generatedArtifactService: Pick<
    GeneratedArtifactService,
    'synchronize' | 'settlePictures' | 'artifactsFor' | 'projectArtifactDirectory'
  >;
  usageRepo: UsageLedger;
  estimateModelCost: EstimateModelCost;
  openUsage: AccountUsageReader;
  modelPricing: { enrichMissingContext(catalogs: ProviderCatalog[]): Promise<ProviderCatalog[]> };
  acpAgents: AcpAgents;
  acpDriverFactory: (agent: AcpAgent) => AgentDriver;
  harnessManifest: Pick<HarnessManifestService, 'confirm'>;
  promptAssembler: Pick<PromptAssembler, 'getAssembledPromptWithLayers'>;
  /** For a thread whose own row did not change, but something that is shown with it. */
  announceThread: (thread: Thread) => void;
  /** Keeps the device awake for an automatic retry; null forgets it. */
  updateRetryWakeWindow: (sessionId: string, retryAt: number | null) => void;
  openCode: OpenCodeProtocols;
  /** Makes a harness's driver for a managed account; nothing for a harness without one. */
  accountDriverFactory: (harnessId: string, environment: Record<string, string>) => AgentDriver | undefined;
}

/** What is filled in behind the first picture, most of it by features. One that is absent leaves its feature out. */
interface LaterServices extends CardServices {
  readPower?: () => PowerState;
  /** Forgotten when the app closes, like the next: no failure is waited out any more. */
  retryScheduler?: RetryScheduler;
  connectivity?: Connectivity;
  delegations?: Delegations;
  /** The same from the first turn on, also before the others are there. */
  handedOnWork?: Delegations['open'];
  vantleChat?: RemoteTurns & RemoteCards;
  vantlePiRuntime?: VantlePiRuntime;
  vantleGate?: VantleGate;
  /** Follows agents to the phones and simulators they work on. */
  displayDeviceAttention?: DisplayDeviceAttention;
  memoryService?: AuxiliaryUsageTally;
  baseUrlProviders?: CustomProviders;
  customProviderUsage?: CustomProviderUsage;
  secretVault?: { resolve(reference: string): Promise<string> };
  /** The secrets of the project and the thread, for a command that an agent has the app start. Never rejects. */
  agentEnvironment?: (place: {
    projectId: string;
    threadId: string;
    /** Relative to the project. */
    directory: string;
  }) => Promise<Record<string, string>>;
  capabilityDiscovery?: CapabilityDiscovery;
  deliverWithWorkPathNotices?: (delivery: WorkPathDelivery) => Promise<void>;
  /** What a turn is told of its design or video session. */
  authoredWorkInstruction?: (session: AuthoredWorkSession) => Promise<string>;
  /** Where a project's designs and films lie, by kind. */
  authoredWorkRoots?: (projectId: string) => Readonly<Record<AuthoredWorkKind, string>>;
  /** A notice that opens the side chat when it is clicked. */
  notifyTemporaryChat?: (
    thread: Thread,
    temporaryChatId: string,
    kind: 'completed' | 'error',
    detail?: string,
  ) => void | Promise<void>;
  /** Makes the units of planning ready when a thread has work for them, which another instance may have begun. */
  loadWorkflows?: () => Promise<void>;
}
