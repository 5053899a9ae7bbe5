import { GenerationClock } from '../../../lib/conversation/generation-clock.ts';
import type { HistoryTailSummary } from '../../../lib/conversation/history-recap.ts';
import { KeyedQueue } from '../../../lib/async/keyed-queue.ts';
import { SingleFlight } from '../../../lib/async/single-flight.ts';
import type { PendingPermission } from '../../../lib/types/pending-permission.ts';
import type { AgentDriver } from '../../../lib/types/driver.ts';
import type { SubagentPart, MessageReference, PartTime } from '../../../lib/types/agent-message.ts';
import type { ProviderCatalog } from '../../../lib/types/provider-catalog.ts';
import type { ThreadSettings } from '../../../lib/types/thread.ts';
import type { TransferPreflight } from '../../../lib/types/thread-transfer.ts';
import { createWorkQueue } from '../../../lib/async/work-queue.ts';
import type { WorkQueue } from '../../../lib/async/work-queue.ts';
import { Logger } from '../../base/logger.ts';
import { CardIds } from './cards/card-ids.ts';
import type { TemporaryChat } from './side-chats/chat-engine-temporary-chats.ts';
import type { StreamSlot } from './messages/chat-engine-turns-stream.ts';
import type { PendingImageDescriptorDecision } from './media/image-descriptor-cards.ts';
import type { IdleWaiter } from './turns/idle-signals.ts';
import { CATALOG_PROBES } from './engine-limits.ts';
import type { EngineServices } from './engine-services.ts';
import type { ProviderCatalogSnapshot } from './providers/provider-catalog-snapshot.ts';
import { TokenUsageAttributionRecorder } from './events/token-attribution.ts';
import type { TemporaryChatDisplay } from './side-chats/temporary-chat-display.ts';
import type { UserTerminalWindow } from './changes/terminal-edits.ts';
import type { EndedToolWindow } from './changes/unbounded-tool-window.ts';
import type { TurnStreamEntry } from './messages/turn-stream-cache.ts';
import type { ImageDescriptorSession } from './media/vision-calls.ts';
import type { DocumentTurnKind } from './workflows/document-turns.ts';

/** A user's steer that can still be taken back. */
export interface HeldSteer {
  projectId: string;
  /** The thread. */
  conversationId: string;
  userMessageId: string;
  deliverMidTurn(): Promise<void>;
  deliverAfterTurn(): Promise<void>;
  /** Removes what the steer left behind. */
  discard(): Promise<void>;
  /** The one that was held already when this came. */
  earlier?: HeldSteer | undefined;
}

export interface ChildSessionOwner {
  projectId: string;
  threadId: string;
  parentSessionId: string;
}

/** Somebody who waits for the end of a session's turn. */
export interface CompletionWaiter {
  /** The session produced something since the wait began. */
  active: boolean;
  structuredOutput?: unknown;
  resolve(structuredOutput: unknown): void;
  reject(error: Error): void;
  timer?: ReturnType<typeof setTimeout>;
  /** Starts the time-out anew. */
  refresh(): void;
}

/** How a session that a thread left earlier gets the history it missed. */
export interface ParkedSessionReplay {
  /** The last message the session holds. */
  boundary: string | null;
  /** Also for the turns after the next. */
  repeat: boolean;
  /** The text made of it, and the budget it was made for. */
  rendered?: { text: string; budget: number };
}

export interface SessionModel {
  providerId?: string;
  modelId?: string;
  thinkingLevel?: string;
}

export interface MemoryInput {
  userMessage: string;
  settings: ThreadSettings;
  references: readonly MessageReference[];
}

