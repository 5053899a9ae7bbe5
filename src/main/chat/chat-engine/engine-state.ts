import { GenerationClock } from '../../../lib/conversation/generation-clock.ts';
import type { PermissionLevel } from '../../../lib/permission-level.ts';
import { KeyedQueue } from '../../../lib/async/keyed-queue.ts';
import type { ProviderIssue } from '../../../lib/providers/provider-issue.ts';
import type { PendingPermission } from '../../../lib/types/pending-permission.ts';
import type { PermissionReply } from '../../../lib/types/permission.ts';
import type { PendingQuestion } from '../../../lib/types/pending-question.ts';
import type { SessionRecord, SessionStatus } from '../../../lib/types/session.ts';
import type { AgentDriver } from '../../../lib/types/driver.ts';
import type { SubagentPart, MessageReference, PartTime } from '../../../lib/types/agent-message.ts';
import type { ProviderCatalog } from '../../../lib/types/provider-catalog.ts';
import type { ThreadModelSelection, ThreadSettings } from '../../../lib/types/thread.ts';
import type { TransferPreflight } from '../../../lib/types/thread-transfer.ts';
import { createWorkQueue } from '../../../lib/async/work-queue.ts';
import type { WorkQueue } from '../../../lib/async/work-queue.ts';
import type { AwakeTimer } from '../../base/awake-timer.ts';
import { Logger } from '../../base/logger.ts';
import { CardIds } from './cards/card-ids.ts';
import type { PermissionPast } from './cards/permission-history.ts';
import type { ToldPrompt } from './prompts/told-prompt.ts';
import type { TemporaryChat } from './side-chats/chat-engine-temporary-chats.ts';
import type { Aside } from './threads/asides.ts';
import type { StreamSlot } from './messages/chat-engine-turns-stream.ts';
import type { PendingImageDescriptorDecision } from './media/image-descriptor-cards.ts';
import type { AnswerContract } from './turns/answer-contract.ts';
import type { IdleWaiter } from './turns/idle-signals.ts';
import { CATALOG_PROBES } from './engine-limits.ts';
import type { Countdown } from './cards/card-timer.ts';
import type { EngineServices } from './engine-services.ts';
import type { ProviderCatalogSnapshot } from './providers/provider-catalog-snapshot.ts';
import { TokenUsageAttributionRecorder } from './events/token-attribution.ts';
import type { TemporaryChatDisplay } from './side-chats/temporary-chat-display.ts';
import type { EndedWatch } from './changes/turn-watch.ts';
import type { TurnStreamEntry } from './messages/turn-stream-cache.ts';
import type { ImageDescriptorSession } from './media/vision-calls.ts';
import type { DocumentTurnKind } from './workflows/document-turns.ts';

/** A session that a harness started for one of its sub-agents, and where it is reached. */
export interface ChildSession extends Pick<
  SessionRecord,
  'sessionId' | 'projectId' | 'threadId' | 'projectPath' | 'driverId' | 'accountId'
> {
  /** The thread's own, also for a child of a child. */
  parentSessionId: string;
  /** Of one that tries again, and of those that it starts. The others have that of the thread's turn. */
  permissionLevel?: PermissionLevel;
  /** As the conversation shows it. */
  card: SubagentPart;
}

/** Somebody who waits for the end of a session's turn. */
export interface CompletionWaiter {
  /** The session produced something since the wait began. */
  active: boolean;
  /** Why its harness tries again, by itself. */
  setback?: string;
  structuredOutput?: unknown;
  resolve(structuredOutput: unknown): void;
  reject(error: Error): void;
  timer?: AwakeTimer;
  /** Starts the time-out anew. */
  refresh(): void;
  /** The harness tries again by itself, and has as long for that as it may be silent. */
  bearWith(issue: ProviderIssue): void;
}

export interface SessionModel {
  providerId?: string;
  modelId?: string;
  thinkingLevel?: string;
}

export interface MemoryInput {
  messageId: string;
  userMessage: string;
  settings: ThreadSettings;
  references: readonly MessageReference[];
}

