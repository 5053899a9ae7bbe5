import type { AccountUsageReading } from './providers/account-usage.ts';
import type { AgentEvent, PermissionRequest, QuestionRequest } from './agent-event.ts';
import type { AgentMessage, SubagentPart } from './agent-message.ts';
import type { HarnessAuthStatus } from './harness.ts';
import type { PermissionAnswer, ProjectProgram } from './permission.ts';
import type { ProviderCatalog } from './provider-catalog.ts';
import type { ResumableWorker } from './thread-transfer.ts';
import type { ThreadSettings } from './thread.ts';
import type { MessageTokens, PricingProvenance } from './usage.ts';
import type {
  PreparedUtilityRuntime,
  UtilityGatewayEndpoint,
  UtilityKind,
  UtilityRuntimeOverlay,
  UtilityRuntimeRequest,
} from './utility.ts';

/** What a driver declares; an absent field means no. */
export interface DriverCapabilities {
  attachments?: boolean;
  /** Attached sound reaches a model that can hear. */
  audio?: boolean;
  /** The harness keeps a conversation across turns. Only an explicit false counts as no. */
  nativeResume?: boolean;
  /** Kinds the harness supplies itself, so the app's own are not offered. */
  nativeUtilities?: readonly UtilityKind[];
  compaction?: boolean;
  commands?: boolean;
  interactivePermissions?: boolean;
  /** Its model can run scripts that call tools. */
  codeMode?: boolean;
  reportsTaskReconcileAnswer?: boolean;
  /** Tells the model the schema of a turn's structured output itself. */
  structuredOutput?: boolean;
  /** Keeps patient words until the agent is between two steps, and has it read all of them together. */
  patientWords?: boolean;
  /** Its process waits for a turn without hooks, plugins or tool servers of the user's or the project's. */
  waitsAlone?: boolean;
  /**
   * Its tools that write nothing but what their input names, and those that run commands; it reports them as they begin and end.
   * Any other may write at any time. Absent when that holds for all.
   */
  ownTools?: readonly string[];
}

export interface PromptAttachment {
  mime: string;
  /** A `file:`, `data:` or `http(s):` URL, or a plain local path. */
  url: string;
  filename?: string;
}

/** All a driver needs to run a turn. */
export interface TurnSendOptions {
  sessionId: string;
  settings: ThreadSettings;
  text: string;
  attachments: PromptAttachment[];
  readOnly?: boolean;
  systemPrompt?: string;
  /** Absent means the harness's own set, an empty list no tools. */
  allowedTools?: string[];
  /** A named lean agent profile. */
  agent?: string;
  /** Earlier conversation to replay. */
  historyRecap?: string;
  /** The stored message this turn answers; the driver's transcript uses the same id. */
  userMessageId?: string;
  /** Load as little of the harness's own context as possible. */
  minimalContext?: boolean;
  /** The fingerprint of the project's own programs that the user allowed for this turn. */
  allowedPrograms?: string;
  /** For an agent that must know at once whether it has to ask: tells of a request whether it passes in this conversation. */
  judge?: () => Promise<(request: PermissionRequest) => boolean>;
  /** The answer must be JSON of this schema. */
  structuredOutput?: { schema: Record<string, unknown> };
  /** Changes with what git says of the project's files. */
  repository?: string | undefined;
  /** Words into a running turn that must break nothing off. */
  isPatient?: boolean;
  /** The app has the agent go on; its user has said nothing new. */
  isInternal?: boolean;
}

/** What a turn that runs a command has beside it. */
export type CommandTurnOptions = Omit<
  TurnSendOptions,
  'sessionId' | 'settings' | 'text' | 'attachments' | 'historyRecap'
> &
  Partial<Pick<TurnSendOptions, 'attachments'>>;

/** What the agent of a conversation may do beside what its permission level says. */
export type TurnRights = Pick<TurnSendOptions, 'allowedTools' | 'agent'>;

/** Names a session on a harness instance of its own; passed back unchanged. */
export interface IsolatedSession {
  readonly sessionId: string;
}

export interface ModelCandidate {
  providerId: string;
  modelId: string;
}

export interface CheapModelRequest<T = unknown> {
  settings: ThreadSettings;
  /** A label, such as "Thread search summary". */
  purpose: string;
  prompt: string;
  /** Tried in order. */
  candidates?: ModelCandidate[];
  timeoutMs?: number;
  preparePrompt?(candidate: ModelCandidate): string;
  validateResponse?(text: string): T | null;
  parentSessionId?: string;
  /** Nothing is sent any more once it is aborted. */
  signal?: AbortSignal;
}