/** Per-session fields are keyed by harness session id and dropped together when the session is retired. */
export interface EngineState extends EngineServices {
  // Sessions
  activeCompactions: Set<string>;
  agentCreatedFiles: Map<string, Set<string>>;
  /** By Assignment: the turns in a row that its coordinator ended without progress. */
  assignmentContinuationStalls: Map<string, number>;
  /** By `projectId:threadId`: tasks that move on to another model, until that has its turn. */
  assistantFallbackResumes: Map<string, symbol>;
  capacityContinues: Map<string, { attempts: number; owed?: string }>;
  /** What their parent last said of them. */
  childSessionCards: Map<string, SubagentPart>;
  childSessionOwners: Map<string, ChildSessionOwner>;
  completionWaiters: Map<string, CompletionWaiter>;
  /** How long the next wait is where nobody says when it ends; forgotten once the session produces something. */
  retryDelays: Map<string, number>;
  /** Features add theirs. */
  documentTurnKinds: DocumentTurnKind[];
  ghostWorkingCandidates: Set<string>;
  /** How long models write. */
  generationClock: GenerationClock;
  heldSteers: Map<string, HeldSteer>;
  incompleteTurnRecoveryAttempts: Map<string, number>;
  outboundMessageIdsBySession: Map<string, Set<string>>;
  parkedSessionReplay: Map<string, ParkedSessionReplay>;
  /** What the user said in the running turn, in case something of it is worth remembering. */
  pendingMemoryDecisions: Map<string, MemoryInput>;
  planningSessions: Set<string>;
  /** What sessions that were filled with the newest messages only are missing. */
  prefilledHistoryBoundaries: Map<string, { summary: HistoryTailSummary; delivered: boolean }>;
  preparedImplementationSessions: Set<string>;
  /** By part id. */
  reasoningTimes: Map<string, Map<string, PartTime>>;
  /** By thread and account; callers of one moment share a session. */
  sessionBindings: SingleFlight<string>;
  sessionIdleFinalizations: Map<string, Promise<void>>;
  sessionIdleFinalizationWaiters: Map<string, IdleWaiter[]>;
  sessionModelIds: Map<string, SessionModel>;
  /** False once the harness said that it does not hold the conversation. */
  sessionNativeHistory: Map<string, boolean>;
  sessionWatchdogs: Map<string, ReturnType<typeof setTimeout>>;
  /** Ends what follows the sessions of other instances. */
  stopRemoteRetryReconciliation: (() => void) | null;
  /** Asked before a prompt to a session that another instance may still hold. */
  threadTransferPreflight: TransferPreflight | null;
  /** Their current turn only puts the task list in order. */
  taskReconcileTurns: Set<string>;
  /** How often a session was asked for that since the user's last words. */
  todoReconcileAttempts: Map<string, number>;
  /** By part id. */
  toolTimes: Map<string, Map<string, PartTime>>;
  /** The user stopped these; cleared by the next turn. */
  userAbortedSessions: Set<string>;
  workingStatusReconciledAt: Map<string, number>;
  workingStatusReconciliations: Map<string, Promise<void>>;

  // Cards
  cardIds: CardIds;
  /** By request id. */
  pendingPermissions: Map<string, PendingPermission>;
  /** By `sessionId:callID`. */
  pendingToolCreations: Map<string, string[]>;
  /** By card id. */
  pendingImageDescriptorDecisions: Map<string, PendingImageDescriptorDecision>;
  /** Vision models at work, by their own session id. */
  imageDescriptorSessions: Map<string, ImageDescriptorSession>;
  /** Sessions whose turn waits for no description any more. */
  cancelledImageDescriptorSessions: Set<string>;
  /** By thread id. */
  chatAttachmentAllowlists: Map<string, string[]>;

  // Drivers and catalogs
  /** By account id. */
  accountDrivers: Map<string, AgentDriver>;
  catalogFingerprints: Map<string, string>;
  /** By project id. */
  providerCache: Map<string, ProviderCatalog[]>;
  sharedProviderCatalog: ProviderCatalogSnapshot | null;
  providerDiscovery: Promise<ProviderCatalog[]> | null;
  catalogInvalidationInFlight: Promise<void> | null;
  /** For changes that came while one runs. */
  nextCatalogInvalidation: Promise<void> | null;
  /** Lets few harnesses list their models at a time. */
  catalogProbeQueue: WorkQueue;
  /** Harnesses that restart once none of their sessions is busy. */
  deferredHarnessRestarts: Set<string>;
  openCodeDriverIsV2: boolean;
  openCodeHarnessSwapPending: boolean;