/** Kept by the id of a session or a thread, and gone with it. */
interface Notes {
  delete(id: string): unknown;
}

/** One for each session; a new one takes the place of the one before. */
class Timers extends Map<string, ReturnType<typeof setTimeout>> {
  override set(id: string, timer: ReturnType<typeof setTimeout>): this {
    clearTimeout(this.get(id));
    return super.set(id, timer);
  }

  override delete(id: string): boolean {
    clearTimeout(this.get(id));
    return super.delete(id);
  }
}

/** What no longer counts once the session's next turn begins. It outlives the turn's end: harnesses go on talking. */
const turnNotes = () =>
  ({
    /** Their idle signal was taken. */
    handledIdleSessions: new Set<string>(),
    /** Kept and asked in `turns/stops.ts` alone. */
    userAbortedSessions: new Map<string, symbol>(),
    /** Their agent has said or done something, which is paid for. */
    workedSessions: new Set<string>(),
  }) satisfies Record<string, Notes>;

/** What holds while the user's last words are being fulfilled, in however many turns. */
const requestNotes = () =>
  ({
    /** What the user said to the project's own programs, which a further turn need not ask again. */
    programReplies: new Map<string, { fingerprint: string; reply: PermissionReply; forbidden: string[] }>(),
    /** What the user said, in case something of it is worth remembering once it is answered. */
    pendingMemoryDecisions: new Map<string, MemoryInput>(),
  }) satisfies Record<string, Notes>;

/** What the engine has done of its own since the last failure to fulfil them. */
const correctionNotes = () =>
  ({
    /** Refusals for want of capacity, after which the turn goes on by itself. */
    capacityContinues: new Map<string, string>(),
    incompleteTurnRecoveryAttempts: new Map<string, number>(),
    /** How often the session was asked to put its task list in order. */
    todoReconcileAttempts: new Map<string, number>(),
  }) satisfies Record<string, Notes>;

/** What was noted of single messages while they streamed. It grows with every turn, and stored messages have what they need of it. */
const messageNotes = () =>
  ({
    /** What they told the agent beside the user's words. */
    toldPrompts: new Map<string, ToldPrompt>(),
    outboundMessageIdsBySession: new Map<string, Set<string>>(),
    /** By part id. */
    reasoningTimes: new Map<string, Map<string, PartTime>>(),
    /** By part id. */
    toolTimes: new Map<string, Map<string, PartTime>>(),
    /** How long the texts of parts are, by field and part id. */
    writtenLengths: new Map<string, Map<string, number>>(),
  }) satisfies Record<string, Notes>;

const sessionNotes = () =>
  ({
    sessionRegistry: new Map<string, SessionRecord>(),
    sessionStatuses: new Map<string, SessionStatus>(),
    activeCompactions: new Map<string, Promise<void>>(),
    agentCreatedFiles: new Map<string, Set<string>>(),
    childSessions: new Map<string, ChildSession>(),
    /** Vision models at work. */
    imageDescriptorSessions: new Map<string, ImageDescriptorSession>(),
    /** A thread came back to them, and tells them what they missed after this message, or everything. */
    parkedSessionReplay: new Map<string, string | null>(),
    planningSessions: new Set<string>(),
    sessionModelIds: new Map<string, SessionModel>(),
    /** False once the harness said that it does not hold the conversation. */
    sessionNativeHistory: new Map<string, boolean>(),
    sessionWatchdogs: new Timers(),
    /** Their current turn only puts the task list in order. */
    taskReconcileTurns: new Set<string>(),
    /** The user has rejected the project's own programs for their last turn. */
    workingWithoutPrograms: new Set<string>(),
    /** What their agents missed as the app ended, and were not told with a command. */
    untoldAnswers: new Map<string, string>(),
    workingStatusReconciledAt: new Map<string, number>(),
  }) satisfies Record<string, Notes>;