export interface CheapModelAttempt extends ModelCandidate {
  ok: boolean;
  failure?: string;
}

export interface CheapModelResult {
  text: string | null;
  attempts: CheapModelAttempt[];
}

export interface TitleRequest {
  settings: ThreadSettings;
  /** The first user message. */
  message: string;
  candidates?: ModelCandidate[];
  parentSessionId?: string;
  /** Nothing is sent any more once it is aborted. */
  signal?: AbortSignal;
}

export interface TitleAttempt extends ModelCandidate {
  /** Counted from 1. */
  attempt: number;
  success: boolean;
  /** Why the run moved on; null on success. */
  fallbackReason: string | null;
  usage: {
    tokens?: MessageTokens;
    cost?: number;
    costProvenance?: PricingProvenance;
    durationMs: number;
  } | null;
}

export interface HarnessCommand {
  name: string;
  description?: string;
  /** `skill` marks a skill command. */
  source?: string;
}

/** A command of one harness among those of others. */
export interface ScopedHarnessCommand {
  id: string;
  harnessId: string;
  name: string;
  source: 'command' | 'mcp' | 'skill';
  description?: string;
}

export interface HarnessRestartResult {
  harnessId: string;
  restarted: boolean;
  /** How many sessions worked when it happened. */
  interruptedSessions: number;
  /** Why nothing was restarted. */
  detail?: string;
}

export interface HarnessTool {
  name: string;
  description?: string;
  inputSchema?: Record<string, unknown>;
}

export interface ModelContext {
  contextWindow?: number;
  contextWindows?: number[];
}

/** A session a driver kept for a thread that moved to another harness. */
export interface ParkedSession {
  sessionId: string;
  lastMessageId?: string;
  /** The record carries a native conversation binding. */
  native?: boolean;
}

/** A thread's plan and progress, for drivers that build their own compaction checkpoints. */
export interface CompactionContext {
  plan: string | null;
  progress: string | null;
  planPath: string | null;
  progressPath: string | null;
}

/** Told of every harness root process a driver starts. */
export interface ProcessObserver {
  /** A process shared by many sessions is reported without one. */
  watchProcess(sessionId: string | undefined, pid: number, command: string, cwd: string): void;
}

/**
 * One harness, in the terms every harness shares. `projectPath` is where the harness runs for the session, always the
 * same for one session. The engine calls an optional operation only when the driver offers it.
 */
export interface AgentDriver {
  /** The harness's id, for a managed account's driver too. */
  readonly id: string;
  readonly name: string;
  readonly capabilities: DriverCapabilities;
  /** The id of the known agent that this one, which the user added, runs. */
  readonly runs?: string | undefined;
  /** The harness has its own computer-use tool. */
  readonly nativeComputerUse?: boolean;

  /** Called once, before `onEvent`. */
  setProcessObserver?(observer: ProcessObserver): void;
  /** The listener gets every event in order, synchronously; a second call replaces it. */
  onEvent(listener: (event: AgentEvent) => void): void;

  /** Answers a built-in catalog when the harness is missing. */
  listProviders(projectPath: string): Promise<ProviderCatalog[]>;
  /** Throws a readable error when the harness cannot run. */
  ensureReady(projectPath: string): Promise<void>;
  sendHeartbeatPing(projectPath: string, request: { settings: ThreadSettings }): Promise<unknown>;
  /** Changes when the inputs of the catalog change. */
  providerCatalogFingerprint?(): Promise<string | null>;
  refreshModelCatalog?(): Promise<void>;
  listCommands?(projectPath: string): Promise<HarnessCommand[]>;
  runCommand?(
    projectPath: string,
    sessionId: string,
    command: HarnessCommand,
    args: string,
    settings: ThreadSettings,
    turn?: CommandTurnOptions,
  ): Promise<void>;
  listTools?(projectPath: string, providerId: string, modelId: string): Promise<HarnessTool[]>;
  modelContext?(projectPath: string, modelId: string): Promise<ModelContext | null>;
  readAccountUsage?(
    projectPath: string,
    providerId: string,
    conversationSessionId?: string,
  ): Promise<AccountUsageReading | null>;
  getAuthStatus?(projectPath: string): Promise<HarnessAuthStatus>;
  activateBankedReset?(projectPath: string): Promise<AccountUsageReading | null>;
  /** What the harness really supplies on this machine. */
  resolveNativeUtilities?(projectPath: string): Promise<readonly UtilityKind[]>;

