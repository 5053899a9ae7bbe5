import type { ThreadStatus } from '../workspace/thread-status.ts';
import type { AssistantSchedule } from './assistant-schedule.ts';

export type { ThreadStatus } from '../workspace/thread-status.ts';

/** The standalone chats. */
export const INBOX_PROJECT_ID = 'inbox';
/** Every assistant's tasks and their runs. */
export const ASSISTANT_SPACE_ID = 'assistant';
/** The global browser's conversation. */
export const GLOBAL_BROWSER_PROJECT_ID = 'browser-global';
/** The one hidden thread that owns the conversations of all global browser tabs; no generated id looks like it. */
export const GLOBAL_BROWSER_THREAD_ID = 'browser-global-thread';

/** Containers whose threads belong to no real project. */
export const HIDDEN_CONTAINER_PROJECT_IDS: readonly string[] = [
  INBOX_PROJECT_ID,
  ASSISTANT_SPACE_ID,
  GLOBAL_BROWSER_PROJECT_ID,
];

export const TITLE_SOURCES = ['default', 'auto', 'manual'] as const;
export type TitleSource = (typeof TITLE_SOURCES)[number];

export const AUDIT_STATES = ['offered', 'running', 'report_ready', 'reworking'] as const;
export type ThreadAuditState = (typeof AUDIT_STATES)[number];

export const AUTHORED_WORK_KINDS = ['design', 'video'] as const;
export type AuthoredWorkKind = (typeof AUTHORED_WORK_KINDS)[number];

export type AssignmentRole = 'coordinator' | 'worker';
export type AchievementRole = 'coordinator' | 'auditor';
export type ThreadOutcome = 'completed' | 'failed' | 'parked';

/**
 * What the work of a thread waits for between two turns: words on their way to it, agents that work for it, the next step of
 * the workflow that it leads, or, where nobody is left who would take that, the user.
 */
export const WORK_LEFT = ['words', 'agents', 'workflow', 'user'] as const;
export type WorkLeft = (typeof WORK_LEFT)[number];

/** A harness, provider and model with their optional runtime settings. */
export interface ThreadModelSelection {
  harnessId: string;
  providerId: string;
  modelId: string;
  accountId?: string;
  thinkingLevel?: string;
  inferenceMode?: InferenceMode;
  contextWindow?: number;
}

export type InferenceMode = 'normal' | 'fast' | 'ultrafast';
export type ThreadPermissionLevel = 'auto_review' | 'full_access' | 'vantle_mode';

export interface ThreadSettings {
  harnessId?: string;
  providerId?: string;
  modelId?: string;
  thinkingLevel?: string;
  /** Absent reads as `normal`. */
  inferenceMode?: InferenceMode;
  permissionLevel?: ThreadPermissionLevel;
  /** In tokens. */
  contextWindow?: number;
  accountId?: string;
  /** Absent means the Local Vantle. */
  vantleId?: string;
  vantlePath?: string;
  assignmentMode?: boolean;
  loopMode?: boolean;
  loopAuditor?: ThreadModelSelection;
  /** Absent reads as true; ask `workerReportsToCoordinator`. */
  reportToCoordinator?: boolean;
  fileSystemMode?: boolean;
  imageDescriptor?: ThreadModelSelection;
  imageDescriptorFallback?: ThreadModelSelection;
  titleMode?: 'deterministic';
  /** When the orchestrator persona's opening conversation was started; written by the app alone. */
  orvoIntroAskedAt?: number;
  /** The user stopped the run and has not prompted since; written by the app alone. */
  stoppedByUserAt?: number;
  /** The user's last stop, also after they have prompted again: nothing said before it is gone on with unasked. Written by the app alone. */
  lastStopAt?: number;
  /** The Brainstorm the thread implements directly; written by the app alone. */
  implementationBrainstorm?: { id: string; version: number };
  /** Where the thread's earlier turns worked, the oldest first; written by the app alone. */
  formerDirectories?: { path: string; leftAt: number }[];
}

/** The project scope a thread runs in when that is not its own project. */
export interface ThreadBoundScope {
  projectId: string;
  scopeBucketId: string;
  homeProjectId?: string;
}

/** The commit a bound run started from. */
export interface ThreadRunBase {
  sha: string;
  projectId: string;
  scopeBucketId: string;
  recordedAt: number;
}

/** Why a bound run was refused, with the repair guidance shown to the user. */
export interface ThreadParkReason {
  category: string;
  message: string;
  projectId: string;
  scopeBucketId: string;
}

/** The assistant that a thread was opened for, kept for the day it is gone. */
export interface ThreadDispatchAuthor {
  assistantId: string;
  name: string;
  icon?: string;
  iconType?: string;
  customSvg?: string;
  color?: string;
}

/** Who opened this thread for work, and the assistant that is to do it. */
export interface ThreadDispatchOrigin {
  initiatorProjectId: string;
  initiatorThreadId: string;
  at: number;
  assistantId?: string;
  assistantName?: string;
  author?: ThreadDispatchAuthor;
}

export interface ThreadContextTokens {
  input: number;
  output: number;
  reasoning: number;
  cacheRead: number;
  cacheWrite: number;
  total: number;
}

export interface ThreadContextCredits {
  balance?: number;
  hasCredits?: boolean;
  unlimited?: boolean;
  planType?: string;
}