/** Somebody waits for these, and is told when their session ends: `retireSessionState` says how. */
const sessionWaits = () => ({
  completionWaiters: new Map<string, CompletionWaiter>(),
  sessionIdleFinalizationWaiters: new Map<string, IdleWaiter[]>(),
  /** What follows the step that the session's agent is at. */
  stepEndWaiters: new Map<string, (() => void)[]>(),
  /** By card id. */
  pendingImageDescriptorDecisions: new Map<string, PendingImageDescriptorDecision>(),
  /** By request id. */
  pendingPermissions: new Map<string, PendingPermission>(),
  /** By request id. */
  pendingQuestions: new Map<string, PendingQuestion>(),
  /** By `sessionId:callID`. */
  pendingToolCreations: new Map<string, string[]>(),
});

const threadNotes = () =>
  ({
    /** What their newest turn is bound to, however often it is tried. */
    answerContracts: new Map<string, AnswerContract>(),
    /** Tasks that move on to another model, until that has its turn. */
    assistantFallbackResumes: new Map<string, symbol>(),
    chatAttachmentAllowlists: new Map<string, string[]>(),
    /** As far as somebody asked. They are stored, too. */
    permissionPasts: new Map<string, PermissionPast>(),
    /** What the project's own files name and the user has rejected: it is asked about again once it is something else. */
    rejectedPrograms: new Map<string, string>(),
    /** The model that the user chose to describe images. */
    imageDescriptorSelections: new Map<string, ThreadModelSelection>(),
    /** Their place among the running turns, kept and asked in `cards/moved-cards.ts` alone. */
    keptForCards: new Map<string, string>(),
    /** Their work is done, and whoever waited for it is just told. */
    endsBeingTold: new Set<string>(),
    /** By thread, when those who follow turns last heard that it rests. */
    restsToldAt: new Map<string, number>(),
    /** When each was last stopped, by the clock of whoever asked for it; kept and asked in `turns/stops.ts` alone. */
    threadStops: new Map<string, number>(),
  }) satisfies Record<string, Notes>;

/** What lives from a start of the app to its end, or ends by itself. */
interface StartState {
  /** How long models write. */
  generationClock: GenerationClock;
  /** By Assignment: the turns in a row that its coordinator ended without seeing to what was left for it. */
  assignmentContinuationStalls: Map<string, { left: string; turns: number }>;
  /** Features add theirs. */
  documentTurnKinds: DocumentTurnKind[];
  /** Replaced at each look for turns that no harness runs. */
  ghostWorkingCandidates: ReadonlySet<string>;
  /** By thread and account. */
  sessionBindings: KeyedQueue;
  sessionIdleFinalizations: Map<string, Promise<void>>;
  workingStatusReconciliations: Map<string, Promise<void>>;
  /** Nobody listens to harnesses any more, and no turn begins. */
  isClosing: boolean;
  /** Ends what follows the sessions of other instances. */
  stopRemoteRetryReconciliation: (() => void) | null;
  /** Asked before a prompt to a session that another instance may still hold. */
  threadTransferPreflight: TransferPreflight | null;
  cardIds: CardIds;

  // Drivers and catalogs
  /** By account id. */
  accountDrivers: Map<string, AgentDriver>;
  catalogFingerprints: Map<string, string>;
  /** By project id. */
  providerCache: Map<string, ProviderCatalog[]>;
  sharedProviderCatalog: ProviderCatalogSnapshot | null;
  providerDiscovery: Promise<ProviderCatalog[]> | null;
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
  /** By thread: what its work waits for is found out and written down by one after the other. */
  workReviews: KeyedQueue;
  /** Threads whose look a full disk has refused, until they are looked at again. */
  reviewsPutOff: Set<string>;
  /** Writes that wait for room on a full disk, with their sessions. A quit would lose what they hold. */
  unsavedAnswers: Map<symbol, string>;
  pendingStreamBroadcasts: Map<string, StreamSlot>;
  /** Lines that wait for a busy log. */
  unwrittenStreamLines: Set<Promise<void>>;
  streamBroadcastTimer: ReturnType<typeof setTimeout> | null;
  localRunSignature: string;

  tokenAttribution: TokenUsageAttributionRecorder;