  createSession(projectPath: string, title: string): Promise<string>;
  createIsolatedSession?(projectPath: string, title: string): Promise<IsolatedSession>;
  disposeIsolatedSession?(session: IsolatedSession): void;
  /** Removes the session and its native transcript. */
  deleteSession?(projectPath: string, sessionId: string): Promise<void>;
  findThreadSession?(projectPath: string, threadId: string): Promise<ParkedSession | null>;
  parkThreadSession?(projectPath: string, threadId: string, sessionId: string): Promise<void>;
  adoptSessionPath?(projectPath: string, sessionId: string, title: string): Promise<void>;
  tagSessionThread?(projectPath: string, sessionId: string, threadId: string): Promise<void>;
  /**
   * False for a session that is gone, or belongs to another folder. From then on the driver knows it as the instance left it that
   * went on with it last; not to be asked in the middle of a turn.
   */
  holdsSession?(projectPath: string, sessionId: string): Promise<boolean>;
  warmSession?(projectPath: string, sessionId: string): Promise<void>;
  /**
   * Starts the process that a turn with these options would get now, and has it wait for the turn. Taking the session's
   * tools away ends it, and so does a turn that differs in anything but its words and its system prompt.
   */
  startAheadOfPrompt?(projectPath: string, options: TurnSendOptions): Promise<void>;
  /** Whether the harness itself holds the conversation. */
  holdsNativeHistory?(projectPath: string, sessionId: string): Promise<boolean>;
  /** Whether the harness itself holds what the user said. One that was stopped may have taken it and then dropped it. */
  holdsPrompt?(projectPath: string, sessionId: string, userMessageId: string): Promise<boolean>;
  /** Whether the harness itself holds the end of an answer. One that was stopped may just have finished it. */
  holdsAnswer?(projectPath: string, sessionId: string, answer: AgentMessage): Promise<boolean>;
  /** Answers true when the harness removed every message of the thread that is not kept, and false when it can't. */
  trimSessionHistory?(
    projectPath: string,
    sessionId: string,
    kept: AgentMessage[],
    messages?: AgentMessage[],
  ): Promise<boolean>;
  /**
   * A session that knows these of a thread's messages, as the harness had them, for a thread that gives them other ids. Nothing
   * when that can't be done. The old session stays as it is.
   */
  copySession?(
    projectPath: string,
    sessionId: string,
    copied: ReadonlyMap<string, string>,
    messages: AgentMessage[],
  ): Promise<string | undefined>;
  isAuxiliarySession?(sessionId: string): boolean;

  /** Why the harness does not start unless these programs of the project are allowed. */
  refusalWithout?(projectPath: string, programs: readonly ProjectProgram[]): string | undefined;

  prepareUtilityRuntime(request: UtilityRuntimeRequest): Promise<UtilityRuntimeOverlay>;
  applyPreparedUtilityRuntime?(
    projectPath: string,
    runtime: PreparedUtilityRuntime | null,
    sessionId: string,
  ): Promise<void>;
  publishUtilityGatewayEndpoint?(
    projectPath: string,
    sessionId: string,
    endpoint: UtilityGatewayEndpoint | null,
  ): Promise<void>;
  publishCompactionContext?(projectPath: string, sessionId: string, plan: CompactionContext): Promise<void>;

  /** Resolves no earlier than the harness accepts the turn; rejects when the turn cannot start. */
  sendPrompt(projectPath: string, options: TurnSendOptions, isolated?: IsolatedSession): Promise<void>;
  /** Adds to the running turn; rejects when that turn has ended. */
  steerPrompt?(projectPath: string, options: TurnSendOptions, isolated?: IsolatedSession): Promise<void>;
  /**
   * Hands over words that came while the agent works. Resolves once it reads them, with a tool's result or behind its answer;
   * with false when it never will.
   */
  queueWords?(projectPath: string, options: TurnSendOptions): Promise<boolean>;
  /** False when the agent has read them already. */
  takeBackWords?(sessionId: string, userMessageId: string): Promise<boolean>;
  /** Harmless on an idle session. With `untold` its machine can't hear of it now. */
  abort(
    projectPath: string,
    sessionId: string,
    isolated?: IsolatedSession,
    options?: { reason?: 'transfer' | 'user'; untold?: boolean },
  ): Promise<void>;
  abortSubagent?(projectPath: string, parentSessionId: string, childSessionId: string): Promise<void>;
  /** Lets a sub-agent take prompts of its own, where its session is none that `holdsSession`. False when it can't. */
  adoptSubagent?(projectPath: string, childSessionId: string): Promise<boolean>;
  /** Forced close at quit. */
  terminate?(projectPath: string, sessionId: string): Promise<void>;
  isSessionBusy?(projectPath: string, sessionId: string): Promise<boolean>;
  /** Whether something can still resume the session's turn. */
  hasActiveTurn?(sessionId: string): boolean;
  reconcileSession?(projectPath: string, sessionId: string): Promise<void>;
  compactSession?(projectPath: string, sessionId: string, settings: ThreadSettings): Promise<void>;
  taskReconcileAnswerId?(sessionId: string): string | undefined;