/** The meter of the thread's primary work with one harness and provider. */
export interface ThreadContextUsage {
  harnessId: string;
  providerId: string;
  costUsd: number;
  contextUsed?: number;
  contextEstimated?: true;
  contextPercent?: number;
  contextWindow?: number;
  tokens?: ThreadContextTokens;
  rateLimits: unknown[];
  credits?: ThreadContextCredits;
}

/** One conversation between the user and the agents. */
export interface Thread {
  id: string;
  projectId: string;
  /** The provider the thread was created with; used when it has no settings. */
  providerId: string;
  title: string;
  titleSource: TitleSource;
  status: ThreadStatus;
  pinned: boolean;
  pinnedAt?: number;
  bookmarked: boolean;
  /** An anchor on the scale of activity times, set by a drag. */
  sortOrder?: number;
  scopeSortOrder?: number;
  archived: boolean;
  read: boolean;
  branch?: string;
  featureSlug?: string;
  /** The authored-work session the thread is in now. */
  authoredWorkKind?: AuthoredWorkKind;
  /** Every authored-work session the thread has entered. */
  authoredWorkKinds?: AuthoredWorkKind[];
  /** Absent means the Default scope. */
  scopeBucketId?: string;
  boundScope?: ThreadBoundScope;
  runBase?: ThreadRunBase;
  dispatchOrigin?: ThreadDispatchOrigin;
  parkReason?: ThreadParkReason;
  settings?: ThreadSettings;
  contextUsage?: ThreadContextUsage;
  sessionId?: string;
  sessionHarnessId?: string;
  sessionAccountId?: string;
  /** With whom the latest turn began, and what it may do. The settings hold for the next message. */
  turnModel?: Partial<ThreadModelSelection> & Pick<ThreadSettings, 'permissionLevel' | 'fileSystemMode'>;
  /** Turns that came to nothing since the user's newest words, or since one ended well. */
  lostTurns?: number;
  /** Waits since the last of them, for what passes by itself. */
  freeWaits?: number;
  /** Its turn is over, and its work is not. While its agent asks something, `user` says that the work is done. */
  waitsFor?: WorkLeft;
  dismissedSpecId?: string;
  dismissedSpecVersion?: number;
  auditState?: ThreadAuditState;
  loopIteration?: number;
  activeAuditId?: string;
  activeAuditVersion?: number;
  assignmentId?: string;
  assignmentRole?: AssignmentRole;
  assignmentTaskId?: string;
  coordinatorThreadId?: string;
  achievementRole?: AchievementRole;
  achievementGoal?: string;
  auditorThreadId?: string;
  userInputLocked: boolean;
  engineering: boolean;
  independentAudit: boolean;
  independentAuditInitialized: boolean;
  assistantId?: string;
  assistantIconType?: string;
  assistantIcon?: string;
  /** A task's own schedule, in place of its assistant's. */
  scheduleOverride?: AssistantSchedule;
  scheduled?: boolean;
  lastRunAt?: number;
  lastDispatchedAt?: number;
  lastSuccessAt?: number;
  assistantGettingStarted?: true;
  assistantTaskId?: string;
  groupParticipants?: string[];
  groupTitle?: string;
  lastError?: string;
  lastErrorAt?: number;
  lastOutcome?: ThreadOutcome;
  /** The user is composing or dictating in the thread right now. */
  drafting?: true;
  /** The composer's committed draft, in the composer's own form. */
  draftJson?: string;
  createdAt: number;
  updatedAt: number;
  lastActivity: number;
  /** When the thread got its status, or its work went on or ended without it. What works for it moves only its last activity. */
  statusAt: number;
  /** Empty when the thread works in no folder. */
  workingDirectory: string;
  /** Harnesses that ran in the thread, most recently used first; filled by list reads only. */
  usedHarnessIds?: string[];
}

/** Where a thread is found. */
export interface ThreadAddress {
  projectId: string;
  threadId: string;
}

/** What a new thread is made from. Everything else starts at its default. */
export interface CreateThreadInput {
  id?: string;
  projectId: string;
  providerId: string;
  title: string;
  titleSource?: TitleSource;
  workingDirectory?: string;
  settings?: ThreadSettings;
  scopeBucketId?: string;
  boundScope?: ThreadBoundScope;
  featureSlug?: string;
  assistantId?: string;
  assistantTaskId?: string;
  assistantGettingStarted?: boolean;
  assistantIconType?: string;
  assistantIcon?: string;
  scheduleOverride?: AssistantSchedule;
  scheduled?: boolean;
  groupParticipants?: string[];
  groupTitle?: string;
  dispatchOrigin?: ThreadDispatchOrigin;
  assignmentId?: string;
  assignmentRole?: AssignmentRole;
  assignmentTaskId?: string;
  coordinatorThreadId?: string;
  achievementRole?: AchievementRole;
  achievementGoal?: string;
  userInputLocked?: boolean;
}

/** What a page may change about a thread. */
export interface ThreadUpdateInput {
  title?: string;
  titleSource?: TitleSource;
  providerId?: string;
  workingDirectory?: string;
  lastActivity?: number;
  read?: boolean;
  assistantGettingStarted?: boolean;
  /** Null lets an assistant's task work in a folder of its own. */
  boundScope?: ThreadBoundScope | null;
}