  // Streams and windows
  /** Log paths of deleted threads; later writes to them are dropped. */
  deletedTurnStreams: Set<string>;
  /** By log path. */
  turnStreamCache: Map<string, TurnStreamEntry>;
  /** Reads of one log share its entry, so they take turns. */
  turnStreamReads: KeyedQueue;
  pendingStreamBroadcasts: Map<string, StreamSlot>;
  /** Lines that wait for a busy log. */
  unwrittenStreamLines: Set<Promise<void>>;
  streamBroadcastTimer: ReturnType<typeof setTimeout> | null;
  localRunSignature: string;

  tokenAttribution: TokenUsageAttributionRecorder;

  // Process
  idleReaperTimer: ReturnType<typeof setInterval> | null;
  lastOrphanSweepAt: number;
  lastUserActivityAt: number;
  /** By their own id. */
  temporaryChats: Map<string, TemporaryChat>;
  temporaryChatDisplayMessages: Map<string, TemporaryChatDisplay>;
  /** By project and working directory. */
  userTerminalWindows: Map<string, UserTerminalWindow>;
  endedToolWindows: readonly EndedToolWindow[];
}

export function createEngineState(services: EngineServices): EngineState {
  return {
    ...services,
    activeCompactions: new Set(),
    agentCreatedFiles: new Map(),
    assignmentContinuationStalls: new Map(),
    assistantFallbackResumes: new Map(),
    capacityContinues: new Map(),
    childSessionCards: new Map(),
    childSessionOwners: new Map(),
    completionWaiters: new Map(),
    retryDelays: new Map(),
    documentTurnKinds: [],
    ghostWorkingCandidates: new Set(),
    generationClock: new GenerationClock(),
    heldSteers: new Map(),
    incompleteTurnRecoveryAttempts: new Map(),
    outboundMessageIdsBySession: new Map(),
    parkedSessionReplay: new Map(),
    pendingMemoryDecisions: new Map(),
    planningSessions: new Set(),
    prefilledHistoryBoundaries: new Map(),
    preparedImplementationSessions: new Set(),
    reasoningTimes: new Map(),
    sessionBindings: new SingleFlight(),
    sessionIdleFinalizations: new Map(),
    sessionIdleFinalizationWaiters: new Map(),
    sessionModelIds: new Map(),
    sessionNativeHistory: new Map(),
    sessionWatchdogs: new Map(),
    stopRemoteRetryReconciliation: null,
    threadTransferPreflight: null,
    taskReconcileTurns: new Set(),
    todoReconcileAttempts: new Map(),
    toolTimes: new Map(),
    userAbortedSessions: new Set(),
    workingStatusReconciledAt: new Map(),
    workingStatusReconciliations: new Map(),
    cardIds: new CardIds(),
    pendingPermissions: new Map(),
    pendingToolCreations: new Map(),
    pendingImageDescriptorDecisions: new Map(),
    imageDescriptorSessions: new Map(),
    cancelledImageDescriptorSessions: new Set(),
    chatAttachmentAllowlists: new Map(),
    accountDrivers: new Map(),
    catalogFingerprints: new Map(),
    providerCache: new Map(),
    sharedProviderCatalog: null,
    providerDiscovery: null,
    catalogInvalidationInFlight: null,
    nextCatalogInvalidation: null,
    catalogProbeQueue: createWorkQueue(CATALOG_PROBES),
    deferredHarnessRestarts: new Set(),
    openCodeDriverIsV2: false,
    openCodeHarnessSwapPending: false,
    deletedTurnStreams: new Set(),
    turnStreamCache: new Map(),
    turnStreamReads: new KeyedQueue(),
    pendingStreamBroadcasts: new Map(),
    unwrittenStreamLines: new Set(),
    streamBroadcastTimer: null,
    localRunSignature: '',
    tokenAttribution: new TokenUsageAttributionRecorder(Logger),
    idleReaperTimer: null,
    lastOrphanSweepAt: 0,
    lastUserActivityAt: 0,
    temporaryChats: new Map(),
    temporaryChatDisplayMessages: new Map(),
    userTerminalWindows: new Map(),
    endedToolWindows: [],
  };
}

/** Drops what was noted of a session's single messages while they streamed. It grows with every turn, and stored messages have what they need of it. */
export function forgetMessageNotes(state: EngineState, sessionId: string): void {
  for (const notes of [state.reasoningTimes, state.toolTimes, state.outboundMessageIdsBySession])
    notes.delete(sessionId);
  state.generationClock.dropSession(sessionId);
}