  /** `message` is the user's other instruction, sent with a rejection. */
  replyPermission(
    projectPath: string,
    requestId: string,
    reply: PermissionAnswer,
    message?: string,
    sessionId?: string,
  ): Promise<void>;
  /** One list of chosen or typed texts per question. */
  replyToQuestion(projectPath: string, sessionId: string, requestId: string, answers: string[][]): Promise<void>;
  rejectQuestion(projectPath: string, sessionId: string, requestId: string): Promise<void>;
  /** Starts nothing. */
  listPendingQuestions(projectPath: string): Promise<QuestionRequest[]>;

  /** Oldest first; throws for an unknown session. */
  loadMessages(projectPath: string, sessionId: string, isolated?: IsolatedSession): Promise<AgentMessage[]>;
  /** From the named message on, or everything when it is absent. */
  loadMessagesSince?(projectPath: string, sessionId: string, messageId: string): Promise<AgentMessage[]>;
  loadSubagentMessages?(
    projectPath: string,
    sessionId: string,
    options: { waitForFlush: boolean },
  ): Promise<AgentMessage[]>;

  provideCheapModel(projectPath: string, request: CheapModelRequest): Promise<CheapModelResult>;
  generateTitle(projectPath: string, request: TitleRequest): Promise<string | null>;
  /** The attempts of the last title run. */
  readonly lastTitleAttempts?: readonly TitleAttempt[];

  canHandOffIdleSession?(projectPath: string, sessionId: string): Promise<{ blocked: boolean; reason?: string }>;
  releaseIdleSessionForTransfer?(
    projectPath: string,
    sessionId: string,
  ): Promise<{ owner: boolean; released: boolean; reason?: string }>;
  moveSessionToHost?(
    projectPath: string,
    sessionId: string,
  ): Promise<{ hostPid: number | null; nativeSessionId: string }>;
  prefillSubagentCards?(projectPath: string, sessionId: string, cards: SubagentPart[]): void;
  resumeHandedOffWorkers?(projectPath: string, sessionId: string, workers: ResumableWorker[]): Promise<void>;

  /** Drops memory held for an idle project; never touches a running turn. */
  releaseProjectResources?(projectPath: string): void | Promise<void>;
  restartRuntime?(): Promise<void>;
  /** At quit, before all agent processes are killed. */
  prepareForProcessCleanup?(): void;
  dispose(): void;
}

/** How a command-line harness is started for one turn. */
export interface CliTurnCommand {
  command: string;
  args: string[];
  /** The complete environment. */
  env: Record<string, string>;
  /** Written to standard input right after the start. */
  input?: string;
  /** Leave standard input open for later lines. */
  keepInputOpen?: boolean;
  /** Changes with all that the program reads as it starts. A process that was started before its turn gets it only if nothing has. */
  readsAtStart?: () => Promise<string | undefined>;
  /** The model to record when it differs from the selected one. */
  provenanceModelId?: string;
  parseStderrJson?: boolean;
  onJsonRecord?(value: unknown): void;
  onProcessExit?(): void;
  /** True when a continuation follows, so the exit ends no turn. */
  suppressIdle?(): boolean;
  /** True when the driver stopped the process itself. */
  isExpectedExit?(): boolean;
}

/** What one record of a command-line harness means; a record without meaning gives none. */
export interface CliParseResult {
  nativeSessionId?: string;
  /** Whole snapshots, merged by id. */
  messages?: AgentMessage[];
  /** Handled in order. */
  events?: AgentEvent[];
}