  // Process
  /** Waits for the words of its turn. */
  processAhead?: { timer: ReturnType<typeof setTimeout>; end(): Promise<void> };
  idleReaperTimer: ReturnType<typeof setInterval> | null;
  lastOrphanSweepAt: number;
  lastUserActivityAt: number;
  /** Of the cards that wait for an answer. */
  countdowns: Map<Countdown['card'], Countdown>;
  /** By their own id. */
  temporaryChats: Map<string, TemporaryChat>;
  temporaryChatDisplayMessages: Map<string, TemporaryChatDisplay>;
  endedWatches: readonly EndedWatch[];
  /** Turns that are over, by thread, while something that their commands have started still runs. */
  leftWork: Map<string, SessionRecord>;
  asides: Set<Aside>;
}

export type SessionWaits = ReturnType<typeof sessionWaits>;

/**
 * Everything the engine remembers. What goes by a session or a thread belongs to the notes that end when it should; nobody
 * clears it one by one.
 */
export interface EngineState
  extends
    EngineServices,
    Readonly<ReturnType<typeof turnNotes>>,
    Readonly<ReturnType<typeof requestNotes>>,
    Readonly<ReturnType<typeof correctionNotes>>,
    Readonly<ReturnType<typeof messageNotes>>,
    Readonly<ReturnType<typeof sessionNotes>>,
    Readonly<SessionWaits>,
    Readonly<ReturnType<typeof threadNotes>>,
    StartState {
  readonly notes: Readonly<Record<Lifetime, Readonly<Record<string, Notes>>>>;
}

export type Lifetime = 'turn' | 'corrections' | 'request' | 'messages' | 'session' | 'thread';

export function createEngineState(services: EngineServices): EngineState {
  const turn = turnNotes();
  const request = requestNotes();
  const corrections = correctionNotes();
  const messages = messageNotes();
  const generationClock = new GenerationClock();
  const session = sessionNotes();
  const thread = threadNotes();
  return {
    ...services,
    ...turn,
    ...request,
    ...corrections,
    ...messages,
    ...session,
    ...sessionWaits(),
    ...thread,
    generationClock,
    notes: {
      turn,
      request,
      corrections,
      messages: { ...messages, clock: { delete: (id) => generationClock.dropSession(id) } },
      session,
      thread,
    },
    assignmentContinuationStalls: new Map(),
    documentTurnKinds: [],
    ghostWorkingCandidates: new Set(),
    sessionBindings: new KeyedQueue(),
    sessionIdleFinalizations: new Map(),
    isClosing: false,
    stopRemoteRetryReconciliation: null,
    threadTransferPreflight: null,
    workingStatusReconciliations: new Map(),
    cardIds: new CardIds(),
    accountDrivers: new Map(),
    catalogFingerprints: new Map(),
    providerCache: new Map(),
    sharedProviderCatalog: null,
    providerDiscovery: null,
    catalogProbeQueue: createWorkQueue(CATALOG_PROBES),
    deferredHarnessRestarts: new Set(),
    openCodeDriverIsV2: false,
    openCodeHarnessSwapPending: false,
    deletedTurnStreams: new Set(),
    turnStreamCache: new Map(),
    turnStreamReads: new KeyedQueue(),
    workReviews: new KeyedQueue(),
    reviewsPutOff: new Set(),
    unsavedAnswers: new Map(),
    pendingStreamBroadcasts: new Map(),
    unwrittenStreamLines: new Set(),
    streamBroadcastTimer: null,
    localRunSignature: '',
    tokenAttribution: new TokenUsageAttributionRecorder(Logger),
    idleReaperTimer: null,
    lastOrphanSweepAt: 0,
    lastUserActivityAt: 0,
    countdowns: new Map(),
    temporaryChats: new Map(),
    temporaryChatDisplayMessages: new Map(),
    endedWatches: [],
    leftWork: new Map(),
    asides: new Set(),
  };
}

/** Ends one lifetime of these notes; what follows from that is the caller's. */
export function forget({ notes }: EngineState, id: string, ...lifetimes: readonly Lifetime[]): void {
  for (const lifetime of lifetimes) for (const kept of Object.values(notes[lifetime])) kept.delete(id);
}
